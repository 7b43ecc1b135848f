// Which symbol and footprint libraries KiCad uses for a design, and the path variables in their locations. KiCad takes
// a project's own tables and KIPRJMOD from the folder of its .kicad_pro, which need not be the root of our project.

import { stat } from "node:fs/promises";
import { basename, join, normalize } from "node:path";
import { settingsText } from "../../files.js";
import { isFlatpak } from "../../kicad/register/places.js";
import { type Kicad, majorOf } from "../../kicad/register.js";
import { personalSettings } from "../../kicad/settings.js";
import { type TableRow, tableRows } from "./rows.js";

export interface LibTableEntry {
  kind: "symbol" | "footprint";
  nickname: string;
  /** The location as written. */
  uri: string;
  /** The location with its variables expanded; null when one is not defined. */
  path: string | null;
  /** "KiCad", "Table" for a table inside a table, or another program's format. */
  type: string;
  descr: string;
  scope: "global" | "project";
  status: "ok" | "disabled" | "unresolved" | "unsupported" | "missing";
}

/** The path variables of a KiCad. `folder` is that of a design's .kicad_pro. */
export async function kicadVariables(kicad: Kicad | null, folder?: string | null): Promise<Map<string, string>> {
  const variables = new Map<string, string>();
  if (kicad) {
    const { stock, data } = kicad;
    const major = majorOf(kicad);
    if (stock) {
      // Older footprints name KiCad's models so, and KiCad still finds them.
      variables.set("KISYS3DMOD", stock.models);
      for (let n = 6; n <= major; n++) {
        variables.set(`KICAD${n}_SYMBOL_DIR`, stock.symbols);
        variables.set(`KICAD${n}_FOOTPRINT_DIR`, stock.footprints);
        variables.set(`KICAD${n}_3DMODEL_DIR`, stock.models);
        variables.set(`KICAD${n}_TEMPLATE_DIR`, stock.templates);
      }
    }
    variables.set(`KICAD${major}_3RD_PARTY`, join(data, "3rdparty"));
    variables.set("KICAD_USER_TEMPLATE_DIR", join(data, "template"));
    const settings = await personalSettings(kicad);
    if (settings)
      try {
        const common = JSON.parse((await settingsText(join(settings, "kicad_common.json"))) ?? "{}");
        for (const [name, value] of Object.entries(common.environment?.vars ?? {}))
          if (typeof value === "string") variables.set(name, value);
      } catch {
        // KiCad can't read it either, and goes without
      }
  }
  for (const name of Object.keys(process.env))
    if (name.startsWith("KICAD") && process.env[name]) variables.set(name, process.env[name]);
  if (folder) variables.set("KIPRJMOD", folder);
  return variables;
}

/** A location with its variables expanded; null when one is not defined. */
export function expandVars(location: string, variables: ReadonlyMap<string, string>): string | null {
  let defined = true;
  const expanded = location.replace(/\$(?:\{(\w+)\}|\((\w+)\))/g, (_, braced?: string, round?: string) => {
    const value = variables.get((braced ?? round)!);
    if (value === undefined) defined = false;
    return value ?? "";
  });
  return defined ? normalize(expanded) : null;
}

const TABLES = [
  ["sym-lib-table", "symbol"],
  ["fp-lib-table", "footprint"],
] as const;

/**
 * Every library for a design; `folder` is that of its .kicad_pro. Its own tables win over the global ones. A person who
 * has no global table yet has that of KiCad's template, which KiCad copies when it first needs one.
 * @param isWanted which of them to tell: hundreds take a while, also to look for on the disk
 */
export async function readLibTables(
  kicad: Kicad | null,
  folder?: string | null,
  withGlobal = true,
  isWanted: (entry: Pick<LibTableEntry, "kind" | "nickname">) => boolean = () => true,
): Promise<LibTableEntry[]> {
  const variables = await kicadVariables(kicad, folder);
  const kept = new Map<string, LibTableEntry>();

  const read = async (file: string, kind: LibTableEntry["kind"], scope: LibTableEntry["scope"], depth: number) => {
    const text = await readTable(file, kicad);
    if (text === null) return false;
    for (const row of tableRows(text) ?? []) {
      if (row.type !== "Table" && !isWanted({ kind, nickname: row.nickname })) continue;
      const entry = entryOf(row, kind, scope, variables);
      if (entry.type === "Table" && entry.status === "ok" && entry.path !== null && depth < 4) {
        if (await read(entry.path, kind, scope, depth + 1).catch(() => false)) continue;
        entry.status = "missing";
      }
      if (isWanted(entry)) kept.set(`${kind} ${entry.nickname}`, entry);
    }
    return true;
  };
  const globals = kicad && withGlobal ? await globalTables(kicad) : [];
  for (const [table, kind] of TABLES)
    for (const dir of globals) if (await read(join(dir, table), kind, "global", 0)) break;
  if (folder) for (const [table, kind] of TABLES) await read(join(folder, table), kind, "project", 0);

  const entries = [...kept.values()];
  await Promise.all(
    entries.map(async (entry) => {
      const isRead = entry.status === "ok" && entry.type !== "Table";
      // Whatever its format, but for those that lie on a server: of two slashes, one is left.
      const isOther = entry.status === "unsupported" && !/^\w{2,}:\//.test(entry.path ?? "");
      if (entry.path === null || !(isRead || isOther)) return;
      const found = await stat(entry.path).catch(() => null);
      const isThere = isOther ? found : entry.kind === "symbol" ? found?.isFile() : found?.isDirectory();
      if (!isThere) entry.status = "missing";
    }),
  );
  return entries;
}

/** A table's text. The Flatpak's KiCad names those of its own libraries by where it sees them itself. */
export async function readTable(file: string, kicad: Kicad | null): Promise<string | null> {
  const own = kicad?.stock && isFlatpak(kicad.id) ? kicad.stock.tables : [];
  for (const place of [file, ...own.map((folder) => join(folder, basename(file)))]) {
    const text = await settingsText(place);
    if (text !== null) return text;
  }
  return null;
}

/** The folders in which a KiCad's global tables are looked for: the person's settings, then its own template. */
async function globalTables(kicad: Kicad): Promise<string[]> {
  const settings = await personalSettings(kicad);
  return [...(settings ? [settings] : []), ...(kicad.stock?.tables ?? [])];
}

function entryOf(
  { nickname, uri, descr, isDisabled, ...row }: TableRow,
  kind: LibTableEntry["kind"],
  scope: LibTableEntry["scope"],
  variables: ReadonlyMap<string, string>,
): LibTableEntry {
  // KiCad ignores letter case here: its own table of version 9.0.2 has a row of type "Kicad".
  const type = row.type.replace(/^(?:kicad)?$/i, "KiCad");
  const path = expandVars(uri, variables);
  const status = isDisabled
    ? "disabled"
    : path === null
      ? "unresolved"
      : type !== "KiCad" && type !== "Table"
        ? "unsupported"
        : "ok";
  return { kind, nickname, uri, path, type, descr, scope, status };
}
