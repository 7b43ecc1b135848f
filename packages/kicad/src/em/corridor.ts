// The part of the board round a feed that its model takes in. Most of the box round a track that turns or runs aslant is
// other nets' copper, which makes the model many times larger and tells nothing of the feed.

import type { Box } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import type { CopperShape } from "../board.js";
import { type Ring, signedArea } from "../polyclip.js";
import { segmentShape } from "../route/distance.js";
import { OFF_GRID } from "./frame.js";
import { r6 } from "./model.js";

/** The corridor's steps, in margins. Smaller ones follow a track more closely, but each corner is one of the mesh too. */
const STEP = 0.5;
/** A corridor that leaves out less of its region is not worth its corners. */
export const WORTH = 0.7;

/**
 * The outline of all that lies within a margin of some copper, with sides parallel to the axes. Islands in it belong to it.
 * It ends at most 1.71 margins from the copper.
 */
export function corridorRound(copper: CopperShape, region: Box, margin: number): Ring {
  const step = STEP * margin;
  const [xs, ys] = [linesBetween(region.x1, region.x2, step), linesBetween(region.y1, region.y2, step)];
  const reach = margin + step * Math.SQRT1_2;
  const kept = ys.slice(1).map((y2, row) =>
    xs.slice(1).map((x2, column): boolean => {
      const centre: Point = [(xs[column]! + x2) / 2, (ys[row]! + y2) / 2];
      return segmentShape(centre, centre, copper) < reach;
    }),
  );
  partTouchingCorners(kept);
  return outlineOf(kept, xs, ys);
}

/** How much of a region a ring in it takes up. */
export const ringShare = (ring: Ring, { x1, y1, x2, y2 }: Box): number =>
  Math.abs(signedArea(ring)) / ((x2 - x1) * (y2 - y1));

function linesBetween(from: number, to: number, step: number): number[] {
  const count = Math.ceil((to - from) / step);
  const between = Array.from({ length: count - 1 }, (_, i) => r6(from + ((i + 1) * (to - from)) / count) + OFF_GRID);
  return [from, ...between, to];
}

/** Fills cells until no two touch at a corner only, where the outline would touch itself. */
function partTouchingCorners(kept: boolean[][]): void {
  for (let changed = true; changed; ) {
    changed = false;
    for (const [row, upper] of kept.slice(1).entries()) {
      const lower = kept[row]!;
      for (let column = 1; column < upper.length; column++) {
        const [a, b, c, d] = [lower[column - 1], lower[column], upper[column - 1], upper[column]];
        if (a !== d || b !== c || a === b) continue;
        lower[column - 1] = lower[column] = true;
        changed = true;
      }
    }
  }
}

/** The largest ring round the kept cells, with its corners only. */
function outlineOf(kept: readonly boolean[][], xs: readonly number[], ys: readonly number[]): Ring {
  const isKept = (column: number, row: number) => kept[row]?.[column] === true;
  const next = new Map<string, Point>();
  for (const [row, cells] of kept.entries())
    for (const column of cells.keys()) {
      if (!isKept(column, row)) continue;
      const corners: Point[] = [
        [column, row],
        [column + 1, row],
        [column + 1, row + 1],
        [column, row + 1],
      ];
      const beside = [
        isKept(column, row - 1),
        isKept(column + 1, row),
        isKept(column, row + 1),
        isKept(column - 1, row),
      ];
      for (const [i, corner] of corners.entries()) if (!beside[i]) next.set(String(corner), corners[(i + 1) % 4]!);
    }
  let largest: Ring = [];
  for (let [entry] = next; entry; [entry] = next) {
    const ring: Ring = [];
    let [from, at]: [string, Point | undefined] = entry;
    while (at) {
      ring.push(at);
      next.delete(from);
      from = String(at);
      at = next.get(from);
    }
    if (Math.abs(signedArea(ring)) > Math.abs(signedArea(largest))) largest = ring;
  }
  const isCorner = ([x, y]: Point, i: number) => {
    const [before, after] = [largest.at(i - 1)!, largest[(i + 1) % largest.length]!];
    return !(before[0] === x && after[0] === x) && !(before[1] === y && after[1] === y);
  };
  return largest.filter(isCorner).map(([column, row]) => [xs[column]!, ys[row]!]);
}
