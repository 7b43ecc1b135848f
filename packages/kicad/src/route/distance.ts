// How far pieces of copper are from each other, in mm. Copper is a `CopperShape`: points swollen by a radius.

import { distance, dot, offset, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { type CopperPart, type CopperShape, insidePolygon, segmentDistance } from "../board.js";

export { boxOfShape } from "../board.js";

/** Tracks and vias count as this much thinner than they are, in mm: copper that only grazes does not join. */
const THINNER = 0.000001;

/** The radius with which a track's round end, its sides or a via join other copper. */
export const joinRadius = (width: number): number => (width - THINNER) / 2;

export function segmentSegment(a: Point, b: Point, c: Point, d: Point): number {
  if (segmentsCross(a, b, c, d)) return 0;
  return Math.min(
    segmentDistance(a, c, d),
    segmentDistance(b, c, d),
    segmentDistance(c, a, b),
    segmentDistance(d, a, b),
  );
}

/** The point of a line that is nearest to some edges: where it meets the first of them, if it meets any. */
export function nearestOn(line: readonly Point[], edges: Iterable<readonly [a: Point, b: Point]>): Point | undefined {
  let nearest: { at: Point; gap: number } | undefined;
  const note = (at: Point, to: Point) => {
    const gap = distance(at, to);
    if (!nearest || gap < nearest.gap) nearest = { at, gap };
  };
  for (const [c, d] of edges)
    for (const [i, a] of line.entries()) {
      const b = line[i + 1] ?? a;
      if (segmentsCross(a, b, c, d)) return crossing(a, b, c, d);
      for (const end of [c, d]) note(footOn(end, a, b), end);
      for (const end of [a, b]) note(end, footOn(end, c, d));
    }
  return nearest?.at;
}

function crossing(a: Point, b: Point, c: Point, d: Point): Point {
  const [u, v] = [offset(a, b), offset(c, d)];
  const [x, y] = offset(a, c);
  const t = (x * v[1] - y * v[0]) / (u[0] * v[1] - u[1] * v[0]);
  return [a[0] + u[0] * t, a[1] + u[1] * t];
}

/** The point of a segment that is nearest to another point. */
export function footOn(point: Point, a: Point, b: Point): Point {
  const way = offset(a, b);
  const t = Math.min(1, Math.max(0, dot(offset(a, point), way) / (dot(way, way) || 1)));
  return [a[0] + way[0] * t, a[1] + way[1] * t];
}

/** The gap between a segment's centre line and copper; 0 when they meet. */
export function segmentShape(a: Point, b: Point, shape: CopperShape): number {
  let least = Number.POSITIVE_INFINITY;
  for (const { pts, radius } of shape.parts) {
    const gap = pts.length > 2 && (insidePolygon(a, pts) || insidePolygon(b, pts)) ? 0 : toEdges(a, b, pts);
    least = Math.min(least, Math.max(0, gap - radius));
  }
  return least;
}

/** The least distance from a segment to a part's edges: a point, a stroke, or a polygon with its closing edge. */
function toEdges(a: Point, b: Point, pts: readonly Point[]): number {
  if (pts.length === 1) return segmentDistance(pts[0]!, a, b);
  if (pts.length === 2) return segmentSegment(a, b, pts[0]!, pts[1]!);
  let least = Number.POSITIVE_INFINITY;
  let before = pts[pts.length - 1]!;
  for (const point of pts) {
    least = Math.min(least, segmentSegment(a, b, before, point));
    before = point;
  }
  return least;
}

/** The gap between the copper of two shapes; 0 when they meet. */
export function shapeGap(s: CopperShape, t: CopperShape): number {
  let least = Number.POSITIVE_INFINITY;
  for (const p of s.parts) for (const q of t.parts) least = Math.min(least, partGap(p, q));
  return least;
}

function partGap(p: CopperPart, q: CopperPart): number {
  if (holdsSome(p, q) || holdsSome(q, p)) return 0;
  let least = Number.POSITIVE_INFINITY;
  if (p.pts.length === 1) least = toEdges(p.pts[0]!, p.pts[0]!, q.pts);
  else {
    const last = p.pts.length > 2 ? p.pts.length : p.pts.length - 1;
    for (let i = 0; i < last; i++) least = Math.min(least, toEdges(p.pts[i]!, p.pts[(i + 1) % p.pts.length]!, q.pts));
  }
  return Math.max(0, least - p.radius - q.radius);
}

const holdsSome = (p: CopperPart, q: CopperPart) =>
  p.pts.length > 2 && q.pts.some((point) => insidePolygon(point, p.pts));

/** A round piece of copper. */
export const disc = (at: Point, radius: number): CopperShape => ({ parts: [{ pts: [at], radius }] });

/** A track with its round ends. */
export const stroke = (a: Point, b: Point, width: number): CopperShape => ({
  parts: [{ pts: [a, b], radius: width / 2 }],
});
