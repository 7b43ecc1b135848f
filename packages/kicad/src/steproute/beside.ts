// Sets further vias beside those where a way changes its layer, as many as the current of its net asks for.

import { grow } from "@gavrovesk/protocol/box";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { toPoint } from "../formvalues.js";
import { type ClearanceRules, keepsClear, type NewCopper, type Obstacles } from "../route/obstacles.js";
import { DIRS, octant, roundPoint } from "../route/points.js";
import type { LayerStep, RouteLeg } from "../route/tracks.js";
import { boxHolds } from "../spatial.js";
import type { FilledArea, NetSize } from "./types.js";

/** Places are rounded to KiCad's unit, in mm. */
const ROUNDED = 1e-5;

/** How far off they stand at most, in mm, unless right beside: farther apart, vias count as single ones (LW-608). */
const SHARING = 2.5;

/**
 * The way to each such via and on to the way's own, on both layers. In the areas that are `kept` free, such as the ways
 * out of other nets' fine pins, they stand only if there is no other place.
 */
export function viasBeside(
  net: string,
  path: readonly RouteLeg[],
  { width, via, vias = 1 }: NetSize,
  around: Obstacles,
  rules: ClearanceRules,
  kept: readonly Pick<FilledArea, "box">[],
): RouteLeg[][] {
  const apart = via.size + rules.clearance(net);
  const places = Array.from({ length: Math.max(1, Math.floor(SHARING / apart)) }, (_, i) =>
    DIRS.map(([dx, dy], direction) => {
      const away = (i + 1) * apart;
      const off = away / Math.hypot(dx, dy);
      return { direction, away, by: [dx * off, dy * off] as const };
    }),
  ).flat();
  const closes = (at: Point) => kept.some(({ box }) => boxHolds(grow(box, via.size / 2), at));
  const taken = path.flatMap((step) => ("via" in step ? [step.via] : []));
  return path.flatMap((step, i) => {
    if (!("via" in step)) return [];
    const at = step.via;
    const legs = [path[i - 1], path[i + 1]] as [LayerStep, LayerStep];
    const next = [legs[0].points.at(-2), legs[1].points[1]];
    /** How far the way's own track runs in a direction on both layers. */
    const runs = (direction: number) =>
      next.map((point) => (point && octant(toPoint(at), toPoint(point)) === direction ? distance(at, point) : 0));
    const ways: RouteLeg[][] = [];
    const near = places.map(({ by: [dx, dy], ...place }) => ({
      ...place,
      beside: roundPoint([at[0] + dx, at[1] + dy]),
    }));
    const inTurn = [false, true].flatMap((isLast) => near.filter(({ beside }) => closes(beside) === isLast));
    for (const { direction, away, beside } of inTurn) {
      if (ways.length >= vias - 1) break;
      const own = runs(direction);
      // On its own track the via needs no other.
      const [first, second] = legs.filter((_, k) => own[k] === 0);
      if (!first || own.some((length) => length > 0 && length < away)) continue;
      const copper: NewCopper[] = [
        ...[first, ...(second ? [second] : [])].map(({ layer }): NewCopper => {
          return { kind: "segment", net, layer, from: at, to: beside, width };
        }),
        { kind: "via", net, at: beside, ...via },
      ];
      const isApart = taken.every((other) => distance(other, beside) >= apart - ROUNDED);
      if (!isApart || !keepsClear(around, copper, rules)) continue;
      taken.push(beside);
      const back = second ? [{ layer: second.layer, points: [beside, at] }] : [];
      ways.push([{ layer: first.layer, points: [at, beside] }, { via: beside }, ...back]);
    }
    return ways;
  });
}
