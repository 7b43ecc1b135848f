// Finds what routes cut apart of other nets' copper once KiCad has filled the zones around them.

import { greatest, groupBy } from "@gavrovesk/protocol/lists";
import type { BoardFile, CopperShape } from "../board.js";
import { filledArea, islandsByNet, islandsOf, type NetItem } from "../connectivity.js";
import { disc, shapeGap } from "../route/distance.js";
import { zones } from "../zones.js";
import { legsOf } from "./search.js";
import type { RoutedConnection } from "./types.js";

/** A piece of copper that held together with the rest of its net and no longer does. */
export interface Cut {
  net: string;
  /** The piece's. */
  pads: string[];
  /** Those of other nets that may have done it, first those that lie closest between the piece and the rest. */
  routes: RoutedConnection[];
}

/** `before` and `after` are filled, and differ by the routes and what gave way to them. The nets in `but` are left out. */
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
    const left = new Set(islands.flatMap(solid).map(placeOf));
    const gone = (had.get(net) ?? []).flatMap(solid).filter((item) => !left.has(placeOf(item)));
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
          routes: between(routes, net, piece, pieces.filter((other) => other !== piece).flat(), ledBy(piece, gone)),
        }))
        .filter(({ routes }) => routes.length > 0);
    });
  });
}

const solid = (items: readonly NetItem[]) => items.filter((item) => item.kind !== "fill");

/** Tells an item on both boards: their places in the file may differ. */
const placeOf = ({ kind, layers, box: { x1, y1, x2, y2 } }: NetItem) => [kind, ...layers, x1, y1, x2, y2].join(" ");

/** Of the copper that gave way, what hung on a piece: its way to the rest. */
function ledBy(piece: readonly NetItem[], gone: readonly NetItem[]): NetItem[] {
  if (gone.length === 0) return [];
  const [own, lost] = [new Set(piece), new Set(gone)];
  const hanging = islandsOf([...piece, ...gone]).filter((items) => items.some((item) => own.has(item)));
  return hanging.flat().filter((item) => lost.has(item));
}

function between(
  routes: readonly RoutedConnection[],
  net: string,
  piece: readonly NetItem[],
  rest: readonly NetItem[],
  way: readonly NetItem[],
): RoutedConnection[] {
  return routes
    .filter((route) => route.net !== net)
    .map((route) => {
      const gaps = copperOf(route).map((copper) =>
        Math.min(gapTo(piece, copper) + gapTo(rest, copper), gapTo(way, copper)),
      );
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
