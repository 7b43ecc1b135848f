// What a sheet holds of a part, built as KiCad builds it: the embedded copy of its library
// symbol and the placed symbol.

import { round4 } from "@gavrovesk/protocol/rounding";
import { atomsOf, type CstList, child, childrenOf, parseCst } from "../cst.js";
import { isFList, type KicadExpr, type KicadItem, L, str, toForm } from "../format.js";
import {
  angleAt,
  fieldAtoms,
  fieldName,
  firstAtom,
  isKicadField,
  isPrivate,
  orientation,
  pointAt,
  type SheetPoint,
  unitAndStyle,
  unitItems,
} from "../schematic.js";
import { cstToForm, font, hiddenField, settingOf } from "../sheetitems.js";
import { field9, field10, type Syntax, unquoted, word } from "../versions.js";
import type { LibrarySymbolText } from "./types.js";

/** A library symbol ready to be embedded: a derived one is written out in full onto the symbol it derives from. */
export function embeddable(symbol: LibrarySymbolText): KicadExpr {
  const chain = [symbol.text, ...(symbol.ancestors ?? [])].map((text) => ({ text, list: parseCst(text) }));
  const found = chain.findIndex(({ list }) => !child(list, "extends"));
  const rootAt = found < 0 ? chain.length - 1 : found;
  const root = chain[rootAt]!;
  let form = toForm(root.text, root.list);
  let name = nameOf(root.list);
  for (const { text, list } of chain.slice(0, rootAt).reverse()) {
    form = derive(form, name, list, text, nameOf(list));
    name = nameOf(list);
  }
  return renameSymbol(form, symbol.libId);
}

/**
 * One level of derivation: the child's fields over the base's; drawings, pins and settings stay the base's, and so do
 * KiCad's own fields that the child leaves empty.
 */
export function derive(
  base: KicadExpr,
  baseName: string,
  childList: CstList,
  childText: string,
  childName: string,
): KicadExpr {
  const own = childrenOf(childList, "property");
  const fields = new Map(own.map((field) => [fieldName(field), toForm(childText, field)]));
  const isLeft = (field: CstList) => isKicadField(fieldName(field)) && !fieldAtoms(field)[1]?.value;
  const left = new Set(own.filter(isLeft).map(fieldName));
  const items = base.items.map((item, i): KicadItem => {
    if (!isFList(item)) return i === 0 ? str(childName) : item;
    // a private field has a bare word before its name
    const name = unquoted(item.items[word(item.items[0]) === "private" ? 1 : 0]);
    if (item.name === "property") {
      const field = fields.get(name);
      fields.delete(name);
      return field && !left.has(name) ? field : item;
    }
    if (item.name === "symbol" && name.startsWith(baseName))
      return headed(item, childName + name.slice(baseName.length));
    return item;
  });
  const lastField = items.findLastIndex((item) => isFList(item) && item.name === "property");
  items.splice(lastField < 0 ? 1 : lastField + 1, 0, ...fields.values());
  return { ...base, items };
}

/**
 * The symbol under the name "Lib:Name", as an embedded copy: without `extends`, and each unit named after it without
 * the library (Device:R has R_0_1). KiCad refuses to load a schematic in which the two differ, as they would after
 * renaming the copy R_1 that a sheet draws through a `lib_name`.
 */
export function renameSymbol(form: KicadExpr, libId: string): KicadExpr {
  const bare = libId.slice(libId.indexOf(":") + 1);
  const items = form.items
    .filter((item) => !isFList(item) || item.name !== "extends")
    .map((item): KicadItem => {
      if (!isFList(item) || item.name !== "symbol") return item;
      const end = /_\d+_\d+$/.exec(unquoted(item.items[0]));
      return end ? headed(item, bare + end[0]) : item;
    });
  return headed({ ...form, items }, libId);
}

function headed(form: KicadExpr, name: string): KicadExpr {
  return { ...form, items: [str(name), ...form.items.slice(1)] };
}

function nameOf(symbol: CstList): string {
  return atomsOf(symbol)[0] ?? "";
}

/** The `pin` lists of every unit in the usual body style. */
export function allUnitPins(lib: CstList): CstList[] {
  return childrenOf(lib, "symbol")
    .filter((drawing) => (unitAndStyle(drawing)?.[1] ?? 0) <= 1)
    .flatMap((drawing) => childrenOf(drawing, "pin"));
}

export interface PartToPlace {
  /** "Lib:Name". */
  libId: string;
  /** The name of the sheet's own copy of the library symbol, where it has another one. */
  libName?: string;
  at: SheetPoint;
  rotation: number;
  mirror?: "x" | "y";
  unit: number;
  uuid: string;
  value?: string;
  /** Has the value of a symbol that is turned to its side lie, with this justification. */
  valueLies?: "left" | "right" | undefined;
  footprint?: string;
  fields: ReadonlyMap<string, string>;
  /** Settings (`dnp`, `in_bom` …) that differ from the library's, as the other units of the part have them. */
  settings?: ReadonlyMap<string, string>;
  project: string;
  /** The reference for each use of the sheet. */
  instances: readonly { path: string; reference: string }[];
  pinUuid: () => string;
  syntax: Syntax;
}

