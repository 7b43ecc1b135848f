// Keeps tracks to pins that must hear nothing away from copper that disturbs them, and what disturbs them away from
// theirs. Both may be drawn in the same step.

import { type Box, grow } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import { type CopperShape, shapeDistance } from "../board.js";
import { boxOf } from "../geometry.js";
import { placesOn } from "../route/neck.js";
import type { Obstacles } from "../route/obstacles.js";
import type { RouteLeg } from "../route/tracks.js";
import { SpatialIndex } from "../spatial.js";
import type { QuietPads, RouteStepSpec, StepConnection } from "./types.js";

/** How much nearer a way may come between the cells of its search, and as it is pulled tight, in mm. */
const SLACK = 0.05;

/** Tells where the middle of a connection's track would be too near; absent where it may run anywhere. */
export function hearing(
  obstacles: Obstacles,
  { net: own, a, b }: Pick<StepConnection, "net" | "a" | "b">,
  { quiet, layers }: RouteStepSpec,
  width: number,
  within: Box,
  slack = SLACK,
): ((layer: string, at: Point) => boolean) | undefined {
  const ends = b ? [a, b] : [a];
  if (!quiet) return undefined;
  const isLoud = disturbs(quiet, own);
  if (!isLoud && !ends.some(({ name }) => quiet.ends.includes(name))) return undefined;
  const others = isLoud ? quiet.nets : quiet.from;
  const most = quiet.keep + slack + width / 2;
  const index = new SpatialIndex<{ shape: CopperShape; keep: number }>(1);
  for (const layer of layers) {
    const heard = quiet.heard.get(layer) ?? [layer];
    for (const { net, shape, box } of new Set(heard.flatMap((on) => obstacles.near(grow(within, most), on)))) {
      if (net === null || !others.includes(net)) continue;
      // A way out of a pin beside such copper can't be further away than it begins.
      const keep = Math.min(most, ...ends.map(({ at }) => shapeDistance(shape, at) - SLACK));
      if (keep > 0) index.add({ shape, keep }, grow(box, keep), [layer]);
    }
  }
  return (layer, at) => index.some(at, layer, ({ shape, keep }) => shapeDistance(shape, at) < keep);
}

/** How far the middle of a track keeps beside such a line on the next layer, besides half their widths, in mm. */
const BESIDE = 0.2;

/** Tells where a track of a net would run below or above lines that want that kept clear; absent where none is near. */
export function acrossLines(
  obstacles: Obstacles,
  nets: readonly string[],
  { lines, layers }: RouteStepSpec,
  width: number,
  within: Box,
): ((layer: string, at: Point) => boolean) | undefined {
  if (!lines || nets.some((net) => lines.nets.includes(net) || lines.also.includes(net))) return undefined;
  const keep = width / 2 + BESIDE;
  const index = new SpatialIndex<CopperShape>(1);
  for (const layer of layers)
    for (const next of lines.next.get(layer) ?? [])
      for (const { kind, net, shape, box } of obstacles.near(grow(within, keep), next))
        if (kind === "track" && net !== null && lines.nets.includes(net)) index.add(shape, grow(box, keep), [layer]);
  if (index.size === 0) return undefined;
  return (layer, at) => index.some(at, layer, (shape) => shapeDistance(shape, at) < keep);
}

/** A net that disturbs others: a long way of its own, or one on another layer, would do more harm than passing by. */
export const disturbs = (quiet: QuietPads | undefined, net: string): boolean => !!quiet?.from.includes(net);

/** Whether a connection's way runs so near what disturbs it that a longer one is worth a try. */
export function isHeard(
  obstacles: Obstacles,
  connection: StepConnection,
  spec: RouteStepSpec,
  width: number,
  path: readonly RouteLeg[],
  step: number,
): boolean {
  if (disturbs(spec.quiet, connection.net)) return false;
  const legs = path.flatMap((leg) => ("via" in leg ? [] : leg));
  const hears = hearing(obstacles, connection, spec, width, boxOf(legs.flatMap(({ points }) => points)), 0);
  return !!hears && legs.some(({ layer, points }) => placesOn(points, step).some((at) => hears(layer, at)));
}
