// Where single vias near a pad and rows and fields of stitching vias go, and the board's outline as one polygon.

import { distance, type Point } from "@gavrovesk/protocol/point";
import { type BoardFile, shapeDistance } from "../board.js";
import { EditError } from "../errors.js";
import { boardOutline, boxOf, type Chord, pointInPolygon } from "../geometry.js";
import { closedRings, edgeFootprint, isAround, joinLooseEnds } from "../outline.js";
import { copperItems } from "./copper.js";
import { boxOfShape } from "./distance.js";
import { type ClearanceHit, type ClearanceRules, clearanceHits, keepsClear, type Obstacles } from "./obstacles.js";
import { netText, padByName } from "./pads.js";
import { roundPoint } from "./points.js";
import type { ViaSize } from "./tracks.js";

export interface StitchSpots {
  spots: Point[];
  /** What stands in the way of a via at each further spot, or one of these things. */
  skipped: ClearanceHit[];
}

const SPIRAL_STEP = 0.05;

/** Whether nothing stands in the way of a via. */
export const viaFits = (
  obstacles: Obstacles,
  net: string,
  at: Point,
  { size, drill }: ViaSize,
  rules: ClearanceRules,
): boolean => keepsClear(obstacles, [{ kind: "via", net, at, size, drill }], rules);

/** The points of a grid round a centre, the nearest first. */
export function spiral([x, y]: Point, within: number, step: number): Point[] {
  const n = Math.round(within / step);
  const offsets: { i: number; j: number; off: number }[] = [];
  for (let i = -n; i <= n; i++) {
    for (let j = -n; j <= n; j++) {
      const off = Math.sqrt(i * i + j * j) * step;
      if (off <= within + 1e-9) offsets.push({ i, j, off });
    }
  }
  offsets.sort((a, b) => a.off - b.off || a.i - b.i || a.j - b.j);
  return offsets.map(({ i, j }) => roundPoint([x + i * step, y + j * step]));
}

/**
 * The spot nearest to a pad's centre where a via of its net fits, at most `within` mm from the pad's copper; rather one
 * that is `wished`, where there is any.
 */
export function viaNear(
  board: BoardFile,
  obstacles: Obstacles,
  net: string,
  pad: string,
  via: ViaSize & { within: number },
  rules: ClearanceRules,
  wished: (spot: Point) => boolean = () => true,
): Point {
  const { within, size, drill } = via;
  const { at, shape, net: own } = padByName(board, pad);
  if (own !== net) throw new EditError(`via ${net}: ${pad} is on ${netText(own)}, not ${net}.`);
  const { x1, y1, x2, y2 } = boxOfShape(shape);
  const reach = Math.hypot(Math.max(at[0] - x1, x2 - at[0]), Math.max(at[1] - y1, y2 - at[1])) + within;
  let nearest: Point | undefined;
  for (const spot of spiral(at, reach, SPIRAL_STEP)) {
    if (shapeDistance(shape, spot) > within || !viaFits(obstacles, net, spot, via, rules)) continue;
    if (wished(spot)) return spot;
    nearest ??= spot;
  }
  if (nearest) return nearest;
  throw new EditError(
    `via ${net}: no legal spot within ${within} mm of ${pad} ` +
      `(other copper, its pad and the clearances leave no room for a ${size}/${drill} mm via).`,
  );
}

/** Spots for a fence of vias on both sides of a net's straight tracks. */
export function stitchAlong(
  board: BoardFile,
  obstacles: Obstacles,
  net: string,
  along: { net: string; offset: number; pitch: number },
  via: ViaSize,
  rules: ClearanceRules,
): StitchSpots {
  const { offset, pitch } = along;
  const runs = copperItems(board).filter((item) => item.kind === "segment" && item.net === along.net);
  if (runs.length === 0) throw new EditError(`stitch: ${along.net} has no tracks to fence.`);
  const seen: Point[] = [];
  const found: StitchSpots = { spots: [], skipped: [] };
  for (const { points } of runs) {
    const [a, b] = points as [Point, Point];
    const length = distance(a, b);
    if (length === 0) continue;
    const [ux, uy] = [(b[0] - a[0]) / length, (b[1] - a[1]) / length];
    const n = Math.max(1, Math.floor(length / pitch));
    for (let k = 0; k <= n; k++) {
      const s = (length - n * pitch) / 2 + k * pitch;
      for (const aside of [offset, -offset]) {
        const spot = roundPoint([a[0] + ux * s + uy * aside, a[1] + uy * s - ux * aside]);
        if (seen.some((other) => distance(other, spot) < pitch / 2)) continue;
        seen.push(spot);
        place(found, obstacles, net, spot, via, rules);
      }
    }
  }
  return found;
}

/** Spots for vias on a grid over a polygon, row by row. One too narrow for that has them along its middle. */
export function stitchArea(
  obstacles: Obstacles,
  net: string,
  polygon: Point[],
  pitch: number,
  via: ViaSize,
  rules: ClearanceRules,
): StitchSpots {
  const { x1, y1, x2, y2 } = boxOf(polygon);
  const found: StitchSpots = { spots: [], skipped: [] };
  const [left, top] = [x1 + Math.min(pitch, x2 - x1) / 2, y1 + Math.min(pitch, y2 - y1) / 2];
  for (let y = top; y <= y2; y += pitch) {
    for (let x = left; x <= x2; x += pitch) {
      const spot = roundPoint([x, y]);
      if (pointInPolygon(spot, polygon)) place(found, obstacles, net, spot, via, rules);
    }
  }
  return found;
}

/** Whether it is a hole of the net itself that a via would be too near to. */
export const isOwnHole = (net: string, hit: Pick<ClearanceHit, "kind" | "net">): boolean =>
  hit.kind === "hole" && hit.net === net;

function place(
  found: StitchSpots,
  obstacles: Obstacles,
  net: string,
  spot: Point,
  { size, drill }: ViaSize,
  rules: ClearanceRules,
): void {
  const hits = clearanceHits(obstacles, [{ kind: "via", net, at: spot, size, drill }], rules);
  // Where the net has a via already, nothing else has to give way.
  const hit = hits.find((each) => isOwnHole(net, each)) ?? hits[0];
  if (hit) found.skipped.push(hit);
  else found.spots.push(spot);
}

/** Corners of the outline that are this close, in mm, are one. */
const JOINED = 1e-4;

/**
 * The board's own outline as one polygon, without its cut-outs, or that which a footprint draws in its place; null when
 * it is open, or in pieces.
 */
export function outlinePolygon(board: BoardFile): Point[] | null {
  const { chords } = boardOutline(board, []);
  return chords.length === 0 ? (edgeFootprint(board)?.ring ?? null) : aroundAll(chords);
}

/** The same with the pieces of the edge that connectors' footprints draw where the board's own drawings end. */
export const wholeOutline = (board: BoardFile): Point[] | null =>
  outlinePolygon(board) ?? aroundAll(boardOutline(board).chords);

function aroundAll(chords: readonly Chord[]): Point[] | null {
  const { rings, open } = closedRings(joinLooseEnds(chords));
  const outer =
    open.length === 0 && rings.find((ring) => rings.every((other) => other === ring || isAround(ring, other)));
  return outer ? outer.filter((at, i) => distance(at, outer[(i + 1) % outer.length]!) > JOINED) : null;
}
