import { readdirSync } from "node:fs";
import { readdir, rm, stat } from "node:fs/promises";
import { basename, join } from "node:path";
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

/**
 * What is not whole: the files of an order, a 3D model, a record and a plot (a board may be called "a.tmp"); an installation
 * of a program, on Windows with a shorter name, and the folder where it works.
 */
const HALF_MADE = [
  /\/fab-run-|\.[0-9a-f]+\.tmp$|\.tmp\.[0-9a-f]+\.pdf$/,
  /\.partial-\d+$|\/(?:work-.+|prepare)-\d+$/,
  /^emerge-.+\/v\d+$/,
];

/** The person's own files, in chats' copies of a design, and those of Python environments, which are many. */
const NOT_OURS = /^(?:drafts|venv|uv-python|kicad-\d+)$/;

/**
 * Removes what a killed hub left half made in its home. Call it before this hub makes anything there: what is to go is looked
 * up at once.
 */
export async function removeHalfMade(home: string): Promise<void> {
  await Promise.all(halfMadeIn(home).map((path) => rm(path, scratchRm()).catch(() => {})));
}

function halfMadeIn(folder: string): string[] {
  return entriesIn(folder).flatMap((entry) => {
    const path = join(folder, entry.name);
    const named = `${basename(folder)}/${entry.name}`;
    if (HALF_MADE.some((pattern) => pattern.test(named))) return path;
    return entry.isDirectory() && !NOT_OURS.test(entry.name) ? halfMadeIn(path) : [];
  });
}

function entriesIn(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return []; // not there
  }
}
