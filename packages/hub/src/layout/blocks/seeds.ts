// Deals the wired parts out to blocks. A sub-sheet is one as it stands; the root sheet's parts gather round the Brief's
// functions, the ICs and the connectors.

import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { greatest, groupBy, sortedNames, unique } from "@gavrovesk/protocol/lists";
import { takesSupply } from "../classify/names.js";
import { powerChain } from "../powerchain.js";
import { coilPin, freewheelPin, hangingGroups } from "../roles/hanging.js";
import { isCard, isCoil, isFuse, isHighOhmic, isMainsConverter, isRes, isShunt, isSounder } from "../roles/parts.js";
import { isControl, isSupply, isSwitchPin, partIs, pinsOfPart } from "../roles/topology.js";
import { type NetPin, type NetTopology, netsOf } from "../roles.js";
import { blockSlug, freeSlug, sheetLabel } from "./names.js";
import { WIDE, type Wiring } from "./wiring.js";

/** What a part shares by its lines comes before all that it shares by its supply. */
const LINES = 1000;

export interface Seed {
  id: string;
  name: string;
  /** The path of the sheet that it is. */
  sheet: string | null;
  /** The id of its function in the Brief. */
  fn: string | null;
  refs: string[];
  why: string;
}

/**
 * The IC that makes a rail, by itself or through its coil or diode, else one that makes another rail of it: it is not
 * stable without its large capacitors.
 */
export function regulatorOn(t: NetTopology, rail: string): string | undefined {
  const supplies = ({ ref, node }: NetPin) =>
    (isIc(ref) || partIs(t, ref, isMainsConverter)) && node.type === "power_out";
  const feedsOthers = ({ ref }: NetPin) =>
    pinsOfPart(t, ref).some((pin) => supplies(pin) && t.on(pin.net).some((on) => on.ref !== ref && isIc(on.ref)));
  const pins = t.on(rail);
  const switching = pins
    .filter(({ ref }) => prefixOf(ref) === "D" || partIs(t, ref, isCoil))
    .flatMap(({ ref }) => netsOf(t, ref).flatMap(t.on))
    .find((pin) => pin.net !== rail && isSwitchPin(t, pin));
  return (pins.find(supplies) ?? switching ?? pins.find((pin) => takesSupply(pin.node) && feedsOthers(pin)))?.ref;
}

/** The pin by which a converter switches a coil: an LED's stands there, though its other end leads to the terminal. */
const switchedAt = (t: NetTopology, ref: string): NetPin | undefined =>
  partIs(t, ref, isCoil)
    ? netsOf(t, ref)
        .flatMap(t.on)
        .find((pin) => isSwitchPin(t, pin))
    : undefined;

/**
 * Deals out the parts of `wiring`, the unfitted ones too.
 * @param fitted those that make the rails
 */
