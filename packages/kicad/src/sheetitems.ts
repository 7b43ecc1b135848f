// Builds new schematic items and puts them where KiCad itself would save them, so that its next save moves nothing.

import { plainOrder } from "@gavrovesk/protocol/order";
import { round4 } from "@gavrovesk/protocol/rounding";
import { atomsOf, type CstList, child, childrenOf } from "./cst.js";
import type { TextEdit } from "./edit.js";
import { EditError } from "./errors.js";
import { isFList, type KicadExpr, kw, L, quote, str } from "./format.js";
import {
  fieldAtoms,
  key,
  pieces,
  pointAt,
  pointOfKey,
  type SheetFile,
  type SheetPoint,
  type SymbolPin,
  TYPE_ORDER,
  uuidOf,
  wirePoints,
} from "./schematic.js";
import { isHidden } from "./sheettexts.js";
import { numberOf, once } from "./util.js";
import { field10, flag, kicadOf, type Syntax, symbolIn, syntaxOf, unquoted } from "./versions.js";

export type LabelKind = "label" | "global_label" | "hierarchical_label";
export const LABELS: readonly LabelKind[] = ["label", "global_label", "hierarchical_label"];

/** The lengths tried for a wire out of a pin, in millimetres. */
export const STUBS: readonly number[] = [2.54, 5.08, 7.62, 10.16, 12.7];

export function sheetSyntax(sheet: SheetFile): Syntax {
  return syntaxOf("schematic", sheet.version);
}

/** Adds new top-level items where KiCad saves them. */
export function insertTopLevel(
  sheet: SheetFile,
  edit: TextEdit,
  added: readonly { form: KicadExpr; uuid: string }[],
): void {
  const items = sheet.root.items
    .filter((item) => item.kind === "list")
    .map((item) => ({ item, rank: savedRank(item) }));
  const ranked = added.map((one) => ({ ...one, rank: savedRank(one.form) }));
  // Several may go to one place, where they stay in this order.
  for (const { form, uuid, rank } of ranked.sort((a, b) => a.rank - b.rank || plainOrder(a.uuid, b.uuid))) {
    const same = items.filter((other) => other.rank === rank);
    const before = same.find(({ item }) => uuidOf(item) > uuid);
    const after = same.at(-1) ?? items.findLast((other) => other.rank >= 0 && other.rank < rank);
    const next = before ?? (after ? undefined : items.find((other) => other.rank > rank));
    if (next) edit.insertBefore(next.item, form);
    else if (after) edit.insertAfter(after.item, form);
    else throw new EditError("Could not find where to add the item.");
  }
}

/**
 * KiCad saves items by this, then by uuid: all shapes are one list to it, and wires, buses and drawn lines another. Such
 * a line is a polyline of two points.
 */
function savedRank(one: CstList | KicadExpr): number {
  const { name } = one;
  // Only then are its items read.
  const isLine = () => one.items.some((item) => "name" in item && item.name === "pts" && item.items.length === 2);
  const kind = name === "bus" || (name === "polyline" && isLine()) ? "wire" : SHAPES.has(name) ? "rectangle" : name;
  return TYPE_ORDER.indexOf(kind);
}

const SHAPES: ReadonlySet<string> = new Set(["circle", "arc", "bezier", "polyline"]);

const HEADER = ["paper", "title_block", "uuid", "generator_version", "generator", "version"];

/** A library symbol in the sheet's syntax; throws where that can't hold it. */
export const formFor = (sheet: SheetFile, symbol: KicadExpr): KicadExpr =>
  symbolIn(symbol, sheetSyntax(sheet), { file: sheet.file, release: kicadOf("schematic", sheet.version) });

