// Arithmetic on a simulated trace, whose x ascends in steps of any size. Between samples it is a straight line.

export interface Curve {
  x: Float64Array;
  y: Float64Array;
}

/** `y` holds the real parts. An operating point has one x, which is 0. */
export interface SimTrace extends Curve {
  im: Float64Array | null;
  unit: string;
  xUnit: string;
}

export type Edge = "rise" | "fall" | "any";

/** Beyond the ends, the value there. */
export function valueAt(x: ArrayLike<number>, y: ArrayLike<number>, at: number): number {
  if (x.length === 0) return Number.NaN;
  if (at <= x[0]!) return y[0]!;
  const i = countWhile(x, (value) => value <= at) - 1;
  if (i === x.length - 1 || x[i] === at) return y[i]!;
  return y[i]! + ((y[i + 1]! - y[i]!) * (at - x[i]!)) / (x[i + 1]! - x[i]!);
}

/**
 * Whether a point lies beyond the trace by more than ngspice's own steps explain: a sweep may end a step short of its
 * stop, and a transient with a start may begin a fiftieth of its length late.
 */
export function isBeyond({ x, xUnit }: Pick<SimTrace, "x" | "xUnit">, at: number): boolean {
  // An operating point is at no x, but a sweep may have one frequency alone.
  if (x.length < 2 && xUnit !== "Hz") return false;
  const [first, last] = [x[0]!, x.at(-1)!];
  const early = xUnit === "s" ? (last - first) / 49 : 1e-9 * Math.abs(first);
  return at < first - early || at > last + Math.max(last - (x.at(-2) ?? last), 1e-9 * Math.abs(last));
}

/** The samples between two points, with a point at either end that lies inside the trace. */
export function windowed(x: Float64Array, y: Float64Array, from = x[0] ?? 0, to = x.at(-1) ?? 0): Curve {
  if (x.length === 0 || to < from) return { x: x.subarray(0, 0), y: y.subarray(0, 0) };
  const inside = (at: number) => at > x[0]! && at < x.at(-1)!;
  const start = countWhile(x, (value) => value < from);
  const end = countWhile(x, (value) => value <= to);
  const before = inside(from) ? [from] : [];
  const after = inside(to) && (end > start ? x[end - 1] : before[0]) !== to ? [to] : [];
  const cut = (values: Float64Array, at: (point: number) => number) => {
    if (before.length + after.length === 0) return values.subarray(start, end);
    const window = new Float64Array(before.length + end - start + after.length);
    window.set(before.map(at));
    window.set(values.subarray(start, end), before.length);
    window.set(after.map(at), window.length - after.length);
    return window;
  };
  return { x: cut(x, (point) => point), y: cut(y, (point) => valueAt(x, y, point)) };
}

export function lowest(y: Float64Array): number {
  let least = y[0]!;
  for (let i = 1; i < y.length; i++) least = Math.min(least, y[i]!);
  return least;
}

export function highest(y: Float64Array): number {
  let most = y[0]!;
  for (let i = 1; i < y.length; i++) most = Math.max(most, y[i]!);
  return most;
}

/** The integral of the squared values, by the trapezoid rule. */
export function squaredIntegral({ x, y }: Curve): number {
  let sum = 0;
  for (let i = 1; i < x.length; i++) sum += ((y[i - 1]! * y[i - 1]! + y[i]! * y[i]!) / 2) * (x[i]! - x[i - 1]!);
  return sum;
}

/** By the trapezoid rule. */
export function integral({ x, y }: Curve): number {
  let sum = 0;
  for (let i = 1; i < x.length; i++) sum += ((y[i - 1]! + y[i]!) / 2) * (x[i]! - x[i - 1]!);
  return sum;
}

/** The first x at which the curve comes to the level from one side. */
export function crossing(curve: Curve, level: number, edge: Edge = "any"): number | null {
  const [first = null] = crossings(curve, level, edge);
  return first;
}

export function* crossings({ x, y }: Curve, level: number, edge: Edge): Generator<number> {
  for (let i = 1; i < x.length; i++) {
    const a = y[i - 1]! - level;
    const b = y[i]! - level;
    if ((a < 0 && b >= 0 && edge !== "fall") || (a > 0 && b <= 0 && edge !== "rise"))
      yield x[i - 1]! + ((x[i]! - x[i - 1]!) * a) / (a - b);
  }
}

export const db = (re: number, im = 0): number => 20 * Math.log10(Math.sqrt(re * re + im * im));

export const gains = (re: ArrayLike<number>, im: ArrayLike<number> = []): Float64Array =>
  Float64Array.from(re, (real, i) => db(real, im[i]));

/** Degrees, without jumps of a whole turn. */
export function phases(re: ArrayLike<number>, im: ArrayLike<number> = []): Float64Array {
  const degrees = Float64Array.from(re, (real, i) => (Math.atan2(im[i] ?? 0, real) * 180) / Math.PI);
  for (let i = 1; i < degrees.length; i++) {
    const jump = degrees[i]! - degrees[i - 1]!;
    if (Math.abs(jump) > 180) degrees[i]! -= 360 * Math.round(jump / 360);
  }
  return degrees;
}

/** How many values at the start pass a test that, once failed, fails for the rest. */
export function countWhile(values: ArrayLike<number>, passes: (value: number) => boolean): number {
  let [low, high] = [0, values.length];
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (passes(values[middle]!)) low = middle + 1;
    else high = middle;
  }
  return low;
}
