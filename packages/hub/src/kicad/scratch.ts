// A KiCad program never runs in the person's project folder: it works on a scratch copy of it, made for the run and
// gone after it. Only what KiCad may write there is a real copy; everything else is a link to the person's own file. So
// whoever changes a file of a scratch copy replaces the link and never writes through it.

import type { Dirent } from "node:fs";
import { lstat, mkdir, readdir, realpath, rm, rmdir, stat, symlink, unlink } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { escapeRegExp } from "@gavrovesk/protocol/text";
import { codeOf, copyFile, newTmpFolder, scratchRm } from "../files.js";
import { scratchFor } from "./register/around.js";
import { mustSee } from "./register/sandbox.js";
import type { Kicad } from "./register.js";

export interface ScratchCopy {
  /** The design file to hand to the program. */
  file: string;
  /** The copy of the design's folder, the program's working folder. */
  dir: string;
  /** The program's words with the copy's paths read as the person's. */
  said: (text: string) => string;
}

const SCRATCH_PREFIX = "gvz-";

/** How many folders above the design's are mirrored too, for designs that reach "../". */
const LEVELS = 2;

/** What KiCad may write beside a project. */
const KICAD_WRITES = /\.kicad_(?:pro|prl|dru)$|^(?:sym-lib-table|fp-lib-table|design-block-lib-table|fp-info-cache)$/;

/** KiCad's own files above a project, copied where links are not allowed. */
const KICAD_OWN = /\.kicad_(?:sym|dru|wks)$|^(?:sym|fp)-lib-table$/;

/** KiCad's locks and saves under way. */
const UNDER_WAY = /^~.*\.lck$|\.kicad-save-\d+-\d+$/;

/** A home folder can hold tens of thousands of entries. */
const AT_ONCE = 64;

/** Gives a new folder that a KiCad can see, and removes it afterwards. */
export async function inScratchFolder<T>(
  kicad: Pick<Kicad, "scratch">,
  prefix: string,
  use: (folder: string) => Promise<T>,
): Promise<T> {
  const folder = await newTmpFolder(prefix, kicad.scratch);
  try {
    return await use(folder);
  } finally {
    // When one of two parallel jobs fails, the other may still write here: that must not hide the failure's own words.
    await rm(folder, scratchRm()).catch(() => {});
  }
}

const LEFT_MS = 7 * 24 * 3_600_000;

/**
 * Removes what killed hubs and agents' exports left where a Flatpak's KiCad sees it. Nobody else empties that folder.
 */
export async function removeLeftScratch(): Promise<void> {
  const folder = scratchFor(true);
  for (const name of await readdir(folder).catch(() => [])) {
    const left = join(folder, name);
    // another hub may be removing it, too; links in it are not followed
    const info = await lstat(left).catch(() => null);
    if (info && Date.now() - info.mtimeMs > LEFT_MS) await rm(left, scratchRm()).catch(() => {});
  }
}

/** Gives a KiCad a scratch copy of the folder that holds a design file, and removes it afterwards. */
export async function onCopy<T>(
  kicad: Pick<Kicad, "id" | "scratch">,
  designFile: string,
  use: (copy: ScratchCopy) => Promise<T>,
): Promise<T> {
  const file = resolve(designFile);
  const folder = dirname(file);
  await mustSee(kicad, folder);
  const levels = [folder];
  while (levels.length <= LEVELS && dirname(levels[0]!) !== levels[0]) levels.unshift(dirname(levels[0]!));

  const base = await newTmpFolder(SCRATCH_PREFIX, kicad.scratch);
  try {
    let dir = base;
    const below = levels.slice(1).map((level) => basename(level));
    for (const [i, level] of levels.entries()) {
      const next = below[i];
      const copied = dir;
      // Made first: where the disk ignores letter case, the person's folder may be listed by another spelling.
      if (next !== undefined) await mkdir((dir = join(dir, next)));
      await mirror(level, copied, next === undefined ? { design: basename(file) } : { without: next });
    }
    const resolved = await realpath(dir).catch(() => dir);
    return await use({ file: join(dir, basename(file)), dir, said: saidAs({ base, below, dir, resolved, folder }) });
  } finally {
    await removeCopy(base);
  }
}

