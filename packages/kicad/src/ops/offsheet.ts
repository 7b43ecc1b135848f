// Tells which parts and labels the call put where nothing is to be drawn: on the sheet's frame or its title block,
// beside the paper, or over another part.

import { type Box, boxesMeet, grow } from "@gavrovesk/protocol/box";
import { firstFew } from "@gavrovesk/protocol/text";
import { type CstList, childrenOf } from "../cst.js";
import { key, ownRefs, paperOf, pointAt, properties, type SheetFile, TITLE_BLOCK, uuidOf } from "../schematic.js";
import { LABELS } from "../sheetitems.js";
import { labelBox } from "../sheettexts.js";
import { type Call, spot } from "./call.js";
import { bodyOf } from "./clear.js";
import { textOfLabel } from "./wiring.js";

/** From the paper's edge to the frame of KiCad's own drawing sheet, in mm. */
const FRAME = 10;

/** All round the sheet's frame, as far as anything drawn from within may reach. */
export function besideFrame(sheet: SheetFile): Box[] {
  const [width, height] = paperOf(sheet.root);
  const [x1, y1, x2, y2] = [-width, -height, 2 * width, 2 * height];
  return [
    { x1, y1, x2, y2: FRAME },
    { x1, y1: height - FRAME, x2, y2 },
    { x1, y1: FRAME, x2: FRAME, y2: height - FRAME },
    { x1: width - FRAME, y1: FRAME, x2, y2: height - FRAME },
  ];
}

export function offSheet(call: Call): string[] {
  const [width, height] = paperOf(call.sheet.root);
  const before = new Set(itemsOf(call.project.sheet(call.sheet.file)).map(idOf));
  const outside: string[] = [];
  const onTitle: string[] = [];
  for (const item of itemsOf(call.sheet)) {
    if (before.has(idOf(item))) continue;
    const { x, y } = pointAt(item);
    const { x1, y1, x2, y2 } = item.name === "symbol" ? { x1: x, y1: y, x2: x, y2: y } : labelBox(item);
    const isInside = x1 >= FRAME && y1 >= FRAME && x2 <= width - FRAME && y2 <= height - FRAME;
    const isOnTitle = x2 > width - TITLE_BLOCK.width && y2 > height - TITLE_BLOCK.height;
    if (!isInside || isOnTitle) (isInside ? onTitle : outside).push(`${nameOf(item, call.paths)} at ${spot([x, y])}`);
  }
  return [
    ...(outside.length > 0 ? [`outside the sheet’s frame: ${firstFew(outside, 8, ", ")}`] : []),
    ...(onTitle.length > 0 ? [`on the sheet’s title block: ${firstFew(onTitle, 8, ", ")}`] : []),
  ];
}

/** Pairs of parts of which the call put one with its body on the other's. Units of one part may share a place. */
export function overlaid(call: Call): string[] {
  const before = new Set(call.project.sheet(call.sheet.file).symbols().map(idOf));
  const parts = call.sheet.symbols().flatMap((symbol) => {
    const [ref] = ownRefs(symbol, call.paths);
    const [body] = bodyOf(symbol, call.sheet.placedLib(symbol));
    return ref && body && !ref.startsWith("#") ? { ref, body, symbol, isNew: !before.has(idOf(symbol)) } : [];
  });
  const pairs = parts.flatMap((part, i) => {
    if (!part.isNew) return [];
    const inner = grow(part.body, -TOUCH);
    const { x, y } = pointAt(part.symbol);
    return parts
      .filter((other, j) => other.ref !== part.ref && !(other.isNew && j < i) && boxesMeet(other.body, inner))
      .map((other) => `${part.ref} and ${other.ref} at ${spot([x, y])}`);
  });
  return pairs.length > 0 ? [`drawn over each other: ${firstFew(pairs, 8, ", ")}`] : [];
}

/** Bodies may touch by so much, in mm. */
const TOUCH = 0.25;

/** A power symbol is known by its net. */
function nameOf(item: CstList, paths: readonly string[]): string | undefined {
  if (item.name !== "symbol") return `the label ${textOfLabel(item)}`;
  const [ref] = ownRefs(item, paths);
  return ref?.startsWith("#") ? properties(item).get("Value") : ref;
}

const itemsOf = ({ root }: SheetFile): CstList[] => ["symbol", ...LABELS].flatMap((kind) => childrenOf(root, kind));

/** Of an item at its place: one that was moved is another. */
const idOf = (item: CstList): string => `${uuidOf(item)} ${key(pointAt(item))}`;
