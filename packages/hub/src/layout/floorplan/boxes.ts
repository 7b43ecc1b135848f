// Boxes against each other and against the board's outline. In mm, y downwards.

import { type Chord, isWithin } from "@gavrovesk/kicad/geometry";
import { type Box, centreOf, grow } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";

export { rectGap } from "@gavrovesk/kicad/geometry";

export type Corners = [x1: number, y1: number, x2: number, y2: number];
export type Edge = Pick<Chord, "a" | "b">;

/** Whether two boxes are closer than the gap on both axes; those that only touch are not. */
export const overlaps = (a: Box, b: Box, gap = 0): boolean =>
  a.x1 < b.x2 + gap && a.x2 + gap > b.x1 && a.y1 < b.y2 + gap && a.y2 + gap > b.y1;

/** Of equally near sides the first counts. */
export const EDGE_SIDES = ["top", "bottom", "left", "right"] as const;
export type EdgeSide = (typeof EDGE_SIDES)[number];

/** Which of a box's numbers says where a side is. */
export const SIDES = { left: "x1", top: "y1", right: "x2", bottom: "y2" } as const;

export const OUTWARDS: Readonly<Record<EdgeSide, Point>> = {
  top: [0, -1],
  bottom: [0, 1],
  left: [-1, 0],
  right: [1, 0],
};

/** The sides to the left and the right of one who looks out by a side. */
export const FLANKS: Readonly<Record<EdgeSide, readonly [left: EdgeSide, right: EdgeSide]>> = {
  top: ["left", "right"],
  right: ["top", "bottom"],
  bottom: ["right", "left"],
  left: ["bottom", "top"],
};

export const opposite = (side: EdgeSide): EdgeSide => FLANKS[FLANKS[side][1]][1];

/** How far a box lies inside each side of another; negative where it passes that. */
export const insetsOf = (box: Box, outer: Box): Record<EdgeSide, number> => ({
  top: box.y1 - outer.y1,
  bottom: outer.y2 - box.y2,
  left: box.x1 - outer.x1,
  right: outer.x2 - box.x2,
});

/** The side of another box that one lies nearest to, or passes the most. */
export function nearestSide(box: Box, outer: Box, sides: readonly EdgeSide[] = EDGE_SIDES): EdgeSide {
  const insets = insetsOf(box, outer);
  return sides.reduce((nearest, side) => (insets[side] < insets[nearest] ? side : nearest));
}

/** Across and down. */
export const sizeOf = ({ x1, y1, x2, y2 }: Box): Point => [x2 - x1, y2 - y1];

/** How far out a box's sides go until it covers `times` its area. */
export function marginFor({ x1, y1, x2, y2 }: Box, times: number): number {
  const half = (x2 - x1 + y2 - y1) / 4;
  return Math.sqrt(half * half + (Math.max(1, times) - 1) * 0.25 * (x2 - x1) * (y2 - y1)) - half;
}

export const toBox = ({ x1, y1, x2, y2 }: Box): Corners => [round3(x1), round3(y1), round3(x2), round3(y2)];

/** Puts the corners in order. */
export const fromBox = ([x1, y1, x2, y2]: Readonly<Corners>): Box => ({
  x1: Math.min(x1, x2),
  y1: Math.min(y1, y2),
  x2: Math.max(x1, x2),
  y2: Math.max(y1, y2),
});

/** Whether a box lies on the board, `edge` clear of the outline and its cut-outs. */
export function fits(box: Box, chords: readonly Edge[], edge: number): boolean {
  const grown = grow(box, edge);
  return isWithin(centreOf(box), chords) && !chords.some((chord) => cuts(chord, grown));
}

/** Whether a chord passes through a box's inside, not just along it (Liang and Barsky's clipping). */
export function cuts({ a, b }: Edge, box: Box): boolean {
  // Nearly all lie on one side of it.
  if ((a[0] <= box.x1 && b[0] <= box.x1) || (a[0] >= box.x2 && b[0] >= box.x2)) return false;
  if ((a[1] <= box.y1 && b[1] <= box.y1) || (a[1] >= box.y2 && b[1] >= box.y2)) return false;
  let entry = 0;
  let exit = 1;
  const clip = (from: number, run: number, low: number, high: number) => {
    if (run === 0) return from > low && from < high;
    entry = Math.max(entry, ((run > 0 ? low : high) - from) / run);
    exit = Math.min(exit, ((run > 0 ? high : low) - from) / run);
    return entry < exit;
  };
  return clip(a[0], b[0] - a[0], box.x1, box.x2) && clip(a[1], b[1] - a[1], box.y1, box.y2);
}
