// A bench's measures, each one number from one trace, and its checks, each a measure held against limits. Nothing here
// fails: a problem is a result without a value, or a check that can't be judged.

import {
  AC_FNS,
  type AnalysisKind,
  type BenchCheck,
  type BenchMeasure,
  type MeasureFn,
  measureFields,
  unusedFields,
} from "@gavrovesk/protocol/sim/document";
import { formatSi, formatSpice, inUnit, isSpiceValue, parseSpiceNumber, scaleOf } from "@gavrovesk/protocol/spice";
import { bracketed, joined } from "@gavrovesk/protocol/text";
import type { CheckResult, MeasureResult } from "@gavrovesk/protocol/wire/sim";
import {
  type Curve,
  closer,
  countWhile,
  crossing,
  crossings,
  gainCurve,
  highest,
  integral,
  isBeyond,
  isSilent,
  levelNear,
  lowest,
  onLogAxis,
  phases,
  type Response,
  readingOf,
  responseOf,
  type SimTrace,
  squaredIntegral,
  valueAt,
  windowed,
} from "./traces.js";

interface Measured {
  /** Null without an error: a crossing that never happens. */
  value: number | null;
  unit: string;
  error?: string;
  /** What the value counts from, or how it was read. */
  note?: string;
  /** Of a change that the run cuts off: all of it takes longer. */
  atLeast?: true;
}

/** A measure's numbers, read. */
interface Span {
  from: number | undefined;
  to: number | undefined;
  at: number | undefined;
}

/** What one point alone has not. */
const OF_A_CURVE: readonly string[] = ["pp", "integral", "cross", "rise", "fall", "settle", "f3db", "pm"];
/** A gain that changes by less than this is level: a tenth of a decade, at 6 dB per decade. */
const LEVEL = { decades: 0.1, db: 0.6 };
/** One that falls by more over the same stretch where a run begins is so near to its corner that this came 2 % too high. */
const FALLS = 0.05;
/** What a corner is called "3 dB" for, in dB: so it lies at an RC's 1/(2πRC), and not 0.2 % beside it. */
const HALF_POWER = 10 * Math.log10(2);
/**
 * How far a loop's slope, in 20 dB per decade, may bend where its phase is judged by it, and
 * the phase be off in half turns.
 */
const ASYMPTOTE = { bend: 0.5, off: 0.25 };
/** Of the final value: the band that a curve settles in. */
const SETTLED = "2%";
/** Of how a curve swings: a last value below this is about 0, and a percentage of it too small a band. */
const NEAR_ZERO = 0.05;
/** How much of the window a settled curve spends in its band, at the least. */
const SETTLED_SHARE = 0.1;
/** Of a curve's value: a solver's rounding moves it by less, and has edges like any signal. */
const ROUNDING = 1e-6;
/** Of a curve's whole change: what a straight line may be off by. */
const STRAIGHT = 0.01;
/** Of the way to a crossing: what a bend between two points may move it by before that is told. */
const INEXACT = 0.01;
/** Of a curve's greatest value: what is less is none of the circuit's doing. */
const NOISE = 1e-13;
/**
 * Shares of a whole swing: what counts as a turn, in the curve and in its quick part alone, and up to where the swings
 * between turns are the smaller part of it. And how many swings there are at the least.
 */
const RIPPLE = { turn: 0.01, quickTurn: 0.0005, share: 0.6, swings: 8 };
/** Significant digits that show by how little a limit was missed. */
const EXACT = 8;
const CROSSES = { rise: "rises through", fall: "falls through", any: "crosses" };

const isAtPoint = (fn: MeasureFn): boolean => measureFields(fn).includes("at");

/** Whether what the measure finds is a frequency. */
export const isFrequency = (fn: MeasureFn, analysis: AnalysisKind): boolean =>
  analysis === "ac" ? fn === "f3db" : analysis === "noise" && ["cross", "rise", "fall", "settle"].includes(fn);

export function measure(asked: BenchMeasure, trace: SimTrace, analysis: AnalysisKind): MeasureResult {
  const { id, of, fn, edge = "any", level } = asked;
  const { value, unit, error, note, atLeast } = measureValue(asked, trace, analysis);
  const span = spanText(asked, trace);
  const about = { id, of, fn, ...(span && { span }) };
  if (error !== undefined) return { ...about, value: null, unit, text: error, error };
  if (value === null) return { ...about, value, unit, text: "not found" };
  const through = level === undefined ? "midway" : formatSi(numberIn(level) ?? Number.NaN, trace.unit);
  const where = fn === "cross" && `where ${of} ${CROSSES[edge]} ${through}`;
  // New measures are refused with such fields, but projects keep older ones.
  const unused = unusedFields(asked);
  return {
    ...about,
    value,
    unit,
    text: shown(value, unit, (decimals) => fixed(value, decimals)) + bracketed(joined([where, note, unused], "; ")),
    ...(atLeast && { atLeast }),
    ...(unused && { misasked: true }),
  };
}

