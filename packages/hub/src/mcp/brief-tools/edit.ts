// `brief_edit` and `brief_diagram`.

import { CONCISE, DIAGRAM_KINDS, isBriefId, PRIORITIES, REQUIREMENT_CATEGORIES } from "@gavrovesk/protocol/brief";
import { LIMITS } from "@gavrovesk/protocol/brief/document";
import type { DocChange } from "@gavrovesk/protocol/events";
import { entryOf } from "@gavrovesk/protocol/state";
import { bracketed, firstFew, joined } from "@gavrovesk/protocol/text";
import type { BriefReading } from "@gavrovesk/protocol/wire/brief";
import { z } from "zod";
import { EXAMPLE_DECISION, EXAMPLE_QUESTION, opText } from "../../brief/concise.js";
import { checkMermaid, diagramErrorText, undrawn } from "../../brief/diagram.js";
import { OP_SCHEMAS } from "../../brief/model.js";
import { bullets, fail, lines, text, warningLines } from "../answers.js";
import { DESTROYS, tool, WRITES } from "../registry.js";
import { APPLIES_NOW, briefOf } from "./chat.js";
import { diagramSize } from "./items.js";

/**
 * Registers the two tools that write to the Brief: one takes a list of item operations, the other
 * a single Mermaid diagram. Both save through the `edit` that briefOf(chat) gives, and both turn
 * its revision, changes and warnings into the text of the answer. An empty list of changes means
 * the call left the Brief as it was, and the wording follows that. The diagram tool parses its
 * source before it calls `edit`, so a syntax error ends the call early; after saving it reads the
 * Brief back to tell what the diagram links.
 */
const { question: Q, decision: D } = CONCISE;

const EDIT_DESCRIPTION = [
  "Changes the Brief. The operations apply in order as one revision that the person can undo; nothing is saved if any fails. Without an id, requirement, decision and question make a new item, whose id the answer gives; function and note take your own snake_case id. Each operation changes only the fields it names, and null clears one.",
  "Items are read at a glance, so keep them short. A question leads with one sentence ending in “?”, with its facts in context and its choices in options. A decision says what is decided in a sentence or two, with steps and rationale as short lists. Facts are fragments with numbers and units. Name the engineering action, never the tool, and leave out where something came from: links and the item's author record that.",
  `- requirement {id, text, category: ${REQUIREMENT_CATEGORIES.join(" | ")}, priority: ${PRIORITIES.join(" | ")}, verify, note, links}: one testable statement; proposed until the person agrees it.`,
  "- function {id, name, group, qty, needs: [{param, op: covers | >= | <=, min, max, unit, text}], requirements, refs, note}: a part that the design needs. Its id is its node id in diagrams; brief_candidates records its candidates.",
  `- question {id, text, context, options, for: person | agent, status: open | answered | dropped, answer, links}: ask here rather than guess. text ≤ ${Q.text} characters, up to ${Q.context} context facts of ≤ ${Q.fact}, ${Q.options.min} to ${Q.options.max} options of ≤ ${Q.option}. A question for the person is theirs to answer or drop (propose an answer in a decision that links it); you answer and drop your own.`,
  `- decision {id, title, decision, steps, rationale, alternatives, status: superseded, links}: proposed until the person accepts it. title ≤ ${D.title} characters, decision ≤ ${D.decision}, up to ${D.steps} steps of ≤ ${D.step}, up to ${D.rationale} rationale facts of ≤ ${D.fact}.`,
  "Short is the rule: longer fields are refused. The Brief is the person's. New items get their ids in order as they are made, so a later operation of the same call may link them. Examples:",
  `  ${opText(EXAMPLE_QUESTION)}`,
  `  ${opText(EXAMPLE_DECISION)}`,
  "- note {id, title, text}: prose in Markdown. summary {title, text}: the board in a paragraph.",
  "- remove {id}: takes any item's id.",
  "Links name Brief ids, parts and nets. The connection plan (connections_set) and the design files are not the Brief's.",
].join("\n");

/**
 * Mask for zod's omit, which takes `base` out of each operation, so the schema an agent sees does
 * not offer that field.
 */
const BASE = { base: true } as const;

/**
 * The operations an agent may send, told apart by `op`. They are narrower than OP_SCHEMAS: a
 * requirement has no `status`, and a decision's can only be `superseded`, so neither agreeing to a
 * requirement nor accepting a decision can be asked for here. Diagrams are absent because
 * briefDiagram sends that operation itself, after parsing.
 */
const agentOp = z.discriminatedUnion("op", [
  OP_SCHEMAS.summary.omit(BASE),
  OP_SCHEMAS.requirement.omit({ ...BASE, status: true }),
  OP_SCHEMAS.function.omit(BASE),
  OP_SCHEMAS.decision.omit(BASE).extend({ status: z.enum(["superseded"]).optional() }),
  OP_SCHEMAS.question.omit(BASE),
  OP_SCHEMAS.note.omit(BASE),
  OP_SCHEMAS.remove.omit(BASE),
]);

export const briefEdit = tool(
  "brief_edit",
  {
    title: "Change the Brief",
    description: EDIT_DESCRIPTION,
    inputSchema: z.object({ ops: z.array(agentOp).min(1).max(LIMITS.ops) }),
    annotations: DESTROYS,
  },
  async (chat, { ops }) => {
    const { edit, review } = await briefOf(chat);
    const { rev, changes, notes, warnings } = await edit(ops);
    // Judged by the changes that `edit` reports, not by the operations sent: a call whose
    // operations alter nothing is told as such, and then leaves APPLIES_NOW out even where
    // `review` is set.
    const changed = changes.length > 0;
    return text(
      lines([
        changed ? `Brief rev ${rev}: ${changesText(changes)}.` : `Nothing changed (Brief rev ${rev}).`,
        ...bullets(notes),
        ...warningLines(warnings),
        changed && review ? APPLIES_NOW : "",
      ]),
    );
  },
);

