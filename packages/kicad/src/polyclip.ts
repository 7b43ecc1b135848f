// Closed rings for drawing copper in analysis models: made from strokes, circles and pads, cut out of KiCad's zone
// fills, clipped to a box and thinned. Points are in mm, y downward, and a ring does not repeat its first point.
// Coordinates are compared exactly where a fill is taken apart, so never round or shift a fill before that.

import type { Box } from "@gavrovesk/protocol/box";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { insidePolygon, segmentDistance } from "./board.js";
import { boxOf } from "./geometry.js";

export type Ring = Point[];

export interface PolygonWithHoles {
  outer: Ring;
  holes: Ring[];
}

/** One side of a line parallel to an axis. */
export interface HalfPlane {
  /** 0 for a limit on x, 1 for one on y. */
  axis: 0 | 1;
  value: number;
  /** 1 keeps coordinates of at least `value`, -1 those of at most `value`. */
  keep: 1 | -1;
}

const NEAR = 1e-9;
/** Loops and parts of smaller areas, in mm², are nothing but rounding. */
const NO_LOOP = 1e-12;
const NO_PART = 1e-10;
const STRAIGHT = 1e-12;
/** A mitre is at most 5 times the half-width long. */
const LEAST_COSINE = 0.2;

const around = (centre: Point, radius: number, angle: number): Point => [
  centre[0] + radius * Math.cos(angle),
  centre[1] + radius * Math.sin(angle),
];

/** Positive for a ring that runs clockwise as seen on the board. */
export function signedArea(ring: Ring): number {
  let sum = 0;
  let before = ring[ring.length - 1];
  for (const point of ring) {
    sum += (before![0] - point[0]) * (before![1] + point[1]);
    before = point;
  }
  return sum / 2;
}

/** The ring without points that repeat the one before, the first one counting as the last one's next. */
export function dedupe(points: Ring, tolerance = NEAR): Ring {
  const differ = (a: Point, b: Point) => Math.abs(a[0] - b[0]) > tolerance || Math.abs(a[1] - b[1]) > tolerance;
  const kept: Ring = [];
  for (const point of points) {
    const last = kept[kept.length - 1];
    if (last === undefined || differ(last, point)) kept.push(point);
  }
  while (kept.length > 1 && !differ(kept[0]!, kept[kept.length - 1]!)) kept.pop();
  return kept;
}

/**
 * A zone fill as its outline and holes. KiCad writes one ring that reaches each hole over a bridge: an edge that the
 * ring runs along once in either direction.
 */
export function unfracture(fractured: Ring): PolygonWithHoles {
  const ring = dedupe(fractured);
  const count = ring.length;
  if (count < 3) return { outer: ring, holes: [] };

  const places = new Map<string, number>();
  const place = ring.map(([x, y]) => {
    const key = `${x},${y}`;
    const known = places.get(key) ?? places.size;
    places.set(key, known);
    return known;
  });
  const edge = (from: number, to: number) => from * count + to;
  /** The edges that run between two places, each named by its first point. */
  const edges = new Map<number, number[]>();
  for (let i = 0; i < count; i++) {
    const key = edge(place[i]!, place[(i + 1) % count]!);
    const same = edges.get(key);
    if (same) same.push(i);
    else edges.set(key, [i]);
  }

  const next = Int32Array.from(ring, (_, i) => (i + 1) % count);
  const previous = Int32Array.from(ring, (_, i) => (i + count - 1) % count);
  const done = new Uint8Array(count);
  const join = (a: number, b: number) => {
    next[a] = b;
    previous[b] = a;
  };
  let bridged = false;
  for (let i = 0; i < count; i++) {
    if (done[i]) continue;
    const back = edges.get(edge(place[(i + 1) % count]!, place[i]!))?.find((j) => j !== i && !done[j]);
    if (back === undefined) continue;
    const [beforeOut, afterOut, beforeBack, afterBack] = [previous[i]!, next[i]!, previous[back]!, next[back]!];
    join(beforeOut, afterBack);
    join(beforeBack, afterOut);
    done[i] = done[back] = 1;
    bridged = true;
  }
  if (!bridged) return { outer: ring, holes: [] };

  const loops: { ring: Ring; area: number }[] = [];
  for (let i = 0; i < count; i++) {
    const loop: Ring = [];
    for (let at = i; !done[at]; at = next[at]!) {
      done[at] = 1;
      loop.push(ring[at]!);
    }
    const clean = dedupe(loop);
    const area = Math.abs(signedArea(clean));
    if (clean.length >= 3 && area > NO_LOOP) loops.push({ ring: clean, area });
  }
  const [outer = [], ...holes] = loops.sort((a, b) => b.area - a.area).map((loop) => loop.ring);
  return { outer, holes };
}

