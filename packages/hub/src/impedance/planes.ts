// The planes that a track sees: the filled zones of each copper layer that may be its reference, the ground beside it, and
// how far apart the layers lie.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { boxHolds, fillHolds, rayToEdge, someEdge } from "@gavrovesk/kicad/spatial";
import { zones } from "@gavrovesk/kicad/zones";
import { type Box, boxesMeet } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import type { CalcLayer } from "@gavrovesk/protocol/stackup";
import { isReference } from "../layout/checks/routing/planes.js";
import { GROUND } from "../layout/classify/names.js";

/** Between two layers of a board whose stackup does not say, in mm. */
const USUAL_HEIGHT = 0.2;

/** A sheet's own ground beside a track is left out of its impedance. */
const isBoardGround = (net: string) => GROUND.test(net.replace(/^\//, ""));

interface Fill {
  net: string;
  polygon: Point[];
  box: Box;
}

export class Planes {
  readonly #fills = new Map<string, Fill[]>();

  constructor(board: BoardFile) {
    for (const { net, keepout, teardrop, fills } of zones(board)) {
      if (keepout || teardrop || !net) continue;
      for (const [layer, polygons] of fills) {
        if (!isReference(board, net, layer)) continue;
        const own = polygons.map((polygon) => ({ net, polygon, box: boxOf(polygon) }));
        this.#fills.set(layer, [...this.#on(layer), ...own]);
      }
    }
  }

  covers(layer: string, points: readonly Point[]): boolean {
    return points.every((point) => this.#at(layer, point));
  }

  /** The net whose plane lies there. */
  netAt(layer: string, point: Point): string | null {
    return this.#at(layer, point)?.net ?? null;
  }

  /** How far along the unit direction the first edge of ground lies; infinity when none does within the reach. */
  ray(layer: string, from: Point, u: Point, reach: number): number {
    const span = boxOf([from, [from[0] + u[0] * reach, from[1] + u[1] * reach]]);
    let nearest = Infinity;
    const cross = (a: Point, b: Point) => {
      nearest = Math.min(nearest, rayToEdge(from, u, reach, a, b));
      return false;
    };
    for (const { net, polygon, box } of this.#on(layer))
      if (isBoardGround(net) && boxesMeet(box, span)) someEdge(polygon, span, cross);
    return nearest;
  }

  #at(layer: string, point: Point) {
    return this.#on(layer).find(({ polygon, box }) => boxHolds(box, point) && fillHolds(polygon, point));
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
