// Closed forms of grounded coplanar waveguides: the single line after Ghione and Naldi, the pair by our own conformal
// mapping. Both leave out the field that fringes to the lower ground, so each is capped at its microstrip.

import type { LineFlag } from "@gavrovesk/protocol/impedance";
import { coupledMicrostrip } from "./coupled.js";
import { kRatio, sech } from "./elliptic.js";
import { ETA0, type Mode, type ModeValues, pairOf, type SingleValues } from "./line.js";
import { microstrip } from "./microstrip.js";
import { info, past, warn } from "./validity.js";

const { PI, log, max, min, sqrt, tanh } = Math;

/** The share of a gap that the thickness correction always leaves open. */
const LEAST_GAP = 0.05;

/** Each mode's modulus and its complement. */
export interface Moduli {
  odd: number;
  oddP: number;
  even: number;
  evenP: number;
}

export function cpwg(w: number, g: number, h: number, t: number, er: number): SingleValues & { uncapped: number } {
  const { k, kp } = tanhModulus((PI * w) / (4 * h), (PI * (w + 2 * g)) / (4 * h));
  const delta = guptaDelta(w, t);
  const we = w + delta;
  const air = kRatio(we / (we + 2 * max(g - delta, LEAST_GAP * g)));
  const { z: uncapped, eeff } = halves(60 * PI, air, kRatio(k, kp), er);

  const flags: LineFlag[] = [];
  if (delta >= g) flags.push(tooThick(t, `a ${g} mm gap`));
  if (g / h > 1) flags.push(farGround(g / h));
  const cap = microstrip(w, h, t, er);
  if (!(uncapped > cap.z0)) return { z0: uncapped, eeff, uncapped, flags };
  flags.push(info("cpwg-capped", `Capped at the microstrip of the same width (${cap.z0.toFixed(1)} Ω)`));
  return { z0: cap.z0, eeff: cap.eeff, uncapped, flags };
}

/** d is the gap between the tracks. The edges a, b and c are measured from the pair's centre line. */
export function diffCpwg(w: number, d: number, g: number, h: number, t: number, er: number): ModeValues {
  const a = d / 2;
  const b = a + w;
  const c = b + g;
  const delta = guptaDelta(w, t);
  const air = moduli(
    max(a - delta / 2, LEAST_GAP * a),
    b + delta / 2,
    max(c - delta / 2, b + delta / 2 + LEAST_GAP * g),
  );
  const substrate = substrateModuli((PI * a) / (2 * h), (PI * b) / (2 * h), (PI * c) / (2 * h));
  const odd = halves(ETA0, kRatio(air.odd, air.oddP), kRatio(substrate.odd, substrate.oddP), er);
  const even = halves(ETA0, kRatio(air.even, air.evenP), kRatio(substrate.even, substrate.evenP), er);

  const flags = [info("experimental", "Experimental (Vesk’s own derivation)")];
  if (delta >= min(d, g)) flags.push(tooThick(t, "the gaps"));
  if (g / h > 1) flags.push(farGround(g / h));
  const cap = coupledMicrostrip(w, d, h, t, er);
  const oddCapped = odd.z > cap.zOdd;
  const evenCapped = even.z > cap.zEven;
  if (oddCapped || evenCapped) {
    const values = `Zdiff ${(2 * cap.zOdd).toFixed(1)} Ω, Zcm ${(cap.zEven / 2).toFixed(1)} Ω`;
    flags.push(info("cpwg-capped", `Capped at the same pair as edge-coupled microstrip (${values})`));
  }
  return pairOf(
    oddCapped ? { z: cap.zOdd, eeff: cap.eeffOdd } : odd,
    evenCapped ? { z: cap.zEven, eeff: cap.eeffEven } : even,
    flags,
  );
}

/** Gupta's thickness correction: every copper edge moves half of this into its gap. It counts on the air side only. */
export const guptaDelta = (w: number, t: number): number =>
  t > 0 ? ((1.25 * t) / PI) * (1 + log((4 * PI * w) / t)) : 0;

/** k = tanh a / tanh b for a < b, with a complement that stays exact when both tangents are near 1. */
export function tanhModulus(a: number, b: number): { k: number; kp: number } {
  return { k: tanh(a) / tanh(b), kp: sqrt(max(0, sech(a) ** 2 - sech(b) ** 2)) / tanh(b) };
}

/** Of the edges a < b < c, after the half plane is mapped by z². */
export const moduli = (a: number, b: number, c: number): Moduli =>
  moduliOf(a, b, c, b * b - a * a, c * c - b * b, c * c - a * a);

/** The same with every edge mapped by tanh first. Differences of tanh² are taken from sech², which keeps its digits. */
export function substrateModuli(x: number, y: number, z: number): Moduli {
  const [sa, sb, sc] = [sech(x) ** 2, sech(y) ** 2, sech(z) ** 2];
  return moduliOf(tanh(x), tanh(y), tanh(z), sa - sb, sb - sc, sa - sc);
}

/** `track`, `gap` and `both` are b² − a², c² − b² and c² − a². */
function moduliOf(a: number, b: number, c: number, track: number, gap: number, both: number): Moduli {
  const even = sqrt(track / both);
  const evenP = sqrt(gap / both);
  return { odd: (even * c) / b, oddP: (evenP * a) / b, even, evenP };
}

/** A line from the elliptic ratios of its air side and its substrate side. */
function halves(scale: number, air: number, substrate: number, er: number): Mode {
  const eeff = (air + er * substrate) / (air + substrate);
  return { z: scale / (sqrt(eeff) * (air + substrate)), eeff };
}

const tooThick = (t: number, where: string) =>
  warn("cpwg-thick", `Copper ${t} mm too thick for ${where} in the thickness correction`);

const farGround = (ratio: number) =>
  warn("cpwg-gh", `G/h ${past(ratio, 1)} above 1: reads high (fringing to the lower ground left out)`);
