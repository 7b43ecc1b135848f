// Finds where a new label, power symbol or text can be read: where it lies on nothing else, and nothing on it.

import { areaOf, type Box, boxesMeet, commonBox, grow } from "@gavrovesk/protocol/box";
import { clamp } from "@gavrovesk/protocol/order";
import { atomsOf, type CstList, child, childrenOf, readOnce } from "../cst.js";
import { key, pointAt, type SheetFile, type SheetPoint, type SymbolPin, symbolPins } from "../schematic.js";
import { LABELS, linesOf, pointsOf } from "../sheetitems.js";
import { boxAround, fieldBoxes, isHidden, labelBox, textBox } from "../sheettexts.js";
import { bodyBox } from "../swap/paths.js";
import { indexOf } from "../swap/sheetindex.js";
import { once } from "../util.js";
import { isLabel } from "./wiring.js";

/** What a label covers, or a symbol with its texts. */
export function coveredBy(item: CstList, library?: CstList): Box[] {
  return isLabel(item) ? [labelBox(item)] : [...textsOf(item), ...bodyOf(item, library)];
}

/** None where a symbol draws no body. */
export function bodyOf(symbol: CstList, library: CstList | undefined): readonly Box[] {
  if (!library) return [];
  const known = bodyKept(symbol);
  const drawing = bodyKept(library);
  if (known.drawing !== drawing) {
    const body = bodyBox(symbol, library);
    Object.assign(known, { drawing, boxes: body ? [{ x1: body.x0, y1: body.y0, x2: body.x1, y2: body.y1 }] : [] });
  }
  return known.boxes;
}

/**
 * The body that a symbol showed when last asked, and of which drawing; a library symbol's own
 * entry stands for its drawing.
 */
const bodyKept = readOnce((): { drawing?: object; boxes: readonly Box[] } => ({ boxes: [] }));

const textsOf = readOnce(fieldBoxes);

/** All that a sheet has, but for some symbols and labels, and for the texts of others. */
export function coveredBeside(
  sheet: SheetFile,
  left: ReadonlySet<CstList>,
  textless: ReadonlySet<CstList> = new Set(),
): Box[] {
  const labels = LABELS.flatMap((kind) => childrenOf(sheet.root, kind));
  const freed = new Set(labels.filter((label) => left.has(label)).map((label) => key(pointAt(label))));
  return [
    ...sheet.symbols().flatMap((symbol) => {
      const library = sheet.placedLib(symbol);
      const texts = textless.has(symbol) ? [] : textsOf(symbol);
      return left.has(symbol) ? [] : [...texts, ...bodyOf(symbol, library), ...pinsOf(symbol, library)];
    }),
    ...labels.flatMap((label) => (left.has(label) ? [] : labelBox(label))),
    ...childrenOf(sheet.root, "text").map((text) => textBox(text)),
    ...childrenOf(sheet.root, "sheet").map(frameOf),
    ...linesOf(sheet).map(boxAround),
    ...pointsOf(sheet).flatMap((point) => (freed.has(key(point)) ? [] : boxAround([point]))),
  ];
}

function frameOf(subsheet: CstList): Box {
  const { x, y } = pointAt(subsheet);
  const [width = 0, height = 0] = atomsOf(child(subsheet, "size")).map(Number);
  return { x1: x, y1: y, x2: x + width, y2: y + height };
}

/** A symbol's pins, from its body on. */
export function pinLines(symbol: CstList, library: CstList | undefined): { from: SheetPoint; pin: SymbolPin }[] {
  const [body] = bodyOf(symbol, library);
  if (!library || !body) return [];
  return symbolPins(symbol, library).map((pin) => {
    const from = { x: clamp(pin.at.x, body.x1, body.x2), y: clamp(pin.at.y, body.y1, body.y2) };
    return { from, pin };
  });
}

/** Pins with their numbers. KiCad writes these above a pin that lies, and to the left of one that stands. */
export function pinsOf(symbol: CstList, library: CstList | undefined): Box[] {
  const numbers = library && child(library, "pin_numbers");
  const high = numbers && isHidden(numbers) ? 0 : NUMBER;
  return pinLines(symbol, library).map(({ from, pin: { at, out } }) => {
    const { x1, y1, x2, y2 } = boxAround([from, at]);
    return out.y === 0 ? { x1, y1: y1 - high, x2, y2 } : { x1: x1 - high, y1, x2, y2 };
  });
}

/** The way out of a pin, to some length. */
export function wayOut(from: SheetPoint, { at, out }: Pick<SymbolPin, "at" | "out">, length: number): Box {
  const { x1, y1, x2, y2 } = boxAround([from, { x: at.x + out.x * length, y: at.y + out.y * length }]);
  const [wide, high] = out.y === 0 ? [0, ASIDE] : [ASIDE, 0];
  return { x1: x1 - wide, y1: y1 - high, x2: x2 + wide, y2: y2 + high };
}

/** Where the names of the pins will stand that nothing is drawn to yet. */
export const waysLeft = once((sheet: SheetFile): { at: string; out: SheetPoint; box: Box }[] =>
  indexOf(sheet).pins.flatMap(({ pin, power }) => {
    const at = key(pin.at);
    const isLeft =
      !power &&
      sheet
        .connectionPoints()
        .get(at)!
        .every((what) => what.startsWith("pin "));
    return isLeft ? { at, out: pin.out, box: wayOut(pin.at, pin, NAME) } : [];
  }),
);

/**
 * The first place where a drawing lies on nothing, else the one where it lies on the least. The usual place is left
 * only for one where half as much is covered.
 */
export function clearest<Place>(
  places: readonly Place[],
  overlapsAt: (place: Place) => number,
  usual?: Place,
): Place | undefined {
  let best: { place: Place; over: number } | undefined;
  for (const place of places) {
    const over = overlapsAt(place);
    if (over === 0) return place;
    if (!best || over < best.over) best = { place, over };
  }
  return best && usual !== undefined && overlapsAt(usual) <= 2 * best.over ? usual : best?.place;
}

/** How much some boxes lie on what is drawn: 1 for each item, and the area in mm². */
export function overlaps(boxes: readonly Box[], drawn: readonly Box[]): number {
  let over = 0;
  for (const box of boxes) {
    const inner = grow(box, -NEAR);
    for (const one of drawn) if (boxesMeet(one, inner)) over += 1 + areaOf(commonBox(grow(one, PEN), grow(inner, PEN)));
  }
  return over;
}

/** In mm. A supply's name and the label on the next grid line touch by half of it. */
const NEAR = 0.1;
/** Half of what a line takes in breadth, in mm. */
const PEN = 0.25;
/** How high a pin's number reaches, in mm. */
const NUMBER = 1.5;
/**
 * How much is kept free to the sides of the way out of a pin, and how far that leads where a name will stand, in mm.
 */
const ASIDE = 0.5;
const NAME = 10.16;
