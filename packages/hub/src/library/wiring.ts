// Parts in the hub: the library, the part inspector, datasheets and planned connections.

import { dirname, join } from "node:path";
import { isText } from "@gavrovesk/protocol/json";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import type { LibraryMethods } from "@gavrovesk/protocol/wire/library";
import type { DatasheetStore } from "../design/datasheets.js";
import { planStatus, readPlan, writePlan } from "../design/plan.js";
import { readFile } from "../files.js";
import { maybeText, text } from "../handlers/params.js";
import { designNetlist, sourcing } from "../hub/services.js";
import type { Wiring } from "../hub/wiring.js";
import type { Hub } from "../hub.js";
import type { PartInspector } from "../kicad/inspect.js";
import { field, found, type Get, sendFixed } from "../server/files.js";
import { boardBodies } from "./bodies.js";
import type { LibraryService } from "./service.js";
import { kicadVariables, libraryFolder } from "./tables.js";

/**
 * Ties the library service to the hub: `make` builds it, `handlers` answers requests through it,
 * `start` indexes in the background and `close` ends it. The handlers ask the hub for the service
 * on each request instead of holding one. Those about a project turn its id into a root or a
 * design first, since the service works with folders and netlists.
 */
export const libraryWiring: Wiring<LibraryService, Omit<LibraryMethods, "part.inspect" | "datasheet.page">> = {
  async make(hub) {
    // Loaded when the service is made, not with this module: the import at the top is for its type
    // alone.
    const { LibraryService } = await import("./service.js");
    // The environment variable counts only where the options leave the scope undefined.
    const { dataDir = null, libraryScope = process.env.GAVROVESK_LIBRARY_SCOPE } = hub.opts;
    // Any scope but exactly "projects" becomes "machine", a misspelt one too.
    return new LibraryService({
      home: dataDir,
      // Functions, not values, so that a project added later is in the list the next time the
      // service asks.
      kicad: () => hub.kicad(),
      projects: () => Object.values(hub.state.projects).map(({ root }) => root),
      inspector: () => hub.inspector(),
      scope: libraryScope === "projects" ? "projects" : "machine",
    });
  },
  handlers: (hub) => ({
    "parts.health": async ({ projectId }) => {
      const library = await hub.library();
      // A netlist that can't be had fails this request; search and status go on without one.
      const netlist = await designNetlist(hub, text(projectId));
      // The tables are those beside the .kicad_pro, which may lie below the root: with root /p and
      // hw/a.kicad_pro the folder is /p/hw.
      const { root, design } = await hub.design(text(projectId));
      const parts = await library.health(
        netlist,
        dirname(join(root, design.pro)),
        await sourcing(hub, text(projectId)),
        design.pcb === null ? null : { root, file: design.pcb },
      );
      return { parts, progress: library.index.progress };
    },
    "board.bodies": async ({ projectId }) => {
      const { root, design } = await hub.design(text(projectId));
      if (design.pcb === null) return { bodies: null };
      const variables = await kicadVariables(await hub.kicad(), dirname(join(root, design.pro)));
      return { bodies: await boardBodies({ root, file: design.pcb }, variables) };
    },
    "library.search": async ({ projectId, query, limit }) => {
      const library = await hub.library();
      // The limit ends up a whole number from 1 to 100: none gives 12, 500 gives 100, and 0 or
      // "abc" gives 1.
      return library.search(
        text(query),
        await netlistOf(hub, maybeText(projectId)),
        Math.min(Math.max(Math.floor(Number(limit ?? 12)) || 1, 1), 100),
        projectId ? hub.requireProject(text(projectId)).root : null,
      );
    },
    "library.status": async ({ projectId }) => {
      const library = await hub.library();
      // Goes by the root, not by `hub.design`, so a project without a design still has a folder:
      // its root.
      const folder = projectId ? await libraryFolder(hub.requireProject(text(projectId)).root) : null;
      const problems = await library.problems(folder, await netlistOf(hub, maybeText(projectId)));
      return { problems, progress: library.index.progress };
    },
    "library.preview": async ({ projectId, kind, lib, name }) => {
      const own = projectId ? hub.requireProject(text(projectId)).root : null;
      return { svg: await (await hub.library()).preview(text(kind), text(lib), text(name), own) };
    },
    "library.usedPreview": async ({ symbolHash, footprint, libId }) =>
      (await hub.library()).usedPreview(textOrNull(symbolHash), textOrNull(footprint), textOrNull(libId)),
    "plan.get": async ({ projectId }) => {
      const plan = await readPlan(hub.requireProject(text(projectId)).root);
      return { plan, status: planStatus(plan, await netlistOrEmpty(hub, text(projectId))) };
    },
    "plan.set": async ({ projectId, plan }) => {
      // The status is that of the plan as `writePlan` returns it, not as the request sent it.
      const written = await writePlan(hub.requireProject(text(projectId)).root, plan);
      return { status: planStatus(written, await netlistOrEmpty(hub, text(projectId))) };
    },
  }),
  start: {
    afterMs: 4000,
    what: "Indexing the KiCad libraries",
    // Needs both KiCads and a data folder; leaving `library` undefined keeps indexing on, only
    // false turns it off.
    when: ({ opts }) => Boolean(opts.kicads && opts.dataDir) && opts.library !== false,
    run: (library) => library.refresh(),
  },
  close: (library) => library.close(),
};

