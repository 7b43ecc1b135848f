// Rules of simulation setups that the hub and the web UI apply alike: which parts a circuit bench covers, whether it
// can run, and how RF results are graded.

import { sheetLabel } from "./kicad/sheets.js";
import type { BenchFields } from "./sim/document.js";
import type { ModelHealth } from "./wire/sim.js";

/** Why a run leaves a part out (`Exclusion.why`). The event log keeps them. */
export const NO_MODEL = "no model";
export const NOT_SIMULATED = "excluded from simulation in the schematic";
export const NOT_POPULATED = "do not populate";

/** Files that may hold SPICE models, by the names that makers give them. */
export const SPICE_FILE = /\.(?:lib|mod|mdl|sub|subckt|cir|ckt|inc|spi?|spice|ibs)$/i;

/**
 * A bench's scope: sheet files, with or without their folder and ending, and references. Both
 * empty means the whole design.
 */
export interface BenchScope {
  sheets: readonly string[];
  parts: readonly string[];
}

const withoutEnding = (sheet: string): string => sheet.replace(/\.kicad_sch$/, "");

export function inBenchScope(bench: { scope: BenchScope }, ref: string, sheet?: string): boolean {
  const { sheets, parts } = bench.scope;
  if (sheets.length === 0 && parts.length === 0) return true;
  if (parts.includes(ref)) return true;
  if (!sheet) return false;
  const names = [withoutEnding(sheet), sheetLabel(sheet)];
  return sheets.some((scoped) => names.includes(withoutEnding(scoped)));
}

/** A transient from initial conditions needs no source. */
export const hasSource = ({ elements, analysis }: Pick<BenchFields, "elements" | "analysis">): boolean =>
  elements.some(({ kind }) => kind === "V" || kind === "I") || (analysis.kind === "tran" && analysis.uic === true);

/** Until the models are known, it may. */
export function benchCanRun(
  bench: Pick<BenchFields, "elements" | "analysis" | "scope" | "exclude">,
  health: ModelHealth | null,
): boolean {
  if (hasSource(bench) || !health) return true;
  return health.rows.some(
    ({ kind, ref, sheet }) =>
      kind === "source" && !bench.exclude.includes(ref) && inBenchScope(bench, ref, sheet ?? undefined),
  );
}

/**
 * Bounds, in mm and inclusive, of how much board round a feed goes into its model, and how far round an
 * antenna copper is drawn in detail.
 */
export const RF_MARGIN = {
  feed: { min: 0.5, max: 5 },
  antenna: { min: 1, max: 200 },
} as const;

/** A part, by as much as tells an antenna. */
export interface Placed {
  ref: string;
  value?: string | null;
  footprint?: string | null;
}

/** A socket's value often says what is plugged in. */
export const isAntennaPart = ({ ref, value, footprint }: Placed): boolean =>
  !/^Connector/.test(footprint ?? "") && (/^(AE|ANT|E)\d/i.test(ref) || /antenna/i.test(`${footprint} ${value}`));

/**
 * The references of parts that are something else: resistors, diodes, transistors, connectors, switches, crystals,
 * holes …
 */
const OTHER_PART = /^(?:R[NTV]?|C|L|FB|D|LED|Q|F|K|SW?|J|P|CN|CON|X|Y|BT|TP|H|MH|FID)\d/i;

/** Whether an antenna's analysis can be of a part: an antenna may have any name, but no other part's. */
export const mayBeAntenna = (part: Placed): boolean => isAntennaPart(part) || !OTHER_PART.test(part.ref);

export const noAntennaText = (ref: string): string =>
  `${ref} is no antenna: name the antenna’s own part, or the net of its tracks.`;

export type RfStatus = "ok" | "note" | "warning";

/** Grades the worst S11 (dB) over a feed's bands. */
export const feedStatus = (s11: number): RfStatus => grade(s11, -15, -10);

/** Grades the worst S11 (dB) over an antenna's band, bare or behind its matching network. */
export const antennaStatus = (s11: number): RfStatus => grade(s11, -10, -6);

/**
 * How far a board's resonance may lie from its model's, on which two solvers agree within 1%. A printed antenna on 18
 * mm of width went up by 2.4% with an εr 10% lower, and by 5 to 7% with the metal of a plug behind its 44 mm of ground.
 * Another one, known for 2.44 GHz, reads 2.25 GHz on 45 mm of ground and 2.42 GHz on 64 mm, by both solvers.
 */
export const BOARD_SPREAD = 0.05;
export const BOARD_SPREAD_WHY =
  "A laminate’s εr is known to some 10%, and a plug, a cable or a battery that lengthens a small board’s ground can move it further, by 7% in one case. What an antenna’s datasheet says holds for its maker’s own board. Measure a first board before more are made.";

/** By how much the usual RF capacitors and inductors differ from their value: a share of it, and at least so much. */
export const PART_SPREAD = { share: 0.05, C: 0.1e-12, L: 0.1e-9 } as const;
export const PART_SPREAD_WHY = "with parts that are 5% off, or 0.1 pF and 0.1 nH where that is more";

/**
 * What decides between matching networks besides the power that is sure to arrive, in dB: no further part is worth
 * fitting for less than `part`, and no change of a part's kind for less than `swap`. Values that can be written at
 * once may bring `atHand` less than parts of another kind. What is fitted stays unless others bring `change` more, or
 * meet the band where it doesn't.
 */
export const MATCH_RANK = { part: 0.1, swap: 0.05, atHand: 0.5, change: 0.2 } as const;
export const MATCH_RANK_WHY = `Ranked by the least power that reaches the antenna ${PART_SPREAD_WHY}; a further part must bring 0.1 dB more, and one of another kind 0.05 dB. Networks that only need other values come first where they meet −10 dB and bring at most 0.5 dB less. The fitted parts come first unless others bring 0.2 dB more, or meet −10 dB where these don’t.`;

/** Of an antenna that a library's footprint draws in copper. */
export const PRINTED_ANTENNA = {
  text: "Its shape was drawn for its maker’s own board: another size, ground or thickness can move its resonance by over 10%, and a footprint’s shape can’t be tuned here. Keep places for a matching network (shunt, series, shunt) at its feed, draw the track that joins them to it, and solve both before you lay out the board round them. An arm drawn in tracks can be tuned.",
  call: "em_run and em_match to solve it (em_tune for an arm in tracks)",
};

// A result that is not a number is no good result.
const grade = (s11: number, ok: number, note: number): RfStatus =>
  s11 <= ok ? "ok" : s11 <= note ? "note" : "warning";
