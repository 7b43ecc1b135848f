// The way that power takes through a design: entry, protection, regulator, its coil, and the first of its loads.

import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { sortedNames } from "@gavrovesk/protocol/lists";
import { isInductor } from "./roles/parts.js";
import { isNamedInput, isSupply, type NetTopology, netsOf, partIs, pinsOfPart } from "./roles/topology.js";

const PIN_OUT = /^(?:VOUT|OUT|SW|LX|VO|PH)\d*$/i;
/** A way over more parts than this is not followed further. */
const LONGEST_WAY = 5;
const MOST_LOADS = 3;

/** A part that passes power on, and the net behind it. */
export interface Stretch {
  ref: string;
  net: string;
}

/** The nets that are reached from one over the stretches that begin on each, with the shortest way to every one of them. */
export function powerWays(start: string, onwards: (net: string) => readonly Stretch[]): Map<string, Stretch[]> {
  const ways = new Map<string, Stretch[]>([[start, []]]);
  // A map's iteration takes in what is added meanwhile, so this is the search's queue.
  for (const [net, way] of ways) {
    if (way.length >= LONGEST_WAY) continue;
    for (const next of onwards(net)) if (!ways.has(next.net)) ways.set(next.net, [...way, next]);
  }
  return ways;
}

/** The longest chain from a connector or battery through a regulator, the first of equal ones; empty without any. */
export function powerChain(t: NetTopology): string[] {
  const parts = sortedNames(t.parts.keys());
  const regulators = parts.filter((ref) => isRegulator(t, ref));
  const regulatorOn = new Map(
    regulators.toReversed().flatMap((ref) => inputsOf(t, ref).map((net) => [net, ref] as const)),
  );
  const isInLine = (ref: string) =>
    /^(?:F|D|FB|L|R|Q)\d/.test(ref) || (isIc(ref) && !regulators.includes(ref) && liveNets(t, ref).length <= 4);
  const inLine = new Set(parts.filter(isInLine));

  const onwards = (net: string) =>
    regulatorOn.has(net)
      ? []
      : refsOn(t, net, (ref) => inLine.has(ref)).flatMap((ref) => liveNets(t, ref).map((next) => ({ ref, net: next })));

  let best: string[] = [];
  for (const entry of parts.filter((ref) => /^(?:J|P|CN|BT)\d/.test(ref))) {
    for (const start of liveNets(t, entry).filter((net) => isSupply(t, net))) {
      for (const [net, way] of powerWays(start, onwards)) {
        const regulator = regulatorOn.get(net);
        if (regulator === undefined) continue;
        const chain = [entry, ...way.map(({ ref }) => ref), regulator, ...behind(t, regulator)];
        if (chain.length > best.length) best = chain;
      }
    }
  }
  return best;
}

/** The chain by twos, each part with one that it feeds. Its loads feed nothing, but for further regulators. */
export function powerFeeds(t: NetTopology): [from: string, to: string][] {
  const chain = powerChain(t);
  const regulator = chain.findIndex((ref) => isRegulator(t, ref));
  return chain.slice(1).flatMap((to, i): [string, string][] => {
    if (i < regulator) return [[chain[i]!, to]];
    return isRegulator(t, to) ? [[chain[regulator]!, to]] : [];
  });
}

const isRegulator = (t: NetTopology, ref: string): boolean =>
  (isIc(ref) || prefixOf(ref) === "PS") && inputsOf(t, ref).length > 0 && netsAt(t, ref, PIN_OUT).length > 0;

/** A regulator's coil, where it switches, and its loads. */
function behind(t: NetTopology, regulator: string): string[] {
  const loadsOn = (net: string) =>
    sortedNames(
      t.supplyPins
        .filter(({ ref, pin }) => isIc(ref) && ref !== regulator && t.pinsOf.get(ref)!.get(pin)!.net === net)
        .map(({ ref }) => ref),
    ).slice(0, MOST_LOADS);
  const outputs = netsAt(t, regulator, PIN_OUT);
  const direct = outputs.find((net) => t.rails.has(net));
  if (direct !== undefined) return loadsOn(direct);
  const [coil] = t.isGround(outputs[0]!) ? [] : refsOn(t, outputs[0]!, (ref) => partIs(t, ref, isInductor));
  const rail = coil && liveNets(t, coil).find((net) => t.rails.has(net));
  return coil && rail ? [coil, ...loadsOn(rail)] : [];
}

const liveNets = (t: NetTopology, ref: string) => [...new Set(netsOf(t, ref))].filter((net) => !t.isGround(net));

const inputsOf = (t: NetTopology, ref: string) =>
  pinsOfPart(t, ref).flatMap((pin) => (isNamedInput(t, pin) ? pin.net : []));

const netsAt = (t: NetTopology, ref: string, name: RegExp) =>
  pinsOfPart(t, ref).flatMap(({ fn, net }) => (name.test(fn) ? net : []));

const refsOn = (t: NetTopology, net: string, is: (ref: string) => boolean) =>
  sortedNames(t.on(net).flatMap(({ ref }) => (is(ref) ? ref : [])));
