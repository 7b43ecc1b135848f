// On which side of the board a part stands that serves a pin.

import { type BoardFile, expandLayers, type PadInfo } from "@gavrovesk/kicad/board";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { editItems } from "@gavrovesk/kicad/pcbops";
import { anchorPad } from "./beside.js";
import { isWithin, partsOf } from "./taken.js";

const OUTER = ["F.Cu", "B.Cu"];

/** Whether a part's pad has the board between itself and the pin of its net that it serves; a drilled one never has. */
export function isBehind(board: BoardFile, ref: string, anchor: string): boolean {
  const pin = anchorPad(partsOf(board), anchor)?.pad;
  const own = board.footprint(ref)?.pads.find(({ net }) => net !== undefined && net === pin?.net);
  const reaches = (pad: PadInfo, layer: string) => expandLayers(pad.layers).includes(layer);
  return pin !== undefined && own !== undefined && !OUTER.some((layer) => reaches(pin, layer) && reaches(own, layer));
}

/**
 * Whether a part has to go to the back for its pin. Only a new one does, which waits beside the board on the front:
 * any other's side was chosen.
 */
export function belongsOnBack(board: BoardFile, ref: string, anchor: string): boolean {
  const part = board.footprint(ref);
  const outline = boardOutline(board).box;
  const isNew = part?.side === "front" && outline !== null && !isWithin(outline, part.at);
  return isNew && isBehind(board, ref, anchor);
}

/** The board with a part on its back, wherever it lies. */
export const onBack = (board: BoardFile, ref: string): BoardFile =>
  editItems(board, [{ op: "place", ref, side: "back" }], {}).board;
