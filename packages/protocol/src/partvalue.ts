// The values of parts, and whether a part number may still stand once the value has changed.

import { normMpn } from "./brief.js";
import { allNumbers, fieldsIn, isSourcingField, type PartFields, partNumbers } from "./fabs.js";
import { itemName } from "./kicad/libid.js";
import { isIc } from "./kicad/refs.js";
import { escapeRegExp, placeOfQuery } from "./text.js";

/** Micro has three spellings: u, the micro sign and the Greek letter. */
export const PREFIXES: ReadonlyMap<string, number> = new Map(
  Object.entries({
    p: 1e-12,
    n: 1e-9,
    u: 1e-6,
    "\u00b5": 1e-6,
    "\u03bc": 1e-6,
    m: 1e-3,
    k: 1e3,
    K: 1e3,
    M: 1e6,
    G: 1e9,
  }),
);

/** "100nF", "4k7", "10kR", "10 uF", "1%"; "1Meg" as SPICE writes it. */
const VALUE_LIKE =
  /^(\d+)(?:[.,](\d+))?\s*(?:([Mm][Ee][Gg]|[pnu\u00b5\u03bcmkKMGR])(\d*))?\s*(?:[FH\u03a9RVWA%]|ohms?|Hz)?$/;

/** Whether a resistor's value, "10k NTC", or its symbol's name tells that it is no resistor of one value. */
export const varies = (text: string): boolean =>
  /(?<![a-z])(?:[NP]TC|LDR|VDR|thermistor|varistor)(?![a-z])/i.test(text);

export interface Unfitted {
  /** Nobody fits it: KiCad's own "do not populate" says so, or its value. */
  dnp?: true;
  /** Only its value says so, "100n DNP", or a field. What copies KiCad's marks takes `partFlags`. */
  unmarked?: true;
}

const WORDS = "(?:DNP|DNF|DNI|do not (?:populate|place|fit))";
const SAYS_UNFITTED = new RegExp(`(?<![a-z])${WORDS}(?![a-z])`, "i");
const ONLY_UNFITTED = new RegExp(`^\\s*${WORDS}[.!]?\\s*$`, "i");

/** Fields about the part itself. One of another name may be about a variant: "Lite: DNP". */
const REMARKS =
  /^(?:notes?|comments?|remarks?|config|status|assembly|populat(?:e|ion)|fit(?:ted)?|mount(?:ing)?|stuff(?:ing)?)$/i;

export const saysUnfitted = (value: string): boolean => SAYS_UNFITTED.test(value);

/**
 * Whatever reads parts from a file decides by this whether they are fitted: many write it in the value alone, and up to
 * KiCad 6, which had no mark for it, many had a field "DNP", or a note that says so and nothing else.
 */
export function unfittedBy(isMarked: boolean, value: string, fields: PartFields = {}): Unfitted {
  if (isMarked) return { dnp: true };
  const isSaid = (name: string, text: string) =>
    name === "DNP"
      ? saysUnfitted(text) || /^(?:yes|true|x|1)$/i.test(text)
      : isOnlyUnfitted(text) && REMARKS.test(name);
  return saysUnfitted(value) || fieldsIn(fields).some(([name, text]) => isSaid(name, text))
    ? { dnp: true, unmarked: true }
    : {};
}

const isOnlyUnfitted = (text: string): boolean => ONLY_UNFITTED.test(text);

/** The fields of a fitted part that say of something, perhaps of a variant, that it isn't. */
export const doubtsFitted = (fields: PartFields): string[] =>
  fieldsIn(fields).flatMap(([name, text]) => (isOnlyUnfitted(text) ? name : []));

/** KiCad's own marks of a part. */
export const partFlags = ({ dnp, unmarked, excludeFromBom }: Unfitted & { excludeFromBom?: true }) => ({
  dnp: dnp === true && !unmarked,
  excludeFromBom: excludeFromBom === true,
});

/** Null for a text that is no component value. */
export function valueNumber(text: string): number | null {
  const [, whole, fraction, prefix = "R", decimals] = VALUE_LIKE.exec(text.trim()) ?? [];
  return whole === undefined
    ? null
    : Number(`${whole}.${fraction ?? (decimals || "0")}`) * (PREFIXES.get(prefix[2] ? "M" : prefix) ?? 1);
}

