// Projects and folders.

import { dirname } from "node:path";
import { isText } from "@gavrovesk/protocol/json";
import type { ProjectMethods } from "@gavrovesk/protocol/wire/projects";
import { kicadRecentProjects } from "../desktop.js";
import { requireFolder } from "../files.js";
import { listFolders } from "../folders.js";
import type { Hub } from "../hub.js";
import {
  discoverDesigns,
  listSchematics,
  looseFiles,
  oldBoard,
  oldSheets,
  unreadSheets,
  unusedSheets,
} from "../kicad/designs.js";
import { projectVars, readProject } from "../kicad/project.js";
import { pickFolder } from "../pick.js";
import { asSent, type HandlersOf, words } from "./params.js";

/** Where a project lies. */
const folderOf = (project: unknown): string | null => (isText(project) ? dirname(project) : null);

export function projectHandlers(hub: Hub): HandlersOf<ProjectMethods> {
  // Shared by adding and picking. The root is read back from the hub after the project was added,
  // and the designs are counted there.
  const open = async (folder: string) => {
    const projectId = await hub.addProject(folder);
    const { root } = hub.requireProject(projectId);
    return { projectId, root, designs: (await discoverDesigns(root)).length };
  };
  return {
    "project.add": async ({ root }) => {
      const { projectId, designs } = await open(words(root, "A folder"));
      // Leaves out the root, which `project.pick` does answer, since there the client hasn't named
      // the folder.
      return { projectId, designs };
    },
    "project.pick": async ({ beside }) => {
      const folder = await pickFolder({ begin: folderOf(beside) });
      // Null means that no folder was picked; nothing is added then.
      return folder === null ? null : open(folder);
    },
    "fs.folders": ({ path, beside }) => listFolders(isText(path) ? path : null, undefined, folderOf(beside)),
    "project.designs": async ({ projectId }) => {
      const { root } = hub.requireProject(asSent(projectId));
      // Comes before anything is read from the folder, so a folder that fails this check gives an
      // error and not an empty list of designs.
      await requireFolder(root);
      const designs = await discoverDesigns(root);
      // The first design found is the main one. Everything below except `designs` is about it
      // alone.
      const [main] = designs;
      const none = { schematics: [], unused: [], unread: [], sheets: 0, pages: [], oldSheets: [], variables: [] };
      // Loose files are looked for only when there is no design; with one, `loose` is always
      // empty.
      if (!main) return { designs, ...none, loose: await looseFiles(root), oldBoard: null };
      const schematics = await listSchematics(root, main);
      // Null stands for pages that couldn't be read, which is not the same as an empty list: it
      // also keeps `unused` empty below, so that no sheet is called unused on half the facts.
      const pages = await hub
        .plots()
        .sheetPages(root, main)
        .catch(() => null);
      // Below a sheet that can't be read there may be any.
      const unused = pages ? await unusedSheets(root, main, schematics) : [];
      const unread = await unreadSheets(root, main, schematics);
      // Counts pages, not files: a schematic file used twice can give 3 pages from 2 files. When
      // the pages couldn't be read, the number of files, here 2, stands in.
      const sheets = pages?.length ?? schematics.length;
      return {
        designs,
        schematics,
        unused,
        unread,
        sheets,
        pages: pages ?? [],
        loose: [],
        oldBoard: await oldBoard(root, main),
        oldSheets: await oldSheets(root, main, schematics),
        variables: [...projectVars(await readProject(root, main.pro), main.pro)],
      };
    },
    "project.recent": async () => ({ kicad: await kicadRecentProjects(await hub.kicad()) }),
    "project.remove": ({ projectId }) => {
      hub.removeProject(asSent(projectId));
      return null;
    },
  };
}
