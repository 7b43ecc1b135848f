// Finds the change of an arm's length that brings a frequency to its target, in as few solves as can be: each takes
// minutes. A longer arm resonates lower, so it follows the falling slope until the target is bracketed, then the
// secant.

import { rounded } from "@gavrovesk/protocol/rounding";

export interface TunePoint {
  /** The arm's change, in mm. */
  by: number;
  /** In Hz. */
  value: number;
  /** S11 is lowest at an end of the sweep: the value only says on which side the resonance lies. */
  edge: boolean;
  /** By how much a band's −10 dB window may sit off centre and still cover it. */
  slack?: number;
}

export interface SearchOptions {
  target: number;
  tolerance(point: TunePoint): number;
  /** The arm's reach. */
  lo: number;
  hi: number;
  /** A first guess, in Hz for each mm. */
  slope0(point: TunePoint): number;
  /** The most solves. */
  max: number;
  /** Where it begins, when not with the arm as drawn. */
  from?: number;
  /** Known from another mesh: readings that lie close together say nothing of it. */
  slope?: number;
}

export interface TuneSearchResult {
  status: "met" | "unreachable" | "stalled" | "budget";
  best: TunePoint;
  /** In the order in which they were solved. */
  points: TunePoint[];
  slope: number | null;
}

/** In mm. */
export const STEP = 0.01;

export async function tuneSearch(
  evaluate: (by: number) => Promise<TunePoint>,
  options: SearchOptions,
): Promise<TuneSearchResult> {
  const { target, tolerance, lo, hi, slope0, max, from = 0 } = options;
  const points = [await evaluate(from)];
  const best = () => bestOf(points, target);
  const end = (status: TuneSearchResult["status"]) => ({ status, best: best(), points, slope: slopeOf(points) });
  for (;;) {
    const last = points.at(-1)!;
    if (!last.edge && missBy(last, target) <= tolerance(last)) return end("met");
    if (points.length >= max) return end("budget");
    const bracketed = withinBracket(points, target);
    const slope = options.slope ?? slopeOf(points) ?? slope0(points[0]!);
    // From beyond the sweep it is further than its end tells, and each solve that ends there again says by more.
    const steps = best().edge ? points.length : 1;
    const alongSlope = best().by + (steps * (target - best().value)) / slope;
    const next = snap(bracketed ?? alongSlope, options);
    if (points.some(({ by }) => by === next)) {
      const isAtEnd = next === snap(lo, options) || next === snap(hi, options);
      return end(bracketed === null && isAtEnd ? "unreachable" : "stalled");
    }
    points.push(await evaluate(next));
  }
}

const missBy = ({ value }: TunePoint, target: number) => Math.abs(value - target);

/**
 * The point nearest to the target, one at the sweep's end only where all are. Of equal ones the last,
 * from which a search goes on.
 */
export const bestOf = (points: readonly TunePoint[], target: number): TunePoint =>
  points.reduce((a, b) => ((Number(b.edge) - Number(a.edge) || missBy(b, target) - missBy(a, target)) <= 0 ? b : a));

/** By least squares, in Hz for each mm; null unless it falls. */
export function slopeOf(all: readonly TunePoint[]): number | null {
  const points = all.filter(({ edge }) => !edge);
  const sum = (term: (point: TunePoint) => number) => points.reduce((total, point) => total + term(point), 0);
  const [by, value] = [sum((point) => point.by) / points.length, sum((point) => point.value) / points.length];
  const spread = sum((point) => (point.by - by) ** 2);
  if (points.length < 2 || spread < 1e-12) return null;
  const slope = sum((point) => (point.by - by) * (point.value - value)) / spread;
  return slope < 0 ? slope : null;
}

export const snap = (by: number, { lo, hi }: { lo: number; hi: number }): number =>
  rounded(Math.round(Math.min(Math.max(by, lo), hi) / STEP) * STEP, 6);

/** The next change between the nearest points on the target's two sides; null while it is not bracketed. */
function withinBracket(points: readonly TunePoint[], target: number): number | null {
  const inOrder = [...points].sort((a, b) => a.by - b.by);
  const above = inOrder.filter(({ value }) => value > target).at(-1);
  const below = inOrder.find(({ value }) => value < target);
  if (!above || !below || above.by >= below.by) return null;
  const crossing = above.edge || below.edge ? 0.5 : (above.value - target) / (above.value - below.value);
  return above.by + (below.by - above.by) * Math.min(Math.max(crossing, 0.1), 0.9);
}
