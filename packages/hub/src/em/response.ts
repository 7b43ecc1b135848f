// S-parameters over frequency as a job gives them, and what feeds and antennas read from them alike.

import { rounded } from "@gavrovesk/protocol/rounding";
import type { ComplexPair, EmResponse, FeedResponse, FrequencySpan } from "@gavrovesk/protocol/wire/em";
import { add, type Complex, complex, div, sub } from "@gavrovesk/tline/matching";
import type { SMatrix, SweepResult } from "./job.js";

/** One mesh's answer: at the solved frequencies, and along the curve through them. */
export interface MeshAnswer<Response extends EmResponse> {
  points: Response;
  curve: Response | null;
}

export const feedAnswer = (result: SweepResult): MeshAnswer<FeedResponse> =>
  answerOf(result, (f, S) => ({ f, s11: S[0]![0]!, s21: S[1]![0]!, s22: S[1]![1]! }));

/** Where no curve could be fitted, it runs from one solved frequency to the next as an antenna's impedance does. */
export function antennaAnswer(result: SweepResult): MeshAnswer<EmResponse> {
  const { points, curve } = answerOf(result, (f, S): EmResponse => ({ f, s11: S[0]![0]! }));
  return { points, curve: curve ?? throughPoints(points) };
}

const answerOf = <Response>({ freq, S, dense }: SweepResult, read: (f: number[], S: SMatrix) => Response) => ({
  points: read(freq, S),
  curve: dense && read(dense.f, dense.S),
});

/** From one solved frequency to the next. */
const STEPS = 40;

/**
 * A straight line between two reflections cuts across the Smith chart, nearer to its middle than any antenna comes: one
 * of 15 Ω would be matched at its resonance.
 */
export function throughPoints({ f, s11 }: EmResponse): EmResponse {
  const all = s11.map(([re, im]) => complex(re, im));
  const drawn: EmResponse = { f: [f[0]!], s11: [s11[0]!] };
  for (let k = 1; k < f.length; k++) {
    const [a, b] = [all[k - 1]!, all[k]!];
    const { to, from } = smoother(a, b);
    const [start, end] = [to(a), to(b)];
    for (let i = 1; i < STEPS; i++) {
      const t = i / STEPS;
      const { re, im } = from(complex(start.re + t * (end.re - start.re), start.im + t * (end.im - start.im)));
      drawn.f.push(f[k - 1]! + t * (f[k]! - f[k - 1]!));
      drawn.s11.push([re, im]);
    }
    drawn.f.push(f[k]!);
    drawn.s11.push(s11[k]!);
  }
  return drawn;
}

const ONE = complex(1);
const asImpedance = {
  to: (gamma: Complex) => div(add(ONE, gamma), sub(ONE, gamma)),
  from: (z: Complex) => div(sub(z, ONE), add(z, ONE)),
};
const asAdmittance = {
  to: (gamma: Complex) => div(sub(ONE, gamma), add(ONE, gamma)),
  from: (y: Complex) => div(sub(ONE, y), add(ONE, y)),
};

/** Near a series resonance the impedance runs straight and its reactance rises, near a parallel one the admittance. */
function smoother(a: Complex, b: Complex) {
  const read = [asImpedance, asAdmittance].map((as) => {
    const [start, end] = [as.to(a), as.to(b)];
    return { as, rises: end.im > start.im, change: Math.abs(Math.log(Math.abs(end.re / start.re))) };
  });
  const [z, y] = [read[0]!, read[1]!];
  return (z.rises === y.rises ? z.change <= y.change : z.rises) ? z.as : y.as;
}

/** The two values round a frequency, and how far it lies from the first to the second. Beyond the ends, the end's. */
export function around(f: readonly number[], values: readonly ComplexPair[], at: number) {
  const i = f.findIndex((each) => each >= at);
  if (i <= 0) return { a: values.at(i)!, b: values.at(i)!, t: 0 };
  return { a: values[i - 1]!, b: values[i]!, t: (at - f[i - 1]!) / (f[i]! - f[i - 1]!) };
}

/** The frequencies at which a band is read. */
export const inBand = ({ f }: EmResponse, { start, stop }: FrequencySpan): number[] => [
  start,
  ...f.filter((each) => each > start && each < stop),
  stop,
];

/** The power that a reflection of this level costs, in dB; at most 90. */
export const mismatchOf = (s11: number): number => rounded(-10 * Math.log10(Math.max(1 - 10 ** (s11 / 10), 1e-9)), 3);

/** Two meshes' responses that can be compared: both curves, or else the points that both solved. */
export function meshPair<Response extends EmResponse>(
  fine: MeshAnswer<Response>,
  coarse: MeshAnswer<Response>,
): [fine: Response, coarse: Response] | null {
  if (fine.curve && coarse.curve) return [fine.curve, coarse.curve];
  const [a, b] = [shared(fine.points, coarse.points), shared(coarse.points, fine.points)];
  return a.f.length >= 2 && a.f.length === b.f.length ? [a, b] : null;
}

function shared<Response extends EmResponse>(response: Response, other: Response): Response {
  const isShared = response.f.map((a) => other.f.some((b) => Math.abs(a - b) <= 1e-9 * Math.max(a, b, 1)));
  const lists = Object.entries(response) as [string, unknown[]][];
  return Object.fromEntries(lists.map(([name, list]) => [name, list.filter((_, i) => isShared[i])])) as never;
}

/** Touchstone 1.1. */
export function touchstone(f: readonly number[], S: SMatrix, ohms: number, comments: readonly string[]): string {
  // A two-port's line alone goes by columns: S11, S21, S12, S22.
  const entries = S.length === 2 ? [S[0]![0]!, S[1]![0]!, S[0]![1]!, S[1]![1]!] : S.flat();
  const rows = f.map((hertz, k) => [hertz, ...entries.flatMap((entry) => entry[k]!.map((v) => v.toExponential(9)))]);
  const lines = [
    ...comments.map((comment) => `! ${comment}`),
    `# Hz S RI R ${ohms}`,
    ...rows.map((row) => row.join(" ")),
  ];
  return `${lines.join("\n")}\n`;
}
