// The full-text index of KiCad's libraries and of the parts of earlier boards. The hub only reads it; a worker thread
// writes it. It holds the libraries of all projects as they were at the last refresh, so it serves searches: what one
// design finds under a name is for `tables` to say.

import { statSync } from "node:fs";
import { dirname } from "node:path";
import { splitId } from "@gavrovesk/protocol/kicad/libid";
import { unique } from "@gavrovesk/protocol/lists";
import { messageOf, wildcards } from "@gavrovesk/protocol/text";
import type { FootprintHit, IndexProgress, LibraryKind, SymbolHit, UsedHit } from "@gavrovesk/protocol/wire/library";
import { openFile } from "../files.js";
import { canonical, relativeIn } from "../paths.js";
import { named, offThread, tellHub } from "../threads.js";
import { newBrake, pull } from "./index/brake.js";
import type { refreshLibraries, refreshUsed } from "./index/refresh.js";
import { type Db, isDamaged, openIndex, removeIndex } from "./index/schema.js";
import { footprintNamed, type IsWanted, literal, searchFootprints, searchSymbols } from "./index/search.js";
import * as used from "./index/used.js";
import type { Span } from "./scan.js";
import { type IndexedSymbols, type LibTableEntry, MOST_ANCESTORS, type SymbolText, symbolIn } from "./tables.js";

const REFRESH = new URL("./index/refresh.js", import.meta.url).href;

export class LibraryIndex implements IndexedSymbols {
  readonly progress: IndexProgress = { state: "idle", done: 0, total: 0, symbols: 0, footprints: 0, error: null };
  /** How often a damaged index was made anew, and so is empty until the next refresh. */
  renewed = 0;
  readonly #file: string;
  #db: Db;
  readonly #exclude: RegExp[];
  readonly #closing = new AbortController();
  readonly #brakes = { libraries: newBrake(), used: newBrake() };
  #refreshing: Promise<void> | null = null;
  #refreshingUsed: Promise<void> | null = null;

  /**
   * `exclude`: globs of project folders whose parts are not offered. Their copies of symbols and footprints still are.
   */
  constructor(file: string, { exclude = [] }: { exclude?: readonly string[] } = {}) {
    this.#file = file;
    this.#db = openIndex(file);
    this.#exclude = exclude.flatMap((glob) => (glob.trim() ? wildcards(glob.trim()) : []));
    this.#countRows();
  }