/** Where a curve has settled means nothing without the band that it stays in. */
function spanText({ fn, from, to, at, band = SETTLED }: BenchMeasure, { xUnit, unit }: SimTrace): string {
  const width = band.includes("%") ? null : numberIn(band);
  const within = width === null ? band.trim() : formatSi(width, unit);
  const points = Object.entries(isAtPoint(fn) ? { at } : { from, to }).flatMap(([name, text]) => {
    return text === undefined || numberIn(text) === null ? [] : [`${name} ${inUnit(text, xUnit)}`];
  });
  return [...(fn === "settle" ? [`to within ${within}`] : []), ...points].join(" ");
}

export function measureValue(asked: BenchMeasure, trace: SimTrace, analysis: AnalysisKind): Measured {
  const span: Span = { from: undefined, to: undefined, at: undefined };
  for (const name of ["from", "to", "at"] as const) {
    const text = asked[name];
    if (text === undefined) continue;
    span[name] = numberIn(text) ?? undefined;
    if (span[name] === undefined) return failed(notANumber(name, text));
  }
  const { x, y, im, unit } = trace;
  if (!im && AC_FNS.some((fn) => fn === asked.fn)) return failed(`${asked.fn} is for AC results`);
  if (x.length === 0) return failed("no points", unit);
  const isPoint = analysis === "op" || x.length === 1;
  if (isPoint && OF_A_CURVE.includes(asked.fn)) return failed(`${asked.fn} needs more than one point`);
  // What the run has would pass for what was asked for.
  const needed = [span.from, span.to, isAtPoint(asked.fn) ? span.at : undefined];
  const beyond = needed.find((point) => point !== undefined && isBeyond(trace, point));
  if (beyond !== undefined) return failed(outsideRun(trace, beyond));
  if (isPoint && !im) return { value: y[0]!, unit };
  if (im && isSilent(y, im)) return failed("no signal");
  const measured = im ? ofAc(asked, trace, im, span) : ofReal(asked, trace, span);
  // JSON could not carry these.
  if (Number.isFinite(measured.value ?? 0)) return im ? measured : withoutNoise(measured, trace);
  return failed(measured.value === -Infinity ? "no signal" : "no finite value", measured.unit);
}

/** What the solver's sums leave of nothing, as −31 fV of a 24 V supply: that would fail "at least 0 V". */
function withoutNoise(measured: Measured, { y, unit }: SimTrace): Measured {
  const { value } = measured;
  const isNoise = value && measured.unit === unit && Math.abs(value) < NOISE * Math.max(highest(y), -lowest(y));
  return isNoise ? { ...measured, value: 0 } : measured;
}

/** What a highest value says nothing of, the lowest does, and the other way round. */
const OPPOSITE: Partial<Record<MeasureFn, MeasureFn>> = { max: "min", min: "max" };

/** What a measured current or charge comes to the other way, by its sign. 0 for everything else. */
export function otherWay(asked: BenchMeasure, trace: SimTrace, analysis: AnalysisKind): number {
  if (trace.unit !== "A") return 0;
  const { value, unit } = measureValue({ ...asked, fn: OPPOSITE[asked.fn] ?? asked.fn }, trace, analysis);
  return value !== null && (unit === "A" || unit === "C") ? value : 0;
}

