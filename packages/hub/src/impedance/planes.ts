// The ground that a track sees: the filled ground zones of each copper layer, and how far apart the layers lie.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { boxHolds, fillHolds, rayToEdge, someEdge } from "@gavrovesk/kicad/spatial";
import { zones } from "@gavrovesk/kicad/zones";
import { type Box, boxesMeet } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import type { CalcLayer } from "@gavrovesk/protocol/stackup";
import { GROUND } from "../layout/classify/names.js";

/** Between two layers of a board whose stackup does not say, in mm. */
const USUAL_HEIGHT = 0.2;

export class GroundPlanes {
  readonly #fills = new Map<string, { polygon: Point[]; box: Box }[]>();

  constructor(board: BoardFile) {
    for (const { net, keepout, teardrop, fills } of zones(board)) {
      if (keepout || teardrop || !net || !GROUND.test(net.replace(/^\//, ""))) continue;
      for (const [layer, polygons] of fills)
        this.#fills.set(layer, [...this.#on(layer), ...polygons.map((polygon) => ({ polygon, box: boxOf(polygon) }))]);
    }
  }

  covers(layer: string, points: readonly Point[]): boolean {
    const fills = this.#on(layer);
    return points.every((point) => fills.some(({ polygon, box }) => boxHolds(box, point) && fillHolds(polygon, point)));
  }

  /** How far along the unit direction the first edge of ground lies; infinity when none does within the reach. */
  ray(layer: string, from: Point, u: Point, reach: number): number {
    const span = boxOf([from, [from[0] + u[0] * reach, from[1] + u[1] * reach]]);
    let nearest = Infinity;
    const cross = (a: Point, b: Point) => {
      nearest = Math.min(nearest, rayToEdge(from, u, reach, a, b));
      return false;
    };
    for (const { polygon, box } of this.#on(layer)) if (boxesMeet(box, span)) someEdge(polygon, span, cross);
    return nearest;
  }

  #on(layer: string) {
    return this.#fills.get(layer) ?? [];
  }
}

/** The dielectric between two copper layers, given by their places from the top. */
export function heightBetween(layers: readonly CalcLayer[] | null, first: number, second: number): number {
  const coppers = (layers ?? []).flatMap(({ kind }, i) => (kind === "copper" ? [i] : []));
  const [from, to] = [coppers[Math.min(first, second)], coppers[Math.max(first, second)]];
  if (!layers || from === undefined || to === undefined) return USUAL_HEIGHT;
  return layers.slice(from, to).reduce((sum, { kind, thickness }) => (kind === "copper" ? sum : sum + thickness), 0);
}
