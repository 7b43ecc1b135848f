// Reads an antenna's S11. Between two points its real and imaginary parts are taken as linear, since its level is not.

import { rounded } from "@gavrovesk/protocol/rounding";
import { percent } from "@gavrovesk/protocol/text";
import type {
  AntennaResult,
  BandResult,
  Bandwidth,
  ComplexPair,
  EmResponse,
  FarField,
  FrequencySpan,
  NamedBand,
  Resonance,
} from "@gavrovesk/protocol/wire/em";
import type { SweepResult } from "../job.js";
import { bandName, level, mhz } from "../numbers.js";
import { antennaAnswer, around, inBand, meshPair, mismatchOf } from "../response.js";

/** Two meshes agree when their resonances lie within this share of each other. */
export const CONVERGED = 0.005;
/** Or when their reflections differ by no more than this, wherever in the sweep: it reads −10 dB to about ±1.5 dB. */
const SAME_CURVE = 0.05;

export function s11Of(result: SweepResult): EmResponse {
  const { curve, points } = antennaAnswer(result);
  return curve ?? points;
}

export const s11Pair = (fine: SweepResult, coarse: SweepResult) => meshPair(antennaAnswer(fine), antennaAnswer(coarse));

export function s11At({ f, s11 }: EmResponse, at: number): ComplexPair {
  const { a, b, t } = around(f, s11, at);
  return [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t];
}

export function zOf([a, b]: ComplexPair, ohms: number): { r: number; x: number } {
  const d = (1 - a) ** 2 + b ** 2 || 1e-12;
  return { r: (ohms * (1 - a * a - b * b)) / d, x: (ohms * 2 * b) / d };
}

export function impedanceAt(response: EmResponse, f: number, ohms: number) {
  const { r, x } = zOf(s11At(response, f), ohms);
  return { f, r: rounded(r, 1), x: rounded(x, 1) };
}

/** In shares of what it takes. Only the board's dielectric has a loss in the model. */
const RADIATES = 0.01;

/** Why a solve is of no antenna, whatever its S11 is; null where it may be one. */
export function strangeness({ r }: { r: number }, farfield: Pick<FarField, "efficiency"> | null): string | null {
  if (r <= 0) return "No antenna has a resistance of 0 Ω or less";
  const radiates = farfield?.efficiency?.radiation ?? 1;
  return radiates < RADIATES ? `No antenna radiates only ${percent(radiates)} of the power that it takes` : null;
}

/**
 * Where the reactance passes zero, which need not be where S11 is lowest; `i` is that point. `isOpen`: an arm that
 * nothing joins to ground resonates only where its reactance rises.
 */
export function resonanceOf(response: EmResponse, isOpen = false): Resonance & { i: number } {
  const { f, s11 } = response;
  const powers = s11.map(([re, im]) => re * re + im * im);
  const i = powers.indexOf(Math.min(...powers));
  const lowest = rounded(level(s11[i]!), 2);
  const edge = i === 0 || i === f.length - 1;
  const at = edge ? f[i]! : lowestAt(f, powers, i);
  const isMatched = lowest <= MATCHED;
  const resonates = (zero: Zero) =>
    zero.rises
      ? isOpen || !isMatched || isWithin(response, at, zero)
      : !isOpen && lowest <= TAPPED && isWithin(response, at, zero);
  const own = zerosOf(response)
    .sort((a, b) => Math.abs(a.f - at) - Math.abs(b.f - at))
    .find(resonates);
  if (own) return { f: own.f, s11: rounded(level(s11At(response, own.f)), 2), edge: false, i };
  if (isOpen && !isMatched) return { ...beyondSweep(response), i };
  return { f: at, s11: lowest, edge, reactive: true, i };
}

const MATCHED = -10;
/** What S11 is at most where a tapped arm, as an inverted F is, resonates: there its reactance falls through zero. */
const TAPPED = -6;

interface Zero {
  f: number;
  rises: boolean;
}

/**
 * Whether the reactance is no larger than the resistance from `at` to its zero: a resonance has its half-power band
 * there. A good match may lie elsewhere, and S11 has a lowest point beside an antiresonance, too, where the reactance
 * falls through zero at hundreds of ohms.
 */
function isWithin(response: EmResponse, at: number, { f }: Zero): boolean {
  return inBand(response, { start: Math.min(at, f), stop: Math.max(at, f) }).every((each) => {
    const [re, im] = s11At(response, each);
    return 2 * Math.abs(im) <= 1 - re * re - im * im;
  });
}

