// Finds places for the texts of parts that were placed or turned, and chooses which of them show. A library knows
// nothing of what stands beside a part, and KiCad turns a part's fields with it: one beside an upright capacitor stands
// above a turned one, and runs through what is drawn there.

import { type Box, centreOf } from "@gavrovesk/protocol/box";
import { groupBy } from "@gavrovesk/protocol/lists";
import { round4 } from "@gavrovesk/protocol/rounding";
import { atomsOf, type CstList, child } from "../cst.js";
import { TextEdit } from "../edit.js";
import { L } from "../format.js";
import {
  angleAt,
  fieldName,
  firstAtom,
  orientation,
  pointAt,
  properties,
  type SheetFile,
  uuidOf,
} from "../schematic.js";
import { cstToForm, hidden } from "../sheetitems.js";
import { boxAround, shownFields } from "../sheettexts.js";
import { once } from "../util.js";
import { type Call, commit } from "./call.js";
import { bodyOf, clearest, coveredBeside, overlaps, pinLines, pinsOf, wayOut } from "./clear.js";
import { justified } from "./embed.js";

/** Where a text is drawn: its middle's height, and its middle or the end that `side` names. */
interface Spot {
  x: number;
  y: number;
  side: "left" | "right" | undefined;
}

/** From a body to the middle of a text above or below it, and from one line of the usual size to the next, in mm. */
const ABOVE = 1.27;
const LINE = 2.032;
const USUAL = 1.27;
/** From a body to a text beside it. */
const BESIDE = 0.635;
/** Between two parts' texts that stand above each other. */
const GAP = 0.25;
/** A body of more than this is that of a chip, in mm. */
const LARGE = 7;
/** How much of a wire out of a pin is kept free. */
const STUB = 2.54;

/** Run when all is drawn. Texts that are free where the library or their part's turn has them stay there. */
export function placeFields(call: Call): void {
  const { sheet } = call;
  const unsettled = sheet.symbols().filter((sym) => call.unsettled.has(uuidOf(sym)));
  // in the order in which a sheet is read: that of the file is by uuid, which would have a column's texts lie at random
  unsettled.sort((a, b) => pointAt(a).y - pointAt(b).y || pointAt(a).x - pointAt(b).x);
  if (unsettled.length === 0) return;
  const edit = new TextEdit(sheet.text);
  const bodies = unsettled.flatMap((sym) => bodyOf(sym, sheet.placedLib(sym)).map((box) => ({ sym, box })));
  const wiresOut = (sym: CstList) =>
    pinLines(sym, sheet.placedLib(sym)).map(({ from, pin }) => wayOut(from, pin, STUB));
  const taken = [
    ...coveredBeside(sheet, new Set(unsettled)),
    ...unsettled.flatMap((sym) => pinsOf(sym, sheet.placedLib(sym))),
    ...sheet.symbols().flatMap(wiresOut),
  ];
  const overlapsAt = (sym: CstList) => {
    const drawn = [...taken, ...bodies.flatMap((one) => (one.sym === sym ? [] : one.box))];
    return ({ boxes, between = [] }: Way) => overlaps([...boxes.map(withGap), ...between], drawn);
  };
  const settle = (sym: CstList, { fields, spots = [], boxes }: Way) => {
    for (const [i, spot] of spots.entries()) putField(edit, sym, fields[i]!.field, spot);
    for (const { field } of shownFields(sym))
      if (!fields.some((each) => each.field === field)) edit.replaceList(field, hidden(cstToForm(field), call.syntax));
    taken.push(...boxes);
  };

  const left = unsettled.flatMap((sym) => {
    const ways = waysFor(call, sym, bodies.find((one) => one.sym === sym)?.box);
    const [first] = ways;
    if (!first || first.spots || overlapsAt(sym)(first) > 0) return { sym, ways };
    settle(sym, first);
    return [];
  });
  for (const { sym, ways } of left) {
    const stay = ways.find(({ spots }) => !spots);
    settle(sym, clearest(ways, overlapsAt(sym), stay)!);
  }
  commit(call, edit);
}

/** The texts that a part can show, and where they can stand, the best first. */
function waysFor(call: Call, sym: CstList, body: Box | undefined): Way[] {
  const isNew = call.placed.some(({ uuid }) => uuid === uuidOf(sym));
  // of a part that was there, somebody has chosen what it shows
  const isFixed = ({ field }: Shown) => !isNew || MAIN.includes(fieldName(field));
  const usual = shownFields(sym).filter((each) => isFixed(each) || isShownHere(call, sym, fieldName(each.field)));
  const fixed = usual.filter(isFixed);
  return (fixed.length < usual.length ? [usual, fixed] : [usual]).flatMap((fields): Way[] => {
    const stay = { fields, boxes: fields.map(({ box }) => box) };
    if (!body || fields.length === 0) return [stay];
    const tallest = Math.max(...fields.map(({ box: { x1, y1, x2, y2 } }) => Math.min(x2 - x1, y2 - y1)));
    const line = LINE * Math.max(1, round4(tallest / USUAL));
    const moved = spotsAround(body, fields.length, line).map((spots) => {
      const boxes = spots.map((spot, i) => boxAt(spot, fields[i]!.box));
      return { fields, spots, boxes, between: spots.flatMap((spot, i) => gapTo(spot, spots[i + 1], line)) };
    });
    const stands = angleAt(sym) % 180 !== 0 && fields.some(({ field }) => angleAt(field) % 180 === 0);
    return stands || call.context.covered?.includes(uuidOf(sym)) ? moved : [stay, ...moved];
  });
}

