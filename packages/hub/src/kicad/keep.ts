import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";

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
