// Gives tracks whose way somebody else chose the necks that they need in front of narrower pads.

import { unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { boxOf } from "../geometry.js";
import { neckRooms, segmentsOf } from "./neck.js";
import type { ClearanceRules, Obstacles } from "./obstacles.js";
import type { PadRef } from "./pads.js";
import { Surroundings } from "./search.js";
import type { BuiltSegment } from "./tracks.js";

/** The segments of one track, from end to end; `least` is the narrowest that a neck may be. */
export function withNecks(
  segments: BuiltSegment[],
  net: string,
  pads: readonly PadRef[],
  around: Obstacles,
  rules: ClearanceRules,
  least: number,
): BuiltSegment[] {
  const width = Math.max(...segments.map((segment) => segment.width));
  const necks = neckRooms(pads, width, least);
  if (necks.length === 0 || unique(segments.map((segment) => segment.width)).length > 1) return segments;
  return legsOf(segments).flatMap(({ layer, points }) => {
    const found = new Surroundings(around, { net, width, rules, necks }, boxOf(points), layer, 0).necksOf(points);
    return segmentsOf({ layer, points, necks: found ?? {} }, width);
  });
}

function legsOf(segments: readonly BuiltSegment[]): { layer: string; points: Point[] }[] {
  const legs: { layer: string; points: Point[] }[] = [];
  for (const { layer, from, to } of segments) {
    const last = legs.at(-1);
    if (last?.layer === layer) last.points.push(to);
    else legs.push({ layer, points: [from, to] });
  }
  return legs;
}