export function seedsOf(wiring: Wiring, fitted: NetTopology): Seed[] {
  const { t, wired, roles, decoupling = [], brief, pinCount } = wiring;
  const bySheet = groupBy(wired, (ref) => t.parts.get(ref)!.sheetName || "/");
  const root = new Set(bySheet.get("/"));
  const free = new Set(root);
  const seeds: Seed[] = [];
  const seedOf = new Map<string, Seed>();
  const ids = new Set<string>();
  const join = (ref: string, seed: Seed | undefined) => {
    if (!seed) return;
    free.delete(ref);
    seedOf.set(ref, seed);
    seed.refs.push(ref);
  };
  const sow = (refs: readonly string[], id: string, name: string, why: string, from: Partial<Seed> = {}) => {
    if (refs.length === 0) return;
    const seed: Seed = { id: freeSlug(id, ids), name, sheet: null, fn: null, refs: [], why, ...from };
    seeds.push(seed);
    for (const ref of refs) join(ref, seed);
  };
  const nameOf = (ref: string) => `${ref} ${t.parts.get(ref)!.value}`.trim();
  const sowPart = (ref: string, why: string) => sow([ref], ref, nameOf(ref), why);

  for (const sheet of sortedNames(bySheet.keys()).filter((path) => path !== "/")) {
    const refs = bySheet.get(sheet)!;
    const label = sheetLabel(sheet);
    const file = t.parts.get(refs[0]!)!.sheetFile;
    sow(refs, label, label, `sheet ${label}${file ? ` (${file})` : ""}`, { sheet });
  }
  for (const { id, name, refs } of brief?.functions ?? []) {
    const own = heldTogether(wiring, id, sortedNames(refs.filter((ref) => free.has(ref))));
    sow(own, id, name, `Brief function ${id}`, { fn: id });
  }
  // What two chips share, of which one is fitted, goes to that.
  const rank = (ref: string) => (fitted.parts.has(ref) ? pinCount(ref) : 0);
  for (const ref of [...free].filter(wiring.isKeyChip).sort((a, b) => rank(b) - rank(a)))
    sowPart(ref, `${ref} and the parts that serve it`);
  // What drives a buzzer stands at it, and only one line leads there from the chip.
  for (const { refs } of hangingGroups(t)) {
    const own = refs.filter((ref) => free.has(ref));
    const sounder = own.find((ref) => isSounder(t.parts.get(ref)!));
    if (sounder && own.length > 1) sow(own, sounder, nameOf(sounder), `${sounder} and what drives it`);
  }
  for (const { ref, anchor } of roles) if (anchor && free.has(ref)) join(ref, seedOf.get(anchor.ref));
  for (const { pin, caps } of decoupling) for (const cap of caps) if (free.has(cap)) join(cap, seedOf.get(pin.ref));
  const serving = [
    ...decoupling.flatMap(({ pin, caps }) => caps.map((ref) => ({ ref, anchor: pin }))),
    ...[...root].map((ref) => ({ ref, anchor: coilPin(t, ref) ?? switchedAt(t, ref) })),
    ...roles,
  ];
  const served = new Map(serving.flatMap(({ ref, anchor }) => (anchor ? [[ref, anchor.ref] as const] : [])));
  const isAtCard = (ref: string) => partIs(t, served.get(ref) ?? "", isCard);
  // What the plan gives to a connector or a transistor waits for that, as do a card's capacitor and one that is for what
  // transistors switch.
  const isAtBridge = (ref: string) => {
    const at = served.get(ref) ?? "";
    return prefixOf(at) === "Q" || freewheelPin(t, at) !== undefined;
  };
  for (const { ref, role, net, planned } of roles)
    if (!planned && !isAtCard(ref) && !isAtBridge(ref) && net !== null && free.has(ref))
      if (["bulk", "decoupling"].includes(role) || (role === "filter" && isSupply(t, net)))
        // What feeds no chip but a relay has a capacitor, too.
        join(ref, seedOf.get(regulatorOn(fitted, net) ?? ""));
  for (const ref of [...free].filter(wiring.isConnector)) sowPart(ref, `${ref} and the parts at it`);
  // A transistor belongs to the terminal whose load it switches, not to the IC that measures the current.
  const isFixed = (net: string) => t.isGround(net) || t.rails.has(net);
  const terminalsOn = (nets: readonly string[]) =>
    unique(nets.flatMap(wiring.partsOn)).filter((other) => root.has(other) && wiring.isConnector(other));
  for (const ref of [...free].filter((each) => prefixOf(each) === "Q")) {
    const switched = pinsOfPart(t, ref).flatMap((pin) => (isControl(pin) || isFixed(pin.net) ? [] : pin.net));
    // A half-bridge's two stand together, at what drives them.
    const isHalf = (pin: NetPin) => pin.ref !== ref && prefixOf(pin.ref) === "Q" && !isControl(pin);
    if (switched.flatMap(t.on).some(isHalf)) continue;
    // A lamp's current is often limited on the way. A chip that has two of its pins sets the current itself.
    const limits = unique(switched.length === 1 ? wiring.partsOn(switched[0]!) : []).filter((other) =>
      partIs(t, other, (part) => isRes(part) && !isShunt(part)),
    );
    const behind = limits.flatMap((limit) => netsOf(t, limit)).filter((net) => !isFixed(net));
    const ends = [switched, behind].map(terminalsOn).find((found) => found.length > 0) ?? [];
    if (ends.length === 1) join(ref, seedOf.get(ends[0]!));
  }

  const besides = (ref: string, isOne: (net: string) => boolean = () => true) =>
    netsOf(t, ref)
      .filter((net) => !t.isGround(net) && isOne(net) && wiring.partsOn(net).length <= WIDE)
      .flatMap(wiring.partsOn)
      .filter((other) => root.has(other));
  const mostSharedWith = (ref: string) => {
    const onLines = besides(ref, (net) => !isSupply(t, net));
    // What only measures a supply draws nothing to itself that this passes.
    const measures = (other: string) => !onLines.includes(other) && partIs(t, other, isHighOhmic);
    const neighbours = besides(ref).filter((other) => seedOf.has(other) && !measures(other));
    const met = seeds.filter((seed) => neighbours.some((other) => seedOf.get(other) === seed));
    return greatest(met, (seed) => {
      const shared = (others: readonly string[]) => {
        const own = others.filter((other) => seedOf.get(other) === seed);
        // A chip on the line counts for more than a resistor there that leads to another.
        return own.length + (own.some((other) => isIc(other) || partIs(t, other, isCard)) ? 0.5 : 0);
      };
      // By its supply alone a relay would go to the converter that takes the same.
      return LINES * shared(onLines) + shared(neighbours);
    });
  };
  // A part goes where the one that it serves goes, and that may be known only after a few rounds.
  const waits = (ref: string) => free.has(served.get(ref) ?? "");
  const gather = (patient: boolean) => {
    for (let before = Number.POSITIVE_INFINITY; free.size < before; ) {
      before = free.size;
      for (const ref of free)
        if (!patient || !waits(ref)) join(ref, seedOf.get(served.get(ref) ?? "") ?? mostSharedWith(ref));
    }
  };
  gather(true);
  /** Whether it hangs on a block, too, by parts that are in none yet: a lamp does on the chip that switches it. */
  const leadsOn = (ref: string, seen = new Set<string>()): boolean =>
    seedOf.has(ref) || (!seen.has(ref) && besides(ref).some((other) => leadsOn(other, seen.add(ref))));
  // What hangs on a rail alone, as a clamp or a lamp does, stands where that comes in.
  const chain = powerChain(fitted);
  const joinSources = (patient: boolean) => {
    for (const ref of free) {
      if ((patient && waits(ref)) || leadsOn(ref)) continue;
      const rails = netsOf(t, ref).filter((net) => isSupply(t, net) && !t.isGround(net));
      const sources = rails.flatMap((rail) => {
        const on = t.on(rail).flatMap((pin) => (pin.ref === ref ? [] : pin.ref));
        const source = chain.find((each) => on.includes(each)) ?? on.find((each) => isFuse(t.parts.get(each)!));
        return seedOf.get(source ?? regulatorOn(fitted, rail) ?? "") ?? [];
      });
      join(ref, sources[0]);
    }
  };
  joinSources(true);
  for (const patient of [true, false]) gather(patient);
  // A fuse before a supply of its own may have found its block only now. A lamp hangs on its rail by its resistor.
  for (const patient of [true, false]) joinSources(patient);
  gather(false);
  sow([...free], "other", "other", "root-sheet parts that share no net with a block");
  return seeds.map((seed) => ({ ...seed, refs: sortedNames(seed.refs) }));
}

