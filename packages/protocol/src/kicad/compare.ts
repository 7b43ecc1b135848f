// What changed between two texts of one schematic sheet or board, item by item: which top-level items came, went or
// differ, where each is drawn, and in a few words how it differs. Coordinates are millimetres as the file writes them,
// y downwards; a library symbol's own coordinates have y upwards.

import { addPoint, type Box, emptyBox } from "../box.js";
import type { Point } from "../point.js";
import { clip, firstFew, joined } from "../text.js";
import { arcEnds } from "./arcs.js";
import { byteMap } from "./bytes.js";
import { layerLabel, layerNames, type OwnNames } from "./layers.js";
import { unescapeNet } from "./nets.js";
import { isTakenOver, renewal, renewedForm } from "./oldboards.js";
import { type SettingsChange, settingsChanged } from "./settings.js";
import { atoms, child, children, isList, num, parseSexpr, plainPoints, type SexprList, unread } from "./sexpr.js";

/** "sch" for a sheet, "pcb" for a board. */
export type TextKind = "sch" | "pcb";

export interface CompareItem {
  /** What the item is found by in the other text: its uuid, or its kind and a count; of settings their heading. */
  key: string;
  /** The name of the item's list: "footprint", "segment", "wire" and so on. */
  kind: string;
  /** What a person calls it. */
  label: string;
  /** A footprint's or symbol's reference. */
  ref?: string;
  /** All references of a symbol whose sheet is used more than once. */
  refs?: string[];
  /** The net of a board's copper item. */
  net?: string;
  box: Box | undefined;
  form: SexprList;
}

export interface ItemState extends CompareItem {
  /** As the file has it, but its nets by their names; of a teardrop, what it is drawn by. */
  text: string;
}

export type ItemChange =
  | { type: "added"; after: ItemState }
  | { type: "changed"; before: ItemState; after: ItemState; detail: string }
  | { type: "removed"; before: ItemState };

/**
 * The changes from the older to the newer text; absent when either cannot be read. Only items that stand in one of the
 * texts alone are read: a large board of which little changed takes a tenth of the time that all its items would.
 */
export function compareTexts(kind: TextKind, before: string, after: string): ItemChange[] | undefined {
  const [read, newer] = [before, after].map(itemForms);
  if (!read || !newer) return undefined;
  // The net classes went into the project's settings then.
  const items = isTakenOver(read.root, newer.root) && read.items.filter(({ form }) => form.name !== "net_class");
  const older = items ? { ...read, items } : read;
  const states = [statesIn(kind, unmatched(older, newer)), statesIn(kind, unmatched(newer, older))] as const;
  const symbols = [libSymbols(older.root), libSymbols(newer.root)] as const;
  return [
    ...settingsChanged(older.root, newer.root).map(settingsChange),
    ...repinned(older, newer, symbols),
    ...compareItems(...states, symbols),
  ];
}

function settingsChange({ heading, before, after, detail }: SettingsChange): ItemChange {
  const item = { key: heading, kind: "settings", label: heading, box: undefined };
  const stateOf = (form: SexprList): ItemState => ({ ...item, text: JSON.stringify(form), form });
  return { type: "changed", before: stateOf(before), after: stateOf(after), detail };
}

type Symbols = ReadonlyMap<string, SexprList>;

/** The symbols that stand as they stood, but whose sheet has other pins for them now. */
function repinned(older: Forms, newer: Forms, symbols: readonly [Symbols, Symbols]): ItemChange[] {
  if (older.library === newer.library) return [];
  const texts = new Set(older.items.map(({ text }) => text));
  const items = newer.items.filter(({ form, text }) => texts.has(text) && hasOtherPins(form, form, symbols));
  const before = statesIn("sch", { ...older, items });
  return statesIn("sch", { ...newer, items }).map((after, i) => {
    const old = before[i]!;
    return { type: "changed", before: old, after, detail: describe(old, after, symbols) };
  });
}

function hasOtherPins(before: SexprList, after: SexprList, [older, newer]: readonly [Symbols, Symbols]): boolean {
  if (after.name !== "symbol") return false;
  const [was, now] = [pinPlaces(before, older), pinPlaces(after, newer)].map((places) => [...places].sort().join());
  return was !== now;
}

