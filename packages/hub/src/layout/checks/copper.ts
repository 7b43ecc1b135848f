// How far the copper of some nets is from that of others, seen from above: layers play no part, and vias are left out.

import type { BoardFile, PadInfo } from "@gavrovesk/kicad/board";
import { chain } from "@gavrovesk/kicad/geometry";
import { arcPoints, segmentSegment } from "@gavrovesk/kicad/route";
import type { Point } from "@gavrovesk/protocol/point";
import { copperByNet, padsByNet } from "./survey.js";

/** A straight piece of track with round ends, or a pad as the disc that fits into it. */
export interface Stroke {
  a: Point;
  b: Point;
  r: number;
}

export const netCopper = (board: BoardFile, nets: readonly string[]): Stroke[] =>
  nets.flatMap((net) => [...(padsByNet(board).get(net) ?? []).map(padDisc), ...trackPieces(board, net)]);

export const padDisc = ({ at, size }: PadInfo): Stroke => ({ a: at, b: at, r: Math.min(...size) / 2 });

export const trackPieces = (board: BoardFile, net: string): Stroke[] =>
  (copperByNet(board).get(net) ?? []).flatMap(({ points, width }) =>
    chain(arcPoints(points), false).map(({ a, b }) => ({ a, b, r: width / 2 })),
  );

/** In mm; 0 where they touch or cross, infinite when one has no copper. */
export function copperGap(one: readonly Stroke[], other: readonly Stroke[]): number {
  let least = Number.POSITIVE_INFINITY;
  for (const p of one) {
    for (const q of other) {
      const reach = least + p.r + q.r;
      if (spanGap(p, q, 0) < reach && spanGap(p, q, 1) < reach)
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
