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
