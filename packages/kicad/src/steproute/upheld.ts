// Which of a step's routes lead somewhere once others have been taken out. One that ends on another's track hangs in the
// air without it, and would stay as a second way when the other is drawn anew.

import { distance, type Point } from "@gavrovesk/protocol/point";
import type { RouteLeg } from "../route/tracks.js";
import { nearestOn } from "./ends.js";
import type { RoutedConnection } from "./types.js";

/** How far off a track's middle an end on it may lie, in mm: both are rounded. */
const ON = 0.01;

/** Those of the kept routes that don't end on one of all which is not kept. */
export function upheld(kept: readonly RoutedConnection[], all: readonly RoutedConnection[]): RoutedConnection[] {
  const stay = kept.filter((route) =>
    tipsOnTracks(route).every((tip) => {
      const below = all.filter((other) => other !== route && other.net === route.net && carries(other, tip));
      return below.length === 0 || below.some((other) => kept.includes(other));
    }),
  );
  return stay.length < kept.length ? upheld(stay, all) : stay;
}

interface Tip {
  at: Point;
  /** None for a via, which has them all. */
  layer?: string;
}

const tipOf = (leg: RouteLeg, end: 0 | -1): Tip =>
  "via" in leg ? { at: leg.via } : { at: leg.points.at(end)!, layer: leg.layer };

/** Where a route ends on copper other than a pad's. */
function tipsOnTracks({ from, to, onto, path, connection }: RoutedConnection): Tip[] {
  const isPad = (name: string) =>
    [connection?.a, connection?.b].some((end) => end?.name === name && end.narrow !== undefined);
  return [
    ...(onto?.from && !isPad(from) ? [tipOf(path[0]!, 0)] : []),
    ...(onto?.to && !isPad(to) ? [tipOf(path.at(-1)!, -1)] : []),
  ];
}

/** Whether a route runs through such an end. One that ends there, too, holds nothing up. */
const carries = (route: RoutedConnection, { at, layer }: Tip): boolean =>
  !tipsOnTracks(route).some((tip) => distance(tip.at, at) <= ON) &&
  route.path.some((leg) =>
    "via" in leg
      ? distance(leg.via, at) <= ON
      : (layer ?? leg.layer) === leg.layer && distance(nearestOn(leg.points, at), at) <= ON,
  );
