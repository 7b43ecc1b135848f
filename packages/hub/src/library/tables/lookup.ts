// Finds a library symbol or footprint as KiCad does for a design: a nickname that the design's own tables name is looked
// up there and only there, any other in the installed libraries. `folder` is always that of the design's .kicad_pro.

import { readFile, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { atomsOf, type CstList, childrenOf, parseCst, textOf } from "@gavrovesk/kicad/cst";
import { KicadSyntaxError } from "@gavrovesk/kicad/errors";
import type { LibrarySymbolText } from "@gavrovesk/kicad/ops";
import { firstAtom } from "@gavrovesk/kicad/schematic";
import { splitId } from "@gavrovesk/protocol/kicad/libid";
import { offThread } from "../../threads.js";
import { type LibTableEntry, readLibTables } from "./read.js";

/** A symbol's text as its library has it, and those of the symbols it derives from, nearest first. */
export type SymbolText = Required<Omit<LibrarySymbolText, "libId">>;

/** The libraries that every design can use, by nickname and name. */
export interface InstalledLibraries {
  symbol(library: string, name: string): Promise<SymbolText | null>;
  /** The path of a footprint's file. */
  footprintFile(library: string, name: string): string | null | Promise<string | null>;
}

/** A symbol by its "Lib:Name". */
export async function librarySymbol(
  id: string,
  index: InstalledLibraries | null,
  folder: string,
  cli: string | null,
): Promise<Required<LibrarySymbolText> | null> {
  const [library, name] = splitId(id);
  if (library === "") return null;
  const found = (await projectLibrary(folder, "symbol", library, cli))
    ? await projectSymbol(folder, library, name, cli)
    : await (index ?? installedLibraries(cli)).symbol(library, name);
  return found && { libId: id, text: found.text, ancestors: found.ancestors };
}

/** A footprint's text by its "Lib:Name". */
export async function findFootprint(
  id: string,
  index: InstalledLibraries | null,
  folder: string,
  cli: string | null,
): Promise<string | null> {
  const [library, name] = splitId(id);
  if (library === "") return null;
  if (await projectLibrary(folder, "footprint", library, cli)) return projectFootprint(folder, library, name, cli);
  const file = await (index ?? installedLibraries(cli)).footprintFile(library, name);
  return file === null ? null : readText(file);
}

/** The library that the design's own tables give a nickname; its path is null when it can't be used. */
export async function projectLibrary(
  folder: string,
  kind: LibTableEntry["kind"],
  nickname: string,
  cli: string | null,
): Promise<{ path: string | null } | null> {
  return libraryIn(await readLibTables(cli, folder, false), kind, nickname);
}

export async function projectSymbol(
  folder: string,
  library: string,
  name: string,
  cli: string | null,
): Promise<SymbolText | null> {
  const file = (await projectLibrary(folder, "symbol", library, cli))?.path;
  return file ? symbolIn(file, name) : null;
}

export async function projectFootprint(
  folder: string,
  library: string,
  name: string,
  cli: string | null,
): Promise<string | null> {
  const file = footprintIn((await projectLibrary(folder, "footprint", library, cli))?.path, name);
  return file === null ? null : readText(file);
}

/** The installed libraries as KiCad's global tables name them, read at the first question. */
export function installedLibraries(cli: string | null): InstalledLibraries {
  let tables: Promise<LibTableEntry[]> | undefined;
  const pathOf = async (kind: LibTableEntry["kind"], library: string) => {
    tables ??= readLibTables(cli);
    return libraryIn(await tables, kind, library)?.path;
  };
  return {
    async symbol(library, name) {
      const file = await pathOf("symbol", library);
      return file ? symbolIn(file, name) : null;
    },
    async footprintFile(library, name) {
      const file = footprintIn(await pathOf("footprint", library), name);
      return file !== null && (await stat(file).catch(() => null))?.isFile() ? file : null;
    },
  };
}

function libraryIn(tables: readonly LibTableEntry[], kind: LibTableEntry["kind"], nickname: string) {
  const entry = tables.find((each) => each.kind === kind && each.nickname === nickname);
  return entry ? { path: entry.status === "ok" ? entry.path : null } : null;
}

/** A name that would lead out of the library's folder is none. */
const footprintIn = (folder: string | null | undefined, name: string): string | null =>
  folder && name !== "" && basename(name) === name ? join(folder, `${name}.kicad_mod`) : null;

const readText = (file: string): Promise<string | null> => readFile(file, "utf8").catch(() => null);

/** A thread takes longer to start than a library of this size takes to read. */
const LARGE = 4 << 20;

async function symbolIn(file: string, name: string): Promise<SymbolText | null> {
  const size = (await stat(file).catch(() => null))?.size ?? 0;
  return size > LARGE ? offThread(import.meta.url, readSymbol, [file, name]) : readSymbol(file, name);
}

/** KiCad allows a symbol no longer chain of parents; a ring of them ends here, too. */
const MOST_ANCESTORS = 16;

/** Reads one symbol of a library file. Threads call it. */
export async function readSymbol(file: string, name: string): Promise<SymbolText | null> {
  const text = await readText(file);
  if (text === null) return null;
  let symbols: CstList[];
  try {
    symbols = childrenOf(parseCst(text), "symbol");
  } catch (error) {
    if (error instanceof KicadSyntaxError) return null;
    throw error;
  }
  const named = (wanted: string) => symbols.find((symbol) => atomsOf(symbol)[0] === wanted);
  const symbol = named(name);
  if (!symbol) return null;
  const ancestors: string[] = [];
  let parent = named(firstAtom(symbol, "extends"));
  for (; parent && ancestors.length < MOST_ANCESTORS; parent = named(firstAtom(parent, "extends")))
    ancestors.push(textOf(text, parent));
  return { text: textOf(text, symbol), ancestors };
}
