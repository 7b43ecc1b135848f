// Runs a list of operations on a copy of the Brief. A refused one leaves there what it had set so far, and the later
// ones still run, so that one answer names every reason.

import { isBriefId, isBriefSlug } from "@gavrovesk/protocol/brief";
import { type Brief, type BriefItem, candidatesOf, findItem, LIMITS } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import type { DocChange } from "@gavrovesk/protocol/events";
import type { DocConflict, Refusal } from "@gavrovesk/protocol/wire/documents";
import { conflictOf, OpError, type Touched } from "../../docstore/ops.js";
import { diffBriefs, sortNumbered } from "../model.js";
import { candidate } from "./candidate.js";
import { diagram, fn, move, note, remove, summary } from "./named.js";
import { decision, question, requirement } from "./numbered.js";
import { type BriefEditContext, linksOf, type Step } from "./step.js";

export interface BriefApplyResult {
  /** The copy. It must not be saved when there is an error or a conflict. */
  brief: Brief;
  changes: DocChange[];
  /** For each operation, the item that it touched; null for one that was refused. */
  ids: (string | null)[];
  warnings: string[];
  /** For the agent to pass on. */
  notes: string[];
  errors: Refusal[];
  conflicts: DocConflict<BriefItem>[];
}

/** Changes neither the Brief nor the context. */
export function applyOps(before: Brief, ops: readonly BriefOp[], context: BriefEditContext): BriefApplyResult {
  const brief = structuredClone(before);
  const step: Step = {
    brief,
    context,
    agent: context.by.kind === "agent",
    label: "",
    links: [],
    warnings: [],
    notes: [],
  };
  const errors: Refusal[] = ops.length > LIMITS.ops ? [{ text: `At most ${LIMITS.ops} operations per change.` }] : [];
  const moved = new Set<string>();
  const bases = new Map<string, number | undefined>();
  const ids = ops.map((op, i) => {
    try {
      const { id, existed } = applyOne(step, op);
      if (existed) bases.set(id, op.base);
      if (op.op === "move") moved.add(id);
      return id;
    } catch (error) {
      if (!(error instanceof OpError)) throw error;
      const where = `ops[${i}] (${step.label}): `;
      errors.push(...[error.message, ...error.more].map((text) => ({ where, text })));
      return null;
    }
  });
  sortNumbered(brief);
  errors.push(...chosenTwice(brief).map((text) => ({ text })));

  const { rev, at, by } = context;
  const changes = diffBriefs(before, brief, moved);
  for (const { id, op } of changes) if (op !== "removed") Object.assign(findItem(brief, id)!.item, { rev, at, by });
  const conflicts = changes.flatMap(
    (change) => conflictOf(findItem(before, change.id)?.item, change, bases, context) ?? [],
  );
  if (errors.length === 0 && conflicts.length === 0) brief.rev = rev;
  const warnings = [...new Set([...step.warnings, ...looseLinks(step)])];
  return { brief, changes, ids, warnings, notes: step.notes, errors, conflicts };
}

const KINDS: { [Kind in BriefOp["op"]]: (step: Step, op: BriefOp<Kind>) => Touched } = {
  summary,
  requirement,
  function: fn,
  candidate,
  diagram,
  decision,
  question,
  note,
  move,
  remove,
};

/** Throws an `OpError` when the operation is refused. */
export function applyOne(step: Step, op: BriefOp): Touched {
  step.label = op.op;
  return KINDS[op.op](step, op as never);
}

function chosenTwice(brief: Brief): string[] {
  return brief.functions.flatMap(({ id }) => {
    const chosen = candidatesOf(brief, id)
      .filter(({ status }) => status === "chosen")
      .map((part) => part.id);
    if (chosen.length < 2) return [];
    return `${id} would have ${chosen.length} chosen parts (${chosen.join(", ")}). Return all but one to candidate first.`;
  });
}

/** Looked at last, since a link may name what a later operation adds. */
function looseLinks({ brief, context: { names }, links }: Step): string[] {
  const resolves = (link: string) =>
    findItem(brief, link) !== null || (names ? names.has(link) : !isBriefId(link) && !isBriefSlug(link));
  return links.flatMap(({ id, link }) => {
    const holder = findItem(brief, id);
    if (!holder || !linksOf(holder.item).includes(link) || resolves(link)) return [];
    return `${id} links to "${link}", which is not in the Brief${names ? " or the design" : ""}.`;
  });
}
