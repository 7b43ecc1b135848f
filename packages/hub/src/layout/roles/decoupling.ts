// Which capacitor decouples which supply pin. On one rail they are all alike to the netlist, so the schematic decides:
// a capacitor belongs to the IC that it is drawn beside.

import { instanceRefs, pointAt, properties, type SchematicProject, symbolPins } from "@gavrovesk/kicad/schematic";
import { greatest, groupBy, sortedNames } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { Point } from "@gavrovesk/protocol/point";
import type { PassiveRole } from "./passives.js";
import { apart, type NetTopology, nearerFirst, type PadLookup, type PinRef, pinsOfPart } from "./topology.js";

export interface SchematicPlace {
  /** The sheet's file, "#" and the instance path of its use. */
  sheet: string;
  at: Point;
  /** Where each pin connects on the sheet. */
  pins: ReadonlyMap<string, Point>;
}

export interface DecouplingAssignment {
  pin: PinRef;
  net: string;
  caps: string[];
}

/** By reference; the first symbol that carries one counts. */
export function schematicPlaces(project: SchematicProject | null): Map<string, SchematicPlace> {
  const places = new Map<string, SchematicPlace>();
  for (const [file, sheet] of project?.sheets ?? []) {
    for (const symbol of sheet.symbols()) {
      const { x, y } = pointAt(symbol);
      const lib = sheet.placedLib(symbol);
      const pins = new Map(
        (lib ? symbolPins(symbol, lib) : []).map(({ number, at }): [string, Point] => [number, [at.x, at.y]]),
      );
      const uses = [...instanceRefs(symbol), { reference: properties(symbol).get("Reference") ?? "", path: "" }];
      for (const { reference, path } of uses)
        if (reference !== "" && !places.has(reference))
          places.set(reference, { sheet: `${file}#${path}`, at: [x, y], pins });
    }
  }
  return places;
}

/** One entry for each supply pin of a net that has decoupling capacitors. One capacitor may serve several pins. */
export function assignDecoupling(
  t: NetTopology,
  roles: readonly PassiveRole[],
  places: ReadonlyMap<string, SchematicPlace>,
  pad: PadLookup,
): DecouplingAssignment[] {
  const capsByNet = groupBy(
    roles.filter(({ role }) => role === "decoupling"),
    ({ net }) => net,
  );
  const pinsByNet = groupBy(t.supplyPins, ({ ref, pin }) => t.pinsOf.get(ref)!.get(pin)!.net);

  const onSheet = ({ ref, pin }: PinRef, cap: string) => {
    const [ic, own] = [places.get(ref), places.get(cap)];
    return apart(ic?.pins.get(pin) ?? ic?.at, own?.sheet === ic?.sheet ? own?.at : null);
  };

  return sortedNames(pinsByNet.keys()).flatMap((net) => {
    const pins = pinsByNet.get(net)!;
    const caps = sortedNames((capsByNet.get(net) ?? []).map(({ ref }) => ref));
    if (caps.length === 0) return [];
    const onBoard = ({ ref, pin }: PinRef, cap: string) => {
      const own = pinsOfPart(t, cap).find((each) => each.net === net);
      return apart(pad(ref, pin), own && pad(cap, own.pin));
    };
    const ownerOf = (cap: string) => {
      if (places.has(cap)) return nearestPart(pins, (pin) => onSheet(pin, cap));
      const sheet = t.parts.get(cap)?.sheetName;
      const beside = pins.filter(({ ref }) => sheet && sheet !== "/" && t.parts.get(ref)!.sheetName === sheet);
      return nearestPart(beside.length > 0 ? beside : pins, (pin) => onBoard(pin, cap));
    };
    const owned = groupBy(caps, ownerOf);
    const given = new Set<string>();
    const assigned = pins.map((pin) => {
      const ranked = (owned.get(pin.ref) ?? [])
        .map((cap) => ({ cap, drawn: onSheet(pin, cap), placed: onBoard(pin, cap) }))
        .sort((a, b) => nearerFirst(a.drawn, b.drawn) || nearerFirst(a.placed, b.placed) || naturalOrder(a.cap, b.cap));
      const best = ranked.find(({ cap }) => !given.has(cap)) ?? ranked[0];
      if (best) given.add(best.cap);
      return { pin, net, caps: best ? [best.cap] : [] };
    });
    const spare = caps.filter((cap) => !given.has(cap));
    return withSpares(assigned, spare, (pin, cap) => (Number.isFinite(onSheet(pin, cap)) ? onBoard(pin, cap) : null));
  });
}

/**
 * A bank of capacitors is often drawn nearer to a small IC than to the large one that it is for. Pins that share a
 * capacitor or have none take those that no pin was given, the nearest on the board first. `away` is null for a
 * capacitor on another sheet.
 */
function withSpares(
  assigned: DecouplingAssignment[],
  spare: readonly string[],
  away: (pin: PinRef, cap: string) => number | null,
): DecouplingAssignment[] {
  const sharers = groupBy(assigned, ({ caps }) => caps[0]);
  const short = assigned.filter(({ caps: [cap] }) => cap === undefined || sharers.get(cap)!.length > 1);
  const offers = short.flatMap((one) => {
    if (spare.every((cap) => away(one.pin, cap) === null)) return [];
    return [...one.caps, ...spare].map((cap) => ({ one, cap, far: away(one.pin, cap) }));
  });
  const served = new Map<DecouplingAssignment, string>();
  const taken = new Set<string>();
  for (const { one, cap } of offers.filter(({ far }) => far !== null).sort((a, b) => nearerFirst(a.far!, b.far!))) {
    if (served.has(one) || taken.has(cap)) continue;
    served.set(one, cap);
    taken.add(cap);
  }
  return assigned.map((one) => (served.has(one) ? { ...one, caps: [served.get(one)!] } : one));
}

/** The part of the nearest pin; none when no distance is known. */
function nearestPart(pins: readonly PinRef[], away: (pin: PinRef) => number): string | undefined {
  const nearest = greatest(pins, (pin) => -away(pin));
  return nearest && Number.isFinite(away(nearest)) ? nearest.ref : undefined;
}
