// Controlled impedance in the hub.

import { isText } from "@gavrovesk/protocol/json";
import type { ImpedanceMethods } from "@gavrovesk/protocol/wire/impedance";
import { text } from "../handlers/params.js";
import { notBuilt } from "../hub/core.js";
import type { Wiring } from "../hub/wiring.js";
import type { Hub } from "../hub.js";
import type { ImpedanceService } from "./service.js";

/** Most nets that one impedance check answers for. */
const MAX_NETS = 32;

export const impedanceWiring: Wiring<ImpedanceService, ImpedanceMethods> = {
  title: "The impedance calculator",
  handlers: (hub) => ({
    "impedance.calc": noCalculator,
    "impedance.templates": noCalculator,
    "impedance.board": ({ projectId, nets }) =>
      impedanceBoard(hub, text(projectId), Array.isArray(nets) ? nets.filter(isText).slice(0, MAX_NETS) : undefined),
  }),
  clientLeft: (impedance, client) => impedance.drop(client),
  close: (impedance) => impedance.close(),
};

function noCalculator(): never {
  throw notBuilt(impedanceWiring.title);
}

/** The impedance of the board's controlled lines as routed, or only of those with the given nets. */
export async function impedanceBoard(_hub: Hub, _projectId: string, _nets?: readonly string[]): Promise<object> {
  return noCalculator();
}
