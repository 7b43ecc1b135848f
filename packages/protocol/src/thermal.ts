// How hot is too hot, and the colours of heat maps, alike in the hub's images and the web UI's legends.

import { greatest } from "./lists.js";
import { round1 } from "./rounding.js";
import { allOf, bracketed, firstFew, joined } from "./text.js";
import type { ThermalResult } from "./wire/thermal.js";

/** With one decimal. Halves go up: `toFixed` alone makes the 45.65 of a result "45.6". */
export const degrees = (t: number): string => round1(t).toFixed(1);
export const celsius = (t: number): string => `${degrees(t)} °C`;

/** °C, for the board's hottest point and for every part's junction. */
export const THERMAL_LIMITS = { warn: 85, fail: 125 } as const;

/** Why a result is marked. */
export const THERMAL_LIMITS_TEXT = `Warning from ${THERMAL_LIMITS.warn} °C, error from ${THERMAL_LIMITS.fail} °C, on the board or in a part’s junction`;

export type ThermalTone = "ok" | "warn" | "fail";

/** sRGB from cold to hot, evenly spaced. */
export const THERMAL_RAMP: readonly (readonly [red: number, green: number, blue: number])[] = [
  [40, 11, 84],
  [87, 16, 110],
  [136, 34, 106],
  [186, 54, 85],
  [227, 89, 51],
  [249, 140, 10],
  [249, 201, 50],
  [252, 255, 164],
];

/** By the junction where that is known, else by the board under the part. */
export const hottestFirst = <Part extends { max: number; tj: number | null }>(parts: readonly Part[]): Part[] =>
  parts.toSorted((a, b) => (b.tj ?? b.max) - (a.tj ?? a.max));

interface Heated {
  tj: number | null;
  max: number;
}

/** A junction is at least as hot as its pads, whatever its θJB gives. */
export const isBelowPads = ({ tj, max }: Heated): boolean => tj !== null && tj < max;

export const junctionText = (part: Heated): string =>
  part.tj === null ? "—" : isBelowPads(part) ? `> ${celsius(part.max)}` : celsius(part.tj);

/** A junction that comes out cooler than its own pads: the part's θJB was measured on a board with more copper. */
export const isTjTooLow = ({ tj, mean }: { tj: number | null; mean: number }): boolean => tj !== null && tj < mean;

/** Tells the parts whose exposed pads meet their pour by thermal spokes; null where there are none. */
export function spokesText(parts: readonly { ref: string; onSpokes?: true | readonly string[] }[]): string | null {
  const refs = parts.flatMap(({ ref, onSpokes }) =>
    onSpokes ? ref + bracketed(onSpokes !== true && allOf(onSpokes)) : [],
  );
  if (refs.length === 0) return null;
  const pads = `the exposed ${refs.length === 1 ? "pad" : "pads"} of ${firstFew(refs, 8, ", ")}`;
  return `Thermal spokes join ${pads} to the pour, and hold heat back. A pad is joined solidly by its own setting in KiCad (Pad Properties, Pad connection: Solid), or by a zone on the same layer that connects its pads solidly.`;
}

/** Tells the parts whose heat no board will have; null where there are none. */
export function unfittedText(parts: readonly { ref: string; isUnfitted?: boolean }[]): string | null {
  const refs = parts.flatMap(({ ref, isUnfitted }) => (isUnfitted ? ref : []));
  if (refs.length === 0) return null;
  const [are, their] = refs.length === 1 ? ["is", "its"] : ["are", "their"];
  return `${firstFew(refs, 8, ", ")} ${are} not fitted (“do not populate”), but ${their} heat counts here.`;
}

/** Tells how much of the board's heat its sensors read; null where there are none. */
export function sensorsText({ sensors = [], ambient }: Pick<ThermalResult, "sensors" | "ambient">): string | null {
  const texts = sensors.map(({ ref, t, ofAir }) => {
    const above = `${degrees(t - ambient)} K`;
    return ofAir
      ? `${ref} measures the air, and the board under it is at ${celsius(t)}: it reads up to ${above} too much.`
      : `The board under the temperature sensor ${ref} is at ${celsius(t)}, ${above} over the air.`;
  });
  return texts.length > 0 ? texts.join(" ") : null;
}

interface Temperatures<Part> {
  max: { t: number };
  parts: readonly Part[];
  left?: readonly string[];
}

/**
 * Tells a thermal result by its hottest place: the board's (`max.t`) or a part's junction (`tj`). None is good that
 * lacks a part's heat.
 */
export function thermalTone(result: Temperatures<{ ref?: string; tj?: number | null | undefined }>): ThermalTone {
  const tone = toneOf(result.parts.reduce((t, part) => Math.max(t, part.tj ?? t), result.max.t));
  return tone === "ok" && unheatedText(result) ? "warn" : tone;
}

export const toneOf = (t: number): ThermalTone =>
  t >= THERMAL_LIMITS.fail ? "fail" : t >= THERMAL_LIMITS.warn ? "warn" : "ok";

