// What placing a block and repeating a copy have in common.

import type { PcbOp } from "../../design/types.js";

/** The operations that another stands for, or the sentence that refuses it. */
export type Expansion = { ops: PcbOp[]; notes: string[] } | string;

export const needsDesign = (op: string): string => `Not done: ${op} needs the board and the schematic’s netlist.`;
