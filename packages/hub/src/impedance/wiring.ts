// Controlled impedance in the hub.

import { isText } from "@gavrovesk/protocol/json";
import type { ImpedanceMethods } from "@gavrovesk/protocol/wire/impedance";
import { maybeText, text } from "../handlers/params.js";
import { keepFound } from "../hub/lastfound.js";
import type { Wiring } from "../hub/wiring.js";
import type { ImpedanceService } from "./service.js";

/** Most nets that one impedance check answers for. */
export const MAX_NETS = 32;

/**
 * Loads the module at the first request that needs it; later calls get the same module from the
 * runtime's cache.
 */
const answers = () => import("./answers.js");

export const impedanceWiring: Wiring<ImpedanceService, ImpedanceMethods> = {
  make: async () => new (await import("./service.js")).ImpedanceService(),
  handlers: (hub) => ({
    "impedance.calc": async (params, client) => (await answers()).clientCalc(hub, params, client),
    "impedance.templates": async ({ projectId }) => (await answers()).templateRows(hub, maybeText(projectId)),
    "impedance.board": async ({ projectId, nets }) => {
      // Anything but an array counts as no nets. Entries that are not text go before the cut, so
      // they don't use up the limit: 40 names and 3 numbers leave the first 32 names.
      const named = Array.isArray(nets) ? nets.filter(isText).slice(0, MAX_NETS) : [];
      const found = await (await answers()).impedanceBoard(hub, text(projectId), { nets: named, uncontrolled: true });
      // An answer narrowed to named nets is not kept. The await makes a failed keep fail the
      // request too.
      if (named.length === 0) await keepFound(hub, text(projectId), "impedance", found);
      return found;
    },
  }),
  clientLeft: (impedance, client) => impedance.drop(client),
  close: (impedance) => impedance.close(),
};
