// Brings the index up to date with the files. Runs in a worker thread, on a connection of its own. Only files whose
// time or size changed are read, and a file's old and new rows change in one transaction.

import { readdirSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import type Database from "better-sqlite3";
import { readFileSync } from "../../files.js";
import { scanFootprint, scanSymbolLib } from "../scan.js";
import type { LibTableEntry } from "../tables.js";
import { designFiles, projectFolders, scanBoardUse, scanSchematicUse } from "../used.js";
import { type Brake, unlessPulled } from "./brake.js";
import { connect, type Db } from "./schema.js";

/**
 * A file with the time and size it had when it was last looked at. The two together decide whether
 * it has to be read again.
 */
interface Stamped {
  path: string;
  mtime: number;
  size: number;
}

/** Writes what was read of a file; called inside its transaction. */
type Rows = () => void;

/**
 * Runs in three steps: drop the rows of files no longer wanted, find the files that changed, then
 * replace the rows of each in a transaction of its own. A stop midway leaves every finished file
 * complete, and the next refresh goes on with the rest.
 */
export function refreshLibraries(
  file: string,
  brake: Brake,
  libraries: readonly LibTableEntry[],
  onProgress: (done: number, total: number) => void,
): void {
  const wanted = libraryFiles(libraries);
  writing(file, brake, (writer) => {
    const known = writer.all<Stamped & { lib: string }>("SELECT * FROM files");
    // A library renamed in its table keeps its path but not its nickname, and each row carries the
    // nickname. Such a file is dropped here and, being absent from the list given to `changed`, is
    // read again as if new.
    const stays = ({ path, lib }: (typeof known)[number]) => wanted.get(path)?.nickname === lib;
    for (const row of known) if (!stays(row)) writer.transact(() => dropLibraryFile(writer, row.path));

    const work = changed(wanted.keys(), known.filter(stays));
    onProgress(0, work.length);
    for (const [i, { path, mtime, size }] of work.entries()) {
      const { kind, nickname } = wanted.get(path)!;
      const data = unlessFailing(() => readFileSync(path));
      // Scanning happens here, outside the transaction, so the write lock is held only while the
      // returned function inserts.
      const rows = data && (kind === "symbol" ? symbolRows : footprintRows)(writer, path, nickname, data);
      writer.transact(() => {
        dropLibraryFile(writer, path);
        // Without its row, a file that could not be read is tried again.
        if (!rows) return;
        rows();
        // Time and size were taken before the file was read. If it was saved in between, the stamp
        // is the older one, and the next refresh sees a difference and reads it again.
        writer.insert("files", { path, kind, lib: nickname, mtime, size });
      });
      const done = i + 1;
      // A symbol file can hold a whole library, a footprint file holds one part, so footprints are
      // told of in fifties: 120 of them report at 50, 100 and 120.
      if (kind === "symbol" || done % 50 === 0 || done === work.length) onProgress(done, work.length);
    }
  });
}

function libraryFiles(libraries: readonly LibTableEntry[]): Map<string, LibTableEntry> {
  const files = new Map<string, LibTableEntry>();
  for (const library of libraries) {
    const { kind, path, status } = library;
    // What is skipped here is not wanted, so the caller drops any rows it had.
    if (status !== "ok" || path === null) continue;
    // When two libraries name the same path, the later one replaces the earlier, as `files.path`
    // allows one row for each file.
    if (kind === "symbol") files.set(path, library);
    else
      for (const name of unlessFailing(() => readdirSync(path)) ?? [])
        if (name.endsWith(".kicad_mod")) files.set(join(path, name), library);
  }
  return files;
}

function symbolRows(writer: Writer, path: string, lib: string, data: Buffer): Rows {
  const symbols = scanSymbolLib(data);
  return () => {
    for (const { fpFilters, power, ...symbol } of symbols) {
      // The remaining fields of the scan become columns under their own names, so a new field
      // there needs a column in the schema. SQLite's binding takes no booleans, hence the number.
      const rowid = writer.insert("symbols", { ...symbol, lib, path, fp_filters: fpFilters, power: Number(power) });
      const text = [symbol.value, symbol.description, symbol.keywords, symbol.footprint, fpFilters].join(" ");
      writer.insert("symbols_fts", { rowid, name: `${lib}:${symbol.name}`, text });
    }
  };
}

function footprintRows(writer: Writer, path: string, lib: string, data: Buffer): Rows {
  const scan = scanFootprint(data.toString("utf8"), basename(path, ".kicad_mod"));
  return () => {
    // A file without a footprint adds no rows, but the caller still stamps it, so it is not read
    // again until it changes.
    if (!scan) return;
    const { smd, tht, bodyW, bodyH, models, ...rest } = scan;
    const stored = { smd: Number(smd), tht: Number(tht), body_w: bodyW, body_h: bodyH, models: JSON.stringify(models) };
    const rowid = writer.insert("footprints", { ...rest, ...stored, lib, path });
    writer.insert("footprints_fts", { rowid, name: `${lib}:${scan.name}`, text: `${scan.description} ${scan.tags}` });
  };
}

function dropLibraryFile(writer: Writer, path: string): void {
  writer.drop(path, "symbols", "symbols_fts");
  writer.drop(path, "footprints", "footprints_fts");
  writer.drop(path, "files");
}

// Earlier boards

/** Larger boards are mostly panels, whose footprints are those of the single board again. */
const LARGEST_DESIGN = 20 << 20;

export function refreshUsed(file: string, brake: Brake, given: readonly string[], documents: string | null): void {
  const folders = documents === null ? given : projectFolders(given, documents);
  // Only the last part of the folder's path is kept with the rows, and the full path of the file
  // tells equal names apart.
  const wanted = new Map(folders.flatMap((folder) => designFiles(folder).map((path) => [path, basename(folder)])));
  writing(file, brake, (writer) => {
    const known = writer.all<Stamped>("SELECT * FROM used_files");
    for (const { path } of known) if (!wanted.has(path)) writer.transact(() => dropDesignFile(writer, path));

    for (const stamped of changed(wanted.keys(), known)) {
      const { path, mtime, size } = stamped;
      const read = path.endsWith(".kicad_sch") ? schematicRows : boardRows;
      const from = { path, folder: wanted.get(path)!, at: mtime };
      // These are files of any age and state: one that can't be read must not keep the others out.
      const rows = size > LARGEST_DESIGN ? null : unlessFailing(() => read(writer, from, readFileSync(path, "utf8")));
      writer.transact(() => {
        dropDesignFile(writer, path);
        rows?.();
        // Stamped even when nothing could be read or the file was too large, so unlike a library
        // file it is not tried again until its time or size changes.
        writer.insert("used_files", { ...stamped });
      });
    }
  });
}

type From = { path: string; folder: string; at: number };

function schematicRows(writer: Writer, from: From, sheet: string): Rows {
  const { parts, symbols } = scanSchematicUse(sheet);
  return () => {
    for (const { libId, refs, symbolHash, ...fields } of parts) {
      const stored = { lib_id: libId, refs: refs.join(","), symbol_hash: symbolHash };
      const rowid = writer.insert("used_parts", { ...from, ...fields, ...stored });
      const text = [libId, fields.value, fields.footprint, fields.lcsc, fields.mpn, from.folder].join(" ");
      writer.insert("used_fts", { rowid, text });
    }
    // The hash is the primary key, so a symbol that many sheets share is stored once and the first
    // copy stays.
    for (const { hash, libId, text } of symbols)
      writer.insert("used_symbols", { hash, lib_id: libId, text }, "OR IGNORE");
  };
}

function boardRows(writer: Writer, from: From, board: string): Rows {
  const footprints = scanBoardUse(board);
  return () => {
    for (const { fpid, refs, hash, text } of footprints) {
      writer.insert("used_footprints", { ...from, fpid, refs: refs.join(","), hash });
      writer.insert("used_fp_text", { hash, fpid, text }, "OR IGNORE");
    }
  };
}

/** The copies of symbols and footprints stay: other files share them. */
function dropDesignFile(writer: Writer, path: string): void {
  writer.drop(path, "used_parts", "used_fts");
  writer.drop(path, "used_footprints");
  writer.drop(path, "used_files");
}

// Files and rows

function changed(paths: Iterable<string>, known: readonly Stamped[]): Stamped[] {
  const before = new Map(known.map((row) => [row.path, row]));
  return [...paths].flatMap((path) => {
    const now = unlessFailing(() => statSync(path));
    const row = before.get(path);
    // Any difference counts, not just a later time, so an older file put back is read too. Without
    // a row the times can't be equal, which is why `row.size` needs no check.
    if (!now?.isFile() || (row?.mtime === now.mtimeMs && row.size === now.size)) return [];
    return { path, mtime: now.mtimeMs, size: now.size };
  });
}

/** Null for a file or folder that is gone or can't be read. */
function unlessFailing<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    return null;
  }
}

