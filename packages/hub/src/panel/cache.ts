// A project's builds in the hub's cache, each in a folder of its id. A build's record is the last file that it writes,
// so a folder without one is under way or was left behind.

import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { BuildFile, PanelBuild } from "@gavrovesk/protocol/wire/panel";
import { namesIn, readFile, replaceJson, scratchRm, statOrNull } from "../files.js";

const KEEP = 8;
const STRAY_MS = 3_600_000;
const RECORD = "build.json";

/** Whether an id from outside can be a folder's name. */
export const isPlainId = (id: string): boolean => /^[\w-]+$/.test(id);

/** Null when the record is missing or broken. */
export const readBuild = (folder: string): Promise<PanelBuild | null> =>
  readFile(join(folder, RECORD), "utf8")
    .then(JSON.parse)
    .catch(() => null);

export const writeBuild = (cacheDir: string, build: PanelBuild): void =>
  replaceJson(join(cacheDir, build.id, RECORD), build);

/** The newest first. */
export async function listBuilds(cacheDir: string): Promise<PanelBuild[]> {
  const names = await namesIn(cacheDir);
  const builds = await Promise.all(names.map((name) => readBuild(join(cacheDir, name))));
  return builds.filter((build, i): build is PanelBuild => build?.id === names[i]).sort((a, b) => b.at - a.at);
}

export const buildFile = (cacheDir: string, { id, files }: PanelBuild, role: string): string | null =>
  Object.hasOwn(files, role) ? join(cacheDir, id, files[role as BuildFile]!) : null;

export async function prune(cacheDir: string): Promise<void> {
  for (const { id } of (await listBuilds(cacheDir)).slice(KEEP)) await rm(join(cacheDir, id), scratchRm());
  for (const name of await namesIn(cacheDir)) {
    const folder = join(cacheDir, name);
    const changed = (await statOrNull(folder))?.mtimeMs ?? Infinity;
    if (changed < Date.now() - STRAY_MS && !(await readBuild(folder))) await rm(folder, scratchRm());
  }
}
