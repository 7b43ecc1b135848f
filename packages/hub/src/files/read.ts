// Reading files that may not be there. Only a missing file is null: one that can't be read, for want of permission for
// instance, fails, since whoever takes it for missing goes on to make it anew or reports on a design without it.

import { type Stats, statSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { isRecord, type Json } from "@gavrovesk/protocol/json";
import { sha256 } from "./hash.js";
import { readFile, readFileSync } from "./plain.js";
import { unlessUnchanged } from "./unchanged.js";
import { isSaved } from "./whole.js";

/** What these read is mostly looked at on the hub's own thread. In bytes. */
const SMALL = 64 * 1_048_576;

/** Boards can have more: of one that could not be read, an Undo would leave out a step of its own. */
const limitOf = (file: string) => (file.endsWith(".kicad_pcb") ? undefined : SMALL);

/** The system's code of a failure, such as "ENOENT". */
export function codeOf(error: unknown): string | undefined {
  return (error as NodeJS.ErrnoException | null)?.code;
}

/** Whether a failure says that nothing is at the path. */
export const isMissing = (error: unknown): boolean => codeOf(error) === "ENOENT" || codeOf(error) === "ENOTDIR";

/** For `.catch`: null for what is missing; every other failure goes on. */
export function nullIfMissing(error: unknown): null {
  if (isMissing(error)) return null;
  throw error;
}

export const readOrNull = (file: string): Promise<Buffer | null> =>
  readFile(file, null, limitOf(file)).catch(nullIfMissing);

export const readTextOrNull = (file: string): Promise<string | null> =>
  readFile(file, "utf8", limitOf(file)).catch(nullIfMissing);

/** As `readTextOrNull`, for settings and library tables, which every look at a design asks for many times. */
export const settingsText = unlessUnchanged(50, readTextOrNull);

/** The same for a copy of a design file under another name. */
export const readCopyOrNull = (file: string): Promise<string | null> => readFile(file, "utf8").catch(nullIfMissing);

/** Links are followed. */
export const statOrNull = (path: string): Promise<Stats | null> => stat(path).catch(nullIfMissing);

export const exists = async (path: string): Promise<boolean> => (await statOrNull(path)) !== null;

/** The names in a folder; none when it is missing. */
export const namesIn = async (folder: string): Promise<string[]> => (await readdir(folder).catch(nullIfMissing)) ?? [];

/** Whether a file can be found at the path. Unlike `exists` it never fails: for places that may not be ours to read. */
export function isFile(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;
  } catch {
    return false;
  }
}

/** As `isFile`, for anything at all. */
export const isReachable = async (path: string): Promise<boolean> => (await stat(path).catch(() => null)) !== null;

/** What a folder is called in whose place another one lies now. No such folder has ever been there. */
export const formerFolder = (root: string, at = 1): string => `${root} (former${at > 1 ? ` ${at}` : ""})`;

/** Fails for a project's folder that is away: nothing in it could be told from what is missing. */
export async function requireFolder(root: string): Promise<void> {
  if (await isReachable(root)) return;
  const [, place] = /^(.+) \(former(?: \d+)?\)$/s.exec(root) ?? [];
  if (place && (await isReachable(place)))
    throw new Error(
      `Another folder lies at ${place} now, and this project’s own is gone. If you moved it, open it where it is now.`,
    );
  throw new Error(
    `The folder ${root} is gone, or its disk is not connected. If you moved it, open it where it is now.`,
  );
}

export interface HashedText {
  text: string;
  hash: string;
}

/** How often, and how many milliseconds apart, a design file that is being saved is read again. */
const TRIES = 20;
const PAUSE = 100;

/** A text and the hash that guards its write. A design file that a program saves just then is waited for. */
export async function readHashed(file: string): Promise<HashedText> {
  let data = await readFile(file);
  for (let i = 0; i < TRIES && DESIGN.test(file) && !isSaved(data) && (await isFresh(file)); i++) {
    await sleep(PAUSE);
    data = await readFile(file);
  }
  return { text: data.toString("utf8"), hash: sha256(data) };
}

/** One that has stood for longer is damaged, not being saved: nothing waits for that, each time it is read. */
const isFresh = async (file: string): Promise<boolean> => Date.now() - (await stat(file)).mtimeMs < TRIES * PAUSE;

const DESIGN = /\.kicad_(?:pcb|sch)$/;

/** The object that a JSON file holds; null when there is none that can be read. For what the hub can do without. */
export function readObject(file: string): Json | null {
  try {
    const value: unknown = JSON.parse(readFileSync(file, "utf8", SMALL));
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}

/** As `readObject`, without holding the event loop for the disk. */
export const readJsonOrNull = (file: string): Promise<Json | null> =>
  readFile(file, "utf8", SMALL)
    .then((text): unknown => JSON.parse(text))
    .then((value) => (isRecord(value) ? value : null))
    .catch(() => null);
