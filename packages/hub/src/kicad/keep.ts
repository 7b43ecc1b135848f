// What is made once for one content of its files and kept in a folder: check results, plots, 3D models.

import type { Hash } from "node:crypto";
import { open, readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";

/** Adds a file's bytes to a hash, a piece at a time, since a board can be large. */
export async function hashFile(hash: Hash, file: string): Promise<void> {
  const handle = await open(file);
  try {
    // One buffer for all pieces: a stream makes and copies a new one for each, which takes longer than hashing it.
    const piece = Buffer.allocUnsafe(1 << 19);
    for (;;) {
      const { bytesRead } = await handle.read(piece, 0, piece.length, null);
      if (bytesRead === 0) return;
      hash.update(piece.subarray(0, bytesRead));
    }
  } finally {
    await handle.close();
  }
}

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