/** `back` is what `otherWay` finds of the check's measure. */
export function check(asked: BenchCheck, results: readonly MeasureResult[], back = 0): CheckResult {
  const { id, measure, requirement } = asked;
  const judged = (pass: boolean | null, text: string) => ({
    id,
    measure,
    ...(requirement && { requirement }),
    pass,
    text,
  });
  const result = results.find(({ id }) => id === measure);
  if (!result) return judged(null, `no measure ${measure}`);
  const { value, unit, error, text, atLeast, misasked } = result;
  if (value === null) return judged(null, `${measure}: ${error ?? "not measured"}`);
  const [min, max] = [asked.min, asked.max].map((limit) => (limit === undefined ? limit : limitIn(limit, unit)));
  if (min === null || max === null) return judged(null, "a limit is not a number");
  // What can't fail has not passed.
  if (min === undefined && max === undefined) return judged(null, `${text} (no limits)`);
  // One that is just met would else be decided by the last bit.
  const isPast = (limit: number | undefined, sign: 1 | -1, of = value) =>
    limit !== undefined && sign * (of - limit) > ROUNDING * Math.abs(limit);
  const pass = !isPast(min, -1) && !isPast(max, 1);
  // "3.3 V (≤ 3.3 V)" would fail for no reason that one could see.
  const rounded = formatSi(value, unit);
  const isNear = !pass && [min, max].some((limit) => limit !== undefined && formatSi(limit, unit) === rounded);
  const said = isNear ? text.replace(rounded, formatSi(value, unit, EXACT)) : text;
  const [low, high] = [min, max].map(
    (limit) => limit !== undefined && shown(limit, unit, () => String(limit), isNear ? EXACT : undefined),
  );
  const whole = `${said} (${low && high ? `${low} to ${high}` : low ? `≥ ${low}` : `≤ ${high}`})`;
  if (misasked) return judged(null, `${whole}, not judged: it may not measure what was meant`);
  if (atLeast && (pass ? max !== undefined : !isPast(max, 1)))
    return judged(null, `${whole}, not judged: it may take longer than the run shows`);
  // Which way a part's current counts as positive is the order of its pins, which nobody has in mind with "at most" or
  // "5 to 12 mA".
  const isReversed = (unit === "A" || unit === "C") && value < 0 && [min, max].every((limit) => (limit ?? 0) >= 0);
  if (!pass && isReversed && !isPast(min, -1, -value) && !isPast(max, 1, -value))
    return judged(
      null,
      `${whole}, not judged: it flows from the part’s second pin to its first, which limits below 0 ask for`,
    );
  const [limit, reverse] = low ? [-min!, back] : [max!, -back];
  if (!pass || (low && high) || limit <= 0 || reverse <= limit * (1 + ROUNDING)) return judged(pass, whole);
  const flow = `${formatSi(reverse, unit)} flows the other way, which has no limit (${low ? "max" : "min"})`;
  return judged(null, `${whole}, not judged: ${flow}`);
}

export function outsideRun({ x, xUnit }: Pick<SimTrace, "x" | "xUnit">, at: number): string {
  const [point, first, last] = [at, x[0]!, x.at(-1)!].map((value) => formatSi(value, xUnit, EXACT));
  return `${point} is outside the run (${first} to ${last})`;
}

/** Never "-0.00". */
export const fixed = (value: number, decimals: number): string => value.toFixed(decimals).replace(/^-(?=[0.]*$)/, "");

const shown = (value: number, unit: string, plain: (decimals: number) => string, significant?: number) =>
  unit === "dB" ? `${plain(2)} dB` : unit === "°" ? `${plain(1)}°` : formatSi(value, unit, significant);

const failed = (error: string, unit = ""): Measured => ({ value: null, unit, error });

/** What a unit has beside letters, as in "3 dB", "45°", "10nV/√Hz" and "2mV·s". */
const UNIT_SIGNS = /\s+(?=\D)|°$|(?<=[a-z])(?:·|\/√)(?=[a-z])/gi;

/** Null also where SPICE would read another number than was meant: 50 for "50 mV", 5 for "5%" and 3 for "3V3". */
function numberIn(text: string): number | null {
  const [, behind = ""] = /^\S+\s+(.+)$/.exec(text.trim()) ?? [];
  const whole = text.trim().replace(UNIT_SIGNS, "");
  return scaleOf(behind) === null && isSpiceValue(whole) ? parseSpiceNumber(text) : null;
}

const SCALED_UNIT = /^([+-]?[\d.]+)\s+([TGkmuµμnp])(\S+)$/;

/** Also "15 mA" for a current: before the measure's own unit, the scale can't be anything else. */
function limitIn(text: string, unit: string): number | null {
  const [, number, scale, behind] = SCALED_UNIT.exec(text.trim()) ?? [];
  return numberIn(behind === unit ? `${number}${scale}` : text);
}

const notANumber = (name: string, text: string) => `${name} “${text}” is not a number`;

