// Projects and folders.

import { isText } from "@gavrovesk/protocol/json";
import { kicadRecentProjects } from "../desktop.js";
import { listFolders } from "../folders.js";
import type { Hub } from "../hub.js";
import { discoverDesigns, listSchematics } from "../kicad/designs.js";
import { pickFolder } from "../pick.js";
import type { Params } from "./params.js";

export function projectHandlers(hub: Hub) {
  const open = async (folder: string) => {
    const projectId = await hub.addProject(folder);
    const { root } = hub.requireProject(projectId);
    return { projectId, root, designs: (await discoverDesigns(root)).length };
  };
  return {
    "project.add": async ({ root }: Params) => {
      const { projectId, designs } = await open(root);
      return { projectId, designs };
    },
    "project.pick": async () => {
      const folder = await pickFolder();
      return folder === null ? null : open(folder);
    },
    "fs.folders": ({ path }: Params) => listFolders(isText(path) ? path : null),
    "project.designs": async ({ projectId }: Params) => {
      const { root } = hub.requireProject(projectId);
      const designs = await discoverDesigns(root);
      const [main] = designs;
      if (!main) return { designs, schematics: [], sheets: 0 };
      const schematics = await listSchematics(root, main);
      const sheets = await hub
        .plots()
        .sheetCount(root, main)
        .catch(() => schematics.length);
      return { designs, schematics, sheets };
    },
    "project.info": ({ projectId }: Params) => hub.projectInfo(projectId),
    "project.recent": async () => ({ kicad: await kicadRecentProjects() }),
    "project.remove": ({ projectId }: Params) => {
      hub.removeProject(projectId);
      return null;
    },
  };
}
