// What shape a board's outline has, for those who know only its size: a new outline of that size would else cut off
// what sets the board apart, such as the tongue of a USB stick.

import { boxCorners, grow } from "@gavrovesk/protocol/box";
import { clamp } from "@gavrovesk/protocol/order";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import type { BoardFile } from "./board.js";
import { boardOutline, boxOf, type Chord, polygonArea } from "./geometry.js";
import { closedRings, isAround, joinLooseEnds, openWays } from "./outline.js";
import { outlinePolygon } from "./route/stitch.js";

export interface OutlineShape {
  /** Of a rectangle, in mm; 0 where its corners are sharp. */
  radius: number | null;
  /** The way round any other shape, by its corners; of several pieces one after the other. */
  way: string;
  /** Whether it closes, as KiCad asks of it. */
  closed: boolean;
}

/** Null without an outline. */
export function outlineShape(board: BoardFile): OutlineShape | null {
  const chords = joinLooseEnds(boardOutline(board, []).chords);
  const ring = outlinePolygon(board);
  if (ring) return { ...shapeOf(ring, chords), closed: true };
  const { rings, open } = closedRings(chords);
  const pieces = [
    ...rings.filter((ring) => !rings.some((other) => other !== ring && isAround(other, ring))),
    ...openWays(open),
  ];
  const [only, ...others] = pieces;
  if (!only) return null;
  // A connector's footprint may draw the piece of the edge that is missing here.
  const closed = open.length === 0 || closedRings(joinLooseEnds(boardOutline(board).chords)).open.length === 0;
  if (others.length === 0) return { ...shapeOf(only, chords, true), closed };
  const ways = pieces.map((piece) => wayOf(piece, chords, !rings.includes(piece)));
  return { radius: null, way: ways.join(" / "), closed };
}

function shapeOf(ring: readonly Point[], chords: readonly Chord[], isOpen = false) {
  const box = boxOf(ring);
  const { x1, y1, x2, y2 } = box;
  if (ring.every((at) => boxCorners(box).some((corner) => distance(at, corner) < ASKEW))) return { radius: 0, way: "" };
  const onTop = ring.filter(([, y]) => y - y1 < ON_EDGE);
  const radius = round3(Math.min(...onTop.map(([x]) => x - x1)));
  const missing = (x2 - x1) * (y2 - y1) - polygonArea(ring);
  const inner = grow(box, -radius);
  const isRound = ring.every(([x, y]) => {
    const centre: Point = [clamp(x, inner.x1, inner.x2), clamp(y, inner.y1, inner.y2)];
    return Math.abs(distance([x, y], centre) - radius) < ASKEW;
  });
  // an arc is flattened, and a bevel takes more than twice as much
  if (isRound && Math.abs(missing - (4 - Math.PI) * radius ** 2) <= 0.2 * radius ** 2 + AREA)
    return { radius, way: "" };
  return { radius: null, way: wayOf(ring, chords, isOpen) };
}

function wayOf(points: readonly Point[], chords: readonly Chord[], isOpen: boolean): string {
  const ends = new Set(chords.flatMap(({ a, b, arc }) => (arc ? [] : [String(a), String(b)])));
  const isCorner = points.map((at, i) => ends.has(String(at)) || (isOpen && (i === 0 || i === points.length - 1)));
  const corners = points.flatMap((at, i) =>
    isCorner[i] ? `${isCorner.at(i - 1) ? "" : "arc to "}${at.map(round3).join(", ")}` : [],
  );
  return corners.length > 0 ? corners.join("; ") : "in arcs alone";
}

/** How far the corners of a rectangle drawn by hand may be off, in mm. */
const ASKEW = 0.05;
/** In mm: less than the first step of a flattened arc. */
const ON_EDGE = 0.001;
/** In mm². */
const AREA = 0.01;
