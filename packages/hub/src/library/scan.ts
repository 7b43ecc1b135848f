// What can be told of a library's symbols and footprints from their texts and names.

import { atoms, child, children, parseSexpr, type SexprList } from "@gavrovesk/protocol/kicad/sexpr";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { Point } from "@gavrovesk/protocol/point";
import type { FootprintHit } from "@gavrovesk/protocol/wire/library";

/** In bytes, from an opening bracket to just past the closing one. */
export interface Span {
  start: number;
  end: number;
}

export interface SymbolScan {
  name: string;
  extends: string | null;
  prefix: string;
  value: string;
  description: string;
  keywords: string;
  fpFilters: string;
  footprint: string;
  datasheet: string;
  /** How many different pin numbers it has; a derived symbol has none of its own. */
  pins: number;
  units: number;
  power: boolean;
}

export interface SymbolPin {
  number: string;
  /** As written: KiCad 9 writes "~" for none. */
  name: string;
  type: string;
  /** The unit that draws it; 0 when all do. */
  unit: number;
  /** Where it connects, from the place of its unit while that isn't turned; y grows downward, as on a sheet. */
  at: Point;
}

/** Every symbol of a `.kicad_sym` file that can be read. Each is parsed alone: a library may have ten megabytes. */
export function scanSymbolLib(file: Buffer): (SymbolScan & Span)[] {
  const scans = topLevelSpans(file, "symbol").flatMap((span) => {
    const scan = scanSymbol(file.toString("utf8", span.start, span.end));
    return scan ? { ...scan, ...span } : [];
  });
  const byName = new Map(scans.map((scan) => [scan.name, scan]));
  return scans.map((scan) => {
    const from = new Set([scan]);
    // A set that grows while it is walked gives what was added, too; a ring ends where it began.
    for (const { extends: parent } of from) {
      const next = parent === null ? undefined : byName.get(parent);
      if (next) from.add(next);
    }
    const said = (key: (typeof INHERITED)[number]) => [...from].find((each) => each[key] !== "")?.[key] ?? "";
    return { ...scan, ...Object.fromEntries(INHERITED.map((key) => [key, said(key)])) };
  });
}

/** What a symbol leaves empty of these it has from those that it derives from. */
const INHERITED = ["prefix", "description", "keywords", "fpFilters", "footprint", "datasheet"] as const;

/** Null for a text that does not parse. What a symbol leaves empty it has from those that it derives from. */
export function scanSymbol(text: string, ...ancestors: string[]): SymbolScan | null {
  const symbol = parseSexpr(text);
  if (!symbol) return null;
  // KiCad 10 writes the bare word `private` ahead of some names.
  const fields = [symbol, ...ancestors.flatMap((base) => parseSexpr(base) ?? [])].map(
    (one) => new Map(children(one, "property").map((field) => atoms(field).slice(-2) as [string, string])),
  );
  const field = (name: string) => fields.map((of) => said(of.get(name))).find((value) => value !== "") ?? "";
  return {
    name: atoms(symbol)[0] ?? "",
    extends: atoms(child(symbol, "extends"))[0] ?? null,
    prefix: field("Reference"),
    value: field("Value"),
    description: field("Description") || field("ki_description"),
    keywords: field("ki_keywords"),
    fpFilters: field("ki_fp_filters"),
    footprint: field("Footprint"),
    datasheet: field("Datasheet"),
    pins: pinsOf(symbol).length,
    units: Math.max(1, ...children(symbol, "symbol").map(unitOf)),
    power: child(symbol, "power") !== undefined,
  };
}

/** A property's value; KiCad 9 writes "~" for an empty one. */
export const said = (value: string | undefined): string => (value === undefined || value === "~" ? "" : value);

/** The pins of the first text that has any: a symbol's own, then those of the symbols it derives from. */
export function symbolTextPins(...texts: string[]): SymbolPin[] {
  for (const text of texts) {
    const symbol = parseSexpr(text);
    const pins = symbol ? pinsOf(symbol) : [];
    if (pins.length > 0) return pins.sort((a, b) => naturalOrder(a.number, b.number));
  }
  return [];
}

/** The unit that a drawing of a symbol belongs to, by its name; 0 when all have it. */
const unitOf = (drawing: SexprList): number => Number(/_(\d+)_\d+$/.exec(atoms(drawing)[0] ?? "")?.[1] ?? 0);

