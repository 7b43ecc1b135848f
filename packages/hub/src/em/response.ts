// S-parameters over frequency as a job gives them, and what feeds and antennas read from them alike.

import { rounded } from "@gavrovesk/protocol/rounding";
import type { ComplexPair, EmResponse, FeedResponse, FrequencySpan } from "@gavrovesk/protocol/wire/em";
import type { SMatrix, SweepResult } from "./job.js";

/** One mesh's answer: at the solved frequencies, and along the curve that was fitted through them. */
export interface MeshAnswer<Response extends EmResponse> {
  points: Response;
  curve: Response | null;
}

export const feedAnswer = (result: SweepResult): MeshAnswer<FeedResponse> =>
  answerOf(result, (f, S) => ({ f, s11: S[0]![0]!, s21: S[1]![0]!, s22: S[1]![1]! }));

export const antennaAnswer = (result: SweepResult): MeshAnswer<EmResponse> =>
  answerOf(result, (f, S) => ({ f, s11: S[0]![0]! }));

const answerOf = <Response>({ freq, S, dense }: SweepResult, read: (f: number[], S: SMatrix) => Response) => ({
  points: read(freq, S),
  curve: dense && read(dense.f, dense.S),
});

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
