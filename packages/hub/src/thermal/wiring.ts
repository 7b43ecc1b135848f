// Thermal analysis in the hub.

import type { ThermalMethods } from "@gavrovesk/protocol/wire/thermal";
import { PERSON_CONTEXT } from "../docstore/types.js";
import { text } from "../handlers/params.js";
import { settled } from "../hub/projects.js";
import type { Wiring } from "../hub/wiring.js";
import type { Hub } from "../hub.js";
import { field, foundInProject, type Get, sendFixed } from "../server/files.js";
import type { ThermalService } from "./service.js";

export const thermalWiring: Wiring<ThermalService, ThermalMethods> = {
  make,
  handlers: (hub) => ({
    "thermal.run": async ({ projectId, caseId }) =>
      (await hub.thermal()).run(text(projectId), text(caseId), PERSON_CONTEXT),
    "thermal.result": async ({ projectId, caseId }) => (await hub.thermal()).result(text(projectId), text(caseId)),
    "thermal.latest": async ({ projectId }) => (await hub.thermal()).latest(text(projectId)),
    "thermal.cancel": async ({ projectId }) => {
      (await hub.thermal()).cancel(text(projectId));
      return {};
    },
  }),
  routes: { "/api/thermal/raster": raster },
  close: (thermal) => thermal.close(),
};

/**
 * The service's module is imported here at run time, while the import at the top is of its type
 * alone and vanishes when compiled, so loading this wiring does not load the solver's service. The
 * import and the simulation are awaited side by side, and if either fails, so does this.
 */
async function make(hub: Hub): Promise<ThermalService> {
  const [{ ThermalService }, sim] = await Promise.all([import("./service.js"), hub.sim()]);
  return new ThermalService({
    dataDir: hub.opts.dataDir ?? hub.simRoot,
    now: () => hub.opts.store.now(),
    design: (projectId) => hub.design(projectId),
    // Once the hub is closed this yields true without committing, so work that ends late writes
    // nothing more through it.
    commit: (body) => hub.closed || hub.commit(body),
    settled: (projectId) => settled(hub, projectId),
    read: (projectId) => sim.read(projectId),
    sourcesNow: (projectId) => sim.sourcesNow(projectId),
    // Called through `sim`, since a bare reference to the method would lose its `this`.
    benchPower: (...asked) => sim.benchPower(...asked),
    runs: sim.runs,
  });
}

/**
 * In store.ts, run 0123456789ab with layer In2.Cu names runs/0123456789ab/In2.Cu.png; a run or
 * layer of another form gives null there, before a path is built.
 */
async function raster(get: Get): Promise<void> {
  const { hub, query, response } = get;
  const picture = await foundInProject(get, async (projectId) =>
    (await hub.thermal()).raster(projectId, field(query, "run"), field(query, "layer")),
  );
  sendFixed(response, picture, "image/png");
}