// Clipping

interface Node {
  point: Point;
  /** Set where the ring crosses the dividing line. */
  crossing?: { along: number; enters: boolean; partner?: number; used?: boolean };
}

/** The parts of a ring, which does not cross itself, on one side of a line. */
export function clipHalf(ring: Ring, { axis, value, keep }: HalfPlane): Ring[] {
  const offsets = ring.map((point) => keep * (point[axis] - value));
  const kept = offsets.filter((offset) => offset >= 0).length;
  if (kept === ring.length) return [ring];
  if (kept === 0) return [];

  const nodes: Node[] = [];
  const crossings: number[] = [];
  for (const [i, a] of ring.entries()) {
    const after = (i + 1) % ring.length;
    const [from, to] = [offsets[i]!, offsets[after]!];
    if (from >= 0) nodes.push({ point: a });
    if (from >= 0 === to >= 0) continue;
    const other = axis === 0 ? 1 : 0;
    const along = a[other] + (from / (from - to)) * (ring[after]![other] - a[other]);
    crossings.push(nodes.length);
    nodes.push({ point: axis === 0 ? [value, along] : [along, value], crossing: { along, enters: to >= 0 } });
  }

  // Between the first and the second crossing along the line the ring's inside touches it, and so on.
  const sorted = crossings.toSorted((a, b) => nodes[a]!.crossing!.along - nodes[b]!.crossing!.along);
  for (let i = 0; i + 1 < sorted.length; i += 2) {
    nodes[sorted[i]!]!.crossing!.partner = sorted[i + 1]!;
    nodes[sorted[i + 1]!]!.crossing!.partner = sorted[i]!;
  }

  const parts: Ring[] = [];
  for (const start of crossings) {
    const entry = nodes[start]!.crossing!;
    if (!entry.enters || entry.used) continue;
    const part: Ring = [];
    for (let at: number | undefined = start, round = 0; at !== undefined && round <= nodes.length; round++) {
      const { crossing } = nodes[at]!;
      if (crossing?.used) break;
      if (crossing) crossing.used = true;
      part.push(nodes[at]!.point);
      do {
        at = (at + 1) % nodes.length;
        part.push(nodes[at]!.point);
      } while (!nodes[at]!.crossing);
      at = nodes[at]!.crossing!.partner;
    }
    const clean = dedupe(part);
    if (clean.length >= 3 && Math.abs(signedArea(clean)) > NO_PART) parts.push(clean);
  }
  return parts;
}

/** The parts of a ring, which does not cross itself, inside a box or a window. */
export function clipRing(ring: Ring, within: Box | Ring): Ring[] {
  return Array.isArray(within) ? clipToWindow(dedupe(ring), within) : clipToBox(ring, within);
}

function clipToBox(ring: Ring, box: Box): Ring[] {
  const sides: HalfPlane[] = [
    { axis: 0, value: box.x1, keep: 1 },
    { axis: 0, value: box.x2, keep: -1 },
    { axis: 1, value: box.y1, keep: 1 },
    { axis: 1, value: box.y2, keep: -1 },
  ];
  return sides.reduce(
    (parts, side) => parts.filter((part) => part.length >= 3).flatMap((part) => clipHalf(part, side)),
    [dedupe(ring)],
  );
}

interface WindowCrossing {
  point: Point;
  /** The ring's edge and the window's side that meet here, and how far along them. */
  edge: number;
  along: number;
  side: number;
  enters: boolean;
}

/** A window is a ring with sides parallel to the axes, whose corners lie on no edge of what it clips. */
function clipToWindow(ring: Ring, window: Ring): Ring[] {
  const clockwise = signedArea(ring) > 0 === signedArea(window) > 0 ? window : window.toReversed();
  const crossings = windowCrossings(ring, clockwise);
  if (crossings.length === 0) {
    if (pointIn(ring[0]!, window)) return [ring];
    return pointIn(window[0]!, ring) ? [clockwise] : [];
  }
  const bySide = crossings.toSorted((a, b) => a.side - b.side);
  const after = (list: readonly WindowCrossing[], crossing: WindowCrossing) =>
    list[(list.indexOf(crossing) + 1) % list.length]!;
  const used = new Set<WindowCrossing>();
  const parts: Ring[] = [];
  for (const start of crossings) {
    const part: Ring = [];
    for (let entry = start; entry.enters && !used.has(entry); ) {
      used.add(entry);
      const exit = after(crossings, entry);
      const back = after(bySide, exit);
      part.push(entry.point, ...corners(ring, entry.edge + entry.along, exit.edge + exit.along));
      part.push(exit.point, ...corners(clockwise, exit.side, back.side));
      entry = back;
    }
    const clean = dedupe(part);
    if (clean.length >= 3 && Math.abs(signedArea(clean)) > NO_PART) parts.push(clean);
  }
  return parts;
}

