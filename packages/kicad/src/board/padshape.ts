// Where a pad's copper is, as geometry that distances are measured from: points swollen by a radius. One point is a
// disc, two are a stadium, three or more a filled polygon.

import { type Box, emptyBox } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import { atomsOf, type CstList, child, firstOf, glance } from "../cst.js";
import { numberOf } from "../util.js";
import type { FootprintInfo } from "./model.js";
import { onBoard } from "./units.js";

export interface CopperPart {
  /** In mm. */
  pts: [x: number, y: number][];
  /** In mm. */
  radius: number;
}

/** The union of its parts. */
export interface CopperShape {
  parts: CopperPart[];
}

/** How far the chords of an arc may lie from it, in mm. */
const ARC_ERROR = 0.001;

/** A pad's copper on the board. `pad` is one of the footprint's own lists. */
export function padShape(footprint: Pick<FootprintInfo, "at" | "angle">, pad: CstList): CopperShape {
  const at = atomsOf(child(pad, "at"));
  const centre = onBoard(footprint.at, footprint.angle, [numberOf(at[0]), numberOf(at[1])]);
  return placeShape(padShapeLocal(pad), centre, numberOf(at[2]));
}

const PLAIN: ReadonlySet<string | undefined> = new Set(["circle", "oval", "rect", "roundrect"]);

/** The box round a pad's copper, by its place, turn and size on the board. */
export function padExtent(pad: CstList, at: Readonly<Point>, angle: number, size: Readonly<Point>): Box {
  // A large board has tens of thousands of pads: of nearly all, the size tells it without their copper's points.
  if (angle % 90 === 0 && PLAIN.has(atomsOf(pad)[2]) && !child(child(pad, "drill") ?? pad, "offset")) {
    const [w, h] = angle % 180 === 0 ? size : [size[1], size[0]];
    return { x1: at[0] - w / 2, y1: at[1] - h / 2, x2: at[0] + w / 2, y2: at[1] + h / 2 };
  }
  return boxOfShape(placeShape(padShapeLocal(pad), at, angle));
}

/** A shape turned about its origin and moved to a point. */
export function placeShape(shape: CopperShape, at: Readonly<Point>, angle: number): CopperShape {
  const radians = (angle * Math.PI) / 180;
  const sin = Math.sin(radians);
  const cos = Math.cos(radians);
  return {
    parts: shape.parts.map(({ pts, radius }) => ({
      pts: pts.map(([x, y]) => [at[0] + x * cos + y * sin, at[1] - x * sin + y * cos]),
      radius,
    })),
  };
}

/** A pad's copper in its own frame: not turned, the pad's position at the origin. */
export function padShapeLocal(pad: CstList): CopperShape {
  const size = atomsOf(child(pad, "size"));
  const w = numberOf(size[0]);
  const h = numberOf(size[1], w);
  const drill = child(pad, "drill");
  const offset = pointIn(drill ?? pad, "offset", [0, 0]);
  const [ox, oy] = offset;

  switch (atomsOf(pad)[2]) {
    case "circle":
      return { parts: [{ pts: [offset], radius: w / 2 }] };
    case "oval": {
      const radius = Math.min(w, h) / 2;
      const dx = w >= h ? w / 2 - radius : 0;
      const dy = w >= h ? 0 : h / 2 - radius;
      return { parts: [stroke([ox - dx, oy - dy], [ox + dx, oy + dy], radius)] };
    }
    case "trapezoid": {
      const delta = atomsOf(child(pad, "rect_delta"));
      const dx = numberOf(delta[0]) / 2;
      const dy = numberOf(delta[1]) / 2;
      return {
        parts: [
          {
            pts: points(
              [ox - w / 2 - dy, oy + h / 2 + dx],
              [ox + w / 2 + dy, oy + h / 2 - dx],
              [ox + w / 2 - dy, oy - h / 2 + dx],
              [ox - w / 2 + dy, oy - h / 2 - dx],
            ),
            radius: 0,
          },
        ],
      };
    }
    case "roundrect":
      return { parts: [roundRect(pad, offset, w, h)] };
    case "custom":
      return { parts: customParts(pad, offset, w, h) };
    default:
      return { parts: [rectangle(offset, w, h, 0)] };
  }
}

