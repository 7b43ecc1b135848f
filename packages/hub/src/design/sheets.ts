// What the checked edits of schematics share: a scratch copy for KiCad, KiCad's netlist of it, and the guarded write. A
// large design's sheets and netlist take seconds to read, so only threads read them: the hub's own loop starts programs
// and moves files. What a thread reads is the scratch copy, so an edit, its check and the hash that guards its
// write are all of the same bytes.

import { mkdir, readdir, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join, posix } from "node:path";
import { textOf } from "@gavrovesk/kicad/cst";
import { KicadSyntaxError } from "@gavrovesk/kicad/errors";
import { childFile } from "@gavrovesk/kicad/hierarchy";
import type { LibrarySymbolText } from "@gavrovesk/kicad/ops";
import { SchematicProject, SheetFile } from "@gavrovesk/kicad/schematic";
import type { Design, Netlist } from "@gavrovesk/protocol/kicad/reports";
import { liesOutside, sheetLabel } from "@gavrovesk/protocol/kicad/sheets";
import { unique } from "@gavrovesk/protocol/lists";
import type { Refused } from "@gavrovesk/protocol/wire/design";
import { copyFile, nullIfMissing, readFile, readHashed } from "../files.js";
import { listSchematics } from "../kicad/designs.js";
import { parseNetlist } from "../kicad/netlist.js";
import { projectBusAliases, projectSheets, projectVars, readHierarchy, readProject } from "../kicad/project.js";
import type { Kicad } from "../kicad/register.js";
import { kicadEnv, savedByNewer } from "../kicad/settings.js";
import type { LibraryIndex } from "../library/index.js";
import { type DesignLibraries, designLibraries, readLibTables } from "../library/tables.js";
import { relativeIn } from "../paths.js";
import { run } from "../run.js";
import { offThread } from "../threads.js";
import { refused } from "./refused.js";
import type { HeldNow } from "./types.js";
import { ConflictError, type FileWrite, UnwritableError, writeFiles } from "./write.js";

export const NO_SCHEMATIC = "This design has no schematic.";

const them = (files: readonly string[]) => (files.length === 1 ? "it" : "them");

export const closeFirst = (files: readonly string[]): string =>
  `KiCad has ${files.join(", ")} open. Save and close ${them(files)} in KiCad first; KiCad overwrites files when it saves.`;

// Scratch copies

/** A scratch copy of a design: its folder, and the schematic files in it, the root sheet first. */
export interface DesignCopy {
  folder: string;
  design: Design;
  sheets: readonly string[];
}

/**
 * The schematic files of a design, and those that it draws and that are missing. Answers a refusal
 * when one lies outside the project: KiCad says nothing of a sheet that it doesn't find, and gives the
 * nets that led there other names.
 */
export async function designSheets(root: string, design: Design, sch: string): Promise<string[] | Refused> {
  const { pro } = design;
  const drawn = await projectSheets(root, pro, sch);
  const sheets = [...new Set([...(await listSchematics(root, design)), ...drawn])];
  const outside = sheets.find(liesOutside);
  return outside === undefined
    ? sheets
    : refused(`The sheet ${outside} lies outside the project’s folder, so KiCad can’t check a copy of this design.`);
}

/** A sheet file that somebody named, and the sheets that it draws. */
export interface CalledSheet {
  file: string;
  draws: string[];
}

/**
 * The one of some sheet files that is called so: by its path in the project or from the design's folder, by its
 * own name, or by the name that a sheet drawn from it has in KiCad. A sentence when several are, or when it is
 * out of reach; null for none.
 */
export async function sheetCalled(
  root: string,
  { pro, sch }: Design,
  sheets: readonly string[],
  name: string,
): Promise<CalledSheet | string | null> {
  const uses = sch === null ? [] : (await readHierarchy(root, sch)).uses;
  const found = (file: string): CalledSheet => {
    const draws = uses.flatMap((use) => (use.file === file ? use.path.slice(1, -1) : []));
    return { file, draws };
  };
  for (const file of [name, childFile(pro, name)]) if (sheets.includes(file)) return found(file);
  const isFileOf = (file: string) =>
    [sheetLabel(file), posix.basename(file), file.replace(/\.kicad_sch$/, "")].includes(name);
  const isNamed = ({ path, sheet }: (typeof uses)[number]) =>
    sheet?.name === name || path === name || path === `/${name}/`;
  // a file that merely lies beside the design counts only where no sheet of it is called so
  const drawn = unique(uses.filter((use) => isNamed(use) || isFileOf(use.file)).map((use) => use.file));
  const [file, ...rest] = drawn.length > 0 ? drawn : sheets.filter(isFileOf);
  if (file === undefined) return null;
  if (rest.length > 0)
    return `${rest.length + 1} sheet files are called ${name}: ${[file, ...rest].join(", ")}. Name one by its path.`;
  if (file === "") return `The sheet ${name} has no file yet.`;
  if (!sheets.includes(file))
    return `The sheet ${name} is drawn from ${file}, which ${liesOutside(file) ? "lies outside the project’s folder" : "is missing"}.`;
  return found(file);
}

