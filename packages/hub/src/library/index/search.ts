// The ranked search of the installed libraries. A query's words are never a pattern.

import type { FootprintHit, SymbolHit } from "@gavrovesk/protocol/wire/library";
import type { Db } from "./schema.js";

export const wordsOf = (query: string): string[] => query.replaceAll("\0", " ").split(/\s+/).filter(Boolean);

/** The full-text tables find any three characters in a row, and nothing shorter. */
export const isLong = (word: string): boolean => [...word].length >= 3;

/** The expression for a full-text table, empty when no word is long enough, and the test of the other words. */
export function ftsQuery(query: string): { match: string; holdsShort(texts: readonly string[]): boolean } {
  const words = wordsOf(query);
  const short = words.filter((word) => !isLong(word)).map((word) => word.toLowerCase());
  return {
    match: words
      .filter(isLong)
      .map((word) => `"${word.replaceAll('"', '""')}"`)
      .join(" AND "),
    holdsShort: (texts) => short.every((word) => texts.join(" ").toLowerCase().includes(word)),
  };
}

/** For `LIKE ? ESCAPE '\'`. */
export const literal = (text: string): string => text.replace(/[%_\\]/g, "\\$&");

type Stored<Hit> = {
  [Key in keyof Hit]: Hit[Key] extends boolean ? number : Hit[Key] extends string[] ? string : Hit[Key];
};

const SYMBOL =
  "t.lib, t.name, t.extends, t.value, t.description, t.keywords, t.footprint, t.datasheet, t.pins, t.units, t.power";
const FOOTPRINT = "t.lib, t.name, t.description, t.tags, t.pads, t.smd, t.tht, t.pitch, t.models";

export function searchSymbols(db: Db, query: string, limit: number): SymbolHit[] {
  const words = (row: Stored<SymbolHit>) => [row.value, row.description, row.keywords];
  return search(db, "symbols", SYMBOL, words, query, limit).map((row) => ({ ...row, power: row.power === 1 }));
}

export function searchFootprints(db: Db, query: string, limit: number): FootprintHit[] {
  const words = (row: Stored<FootprintHit>) => [row.description, row.tags];
  return search(db, "footprints", FOOTPRINT, words, query, limit).map(footprintHit);
}

export function footprintNamed(db: Db, lib: string, name: string): FootprintHit | null {
  const sql = `SELECT ${FOOTPRINT} FROM footprints t WHERE lib = ? AND name = ?`;
  const row = db.prepare<string[], Stored<FootprintHit>>(sql).get(lib, name);
  return row ? footprintHit(row) : null;
}

const footprintHit = (row: Stored<FootprintHit>): FootprintHit => ({
  ...row,
  smd: row.smd === 1,
  tht: row.tht === 1,
  models: JSON.parse(row.models),
});

/** The name as typed first, then names that begin so, then the rest; a hit in the name weighs ten in the text. */
function search<Row extends { lib: string; name: string }>(
  db: Db,
  table: "symbols" | "footprints",
  columns: string,
  described: (row: Row) => string[],
  query: string,
  limit: number,
): Row[] {
  const typed = query.trim();
  if (wordsOf(typed).length === 0) return [];
  const { match, holdsShort } = ftsQuery(typed);
  // The name as typed is fetched whatever its rank: hundreds of rows may say "LED" more often than Device:LED does.
  const sql = match
    ? `SELECT ${columns} FROM ${table}_fts f JOIN ${table} t ON t.id = f.rowid WHERE ${table}_fts MATCH :match
       ORDER BY t.name = :typed COLLATE NOCASE DESC, bm25(${table}_fts, 10.0, 1.0) LIMIT :most`
    : `SELECT ${columns} FROM ${table} t WHERE name LIKE :pattern ESCAPE '\\' ORDER BY length(name) LIMIT :most`;
  const lower = typed.toLowerCase();
  const score = ({ name }: Row) => (name.toLowerCase() === lower ? 0 : name.toLowerCase().startsWith(lower) ? 1 : 2);
  return db
    .prepare<object, Row>(sql)
    .all({ match, typed, pattern: `%${literal(typed)}%`, most: 8 * limit })
    .filter((row) => holdsShort([`${row.lib}:${row.name}`, ...described(row)]))
    .sort((a, b) => score(a) - score(b))
    .slice(0, limit);
}
