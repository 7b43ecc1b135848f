// The single moves that a guarded write is made of. None of them ever replaces a file that its caller has not seen.

import { randomBytes } from "node:crypto";
import { renameSync } from "node:fs";
import { link, lstat, open, readlink, rm, symlink } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { codeOf, readFile, renameRetry, retryBusy } from "../../files.js";
import { type Identity, idNow, same } from "./disk.js";
import { loadExchange } from "./exchange.js";

/**
 * What a hidden file beside a project file holds: "tmp" new bytes, "old" the file that was at the name, "off" a file
 * taken off the name. Until it is whole it is called "new"; "lnk" is one of an earlier release. All have three letters,
 * so a name that can be staged can also be set aside.
 */
export type Tag = "tmp" | "old" | "off";

export const HIDDEN = /^\.(.+)\.vesk-(new|tmp|old|off|lnk)-[0-9a-f]{8}$/s;

/** The names that this process made: their files belong to a write that runs, or that told of what it left. */
export const OURS = new Set<string>();

export function beside(path: string, tag: Tag): string {
  const name = `.${basename(path)}.vesk-${tag}-${randomBytes(4).toString("hex")}`;
  OURS.add(name);
  return join(dirname(path), name);
}

/**
 * Renames a file over the one that was seen at a name, or to a name where none was. Answers false when
 * something else is there by now; that stays. Where other programs save there twice in that moment, `from`
 * holds one of their files then.
 */
export async function renameOver(from: string, to: string, seen: Identity | null): Promise<boolean> {
  const asSeen = () => (seen ? same(idNow(to), seen) : idNow(to) === null);
  const exchange = seen && (await loadExchange());
  const own = exchange && idNow(from);
  // The order counts: whoever watches the folder is told last that a file came to its name.
  if (exchange && asSeen() && exchange(to, from)) {
    if (same(idNow(from), seen)) {
      await rm(from).catch(() => {});
      return true;
    }
    // What is there by now was saved later still.
    if (same(idNow(to), own)) exchange(to, from);
    return false;
  }
  // Nothing may come between the two: what another program saved there in that moment would be lost.
  return retryBusy(async () => {
    if (!asSeen()) return false;
    renameSync(from, to);
    return true;
  });
}

/** Makes a symbolic link; Windows allows that only to some, and says so badly. */
export async function symlinkExplained(
  target: string,
  path: string,
  platform: NodeJS.Platform = process.platform,
): Promise<void> {
  try {
    await symlink(target, path);
  } catch (error) {
    if (platform !== "win32" || codeOf(error) !== "EPERM") throw error;
    throw new Error(
      `Cannot restore the symbolic link ${path}: Windows needs Developer Mode, or run as administrator, to restore a symbolic link`,
      { cause: error },
    );
  }
}

// Some network shares can't flush a file or know no permission bits; there is nothing more to do there.
const UNKNOWN = new Set(["EINVAL", "ENOTSUP", "ENOSYS"]);

function whereKnown(error: unknown): void {
  if (!UNKNOWN.has(codeOf(error) ?? "")) throw error;
}

/**
 * Writes a new file and waits until it is on the disk. A file already at the path is an error. A hidden one gets its
 * name last: whoever tidies up after a hub that was killed could not tell half a file from a whole one.
 */
export async function writeNew(path: string, data: string | Uint8Array, mode: number): Promise<void> {
  const part = path.replace(/(?<=\.vesk-)(?:tmp|old|off)(?=-[0-9a-f]{8}$)/, "new");
  OURS.add(basename(part));
  const file = await open(part, "wx", mode);
  try {
    try {
      await file.writeFile(data);
      // the process's creation mask may have narrowed the bits
      await file.chmod(mode).catch(whereKnown);
      await file.sync().catch(whereKnown);
    } finally {
      await file.close();
    }
    if (part !== path) await renameRetry(part, path);
  } catch (error) {
    await rm(part, { force: true }).catch(() => {});
    throw error;
  }
}

/** Puts a file at a free name. False when the name is taken; the file then stays where it was. */
export async function placeAt(from: string, to: string): Promise<boolean> {
  try {
    // making a link fails when the name exists, which a rename does not
    if ((await lstat(from)).isSymbolicLink()) await symlink(await readlink(from), to);
    else await link(from, to);
  } catch (error) {
    if (codeOf(error) === "EEXIST") return false;
    if (codeOf(error) === "EXDEV") return placeAcross(from, to);
    // no hard links here: FAT, exFAT, some network shares
    return renameOver(from, to, null);
  }
  await rm(from).catch(() => {});
  return true;
}

async function placeAcross(from: string, to: string): Promise<boolean> {
  const copy = beside(to, "tmp");
  let placed = false;
  try {
    placed = (await copyOf(from, copy)) && (await placeAt(copy, to));
  } finally {
    await rm(placed ? from : copy, { force: true }).catch(() => {});
  }
  return placed;
}

/** Copies a file or a link to a new name. False when there is nothing to copy. */
export async function copyOf(from: string, to: string): Promise<boolean> {
  let stat: Awaited<ReturnType<typeof lstat>>;
  let data: Buffer | null;
  try {
    stat = await lstat(from);
    data = stat.isSymbolicLink() ? null : await readFile(from, null, Number.POSITIVE_INFINITY);
  } catch (error) {
    if (codeOf(error) === "ENOENT") return false;
    throw error;
  }
  if (data) await writeNew(to, data, Number(stat.mode) & 0o7777);
  else await symlink(await readlink(from), to);
  return true;
}

/**
 * Takes a file off its name. False when none is there, which HFS+ can also say while another program's save replaces
 * the file.
 */
export async function take(from: string, to: string): Promise<boolean> {
  try {
    await renameRetry(from, to);
    return true;
  } catch (error) {
    if (codeOf(error) === "ENOENT") return false;
    throw error;
  }
}

/** Moves a file, also to another volume. True when renamed, false when copied, null when nothing was there. */
export async function moveAcross(from: string, to: string): Promise<boolean | null> {
  try {
    return (await take(from, to)) ? true : null;
  } catch (error) {
    if (codeOf(error) !== "EXDEV") throw error;
  }
  const off = beside(from, "off");
  if (!(await take(from, off))) return null;
  try {
    await copyOf(off, to);
  } catch (error) {
    await placeAt(off, from).catch(() => {});
    throw error;
  }
  await rm(off);
  return false;
}

/**
 * Gives the file at a path a second name, or copies it there where it can't have one: on FAT and some network shares,
 * links, and other people's files. Null when nothing is there.
 */
export async function keepAt(path: string, to: string): Promise<"linked" | "copied" | null> {
  try {
    if (!(await lstat(path)).isSymbolicLink()) {
      await link(path, to);
      return "linked";
    }
  } catch (error) {
    if (codeOf(error) === "ENOENT") return null;
  }
  return (await copyOf(path, to)) ? "copied" : null;
}