function ofAc({ fn }: BenchMeasure, trace: SimTrace, im: Float64Array, { from, to, at }: Span): Measured {
  const { x, y } = trace;
  const response = responseOf(trace);
  const gain = gainCurve(trace, response, [from ?? [], to ?? []].flat());
  const window = windowed(gain.x, gain.y, from, to);
  const inWindow = (unit: string, of: () => number | null) =>
    window.x.length === 0 ? failed("empty window", unit) : { value: of(), unit };
  const atFrequency = (unit: string, value: (at: number) => number, needs: string) =>
    at === undefined ? failed(needs, unit) : { value: value(at), unit };
  switch (fn) {
    case "gain":
      return atFrequency("dB", response.gain, "gain needs at (a frequency)");
    case "at":
      return atFrequency("dB", response.gain, "at needs a frequency");
    case "phase":
      return atFrequency("°", response.phase, "phase needs at (a frequency)");
    case "min":
      return inWindow("dB", () => lowest(window.y));
    case "max":
    case "peak":
      return inWindow("dB", () => highest(window.y));
    case "f3db":
      return window.x.length === 0
        ? failed("empty window", "Hz")
        : corner(response, onLogAxis(gain), onLogAxis(window), { from, to, at });
    case "pm": {
      const all = onLogAxis(gain);
      // A resonance may lift the gain above 0 dB once more, with a phase that makes the loop oscillate there.
      const falls = Array.from(crossings(onLogAxis(window), 0, "fall"), (near) => {
        const f = levelNear(response, all, 0, near);
        return { f, lag: response.phase(10 ** f) };
      });
      if (falls.length === 0) return failed("the gain never falls through 0 dB in the window", "°");
      const worst = falls.reduce((least, fall) => (fall.lag < least.lag ? fall : least));
      const off = halfTurns(all, onLogAxis({ x, y: phases(y, im) }));
      const value = off === null ? Number.NaN : 180 * (1 - off) + worst.lag;
      // Above 180°, the phase missed a turn between two points.
      if (off === null || value > 180)
        return failed(
          `the loop’s phase can’t be told from ${formatSi(x[0]!, "Hz")} on: start lower, with more points`,
          "°",
        );
      const again = falls.length > 1 && `at ${formatSi(10 ** worst.f, "Hz")}, of ${falls.length} falls through 0 dB`;
      return { value, unit: "°", note: joined([again, off % 2 !== 0 && "the loop’s signal is inverted"], "; ") };
    }
    default:
      return failed(`${fn} is not for AC results: use gain, phase, f3db, peak, pm, min, max or at`);
  }
}

/**
 * How many half turns a loop's phase begins beside that of its slope, which is 90° for each 20 dB per decade: one when
 * it was driven at its inverting side, and two when an angle near −180° was read as one near 180°. Near a resonance the
 * slope bends and the phase does not follow it, and null is the answer.
 */
function halfTurns(gain: Curve, phase: Curve): number | null {
  const step = Math.max(LEVEL.decades, gain.x[1]! - gain.x[0]!);
  const [start, middle, end] = [0, 1, 2].map((k) => valueAt(gain.x, gain.y, gain.x[0]! + k * step) / 20 / step);
  const slope = (end! - start!) / 2;
  const bend = Math.abs(end! - 2 * middle! + start!);
  const off = (valueAt(phase.x, phase.y, phase.x[0]! + step) - 90 * slope) / 180;
  const nearest = Math.round(off);
  return bend <= ASYMPTOTE.bend && Math.abs(off - nearest) <= ASYMPTOTE.off ? nearest : null;
}

/**
 * Where half the power is left of that on the level part at the window's end with the higher gain. In a band-pass or a
 * band-stop, `from` alone asks for the upper corner and `to` alone for the lower one. They need not meet a band-pass's
 * peak, which moves as a part is swept: it is the one to which the gain rises from there.
 */
