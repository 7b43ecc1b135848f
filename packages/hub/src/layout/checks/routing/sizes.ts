// How thick a board and its copper are, how well that conducts, and how wide its tracks are to be for
// what they carry. Lengths are mm.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { USUAL_THICKNESS } from "../../../fab/stackups.js";
import { leastWidth, OUNCE } from "../../ipc.js";
import type { ClassRow } from "../../model.js";
import { boardStack } from "../../stack.js";
import type { Routed } from "./nets.js";

/** From so much on, in A, it is told how a current finds its way, or that nobody knows. */
export const STRONG = 1;
/** Of copper at 20 °C, in Ω·mm. */
export const RESISTIVITY = 1.72e-5;
/** The same copper's, in W/(K·mm). */
const CONDUCTIVITY = 0.385;
/** What share of its voltage a supply may lose on one way. */
export const MOST_LOST = 0.01;

const isOuter = (layer: string) => layer === "F.Cu" || layer === "B.Cu";

/** How wide the tracks of a class are at least for what they carry, by the rise that they may have. */
export function widthsFor(routed: Routed, { kind }: Pick<ClassRow, "kind">) {
  const thickness = thicknessOn(routed);
  return (layer: string, amps: number, rise: number) =>
    leastWidth(kind, amps, rise, isOuter(layer) ? "outer" : "inner", thickness(layer) / OUNCE);
}

export function thicknessOn({ board, layers }: Pick<Routed, "board" | "layers">) {
  const plies = boardStack(board).plies.filter(({ type }) => type === "copper");
  return (layer: string): number => plies[layers.indexOf(layer)]?.thickness || (isOuter(layer) ? OUNCE : OUNCE / 2);
}

export const heightOf = (board: BoardFile): number => boardStack(board).thickness ?? USUAL_THICKNESS;

/**
 * How long a neck may be, in mm, and warm by no more than `rise` if all its heat leaves by its ends; `density` is what
 * flows there, in A for each mm across.
 */
export const coolLength = (density: number, thickness: number, rise: number): number =>
  (Math.sqrt((8 * CONDUCTIVITY * rise) / RESISTIVITY) * thickness) / density;
