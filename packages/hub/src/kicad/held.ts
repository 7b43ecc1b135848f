// Which files a running KiCad editor holds. When the person saves there, KiCad writes its own copy back over them, so
// nothing else may write them meanwhile. KiCad locks only the file that was opened, while the editor keeps much more in
// memory; and a KiCad that crashed leaves its locks behind.

// biome-ignore lint/style/noRestrictedImports: /proc tells no sizes, so its files would read as empty
import { lstat, mkdtemp, readdir, readFile, realpath, rmdir, stat } from "node:fs/promises";
import { hostname, userInfo } from "node:os";
import { join, posix, relative, sep } from "node:path";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { groupBy } from "@gavrovesk/protocol/lists";
import { readJsonOrNull } from "../files.js";
import { folded } from "../paths.js";
import { MB, run } from "../run.js";
import { SKIP_DIR } from "./designs.js";
import { hierarchyFiles, readProject, topLevelSheets } from "./project.js";

const MAX_DEPTH = 4;

/**
 * Whether a KiCad editor runs, or since when the oldest does, in ms since the epoch; with `own` only this user's count.
 */
type RunningTest = (own?: boolean) => Promise<boolean | number>;

/** Those of the given files that an open KiCad editor holds, in their order. */
export async function openInKicad(
  root: string,
  files: readonly string[],
  running: RunningTest = editorsSince,
  design?: Design,
): Promise<string[]> {
  if (files.length === 0) return [];
  const designFiles = design ? [design.pro, design.sch, design.pcb].filter((file) => file !== null) : [];
  const held = await heldByKicad(root, running, [...files, ...designFiles]);
  if (held.size === 0) return [];
  const ids = new Set(await Promise.all([...held].map((file) => fileId(root, file))));
  const open = await Promise.all(files.map(async (file) => held.has(file) || ids.has(await fileId(root, file))));
  return files.filter((_, i) => open[i]);
}

/** Every file that KiCad's editors hold; locks are also looked for in the folders of the files `beside`. */
export async function heldByKicad(
  root: string,
  running: RunningTest = editorsSince,
  beside: readonly string[] = [],
): Promise<Set<string>> {
  const locked: string[] = [];
  for (const [own, locks] of await groupByOwner(root, await lockedFiles(root, beside))) {
    const since = await running(own);
    if (since !== false) locked.push(...(since === true ? locks : await lockedSince(root, locks, since)));
  }
  const held = new Set(locked);
  for (const file of locked) {
    const pro = file.replace(/\.kicad_(?:sch|pcb)$/, ".kicad_pro");
    if (file.endsWith(".kicad_sch")) {
      held.add(pro);
      try {
        const project = await readProject(root, pro);
        const sheets = [file, ...(await topLevelSheets(root, pro, project))];
        for (const sheet of await hierarchyFiles(root, sheets, pro, project)) held.add(sheet);
      } catch {
        // the locked file and its project are held in any case
      }
    } else if (file.endsWith(".kicad_pcb")) held.add(pro).add(file.replace(/\.kicad_pcb$/, ".kicad_dru"));
  }
  return held;
}

/** Those whose locks name this user on this computer: no editor of anybody else's holds them. */
async function groupByOwner(root: string, files: readonly string[]): Promise<Map<boolean, string[]>> {
  const us = ownName();
  const isOwn = async (file: string) => {
    const lock = await readJsonOrNull(join(root, posix.dirname(file), `~${posix.basename(file)}.lck`));
    return us !== null && lock?.hostname === hostname() && lock.username === us;
  };
  const owned = new Map(await Promise.all(files.map(async (file) => [file, await isOwn(file)] as const)));
  return groupBy(files, (file) => owned.get(file)!);
}

/** Null for a user whom the system has no name for, as in some containers. */
function ownName(): string | null {
  try {
    return userInfo().username;
  } catch {
    return null;
  }
}

/** `ps` tells seconds. */
const SECONDS_MS = 2000;

/** A lock from before the oldest editor was left behind by one that crashed. */
async function lockedSince(root: string, files: readonly string[], since: number): Promise<string[]> {
  const made = await Promise.all(
    files.map((file) => lockMade(join(root, posix.dirname(file)), `~${posix.basename(file)}.lck`)),
  );
  return files.filter((_, i) => made[i]! > since - SECONDS_MS);
}

/** When locks were made, by our own clock. */
const locksMade = new Map<string, number>();

/**
 * When a lock was made, which a file server may have noted by another clock: so its age is told by what is made beside
 * it now, once for each lock. Never when it is gone, and just now where nothing can be made.
 */
async function lockMade(folder: string, name: string): Promise<number> {
  const lock = await lstat(join(folder, name)).catch(() => null);
  if (!lock) return Number.NEGATIVE_INFINITY;
  const id = `${join(folder, name)} ${lock.mtimeMs}`;
  const known = locksMade.get(id);
  if (known !== undefined) return known;
  const beside = await mkdtemp(join(folder, ".vesk-")).catch(() => null);
  if (beside === null) return Number.POSITIVE_INFINITY;
  const { mtimeMs } = await lstat(beside).finally(() => rmdir(beside));
  const made = Date.now() - (mtimeMs - lock.mtimeMs);
  locksMade.set(id, made);
  return made;
}

