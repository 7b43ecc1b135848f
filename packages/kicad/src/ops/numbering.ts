// Closes every sheet edit: references still written with "?" get their numbers, and the sheet must be consistent.

import { atomsOf, type CstList, child, childrenOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import { L, quote, str } from "../format.js";
import { embeddedName, fieldAtoms, fieldName, firstAtom, type SheetFile } from "../schematic.js";

export interface Numbering {
  text: string;
  /** How many references got a number. */
  count: number;
  /** A symbol's uuid to its references in this project, in file order. */
  refs: Map<string, string[]>;
}

/**
 * Numbers the references that end in "?", in file order, and the units of a part alike. `paths` are the sheet's instance
 * paths: entries under other paths belong to other projects. `used` gains every reference handed out.
 */
export function annotate(sheet: SheetFile, paths: readonly string[], used: Set<string>): Numbering {
  const edit = new TextEdit(sheet.text);
  const refs = new Map<string, string[]>();
  const parts = new Map<string, Numbered[]>();
  let count = 0;
  for (const sym of sheet.symbols()) {
    const own: string[] = [];
    let first: string | undefined;
    const entries = childrenOf(child(sym, "instances") ?? sym, "project")
      .flatMap((project) => childrenOf(project, "path"))
      .filter((path) => paths.includes(atomsOf(path)[0] ?? ""));
    for (const entry of entries) {
      const list = child(entry, "reference");
      let reference = atomsOf(list)[0] ?? "";
      if (list && reference.endsWith("?")) {
        reference = numberFor(sym, entry, reference.replace(/\?+$/, ""), { parts, used });
        edit.replaceList(list, L("reference", str(reference)));
        first ??= reference;
        count++;
      }
      if (reference) own.push(reference);
    }
    const value = fieldValue(sym, "Reference");
    if (first && value?.value.endsWith("?")) edit.replace(value, quote(first));
    if (own.length > 0) refs.set(firstAtom(sym, "uuid"), own);
  }
  refuseGuess(sheet, parts);
  return { text: edit.apply(), count, refs };
}

/** A part that has got its number, with its units and the name of its symbol. */
interface Numbered {
  reference: string;
  units: Set<string>;
  symbol: string;
}

/** The number of a unit: that of the first part of its kind that lacks it, or a new one. */
function numberFor(
  sym: CstList,
  use: CstList,
  prefix: string,
  { parts, used }: { parts: Map<string, Numbered[]>; used: Set<string> },
): string {
  const unit = atomsOf(child(use, "unit") ?? child(sym, "unit"))[0] ?? "1";
  const values = ["Value", "Footprint"].map((name) => fieldValue(sym, name)?.value);
  const symbol = embeddedName(sym);
  const kind = JSON.stringify([prefix, atomsOf(use)[0], symbol, ...values]);
  const alike = parts.get(kind) ?? [];
  const lacking = alike.find(({ units }) => !units.has(unit));
  if (lacking) {
    lacking.units.add(unit);
    return lacking.reference;
  }
  const reference = nextRef(prefix, used);
  parts.set(kind, [...alike, { reference, units: new Set([unit]), symbol }]);
  return reference;
}

/** Refuses to put the units of several like parts together: an amplifier could get the supply of another one. */
function refuseGuess({ file }: SheetFile, parts: ReadonlyMap<string, Numbered[]>): void {
  for (const alike of parts.values())
    if (alike.length > 1 && new Set(alike.flatMap(({ units }) => [...units])).size > 1)
      throw new EditError(
        `${file} has units of several ${alike[0]!.symbol} without a number, and nothing tells which of them make up one part. ` +
          "Number them in KiCad first (Tools › Annotate Schematic).",
      );
}

/** The lowest free reference with this prefix; it counts as used at once. */
export function nextRef(prefix: string, used: Set<string>): string {
  let n = 1;
  while (used.has(`${prefix}${n}`)) n++;
  used.add(`${prefix}${n}`);
  return `${prefix}${n}`;
}

/** The value atom of a symbol's field; of a repeated name the last. */
export function fieldValue(sym: CstList, name: string) {
  const field = childrenOf(sym, "property").findLast((property) => fieldName(property) === name);
  return field && fieldAtoms(field)[1];
}

/** Refuses a sheet that KiCad would misread: two items with one uuid, or a symbol whose library copy is missing. */
export function checkSheet(sheet: SheetFile): void {
  const uuids = new Set<string>();
  for (const item of sheet.root.items) {
    const uuid = item.kind === "list" && child(item, "uuid") && firstAtom(item, "uuid");
    if (!uuid) continue;
    if (uuids.has(uuid)) throw new EditError(`Two items share the uuid ${uuid}.`);
    uuids.add(uuid);
  }
  const embedded = new Set(
    sheet.libSymbols ? childrenOf(sheet.libSymbols, "symbol").map((lib) => atomsOf(lib)[0]) : [],
  );
  for (const sym of sheet.symbols())
    if (!embedded.has(embeddedName(sym)))
      throw new EditError(`${embeddedName(sym)} is placed but not embedded in lib_symbols.`);
}
