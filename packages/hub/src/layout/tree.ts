// The shortest tree of straight lines that joins a net's pads: what its tracks come to before any is drawn.

import { sum } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";

export type Branch = readonly [Point, Point];

/** By Prim's method. */
export function shortestTree(points: readonly Point[]): Branch[] {
  const [first, ...others] = points;
  if (!first) return [];
  const outside = others.map((at) => ({ at, away: Number.POSITIVE_INFINITY, from: first }));
  const branches: Branch[] = [];
  let last = first;
  while (outside.length > 0) {
    let next = 0;
    for (const [i, point] of outside.entries()) {
      const away = distance(point.at, last);
      if (away < point.away) Object.assign(point, { away, from: last });
      if (point.away < outside[next]!.away) next = i;
    }
    const [met] = outside.splice(next, 1);
    branches.push([met!.from, met!.at]);
    last = met!.at;
  }
  return branches;
}

export const lengthOf = (branches: readonly Branch[]): number => sum(branches.map(([a, b]) => distance(a, b)));