function corner(response: Response, all: Curve, window: Curve, { from, to }: Span): Measured {
  const [first, last, top] = [all.y[0]!, all.y.at(-1)!, highest(all.y)];
  // A linear sweep has its first samples decades apart.
  const changeFrom = (at: number, by: number) => response.gain(10 ** (at + by)) - response.gain(10 ** at);
  const inwards = last > first ? changeFrom(all.x.at(-1)!, -LEVEL.decades) : changeFrom(all.x[0]!, LEVEL.decades);
  const isBandPass = top > Math.min(first, last) + 3 && inwards > LEVEL.db;
  const bottom = lowest(all.y);
  const isBandStop = !isBandPass && bottom < Math.min(first, last) - 3 && Math.abs(first - last) < 3;
  const isPicked = (isBandPass || isBandStop) && (from === undefined) !== (to === undefined);
  const isHighPass = isPicked ? (to !== undefined) === isBandPass : window.y.at(-1)! > window.y[0]!;
  const isAsked = (isHighPass ? to : from) !== undefined;
  const end = isHighPass ? window.x.at(-1)! : window.x[0]!;
  const at = (decade: number) => formatSi(10 ** decade, "Hz");
  if (isBandPass && !isAsked)
    return failed(`band-pass: give from or to (its peak is at ${at(all.x[all.y.indexOf(top)]!)})`, "Hz");
  if (isBandStop && from === undefined && to === undefined)
    return failed(`band-stop: give from or to (its lowest is at ${at(all.x[all.y.indexOf(bottom)]!)})`, "Hz");
  if (!isAsked && inwards < -FALLS)
    return failed(
      `the gain ${isHighPass ? "still rises" : "already falls"} at ${at(end)}: widen the run’s range`,
      "Hz",
    );
  const start = isBandPass ? peakNear(all, end) : end;
  const level = response.gain(10 ** start) - HALF_POWER;
  const [side, edge] = isHighPass
    ? [windowed(all.x, all.y, from ? Math.log10(from) : undefined, start), "rise" as const]
    : [windowed(all.x, all.y, start, to ? Math.log10(to) : undefined), "fall" as const];
  const found = crossing(side, level, edge);
  return { value: found === null ? null : 10 ** levelNear(response, all, level, found), unit: "Hz" };
}

/** Where the curve stops rising, going uphill from a point. */
function peakNear({ x, y }: Curve, at: number): number {
  let i = Math.max(0, countWhile(x, (value) => value <= at) - 1);
  while (i + 1 < y.length && y[i + 1]! > y[i]!) i++;
  while (i > 0 && y[i - 1]! > y[i]!) i--;
  return x[i]!;
}

/**
 * How far a curve swings in all. Where it does so many times by much less, as a converter's ripple does while what is
 * left of the start still dies away, the note tells by how much: that is the ripple.
 */
function swingOf(window: Curve, unit: string): Measured {
  const value = highest(window.y) - lowest(window.y);
  const turns = turnsOf(window.y, value * RIPPLE.turn);
  let most = atATime(window, turns, value);
  // Where the start moves a curve faster than its ripple does, it has no turns but those of the start.
  if (most === null || (most === value && diesAway(window.y, turns, value))) {
    const quick = { x: window.x, y: quickPart(window) };
    most = atATime(quick, turnsOf(quick.y, value * RIPPLE.quickTurn), value) ?? value;
  }
  if (most === value) return { value, unit };
  return { value, unit, note: `${formatSi(most, unit)} at a time, the rest is slower, as a start that still settles` };
}

/** Whether no swing that is most of the whole is followed by one as large, as those of a steady ripple are. */
function diesAway(y: Float64Array, turns: readonly number[], whole: number): boolean {
  const swings = turns.slice(2).map((to, k) => Math.abs(y[to]! - y[turns[k + 1]!]!));
  const large = swings.filter((swing) => swing > whole * RIPPLE.share);
  return large.every((swing, k) => k === 0 || swing < large[k - 1]! * (1 - RIPPLE.turn));
}

/** The most that a curve swings by between its turns, `whole` where that is most of it, and null with too few turns. */
function atATime({ x, y }: Curve, turns: readonly number[], whole: number): number | null {
  let most = 0;
  // The first is no whole one: it may be a supply's start.
  for (let k = 2; k < turns.length; k++) {
    const [before, from, to] = [turns[k - 2]!, turns[k - 1]!, turns[k]!];
    if (Math.abs(y[to]! - y[from]!) > whole * RIPPLE.share) return whole;
    // What moves the curve on the while adds to one swing as much as it takes from the next.
    const straight = y[before]! + ((y[to]! - y[before]!) * (x[from]! - x[before]!)) / (x[to]! - x[before]!);
    if (k > 2) most = Math.max(most, Math.abs(y[from]! - straight));
  }
  return turns.length > RIPPLE.swings ? most : null;
}

