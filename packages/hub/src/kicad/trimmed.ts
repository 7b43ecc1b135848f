// Settings for one check of KiCad, whose global library tables hold only what the design names. KiCad 10 loads every
// library of its tables before it checks anything: with the stock ones that is five times the work of the check itself.

import { mkdir, readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Env } from "../env.js";
import { codeOf, copyFile, openFile, settingsText, statOrNull, unlessUnchanged } from "../files.js";
import { expandVars, kicadVariables, readTable } from "../library/tables/read.js";
import { tableRows } from "../library/tables/rows.js";
import { offThread } from "../threads.js";
import type { Kicad } from "./register.js";
import { inScratchFolder } from "./scratch.js";
import { kicadConfigHome, kicadEnv, settingsVersion } from "./settings.js";

/**
 * Gives the environment for a KiCad that checks these sheets and boards (absolute paths), and removes it afterwards.
 */
export async function withLibrariesOf<T>(
  kicad: Kicad,
  files: readonly string[],
  use: (env: Env) => Promise<T>,
): Promise<T> {
  const tables = await trimmedTables(kicad, files);
  const env = await kicadEnv(kicad);
  if (kicad.version === "") return use(env);
  return inScratchFolder(kicad, "gavrovesk-settings-", async (home) => {
    const from = join(kicadConfigHome(), settingsVersion(kicad.version));
    const to = join(home, settingsVersion(kicad.version));
    await mkdir(to);
    const settings = (await readdir(from)).filter((name) => name.endsWith(".json"));
    await Promise.all(settings.map((name) => copyFile(join(from, name), join(to, name))));
    for (const [name, text] of tables) await writeFile(join(to, name), text);
    return use({ ...env, KICAD_CONFIG_HOME: home });
  });
}

/** The global tables for a check of these sheets and boards, by file name. What they hold decides what KiCad finds. */
export async function trimmedTables(kicad: Kicad, files: readonly string[]): Promise<Map<string, string>> {
  const tables = new Map<string, string>();
  if (kicad.version === "") return tables;
  const [named, variables] = await Promise.all([namedBy(files), kicadVariables(kicad), kicadEnv(kicad)]);
  const from = [join(kicadConfigHome(), settingsVersion(kicad.version)), ...(kicad.stock?.tables ?? [])];
  for (const kind of ["sym", "fp"] as const) {
    const name = `${kind}-lib-table`;
    // KiCad itself takes its template when it first needs a table, but kicad-cli goes without
    let text: string | null = null;
    for (const folder of from) text ??= await settingsText(join(folder, name));
    if (!text) continue;
    const rows = await rowsOf(text, named[kind], kicad, variables);
    tables.set(name, rows ? `(${kind}_lib_table\n\t(version 7)\n${rows.join("")})\n` : text);
  }
  return tables;
}

/** Tables inside tables are followed this deep. */
const DEEPEST = 4;

/** The rows of the named libraries as they are written, those of nested tables in their place; null for no table. */
async function rowsOf(
  text: string,
  named: ReadonlySet<string>,
  kicad: Kicad,
  variables: ReadonlyMap<string, string>,
  depth = 0,
): Promise<string[] | null> {
  const table = tableRows(text);
  if (table === null) return null;
  const rows: string[] = [];
  for (const row of table) {
    const asWritten = `\t${row.text}\n`;
    if (row.type !== "Table") {
      if (isNamed(named, row.nickname)) rows.push(asWritten);
      continue;
    }
    const path = row.isDisabled || depth >= DEEPEST ? null : expandVars(row.uri, variables);
    const nested = path === null ? null : await readTable(path, kicad);
    // one that we can't read is left to KiCad
    rows.push(...((nested !== null && (await rowsOf(nested, named, kicad, variables, depth + 1))) || [asWritten]));
  }
  return rows;
}

/** Whether the files that name these libraries use the one called so. */
export const isNamed = (nicknames: ReadonlySet<string>, nickname: string): boolean =>
  nicknames.has(nickname) || nicknames.has(ANY);

/** Stands for every library: a name is made of a text variable. */
const ANY = "*";

const NAME =
  /\((lib_id|footprint|module|model|property\s+"(?:Footprint|Sim\.Library)")\s+(?:"((?:[^"\\]|\\.)*)"|([^\s()"]+)\s)/g;

/** More than any match of it is long, in characters. */
const OVERLAP = 1024;

/** A thread takes longer to start than so many bytes take to search. */
const LARGE = 4 << 20;

/** The nicknames of libraries, and the files of 3D and SPICE models as they are written. */
type Named = Record<"sym" | "fp" | "models" | "spice", Set<string>>;

const KEPT = 1000;

const namesOf = unlessUnchanged(KEPT, async (file) => {
  const size = (await statOrNull(file))?.size ?? 0;
  return size > LARGE ? offThread(import.meta.url, namesIn, [file]) : namesIn(file);
});

const none = (): Named => ({ sym: new Set(), fp: new Set(), models: new Set(), spice: new Set() });

/** The libraries and models that sheets and boards (absolute paths) name. */
export async function namedBy(files: readonly string[]): Promise<Named> {
  const all = none();
  // one after the other, since all sheets of a large design at once would hold the hub's loop
  for (const file of new Set(files)) {
    const named = await namesOf(file);
    for (const kind of ["sym", "fp", "models", "spice"] as const) for (const name of named[kind]) all[kind].add(name);
  }
  return all;
}

/**
 * The nicknames in a file's symbols, Footprint fields and footprints, and the models of both. Read in pieces, since a
 * board can have 70 MB. Threads call it.
 */
export async function namesIn(file: string): Promise<Named> {
  const named = none();
  let text = "";
  try {
    const { handle } = await openFile(file);
    for await (const piece of handle.createReadStream({ encoding: "utf8", highWaterMark: 1 << 18 })) {
      text = text.slice(-OVERLAP) + piece;
      for (const [, kind, quoted, bare = ""] of text.matchAll(NAME)) {
        const name = quoted?.replace(/\\(.)/g, "$1") ?? bare;
        const models = kind === "model" ? named.models : kind!.includes("Sim.Library") ? named.spice : null;
        if (models) {
          models.add(name);
          continue;
        }
        const [nickname = ""] = name.split(":");
        named[kind === "lib_id" ? "sym" : "fp"].add(nickname.includes("${") ? ANY : nickname);
      }
    }
  } catch (error) {
    // KiCad tells of a missing sheet
    if (codeOf(error) !== "ENOENT") throw error;
  }
  return named;
}
