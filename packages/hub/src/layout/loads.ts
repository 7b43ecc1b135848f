// The loads that take much: what switches each of them or leads it out, and where its supply comes from.

import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { unique } from "@gavrovesk/protocol/lists";
import { MEASURED_CURRENT, takesSupply } from "./classify/names.js";
import type { ClassRow } from "./model.js";
import { drawnApart, type SchematicPlaces } from "./roles/drawn.js";
import { farads, isCap, isConnector, isReservoir } from "./roles/parts.js";
import type { PassiveRole } from "./roles/passives.js";
import {
  drawnDownAt,
  isControl,
  isSwitchPin,
  type NetPin,
  type NetTopology,
  nearerFirst,
  netsOf,
  type PinRef,
  partIs,
  pinsOfPart,
} from "./roles/topology.js";

type Row = Pick<ClassRow, "kind" | "nets" | "current">;

export interface HeavyLoad {
  /** The net between the load and what switches it. */
  line: string;
  /** A part that the load's current passes. */
  ref: string;
  rail: string;
  /** The part in the supply's way that feeds that rail. */
  from: string;
  /** Its share of what the rail carries. */
  share: number;
}

/** A supply pin of a chip, or an upper transistor's, by which a heavy load's current comes in. */
export interface LoadPin {
  pin: PinRef;
  rail: string;
}

/** Where a driver's logic is supplied beside what it switches. */
const LOGIC = /^(?:V(?:CC|DD)?_?IO|IO_?V(?:CC|DD)|VLOGIC)\d*$/i;

/** So many amperes need a wide track, which should be short. */
const MUCH = 1;

/**
 * A class's kind for one of its nets. Power that feeds no chip is a load's line: it carries
 * much, unless it is known not to.
 */
export const kindOn = (t: NetTopology, { kind, current }: Omit<Row, "nets">, net: string): ClassKind =>
  kind === "power" && !t.rails.has(net) && (current ?? MUCH) >= MUCH ? "high-current" : kind;

/**
 * `chain` has the parts that the design's supply passes (`powerChain`). A rail that is not
 * known to carry much feeds none.
 */
export function heavyLoads(t: NetTopology, rows: readonly Row[], chain: readonly string[]): HeavyLoad[] {
  const heavyRails = rows.flatMap(({ nets, current }) =>
    nets.flatMap((rail) => (t.rails.has(rail) && (current ?? 0) >= MUCH ? { rail, amps: current! } : [])),
  );
  const passes = (ref: string) =>
    !chain.includes(ref) && (isIc(ref) || prefixOf(ref) === "Q" || partIs(t, ref, isConnector));
  const partsOn = (line: string) => unique(t.on(line).map(({ ref }) => ref)).filter(passes);
  return rows.flatMap((row) =>
    row.nets
      .filter((net) => !t.rails.has(net) && kindOn(t, row, net) === "high-current")
      .flatMap((line) =>
        partsOn(line).flatMap((ref) =>
          heavyRails.flatMap(({ rail, amps }) => {
            const from = netsOf(t, ref).includes(rail) && chain.find((each) => netsOf(t, each).includes(rail));
            return from ? { line, ref, rail, from, share: Math.min(1, (row.current ?? MUCH) / amps) } : [];
          }),
        ),
      ),
  );
}

/**
 * Where the chips that switch heavy loads, as a motor's driver does, take the current for these: one pin
 * for each chip and rail. A load whose current is not known takes much. A converter's input is no such pin:
 * it has capacitors of its own.
 */
export function loadPins(t: NetTopology, rows: readonly Row[]): LoadPin[] {
  const lines = new Set(
    rows.flatMap(({ kind, nets, current }) =>
      kind === "high-current" && (current ?? MUCH) >= MUCH ? nets.filter((net) => !t.rails.has(net)) : [],
    ),
  );
  // What a Hall sensor measures has come past its supply.
  const drives = ({ net, fn, node }: NetPin) =>
    lines.has(net) && node.type !== "input" && !takesSupply(node) && !MEASURED_CURRENT.test(fn);
  const known = new Set<string>();
  const ofChips = t.supplyPins.flatMap((pin) => {
    const pins = pinsOfPart(t, pin.ref);
    const { net: rail, node } = t.pinsOf.get(pin.ref)!.get(pin.pin)!;
    if (!takesSupply(node) || LOGIC.test(pin.fn) || !pins.some(drives) || pins.some((own) => isSwitchPin(t, own)))
      return [];
    // What a chip makes for itself, only a capacitor is on.
    if (t.on(rail).every(({ ref }) => ref === pin.ref || partIs(t, ref, isCap))) return [];
    const key = `${pin.ref} ${rail}`;
    if (known.has(key)) return [];
    known.add(key);
    return { pin, rail };
  });
  return [...ofChips, ...bridgePins(t, rows)];
}

