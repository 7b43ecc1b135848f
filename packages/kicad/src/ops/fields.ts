// Finds places for the texts of parts that were turned. KiCad turns a part's fields with it: one beside an upright capacitor
// stands above a turned one, and runs through what is drawn there.

import { type Box, boxesMeet, centreOf, grow } from "@gavrovesk/protocol/box";
import { greatest } from "@gavrovesk/protocol/lists";
import { clamp } from "@gavrovesk/protocol/order";
import { round4 } from "@gavrovesk/protocol/rounding";
import { atomsOf, type CstList, child } from "../cst.js";
import { TextEdit } from "../edit.js";
import { L } from "../format.js";
import { angleAt, orientation, pointAt, type SheetFile, symbolPins, uuidOf } from "../schematic.js";
import { cstToForm } from "../sheetitems.js";
import { boxAround, shownFields } from "../sheettexts.js";
import { type Call, commit } from "./call.js";
import { bodyOf, coveredBeside, NEAR } from "./clear.js";
import { justified } from "./embed.js";

/** Where a text is drawn: its middle's height, and its middle or the end that `side` names. */
interface Spot {
  x: number;
  y: number;
  side: "left" | "right" | undefined;
}

/** From a body to the middle of a text above or below it, and from one line to the next, in mm. */
const ABOVE = 1.27;
const LINE = 2.032;
/** From a body to a text beside it. */
const BESIDE = 0.635;
/** How much of a wire out of a pin is kept free, and how far to its sides. */
const STUB = 2.54;
const ALONG = 0.5;

/** Run when all is drawn. Texts that are free where their part's turn took them stay there. */
export function placeFields(call: Call): void {
  const { sheet } = call;
  const turned = sheet.symbols().filter((sym) => call.turned.has(uuidOf(sym)));
  // in the order in which a sheet is read: that of the file is by uuid, which would have a column's texts lie at random
  turned.sort((a, b) => pointAt(a).y - pointAt(b).y || pointAt(a).x - pointAt(b).x);
  if (turned.length === 0) return;
  const edit = new TextEdit(sheet.text);
  const taken = [...coveredBeside(sheet, new Set(turned)), ...sheet.symbols().flatMap((sym) => pinsDrawn(sheet, sym))];
  for (const sym of turned) {
    const bodies = turned.flatMap((other) => (other === sym ? [] : bodyOf(other, sheet.placedLib(other))));
    const around = [...taken, ...bodies].map((box) => grow(box, -NEAR));
    const overlaps = (boxes: readonly Box[]) =>
      boxes.reduce((count, box) => count + around.filter((other) => boxesMeet(other, box)).length, 0);

    const fields = shownFields(sym);
    const boxes = fields.map(({ box }) => box);
    const [body] = bodyOf(sym, sheet.placedLib(sym));
    const isSideways = angleAt(sym) % 180 !== 0;
    const stands = isSideways && fields.some(({ field }) => angleAt(field) % 180 === 0);
    if (body && (stands || overlaps(boxes) > 0)) {
      const boxesAt = (spots: readonly Spot[]) => spots.map((spot, i) => boxAt(spot, boxes[i]!));
      const spots = greatest(spotsAround(body, fields.length), (some) => -overlaps(boxesAt(some))) ?? [];
      for (const [i, spot] of spots.entries()) putField(edit, sym, fields[i]!.field, spot);
      taken.push(...boxesAt(spots));
    } else taken.push(...boxes);
  }
  commit(call, edit);
}

/** A symbol's pins, each with the beginning of a wire out of it. */
function pinsDrawn(sheet: SheetFile, sym: CstList): Box[] {
  const library = sheet.placedLib(sym);
  const [body] = bodyOf(sym, library);
  if (!library || !body) return [];
  return symbolPins(sym, library).map(({ at, out }) => {
    const from = { x: clamp(at.x, body.x1, body.x2), y: clamp(at.y, body.y1, body.y2) };
    return grow(boxAround([from, { x: at.x + out.x * STUB, y: at.y + out.y * STUB }]), ALONG);
  });
}

/** The ways to arrange some lines of text around a body, the usual ones first. */
function spotsAround(body: Box, count: number): Spot[][] {
  const [x, y] = centreOf(body);
  const lines = (at: number, top: number, side?: Spot["side"], some = count, pitch = LINE): Spot[] =>
    Array.from({ length: some }, (_, i) => ({ x: at, y: top + i * pitch, side }));
  const onBothSides = (top: number, pitch = LINE) => [
    lines(body.x2 + BESIDE, top, "left", count, pitch),
    lines(body.x1 - BESIDE, top, "right", count, pitch),
  ];
  const above = body.y1 - ABOVE - (count - 1) * LINE;
  const below = body.y2 + ABOVE;
  const beside = onBothSides(y - ((count - 1) / 2) * LINE);
  const apart = [...lines(x, body.y1 - ABOVE, undefined, 1), ...lines(x, below, undefined, count - 1)];
  return [
    // the name of a supply
    ...(count === 1 ? beside : []),
    apart,
    // above and below a pin
    ...(count === 2 ? onBothSides(y - ABOVE, 2 * ABOVE) : []),
    lines(x, above),
    lines(x, below),
    ...beside,
    ...onBothSides(above),
    ...onBothSides(below),
  ];
}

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
