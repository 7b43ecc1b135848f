// What placing a block and repeating a copy have in common.

import type { PcbOp } from "../../design/types.js";
import type { HotLoop } from "./hotloop.js";

/** The operations that another stands for, or the sentence that refuses it. */
export type Expansion = Expanded | string;

export interface Expanded {
  ops: PcbOp[];
  notes: string[];
  /** The parts of a block that stays as it is. */
  standing?: readonly string[];
  /** To be measured once everything is in its place. */
  hotLoops?: HotLoop[];
}

export const needsDesign = (op: string): string => `Not done: ${op} needs the board and the schematic’s netlist.`;
