// Checks what people and agents type into a bench (values, sources, an analysis) and writes it as ngspice reads it.
// Nothing throws: what is refused gives a short reason, before which the deck's writer puts what it concerns.

import { amountAmong, varies } from "@gavrovesk/protocol/partvalue";
import type { BenchAnalysis, FrequencySweep } from "@gavrovesk/protocol/sim/document";
import {
  decimalComma,
  digits,
  formatSi,
  formatSpice,
  INFIX,
  isSpiceValue,
  POINT_OR_BLANK,
  parseSpiceNumber,
} from "@gavrovesk/protocol/spice";
import { labelled } from "@gavrovesk/protocol/text";
import { probeNodes } from "./probes.js";

export interface Reason {
  reason: string;
}

export const isReason = (answer: unknown): answer is Reason =>
  typeof answer === "object" && answer !== null && "reason" in answer;

/** What an analysis and the probes may name. */
export interface DeckNames {
  /** The deck's node of a net, as somebody wrote that. */
  node(net: string): string | Reason;
  /** A part of the design, by its reference, or an element of the bench, by its id in any case. */
  element(target: string): NamedElement | Reason | undefined;
}

export interface NamedElement {
  name: string;
  letter: string;
  nets: readonly string[];
  ammeters: readonly { source: string }[];
}

export const PASSIVE_UNITS: Readonly<Record<string, string>> = { R: "Ω", C: "F", L: "H" };