export function sameValue(a: string, b: string): boolean {
  const [x, y] = [valueNumber(a), valueNumber(b)];
  return x === null || y === null ? normMpn(a) === normMpn(b) : isClose(x, y);
}

/**
 * Whether two values are one part's: "0.1u" and "100n", "10k" and "10k 1%", but not "100n 16V" and "100n 50V", nor
 * "10k" and "10k NTC", whose word is no rating.
 */
export function readsAlike(a: string, b: string): boolean {
  const [one, other] = [a, b].map(ratedValue);
  if (!one || !other) return sameValue(a, b);
  return isClose(one.amount, other.amount) && (!one.rating || !other.rating || one.rating === other.rating);
}

function ratedValue(value: string): { amount: number; rating: string } | null {
  const whole = valueNumber(value);
  if (whole !== null) return { amount: whole, rating: "" };
  const [first = "", ...ratings] = value.trim().split(/[\s/;]+/);
  const amount = valueNumber(first);
  return amount !== null && ratings.every((word) => /\d/.test(word))
    ? { amount, rating: normMpn(ratings.join(" ")) }
    : null;
}

const isClose = (a: number, b: number) => Math.abs(a - b) <= 1e-9 * Math.max(a, b);

/** Whether one part is bought for both amounts: who draws 50 Ω gets 49.9 Ω. */
export const isBoughtAlike = (a: number, b: number) => Math.abs(a - b) <= 0.01 * Math.max(a, b);

/**
 * Whether a number that a part had with one value is hardly that of another: the value is a quantity, or the number
 * names the old one. A number that names the new value stands: then the value was corrected.
 */
export function isOutgrown(number: string, was: string, now: string, ref = "", footprint = ""): boolean {
  const [old = null, next = null] = [was, now].map(
    (value) => quantity(value) ?? (isPassive(ref) ? amountAmong(ref[0]!, value) : null),
  );
  const isQuantity = !isNamed(ref, footprint);
  if (isQuantity && bearsLess(number, was, now)) return true;
  if (namesValue(number, now)) return false;
  if (old !== null && next !== null && isQuantity) {
    if (!isBoughtAlike(old, next)) return !namesValue(number, now, next);
    // Two names with the same amount may be of two packages.
    if (quantity(was) !== null || quantity(now) !== null) return false;
  }
  if (MAKERS_NUMBER.test(was.trim()) && OF_PASSIVE.test(now.trim())) return !namesValue(was, now);
  return namesValue(number, was) && !sameValue(was, now);
}

/** Whether a number was for a lower voltage than the part has now, and doesn't name this: 470u 16V, now 470u 25V. */
function bearsLess(number: string, was: string, now: string): boolean {
  const [old, next] = [ratedVolts(was), ratedVolts(now)];
  if (old === null || next === null || next <= old) return false;
  const code = VOLT_CODES.get(next);
  return !code || !codesOf(quantity(now)!).some((digits) => new RegExp(`${code}${digits}`).test(normMpn(number)));
}

/** The voltage behind an amount: 16 of "470u 16V". */
function ratedVolts(value: string): number | null {
  const [, volts] = /[\s/;](\d+(?:[.,]\d+)?)\s?V(?:DC)?(?![A-Z])/i.exec(value) ?? [];
  return volts === undefined || quantity(value) === null ? null : Number(volts.replace(",", "."));
}

/** Most makers of capacitors write these right before the value: GRM188R7 1H 104 is for 50 V. */
const VOLT_CODES: ReadonlyMap<number, string> = new Map([
  [4, "0G"],
  [6.3, "0J"],
  [10, "1A"],
  [16, "1C"],
  [25, "1E"],
  [35, "1V"],
  [50, "1H"],
  [63, "1J"],
  [100, "2A"],
]);

/** Stands as the value of symbols that are made for one part. */
const MAKERS_NUMBER = /^(?=.*[A-Z])(?=.*\d{3})[A-Z\d-]{9,}$/i;