function roundRect(pad: CstList, offset: Readonly<Point>, w: number, h: number): CopperPart {
  const corners = atomsOf(child(pad, "chamfer"));
  const c = Math.min(w, h) * numberOf(firstOf(pad, "chamfer_ratio"));
  const radius = Math.min(w, h) * Math.min(numberOf(firstOf(pad, "roundrect_rratio")), 0.5);
  if (corners.length > 0 && c > 0) {
    const l = offset[0] - w / 2;
    const r = offset[0] + w / 2;
    const t = offset[1] - h / 2;
    const b = offset[1] + h / 2;
    const rounded = (x: number, y: number, quarter: number) =>
      radius > 0 ? arc([x, y], radius, (quarter * Math.PI) / 2, ((quarter + 1) * Math.PI) / 2) : points([x, y]);
    // Round from the top left; a chamfered corner gives two points.
    const pts = [
      ...(corners.includes("top_left") ? points([l, t + c], [l + c, t]) : rounded(l + radius, t + radius, 2)),
      ...(corners.includes("top_right") ? points([r - c, t], [r, t + c]) : rounded(r - radius, t + radius, 3)),
      ...(corners.includes("bottom_right") ? points([r, b - c], [r - c, b]) : rounded(r - radius, b - radius, 0)),
      ...(corners.includes("bottom_left") ? points([l + c, b], [l, b - c]) : rounded(l + radius, b - radius, 1)),
    ];
    return { pts, radius: 0 };
  }
  return rectangle(offset, w, h, radius);
}

/** A rectangle whose corners are rounded by the radius. */
function rectangle([ox, oy]: Readonly<Point>, w: number, h: number, radius: number): CopperPart {
  const x = w / 2 - radius;
  const y = h / 2 - radius;
  return {
    pts: [
      [ox - x, oy - y],
      [ox + x, oy - y],
      [ox + x, oy + y],
      [ox - x, oy + y],
    ],
    radius,
  };
}

/** A custom pad: its anchor and its drawn primitives. */
function customParts(pad: CstList, offset: [number, number], w: number, h: number): CopperPart[] {
  const anchor = firstOf(child(pad, "options") ?? pad, "anchor");
  const parts = [anchor === "rect" ? rectangle(offset, w, h, 0) : { pts: [offset], radius: w / 2 }];
  for (const item of child(pad, "primitives")?.items ?? [])
    if (item.kind === "list") parts.push(...primitiveParts(item, offset));
  return parts;
}

function primitiveParts(item: CstList, offset: Readonly<Point>): CopperPart[] {
  const radius = numberOf(firstOf(item, "width")) / 2;
  // Old files have no fill lists: a polygon is filled there, and other shapes are when they have no line.
  const filled = (firstOf(item, "fill") ?? (item.name === "gr_poly" || radius === 0 ? "yes" : "no")) !== "no";
  const closed = (pts: [number, number][]) =>
    filled ? [{ pts, radius }] : strokes([...pts, ...pts.slice(0, 1)], radius);
  const point = (name: string) => pointIn(item, name, offset);
  const drawn = () => ptsOf(child(item, "pts")).map(([x, y]): [number, number] => [x + offset[0], y + offset[1]]);

  switch (item.name) {
    case "gr_poly":
      return closed(drawn());
    case "gr_curve":
      return strokes(bezier(drawn()), radius);
    case "gr_line":
      return [stroke(point("start"), point("end"), radius)];
    case "gr_rect": {
      const [x1, y1] = point("start");
      const [x2, y2] = point("end");
      return closed(points([x1, y1], [x2, y1], [x2, y2], [x1, y2]));
    }
    case "gr_circle": {
      const centre = point("center");
      const end = point("end");
      const r = Math.hypot(end[0] - centre[0], end[1] - centre[1]);
      return filled ? [{ pts: [centre], radius: r + radius }] : strokes(arc(centre, r, 0, 2 * Math.PI), radius);
    }
    case "gr_arc": {
      const start = point("start");
      const end = point("end");
      const pts = fineArc(start, point("mid"), end);
      return pts === undefined ? [stroke(start, end, radius)] : strokes(pts, radius);
    }
    default:
      return [];
  }
}

