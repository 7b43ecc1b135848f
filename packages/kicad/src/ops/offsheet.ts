// Tells which parts and labels the call put where the sheet is not drawn any more: on its frame, or beside the paper.

import { type CstList, childrenOf } from "../cst.js";
import { key, ownRefs, paperOf, pointAt, properties, type SheetFile, uuidOf } from "../schematic.js";
import { LABELS } from "../sheetitems.js";
import { labelBox } from "../sheettexts.js";
import { type Call, spot } from "./call.js";
import { textOfLabel } from "./wiring.js";

/** From the paper's edge to the frame of KiCad's own drawing sheet, in mm. */
const FRAME = 10;

export function offSheet(call: Call): string[] {
  const [width, height] = paperOf(call.sheet.root);
  const before = new Set(itemsOf(call.project.sheet(call.sheet.file)).map(idOf));
  return itemsOf(call.sheet).flatMap((item) => {
    if (before.has(idOf(item))) return [];
    const { x, y } = pointAt(item);
    const { x1, y1, x2, y2 } = item.name === "symbol" ? { x1: x, y1: y, x2: x, y2: y } : labelBox(item);
    if (x1 >= FRAME && y1 >= FRAME && x2 <= width - FRAME && y2 <= height - FRAME) return [];
    return `${nameOf(item, call.paths)} at ${spot([x, y])}`;
  });
}

/** A power symbol is known by its net. */
function nameOf(item: CstList, paths: readonly string[]): string | undefined {
  if (item.name !== "symbol") return `the label ${textOfLabel(item)}`;
  const [ref] = ownRefs(item, paths);
  return ref?.startsWith("#") ? properties(item).get("Value") : ref;
}

const itemsOf = ({ root }: SheetFile): CstList[] => ["symbol", ...LABELS].flatMap((kind) => childrenOf(root, kind));

/** Of an item at its place: one that was moved is another. */
const idOf = (item: CstList): string => `${uuidOf(item)} ${key(pointAt(item))}`;