/** Whether a text has a maker's number for the old value that is none for the new one: a substitute for the old part. */
export const isSubstituteFor = (text: string, was: string, now: string): boolean =>
  text.split(/[^A-Z\d-]+/i).some((word) => MAKERS_NUMBER.test(word) && namesValue(word, was) && !namesValue(word, now));

/** Farads, henries and ohms: makers write these into their numbers, but seldom volts and hertz. */
const OF_PASSIVE = /^[\d.,]+\s*(?:[pnu\u00b5\u03bcRFH\u03a9]|[kK](?!Hz)|ohm)/;

/**
 * What a text that repeats its part's old value says with the new one: "10k" beside the value RES_10K_1%. Undefined for
 * a text that says something else, or stays true; null where the new one can't be told from the value, as of "10k NTC".
 */
export function followingText(text: string, was: string, now: string, ref = ""): string | null | undefined {
  const [own, old, next] = [text.trim(), was.trim(), now.trim()];
  if (own === "" || own === "~" || old === next) return undefined;
  const [amount, told] = [firstValue(own), firstValue(next)];
  const isIn = (value: string) => {
    if (amount === null) return false;
    const its = quantity(value);
    return its === null ? isPassive(ref) && isWrittenIn(value, amount) : isClose(its, valueNumber(amount)!);
  };
  if (own === old && (told !== null || !isIn(next))) return next === "" || next === "~" ? null : next;
  // a tolerance, a power or a voltage is another fact
  if (amount === null || /[%WVA]$/.test(amount) || !isIn(old) || isIn(next)) return undefined;
  return amount === own ? told : null;
}

/** The amount that a value begins with: "10k" of "10k 1%". */
function firstValue(value: string): string | null {
  const [first = ""] = value.split(/[\s/;]/);
  return [value, first].find((text) => valueNumber(text) !== null) ?? null;
}

const isWrittenIn = (number: string, amount: string): boolean =>
  namesValue(number, amount) ||
  (/[a-z]/i.test(amount) && new RegExp(`(?<![\\d.])${escapeRegExp(normMpn(amount))}`).test(normMpn(number)));

/** Whether a field is about the part itself, and so not true of another. */
export const tellsPart = (field: string): boolean =>
  field === "Datasheet" || field === "Description" || isSourcingField(field);

/** Whether a part is a resistor, capacitor or inductor: only their values surely tell what is bought. */
export const isPassive = (ref: string): boolean => /^[RCL]\d/.test(ref);

/**
 * Whether a part's value is often what it is for ("12V IN"), not what is bought: connectors, switches and test points.
 * What was exchanged for one keeps its reference, so its footprint's library tells it, too.
 */
export const isNamed = (ref: string, footprint = ""): boolean =>
  /^(?:J|CN|CON|USB|SW|TP)\d/.test(ref) || /^(?:Connector|TerminalBlock|TestPoint|Button_Switch)/.test(footprint);

export interface Valued {
  ref?: string;
  /** Its library and name. */
  footprint?: string;
  value: string;
  fields: PartFields;
}

/** The numbers by which a changed part would still be bought with its old value. */
export const outgrownNumbers = (was: Valued, now: Valued): [name: string, number: string][] =>
  outgrownOf(keptNumbers(was.fields, now.fields), was.value, now);

function keptNumbers(was: PartFields, now: PartFields): [name: string, number: string][] {
  const old = new Set(allNumbers(was).map(([, number]) => number));
  return allNumbers(now).filter(([, number]) => old.has(number));
}

export interface Packed {
  footprint: string;
  fields: PartFields;
}

/**
 * The numbers by which a part would still be bought in its old package, which doesn't fit its new footprint. One that
 * begins as the new footprint's name says vouches for all: then the footprint was corrected.
 */
export function otherPackage(was: Packed, now: Packed): { from: string; numbers: [name: string, number: string][] } {
  const [from, to] = [was, now].map(({ footprint }) => packageOf(footprint)) as [string, string];
  const numbers = from && to && from !== to ? keptNumbers(was.fields, now.fields) : [];
  const isNamed = numbers.some(([, number]) => {
    const [old, own] = [from, to].map((name) => seriesIn(name, number).length) as [number, number];
    return own > 0 && own >= old;
  });
  return { from, numbers: isNamed ? [] : numbers };
}

