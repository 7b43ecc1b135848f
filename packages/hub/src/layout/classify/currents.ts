// The currents that the Brief gives for rails: on the edges of its power tree, and as the outputs of its functions.

import type { Brief } from "@gavrovesk/protocol/brief/document";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import type { Netlist, NetlistNet, NetlistNode } from "@gavrovesk/protocol/kicad/reports";
import { greatest, groupBy, sum } from "@gavrovesk/protocol/lists";
import { round6 } from "@gavrovesk/protocol/rounding";
import { CONVERTER_INPUT, fnMatches, ownName, railKey, SWITCH_PIN } from "./names.js";

export interface RailCurrent {
  amps: number;
  /** Where the Brief says so. */
  from: string;
}

/** A Mermaid edge as far as its label, such as buck -->|"5V · 1.2 A"| or a[Input] -->|12 V, up to 100 mA|. */
const EDGE = /([^|\n;]*)\|([^|\n]+)\|/g;
const CURRENT = /(?<![\w.]|\d,)(\d+(?:[.,]\d+)?|\.\d+)\s*(mA|A)\b/;
const AMOUNT = /\s(?:up to|at most|max\.?|about|at)\s*$/i;
const OUTPUT_PIN = /^(?:V?OUT\d*|VO)$/i;

/** The largest current of each rail, by `railKey`. What leaves one node by several edges is all drawn there. */
export function briefCurrents(
  brief: Pick<Brief, "diagrams" | "functions"> | null,
  netlist: Netlist,
): Map<string, RailCurrent> {
  const currents = new Map<string, RailCurrent>();
  const keep = (rail: string, amps: number, from: string) => {
    if (amps > (currents.get(railKey(rail))?.amps ?? 0)) currents.set(railKey(rail), { amps, from });
  };

  for (const { id, mermaid } of brief?.diagrams ?? []) {
    const drawn = powerEdges(mermaid);
    for (const own of groupBy(drawn, ({ rail, from }) => `${from} ${railKey(rail)}`).values()) {
      const amps = round6(sum(own.map((edge) => edge.amps)));
      keep(own[0]!.rail, amps, `Brief ${id}: ${own[0]!.rail} · ${own.map(({ text }) => text).join(" + ")}`);
    }
  }
  for (const { id, needs, refs } of brief?.functions ?? []) {
    const need = needs.find(({ param, unit }) => /^I_?out$/i.test(param) && (unit === "A" || unit === "mA"));
    const value = need?.max ?? need?.min;
    if (!need?.unit || typeof value !== "number") continue;
    const own = netlist.nets.map((net) => ({ net, pins: net.nodes.filter((node) => refs.includes(node.ref)) }));
    const switched = own.flatMap(({ net, pins }) => (pins.some(isSwitch) ? net : []));
    const behind = steppedDown(switched, netlist);
    // What a switching converter puts out by a pin of its own is the supply of its own circuits.
    const isOutput = (pin: NetlistNode) =>
      fnMatches(pin, OUTPUT_PIN) || (behind.length === 0 && pin.type === "power_out");
    const outputs = own.flatMap(({ net, pins }) => (pins.some(isOutput) ? net : []));
    for (const { name } of new Set([...outputs, ...behind, ...(behind.length > 0 ? switched : [])]))
      keep(ownName(name), inAmps(value, need.unit), `Brief ${id}: Iout ${value} ${need.unit}`);
  }
  // A power tree names the rail, whose current all comes through the coil before it.
  for (const net of netlist.nets.filter(({ nodes }) => nodes.some(isSwitch))) {
    const rails = steppedDown([net], netlist).map(({ name }) => name);
    const most = currentOfNets(rails, currents);
    if (most) keep(ownName(net.name), most.amps, most.from);
  }
  return currents;
}

/** What parts take of rails at most, in A, where an edge of the power tree leads to them or to their function. */
export type PartLoads = ReadonlyMap<string, number>;

export const loadOf = (loads: PartLoads, ref: string, net: string): number | undefined =>
  loads.get(`${ref} ${railKey(ownName(net))}`);

export function briefLoads(brief: Pick<Brief, "diagrams" | "functions"> | null): PartLoads {
  const refsOf = new Map(brief?.functions.map(({ id, refs }) => [id, refs]));
  const loads = new Map<string, number>();
  for (const { mermaid } of brief?.diagrams ?? []) {
    const edges = powerEdges(mermaid).filter(({ to }) => to !== undefined);
    for (const own of groupBy(edges, ({ rail, to }) => `${to} ${railKey(rail)}`).values()) {
      const { to, rail } = own[0]!;
      const amps = round6(sum(own.map((edge) => edge.amps)));
      for (const ref of refsOf.get(to!) ?? [to!]) {
        const key = `${ref} ${railKey(rail)}`;
        loads.set(key, Math.max(amps, loads.get(key) ?? 0));
      }
    }
  }
  return loads;
}

/** The edges of a diagram that tell a rail's current, with the ids of the nodes at their ends. */
const powerEdges = (mermaid: string) =>
  [...mermaid.matchAll(EDGE)].flatMap((edge) => {
    const [all, before = "", label = ""] = edge;
    const found = CURRENT.exec(label);
    if (!found) return [];
    const [, written, unit] = found;
    // "1,200 mA" has thousands, and "0,5 A" a decimal comma.
    const value = Number(written!.replace(",", unit === "mA" && /,\d{3}$/.test(written!) ? "" : "."));
    const named = label.slice(0, found.index).replace(AMOUNT, "").replaceAll('"', "");
    const rail = named.split(/[·,;(]/)[0]!.trim();
    const from = /\w+/.exec(before)?.[0];
    const to = /^\s*(\w+)/.exec(mermaid.slice(edge.index + all.length))?.[1];
    return rail ? { rail, from, to, amps: inAmps(value, unit!), text: `${value} ${unit}` } : [];
  });

const inAmps = (value: number, unit: string): number => (unit === "mA" ? value / 1000 : value);

/** The greatest of the nets' own; undefined where none is known. */
export const currentOfNets = (
  nets: readonly string[],
  currents: ReadonlyMap<string, RailCurrent>,
): RailCurrent | undefined =>
  greatest(
    nets.flatMap((net) => currents.get(railKey(ownName(net))) ?? []),
    ({ amps }) => amps,
  );

const isSwitch = (pin: NetlistNode): boolean => fnMatches(pin, SWITCH_PIN);

/** What converters put out behind the coils at their switch nodes; nothing where one of them steps up or inverts. */
function steppedDown(switched: readonly NetlistNet[], netlist: Netlist): NetlistNet[] {
  const coupled = switched.length > 0 ? behindCoils(switched, netlist) : [];
  const switching = new Set(switched.flatMap(({ nodes }) => nodes.flatMap((pin) => (isSwitch(pin) ? pin.ref : []))));
  // A step-up converter's coil leads to what feeds it, and carries more than it puts out; an inverting one's to ground.
  const isFed = ({ name, nodes }: NetlistNet) =>
    isGround(name) || nodes.some((pin) => switching.has(pin.ref) && fnMatches(pin, CONVERTER_INPUT));
  return coupled.some(isFed) ? [] : coupled;
}

const COIL = /^L\d/;

function behindCoils(switched: readonly NetlistNet[], { nets }: Netlist): NetlistNet[] {
  const coils = new Set(switched.flatMap(({ nodes }) => nodes.flatMap(({ ref }) => (COIL.test(ref) ? ref : []))));
  return nets.filter((net) => !switched.includes(net) && net.nodes.some(({ ref }) => coils.has(ref)));
}
