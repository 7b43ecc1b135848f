// The planes that lines run over and beside, as KiCad last filled them.

import { type BoardFile, segmentDistance } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { placesOn } from "@gavrovesk/kicad/route";
import { boxHolds, fillHolds, rayToEdge, someEdge } from "@gavrovesk/kicad/spatial";
import { once } from "@gavrovesk/kicad/util";
import { isUnpoured, pours } from "@gavrovesk/kicad/zones";
import { type Box, boxesMeet, grow } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { greatest, sum } from "@gavrovesk/protocol/lists";
import { lineLength, type Point } from "@gavrovesk/protocol/point";
import { rule } from "../../rules.js";
import { layerUse, outlineArea } from "../../stack.js";

export const usesOf = once(layerUse);

interface MainFill {
  net: string;
  /** How much of the board it fills; 0 of a board without an outline. */
  share: number;
  /**
   * Whether it is an inner layer that ground and supplies fill half of, together. An outer one only
   * fills what its tracks leave.
   */
  isPlane: boolean;
  /** Those that a line may take for its reference there. */
  supplies: ReadonlySet<string>;
}

/** Where ground alone makes the plane, a supply that fills less of the board is an island in it. */
const ISLAND = 0.1;

/** By layer, the net that fills most of it; of a supply layer the greatest supply. */
export const mainFills = once((board: BoardFile): ReadonlyMap<string, MainFill> => {
  const area = outlineArea(board);
  const shareOf = (fills: readonly [net: string, mm2: number][]) =>
    area ? sum(fills.map(([, mm2]) => mm2)) / area : 0;
  const isHalf = (fills: readonly [net: string, mm2: number][]) => shareOf(fills) >= rule("LW-202").params.plane;
  return new Map(
    usesOf(board).flatMap(({ layer, fills }) => {
      const named = [...fills].filter(([net]) => net !== "");
      const [grounds, others] = [named.filter(([net]) => isGround(net)), named.filter(([net]) => !isGround(net))];
      const isPlane = layer.startsWith("In") && isHalf(named);
      const isSupplied = isPlane && !isHalf(grounds);
      const main = greatest(isSupplied ? others : named, ([, mm2]) => mm2);
      const supplies = others.filter((fill) => isSupplied || (isPlane && shareOf([fill]) >= ISLAND));
      const known = { share: main ? shareOf([main]) : 0, isPlane, supplies: new Set(supplies.map(([net]) => net)) };
      return main ? [[layer, { net: main[0], ...known }] as const] : [];
    }),
  );
});

export const isPlane = (board: BoardFile, layer: string): boolean => mainFills(board).get(layer)?.isPlane === true;

/** The fills of some nets on one layer. */
export interface Plane {
  holds(point: Point): boolean;
  /** The net whose fill lies there. */
  netAt(point: Point): string | null;
  /** The distance to the nearest edge of the copper; infinite when none is within `reach` mm. */
  edgeFrom(point: Point, reach: number): number;
  /** The same along a unit direction only. */
  edgeAlong(point: Point, direction: Point, reach: number): number;
  /** How far all edges of the copper are that a straight track of some length crosses, the nearest first. */
  edgesUnder(point: Point, direction: Point, length: number): number[];
}

/** Looks up each layer's plane of the nets that count; null where they fill nothing. */
export function planesOf(
  board: BoardFile,
  counts: (net: string, layer: string) => boolean,
): (layer: string) => Plane | null {
  const known = new Map<string, Plane | null>();
  return (layer) => {
    if (!known.has(layer)) {
      const own = pours(board).filter(({ net, layers }) => counts(net, layer) && layers.includes(layer));
      const polygons = own.flatMap(({ net, fills }) =>
        (fills.get(layer) ?? []).map((polygon) => ({ net, polygon, box: boxOf(polygon) })),
      );
      known.set(layer, planeOf(polygons));
    }
    return known.get(layer) ?? null;
  };
}

/** Each layer's plane that signals may take for their reference. A supply does as well as ground, whatever its name. */
export const referencesOf = (board: BoardFile): ((layer: string) => Plane | null) =>
  planesOf(board, (net, layer) => isGround(net) || mainFills(board).get(layer)?.supplies.has(net) === true);

function planeOf(fills: readonly { net: string; polygon: Point[]; box: Box }[]): Plane | null {
  if (fills.length === 0) return null;
  // Callers ask several things of each point on a line, and a plane's outline has thousands of corners.
  const known = new WeakMap<Point, (typeof fills)[number] | null>();
  const at = (point: Point) => {
    let fill = known.get(point);
    if (fill === undefined) {
      fill = fills.find(({ polygon, box }) => boxHolds(box, point) && fillHolds(polygon, point)) ?? null;
      known.set(point, fill);
    }
    return fill;
  };
  const nearest = (within: Box, reach: number, distanceTo: (a: Point, b: Point) => number) => {
    let least = Number.POSITIVE_INFINITY;
    const measure = (a: Point, b: Point) => {
      least = Math.min(least, distanceTo(a, b));
      return false;
    };
    for (const { polygon, box } of fills) if (boxesMeet(box, within)) someEdge(polygon, within, measure);
    return least <= reach ? least : Number.POSITIVE_INFINITY;
  };
  return {
    holds: (point) => at(point) !== null,
    netAt: (point) => at(point)?.net ?? null,
    edgeFrom: (point, reach) => nearest(grow(boxOf([point]), reach), reach, (a, b) => segmentDistance(point, a, b)),
    edgeAlong(point, [ux, uy], reach) {
      const way = boxOf([point, [point[0] + ux * reach, point[1] + uy * reach]]);
      return nearest(way, reach, (a, b) => rayToEdge(point, [ux, uy], reach, a, b));
    },
    edgesUnder(point, [ux, uy], length) {
      const way = boxOf([point, [point[0] + ux * length, point[1] + uy * length]]);
      const met = new Set<number>();
      const meet = (a: Point, b: Point) => {
        met.add(rayToEdge(point, [ux, uy], length, a, b));
        return false;
      };
      for (const { polygon, box } of fills) if (boxesMeet(box, way)) someEdge(polygon, way, meet);
      return [...met].filter(Number.isFinite).sort((a, b) => a - b);
    },
  };
}

/** So far apart are the places of a track that are looked at, in mm. */
const LOOK = 0.5;

/** How much of a track on a plane's layer runs where that may be poured: elsewhere there is no plane to cut. */
export function lengthInPlane(board: BoardFile, layer: string, points: readonly Point[]): number {
  const places = placesOn(points, LOOK);
  const poured = places.filter((at) => !isUnpoured(board, layer, at));
  return places.length > 0 ? (lineLength(points) * poured.length) / places.length : 0;
}

/** How far round a via or a through-hole pad of another net a plane may be missing, in mm. */
export const planeGap = once(
  (board: BoardFile): number =>
    pours(board).reduce((most, { clearance }) => Math.max(most, clearance ?? 0), 0.2) + 0.25,
);

/** The layers next to one: one for an outer layer, two for an inner one. */
export function referenceLayers(layers: readonly string[], layer: string): string[] {
  const i = layers.indexOf(layer);
  return i < 0 ? [] : [layers[i - 1] ?? [], layers[i + 1] ?? []].flat();
}
