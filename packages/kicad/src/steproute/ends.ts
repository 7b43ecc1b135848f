// Where a connection begins and ends: on pads, or on other copper of their net that lies nearer.

import { boxesMeet, grow } from "@gavrovesk/protocol/box";
import { greatest } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { type BoardFile, copperLayers, shapeDistance } from "../board.js";
import { type NetItem, type PadItem, shared, touch } from "../connectivity.js";
import { disc } from "../route/distance.js";
import { padByName } from "../route/pads.js";
import { roundPoint } from "../route/points.js";
import { fillHolds } from "../spatial.js";
import { once } from "../util.js";
import type { ConnectionEnd, Plane, RoutedConnection, StepConnection } from "./types.js";

/** The pad of that name which lies nearest to a point, and on those layers: a part may have several of one number. */
export function padEnd(board: BoardFile, name: string, at: Point, layers?: Iterable<string>): ConnectionEnd {
  try {
    return { name, ...padByName(board, name, at, layers) };
  } catch {
    return { name, at, layers: copperLayers(board.layers.copper) };
  }
}

/** What a way's ends are called, and what they lie on where that is no pad's middle. */
export function leadsBetween({ a, b }: StepConnection): Pick<RoutedConnection, "from" | "to" | "onto"> {
  const onto = { ...(a.onto && { from: a.onto }), ...(b?.onto && { to: b.onto }) };
  return { from: a.name, to: b?.name ?? "", ...((a.onto || b?.onto) && { onto }) };
}

/** How much nearer than the pads other copper has to be, in mm. */
const WORTH = 1;

type Pieces = readonly [readonly NetItem[], readonly NetItem[]];

/**
 * The nearest places of two pieces of a net: their nearest pads, unless vias or tracks of that width lie much nearer.
 */
export function nearestEnds(
  board: BoardFile,
  pads: [ConnectionEnd, ConnectionEnd],
  pieces: Pieces,
  width: number,
): [ConnectionEnd, ConnectionEnd] {
  const found = nearestPlaces(pieces, width, distance(pads[0].at, pads[1].at) - WORTH);
  return found ? [endOn(board, ...found.from), endOn(board, ...found.to)] : pads;
}

/** How far apart two pieces of a net count for such ends, in mm. */
export const gapOf = (pieces: Pieces, width: number): number =>
  (nearestPlaces(pieces, width)?.length ?? Number.POSITIVE_INFINITY) + WORTH;

type Place = [on: NetItem, at: Point];

/** Where two pieces come nearest to each other, if nearer than `least`. */
function nearestPlaces(pieces: Pieces, width: number, least = Number.POSITIVE_INFINITY) {
  const [some, others] = pieces.map((items) => items.flatMap((item) => lineOf(item, width)));
  let found: { length: number; from: Place; to: Place } | undefined;
  for (const one of some!) {
    for (const other of others!) {
      const [a, b] = closest(one.line, other.line);
      const length = distance(a, b);
      // A way to another layer needs room for its via.
      if (length >= (found?.length ?? least) || (length < WORTH && !shared(one.item.layers, other.item.layers)))
        continue;
      found = { length, from: [one.item, a], to: [other.item, b] };
    }
  }
  return found;
}

/** The vias by which somebody led a piece of a net to another layer, where nothing goes on from them yet. */
export const waysOut = once((items: readonly NetItem[]): ConnectionEnd[] =>
  items.flatMap((item) => {
    if (item.kind !== "via") return [];
    const met = new Set(items.flatMap((other) => (other !== item && touch(item, other) ? [...other.layers] : [])));
    const free = [...item.layers].filter((layer) => !met.has(layer));
    return free.length === item.layers.size - 1 ? { ...onCopper(item, item.at), layers: free } : [];
  }),
);

/** The one of them that is nearest to a place. */
export const wayOut = (items: readonly NetItem[], to: Point): ConnectionEnd | undefined =>
  greatest(waysOut(items), ({ at }) => -distance(at, to));

interface Line {
  item: NetItem;
  line: readonly Point[];
}

/** The middle of copper on which a track may end. */
function lineOf(item: NetItem, width: number): Line[] {
  if (item.kind === "pad" || item.kind === "via") return [{ item, line: [item.at] }];
  return item.kind === "track" && item.width >= width - 1e-6 ? [{ item, line: item.points }] : [];
}

/** The vias of a piece, and the ends of its tracks that are at least so wide. */
export const placesOn = (items: readonly NetItem[], width: number): ConnectionEnd[] =>
  items.flatMap((item) =>
    item.kind === "pad" ? [] : lineOf(item, width).flatMap(({ line }) => ends(line).map((at) => onCopper(item, at))),
  );

