// Picks the operations for which a board has room, where it is no fault if there is none.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { EditError } from "@gavrovesk/kicad/errors";
import type { PcbOp } from "../pcbops.js";

/** Those operations that find room, each after the ones before it. */
export function fitting<Op extends PcbOp>(
  ops: readonly Op[],
  board: BoardFile,
  draw: (board: BoardFile, ops: readonly Op[]) => BoardFile,
): Op[] {
  let drawn = board;
  return ops.filter((op) => {
    try {
      drawn = draw(drawn, [op]);
      return true;
    } catch (error) {
      if (error instanceof EditError) return false;
      throw error;
    }
  });
}