/** "added REQ-10, REQ-11; changed Q-1 (answered); added function lamp_sw". */
function changesText(changes: readonly DocChange[]): string {
  // The name depends on the id: a Brief id such as REQ-10 stands alone, the summary needs no id,
  // and any other id gets its kind in front, as in "function lamp_sw". A status follows in
  // brackets.
  const told = changes.map(({ op, kind, id, status }, i) => {
    const name = `${kind === "summary" ? "the summary" : isBriefId(id) ? id : `${kind} ${id}`}${bracketed(status)}`;
    const before = changes[i - 1];
    // Runs on from the change before, with a comma and no verb, when op and kind are the same. Ids
    // that need their kind told do not run on, so two new functions read "added function a; added
    // function b". For the first change `before` is undefined, so it gets its verb and no
    // separator.
    if (isBriefId(id) && before?.op === op && before.kind === kind) return `, ${name}`;
    return `${before ? "; " : ""}${op} ${name}`;
  });
  return told.join("");
}

/**
 * At most 40 characters: one letter, then up to 39 more. That is also the longest id brief_get
 * accepts. `lamp_sw` passes; `3v3` and `Lamp` do not.
 */
export const slug = z.string().regex(/^[a-z][a-z0-9_]{0,39}$/, "snake_case, starting with a letter");

/**
 * Title, kind and mermaid are optional in the schema because replacing a diagram may name only
 * some of them. The schema cannot tell a new id from a known one, so it does not enforce that a
 * new diagram needs all three. Unlike them, a caption may also be null.
 */
export const briefDiagram = tool(
  "brief_diagram",
  {
    title: "Add or replace a Brief diagram",
    description: `Adds or replaces a diagram of the Brief, written in Mermaid. It is parsed before it is saved; a syntax error is answered with its line and column. Use the id blocks for the block diagram (flowchart LR) and power for the power tree (flowchart TD, with rails and currents on the edges: |3V3 · 150 mA|). A node whose id is a function id or a reference designator opens that item. Keep labels short; no click lines and no HTML. A new diagram needs title, kind (${DIAGRAM_KINDS.join(", ")}) and mermaid.`,
    inputSchema: z.object({
      id: slug.describe("blocks for the block diagram, power for the power tree"),
      title: z.string().min(1).max(LIMITS.title).optional(),
      kind: z.enum(DIAGRAM_KINDS).optional(),
      mermaid: z.string().min(1).max(LIMITS.diagram.mermaid).optional(),
      caption: z.string().max(500).nullable().optional(),
    }),
    annotations: WRITES,
  },
  async (chat, diagram) => {
    const { edit, read, saw } = await briefOf(chat);
    const { id, mermaid } = diagram;
    // Without Mermaid source the call changes other fields only. There is nothing to parse,
    // `check` stays null, and the test below lets the call through.
    const check = mermaid === undefined ? null : await checkMermaid(mermaid);
    if (check?.ok === false) {
      // The first line of the error text becomes the sentence, and the lines after it follow
      // unchanged. The fault loses its closing period because the sentence adds one. A failed
      // check implies that `mermaid` was given, which is why the assertion holds.
      const [fault = "", ...place] = diagramErrorText(mermaid!, check).split("\n");
      return fail(lines([`Diagram not saved: ${fault.replace(/\.$/, "")}. Fix it and call again.`, ...place]));
    }
    // Only the fields the agent sent are spread into the operation, so an omitted title or caption
    // is not passed as a value.
    const { rev, changes, warnings } = await edit([{ op: "diagram", ...diagram }]);
    // Has to come after the save: the parse result, the linked functions and the list of undrawn
    // functions are then those of the Brief with this diagram in it. The same reading is handed to
    // `saw`, which counts the diagram as read by this chat.
    const reading = await read();
    saw(reading.brief, [id]);
    return text(lines([diagramSaved(id, rev, changes.length > 0, reading), ...warningLines(warnings)]));
  },
);

function diagramSaved(id: string, rev: number, changed: boolean, { brief, status }: BriefReading): string {
  const check = entryOf(status.diagrams, id);
  // Null both when the status has no entry for the diagram and when its check failed. The answer
  // then has no sentence on linked functions, and `others` is empty.
  const parsed = check?.ok ? check : null;
  // With nodes mcu, lamp_sw and J1, of which only lamp_sw is a function, this leaves mcu and J1.
  const others = parsed?.nodes.filter((node) => !parsed.functions.includes(node)) ?? [];
  // Gives an empty string instead of a bare label when there are no words. The linked functions
  // pass "none" for an empty list, so a parsed diagram that links nothing says so.
  const sentence = (label: string, words: string) => words && `${label}${words}.`;
  return joined(
    [
      `${changed ? "Saved" : "Nothing changed in"} diagram ${id}${bracketed(diagramSize(check))} at rev ${rev}.`,
      parsed && sentence("Linked to functions: ", parsed.functions.join(", ") || "none"),
      sentence("Functions in no diagram: ", undrawn(brief, Object.values(status.diagrams)).join(", ")),
      sentence("Nodes that are not functions: ", firstFew(others, 20, ", ")),
    ],
    " ",
  );
}
