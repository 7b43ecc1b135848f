/*
 * Checks the rules by which a list of operations changes a Brief, and who may make which change.
 * Nearly all the tests start from one shared Brief at revision 1 and hand it to apply, which
 * returns a new Brief together with errors, conflicts, notes, changes and warnings. The tables run
 * one operation at a time, either through asAgent or through apply with no sender named, which is
 * let through where an agent is refused. The later tests send whole lists or chain two calls,
 * because some rules show only across operations or revisions.
 */
import { EXAMPLE_DECISION, EXAMPLE_QUESTION } from "@gavrovesk/hub/brief/concise";
import { findItem, itemsOf } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { changeWords } from "@gavrovesk/protocol/documents";
import { refusalToAgent } from "@gavrovesk/protocol/wire/documents";
import { expect, test } from "vitest";
import { AGENT, apply, briefOf, DECIDED, PERSON, part } from "./briefs.js";

/**
 * Shared by the whole file, so no call may change it in place; the test of whole lists compares it
 * with a copy to hold that rule.
 */
const brief = briefOf(...DECIDED);
/**
 * Marks each item as seen at revision 1, the revision the fixture has, so a refusal here comes
 * from the rule under test and not from a conflict. The tool name matters too: it is what lets a
 * step that mentions pcb_edit be recognised as naming a tool.
 */
const asAgent = (...ops: BriefOp[]) =>
  apply(brief, ops, AGENT, { seen: new Map(itemsOf(brief).map(({ id }) => [id, 1])), tools: new Set(["pcb_edit"]) });
/**
 * The default text already meets the rule of one sentence ending in a question mark, so a row
 * fails only for the field it passes. The spread comes last so that a row can replace the text
 * itself.
 */
const ask = (more: Partial<BriefOp<"question">>): BriefOp => ({ op: "question", text: "Why?", ...more });
const decide = (more: Partial<BriefOp<"decision">>): BriefOp => ({
  op: "decision",
  title: "T",
  decision: "D",
  ...more,
});
/**
 * One reason covers answering, dropping, redirecting and removing Q-1, so an agent cannot get rid
 * of an open question by another route.
 */
const THEIRS = "Q-1 is the person's to answer";

// Each row pairs an operation with a fragment of its refusal. Blank entries do not count as
// content: a rationale of one space is still missing. Indexes in messages start at 0, so the
// second step is steps[1]. A rationale given as one string is split at its list marks, hence 6
// facts from "- a" to "- f". The full stop in "approx." ends no sentence, so that question counts
// 2 sentences, not 3.
test.each<[BriefOp, string]>([
  [{ op: "requirement", text: "x", status: "agreed" }, "agreed is set by the person. Leave the requirement proposed;"],
  [{ op: "requirement", id: "REQ-1", status: "dropped" }, "dropped is set by the person. Say why REQ-1 should go;"],
  [
    { op: "requirement", id: "REQ-1", status: "proposed" },
    "REQ-1 was agreed by the person; an agent cannot set it back.",
  ],
  [
    { op: "requirement", id: "REQ-2", status: "proposed" },
    "REQ-2 was dropped by the person; an agent cannot bring it back.",
  ],
  [decide({ status: "accepted" }), "accepted is set by the person. Leave the decision proposed;"],
  [
    { op: "decision", id: "DEC-1", status: "proposed" },
    "DEC-1 was accepted by the person; an agent cannot set it back.",
  ],
  [{ op: "decision", id: "DEC-1", status: "superseded" }, "superseded needs a rationale."],
  [decide({ status: "superseded", rationale: [" "] }), "superseded needs a rationale."],
  [decide({ title: "x".repeat(81) }), "title: a short name (81/80)."],
  [
    decide({ steps: ["", "Run mcp__vesk__pcb_edit on my_part"] }),
    'steps[1]: say the action, not the tool ("Swap J3\'s footprint to …", not "pcb_edit …").',
  ],
  [decide({ rationale: "- a\n- b\n- c\n- d\n- e\n- f" }), "rationale: at most 5 facts (6)."],
  [decide({ decision: "Proposed answer to Q-1." }), '("Proposed answer to Q-1"); put Q-1 in links[].'],
  [decide({ decision: "If in doubt, 5 V: the person said so." }), 'leave out where it came from ("the person said").'],
  [decide({ rationale: ["At most 20 €, from the person"] }), '("from the person").'],
  [ask({ context: ["Options: top or bottom"] }), "context[0]: put the choices in options[], not in context."],
  [ask({ text: "Is approx. 5 V enough? It may be." }), 'one sentence ending in "?" (2 sentences).'],
  [
    ask({ text: "(a) top or (b) bottom?" }),
    "text: the question only. Put the choices in options[] (2–5, ≤80 characters each).",
  ],
  [ask({ options: ["One"] }), "options: 2 to 5 choices (1), or none."],
  [ask({ answer: "Yes" }), "a question for the person starts open"],
  [{ op: "question", id: "Q-1", answer: "Top" }, THEIRS],
  [{ op: "question", id: "Q-1", status: "dropped" }, THEIRS],
  [{ op: "question", id: "Q-1", for: "agent" }, THEIRS],
  [part("ap2112 k", { status: "chosen" }), "(candidate CAND-3): chosen is set by the person. Mark CAND-3 recommended"],
  [
    { op: "candidate", id: "CAND-1", function: "led" },
    "for ldo; an agent cannot move it to led. Add AMS1117-3.3 to led",
  ],
  [
    { op: "candidate", id: "CAND-1", status: "candidate" },
    "CAND-1 was chosen by the person; an agent cannot set it back.",
  ],
  [
    { op: "candidate", id: "CAND-2", status: "candidate" },
    "CAND-2 was rejected by the person; an agent cannot bring it back.",
  ],
  [{ op: "candidate", id: "CAND-3", status: "rejected" }, "rejected needs a rationale: why AP2112K does not fit ldo."],
  [{ op: "candidate", id: "CAND-2", lcsc: "C123", value: "x" }, "an agent cannot change its value, lcsc."],
  [{ op: "remove", id: "Q-1" }, THEIRS],
  [{ op: "remove", id: "DEC-1" }, "DEC-1 was accepted by the person; an agent cannot remove it."],
])("only the person may %j", (op, reason) => {
  // Comparing the whole array demands exactly one refusal, so an operation that trips a second
  // rule fails the row too.
  expect(asAgent(op).errors.map(refusalToAgent)).toEqual([expect.stringContaining(reason)]);
  // The same operation passes when no sender is named, which proves that the refusal depends on
  // who asks and not on a malformed operation.
  expect(apply(brief, [op]).errors).toEqual([]);
});