/**
 * KiCad can't read either what this user can't. But it would judge a design without the files that a full disk left
 * out.
 */
function leftOut(error: unknown): void {
  if (codeOf(error) === "ENOSPC" || codeOf(error) === "EDQUOT") throw error;
}

/** Mirrors one folder: the design's own, whose design file is named, or one above it without the next one down. */
async function mirror(from: string, to: string, level: { design: string } | { without: string }): Promise<void> {
  const entries: Dirent[] = await readdir(from, { withFileTypes: true }).catch(() => []);
  const own = "design" in level;
  const link = async (entry: Dirent) => {
    const { name } = entry;
    if (UNDER_WAY.test(name) || (!own && name === level.without)) return;
    const theirs = join(from, name);
    const ours = join(to, name);
    const copy = () => copyFile(theirs, ours).catch(leftOut);
    const found = entry.isFile() || entry.isDirectory() ? entry : await stat(theirs).catch(() => null);
    // KiCad would wait for ever at a pipe or a device
    if (found && !found.isFile() && !found.isDirectory()) return;
    if (found?.isDirectory()) await symlink(theirs, ours, "junction").catch(() => {});
    else if (own && (name === level.design || KICAD_WRITES.test(name))) await copy();
    else
      await symlink(theirs, ours, "file").catch((error: NodeJS.ErrnoException) => {
        if (own || (/^(?:EPERM|EACCES)$/.test(error.code ?? "") && KICAD_OWN.test(name))) return copy();
      });
  };
  let next = 0;
  const worker = async () => {
    while (next < entries.length) await link(entries[next++]!);
  };
  await Promise.all(Array.from({ length: AT_ONCE }, worker));
}

/** Where a copy lies, and which folder it is of. */
interface CopyPaths {
  base: string;
  /** The folders between the base and the copy. */
  below: readonly string[];
  dir: string;
  /** The copy's folder without links. */
  resolved: string;
  /** The person's. */
  folder: string;
}

/**
 * Makes the function that turns a copy's paths in a program's words into the person's. Windows' programs spell a path
 * in many ways: with either separator, in any case, and with short names such as GVZ-AB~1.
 */
export function saidAs(
  { base, below, dir, resolved, folder }: CopyPaths,
  platform: NodeJS.Platform = process.platform,
): (text: string) => string {
  let windows: RegExp | undefined;
  if (platform === "win32") {
    const short = "[^\\\\/\\s\"'<>|*?]*~\\d+[^\\\\/\\s\"'<>|*?]*";
    const names = below.map((name) => `[\\\\/](?:${escapeRegExp(name)}|${short})`).join("");
    const baseName = escapeRegExp(base.split(/[\\/]/).at(-1)!);
    windows = new RegExp(`[a-z]:[\\\\/](?:[^\\\\/\\n"'<>|*?]+[\\\\/])*?${baseName}${names}`, "gi");
  }
  return (text) => {
    const plain = text.replaceAll(resolved, () => folder).replaceAll(dir, () => folder);
    return windows ? plain.replace(windows, () => folder) : plain;
  };
}

/** Removes a scratch copy and nothing that its links lead to. */
export async function removeCopy(base: string): Promise<void> {
  if (!basename(base).startsWith(SCRATCH_PREFIX)) throw new Error(`not a scratch copy: ${base}`);
  await unlinkBelow(base);
  await rm(base, scratchRm());
}

async function unlinkBelow(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    if (entry.isSymbolicLink()) await unlink(path).catch(() => rmdir(path).catch(() => {}));
    else if (entry.isDirectory()) await unlinkBelow(path);
  }
}
