// The ranked search of the installed libraries. A query's words are never a pattern.

import { unique } from "@gavrovesk/protocol/lists";
import type { FootprintHit, LibraryKind, SymbolHit } from "@gavrovesk/protocol/wire/library";
import { conversionIn, misfit } from "./conversion.js";
import type { Db } from "./schema.js";

export const wordsOf = (query: string): string[] => query.replaceAll("\0", " ").split(/\s+/).filter(Boolean);

/** The full-text tables find any three characters in a row, and nothing shorter. */
export const isLong = (word: string): boolean => [...word].length >= 3;

/** Each becomes a condition, and SQLite nests no more than a thousand. */
const MOST_SHORT = 50;

/** The expression for a full-text table, empty when no word is long enough, and the other words. */
export function ftsQuery(query: string): { match: string; short: string[] } {
  const words = wordsOf(query);
  return {
    match: words.filter(isLong).map(writtenAs).join(" AND "),
    short: [...new Set(words.filter((word) => !isLong(word)))].slice(0, MOST_SHORT),
  };
}

/** Names have makers' commas: "MKDS-1.5" is MKDS-1,5. */
function writtenAs(word: string): string {
  const ways = unique([word, word.replace(/(?<=\d)\.(?=\d)/g, ",")]).map((way) => `"${way.replaceAll('"', '""')}"`);
  return ways.length > 1 ? `(${ways.join(" OR ")})` : ways.join("");
}

/** For `LIKE ? ESCAPE '\'`. */
export const literal = (text: string): string => text.replace(/[%_\\]/g, "\\$&");

type Stored<Hit> = {
  [Key in keyof Hit]: Hit[Key] extends boolean ? number : Hit[Key] extends string[] ? string : Hit[Key];
};

interface Named {
  lib: string;
  name: string;
}

type Located<Hit> = Stored<Hit> & { path: string };

/** The columns of a hit, those in which a short word may stand, and the one that a number may mean. */
const TABLES = {
  symbols: {
    hit: "lib, name, extends, value, description, keywords, footprint, datasheet, pins, units, power, path",
    words: ["name", "lib", "value", "description", "keywords"],
    count: "pins",
  },
  footprints: {
    hit: "lib, name, description, tags, pads, smd, tht, pitch, models, path",
    words: ["name", "lib", "description", "tags"],
    count: "pads",
  },
};

/**
 * Whether a library that the index has under a nickname is the one that is asked for. `path` is that of the hit's file.
 */
export type IsWanted = (kind: LibraryKind, lib: string, path: string) => boolean;

/** Of which the fitting ones are chosen. KiCad has some 2000. */
const MOST_CONVERTERS = 5000;

export function searchSymbols(db: Db, query: string, limit: number, isWanted?: IsWanted): SymbolHit[] {
  const conversion = conversionIn(query);
  const rows = conversion
    ? wanted<SymbolHit>(db, "symbol", conversion.rest, MOST_CONVERTERS, isWanted)
        .map((row) => ({ row, off: misfit(`${row.lib} ${row.description} ${row.keywords}`, conversion) }))
        .sort((a, b) => a.off - b.off)
        .slice(0, limit)
        .map(({ row }) => row)
    : wanted<SymbolHit>(db, "symbol", query, limit, isWanted);
  return rows.map(({ path: _, ...row }) => ({ ...row, power: row.power === 1 }));
}

export function searchFootprints(db: Db, query: string, limit: number, isWanted?: IsWanted): FootprintHit[] {
  return wanted<FootprintHit>(db, "footprint", query, limit, isWanted).map(footprintHit);
}

/** Projects have copies of a library under one nickname: each of its names once. */
function wanted<Hit extends Named>(db: Db, kind: LibraryKind, query: string, limit: number, isWanted?: IsWanted) {
  const found = new Map<string, Located<Hit>>();
  for (const row of search<Located<Hit>>(db, `${kind}s`, query, MOST_COPIES * limit)) {
    const name = `${row.lib}:${row.name}`;
    if (found.size < limit && !found.has(name) && (!isWanted || isWanted(kind, row.lib as string, row.path)))
      found.set(name, row);
  }
  return [...found.values()];
}

