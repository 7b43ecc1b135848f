// Finds the ends of a connection that are shut in: there the trouble lies, however long its way would be.

import { type Box, boxCorners, grow } from "@gavrovesk/protocol/box";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { type BoardFile, copperLayers } from "../board.js";
import { boxOf } from "../geometry.js";
import { CORRIDORS, type Corridor } from "./search.js";
import type { ConnectionEnd, Plane, RouteStepSpec, SearchResult, StepConnection } from "./types.js";

export interface ShutEnd {
  end: ConnectionEnd;
  /** What lies round it. */
  obstacles: string[];
}

/** An end from which no way leads so far off is shut in, in mm. */
const AWAY = 3;
/** The corridor in which it is looked for reaches farther than that. */
const ROUND = CORRIDORS.slice(1, 2);
/** A search that has looked at so many states has left the pin. */
const LOOK = 10_000;

export function shutEnds(
  board: BoardFile,
  outline: Box | null,
  { net, a, b, width }: StepConnection,
  search: (out: StepConnection, corridors: readonly Corridor[], more: Partial<RouteStepSpec>) => SearchResult,
): ShutEnd[] {
  if (!outline) return [];
  return [a, b ?? []].flat().flatMap((end) => {
    const plane = copperLayers(board.layers.copper).flatMap(
      (layer): Plane =>
        beyond(grow(boxOf([end.at]), AWAY), outline).map((box) => ({ layer, polygon: boxCorners(box) })),
    );
    const out = { net, a: end, length: 0, plane, ...(width !== undefined && { width }) };
    const found = search(out, ROUND, { budget: LOOK, areas: [], returns: [] });
    return found.ok || found.states === 0 || found.states >= LOOK ? [] : { end, obstacles: found.obstacles };
  });
}

/** From the nearest of some ends, in mm. */
export const nearestTo = (ends: readonly ShutEnd[], at: Point): number =>
  Math.min(...ends.map(({ end }) => distance(end.at, at)));

/** What lies outside one box and inside another, in four. */
const beyond = (inner: Box, outer: Box): Box[] =>
  [
    { ...outer, x2: inner.x1 },
    { ...outer, x1: inner.x2 },
    { ...outer, y2: inner.y1 },
    { ...outer, y1: inner.y2 },
  ].filter(({ x1, y1, x2, y2 }) => x1 < x2 && y1 < y2);
