// The loads that take much: what switches each of them or leads it out, and where its supply comes from.

import { isIc, mayConvert, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { greatest, groupBy, unique } from "@gavrovesk/protocol/lists";
import { MEASURED_CURRENT, takesSupply } from "./classify/names.js";
import type { ClassRow } from "./model.js";
import { drawnApart, type SchematicPlaces, symbolApart } from "./roles/drawn.js";
import { freewheelPin } from "./roles/hanging.js";
import { PITCH } from "./roles/owners.js";
import { farads, isCap, isCoil, isConnector, isReservoir } from "./roles/parts.js";
import type { PassiveRole } from "./roles/passives.js";
import {
  drawnDownAt,
  isControl,
  isSupply,
  isSwitchPin,
  type NetPin,
  type NetTopology,
  nearerFirst,
  netsOf,
  type PinRef,
  partIs,
  pinRef,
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

/**
 * Where a heavy load's current comes in from its rail: a chip's supply pin, an upper transistor's, or the end of the diode
 * by which it goes on once a lower transistor switches off.
 */
export interface LoadPin {
  pin: PinRef;
  rail: string;
  /** The transistors that switch it, where no chip does, the one first that draws it from the rail. */
  by?: string[];
}

type SwitchedLoad = Required<LoadPin>;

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
  return [...ofChips, ...bridgePins(t, rows), ...diodePins(t, rows)];
}

/** Whether a line is a supply. A half bridge's driver has the switch node at a VS, which elsewhere is one. */
const feedsChips = (t: NetTopology, line: string): boolean =>
  t.rails.has(line) &&
  !t.on(line).some(({ ref, fn }) => /^VS\d*$/i.test(fn) && pinsOfPart(t, ref).some((pin) => /^HO/i.test(pin.fn)));

/**
 * The same of bridges that are made of transistors: one pin for each rail, as a bridge's halves stand together. Unless
 * `unknown` says otherwise, a load must be known to take much: small ones are switched so, too.
 */
function bridgePins(t: NetTopology, rows: readonly Row[], unknown = 0): SwitchedLoad[] {
  const found = new Map<string, SwitchedLoad>();
  for (const { kind, nets, current } of rows) {
    if (kindOn(t, { kind, current }, "") !== "high-current" || (current ?? unknown) < MUCH) continue;
    for (const line of nets) {
      const ends = t.on(line).filter((pin) => prefixOf(pin.ref) === "Q" && !isControl(pin));
      const halves = unique(ends.map(({ ref }) => ref));
      // Two in a row only pass a supply on.
      if (feedsChips(t, line) || halves.length < 2 || !drawnDownAt(t, line)) continue;
      const upper = halves
        .flatMap((ref) => pinsOfPart(t, ref))
        .find(({ net }) => net !== line && t.rails.has(net) && !t.isGround(net));
      if (upper && !found.has(upper.net))
        found.set(upper.net, { pin: pinRef(upper), rail: upper.net, by: unique([upper.ref, ...halves]) });
    }
  }
  return [...found.values()];
}

/**
 * The same of loads that one transistor switches to ground: their current jumps between that and the diode beside it,
 * whose other end is on the rail.
 */
function diodePins(t: NetTopology, rows: readonly Row[], unknown = 0): SwitchedLoad[] {
  return rows.flatMap(({ kind, nets, current }) => {
    if (kindOn(t, { kind, current }, "") !== "high-current" || (current ?? unknown) < MUCH) return [];
    return nets.flatMap((line) => {
      const low = t.rails.has(line) ? undefined : drawnDownAt(t, line);
      const diodes = low ? t.on(line).filter(({ ref }) => freewheelPin(t, ref)) : [];
      return diodes.flatMap(({ ref }) => {
        const pin = pinsOfPart(t, ref).find(({ net }) => net !== line && isSupply(t, net));
        return pin ? { pin: pinRef(pin), rail: pin.net, by: [low!.ref] } : [];
      });
    });
  });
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
  const served = drawnAtLoads(t, rows, roles, places);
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
          lender: undefined,
          why: `for what ${load.by?.[0] ?? load.pin.ref} draws from ${load.rail}`,
        }
      : role;
  });
}

/**
 * The capacitors, small ones too, that are drawn beside a load's transistors or its diode, nearer than to all that the
 * rail feeds or comes from: what these switch should come from there. No chip is left with fewer than it has pins on the
 * rail, nor what makes the rail without a large one.
 */
function drawnAtLoads(
  t: NetTopology,
  rows: readonly Row[],
  roles: readonly PassiveRole[],
  places: SchematicPlaces,
): Map<string, LoadPin> {
  const served = new Map<string, LoadPin>();
  const loads = [...bridgePins(t, rows, MUCH), ...diodePins(t, rows, MUCH)];
  const away = (refs: readonly string[], cap: string) =>
    Math.min(...refs.flatMap((ref) => pinsOfPart(t, ref)).map((pin) => symbolApart(places, pin, cap)));
  const ownerOf = ({ anchor, beside }: PassiveRole) => anchor?.ref ?? beside;
  const isKept = (ref: string) => (farads(t.parts.get(ref)!.value) ?? 0) >= KEPT;
  for (const [rail, own] of groupBy(loads, (load) => load.rail)) {
    const isOne = ({ ref, net }: PassiveRole) =>
      net === rail && partIs(t, ref, isCap) && netsOf(t, ref).some(t.isGround);
    const caps = roles.filter(isOne);
    const others = unique(t.on(rail).map(({ ref }) => ref)).filter((ref) => mayConvert(ref) || partIs(t, ref, isCoil));
    const canSpare = (cap: PassiveRole) => {
      const owner = ownerOf(cap);
      if (owner === undefined) return true;
      const pins = t.on(rail).filter(({ ref }) => ref === owner);
      const isSource = !mayConvert(owner) || pins.some(({ node }) => node.type === "power_out");
      const left = caps.filter((each) => each !== cap && !served.has(each.ref) && ownerOf(each) === owner);
      if (isKept(cap.ref) && (isSource || !left.some(({ ref }) => isKept(ref)))) return false;
      return left.length >= pins.length;
    };
    for (const cap of caps) {
      const near = greatest(own, ({ pin, by }) => -away([pin.ref, ...by], cap.ref))!;
      const d = away([near.pin.ref, ...near.by], cap.ref);
      if (d <= PITCH && d < away(others, cap.ref) && canSpare(cap)) served.set(cap.ref, near);
    }
  }
  return served;
}
