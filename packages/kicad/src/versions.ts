// The format versions of KiCad 8, 9 and 10, and the difference between the two syntaxes that we write: KiCad 10's from
// its own format version on, KiCad 9's below it, development builds of KiCad 10 included.

import { EditError } from "./errors.js";
import { fchild, fchildren, isFList, type KicadExpr, type KicadItem, kw, L } from "./format.js";
import { strNumCmp } from "./util.js";

export type FormatKind = "schematic" | "board" | "symbols" | "footprint";
export type Syntax = 9 | 10;

/** The `version` that files saved by KiCad 8, 9 and 10 carry. */
export const FORMATS: Readonly<Record<FormatKind, Readonly<Record<8 | 9 | 10, number>>>> = {
  schematic: { 8: 20231120, 9: 20250114, 10: 20260306 },
  board: { 8: 20240108, 9: 20241229, 10: 20260206 },
  symbols: { 8: 20231120, 9: 20241209, 10: 20251024 },
  footprint: { 8: 20240108, 9: 20241229, 10: 20260206 },
};

export function syntaxOf(kind: FormatKind, version: number): Syntax {
  return version >= FORMATS[kind][10] ? 10 : 9;
}

/** The release that writes this version, for messages. */
export function kicadOf(kind: FormatKind, version: number): string {
  const formats = FORMATS[kind];
  if (version > formats[10]) return "a KiCad newer than 10";
  if (version === formats[10]) return "KiCad 10";
  if (version > formats[9]) return "a KiCad 10 development build";
  if (version === formats[9]) return "KiCad 9";
  return version >= formats[8] ? "KiCad 8" : "an older KiCad";
}

export function refuseOlder(kind: FormatKind, file: string, version: number): void {
  if (version >= FORMATS[kind][8]) return;
  const advice =
    kind === "footprint"
      ? "Open its library in KiCad 9 and save the footprint once"
      : "Open it in KiCad 9 and save it once";
  throw new EditError(`${file} is in an older KiCad format (${version}). ${advice}, then try again.`);
}

export function refuseNewer(kind: FormatKind, file: string, version: number): void {
  if (version <= FORMATS[kind][10]) return;
  throw new EditError(
    `${file} is from a KiCad newer than 10 (format ${version}). Vesk edits files up to KiCad 10; nothing was changed.`,
  );
}

/** An item's atom text as written, "" for a list or nothing. */
export function word(item: KicadItem | undefined): string {
  return item && !isFList(item) ? item.atom : "";
}

/** The same without its quotes; escapes stay, since KiCad writes none in symbol names and pin numbers. */
export function unquoted(item: KicadItem | undefined): string {
  return word(item).replace(/^"|"$/g, "");
}

export function flag(name: string, on: boolean): KicadExpr {
  return L(name, on ? "yes" : "no");
}

/** KiCad 9 writes some flags as a bare list when they are on. */
export function isOn(list: KicadExpr | undefined): boolean {
  return !!list && (list.items.length === 0 || word(list.items[0]) === "yes");
}

const named = (item: KicadItem, ...names: string[]) => isFList(item) && names.includes(item.name);
const bareHide = (item: KicadItem) => word(item) === "hide";

/** A field in KiCad 10 syntax; `placed` tells a placed item's field from a library symbol's. */
export function field10(field: KicadExpr, placed: boolean): KicadExpr {
  const effects = fchild(field, "effects");
  const hidden =
    isOn(fchild(field, "hide")) || isOn(effects && fchild(effects, "hide")) || !!effects?.items.some(bareHide);
  const flags: KicadItem[] = ["show_name", "do_not_autoplace"].map((name) => flag(name, isOn(fchild(field, name))));
  if (hidden && placed) flags.unshift(flag("hide", true));
  else if (hidden) flags.push(flag("hide", true));

  const items: KicadItem[] = [];
  for (const item of field.items) {
    if (named(item, "hide", "show_name", "do_not_autoplace")) continue;
    if (!isFList(item) || item.name !== "effects") {
      items.push(item);
      continue;
    }
    items.push(...flags.splice(0), {
      ...item,
      items: item.items.filter((part) => !named(part, "hide") && !bareHide(part)),
    });
  }
  return { ...field, items: [...items, ...flags] };
}

/** A field in KiCad 9 syntax. */
export function field9(field: KicadExpr): KicadExpr {
  const hidden = isOn(fchild(field, "hide")) || isOn(fchild(fchild(field, "effects") ?? field, "hide"));
  return {
    ...field,
    items: field.items.flatMap((item): KicadItem[] => {
      if (!isFList(item)) return [item];
      if (item.name === "hide") return [];
      if (item.name === "show_name" || item.name === "do_not_autoplace") return isOn(item) ? [L(item.name)] : [];
      if (item.name !== "effects") return [item];
      const effects = item.items.filter((part) => !named(part, "hide"));
      return [{ ...item, items: hidden ? [...effects, flag("hide", true)] : effects }];
    }),
  };
}

