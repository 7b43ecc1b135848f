// Installs KiCad on macOS from the disk image that it publishes. Whatever goes wrong, no image, mount or half-made copy
// stays behind.

import { accessSync, constants, existsSync, mkdirSync } from "node:fs";
import { mkdir, rename, rm, rmdir, statfs } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";
import { fetchHttps, saveBody, whatCame } from "../download.js";
import { scratchRm, statOrNull } from "../files.js";
import { runFollowed } from "./installers.js";
import { INSTALLING, type InstallProgress, lastLines, percentOf } from "./progress.js";
import { dmgName, type KicadRelease, type ReleaseAsset } from "./release.js";

export interface DmgOptions {
  /** Where the image is kept and mounted. */
  work: string;
  signal?: AbortSignal | undefined;
  onProgress?: ((progress: InstallProgress) => void) | undefined;
  /** For tests, which have no Mac. */
  machine?: { run: typeof runFollowed; applications: string[]; freeBytes: typeof freeBytes };
}

/**
 * Room left over in the work folder beside the image: a 1.3 GB image asks for 1.5 GB there.
 */
const SPARE_BYTES = 200e6;
/**
 * Asked of the folder that receives KiCad, since the whole copy is made there before it gets its
 * final name.
 */
const INSTALLED_BYTES = 6e9;

export const kicadDmgUrl = (version: string): string =>
  `https://downloads.kicad.org/kicad/macos/explore/stable/download/${dmgName(version)}`;

/** Answers the folder that KiCad went to. */
export async function installKicadDmg({ version, dmg }: KicadRelease, options: DmgOptions): Promise<string> {
  const { work, signal, onProgress, machine } = options;
  const run = machine?.run ?? runFollowed;
  if (!dmg) throw new Error(`KiCad ${version} has no macOS DMG.`);
  // Refused up front because downloadChecked skips the comparison when it is given no digest, and
  // hdiutil is told not to verify the image either.
  if (!dmg.sha256) throw new Error(`KiCad ${version}'s DMG has no published SHA-256; nothing was installed.`);
  await mkdir(work, { recursive: true, mode: 0o700 });
  // A version such as 10.0.1 gives 10 here. The target and both space checks come before the
  // download, so a Mac that can't take KiCad fails at once.
  const target = dmgTarget(Number.parseInt(version, 10), machine?.applications);
  await needSpace(work, dmg.size + SPARE_BYTES, machine?.freeBytes);
  await needSpace(dirname(target), INSTALLED_BYTES, machine?.freeBytes);

  const image = join(work, dmg.name);
  const mount = join(work, `mount-${process.pid}`);
  // In the target's own folder, so that the last rename stays within one file system and KiCad
  // appears there whole or not at all.
  const partial = join(dirname(target), `.${basename(target)}.partial-${process.pid}`);
  let attached = false;
  try {
    await downloadImage(version, dmg, image, options);
    onProgress?.(INSTALLING);
    await mkdir(mount, { recursive: true });
    const args = ["attach", image, "-readonly", "-nobrowse", "-noautoopen", "-noverify", "-mountpoint", mount];
    // The "Y" on stdin answers the licence question that hdiutil asks for images that carry one;
    // nobody is there to type it.
    const opened = await run({ file: "/usr/bin/hdiutil", args }, { signal, stdin: "Y\n" });
    // One that was stopped may have got as far as mounting.
    attached = opened.code === 0 || opened.code === null;
    // A cancelled run has code null and ends here too, after `attached` is set, so the mount is
    // still undone below.
    if (opened.code !== 0) throw new Error(`Opening the DMG failed: ${lastLines(opened.output)}`);
    if (!(await statOrNull(join(mount, "KiCad", "KiCad.app")))?.isDirectory())
      throw new Error("The DMG has no KiCad folder with KiCad.app.");
    // ditto merges into a folder that exists, so leftovers under this name would end up in the
    // installed copy.
    await rm(partial, scratchRm());
    // ditto keeps the applications' signatures.
    const copied = await run({ file: "/usr/bin/ditto", args: [join(mount, "KiCad"), partial] }, { signal });
    if (copied.code !== 0) throw new Error(`Copying KiCad failed: ${lastLines(copied.output)}`);
    await rename(partial, target);
    return target;
  } finally {
    // Runs without the signal, or a cancel would stop the tidying too. It has to come before the
    // rmdir, which can't remove a folder that is still a mount point.
    if (attached) await run({ file: "/usr/bin/hdiutil", args: ["detach", mount, "-force"] });
    // allSettled keeps a failed removal from hiding the install's own result or error, and lets
    // the other removals go on.
    await Promise.allSettled([rmdir(mount), rm(partial, scratchRm()), rm(image, { force: true })]);
  }
}