// The second entry lists fields the item must end with, the third the one note expected. Changing
// what the person agreed (text, verify, footprint) sends an item back, while a side field such as
// note or notes leaves the status alone. An accepted decision keeps its status but yields a note.
// The later rows hold wording that resembles a refused phrase, such as "isolated from the person",
// and must pass.
test.each<[BriefOp, object, string?]>([
  [{ op: "requirement", text: "x" }, { status: "proposed" }],
  [{ op: "requirement", id: "REQ-1", note: "n" }, { status: "agreed" }],
  [part("X1", { datasheet: "http://a.example/x1.pdf" }), { datasheet: "https://a.example/x1.pdf" }],
  [
    { op: "requirement", id: "REQ-1", verify: "v", text: "t" },
    { status: "proposed" },
    "REQ-1 returned to proposed: its text, verify changed after the person agreed it.",
  ],
  [
    { op: "decision", id: "DEC-1", steps: null },
    { status: "accepted" },
    "DEC-1 stays accepted with its steps changed; say so in your reply.",
  ],
  [{ op: "decision", id: "DEC-1", status: "superseded", rationale: "Hot" }, { status: "superseded" }],
  [
    { op: "candidate", id: "CAND-1", notes: "n" },
    { status: "chosen", decidedBy: PERSON },
  ],
  [
    { op: "candidate", id: "CAND-1", footprint: "A:B" },
    { status: "candidate", recommended: true, decidedBy: null },
    "CAND-1 returned to candidate (recommended): its footprint changed after the person chose it.",
  ],
  [ask({ for: "agent", answer: "So" }), { status: "answered", answeredBy: AGENT }],
  [
    decide({ decision: "SHT40 on the board, away from heat, until the person says otherwise." }),
    { status: "proposed" },
  ],
  [
    decide({
      steps: ["Wait for a photo from the person", "Ask for the colour in the chat", "Hold it if the person wants more"],
    }),
    { status: "proposed" },
  ],
  [
    decide({ rationale: ["Mains is isolated from the person", "Depends on the answer to Q-1"] }),
    { status: "proposed" },
  ],
  [
    ask({ text: "Are VIN (1) and GND (2) swapped on Rev. B?", context: ["LDO option: 5 V in stock"] }),
    { status: "open" },
  ],
  [EXAMPLE_QUESTION, { status: "open" }],
  [EXAMPLE_DECISION, { status: "proposed" }],
])("an agent may %j", (op, item, note) => {
  const { errors, conflicts, notes, ids, brief } = asAgent(op);
  // A row without a note requires an empty list, so an unexpected remark to the agent also fails.
  expect([errors, conflicts, notes]).toEqual([[], [], note ? [note] : []]);
  // ids[0] is the number given to a new item or the id that was named, so one lookup serves both
  // kinds of row. The fixture is at revision 1, so one change stamps the item with 2.
  expect(findItem(brief, ids[0]!)?.item).toMatchObject({ ...item, rev: 2, by: AGENT });
});

