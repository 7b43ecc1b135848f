// Parts, the library, datasheets and planned connections.

import { readFile } from "node:fs/promises";
import { isText } from "@gavrovesk/protocol/json";
import { notBuilt } from "../hub/core.js";
import type { Hub } from "../hub.js";
import { designNetlist, sourcing } from "./design.js";
import type { Params } from "./params.js";

export function partHandlers(hub: Hub) {
  const netlistOf = async (projectId: string | undefined) =>
    projectId ? designNetlist(hub, projectId).catch(() => null) : null;
  const notPlanned = () => {
    throw notBuilt("Planning connections");
  };
  return {
    "part.inspect": async ({ projectId, ref }: Params) => {
      const { root, design } = await hub.design(projectId);
      return hub.inspector().inspect(root, design, ref);
    },
    "part.preview": ({ partId }: Params) => hub.partPreview(partId),
    "part.save": ({ threadId, partId, overwrite }: Params) =>
      hub.savePart(threadId, partId, { overwrite: overwrite === true }),
    "part.swap": ({ projectId, threadId, request, apply }: Params) =>
      hub.swapPart(projectId, threadId ?? null, request, apply),
    "parts.health": async ({ projectId }: Params) => {
      const library = hub.library();
      const netlist = await designNetlist(hub, projectId);
      const { root } = await hub.design(projectId);
      const parts = await library.health(netlist, root, await sourcing(hub, projectId));
      return { parts, progress: library.index.progress };
    },
    "library.search": async ({ projectId, query, limit }: Params) => {
      const library = hub.library();
      return library.search(query, await netlistOf(projectId), Math.min(Math.max(Number(limit ?? 12), 1), 100));
    },
    "library.status": async ({ projectId }: Params) => {
      const library = hub.library();
      const root = projectId ? hub.requireProject(projectId).root : null;
      const problems = await library.problems(root, await netlistOf(projectId));
      return { problems, progress: library.index.progress };
    },
    "library.preview": async ({ kind, lib, name }: Params) => ({ svg: await hub.library().preview(kind, lib, name) }),
    "library.usedPreview": ({ symbolHash, footprint, libId }: Params) =>
      hub.library().usedPreview(symbolHash, footprint, isText(libId) ? libId : null),
    "datasheet.page": async ({ id, page }: Params) => {
      if (!hub.datasheets) throw notBuilt("Keeping datasheets");
      const datasheet = await hub.datasheets.get(id);
      if (!datasheet) throw new Error("Datasheet not found.");
      const { pages, title } = datasheet;
      const shown = Math.min(Math.max(Math.floor(Number(page)) || 1, 1), pages || 1);
      const image = await hub.datasheets.pageImage(id, shown);
      const png = image === null ? null : await readFile(image, "base64").catch(() => null);
      return { png, page: shown, pages, title };
    },
    "plan.get": notPlanned,
    "plan.set": notPlanned,
  };
}
