// What the checks compare of a symbol and of a footprint.

import type { Mount } from "@gavrovesk/protocol/brief/status";
import { pinNumbers } from "@gavrovesk/protocol/kicad/pins";
import { atoms, child, children, parseSexpr, type SexprList } from "@gavrovesk/protocol/kicad/sexpr";
import { readTextOrNull } from "../../files.js";
import { numberedPads, scanFootprint, scanSymbol } from "../../library/scan.js";
import { readSymbol, type SymbolText } from "../../library/tables/lookup.js";

export const SHAPES = import.meta.url;

export interface SymbolShape {
  numbers: string[];
  /** Its default footprint; empty when it names none. */
  footprint: string;
  /** The patterns of the footprints that suit it, separated by blanks. */
  fpFilters: string;
  /** Empty when it names none. */
  datasheet: string;
}

/** Null for what is not known. */
export interface FootprintShape {
  numbers: string[] | null;
  pads: number | null;
  /** Its numbered pads, counting also those that share a number. */
  lands: number | null;
  pitch: number | null;
  mount: Mount | null;
  models: string[] | null;
}

export const NO_SHAPE: FootprintShape = {
  numbers: null,
  pads: null,
  lands: null,
  pitch: null,
  mount: null,
  models: null,
};

export async function readSymbolShape(file: string, name: string): Promise<SymbolShape | null> {
  return symbolShape(await readSymbol(file, name));
}

export function symbolShape(symbol: SymbolText | null): SymbolShape | null {
  if (!symbol) return null;
  const { footprint = "", fpFilters = "", datasheet = "" } = scanSymbol(symbol.text, ...symbol.ancestors) ?? {};
  return { numbers: symbolPinNumbers([symbol.text, ...symbol.ancestors]), footprint, fpFilters, datasheet };
}

/**
 * The pads that a symbol's pins stand for. The texts are its own and those it derives from: the first with pins counts.
 */
export function symbolPinNumbers(texts: readonly string[]): string[] {
  const pinsOf = (list: SexprList): string[] => [
    ...children(list, "pin").flatMap((pin) => atoms(child(pin, "number"))[0] || []),
    ...children(list, "symbol").flatMap(pinsOf),
  ];
  for (const text of texts) {
    const symbol = parseSexpr(text);
    const pins = symbol ? pinsOf(symbol) : [];
    if (pins.length > 0) return [...new Set(pins.flatMap(pinNumbers))];
  }
  return [];
}

export async function readFootprintShape(file: string, name: string): Promise<FootprintShape | null> {
  const text = await readTextOrNull(file);
  return text === null ? null : footprintShape(text, name);
}

export function footprintShape(text: string, name: string): FootprintShape {
  const scan = scanFootprint(text, name);
  if (!scan) return NO_SHAPE;
  const { smd, tht, pitch, models } = scan;
  const mount = smd && tht ? "mixed" : smd ? "smd" : tht ? "tht" : null;
  const lands = numberedPads(parseSexpr(text)!);
  return { numbers: [...new Set(lands)], pads: scan.pads, lands: lands.length, pitch, mount, models };
}
