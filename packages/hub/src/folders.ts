// Lists the folders of the person's home for the UI's own folder browser. Other computers may ask for it too, so it
// shows nothing beyond the home, not even through a link.

import { readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { FolderListing } from "@gavrovesk/protocol/wire/projects";
import { PAGE_FOLDER } from "./main/browser.js";
import { canonical, relativeIn } from "./paths.js";

/** A folder with more subfolders than this is listed without a look into each. */
const LOOK_INSIDE = 400;

/** Lists a folder; unless one is named, the one where to begin, else the home's documents or the home. */
export async function listFolders(
  at?: string | null,
  home: string = homedir(),
  begin: string | null = null,
): Promise<FolderListing> {
  const root = resolve(home);
  const path = at ? resolve(at) : await usual(root, begin);
  const inside = relativeIn(canonical(root), canonical(path));
  if (inside === null) throw new Error("Only folders inside the home folder can be opened from here.");

  const entries = await readdir(path, { withFileTypes: true }).catch((error: NodeJS.ErrnoException) => {
    throw new Error(`${path} can't be read (${error.code ?? "error"}).`);
  });
  const names = entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith(".") && !PAGE_FOLDER.test(entry.name))
    .map(({ name }) => name)
    .sort(naturalOrder);
  const look = names.length <= LOOK_INSIDE;
  return {
    path,
    parent: inside === "" ? null : dirname(path),
    project: holdsProject(entries.flatMap((entry) => (entry.isFile() ? entry.name : []))),
    folders: await Promise.all(
      names.map(async (name) => {
        const folder = join(path, name);
        return { name, path: folder, project: look && holdsProject(await readdir(folder).catch(() => [])) };
      }),
    ),
  };
}

/** What can be listed of these: no folder that is gone, nor documents that are a link to another disk. */
async function usual(home: string, begin: string | null): Promise<string> {
  for (const folder of [begin ?? [], join(home, "Documents")].flat()) {
    const found = await stat(folder).catch(() => null);
    if (found?.isDirectory() && relativeIn(canonical(home), canonical(folder)) !== null) return folder;
  }
  return home;
}

/** Up to KiCad 5 projects end in ".pro", as those of other programs do. */
const holdsProject = (files: readonly string[]): boolean =>
  files.some(
    (name) =>
      name.endsWith(".kicad_pro") ||
      (name.endsWith(".pro") && [".sch", ".kicad_pcb"].some((end) => files.includes(name.replace(/\.pro$/, end)))),
  );