/** In the ring's order. */
function windowCrossings(ring: Ring, window: Ring): WindowCrossing[] {
  const crossings: WindowCrossing[] = [];
  let isInside = pointIn(ring[0]!, window);
  for (const [edge, a] of ring.entries()) {
    const b = ring[(edge + 1) % ring.length]!;
    const met: WindowCrossing[] = [];
    for (const [side, from] of window.entries()) {
      const to = window[(side + 1) % window.length]!;
      const [axis, other] = from[0] === to[0] ? [0, 1] : [1, 0];
      const [p, q] = [a[axis]! - from[axis]!, b[axis]! - from[axis]!];
      if (p >= 0 === q >= 0) continue;
      const along = p / (p - q);
      const at = a[other]! + along * (b[other]! - a[other]!);
      const share = (at - from[other]!) / (to[other]! - from[other]!);
      if (share < 0 || share >= 1) continue;
      met.push({ point: axis === 0 ? [from[0], at] : [at, from[1]], edge, along, side: side + share, enters: false });
    }
    for (const crossing of met.sort((a, b) => a.along - b.along)) {
      isInside = !isInside;
      crossings.push({ ...crossing, enters: isInside });
    }
  }
  return crossings;
}

/** A ring's corners between two places on it, each a corner's number and how far on from there to the next. */
function corners(ring: Ring, from: number, to: number): Ring {
  const end = to > from ? to : to + ring.length;
  const passed: Ring = [];
  for (let i = Math.floor(from) + 1; i <= end; i++) passed.push(ring[i % ring.length]!);
  return passed;
}

/** The parts of a polygon inside a box or a window, each with its holes. A hole that is cut runs along the cut. */
export function clipPolygon({ outer, holes }: PolygonWithHoles, within: Box | Ring): PolygonWithHoles[] {
  const parts = clipRing(outer, within);
  if (parts.length === 0) return [];
  const cut = holes.flatMap((hole) => clipRing(hole, within));
  return parts.map((part) => ({ outer: part, holes: cut.filter((hole) => ringInside(hole, part)) }));
}

// Tests and measures

/** Whether a ring lies inside another that it does not cross. */
export function ringInside(inner: Ring, outer: Ring): boolean {
  const clear = inner.find((point) => !onRing(point, outer));
  if (clear) return pointIn(clear, outer);
  const [a, b] = inner as [Point, Point];
  return pointIn([(a[0] + b[0]) / 2, (a[1] + b[1]) / 2], outer);
}

/** Whether a point lies on one of a ring's edges. */
export function onRing([x, y]: Point, ring: Ring, tolerance = NEAR): boolean {
  let a = ring[ring.length - 1]!;
  for (const b of ring) {
    const cross = (b[0] - a[0]) * (y - a[1]) - (b[1] - a[1]) * (x - a[0]);
    if (
      Math.abs(cross) <= tolerance * Math.max(1, distance(a, b)) &&
      x >= Math.min(a[0], b[0]) - tolerance &&
      x <= Math.max(a[0], b[0]) + tolerance &&
      y >= Math.min(a[1], b[1]) - tolerance &&
      y <= Math.max(a[1], b[1]) + tolerance
    )
      return true;
    a = b;
  }
  return false;
}

/** Whether a point lies inside a ring, by the even-odd rule. */
export const pointIn = insidePolygon;

/** The distance from a point to a segment. */
export const toSegment = segmentDistance;

/** Whether every turn of a polygon goes the same way. */
export function isConvex(polygon: Ring): boolean {
  let way = 0;
  for (const [i, a] of polygon.entries()) {
    const b = polygon[(i + 1) % polygon.length]!;
    const c = polygon[(i + 2) % polygon.length]!;
    const turn = (b[0] - a[0]) * (c[1] - b[1]) - (b[1] - a[1]) * (c[0] - b[0]);
    if (Math.abs(turn) < STRAIGHT) continue;
    if (way !== 0 && Math.sign(turn) !== way) return false;
    way = Math.sign(turn);
  }
  return true;
}

export const ringBox = (ring: Ring): Box => boxOf(ring);

// Thinning

/**
 * A ring with fewer points, none of the old ones farther than the tolerance from it (Douglas and Peucker's way). It may
 * differ from point to point.
 */
