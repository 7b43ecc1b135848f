// The operations that stand for many on whole regions of the plan. Not built yet: each function refuses with a sentence.

import type { PcbOp } from "../design/types.js";
import { notBuilt } from "../hub/core.js";
import type { ProposedClass } from "./classify.js";
import type { LayoutRecord } from "./model.js";
import type { LayoutFacts } from "./walk.js";

/** The operations that another stands for, or the sentence that refuses it. */
export type Expansion = { ops: PcbOp[]; notes: string[] } | string;

export function blockOps(
  _facts: LayoutFacts,
  _layout: LayoutRecord,
  _proposal: readonly ProposedClass[],
  _region: string,
): Expansion {
  throw notBuilt("Placing whole regions");
}

export function replicateOps(
  _facts: LayoutFacts,
  _layout: LayoutRecord,
  _proposal: readonly ProposedClass[],
  _from: string,
  _to?: readonly string[],
): Expansion {
  throw notBuilt("Repeating a placement");
}

export function replicateCopperOps(
  _facts: LayoutFacts,
  _layout: LayoutRecord,
  _proposal: readonly ProposedClass[],
  _from: string,
  _to?: readonly string[],
): Expansion {
  throw notBuilt("Repeating copper");
}
