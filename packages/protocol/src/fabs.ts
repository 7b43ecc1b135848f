// The words of ordering: where a symbol's fields hold its part numbers, the maker's own (MPN) and those of
// distributors, and the surface finishes.

import { escapeRegExp } from "./text.js";

/** In order of preference. Libraries from distributors have an "_" for each blank. */
export const MPN_FIELD_NAMES = [
  "MPN",
  "Manufacturer Part Number",
  "Mfr. PN",
  "Mfr PN",
  "Mfr.PN",
  "MfrPN",
  "Mfr Part Number",
  "Part Number",
  "P/N",
  "PN",
] as const;

export const MANUFACTURER_FIELD_NAMES = ["Manufacturer", "MFR", "Manufacturer Name", "MFG", "Maker"] as const;

export interface Distributor {
  id: "LCSC" | "Mouser" | "DigiKey";
  /** In order of preference. */
  fields: readonly string[];
  /** A part's page, or a search for it; "{part}" stands for its number there. */
  url: string;
}

export const DISTRIBUTORS: readonly Distributor[] = [
  {
    id: "LCSC",
    fields: [
      "LCSC",
      "LCSC Part #",
      "LCSC Part",
      "LCSC PN",
      "LCSC Part Number",
      "JLCPCB Part #",
      "JLCPCB Part",
      "JLCPCB",
      "JLC",
    ],
    url: "https://www.lcsc.com/product-detail/{part}.html",
  },
  {
    id: "Mouser",
    fields: ["Mouser", "Mouser Part Number", "Mouser PN"],
    url: "https://www.mouser.com/c/?q={part}",
  },
  {
    id: "DigiKey",
    fields: ["DigiKey", "Digi-Key_PN", "Digi-Key PN", "DigiKey Part Number", "Digi-Key Part Number"],
    url: "https://www.digikey.com/en/products/result?keywords={part}",
  },
];

/** A part's fields by name. */
export type PartFields = ReadonlyMap<string, string> | Readonly<Record<string, string>>;

const sameName = (name: string): string => name.trim().toLowerCase();

/** The distributor whose part numbers a field holds. */
export const distributorOf = (field: string): Distributor | undefined =>
  DISTRIBUTORS.find(({ id }) => NUMBERS_OF.get(id)!.named.test(field));

/** A part's number at a distributor; empty when it has none. */
export function distributorPart(fields: PartFields, id: string): string {
  const numbers = NUMBERS_OF.get(id);
  return numbers ? firstOf(fields, numbers.names, numbers.named) : "";
}

const isMap = (fields: PartFields): fields is ReadonlyMap<string, string> => fields instanceof Map;

/** Copies nothing: an order asks each of a board's thousands of parts for its numbers several times. */
const fieldIn = (fields: PartFields, name: string): string | undefined =>
  isMap(fields) ? fields.get(name) : Object.hasOwn(fields, name) ? fields[name] : undefined;

export const fieldsIn = (fields: PartFields): (readonly [name: string, text: string])[] =>
  isMap(fields) ? [...fields] : Object.entries(fields);

/** The distributor whose numbers the parts carry; null when they carry none. */
export const usedDistributor = (parts: readonly PartFields[]): Distributor["id"] | null =>
  DISTRIBUTORS.find(({ id }) => parts.some((fields) => distributorPart(fields, id) !== ""))?.id ?? null;

/** The maker's part number; empty when the part has none. */
export const mpnOf = (fields: PartFields): string => firstOf(fields, MPN_NAMES, MPN_FIELDS);

/** Who makes the part; empty when no field tells. */
export const makerOf = (fields: PartFields): string => firstOf(fields, MAKER_NAMES, MAKER_FIELDS);

/** The text of the field that comes first among some names; `named` tells those that have one of them. */
function firstOf(fields: PartFields, names: readonly string[], named: RegExp): string {
  let found = "";
  let rank = names.length;
  for (const field of isMap(fields) ? fields.keys() : Object.keys(fields)) {
    if (!named.test(field)) continue;
    const own = names.indexOf(sameName(field).replaceAll("_", " "));
    const text = fieldIn(fields, field)!.trim();
    // "~" is what KiCad 5 had in fields without a text.
    if (own >= rank || text === "" || text === "~") continue;
    found = text;
    rank = own;
  }
  return found;
}

