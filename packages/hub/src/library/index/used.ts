// The questions about the parts of earlier boards, and about their copies of symbols and footprints.

import { sep } from "node:path";
import { groupBy } from "@gavrovesk/protocol/lists";
import type { UsedHit } from "@gavrovesk/protocol/wire/library";
import { symbolTextPins } from "../scan.js";
import { partKey } from "../used.js";
import { conversionIn, fits } from "./conversion.js";
import type { Db } from "./schema.js";
import { ftsQuery, isLong, literal, wordsOf } from "./search.js";

/** One part of an earlier board's schematic. */
export interface UsedRow {
  path: string;
  folder: string;
  libId: string;
  value: string;
  footprint: string;
  lcsc: string;
  mpn: string;
  refs: string[];
  at: number;
}

export interface UsedSymbolCopy {
  libId: string;
  text: string;
  folder: string;
}

export interface UsedSymbolHit {
  libId: string;
  folder: string;
  pins: number;
}

export interface UsedShape {
  hash: string;
  /** Newest first. */
  folders: string[];
  text: string;
}

type PartRow = UsedRow & Pick<UsedHit, "datasheet" | "symbolHash">;

const MOST_ROWS = 2000;

function partsWhere(db: Db, condition: string, values: readonly string[], most = MOST_ROWS): PartRow[] {
  const sql = `SELECT path, folder, lib_id AS libId, value, footprint, lcsc, mpn, datasheet, refs,
    symbol_hash AS symbolHash, at FROM used_parts WHERE ${condition} LIMIT ?`;
  return db
    .prepare<unknown[], Omit<PartRow, "refs"> & { refs: string }>(sql)
    .all(...values, most)
    .map((row) => ({ ...row, refs: row.refs.split(",").filter(Boolean) }));
}

export function partsByText(db: Db, query: string): PartRow[] {
  if (wordsOf(query).length === 0) return [];
  const { match, short } = ftsQuery(query);
  const pattern = `%${query.trim()}%`;
  const rows = match
    ? partsWhere(db, "id IN (SELECT rowid FROM used_fts WHERE used_fts MATCH ?)", [match])
    : partsWhere(db, "lib_id LIKE ? OR value LIKE ?", [pattern, pattern]);
  return rows.filter(({ libId, value, footprint, lcsc, mpn, folder }) => {
    const text = [libId, value, footprint, lcsc, mpn, folder].join(" ").toLowerCase();
    return short.every((word) => text.includes(word.toLowerCase()));
  });
}

const SYNONYMS = [
  ["buck", "step-down"],
  ["boost", "step-up"],
  ["ldo", "low dropout"],
  ["tvs", "transient"],
  ["esd", "suppress"],
];

/** Parts whose symbol, installed or embedded, is described in the query's words or in others that mean the same. */
export function partsByFunction(db: Db, query: string): PartRow[] {
  const conversion = conversionIn(query);
  const words = wordsOf((conversion?.rest ?? query).toLowerCase()).map(
    (word) => SYNONYMS.find((pair) => pair.includes(word)) ?? [word],
  );
  if (words.length === 0) return [];
  const holds = (text: string) =>
    words.every((ways) => ways.some((way) => text.toLowerCase().includes(way))) &&
    (!conversion || fits(text, conversion));

  const installed = `SELECT u.lib_id AS key, s.description || ' ' || s.keywords AS text
    FROM (SELECT DISTINCT lib_id, instr(lib_id, ':') AS colon FROM used_parts) u
    CROSS JOIN symbols s ON s.lib = substr(u.lib_id, 1, colon - 1) AND s.name = substr(u.lib_id, colon + 1)`;
  const anyOf = (ways: string[]) => `(${ways.map(() => "text LIKE ? ESCAPE '\\'").join(" OR ")})`;
  const embedded = `SELECT hash AS key, text FROM used_symbols WHERE ${words.map(anyOf).join(" AND ")}`;
  const rows = (sql: string, ...values: string[]) =>
    db.prepare<string[], { key: string; text: string }>(sql).all(...values);

  const names = words.some((ways) => ways.every(isLong)) ? rows(installed).filter(({ text }) => holds(text)) : [];
  const hashes = rows(embedded, ...words.flat().map((way) => `%${literal(way)}%`)).filter(({ text }) =>
    holds(describedBy(text)),
  );
  return partsWhere(
    db,
    "lib_id IN (SELECT value FROM json_each(?)) OR symbol_hash IN (SELECT value FROM json_each(?))",
    [names, hashes].map((found) => JSON.stringify(found.map(({ key }) => key))),
  );
}

const DESCRIBING = /\(property\s+"(?:Description|ki_description|ki_keywords)"\s+"((?:[^"\\]|\\.)*)"/g;

const describedBy = (symbol: string): string => [...symbol.matchAll(DESCRIBING)].map(([, value]) => value).join(" ");

