// How the rules' sentences write figures and lists.

import type { Point } from "@gavrovesk/protocol/point";
import { toleranceText } from "@gavrovesk/protocol/text";
import { type Fab, GENERIC } from "../../fab/registry.js";
import type { ClassRow } from "../model.js";

/** Rounded, without trailing zeros; with more decimals where that would read as a limit that it misses: 0.504 of 0.5. */
export function figure(value: number, decimals = 2, ...limits: readonly number[]): string {
  const rounded = Math.round(value * 10 ** decimals) / 10 ** decimals;
  return decimals < 4 && limits.includes(rounded) ? figure(value, decimals + 1, ...limits) : `${rounded}`;
}

export const mm = (length: number, decimals = 2, ...limits: readonly number[]): string =>
  `${figure(length, decimals, ...limits)} mm`;

/** With one decimal, "2.0 mm", and with more where that would read as a limit that it misses: "6.04 mm" of 6 mm. */
export function tenths(length: number, ...limits: readonly number[]): string {
  const decimals = [1, 2, 3].find((count) => !limits.includes(Number(length.toFixed(count)))) ?? 4;
  return `${length.toFixed(decimals)} mm`;
}

export const spot = ([x, y]: Point, decimals = 2): string => `${figure(x, decimals)}, ${figure(y, decimals)}`;

/** How an agent takes off what joins two pads of a net, as REF.PIN. */
export const removing = (net: string, [from, to]: readonly [string, string]): string =>
  `remove_copper {net: "${net}", between: ["${from}", "${to}"]}`;

/** Of a line that has no stretch clear of its pads to give one figure for. */
export const SHORT = "only short pieces by its pads";
export const SHORT_AND_RIGHT = `${SHORT}, all within tolerance`;

export const targetText = ({ ohms, tolerance }: Omit<NonNullable<ClassRow["target"]>, "mode">): string =>
  `target ${ohms} Ω ${toleranceText(tolerance)}`;

/** The first entries, and a mark when there are more. */
export const some = (entries: readonly string[], most: number, between = ", ", more = " …"): string =>
  entries.slice(0, most).join(between) + (entries.length > most ? more : "");

/**
 * What misses a fab's figure, given as the fab's words and as the bare figure: while no fab is chosen, nobody refuses
 * it.
 */
export function againstFab(fab: Fab, found: string, words: string, typical: string) {
  return fab.id === GENERIC
    ? { text: `${found}. No particular fab is chosen; typical is ${typical}.`, severity: "warning" as const }
    : { text: `${found}${words}`, severity: "error" as const };
}

export const NO_BOARD = "No board.";

export const NO_CLASSES =
  "No class table yet, and most rules on tracks and vias wait for one: an agent can adopt Vesk’s proposal.";

/** For a rule that needs both the board and the netlist. */
export const lacking = (board: object | null): string => (board ? "No netlist (kicad-cli)." : NO_BOARD);

/** How a layer gets ground beside its lines. */
export const pourCall = (ground: string, layer: string): string =>
  `pcb_edit zone {net: "${ground}", layers: ["${layer}"], outline: "board", name: "Ground ${layer}"}`;
