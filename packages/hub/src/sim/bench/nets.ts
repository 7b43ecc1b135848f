// Which of KiCad's nets a bench's text means.

import { netsNamed, unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import type { BenchFields } from "@gavrovesk/protocol/sim/document";
import { labelled } from "@gavrovesk/protocol/text";
import type { Reason } from "./values.js";

/**
 * Begins the name of a node that only the bench's elements have, such as that between a coil's inductance and
 * its resistance. Any other name has to be one of the design's: a slip, or a net that has gone, would else
 * part a load from its supply.
 */
const OWN_NODE = "bench:";

/** The bench's ground is its own text: "0" means the same net. `isEnd` is for the net of an element's end. */
export function netFinder(
  { nets }: Pick<Netlist, "nets">,
  { ground, elements }: Pick<BenchFields, "ground" | "elements">,
): (text: string, isEnd?: boolean) => string | Reason {
  const named = netsNamed(nets);
  const ends = elements.flatMap(({ pos, neg }) => [pos.trim(), neg.trim()]);
  const own = new Set(ends.filter((name) => name.startsWith(OWN_NODE) && name !== ground.trim()));
  return (text, isEnd = false) => {
    const name = (text.trim() === "0" ? ground : text).trim();
    const found = named(name);
    if (found.length > 1) return { reason: `“${name}” names ${found.length} nets: ${found.join(", ")}` };
    if (found[0] !== undefined) return found[0];
    if (own.has(name)) return name;
    const way = isEnd && `a node between the bench’s own elements begins with “${OWN_NODE}”`;
    return { reason: `No net named “${name}”${labelled("; ", pinNow(nets, name) ?? way)}` };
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