// The third entry is a switch for the sender, not part of the expected words. The same edit of
// REQ-1 reads "back to proposed" from an agent and plain "edited" otherwise, since only the
// agent's edit undoes the agreement.
test.each<[string, BriefOp, "by an agent"?]>([
  ["REQ-1 edited, back to proposed", { op: "requirement", id: "REQ-1", text: "At most 2 mA" }, "by an agent"],
  ["CAND-1 edited, back to candidate", { op: "candidate", id: "CAND-1", footprint: "A:B" }, "by an agent"],
  ["REQ-1 edited", { op: "requirement", id: "REQ-1", text: "At most 2 mA" }],
  ["CAND-1 back to candidate", { op: "candidate", id: "CAND-1", status: "candidate", recommended: true }],
  ["REQ-1 dropped", { op: "requirement", id: "REQ-1", status: "dropped" }],
  ["Q-1 answered", { op: "question", id: "Q-1", answer: "Top" }],
])("others read %j", (words, op, byAgent) => {
  const { changes } = byAgent ? asAgent(op) : apply(brief, [op]);
  expect(changes.map(changeWords)).toEqual([words]);
});

test("the person's answer is to what they were asked", () => {
  const answered = apply(brief, [{ op: "question", id: "Q-1", answer: "Top" }]).brief;
  const changed = (op: Partial<BriefOp<"question">>) => {
    // The agent is said to have seen revision 9, higher than Q-1 has reached, so the person's
    // answer in between raises no conflict.
    const { brief, notes } = apply(answered, [{ op: "question", id: "Q-1", ...op }], AGENT, {
      seen: new Map([["Q-1", 9]]),
    });
    const { status, answer } = brief.questions[0]!;
    // Notes are spread behind status and answer, so a two-element result also proves that no note
    // was given.
    return [status, answer, ...notes];
  };
  // Links do not alter what was asked, so the answer stands. A new text does: the question
  // reopens, its answer becomes null, and the note quotes "Top" so that the old answer is not lost
  // from sight.
  expect(changed({ links: ["J3"] })).toEqual(["answered", "Top"]);
  expect(changed({ text: "Which side has no parts?" })).toEqual([
    "open",
    null,
    "Q-1 is open again: its text changed after the person answered it: Top",
  ]);
});

// Form and consistency rules that hold whoever sends. Values are compared loosely where people
// write them loosely: " a" equals "a" as an option, and lm317 equals LM317 as a part. The
// undefined found overrides the one that part would otherwise supply.
test.each<[BriefOp, string]>([
  [
    { op: "requirement", id: "REQ-9" },
    "ops[0] (requirement REQ-9): No REQ-9. To add a requirement, omit id: new requirements are numbered in order as they are made (from REQ-3)",
  ],
  [{ op: "requirement", id: "REQ-1", text: " " }, "text cannot be empty; remove the requirement instead."],
  [{ op: "function", id: "heat", name: "x" }, "heat is already a note id."],
  [{ op: "note", id: "summary", title: "x" }, "summary is already a summary id."],
  [{ op: "diagram", id: "Power" }, '"Power" is not a diagram id'],
  [{ op: "move", id: "heat", after: "heat" }, "No note heat to move it after."],
  [{ op: "remove", id: "ldo" }, "ldo has candidates (CAND-1, CAND-2, CAND-3)."],
  [ask({ options: ["a", " a"] }), 'options[1]: "a" is given twice.'],
  [{ op: "candidate", id: "CAND-3", mpn: "lm317" }, "CAND-2 already has LM317 for ldo."],
  [part("X1", { found: undefined }), "found {via, url, date} is required"],
  [part("X1", { found: { via: "web", url: "a.example" } }), "found.via web needs found.url"],
  [part("X1", { lcsc: "c1234" }), 'lcsc "c1234" is not an LCSC number'],
  [part("X1", { symbol: "A:B:C" }), 'symbol "A:B:C" is not Lib:Name.'],
  [part("X1", { datasheet: "file:///a.pdf" }), "is neither an https link nor a path."],
])("nobody may %j", (op, reason) => {
  expect(apply(brief, [op]).errors.map(refusalToAgent)).toEqual([expect.stringContaining(reason)]);
});