/**
 * Additions and changes in the newer text's order, then removals in the older text's.
 * @param symbols each text's own library symbols
 */
function compareItems(
  before: readonly ItemState[],
  after: readonly ItemState[],
  symbols: readonly [Symbols, Symbols],
): ItemChange[] {
  const changes: ItemChange[] = [];
  const older = new Map(before.map((item) => [item.key, item]));
  for (const item of after) {
    const old = older.get(item.key);
    older.delete(item.key);
    if (!old) changes.push({ type: "added", after: item });
    else if (!isSameButIds(old.text, item.text) || hasOtherPins(old.form, item.form, symbols))
      changes.push({ type: "changed", before: old, after: item, detail: describe(old, item, symbols) });
  }
  for (const item of older.values()) changes.push({ type: "removed", before: item });
  return changes;
}

/** Whether two texts of one item say the same: a field that is taken off and given again has another id. */
export const isSameButIds = (one: string, other: string): boolean =>
  one === other || withoutIds(one) === withoutIds(other);

export const withoutIds = (text: string): string => text.replace(/\s*\(uuid "[^"\\()]+"\)/g, "");

/** What differs between two states of one item; first what it connects to, as nothing else matters as much. */
function describe(old: CompareItem, item: CompareItem, symbols: readonly [Symbols, Symbols]): string {
  const connections = [...netChanges(old, item), ...pinSwaps(old.form, item.form, symbols)];
  const told = [firstFew(connections, CONNECTIONS_TOLD, ", "), formChanges(old.form, item.form)];
  return joined(told, ", ") || EDITED;
}

/** How an item differs of which nothing else can be said. */
export const EDITED = "edited";

const CONNECTIONS_TOLD = 8;

function netChanges(before: CompareItem, after: CompareItem): string[] {
  const [old, now] = [netsOf(before), netsOf(after)];
  return [...new Set([...old.keys(), ...now.keys()])]
    .filter((what) => old.get(what) !== now.get(what))
    .map((what) => `${what} ${old.get(what) ?? "—"} → ${now.get(what) ?? "—"}`);
}

/** The nets of a footprint's pads, or of a copper item. A pad that is alone on its net is on none. */
function netsOf({ form, net }: CompareItem): Map<string, string> {
  const pads = form.name === "footprint" ? children(unread(form), "pad") : [];
  const nets = pads.map((pad) => [`pad ${atoms(pad)[0]}`, atoms(child(pad, "net")).at(-1)] as const);
  return new Map(
    [["net", net] as const, ...nets].flatMap(([what, name]) =>
      name && !name.startsWith("unconnected-") ? [[what, unescapeNet(name)]] : [],
    ),
  );
}

/**
 * Wires stay where they were when a symbol is exchanged, turned or mirrored, so its pins may
 * have changed places on them.
 */
function pinSwaps(before: SexprList, after: SexprList, [older, newer]: readonly [Symbols, Symbols]): string[] {
  const spot = (form: SexprList) => numbers(form, "at").slice(0, 2).join(" ");
  if (after.name !== "symbol" || spot(before) !== spot(after)) return [];
  const [was, now] = [pinPlaces(before, older), pinPlaces(after, newer)];
  const pinAt = new Map([...was].map(([pin, place]) => [place, pin]));
  return [...now].flatMap(([pin, place]) => {
    const other = pinAt.get(place);
    const isTaken = other !== undefined && was.get(pin) !== place && now.get(other) !== place;
    return isTaken ? `pin ${pin} where pin ${other} was` : [];
  });
}

/** Lists of one value, each with its unit. */
const DETAILS = [
  ["width", " mm"],
  ["layer", ""],
] as const;
const VIA_DETAILS = [
  ["size", " mm"],
  ["drill", " mm"],
] as const;

function formChanges(before: SexprList, after: SexprList): string {
  const details: string[] = [];
  const sides = (name: string) => [before, after].map((form) => valuesIn(form, name).join(" ")) as [string, string];
  const differs = (name: string) => {
    const [old, now] = sides(name);
    return old !== now;
  };
  const texts = [before, after].map(textIn);
  if (texts[0] !== texts[1]) details.push(texts.map((text) => text || "—").join(" → "));
  if (["at", "start", "end"].some(differs)) details.push("moved");
  const [wasLocked, isLocked] = sides("locked").map((word) => word === "yes");
  if (wasLocked !== isLocked) details.push(isLocked ? "locked" : "unlocked");
  for (const [name, unit] of after.name === "via" ? VIA_DETAILS : DETAILS) {
    const [old, now] = sides(name);
    if (old !== now) details.push(`${name} ${old || "?"} → ${now || "?"}${unit}`);
  }
  // A board's footprint is told by its own name, which KiCad 8 repeats in a field.
  const told = after.name === "footprint" ? ["Value"] : ["Value", "Footprint"];
  for (const name of told) {
    const [old, now] = [before, after].map((form) => written(propertyValue(form, name)));
    if (old !== now) details.push(`${name.toLowerCase()} ${old ?? "—"} → ${now ?? "—"}`);
  }
  const [old, now] = [before, after].map(drawnAs);
  if (old !== now) {
    details.unshift(`${after.name} ${old || "?"} → ${now || "?"}`);
  }
  return joined([...details, fieldChanges(before, after, ["Value", "Footprint"])], ", ");
}

/** Up to KiCad 6 a line's width stood by itself, and a text that isn't turned has no angle up to KiCad 7. */
function valuesIn(form: SexprList, name: string): readonly string[] {
  const values = atoms(
    child(form, name) ?? (name === "width" ? child(child(form, "stroke") ?? form, name) : undefined),
  );
  return name === "at" && values.length === 2 ? [...values, "0"] : values;
}

/** Older KiCads write "~" for nothing. */
export const written = <Text extends string | undefined>(text: Text) => (text === "~" ? "" : text);

/** What a text or a label says, on one line. */
const textIn = (form: SexprList): string =>
  /(?:text|text_box|label)$/.test(form.name) ? (atoms(form)[0] ?? "").replace(/\s+/g, " ") : "";

/** The library item of a symbol or footprint. */
const drawnAs = (form: SexprList): string | undefined =>
  form.name === "footprint" ? atoms(form)[0] : atoms(child(form, "lib_id"))[0];

/** What holds where an older KiCad says nothing. */
const UNSAID: Readonly<Record<string, string>> = { dnp: "no", in_bom: "yes", attr: "" };

/** Some fields of sheets and labels had other names up to KiCad 6. */
export const fieldName = (name: string): string =>
  ({ "Sheet name": "Sheetname", "Sheet file": "Sheetfile", "Intersheet References": "Intersheetrefs" })[name] ?? name;

/** What is not seen in a drawing, such as a part number that came, or a part that is not to be placed any more. */
function fieldChanges(before: SexprList, after: SexprList, told: readonly string[]): string {
  // A footprint's sheet was a field of it up to KiCad 7.
  const untold = after.name === "footprint" ? /^(?:ki_|Sheet(?:file|name)$)/ : /^ki_/;
  const known = (form: SexprList) =>
    new Map([
      ...["dnp", "in_bom", "attr"].map((name) => [name, atoms(child(form, name)).join(" ") || UNSAID[name]!] as const),
      ...children(form, "property").map((field) => {
        const [name = "", value = ""] = atoms(field);
        return [fieldName(name), written(value)] as const;
      }),
      ["Reference", propertyValue(form, "Reference") ?? ""],
    ]);
  const [old, now] = [known(before), known(after)];
  const changed = [...new Set([...old.keys(), ...now.keys()])].filter(
    (name) => !told.includes(name) && !untold.test(name) && (old.get(name) ?? "") !== (now.get(name) ?? ""),
  );
  return changed.map((name) => `${name} ${old.get(name) || "—"} → ${now.get(name) || "—"}`).join(", ");
}

/** Top-level lists that are no design items. */
const HEADER = new Set([
  "version",
  "host",
  "generator",
  "generator_version",
  "general",
  "paper",
  "page",
  "title_block",
  "layers",
  "setup",
  "net",
  "property",
  "embedded_fonts",
  "embedded_files",
  "uuid",
  "lib_symbols",
  "sheet_instances",
  "symbol_instances",
]);

const COPPER_ITEMS = new Set(["segment", "arc", "via", "zone"]);

interface Forms {
  root: SexprList;
  items: readonly { form: SexprList; text: string }[];
  /** The text of a sheet's own library symbols. */
  library: string;
}

/** A text's top-level items, not yet read. */
function itemForms(text: string): Forms | undefined {
  const root = parseSexpr(text);
  if (!root) return undefined;
  const offsets = byteMap(text);
  const textOf = ({ start, end }: SexprList) => text.slice(offsets.indexOf(start), offsets.indexOf(end));
  const forms = root.items.filter((item): item is SexprList => isList(item) && !HEADER.has(item.name));
  const library = child(root, "lib_symbols");
  const nets = new Map([...netNames(root)].map(([code, name]) => [code, JSON.stringify(name)]));
  const renew = renewal(root);
  return {
    root,
    items: forms.map((written) => {
      const renewed = renew?.(textOf(written));
      const form = renewed === undefined ? written : renewedForm(renewed);
      const text = (renewed ?? textOf(written)).replace(
        NET,
        (_, code, name) => `(net ${name ?? nets.get(code) ?? code})`,
      );
      const made = isTeardrop(form) ? MADE_ANEW : form.name === "footprint" && FILTERS;
      return { form, text: made ? text.replace(made, "") : text };
    }),
    library: library ? textOf(library) : "",
  };
}

/** KiCad notes with a footprint which others its symbol takes, as soon as it brings the board up to date. */
const FILTERS = /\s*\(property "?ki_fp_filters"? "(?:[^"\\]|\\.)*"\)/;