/** Every file that has a lock file of KiCad beside it: "~board.kicad_pcb.lck". */
export async function lockedFiles(root: string, beside: readonly string[] = []): Promise<string[]> {
  const locked = new Set<string>();
  const read = new Set<string>();
  const look = async (folder: string): Promise<string[]> => {
    if (read.has(folder)) return [];
    read.add(folder);
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      const name = entry.isFile() && /^~(.+)\.lck$/.exec(entry.name)?.[1];
      if (name) locked.add(posix.join(folder, name));
    }
    return entries
      .filter((entry) => entry.isDirectory() && !SKIP_DIR.test(entry.name))
      .map((entry) => posix.join(folder, entry.name));
  };

  let folders = ["."];
  for (let depth = 0; depth <= MAX_DEPTH; depth++) folders = (await Promise.all(folders.map(look))).flat();

  const realRoot = await realpath(root).catch(() => root);
  for (const folder of new Set(beside.map((file) => posix.dirname(file)))) {
    await look(folder);
    // KiCad resolves a sheet's ".." from the real folder, so its lock may be named from there
    const real = await realpath(join(root, folder)).catch(() => null);
    if (real !== null && real !== join(realRoot, folder))
      await look(relative(realRoot, real).split(sep).join("/") || ".");
  }
  return [...locked];
}

const LISTING_MS = 2000;
const listings = new Map<boolean, { at: number; answer: Promise<boolean | number> }>();

/** The options of `ps` that select this user's processes. */
const OWN = ["-u", String(process.getuid?.())];

/** Whether this user runs a KiCad editor. When nobody can tell, they do. */
export async function kicadRunning(): Promise<boolean> {
  const own = await processes(OWN);
  return !own || own.some(({ name }) => isKicadEditor(name));
}

/**
 * Since when the oldest KiCad editor runs, in ms since the epoch; false for none, true when that can't be told. With
 * `own` only this user's count.
 */
export function editorsSince(own = false): Promise<boolean | number> {
  const at = performance.now();
  const last = listings.get(own);
  if (last && at - last.at < LISTING_MS) return last.answer;
  const answer = oldestEditor(own);
  listings.set(own, { at, answer });
  return answer;
}

async function oldestEditor(own: boolean): Promise<boolean | number> {
  const now = Date.now();
  const editors = (await processes(own ? OWN : undefined))?.filter(({ name }) => isKicadEditor(name));
  if (!editors) return true;
  if (editors.length === 0) return false;
  const ages = editors.map(({ age }) => age);
  return ages.includes(null) ? true : now - Math.max(...ages.map(Number));
}

export function isKicadEditor(process: string): boolean {
  return !/kicad-cli/i.test(process) && /(?:^|[\\/])(?:kicad|eeschema|pcbnew)(?:\.exe)?$/i.test(process.trim());
}

interface Running {
  name: string;
  /** In ms; null when the system does not tell. */
  age: number | null;
}

/** @param whose the options of `ps` that select them */
async function processes(whose = ["-e"]): Promise<Running[] | null> {
  const maxBuffer = 8 * MB;
  const named = (names: readonly string[]) => names.map((name) => ({ name, age: null }));
  if (process.platform === "win32") {
    const { error, stdout } = await run("tasklist", ["/fo", "csv", "/nh"], { maxBuffer });
    return error ? null : named(stdout.split(/\r?\n/).map((line) => line.split('","')[0]!.replace(/^"/, "")));
  }
  const { error, stdout } = await run("ps", [...whose, "-o", "etime=,comm="], { maxBuffer });
  if (!error) return stdout.split("\n").map(processIn);
  const ids = await readdir("/proc").catch(() => null);
  if (ids === null) return null;
  const names = ids.filter((id) => /^\d+$/.test(id)).map((id) => readFile(`/proc/${id}/comm`, "utf8").catch(() => ""));
  return named((await Promise.all(names)).map((name) => name.trim()));
}

/** A line of `ps`: "2-03:04:05 pcbnew", without the days and hours of a young process. */
export function processIn(line: string): Running {
  const [, days = "0", hours = "0", minutes, seconds, name] =
    /^\s*(?:(\d+)-)?(?:(\d+):)?(\d+):(\d+)\s+(.*)$/.exec(line) ?? [];
  if (name === undefined) return { name: line, age: null };
  return { name, age: (((Number(days) * 24 + Number(hours)) * 60 + Number(minutes)) * 60 + Number(seconds)) * 1000 };
}

/** What a file is, whatever it is called: names can differ in case, in Unicode composition or by a link. */
async function fileId(root: string, file: string): Promise<string> {
  const found = await stat(join(root, file), { bigint: true }).catch(() => null);
  return found && found.ino !== 0n ? `${found.dev}:${found.ino}` : folded(file);
}
