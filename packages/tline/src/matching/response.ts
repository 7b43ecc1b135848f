// A network on a load over many frequencies, and the figures by which that response is judged.

import type { BandStats, MatchElement, MatchTraces } from "@gavrovesk/protocol/matching";
import { abcdZin, type ElementLoss, gammaToZ, networkAbcd, returnLossDb, Z0, zToGamma } from "./chain.js";
import { abs, add, type Complex, complex, mul } from "./complex.js";

/** A load's impedance at a frequency. */
export type LoadModel = (f: number) => Complex;

export interface S11Samples {
  /** Ascending. */
  f: readonly number[];
  re: readonly number[];
  im: readonly number[];
  z0?: number;
}

export interface MatchResponse {
  f: number[];
  s11: Complex[];
  mag: number[];
  /** The return loss in dB. */
  rl: number[];
  /** The share of what the source can give that reaches the load. */
  delivered: number[];
}

export function response(
  network: readonly MatchElement[],
  load: LoadModel,
  frequencies: readonly number[],
  z0 = Z0,
  loss?: ElementLoss,
): MatchResponse {
  const seen = frequencies.map((f) => {
    const chain = networkAbcd(network, f, loss);
    const [a, b, c, d] = chain;
    const z = load(f);
    // The source's voltage for each ampere in the load
    const volts = abs(add(add(mul(a, z), b), mul(complex(z0), add(mul(c, z), d))));
    return { s11: zToGamma(abcdZin(chain, z), z0), delivered: (4 * z0 * z.re) / volts ** 2 };
  });
  const s11 = seen.map((each) => each.s11);
  const mag = s11.map(abs);
  return { f: [...frequencies], s11, mag, rl: mag.map(returnLossDb), delivered: seen.map((each) => each.delivered) };
}

/** The threshold is a return loss in dB. */
export function bandStats({ f, mag, rl }: Omit<MatchResponse, "delivered">, threshold = 10): BandStats {
  if (f.length === 0) throw new Error("empty response");
  const worst = rl.reduce((at, value, i) => (value < rl[at]! ? i : at), 0);
  const best = rl.reduce((at, value, i) => (value > rl[at]! ? i : at), 0);
  const edge = (step: 1 | -1): number => {
    let inside = best;
    while (rl[inside + step]! >= threshold) inside += step;
    const outside = inside + step;
    if (outside < 0 || outside === f.length) return f[inside]!;
    // Measured from outside, so that a perfect match inside, with its infinite return loss, still gives a number.
    return f[outside]! + ((threshold - rl[outside]!) / (rl[inside]! - rl[outside]!)) * (f[inside]! - f[outside]!);
  };
  const band = (lo: number, hi: number) => ({ lo, hi, width: hi - lo });
  return {
    worstRl: rl[worst]!,
    worstF: f[worst]!,
    worstMag: mag[worst]!,
    bestRl: rl[best]!,
    bestF: f[best]!,
    bandwidth: rl[best]! >= threshold ? band(edge(-1), edge(1)) : null,
  };
}

/** Γ is linear between the samples, and stays as it is beyond their ends. */
export function loadFromS11({ f, re, im, z0 }: S11Samples): LoadModel {
  if (f.length === 0 || re.length !== f.length || im.length !== f.length) {
    throw new Error("S11 samples need equal, non-empty f, re and im");
  }
  return (at) => {
    const next = f.findIndex((sampled) => sampled >= at);
    if (next <= 0) return gammaToZ(complex(re.at(next)!, im.at(next)!), z0);
    const share = (at - f[next - 1]!) / (f[next]! - f[next - 1]!);
    const between = (values: readonly number[]) => values[next - 1]! + share * (values[next]! - values[next - 1]!);
    return gammaToZ(complex(between(re), between(im)), z0);
  };
}

export function smithTraces(
  network: readonly MatchElement[],
  load: LoadModel,
  frequencies: readonly number[],
  z0 = Z0,
  loss?: ElementLoss,
): MatchTraces {
  const trace = (elements: readonly MatchElement[]) => {
    const { s11 } = response(elements, load, frequencies, z0, loss);
    return { re: s11.map(({ re }) => re), im: s11.map(({ im }) => im) };
  };
  return { load: trace([]), matched: trace(network) };
}

/** n values from lo to hi, both included. */
export const linspace = (lo: number, hi: number, n: number): number[] =>
  Array.from({ length: n }, (_, i) => (n === 1 ? lo : lo + ((hi - lo) * i) / (n - 1)));
