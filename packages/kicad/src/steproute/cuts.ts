// Finds what routes cut apart of other nets' copper once KiCad has filled the zones around them.

import { greatest, groupBy } from "@gavrovesk/protocol/lists";
import type { BoardFile, CopperShape } from "../board.js";
import { filledArea, islandsByNet, type NetItem } from "../connectivity.js";
import { disc, shapeGap } from "../route/distance.js";
import { zones } from "../zones.js";
import { legsOf } from "./search.js";
import type { RoutedConnection } from "./types.js";

/** A piece of copper that held together with the rest of its net and no longer does. */
export interface Cut {
  net: string;
  /** The piece's. */
  pads: string[];
  /** The routes of other nets on its layers, first those that lie closest between the piece and the rest. */
  routes: RoutedConnection[];
}

/** `before` and `after` are filled, and differ by the routes only. The nets in `but` are left out. */
export function cutsBy(
  before: BoardFile,
  after: BoardFile,
  routes: readonly RoutedConnection[],
  but: readonly string[],
): Cut[] {
  // Only a fill gives way to a track.
  const nets = new Set(zones(before).flatMap(({ net, fills }) => (net !== null && fills.size > 0 ? net : [])));
  for (const net of but) nets.delete(net);
  const had = islandsByNet(before, nets);
  return [...islandsByNet(after, nets)].flatMap(([net, islands]) => {
    const whole = new Map((had.get(net) ?? []).flatMap((items, i) => solid(items).map((item) => [placeOf(item), i])));
    const cameFrom = (items: NetItem[]) =>
      solid(items)
        .map((item) => whole.get(placeOf(item)))
        .find((i) => i !== undefined);
    const parts = groupBy(islands, cameFrom);
    // a fill that reaches nothing is no piece
    parts.delete(undefined);
    return [...parts.values()].flatMap((pieces) => {
      const largest = greatest(pieces, filledArea);
      return pieces
        .filter((piece) => piece !== largest)
        .map((piece) => ({
          net,
          pads: piece.filter(({ kind }) => kind === "pad").map(({ id }) => id),
          routes: between(routes, net, piece, pieces.filter((other) => other !== piece).flat()),
        }))
        .filter(({ routes }) => routes.length > 0);
    });
  });
}

const solid = (items: readonly NetItem[]) => items.filter((item) => item.kind !== "fill");

/** Tells an item on both boards: their places in the file may differ. */
const placeOf = ({ kind, layers, box: { x1, y1, x2, y2 } }: NetItem) => [kind, ...layers, x1, y1, x2, y2].join(" ");

function between(
  routes: readonly RoutedConnection[],
  net: string,
  piece: readonly NetItem[],
  rest: readonly NetItem[],
): RoutedConnection[] {
  return routes
    .filter((route) => route.net !== net)
    .map((route) => {
      const gaps = copperOf(route).map((copper) => gapTo(piece, copper) + gapTo(rest, copper));
      return { route, gap: Math.min(...gaps) };
    })
    .filter(({ gap }) => gap < FAR)
    .sort((one, other) => one.gap - other.gap)
    .map(({ route }) => route);
}

interface Copper {
  /** Null for a via. */
  layer: string | null;
  shape: CopperShape;
}

/** A route's segments and vias, as thin lines. */
const copperOf = (route: RoutedConnection): Copper[] =>
  legsOf(route).flatMap((step): Copper[] =>
    "via" in step
      ? [{ layer: null, shape: disc(step.via, 0) }]
      : step.points.slice(1).map((to, i) => ({
          layer: step.layer,
          shape: { parts: [{ pts: [step.points[i]!, to], radius: 0 }] },
        })),
  );

/** Copper on another layer counts as this far off, in mm. */
const FAR = 1e4;

function gapTo(items: readonly NetItem[], { layer, shape }: Copper): number {
  let least = FAR;
  for (const item of items) {
    if (layer !== null && !item.layers.has(layer)) continue;
    const own = item.kind === "fill" ? { parts: [{ pts: item.poly, radius: 0 }] } : item.shape;
    least = Math.min(least, shapeGap(own, shape));
  }
  return least;
}
