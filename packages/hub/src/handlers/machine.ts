// This computer: KiCad on its screen, who reaches it over the network, usage statistics and feedback.

import type { DeviceMethods } from "@gavrovesk/protocol/wire/devices";
import type { KicadMethods } from "@gavrovesk/protocol/wire/kicad";
import type { UsageMethods } from "@gavrovesk/protocol/wire/usage";
import { aboutFeedback, sendFeedback } from "../feedback.js";
import { beforeFirstSave, followClosed, retryFailed } from "../hub/projects.js";
import type { Hub } from "../hub.js";
import { VERSION } from "../shipped/version.js";
import { asSent, type HandlersOf, text, words } from "./params.js";

export function machineHandlers(hub: Hub): HandlersOf<KicadMethods & DeviceMethods & UsageMethods> {
  // Taken once, when the table is built, and shared by all the `devices.*` handlers. The usage
  // handlers ask the hub anew on each call.
  const devices = hub.devices();
  return {
    "kicad.openFiles": async ({ projectId }) => {
      const files = await hub.openInKicad(asSent(projectId));
      // Only when KiCad was given something to open. The two calls after it run either way, so
      // `followClosed` can get an empty list.
      if (files.length > 0) beforeFirstSave(hub, asSent(projectId));
      followClosed(hub, asSent(projectId), files);
      retryFailed(hub, asSent(projectId));
      // If asking for the live state is rejected, `live` is null and the opened files are still
      // answered; the request doesn't fail over it.
      return { files, live: await hub.kicadLive(asSent(projectId)).catch(() => null) };
    },
    "kicad.show": ({ projectId, refs, net }) =>
      hub.kicadShow(asSent(projectId), { refs: asSent(refs), net: asSent(net) }),
    "kicad.selection": ({ projectId }) => hub.kicadSelection(asSent(projectId)),
    "kicad.plugin": () => hub.kicadPlugin(),
    "kicad.installPlugin": async () => ({ dir: await hub.installKicadPlugin() }),
    "kicad.launch": async ({ projectId, file }) => {
      await hub.launchKicad(asSent(projectId), text(file));
      return null;
    },
    "os.reveal": async ({ projectId, file }) => {
      // A missing or null `file` becomes the empty string, while a number or an object is refused
      // by `words`.
      await hub.reveal(asSent(projectId), words(file ?? "", "A file"));
      return null;
    },

    "devices.status": () => devices.state(),
    "devices.enable": async ({ enabled, port }) => {
      // A port sent as text, such as "8080", is passed on as undefined, just like one that is
      // missing. The state is read only after the switch has finished, so the answer shows its
      // outcome.
      await devices.setEnabled(enabled === true, typeof port === "number" ? port : undefined);
      return devices.state();
    },
    "devices.pair": () => devices.openPairing(),
    "devices.pairCancel": () => {
      devices.cancelPairing();
      return null;
    },
    "devices.revoke": ({ deviceId }) => {
      devices.revoke(text(deviceId));
      return devices.state();
    },
    "devices.browsers": ({ enabled }) => {
      devices.setBrowsers(enabled === true);
      return devices.state();
    },
    "devices.decide": ({ id, allow }) => {
      // Anything but exactly `true` is passed on as false, so an answer without `allow` never lets
      // a device in.
      devices.decide(text(id), allow === true);
      return devices.state();
    },

    "usage.status": () => hub.usage().state(),
    "usage.set": ({ share }) => hub.usage().set(share === true),
    "feedback.about": () => aboutFeedback(VERSION),
    "feedback.send": async (message) => {
      // Awaited, so that `ok` is answered only once sending has succeeded; a failure rejects the
      // request instead.
      await sendFeedback(message, { version: VERSION });
      return { ok: true };
    },
  };
}