test("a list tells every reason and every change, and leaves its input alone", () => {
  const before = structuredClone(brief);
  // The first operation is refused, yet the others are still worked through and get ids, so the
  // sender learns all reasons at once. The Brief stays at revision 1 because one error holds back
  // the whole list.
  const refused = apply(brief, [
    { op: "remove", id: "summary" },
    part("X1", { function: "led", status: "chosen" }),
    { op: "candidate", id: "CAND-1", function: "led" },
  ]);
  expect(refused).toMatchObject({ ids: [null, "CAND-4", "CAND-1"], brief: { rev: 1 } });
  // This error belongs to the list and not to one operation: CAND-4 arrives chosen for led while
  // CAND-1, already chosen, moves there. Neither alone would make two.
  expect(refused.errors[1]).toEqual({
    text: "led would have 2 chosen parts (CAND-1, CAND-4). Return all but one to candidate first.",
  });

  const { changes, warnings } = apply(
    brief,
    [
      { op: "decision", id: "DEC-1", links: ["REQ-1", "REQ-3", "REQ-7", "U1", "U2"] },
      { op: "remove", id: "REQ-1" },
      { op: "requirement", text: "New" },
      { op: "move", id: "led", after: null },
      { op: "candidate", id: "CAND-1", recommended: true },
      { op: "candidate", id: "CAND-3", status: "chosen" },
    ],
    PERSON,
    { names: new Set(["U1"]) },
  );
  // Changes come grouped, not in the order sent: REQ-1 is removed second but told last.
  // Recommending CAND-1 takes it from chosen to candidate, which leaves room for CAND-3. ldo
  // counts as changed because it loses its link to REQ-1.
  expect(changes.map(({ id, op, status }) => `${id} ${status ?? op}`)).toEqual([
    "REQ-3 added",
    "led changed",
    "ldo changed",
    "CAND-1 candidate",
    "CAND-3 chosen",
    "DEC-1 changed",
    "REQ-1 removed",
  ]);
  // Links are judged after the whole list: REQ-3 is linked in the first operation and made in the
  // third, yet draws no warning. U1 passes because it is among the design's names.
  expect(warnings).toEqual([
    "REQ-1 was linked from DEC-1, ldo; those links were dropped.",
    'DEC-1 links to "REQ-7", which is not in the Brief or the design.',
    'DEC-1 links to "U2", which is not in the Brief or the design.',
  ]);
  expect(brief).toEqual(before);
});

test("a candidate that becomes another part is said to have the former's specs", () => {
  const specs = [{ param: "Vin max", max: 16 }];
  const of = apply(brief, [{ op: "candidate", id: "CAND-1", mpn: "LT3045/NOPB", specs }], AGENT).brief;
  const renamed = (mpn: string, given = {}) =>
    apply(of, [{ op: "candidate", id: "CAND-1", mpn, ...given }], AGENT).warnings;
  // What follows the slash does not make another part, so LT3045/TR may keep the specs of
  // LT3045/NOPB. LT3042 may not, unless the same operation gives specs, even equal ones.
  expect(renamed("LT3045/TR")).toEqual([]);
  expect(renamed("LT3042", { specs })).toEqual([]);
  expect(renamed("LT3042")).toEqual(["CAND-1 still has the specs given for LT3045/NOPB: give those of LT3042, or []."]);
});

test("a change conflicts when its sender has not seen the item's revision", () => {
  const op: BriefOp = { op: "note", id: "heat", text: "Hot" };
  const conflicts = (...args: Parameters<typeof apply>) => apply(...args).conflicts.length;
  // The item is at revision 1. A base of 0 is out of date and conflicts, 1 matches, and a sender
  // who is not an agent may leave the base out.
  expect([undefined, 0, 1].map((base) => conflicts(brief, [{ ...op, base }]))).toEqual([0, 1, 0]);
  // An agent must have seen the item, so the same operation without a base or a seen map
  // conflicts. An operation that changes nothing does not, nor does one on an item the agent
  // itself wrote last.
  expect(conflicts(brief, [op], AGENT)).toBe(1);
  expect(conflicts(brief, [{ ...op, text: "" }], AGENT)).toBe(0);
  expect(conflicts(asAgent(op).brief, [{ ...op, text: "Own" }], AGENT)).toBe(0);
});
