// Finds the width or gap at which a line has a target impedance: secant steps on the value's logarithm, and bisection
// once the target is bracketed. Every evaluation may be a field solve, so they are counted and none is made twice.

import type { LineDimension, SynthesisResult } from "@gavrovesk/protocol/impedance";
import { clamp } from "@gavrovesk/protocol/order";
import type { LineSection } from "./line.js";
import { mmText } from "./validity.js";

/** The sign of the impedance's change as the dimension grows. */
export const DIRECTION: Record<LineDimension, 1 | -1> = { w: -1, s: 1, g: 1 };

/** The step in ln(value) over which the first slope is taken. */
const SLOPE_STEP = 0.02;
/** A bracket this narrow in ln(value) holds a jump, not a root. */
const COLLAPSED = 1e-9;

export type ImpedanceOf = (line: LineSection) => number;

export interface SynthesisOptions {
  min: number;
  max: number;
  seed: number;
  /** In Ω. */
  tol?: number;
  maxEvaluations?: number;
  /** Where `min` came from; said when the search ends there. */
  minNote?: string | undefined;
  /** A cheaper impedance, to aim the first step by. */
  slope?: ImpedanceOf;
}

/** u is ln(value), and f the impedance there less the target. */
interface Trial {
  u: number;
  f: number;
}

export function synthesise(
  line: LineSection,
  key: LineDimension,
  target: number,
  z: ImpedanceOf,
  { min, max, seed, tol = 0.01, maxEvaluations = 16, minNote, slope }: SynthesisOptions,
): SynthesisResult {
  const dir = DIRECTION[key];
  const lo = Math.log(min);
  const hi = Math.log(max);
  const valueAt = (u: number) => (u === lo ? min : u === hi ? max : Math.exp(u));
  const trials = new Map<number, Trial>();
  const tryAt = (u: number): Trial => {
    if (!trials.has(u)) trials.set(u, { u, f: z(withValue(line, key, valueAt(u))) - target });
    return trials.get(u)!;
  };
  const done = ({ u, f }: Trial): SynthesisResult => {
    const found = { for: key, target, value: valueAt(u), z: f + target };
    return { ...found, reachable: true, reason: null, evaluations: trials.size };
  };
  const unreachable = (trial: Trial): SynthesisResult => {
    const end = done(trial);
    const reason = trial.u === lo ? limitReason(key, "min", min, end.z, minNote) : limitReason(key, "max", max, end.z);
    return { ...end, reachable: false, reason };
  };

  let last = tryAt(clamp(Math.log(seed), lo, hi));
  if (!Number.isFinite(last.f)) {
    throw new Error(`The model gives no impedance at ${key} = ${mmText(valueAt(last.u))}, where the search starts.`);
  }
  if (Math.abs(last.f) <= tol) return done(last);
  const aimed = slope && slopeAt(line, key, valueAt(last.u), slope);
  let u = clamp(last.u - last.f / (aimed ?? dir * Math.max(1, 0.5 * Math.abs(target))), lo, hi);
  if (u === last.u) return unreachable(last);

  let tooSmall: Trial | undefined;
  let tooLarge: Trial | undefined;
  // A pass that comes back to a value costs no evaluation, so the passes have a limit of their own.
  for (let pass = 0; trials.size < maxEvaluations && pass < 2 * maxEvaluations; pass++) {
    const trial = tryAt(u);
    // The closed forms have no value far outside their range, as for a track much narrower than it is thick.
    if (!Number.isFinite(trial.f)) return done(best([...trials.values()])!);
    if (Math.abs(trial.f) <= tol) return done(trial);
    for (const point of [last, trial]) {
      if (dir * point.f < 0 && (!tooSmall || point.u > tooSmall.u)) tooSmall = point;
      if (dir * point.f > 0 && (!tooLarge || point.u < tooLarge.u)) tooLarge = point;
    }
    if ((u === lo && dir * trial.f > 0) || (u === hi && dir * trial.f < 0)) return unreachable(trial);

    const secant = trial.f === last.f ? u + (u - last.u) : u - (trial.f * (u - last.u)) / (trial.f - last.f);
    if (!tooSmall || !tooLarge) u = clamp(secant, lo, hi);
    else if (tooLarge.u - tooSmall.u < COLLAPSED) return done(trial);
    else u = secant > tooSmall.u && secant < tooLarge.u ? secant : (tooSmall.u + tooLarge.u) / 2;
    last = trial;
  }
  return done(best([tooSmall, tooLarge]) ?? last);
}

export const withValue = (line: LineSection, key: LineDimension, value: number): LineSection => ({
  ...line,
  [key]: value,
});

export function limitReason(key: LineDimension, end: "min" | "max", value: number, z: number, note?: string): string {
  const ends =
    key === "w" ? { min: "narrowest track", max: "widest track" } : { min: "smallest gap", max: "widest gap" };
  return `Unreachable: the ${ends[end]} searched (${mmText(value)}${note ? `, ${note}` : ""}) gives ${z.toFixed(2)} Ω`;
}

/** In Ω per unit of ln(value); none where the impedance does not move the way it should. */
function slopeAt(line: LineSection, key: LineDimension, value: number, z: ImpedanceOf): number | undefined {
  const change = z(withValue(line, key, value * Math.exp(SLOPE_STEP))) - z(withValue(line, key, value));
  return Number.isFinite(change) && Math.sign(change) === DIRECTION[key] ? change / SLOPE_STEP : undefined;
}

/** The first of the trials nearest to the target. */
function best(trials: (Trial | undefined)[]): Trial | undefined {
  const finite = trials.filter((trial): trial is Trial => Number.isFinite(trial?.f));
  return finite.sort((a, b) => Math.abs(a.f) - Math.abs(b.f))[0];
}