/** The design's own library tables, where KiCad looks for them. */
export const tablesOf = ({ pro }: Design): string[] =>
  ["sym-lib-table", "fp-lib-table"].map((table) => posix.join(posix.dirname(pro), table));

/** The files of the libraries that the design's own tables name, as far as they lie in the project. */
export async function librariesOf(root: string, { pro }: Design, kicad: Kicad): Promise<string[]> {
  const files: string[] = [];
  for (const { kind, path, status } of await readLibTables(kicad, dirname(join(root, pro)), false)) {
    const way = status === "ok" && path !== null ? relativeIn(root, path) : null;
    if (way === null) continue;
    if (kind === "symbol") files.push(way);
    else
      for (const name of await readdir(join(root, way)))
        if (name.endsWith(".kicad_mod")) files.push(posix.join(way, name));
  }
  return files;
}

/** Copies files under the same relative paths; those that are missing are left out. */
export async function copyFiles(from: string, to: string, files: Iterable<string>): Promise<void> {
  for (const file of files) {
    await mkdir(dirname(join(to, file)), { recursive: true });
    await copyFile(join(from, file), join(to, file)).catch((error: NodeJS.ErrnoException) => {
      // KiCad would judge a design without the sheets that a full disk left out
      if (error.code !== "ENOENT") throw error;
    });
  }
}

/** Gives a file of a scratch copy another text. A copy can be as read-only as the person's file. */
export async function replaceFile(file: string, text: string | Uint8Array): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await rm(file, { force: true });
  await writeFile(file, text);
}

/** A design's whole schematic, and the hash of each sheet. Fails with a sentence when the hierarchy can't be read. */
export async function readSheets({
  folder,
  design,
  sheets,
}: DesignCopy): Promise<{ project: SchematicProject; hashes: Map<string, string> }> {
  const texts = new Map<string, string>();
  const hashes = new Map<string, string>();
  for (const file of sheets) {
    const found = await readHashed(join(folder, file)).catch(nullIfMissing);
    if (!found) continue;
    texts.set(file, found.text);
    hashes.set(file, found.hash);
  }
  const { pro } = design;
  const sch = design.sch ?? "";
  const settings = await readProject(folder, pro);
  const given = [projectVars(settings, pro), projectBusAliases(settings)] as const;
  const top = new Map([...texts].filter(([file]) => file === sch));
  const project = naming(sch, () => new SchematicProject(posix.basename(pro, ".kicad_pro"), sch, top, ...given));
  const faults = new Map<string, unknown>();
  for (const [file, text] of texts)
    try {
      if (file !== sch)
        project.sheets.set(
          file,
          naming(file, () => new SheetFile(file, text)),
        );
    } catch (error) {
      faults.set(file, error);
    }
  // a broken file that merely lies beside the design is no reason to refuse
  for (const [file, fault] of faults) if (project.instancePaths(file).length > 0) throw fault;
  return { project, hashes };
}

/** Reads a file's text, and names the file when it can't be read. */
function naming<T>(file: string, read: () => T): T {
  try {
    return read();
  } catch (error) {
    throw error instanceof KicadSyntaxError ? new Error(`${file} can’t be read: ${error.message}.`) : error;
  }
}

/** Puts an edit's sheets into a copy, and answers which the person's folder must hold for them to be written. */
export async function putSheets(
  folder: string,
  texts: ReadonlyMap<string, string>,
  hashes: ReadonlyMap<string, string>,
): Promise<ChangedSheet[]> {
  for (const [path, text] of texts) await replaceFile(join(folder, path), text);
  return [...texts.keys()].map((path) => ({ path, expect: hashes.get(path)! }));
}

export interface ChangedSheet {
  path: string;
  /** The hash of the text that was edited. */
  expect: string;
}

export const sheetWrites = (folder: string, sheets: readonly ChangedSheet[]): Promise<FileWrite[]> =>
  Promise.all(sheets.map(async (sheet) => ({ ...sheet, data: await readFile(join(folder, sheet.path)) })));

// Netlists