/** Points close along the arc through three points, in increasing angle; nothing when they lie on one line. */
function fineArc(start: Readonly<Point>, mid: Readonly<Point>, end: Readonly<Point>): [number, number][] | undefined {
  const centre = circleCentre(start, mid, end);
  if (centre === undefined) return undefined;
  const angle = ([x, y]: Readonly<Point>) => Math.atan2(y - centre[1], x - centre[0]);
  const turn = 2 * Math.PI;
  const from = (a: number, b: number) => (((b - a) % turn) + turn) % turn;
  let a0 = angle(start);
  let a1 = angle(end);
  if (from(a0, angle(mid)) > from(a0, a1)) [a0, a1] = [a1, a0];
  if (a1 < a0) a1 += turn;
  return arc(centre, Math.hypot(start[0] - centre[0], start[1] - centre[1]), a0, a1);
}

/** A cubic Bézier curve as a polyline of 32 pieces. */
export function bezier(control: [x: number, y: number][]): [x: number, y: number][] {
  const [a, b, c, d] = control;
  if (!a || !b || !c || !d) return control;
  return Array.from({ length: 33 }, (_, i) => {
    const [t, u] = [i / 32, 1 - i / 32];
    const at = (axis: 0 | 1) => u ** 3 * a[axis] + 3 * u * t * (u * b[axis] + t * c[axis]) + t ** 3 * d[axis];
    return [at(0), at(1)];
  });
}

function arc([x, y]: Readonly<Point>, radius: number, from: number, to: number): [number, number][] {
  const step = radius > ARC_ERROR ? 2 * Math.acos(1 - ARC_ERROR / radius) : Math.PI / 4;
  const count = Math.max(1, Math.ceil((to - from) / Math.min(step, Math.PI / 4)));
  return Array.from({ length: count + 1 }, (_, i) => {
    const angle = i === count ? to : from + ((to - from) * i) / count;
    return [x + radius * Math.cos(angle), y + radius * Math.sin(angle)];
  });
}

function points(...pts: [x: number, y: number][]): [x: number, y: number][] {
  return pts;
}

function stroke(a: [number, number], b: [number, number], radius: number): CopperPart {
  return { pts: [a, b], radius };
}

function strokes(pts: [number, number][], radius: number): CopperPart[] {
  return pts.slice(1).map((point, i) => stroke(pts[i]!, point, radius));
}

function pointIn(list: CstList, name: string, offset: Readonly<Point>): [x: number, y: number] {
  return pointAt(child(list, name), offset);
}

function pointAt(list: CstList | undefined, offset: Readonly<Point>): [x: number, y: number] {
  const [x, y] = atomsOf(list);
  return [numberOf(x) + offset[0], numberOf(y) + offset[1]];
}

// Measuring

export function boxOfShape(shape: CopperShape): Box {
  const box = emptyBox();
  for (const { pts, radius } of shape.parts) {
    for (const [x, y] of pts) {
      box.x1 = Math.min(box.x1, x - radius);
      box.y1 = Math.min(box.y1, y - radius);
      box.x2 = Math.max(box.x2, x + radius);
      box.y2 = Math.max(box.y2, y + radius);
    }
  }
  return box;
}

/** How far a point is from the copper, in mm; 0 on or inside it. */
export function shapeDistance(shape: CopperShape, point: Readonly<Point>): number {
  let nearest = Number.POSITIVE_INFINITY;
  for (const { pts, radius } of shape.parts) {
    nearest = Math.min(nearest, Math.max(outlineDistance(pts, point) - radius, 0));
  }
  return nearest;
}

function outlineDistance(pts: readonly Readonly<Point>[], point: Readonly<Point>): number {
  const first = pts[0];
  if (first === undefined) return Number.POSITIVE_INFINITY;
  if (pts.length === 1) return length(point[0] - first[0], point[1] - first[1]);
  if (pts.length === 2) return segmentDistance(point, first, pts[1]!);
  if (insidePolygon(point, pts)) return 0;
  let nearest = Number.POSITIVE_INFINITY;
  let previous = pts[pts.length - 1]!;
  for (const next of pts) {
    nearest = Math.min(nearest, segmentDistance(point, previous, next));
    previous = next;
  }
  return nearest;
}

/** `Math.hypot` takes several times as long, and the router asks for millions of distances. */
const length = (dx: number, dy: number): number => Math.sqrt(dx * dx + dy * dy);