/** Where the reactance passes zero. */
const zerosOf = ({ f, s11 }: EmResponse): Zero[] =>
  s11.slice(1).flatMap(([, after], k) => {
    const before = s11[k]![1];
    if (before < 0 === after < 0) return [];
    return { f: Math.round(f[k]! + ((f[k + 1]! - f[k]!) * before) / (before - after)), rises: before < 0 };
  });

/**
 * An open arm is capacitive up to its resonance and inductive beyond, until its resistance is highest and begins to
 * fall. A sweep without the resonance still tells on which side it lies.
 */
function beyondSweep({ f, s11 }: EmResponse): Resonance {
  const [first, last] = [zOf(s11[0]!, 1), zOf(s11.at(-1)!, 1)];
  const k = first.x > 0 || last.r < first.r ? 0 : f.length - 1;
  return { f: f[k]!, s11: rounded(level(s11[k]!), 2), edge: true };
}

/**
 * Where the parabola through a dip's lowest point and its two neighbours is lowest. Solved points lie up to 100 MHz
 * apart, and by the nearest one alone every mesh and every arm would resonate alike.
 */
function lowestAt(f: readonly number[], powers: readonly number[], i: number): number {
  const [a, b, c] = [f[i - 1]!, f[i]!, f[i + 1]!];
  const [falls, rises] = [(powers[i]! - powers[i - 1]!) / (b - a), (powers[i + 1]! - powers[i]!) / (c - b)];
  return Math.round((a + b) / 2 - (falls * (c - a)) / (2 * (rises - falls)));
}

/** Round the point `i`; null when even that is above the limit. */
export function bandwidthOf({ f, s11 }: EmResponse, i: number, limit = -10): Bandwidth | null {
  const levels = s11.map(level);
  if (levels[i]! > limit) return null;
  let open = false;
  const edge = (step: 1 | -1) => {
    let j = i;
    while (levels[j + step]! <= limit) j += step;
    const k = j + step;
    if (k in f) return f[j]! + ((limit - levels[j]!) / (levels[k]! - levels[j]!)) * (f[k]! - f[j]!);
    open = true;
    return f[j]!;
  };
  return { start: edge(-1), stop: edge(1), open };
}

export function bandOf(response: EmResponse, band: NamedBand): BandResult {
  const s11 = Math.max(...inBand(response, band).map((f) => level(s11At(response, f))));
  return { name: bandName(band), start: band.start, stop: band.stop, s11: rounded(s11, 2), mismatch: mismatchOf(s11) };
}

/**
 * The meshes agree where their curves do, or where their resonances lie close: a narrow one moves the curve by much.
 */
export function antennaConvergence(
  fine: EmResponse,
  coarse: EmResponse,
  band: FrequencySpan,
  isOpen = false,
): NonNullable<AntennaResult["convergence"]> {
  const apart = inBand(fine, band).map((f) => Math.abs(level(s11At(fine, f)) - level(s11At(coarse, f))));
  const both = [fine, coarse].map((response) => resonanceOf(response, isOpen));
  const tolerance = Math.round(CONVERGED * both[0]!.f);
  // Beyond the sweep's end, or where S11 is only lowest, there is nothing to compare.
  const isTold = both.every(({ edge, reactive }) => !edge && !reactive);
  const shift = isTold ? Math.round(Math.abs(both[0]!.f - both[1]!.f)) : null;
  const moved = fine.f.map((f, i) => {
    const [[a, b], [c, d]] = [fine.s11[i]!, s11At(coarse, f)];
    return Math.hypot(a - c, b - d);
  });
  const converged = Math.max(...moved) <= SAME_CURVE || (shift !== null && shift <= tolerance);
  return { shift, s11: rounded(Math.max(...apart), 2), converged, tolerance };
}

/** How far two meshes that don't agree are apart. */
export function apartText({ shift, s11, tolerance }: NonNullable<AntennaResult["convergence"]>): string {
  return shift === null
    ? `S11 differs by up to ${s11} dB in the band between the meshes: not converged.`
    : `The resonance moves ${mhz(shift)} between the meshes (over ${CONVERGED * 100}%, ${mhz(tolerance)}): not converged; read it to about ±${mhz(shift)}.`;
}
