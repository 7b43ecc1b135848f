// Picks the operations for which a board has room, where it is no fault if there is none.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { EditError } from "@gavrovesk/kicad/errors";
import type { PcbOp } from "../pcbops.js";

/** Those operations that find room, each after the ones before it, and the board that they leave. */
export function fitting<Op extends PcbOp>(
  ops: readonly Op[],
  start: BoardFile,
  draw: (board: BoardFile, ops: readonly Op[]) => BoardFile,
): { ops: Op[]; board: BoardFile } {
  let board = start;
  const drawn = ops.filter((op) => {
    try {
      board = draw(board, [op]);
      return true;
    } catch (error) {
      if (error instanceof EditError) return false;
      throw error;
    }
  });
  return { ops: drawn, board };
}
