// Schematics write one part in many ways: with a packaging suffix, behind its maker's name, as a distributor's number,
// or as a bare value. This is how such texts are matched with a candidate.

import { once } from "@gavrovesk/kicad/util";
import { distributorNumber, mpnBase, normMpn } from "@gavrovesk/protocol/brief";
import type { BriefFunction, Candidate } from "@gavrovesk/protocol/brief/document";
import type { MatchGrade } from "@gavrovesk/protocol/brief/status";
import { LCSC_FIELDS, MPN_FIELDS } from "@gavrovesk/protocol/fabs";
import type { NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { sameValue, valueNumber } from "@gavrovesk/protocol/partvalue";
import { joined } from "@gavrovesk/protocol/text";

export const LCSC_NUMBER = /^C\d{3,9}$/;

export type PlacedPart = Pick<NetlistPart, "ref" | "value" | "fields" | "dnp"> &
  Partial<Pick<NetlistPart, "footprint" | "lib">>;

/**
 * The references of the design's parts that are this candidate. An LCSC number alone names only a part placed by value.
 * A value alone is many parts': where the candidate's function names all that it needs, it counts for these only.
 */
export function placedRefs(
  candidate: Candidate,
  parts: readonly PlacedPart[],
  { refs, qty }: Pick<BriefFunction, "refs" | "qty"> = { refs: [], qty: 1 },
): string[] {
  const base = mpnBase(candidate.mpn);
  const { value } = candidate;
  const normValue = value ? normMpn(value) : null;
  const lcsc = candidate.lcsc?.toUpperCase();
  const byValue = placedByValue(candidate);
  const isIt = (part: PlacedPart) => {
    const its = namesOf(part);
    if (its.bases.has(base)) return true;
    if (byValue && lcsc && its.lcsc === lcsc && (!value || sameValue(part.value, value))) return true;
    if (refs.length >= qty && !refs.includes(part.ref)) return false;
    return its.value === normValue && !its.hasMpn && (!its.lcsc || !lcsc || its.lcsc === lcsc);
  };
  return parts
    .filter(isIt)
    .map(({ ref }) => ref)
    .sort(naturalOrder);
}

/** Worked out once for each part of a netlist, since every candidate is compared with every part. */
const namesOf = once((part: PlacedPart) => {
  const mpn = fieldOf(part, MPN_FIELDS);
  const bases = new Set([...spellings(mpn), ...spellings(part.value)].map(mpnBase));
  return { bases, hasMpn: mpn !== "", value: normMpn(part.value), lcsc: fieldOf(part, LCSC_FIELDS).toUpperCase() };
});

/** The first field of such a name that says something; empty when there is none. */
export const fieldOf = ({ fields }: Pick<PlacedPart, "fields">, names: RegExp): string =>
  Object.entries(fields).find(([name, value]) => names.test(name) && value !== "" && value !== "~")?.[1] ?? "";

/** By which one tells a part from the chosen one: its part number, else its value and the LCSC number. */
export const partMpn = (part: PlacedPart): string =>
  fieldOf(part, MPN_FIELDS) || joined([part.value, fieldOf(part, LCSC_FIELDS)], " ");

// Part numbers. `norm` and `base` are the candidate's, from `normMpn` and `mpnBase`.

/** The maker's part number inside one of Mouser's. */
export const mouserPart = (text: string): string | null =>
  distributorNumber(text) === "mouser" ? text.trim().replace(/^\d{2,3}-/, "") : null;

export function sameMpn(text: string, norm: string, base: string): MatchGrade | null {
  if (text.trim() === "") return null;
  if (normMpn(text) === norm) return "exact";
  return mpnBase(text) === base ? "base" : sameMpn(mouserPart(text) ?? "", norm, base);
}

/** Like `sameMpn`, and also by any one word of the text, since people write the maker first. */
export function namesMpn(text: string, norm: string, base: string): MatchGrade | null {
  const whole = sameMpn(text, norm, base);
  if (whole) return whole;
  const grades = wordsOf(text).map((word) => sameMpn(word, norm, base));
  return grades.includes("exact") ? "exact" : grades.includes("base") ? "base" : null;
}

/**
 * Whether a symbol's name and a part number differ only behind what numbers the chip. Such variants share a datasheet,
 * or the place to find theirs: LM2596S-5 and LM2596S-ADJ do, ESP32-S3 and ESP32-C3 or TPS5430 and TPS54302 don't.
 */
export function isVariant(symbolName: string, mpn: string): boolean {
  // KiCad's libraries leave out the slash of VL53L1CXV0FY/1.
  if (normMpn(symbolName) === normMpn(mpn).replaceAll("/", "")) return true;
  // KiCad writes a small x for any letter or digit: STM32F103C8Tx. NXP numbers the reel behind a comma: TJA1051T/3,118.
  const [name, number] = [normMpn(symbolName.replace(/x.*$/, "")), normMpn(mpn).replace(/,\d{3}$/, "")];
  let end = 0;
  while (end < name.length && name[end] === number[end]) end++;
  const shared = name.slice(0, end);
  const rests = [name.slice(end), number.slice(end)];
  if (rests[0] === "" && /^[^x]*\dx/.test(symbolName)) return true;
  if (/\d$/.test(shared) && rests.some((rest) => /^\d/.test(rest))) return false;
  if (rests.includes("")) return /\d/.test(shared);
  return /\d{3}/.test(shared) && !rests.some((rest) => /\d{3}/.test(rest));
}

const wordsOf = (text: string) => text.trim().split(/\s+/);

/** Everything in a text that `namesMpn` compares. */
function spellings(text: string): string[] {
  const withMakers = (word: string | null): string[] => (word ? [word, ...withMakers(mouserPart(word))] : []);
  return [text.trim(), ...wordsOf(text)].flatMap(withMakers);
}

const PASSIVE = /^Device:(?:R|C|L|CP|C_Polarized|FerriteBead)(?:_\w+)?$/;
const CHIP_SIZE = /^(?:0201|0402|0603|0805|1206|1210|1812|2010|2512)\b/;

/** Resistors, capacitors and the like, which an LCSC number names as well as a part number does. */
export const placedByValue = ({ value, symbol, package: size }: Candidate): boolean =>
  valueNumber(value ?? "") !== null || PASSIVE.test(symbol ?? "") || CHIP_SIZE.test(size?.trim() ?? "");
