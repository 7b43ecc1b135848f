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
 * What is not whole: the files of an order, a 3D model, a record and a plot (a board may be called "a.tmp"); an
 * installation of a program, on Windows with a shorter name, and the folder where it works.
 */
const HALF_MADE = [
  /\/fab-run-|\.[0-9a-f]+\.tmp$|\.tmp\.[0-9a-f]+\.pdf$/,
  /\.partial-\d+$|\/(?:work-.+|prepare)-\d+$/,
  /^emerge-.+\/v\d+$/,
];

/**
 * The hub's own folders that may hold such. Others in its home hold the person's files, as
 * chats' copies of a design do.
 */
const OURS = /^(?:cache|checks|datasheets|em|found|kicad-config|kicad-copies|kikit|names|restores|sim|thermal|uv)$/;

/** Python environments, which have many files. */
const WHOLE = /^(?:venv|(?:uv-)?python|kicad-\d+)$/;

/**
 * Removes what a killed hub left half made in its home. Call it before this hub makes anything there: what
 * is to go is looked up at once.
 */
export async function removeHalfMade(home: string): Promise<void> {
  await Promise.all(halfMadeIn(home, (name) => !OURS.test(name)).map((path) => rm(path, scratchRm()).catch(() => {})));
}

/** @param isPassed tells the folders in it that are not looked at, by their names */
function halfMadeIn(folder: string, isPassed = (name: string) => WHOLE.test(name)): string[] {
  return entriesIn(folder).flatMap((entry) => {
    if (entry.isDirectory() && isPassed(entry.name)) return [];
    const path = join(folder, entry.name);
    const named = `${basename(folder)}/${entry.name}`;
    if (HALF_MADE.some((pattern) => pattern.test(named))) return path;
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