const DIGITS = 12;
const MAX_STEPS = 5_000_000;
const FREQUENCY_ARGS: Readonly<Record<string, readonly number[]>> = { sin: [2], sffm: [2, 4], am: [2, 3] };
/** A source's DC value, which may be an expression: "5", "DC {vcc}". */
const DC = /^\s*(?:[+-]?[\d.]\S*|\{[^}]*\}|'[^']*')|\bdc\b(?:[\s=]+(?:[+-]?[\d.]\S*|\{[^}]*\}|'[^']*'))?/i;
const SOURCE_FN = /^(pulse|sin|pwl|exp|sffm|am)\s*\((.*)\)$/is;
/** A function without brackets, which ngspice takes as well: "pulse 0 5 0 1n". */
const BARE_FN = /\b(pulse|sin|pwl|exp|sffm|am)\s+((?:[+-]?[\d.][^\s,()]*(?:[\s,]+|$))+)/gi;
/** The blank before a unit: "5 V". */
const BEFORE_UNIT = /(?<=\d)\s+(?=[pnuµμmk]?[VA](?![\w(]))/g;
const SOURCE_FORMS = "a source takes a number, dc, ac, pulse(…), sin(…), pwl(…), exp(…), sffm(…) or am(…)";

/** The value at its shortest. */
export const shortest = (value: number): string => formatSpice(value, DIGITS);

/** A number as it was typed, unless ngspice reads that otherwise: it takes 1k5 for 1000, 3μ for 3 and 2A for 2e-18. */
export function forDeck(number: string): string {
  const misread = INFIX.test(number) || /μ|^[+-]?[\d.]+(?:e[+-]?\d+)?a/i.test(number);
  return misread && beginsWithNumber(number) ? shortest(parseSpiceNumber(number)!) : number;
}

export const beginsWithNumber = (text = ""): boolean => Number.isFinite(parseSpiceNumber(text));

/** One clean number for the deck. */
export const strictNumber = (text: string): string | null =>
  isSpiceValue(text) && beginsWithNumber(text) ? forDeck(text.trim()) : null;

/** "1Meg" for "1M", which is milli to SPICE and mega to whoever types it; null for any other number. */
export const megOf = (typed: string): string | null =>
  /^\s*[+-]?(?:\d*\.)?\d+M(?![eE][gG]|[iI][lL])/.test(typed) ? shortest(parseSpiceNumber(typed)! * 1e9) : null;

/** Of a number that is read in Ω or in Hz: "R1: “1M” is 1 mΩ here; write 1Meg". */
export function milliDoubt(what: string, typed: string, unit: "Ω" | "Hz"): string[] {
  const meg = megOf(typed);
  return meg === null ? [] : [`${what}: “${typed}” is ${formatSi(parseSpiceNumber(typed)!, unit)} here; write ${meg}`];
}

/**
 * Says of a resistor's, capacitor's or inductor's value that SPICE reads it as another than was meant: KiCad writes
 * "10K ohm" as "10. K", of which only the 10 counts, and an F behind a number is femto. `tail` is what the card has.
 */
export function misread(letter: string, tail: readonly string[], typed = tail.join(" ")): string | undefined {
  const [value = "", scale = ""] = tail;
  const whole = /^[+-]?[\d.]+$/.test(value) && /^(?:meg|[gkmuµμnp])$/i.test(scale) ? Number(value) + scale : null;
  const farads = letter === "C" ? /^([\d.]+)F$/.exec(value)?.[1] : undefined;
  // Without a scale it would be doubted again.
  const milli = farads && `${digits(Number(farads) * 1e3, DIGITS)}m`;
  const meant = whole ? (letter === "R" && megOf(whole)) || shortest(parseSpiceNumber(whole)!) : milli;
  const read = parseSpiceNumber(value);
  if (!read) return undefined;
  const example = UNSCALED.test(typed) && read >= LEAST_UNSCALED ? EXAMPLES[letter] : undefined;
  // A relay's coil has henries.
  const henries = letter === "L" ? `, or ${digits(read, DIGITS)}H if so meant` : "";
  const mend = meant || (example && `its scale, as in ${example}${henries}`);
  return mend && `“${typed}” is ${formatSi(read, PASSIVE_UNITS[letter])} here; write ${mend}`;
}

/** A capacitor's "104" or ".1", an inductor's "2R2" or "330M": codes, or a scale that goes without saying. */
const UNSCALED = /^\s*[\d.,]+\s*(?:[RMKJ]\d*|[Oo]hms?|Ω)?\s*$/;
const LEAST_UNSCALED = 1e-3;
const EXAMPLES: Readonly<Record<string, string>> = { C: "100n", L: "10u" };

const UNITS: Readonly<Record<string, RegExp>> = {
  R: /^(?:k|K|m|[Mm]eg)?(?:[Oo]hms?|Ω|R)$/,
  C: /^[pnuµμ]F$/i,
  L: /^[nuµμm]H$/i,
};

/**
 * What a resistor, capacitor or inductor has on its card, where KiCad kept what was typed: "10 uF 16V" begins with
 * 10uF, "10u25V" with 10u, and a shunt's "R005" is 0.005. A library's "R1206_4K7_1%" is 4.7k.
 */
export function valueWords(ref: string, letter: string, [value = "", ...rest]: readonly string[]): string[] {
  const [unit = "", ...others] = rest;
  const named = letter in PASSIVE_UNITS && value.includes("_") ? amountAmong(letter, value) : null;
  if (named && !varies(value) && !UNFITTED.test(value)) return [shortest(named), ...rest];
  if (/^[\d.]+$/.test(value) && UNITS[letter]?.test(unit)) return [value + unit, ...others];
  const rated = letter === "C" ? /^(\d+[pnuµμ])([\d.]+V.*)$/i.exec(value) : null;
  if (rated) return [rated[1]!, rated[2]!, ...rest];
  // In many a textbook R12 has no value but its name.
  const shunt = letter === "R" && value !== ref ? /^R(\d{2,})$/.exec(value) : null;
  return [shunt ? `0.${shunt[1]}` : value, ...rest];
}

const UNFITTED = /(?<![a-z\d])(?:DN[PIFM]|dn[pifm]|NC|NF)(?![a-z\d])/;

/** A value with its scale and unit: "4k7", "100nF", "120 " of "120 1%". */
const FIRST_VALUE = /^[+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?(meg|mil|[tgkmuµμnpfr]?)\d*(?:ohms?|[ΩFH])?/i;
/** A tolerance, a rating, a temperature, a frequency or a size; a bare number behind a blank is volts or so. */
const RATINGS =
  /±\s*[\d.]+\s*[pnuµ]?[FH]?|[\d.,/]*\d\s*(?:%|ppm|[µumk]?[VWA]\d*|°?C\b|[kMG]?Hz)|(?:(?<=(?<![x×]\s*)[\s/_])\d+(?:\.\d+)?|(?<![a-z\d.])\d{4})(?![a-z\d.])/gi;

/** A capacitor's dielectric, "X7R", and an inductor's resistance: "30mΩ", "0.1R". */
const OWN_RATINGS: Readonly<Record<string, RegExp>> = {
  C: /X\d[A-Z]/gi,
  L: /(?<![a-z\d.])[\d.]+\s*m?(?:R\d*|Ω|ohms?)(?![a-z\d])/gi,
};

/**
 * Whether SPICE's reading of a resistor's, capacitor's or inductor's value is surely what was meant. It takes the first
 * number alone: 5 F of a trimmer's "5/30pF", 10 Ω of "10 MOhm 1%".
 */
export function isClearValue(letter: string, text: string): boolean {
  // microfarads, or a bead's "100MHz 600R"
  if (UNFITTED.test(text) || /\dmfd|^[\d.]+\s*[kmg]hz/i.test(text)) return false;
  const [first = "", scale = ""] = FIRST_VALUE.exec(text) ?? [];
  const rest = text.slice(first.length);
  if (rest.trim() === "") return true;
  // "2R2" is 2.2 µH or pF
  const unscaled = scale === "" || /[fr]/i.test(scale);
  if (unscaled && (letter !== "R" || /^\s+(?:meg|[gkm])(?:ohms?|[ΩR])?(?![a-z])/i.test(rest))) return false;
  const others = rest.replace(OWN_RATINGS[letter] ?? "", "").replace(RATINGS, "");
  return !/(?:^|[^a-z\d])(?:[x×]\s*)?\d/i.test(others);
}

export function passiveValue(typed: string): string | Reason {
  const text = typed.trim();
  if (strictNumber(text) === null) return { reason: `“${text}” is not a value` };
  const value = parseSpiceNumber(text)!;
  return value > 0 ? shortest(value) : { reason: `“${text}” must be more than 0` };
}

export function sourceValue(typed: string): string | Reason {
  const text = typed.trim();
  if (text === "") return { reason: "empty" };
  if (/[\r\n]/.test(text)) return { reason: "one line only" };
  const plain = spelledOut(text);
  const words: string[] = plain.match(/[a-z]+\s*\([^()]*\)|[^\s()]+/gi) ?? [];
  if (words.join("").replace(/\s/g, "") !== plain.replace(/\s/g, ""))
    return { reason: `“${text}” is not a source value` };

  const pieces: string[] = [];
  for (let word = words.shift(); word !== undefined; word = words.shift()) {
    const call = SOURCE_FN.exec(word);
    const mode = word.toLowerCase();
    if (call) {
      const made = sourceFunction(call[1]!, call[2]!);
      if (isReason(made)) return made;
      pieces.push(made);
    } else if (mode === "dc" || mode === "ac") {
      if (!beginsWithNumber(words[0])) return { reason: `${mode} takes a number` };
      pieces.push(mode, forDeck(words.shift()!));
      if (mode === "ac" && strictNumber(words[0] ?? "") !== null) pieces.push(forDeck(words.shift()!));
    } else if (pieces.length === 0 && strictNumber(word) !== null) pieces.push("dc", forDeck(word));
    else return { reason: `“${word}” in “${text}” can’t be read: ${SOURCE_FORMS}` };
  }
  return pieces.join(" ");
}

const spelledOut = (source: string) => source.replace(BEFORE_UNIT, "").replace(BARE_FN, "$1($2) ");

/** A source's value with another DC value. */
export const withDc = (source: string, value: string): string =>
  `dc ${forDeck(value)} ${source.replace(DC, "").trim()}`.trim();

/** The arguments of a source's functions that are frequencies, as typed. */
export const frequenciesOf = (source: string): string[] =>
  [...spelledOut(source).matchAll(/\b(sin|sffm|am)\s*\(([^()]*)\)/gi)].flatMap(([, name, inside]) => {
    const args = inside!.split(/[\s,]+/).filter(Boolean);
    return args.filter((_, i) => FREQUENCY_ARGS[name!.toLowerCase()]!.includes(i));
  });

export function analysisLine(analysis: BenchAnalysis, names: DeckNames): string | Reason {
  switch (analysis.kind) {
    case "op":
      return ".op";
    case "dc": {
      const { source, start, stop, step } = analysis;
      const numbers = [number("start", start), number("stop", stop), positive("step", step)];
      const falls = parseSpiceNumber(stop)! < parseSpiceNumber(start)! && {
        reason: `stop ${stop} is below start ${start}: a DC sweep runs from its start up to its stop`,
      };
      return card(".dc", sourceName("swept", source, names), ...numbers, falls);
    }
    case "ac":
      return card(".ac", ...frequencies(analysis));
    case "tran": {
      const { step, stop, maxStep, start = maxStep && "0", uic } = analysis;
      const tooMany = Math.round(parseSpiceNumber(stop)! / parseSpiceNumber(step)!) > MAX_STEPS && {
        reason: "more than five million steps: a larger step, or a shorter stop",
      };
      return card(
        ".tran",
        positive("step", step),
        positive("stop", stop),
        start ? number("start", start) : maxStep && "0",
        maxStep && positive("maxStep", maxStep),
        tooMany,
        uic && "uic",
      );
    }
    case "noise": {
      const nodes = probeNodes(analysis.output, names.node);
      if (nodes.length === 1 && analysis.reference?.trim()) nodes.push(names.node(analysis.reference));
      if (nodes.length < 1 || nodes.length > 2) return { reason: 'output: a net, or two as "a,b"' };
      const output = nodes.find(isReason) ?? `v(${nodes.join(",")})`;
      return card(".noise", output, sourceName("input", analysis.source, names), ...frequencies(analysis));
    }
  }
}

/** About how much a run keeps of each vector, and what would make that less. */
export interface RunSize {
  points: number;
  /** For each point: 2 when they are complex. */
  values: number;
  unit: "steps" | "points";
  less: string;
}

export function runSize(analysis: BenchAnalysis): RunSize | null {
  const read = (text: string) => parseSpiceNumber(text) ?? Number.NaN;
  const size = (points: number, values: number, unit: RunSize["unit"], less: string) =>
    Number.isFinite(points) && points > 0 ? { points, values, unit, less: `fewer probes, ${less}` } : null;
  if (analysis.kind === "op" || analysis.kind === "noise") return null;
  const stop = read(analysis.stop);
  if (analysis.kind === "tran")
    return size(stop / read(analysis.maxStep || analysis.step), 1, "steps", "a shorter stop or a larger step");
  const start = read(analysis.start);
  if (analysis.kind === "dc")
    return size(Math.abs(stop - start) / read(analysis.step) + 1, 1, "points", "a larger step or a narrower sweep");
  if (!(start > 0 && stop > start)) return null;
  const { sweep, points } = analysis;
  const all = sweep === "lin" ? points : points * (sweep === "dec" ? Math.log10 : Math.log2)(stop / start) + 1;
  return size(all, 2, "points", "fewer points or a narrower sweep");
}

function sourceFunction(name: string, inside: string): string | Reason {
  const args = inside.split(/[\s,]+/).filter(Boolean);
  const isPwl = /pwl/i.test(name);
  const unclear = decimalComma(inside, isPwl);
  if (unclear) return { reason: `“${unclear}” in ${name}(…): ${POINT_OR_BLANK}` };
  if (args.length === 0 || !args.every((arg) => beginsWithNumber(arg))) return { reason: `${name}(…) takes numbers` };
  if (isPwl && args.length % 2 === 1) return { reason: "pwl(…) takes time, value pairs" };
  return `${name.toLowerCase()}(${args.map(forDeck).join(" ")})`;
}

/** The words as a card, or the first reason among them. */
const card = (...words: (string | Reason | false | undefined)[]): string | Reason =>
  words.find(isReason) ?? words.filter(Boolean).join(" ");

const number = (field: string, text: string): string | Reason =>
  strictNumber(text) ?? { reason: text.trim() === "" ? `${field} is needed` : `${field} “${text}” is not a number` };

function positive(field: string, text: string): string | Reason {
  const read = number(field, text);
  return isReason(read) || parseSpiceNumber(text)! > 0 ? read : { reason: `${field} must be more than 0` };
}

const frequencies = ({ sweep, points, start, stop }: FrequencySweep) => [
  sweep,
  Number.isInteger(points) && points >= 1 && points <= 10000 ? String(points) : { reason: "points: 1 to 10000" },
  positive("start", start),
  positive("stop", stop),
  parseSpiceNumber(stop)! < parseSpiceNumber(start)! && {
    reason: `stop ${stop} is below start ${start}${labelled(": M is milli; write ", megOf(stop))}`,
  },
];

function sourceName(role: "swept" | "input", source: string, names: DeckNames): string | Reason {
  const element = names.element(source);
  if (isReason(element)) return element;
  return element && /^[VI]$/.test(element.letter)
    ? element.name
    : { reason: `the ${role} source ${source} is not a V or I source of the circuit` };
}
