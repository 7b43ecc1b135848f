// The router finds each way by itself, and those to neighbouring pads run on along each other. Where tracks of the net
// lie already, a second one below them would stay when somebody moves or deletes the first.

import { type BoardFile, segmentDistance } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { roundPoint } from "@gavrovesk/kicad/route/points";
import { pours } from "@gavrovesk/kicad/zones";
import { grow } from "@gavrovesk/protocol/box";
import { distance, dot, offset, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { type NewTrack, standingOn } from "./run.js";

type Segment = NewTrack["segments"][number];
type Line = readonly [Point, Point];

/** The middle of a standing track. */
interface Below {
  line: Line;
  radius: number;
}

/** Places are rounded to KiCad's unit, in mm. */
const ROUNDED = 2e-6;
/** How far inside a track another has to end to be joined to it, in mm. */
const INSIDE = 0.02;
/** How far beside another's middle a track joins nothing more, in parts of its half width. */
const BESIDE = 0.5;

/**
 * A track without what lies on others of its net that are as wide, or so little beside their middle that it joins no
 * more than they do. KiCad calls the ends of a bit loose that lies in another track whole.
 */
export function withoutOverlaid(board: BoardFile, net: string, track: NewTrack): NewTrack {
  const below = track.segments.map((segment) => linesBelow(board, net, segment));
  const exact = track.segments.flatMap((segment, i) => bareOf(segment, below[i]!, 0));
  const near = track.segments.flatMap((segment, i) =>
    bareOf(segment, below[i]!, BESIDE).filter((piece) => !liesIn(piece, below[i]!)),
  );
  const isSame = (one: readonly Segment[], other: readonly Segment[]) =>
    one.length === other.length && one.every((segment, i) => segment === other[i]);
  // Into a pour, KiCad counts such a bit as a spoke of its own.
  const isPoured = () => pours(board).some((pour) => pour.net === net);
  const segments = isSame(exact, near) || isPoured() ? exact : near;
  if (isSame(track.segments, segments)) return track;
  return { ...track, segments, length: round3(segments.reduce((sum, { from, to }) => sum + distance(from, to), 0)) };
}

/** Whether both ends of a segment are inside one standing track. */
const liesIn = ({ from, to }: Segment, below: readonly Below[]): boolean =>
  below.some(({ line: [a, b], radius }) => [from, to].every((end) => segmentDistance(end, a, b) <= radius - INSIDE));

function linesBelow(board: BoardFile, net: string, { from, to, layer, width }: Segment): Below[] {
  return standingOn(board)
    .near(grow(boxOf([from, to]), ROUNDED), layer)
    .flatMap(({ kind, net: other, shape }) => {
      const { pts, radius } = shape.parts[0]!;
      const isBelow = kind === "track" && other === net && 2 * radius >= width - ROUNDED;
      return isBelow ? [{ line: [pts[0]!, pts[1]!], radius }] : [];
    });
}

/**
 * The pieces of a segment that none of these tracks covers, whose middles may lie so much of their half width beside
 * it.
 */
function bareOf(segment: Segment, below: readonly Below[], beside: number): Segment[] {
  const { from, to } = segment;
  const length = distance(from, to);
  const way = offset(from, to);
  const along = (point: Point) => dot(offset(from, point), way) / length;
  const aside = (point: Point) => {
    const [x, y] = offset(from, point);
    return Math.abs(x * way[1] - y * way[0]) / length;
  };
  /** The place on the segment beside one on a line. */
  const on = (point: Point): Point => {
    if (aside(point) <= ROUNDED) return point;
    const share = along(point) / length;
    return roundPoint([from[0] + share * way[0], from[1] + share * way[1]]);
  };
  const covering = below
    .filter(({ line, radius }) => line.every((point) => aside(point) <= beside * radius + ROUNDED))
    .map(({ line }) => line.map(on).sort((a, b) => along(a) - along(b)) as [Point, Point])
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