export const inspectorWiring: Wiring<PartInspector, Pick<LibraryMethods, "part.inspect">> = {
  async make(hub) {
    const { PartInspector } = await import("../kicad/inspect.js");
    // The previews lie beside the hub's GLB folder: /d/glb gives /d/previews.
    return new PartInspector(() => hub.kicad(), join(dirname(hub.glbDir), "previews"));
  },
  handlers: (hub) => ({
    "part.inspect": async ({ projectId, ref }) => {
      const { root, design } = await hub.design(text(projectId));
      return (await hub.inspector()).inspect(root, design, text(ref));
    },
  }),
  close: (inspector) => inspector.close(),
};

export const datasheetWiring: Wiring<DatasheetStore, Pick<LibraryMethods, "datasheet.page">> = {
  async make(hub) {
    const { DatasheetStore } = await import("../design/datasheets.js");
    return new DatasheetStore(hub.datasheetsRoot);
  },
  handlers: (hub) => ({
    "datasheet.page": async ({ id, page }) => {
      const store = await hub.datasheets();
      const datasheet = await store.get(text(id));
      if (!datasheet) throw new Error("Datasheet not found.");
      const { pages, title } = datasheet;
      // Kept within the datasheet: of 12 pages, 99 shows 12, 2.9 shows 2, and 0 or no number shows
      // 1. A count of 0 still gives page 1.
      const shown = Math.min(Math.max(Math.floor(Number(page)) || 1, 1), pages || 1);
      const image = await store.pageImage(text(id), shown);
      // An image that is missing or can't be read gives a null `png`; the page number, count and
      // title are still answered.
      const png = image === null ? null : await readFile(image, "base64").catch(() => null);
      return { png, page: shown, pages, title };
    },
  }),
  routes: { "/api/datasheet": datasheetFile },
};

/**
 * Null without a project and also when its netlist fails, so that a broken or absent design
 * doesn't stop a search.
 */
const netlistOf = async (hub: Hub, projectId: string | undefined) =>
  projectId ? designNetlist(hub, projectId).catch(() => null) : null;

/** Connections can be planned before there is a KiCad project. */
async function netlistOrEmpty(hub: Hub, projectId: string): Promise<Netlist> {
  // Only a missing design gives the empty netlist; an error in reading an existing one still
  // reaches the caller, unlike in `netlistOf`.
  const found = await hub.designOrNull(projectId);
  return found ? designNetlist(hub, projectId) : { parts: [], nets: [] };
}

const textOrNull = (value: unknown) => (isText(value) ? value : null);

async function datasheetFile({ hub, query, response }: Get): Promise<void> {
  const kept = await found(async () => (await hub.datasheets()).get(field(query, "id")));
  // The file is read only if the store had an entry; otherwise that empty result itself goes on to
  // `sendFixed`.
  const data = kept && (await found(() => readFile(kept.file)));
  sendFixed(response, data, "application/pdf");
}