/**
 * The form in which KiCad saves a turn and mirror. Two of them can put a symbol the same way round: a turn by 180° with
 * one mirror is the other mirror alone.
 */
export function savedTurn(rotation: number, mirror?: string): { rotation: number; mirror?: string } {
  const isOdd = rotation === 180 || (mirror === "y" && rotation !== 0);
  return mirror && isOdd
    ? { rotation: (rotation + 180) % 360, mirror: mirror === "x" ? "y" : "x" }
    : { rotation, mirror };
}

/** The placed symbol of an embedded library symbol. */
export function placedSymbol(lib: CstList, part: PartToPlace): KicadExpr {
  const { at, syntax } = part;
  const { rotation, mirror } = savedTurn(part.rotation, part.mirror);
  const setting = (name: string, otherwise: string) =>
    L(name, part.settings?.get(name) ?? settingOf(lib, name, otherwise));
  const pins = syntax === 10 ? allUnitPins(lib) : unitItems(lib, part.unit).filter((item) => item.name === "pin");
  const numbers = new Set(pins.map((pin) => firstAtom(pin, "number")));
  const instances = [...part.instances].sort((a, b) => (a.path < b.path ? -1 : a.path > b.path ? 1 : 0));
  return L(
    "symbol",
    part.libName ? L("lib_name", str(part.libName)) : null,
    L("lib_id", str(part.libId)),
    L("at", at.x, at.y, rotation),
    mirror && L("mirror", mirror),
    L("unit", part.unit),
    syntax === 10 && L("body_style", 1),
    setting("exclude_from_sim", "no"),
    setting("in_bom", "yes"),
    setting("on_board", "yes"),
    syntax === 10 && setting("in_pos_files", "yes"),
    L("dnp", part.settings?.get("dnp") ?? "no"),
    L("uuid", str(part.uuid)),
    ...placedFields(lib, part),
    ...[...numbers].map((number) => L("pin", str(number), L("uuid", str(part.pinUuid())))),
    L(
      "instances",
      L(
        "project",
        str(part.project),
        ...instances.map(({ path, reference }) =>
          L("path", str(path), L("reference", str(reference)), L("unit", part.unit)),
        ),
      ),
    ),
  );
}

/**
 * The fields lie where the body's turn and mirror take them. Their angles stay the library's: KiCad saves a field's
 * angle as it is before its symbol is turned, and draws it turned.
 */
function placedFields(lib: CstList, part: PartToPlace): KicadExpr[] {
  const { at, syntax } = part;
  const place = orientation(at, part.rotation, part.mirror);
  const wanted = new Map(part.fields);
  if (part.value !== undefined) wanted.set("Value", part.value);
  if (part.footprint !== undefined) wanted.set("Footprint", part.footprint);

  const fields: KicadExpr[] = [];
  for (const field of childrenOf(lib, "property")) {
    const [name = "", libValue = ""] = fieldAtoms(field).map((atom) => atom.value);
    if (name.startsWith("ki_")) continue;
    const value = name === "Reference" ? (part.instances[0]?.reference ?? "") : (wanted.get(name) ?? libValue);
    wanted.delete(name);
    const { x, y } = place(pointAt(field));
    const lies = name === "Value" ? part.valueLies : undefined;
    const angle = lies ? 90 : angleAt(field);
    // Builds before KiCad 10 hide a field as that does, in a file that otherwise has KiCad 9's syntax.
    const flags = (syntax === 10 ? ["hide", "show_name", "do_not_autoplace"] : ["hide"]).map((flagName) =>
      child(field, flagName),
    );
    const effects = child(field, "effects");
    const look = effects ? cstToForm(effects) : L("effects", font());
    const form = L(
      "property",
      isPrivate(field) && "private",
      str(name),
      str(value),
      L("at", x, lies ? round4(y - RAISED) : y, angle),
      ...flags.map((list) => list && cstToForm(list)),
      lies ? justified(look, lies) : look,
    );
    fields.push(syntax === 10 ? field10(form, true) : field9(form));
  }
  return [...fields, ...[...wanted].map(([name, value]) => hiddenField(name, value, at, syntax))];
}

/**
 * A label's text stands on its line: that on the next grid line would touch a name that lies
 * level with its symbol. In mm.
 */
const RAISED = 0.3;

/** A text's effects with another justification; without one it is centred. */
export const justified = ({ name, items }: KicadExpr, side?: "left" | "right"): KicadExpr =>
  L(name, ...items.filter((item) => !("name" in item && item.name === "justify")), side && L("justify", side));
