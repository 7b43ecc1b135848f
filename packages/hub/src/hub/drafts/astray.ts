// Pins that others have taken off a net in the schematic since tracks to them were staged. The board follows the
// schematic later, and joined by those tracks they would then be shorts, of which no check tells before.

import { BoardFile } from "@gavrovesk/kicad/board";
import { copperGraph, copperItems, reach } from "@gavrovesk/kicad/route";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { groupBy } from "@gavrovesk/protocol/lists";
import { firstFew } from "@gavrovesk/protocol/text";
import { pinNets } from "../../design/schedit.js";
import type { Hub } from "../../hub.js";
import { inThread } from "../thread.js";
import { drawnAt } from "./effect.js";

/** A pin that was on a net, and what became of it. */
interface Astray {
  pin: string;
  net: string;
  now: string;
}

/** A line for the pins to which the tracks of a staged board lead and no longer should; none where KiCad can't tell. */
export async function ledAstray(
  hub: Hub,
  projectId: string,
  pcb: string,
  [base, head, version]: readonly [string, string, string],
): Promise<string[]> {
  const kicad = await hub.kicad();
  const design = (await hub.designOrNull(projectId))?.design;
  if (!kicad || !design?.sch) return [];
  const [before, after] = await Promise.all([base, version].map((at) => drawnAt(hub, projectId, kicad, design, at)));
  const pins = astrayPins(before!, after!);
  if (pins.length === 0) return [];
  const history = hub.history(projectId);
  const [was, staged] = await Promise.all([base, head].map((version) => history.read(version, pcb).then(String)));
  const led = await inThread(import.meta.url, amongTracks, [pcb, was!, staged!, pins]);
  const told = led.map(({ pin, net, now }) => `${pin} of ${net}, which is ${now} by now`);
  return told.length > 0 ? [`tracks lead to ${firstFew(told, 4, ", ")}`] : [];
}

/** Those that are not where most pins of their net are: it may only have got another name. */
function astrayPins(before: Netlist, after: Netlist): Astray[] {
  const nets = pinNets(after);
  return before.nets.flatMap(({ name: net, nodes }) => {
    const byNet = [...groupBy(nodes, ({ ref, pin }) => nets.get(`${ref}.${pin}`))];
    const [, ...others] = byNet.sort(([, one], [, other]) => other.length - one.length);
    return others.flatMap(([on, nodes]) => {
      const now = on === undefined ? "gone" : on.startsWith("unconnected-") ? "unconnected" : `on ${on}`;
      return nodes.map(({ ref, pin }) => ({ pin: `${ref}.${pin}`, net, now }));
    });
  });
}

/** Those pins that new copper of their former nets reaches. Threads call it. */
export function amongTracks(file: string, before: string, after: string, pins: readonly Astray[]): Astray[] {
  const board = new BoardFile(file, after);
  const known = new Set(copperItems(new BoardFile(file, before)).map(({ uuid }) => uuid));
  const added = copperItems(board).filter(({ uuid }) => !known.has(uuid));
  const drawn = new Set(added.map(({ uuid }) => uuid));
  const nets = new Set(added.flatMap(({ net }) => net ?? []));
  const graph = copperGraph(board, nets);
  return pins.filter(({ pin, net }) => nets.has(net) && [...reach(graph, pin)].some((uuid) => drawn.has(uuid)));
}
