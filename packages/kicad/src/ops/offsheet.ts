// Tells which parts and labels the call put where nothing is to be drawn: on the sheet's frame or its title block,
// beside the paper, or over another one.

import { type Box, boxesMeet, grow } from "@gavrovesk/protocol/box";
import { unique } from "@gavrovesk/protocol/lists";
import { round4 } from "@gavrovesk/protocol/rounding";
import { firstFew } from "@gavrovesk/protocol/text";
import { type CstList, childrenOf } from "../cst.js";
import {
  key,
  ownRefs,
  paperOf,
  pointAt,
  properties,
  type SheetFile,
  symbolPins,
  TITLE_BLOCK,
  uuidOf,
} from "../schematic.js";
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

/** A new project's connection grid, in mm. Its ERC warns of pins and wires that are off it; few projects set another. */
const GRID = 1.27;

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

/**
 * The parts that the call put where their pins are off the connection grid. Pins that are off it by their symbol's own
 * drawing are not told of.
 */
export function offGrid(call: Call): string[] {
  const before = new Set(itemsOf(call.project.sheet(call.sheet.file)).map(idOf));
  const parts = childrenOf(call.sheet.root, "symbol").flatMap((sym) => {
    const library = call.sheet.placedLib(sym);
    if (before.has(idOf(sym)) || !library || ownRefs(sym, call.paths)[0]?.startsWith("#")) return [];
    const pins = symbolPins(sym, library).map(({ at }) => at);
    const [dx, dy] = [offBy(pins.map(({ x }) => x)), offBy(pins.map(({ y }) => y))];
    if (dx === null || dy === null || (dx === 0 && dy === 0)) return [];
    const { x, y } = pointAt(sym);
    return `${nameOf(sym, call.paths)} at ${spot([x, y])}, nearest on it ${spot([x - dx, y - dy])}`;
  });
  return parts.length > 0 ? [`pins off the usual ${GRID} mm grid: ${firstFew(parts, 8, "; ")}`] : [];
}

/** How far all these coordinates are off the grid; null where they aren't off it alike. */
function offBy(coordinates: readonly number[]): number | null {
  const [first = 0, ...others] = coordinates.map((at) => round4(at - Math.round(at / GRID) * GRID));
  return others.every((off) => Math.abs(off - first) < 1e-3) ? first : null;
}

/**
 * Pairs of parts and labels of which the call put one on the other: a part's body on a body, or a label so far over
 * another or a body that it can't be read. Units of one part may share a place, and so may labels of one name.
 */
export function overlaid(call: Call): string[] {
  const before = new Set(itemsOf(call.project.sheet(call.sheet.file)).map(idOf));
  const drawn = itemsOf(call.sheet).flatMap((item) => {
    const isPart = item.name === "symbol";
    const [box] = isPart ? bodyOf(item, call.sheet.placedLib(item)) : [labelBox(item)];
    const name = isPart ? ownRefs(item, call.paths)[0] : nameOf(item, call.paths);
    if (!name || !box || name.startsWith("#")) return [];
    const inner = grow(box, isPart ? -TOUCH : -STRUCK * Math.min(box.x2 - box.x1, box.y2 - box.y1));
    return { name, box, inner, item, isPart, isNew: !before.has(idOf(item)) };
  });
  const pairs = drawn.flatMap(({ name, box, inner, item, isPart, isNew }, i) => {
    if (!isNew) return [];
    const { x, y } = pointAt(item);
    return drawn
      .filter((other, j) => other.name !== name && !(other.isNew && j < i))
      .filter((other) => (isPart && !other.isPart ? boxesMeet(box, other.inner) : boxesMeet(other.box, inner)))
      .map((other) => `${name} and ${other.name} at ${spot([x, y])}`);
  });
  // Two labels of one net may lie on the same other one.
  return pairs.length > 0 ? [`drawn over each other: ${firstFew(unique(pairs), 8, ", ")}`] : [];
}

/** Bodies may touch by so much, in mm. */
const TOUCH = 0.25;
/** Labels may by so much of their height: from half of it on, the frame of a global one strikes the other's text out. */
const STRUCK = 0.45;

/** A power symbol is known by its net. */
function nameOf(item: CstList, paths: readonly string[]): string | undefined {
  if (item.name !== "symbol") return `the label ${textOfLabel(item)}`;
  const [ref] = ownRefs(item, paths);
  return ref?.startsWith("#") ? properties(item).get("Value") : ref;
}

const itemsOf = ({ root }: SheetFile): CstList[] => ["symbol", ...LABELS].flatMap((kind) => childrenOf(root, kind));

/** Of an item at its place: one that was moved is another. */
const idOf = (item: CstList): string => `${uuidOf(item)} ${key(pointAt(item))}`;
