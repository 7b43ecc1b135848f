// Turns parts straight that wait beside the board at another angle than a quarter turn, as one does that was taken off
// it: they are only placed at quarter turns, and the box round one that lies askew is up to twice as large.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { editItems } from "@gavrovesk/kicad/pcbops";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import type { RotateOp } from "../../design/pcbops/types.js";
import { partsOf } from "../checks.js";

export function straightOps(board: BoardFile, waiting: ReadonlySet<string>): { ops: RotateOp[]; board: BoardFile } {
  const outline = boardOutline(board).box;
  const ops = [...waiting].flatMap((ref): RotateOp[] => {
    const part = partsOf(board).get(ref);
    if (!part || part.angle % 90 === 0 || (outline && boxHolds(outline, part.at))) return [];
    return [{ op: "rotate", ref, angle: (Math.round(part.angle / 90) * 90) % 360 }];
  });
  return { ops, board: ops.length > 0 ? editItems(board, ops, {}).board : board };
}
