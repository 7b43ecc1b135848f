// Finds the old ends of tracks that lead off from where their net is to go on, as a part leaves them behind that has
// moved away. A new track would begin at the nearest copper, which is such an end, and fold back from there.

import { greatest } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import type { BoardFile } from "../board.js";
import { hasPad, islandsByNet, type NetItem } from "../connectivity.js";
import { looseCopper } from "../route/cleanup.js";
import { type CopperItem, copperItems } from "../route/copper.js";
import { octile } from "../route/search.js";
import { nearestOn } from "./ends.js";
import { planes } from "./open.js";
import { sizeOf } from "./search.js";
import type { RouteStepSpec } from "./types.js";

/** In mm. */
const SAME = 1e-6;

/**
 * Those of a step's open nets that may go. What still leads towards the rest of its net stays: a way goes on from
 * there.
 */
export function endsLeadingOff(
  board: BoardFile,
  spec: Pick<RouteStepSpec, "nets" | "geometry">,
  mayGo: (item: CopperItem) => boolean,
): CopperItem[] {
  const poured = planes(board, spec.nets);
  const open = [...islandsByNet(board, spec.nets)].filter(
    ([net, islands]) => !poured.has(net) && islands.filter(hasPad).length > 1,
  );
  const nets = open.map(([net]) => net);
  const stay = new Set(
    copperItems(board).flatMap((item) => (nets.includes(item.net!) && mayGo(item) ? [] : item.uuid)),
  );
  if (stay.size === copperItems(board).length) return [];
  const islands = new Map(open);
  return looseCopper(board, nets, stay, ({ net, uuid }, tip, base) => {
    const pieces = islands.get(net!)!;
    const own = pieces.find((items) => items.some((item) => item.kind !== "fill" && item.uuid === uuid))!;
    // A line with an impedance is drawn from pad to pad.
    if (sizeOf(spec, net!).padsOnly || !hasPad(own)) return true;
    const others = pieces.filter((items) => hasPad(items) && items !== own).flat();
    const next = greatest(
      others.flatMap((item) => placesOn(item, tip)),
      (at) => -distance(at, tip),
    )!;
    return lengthOf(base, tip) + lengthOf(tip, next) > lengthOf(base, next) + SAME;
  });
}

/** How long a track is from one place to another that runs at multiples of 45°. */
const lengthOf = ([x, y]: Point, [u, v]: Point) => octile(u - x, v - y);

function placesOn(item: NetItem, to: Point): Point[] {
  if (item.kind === "track") return [nearestOn(item.points, to)];
  return item.kind === "pad" || item.kind === "via" ? [item.at] : [];
}