/** Each number once, however many units and body styles draw it. */
function pinsOf(symbol: SexprList): SymbolPin[] {
  const pins = new Map<string, SymbolPin>();
  for (const drawing of children(symbol, "symbol")) {
    const unit = unitOf(drawing);
    for (const pin of children(drawing, "pin")) {
      const number = atoms(child(pin, "number"))[0] ?? "";
      const [x = 0, y = 0] = atoms(child(pin, "at")).map(Number);
      const [name = "", type = ""] = [atoms(child(pin, "name"))[0], atoms(pin)[0]];
      if (!pins.has(number)) pins.set(number, { number, name, type, unit, at: [x, 0 - y] });
    }
  }
  return [...pins.values()];
}

const [QUOTE, BACKSLASH, OPEN, CLOSE, BLANK] = [0x22, 0x5c, 0x28, 0x29, 0x20];

/** The lists of that name directly inside the root list, found by brackets and quotes alone. */
export function topLevelSpans(file: Buffer, name: string): Span[] {
  const named = (at: number) => {
    const after = file[at + name.length] ?? CLOSE;
    return file.toString("latin1", at, at + name.length) === name && (after <= BLANK || after === OPEN);
  };
  const spans: Span[] = [];
  let depth = 0;
  let start = -1;
  for (let at = 0; at < file.length; at++) {
    const byte = file[at];
    if (byte === QUOTE) {
      for (at++; at < file.length && file[at] !== QUOTE; at++) if (file[at] === BACKSLASH) at++;
    } else if (byte === OPEN) {
      if (++depth === 2) start = named(at + 1) ? at : -1;
    } else if (byte === CLOSE && depth-- === 2 && start >= 0) spans.push({ start, end: at + 1 });
  }
  return spans;
}

/** In mm, as KiCad's names say it: "QFN-24-1EP_4x4mm_P0.5mm". */
export interface PackageSize {
  pitch: number | null;
  bodyW: number | null;
  bodyH: number | null;
}

export type FootprintScan = Omit<FootprintHit, "lib"> & PackageSize;

/** Null for a text that is no footprint. */
export function scanFootprint(text: string, fallbackName: string): FootprintScan | null {
  const root = parseSexpr(text);
  if (root?.name !== "footprint" && root?.name !== "module") return null;
  const name = atoms(root)[0] ?? fallbackName;
  const pads = children(root, "pad").map(atoms);
  return {
    name,
    description: atoms(child(root, "descr"))[0] ?? "",
    tags: atoms(child(root, "tags"))[0] ?? "",
    pads: new Set(numberedPads(root)).size,
    // Those that spring pins or an edge connector touch are called connect.
    smd: pads.some(([, type]) => type === "smd" || type === "connect"),
    tht: pads.some(([, type]) => type === "thru_hole"),
    ...packageOf(name),
    models: children(root, "model").flatMap((model) => atoms(model)[0] || []),
  };
}

const SHAPES = ["fp_poly", "fp_line", "fp_arc", "fp_rect", "fp_circle", "fp_curve"];

/** Whether a footprint is an antenna that it draws itself, in copper. */
export function isPrintedAntenna(text: string, id: string): boolean {
  const root = parseSexpr(text);
  if (!root || !/antenna/i.test(`${id} ${atoms(child(root, "tags"))[0] ?? ""}`)) return false;
  const isCopper = (shape: SexprList) => atoms(child(shape, "layer"))[0]?.endsWith(".Cu");
  return SHAPES.some((kind) => children(root, kind).some(isCopper));
}

/**
 * The number of every pad that has one; several pads may share theirs. KiCad drops the number of a bare hole and of a
 * pad without copper, and its own libraries give some of those one.
 */
export function numberedPads(footprint: SexprList): string[] {
  return children(footprint, "pad").flatMap((pad) => {
    const [number, type] = atoms(pad);
    const layers = child(pad, "layers");
    const copper = !layers || atoms(layers).some((layer) => layer.endsWith(".Cu"));
    return number && copper && type !== "np_thru_hole" ? number : [];
  });
}

export function packageOf(name: string): PackageSize {
  const [, pitch] = /_P(\d+(?:\.\d+)?)mm/.exec(name) ?? [];
  const [, width, height] = /_(\d+(?:\.\d+)?)x(\d+(?:\.\d+)?)(?:x\d+(?:\.\d+)?)?mm/.exec(name) ?? [];
  const mm = (text: string | undefined) => (text === undefined ? null : Number(text));
  return { pitch: mm(pitch), bodyW: mm(width), bodyH: mm(height) };
}
