// Tidies up after a hub that was killed, or lost its power, in the middle of a guarded write. The hidden files beside
// the project's files tell how far it had come.

import type { Dirent } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import { idAt } from "./disk.js";
import { HIDDEN, placeAt } from "./place.js";
import { Trash, trashOf } from "./trash.js";

interface Left {
  name: string;
  tag: string;
}

// Nothing in these is written by a guarded write, and they can be large.
const SKIPPED = new Set([".git", "node_modules", ".gavrovesk/trash", ".gavrovesk/history.git"]);

/**
 * Call it before a project is watched, while no write runs in it. A file that was set aside returns to its name when
 * the name is free and the write was still under way, which its staged or taken-off file shows. All other hidden files
 * go to the trash: left where they are, one could later bring back a file that the person has deleted.
 */
export async function recoverWrites(root: string): Promise<{ restored: string[]; trash: string | null }> {
  const trash = new Trash(trashOf(root));
  const restored: string[] = [];
  const folders = [""];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    const left = new Map<string, Left[]>();
    for (const entry of await list(join(root, folder))) {
      const path = folder === "" ? entry.name : `${folder}/${entry.name}`;
      if (entry.isDirectory()) {
        if (!SKIPPED.has(entry.name) && !SKIPPED.has(path)) folders.push(path);
        continue;
      }
      const [, name, tag] = HIDDEN.exec(entry.name) ?? [];
      if (name && tag) left.set(name, [...(left.get(name) ?? []), { name: entry.name, tag }]);
    }
    for (const [name, files] of left) {
      const path = folder === "" ? name : `${folder}/${name}`;
      const place = (file: Left) => join(root, folder, file.name);
      if (files.some((file) => file.tag === "tmp" || file.tag === "off") && !(await idAt(join(root, path)))) {
        const old = await newest(files.filter((file) => file.tag === "old").map(place));
        if (old && (await placeAt(old, join(root, path)))) restored.push(path);
      }
      for (const file of files) if (await idAt(place(file))) await trash.keep(place(file), path);
    }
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
