// Thermal analysis in the hub.

import type { ThermalMethods } from "@gavrovesk/protocol/wire/thermal";
import { PERSON_CONTEXT } from "../docstore/types.js";
import { text } from "../handlers/params.js";
import type { Wiring } from "../hub/wiring.js";
import { field, foundInProject, type Get, sendFixed } from "../server/files.js";
import type { ThermalService } from "./service.js";

export const thermalWiring: Wiring<ThermalService, ThermalMethods> = {
  title: "Thermal analysis",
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

async function raster(get: Get): Promise<void> {
  const { hub, query, response } = get;
  const picture = await foundInProject(get, async (projectId) =>
    (await hub.thermal()).raster(projectId, field(query, "run"), field(query, "layer")),
  );
  sendFixed(response, picture, "image/png");
}