/**
 * Expects the tables to exist, since `connect` makes none. Once the brake is pulled, the closing
 * throws as well instead of entering the database.
 */
function writing(file: string, brake: Brake, job: (writer: Writer) => void): void {
  const db = unlessPulled(brake, () => connect(file));
  try {
    job(new Writer(db, brake));
  } finally {
    unlessPulled(brake, () => db.close());
  }
}

class Writer {
  readonly #statements = new Map<string, Database.Statement>();

  constructor(
    private readonly db: Db,
    private readonly brake: Brake,
  ) {}

  all<Row>(sql: string): Row[] {
    // Fetches all rows in one go, so the thread is not left inside an open query while the caller
    // works through them.
    return unlessPulled(this.brake, () => this.db.prepare<[], Row>(sql).all());
  }

  /** `insert` and `drop` are for its job alone. */
  transact(job: () => void): void {
    // Takes the write lock at the start, because the refresh of the libraries and that of earlier
    // boards may write to the same file at once. The brake is looked at once for each transaction,
    // so a stop falls between two of them. The job must be synchronous.
    unlessPulled(this.brake, () => this.db.transaction(job).immediate());
  }

  /** Answers the new row's id. */
  insert(table: string, row: Record<string, string | number | null>, conflict = ""): number {
    // Keys become column names as they stand and only values are bound: `{ path, mtime, size }`
    // gives `(path,mtime,size) VALUES (?,?,?)`.
    const columns = Object.keys(row);
    const sql = `INSERT ${conflict} INTO ${table} (${columns.join()}) VALUES (${columns.map(() => "?").join()})`;
    return Number(this.#run(sql, ...Object.values(row)).lastInsertRowid);
  }

  /** Deletes a file's rows, and their searchable texts. */
  drop(path: string, table: string, fullText?: string): void {
    // The searchable texts go first, as their ids are found through the rows that the next
    // statement deletes.
    if (fullText) this.#run(`DELETE FROM ${fullText} WHERE rowid IN (SELECT id FROM ${table} WHERE path = ?)`, path);
    this.#run(`DELETE FROM ${table} WHERE path = ?`, path);
  }

  #run(sql: string, ...values: unknown[]): Database.RunResult {
    // Each distinct SQL text is prepared once for a refresh, however many rows follow.
    if (!this.#statements.has(sql)) this.#statements.set(sql, this.db.prepare(sql));
    return this.#statements.get(sql)!.run(...values);
  }
}
