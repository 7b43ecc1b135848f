// Closed forms of a single microstrip: Hammerstad and Jensen (1980), with Kirschning and Jansen's dispersion (1982).
// The terms bear the papers' names; u is W/h and fn is f·h in GHz·mm.

import type { LineFlag } from "@gavrovesk/protocol/impedance";
import { sech } from "./elliptic.js";
import { ETA0, type SingleValues } from "./line.js";
import { inRange } from "./validity.js";

const { E, PI, exp, log, sqrt, tanh } = Math;

export interface MicrostripValues extends SingleValues {
  /** u widened by the copper's thickness: on the laminate, and in air. */
  ur: number;
  u1: number;
  /** εeff at `ur`. */
  eeUr: number;
  /** Z01 at `u1`. */
  zAir: number;
}

export function microstrip(w: number, h: number, t: number, er: number): MicrostripValues {
  const u = w / h;
  const tn = t / h;
  const du1 = t > 0 ? (tn / PI) * log(1 + (4 * E * tanh(sqrt(6.517 * u)) ** 2) / tn) : 0;
  const u1 = u + du1;
  const ur = u + 0.5 * du1 * (1 + sech(sqrt(er - 1)));
  const eeUr = eeHJ(ur, er);
  const zAir = z01(u1);
  const flags: LineFlag[] = [];
  inRange(flags, "hj-u", "W/h", u, 0.01, 100, "Hammerstad–Jensen");
  inRange(flags, "hj-er", "εr", er, 1, 128, "Hammerstad–Jensen");
  return { z0: z01(ur) / sqrt(eeUr), eeff: eeUr * (zAir / z01(ur)) ** 2, flags, ur, u1, eeUr, zAir };
}

/** εeff at a frequency, from the static one. */
export function microstripDispersion(u: number, er: number, eeff0: number, fn: number): number {
  const { p1, p2, p3, p4 } = kjP1to4(u, er, fn);
  return er - (er - eeff0) / (1 + p1 * p2 * ((0.1844 + p3 * p4) * fn) ** 1.5763);
}

/** Wheeler's W/h for an impedance, at zero thickness and within about 1 %. */
export function microstripWidthWheeler(z0: number, er: number): number {
  if (z0 > 44 - 2 * er) {
    const hp = (z0 * sqrt(2 * (er + 1))) / 119.9 + 0.5 * ((er - 1) / (er + 1)) * (log(PI / 2) + log(4 / PI) / er);
    return 1 / (exp(hp) / 8 - 1 / (4 * exp(hp)));
  }
  const d = (59.95 * PI ** 2) / (z0 * sqrt(er));
  return (2 / PI) * (d - 1 - log(2 * d - 1)) + ((er - 1) / (PI * er)) * (log(d - 1) + 0.293 - 0.517 / er);
}

/**
 * The fraction by which a coat of thickness c and permittivity ec lowers the impedance. Our own fit to 72 field
 * solutions on εr 4.4 with 35 µm copper; it spreads by about ±31 % of that fraction.
 */
export function maskReduction(w: number, h: number, c: number, ec: number): { delta: number; flags: LineFlag[] } {
  const flags: LineFlag[] = [];
  inRange(flags, "mask-fit", "h", h, 0.1, 1.6, "the mask fit");
  inRange(flags, "mask-fit", "W/h", w / h, 0.5, 3, "the mask fit");
  inRange(flags, "mask-fit", "mask thickness (µm)", c * 1000, 10, 40, "the mask fit");
  inRange(flags, "mask-fit", "mask εr", ec, 3, 4.5, "the mask fit");
  const delta = c <= 0 || ec <= 1 ? 0 : 0.103 * (ec - 1) ** 0.705 * (c / h) ** 0.739 * (w / h) ** -0.566;
  return { delta, flags };
}

/** The impedance of a thin strip in air. */
export function z01(u: number): number {
  const f = 6 + (2 * PI - 6) * exp(-((30.666 / u) ** 0.7528));
  return (ETA0 / (2 * PI)) * log(f / u + sqrt(1 + (2 / u) ** 2));
}

/** The static εeff of a thin strip. */
export const eeHJ = (u: number, er: number): number =>
  (er + 1) / 2 + ((er - 1) / 2) * (1 + 10 / u) ** (-aHJ(u) * bHJ(er));

export const aHJ = (u: number): number =>
  1 + log((u ** 4 + (u / 52) ** 2) / (u ** 4 + 0.432)) / 49 + log(1 + (u / 18.1) ** 3) / 18.7;

export const bHJ = (er: number): number => 0.564 * ((er - 0.9) / (er + 3)) ** 0.053;

export function kjP1to4(u: number, er: number, fn: number): { p1: number; p2: number; p3: number; p4: number } {
  return {
    p1: 0.27488 + (0.6315 + 0.525 / (1 + 0.0157 * fn) ** 20) * u - 0.065683 * exp(-8.7513 * u),
    p2: 0.33622 * (1 - exp(-0.03442 * er)),
    p3: 0.0363 * exp(-4.6 * u) * (1 - exp(-((fn / 38.7) ** 4.97))),
    p4: 1 + 2.751 * (1 - exp(-((er / 15.916) ** 8))),
  };
}
