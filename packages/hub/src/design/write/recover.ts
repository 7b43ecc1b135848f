// Tidies up after a hub that was killed, or lost its power, in the middle of a guarded write. The hidden files beside
// the project's files tell how far it had come.

import type { Dirent } from "node:fs";
import { lstat, readdir, rm } from "node:fs/promises";
import { join, posix } from "node:path";
import { idAt, same } from "./disk.js";
import { HIDDEN, OURS, placeAt } from "./place.js";
import { Trash, trashOf } from "./trash.js";

interface Left {
  file: string;
  tag: string;
}

// Nothing in these is written by a guarded write, and they can be large.
const SKIPPED = /(^|\/)(\.git|node_modules|\.gavrovesk\/(trash|history\.git))$/;

/**
 * Call it before a project is watched. A file that was set aside returns to its name when the name is free and the
 * write was still under way, which its staged or taken-off file shows. A second name of a file that is in its place
 * goes, and so does what was only half written. All other hidden files go to the trash: left where they are, one could
 * later bring back a file that the person has deleted. Writes of this process may run meanwhile, such as those of
 * another project in a folder of this one.
 */
export async function recoverWrites(root: string): Promise<{ restored: string[]; trash: string | null }> {
  const trash = new Trash(trashOf(root));
  const restored: string[] = [];
  const others: (Left & { path: string })[] = [];
  const folders = [""];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    const left = new Map<string, Left[]>();
    for (const entry of await list(join(root, folder))) {
      if (entry.isDirectory()) {
        const path = posix.join(folder, entry.name);
        if (!SKIPPED.test(path)) folders.push(path);
        continue;
      }
      const [, name, tag] = HIDDEN.exec(entry.name) ?? [];
      if (!name || !tag || OURS.has(entry.name)) continue;
      left.set(name, [...(left.get(name) ?? []), { file: join(root, folder, entry.name), tag }]);
    }
    for (const [name, files] of left) {
      const path = posix.join(folder, name);
      if (files.some(({ tag }) => tag === "tmp" || tag === "off") && !(await idAt(join(root, path)))) {
        const old = await newest(files.filter(({ tag }) => tag === "old").map(({ file }) => file));
        if (old && (await placeAt(old, join(root, path)))) restored.push(path);
      }
      others.push(...files.map((left) => ({ ...left, path })));
    }
  }
  // only now: on a full disk there may be no room for the trash
  for (const { file, tag, path } of others) {
    const id = await idAt(file);
    if (id && (tag === "new" || same(id, await idAt(join(root, path))))) await rm(file);
    else if (id) await trash.keep(file, path);
  }
  return { restored: restored.sort(), trash: trash.folder };
}

async function list(folder: string): Promise<Dirent[]> {
  try {
    return await readdir(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

/** The file that was set aside last. */
async function newest(files: string[]): Promise<string | null> {
  const times = await Promise.all(
    files.map(async (file) => ({ file, at: (await lstat(file, { bigint: true })).ctimeNs })),
  );
  times.sort((a, b) => (a.at < b.at ? 1 : -1));
  return times[0]?.file ?? null;
}
