// The ticks and the title of a plot's axis.

import { formatFixed, formatNumber, inPrefix, MIN_EXPONENT, SI_UNITS, siExponent, siPrefix } from "../numbers.js";
import type { Axis, Span } from "./axes.js";

export interface Tick {
  value: number;
  /** Empty for a tick without one. */
  label: string;
  major: boolean;
}

const TOLERANCE = 1e-9;
const MAX_TICKS = 200;

/** `count` is about how many ticks a linear axis should have. */
export function axisTicks(axis: Axis, [low, high]: Span, count: number): { ticks: Tick[]; title: string } {
  const decades = axis.log ? logTicks(low, high, axis.unit) : [];
  // One label gives no scale. A log axis that is zoomed in this far is nearly linear, and is labelled so.
  if (decades.filter(({ label }) => label).length > 1) return { ticks: decades, title: axisTitle(axis, "") };
  const { ticks, prefix } = linearTicks(low, high, axis.unit, count);
  return { ticks, title: axisTitle(axis, prefix) };
}

export const axisTitle = ({ label, unit }: Axis, prefix: string): string =>
  unit ? `${label} (${prefix}${unit})` : label;

/** All labels share one prefix, which the title shows, and one number of decimals. */
export function linearTicks(
  low: number,
  high: number,
  unit?: string | null,
  count = 6,
): { ticks: Tick[]; prefix: string; exponent: number } {
  const step = niceStep(high - low, count);
  const exponent = SI_UNITS.has(unit ?? "") ? axisExponent(low, high) : 0;
  const decimals = -Math.floor(Math.log10(inPrefix(step, exponent)) + TOLERANCE);
  const first = Math.ceil(low / step - TOLERANCE);
  const ticks: Tick[] = [];
  for (let n = 0; n < MAX_TICKS; n++) {
    const value = (first + n) * step;
    if (!Number.isFinite(value) || !(value <= high + step * TOLERANCE)) break;
    ticks.push({ value, label: formatFixed(inPrefix(value, exponent), decimals), major: true });
  }
  return { ticks, prefix: siPrefix(exponent), exponent };
}

/** 1 to 9 times each power of ten. Each label carries its own prefix. */
export function logTicks(low: number, high: number, unit?: string | null): Tick[] {
  if (!(low > 0 && high > low && Number.isFinite(high))) return [];
  const first = Math.floor(Math.log10(low) + TOLERANCE);
  const last = Math.ceil(Math.log10(high) - TOLERANCE);
  const every = last - first > 8 ? 2 : 1;
  const powersInside = Math.floor(Math.log10(high) + TOLERANCE) - Math.ceil(Math.log10(low) - TOLERANCE) + 1;
  const narrow = powersInside < 2 || Math.log10(high / low) <= 1 + TOLERANCE;
  const labelOf = (value: number) => {
    const exponent = SI_UNITS.has(unit ?? "") ? siExponent(value) : 0;
    return formatNumber(inPrefix(value, exponent), 3) + siPrefix(exponent);
  };
  const ticks: Tick[] = [];
  for (let decade = first; decade <= last; decade++)
    for (let digit = 1; digit <= 9; digit++) {
      const value = Number(`${digit}e${decade}`);
      if (value < low * (1 - TOLERANCE) || value > high * (1 + TOLERANCE)) continue;
      const labelled = digit === 1 ? (decade - first) % every === 0 : narrow && (digit === 2 || digit === 5);
      ticks.push({ value, label: labelled ? labelOf(value) : "", major: digit === 1 });
    }
  return ticks;
}

/** 1, 2 or 5 times a power of ten. */
export function niceStep(span: number, count = 6): number {
  if (!(span > 0 && Number.isFinite(span))) return 1;
  const rough = span / Math.max(1, count);
  const power = 10 ** Math.floor(Math.log10(rough));
  const times = rough / power;
  return power * (times < 1.5 ? 1 : times < 3.5 ? 2 : times < 7.5 ? 5 : 10);
}

/**
 * The exponent of an axis' prefix. One that only just reaches a prefix takes the one below:
 * 0.5 to 1.5 GHz reads in MHz.
 */
export function axisExponent(a: number, b: number): number {
  const high = Math.max(Math.abs(a), Math.abs(b));
  const exponent = siExponent(high);
  const low = Math.min(Math.abs(a), Math.abs(b)) / 10 ** exponent;
  const onlyJust = high / 10 ** exponent < 2 && low >= 0.1 && low < 1;
  return onlyJust && exponent > MIN_EXPONENT ? exponent - 3 : exponent;
}
