// Tells whether a new label or power symbol can be read where it would be drawn: whether it lies on nothing else, and
// nothing on it.

import { type Box, boxesMeet, grow } from "@gavrovesk/protocol/box";
import { atomsOf, type CstList, child, childrenOf, readOnce } from "../cst.js";
import { pointAt, type SheetFile } from "../schematic.js";
import { LABELS, linesOf, pointsOf } from "../sheetitems.js";
import { boxAround, fieldBoxes, labelBox, textBox } from "../sheettexts.js";
import { bodyBox } from "../swap/paths.js";
import { once } from "../util.js";
import { isLabel } from "./wiring.js";

/** What a label covers, or a symbol with its texts. */
export function coveredBy(item: CstList, library?: CstList): Box[] {
  return isLabel(item) ? [labelBox(item)] : [...textsOf(item), ...bodyOf(item, library)];
}

/** None where a symbol draws no body. */
export function bodyOf(symbol: CstList, library: CstList | undefined): Box[] {
  const body = library && bodyBox(symbol, library);
  return body ? [{ x1: body.x0, y1: body.y0, x2: body.x1, y2: body.y1 }] : [];
}

const textsOf = readOnce(fieldBoxes);

const coveredOn = once((sheet: SheetFile) => coveredBeside(sheet, new Set()));

/** All that a sheet has, but for some symbols. */
export const coveredBeside = (sheet: SheetFile, left: ReadonlySet<CstList>): Box[] => [
  ...sheet.symbols().flatMap((symbol) => (left.has(symbol) ? [] : coveredBy(symbol, sheet.placedLib(symbol)))),
  ...LABELS.flatMap((kind) => childrenOf(sheet.root, kind)).map(labelBox),
  ...childrenOf(sheet.root, "text").map((text) => textBox(text)),
  ...childrenOf(sheet.root, "sheet").map(frameOf),
  ...linesOf(sheet).map(boxAround),
  ...pointsOf(sheet).map((point) => boxAround([point])),
];

function frameOf(subsheet: CstList): Box {
  const { x, y } = pointAt(subsheet);
  const [width = 0, height = 0] = atomsOf(child(subsheet, "size")).map(Number);
  return { x1: x, y1: y, x2: x + width, y2: y + height };
}

/** Whether none of these boxes lies on what the sheet has, or on `planned`. */
export const isClear = (sheet: SheetFile, boxes: readonly Box[], planned: readonly Box[]): boolean =>
  ![coveredOn(sheet), planned].some((drawn) =>
    drawn.some((one) => boxes.some((box) => boxesMeet(grow(one, -NEAR), box))),
  );

/** In mm. A supply's name and the label on the next grid line touch by half of it. */
export const NEAR = 0.1;
