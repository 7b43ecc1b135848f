// Closes every sheet edit: references still written with "?" get their numbers, and the sheet must be consistent.

import { greatest, groupBy } from "@gavrovesk/protocol/lists";
import { atomsOf, type CstList, child, childrenOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import { L, quote, str } from "../format.js";
import { embeddedName, fieldAtoms, fieldName, firstAtom, instanceRefs, refAt, type SheetFile } from "../schematic.js";

export interface Numbering {
  text: string;
  /** How many references got a number. */
  count: number;
  /** A symbol's uuid to its references in this project, in the order of the sheet's uses. */
  refs: Map<string, string[]>;
  /** The references that units got only to tell them apart, such as U?1. */
  apart: Set<string>;
}

/**
 * Numbers the references that end in "?", symbol by symbol in file order, and the units of a part alike. Units that may
 * belong to several parts keep theirs, or with `tellApart` get one each that is no number. `paths` are the sheet's
 * instance paths: entries under other paths belong to other projects. `used` gains every reference handed out.
 */
export function annotate(
  sheet: SheetFile,
  paths: readonly string[],
  used: Set<string>,
  { tellApart = false } = {},
): Numbering {
  const edit = new TextEdit(sheet.text);
  const refs = new Map<string, string[]>();
  const apart = new Set<string>();
  const parts = new Map<string, Numbered[]>();
  const firsts = new Map(paths.map((path) => [path, firstNumber(sheet, path)]));
  const unclear = unclearKinds(sheet, paths);
  let count = 0;
  for (const sym of sheet.symbols()) {
    const own: string[] = [];
    let first: string | undefined;
    for (const use of usesOf(sym, paths)) {
      let reference = referenceOf(use);
      const open = reference.endsWith("?") ? openUnit(sym, use) : undefined;
      if (open && !unclear.has(open.kind)) {
        reference = numberFor(open, { parts, used, from: firsts.get(atomsOf(use)[0]!) });
        first ??= reference;
        count++;
      } else if (open && tellApart) {
        reference = nextRef(reference, used);
        apart.add(reference);
      }
      if (reference !== referenceOf(use)) edit.replaceList(child(use, "reference")!, L("reference", str(reference)));
      if (reference) own.push(reference);
    }
    const value = fieldValue(sym, "Reference");
    if (first && value?.value.endsWith("?")) edit.replace(value, quote(first));
    if (own.length > 0) refs.set(firstAtom(sym, "uuid"), own);
  }
  return { text: edit.apply(), count, refs, apart };
}

/** A part that has got its number, with its units. */
interface Numbered {
  reference: string;
  units: Set<string>;
}

function usesOf(sym: CstList, paths: readonly string[]): CstList[] {
  const uses = childrenOf(child(sym, "instances") ?? sym, "project").flatMap((project) => childrenOf(project, "path"));
  return paths.flatMap((path) => uses.filter((use) => atomsOf(use)[0] === path));
}

/** Gives a symbol the references of another one in every use of the sheet. */
export function takeReferences(edit: TextEdit, sym: CstList, from: CstList, paths: readonly string[]): void {
  const [own, its] = [sym, from].map((one) => fieldValue(one, "Reference"));
  if (own && its) edit.replace(own, quote(its.value));
  for (const use of usesOf(sym, paths))
    edit.replaceList(child(use, "reference")!, L("reference", str(refAt(from, atomsOf(use)[0] ?? ""))));
}

const referenceOf = (use: CstList): string => atomsOf(child(use, "reference"))[0] ?? "";

/** A unit without a number. */
interface OpenUnit {
  prefix: string;
  unit: string;
  /** What all units of its part have in common. */
  kind: string;
}

function openUnit(sym: CstList, use: CstList): OpenUnit {
  const prefix = referenceOf(use).replace(/\?+$/, "");
  const values = ["Value", "Footprint"].map((name) => fieldValue(sym, name)?.value);
  return {
    prefix,
    unit: atomsOf(child(use, "unit") ?? child(sym, "unit"))[0] ?? "1",
    kind: JSON.stringify([prefix, atomsOf(use)[0], embeddedName(sym), ...values]),
  };
}

/**
 * The kinds of which nothing tells which units make up one part, as there are several parts with several units each: an
 * amplifier could get the supply of another one.
 */
function unclearKinds(sheet: SheetFile, paths: readonly string[]): Set<string> {
  const open = sheet
    .symbols()
    .flatMap((sym) => usesOf(sym, paths).flatMap((use) => (referenceOf(use).endsWith("?") ? openUnit(sym, use) : [])));
  return new Set(
    [...groupBy(open, ({ kind }) => kind)].flatMap(([kind, all]) => {
      const units = new Set(all.map(({ unit }) => unit)).size;
      return units > 1 && units < all.length ? kind : [];
    }),
  );
}

/** The number of a unit: that of the first part of its kind that lacks it, or a new one. */
function numberFor(
  { prefix, unit, kind }: OpenUnit,
  { parts, used, from }: { parts: Map<string, Numbered[]>; used: Set<string>; from: number | undefined },
): string {
  const alike = parts.get(kind) ?? [];
  const lacking = alike.find(({ units }) => !units.has(unit));
  if (lacking) {
    lacking.units.add(unit);
    return lacking.reference;
  }
  const reference = nextRef(prefix, used, from);
  parts.set(kind, [...alike, { reference, units: new Set([unit]) }]);
  return reference;
}

/** A text with the references that units had before they were told apart. */
export const withoutApart = (text: string, apart: ReadonlySet<string>): string =>
  text.replace(/[^\s"(),]*\?\d+/g, (name) => (apart.has(name) ? name.replace(/\d+$/, "") : name));

const NUMBERED = /^(.*?)(\d+)$/;

/**
 * The lowest free reference with this prefix, from a number on; it counts as used at once. KiCad writes the numbers of
 * power symbols with a 0 in front, and takes #PWR01 and #PWR1 for one.
 */
export function nextRef(prefix: string, used: Set<string>, from = 1): string {
  let n = from;
  while (used.has(`${prefix}${n}`) || used.has(`${prefix}0${n}`)) n++;
  used.add(`${prefix}${n}`);
  return `${prefix}${n}`;
}

/** Where the numbers begin in one use of a sheet: KiCad can number the parts of each page from a hundred of its own. */
export function firstNumber(sheet: SheetFile, path: string): number {
  const numbers = sheet.symbols().flatMap((sym) => {
    const own = instanceRefs(sym).find((use) => use.path === path);
    const [, prefix, digits] = NUMBERED.exec(own?.reference ?? "") ?? [];
    return prefix === undefined || prefix.startsWith("#") ? [] : Number(digits);
  });
  const hundred = numbers.length < 3 ? 0 : Math.floor(Math.min(...numbers) / 100);
  return hundred * 100 + 1;
}

/** A free reference, which differs from that in another use as those of most of the sheet's parts do. */
export function refLike(sheet: SheetFile, reference: string, from: string, to: string, used: Set<string>): string {
  const [, prefix, digits] = NUMBERED.exec(reference) ?? [];
  if (prefix === undefined || digits === undefined) return reference;
  const pairs = sheet.symbols().flatMap((symbol) => {
    const uses = instanceRefs(symbol);
    const [one, other] = [from, to].map((at) => NUMBERED.exec(uses.find(({ path }) => path === at)?.reference ?? ""));
    if (!one || !other || one[1] !== other[1] || one[1]!.startsWith("#")) return [];
    return { by: Number(other[2]) - Number(one[2]), width: other[2]!.length };
  });
  const usual = greatest([...groupBy(pairs, ({ by }) => by).values()], (alike) => alike.length)?.[0];
  // Any but a round figure comes from parts that are numbered throughout the design, and means nothing for others.
  if (usual && usual.by % 10 === 0) {
    const number = Number(digits) + usual.by;
    const like = `${prefix}${String(number).padStart(usual.width, "0")}`;
    if (number >= 1 && !used.has(like)) {
      used.add(like);
      return like;
    }
  }
  return nextRef(prefix, used, firstNumber(sheet, to));
}

/** The value atom of a symbol's field; of a repeated name the last. */
export function fieldValue(sym: CstList, name: string) {
  const field = childrenOf(sym, "property").findLast((property) => fieldName(property) === name);
  return field && fieldAtoms(field)[1];
}

/**
 * Refuses a sheet that KiCad would misread: two items with one uuid, or a symbol whose library copy is missing, unless
 * it was so before: KiCad keeps such a part as it is.
 */
export function checkSheet(sheet: SheetFile, before: SheetFile): void {
  const uuids = new Set<string>();
  for (const item of sheet.root.items) {
    const uuid = item.kind === "list" && child(item, "uuid") && firstAtom(item, "uuid");
    if (!uuid) continue;
    if (uuids.has(uuid)) throw new EditError(`Two items share the uuid ${uuid}.`);
    uuids.add(uuid);
  }
  const known = new Set(before.undrawn().map(embeddedName));
  for (const sym of sheet.undrawn())
    if (!known.has(embeddedName(sym)))
      throw new EditError(`${embeddedName(sym)} is placed but not embedded in lib_symbols.`);
}
