// Which of KiCad's nets a bench's text means.

import { netsNamed, unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { labelled } from "@gavrovesk/protocol/text";
import type { Reason } from "./values.js";

/** `ground` is the bench's own text: "0" means the same net. */
export function netFinder({ nets }: Pick<Netlist, "nets">, ground: string): (text: string) => string | Reason {
  const named = netsNamed(nets);
  return (text) => {
    const name = (text.trim() === "0" ? ground : text).trim();
    const found = named(name);
    if (found.length === 0) return { reason: `No net named “${name}”${labelled("; ", pinNow(nets, name))}` };
    return found.length === 1 ? found[0]! : { reason: `“${name}” names ${found.length} nets: ${found.join(", ")}` };
  };
}

/** KiCad names a net without a label after one of its pins, and renames it when it gets a label or other pins. */
function pinNow(nets: Netlist["nets"], name: string): string | null {
  const [, ref, pad, fn] = /^Net-\((\w+)-(?:Pad(.+)|(.+))\)$/.exec(name) ?? [];
  const isIt = (node: Netlist["nets"][number]["nodes"][number]) =>
    node.ref === ref && (pad === undefined ? unescapeNet(fn!) === node.fn : node.pin === pad);
  const now = ref === undefined ? undefined : nets.find(({ nodes }) => nodes.some(isIt));
  return now ? `${ref}’s ${pad === undefined ? fn : `pin ${pad}`} is on ${now.name} now` : null;
}
