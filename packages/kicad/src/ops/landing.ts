// Tells where the pins of placed and moved parts lie on each other, or on what the sheet had there before. KiCad joins
// them there, whether that was meant or not.

import { EditError } from "../errors.js";
import { key, refAt, type SheetPoint } from "../schematic.js";
import { strandAt } from "../swap/connections.js";
import { overlaps } from "../swap/paths.js";
import { indexOf, type Label, type PlacedPin, type Wire } from "../swap/sheetindex.js";
import { arrived, bareOf, placeOf, placesOf } from "./bare.js";
import { type Call, pinIds, spot } from "./call.js";
import { isCrossed, liesAt } from "./trace.js";
import type { Landing } from "./types.js";
import { onSegment } from "./wiring.js";

export function landings(call: Call): Landing[] {
  const [was, now] = [indexOf(call.project.sheet(call.sheet.file)), indexOf(call.sheet)];
  const stayed = placesOf(call.project.sheet(call.sheet.file));
  const idOf = ({ symbol, pin }: PlacedPin, path: string) => pinIds(call, refAt(symbol, path), pin)[0]!;
  const there = new Set(now.pins.filter((placed) => stayed.has(placeOf(placed))));

  // a power symbol lies on the part whose pin it names, not the other way round
  return arrived(call)
    .sort((a, b) => Number(a.power) - Number(b.power))
    .flatMap((placed) => {
      const at = key(placed.pin.at);
      const other = now.pinsAt.get(at)!.find((its) => its.owner !== placed.owner && there.has(its));
      there.add(placed);
      const label = now.labelsAt.get(at)?.find(({ id }) => was.labelsAt.get(at)?.some((its) => its.id === id));
      const wire = now.wiresAt.get(at)?.find(({ uuid }) => was.wiresAt.get(at)?.some((its) => its.uuid === uuid));
      const port = now.sheetPinsAt.get(at)?.[0];
      const bus = now.buses.some(([a, b]) => onSegment(at, a, b)) ? "a bus" : undefined;
      const drawn = label ? `the label ${label.name}` : port ? `the sheet pin ${port}` : wire ? "a wire" : bus;
      if (!other && !drawn) return [];
      return call.paths.map((path) => {
        const on = other ? idOf(other, path) : drawn!;
        const { x, y } = placed.pin.at;
        const { net, names } = liesAt(bareOf(call), path, placed.pin.at);
        return { pin: idOf(placed, path), on, net: net ?? names[0], at: spot([x, y]) };
      });
    });
}

/**
 * The points at which the call made a pin or the end of a wire meet the middle of a wire. That looks joined and is not:
 * KiCad joins wires at their ends, and at labels.
 */
export function looksJoined(call: Call): SheetPoint[] {
  const { wires, pins, labelsAt } = indexOf(call.sheet);
  const old = new Set(indexOf(call.project.sheet(call.sheet.file)).wires.map(({ uuid }) => uuid));
  const fresh = wires.filter(({ uuid }) => !old.has(uuid));
  const spots = new Map<string, SheetPoint>();
  const look = (points: readonly SheetPoint[], among: readonly Wire[]) => {
    for (const at of points) {
      const there = key(at);
      const isPassed = among.some(({ a, b }) => onSegment(there, a, b) && key(a) !== there && key(b) !== there);
      if (isPassed && !labelsAt.has(there)) spots.set(there, at);
    }
  };
  const drawn = call.drawn.flatMap(({ kind, points }) => (kind === "pin" ? [] : points));
  look([...arrived(call).map(({ pin }) => pin.at), ...drawn], wires);
  if (fresh.length > 0)
    look(
      pins.map(({ pin }) => pin.at),
      fresh,
    );
  return [...spots.values()];
}

/** The ends of the call's wires at which nothing else is: a pin may have been missed. */
export function looseEnds(call: Call): SheetPoint[] {
  const met = call.sheet.connectionPoints();
  const { busEntriesAt } = indexOf(call.sheet);
  const isLoose = (at: SheetPoint) =>
    met.get(key(at))?.length === 1 && !busEntriesAt.has(key(at)) && !isCrossed(call, at);
  return call.drawn.flatMap(({ kind, points }) =>
    kind === "wire" ? [points[0]!, points.at(-1)!].filter(isLoose) : [],
  );
}