/** From KiCad's own server, else from the listing's. A file that is not the published one is never tried again. */
async function downloadImage(version: string, dmg: ReleaseAsset, file: string, { signal, onProgress }: DmgOptions) {
  const tell = (done: number, total: number | null) =>
    onProgress?.({ phase: "downloading", percent: percentOf(done, total) });
  const from = (url: string) => downloadChecked(url, file, dmg, { signal, onProgress: tell });
  await from(kicadDmgUrl(version)).catch((error) => {
    // Only a failed download moves on to the second address. A cancel, or a file with the wrong
    // digest or size, ends the install.
    if (signal?.aborted || error instanceof Mismatch) throw error;
    return from(dmg.url);
  });
}

class Mismatch extends Error {}

/**
 * Saves a file and keeps it only if it matches. A digest or size that is not given is not
 * compared, so a caller that needs the check must make sure of them first.
 */
export async function downloadChecked(
  url: string,
  file: string,
  { sha256, size }: { sha256?: string | null; size?: number } = {},
  options: { signal?: AbortSignal | undefined; onProgress?(done: number, total: number | null): void } = {},
): Promise<void> {
  const response = await fetchHttps(url, options.signal);
  if (!response.body) throw new Error(`${url}: HTTP ${response.status}`);
  // A missing Content-Length becomes 0 and falls through to the published size, then to null for
  // an unknown total.
  const total = Number(response.headers.get("content-length")) || size || null;
  const saved = await saveBody(response.body, file, size, (done) => options.onProgress?.(done, total));
  if ((!sha256 || saved.sha256 === sha256.toLowerCase()) && saved.bytes === (size ?? saved.bytes)) return;
  await rm(file, { force: true });
  throw new Mismatch(
    `${basename(file)} does not match the SHA-256 KiCad publishes (${whatCame(saved)}); nothing was installed.`,
  );
}

/** "KiCad", or "KiCad 10" beside an older one, in the first folder that this user may write. */
export function dmgTarget(major: number, folders = ["/Applications", join(homedir(), "Applications")]): string {
  // Only the last folder is created when it is missing. With the defaults that is the one in the
  // person's home, and only when /Applications can't be written.
  const folder = folders.find((folder, i) => canWrite(folder, i === folders.length - 1));
  if (!folder) throw new Error("No Applications folder Vesk can write to.");
  // With major 10, a folder that already holds "KiCad" gives "KiCad 10"; if both are there it
  // fails, so an existing install is never replaced.
  const targets = ["KiCad", `KiCad ${major}`].map((name) => join(folder, name));
  const free = targets.find((target) => !existsSync(target));
  if (!free) throw new Error(`${targets.join(" and ")} are there already; nothing was installed.`);
  return free;
}

function canWrite(folder: string, make: boolean): boolean {
  try {
    if (make) mkdirSync(folder, { recursive: true });
    accessSync(folder, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

async function needSpace(folder: string, bytes: number, freeIn = freeBytes): Promise<void> {
  const free = await freeIn(folder);
  const gb = (bytes: number) => `${(bytes / 1e9).toFixed(1)} GB`;
  // Null means the free space is unknown, which does not stop the install.
  if (free !== null && free < bytes)
    throw new Error(`Not enough space: ${gb(bytes)} needed in ${folder}, ${gb(free)} free.`);
}

/** Null when the file system doesn't tell. */
export const freeBytes = (folder: string): Promise<number | null> =>
  statfs(folder).then(
    ({ bavail, bsize }) => bavail * bsize,
    () => null,
  );