const ends = (line: readonly Point[]): Point[] => (line.length > 1 ? [line[0]!, line.at(-1)!] : [...line]);

const endOn = (board: BoardFile, item: NetItem, at: Point): ConnectionEnd =>
  item.kind === "pad" ? padEnd(board, item.id, at, item.layers) : onCopper(item, at);

export function onCopper({ kind, layers }: Pick<NetItem, "kind" | "layers">, at: Point): ConnectionEnd {
  const place = roundPoint(at);
  return {
    name: `the ${kind} at ${place.join(", ")}`,
    onto: kind === "via" ? "via" : "zone",
    at: place,
    shape: disc(place, 0.05),
    layers: [...layers],
  };
}

/** The nearest points of two lines that don't cross. */
function closest(one: readonly Point[], other: readonly Point[]): [Point, Point] {
  const pairs = [
    ...one.map((point): [Point, Point] => [point, nearestOn(other, point)]),
    ...other.map((point): [Point, Point] => [nearestOn(one, point), point]),
  ];
  return greatest(pairs, ([a, b]) => -distance(a, b))!;
}

export function nearestOn(line: readonly Point[], point: Point): Point {
  let best = line[0]!;
  for (let i = 1; i < line.length; i++) {
    const [a, b] = [line[i - 1]!, line[i]!];
    const [dx, dy] = [b[0] - a[0], b[1] - a[1]];
    const along = ((point[0] - a[0]) * dx + (point[1] - a[1]) * dy) / (dx * dx + dy * dy || 1);
    const t = Math.min(1, Math.max(0, along));
    const at: Point = [a[0] + t * dx, a[1] + t * dy];
    if (distance(at, point) < distance(best, point)) best = at;
  }
  return best;
}

/** How far copper beside a pad lies from its edge at most, in mm. */
const BESIDE = 1;

/** Where a track of that width may end on some copper beside a pad, the nearest place first. */
export function endsBeside(pad: PadItem, items: readonly NetItem[], width: number): ConnectionEnd[] {
  const room = grow(pad.box, BESIDE);
  const places = items.flatMap((item) => {
    if (item.kind === "pad" || !boxesMeet(item.box, room) || !shared(item.layers, pad.layers)) return [];
    const there =
      item.kind === "fill"
        ? [within(item.poly, pad.at, edgeNear(item.poly, pad.at))]
        : lineOf(item, width).map(({ line }) => nearestOn(line, pad.at));
    return there.flatMap((at) => (at && shapeDistance(pad.shape, at) <= BESIDE ? { item, at } : []));
  });
  return places
    .sort((one, other) => distance(one.at, pad.at) - distance(other.at, pad.at))
    .map(({ item, at }) => onCopper(item, at));
}

/** A search for any place in a plane looks no farther than this around a pad, in mm. */
const NEAR = 6;
/** How far into a fill a track runs, in mm. */
const INTO = 0.5;

const edgeNear = (polygon: readonly Point[], at: Point): Point => nearestOn([...polygon, polygon[0]!], at);

/** How far a place is from a plane: 0 over it. */
export const offPlane = (at: Point, plane: Plane): number =>
  Math.min(...plane.map(({ polygon }) => (fillHolds(polygon, at) ? 0 : distance(at, edgeNear(polygon, at)))));

/**
 * Where a track from a point beside a fill ends in it, past the nearest edge; none where the fill is too narrow there.
 */
function within(polygon: readonly Point[], at: Point, edge: Point): Point | null {
  const off = distance(at, edge);
  const into = [0, 1].map((i) => edge[i]! + ((edge[i]! - at[i]!) * INTO) / off) as Point;
  return off > 0 && fillHolds(polygon, into) ? into : null;
}

/** The nearest place in a plane that a track has to run to; null when a via or a short track beside the pad will do. */
export function farFill(net: string, at: Point, plane: Plane, layers: readonly string[]): ConnectionEnd | null {
  let best: { layer: string; at: Point; off: number } | undefined;
  for (const { layer, polygon } of plane) {
    if (fillHolds(polygon, at)) return null;
    const edge = edgeNear(polygon, at);
    const off = distance(at, edge);
    if (off <= NEAR) return null;
    const into = layers.includes(layer) && (!best || off < best.off) ? within(polygon, at, edge) : null;
    if (into) best = { layer, at: into, off };
  }
  return best ? { name: `the ${net} plane`, onto: "zone", at: roundPoint(best.at), layers: [best.layer] } : null;
}
