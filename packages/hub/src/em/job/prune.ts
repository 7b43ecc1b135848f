// Keeps the job folders within bounds: those not used for a month go, then the least recently used until the rest fit.

import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { nullIfMissing, scratchRm, statOrNull } from "../../files.js";
import { GB } from "../numbers.js";

export interface PruneOptions {
  /** Names of folders that kept results point to. */
  keep: ReadonlySet<string>;
  now?: number;
  maxBytes?: number;
  maxAgeMs?: number;
}

export const isJobKey = (name: unknown): name is string => typeof name === "string" && /^[0-9a-f]{24}$/.test(name);

/** How many jobs use each folder now. */
const inUse = new Map<string, number>();

/** Answers the names of the folders that went. */
export async function pruneRuns(runsDir: string, options: PruneOptions): Promise<string[]> {
  const { keep, now = Date.now(), maxBytes = 2 * GB, maxAgeMs = 30 * 24 * 3_600_000 } = options;
  const folders = await jobFolders(runsDir);
  let total = folders.reduce((sum, { bytes }) => sum + bytes, 0);
  const removed: string[] = [];
  for (const { name, used, bytes } of folders.sort((a, b) => a.used - b.used)) {
    if (now - used <= maxAgeMs && total <= maxBytes) break;
    if (keep.has(name) || inUse.has(join(runsDir, name))) continue;
    // One that can't be removed now only takes room, and is tried again by the next prune.
    await rm(join(runsDir, name), scratchRm()).catch(() => {});
    total -= bytes;
    removed.push(name);
  }
  return removed;
}

export async function whileInUse<T>(dir: string, work: () => Promise<T>): Promise<T> {
  inUse.set(dir, (inUse.get(dir) ?? 0) + 1);
  try {
    return await work();
  } finally {
    if (inUse.get(dir) === 1) inUse.delete(dir);
    else inUse.set(dir, inUse.get(dir)! - 1);
  }
}

async function jobFolders(runsDir: string): Promise<{ name: string; used: number; bytes: number }[]> {
  const folders = [];
  for (const entry of (await readdir(runsDir, { withFileTypes: true }).catch(nullIfMissing)) ?? []) {
    const dir = join(runsDir, entry.name);
    const stats = entry.isDirectory() && isJobKey(entry.name) && (await statOrNull(dir));
    if (stats) folders.push({ name: entry.name, used: stats.mtimeMs, bytes: await bytesIn(dir) });
  }
  return folders;
}

async function bytesIn(dir: string): Promise<number> {
  const entries = (await readdir(dir, { recursive: true, withFileTypes: true }).catch(nullIfMissing)) ?? [];
  const files = entries
    .filter((entry) => entry.isFile())
    .map((entry) => statOrNull(join(entry.parentPath, entry.name)));
  return (await Promise.all(files)).reduce((sum, stats) => sum + (stats?.size ?? 0), 0);
}