/** Whether a line is a supply. A half bridge's driver has the switch node at a VS, which elsewhere is one. */
const feedsChips = (t: NetTopology, line: string): boolean =>
  t.rails.has(line) &&
  !t.on(line).some(({ ref, fn }) => /^VS\d*$/i.test(fn) && pinsOfPart(t, ref).some((pin) => /^HO/i.test(pin.fn)));

/** The same of bridges that are made of transistors: one pin for each rail, as a bridge's halves stand together. */
function bridgePins(t: NetTopology, rows: readonly Row[]): LoadPin[] {
  const found = new Map<string, LoadPin>();
  for (const { kind, nets, current } of rows) {
    if (kindOn(t, { kind, current }, "") !== "high-current" || (current ?? 0) < MUCH) continue;
    for (const line of nets) {
      const ends = t.on(line).filter((pin) => prefixOf(pin.ref) === "Q" && !isControl(pin));
      const halves = unique(ends.map(({ ref }) => ref));
      // Two in a row only pass a supply on.
      if (feedsChips(t, line) || halves.length < 2 || !drawnDownAt(t, line)) continue;
      const upper = halves
        .flatMap((ref) => pinsOfPart(t, ref))
        .find(({ net }) => net !== line && t.rails.has(net) && !t.isGround(net));
      if (upper && !found.has(upper.net))
        found.set(upper.net, { pin: { ref: upper.ref, pin: upper.node.pin, fn: upper.fn }, rail: upper.net });
    }
  }
  return [...found.values()];
}

/** What a chip keeps at its supply pin when a large capacitor there turns out to be for a load, in F. */
const KEPT = 1e-6 - 1e-12;

/**
 * The roles with a rail's large capacitors at the chips that draw most from it: drawn beside a converter that
 * takes a tenth as much, one serves the motor's driver all the same. What makes the rail keeps its own, and so
 * does a chip that has no other.
 */
export function servingLoads(
  t: NetTopology,
  rows: readonly Row[],
  roles: readonly PassiveRole[],
  places: SchematicPlaces,
): PassiveRole[] {
  const pins = loadPins(t, rows);
  const served = new Map<string, LoadPin>();
  const isLoads = ({ ref, anchor }: PassiveRole) => served.has(ref) || pins.some(({ pin }) => pin.ref === anchor?.ref);
  const capsOn = (rail: string) => roles.filter(({ ref, net }) => net === rail && partIs(t, ref, isCap));
  const canSpare = (role: PassiveRole) => {
    const { ref, anchor, net } = role;
    if (!anchor) return true;
    const takes = t.supplyPins.some((pin) => pin.ref === anchor.ref && pin.pin === anchor.pin);
    const isMade = t.pinsOf.get(anchor.ref)?.get(anchor.pin)?.node.type === "power_out";
    const left = capsOn(net!).filter(
      (each) => each.ref !== ref && each.anchor?.ref === anchor.ref && !served.has(each.ref),
    );
    return takes && !isMade && left.some((each) => (farads(t.parts.get(each.ref)!.value) ?? 0) >= KEPT);
  };
  for (const load of pins) {
    const large = capsOn(load.rail).filter(({ ref }) => partIs(t, ref, isReservoir));
    if (large.some(({ anchor }) => anchor?.ref === load.pin.ref)) continue;
    const [nearest] = large
      .filter((role) => !isLoads(role) && canSpare(role))
      .sort((a, b) => nearerFirst(drawnApart(places, load.pin, a.ref), drawnApart(places, load.pin, b.ref)));
    if (nearest) served.set(nearest.ref, load);
  }
  return roles.map((role) => {
    const load = served.get(role.ref);
    return load
      ? {
          ...role,
          role: "bulk",
          anchor: load.pin,
          beside: undefined,
          why: `for what ${load.pin.ref} draws from ${load.rail}`,
        }
      : role;
  });
}
