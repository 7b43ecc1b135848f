// Every change to the layout plan is a list of operations, which apply in order to a copy: all of them, or none. A
// refused one does not end the list, so that one answer names every reason.

import type { DocChange } from "@gavrovesk/protocol/events";
import type { LayoutOp } from "@gavrovesk/protocol/layout/ops";
import type { DocConflict, Refusal } from "@gavrovesk/protocol/wire/documents";
import { conflictOf, OpError, type Touched } from "../docstore/ops.js";
import { diffLayouts, sortNumbered } from "./model/items.js";
import { findItem, itemsOf, type LayoutItem, type LayoutRecord, LIMITS } from "./model.js";
import { anchor, edge, layers, outline, passive, region } from "./ops/board.js";
import type { Draft, LayoutOpsContext } from "./ops/draft.js";
import {
  classRow,
  group,
  leaveOwned,
  sharedNets,
  tellDropped,
  tellFiner,
  tellGaps,
  tellPairs,
  tellUnsized,
} from "./ops/nets.js";
import { decision, remove, step, waiver } from "./ops/numbered.js";

export type { EdgeReading, LayoutOpsContext } from "./ops/draft.js";
export { phaseOfRule } from "./ops/numbered.js";

export interface LayoutOpsResult {
  /** The copy. It must not be saved when there is an error or a conflict. */
  layout: LayoutRecord;
  changes: DocChange[];
  /** For each operation, the item that it touched; null for one that was refused. */
  ids: (string | null)[];
  warnings: string[];
  notes: string[];
  errors: Refusal[];
  conflicts: DocConflict<LayoutItem>[];
}

const KINDS: { [Kind in LayoutOp["op"]]: (draft: Draft, op: LayoutOp<Kind>) => Touched } = {
  class: classRow,
  group,
  layers,
  outline,
  edge,
  region,
  anchor,
  passive,
  step,
  decision,
  waiver,
  remove,
};

/** Changes none of its arguments: the store runs it again when the file changed meanwhile. */
export function applyLayoutOps(
  before: LayoutRecord,
  ops: readonly LayoutOp[],
  context: LayoutOpsContext,
): LayoutOpsResult {
  const layout = structuredClone(before);
  const draft: Draft = {
    layout,
    context,
    agent: context.by.kind === "agent",
    label: "",
    notes: [],
    adopted: new Map(),
    replaced: new Map(),
  };
  const errors: Refusal[] = ops.length > LIMITS.ops ? [{ text: `At most ${LIMITS.ops} operations per change.` }] : [];
  const bases = new Map<string, number | undefined>();
  const ids = structuredClone(ops).map((op, i) => {
    draft.label = labelOf(op);
    try {
      const { id, existed } = KINDS[op.op](draft, op as never);
      if (existed) bases.set(id, op.base);
      return id;
    } catch (error) {
      if (!(error instanceof OpError)) throw error;
      errors.push({ where: `ops[${i}] (${draft.label}): `, text: error.message });
      return null;
    }
  });
  leaveOwned(draft);
  tellDropped(draft);
  tellGaps(draft, ops);
  tellPairs(draft, ops);
  tellFiner(draft, ops);
  tellUnsized(draft, ops);
  sortNumbered(layout);
  if (errors.length === 0) errors.push(...sharedNets(before, layout).map((text) => ({ text })));

  const { rev, at, by } = context;
  const changes = diffLayouts(before, layout);
  const changed = new Set(changes.map(({ id }) => id));
  for (const { id, item } of itemsOf(layout)) if (changed.has(id)) Object.assign(item, { rev, at, by });
  const conflicts = changes.flatMap(
    (change) => conflictOf(findItem(before, change.id)?.item, change, bases, context) ?? [],
  );
  if (errors.length === 0 && conflicts.length === 0) layout.rev = rev;
  return { layout, changes, ids, warnings: [], notes: draft.notes, errors, conflicts };
}

function labelOf(op: LayoutOp): string {
  if (op.op === "waiver") return `waiver ${op.rule} ${op.target}`;
  const id = "ref" in op ? op.ref : "id" in op ? op.id : undefined;
  return id === undefined ? op.op : `${op.op} ${id}`;
}