/** A netlist that KiCad was asked for, and what KiCad said in case there is none. */
export interface NetlistExport {
  file: string;
  said: string;
  /** KiCad ended with an error, and may have left half a file. */
  failed: boolean;
}

/** Has KiCad write the netlist of a design in a scratch folder. Whether it did is known once it is read. */
export async function exportNetlist(
  kicad: Kicad,
  folder: string,
  sch: string,
  name = "vesk-check.net",
): Promise<NetlistExport> {
  const file = join(folder, name);
  await rm(file, { force: true });
  const args = ["sch", "export", "netlist", "--format", "kicadsexpr", "-o", name, sch];
  const { stderr, error } = await run(kicad.cli, args, { cwd: folder, env: await kicadEnv(kicad), timeoutMs: 120_000 });
  const tooNew = error && (await savedByNewer(join(folder, sch), kicad));
  return {
    file,
    said: tooNew || stderr.trim().split("\n").at(-1)?.trim() || (error?.message ?? ""),
    failed: error !== undefined,
  };
}

export async function readNetlist({ file, said }: NetlistExport): Promise<Netlist> {
  try {
    return parseNetlist(await readFile(file, "utf8"));
  } catch {
    throw new Error(`KiCad could not read the edited schematic: ${said}`);
  }
}

/** A thread takes longer to start than a netlist of this size takes to read. */
const LARGE = 1 << 20;

/** KiCad's netlist of the design in a folder that KiCad may write to. */
export const netlistOf = async (kicad: Kicad, folder: string, sch: string): Promise<Netlist> =>
  readLarge(await exportNetlist(kicad, folder, sch));

/** As `readNetlist`, a large one in a thread. */
export async function readLarge(exported: NetlistExport): Promise<Netlist> {
  const size = (await stat(exported.file).catch(() => null))?.size ?? 0;
  if (size <= LARGE) return readNetlist(exported);
  const netlist = await offThread(import.meta.url, readNetlist, [exported]);
  // what comes from a thread has a prototype again
  for (const { fields } of netlist.parts) Object.setPrototypeOf(fields, null);
  return netlist;
}

// Symbols to place

/** Where a symbol's text may come from besides the design's own sheets. */
export interface SymbolOffer {
  /** As KiCad finds it for the design. */
  library: LibrarySymbolText | null;
  /** The copy of an earlier board. */
  used: { libId: string; text: string; folder: string | null } | null;
}

/** What the libraries and earlier boards have for some symbols; `folder` is that of the design's .kicad_pro. */
export async function symbolOffers(
  ids: Iterable<string>,
  index: LibraryIndex | null,
  folder: string,
  kicad: Kicad,
): Promise<Map<string, SymbolOffer>> {
  const offers = new Map<string, SymbolOffer>();
  let libraries: DesignLibraries | undefined;
  for (const id of new Set(ids)) {
    libraries ??= await designLibraries(folder, kicad, index);
    const library = await libraries.symbol(id);
    offers.set(id, { library, used: library ? null : (index?.usedSymbolFor(id) ?? null) });
  }
  return offers;
}

/** The symbol of an offer, or the copy that a sheet of the design embeds. `from` tells of an earlier board's. */
export function takeSymbol(
  id: string,
  { library, used }: SymbolOffer,
  project: SchematicProject,
): { symbol: LibrarySymbolText; from?: string } | null {
  if (library) return { symbol: library };
  for (const sheet of project.sheets.values()) {
    const embedded = sheet.libSymbol(id);
    if (embedded) return { symbol: { libId: id, text: textOf(sheet.text, embedded) } };
  }
  return used && { symbol: { libId: id, text: used.text }, from: used.folder ?? "an earlier board" };
}

// Writing

/**
 * Writes everything at once, or answers the sentence that refuses it: KiCad opened a file meanwhile, or somebody
 * changed one.
 */
export async function writeChecked(
  root: string,
  writes: readonly FileWrite[],
  heldNow: HeldNow | undefined,
  check: string,
): Promise<string | null> {
  if (writes.length === 0) return null;
  const held = (await heldNow?.(writes.map(({ path }) => path))) ?? [];
  if (held.length > 0)
    return `KiCad opened ${held.join(", ")} during the check. Nothing was written. Save and close ${them(held)} in KiCad, then try again.`;
  try {
    await writeFiles(root, writes);
    return null;
  } catch (error) {
    if (error instanceof UnwritableError) return `${error.message}. Nothing was written.`;
    if (!(error instanceof ConflictError)) throw error;
    return `${error.paths.join(", ")} changed on disk during ${check}. Nothing was written; try again.`;
  }
}
