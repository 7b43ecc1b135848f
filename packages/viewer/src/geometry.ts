// Points, placements and curves. Everything is in millimetres with y downwards, and angles are degrees
// counter-clockwise as seen on the screen, which is how KiCad writes them.

import { addPoint, type Box, emptyBox, grow } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";

/** x, y, x, y … */
export type Path = number[];

/** Takes (x, y) to (a·x + c·y + e, b·x + d·y + f). */
export type Place = readonly [a: number, b: number, c: number, d: number, e: number, f: number];

export const UNMOVED: Place = [1, 0, 0, 1, 0, 0];

/** How far a drawn curve may stray from the true one, in mm: a fifth of a pixel at the closest zoom. */
const CURVE_ERROR = 0.001;

/** Turns about the origin, then moves there. */
export function placeAt(x: number, y: number, degrees = 0): Place {
  const cos = Math.cos((degrees * Math.PI) / 180);
  const sin = Math.sin((degrees * Math.PI) / 180);
  return [cos, -sin, sin, cos, x, y];
}

/** First `inner`, then `outer`. */
export function within(outer: Place, inner: Place): Place {
  const [a, b, c, d] = outer;
  return [
    a * inner[0] + c * inner[1],
    b * inner[0] + d * inner[1],
    a * inner[2] + c * inner[3],
    b * inner[2] + d * inner[3],
    ...placed(outer, inner[4], inner[5]),
  ];
}

export const placed = (at: Place, x: number, y: number): Point => [
  at[0] * x + at[2] * y + at[4],
  at[1] * x + at[3] * y + at[5],
];

export function placedPath(at: Place, path: Path): Path {
  const moved: Path = [];
  for (let i = 0; i < path.length; i += 2) moved.push(...placed(at, path[i]!, path[i + 1]!));
  return moved;
}

export const rectangle = (x1: number, y1: number, x2: number, y2: number): Path => [x1, y1, x2, y1, x2, y2, x1, y2];

export const closed = (ring: Path): Path => ring.concat(ring.slice(0, 2));

/** An arc about a centre; here alone angles are radians from x towards y. */
export function arcAbout(x: number, y: number, radius: number, from: number, sweep: number): Path {
  const step = 2 * Math.acos(Math.max(0.7, 1 - CURVE_ERROR / (radius || 1)));
  const count = Math.min(720, Math.ceil(Math.abs(sweep) / step)) || 1;
  const path: Path = [];
  for (let i = 0; i <= count; i++) {
    const angle = from + (sweep * i) / count;
    path.push(x + radius * Math.cos(angle), y + radius * Math.sin(angle));
  }
  return path;
}

export const circle = (x: number, y: number, radius: number): Path => arcAbout(x, y, radius, 0, 2 * Math.PI);

export function arcThrough([x1, y1]: Point, [xm, ym]: Point, [x2, y2]: Point): Path {
  const [ax, ay, bx, by] = [xm - x1, ym - y1, x2 - x1, y2 - y1];
  if (bx === 0 && by === 0) return circle(x1 + ax / 2, y1 + ay / 2, Math.hypot(ax, ay) / 2);
  const turn = 2 * (ax * by - ay * bx);
  if (Math.abs(turn) < 1e-9) return [x1, y1, xm, ym, x2, y2];
  const [a, b] = [ax * ax + ay * ay, bx * bx + by * by];
  const [cx, cy] = [(by * a - ay * b) / turn, (ax * b - bx * a) / turn];
  const from = Math.atan2(-cy, -cx);
  let sweep = Math.atan2(by - cy, bx - cx) - from;
  if (sweep * turn < 0) sweep += Math.sign(turn) * 2 * Math.PI;
  return arcAbout(x1 + cx, y1 + cy, Math.hypot(cx, cy), from, sweep);
}

/** A cubic Bézier curve from its four points. */
export function bezier(control: Path): Path {
  if (control.length !== 8) return control;
  const path: Path = [];
  for (let i = 0; i <= 32; i++) {
    const [t, u] = [i / 32, 1 - i / 32];
    for (const k of [0, 1])
      path.push(
        u ** 3 * control[k]! + 3 * u * t * (u * control[k + 2]! + t * control[k + 4]!) + t ** 3 * control[k + 6]!,
      );
  }
  return path;
}

/** The corners in the order in which `roundedRectangle` goes round, with the way to each from the centre. */
const CORNERS = [
  ["bottom_right", 1, 1],
  ["bottom_left", -1, 1],
  ["top_left", -1, -1],
  ["top_right", 1, -1],
] as const;

/** A rectangle about the origin whose corners are rounded, but for the named ones, which are cut off. */
export function roundedRectangle(
  width: number,
  height: number,
  radius: number,
  chamfered: readonly string[] = [],
  chamfer = 0,
): Path {
  const r = Math.min(radius, width / 2, height / 2);
  return CORNERS.flatMap(([name, sx, sy], i) => {
    const [x, y] = [(sx * width) / 2, (sy * height) / 2];
    if (chamfer > 0 && chamfered.includes(name)) {
      const [onSide, onEnd] = [
        [x, y - sy * chamfer],
        [x - sx * chamfer, y],
      ];
      return i % 2 === 0 ? [...onSide, ...onEnd] : [...onEnd, ...onSide];
    }
    return r > 0 ? arcAbout(x - sx * r, y - sy * r, r, (i * Math.PI) / 2, Math.PI / 2) : [x, y];
  });
}

export function boxOf(path: Path, margin = 0): Box {
  const box = emptyBox();
  for (let i = 0; i < path.length; i += 2) addPoint(box, path[i]!, path[i + 1]!);
  return grow(box, margin);
}

/** The box round all of these; absent when there is none. */
export function union(boxes: Iterable<Box | undefined>): Box | undefined {
  const all = emptyBox();
  for (const box of boxes) {
    if (!box || box.x1 > box.x2) continue;
    addPoint(all, box.x1, box.y1);
    addPoint(all, box.x2, box.y2);
  }
  return all.x1 > all.x2 ? undefined : all;
}

export function distanceToPath(path: Path, x: number, y: number): number {
  let least = Number.POSITIVE_INFINITY;
  for (let i = 2; i < path.length; i += 2) {
    const [dx, dy] = [path[i]! - path[i - 2]!, path[i + 1]! - path[i - 1]!];
    const [px, py] = [x - path[i - 2]!, y - path[i - 1]!];
    const along = Math.max(0, Math.min(1, (px * dx + py * dy) / (dx * dx + dy * dy) || 0));
    least = Math.min(least, Math.hypot(px - along * dx, py - along * dy));
  }
  return least;
}
