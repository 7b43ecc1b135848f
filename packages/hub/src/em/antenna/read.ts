// Reads an antenna's S11. Between two points its real and imaginary parts are taken as linear, since its level is not.

import { rounded } from "@gavrovesk/protocol/rounding";
import type {
  AntennaResult,
  BandResult,
  Bandwidth,
  ComplexPair,
  EmResponse,
  FrequencySpan,
  NamedBand,
  Resonance,
} from "@gavrovesk/protocol/wire/em";
import type { SweepResult } from "../job.js";
import { bandName, level } from "../numbers.js";
import { antennaAnswer, around, inBand, meshPair, mismatchOf } from "../response.js";

/** Two meshes agree when their resonances lie within this share of each other. */
export const CONVERGED = 0.005;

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

/** `i` is its place in the response. */
export function resonanceOf({ f, s11 }: EmResponse): Resonance & { i: number } {
  const sizes = s11.map(([re, im]) => Math.hypot(re, im));
  const i = sizes.indexOf(Math.min(...sizes));
  return { f: f[i]!, s11: rounded(level(s11[i]!), 2), edge: i === 0 || i === f.length - 1, i };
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

export function antennaConvergence(
  fine: EmResponse,
  coarse: EmResponse,
  band: FrequencySpan,
): NonNullable<AntennaResult["convergence"]> {
  const apart = inBand(fine, band).map((f) => Math.abs(level(s11At(fine, f)) - level(s11At(coarse, f))));
  const { f } = resonanceOf(fine);
  const [shift, tolerance] = [Math.round(Math.abs(f - resonanceOf(coarse).f)), Math.round(CONVERGED * f)];
  return { shift, s11: rounded(Math.max(...apart), 2), converged: shift <= tolerance, tolerance };
}
