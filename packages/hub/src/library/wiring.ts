// Parts in the hub: the library, the part inspector, datasheets and planned connections.

import { readFile } from "node:fs/promises";
import { isText } from "@gavrovesk/protocol/json";
import type { LibraryMethods } from "@gavrovesk/protocol/wire/library";
import { maybeText, text } from "../handlers/params.js";
import { notBuilt } from "../hub/core.js";
import { designNetlist, sourcing } from "../hub/services.js";
import type { Wiring } from "../hub/wiring.js";
import type { Hub } from "../hub.js";
import { field, found, type Get, sendFixed } from "../server/files.js";
import type { DatasheetStore, LibraryService, PartInspector } from "./service.js";

export const libraryWiring: Wiring<LibraryService, Omit<LibraryMethods, "part.inspect" | "datasheet.page">> = {
  title: "The parts library",
  handlers: (hub) => ({
    "parts.health": async ({ projectId }) => {
      const library = await hub.library();
      const netlist = await designNetlist(hub, text(projectId));
      const { root } = await hub.design(text(projectId));
      const parts = await library.health(netlist, root, await sourcing(hub, text(projectId)));
      return { parts, progress: library.index.progress };
    },
    "library.search": async ({ projectId, query, limit }) => {
      const library = await hub.library();
      return library.search(
        text(query),
        await netlistOf(hub, maybeText(projectId)),
        Math.min(Math.max(Number(limit ?? 12), 1), 100),
      );
    },
    "library.status": async ({ projectId }) => {
      const library = await hub.library();
      const root = projectId ? hub.requireProject(text(projectId)).root : null;
      const problems = await library.problems(root, await netlistOf(hub, maybeText(projectId)));
      return { problems, progress: library.index.progress };
    },
    "library.preview": async ({ kind, lib, name }) => ({
      svg: await (await hub.library()).preview(text(kind), text(lib), text(name)),
    }),
    "library.usedPreview": async ({ symbolHash, footprint, libId }) =>
      (await hub.library()).usedPreview(text(symbolHash), text(footprint), isText(libId) ? libId : null),
    "plan.get": notPlanned,
    "plan.set": notPlanned,
  }),
  start: {
    afterMs: 4000,
    what: "Indexing the KiCad libraries",
    when: ({ opts }) => Boolean(opts.kicadCli && opts.dataDir) && opts.library !== false,
    run: (library) => library.refresh(),
  },
  close: (library) => library.close(),
};

export const inspectorWiring: Wiring<PartInspector, Pick<LibraryMethods, "part.inspect">> = {
  title: "The part inspector",
  handlers: (hub) => ({
    "part.inspect": async ({ projectId, ref }) => {
      const { root, design } = await hub.design(text(projectId));
      return (await hub.inspector()).inspect(root, design, text(ref));
    },
  }),
  madeWithKicad: true,
};

export const datasheetWiring: Wiring<DatasheetStore, Pick<LibraryMethods, "datasheet.page">> = {
  title: "Keeping datasheets",
  handlers: (hub) => ({
    "datasheet.page": async ({ id, page }) => {
      const store = await hub.datasheets();
      const datasheet = await store.get(text(id));
      if (!datasheet) throw new Error("Datasheet not found.");
      const { pages, title } = datasheet;
      const shown = Math.min(Math.max(Math.floor(Number(page)) || 1, 1), pages || 1);
      const image = await store.pageImage(text(id), shown);
      const png = image === null ? null : await readFile(image, "base64").catch(() => null);
      return { png, page: shown, pages, title };
    },
  }),
  routes: { "/api/datasheet": datasheetFile },
};

const netlistOf = async (hub: Hub, projectId: string | undefined) =>
  projectId ? designNetlist(hub, projectId).catch(() => null) : null;

function notPlanned(): never {
  throw notBuilt("Planning connections");
}

async function datasheetFile({ hub, query, response }: Get): Promise<void> {
  const kept = await found(async () => (await hub.datasheets()).get(field(query, "id")));
  const data = kept && (await found(() => readFile(kept.file)));
  sendFixed(response, data, "application/pdf");
}
