// Which capacitor decouples which supply pin.

import { lazily } from "@gavrovesk/kicad/util";
import { groupBy, sortedNames } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { drawnApart, placedApart, type SchematicPlaces, servedBy } from "./drawn.js";
import { GIVEN } from "./owners.js";
import type { PassiveRole } from "./passives.js";
import { type NetTopology, nearerFirst, nowhere, type PinGap, type PinRef } from "./topology.js";

export interface DecouplingAssignment {
  pin: PinRef;
  net: string;
  caps: string[];
}

/** One entry for each supply pin of a net that has decoupling capacitors. One capacitor may serve several pins. */
export function assignDecoupling(
  t: NetTopology,
  roles: readonly PassiveRole[],
  places: SchematicPlaces,
  gap: PinGap = nowhere,
): DecouplingAssignment[] {
  const capsByNet = groupBy(
    roles.filter(({ role }) => role === "decoupling"),
    ({ net }) => net,
  );
  const pinsByNet = groupBy(t.supplyPins, ({ ref, pin }) => t.pinsOf.get(ref)!.get(pin)!.net);

  const onSheet = (pin: PinRef, cap: string) => drawnApart(places, pin, cap);
  const onBoard = (pin: PinRef, cap: string) => placedApart(t, gap, pin, cap);

  return sortedNames(pinsByNet.keys()).flatMap((net) => {
    const pins = pinsByNet.get(net)!;
    const fitting = capsByNet.get(net) ?? [];
    const free = fitting.filter(({ anchor }) => !anchor);
    const isAt = (pin: PinRef) => (cap: PassiveRole) => cap.anchor?.ref === pin.ref && cap.anchor.pin === pin.pin;
    const caps = sortedNames((free.length > 0 ? free : fitting).map(({ ref }) => ref));
    if (caps.length === 0) return [];
    const besideOf = new Map(fitting.map(({ ref, beside }) => [ref, beside]));
    const owned = groupBy(caps, (cap) => besideOf.get(cap) ?? servedBy(t, places, gap, pins, cap)?.ref);
    const given = new Set<string>();
    const assigned = pins.map((pin) => {
      // A pin with a capacitor of its own takes nobody else's.
      const settled = free.length > 0 || t.ownRails.has(net) ? fitting.filter(isAt(pin)).map(({ ref }) => ref) : [];
      if (settled.length > 0) return { pin, net, caps: settled };
      const ranked = (owned.get(pin.ref) ?? [])
        // Where the copper is counts only between capacitors that are drawn equally near.
        .map((cap) => lazily({ cap: () => cap, drawn: () => onSheet(pin, cap), placed: () => onBoard(pin, cap) }))
        .sort((a, b) => nearerFirst(a.drawn, b.drawn) || nearerFirst(a.placed, b.placed) || naturalOrder(a.cap, b.cap));
      const best = ranked.find(({ cap }) => !given.has(cap)) ?? ranked[0];
      if (best) given.add(best.cap);
      return { pin, net, caps: best ? [best.cap] : [] };
    });
    const spare = caps.filter((cap) => !given.has(cap));
    /** From what makes the rail to a capacitor that is drawn beside that. */
    const fromSource = (cap: string) => {
      const source = besideOf.get(cap);
      const ends = pins.some(({ ref }) => ref === source) ? [] : t.on(net).filter(({ ref }) => ref === source);
      return Math.min(...ends.map((pin) => onSheet(pin, cap)));
    };
    const all = withSpares(assigned, spare, (pin, cap) => {
      const drawn = onSheet(pin, cap);
      return Number.isFinite(drawn) && drawn <= fromSource(cap) + GIVEN ? { placed: onBoard(pin, cap), drawn } : null;
    });
    // What no pin needs stays with the pin that it is drawn beside.
    const needed = new Set(all.flatMap((each) => each.caps));
    for (const cap of caps.filter((each) => !needed.has(each))) {
      const owner = pins.find(({ ref }) => owned.get(ref)?.includes(cap));
      all.find(({ pin }) => pin === owner)?.caps.push(cap);
    }
    // A chip without a small capacitor has its current from a larger one.
    const larger = (pin: PinRef) =>
      roles.find((each) => ["bulk", "hot-loop"].includes(each.role) && each.net === net && each.anchor?.ref === pin.ref)
        ?.ref;
    return all.map((each) => (each.caps.length > 0 ? each : { ...each, caps: [larger(each.pin) ?? []].flat() }));
  });
}

/**
 * A bank of capacitors is often drawn nearer to a small IC than to the large one that it is for. Pins that share a
 * capacitor or have none take those that no pin was given, the nearest on the board first, or on the sheet while they
 * have no places. `away` is null for a capacitor on another sheet.
 */
function withSpares(
  assigned: DecouplingAssignment[],
  spare: readonly string[],
  away: (pin: PinRef, cap: string) => { placed: number; drawn: number } | null,
): DecouplingAssignment[] {
  const sharers = groupBy(assigned, ({ caps }) => caps[0]);
  const short = assigned.filter(({ caps: [cap] }) => cap === undefined || sharers.get(cap)!.length > 1);
  const offers = short.flatMap((one) => {
    if (spare.every((cap) => away(one.pin, cap) === null)) return [];
    return [...one.caps, ...spare].flatMap((cap) => {
      const far = away(one.pin, cap);
      return far ? { one, cap, ...far } : [];
    });
  });
  const served = new Map<DecouplingAssignment, string>();
  const taken = new Set<string>();
  const inOrder = offers.sort((a, b) => nearerFirst(a.placed, b.placed) || nearerFirst(a.drawn, b.drawn));
  for (const { one, cap } of inOrder) {
    if (served.has(one) || taken.has(cap)) continue;
    served.set(one, cap);
    taken.add(cap);
  }
  return assigned.map((one) => (served.has(one) ? { ...one, caps: [served.get(one)!] } : one));
}
