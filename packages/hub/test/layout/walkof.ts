// The walk of a demo project's copy, with the KiCad of this machine.

import { discoverDesigns } from "@gavrovesk/hub/kicad/designs";
import { NetlistCache } from "@gavrovesk/hub/kicad/netlist";
import { Walk } from "@gavrovesk/hub/layout/walk";
import { copyOf, scratch } from "../../../../testing/kicad.js";
import { KICAD } from "../../../../testing/register.js";

export function walkOf(demo: string) {
  const root = copyOf(demo);
  const netlists = new NetlistCache(async () => KICAD);
  const walk = new Walk({
    design: async () => ({ root, design: (await discoverDesigns(root))[0]! }),
    kicad: async () => KICAD,
    kicadFor: async () => KICAD,
    netlist: (...args) => netlists.get(...args),
    configHome: scratch("config"),
  });
  return { root, walk };
}