/** The samples at which a curve turns and goes back by more than `least`, after that from which it first does. */
function turnsOf(y: Float64Array, least: number): number[] {
  const turns: number[] = [];
  let [low, high, way] = [0, 0, 0];
  for (let i = 1; i < y.length; i++) {
    // Falling, the last peak stays what it was, however high the next one leads.
    if (way >= 0 && y[i]! > y[high]!) high = i;
    if (way <= 0 && y[i]! < y[low]!) low = i;
    const turned = way >= 0 && y[high]! - y[i]! > least ? -1 : way <= 0 && y[i]! - y[low]! > least ? 1 : 0;
    if (turned === 0) continue;
    turns.push(turned < 0 ? high : low);
    // The next swing begins at the peak that this one ended at.
    if (turned < 0) low = i;
    else high = i;
    way = turned;
  }
  return turns;
}

/** A curve less its average over the eighth of the window around each sample, and 0 near the ends, which have none. */
function quickPart({ x, y }: Curve): Float64Array {
  const [start, end] = [x[0]!, x.at(-1)!];
  const half = (end - start) / 16;
  const area = new Float64Array(x.length);
  for (let i = 1; i < x.length; i++) area[i] = area[i - 1]! + ((y[i]! + y[i - 1]!) / 2 - y[0]!) * (x[i]! - x[i - 1]!);
  return y.map((value, i) => {
    const at = x[i]!;
    if (at - half < start || at + half > end) return 0;
    return value - y[0]! - (valueAt(x, area, at + half) - valueAt(x, area, at - half)) / (2 * half);
  });
}

function ofReal(asked: BenchMeasure, trace: SimTrace, { from, to, at }: Span): Measured {
  const { unit, xUnit } = trace;
  const curve = closer(trace);
  const window = windowed(curve.x, curve.y, from, to);
  const { x, y } = window;
  if (x.length === 0) return failed("empty window", unit);
  const [first, last, span] = [y[0]!, y.at(-1)!, x.at(-1)! - x[0]!];
  switch (asked.fn) {
    case "min":
      return { value: lowest(y), unit };
    case "max":
      return { value: highest(y), unit };
    case "pp":
      return swingOf(window, unit);
    case "avg":
      return { value: span === 0 ? first : integral(window) / span, unit };
    case "rms":
      return { value: span === 0 ? Math.abs(first) : Math.sqrt(squaredIntegral(window) / span), unit };
    case "final":
      return { value: last, unit };
    case "at":
      return at === undefined ? failed("at needs a point (at)", unit) : { value: readingOf(trace, trace.y)(at), unit };
    case "integral":
      // Of a noise density it is the total noise.
      if (unit.includes("/√Hz")) return { value: Math.sqrt(squaredIntegral(window)), unit: unit.charAt(0) };
      return { value: integral(window), unit: unit === "A" ? "C" : `${unit}·${xUnit}` };
    case "cross": {
      const level = asked.level === undefined ? (first + last) / 2 : numberIn(asked.level);
      if (asked.level === undefined && isLevel(y)) return { value: null, unit: xUnit };
      if (asked.level === undefined && isStraight(window))
        return failed("a straight line is midway in the middle, whatever the circuit is: give level", xUnit);
      if (level === null) return failed(notANumber("level", asked.level!), xUnit);
      const value = crossing(window, level, asked.edge);
      return { value, unit: xUnit, ...(value !== null && { note: coarse(window, value, xUnit) }) };
    }
    case "rise":
    case "fall":
      return transition(window, asked.fn, xUnit);
    default:
      return settling(window, (asked.band ?? SETTLED).trim(), xUnit, unit);
  }
}

/** What makes a crossing inexact: it lies on a straight line between two points, where the curve may bend. */
function coarse({ x, y }: Curve, at: number, unit: string): string | undefined {
  const i = Math.max(
    1,
    x.findIndex((point) => point >= at),
  );
  const step = x[i]! - x[i - 1]!;
  const slope = (k: number) => (x[k]! > x[k - 1]! ? (y[k]! - y[k - 1]!) / (x[k]! - x[k - 1]!) : Number.NaN);
  const bends = [i - 1, i + 1].flatMap((k) => {
    const share = Math.abs(1 - slope(k) / slope(i)) / (1 + (x[k]! - x[k - 1]!) / step);
    return Number.isFinite(share) ? share : [];
  });
  const off = ((at - x[i - 1]!) * (x[i]! - at) * Math.max(0, ...bends)) / step;
  return off > INEXACT * (at - x[0]!)
    ? `between two points ${formatSi(step, unit)} apart: a smaller step is more exact`
    : undefined;
}

/**
 * From the window's first value to its last, if that is the way that was asked for. Else, as of a pulse, which ends
 * about where it began, it is the first such edge between its two levels.
 */
