// Arithmetic on a simulated trace, whose x ascends in steps of any size. Between samples it is a straight line, but
// over the frequency, where ten samples to the decade are usual and too few for that.

import { abs, add, type Complex, complex, div, mul, sub } from "@gavrovesk/tline/matching";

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

/** What a trace is at any of its points. */
export function readingOf({ x, xUnit }: Pick<SimTrace, "x" | "xUnit">, y: Float64Array): (at: number) => number {
  return (at) => (xUnit === "Hz" && ratioAt({ x, y, im: null }, at)?.re) || valueAt(x, y, at);
}

/** In decades. */
const CLOSE = 1 / 160;

/** With samples so close over the frequency that there may be straight lines between them: noise has few as well. */
export function closer(trace: Pick<SimTrace, "x" | "y" | "xUnit">): Curve {
  const { x, y, xUnit } = trace;
  if (xUnit !== "Hz") return trace;
  const all = Float64Array.from(
    [...x].flatMap((to, i) => {
      const ratio = i > 0 && x[i - 1]! > 0 ? to / x[i - 1]! : 1;
      const steps = Math.max(1, Math.ceil(Math.log10(ratio) / CLOSE));
      return Array.from({ length: steps }, (_, k) => (k + 1 < steps ? (to / ratio) * ratio ** ((k + 1) / steps) : to));
    }),
  );
  return { x: all, y: all.map(readingOf(trace, y)) };
}

/** Whether nothing comes through at any frequency: it has no gain, and its phase would read as 0°. */
export const isSilent = (y: Float64Array, im: Float64Array): boolean =>
  [y, im].every((values) => values.every((value) => value === 0));

export interface Response {
  /** In dB, and in degrees without jumps of a whole turn, at a frequency. */
  gain(at: number): number;
  phase(at: number): number;
}

export function responseOf(trace: Pick<SimTrace, "x" | "y" | "im">): Response {
  const { x, y, im } = trace;
  const [gain, phase] = [gains, phases].map((values) => onLogAxis({ x, y: values(y, im ?? []) })) as [Curve, Curve];
  const straight = (curve: Curve, at: number) => valueAt(curve.x, curve.y, Math.log10(at));
  return {
    gain(at) {
      const value = ratioAt(trace, at);
      return value ? db(value.re, value.im) : straight(gain, at);
    },
    phase(at) {
      const [value, near] = [ratioAt(trace, at), straight(phase, at)];
      const angle = value ? (Math.atan2(value.im, value.re) * 180) / Math.PI : near;
      return angle + 360 * Math.round((near - angle) / 360);
    },
  };
}

/**
 * So many samples are read by, and fewer to see whether they were enough, which is told by the share they may differ
 * by: five are the least for a notch. At its bottom they may also differ by a share of what lies beside it.
 */
const READ_BY = { samples: 7, fewer: 5, apart: 0.03, apartAtZero: 3e-6 };

/**
 * What a circuit answers to a frequency is a ratio of polynomials in it, and through a few samples goes
 * only one. Null where they do not tell it: at a sample, beyond the ends, and where they are too few for
 * all that the circuit does there.
 */
function ratioAt({ x, y, im }: Pick<SimTrace, "x" | "y" | "im">, at: number): Complex | null {
  const next = countWhile(x, (value) => value <= at * (1 + 1e-9));
  if (next === 0 || next === x.length || x.length < READ_BY.samples || x[next - 1]! >= at * (1 - 1e-9)) return null;
  const [value, rough] = [READ_BY.samples, READ_BY.fewer].map((count) => {
    const first = Math.max(0, Math.min(next - (count >> 1), x.length - count));
    const samples = Array.from({ length: count }, (_, i) => complex(y[first + i]!, im?.[first + i]));
    return ratioThrough(x.subarray(first, first + count), samples, at);
  }) as [Complex, Complex];
  const beside = Math.hypot(y[next]!, im?.[next] ?? 0);
  return abs(sub(value, rough)) <= READ_BY.apart * abs(value) + READ_BY.apartAtZero * beside ? value : null;
}

