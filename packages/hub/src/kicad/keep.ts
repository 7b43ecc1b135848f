import { readdirSync } from "node:fs";
import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { scratchRm } from "../files.js";

/** Removes a folder's files but for the newest, by the time they were last written or touched. */
export async function keepNewest(folder: string, count: number, ending: string): Promise<void> {
  // a file under way has ".tmp." in its name
  const names = (await readdir(folder)).filter((name) => name.endsWith(ending) && !name.includes(".tmp."));
  if (names.length <= count) return;
  const files = await Promise.all(
    names.map(async (name) => ({ name, time: (await stat(join(folder, name)).catch(() => null))?.mtimeMs ?? 0 })),
  );
  files.sort((a, b) => b.time - a.time);
  for (const { name } of files.slice(count)) await rm(join(folder, name), { force: true });
}

/** What an order's files, a 3D model, a plot and a check's result are called until they are whole. */
const HALF_MADE = /^fab-run-|\.tmp\b/;

/**
 * Removes what a killed hub left half made in its cache. Call it before this hub makes anything there: what is to go is
 * looked up at once.
 */
export async function removeHalfMade(cache: string): Promise<void> {
  const left = [".", ...namesIn(cache)].flatMap((folder) =>
    namesIn(join(cache, folder)).flatMap((name) => (HALF_MADE.test(name) ? join(cache, folder, name) : [])),
  );
  await Promise.all(left.map((path) => rm(path, scratchRm()).catch(() => {})));
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // a file, or not there
  }
}
