// The part of the board round a feed that its model takes in. Most of the box round a track that turns or runs aslant
// is other nets' copper, which makes the model many times larger and tells nothing of the feed.

import type { Box } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import type { CopperShape } from "../board.js";
import { type Ring, signedArea } from "../polyclip.js";
import { segmentShape } from "../route/distance.js";
import { largest, OFF_GRID } from "./frame.js";
import { r6 } from "./model.js";
import { ringsRound } from "./region.js";

/**
 * The corridor's steps, in margins. Smaller ones follow a track more closely, but each corner is one of the mesh too.
 */
const STEP = 0.5;
/** A corridor that leaves out less of its region is not worth its corners. */
export const WORTH = 0.7;

/**
 * The outline of all that lies within a margin of some copper, with sides parallel to the axes. Islands in it belong to
 * it. It ends at most 1.71 margins from the copper.
 */
export function corridorRound(copper: CopperShape, region: Box, margin: number): Ring {
  const step = STEP * margin;
  const [xs, ys] = [linesBetween(region.x1, region.x2, step), linesBetween(region.y1, region.y2, step)];
  const reach = margin + step * Math.SQRT1_2;
  const kept = xs.slice(1).map((x2, column) =>
    Uint8Array.from(ys.slice(1), (y2, row) => {
      const centre: Point = [(xs[column]! + x2) / 2, (ys[row]! + y2) / 2];
      return segmentShape(centre, centre, copper) < reach ? 1 : 0;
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
function partTouchingCorners(kept: readonly Uint8Array[]): void {
  for (let changed = true; changed; ) {
    changed = false;
    for (const [column, right] of kept.slice(1).entries()) {
      const left = kept[column]!;
      for (let row = 1; row < right.length; row++) {
        const [a, b, c, d] = [left[row - 1], left[row], right[row - 1], right[row]];
        if (a !== d || b !== c || a === b) continue;
        left[row - 1] = right[row - 1] = 1;
        changed = true;
      }
    }
  }
}

/** The largest ring round the kept cells, with its corners only. */
function outlineOf(kept: readonly Uint8Array[], xs: readonly number[], ys: readonly number[]): Ring {
  const ring = largest(ringsRound(kept));
  const isCorner = ([x, y]: Point, i: number) => {
    const [before, after] = [ring.at(i - 1)!, ring[(i + 1) % ring.length]!];
    return !(before[0] === x && after[0] === x) && !(before[1] === y && after[1] === y);
  };
  return ring.filter(isCorner).map(([column, row]) => [xs[column]!, ys[row]!]);
}
