// Numbers as people type them for a simulation, and as they are written back for people and for ngspice. The scales are
// SPICE's: M is milli, Meg is mega, and an F behind a number is femto.

/** In the order in which they are tested: "meg" and "mil" come before "m". */
const SCALE: readonly (readonly [prefix: RegExp, factor: number])[] = [
  [/^meg/i, 1e6],
  [/^mil/i, 25.4e-6],
  [/^t/i, 1e12],
  [/^g/i, 1e9],
  [/^k/i, 1e3],
  [/^m/i, 1e-3],
  [/^[uµμ]/i, 1e-6],
  [/^n/i, 1e-9],
  [/^p/i, 1e-12],
  [/^f/i, 1e-15],
];

const PREFIXES: readonly (readonly [factor: number, people: string, spice: string])[] = [
  [1e12, "T", "T"],
  [1e9, "G", "G"],
  [1e6, "M", "Meg"],
  [1e3, "k", "k"],
  [1, "", ""],
  [1e-3, "m", "m"],
  [1e-6, "µ", "u"],
  [1e-9, "n", "n"],
  [1e-12, "p", "p"],
  [1e-15, "f", "f"],
];

const NUMBER = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?/i;

/** KiCad's notation, with the scale in place of the decimal point: 4k7, 2R2. */
export const INFIX = /^([+-]?\d+)(meg|[tgkmuµμnpfr])(\d+)/i;

const AFTER_NUMBER = /^(?:meg|mil|[tgkmuµμnpfr])?\d*[a-zΩ]*$/i;

/**
 * The number with which the text begins; a unit or anything else behind it is ignored. Null for "1,5", as
 * SPICE would take the 1 alone.
 */
export function parseSpiceNumber(text: string): number | null {
  const trimmed = text.trim();
  const infix = INFIX.exec(trimmed);
  if (infix) return scaled(Number(`${infix[1]}.${infix[3]}`), infix[2]!);
  const number = NUMBER.exec(trimmed)?.[0];
  if (number === undefined || !Number.isFinite(Number(number))) return null;
  const rest = trimmed.slice(number.length);
  return /^,\d/.test(rest) ? null : scaled(Number(number), rest);
}

/** Whether the whole text is one number, with at most a scale and a unit. */
export function isSpiceValue(text: string): boolean {
  const trimmed = text.trim();
  return parseSpiceNumber(trimmed) !== null && AFTER_NUMBER.test(trimmed.replace(NUMBER, ""));
}

/**
 * The first of a list's words in which a comma seems to stand for the decimal point: "1,5" in "0 1,5 1k". In "1,2,3" it
 * parts the numbers, and so it does in "0,0 1m,5" where they come in pairs.
 */
export function decimalComma(list: string, inPairs = false): string | undefined {
  const words = list
    .replace(/\s+,|,(?:\s+|$)/g, " ")
    .trim()
    .split(/\s+/);
  const joined = words.filter((word) => word.includes(","));
  const parts = words.length === 1 || (inPairs && joined.length === words.length);
  return parts ? undefined : joined[0];
}

export const POINT_OR_BLANK = "write decimals with a point, and blanks between numbers";

/** Digits for what somebody typed: it is told as it is, and without what a double adds behind. */
export const AS_TYPED = 12;

/** A typed number for people: with "s", "85u" reads "85 µs". What is no number stays as typed. */
export function inUnit(typed: string, unit: string): string {
  const value = parseSpiceNumber(typed);
  return value === null ? `${typed} ${unit}` : formatSi(value, unit, AS_TYPED);
}

/** For people: "4.7 kΩ". */
export function formatSi(value: number, unit = "", significant = 4): string {
  if (!Number.isFinite(value)) return String(value);
  const behind = (number: string, prefix = "") => (prefix || unit ? `${number} ${prefix}${unit}` : number);
  if (value === 0) return behind("0");
  // What would round to 1000 of one prefix is 1 of the next.
  const row = PREFIXES.find(([factor]) => factor * 0.9995 <= Math.abs(value));
  return row ? behind(digits(value / row[0], significant), row[1]) : behind(value.toExponential(significant - 1));
}

/** For the simulator, at its shortest: "4.7k", "1Meg". */
export function formatSpice(value: number, significant = 6): string {
  if (!Number.isFinite(value)) throw new Error(`Not a number: ${value}`);
  if (value === 0) return "0";
  const row = PREFIXES.find(([factor]) => factor * 0.9999995 <= Math.abs(value));
  if (row) return digits(value / row[0], significant) + row[2];
  return value.toExponential(significant - 1).replace(/\.?0*e/, "e");
}

/** The factor of the scale with which a text begins. */
export const scaleOf = (rest: string): number | null => SCALE.find(([prefix]) => prefix.test(rest))?.[1] ?? null;

/** Rounded to so many significant digits, without an exponent or trailing zeros. */
export function digits(value: number, significant: number): string {
  const [mantissa = "", exponent] = Math.abs(value)
    .toExponential(significant - 1)
    .split("e");
  const figures = mantissa.replace(".", "");
  const point = Number(exponent) + 1;
  const whole = point > 0 ? figures.slice(0, point).padEnd(point, "0") : "0";
  const fraction = (point > 0 ? figures.slice(point) : "0".repeat(-point) + figures).replace(/0+$/, "");
  return `${value < 0 ? "-" : ""}${whole}${fraction && `.${fraction}`}`;
}

// The bare product has a last bit of noise (100 × 1e-9 is not 1e-7), which would decide a limit that is just met.
function scaled(number: number, rest: string): number {
  const factor = scaleOf(rest);
  return factor === null ? number : Number((number * factor).toPrecision(15));
}
