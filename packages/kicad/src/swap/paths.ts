// Finds the path of a new wire to a pin, shaped as a person draws one: straight, with one bend, or first out from the
// pin and then with one bend. Sheet points in mm, y growing downwards; wires are horizontal or vertical.

import { round4 } from "@gavrovesk/protocol/rounding";
import { atomsOf, type CstList, child, childrenOf } from "../cst.js";
import {
  key,
  orientation,
  pieces,
  placement,
  pointAt,
  type SheetFile,
  type SheetPoint,
  type SymbolPin,
  unitItems,
} from "../schematic.js";
import { numberOf } from "../util.js";
import { indexOf } from "./sheetindex.js";

export type Segment = [SheetPoint, SheetPoint];

/** The least and greatest coordinates. */
export interface Bounds {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

/** Lengths closer than this are equal. */
const NEAR = 1e-6;

const equal = (a: number, b: number) => Math.abs(a - b) <= NEAR;
const strictlyBetween = (value: number, a: number, b: number) =>
  value > Math.min(a, b) + NEAR && value < Math.max(a, b) - NEAR;
const shareStretch = (a: number, b: number, c: number, d: number) =>
  Math.min(Math.max(a, b), Math.max(c, d)) - Math.max(Math.min(a, b), Math.min(c, d)) > NEAR;

/** Whether a point lies on a segment, its ends left out. */
export function within([a, b]: Segment, p: SheetPoint): boolean {
  if (equal(a.y, b.y)) return equal(p.y, a.y) && strictlyBetween(p.x, a.x, b.x);
  return equal(p.x, a.x) && strictlyBetween(p.y, a.y, b.y);
}

/** Whether two segments share any point; a point is a segment with equal ends. */
export function touches([a, b]: Segment, [c, d]: Segment): boolean {
  const meet = (p: number, q: number, r: number, s: number) =>
    Math.min(p, q) <= Math.max(r, s) + NEAR && Math.min(r, s) <= Math.max(p, q) + NEAR;
  return meet(a.x, b.x, c.x, d.x) && meet(a.y, b.y, c.y, d.y);
}

/** Whether two segments lie on one line and share a stretch. */
export function overlaps([a, b]: Segment, [c, d]: Segment): boolean {
  const flat = (p: SheetPoint, q: SheetPoint) => equal(p.y, q.y);
  const upright = (p: SheetPoint, q: SheetPoint) => equal(p.x, q.x);
  if (flat(a, b) && flat(c, d) && equal(a.y, c.y)) return shareStretch(a.x, b.x, c.x, d.x);
  return upright(a, b) && upright(c, d) && equal(a.x, c.x) && shareStretch(a.y, b.y, c.y, d.y);
}

/** Whether a segment runs through a box; along its edge it does not. */
export function crosses(box: Bounds, [a, b]: Segment): boolean {
  if (equal(a.y, b.y)) return strictlyBetween(a.y, box.y0, box.y1) && shareStretch(a.x, b.x, box.x0, box.x1);
  return strictlyBetween(a.x, box.x0, box.x1) && shareStretch(a.y, b.y, box.y0, box.y1);
}

/** Whether a point lies in a box and not on its edge. */
export function inside(box: Bounds, p: SheetPoint): boolean {
  return strictlyBetween(p.x, box.x0, box.x1) && strictlyBetween(p.y, box.y0, box.y1);
}

const xyOf = (list: CstList | undefined): SheetPoint => {
  const [x, y] = atomsOf(list);
  return { x: numberOf(x), y: numberOf(y) };
};

function drawnPoints(item: CstList): SheetPoint[] {
  const named = (...names: string[]) => names.flatMap((name) => childrenOf(item, name)).map(xyOf);
  switch (item.name) {
    case "rectangle":
      return named("start", "end");
    case "polyline":
    case "bezier":
      return childrenOf(child(item, "pts") ?? item, "xy").map(xyOf);
    case "circle": {
      const { x, y } = xyOf(child(item, "center"));
      const r = numberOf(atomsOf(child(item, "radius"))[0]);
      return [
        { x: x - r, y: y - r },
        { x: x + r, y: y + r },
      ];
    }
    case "arc":
      return named("start", "mid", "end");
    default:
      return [];
  }
}

/** The outline of the body that a placed symbol draws, its pins and texts left out; absent when it draws none. */
export function bodyBox(symbol: CstList, library: CstList): Bounds | undefined {
  const items = unitItems(library, numberOf(atomsOf(child(symbol, "unit"))[0], 1));
  return boundsOf(items.flatMap(drawnPoints).map(placement(symbol)));
}

function boundsOf(points: readonly SheetPoint[]): Bounds | undefined {
  if (!points.length) return undefined;
  const xs = points.map((p) => p.x);
  const ys = points.map((p) => p.y);
  return { x0: Math.min(...xs), y0: Math.min(...ys), x1: Math.max(...xs), y1: Math.max(...ys) };
}

/** The path without repeated and straight-through points; absent when it runs back over itself or goes nowhere. */
export function simplify(path: SheetPoint[]): SheetPoint[] | undefined {
  const points: SheetPoint[] = [];
  for (const next of path.filter((p, i) => i === 0 || key(p) !== key(path[i - 1]!))) {
    const [a, b] = points.slice(-2);
    const straight = a && b && ((equal(a.x, b.x) && equal(b.x, next.x)) || (equal(a.y, b.y) && equal(b.y, next.y)));
    if (!straight) points.push(next);
    else if ((b.x - a.x) * (next.x - b.x) + (b.y - a.y) * (next.y - b.y) < 0) return undefined;
    else points[points.length - 1] = next;
  }
  return points.length < 2 ? undefined : points;
}

const lengthOf = (path: SheetPoint[]) =>
  pieces(path).reduce((sum, [a, b]) => sum + Math.abs(b.x - a.x) + Math.abs(b.y - a.y), 0);

/** The point that lies a distance out from a pin. */
export function outFrom({ at, out }: SymbolPin, distance: number): SheetPoint {
  return { x: round4(at.x + out.x * distance), y: round4(at.y + out.y * distance) };
}

const bodies = new WeakMap<SheetFile, Bounds[]>();

function bodiesOn(sheet: SheetFile): Bounds[] {
  let boxes = bodies.get(sheet);
  if (!boxes) {
    boxes = sheet.symbols().flatMap((symbol) => bodyBox(symbol, sheet.placedLib(symbol) ?? symbol) ?? []);
    bodies.set(sheet, boxes);
  }
  return boxes;
}

/** The best path from a point to a pin that meets nothing on its way and none of the kept segments. */
export function route(sheet: SheetFile, start: SheetPoint, pin: SymbolPin, kept: Segment[]): SheetPoint[] | undefined {
  const end = pin.at;
  const candidates = [
    [start, { x: start.x, y: end.y }, end],
    [start, { x: end.x, y: start.y }, end],
    ...[2.54, 5.08, 7.62].flatMap((distance) => {
      const turn = outFrom(pin, distance);
      return [
        [start, { x: start.x, y: turn.y }, turn, end],
        [start, { x: turn.x, y: start.y }, turn, end],
      ];
    }),
  ];

  const { points, entriesAt, wires, buses } = indexOf(sheet);
  // The pin itself is a line as well: a wire comes from outside.
  const drawn: Segment = [end, outFrom(pin, -pin.length)];
  const lines = [...buses, ...wires.map(({ a, b }): Segment => [a, b]), drawn];
  const bodies = bodiesOn(sheet).map((box) => (inside(box, end) ? upTo(box, pin) : box));
  const clear = (path: SheetPoint[]) =>
    pieces(path).every((piece, i) => {
      const [a, b] = piece;
      if (!equal(a.x, b.x) && !equal(a.y, b.y)) return false;
      if (points.some(({ at }) => within(piece, at))) return false;
      if (lines.some((line) => overlaps(piece, line))) return false;
      if (bodies.some((box) => crosses(box, piece))) return false;
      if (kept.some((segment) => touches(piece, segment))) return false;
      const bends = i < path.length - 2;
      return !bends || !(entriesAt.has(key(b)) || lines.some((line) => within(line, b)));
    });

  return candidates
    .flatMap((candidate) => {
      const path = simplify(candidate);
      return path && clear(path) ? [path] : [];
    })
    .sort((a, b) => a.length - b.length || lengthOf(a) - lengthOf(b))[0];
}

/** A body without what it draws farther out than a pin's end, as an LED does its rays: wires lead off there. */
const upTo = ({ x0, y0, x1, y1 }: Bounds, { at, out }: SymbolPin): Bounds => ({
  x0: out.x < 0 ? at.x : x0,
  y0: out.y < 0 ? at.y : y0,
  x1: out.x > 0 ? at.x : x1,
  y1: out.y > 0 ? at.y : y1,
});

/** The rotation that turns a power symbol's body toward a direction on the sheet. */
export function powerRotation(library: CstList, direction: SheetPoint): 0 | 90 | 180 | 270 {
  const body = bodyFromPin(library);
  const length = Math.hypot(direction.x, direction.y) || 1;
  const agrees = (turn: number) => {
    const { x, y } = orientation({ x: 0, y: 0 }, turn)(body);
    return Math.abs(x - direction.x / length) <= 0.001 && Math.abs(y - direction.y / length) <= 0.001;
  };
  return ([0, 90, 180, 270] as const).find(agrees) ?? 0;
}

/** Where a power symbol's body lies from its pin. The pin's angle says little, as many have a pin without length. */
function bodyFromPin(library: CstList): SheetPoint {
  const items = unitItems(library, 1);
  const pin = items.find((item) => item.name === "pin");
  const at = pin ? pointAt(pin) : { x: 0, y: 0 };
  const box = boundsOf(items.flatMap(drawnPoints));
  const x = box ? (box.x0 + box.x1) / 2 - at.x : 0;
  const y = box ? (box.y0 + box.y1) / 2 - at.y : 0;
  if (!equal(Math.abs(x), Math.abs(y)))
    return Math.abs(x) > Math.abs(y) ? { x: Math.sign(x), y: 0 } : { x: 0, y: Math.sign(y) };
  const angle = (numberOf(atomsOf(pin && child(pin, "at"))[2]) * Math.PI) / 180;
  return { x: Math.cos(angle), y: Math.sin(angle) };
}

/** Where a power symbol turned so must stand for its pin to lie on a point. */
export function powerOrigin(library: CstList, pinAt: SheetPoint, rotation: number): SheetPoint {
  const pin = unitItems(library, 1).find((item) => item.name === "pin");
  const offset = orientation({ x: 0, y: 0 }, rotation)(pin ? pointAt(pin) : { x: 0, y: 0 });
  return { x: round4(pinAt.x - offset.x), y: round4(pinAt.y - offset.y) };
}
