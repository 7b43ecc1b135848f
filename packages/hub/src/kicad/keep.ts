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

/** What an order's files, a 3D model, a record and a plot are called until they are whole. A board may be called "a.tmp". */
const HALF_MADE = /^fab-run-|\.[0-9a-f]+\.tmp$|\.tmp\.[0-9a-f]+\.pdf$/;

/**
 * Removes what a killed hub left half made in its cache, or in another folder of its own. Call it before this hub makes
 * anything there: what is to go is looked up at once.
 */
export async function removeHalfMade(folder: string): Promise<void> {
  await Promise.all(halfMadeIn(folder).map((path) => rm(path, scratchRm()).catch(() => {})));
}

function halfMadeIn(folder: string): string[] {
  return entriesIn(folder).flatMap((entry) => {
    const path = join(folder, entry.name);
    if (HALF_MADE.test(entry.name)) return path;
    return entry.isDirectory() ? halfMadeIn(path) : [];
  });
}

function entriesIn(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return []; // not there
  }
}
