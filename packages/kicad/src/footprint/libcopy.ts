/**
 * A board's own footprint as a library would have it: unturned, on the front, and without what is one part's alone.
 * Many projects come without their libraries, and the board is all that knows their footprints.
 */

import type { BoardFile, FootprintInfo } from "../board.js";
import { format, isFList, type KicadItem, kw, L, str, toForm } from "../format.js";
import { atomText } from "../formvalues.js";
import { MANDATORY } from "./place.js";
import { turnFootprint } from "./turn.js";

/** Says in KiCad's own libraries what made a footprint, so it is the same on every part. */
const GENERATOR = "KiLib_Generator";

export function libraryCopy(board: BoardFile, { node, at, angle, side }: FootprintInfo): string {
  const placed = toForm(board.text, node);
  const options = { kicad: board.syntax, layers: board.layers };
  const flat = turnFootprint(placed, { at, angle, side }, { at: [0, 0], angle: 0, side: "front" }, options);
  const items = flat.items.flatMap((item): KicadItem | KicadItem[] => {
    if (!isFList(item) || item.name !== "property") return item;
    const name = atomText(item.items[0]) ?? "";
    if (name === GENERATOR) return item;
    return MANDATORY.includes(name) ? { ...item, items: item.items.with(1, str("")) } : [];
  });
  items.splice(1, 0, L("version", kw(String(board.version))));
  return format({ ...flat, items });
}
