// Upright rectangles on a board or a sheet, with y growing downward.

import type { Point } from "./point.js";

/** Millimetres; x1 is not above x2 and y1 not above y2. */
export interface Box {
  x1: number;
  y1: number;
  x2: number;
  y2: number;
}

/** A box that holds nothing, to add points to. */
export const emptyBox = (): Box => ({
  x1: Number.POSITIVE_INFINITY,
  y1: Number.POSITIVE_INFINITY,
  x2: Number.NEGATIVE_INFINITY,
  y2: Number.NEGATIVE_INFINITY,
});

export function addPoint(box: Box, x: number, y: number): void {
  box.x1 = Math.min(box.x1, x);
  box.y1 = Math.min(box.y1, y);
  box.x2 = Math.max(box.x2, x);
  box.y2 = Math.max(box.y2, y);
}

/** The given box, or a new one, grown to take in every point. */
export function boxOf(points: Iterable<Readonly<Point>>, into = emptyBox()): Box {
  for (const [x, y] of points) addPoint(into, x, y);
  return into;
}

/** A box with each side moved out. */
export const grow = ({ x1, y1, x2, y2 }: Box, by: number): Box => ({
  x1: x1 - by,
  y1: y1 - by,
  x2: x2 + by,
  y2: y2 + by,
});

export const areaOf = ({ x1, y1, x2, y2 }: Box): number => (x2 - x1) * (y2 - y1);

export const centreOf = ({ x1, y1, x2, y2 }: Box): Point => [(x1 + x2) / 2, (y1 + y2) / 2];

/** Clockwise on screen, from the top left. */
export const boxCorners = ({ x1, y1, x2, y2 }: Box): Point[] => [
  [x1, y1],
  [x2, y1],
  [x2, y2],
  [x1, y2],
];

/** What two boxes share, inside out where they don't meet. */
export const commonBox = (a: Box, b: Box): Box => ({
  x1: Math.max(a.x1, b.x1),
  y1: Math.max(a.y1, b.y1),
  x2: Math.min(a.x2, b.x2),
  y2: Math.min(a.y2, b.y2),
});

/** Boxes that only touch meet too. */
export const boxesMeet = (a: Box, b: Box): boolean => a.x1 <= b.x2 && b.x1 <= a.x2 && a.y1 <= b.y2 && b.y1 <= a.y2;
