// What there is to say of a part's replacement, with the short forms in which the screens show it. The event log keeps
// the sentences, so whoever rewords one keeps its old wording readable.

import { itemName } from "./kicad/libid.js";
import { unescapeNet } from "./kicad/nets.js";
import type { Point } from "./point.js";
import { allOf, firstFew } from "./text.js";

/** The parts that one replacement changed: "R1, R2, R3, R4 +3". */
export const replacedRefs = ({ ref, refs = [ref] }: { ref: string; refs?: readonly string[] }): string =>
  firstFew(refs, 4, ", ");

export const heldWhileSwapping = (files: readonly string[]): string =>
  `KiCad has ${files.join(", ")} open: save and close ${files.length === 1 ? "it" : "them"} before replacing; KiCad overwrites files when it saves.`;

export const tellsHeld = (line: string): boolean => /^KiCad has .+ open: /.test(line);

export const pinsWithoutPad = (footprint: string, pins: readonly string[]): string =>
  `Pins with no pad on ${footprint}: ${pins.join(", ")}.`;

export const padsWithoutPin = (footprint: string, pads: readonly string[]): string =>
  `Pads of ${footprint} with no pin, left unconnected: ${pads.join(", ")}.`;

export const notOnBoard = (ref: string): string =>
  `${ref} is not on the board yet; sync the board to bring it there, or update the PCB from the schematic in KiCad.`;

export const footprintKept = (ref: string, footprint: string, place: string): string =>
  `${ref}: ${footprint} kept at ${place}`;

export const tellsKept = (line: string): boolean => line.includes(" kept at ");

export const footprintsDiffer = (ref: string, onBoard: string, inSchematic: string): string =>
  `${ref} is ${onBoard} on the board and ${inSchematic} in the schematic; part_swap changes a footprint with its pin map.`;

/** Of a part that the schematic gives no footprint. */
export const footprintOnBoard = (ref: string, onBoard: string): string =>
  `${ref}’s symbol names no footprint; the board has ${onBoard}, which every sync keeps.`;

export const footprintChanged = (ref: string, old: string, now: string, place: string): string =>
  `${ref}: ${old} → ${now}, in place at ${place}`;

/** `inTheWay` is what lies at its old place by now. */
export function standsAside(
  ref: string,
  by: number,
  [x, y]: Readonly<Point>,
  locked: boolean,
  inTheWay: readonly string[] = [],
): string {
  const aside = `${ref} now stands ${by} mm beside its old place, as the two footprints have their origins elsewhere`;
  if (inTheWay.length > 0)
    return `${aside}. That, (${x}, ${y}), is no longer free: ${allOf(inTheWay.slice(0, 4))} would lie under it. Clear that before it goes back there.`;
  return `${aside}: ${locked ? "it is locked, so the person unlocks it in KiCad first, and then it can be moved back" : "move it back"}, to (${x}, ${y}).`;
}

export const standsTurned = (ref: string, angle: number, locked: boolean): string =>
  `${ref}'s pads lie where the old ones of their nets did only at ${angle}°. ${locked ? "It is locked, so the person unlocks it in KiCad first. Then turn" : "Turn"} it there and leave its tracks: they fit again.`;

/** Two footprints' names, with their libraries where only these tell them apart. */
export function footprintNames(from: string, to: string): [string, string] {
  const [old, now] = [from, to].map((id) => itemName(id) || "—") as [string, string];
  return old === now && from !== to ? [from, to] : [old, now];
}

export const netRenamed = (from: string, to: string): string => `Net ${from} renamed ${to} (tracks follow)`;

/** The copper's net, and that of the pad that it ends on now. */
const OPEN_END = /\) on [^,]+, (.+?)(?:, now on pad \S* \((.+)\); KiCad moves .*)?$/s;

/** Of the ends of copper that a replacement left open those whose nets still have connections to make. */
export const stillOpen = (ends: readonly string[], openNets: ReadonlySet<string>): string[] =>
  ends.filter((end) => {
    const [, ...nets] = OPEN_END.exec(end) ?? [];
    return nets.some((net) => net && openNets.has(unescapeNet(net)));
  });

/** Where such ends lie, in mm. */
export const endPlaces = (ends: readonly string[]): Point[] =>
  ends.flatMap((end): Point[] => {
    const found = / at \(?(-?[\d.]+), (-?[\d.]+)/.exec(end);
    return found ? [[Number(found[1]), Number(found[2])]] : [];
  });

const SHORT_FORMS: readonly [RegExp, string][] = [
  [/^KiCad has (.+?) open: .*$/s, "Open in KiCad: $1"],
  [/^Pins with no pad on .+?: (.+)\.$/, "No pad: $1"],
  [/^Pads of .+ with no pin, left unconnected: (.+)\.$/, "Unconnected pads: $1"],
  [
    /^(\S+) is not on the board yet; .*update the PCB from the schematic in KiCad\.$/,
    "$1 not on board · Update PCB in KiCad",
  ],
  [/^(\S+: .+?)(?:, in place at | kept at ).*$/, "$1"],
  [/^(Net .+ renamed .+) \(tracks follow\)$/, "$1"],
  [/^((?:Track end|Via) at .+); KiCad moves copper .*$/, "$1"],
];

export function shortSwapMessage(message: string): string {
  const form = SHORT_FORMS.find(([pattern]) => pattern.test(message));
  return form ? message.replace(...form) : message;
}
