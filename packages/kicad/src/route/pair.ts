// Builds the two tracks of a differential pair from one centre line.

import { distance, lineLength, type NmPoint, type Point } from "@gavrovesk/protocol/point";
import type { BoardFile } from "../board.js";
import { EditError } from "../errors.js";
import { toPoint } from "../formvalues.js";
import { type Necks, segmentsOf } from "./neck.js";
import { type ClearanceHit, type ClearanceRules, clearanceHits, Obstacles, trackObstacles } from "./obstacles.js";
import { padByName } from "./pads.js";
import { fmt, knee, mmOf, roundPoint } from "./points.js";
import { type BuiltTrack, buildTrack, cleanLeg, nearestDirection, project, type ViaSize } from "./tracks.js";

export interface PairSpec {
  /** P first, then N. */
  nets: readonly [p: string, n: string];
  layer: string;
  centre: readonly Point[];
  /** The pads at the start, P's first. */
  from?: readonly [p: string, n: string];
  to?: readonly [p: string, n: string];
  /** Of each track. */
  width: number;
  /** From edge to edge between the tracks. */
  gap: number;
  via: ViaSize;
  /** The narrowest that its tracks may be between narrower pads and the coupled run; none for no necks. */
  neck?: number | undefined;
}

export interface BuiltPair {
  p: BuiltTrack;
  n: BuiltTrack;
}

const ALMOST = 0.5;

export interface FittedPair extends BuiltPair {
  /** What its tracks come too close to. */
  hits: ClearanceHit[];
  necked: boolean;
}

/** The pair with necks in front of fine pins where it comes too close to something without. */
export function fittedPair(board: BoardFile, spec: PairSpec, around: Obstacles, rules: ClearanceRules): FittedPair {
  const fit = (neck: number | undefined): FittedPair => {
    const built = buildPair(board, { ...spec, neck });
    return { ...built, hits: hitsOf(built, spec.nets, around, rules), necked: neck !== undefined };
  };
  const plain = fit(undefined);
  if (plain.hits.length === 0 || spec.neck === undefined) return plain;
  const necked = fit(spec.neck);
  return necked.hits.length === 0 ? necked : plain;
}

/** N also keeps off P: where a centre line turns back on itself, the two would cross. */
function hitsOf({ p, n }: BuiltPair, nets: PairSpec["nets"], around: Obstacles, rules: ClearanceRules): ClearanceHit[] {
  const withP = new Obstacles(around);
  const write = (at: Point) => roundPoint(at).join(", ");
  for (const { layer, from, to, width } of p.segments)
    for (const { obstacle, layers } of trackObstacles(nets[0], layer, [from, to], width, "step track", write))
      withP.add(obstacle, layers);
  return [p, n].flatMap(({ segments }, i) =>
    clearanceHits(
      i === 0 ? around : withP,
      segments.map((segment) => ({ kind: "segment", net: nets[i]!, ...segment })),
      rules,
    ),
  );
}

