// Finds a library symbol or footprint as KiCad does for a design: a nickname that the design's own
// tables name is looked up there and only there, any other in the installed libraries. `folder` is
// always that of the design's .kicad_pro.

import { stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { atomsOf, type CstList, childrenOf, parseCst, textOf } from "@gavrovesk/kicad/cst";
import { KicadSyntaxError } from "@gavrovesk/kicad/errors";
import type { LibrarySymbolText } from "@gavrovesk/kicad/ops";
import { firstAtom } from "@gavrovesk/kicad/schematic";
import { splitId } from "@gavrovesk/protocol/kicad/libid";
import { readTextOrNull } from "../../files.js";
import { discoverDesigns } from "../../kicad/designs.js";
import type { Kicad } from "../../kicad/register.js";
import { offThread } from "../../threads.js";
import { type LibTableEntry, readLibTables } from "./read.js";

/** A symbol's text as its library has it, and those of the symbols it derives from, nearest first. */
export type SymbolText = Required<Omit<LibrarySymbolText, "libId">>;

/**
 * The index, as a short cut to a symbol of a file. It holds other projects' libraries too, so it never says which file.
 */
export interface IndexedSymbols {
  /** Undefined when it does not hold the file as that is now. */
  cutSymbol(file: string, name: string): Promise<SymbolText | null | undefined>;
}

/** A symbol by its "Lib:Name". */
export async function librarySymbol(
  id: string,
  index: IndexedSymbols | null,
  folder: string,
  kicad: Kicad | null,
): Promise<Required<LibrarySymbolText> | null> {
  return (await designLibraries(folder, kicad, index)).symbol(id);
}

/** A footprint's text by its "Lib:Name". */
export async function findFootprint(id: string, folder: string, kicad: Kicad | null): Promise<string | null> {
  return (await designLibraries(folder, kicad, null)).footprint(id);
}

/** Why a footprint's text wasn't found: KiCad reads libraries of its older formats, too. */
export async function whyNoFootprint(id: string, folder: string, kicad: Kicad | null): Promise<string> {
  const status = (await designLibraries(folder, kicad, null)).entry("footprint", id)?.status;
  return status === "unsupported"
    ? "is in a library of a format that Vesk can’t read"
    : "was not found in the project's or the installed libraries";
}

/** The libraries of one design, for many questions by "Lib:Name". Its tables are read once: don't keep it. */
export interface DesignLibraries {
  /** The row that the tables have for the id's nickname. */
  entry(kind: LibTableEntry["kind"], id: string): LibTableEntry | undefined;
  symbol(id: string): Promise<Required<LibrarySymbolText> | null>;
  hasSymbol(id: string): Promise<boolean>;
  footprint(id: string): Promise<string | null>;
}

export async function designLibraries(
  folder: string,
  kicad: Kicad | null,
  index: IndexedSymbols | null,
): Promise<DesignLibraries> {
  const tables = await readLibTables(kicad, folder);
  const names = new Map<string, Promise<Set<string>>>();
  const entry: DesignLibraries["entry"] = (kind, id) => {
    const [nickname] = splitId(id);
    return nickname === "" ? undefined : tables.find((each) => each.kind === kind && each.nickname === nickname);
  };
  const pathOf = (kind: LibTableEntry["kind"], id: string) => {
    const library = entry(kind, id);
    return library?.status === "ok" ? library.path : null;
  };
  return {
    entry,
    async symbol(id) {
      const file = pathOf("symbol", id);
      const found = file === null ? null : await symbolIn(file, splitId(id)[1], index);
      return found && { libId: id, ...found };
    },
    async hasSymbol(id) {
      const [file, name] = [pathOf("symbol", id), splitId(id)[1]];
      if (file === null) return false;
      const indexed = await index?.cutSymbol(file, name);
      if (indexed !== undefined) return indexed !== null;
      if (!names.has(file)) names.set(file, namesIn(file));
      return (await names.get(file)!).has(name);
    },
    async footprint(id) {
      const file = footprintIn(pathOf("footprint", id), splitId(id)[1]);
      return file === null ? null : readTextOrNull(file);
    },
  };
}

/** Where a project's library tables lie: beside its main design's .kicad_pro, in its root while it has none. */
export async function libraryFolder(root: string): Promise<string> {
  const [main] = await discoverDesigns(root);
  return main ? dirname(join(root, main.pro)) : root;
}

/** A name that would lead out of the library's folder is none. */
const footprintIn = (folder: string | null, name: string): string | null =>
  folder && name !== "" && basename(name) === name ? join(folder, `${name}.kicad_mod`) : null;

/** A thread takes longer to start than a library of this size takes to read. */
const LARGE = 4 << 20;

const isLarge = async (file: string) => ((await stat(file).catch(() => null))?.size ?? 0) > LARGE;

/** One symbol of a library file as that is now. */
export async function symbolIn(file: string, name: string, index: IndexedSymbols | null): Promise<SymbolText | null> {
  const indexed = await index?.cutSymbol(file, name);
  if (indexed !== undefined) return indexed;
  return (await isLarge(file)) ? offThread(import.meta.url, readSymbol, [file, name]) : readSymbol(file, name);
}

const namesIn = async (file: string) =>
  (await isLarge(file)) ? offThread(import.meta.url, readSymbolNames, [file]) : readSymbolNames(file);

/** Threads call it. */
export async function readSymbolNames(file: string): Promise<Set<string>> {
  return new Set(symbolsOf((await readTextOrNull(file)) ?? "").map((symbol) => atomsOf(symbol)[0] ?? ""));
}

/** None for a text that does not parse. */
function symbolsOf(text: string): CstList[] {
  try {
    return childrenOf(parseCst(text), "symbol");
  } catch (error) {
    if (error instanceof KicadSyntaxError) return [];
    throw error;
  }
}

/** KiCad allows a symbol no longer chain of parents; a ring of them ends here, too. */
export const MOST_ANCESTORS = 16;

/** Reads one symbol of a library file. Threads call it. */
export async function readSymbol(file: string, name: string): Promise<SymbolText | null> {
  const text = await readTextOrNull(file);
  if (text === null) return null;
  const symbols = symbolsOf(text);
  const named = (wanted: string) => symbols.find((symbol) => atomsOf(symbol)[0] === wanted);
  const symbol = named(name);
  if (!symbol) return null;
  const ancestors: string[] = [];
  let parent = named(firstAtom(symbol, "extends"));
  for (; parent && ancestors.length < MOST_ANCESTORS; parent = named(firstAtom(parent, "extends")))
    ancestors.push(textOf(text, parent));
  return { text: textOf(text, symbol), ancestors };
}