/** The longest word of a footprint's name with which a part's number begins, as in "L_Bourns_SRN6045TA". */
const seriesIn = (footprint: string, number: string): string =>
  footprint
    .split(/[-_ ]/)
    .filter((word) => word.length >= 5 && /\d/.test(word) && normMpn(number).startsWith(word.toUpperCase()))
    .sort((a, b) => b.length - a.length)[0] ?? "";

/** A footprint's name without how its pads are made. */
const packageOf = (footprint: string): string =>
  itemName(footprint).replace(/(?:_Pad\d[^_]*|_HandSolder(?:ing)?|_ThermalVias)+$/i, "");

/** Of the numbers that a part kept. One that names the new value vouches for all: then the value was corrected. */
export function outgrownOf(
  kept: [name: string, number: string][],
  was: string,
  { ref, value, footprint }: Omit<Valued, "fields">,
): [name: string, number: string][] {
  const outgrown = kept.filter(([, number]) => isOutgrown(number, was, value, ref, footprint));
  return kept.some((one) => namesValue(one[1], value) && !outgrown.includes(one)) ? [] : outgrown;
}

/** What a library symbol is made for, and the numbers that it brings. */
export interface SymbolPart {
  value: string;
  numbers: [name: string, number: string][];
}

/** The numbers that a resistor, capacitor or inductor has from its library symbol, though that is for another value. */
export function symbolsNumbers({ ref, value, fields }: Valued & { ref: string }, symbol: SymbolPart) {
  const own = new Map(symbol.numbers);
  const kept = partNumbers(fields).filter(([name, number]) => own.get(name) === number);
  const vouched = kept.some(([, number]) => namesValue(number, value));
  return isPassive(ref) && !vouched && isForAnother(ref[0]!, symbol.value, value) ? kept : [];
}

function isForAnother(kind: string, symbol: string, value: string): boolean {
  const own = amountOf(kind, symbol) ?? amountAmong(kind, symbol);
  const drawn = amountOf(kind, value);
  if (own !== null) {
    const amount = drawn ?? amountAmong(kind, value);
    return amount !== null && !isBoughtAlike(own, amount);
  }
  if (drawn === null) return false;
  return MAKERS_NUMBER.test(symbol) && VALUE_CODE[kind]?.test(symbol) === true && !namesValue(symbol, value);
}

/** Null where it isn't sure: a capacitor's "0.1" means microfarads, and some makers' numbers are all digits. */
function amountOf(kind: string, value: string): number | null {
  const amount = /^\d{5,}$/.test(value.trim()) ? null : quantity(value);
  return amount !== null && kind !== "R" && amount >= 1e-3 ? null : amount;
}

/**
 * The resistance (`kind` R), capacitance (C) or inductance (L) in a name that tells all that a part is, as some
 * libraries have it: "R1206_4K7_1%_0.25W", "CTEB_2.2UF_35V". Null where there is none, or more than one.
 */
export function amountAmong(kind: string, name: string): number | null {
  const prefixes = kind === "R" ? "RKM" : "PNU";
  const amounts = name.split("_").flatMap((fact) => {
    const [, whole, dotted, letter = "", decimals] = /^(\d+)(?:\.(\d+))?([RKMPNU])(\d*)[FH]?$/i.exec(fact) ?? [];
    const scale = letter.toUpperCase();
    if (!scale || !prefixes.includes(scale)) return [];
    const figures = Number(`${whole}.${dotted ?? (decimals || "0")}`);
    return figures * (letter === "m" ? 1e-3 : LETTERS[scale as keyof typeof LETTERS]);
  });
  return amounts.length === 1 ? amounts[0]! : null;
}

/**
 * Where a maker's number surely holds a value: before the letter of a tolerance, or at the end. 220M may be the
 * microfarads of an electrolytic capacitor, and each maker of inductors has a way of its own.
 */
const VALUE_CODE: Readonly<Record<string, RegExp>> = {
  R: /\d[RKM]\d*(?=L?$|[BDFGJ])|(?<!\d)[1-9]\d{2,3}(?=[BDFGJTVX]|$)/i,
  C: /(?:10|12|15|18|22|27|33|39|47|56|68|82)(?:\d(?=[BCDFGJKZ]|$)|[1-9](?=M))/i,
};

