// This computer: KiCad on its screen, who reaches it over the network, usage statistics and feedback.

import { aboutFeedback, sendFeedback } from "../feedback.js";
import type { Hub } from "../hub.js";
import { VERSION } from "../shipped/version.js";
import { type Params, text } from "./params.js";

export function machineHandlers(hub: Hub) {
  const devices = hub.devices();
  return {
    "kicad.openFiles": async ({ projectId }: Params) => ({
      files: await hub.openInKicad(projectId),
      live: await hub.kicadLive(projectId).catch(() => null),
    }),
    "kicad.show": ({ projectId, refs, net }: Params) =>
      hub.kicadShow(projectId, { ...(refs !== undefined && { refs }), ...(net !== undefined && { net }) }),
    "kicad.selection": ({ projectId }: Params) => hub.kicadSelection(projectId),
    "kicad.plugin": () => hub.kicadPlugin(),
    "kicad.installPlugin": async () => ({ dir: await hub.installKicadPlugin() }),
    "kicad.launch": async ({ projectId, file }: Params) => {
      await hub.launchKicad(projectId, file);
      return null;
    },
    "os.reveal": async ({ projectId, file }: Params) => {
      await hub.reveal(projectId, file);
      return null;
    },

    "devices.status": () => devices.state(),
    "devices.enable": async ({ enabled, port }: Params) => {
      await devices.setEnabled(enabled === true, typeof port === "number" ? port : undefined);
      return devices.state();
    },
    "devices.pair": () => devices.openPairing(),
    "devices.pairCancel": () => {
      devices.cancelPairing();
      return null;
    },
    "devices.revoke": ({ deviceId }: Params) => {
      devices.revoke(text(deviceId));
      return devices.state();
    },
    "devices.browsers": ({ enabled }: Params) => {
      devices.setBrowsers(enabled === true);
      return devices.state();
    },
    "devices.decide": ({ id, allow }: Params) => {
      devices.decide(text(id), allow === true);
      return devices.state();
    },

    "usage.status": () => hub.usage().state(),
    "usage.set": ({ share }: Params) => hub.usage().set(share === true),
    "feedback.about": () => aboutFeedback(VERSION),
    "feedback.send": async (message: Params) => {
      await sendFeedback(message, { version: VERSION });
      return { ok: true as const };
    },
  };
}