export function simplifyRing(ring: Ring, allowed: number | ((point: Point) => number)): Ring {
  const tolerance = typeof allowed === "number" ? () => allowed : allowed;
  const points: Ring = [];
  for (const point of dedupe(ring)) {
    const last = points[points.length - 1];
    if (last === undefined || distance(last, point) >= tolerance(point)) points.push(point);
  }
  const end = points[points.length - 1]!;
  if (points.length > 2 && distance(points[0]!, end) < tolerance(end)) points.pop();
  if (points.length <= 4 || allowed === 0) return points;

  const [first] = points as [Point];
  const far = farthest(points, 0, points.length, (point) => distance(first, point)).index;
  const thinned = [
    ...thinChain(points.slice(0, far + 1), tolerance).slice(0, -1),
    ...thinChain([...points.slice(far), first], tolerance).slice(0, -1),
  ];
  return thinned.length >= 3 && signedArea(thinned) !== 0 ? thinned : points;
}

function thinChain(points: Ring, tolerance: (point: Point) => number): Ring {
  const kept = new Uint8Array(points.length);
  kept[0] = kept[points.length - 1] = 1;
  const spans: [number, number][] = [[0, points.length - 1]];
  for (let span = spans.pop(); span; span = spans.pop()) {
    const [from, to] = span;
    const off = (point: Point) => segmentDistance(point, points[from]!, points[to]!) / tolerance(point);
    const far = farthest(points, from + 1, to, off);
    if (far.distance <= 1) continue;
    kept[far.index] = 1;
    spans.push([from, far.index], [far.index, to]);
  }
  return points.filter((_, i) => kept[i]);
}

function farthest(points: Ring, from: number, to: number, measure: (point: Point) => number) {
  let far = { index: from, distance: Number.NEGATIVE_INFINITY };
  for (let index = from; index < to; index++) {
    const distance = measure(points[index]!);
    if (distance > far.distance) far = { index, distance };
  }
  return far;
}

// Making rings

export function circleRing(centre: Point, radius: number, count = 16): Ring {
  return Array.from({ length: count }, (_, i) => around(centre, radius, (2 * Math.PI * i) / count));
}

/**
 * The outline of a stroke with round ends. Bends are mitred, and sharp ones drawn short; one that doubles back pinches
 * the outline, so draw its pieces one by one.
 */
export function strokeRing(polyline: Ring, radius: number, capSteps = 8): Ring {
  const points = dedupe(polyline);
  if (points.length === 1) return circleRing(points[0]!, radius, 2 * capSteps);
  const normals = points.slice(1).map((b, i): Point => {
    const a = points[i]!;
    const length = distance(a, b);
    return [-(b[1] - a[1]) / length, (b[0] - a[0]) / length];
  });
  const offsets = points.map((_, i): Point => {
    const arriving = normals[Math.max(i - 1, 0)]!;
    const leaving = normals[Math.min(i, normals.length - 1)]!;
    if (i === 0 || i === normals.length) return [radius * leaving[0], radius * leaving[1]];
    const sum: Point = [arriving[0] + leaving[0], arriving[1] + leaving[1]];
    const length = Math.hypot(...sum) || 1;
    const unit: Point = [sum[0] / length, sum[1] / length];
    const reach = radius / Math.max(LEAST_COSINE, unit[0] * arriving[0] + unit[1] * arriving[1]);
    return [reach * unit[0], reach * unit[1]];
  });
  const side = (sign: number) =>
    points.map(([x, y], i): Point => [x + sign * offsets[i]![0], y + sign * offsets[i]![1]]);
  const cap = (centre: Point, [x, y]: Point, sign: number): Ring => {
    const from = Math.atan2(sign * y, sign * x);
    return Array.from({ length: capSteps - 1 }, (_, k) =>
      around(centre, radius, from - (Math.PI * (k + 1)) / capSteps),
    );
  };
  return dedupe([
    ...side(1),
    ...cap(points[points.length - 1]!, normals[normals.length - 1]!, 1),
    ...side(-1).reverse(),
    ...cap(points[0]!, normals[0]!, -1),
  ]);
}

/** A convex polygon swollen by a radius, its corners round. */
export function roundedRing(polygon: Ring, radius: number, cornerSteps = 4): Ring {
  const points = dedupe(polygon);
  if (radius <= 0) return points;
  const out = signedArea(points) > 0 ? 1 : -1;
  const count = points.length;
  /** The direction in which the edge from a point to the next one faces. */
  const facing = points.map((a, i) => {
    const b = points[(i + 1) % count]!;
    return Math.atan2(-out * (b[0] - a[0]), out * (b[1] - a[1]));
  });
  return dedupe(
    points.flatMap((corner, i) => {
      const from = facing[(i + count - 1) % count]!;
      let turn = facing[i]! - from;
      if (turn > Math.PI) turn -= 2 * Math.PI;
      if (turn < -Math.PI) turn += 2 * Math.PI;
      return Array.from({ length: cornerSteps + 1 }, (_, k) => around(corner, radius, from + (turn * k) / cornerSteps));
    }),
  );
}
