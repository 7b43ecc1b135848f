// Frees a pin that lies on a wire which leads on, as a capacitor's does on its rail: what met at the pin meets beside
// it.

import { round4 } from "@gavrovesk/protocol/rounding";
import { childrenOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { key, pieces, pointAt, type SheetPoint, uuidOf, wirePoints } from "../schematic.js";
import { classFlags, LABELS, moveItem } from "../sheetitems.js";
import type { Segment } from "../swap/paths.js";
import { indexOf } from "../swap/sheetindex.js";
import { type Call, commit, type FoundPin, spot } from "./call.js";
import { type Drawing, draw, junctionDrawing, onSegment, wireDrawing, wiresOf } from "./wiring.js";

/** How far out from the pin the wires may meet, in mm. */
const STEPS = [2.54, 1.27];

/**
 * Leads the wires around a pin, and takes the junction, the labels and the power symbols there along. False, with
 * nothing changed, where another part's pin or a sheet pin lies there too, or where there is no room.
 */
export function stepAside(call: Call, { sym, pin, ref }: FoundPin): boolean {
  const { sheet } = call;
  const here = pin.at;
  const at = key(here);
  const { pinsAt, sheetPinsAt, busEntriesAt } = indexOf(sheet);
  const others = (pinsAt.get(at) ?? []).filter(({ symbol }) => symbol !== sym);
  if (sheetPinsAt.has(at) || busEntriesAt.has(at) || others.some(({ power }) => !power)) return false;

  const touching = wiresOf(sheet).filter(({ a, b }) => onSegment(at, a, b));
  const ends = touching.flatMap(({ a, b }) => [a, b]).filter((end) => key(end) !== at);
  const way = STEPS.map((step) => around(call, here, pin.out, ends, step)).find((found) => found !== undefined);
  if (!way) return false;

  const { meeting, wires } = way;
  const edit = new TextEdit(sheet.text);
  const junctions = childrenOf(sheet.root, "junction").filter((item) => key(pointAt(item)) === at);
  for (const item of [...touching.map(({ node }) => node), ...junctions]) {
    edit.remove(item);
    call.ledAround.set(uuidOf(item), meeting);
  }
  const left = (point: SheetPoint) =>
    touching.some(({ a, b }) => onSegment(key(point), a, b)) && !wires.some(([a, b]) => onSegment(key(point), a, b));
  for (const label of [...LABELS.flatMap((kind) => childrenOf(sheet.root, kind)), ...classFlags(sheet)])
    if (key(pointAt(label)) === at || left(pointAt(label))) moveItem(edit, label, meeting.x, meeting.y);
  for (const symbol of new Set(others.map((other) => other.symbol))) {
    const { x, y } = pointAt(symbol);
    moveItem(edit, symbol, round4(x + meeting.x - here.x), round4(y + meeting.y - here.y));
  }
  commit(call, edit);
  const drawings: Drawing[] = wires.map(([a, b]) => wireDrawing(a, b));
  if (ends.length + others.length > 2) drawings.push(junctionDrawing(meeting));
  draw(call, drawings);
  call.summary.push(`led the wires at ${spot([here.x, here.y])} around ${ref}.${pin.number}`);
  return true;
}

/** The wires from some ends to a point beside the pin, when they touch nothing else on their way. */
function around({ sheet }: Call, here: SheetPoint, out: SheetPoint, ends: readonly SheetPoint[], step: number) {
  const shift = (from: SheetPoint, by: SheetPoint, length: number): SheetPoint => ({
    x: round4(from.x + by.x * length),
    y: round4(from.y + by.y * length),
  });
  const meeting = shift(here, out, step);
  const wires: Segment[] = [];
  const fresh: Segment[] = [];
  for (const end of ends) {
    const length = Math.hypot(end.x - here.x, end.y - here.y);
    const along = { x: (end.x - here.x) / length, y: (end.y - here.y) / length };
    const outward = along.x * out.x + along.y * out.y;
    if (outward > 0.999) {
      if (length < step) return undefined;
      if (key(end) !== key(meeting)) wires.push([end, meeting]);
    } else if (Math.abs(outward) < 0.001) {
      const corner = shift(here, along, Math.min(length, step));
      const over = shift(corner, out, step);
      if (key(corner) !== key(end)) wires.push([end, corner]);
      fresh.push([corner, over], [over, meeting]);
    } else return undefined;
  }
  const own = new Set([...ends, here].map(key));
  const taken = [...sheet.connectionPoints().keys()].filter((point) => !own.has(point));
  const strange = [
    ...wiresOf(sheet).filter(({ a, b }) => !onSegment(key(here), a, b)),
    ...childrenOf(sheet.root, "bus").flatMap((bus) => pieces(wirePoints(bus)).map(([a, b]) => ({ a, b }))),
  ];
  const corners = fresh.flat().filter((point) => !own.has(key(point)));
  const isFree =
    !taken.some((point) => fresh.some(([a, b]) => onSegment(point, a, b))) &&
    !corners.some((point) => strange.some(({ a, b }) => onSegment(key(point), a, b)));
  return isFree ? { meeting, wires: [...wires, ...fresh] } : undefined;
}
