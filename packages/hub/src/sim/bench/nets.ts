// Which of KiCad's nets a bench's text means.

import { netAliases } from "@gavrovesk/protocol/kicad/nets";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import type { Reason } from "./values.js";

/** `ground` is the bench's own text: "0" means the same net. */
export function netFinder({ nets }: Pick<Netlist, "nets">, ground: string): (text: string) => string | Reason {
  const aliases = netAliases(nets);
  return (text) => {
    const name = (text.trim() === "0" ? ground : text).trim();
    const found = aliases.get(name) ?? [];
    if (found.length === 0) return { reason: `No net named “${name}”` };
    // A net's full name always means that net, also where it is the end of another's.
    const net = found.length === 1 ? found[0] : found.find((full) => full === name);
    return net ?? { reason: `“${name}” names ${found.length} nets: ${found.join(", ")}` };
  };
}
