// Finds what routes cut apart of other nets' copper once KiCad has filled the zones around them.

import { type Box, boxesMeet, grow } from "@gavrovesk/protocol/box";
import { greatest, groupBy } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import type { BoardFile, CopperShape } from "../board.js";
import { filledArea, islandsByNet, islandsOf, itemsByNet, largePours, type NetItem, touch } from "../connectivity.js";
import { boxOf } from "../geometry.js";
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

/**
 * `before` and `after` are filled, and differ by the routes and what gave way to them. The nets in `but` are left out.
 */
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

/**
 * Those of some ways that lead their pads to no more than small pieces of their planes on a filled board. Other vias
 * join these to the rest, which may be far off.
 */
export function toSmallPieces(board: BoardFile, ways: readonly RoutedConnection[]): RoutedConnection[] {
  const byNet = itemsByNet(board, new Set(ways.map(({ net }) => net)));
  return ways.filter(({ net, from, to, drop, more = [] }) => {
    const items = byNet.get(net) ?? [];
    const large = largePours(items);
    const drops = [drop, ...more.map((each) => each.drop)].flatMap((at) => (at ? [at] : []));
    const pads = items.filter(({ kind, id }) => kind === "pad" && [from, to].includes(id));
    // An exposed pad has vias of its own.
    const isEnd = (item: NetItem) =>
      pads.includes(item) ||
      (item.kind === "via" &&
        (drops.some((at) => distance(at, item.at) < item.r) || pads.some((pad) => touch(pad, item))));
    return large.length > 0 && !items.some((item) => isEnd(item) && large.some((fill) => touch(item, fill)));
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
    .map((route) => ({ route, gap: gapBetween(copperOf(route), piece, rest, way) }))
    .filter(({ gap }) => gap < FAR)
    .sort((one, other) => one.gap - other.gap)
    .map(({ route }) => route);
}

/**
 * How near a route lies to both pieces, or to the way that gave way. A plane's edge is long: it
 * is measured where it may tell.
 */
function gapBetween(
  route: readonly Copper[],
  piece: readonly NetItem[],
  rest: readonly NetItem[],
  way: readonly NetItem[],
): number {
  const byPiece = route.map((copper) => ({ copper, gap: gapTo(piece, copper, FAR) })).sort((a, b) => a.gap - b.gap);
  let least = FAR;
  for (const { copper, gap } of byPiece) {
    least = gapTo(way, copper, least);
    if (gap < least) least = Math.min(least, gap + gapTo(rest, copper, least));
  }
  return least;
}

interface Copper {
  /** Null for a via. */
  layer: string | null;
  shape: CopperShape;
  box: Box;
}

/** A route's segments and vias, as thin lines. */
const copperOf = (route: RoutedConnection): Copper[] =>
  legsOf(route).flatMap((step): Copper[] =>
    "via" in step
      ? [{ layer: null, shape: disc(step.via, 0), box: boxOf([step.via]) }]
      : step.points.slice(1).map((to, i) => {
          const pts = [step.points[i]!, to];
          return { layer: step.layer, shape: { parts: [{ pts, radius: 0 }] }, box: boxOf(pts) };
        }),
  );

/** Copper on another layer counts as this far off, in mm. */
const FAR = 1e4;

/** At most `most`. */
function gapTo(items: readonly NetItem[], { layer, shape, box }: Copper, most: number): number {
  let least = most;
  for (const item of items) {
    if ((layer !== null && !item.layers.has(layer)) || !boxesMeet(grow(box, least), item.box)) continue;
    const own = item.kind === "fill" ? { parts: [{ pts: item.poly, radius: 0 }] } : item.shape;
    least = Math.min(least, shapeGap(own, shape));
  }
  return least;
}
