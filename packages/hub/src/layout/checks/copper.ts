// How far the copper of some nets is from that of others, seen from above.

import { type BoardFile, copperLayers, expandLayers, type PadInfo } from "@gavrovesk/kicad/board";
import { chain } from "@gavrovesk/kicad/geometry";
import { arcPoints, segmentSegment } from "@gavrovesk/kicad/route";
import { once } from "@gavrovesk/kicad/util";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { planesOf } from "./routing/planes.js";
import { copperByNet, padsByNet } from "./survey.js";

/** In mm. */
const PIECE = 1;

/** A straight piece of track with round ends, a via, or a pad as the disc that fits into it. */
export interface Stroke {
  a: Point;
  b: Point;
  r: number;
  layers: readonly string[];
}

export const netCopper = (board: BoardFile, nets: readonly string[]): Stroke[] =>
  nets.flatMap((net) => [...(padsByNet(board).get(net) ?? []).map(padDisc), ...trackPieces(board, net)]);

export const padDisc = ({ at, size, layers }: PadInfo): Stroke => ({
  a: at,
  b: at,
  r: Math.min(...size) / 2,
  layers: expandLayers(layers),
});

/** Tracks and vias. */
export const trackPieces = (board: BoardFile, net: string): Stroke[] =>
  (copperByNet(board).get(net) ?? []).flatMap(({ kind, points, width, layers }) => {
    const ends = kind === "via" ? [{ a: points[0]!, b: points[0]! }] : chain(arcPoints(points), false);
    return ends.map(({ a, b }) => ({ a, b, r: width / 2, layers }));
  });

/** The same copper, cut so that each piece lies about one place. */
export function inPieces({ a, b, ...rest }: Stroke): Stroke[] {
  const count = Math.max(1, Math.ceil(distance(a, b) / PIECE));
  const at = (i: number): Point => [a[0] + ((b[0] - a[0]) * i) / count, a[1] + ((b[1] - a[1]) * i) / count];
  return Array.from({ length: count }, (_, i) => ({ a: at(i), b: at(i + 1), ...rest }));
}

/**
 * From copper that disturbs to copper that must be quiet, which hears nothing through a ground plane. Answers `most` for
 * whatever is further away.
 */
export const openGap = (board: BoardFile, loud: readonly Stroke[], quiet: readonly Stroke[], most: number): number =>
  copperGap(loud, quiet.flatMap(inPieces), most, meeting(board));

/** Tells whether no ground lies between two pieces of copper, at the place of the second. */
const meeting = once((board: BoardFile) => {
  const copper = copperLayers(board.layers.copper);
  const grounds = planesOf(board, isGround);
  const reach = once(({ layers }: Stroke) => {
    const places = layers.map((layer) => copper.indexOf(layer)).filter((i) => i >= 0);
    return { top: Math.min(...places), bottom: Math.max(...places) };
  });
  const shields = once(({ a, b }: Stroke) => copper.filter((layer) => [a, b].every((at) => grounds(layer)?.holds(at))));
  return (p: Stroke, q: Stroke): boolean => {
    const [one, other] = [reach(p), reach(q)];
    const between = copper.slice(Math.min(one.bottom, other.bottom) + 1, Math.max(one.top, other.top));
    return !between.some((layer) => shields(q).includes(layer));
  };
});

/** In mm; 0 where they touch or cross, infinite when one has no copper. */
export function copperGap(
  one: readonly Stroke[],
  other: readonly Stroke[],
  most = Number.POSITIVE_INFINITY,
  counts: (p: Stroke, q: Stroke) => boolean = () => true,
): number {
  let least = most;
  for (const p of one) {
    for (const q of other) {
      const reach = least + p.r + q.r;
      if (spanGap(p, q, 0) < reach && spanGap(p, q, 1) < reach && counts(p, q))
        least = Math.min(least, segmentSegment(p.a, p.b, q.a, q.b) - p.r - q.r);
    }
  }
  return Math.max(0, least);
}

/** Between two centre lines along one axis, which they are apart at least. */
const spanGap = (p: Stroke, q: Stroke, axis: 0 | 1) =>
  Math.max(
    Math.min(p.a[axis], p.b[axis]) - Math.max(q.a[axis], q.b[axis]),
    Math.min(q.a[axis], q.b[axis]) - Math.max(p.a[axis], p.b[axis]),
  );