/** The distance from a point to the segment from `a` to `b`. */
export function segmentDistance(point: Readonly<Point>, a: Readonly<Point>, b: Readonly<Point>): number {
  const dx = b[0] - a[0];
  const dy = b[1] - a[1];
  const length2 = dx * dx + dy * dy;
  const along = length2 === 0 ? 0 : ((point[0] - a[0]) * dx + (point[1] - a[1]) * dy) / length2;
  const t = Math.min(Math.max(along, 0), 1);
  return length(point[0] - a[0] - t * dx, point[1] - a[1] - t * dy);
}

/** The even-odd test. A point exactly on an edge may fall either way. */
export function insidePolygon(point: Readonly<Point>, polygon: readonly Readonly<Point>[]): boolean {
  const x = point[0];
  const y = point[1];
  let inside = false;
  let previous = polygon[polygon.length - 1]!;
  // Without destructuring: the router asks for millions of points, and that makes lists for each corner.
  for (let i = 0; i < polygon.length; i++) {
    const next = polygon[i]!;
    if (next[1] > y !== previous[1] > y) {
      const at = ((previous[0] - next[0]) * (y - next[1])) / (previous[1] - next[1]) + next[0];
      if (x < at) inside = !inside;
    }
    previous = next;
  }
  return inside;
}

/** The centre of the circle through three points; nothing when they lie on one line. */
export function circleCentre(
  a: Readonly<Point>,
  b: Readonly<Point>,
  c: Readonly<Point>,
): [x: number, y: number] | undefined {
  const d = 2 * (a[0] * (b[1] - c[1]) + b[0] * (c[1] - a[1]) + c[0] * (a[1] - b[1]));
  if (Math.abs(d) < 1e-12) return undefined;
  const a2 = a[0] ** 2 + a[1] ** 2;
  const b2 = b[0] ** 2 + b[1] ** 2;
  const c2 = c[0] ** 2 + c[1] ** 2;
  return [
    (a2 * (b[1] - c[1]) + b2 * (c[1] - a[1]) + c2 * (a[1] - b[1])) / d,
    (a2 * (c[0] - b[0]) + b2 * (a[0] - c[0]) + c2 * (b[0] - a[0])) / d,
  ];
}

/** The points of a `pts` list, arcs flattened; an arc that starts at the point before it does not repeat it. */
export function ptsOf(pts: CstList | undefined): [x: number, y: number][] {
  const points: [x: number, y: number][] = [];
  // A large board's fills have a million points: keep nothing of them in the tree.
  for (const node of pts ? glance(pts).items : []) {
    if (node.kind !== "list") continue;
    const item = glance(node);
    if (item.name === "xy") points.push(pointAt(item, ORIGIN));
    else if (item.name === "arc") {
      const [start, mid, end] = ["start", "mid", "end"].map((name) => pointIn(item, name, ORIGIN));
      const arc = arcThrough(start!, mid!, end!);
      const last = points[points.length - 1];
      const repeats = last !== undefined && last[0] === start![0] && last[1] === start![1];
      for (const point of repeats ? arc.slice(1) : arc) points.push(point);
    }
  }
  return points;
}

const ORIGIN: Readonly<Point> = [0, 0];

/** The widest turn between two points of `arcThrough`. */
const ARC_STEP = Math.PI / 36;

/**
 * An arc as a polyline, from its start through its middle to its end, whose ends are exactly the ones given. Three
 * points on one line give themselves.
 */
export function arcThrough(
  start: Readonly<Point>,
  mid: Readonly<Point>,
  end: Readonly<Point>,
): [x: number, y: number][] {
  const centre = circleCentre(start, mid, end);
  if (centre === undefined) return [[...start], [...mid], [...end]];
  const angle = ([x, y]: Readonly<Point>) => Math.atan2(y - centre[1], x - centre[0]);
  const turn = 2 * Math.PI;
  const first = angle(start);
  const from = (point: Readonly<Point>) => (angle(point) - first + turn) % turn;
  const sweep = from(mid) > from(end) ? from(end) - turn : from(end);
  const radius = Math.hypot(start[0] - centre[0], start[1] - centre[1]);
  const count = Math.max(2, Math.ceil(Math.abs(sweep) / ARC_STEP));
  const points: [x: number, y: number][] = [[...start]];
  for (let k = 1; k < count; k++) {
    const at = first + (sweep * k) / count;
    points.push([centre[0] + radius * Math.cos(at), centre[1] + radius * Math.sin(at)]);
  }
  points.push([...end]);
  return points;
}