/** Which texts a part shows, and where: where they are unless there are `spots`. */
interface Way {
  fields: readonly Shown[];
  spots?: readonly Spot[];
  boxes: readonly Box[];
  /** What holds one line together with the next. */
  between?: readonly Box[];
}

type Shown = ReturnType<typeof shownFields>[number];

/** What every part shows that its library does. */
const MAIN: readonly string[] = ["Reference", "Value"];

/**
 * Whether a new part shows another field that its library does: as the parts of its symbol have it, else
 * those of the sheet, else those of the design. Many libraries show an empty footprint, which is nothing
 * to see until the part has one.
 */
function isShownHere(call: Call, sym: CstList, name: string): boolean {
  const here = textsOn(call.before).get(name) ?? [];
  const twins = here.filter(({ lib }) => lib === firstAtom(sym, "lib_id"));
  const everywhere = [...call.project.sheets.values()].flatMap((sheet) => textsOn(sheet).get(name) ?? []);
  const others = [twins, here, everywhere].find((some) => some.length > 0);
  if (others) return others.filter(({ isShown }) => isShown).length * 2 >= others.length;
  const library = call.sheet.placedLib(sym);
  return !!library && !!properties(library).get(name);
}

/** Some designs print in tiny letters what they don't hide, in mm. */
const READABLE = 0.5;

/** By the name of a field, the parts of a sheet that have a text in it. */
const textsOn = once((sheet: SheetFile) => {
  const isReadable = ({ box: { x1, y1, x2, y2 } }: Shown) => Math.min(x2 - x1, y2 - y1) >= READABLE;
  const shownBy = (sym: CstList) =>
    new Set(
      shownFields(sym)
        .filter(isReadable)
        .map(({ field }) => fieldName(field)),
    );
  const texts = sheet.symbols().flatMap((sym) => {
    const [shown, lib] = [shownBy(sym), firstAtom(sym, "lib_id")];
    return [...properties(sym)].flatMap(([name, text]) =>
      text === "" || text === "~" ? [] : { name, lib, isShown: shown.has(name) },
    );
  });
  return groupBy(texts, ({ name }) => name);
});

/** The ways to arrange some lines of text around a body, the usual ones first. */
function spotsAround(body: Box, count: number, line: number): Spot[][] {
  const [x, y] = centreOf(body);
  const lines = (at: number, top: number, side?: Spot["side"], some = count, pitch = line): Spot[] =>
    Array.from({ length: some }, (_, i) => ({ x: at, y: top + i * pitch, side }));
  const onBothSides = (top: number, pitch = line) => [
    lines(body.x2 + BESIDE, top, "left", count, pitch),
    lines(body.x1 - BESIDE, top, "right", count, pitch),
  ];
  const above = body.y1 - ABOVE - (count - 1) * line;
  const below = body.y2 + ABOVE;
  const beside = onBothSides(y - ((count - 1) / 2) * line);
  const apart = [...lines(x, body.y1 - ABOVE, undefined, 1), ...lines(x, below, undefined, count - 1)];
  const atCorners = [
    lines(body.x1, above, "left"),
    lines(body.x2, above, "right"),
    lines(body.x1, below, "left"),
    lines(body.x2, below, "right"),
    ...onBothSides(above),
    ...onBothSides(below),
  ];
  // pins lead out of its sides
  if (Math.min(body.x2 - body.x1, body.y2 - body.y1) > LARGE)
    return [...atCorners, lines(x, above), lines(x, below), ...beside];
  return [
    // the name of a supply
    ...(count === 1 ? beside : []),
    apart,
    // above and below a pin
    ...(count === 2 ? onBothSides(y - ABOVE, 2 * ABOVE) : []),
    lines(x, above),
    lines(x, below),
    ...beside,
    ...atCorners,
  ];
}

/** A line of text with what keeps it apart from others above and below. */
const withGap = ({ x1, y1, x2, y2 }: Box): Box =>
  x2 - x1 < y2 - y1 ? { x1: x1 - GAP, y1, x2: x2 + GAP, y2 } : { x1, y1: y1 - GAP, x2, y2: y2 + GAP };

/** Between a line of text and the next, where a wire would part the two. */
const gapTo = (from: Spot, next: Spot | undefined, line: number): Box[] =>
  next && next.x === from.x && next.y - from.y <= line ? [boxAround([from, next])] : [];

function boxAt({ x, y, side }: Spot, { x1, y1, x2, y2 }: Box): Box {
  const long = Math.max(x2 - x1, y2 - y1);
  const high = Math.min(x2 - x1, y2 - y1);
  const left = x - (side === "left" ? 0 : side === "right" ? long : long / 2);
  return { x1: left, y1: y - high / 2, x2: left + long, y2: y + high / 2 };
}

/** KiCad turns and mirrors the text with its symbol, but never draws it upside down: then its ends change places. */
function putField(edit: TextEdit, sym: CstList, field: CstList, { x, y, side }: Spot): void {
  const turn = angleAt(sym);
  const isSideways = turn % 180 !== 0;
  const along = orientation(
    { x: 0, y: 0 },
    turn,
    atomsOf(child(sym, "mirror"))[0],
  )(isSideways ? { x: 0, y: 1 } : { x: 1, y: 0 });
  const other = side && (side === "left" ? "right" : "left");
  edit.replaceList(child(field, "at")!, L("at", round4(x), round4(y), isSideways ? 90 : 0));
  const effects = child(field, "effects");
  if (effects) edit.replaceList(effects, justified(cstToForm(effects), along.x < 0 ? other : side));
}
