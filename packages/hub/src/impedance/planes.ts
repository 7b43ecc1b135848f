// The planes that a track sees: the filled zones of each copper layer that may be its reference, the ground beside it,
// and how far apart the layers lie.

import { type BoardFile, shapeDistance } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { obstacles } from "@gavrovesk/kicad/route";
import { isUnpoured } from "@gavrovesk/kicad/zones";
import { grow } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import type { Point } from "@gavrovesk/protocol/point";
import type { CalcLayer } from "@gavrovesk/protocol/stackup";
import { antennaRoomAt } from "../layout/checks/routing/antennas.js";
import { type Plane, planeGap, planesOf, referencesOf } from "../layout/checks/routing/planes.js";

/** Between two layers of a board whose stackup does not say, in mm. */
const USUAL_HEIGHT = 0.2;

export interface Planes {
  /** Each layer's planes that may be a track's reference. */
  references(layer: string): Plane | null;
  /** The ground beside a track. */
  grounds(layer: string): Plane | null;
  /**
   * Whose tracks keep a layer's plane off a place: other nets' than a line's, or only its own. Null for the holes that
   * the plane has for the line's pads and vias, and for a void that no track makes.
   */
  cutBy(layer: string, at: Point, line: readonly string[]): "others" | "own" | null;
  /** The antenna at the line's end that wants none of a layer's planes at a place, if it has its own room there. */
  antennaAt(layer: string, at: Point, line: readonly string[]): string | undefined;
}

export function planesRound(board: BoardFile): Planes {
  const references = referencesOf(board);
  return {
    references,
    grounds: planesOf(board, isGround),
    cutBy(layer, at, line) {
      const plane = references(layer);
      if (!plane || plane.holds(at)) return null;
      const gap = planeGap(board);
      const near = obstacles(board)
        .near(grow(boxOf([at]), gap), layer)
        .filter(({ shape }) => shapeDistance(shape, at) <= gap);
      const isOwn = (net: string | null) => net !== null && line.includes(net);
      const tracks = near.filter(({ kind, net }) => kind === "track" && !isGround(net ?? ""));
      const isHole = near.some(({ kind, net }) => (kind === "pad" || kind === "via") && isOwn(net));
      if (tracks.length === 0 || isHole || isUnpoured(board, layer, at)) return null;
      return tracks.every(({ net }) => isOwn(net)) ? "own" : "others";
    },
    antennaAt: (layer, at, line) => antennaRoomAt(board, layer, at, line),
  };
}

/** The dielectric between two copper layers, given by their places from the top. */
export function heightBetween(layers: readonly CalcLayer[] | null, first: number, second: number): number {
  const coppers = (layers ?? []).flatMap(({ kind }, i) => (kind === "copper" ? [i] : []));
  const [from, to] = [coppers[Math.min(first, second)], coppers[Math.max(first, second)]];
  if (!layers || from === undefined || to === undefined) return USUAL_HEIGHT;
  return layers.slice(from, to).reduce((sum, { kind, thickness }) => (kind === "copper" ? sum : sum + thickness), 0);
}
