// How numbers read everywhere in the UI: significant digits, a true minus sign, SI prefixes.

export const MINUS = "−";

export const SI_PREFIXES: Readonly<Record<number, string>> = {
  [-15]: "f",
  [-12]: "p",
  [-9]: "n",
  [-6]: "µ",
  [-3]: "m",
  0: "",
  3: "k",
  6: "M",
  9: "G",
  12: "T",
};

/** The units that take a prefix. */
export const SI_UNITS: ReadonlySet<string> = new Set(["Hz", "V", "A", "W", "Ω", "s", "H", "F", "S", "V/√Hz", "A/√Hz"]);

export const MIN_EXPONENT = -15;
const MAX_EXPONENT = 12;
const MAX_DECIMALS = 12;

/** "4.7 kΩ", "−12.3 dB". The prefix is chosen before rounding, so 999 960 Hz reads "1000 kHz". */
export function formatQuantity(value: number, unit?: string | null, digits = 4): string {
  if (!unit) return formatNumber(value, digits);
  if (!SI_UNITS.has(unit) || !Number.isFinite(value)) return `${formatNumber(value, digits)} ${unit}`;
  const exponent = siExponent(value);
  const mantissa = inPrefix(value, exponent);
  // Below the smallest prefix, digits don't follow the value down: what is left is numerical noise.
  const tiny = exponent === MIN_EXPONENT && Math.abs(mantissa) < 1;
  const text = tiny ? trimZeros(formatFixed(mantissa, digits - 1)) : formatNumber(mantissa, digits);
  return text === "0" ? `0 ${unit}` : `${text} ${siPrefix(exponent)}${unit}`;
}

/**
 * What a solver found, rounded before the prefix is chosen: with its last digits' noise −1 mA would read "−1000 µA".
 */
export const solvedQuantity = (value: number, unit?: string | null, digits = 4): string =>
  formatQuantity(Number(value.toPrecision(digits)), unit, digits);

/** To that many significant digits, without trailing zeros. Whole digits are never dropped. */
export function formatNumber(value: number, digits = 4): string {
  if (Number.isNaN(value)) return "—";
  if (!Number.isFinite(value)) return value > 0 ? "∞" : `${MINUS}∞`;
  return trimZeros(formatFixed(value, digits - 1 - Math.floor(Math.log10(Math.abs(value)))));
}

export const fixedOrDash = (value: number | null | undefined, decimals = 2): string =>
  typeof value === "number" && Number.isFinite(value) ? formatFixed(value, decimals) : "—";

export function secondsText(seconds: number): string {
  const whole = Math.round(seconds);
  return whole < 60 ? `${whole} s` : `${Math.floor(whole / 60)} min ${whole % 60} s`;
}

const fixedFormats: Intl.NumberFormat[] = [];

/**
 * With that many decimals, at most 12. Halves go away from zero as the number is written: `toFixed` makes 85.05 "85.0".
 */
export function formatFixed(value: number, decimals: number): string {
  const places = Math.min(Math.max(decimals, 0), MAX_DECIMALS);
  fixedFormats[places] ??= new Intl.NumberFormat("en", {
    useGrouping: false,
    minimumFractionDigits: places,
    maximumFractionDigits: places,
  });
  const text = fixedFormats[places].format(Math.abs(value));
  return value < 0 && /[1-9∞]/.test(text) ? MINUS + text : text;
}

/** The engineering exponent: a multiple of 3 that has a prefix. */
export function siExponent(value: number): number {
  if (value === 0 || !Number.isFinite(value)) return 0;
  return Math.min(Math.max(Math.floor(Math.log10(Math.abs(value)) / 3) * 3, MIN_EXPONENT), MAX_EXPONENT);
}

export const siPrefix = (exponent: number): string => SI_PREFIXES[exponent] ?? "";

/**
 * The value over 10 to the exponent. Its decimal point is moved, since dividing would turn some halves into 0.4999….
 */
export function inPrefix(value: number, exponent: number): number {
  const [digits, own] = value.toExponential().split("e");
  return Number(`${digits}e${Number(own) - exponent}`);
}

const trimZeros = (text: string): string => (text.includes(".") ? text.replace(/\.?0*$/, "") : text);

/** In "1,125" the comma may stand for the decimal point or part the thousands. */
const UNCLEAR = /^[+-]?[1-9]\d{0,2},\d{3}$/;

/**
 * A plain decimal number as it is typed, with a point or a comma; null for anything else, and where a comma is unclear.
 */
export function parseNumber(text: string): number | null {
  const typed = text.trim();
  const plain = typed.replace(",", ".");
  const isNumber = !UNCLEAR.test(typed) && /^[+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?$/i.test(plain);
  return isNumber && Number.isFinite(Number(plain)) ? Number(plain) : null;
}

/**
 * How to write a number whose comma is unclear; null for any other text.
 * @param whole a point is as unclear, since the number has no decimals
 */
export function unclearText(text: string, whole = false): string | null {
  const typed = whole ? text.trim().replace(".", ",") : text.trim();
  if (!UNCLEAR.test(typed)) return null;
  const decimal = Number(typed.replace(",", "."));
  const readings = [...(whole && !Number.isInteger(decimal) ? [] : [decimal]), typed.replace(",", "")];
  return `unclear: write ${readings.join(" or ")}`;
}