function transition(window: Curve, edge: "rise" | "fall", unit: string): Measured {
  const ends = [window.y[0]!, window.y.at(-1)!] as const;
  const extremes = [lowest(window.y), highest(window.y)] as const;
  const change = edge === "rise" ? ends[1] - ends[0] : ends[0] - ends[1];
  const isStep = change > (extremes[1] - extremes[0]) / 2;
  const [from, to] = isStep ? ends : edge === "rise" ? levels(window, extremes) : levels(window, extremes).toReversed();
  const level = (share: number) => from! + share * (to! - from!);
  const begun = isLevel(window.y) ? null : crossing(window, level(0.1), edge);
  const done = begun === null ? null : crossing(windowed(window.x, window.y, begun), level(0.9), edge);
  if (begun === null || done === null) return failed(`no full 10–90 % ${edge} in the window`, unit);
  // A curve that has been beyond its last value passes 90 % of it no later, wherever it swings to from there.
  const isBeyond = window.x[window.y.indexOf(extremes[edge === "rise" ? 1 : 0])]! < lateFrom(window);
  const late = isStep && !isBeyond ? lateChange(window) / Math.abs(change) : 0;
  return { value: done - begun, unit, ...(late > LATE_SHARE && cutOff("10–90 % of")) };
}

/** `of` is what was measured of the change. */
const cutOff = (of: string) => ({
  note: `still on its way at the end: ${of} what it had reached by then; give it a later end`,
  atLeast: true as const,
});

const isLevel = (y: Float64Array): boolean => {
  const [low, high] = [lowest(y), highest(y)];
  return high - low <= ROUNDING * Math.max(Math.abs(low), Math.abs(high));
};

/** From its first point to its last, as what a divider makes of a swept supply. */
function isStraight({ x, y }: Curve): boolean {
  const [start, first] = [x[0]!, y[0]!];
  const slope = (y.at(-1)! - first) / (x.at(-1)! - start);
  const most = STRAIGHT * Math.abs(y.at(-1)! - first);
  return y.every((value, i) => Math.abs(value - first - slope * (x[i]! - start)) <= most);
}

/**
 * Into so many parts a pulse's range is cut, and for how much of its time in a half of the
 * range it stands at that level.
 */
const LEVELS = { parts: 100, share: 0.25 };

/**
 * A pulse's low and high level, as an oscilloscope finds them: where it stands longest. What over- or undershoots is
 * none. A curve that never stands, such as a sine, has its extremes.
 */
function levels({ x, y }: Curve, extremes: readonly [number, number]): [number, number] {
  const { parts, share } = LEVELS;
  const part = (extremes[1] - extremes[0]) / parts;
  const [stood, area] = [new Float64Array(parts), new Float64Array(parts)];
  const inHalf = [0, 0] as [number, number];
  for (let i = 1; i < y.length; i++) {
    const [time, middle] = [x[i]! - x[i - 1]!, (y[i]! + y[i - 1]!) / 2];
    const at = Math.min(parts - 1, Math.floor((middle - extremes[0]) / part));
    inHalf[at < parts / 2 ? 0 : 1] += time;
    if (Math.abs(y[i]! - y[i - 1]!) >= part) continue;
    stood[at]! += time;
    area[at]! += time * middle;
  }
  const levelIn = (half: 0 | 1) => {
    const start = (half * parts) / 2;
    const times = stood.subarray(start, start + parts / 2);
    const at = start + times.indexOf(highest(times));
    const isExtreme = at === half * (parts - 1);
    return !isExtreme && stood[at]! > share * inHalf[half] ? area[at]! / stood[at]! : extremes[half];
  };
  return [levelIn(0), levelIn(1)];
}

/**
 * Of a step, what it still gains from the window's last twentieth but one to its last: where that is 0.5 %, an
 * RC's rise is told 8 % too short.
 */
const LATE_SHARE = 0.005;

/** The same for a curve that settles, as a share of its band: there, an RC's time is told 4 % too short. */
const LATE_IN_BAND = 0.05;

/** Where the last twentieth begins. */
const lateFrom = ({ x }: Curve) => x.at(-1)! - 0.05 * (x.at(-1)! - x[0]!);