/** Embeds a library symbol, in the sheet's syntax and among the others by name. */
export function insertLibSymbol(sheet: SheetFile, edit: TextEdit, symbol: KicadExpr): void {
  const form = formFor(sheet, symbol);
  const library = sheet.libSymbols;
  if (!library) {
    const last = sheet.root.items.findLast((item) => item.kind === "list" && HEADER.includes(item.name));
    if (!last) throw new EditError("This schematic has no header.");
    edit.insertAfter(last, L("lib_symbols", form));
    return;
  }
  const name = unquoted(form.items[0]);
  const next = childrenOf(library, "symbol").find((embedded) => (atomsOf(embedded)[0] ?? "") > name);
  if (next) edit.insertBefore(next, form);
  else edit.appendChild(library, form);
}

/** Moves a symbol or label with its fields, which keep their angles; it keeps its own when none is given. */
export function moveItem(edit: TextEdit, item: CstList, x: number, y: number, rotation?: number): void {
  const from = pointAt(item);
  const put = (owner: CstList, toX: number, toY: number, angle?: number) => {
    const at = child(owner, "at");
    if (at) edit.replaceList(at, L("at", toX, toY, angle ?? numberOf(atomsOf(at)[2])));
  };
  put(item, round4(x), round4(y), rotation);
  for (const field of childrenOf(item, "property")) {
    const point = pointAt(field);
    put(field, round4(point.x + x - from.x), round4(point.y + y - from.y));
  }
}

/** The flags that put the net they stand on into a net class. */
export const classFlags = (sheet: SheetFile): CstList[] =>
  ["netclass_flag", "directive_label"].flatMap((kind) => childrenOf(sheet.root, kind));

/**
 * Where a wire from the pin may end to carry a label, the nearest first; none when all is crowded. A label joins every
 * wire and bus that it lies on, ends or not, and a wire every label and junction that it passes, so the new ones may
 * touch none. `planned` are wires that will be drawn.
 */
export function freeStubEnds(
  sheet: SheetFile,
  pin: Pick<SymbolPin, "at" | "out">,
  planned: readonly [SheetPoint, SheetPoint][] = [],
): SheetPoint[] {
  const reach = STUBS.at(-1)!;
  const isNear = ({ x, y }: SheetPoint) => Math.abs(x - pin.at.x) <= reach && Math.abs(y - pin.at.y) <= reach;
  const start = key(pin.at);
  const taken = [...pointsOf(sheet), ...planned.flat()].filter((point) => isNear(point) && key(point) !== start);
  const lines = [...linesOf(sheet), ...planned];
  return STUBS.map((length) => ({
    x: round4(pin.at.x + pin.out.x * length),
    y: round4(pin.at.y + pin.out.y * length),
  })).filter(
    (end) => !lines.some(([a, b]) => onSegment(end, a, b)) && !taken.some((point) => onSegment(point, pin.at, end)),
  );
}

export const pointsOf = once((sheet: SheetFile) => [...sheet.connectionPoints().keys()].map(pointOfKey));

/** Every straight piece of a sheet's wires and buses. */
export const linesOf = once((sheet: SheetFile) => [
  ...sheet.segments(),
  ...childrenOf(sheet.root, "bus").flatMap((bus) => pieces(wirePoints(bus))),
]);

/** Whether a point lies on a wire piece, its ends included. */
export function onSegment(p: SheetPoint, a: SheetPoint, b: SheetPoint): boolean {
  const near = 1e-6;
  return (
    Math.abs((b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x)) <= near &&
    p.x >= Math.min(a.x, b.x) - near &&
    p.x <= Math.max(a.x, b.x) + near &&
    p.y >= Math.min(a.y, b.y) - near &&
    p.y <= Math.max(a.y, b.y) + near
  );
}

/** The angle of a label whose text runs along a pin's outward vector. */
export function rotationFor(out: SheetPoint): number {
  if (Math.abs(out.x) >= Math.abs(out.y)) return out.x >= 0 ? 0 : 180;
  return out.y < 0 ? 90 : 270;
}

/** Whether a net is known by its bare name on every sheet; local nets are named by a sheet path. */
export function isGlobalNet(pinNets: ReadonlyMap<string, string> | undefined, name: string): boolean {
  return !!pinNets && [...pinNets.values()].includes(name);
}

