// The planes that a track sees: the filled zones of each copper layer that may be its reference, the ground beside it, and
// how far apart the layers lie.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { CalcLayer } from "@gavrovesk/protocol/stackup";
import { type Plane, planesOf, referencesOf } from "../layout/checks/routing/planes.js";
import { GROUND } from "../layout/classify/names.js";

/** Between two layers of a board whose stackup does not say, in mm. */
const USUAL_HEIGHT = 0.2;

export interface Planes {
  /** Each layer's planes that may be a track's reference. */
  references(layer: string): Plane | null;
  /** The ground that counts beside a track: a sheet's own is left out of its impedance. */
  grounds(layer: string): Plane | null;
}

export const planesRound = (board: BoardFile): Planes => ({
  references: referencesOf(board),
  grounds: planesOf(board, (net) => GROUND.test(net.replace(/^\//, ""))),
});

/** The dielectric between two copper layers, given by their places from the top. */
export function heightBetween(layers: readonly CalcLayer[] | null, first: number, second: number): number {
  const coppers = (layers ?? []).flatMap(({ kind }, i) => (kind === "copper" ? [i] : []));
  const [from, to] = [coppers[Math.min(first, second)], coppers[Math.max(first, second)]];
  if (!layers || from === undefined || to === undefined) return USUAL_HEIGHT;
  return layers.slice(from, to).reduce((sum, { kind, thickness }) => (kind === "copper" ? sum : sum + thickness), 0);
}
