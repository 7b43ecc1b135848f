// Real disks that are full or read-only. Mounting takes root on Linux; elsewhere the tests that need it are skipped.

import { execFileSync, spawnSync } from "node:child_process";
import { mkdtempSync, rmdirSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

export const canMount = ((): boolean => {
  const folder = mkdtempSync(join(tmpdir(), "vesk-mount-"));
  const can = spawnSync("mount", ["-t", "tmpfs", "tmpfs", folder]).status === 0;
  if (can) execFileSync("umount", ["--lazy", folder]);
  rmdirSync(folder);
  return can;
})();

/** Runs something while a folder is a small, empty disk, which it may have filled to the last block. */
export const onSmallDisk = <T>(folder: string, run: (fill: () => string) => Promise<T>): Promise<T> =>
  mounted(["-t", "tmpfs", "-o", "size=4m", "tmpfs"], folder, () => run(() => fill(folder)));

export const whileReadOnly = <T>(folder: string, run: () => Promise<T>): Promise<T> =>
  mounted(["-o", "bind,ro", folder], folder, run);

/** Answers the file that takes the room. */
function fill(folder: string): string {
  const file = join(folder, "ballast");
  try {
    writeFileSync(file, Buffer.alloc(5 << 20));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOSPC") throw error;
  }
  return file;
}

async function mounted<T>(args: string[], folder: string, run: () => Promise<T>): Promise<T> {
  execFileSync("mount", [...args, folder]);
  try {
    return await run();
  } finally {
    execFileSync("umount", ["--lazy", folder]);
  }
}