/** The hottest junction, where a result is marked for that and not for its board. */
export function markedJunction<Part extends { ref: string; tj: number | null }>({
  max,
  parts,
}: Temperatures<Part>): { ref: string; tj: number } | null {
  const hottest = greatest(
    parts.flatMap(({ ref, tj }) => (tj === null ? [] : { ref, tj })),
    ({ tj }) => tj,
  );
  return hottest && hottest.tj > max.t && toneOf(hottest.tj) !== toneOf(max.t) ? hottest : null;
}

/** What a result is marked for, in a word. */
export function thermalVerdict(
  result: Temperatures<{ ref: string; tj: number | null }>,
  write: (t: number) => string = celsius,
): string {
  const junction = markedJunction(result);
  const hottest = junction ? `${junction.ref} Tj ${write(junction.tj)}` : `Max ${write(result.max.t)}`;
  return joined([hottest, unheatedText(result)], " · ");
}

/** Square cells over the board, in mm. Cell (ix, iy) has the index iy·nx + ix; row 0 is at `y0`, the board's top. */
export interface ThermalGrid {
  x0: number;
  y0: number;
  cell: number;
  nx: number;
  ny: number;
}

/** A temperature in °C at a cell's centre, on the copper layer of that index. */
export interface ThermalSpot {
  t: number;
  x: number;
  y: number;
  layer: number;
}

export interface ThermalStats {
  /** A cell's edge in mm, and how many cells are on the board. */
  cell: number;
  cells: number;
  unknowns: number;
  /** Of all linear solves together, and how many of these there were. */
  iterations: number;
  outer: number;
  residual: number;
  ms: number;
  /** The heat put in and the heat that leaves, in W, and their difference as a share of the first. */
  balance: { in: number; out: number; error: number };
  /** Each face's convection and its mean radiation, in W/(m²·K). */
  h: { top: number; bottom: number; radTop: number; radBottom: number };
}

// What a model leaves out or takes for granted (`ThermalResult.left`). The event log keeps these lines, so whoever
// rewords one keeps its old wording readable.

const NAMED = 20;

export const COPPER_DRAWINGS = "Copper drawings (logos, antenna shapes)";

export const asFr4 = (materials: readonly string[]): string => `${materials.join(", ")} as FR-4`;

export const offBoard = (refs: readonly string[]): string => `Not on the board: ${refs.join(", ")}`;

export const benchPowerNote = (bench: string, transient: boolean): string =>
  `Power: ${bench}’s ${transient ? "mean over the transient" : "DC operating point"}`;

/** The board takes minutes to warm up: what heats it in a start-up says little of how warm it gets. */
export const unsteady = (bench: string): string =>
  `${bench}’s power differs between the halves of its run (a start-up, a load step, few periods), so its mean may be no steady state: type the parts’ watts, or take a bench that runs at the load to judge`;

/** The design has to stand all values of such a sweep, and the hottest may be another. */
export const unswept = (bench: string, target: string): string =>
  `${bench}’s sweep of ${target} is left out, and the power is that at ${target}’s own value: take a bench that runs at the hottest`;

export function notInBench(bench: string, refs: readonly string[]): string {
  const more = refs.length > NAMED ? ` and ${refs.length - NAMED} more` : "";
  return `Not in ${bench}: ${refs.slice(0, NAMED).join(", ")}${more}`;
}

/** "no power: U3, U5": parts that heat nothing in the result, since its bench had no model of them. */
function unheatedText({ left = [], parts }: Temperatures<{ ref?: string }>): string {
  const [, named = "", more = 0] =
    left.map((text) => /^Not in [^:]+: (.+?)(?: and (\d+) more)?$/.exec(text)).find(Boolean) ?? [];
  // Older results also name the parts whose power was typed.
  const refs = named.split(", ").filter((ref) => ref !== "" && !parts.some((part) => part.ref === ref));
  const count = refs.length + Number(more);
  if (count === 0) return "";
  return count > 3 ? `no power for ${count} parts` : `no power: ${refs.join(", ")}`;
}

export const deliveringPower = (refs: string): string => `Delivering power: ${refs}`;

const SHORT_NOTES: readonly [RegExp, string][] = [
  [/^(.+) as FR-4$/, "FR-4: $1"],
  [/^Not on the board: /, "Off board: "],
  [/^Not in [^:]+: /, "No power: "],
  [/^Delivering power: /, "Sources: "],
  [/^(\S+)’s power differs .+$/, "$1: perhaps no steady state"],
  [/^(\S+)’s sweep of (\S+) is left out.+$/, "$1: not swept over $2"],
];

/** For the screens, which show the bench beside them and no board's drawings as copper. */
export function thermalNotes(left: readonly string[]): { text: string; short: string }[] {
  return left
    .filter((text) => !/^(Copper drawings|Power: )/.test(text))
    .map((text) => {
      const form = SHORT_NOTES.find(([pattern]) => pattern.test(text));
      return { text, short: form ? text.replace(...form) : text };
    });
}
