// Closed forms of a single stripline: Cohn's exact result for a thin strip and Wheeler's (1978) for a thick one, both
// centred between planes b apart, and a strip off centre as the mean of two centred ones.

import type { LineFlag } from "@gavrovesk/protocol/impedance";
import { kRatio, sech } from "./elliptic.js";
import type { Mode, SingleValues } from "./line.js";
import { past, warn } from "./validity.js";

const { PI, log, max, min, sqrt, tanh } = Math;

/** h1 and er1 lie under the strip, h2 and er2 over it. */
export function stripline(w: number, h1: number, h2: number, t: number, er1: number, er2 = er1): SingleValues {
  const inAir = (h: number) => striplineCentred(w, 2 * h + t, t, 1);
  const { z, eeff } = averageSides(inAir(h1), er1, inAir(h2), er2);
  const flags = offsetFlags(h1, h2, "reads high (about +5 % at 4)");
  const b = h1 + h2 + t;
  if (t > 0 && ((8 / PI) * (b - t)) / w < 0.25) {
    const rating = "Wheeler’s formula is rated for C = 8(b − t)/(πW) above 0.25";
    flags.push(warn("wheeler-c", `W/b ${(w / b).toFixed(1)}: ${rating}`));
  }
  return { z0: z, eeff, flags };
}

/** The line whose capacitance is the mean of its two sides', each given as a centred line's impedance in air. */
export function averageSides(z1: number, er1: number, z2: number, er2: number): Mode {
  const air = (1 / z1 + 1 / z2) / 2;
  const dielectric = (er1 / z1 + er2 / z2) / 2;
  return { z: 1 / sqrt(dielectric * air), eeff: dielectric / air };
}

/** A warning when the strip lies too far off centre for that mean. */
export function offsetFlags(h1: number, h2: number, verdict: string): LineFlag[] {
  const ratio = max(h1, h2) / min(h1, h2);
  if (!(ratio > 2)) return [];
  return [warn("offset-ratio", `Off-center ratio ${past(ratio, 2)} above 2: capacitance averaging ${verdict}`)];
}

export const striplineCentred = (w: number, b: number, t: number, er: number): number =>
  t > 0 ? striplineWheeler(w, b, t, er) : striplineCohn(w, b, er);

export function striplineCohn(w: number, b: number, er: number): number {
  const x = (PI * w) / (2 * b);
  return ((30 * PI) / sqrt(er)) * kRatio(sech(x), tanh(x));
}

export function striplineWheeler(w: number, b: number, t: number, er: number): number {
  const x = t / b;
  const m = 2 / (1 + ((2 / 3) * x) / (1 - x));
  const dw = t > 0 ? (t / PI) * (1 - 0.5 * log((x / (2 - x)) ** 2 + ((0.0796 * x) / (w / b + 1.1 * x)) ** m)) : 0;
  const c = ((8 / PI) * (b - t)) / (w + dw);
  return (30 / sqrt(er)) * log(1 + (c / 2) * (c + sqrt(c * c + 6.27)));
}

/** Pozar's W/b for an impedance, at zero thickness. Zero or less for high impedances. */
export function striplineWidthPozar(z0: number, er: number): number {
  const x = (30 * PI) / (sqrt(er) * z0) - 0.441;
  return sqrt(er) * z0 < 120 ? x : 0.85 - sqrt(0.6 - x);
}
