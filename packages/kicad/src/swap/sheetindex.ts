// What a sheet holds, by place. Rewiring asks the same sheet many questions between two changes, so each version of a
// sheet is looked through once.

import { atomsOf, type CstList, child, childrenOf } from "../cst.js";
import {
  embeddedName,
  firstAtom,
  key,
  pointAt,
  properties,
  type SheetFile,
  type SheetPoint,
  type SymbolPin,
  symbolPins,
  wirePoints,
} from "../schematic.js";
import type { LabelKind } from "../sheetitems.js";

export interface Wire {
  uuid: string;
  a: SheetPoint;
  b: SheetPoint;
  node: CstList;
}

export interface Label {
  id: string;
  kind: LabelKind;
  name: string;
  shape: string;
  at: SheetPoint;
  node: CstList;
}

export interface PlacedPin {
  /** The placed symbol, and its uuid. */
  symbol: CstList;
  owner: string;
  power: boolean;
  pin: SymbolPin;
}

export interface SheetIndex {
  /** Every connection point as a point; both ends of the short strokes that lead wires to buses are among them. */
  points: { at: SheetPoint; entries: string[] }[];
  entriesAt: ReadonlyMap<string, string[]>;
  /** The pieces of buses. */
  buses: [SheetPoint, SheetPoint][];
  wires: Wire[];
  wiresAt: ReadonlyMap<string, Wire[]>;
  labels: Label[];
  labelsAt: ReadonlyMap<string, Label[]>;
  /** Pins of the symbols that the sheet embeds. */
  pins: PlacedPin[];
  pinsAt: ReadonlyMap<string, PlacedPin[]>;
  busEntriesAt: ReadonlySet<string>;
  /** Names of sheet pins. */
  sheetPinsAt: ReadonlyMap<string, string[]>;
  junctions: SheetPoint[];
  /** Uuids. */
  junctionsAt: ReadonlyMap<string, string[]>;
  noConnectsAt: ReadonlyMap<string, string[]>;
}

const LABELS: readonly LabelKind[] = ["label", "global_label", "hierarchical_label"];

const indexes = new WeakMap<SheetFile, SheetIndex>();

export function indexOf(sheet: SheetFile): SheetIndex {
  let index = indexes.get(sheet);
  if (!index) indexes.set(sheet, (index = build(sheet)));
  return index;
}

function build(sheet: SheetFile): SheetIndex {
  const wires = childrenOf(sheet.root, "wire").flatMap((node): Wire[] => {
    const points = wirePoints(node);
    return points.length ? [{ uuid: firstAtom(node, "uuid"), a: points[0]!, b: points.at(-1)!, node }] : [];
  });
  const labels = LABELS.flatMap((kind) =>
    childrenOf(sheet.root, kind).map(
      (node): Label => ({
        id: firstAtom(node, "uuid"),
        kind,
        name: atomsOf(node)[0] ?? "",
        shape: atomsOf(child(node, "shape"))[0] ?? "input",
        at: pointAt(node),
        node,
      }),
    ),
  );
  const pins = sheet.symbols().flatMap((symbol): PlacedPin[] => {
    const library = sheet.placedLib(symbol);
    if (!library) return [];
    const owner = firstAtom(symbol, "uuid");
    const power = child(library, "power") !== undefined;
    return symbolPins(symbol, library).map((pin) => ({ symbol, owner, power, pin }));
  });
  const sheetPins = childrenOf(sheet.root, "sheet").flatMap((node) => childrenOf(node, "pin"));
  const byPlace = (kind: string) =>
    grouped(
      childrenOf(sheet.root, kind),
      (node) => [pointAt(node)],
      (node) => firstAtom(node, "uuid"),
    );
  const entriesAt = sheet.connectionPoints();
  const busEntries = childrenOf(sheet.root, "bus_entry").flatMap((node) => {
    const at = pointAt(node);
    const [dx, dy] = atomsOf(child(node, "size")).map(Number);
    return [at, { x: at.x + (dx ?? 0), y: at.y + (dy ?? 0) }].map(key);
  });
  for (const spot of busEntries) entriesAt.set(spot, [...(entriesAt.get(spot) ?? []), "bus entry"]);
  return {
    points: [...entriesAt].map(([place, entries]) => {
      const [x, y] = place.split(",").map(Number);
      return { at: { x: x!, y: y! }, entries };
    }),
    entriesAt,
    buses: childrenOf(sheet.root, "bus").flatMap((node) => {
      const points = wirePoints(node);
      return points.slice(1).map((to, i): [SheetPoint, SheetPoint] => [points[i]!, to]);
    }),
    busEntriesAt: new Set(busEntries),
    wires,
    wiresAt: grouped(wires, ({ a, b }) => (key(a) === key(b) ? [a] : [a, b])),
    labels,
    labelsAt: grouped(labels, (label) => [label.at]),
    pins,
    pinsAt: grouped(pins, ({ pin }) => [pin.at]),
    sheetPinsAt: grouped(
      sheetPins,
      (node) => [pointAt(node)],
      (node) => atomsOf(node)[0] ?? "",
    ),
    junctions: childrenOf(sheet.root, "junction").map(pointAt),
    junctionsAt: byPlace("junction"),
    noConnectsAt: byPlace("no_connect"),
  };
}

function grouped<T>(items: T[], places: (item: T) => SheetPoint[]): Map<string, T[]>;
function grouped<T, V>(items: T[], places: (item: T) => SheetPoint[], value: (item: T) => V): Map<string, V[]>;
function grouped<T>(items: T[], places: (item: T) => SheetPoint[], value: (item: T) => unknown = (item) => item) {
  const groups = new Map<string, unknown[]>();
  for (const item of items) {
    for (const place of places(item)) {
      const group = groups.get(key(place));
      if (group) group.push(value(item));
      else groups.set(key(place), [value(item)]);
    }
  }
  return groups;
}

/** Whether a placed symbol is a power symbol, whose value names a net. */
export function isPower(sheet: SheetFile, symbol: CstList): boolean {
  return child(sheet.placedLib(symbol) ?? symbol, "power") !== undefined;
}

/** The first power symbol whose value is the net. */
export function powerNamed(sheet: SheetFile, net: string): string | undefined {
  const symbol = sheet.symbols().find((sym) => isPower(sheet, sym) && properties(sym).get("Value") === net);
  return symbol && embeddedName(symbol);
}

/** Whether a power symbol names no net and only marks it as driven, as PWR_FLAG does. */
export function isFlag(sheet: SheetFile, uuid: string): boolean {
  return indexOf(sheet).pins.some(({ owner, power, pin }) => owner === uuid && power && pin.type !== "power_in");
}

/**
 * Whether a pin is on a net without any wire: a hidden supply pin, which old symbols have many of, joins the global net
 * of its name.
 */
export function joinsItself(sheet: SheetFile, { at, number, name, type }: SymbolPin, net: string): boolean {
  if (type !== "power_in" || name !== net) return false;
  const placed = indexOf(sheet)
    .pinsAt.get(key(at))
    ?.find(({ pin }) => pin.number === number);
  const library = placed && sheet.placedLib(placed.symbol);
  const drawings = library ? childrenOf(library, "symbol").flatMap((drawing) => childrenOf(drawing, "pin")) : [];
  const drawn = drawings.find((pin) => firstAtom(pin, "number") === number);
  // KiCad 8 writes a bare word.
  return !!drawn && (firstAtom(drawn, "hide") === "yes" || atomsOf(drawn).includes("hide"));
}