/** By how far both their lowest and their highest values have come: a ripple alone moves neither. */
function lateChange({ x, y }: Curve): number {
  const [start, end] = [x[0]!, x.at(-1)!];
  const [before, last] = [0.1, 0.05].map(
    (from) => windowed(x, y, end - from * (end - start), end - (from - 0.05) * (end - start)).y,
  ) as [Curve["y"], Curve["y"]];
  const [low, high] = [lowest(last) - lowest(before), highest(last) - highest(before)];
  return low * high > 0 ? Math.min(Math.abs(low), Math.abs(high)) : 0;
}

/**
 * Over so many of its last swings, what dies away loses more than this share of them, and some with each. The steps of
 * a run cut a ripple's peaks by more, now and then.
 */
const SAME_RIPPLE = { share: 0.03, swings: 6 };

/**
 * How often a curve goes on leaving a band round its last value, and how far: null where that dies away.
 */
function rippleOutside({ x, y }: Curve, final: number, width: number): { period: number; reach: number } | null {
  const peaks: { at: number; off: number }[] = [];
  let isOut = false;
  for (let i = 0; i < y.length; i++) {
    const off = y[i]! - final;
    const last = peaks.at(-1);
    const goesOn = isOut && last && last.off * off > 0;
    isOut = Math.abs(off) > width;
    if (!isOut) continue;
    if (!goesOn) peaks.push({ at: x[i]!, off });
    else if (Math.abs(off) > Math.abs(last.off)) Object.assign(last, { at: x[i]!, off });
  }
  const alike = peaks.filter(({ off }) => off * peaks.at(-1)!.off > 0).slice(-SAME_RIPPLE.swings);
  const [first, last] = [alike[0], alike.at(-1)];
  if (!first || !last || first === last) return null;
  const { y: swings } = windowed(x, y, first.at);
  const [low, high] = [lowest(swings), highest(swings)];
  const fallen = Math.abs(first.off) - Math.abs(last.off);
  const isFalling = alike.every(({ off }, k) => k === 0 || Math.abs(off) < Math.abs(alike[k - 1]!.off));
  if (isFalling && fallen > SAME_RIPPLE.share * (high - low)) return null;
  return { period: (last.at - first.at) / (alike.length - 1), reach: Math.max(high - final, final - low) };
}

function settling(window: Curve, band: string, unit: string, yUnit: string): Measured {
  const { x, y } = window;
  const final = y.at(-1)!;
  const given = numberIn(band.replace(/%$/, "")) ?? 0;
  if (!(Number.isFinite(given) && given > 0)) return failed(`band “${band}” is not a percentage or a value`, unit);
  const isShare = band.endsWith("%");
  const width = isShare ? (Math.abs(final) * given) / 100 : given;
  const outside = y.findLastIndex((value) => Math.abs(value - final) > width);
  const edge = outside < 0 ? null : final + Math.sign(y[outside]! - final) * width;
  const [start, end] = [x[0]!, x.at(-1)!];
  // The samples of a calm curve may lie a fiftieth of the run apart.
  const near = { x: x.subarray(outside, outside + 2), y: y.subarray(outside, outside + 2) };
  const settled = edge === null ? start : (crossing(near, edge) ?? x[outside + 1]!);
  // Every curve is near its last value at the very end.
  const isOnWay = end - settled < SETTLED_SHARE * (end - start);
  const swing = highest(y) - lowest(y);
  if (isShare && (isOnWay || width === 0) && Math.abs(final) <= NEAR_ZERO * swing) {
    const such = swing > 0 ? `, such as “${formatSpice((swing * given) / 100, 2)}”` : "";
    return failed(
      `${band} of its last value, ${formatSi(final, yUnit)}, is too small a band: give band as a value${such}`,
      unit,
    );
  }
  const ripple = rippleOutside(window, final, width);
  if (ripple && end - settled < ripple.period) {
    const [every, such] = [formatSi(ripple.period, unit), formatSpice(1.05 * ripple.reach, 2)];
    return failed(
      `leaves the band every ${every} up to the end, and no less far: a later end changes nothing. Give a band that holds its ripple, such as “${such}”; of steps that come again and again, from and to round one`,
      unit,
    );
  }
  if (isOnWay) {
    const [last, all] = [end - settled, end - start].map((time) => formatSi(time, unit));
    return failed(`not settled by the end: in the band for only the last ${last} of ${all}; give it a later end`, unit);
  }
  const from = `from ${formatSi(start, unit)}`;
  if (lateChange(window) <= LATE_IN_BAND * width) return { value: settled - start, unit, note: from };
  const cut = cutOff(`within ${band} of`);
  return { value: settled - start, unit, ...cut, note: `${from}; ${cut.note}` };
}