export function buildPair(board: BoardFile, spec: PairSpec): BuiltPair {
  const { nets, from, to, width, gap, neck } = spec;
  const name = nets.join("/");
  const centre = cleanLeg(`track ${name} on ${spec.layer}`, snapCentre(name, spec.centre)).map(mmOf);
  if (centre.length < 2) throw new EditError(`pair ${name}: the center line needs two or more points.`);

  const half = (width + gap) / 2;
  let lines = [offsetLine(centre, half), offsetLine(centre, -half)] as const;
  if (from) {
    const { at } = padByName(board, from[0]);
    if (distance(at, lines[1][0]!) < distance(at, lines[0][0]!)) lines = [lines[1], lines[0]];
  }

  const track = (i: 0 | 1): BuiltTrack => {
    const points = [...lines[i]];
    const [first, last] = [points[0]!, points.at(-1)!];
    const [start, goal] = [from, to].map((pads) => pads && padByName(board, pads[i]));
    const into =
      goal && (neck !== undefined ? joined(last, goal.at, true).slice(1) : lastStretch(points, goal.at, lines[1 - i]!));
    const out = start && joined(start.at, first);
    if (into) points.push(...into);
    if (out) points.unshift(...out.slice(0, -1));
    const built = buildTrack(board, {
      net: nets[i],
      path: [{ layer: spec.layer, points }],
      ...(from && { from: from[i] }),
      ...(to && { to: to[i] }),
      width,
      via: spec.via,
    });
    if (neck === undefined || built.segments.length === 0) return built;
    const neckOf = (pad: typeof start, way: Point[] = []) => {
      const narrow = Math.max(neck, pad?.narrow ?? width);
      return narrow < width ? { width: narrow, length: lineLength(way) } : undefined;
    };
    const [atStart, atGoal] = [neckOf(start, out), neckOf(goal, into && [last, ...into])];
    const necks: Necks = { ...(atStart && { from: atStart }), ...(atGoal && { to: atGoal }) };
    const line = [built.segments[0]!.from, ...built.segments.map((segment) => segment.to)];
    return { ...built, segments: segmentsOf({ layer: spec.layer, points: line, necks }, width) };
  };
  return { p: track(0), n: track(1) };
}

/** The two points with the knee between them, if they need one. */
function joined(a: Point, b: Point, diagonalFirst = false): Point[] {
  const bend = knee(a, b, diagonalFirst);
  return bend ? [a, bend, b] : [a, b];
}

/** What follows a line's last point on the way into a pad. It bends so that it keeps off the pair's other track. */
function lastStretch(line: readonly Point[], pad: Point, other: readonly Point[]): Point[] {
  const end = line[line.length - 1]!;
  const before = line[line.length - 2]!;
  const length = distance(before, end);
  const t: Point = length > 1e-9 ? [(end[0] - before[0]) / length, (end[1] - before[1]) / length] : [0, 0];
  const [dx, dy] = [pad[0] - end[0], pad[1] - end[1]];
  const along = dx * t[0] + dy * t[1];
  const [ox, oy] = other[other.length - 1]!;
  const towardOther = (dx - along * t[0]) * (ox - end[0]) + (dy - along * t[1]) * (oy - end[1]) > 1e-9;
  return joined(end, pad, !towardOther).slice(1);
}

/** The centre line with each point moved so that the step to it runs at an exact multiple of 45°. */
function snapCentre(name: string, centre: readonly Point[]): NmPoint[] {
  const points = centre.map(toPoint);
  for (let i = 1; i < points.length; i++) {
    const a = points[i - 1]!;
    const b = points[i]!;
    const { direction, angle, off } = nearestDirection(a, b);
    if (off > ALMOST) {
      const bend = knee(mmOf(a), mmOf(b));
      throw new EditError({
        text: `pair ${name}: the center line ${fmt(mmOf(a))} → ${fmt(mmOf(b))} runs at ${angle.toFixed(1)}°`,
        help: `pairs run at multiples of 45°.${bend ? ` A knee at ${fmt(bend)} fixes it.` : ""}`,
      });
    }
    points[i] = project(a, b, direction);
  }
  return points;
}

/** A polyline moved sideways with mitred corners: to the left of travel for a positive distance. */
export function offsetLine(line: readonly Point[], by: number): Point[] {
  const normals = line.slice(1).map((b, i): Point => {
    const a = line[i]!;
    const length = distance(a, b);
    return [(b[1] - a[1]) / length, -(b[0] - a[0]) / length];
  });
  return line.map(([x, y], i) => {
    const before = normals[i - 1] ?? normals[i]!;
    const after = normals[i] ?? before;
    // A mitre lies on the sum of the two normals; at the ends, and between collinear segments, that is the normal
    // itself.
    const [sx, sy] = [before[0] + after[0], before[1] + after[1]];
    const reach = by / (sx * before[0] + sy * before[1]);
    return roundPoint([x + sx * reach, y + sy * reach]);
  });
}
