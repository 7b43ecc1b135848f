// What a sheet holds, by place. Rewiring asks the same sheet many questions between two changes, so each version of a
// sheet is looked through once.

import { atomsOf, type CstList, child, childrenOf, readOnce } from "../cst.js";
import {
  embeddedName,
  firstAtom,
  key,
  pieces,
  pointAt,
  pointOfKey,
  properties,
  type SheetFile,
  type SheetPoint,
  type SymbolPin,
  symbolPins,
  uuidOf,
  wirePoints,
} from "../schematic.js";
import { LABELS, type LabelKind } from "../sheetitems.js";
import { lazily, once } from "../util.js";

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

/**
 * Its parts are made when first read: most callers need one or two, and a sheet that changes has a new index each time.
 */
export const indexOf: (sheet: SheetFile) => SheetIndex = once((sheet) => {
  const { root } = sheet;
  const busEntries = () =>
    childrenOf(root, "bus_entry").flatMap((node) => {
      const at = pointAt(node);
      const [dx, dy] = atomsOf(child(node, "size")).map(Number);
      return [at, { x: at.x + (dx ?? 0), y: at.y + (dy ?? 0) }].map(key);
    });
  const byPlace = (kind: string) => grouped(childrenOf(root, kind), (node) => [pointAt(node)], uuidOf);
  const index: SheetIndex = lazily<SheetIndex>({
    points: () => [...index.entriesAt].map(([place, entries]) => ({ at: pointOfKey(place), entries })),
    entriesAt() {
      const entries = new Map(sheet.connectionPoints());
      for (const spot of busEntries()) entries.set(spot, [...(entries.get(spot) ?? []), "bus entry"]);
      return entries;
    },
    buses: () => childrenOf(root, "bus").flatMap((node) => pieces(wirePoints(node))),
    busEntriesAt: () => new Set(busEntries()),
    wires: () =>
      childrenOf(root, "wire").flatMap((node): Wire[] => {
        const points = wirePoints(node);
        return points.length ? [{ uuid: uuidOf(node), a: points[0]!, b: points.at(-1)!, node }] : [];
      }),
    wiresAt: () => grouped(index.wires, ({ a, b }) => (key(a) === key(b) ? [a] : [a, b])),
    labels: () =>
      LABELS.flatMap((kind) =>
        childrenOf(root, kind).map((node): Label => ({ ...labelText(node), id: uuidOf(node), kind, node })),
      ),
    labelsAt: () => grouped(index.labels, (label) => [label.at]),
    pins: () =>
      sheet.symbols().flatMap((symbol): PlacedPin[] => {
        const library = sheet.placedLib(symbol);
        if (!library) return [];
        const owner = uuidOf(symbol);
        const power = child(library, "power") !== undefined;
        return symbolPins(symbol, library).map((pin) => ({ symbol, owner, power, pin }));
      }),
    pinsAt: () => grouped(index.pins, ({ pin }) => [pin.at]),
    sheetPinsAt: () =>
      grouped(
        childrenOf(root, "sheet").flatMap((node) => childrenOf(node, "pin")),
        (node) => [pointAt(node)],
        (node) => atomsOf(node)[0] ?? "",
      ),
    junctions: () => childrenOf(root, "junction").map(pointAt),
    junctionsAt: () => byPlace("junction"),
    noConnectsAt: () => byPlace("no_connect"),
  });
  return index;
});

const labelText = readOnce((node) => ({
  name: atomsOf(node)[0] ?? "",
  shape: atomsOf(child(node, "shape"))[0] ?? "input",
  at: pointAt(node),
}));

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
