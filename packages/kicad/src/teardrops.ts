// Which pads and vias lack the teardrops that they ask for. KiCad 9 makes teardrops in its board editor alone, so a
// track that was drawn elsewhere has none until somebody fills the zones there.

import { grow } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import { round6 } from "@gavrovesk/protocol/rounding";
import { type BoardFile, type CopperShape, insidePolygon, shapeDistance } from "./board.js";
import { type CstList, child, childrenOf, firstOf, glance } from "./cst.js";
import { boxOf } from "./geometry.js";
import { type CopperItem, copperItems } from "./route/copper.js";
import { boxOfShape, disc, segmentShape } from "./route/distance.js";
import { padsOf } from "./route/pads.js";
import { fillHolds, SpatialIndex } from "./spatial.js";
import { numberOf } from "./util.js";
import { zones } from "./zones.js";

/** A pad or via that asks for teardrops. */
interface Asking {
  /** "R1.2", or "via 12.5, 30". */
  name: string;
  net: string;
  at: Point;
  layers: readonly string[];
  shape: CopperShape;
  /** A track gets one that is narrower than this. */
  widest: number;
}

/** The names of those pads and vias. On a board whose zones KiCad's editor has just filled there are none. */
export function lackingTeardrops(board: BoardFile): string[] {
  const asking = askingOn(board);
  if (asking.length === 0) return [];
  const tracks = new SpatialIndex<CopperItem>();
  for (const item of copperItems(board))
    if (item.kind !== "via") tracks.add(item, grow(boxOf(item.points), item.width / 2), item.layers);
  const [drops, pours] = [true, false].map((ofDrops) => polygonsOf(board, ofDrops)) as [Polygons, Polygons];

  return asking.flatMap(({ name, net, at, layers, shape, widest }) => {
    const box = boxOfShape(shape);
    // KiCad leaves out wide tracks, and pads in a pour.
    const due = layers.filter(
      (layer) =>
        !pours.some(at, layer, (pour) => pour.net === net && fillHolds(pour.points, at)) &&
        tracks.query(box, layer).some((track) => track.net === net && track.width < widest && leaves(track, shape)),
    );
    const has = (layer: string) =>
      drops.query(box, layer).some((drop) => drop.net === net && reaches(drop.points, at, shape));
    return due.length > 0 && !due.some(has) ? name : [];
  });
}

type Polygons = SpatialIndex<{ net: string | null; points: Point[] }>;

/** The outlines of teardrops, or the fills of all other zones. */
function polygonsOf(board: BoardFile, ofDrops: boolean): Polygons {
  const index: Polygons = new SpatialIndex();
  for (const { net, teardrop, keepout, layers, outline, fills } of zones(board)) {
    if (keepout || teardrop !== ofDrops) continue;
    const drawn = ofDrops ? layers.map((layer) => [layer, outline] as const) : fills;
    for (const [layer, polygons] of drawn)
      for (const points of polygons) index.add({ net, points }, boxOf(points), [layer]);
  }
  return index;
}

/**
 * Whether a track has one end on a shape and the other well beside it: of a shorter one KiCad
 * can't always make a teardrop.
 */
function leaves({ points, width }: CopperItem, shape: CopperShape): boolean {
  const ends = [points[0]!, points.at(-1)!].map((end) => shapeDistance(shape, end));
  return Math.min(...ends) === 0 && Math.max(...ends) >= width;
}

const reaches = (polygon: readonly Point[], at: Point, shape: CopperShape): boolean =>
  insidePolygon(at, polygon) || polygon.some((point, i) => segmentShape(polygon.at(i - 1)!, point, shape) === 0);

function askingOn(board: BoardFile): Asking[] {
  if (!board.text.includes("(teardrops")) return [];
  const lists = board.footprints().flatMap(({ node }) => childrenOf(glance(node), "pad"));
  const pads = padsOf(board).flatMap(({ ref, number, net, at, layers, shape, narrow }, i) => {
    const widest = widestOn(lists[i]!, narrow);
    return net !== null && widest > 0 ? { name: `${ref}.${number}`, net, at, layers, shape, widest } : [];
  });
  const vias = copperItems(board).flatMap(({ kind, node, net, layers, points: [at], width }) => {
    const widest = kind === "via" ? widestOn(glance(node), width) : 0;
    return net !== null && widest > 0
      ? { name: `via ${at!.join(", ")}`, net, at: at!, layers, shape: disc(at!, width / 2), widest }
      : [];
  });
  return [...pads, ...vias];
}

/** The width from which on a track gets no teardrop on a pad or via; 0 where none does. */
function widestOn(item: CstList, narrow: number): number {
  const settings = child(item, "teardrops");
  if (!settings || firstOf(settings, "enabled") !== "yes") return 0;
  return round6(narrow * numberOf(firstOf(settings, "filter_ratio")));
}
