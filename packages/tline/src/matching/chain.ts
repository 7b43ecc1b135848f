// What a source sees of a load through a ladder of inductors and capacitors, by chain (ABCD) matrices.

import type { MatchElement } from "@gavrovesk/protocol/matching";
import { add, type Complex, complex, div, mul, sub } from "./complex.js";

/** The source's resistance where none is given. */
export const Z0 = 50;

/** The quality factors of inductors and capacitors, the same at every frequency. An element's own goes first. */
export interface ElementLoss {
  qL?: number;
  qC?: number;
}

export type Abcd = readonly [a: Complex, b: Complex, c: Complex, d: Complex];

const ZERO = complex(0);
const ONE = complex(1);

export const networkZin = (network: readonly MatchElement[], load: Complex, f: number, loss?: ElementLoss): Complex =>
  abcdZin(networkAbcd(network, f, loss), load);

export const networkAbcd = (network: readonly MatchElement[], f: number, loss?: ElementLoss): Abcd =>
  network.reduce<Abcd>((chain, element) => abcdMul(chain, elementAbcd(element, f, loss)), [ONE, ZERO, ZERO, ONE]);

export function elementAbcd({ kind, topology, value, q }: MatchElement, f: number, loss: ElementLoss = {}): Abcd {
  const quality = q ?? (kind === "L" ? loss.qL : loss.qC) ?? 0;
  const x = 2 * Math.PI * f * value;
  // An inductor's impedance, or a capacitor's admittance.
  const own = complex(quality > 0 ? x / quality : 0, x);
  if (topology === "series") return abcdSeries(kind === "L" ? own : div(ONE, own));
  return abcdShunt(kind === "C" ? own : div(ONE, own));
}

export const abcdSeries = (z: Complex): Abcd => [ONE, z, ZERO, ONE];

export const abcdShunt = (y: Complex): Abcd => [ONE, ZERO, y, ONE];

export const abcdMul = ([a, b, c, d]: Abcd, [e, f, g, h]: Abcd): Abcd => [
  add(mul(a, e), mul(b, g)),
  add(mul(a, f), mul(b, h)),
  add(mul(c, e), mul(d, g)),
  add(mul(c, f), mul(d, h)),
];

export const abcdZin = ([a, b, c, d]: Abcd, load: Complex): Complex => div(add(mul(a, load), b), add(mul(c, load), d));

export const zToGamma = (z: Complex, z0 = Z0): Complex => div(sub(z, complex(z0)), add(z, complex(z0)));

export const gammaToZ = (gamma: Complex, z0 = Z0): Complex => mul(complex(z0), div(add(ONE, gamma), sub(ONE, gamma)));

/** Positive, and larger is better. */
export const returnLossDb = (magnitude: number): number => -20 * Math.log10(magnitude);