/** The call's labels that name nothing, as no pin, wire or bus is where they stand. */
export function loneLabels(call: Call): { name: string; at: SheetPoint }[] {
  const met = call.sheet.connectionPoints();
  const { wires, buses } = indexOf(call.sheet);
  const lines = [...wires.map(({ a, b }) => [a, b] as const), ...buses];
  return call.drawn.flatMap(({ kind, points, naming }) => {
    const there = key(points[0]!);
    const isLone = kind === "label" && met.get(there)?.length === 1 && !lines.some(([a, b]) => onSegment(there, a, b));
    return isLone ? { name: naming!.name, at: points[0]! } : [];
  });
}

/**
 * Refuses a new wire along a stretch of another one that it isn't joined with: KiCad's netlist keeps the two apart, and
 * its editor makes one wire of them once a person edits there (seen in KiCad 9 and 10).
 */
export function refuseOverlaps(call: Call): void {
  const { wires: before } = indexOf(call.project.sheet(call.sheet.file));
  const old = new Set(before.map(({ uuid }) => uuid));
  const { wires } = indexOf(call.sheet);
  for (const wire of wires) {
    const { uuid, a, b } = wire;
    if (old.has(uuid)) continue;
    const isAlong = (one: Wire, other: Wire) => one.uuid !== other.uuid && overlaps([one.a, one.b], [other.a, other.b]);
    // a piece of a wire that a junction splits may have lain there before
    const wasAlong = (other: Wire) => before.some((one) => isAlong(one, wire) && isAlong(one, other));
    const along = wires.filter((other) => isAlong(wire, other) && !(old.has(other.uuid) && wasAlong(other)));
    if (along.length === 0) continue;
    const joined = strandAt(call.sheet, a, new Set()).wires;
    if (along.some((other) => !joined.includes(other.uuid)))
      throw new EditError(
        `The wire from ${spot([a.x, a.y])} to ${spot([b.x, b.y])} would run along another one, and KiCad would join them. ` +
          "Lead it beside that, or let both end at one point to join them.",
      );
  }
}

/**
 * Refuses to make wires that are not joined share a label on the middle of one. KiCad 9 and 10 give it to one of them,
 * whichever they read first: nets would be joined, or lose their name, by the order of random uuids. A label over another
 * one there is refused, too: KiCad 9 then gives the wire neither name.
 */
export function refuseSharedLabels(call: Call): void {
  const [was, now] = [indexOf(call.project.sheet(call.sheet.file)), indexOf(call.sheet)];
  const idOf = ({ id, at }: Label) => `${id} ${key(at)}`;
  const old = new Set([...was.wires.map(({ uuid }) => uuid), ...was.labels.map(idOf)]);
  const fresh = now.wires.filter(({ uuid }) => !old.has(uuid));
  for (const label of now.labels) {
    const there = key(label.at);
    const touches = ({ a, b }: Wire) => onSegment(there, a, b);
    if (old.has(idOf(label)) && !fresh.some(touches)) continue;
    const [first, ...others] = now.wires.filter(touches);
    const isPassed = [first, ...others].some((wire) => wire && key(wire.a) !== there && key(wire.b) !== there);
    if (!first || !isPassed) continue;
    const over = old.has(idOf(label)) ? undefined : now.labelsAt.get(there)?.find(({ id }) => id !== label.id);
    if (over && others.length === 0 && !now.junctionsAt.has(there))
      throw new EditError(
        `The label ${label.name} at ${spot([label.at.x, label.at.y])} would lie on the label ${over.name} in the middle of a ` +
          "wire, and KiCad 9 reads neither of two there. Place it elsewhere on the wire, or delete the other first.",
      );
    if (others.length === 0) continue;
    const joined = strandAt(call.sheet, first.a, new Set()).wires;
    if (others.every(({ uuid }) => joined.includes(uuid))) continue;
    throw new EditError(
      `The label ${label.name} at ${spot([label.at.x, label.at.y])} would lie on several wires, and KiCad gives it to one of ` +
        "them by chance. Lead the wire around it, or add a junction there to join them.",
    );
  }
}
