// The way that power takes through a design: entry, protection, regulator, its coil, and the first of its loads.

import { sortedNames } from "@gavrovesk/protocol/lists";
import { isSupply, type NetTopology, netsOf, pinsOfPart } from "./roles/topology.js";

const PIN_IN = /^(?:VIN|IN|PVIN|VCC_IN|VBAT_IN)\d*$/i;
const PIN_OUT = /^(?:VOUT|OUT|SW|LX|VO|PH)\d*$/i;
/** A path of more parts than this is not followed further. */
const LONGEST_PATH = 5;
const MOST_LOADS = 3;

/** The longest chain from a connector or battery through a regulator, the first of equal ones; empty without any. */
export function powerChain(t: NetTopology): string[] {
  const parts = sortedNames(t.parts.keys());
  const regulators = parts.filter(
    (ref) => /^(?:U|IC|PS)\d/.test(ref) && netsAt(t, ref, PIN_IN).length > 0 && netsAt(t, ref, PIN_OUT).length > 0,
  );
  const inputs = regulators.map((ref) => ({ ref, nets: netsAt(t, ref, PIN_IN) }));
  const isInLine = (ref: string) =>
    /^(?:F|D|FB|L|R|Q)\d/.test(ref) || (/^U\d/.test(ref) && !regulators.includes(ref) && liveNets(t, ref).length <= 4);
  const inLine = new Set(parts.filter(isInLine));

  let best: string[] = [];
  for (const entry of parts.filter((ref) => /^(?:J|P|CN|BT)\d/.test(ref))) {
    for (const start of liveNets(t, entry).filter((net) => isSupply(t, net))) {
      // A map's iteration takes in what is added meanwhile, so this is the search's queue.
      const paths = new Map([[start, [entry]]]);
      for (const [net, path] of paths) {
        const regulator = inputs.find(({ ref, nets }) => nets.includes(net) && !path.includes(ref));
        if (regulator) {
          const chain = [...path, regulator.ref, ...behind(t, regulator.ref)];
          if (chain.length > best.length) best = chain;
        } else if (path.length <= LONGEST_PATH) {
          for (const ref of refsOn(t, net, (ref) => inLine.has(ref) && !path.includes(ref)))
            for (const next of liveNets(t, ref)) if (!paths.has(next)) paths.set(next, [...path, ref]);
        }
      }
    }
  }
  return best;
}

/** A regulator's coil, where it switches, and its loads. */
function behind(t: NetTopology, regulator: string): string[] {
  const loadsOn = (net: string) =>
    sortedNames(
      t.supplyPins
        .filter(({ ref, pin }) => ref !== regulator && t.pinsOf.get(ref)!.get(pin)!.net === net)
        .map(({ ref }) => ref),
    ).slice(0, MOST_LOADS);
  const outputs = netsAt(t, regulator, PIN_OUT);
  const direct = outputs.find((net) => t.rails.has(net));
  if (direct !== undefined) return loadsOn(direct);
  const [coil] = t.isGround(outputs[0]!) ? [] : refsOn(t, outputs[0]!, (ref) => /^(?:L|FB)\d/.test(ref));
  const rail = coil && liveNets(t, coil).find((net) => t.rails.has(net));
  return coil && rail ? [coil, ...loadsOn(rail)] : [];
}

const liveNets = (t: NetTopology, ref: string) => [...new Set(netsOf(t, ref))].filter((net) => !t.isGround(net));

const netsAt = (t: NetTopology, ref: string, name: RegExp) =>
  pinsOfPart(t, ref).flatMap(({ fn, net }) => (name.test(fn) ? net : []));

const refsOn = (t: NetTopology, net: string, is: (ref: string) => boolean) =>
  sortedNames(t.on(net).flatMap(({ ref }) => (is(ref) ? ref : [])));