  /** Never fails: a failure is told in `progress`. While one refresh runs, a further call gets that one. */
  refresh(libraries: readonly LibTableEntry[] | Promise<readonly LibTableEntry[]>): Promise<void> {
    const { progress } = this;
    const run = async () => {
      Object.assign(progress, { state: "indexing", done: 0, total: 0, error: null });
      const onProgress = tellHub((done: number, total: number) => void Object.assign(progress, { done, total }));
      const job = named<typeof refreshLibraries>("refreshLibraries");
      const { signal } = this.#closing;
      await offThread(REFRESH, job, [this.#file, this.#brakes.libraries, await libraries, onProgress], { signal });
    };
    this.#refreshing ??= this.#noted(run()).then(() => {
      this.#refreshing = null;
      progress.state = "idle";
      if (this.#db.open) this.#countRows();
    });
    return this.#refreshing;
  }

  /**
   * Learns the parts of these project folders, and of those in KiCad's documents folder when that is given, and forgets
   * all others. Like `refresh`, it never fails.
   */
  refreshUsed(folders: readonly string[], documents: string | null = null): Promise<void> {
    const job = named<typeof refreshUsed>("refreshUsed");
    const { signal } = this.#closing;
    this.#refreshingUsed ??= this.#noted(
      offThread(REFRESH, job, [this.#file, this.#brakes.used, folders, documents], { signal }),
    ).then(() => {
      this.#refreshingUsed = null;
    });
    return this.#refreshingUsed;
  }

  close(): void {
    for (const brake of Object.values(this.#brakes)) pull(brake);
    this.#closing.abort();
    this.#db.close();
  }

  // Installed libraries

  searchSymbols(query: string, limit = 30, isWanted?: IsWanted): SymbolHit[] {
    return this.#read((db) => searchSymbols(db, query, limit, isWanted), []);
  }

  searchFootprints(query: string, limit = 30, isWanted?: IsWanted): FootprintHit[] {
    return this.#read((db) => searchFootprints(db, query, limit, isWanted), []);
  }

  symbolsStartingWith(prefix: string, limit = 2000): { lib: string; name: string }[] {
    const sql = "SELECT lib, name FROM symbols WHERE name LIKE ? ESCAPE '\\' LIMIT ?";
    if (prefix === "") return [];
    const statement = (db: Db) => db.prepare<unknown[], { lib: string; name: string }>(sql);
    return this.#read((db) => statement(db).all(`${literal(prefix)}%`, limit), []);
  }

  hasSymbol(lib: string, name: string): boolean {
    return this.#pathOf("symbol", lib, name) !== null;
  }

  /** A symbol that a search has shown, as its file has it now. */
  async symbol(lib: string, name: string, isWanted?: IsWanted): Promise<SymbolText | null> {
    const file = this.#pathOf("symbol", lib, name, isWanted);
    return file === null ? null : symbolIn(file, name, this);
  }

  footprint(lib: string, name: string): FootprintHit | null {
    return this.#read((db) => footprintNamed(db, lib, name), null);
  }

  footprintPath(lib: string, name: string, isWanted?: IsWanted): string | null {
    return this.#pathOf("footprint", lib, name, isWanted);
  }

  async cutSymbol(file: string, name: string): Promise<SymbolText | null | undefined> {
    // One transaction, so that the spans belong to the time and size even while the file is indexed anew.
    const indexed = this.#read((db) => db.transaction(() => spansIn(db, file, name))(), undefined);
    const opened = indexed && (await openFile(file).catch(() => null));
    if (!opened) return undefined;
    const { handle, found } = opened;
    try {
      if (found.mtimeMs !== indexed.mtime || found.size !== indexed.size) return undefined;
      const cut = async ({ start, end }: Span) =>
        (await handle.read(Buffer.alloc(end - start), 0, end - start, start)).buffer.toString("utf8");
      const [text, ...ancestors] = await Promise.all(indexed.spans.map(cut));
      return text === undefined ? null : { text, ancestors };
    } finally {
      await handle.close();
    }
  }

  // Earlier boards

  /** Parts below `own`, the folder of the project that asks, and of later copies of that are on no earlier board. */
  searchUsed(query: string, limit = 20, own: string | null = null): UsedHit[] {
    return used.groupUsed(this.#offered((db) => used.partsByText(db, query), own)).slice(0, limit);
  }

  /** By what a part's symbol says that it does: "step-down" finds regulators described as buck. */
  searchUsedByFunction(query: string, limit = 20, own: string | null = null): UsedHit[] {
    const hits = used.groupUsed(this.#offered((db) => used.partsByFunction(db, query), own));
    return hits.slice(0, limit).map((hit) => ({ ...hit, matchedBy: "function" }));
  }

  usedByPart(terms: readonly string[], lcsc: string | null, own: string | null = null, limit = 500): used.UsedRow[] {
    return this.#offered((db) => used.partsByNumber(db, terms, lcsc, limit), own);
  }

  usedSymbol(hash: string): { libId: string; text: string } | null {
    const sql = "SELECT lib_id AS libId, text FROM used_symbols WHERE hash = ?";
    return this.#read((db) => db.prepare<string[], { libId: string; text: string }>(sql).get(hash) ?? null, null);
  }

  /** The copy of a symbol ("Lib:Name") in the newest earlier schematic that has one. */
  usedSymbolFor(libId: string): used.UsedSymbolCopy | null {
    return this.#read((db) => used.newestCopy(db, libId), null);
  }

  /** Symbols that only earlier boards have. */
  searchUsedSymbols(query: string, limit = 10, own: string | null = null): used.UsedSymbolHit[] {
    const known = (libId: string) => this.hasSymbol(...splitId(libId));
    return this.#read((db) => used.copiesByName(db, query, known, limit, own && canonical(own)), []);
  }

  /** The shapes that a footprint ("Lib:Name") had on earlier boards, the newest first. */
  usedFootprints(fpid: string): used.UsedShape[] {
    return this.#read((db) => used.shapesOf(db, fpid), []);
  }

  #offered<Row extends { folder: string; path: string }>(rows: (db: Db) => Row[], own: string | null = null): Row[] {
    const root = own && canonical(own);
    const offered = this.#read(rows, []).filter(
      ({ folder, path }) =>
        !this.#exclude.some((glob) => glob.test(folder)) && (!root || relativeIn(root, path) === null),
    );
    if (!root || offered.length === 0) return offered;
    const paths = unique(offered.map(({ path }) => path));
    const copies = this.#read((db) => used.copiesOf(db, root, paths), new Set<string>());
    // What it was itself copied from, such as the revision before, is an earlier board.
    return offered.filter(({ path }) => !copies.has(path) || madeAt(dirname(path)) < madeAt(root));
  }

  #pathOf(kind: LibraryKind, lib: string, name: string, isWanted: IsWanted = () => true): string | null {
    const sql = `SELECT path FROM ${kind}s WHERE lib = ? AND name = ?`;
    const paths = this.#read((db) => db.prepare<string[], string>(sql).pluck().all(lib, name), []);
    return paths.find((path) => isWanted(kind, lib, path)) ?? null;
  }

  #countRows(): void {
    for (const table of ["symbols", "footprints"] as const)
      this.progress[table] = this.#read(
        (db) => db.prepare<[], number>(`SELECT count(*) FROM ${table}`).pluck().get()!,
        0,
      );
  }

  #noted(refresh: Promise<void>): Promise<void> {
    return refresh.catch((error) => {
      if (isDamaged(error)) this.#renew();
      else this.progress.error = messageOf(error);
    });
  }

