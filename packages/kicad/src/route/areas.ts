// Areas of other nets that tracks go round, though they may run there: a step there counts so many times its length.

import type { Box } from "@gavrovesk/protocol/box";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { fillHolds } from "../spatial.js";
import type { Square } from "./grid.js";

export interface FilledArea {
  net: string;
  /** Others that run there by right. */
  also?: readonly string[];
  layer: string;
  polygon: Point[];
  box: Box;
  /** How many times its length a track of another net counts there, if not as in any such area. */
  cost?: number;
  /** Whether tracks of other nets run there only where no other way leads, however long that is. */
  isClosed?: boolean;
  /** Of a closed one that tracks may cross where every other way is far longer: the parts that stay closed then. */
  staysClosed?: readonly Pick<FilledArea, "polygon" | "box">[];
  /** Of a closed one that is no ground below a line: the part of the line between whose pads it lies. */
  between?: string;
  /** Whether it is the way out of a fine pin, which a via would close on every side. */
  isWayOut?: boolean;
  /** Whether vias of other nets, too, stand there only where nothing else is free. */
  offVias?: boolean;
}

/** How much longer a track counts where it cuts another net's area. */
export const CUT = 4;

/** How many times its length a track counts in a closed area where it may cross that. */
const MAY_CROSS = 10;

/** An area as it is for tracks that may cross it. */
export function opened({ staysClosed, ...area }: FilledArea): FilledArea[] {
  if (!staysClosed) return [area];
  return [{ ...area, cost: MAY_CROSS, isClosed: false }, ...staysClosed.map((part) => ({ ...area, ...part }))];
}

/** Notes how much longer steps into the cells of a square count for some areas. */
export function noteCuts(longer: Uint8Array, square: Square, areas: readonly FilledArea[], usual = CUT): void {
  for (const { box, polygon, cost = usual } of areas)
    square.each(box, (cell, at) => {
      if (cost - 1 > longer[cell]! && fillHolds(polygon, at)) longer[cell] = cost - 1;
    });
}

/** The rectangle that reaches so far to both sides of a piece of track, and so far beyond its ends. */
export const strip = (a: Point, b: Point, reach: number, beyond = 0): Point[] => band(a, b, reach, -reach, beyond);

/**
 * The rectangle along a piece of track between two distances from its middle, of which those to
 * its other side are negative.
 */
export function band(a: Point, b: Point, from: number, to: number, beyond = 0): Point[] {
  const [u, v] = [0, 1].map((i) => (b[i]! - a[i]!) / (distance(a, b) || 1)) as Point;
  const corner = ([x, y]: Point, along: number, aside: number): Point => [
    x + u * along - v * aside,
    y + v * along + u * aside,
  ];
  return [corner(a, -beyond, from), corner(b, beyond, from), corner(b, beyond, to), corner(a, -beyond, to)];
}