/** How many libraries of other projects may stand before the last wanted hit, on the average. */
const MOST_COPIES = 10;

export function footprintNamed(db: Db, lib: string, name: string): FootprintHit | null {
  const sql = `SELECT ${TABLES.footprints.hit} FROM footprints WHERE lib = ? AND name = ?`;
  const row = db.prepare<string[], Located<FootprintHit>>(sql).get(lib, name);
  return row ? footprintHit(row) : null;
}

const footprintHit = ({ path: _, ...row }: Located<FootprintHit>): FootprintHit => ({
  ...row,
  smd: row.smd === 1,
  tht: row.tht === 1,
  models: JSON.parse(row.models),
});

/**
 * The name as typed first, then names that begin so, then names that have the words in a row ("R 0603", "0603"), each
 * group with its shortest name first, which is the plain variant. Then the rest, where a hit in the name weighs ten in
 * the text, and as many pins or pads as a number says weigh, too ("terminal block 2 5.08"). All rows that match are
 * ranked: hundreds may say "LED" more often than Device:LED does.
 */
function search<Row>(db: Db, table: keyof typeof TABLES, query: string, limit: number): Row[] {
  const typed = wordsOf(query).join(" ");
  if (typed === "") return [];
  const { hit, words, count } = TABLES[table];
  const { match, short } = ftsQuery(typed);
  const numbers = short.filter((word) => /^[1-9]\d?$/.test(word));
  const rows = match
    ? `${table} JOIN (SELECT rowid AS id, bm25(${table}_fts, 10.0, 1.0) AS rank FROM ${table}_fts
         WHERE ${table}_fts MATCH :match) USING (id) WHERE true`
    : `${table} WHERE ${like("name", "holds")}`;
  const holdsShort = short.map((_, i) => ` AND (${words.map((column) => like(column, `short${i}`)).join(" OR ")})`);
  const sql = `SELECT ${hit} FROM ${rows}${holdsShort.join("")} ORDER BY
    CASE WHEN name = :typed COLLATE NOCASE THEN 0 WHEN ${like("name", "begins")} THEN 1000 + length(name)
      WHEN ${like("name", "holds")} AND ${like(SPACED_NAME, "inRow")} THEN 2000 + length(name) ELSE 3000 END,
    ${match ? `rank * iif(${count} IN (${numbers.join()}), ${FITS}, 1)` : "length(name)"} LIMIT :limit`;
  const found = db.prepare<object, Row>(sql).all({
    match,
    typed,
    limit,
    begins: `${literal(typed)}%`,
    // Any one character between the words.
    holds: `%${typed
      .split(/[ _-](?=.)/)
      .map(literal)
      .join("_")}%`,
    inRow: `% ${literal(typed.replace(/[_-]/g, " "))} %`,
    ...Object.fromEntries(short.map((word, i) => [`short${i}`, `%${literal(word)}%`])),
  });
  // Part numbers have more between their pieces than one says: "LM1117-3.3" is LM1117MP-3.3, or LM1117DT-3.3.
  const apart = typed.replace(/(?<=\w)[-_](?=\w)/g, " ");
  return found.length > 0 || apart === typed ? found : search(db, table, apart, limit);
}

/**
 * How much more a hit counts that has as many pins or pads as the query says. It decides among pieces of one series,
 * and not much else: the number may as well be volts, or mm.
 */
const FITS = 1.05;

/** A name with a blank around each of its words. */
const SPACED_NAME = "' ' || replace(replace(name, '_', ' '), '-', ' ') || ' '";

const like = (text: string, parameter: string) => `(${text}) LIKE :${parameter} ESCAPE '\\'`;
