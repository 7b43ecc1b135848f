// Where the schematic draws a part, and which of a rail's pins a capacitor is nearest to there, else on the board.

import { boxOf } from "@gavrovesk/kicad/geometry";
import { instanceRefs, pointAt, properties, type SchematicProject, symbolPins } from "@gavrovesk/kicad/schematic";
import { greatest } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { rectGap } from "../floorplan/boxes.js";
import { apart, type NetTopology, type Pin, type PinGap, type PinRef, pinsOfPart } from "./topology.js";

export interface SchematicPlace {
  /** The sheet's file, "#" and the instance path of its use. */
  sheet: string;
  at: Point;
  /** Where each pin connects on the sheet. */
  pins: ReadonlyMap<string, Point>;
}

/**
 * By reference, one for each symbol that carries it: an amplifier's supply pins are often drawn apart from the rest.
 */
export type SchematicPlaces = ReadonlyMap<string, readonly SchematicPlace[]>;

export function schematicPlaces(project: SchematicProject | null): Map<string, SchematicPlace[]> {
  const places = new Map<string, SchematicPlace[]>();
  for (const [file, sheet] of project?.sheets ?? []) {
    for (const symbol of sheet.symbols()) {
      const { x, y } = pointAt(symbol);
      const lib = sheet.placedLib(symbol);
      const pins = new Map(
        (lib ? symbolPins(symbol, lib) : []).map(({ number, at }): [string, Point] => [number, [at.x, at.y]]),
      );
      const uses = [...instanceRefs(symbol), { reference: properties(symbol).get("Reference") ?? "", path: "" }];
      for (const { reference, path } of uses) {
        if (reference === "") continue;
        const own = places.get(reference) ?? [];
        places.set(reference, own);
        own.push({ sheet: `${file}#${path}`, at: [x, y], pins });
      }
    }
  }
  return places;
}

/** From a pin to a capacitor on their sheet; infinite when they share none. */
export function drawnApart(places: SchematicPlaces, { ref, pin }: PinRef, cap: string): number {
  const symbol = symbolWith(places, ref, pin);
  const own = places.get(cap)?.[0];
  return apart(symbol?.pins.get(pin) ?? symbol?.at, own?.sheet === symbol?.sheet ? own?.at : null);
}

/** A part's first symbol stands for the pins that none shows. */
export const symbolWith = (places: SchematicPlaces, ref: string, pin: string): SchematicPlace | undefined =>
  places.get(ref)?.find(({ pins }) => pins.has(pin)) ?? places.get(ref)?.[0];

/** From the symbol that shows a pin to a capacitor: one drawn below a tall symbol may be far from its supply pins. */
export function symbolApart(places: SchematicPlaces, pin: PinRef, cap: string): number {
  if (!Number.isFinite(drawnApart(places, pin, cap))) return Number.POSITIVE_INFINITY;
  const { at, pins } = symbolWith(places, pin.ref, pin.pin)!;
  return rectGap(boxOf([places.get(cap)![0]!.at]), boxOf(pins.size > 0 ? pins.values() : [at]));
}

/** From a pin to a part's nearest pad on its net, on the board. */
export function placedApart(t: NetTopology, gap: PinGap, pin: Pin, part: string): number {
  const net = t.pinsOf.get(pin.ref)?.get(pin.pin)?.net;
  return Math.min(...pinsOfPart(t, part).flatMap((own) => (own.net === net ? gap(pin, own) : [])));
}

/** Which of a rail's pins a capacitor stands by; none when no distance is known. */
export function servedBy(
  t: NetTopology,
  places: SchematicPlaces,
  gap: PinGap,
  pins: readonly PinRef[],
  cap: string,
): PinRef | undefined {
  const nearestPin = (among: readonly PinRef[], away: (pin: PinRef) => number) => {
    const nearest = greatest(among, (pin) => -away(pin));
    return nearest && Number.isFinite(away(nearest)) ? nearest : undefined;
  };
  if (places.has(cap)) {
    const owner = nearestPin(pins, (pin) => symbolApart(places, pin, cap));
    const own = pins.filter(({ ref }) => ref === owner?.ref);
    return nearestPin(own, (pin) => drawnApart(places, pin, cap));
  }
  const sheet = t.parts.get(cap)?.sheetName;
  const beside = pins.filter(({ ref }) => sheet && sheet !== "/" && t.parts.get(ref)!.sheetName === sheet);
  return nearestPin(beside.length > 0 ? beside : pins, (pin) => placedApart(t, gap, pin, cap));
}