export function font(): KicadExpr {
  return L("font", L("size", 1.27, 1.27));
}

export function wireForm(a: SheetPoint, b: SheetPoint, uuid: string, stroke?: KicadExpr): KicadExpr {
  return L(
    "wire",
    L("pts", L("xy", a.x, a.y), L("xy", b.x, b.y)),
    stroke ?? L("stroke", L("width", 0), L("type", "default")),
    L("uuid", str(uuid)),
  );
}

export interface LabelText {
  kind: LabelKind;
  name: string;
  /** "input" unless given. */
  shape?: string | undefined;
}

export function labelForm(
  { kind, name, shape = "input" }: LabelText,
  { at, angle, uuid, syntax }: { at: SheetPoint; angle: number; uuid: string; syntax: Syntax },
): KicadExpr {
  const side = angle === 180 || angle === 270 ? "right" : "left";
  const place = L("at", at.x, at.y, angle);
  const id = L("uuid", str(uuid));
  if (kind === "label") return L(kind, str(name), place, L("effects", font(), L("justify", side, "bottom")), id);
  const effects = L("effects", font(), L("justify", side));
  if (kind === "hierarchical_label") return L(kind, str(name), L("shape", shape), place, effects, id);
  const sheetRefs = L(
    "property",
    str("Intersheetrefs"),
    // biome-ignore lint/suspicious/noTemplateCurlyInString: KiCad's own placeholder
    str("${INTERSHEET_REFS}"),
    L("at", at.x, at.y, 0),
    L("effects", font(), L("justify", side), flag("hide", true)),
  );
  return L(
    kind,
    str(name),
    L("shape", shape),
    place,
    flag("fields_autoplaced", true),
    effects,
    id,
    inSyntax(sheetRefs, syntax),
  );
}

export function hiddenField(name: string, value: string, at: SheetPoint, syntax: Syntax = 9): KicadExpr {
  const effects = L("effects", font(), flag("hide", true));
  return inSyntax(L("property", str(name), str(value), L("at", at.x, at.y, 0), effects), syntax);
}

/** A placed item's field that isn't shown any more. */
export function hidden(field: KicadExpr, syntax: Syntax): KicadExpr {
  const items = field.items.map((item) => {
    if (!isFList(item) || item.name !== "effects") return item;
    return L("effects", ...item.items.filter((each) => !isFList(each) || each.name !== "hide"), flag("hide", true));
  });
  return inSyntax({ ...field, items }, syntax);
}

/**
 * Writes a field's text. An empty one may be set to be shown, as by the oldest KiCads: nothing was to be seen there, and
 * an address would run across the sheet. A value belongs there.
 */
export function writeField(edit: TextEdit, field: CstList, text: string, syntax: Syntax): void {
  const [name, value] = fieldAtoms(field);
  if (!value) return;
  const wasEmpty = value.value === "" || value.value === "~";
  if (!wasEmpty || text === "" || name?.value === "Value" || isHidden(field)) edit.replace(value, quote(text));
  else {
    const form = cstToForm(field);
    const items = form.items.map((item, i) => (i === field.items.indexOf(value) ? str(text) : item));
    edit.replaceList(field, hidden({ ...form, items }, syntax));
  }
}

/** A placed item's field, built in KiCad 9 syntax, in the sheet's. */
export function inSyntax(field: KicadExpr, syntax: Syntax): KicadExpr {
  return syntax === 10 ? field10(field, true) : field;
}

/** A parsed list as a form; unlike `toForm` it needs no text, since it quotes the strings anew. */
export function cstToForm(list: CstList): KicadExpr {
  return L(
    list.name,
    ...list.items.map((item) =>
      item.kind === "list" ? cstToForm(item) : item.quoted ? str(item.value) : kw(item.value),
    ),
  );
}

/** An item's own list of that name as an atom's text, or the default. */
export function settingOf(item: CstList, name: string, otherwise: string): string {
  return atomsOf(child(item, name))[0] ?? otherwise;
}
