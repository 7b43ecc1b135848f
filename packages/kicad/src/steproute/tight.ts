// Pulls a found way tight. A search runs from cell to cell, and leaves a jog wherever an end lies
// beside the rows of its grid.

import { lineLength, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { toPoint } from "../formvalues.js";
import { knee, octant, turn } from "../route/points.js";

/** What turns by 0, 45 and 90° count, in bends. */
const BENDS = [0, 1, 3];
const SAME = 1e-6;

type IsFree = (a: Point, b: Point) => boolean;

/**
 * The way with the runs between its corners replaced wherever that makes it shorter or straighter. `isFree` tells
 * whether a straight piece of the track may be drawn, `bend` is what each costs in mm. In place of a curl that crosses
 * itself it is enough that nothing is in the way, as `isClear` tells: the curl runs through the same areas.
 */
export function pulledTight(way: Point[], isFree: IsFree, bend: number, isClear = isFree): Point[] {
  const least = costOf(way, bend);
  for (let i = 0; i < way.length - 2; i++) {
    for (let j = way.length - 1; j >= i + 2; j--) {
      for (const diagonalFirst of [false, true]) {
        const corner = knee(way[i]!, way[j]!, diagonalFirst);
        const run = [way[i]!, ...(corner ? [corner] : []), way[j]!];
        const tried = straight([...way.slice(0, i), ...run, ...way.slice(j + 1)]);
        if (costOf(tried, bend) > least - SAME) continue;
        const isCurl = segmentsCross(way[i]!, way[i + 1]!, way[j - 1]!, way[j]!);
        const isAllowed = isCurl ? isClear : isFree;
        if (run.slice(1).every((to, k) => isAllowed(run[k]!, to))) return pulledTight(tried, isFree, bend, isClear);
      }
    }
  }
  return way;
}

/** A way without the points that it passes straight. */
const straight = (way: readonly Point[]): Point[] =>
  way.filter((point, i) => {
    const [before, after] = [way[i - 1], way[i + 1]];
    if (!before || !after) return true;
    const [into, out] = [octant(toPoint(before), toPoint(point)), octant(toPoint(point), toPoint(after))];
    return into === null || into !== out;
  });

/** Infinite where a way turns back, or runs at no multiple of 45°. */
function costOf(way: readonly Point[], bend: number): number {
  const directions = way.slice(1).map((to, i) => octant(toPoint(way[i]!), toPoint(to)));
  if (directions.includes(null)) return Number.POSITIVE_INFINITY;
  const bends = directions.slice(1).map((to, i) => BENDS[turn(directions[i]!, to!)] ?? Number.POSITIVE_INFINITY);
  return lineLength(way) + bend * bends.reduce((sum, each) => sum + each, 0);
}