/**
 * Those of a function's parts that make its block. What the plan's regions hold apart, as blocks of their own, stays
 * so: the Brief often names the parts only once the floorplan stands.
 */
function heldTogether(wiring: Wiring, fn: string, refs: readonly string[]) {
  const { regions = [], isKeyChip, isConnector } = wiring;
  const regionOf = (id: string) => regions.find(({ blocks }) => blocks.includes(blockSlug(id)));
  const region = regionOf(fn);
  if (region) return refs.filter((ref) => (regionOf(ref) ?? region) === region);
  if (!isOneCircuit(wiring, refs)) return [];
  const holding = unique(refs.filter((ref) => isKeyChip(ref) || isConnector(ref) || regionOf(ref)).map(regionOf));
  return holding.length > 1 ? [] : refs;
}

/**
 * Whether a function's parts are more than what serves others. Most functions are one chosen part, and name each place
 * where it is used: eight transistors belong to the eight terminals whose loads they switch.
 */
function isOneCircuit({ t, isKeyChip, isConnector, partsOn }: Wiring, refs: readonly string[]): boolean {
  const isKey = (ref: string) => isKeyChip(ref) || isConnector(ref);
  if (refs.length < 2) return refs.some(isKey);
  if (unique(refs.map((ref) => t.parts.get(ref)!.lib)).length === 1) return false;
  if (refs.some(isKey)) return true;
  const left = new Set(refs);
  const follow = (ref: string) => {
    left.delete(ref);
    const lines = netsOf(t, ref).filter((net) => !t.isGround(net) && !isSupply(t, net));
    for (const other of lines.flatMap(partsOn)) if (left.has(other)) follow(other);
  };
  follow(refs[0]!);
  return left.size === 0;
}