  /** What can't be read of a damaged index counts as nothing: all that it holds can be had elsewhere. */
  #read<T>(query: (db: Db) => T, nothing: T): T {
    try {
      return query(this.#db);
    } catch (error) {
      if (!isDamaged(error)) throw error;
      this.#renew();
      return nothing;
    }
  }

  #renew(): void {
    if (!this.#db.open) return;
    console.error(`The library index ${this.#file} is damaged, so it is made anew.`);
    this.#db.close();
    removeIndex(this.#file);
    this.#db = openIndex(this.#file);
    this.renewed++;
  }
}

/**
 * Files are written anew at each save, their folder stays. NaN for one that is gone: that is neither earlier nor later.
 */
const madeAt = (folder: string): number => statSync(folder, { throwIfNoEntry: false })?.birthtimeMs ?? Number.NaN;

/** Where a symbol and its ancestors stood in a file when that was indexed. */
function spansIn(db: Db, file: string, name: string): { mtime: number; size: number; spans: Span[] } | undefined {
  const indexed = db
    .prepare<string[], { lib: string; mtime: number; size: number }>("SELECT * FROM files WHERE path = ?")
    .get(file);
  if (!indexed) return undefined;
  const symbol = db.prepare<string[], Span & { extends: string | null }>(
    "SELECT start, end, extends FROM symbols INDEXED BY symbols_name WHERE lib = ? AND name = ? AND path = ?",
  );
  const spans = new Map<string, Span>();
  for (let next: string | null = name; next !== null && !spans.has(next) && spans.size <= MOST_ANCESTORS; ) {
    const row = symbol.get(indexed.lib, next, file);
    if (!row) break;
    spans.set(next, row);
    next = row.extends;
  }
  return { ...indexed, spans: [...spans.values()] };
}
