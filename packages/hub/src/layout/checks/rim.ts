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

/** Of what is nearer than `within` mm; null where nothing is. Pads that are made to reach the edge do not count. */
export function nearestToEdge(board: BoardFile, within: number): AtRim | null {
  const fills = zones(board).flatMap(({ keepout, net, fills }) =>
    keepout ? [] : [...fills].flatMap(([layer, all]) => all.map((polygon) => ({ net, layer, polygon }))),
  );
  const near = outlineOf(board).chords.flatMap(({ a, b }) => {
    const reach = grow(boxOf([a, b]), within);
    const items = obstacles(board)
      .near(reach, null)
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
    const pours = fills.flatMap(({ net, layer, polygon }) => {
      let nearest: AtRim | undefined;
      someEdge(polygon, reach, (p, q) => {
        const gap = segmentSegment(a, b, p, q);
        if (gap < (nearest?.gap ?? within)) nearest = { what: `${net || "A"}'s pour on ${layer}`, gap, at: p };
        return false;
      });
      return nearest ?? [];
    });
    return [...items, ...pours].filter(({ gap }) => gap < within - 1e-6);
  });
  return greatest(near, ({ gap }) => -gap) ?? null;
}

/** Whether a part is nothing but contacts, as the edge that goes into a socket. */
export const isFinger = (part: FootprintInfo | undefined): boolean =>
  part !== undefined && part.pads.length > 0 && part.pads.every(({ type }) => type === "connect");
