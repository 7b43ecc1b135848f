// The fab, its stackups and the order files in the hub.

import type { FabMethods } from "@gavrovesk/protocol/wire/fab";
import { PERSON, text } from "../handlers/params.js";
import { notBuilt } from "../hub/core.js";
import type { Wiring } from "../hub/wiring.js";
import type { FabOutputs } from "./service.js";

export const fabWiring: Wiring<FabOutputs, FabMethods> = {
  title: "Writing order files",
  handlers: (hub) => ({
    "fab.get": async ({ projectId }) => (await hub.fab()).settings(text(projectId)),
    "fab.set": async ({ projectId, patch }) => (await hub.fab()).setSettings(text(projectId), patch),
    "fab.outputs": async ({ projectId, request }) => (await hub.fab()).write(text(projectId), request, PERSON),
    "fab.rules": () => {
      throw notBuilt("The fab registry");
    },
    "fab.profile": async ({ projectId }) => (await hub.fab()).profile(text(projectId)),
    "fab.setProfile": async ({ projectId, patch, reset }) =>
      (await hub.fab()).setProfile(text(projectId), patch, { reset: reset === true }),
    "fab.notes": async ({ projectId, target }) =>
      (await hub.fab()).notes(text(projectId), target === "panel" ? target : "board"),
    "design.stackup": () => {
      throw notBuilt("The fab registry");
    },
  }),
};
