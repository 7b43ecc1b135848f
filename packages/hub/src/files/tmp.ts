// Temporary folders. Those of a hub lie in one of its own, whose name it keeps in its home: the next hub there removes
// what a killed one left, and nothing of another's.

import { mkdtempSync, rmSync } from "node:fs";
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { scratchRm } from "./busy.js";
import { readObject } from "./read.js";
import { writePrivate } from "./replace.js";

const OWN = "gavrovesk-tmp-";

let own: string | null = null;

/** Where this process makes its temporary folders. */
export const tmpRoot = (): string => own ?? tmpdir();

/** A new folder that only this user may read. The system may have emptied `root` meanwhile. */
export async function newTmpFolder(prefix: string, root = tmpRoot()): Promise<string> {
  await mkdir(root, { recursive: true, mode: 0o700 });
  return mkdtemp(join(root, prefix));
}

/**
 * For a hub that has taken its home, whose private folder is given. Throws at once if that can't take the note: nor can
 * the home take a hub then. Settles once nothing is left of earlier ones.
 */
export function useOwnTmp(privateDir: string): Promise<void> {
  const note = join(privateDir, "tmp.json");
  const left = readObject(note)?.folder;
  let folder: string;
  try {
    folder = mkdtempSync(join(tmpdir(), OWN));
  } catch (error) {
    return Promise.reject(error);
  }
  own = folder;
  process.once("exit", () => {
    try {
      rmSync(folder, scratchRm());
    } catch {
      // A program that still works there is being ended; the next hub removes it.
    }
  });
  writePrivate(note, { folder });
  return typeof left === "string" && basename(left).startsWith(OWN) ? rm(left, scratchRm()) : Promise.resolve();
}
