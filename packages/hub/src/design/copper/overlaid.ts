// The router finds each way by itself, and those to neighbouring pads run on along each other. Where tracks of the net lie
// already, a second one below them would stay when somebody moves or deletes the first.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { grow } from "@gavrovesk/protocol/box";
import { distance, dot, offset, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { type NewTrack, standingOn } from "./run.js";

type Segment = NewTrack["segments"][number];
type Line = readonly [Point, Point];

/** Places are rounded to KiCad's unit, in mm. */
const ROUNDED = 2e-6;

/** A track without what lies on others of its net that are as wide. */
export function withoutOverlaid(board: BoardFile, net: string, track: NewTrack): NewTrack {
  const segments = track.segments.flatMap((segment) => bareOf(segment, linesBelow(board, net, segment)));
  if (track.segments.every((segment, i) => segment === segments[i])) return track;
  return { ...track, segments, length: round3(segments.reduce((sum, { from, to }) => sum + distance(from, to), 0)) };
}

function linesBelow(board: BoardFile, net: string, { from, to, layer, width }: Segment): Line[] {
  return standingOn(board)
    .near(grow(boxOf([from, to]), ROUNDED), layer)
    .flatMap(({ kind, net: other, shape }) => {
      const { pts, radius } = shape.parts[0]!;
      return kind === "track" && other === net && 2 * radius >= width - ROUNDED ? [[pts[0]!, pts[1]!]] : [];
    });
}

/** The pieces of a segment that none of these lines covers. */
function bareOf(segment: Segment, lines: readonly Line[]): Segment[] {
  const { from, to } = segment;
  const length = distance(from, to);
  const way = offset(from, to);
  const along = (point: Point) => dot(offset(from, point), way) / length;
  const isBeside = (point: Point) => {
    const [x, y] = offset(from, point);
    return Math.abs(x * way[1] - y * way[0]) / length > ROUNDED;
  };
  const covering = lines
    .filter((line) => !line.some(isBeside))
    .map((line) => line.toSorted((a, b) => along(a) - along(b)) as [Point, Point])
    .filter(([near, far]) => along(far) > ROUNDED && along(near) < length - ROUNDED)
    .sort(([a], [b]) => along(a) - along(b));
  if (covering.length === 0) return [segment];
  const bare: Segment[] = [];
  let start = from;
  for (const [near, far] of covering) {
    if (along(near) > along(start) + ROUNDED) bare.push({ ...segment, from: start, to: near });
    if (along(far) > along(start)) start = far;
  }
  if (along(start) < length - ROUNDED) bare.push({ ...segment, from: start });
  return bare;
}