/** The maker's number as "MPN", and those of distributors by their names. */
export const partNumbers = (fields: PartFields): [name: string, number: string][] =>
  [["MPN", mpnOf(fields)], ...DISTRIBUTORS.map(({ id }) => [id, distributorPart(fields, id)])].filter(
    (each): each is [string, string] => each[1] !== "",
  );

/**
 * The same, and the numbers of its further fields by the fields' own names: many parts have a second one to buy
 * instead, as in "MPN_ALT" or "LCSC 2".
 */
export function allNumbers(fields: PartFields): [name: string, number: string][] {
  const first = partNumbers(fields);
  const told = new Set(first.map(([name]) => numberField(fields, name)));
  const further = (isMap(fields) ? [...fields.keys()] : Object.keys(fields)).flatMap((field): typeof first => {
    if (told.has(field) || !isSourcingField(field) || MAKERS.has(firstWords(field))) return [];
    const number = fieldIn(fields, field)!.trim();
    return number === "" || number === "~" ? [] : [[field, number]];
  });
  return [...first, ...further];
}

/** The field in which a part has the number that `partNumbers` gives under a name: LCSC's is often called JLC. */
export function numberField(fields: PartFields, name: string): string {
  const number = partNumbers(fields).find(([own]) => own === name)?.[1];
  const isIts = (field: string) => (name === "MPN" ? isMpnField(field) : distributorOf(field)?.id === name);
  const all = isMap(fields) ? [...fields.keys()] : Object.keys(fields);
  return all.find((field) => isIts(field) && fieldIn(fields, field)?.trim() === number) ?? name;
}

export const isMpnField = (field: string): boolean => MPN_FIELDS.test(field);

const namedAs = (names: readonly string[]): RegExp =>
  new RegExp(`^\\s*(?:${names.map((name) => escapeRegExp(name).replaceAll(" ", "[ _]")).join("|")})\\s*$`, "i");

/** By the distributor's id. */
const NUMBERS_OF: ReadonlyMap<string, { names: readonly string[]; named: RegExp }> = new Map(
  DISTRIBUTORS.map(({ id, fields }) => [id, { names: fields.map(sameName), named: namedAs(fields) }]),
);
const MPN_NAMES = MPN_FIELD_NAMES.map(sameName);
/** The field names by which a part is recognised on other boards and in the Brief, too, as by `LCSC_FIELDS`. */
export const MPN_FIELDS = namedAs(MPN_FIELD_NAMES);
const MAKER_NAMES = MANUFACTURER_FIELD_NAMES.map(sameName);
export const MAKER_FIELDS = namedAs(MANUFACTURER_FIELD_NAMES);
export const LCSC_FIELDS = /^(?:lcsc(?: part(?: number)?)?|jlcpcb part ?#?)$/i;

/** Whether a field is for buying the part, or another in its place, and so goes stale when that changes. */
export const isSourcingField = (field: string): boolean => SOURCING_WORDS.has(firstWords(field));

/** What a field's name has for a further part, beside the words of the first one's. */
const FURTHER = /^(?:alt(?:ernat(?:iv)?e)?|2nd|second(?:ary)?|backup|\d|)$/;

/** "mpn" for "MPN", "MPN_ALT", "Alternate MPN" and "MPN2". */
const firstWords = (field: string): string =>
  field
    .replace(/[a-z](?=[A-Z])|[A-Za-z](?=\d)/g, "$& ")
    .toLowerCase()
    .split(/[^a-z\d]+/)
    .filter((word) => !FURTHER.test(word))
    .join("");

const MAKERS: ReadonlySet<string> = new Set(MANUFACTURER_FIELD_NAMES.map(firstWords));
const SOURCING_WORDS: ReadonlySet<string> = new Set([
  ...MAKERS,
  ...["Mfr Part", ...MPN_FIELD_NAMES, ...DISTRIBUTORS.flatMap(({ fields }) => fields)].map(firstWords),
]);

/** The most boards that one order may be for. */
export const MOST_BOARDS = 1_000_000;

export const FINISHES = [
  "hasl",
  "hasl-lead-free",
  "enig",
  "osp",
  "immersion-silver",
  "immersion-tin",
  "enepig",
] as const;

export type Finish = (typeof FINISHES)[number];

export const FINISH_LABEL: Readonly<Record<Finish, string>> = {
  hasl: "HASL (with lead)",
  "hasl-lead-free": "Lead-free HASL",
  enig: "ENIG",
  osp: "OSP",
  "immersion-silver": "Immersion silver",
  "immersion-tin": "Immersion tin",
  enepig: "ENEPIG",
};