/** What of a library symbol a KiCad 9 file cannot hold. */
export function beyond9(symbol: KicadExpr): string[] {
  const found = new Set<string>();
  const visit = (list: KicadExpr) => {
    const first = word(list.items[0]);
    const radius = list.name === "rectangle" && fchild(list, "radius");
    if (radius && Number(word(radius.items[0]) || 0) !== 0) found.add("rounded rectangles");
    if (list.name === "jumper_pin_groups") found.add("jumper pin groups");
    if (list.name === "duplicate_pin_numbers_are_jumpers" && isOn(list)) found.add("jumper pins");
    if (list.name === "power" && first === "local") found.add("a local power symbol");
    if (list.name === "body_styles" && !(list.items.length === 1 && first === "demorgan"))
      found.add("named body styles");
    for (const item of list.items) if (isFList(item)) visit(item);
  };
  visit(symbol);
  return [...found];
}

/** The lists that precede the fields in a library symbol, in their order. */
const HEADER = [
  "extends",
  "power",
  "body_styles",
  "pin_numbers",
  "pin_names",
  "exclude_from_sim",
  "in_bom",
  "on_board",
  "in_pos_files",
  "duplicate_pin_numbers_are_jumpers",
];

/** A library symbol rewritten for the syntax of the file it goes into. */
export function symbolIn(symbol: KicadExpr, syntax: Syntax, target: { file: string; release: string }): KicadExpr {
  if (syntax === 9) {
    const features = beyond9(symbol);
    if (features.length > 0)
      throw new EditError(
        `${unquoted(symbol.items[0])} uses ${features.join(" and ")}, which ${target.file} cannot hold: ` +
          `it is in ${target.release}’s format. Choose another symbol, or save the design in KiCad 10 first ` +
          `(KiCad 9 can’t open it after that).`,
      );
    return symbol9(symbol, true);
  }
  return withHeader10(symbol10(symbol, true, !inSyntax10(symbol)));
}

function symbol9(symbol: KicadExpr, top: boolean): KicadExpr {
  return {
    ...symbol,
    items: symbol.items.flatMap((item): KicadItem[] => {
      if (!isFList(item)) return [item];
      if (item.name === "property") return [field9(item)];
      if (item.name === "symbol") return [symbol9(item, false)];
      if (top && named(item, "in_pos_files", "duplicate_pin_numbers_are_jumpers", "body_styles")) return [];
      return [top && item.name === "power" ? L("power") : item];
    }),
  };
}

function symbol10(symbol: KicadExpr, top: boolean, older: boolean): KicadExpr {
  const items = symbol.items.map((item): KicadItem => {
    if (!isFList(item)) return item;
    if (item.name === "property") return older ? unTildeQuoted(field10(item, false), 1) : field10(item, false);
    if (item.name === "symbol") return symbol10(item, false, older);
    if (older && item.name === "pin")
      return {
        ...item,
        items: item.items.map((part) => (isFList(part) && part.name === "name" ? unTildeQuoted(part, 0) : part)),
      };
    return top && item.name === "power" && item.items.length === 0 ? L("power", "global") : item;
  });
  return { ...symbol, items: top ? items : sortPins(items) };
}

/** KiCad 10 saves a unit's pins by number; everything else keeps its place. */
function sortPins(items: KicadItem[]): KicadItem[] {
  const numberOfPin = (pin: KicadItem) => unquoted(isFList(pin) ? fchild(pin, "number")?.items[0] : undefined);
  const pins = items.filter((item) => named(item, "pin"));
  pins.sort((a, b) => strNumCmp(numberOfPin(a), numberOfPin(b)));
  return items.map((item) => (named(item, "pin") ? pins.shift()! : item));
}

function withHeader10(symbol: KicadExpr): KicadExpr {
  const items = [...symbol.items];
  const add = (list: KicadExpr) => {
    if (fchild(symbol, list.name)) return;
    const before = HEADER.slice(0, HEADER.indexOf(list.name));
    const last = items.findLastIndex((item) => named(item, ...before));
    items.splice(last < 0 ? 1 : last + 1, 0, list);
  };
  if (fchildren(symbol, "symbol").some((unit) => /_\d+_2"$/.test(word(unit.items[0]))))
    add(L("body_styles", "demorgan"));
  if (fchild(symbol, "on_board")) {
    add(flag("in_pos_files", true));
    add(flag("duplicate_pin_numbers_are_jumpers", false));
  }
  if (!fchild(symbol, "embedded_fonts")) items.push(flag("embedded_fonts", false));
  return { ...symbol, items };
}

/** Whether a library symbol is in KiCad 10 syntax already: its first field tells. */
export function inSyntax10(symbol: KicadExpr): boolean {
  for (const item of symbol.items) {
    if (!isFList(item)) continue;
    if (item.name === "property") return !!fchild(item, "show_name")?.items.some((part) => !isFList(part));
    if (item.name === "symbol" && inSyntax10(item)) return true;
  }
  return false;
}

/** KiCad 9 writes an empty value or pin name as "~", KiCad 10 as "". */
export function unTilde(atom: KicadItem): KicadItem {
  return word(atom) === '"~"' ? kw('""') : atom;
}

/** The list with its quoted atom of that rank through `unTilde`; a private field has a bare word before its name. */
function unTildeQuoted(list: KicadExpr, rank: number): KicadExpr {
  const atom = list.items.filter((item) => word(item).startsWith('"'))[rank];
  return { ...list, items: list.items.map((item) => (item === atom ? unTilde(item) : item)) };
}
