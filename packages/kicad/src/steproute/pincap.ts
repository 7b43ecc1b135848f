// The tracks between chips' pins and the capacitors beside them. Only a direct one is of use, and it is so short that
// it may be narrower than the rest of its supply.

import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { unique } from "@gavrovesk/protocol/lists";
import { clamp } from "@gavrovesk/protocol/order";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import type { NetItem } from "../connectivity.js";
import { PIN_NECK } from "../route/neck.js";
import { sizeOf } from "./search.js";
import type { ConnectionEnd, RoutedConnection, RouteStepSpec, StepConnection } from "./types.js";

const SAME = 1e-3;

/** By a pad's name. */
export const isCapacitor = (pad: string): boolean => prefixOf(pad) === "C";

/** Such a link in the widths that it may have, the widest first: that of its net, that of the pin, and the least. */
export function directWays(
  spec: Pick<RouteStepSpec, "geometry">,
  net: string,
  [a, b]: readonly [ConnectionEnd, ConnectionEnd],
): StepConnection[] {
  const { width: usual, pinWidth } = sizeOf(spec, net);
  const length = round3(distance(a.at, b.at));
  const [pin, other] = isIc(a.name) ? [a, b] : [b, a];
  if (pinWidth === undefined || length > PIN_NECK || !isIc(pin.name) || !isCapacitor(other.name)) return [];
  const widths = unique([usual, clamp(pin.narrow ?? usual, pinWidth, usual), pinWidth]);
  return widths.map((width) => ({ net, a, b, length, ...(width < usual && { width }) }));
}

/** Whether a way was drawn as such a link. */
export const isDirect = ({ length, vias, connection }: RoutedConnection): boolean =>
  connection?.direct !== undefined && vias === 0 && length <= PIN_NECK;

/** Tells the tracks of a net that run as such a one does, by the pads among all its items. */
export function pinTracks(items: readonly NetItem[]): (points: readonly Point[]) => boolean {
  const pads = items.filter((item) => item.kind === "pad");
  const capacitors = pads.filter(({ id }) => isCapacitor(id));
  const ways = pads
    .filter(({ id }) => isIc(id))
    .flatMap((pin) => capacitors.map(({ at }) => [pin.at, at] as const))
    .filter(([pin, capacitor]) => distance(pin, capacitor) <= PIN_NECK);
  return (points) =>
    ways.some(([pin, capacitor]) =>
      points.every((point) => distance(point, pin) + distance(point, capacitor) <= PIN_NECK + SAME),
    );
}
