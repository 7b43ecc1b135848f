// A board's track segments, arcs and vias as routing and copper edits take them, and the track ends that meet nothing.

import { grow } from "@gavrovesk/protocol/box";
import { distance, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { arcThrough, type BoardFile, insidePolygon, netName, segmentDistance, shapeDistance } from "../board.js";
import { type CstList, child, firstOf, glance } from "../cst.js";
import { boxOf, isTrack, viaSpan, xy } from "../geometry.js";
import { boxHolds, someEdge } from "../spatial.js";
import { numberOf, once } from "../util.js";
import { padsOf } from "./pads.js";

export interface CopperItem {
  kind: "segment" | "arc" | "via";
  /** For an item without one, "@" and the offset at which its list starts. */
  uuid: string;
  node: CstList;
  net: string | null;
  /** A track's one layer, or every copper layer that a via spans. */
  layers: string[];
  /** A segment's start and end, an arc's start, mid and end, a via's position. In mm. */
  points: Point[];
  /** A track's width or a via's diameter. */
  width: number;
  /** 0 for tracks. */
  drill: number;
}

/** The end of a segment that meets no other copper. */
export interface OpenEnd {
  item: CopperItem;
  tip: Point;
  /** The segment's other end. */
  base: Point;
}

/** The point that a list such as (start x y) holds. */
export const xyOf = xy;

/** How an operation names a track, via or zone. */
export const itemId = (item: CstList): string => firstOf(item, "uuid") || `@${item.start}`;

/** Whether an item is in no group, which would name it a second time. */
export const isAlone = ({ text }: BoardFile, { uuid }: CopperItem): boolean =>
  text.indexOf(uuid) === text.lastIndexOf(uuid);

/** The board's segments, arcs and vias, in file order. */
export const copperItems: (board: BoardFile) => readonly CopperItem[] = once((board) => {
  const nets = board.netTable();
  const items: CopperItem[] = [];
  for (const node of board.root.items) {
    if (node.kind !== "list" || !isTrack(node.name)) continue;
    const item = glance(node);
    const number = (name: string) => numberOf(firstOf(item, name));
    const points = (...names: string[]) => names.map((name) => xy(child(item, name)));
    const shared = { kind: node.name, uuid: itemId(item), node, net: netOf(board, item, nets) };
    if (node.name === "via") {
      const [width, drill] = [number("size"), number("drill")];
      items.push({ ...shared, layers: viaSpan(board, item), points: points("at"), width, drill });
    } else {
      const ends = node.name === "arc" ? points("start", "mid", "end") : points("start", "end");
      const layers = [board.layer(firstOf(item, "layer") ?? "")];
      items.push({ ...shared, layers, points: ends, width: number("width"), drill: 0 });
    }
  }
  return items;
});

/** The net of a board's own item: named by KiCad 10, by its code in the net table up to KiCad 9. */
export const netOf = (board: BoardFile, item: CstList, nets = board.netTable()): string | null =>
  netName(child(item, "net"), nets) ?? null;

/** An arc given as its start, mid and end as a polyline; any other list of points as it is. */
export function arcPoints(points: Point[]): Point[] {
  const [start, mid, end] = points;
  return points.length === 3 ? arcThrough(start!, mid!, end!) : points;
}

/** Whether an item's centre line reaches into a polygon. A track right across it has none of its points there. */
export const entersPolygon = ({ points }: Pick<CopperItem, "points">, polygon: readonly Point[]): boolean =>
  arcPoints(points).some((point, i, line) => {
    const next = line[i + 1] ?? point;
    return (
      insidePolygon(point, polygon) ||
      someEdge(polygon, boxOf([point, next]), (a, b) => segmentsCross(a, b, point, next))
    );
  });

/** The distance from a point to a track's centre line. */
export function toItem(point: Point, item: Pick<CopperItem, "kind" | "points">): number {
  if (item.kind !== "arc") return segmentDistance(point, item.points[0]!, item.points[item.points.length - 1]!);
  const line = arcPoints(item.points);
  return line
    .slice(1)
    .reduce((least, b, i) => Math.min(least, segmentDistance(point, line[i]!, b)), Number.POSITIVE_INFINITY);
}

/** Ends that share a place on a grid of 0.0001 mm are one. */
const GRID = 10_000;
const UNDER_TRACK = 1e-6;

/**
 * The ends of a net's segments whose copper, round end included, meets no pad, no via and no other track of the net.
 */
export function openEnds(board: BoardFile, net: string, items = copperItems(board)): OpenEnd[] {
  const tracks = items.filter((item) => item.net === net && item.kind !== "via");
  const key = ({ layers }: CopperItem, [x, y]: Point) => `${layers[0]} ${Math.round(x * GRID)} ${Math.round(y * GRID)}`;
  const endsAt = new Map<string, number>();
  for (const track of tracks) {
    for (const end of [track.points[0]!, track.points[track.points.length - 1]!]) {
      endsAt.set(key(track, end), (endsAt.get(key(track, end)) ?? 0) + 1);
    }
  }
  const vias = items.filter((item) => item.kind === "via");

  const isOpen = ({ item, tip, base }: OpenEnd): boolean => {
    const layer = item.layers[0]!;
    const half = item.width / 2;
    if (endsAt.get(key(item, tip)) !== 1) return false;
    const meetsTrack = tracks.some((track) => {
      if (track === item || track.layers[0] !== layer) return false;
      const [gap, reach] = [toItem(tip, track) - track.width / 2, half + track.width / 2];
      // A short end segment still lies beside the track that it leaves.
      return gap <= UNDER_TRACK || (gap < half && toItem(base, track) >= reach);
    });
    if (meetsTrack) return false;
    const meetsVia = vias.some(
      ({ points: [at], layers, width }) => layers.includes(layer) && distance(at!, tip) < half + width / 2,
    );
    return !meetsVia && !meetsPad(board, tip, half, layer);
  };

  return tracks.flatMap((item) => {
    if (item.kind !== "segment") return [];
    const [start, end] = item.points as [Point, Point];
    const ends = [
      { item, tip: end, base: start },
      { item, tip: start, base: end },
    ];
    return ends.filter(isOpen);
  });
}

const meetsPad = (board: BoardFile, at: Point, reach: number, layer: string): boolean =>
  padsOf(board).some(
    ({ type, layers, shape, box }) =>
      boxHolds(grow(box, reach), at) &&
      type !== "np_thru_hole" &&
      layers.includes(layer) &&
      shapeDistance(shape, at) < reach,
  );
