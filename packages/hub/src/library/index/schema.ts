// The index's database file. It holds nothing that can't be read again, so one of another
// schema is emptied, not migrated.

import { rmSync } from "node:fs";
import Database from "better-sqlite3";
import { codeOf } from "../../files.js";

export type Db = Database.Database;

const SCHEMA = "5";

const TABLES = {
  meta: "(key TEXT PRIMARY KEY, value TEXT)",
  files: "(path TEXT PRIMARY KEY, kind TEXT NOT NULL, lib TEXT NOT NULL, mtime REAL NOT NULL, size INTEGER NOT NULL)",
  symbols: `(id INTEGER PRIMARY KEY, lib TEXT NOT NULL, name TEXT NOT NULL, extends TEXT, prefix TEXT, value TEXT,
    description TEXT, keywords TEXT, fp_filters TEXT, footprint TEXT, datasheet TEXT, pins INTEGER, units INTEGER,
    power INTEGER, path TEXT NOT NULL, start INTEGER, end INTEGER)`,
  footprints: `(id INTEGER PRIMARY KEY, lib TEXT NOT NULL, name TEXT NOT NULL, description TEXT, tags TEXT, pads INTEGER,
    smd INTEGER, tht INTEGER, pitch REAL, body_w REAL, body_h REAL, models TEXT, path TEXT NOT NULL)`,
  used_files: "(path TEXT PRIMARY KEY, mtime REAL NOT NULL, size INTEGER NOT NULL)",
  used_parts: `(id INTEGER PRIMARY KEY, path TEXT NOT NULL, folder TEXT, lib_id TEXT, value TEXT, footprint TEXT, lcsc TEXT,
    mpn TEXT, datasheet TEXT, refs TEXT, symbol_hash TEXT, at REAL)`,
  used_symbols: "(hash TEXT PRIMARY KEY, lib_id TEXT, text TEXT)",
  used_footprints:
    "(id INTEGER PRIMARY KEY, path TEXT NOT NULL, folder TEXT, fpid TEXT, refs TEXT, hash TEXT, at REAL)",
  used_fp_text: "(hash TEXT PRIMARY KEY, fpid TEXT, text TEXT)",
};

/** Each row has the id of the row that it tells of. */
const FULL_TEXT = { symbols_fts: "name, text", footprints_fts: "name, text", used_fts: "text" };

const INDEXES = {
  symbols_name: "symbols (lib, name)",
  symbols_path: "symbols (path)",
  footprints_name: "footprints (lib, name)",
  footprints_path: "footprints (path)",
  used_parts_path: "used_parts (path)",
  used_footprints_path: "used_footprints (path)",
  used_footprints_fpid: "used_footprints (fpid)",
};

/** A connection to a file whose tables stand. With the write-ahead log, readers never wait for the writer. */
export function connect(file: string): Db {
  const db = new Database(file);
  useLog(db);
  return db;
}

function useLog(db: Db): void {
  db.pragma("journal_mode = WAL");
  db.pragma("synchronous = NORMAL");
}

/** Connects, and makes the tables where they are not as we want them. A damaged file is made anew. */
export function openIndex(file: string): Db {
  try {
    return withTables(file);
  } catch (error) {
    if (!isDamaged(error)) throw error;
  }
  removeIndex(file);
  return withTables(file);
}

/** With what SQLite keeps beside it. */
export function removeIndex(file: string): void {
  for (const end of ["", "-wal", "-shm"]) rmSync(file + end, { force: true });
}

/** Whether a failure tells of a damaged database. */
export const isDamaged = (error: unknown): boolean => /^SQLITE_(?:CORRUPT|NOTADB)/.test(codeOf(error) ?? "");

function withTables(file: string): Db {
  const db = new Database(file);
  try {
    return prepared(db);
  } catch (error) {
    db.close();
    throw error;
  }
}

function prepared(db: Db): Db {
  useLog(db);
  db.transaction(() => {
    if (schemaOf(db) !== SCHEMA)
      for (const name of Object.keys({ ...TABLES, ...FULL_TEXT })) db.exec(`DROP TABLE IF EXISTS ${name}`);
    for (const [name, columns] of Object.entries(TABLES)) db.exec(`CREATE TABLE IF NOT EXISTS ${name} ${columns}`);
    for (const [name, columns] of Object.entries(FULL_TEXT))
      db.exec(`CREATE VIRTUAL TABLE IF NOT EXISTS ${name} USING fts5(${columns}, tokenize = 'trigram')`);
    for (const [name, on] of Object.entries(INDEXES)) db.exec(`CREATE INDEX IF NOT EXISTS ${name} ON ${on}`);
    db.prepare("INSERT OR REPLACE INTO meta VALUES ('schema', ?)").run(SCHEMA);
  }).immediate();
  return db;
}

function schemaOf(db: Db): unknown {
  try {
    return db.prepare("SELECT value FROM meta WHERE key = 'schema'").pluck().get();
  } catch {
    // a new file has no such table
    return null;
  }
}