/** Behind it may stand a tolerance or a voltage: "100n 50V", "10k/1%". */
export const quantity = (value: string) => valueNumber(firstValue(value.trim()) ?? "");

/**
 * Which of a part's texts, the first of them its reference and its value, holds a query, as `placeOfQuery` tells it:
 * "0.1uF" is there where "100n" is drawn.
 */
export function placeOfPart(query: string, texts: readonly [ref: string, value: string, ...others: string[]]): number {
  const at = placeOfQuery(query, texts);
  const [ref, value] = texts;
  const isIts = (word: string) => {
    const [asked, own] = [unitOf(word), unitOf(firstValue(value) ?? "") ?? UNITS[ref[0]!]];
    return /\d.*\D/.test(word) && sameAmount(word, value) && (!asked || asked === own);
  };
  if (at >= 0) return at;
  if (isIts(query.trim())) return 1;
  const words = query.trim().split(/\s+/);
  return words.every((word) => isIts(word) || placeOfQuery(word, texts) >= 0) ? texts.length : -1;
}

const sameAmount = (word: string, value: string) => {
  const [asked, own] = [valueNumber(word), quantity(value)];
  return asked !== null && own !== null && isClose(asked, own);
};

const UNITS: Readonly<Record<string, string>> = { C: "F", L: "H", R: "\u03a9" };

/** Undefined for an amount without one. */
const unitOf = (amount: string): string | undefined =>
  /(?:[FHVWA%\u03a9]|Hz|ohms?)$/.exec(amount)?.[0].replace(/^ohms?$/, "\u03a9");

/** Whether a value says how much a part has, not which one it is, as "3906" does of a transistor and "4017" of a chip. */
export const isAmount = (ref: string, value: string): boolean =>
  quantity(value) !== null && !(/^\d{3,}$/.test(value.trim()) && (isIc(ref) || /^[QD]\d/.test(ref)));

/** A resistor's, in Ω, also where its value is its name in a library that tells all; each of a network's ("4x10k"). */
export const ohmsOf = (value: string): number | null =>
  quantity(value.replace(/^\s*\d+\s*[x×]\s*(?=\d)/i, "")) ?? amountAmong("R", value);

/** Whether a maker's number holds the value, in one of the ways in which they write it. */
export function namesValue(number: string, value: string, amount = quantity(value)): boolean {
  const text = normMpn(number);
  // LCSC only counts its parts: C1002 is no 10k.
  if (/^C\d+$/i.test(text)) return false;
  if (amount === null) return value.trim().length > 3 && text.includes(normMpn(value));
  return codesOf(amount).some((code) => new RegExp(`${code}(?!\\d*[1-9])`).test(text));
}

const LETTERS = { R: 1, K: 1e3, M: 1e6, P: 1e-12, N: 1e-9, U: 1e-6 };

/** Patterns of how makers write a value into their numbers: 2.2 kΩ as 2K2, 222 and 2201. */
function codesOf(amount: number): string[] {
  // 10R and 1000 are no zero.
  if (amount === 0) return ["(?<![1-6]0*)0R", "(?<![1-9]0*)000", "0000"];
  // Capacitors count in picofarads, inductors in microhenries.
  const units = amount < 1e-3 ? [1e-12, 1e-6] : [1];
  const letters = [...Object.entries(LETTERS), ...units.map((unit) => ["R", unit] as const)].flatMap(
    ([letter, unit]) => {
      const figures = Number((amount / unit).toPrecision(4));
      const [whole, decimals = ""] = String(figures).split(".");
      // X7R1H is a capacitor's dielectric and voltage.
      if (figures < 1) return letter === "R" && decimals ? `(?<!X\\d)R${decimals}` : [];
      return figures < 1000 ? `${whole}${letter}${decimals}` : [];
    },
  );
  const digits = units.flatMap((unit) =>
    [2, 3].flatMap((count) => {
      const [figures = "", exponent] = (amount / unit).toExponential(count - 1).split("e");
      const zeros = Number(exponent) - count + 1;
      return zeros >= 0 && zeros < 10 ? `${figures.replace(".", "")}${zeros}` : [];
    }),
  );
  return [...letters, ...digits];
}