/** By the scheme of Bulirsch and Stoer, in which each round has the ratios through one sample more. */
function ratioThrough(x: Float64Array, samples: readonly Complex[], at: number): Complex {
  const [c, d] = [[...samples], [...samples]];
  const nearest = x.reduce((best, value, i) => (Math.abs(value - at) < Math.abs(x[best]! - at) ? i : best), 0);
  let value = samples[nearest]!;
  let below = nearest - 1;
  for (let more = 1; more < x.length; more++) {
    for (let i = 0; i + more < x.length; i++) {
      const t = mul(complex((x[i]! - at) / (x[i + more]! - at)), d[i]!);
      const change = sub(c[i + 1]!, d[i]!);
      // The ratios through fewer samples agree already.
      const share = abs(change) === 0 ? complex(0) : div(change, sub(t, c[i + 1]!));
      d[i] = mul(c[i + 1]!, share);
      c[i] = mul(t, share);
    }
    value = add(value, 2 * (below + 1) < x.length - more ? c[below + 1]! : d[below--]!);
  }
  return value;
}

/** By less than this, in dB, no turn of a curve is looked for more closely. */
const FLAT = 1e-3;

/**
 * Its gain at the samples, at further points inside, and where it turns between them: with ten to the decade, the peak
 * of a resonance may lie several dB above the highest.
 */
export function gainCurve(trace: SimTrace, { gain }: Response, more: readonly number[]): Curve {
  const { x } = trace;
  const y = gains(trace.y, trace.im ?? []);
  const inside = more.filter((at) => at > x[0]! && at < x.at(-1)! && !x.includes(at));
  const added = [...inside, ...turnsOf(trace, y, gain)].map((at) => [at, gain(at)] as const);
  const all = [...Array.from(x, (at, i) => [at, y[i]!] as const), ...added].sort(([a], [b]) => a - b);
  return { x: Float64Array.from(all, ([at]) => at), y: Float64Array.from(all, ([, value]) => value) };
}

function* turnsOf(trace: SimTrace, y: Float64Array, gain: Response["gain"]): Generator<number> {
  const { x } = trace;
  for (let i = 1; i + 1 < x.length; i++) {
    const [before, after] = [y[i]! - y[i - 1]!, y[i + 1]! - y[i]!];
    const way = Math.sign(before);
    if (way * after > 0 || Math.max(Math.abs(before), Math.abs(after)) < FLAT) continue;
    const end = [x[i - 1]!, x[i + 1]!].find((to) => way * (gain(x[i]! + (to - x[i]!) / 1e4) - y[i]!) > 0);
    if (end === undefined || !ratioAt(trace, (x[i]! + end) / 2)) continue;
    let [near, far] = [x[i]!, end];
    for (let cut = 0; cut < 40; cut++) {
      const third = (far - near) / 3;
      if (way * (gain(far - third) - gain(near + third)) > 0) near += third;
      else far -= third;
    }
    yield (near + far) / 2;
  }
}

/**
 * Where a response really comes to a level that a straight line between two samples has `near` by, on a logarithmic
 * axis.
 */
export function levelNear({ gain }: Response, { x, y }: Curve, level: number, near: number): number {
  const next = countWhile(x, (value) => value < near);
  if (next === 0 || next === x.length || (y[next - 1]! - level) * (y[next]! - level) >= 0) return near;
  const rises = y[next]! > level;
  let [low, high] = [x[next - 1]!, x[next]!];
  for (let halved = 0; halved < 40; halved++) {
    const middle = (low + high) / 2;
    if (gain(10 ** middle) < level === rises) low = middle;
    else high = middle;
  }
  return (low + high) / 2;
}

export const onLogAxis = ({ x, y }: Curve): Curve => ({ x: x.map((f) => Math.log10(Math.max(f, 1e-30))), y });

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
