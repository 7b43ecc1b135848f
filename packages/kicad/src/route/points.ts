// Points and directions of copper that runs at multiples of 45°. Whether a step does is decided on whole nanometres,
// the board's own unit; a `NmPoint` holds those, a `Point` millimetres. Directions count from 0 (east) to 7,
// counter-clockwise on screen, and y grows downward.

import type { Box } from "@gavrovesk/protocol/box";
import type { NmPoint, Point } from "@gavrovesk/protocol/point";
import { round3, round6 } from "@gavrovesk/protocol/rounding";
import { IU_PER_MM } from "../board.js";
import { toPoint } from "../formvalues.js";

// Numbers

export const roundPoint = ([x, y]: Point): Point => [round6(x), round6(y)];

/** A point as messages write it; adding 0 takes the sign off a negative zero. */
export const fmt = ([x, y]: Point): string => `${round3(x) + 0}, ${round3(y) + 0}`;

export const mmOf = ([x, y]: NmPoint): Point => [x / IU_PER_MM, y / IU_PER_MM];

/** The cells of a grid in a box: how many steps of the pitch each lies from the middle one. */
export function cellsIn({ x1, y1, x2, y2 }: Box, [x, y]: Point, pitch: number): [i: number, j: number][] {
  const between = (from: number, to: number): number[] => {
    const first = Math.ceil(from / pitch);
    return Array.from({ length: Math.max(0, Math.floor(to / pitch) - first + 1) }, (_, k) => first + k);
  };
  const rows = between(y1 - y, y2 - y);
  return between(x1 - x, x2 - x).flatMap((i) => rows.map((j): [number, number] => [i, j]));
}

// Directions

/** The steps of the directions 0 to 7: east, north-east, north and so on. */
export const DIRS: readonly Point[] = [
  [1, 0],
  [1, -1],
  [0, -1],
  [-1, -1],
  [-1, 0],
  [-1, 1],
  [0, 1],
  [1, 1],
];

/** The direction of a step, or null when it runs at no multiple of 45° or nowhere. Diagonals may be off by 1 nm. */
export function octant(a: NmPoint, b: NmPoint): number | null {
  const dx = b[0] - a[0];
  const dy = b[1] - a[1];
  if (dx === 0 && dy === 0) return null;
  if (dy === 0) return dx > 0 ? 0 : 4;
  if (dx === 0) return dy < 0 ? 2 : 6;
  if (Math.abs(Math.abs(dx) - Math.abs(dy)) > 1) return null;
  if (dx > 0) return dy < 0 ? 1 : 7;
  return dy < 0 ? 3 : 5;
}

export const back = (direction: number): number => (direction + 4) % 8;

/** The step of a direction that is 1 long. */
export const unit = (direction: number): Point => {
  const [dx, dy] = DIRS[direction]!;
  const length = Math.hypot(dx, dy);
  return [dx / length, dy / length];
};

/** The point so many mm on in a direction. */
export const along = ([x, y]: Point, direction: number, by: number): Point => {
  const [ux, uy] = unit(direction);
  return roundPoint([x + ux * by, y + uy * by]);
};

/** How far apart two directions are in steps of 45°: 0 is straight on, 4 is back. */
export function turn(from: number, to: number): number {
  const left = (to - from + 8) % 8;
  return Math.min(left, 8 - left);
}

/** The angle of a step in degrees from 0 to 360, counter-clockwise on screen. */
export function angleOf(a: Point, b: Point): number {
  const angle = (Math.atan2(-(b[1] - a[1]), b[0] - a[0]) * 180) / Math.PI;
  return angle < 0 ? angle + 360 : angle;
}

/** The point at which a straight and a diagonal piece join two points; null when one piece does. */
export function knee(a: Point, b: Point, diagonalFirst = false): Point | null {
  const from = toPoint(a);
  const to = toPoint(b);
  const dx = to[0] - from[0];
  const dy = to[1] - from[1];
  if ((dx === 0 && dy === 0) || octant(from, to) !== null) return null;
  const [w, h] = [Math.abs(dx), Math.abs(dy)];
  const [sx, sy] = [Math.sign(dx), Math.sign(dy)];
  if (w > h) return mmOf(diagonalFirst ? [from[0] + sx * h, to[1]] : [from[0] + sx * (w - h), from[1]]);
  return mmOf(diagonalFirst ? [to[0], from[1] + sy * w] : [from[0], from[1] + sy * (h - w)]);
}

/** Where the line from `a` along `u` meets the line from `b` along `v`; null when they are parallel. */
export function intersect(a: NmPoint, u: Point, b: NmPoint, v: Point): NmPoint | null {
  const det = u[1] * v[0] - u[0] * v[1];
  if (det === 0) return null;
  const t = ((b[1] - a[1]) * v[0] - (b[0] - a[0]) * v[1]) / det;
  return [Math.round(a[0] + u[0] * t), Math.round(a[1] + u[1] * t)];
}
