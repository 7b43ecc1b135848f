// The Smith chart's arithmetic. A reflection coefficient Γ and an impedance, which is divided by the reference's, are
// each a pair of real and imaginary part. On the chart Γ lies in the unit circle, with positive reactance upwards.

import type { ComplexPair } from "@gavrovesk/protocol/wire/em";
import { formatNumber, MINUS } from "../numbers.js";
import { leastIndex, svgPath } from "./series.js";

type Complex = Readonly<ComplexPair>;

export const SMITH_RESISTANCES = [0.2, 0.5, 1, 2, 5] as const;
/** Each is drawn positive and negative. */
export const SMITH_REACTANCES = [0.2, 0.5, 1, 2, 5] as const;

export function gammaOfZ([r, x]: Complex): ComplexPair {
  const n = (r + 1) ** 2 + x ** 2;
  return n === 0 ? [Number.POSITIVE_INFINITY, 0] : [(r ** 2 + x ** 2 - 1) / n, (2 * x) / n];
}

export function zOfGamma([a, b]: Complex): ComplexPair {
  const n = (1 - a) ** 2 + b ** 2;
  return n === 0 ? [Number.POSITIVE_INFINITY, 0] : [(1 - a ** 2 - b ** 2) / n, (2 * b) / n];
}

/** In dB. */
export const returnLoss = (gamma: Complex): number => -20 * Math.log10(Math.hypot(...gamma));

export function vswr(gamma: Complex): number {
  const size = Math.hypot(...gamma);
  return size >= 1 ? Number.POSITIVE_INFINITY : (1 + size) / (1 - size);
}

export function impedanceAt(gamma: Complex, z0 = 50): string {
  const [r, x] = zOfGamma(gamma);
  return Number.isFinite(r) ? impedanceText({ r: r * z0, x: x * z0 }, 4) : "open";
}

export const impedanceText = ({ r, x }: { r: number; x: number }, digits = 3): string =>
  `${formatNumber(r, digits)} ${x < 0 ? MINUS : "+"} j${formatNumber(Math.abs(x), digits)} Ω`;

/** Its centre lies on the real axis. */
export const resistanceCircle = (r: number) => ({ centre: r / (1 + r), radius: 1 / (1 + r) });

/** Where the arc of a reactance meets the rim. */
export const reactancePoint = (x: number): ComplexPair => gammaOfZ([0, x]);

/** From the rim to the open end. */
export function reactanceArc(x: number, segments = 64): ComplexPair[] {
  return Array.from({ length: segments + 1 }, (_, i) => {
    const r = i === segments ? 1e6 : Math.tan((i / segments) * (Math.PI / 2)) ** 2 * Math.max(Math.abs(x), 0.2);
    return gammaOfZ([r, x]);
  });
}

export const reactanceLabel = (x: number): string => `${x < 0 ? MINUS : "+"}j${Math.abs(x)}`;

export const nearestPoint = (re: readonly number[], im: readonly number[], [a, b]: Complex): number =>
  leastIndex(Math.min(re.length, im.length), (i) => (re[i]! - a) ** 2 + (im[i]! - b) ** 2);

export const smithPath = (points: readonly Complex[], centre: number, radius: number): string =>
  svgPath(points.map(([a, b]) => [centre + radius * a, centre - radius * b]));
