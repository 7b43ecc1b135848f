// What the hub is writing into a project: noted on disk from before the first file until the change is told. A hub that
// was killed in between, or ran into a full disk, may have written a half, and what comes next takes that back.

import { open } from "node:fs/promises";
import type { FileChange } from "@gavrovesk/protocol/state";
import { asRecorded, type RestorePlan } from "../design/restore.js";
import { settledDisk } from "../design/write/disk.js";
import { contentHash, type FileWrite, inside, writeFiles } from "../design/write.js";
import type { Hub } from "../hub.js";
import { requireProject } from "./core.js";

export interface Written {
  /** Its name on disk. */
  path: string;
  /** The hash of what it held and is to hold, null for no file. */
  was: string | null;
  is: string | null;
}

export interface UnderWay {
  /** The version of the design before. */
  before: string | null;
  files: readonly FileChange[];
  /** Those of `files` come first. */
  writes: readonly Written[];
}

export const underWay = (before: string | null, { files }: RestorePlan, writes: readonly FileWrite[]): UnderWay => ({
  before,
  files,
  writes: writes.map(({ path, data, expect = null, link }) => ({
    path,
    was: expect,
    is: data === null ? null : contentHash(data, link),
  })),
});

/** A power cut must not lose the note and keep what is written after it. */
export async function onDisk(noteFile: string): Promise<void> {
  const note = await open(noteFile, "r+");
  await note.sync().finally(() => note.close());
}

export const hashesOf = (root: string, writes: readonly Written[]): Promise<(string | null)[]> =>
  Promise.all(writes.map(async ({ path }) => (await settledDisk(inside(root, path))).hash));

/**
 * Gives the files that were written what they held before, unless somebody has saved them since, and answers their names.
 * @param found what the files hold now
 */
export async function takeBack(
  hub: Hub,
  projectId: string,
  { before, files, writes }: UnderWay,
  found: readonly (string | null)[],
): Promise<string[]> {
  const { root } = requireProject(hub, projectId);
  const history = hub.history(projectId);
  const old = before === null ? new Map() : await history.tree(before);
  const back: FileWrite[] = [];
  for (const [i, { path, is }] of writes.entries())
    if (found[i] === is) back.push({ ...(await asRecorded(history, old, files[i]?.path ?? path)), path, expect: is });
  await hub.writers.noting(null, root, () => writeFiles(root, back));
  return back.map(({ path }) => path);
}