/**
 * KiCad 9 numbers a board's nets, all of them anew when one goes, and declares their names; KiCad 10 writes the names.
 */
const netNames = (root: SexprList): ReadonlyMap<string, string> =>
  new Map(children(root, "net").map((net) => atoms(net) as [string, string]));

/** A number, and its name where that stands beside it: in a pad's own list, in a zone's next one. */
const NET = /\(net (\d+)(?:(?: |\)\s*\(net_name )("(?:[^"\\]|\\.)*"|[^\s()"]+))?\)/g;

export const isTeardrop = (form: SexprList): boolean =>
  form.name === "zone" && children(unread(form), "attr").some((attr) => child(attr, "teardrop"));

/**
 * What a teardrop gets anew each time that KiCad fills the zones, though it lies where it lay, and what
 * each KiCad writes its own way.
 */
const MADE_ANEW =
  /\((?:uuid|tstamp|name|priority|hatch|filled_areas_thickness)\s[^)]*\)\s*|\(fill\s[\s\S]*?(?=\(polygon\s)|\(filled_polygon\s[\s\S]*(?=\)$)/g;

/** The items whose text the other file lacks. Those without an id stay: they are told apart by their count. */
function unmatched(forms: Forms, other: Forms): Forms {
  const spare = new Map<string, number>();
  for (const { text } of other.items) spare.set(text, (spare.get(text) ?? 0) + 1);
  const items = forms.items.filter(({ form, text }) => {
    const count = spare.get(text) ?? 0;
    if (count > 0) spare.set(text, count - 1);
    return count === 0 || !(isTeardrop(form) || /\((?:uuid|tstamp)\s/.test(text));
  });
  return { ...forms, items };
}

/** Every item of a text, in its order; absent when the text cannot be read. */
export function itemsOf(kind: TextKind, text: string): CompareItem[] | undefined {
  const forms = itemForms(text);
  return forms && itemsIn(kind, forms);
}

const statesIn = (kind: TextKind, forms: Forms): ItemState[] =>
  itemsIn(kind, forms).map((item, i) => Object.assign(item, { text: forms.items[i]!.text }));

function itemsIn(kind: TextKind, forms: Forms): CompareItem[] {
  const { root } = forms;
  const symbols = libSymbols(root);
  const nets = netNames(root);
  const layers = layerNames(root);
  const unkeyed = new Map<string, number>();
  const keyOf = (form: SexprList, text: string): string => {
    const uuid = firstAtom(form, "uuid") ?? firstAtom(form, "tstamp");
    if (uuid) return uuid;
    // KiCad 10 gives them none: one that differs is another.
    if (isTeardrop(form)) return hashText(text);
    const count = unkeyed.get(form.name) ?? 0;
    unkeyed.set(form.name, count + 1);
    return `${form.name}#${count}`;
  };
  const items: CompareItem[] = [];
  for (const { form: kept, text } of forms.items) {
    const form = unread(kept);
    const item: CompareItem = {
      key: keyOf(form, text),
      kind: form.name,
      label: label(kind, form, layers),
      box: itemBox(kind, form, symbols),
      form: kept,
    };
    if (form.name === "footprint" || form.name === "symbol") {
      const ref = propertyValue(form, "Reference");
      if (ref) item.ref = ref;
    }
    if (form.name === "symbol") {
      const refs = instanceRefs(form);
      if (refs.length > 1) item.refs = refs;
    }
    if (kind === "pcb" && COPPER_ITEMS.has(form.name)) {
      const written = firstAtom(form, "net_name") ?? atoms(child(form, "net")).at(-1) ?? "";
      const net = isDigits(written) ? (nets.get(written) ?? written) : written;
      if (net) item.net = net;
    }
    items.push(item);
  }
  return items;
}

const isDigits = (text: string): boolean => /^[0-9]+$/.test(text);

const firstAtom = (form: SexprList, name: string): string | undefined => atoms(child(form, name))[0];

/** A property's value; boards of KiCad 7 and older keep references and values as texts instead. */
export function propertyValue(form: SexprList, name: string): string | undefined {
  const named = (list: string, first: string) => children(form, list).find((entry) => atoms(entry)[0] === first);
  return atoms(named("property", name) ?? named("fp_text", name.toLowerCase()))[1];
}

/** A placed symbol's references, one for each use of its sheet, without repeats. */
function instanceRefs(symbol: SexprList): string[] {
  const uses = instancesByProject(symbol).map((own) => own.flatMap((use) => firstAtom(use, "reference") || []));
  // A sheet that other projects have, too, says what the part is called there.
  const shown = propertyValue(symbol, "Reference");
  const own = uses.filter((refs) => refs.some((ref) => ref === shown));
  return [...new Set((own.length > 0 ? own : uses).flat())];
}

/**
 * What a placed symbol, or a sheet's box, is called in each use of the sheet that it lies on, in other projects too.
 */
export const instancesOf = (form: SexprList): SexprList[] => instancesByProject(form).flat();

const instancesByProject = (form: SexprList): SexprList[][] =>
  children(child(form, "instances") ?? form, "project").map((project) => children(project, "path"));

/** The same where that sheet is drawn at these uuids, from the root down. */
export const instanceAt = (form: SexprList, uuidPath: string): SexprList | undefined =>
  instancesOf(form).findLast((use) => atoms(use)[0] === uuidPath);

export const layerOf = (form: SexprList): string => firstAtom(form, "layer") ?? "?";

/** An item's label with what tells it from others of its kind: its net, which a zone's has already, or its text. */
export function fullLabel({ kind, label, net, form }: Pick<CompareItem, "kind" | "label" | "net" | "form">): string {
  const name = unescapeNet(net && kind !== "zone" ? `${label} of ${net}` : label);
  const text = /text(?:_box)?$/.test(kind) && textIn(form);
  return text
    ? name.replace(/^text(?:[_ ]box)?/, (what) => `${what.replace("_", " ")} “${clip(text, TEXT_TOLD)}”`)
    : name;
}

/** In characters: a note on a sheet may have a page of them. */
const TEXT_TOLD = 40;

/** What a person calls an item. */
export function label(kind: TextKind, form: SexprList, layers: OwnNames = []): string {
  return (kind === "pcb" ? boardLabel(form, layers) : sheetLabel(form)).trimEnd();
}

export function partLabel(form: SexprList, ref = propertyValue(form, "Reference") ?? "?"): string {
  const value = propertyValue(form, "Value");
  return value ? `${ref} (${value})` : ref;
}

function boardLabel(form: SexprList, layers: OwnNames): string {
  const layer = layerLabel(layerOf(form), layers);
  switch (form.name) {
    case "footprint":
    case "symbol":
      return partLabel(form);
    case "segment":
      return `Track on ${layer}`;
    case "arc":
      return `Track arc on ${layer}`;
    case "via":
      return "Via";
    case "zone": {
      const net = firstAtom(form, "net_name") ?? atoms(child(form, "net")).find((atom) => !isDigits(atom)) ?? "";
      return `${isTeardrop(form) ? "Teardrop" : "Zone"} ${net}`;
    }
  }
  if (form.name.startsWith("gr_")) return `${form.name.slice(3)} on ${layer}`;
  return form.name.replaceAll("_", " ");
}

function sheetLabel(form: SexprList): string {
  if (form.name === "footprint" || form.name === "symbol") return partLabel(form);
  if (form.name.endsWith("label")) return `${form.name.replace("_", " ")} ${atoms(form)[0] ?? ""}`;
  if (form.name === "sheet")
    return `Sheet ${propertyValue(form, "Sheetname") ?? propertyValue(form, "Sheet name") ?? ""}`;
  return form.name.replaceAll("_", " ");
}

/** The published hash cyrb53 (seed 0) over the text's UTF-16 units, in hexadecimal. */
export function hashText(text: string): string {
  let h1 = 0xdeadbeef;
  let h2 = 0x41c6ce57;
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    h1 = Math.imul(h1 ^ unit, 2654435761);
    h2 = Math.imul(h2 ^ unit, 1597334677);
  }
  h1 = Math.imul(h1 ^ (h1 >>> 16), 2246822507) ^ Math.imul(h2 ^ (h2 >>> 13), 3266489909);
  h2 = Math.imul(h2 ^ (h2 >>> 16), 2246822507) ^ Math.imul(h1 ^ (h1 >>> 13), 3266489909);
  return ((h2 & 0x1fffff) * 0x100000000 + (h1 >>> 0)).toString(16);
}

/** The box with a margin all round; absent when no point was added. */
export const finish = ({ x1, y1, x2, y2 }: Box, margin: number): Box | undefined =>
  x1 > x2 ? undefined : { x1: x1 - margin, y1: y1 - margin, x2: x2 + margin, y2: y2 + margin };

const corners = ({ x1, y1, x2, y2 }: Box): Point[] =>
  x1 > x2
    ? []
    : [
        [x1, y1],
        [x2, y1],
        [x2, y2],
        [x1, y2],
      ];

/** The numbers of a form's list of that name, missing ones as 0. */
function numbers(form: SexprList, name: string): [number, number, number] {
  const [a, b, c] = atoms(child(form, name));
  return [num(a), num(b), num(c)];
}

/** Lists that hold one coordinate pair. */
const POINT_LISTS = new Set(["start", "end", "mid", "center", "at", "xy"]);

/** A circle's: boards have a point on it instead. */
function radiusOf(circle: SexprList): number {
  const [[x, y], [ex, ey]] = [numbers(circle, "center"), numbers(circle, "end")];
  return child(circle, "end") ? Math.hypot(ex - x, ey - y) : num(firstAtom(circle, "radius"));
}

/**
 * Adds every coordinate pair inside a form to a box, and all of its circles, but for what lies in lists of the skipped
 * names.
 */
export function collectPoints(form: SexprList, box: Box, skip?: ReadonlySet<string>): void {
  // Its own stack: a file may nest deeper than the engine's allows.
  const open = [form];
  for (let list = open.pop(); list; list = open.pop()) {
    const angle = list.name.endsWith("_arc") ? firstAtom(list, "angle") : undefined;
    if (angle !== undefined) {
      for (const [x, y] of arcEnds((name) => numbers(list, name).slice(0, 2) as Point, num(angle))) addPoint(box, x, y);
      continue;
    }
    for (const item of list.items) {
      if (!isList(item) || skip?.has(item.name)) continue;
      if (POINT_LISTS.has(item.name)) {
        const [x, y] = atoms(item);
        const r = item.name === "center" ? radiusOf(list) : 0;
        if (y !== undefined) for (const by of [-r, r]) addPoint(box, num(x) + by, num(y) + by);
      }
      const points = item.name === "pts" ? plainPoints(item) : undefined;
      if (points) for (let i = 0; i < points.length; i += 2) addPoint(box, points[i]!, points[i + 1]!);
      else open.push(item);
    }
  }
}

const NOT_DRAWN = new Set(["instances", "pin"]);

/**
 * Where an item is drawn.
 * @param symbols the sheet's own library symbols, from `libSymbols`
 */
export function itemBox(kind: TextKind, form: SexprList, symbols: ReadonlyMap<string, SexprList>): Box | undefined {
  if (kind === "pcb" && form.name === "footprint") return footprintBox(form);
  if (kind === "sch" && form.name === "symbol") {
    const drawn = symbolBox(form, symbols);
    if (drawn) return drawn;
  }
  const box = emptyBox();
  if (form.name === "sheet") {
    const [x, y] = numbers(form, "at");
    const [width, height] = numbers(form, "size");
    addPoint(box, x, y);
    addPoint(box, x + width, y + height);
    return finish(box, 0.5);
  }
  collectPoints(form, box, NOT_DRAWN);
  return finish(box, kind === "pcb" ? Math.max(0.2, num(firstAtom(form, "width")) / 2) : 1.27);
}

/** Takes a point of a placed footprint to the board. The file keeps back-side footprints mirrored already. */
function footprintPlacement(footprint: SexprList): (x: number, y: number) => Point {
  const [x0, y0, degrees] = numbers(footprint, "at");
  const cos = Math.cos((degrees * Math.PI) / 180);
  const sin = Math.sin((degrees * Math.PI) / 180);
  return (x, y) => [x0 + x * cos + y * sin, y0 - x * sin + y * cos];
}

const FOOTPRINT_DRAWINGS = new Set(["fp_line", "fp_rect", "fp_circle", "fp_arc", "fp_poly", "fp_curve"]);

/** A footprint's pads and drawings; its texts may lie far away. */
export function footprintBox(footprint: SexprList): Box | undefined {
  const local = emptyBox();
  for (const item of footprint.items) {
    if (!isList(item)) continue;
    if (item.name === "pad") {
      const [x, y] = numbers(item, "at");
      const [width, height] = numbers(item, "size");
      const radius = Math.hypot(width / 2, height / 2);
      addPoint(local, x - radius, y - radius);
      addPoint(local, x + radius, y + radius);
    } else if (FOOTPRINT_DRAWINGS.has(item.name)) {
      collectPoints(item, local);
    }
  }
  const place = footprintPlacement(footprint);
  const box = emptyBox();
  addPoint(box, ...place(0, 0));
  for (const corner of corners(local)) addPoint(box, ...place(...corner));
  return finish(box, 0.25);
}

/** The library symbols that a sheet carries, by the name under which placed symbols ask for them. */
export function libSymbols(root: SexprList): Map<string, SexprList> {
  const library = child(root, "lib_symbols");
  return new Map((library ? children(library, "symbol") : []).map((symbol) => [atoms(symbol)[0] ?? "", symbol]));
}

/** The name of the library symbol that a placed symbol is drawn from. */
export const drawnFrom = (symbol: SexprList): string =>
  firstAtom(symbol, "lib_name") ?? firstAtom(symbol, "lib_id") ?? "";

/** Which unit of its part a placed symbol is. */
export const symbolUnit = (symbol: SexprList): number => num(firstAtom(symbol, "unit"), 1);

/** What a library symbol draws, pins included, for one unit and body style. Number 0 stands for all of them. */
export function unitDrawings(library: SexprList, unit: number, style: number): SexprList[] {
  const drawn = children(library, "symbol").filter((part) => {
    const [, ofUnit, ofStyle] = /_([0-9]+)_([0-9]+)$/.exec(atoms(part)[0] ?? "") ?? [];
    return [0, unit].includes(Number(ofUnit ?? 0)) && [0, style].includes(Number(ofStyle ?? 0));
  });
  return drawn.flatMap((part) => part.items.filter(isList));
}

/** A library pin's connection point and the end at the symbol's body. */
export function pinEnds(pin: SexprList): [Point, Point] {
  const [x, y, degrees] = numbers(pin, "at");
  const length = num(firstAtom(pin, "length"));
  const angle = (degrees * Math.PI) / 180;
  return [
    [x, y],
    [x + length * Math.cos(angle), y + length * Math.sin(angle)],
  ];
}

/** Takes a library symbol's point to where a placed symbol shows it on its sheet. */
export function placement(symbol: SexprList): (x: number, y: number) => Point {
  const [x0, y0, degrees] = numbers(symbol, "at");
  const cos = Math.cos((degrees * Math.PI) / 180);
  const sin = Math.sin((degrees * Math.PI) / 180);
  const mirror = firstAtom(symbol, "mirror");
  return (x, y) => {
    const dx = x * cos - y * sin;
    const dy = -x * sin - y * cos;
    return [mirror === "y" ? x0 - dx : x0 + dx, mirror === "x" ? y0 - dy : y0 + dy];
  };
}

/** What KiCad's editor shows of a placed symbol whose sheet lacks the library symbol. */
const UNKNOWN_SYMBOL = parseSexpr(`(symbol "" (symbol "_0_1"
  (rectangle (start -5.08 5.08) (end 5.08 -5.08) (stroke (width 0)))
  (text "??" (at 0 0 0) (effects (font (size 3.81 3.81))))))`)!;

/** The library symbol that a placed symbol is drawn from, or what stands for it. */
export const librarySymbol = (symbol: SexprList, symbols: Symbols): SexprList =>
  symbols.get(drawnFrom(symbol)) ?? UNKNOWN_SYMBOL;

function symbolDrawings(symbol: SexprList, symbols: Symbols): SexprList[] {
  const style = num(firstAtom(symbol, "convert") ?? firstAtom(symbol, "body_style"), 1);
  return unitDrawings(librarySymbol(symbol, symbols), symbolUnit(symbol), style);
}

/** Where a wire meets each pin of a placed symbol, by the pins' numbers. */
function pinPlaces(symbol: SexprList, symbols: Symbols): Map<string, string> {
  const place = placement(symbol);
  const pins = symbolDrawings(symbol, symbols).filter(({ name }) => name === "pin");
  const placeOf = (pin: SexprList) => place(...pinEnds(pin)[0]).map((mm) => Math.round(mm * 100));
  return new Map(pins.map((pin) => [written(firstAtom(pin, "number")) ?? "", placeOf(pin).join(" ")]));
}

/** A placed symbol's body and pins, without its fields; absent when it has neither. */
export function symbolBox(symbol: SexprList, symbols: Symbols): Box | undefined {
  const local = emptyBox();
  for (const drawing of symbolDrawings(symbol, symbols)) {
    if (drawing.name === "pin") for (const end of pinEnds(drawing)) addPoint(local, ...end);
    else if (drawing.name !== "text" && drawing.name !== "property") collectPoints(drawing, local);
  }
  const place = placement(symbol);
  const box = emptyBox();
  for (const corner of corners(local)) addPoint(box, ...place(...corner));
  return finish(box, 0.5);
}

export interface NetPad {
  /** The footprint's reference; empty when it has none. */
  ref: string;
  /** The pad's number; empty when it has none. */
  pad: string;
  net: string;
  /** Round the pad's centre. */
  box: Box;
}

/** Every footprint pad that is on a net, in file order; none when the text cannot be read. */
export function boardPads(text: string): NetPad[] {
  const root = parseSexpr(text);
  return (root ? children(root, "footprint") : []).flatMap((kept) => {
    const footprint = unread(kept);
    const ref = propertyValue(footprint, "Reference") ?? "";
    const place = footprintPlacement(footprint);
    return children(footprint, "pad").flatMap((pad) => {
      const net = atoms(child(pad, "net")).at(-1);
      if (!net) return [];
      const [x, y] = place(...(numbers(pad, "at").slice(0, 2) as Point));
      const [width, height] = numbers(pad, "size");
      const radius = Math.max(0.3, Math.min(width, height) / 2);
      const box = { x1: x - radius, y1: y - radius, x2: x + radius, y2: y + radius };
      return [{ ref, pad: atoms(pad)[0] ?? "", net, box }];
    });
  });
}
