// What shape a board's outline has, for those who know only its size: a new outline of that size would else cut off what
// sets the board apart, such as the tongue of a USB stick.

import { boxCorners, grow } from "@gavrovesk/protocol/box";
import { clamp } from "@gavrovesk/protocol/order";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import type { BoardFile } from "./board.js";
import { boardOutline, boxOf, polygonArea } from "./geometry.js";
import { joinLooseEnds } from "./outline.js";
import { outlinePolygon } from "./route/stitch.js";

export interface OutlineShape {
  /** Of a rectangle, in mm; 0 where its corners are sharp. */
  radius: number | null;
  /** The way round any other shape, by its corners. */
  way: string;
}

/** Null without an outline that is closed. */
export function outlineShape(board: BoardFile): OutlineShape | null {
  const ring = outlinePolygon(board);
  if (!ring) return null;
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

  const lines = joinLooseEnds(boardOutline(board, []).chords).filter(({ arc }) => !arc);
  const ends = new Set(lines.flatMap(({ a, b }) => [String(a), String(b)]));
  const isCorner = ring.map((at) => ends.has(String(at)));
  const corners = ring.flatMap((at, i) =>
    isCorner[i] ? `${isCorner.at(i - 1) ? "" : "arc to "}${at.map(round3).join(", ")}` : [],
  );
  return { radius: null, way: corners.length > 0 ? corners.join("; ") : "in arcs alone" };
}

/** How far the corners of a rectangle drawn by hand may be off, in mm. */
const ASKEW = 0.05;
/** In mm: less than the first step of a flattened arc. */
const ON_EDGE = 0.001;
/** In mm². */
const AREA = 0.01;
