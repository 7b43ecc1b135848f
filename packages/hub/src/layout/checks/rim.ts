// The copper that lies nearest to the board's edge.

import { type BoardFile, type FootprintInfo, segmentDistance } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { obstacles, segmentSegment, segmentShape } from "@gavrovesk/kicad/route";
import { someEdge } from "@gavrovesk/kicad/spatial";
import { zones } from "@gavrovesk/kicad/zones";
import { grow } from "@gavrovesk/protocol/box";
import { greatest } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { ON_OUTLINE, outlineOf, partsOf } from "./survey.js";

export interface AtRim {
  what: string;
  gap: number;
  at: Point;
}

type Chord = ReturnType<typeof outlineOf>["chords"][number];

/** Of what is nearer than `within` mm; null where nothing is. Pads that are made to reach the edge do not count. */
export function nearestToEdge(board: BoardFile, within: number): AtRim | null {
  const items = ({ a, b }: Chord) =>
    obstacles(board)
      .near(grow(boxOf([a, b]), within), null)
      .filter(({ kind, unplated }) => (kind === "pad" && !unplated) || kind === "track" || kind === "via")
      .filter(
        ({ kind, ref, at }) =>
          kind !== "pad" || !(segmentDistance(at, a, b) <= ON_OUTLINE || isFinger(partsOf(board).get(ref ?? ""))),
      )
      .map(({ kind, net, label, shape, at }) => ({
        what: kind === "pad" ? label : `${net || "A"}'s ${kind}`,
        gap: segmentShape(a, b, shape),
        at,
      }));
  const found = outlineOf(board)
    .chords.flatMap(items)
    .filter(({ gap }) => gap < within - 1e-6);
  return nearestOf([...found, nearestPour(board, within) ?? []].flat());
}

/** The same of filled zones alone, to the edge or to some lines of it. */
export function nearestPour(
  board: BoardFile,
  within: number,
  edge: readonly Pick<Chord, "a" | "b">[] = outlineOf(board).chords,
): AtRim | null {
  const fills = zones(board).flatMap(({ keepout, net, fills }) =>
    keepout ? [] : [...fills].flatMap(([layer, all]) => all.map((polygon) => ({ net, layer, polygon }))),
  );
  const near = edge.flatMap(({ a, b }) =>
    fills.flatMap(({ net, layer, polygon }) => {
      let nearest: AtRim | undefined;
      someEdge(polygon, grow(boxOf([a, b]), within), (p, q) => {
        const gap = segmentSegment(a, b, p, q);
        if (gap < (nearest?.gap ?? within - 1e-6)) nearest = { what: `${net || "A"}'s pour on ${layer}`, gap, at: p };
        return false;
      });
      return nearest ?? [];
    }),
  );
  return nearestOf(near);
}

const nearestOf = (found: readonly AtRim[]): AtRim | null => greatest(found, ({ gap }) => -gap) ?? null;

/** Whether a part is nothing but contacts, as the edge that goes into a socket. */
export const isFinger = (part: FootprintInfo | undefined): boolean =>
  part !== undefined && part.pads.length > 0 && part.pads.every(({ type }) => type === "connect");
