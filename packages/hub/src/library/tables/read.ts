// Which symbol and footprint libraries KiCad uses for a design, and the path variables in their locations. KiCad takes
// a project's own tables and KIPRJMOD from the folder of its .kicad_pro, which need not be the root of our project.

import { readdir, readFile, stat } from "node:fs/promises";
import { dirname, join, normalize } from "node:path";
import { atoms, child, children, parseSexpr } from "@gavrovesk/protocol/kicad/sexpr";
import { findCommand } from "../../env.js";
import { readTextOrNull } from "../../files.js";
import { kicadCliVersion } from "../../kicad/cli.js";
import { kicadDataHome } from "../../kicad/folders.js";
import { personalKicadBase } from "../../kicad/settings.js";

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

/** The person's newest KiCad settings folder and its major version. */
export async function kicadConfig(): Promise<{ dir: string; major: number } | null> {
  const base = await personalKicadBase();
  const newest = (await readdir(base).catch(() => []))
    .filter((name) => /^\d+\.\d+$/.test(name))
    .sort((a, b) => Number(b) - Number(a))[0];
  return newest === undefined ? null : { dir: join(base, newest), major: Math.floor(Number(newest)) };
}

export interface StockDirs {
  symbols: string;
  footprints: string;
  models: string;
  templates: string;
}

/** The folders of the libraries that come with KiCad. */
export function stockDirs(cli?: string | null): StockDirs | null {
  let shared = "/usr/share/kicad";
  if (process.platform === "darwin") {
    const bundle = /^.*?\.app(?=\/)/.exec(cli ?? "")?.[0] ?? "/Applications/KiCad/KiCad.app";
    shared = join(bundle, "Contents/SharedSupport");
  } else if (process.platform === "win32") {
    const file = cli ? findCommand(cli) : null;
    if (file === null) return null;
    shared = join(dirname(dirname(file)), "share/kicad");
  }
  return {
    symbols: join(shared, "symbols"),
    footprints: join(shared, "footprints"),
    models: join(shared, "3dmodels"),
    templates: join(shared, "template"),
  };
}

/** KiCad's path variables. `folder` is that of a design's .kicad_pro. */
export async function kicadVariables(cli?: string | null, folder?: string | null): Promise<Map<string, string>> {
  const variables = new Map<string, string>();
  const config = await kicadConfig();
  const major = config?.major ?? Number.parseInt((cli && (await kicadCliVersion(cli))) || "9", 10);
  const stock = stockDirs(cli);
  if (stock)
    for (let n = 6; n <= major; n++) {
      variables.set(`KICAD${n}_SYMBOL_DIR`, stock.symbols);
      variables.set(`KICAD${n}_FOOTPRINT_DIR`, stock.footprints);
      variables.set(`KICAD${n}_3DMODEL_DIR`, stock.models);
      variables.set(`KICAD${n}_TEMPLATE_DIR`, stock.templates);
    }
  const data = join(kicadDataHome(), `${major}.0`);
  variables.set(`KICAD${major}_3RD_PARTY`, join(data, "3rdparty"));
  variables.set("KICAD_USER_TEMPLATE_DIR", join(data, "template"));
  if (config)
    try {
      const common = JSON.parse(await readFile(join(config.dir, "kicad_common.json"), "utf8"));
      for (const [name, value] of Object.entries(common.environment?.vars ?? {}))
        if (typeof value === "string") variables.set(name, value);
    } catch {
      // the person's KiCad has no such file yet
    }
  for (const [name, value] of Object.entries(process.env))
    if (name.startsWith("KICAD") && value) variables.set(name, value);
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
 */
export async function readLibTables(
  cli?: string | null,
  folder?: string | null,
  withGlobal = true,
): Promise<LibTableEntry[]> {
  const variables = await kicadVariables(cli, folder);
  const kept = new Map<string, LibTableEntry>();

  const read = async (file: string, kind: LibTableEntry["kind"], scope: LibTableEntry["scope"], depth: number) => {
    const text = await readTextOrNull(file);
    if (text === null) return false;
    for (const entry of parseLibTable(text, kind, scope, variables)) {
      if (entry.type === "Table" && entry.status === "ok" && entry.path !== null && depth < 4) {
        if (await read(entry.path, kind, scope, depth + 1).catch(() => false)) continue;
        entry.status = "missing";
      }
      kept.set(`${kind} ${entry.nickname}`, entry);
    }
    return true;
  };
  const globals = withGlobal ? [(await kicadConfig())?.dir, stockDirs(cli)?.templates] : [];
  for (const [table, kind] of TABLES)
    for (const dir of globals) if (dir && (await read(join(dir, table), kind, "global", 0))) break;
  if (folder) for (const [table, kind] of TABLES) await read(join(folder, table), kind, "project", 0);

  await Promise.all(
    [...kept.values()].map(async (entry) => {
      if (entry.status !== "ok" || entry.path === null || entry.type === "Table") return;
      const found = await stat(entry.path).catch(() => null);
      if (!(entry.kind === "symbol" ? found?.isFile() : found?.isDirectory())) entry.status = "missing";
    }),
  );
  return [...kept.values()];
}

function parseLibTable(
  text: string,
  kind: LibTableEntry["kind"],
  scope: LibTableEntry["scope"],
  variables: ReadonlyMap<string, string>,
): LibTableEntry[] {
  const table = parseSexpr(text);
  if (!table) return [];
  return children(table, "lib").map((lib) => {
    const value = (name: string) => atoms(child(lib, name))[0] ?? "";
    const uri = value("uri");
    // KiCad ignores letter case here: its own table of version 9.0.2 has a row of type "Kicad".
    const type = value("type").replace(/^(?:kicad)?$/i, "KiCad");
    const path = expandVars(uri, variables);
    const status = child(lib, "disabled")
      ? "disabled"
      : path === null
        ? "unresolved"
        : type !== "KiCad" && type !== "Table"
          ? "unsupported"
          : "ok";
    return { kind, nickname: value("name"), uri, path, type, descr: value("descr"), scope, status };
  });
}