/** Parts whose value or MPN holds one of the terms, blanks aside, or that have the LCSC number. */
export function partsByNumber(db: Db, terms: readonly string[], lcsc: string | null, limit: number): UsedRow[] {
  const patterns = terms.flatMap((term) => term.replace(/\s/g, "") || []).map((term) => `%${literal(term)}%`);
  const holding = patterns.map(
    () => "replace(value, ' ', '') LIKE ? ESCAPE '\\' OR replace(mpn, ' ', '') LIKE ? ESCAPE '\\'",
  );
  const condition = [...holding, "(lcsc <> '' AND lcsc = ? COLLATE NOCASE)"].join(" OR ");
  return partsWhere(db, condition, [...patterns.flatMap((pattern) => [pattern, pattern]), lcsc ?? ""], limit);
}

/** Fewer parts may be alike by chance. */
const LEAST_SHARED = 4;

/**
 * Those of some schematics that are copies of the ones below `own`, or the other way round, as a new revision's are:
 * most of their parts stand there under the same references.
 */
export function copiesOf(db: Db, own: string, paths: readonly string[]): Set<string> {
  const read = (condition: string, value: string) =>
    db
      .prepare<{ value: string }, { path: string; part: string }>(
        `SELECT path, json_array(lib_id, value, footprint, refs) AS part FROM used_parts WHERE ${condition}`,
      )
      .all({ value });
  // A range goes by the index, which substr() does not.
  const ours = new Set(read("path > @value AND path < @value || char(0x10FFFF)", own + sep).map(({ part }) => part));
  const theirs = groupBy(
    read("path IN (SELECT value FROM json_each(@value))", JSON.stringify(paths)),
    ({ path }) => path,
  );
  const isCopy = (parts: readonly { part: string }[]) => {
    const shared = parts.filter(({ part }) => ours.has(part)).length;
    return shared >= LEAST_SHARED && 2 * shared > parts.length;
  };
  return new Set([...theirs].flatMap(([path, parts]) => (isCopy(parts) ? path : [])));
}

/** One hit for each part, with one use for each folder; the newest first. */
export function groupUsed(rows: readonly PartRow[]): UsedHit[] {
  const hits = new Map<string, UsedHit>();
  for (const { path: _, folder, refs, at, ...part } of rows) {
    if (!hits.has(partKey(part))) hits.set(partKey(part), { ...part, uses: [] });
    const { uses } = hits.get(partKey(part))!;
    const use = uses.find((each) => each.folder === folder);
    if (use) Object.assign(use, { refs: [...new Set([...use.refs, ...refs])], at: Math.max(use.at, at) });
    else uses.push({ folder, refs, at });
  }
  for (const { uses } of hits.values()) uses.sort((a, b) => b.at - a.at);
  return [...hits.values()].sort((a, b) => b.uses[0]!.at - a.uses[0]!.at);
}

// Copies

const COPIES = "FROM used_parts p JOIN used_symbols s ON s.hash = p.symbol_hash";

export function newestCopy(db: Db, libId: string): UsedSymbolCopy | null {
  const sql = `SELECT s.lib_id AS libId, s.text, p.folder ${COPIES} WHERE p.lib_id = ? ORDER BY p.at DESC LIMIT 1`;
  return db.prepare<string[], UsedSymbolCopy>(sql).get(libId) ?? null;
}

/** The embedded symbols whose id holds every word and that are not `installed`; the newest first, none below `own`. */
export function copiesByName(
  db: Db,
  query: string,
  installed: (libId: string) => boolean,
  limit: number,
  own: string | null,
): UsedSymbolHit[] {
  const words = wordsOf(query.toLowerCase());
  if (words.length === 0) return [];
  // Beside max(), SQLite takes the other columns from the row that has it.
  const sql = `SELECT s.lib_id AS libId, s.text, p.folder, max(p.at) AS newest ${COPIES}
    WHERE s.lib_id LIKE @name ESCAPE '\\' AND (@own IS NULL OR substr(p.path, 1, length(@own)) <> @own)
    GROUP BY s.lib_id ORDER BY newest DESC LIMIT 200`;
  return db
    .prepare<{ name: string; own: string | null }, UsedSymbolCopy>(sql)
    .all({ name: `%${literal(words[0]!)}%`, own: own && own + sep })
    .filter(({ libId }) => words.every((word) => libId.toLowerCase().includes(word)) && !installed(libId))
    .slice(0, limit)
    .map(({ libId, folder, text }) => ({ libId, folder, pins: symbolTextPins(text).length }));
}

export function shapesOf(db: Db, fpid: string): UsedShape[] {
  const sql = `SELECT hash, f.folder, t.text FROM used_footprints f JOIN used_fp_text t USING (hash)
    WHERE f.fpid = ? ORDER BY f.at DESC, f.id`;
  const shapes = new Map<string, UsedShape>();
  for (const { hash, folder, text } of db
    .prepare<string[], Record<"hash" | "folder" | "text", string>>(sql)
    .all(fpid)) {
    const { folders } = shapes.get(hash) ?? { folders: [] };
    shapes.set(hash, { hash, folders: [...new Set([...folders, folder])], text });
  }
  return [...shapes.values()];
}
