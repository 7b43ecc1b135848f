// Tells which nets the call joins on purpose: those at the ends of its wires, under its labels and junctions, and those
// that its supplies name. A wire also joins what lies where it bends, and that may be an accident. So what lies at a
// point is read from the finished sheet without what the call drew, and the order of the operations doesn't count.

import { pinNumbers } from "@gavrovesk/protocol/kicad/pins";
import { lastPart } from "@gavrovesk/protocol/text";
import { TextEdit } from "../edit.js";
import { key, pieces, refAt, SheetFile, type SheetPoint } from "../schematic.js";
import { isGlobalNet } from "../sheetitems.js";
import { joinedWith } from "../swap/connections.js";
import { indexOf, type Label, type PlacedPin } from "../swap/sheetindex.js";
import { once } from "../util.js";
import { bareOf, broughtSupplies, isNew, isSupply } from "./bare.js";
import { type Call, pinIds, spot } from "./call.js";
import { netNamed, pinsFrom, placesNamed, suppliedBy } from "./names.js";
import { hasName, isUnconnected, ownNet } from "./nets.js";
import { hasLostName, isLoose, isOnBus, type Lies, labelsNamed, liesAt, netText, reachedFrom } from "./trace.js";
import type { Bend, Link, PinlessLabel, Supply } from "./types.js";
import { onSegment, passingAt } from "./wiring.js";

/** What an operation drew to join nets, or the net on which it put a pin. */
export interface Drawn {
  kind: "wire" | "label" | "junction" | "pin";
  points: readonly SheetPoint[];
  naming?: Naming;
}

/** What an item that is drawn puts on a net. */
interface Naming {
  name: string;
  /** Whether it names the net on all sheets. */
  isGlobal: boolean;
  /** The net that it is known to stand for. */
  net?: string | undefined;
}

/** Notes what is about to be drawn. */
export function noteDrawn(call: Call, drawn: Drawn): void {
  call.drawn.push(drawn);
  const { kind, points } = drawn;
  takeBackOpen(call, kind === "wire" ? points.filter((_, i) => !isBend(points, i)) : points);
}

/** Takes back the promise that a pin is free, as something is drawn to it now. One that is marked as such stays so. */
export function takeBackOpen(call: Call, spots: readonly SheetPoint[]): void {
  if (!call.promises.some(({ expectation }) => expectation.kind === "pin-unconnected")) return;
  const { pinsAt, noConnectsAt } = indexOf(call.sheet);
  const pins = spots.map(key).flatMap((at) => (noConnectsAt.has(at) ? [] : (pinsAt.get(at) ?? [])));
  call.promises = call.promises.filter(
    ({ expectation, uuid }) =>
      expectation.kind !== "pin-unconnected" ||
      !pins.some(
        ({ owner, pin }) => owner === uuid && [pin.number, ...pinNumbers(pin.number)].includes(expectation.pin),
      ),
  );
}

// What follows is asked once all operations are done.

/** What every item joins that the call drew, and every supply that it brought. */
export const linksOf = once((call: Call): Link[] => [
  ...drawnWires(call).map(({ path, meant }) => new Set(meant.flatMap((at) => meantAt(call, path, at)))),
  ...call.paths.flatMap((path) => [
    ...call.drawn.flatMap((drawn) => (drawn.kind === "wire" ? [] : linkOf(call, path, drawn))),
    ...broughtSupplies(call).map((placed) => supplyLink(call, path, placed)),
  ]),
]);

function linkOf(call: Call, path: string, { kind, points, naming }: Drawn): Link {
  const link = new Set(points.flatMap((at) => meantAt(call, path, at)));
  const bare = bareOf(call);
  const passing = ["label", "junction"].includes(kind) ? points.flatMap((at) => passingAt(bare.sheet, at)) : [];
  for (const net of passing.flatMap(({ a }) => ledFrom(call, path, a))) link.add(net);
  if (!naming) return link;
  if (naming.net !== undefined) {
    // the labels of that name lead to it, also where only KiCad can follow
    link.delete(null);
    return link.add(naming.net);
  }
  const text = netText(naming.name);
  const twins = labelsNamed(bare, text).map(({ at }) => liesAt(bare, path, at));
  // where a label of that name has a pin, it leads to no net that only KiCad could tell
  const isTold = twins.some(({ net }) => net !== undefined);
  for (const net of [...twins.flatMap((lies) => netsOf(call, lies)), ...netsNamed(call, text, naming.isGlobal)])
    if (net !== null || !isTold) link.add(net);
  return link;
}

/** A wire of the call in one use of the sheet. */
interface DrawnWire {
  path: string;
  points: readonly SheetPoint[];
  /** Where it joins what is there on purpose. */
  meant: SheetPoint[];
  /** The labels among that which waited for a wire. */
  waiting: Label[];
}

const drawnWires = once((call: Call): DrawnWire[] => {
  const wires = call.drawn.flatMap(({ kind, points }) => (kind === "wire" ? [points] : []));
  const supplies = broughtSupplies(call).map(({ pin }) => pin.at);
  const ends = new Set([...wires.flatMap(endsOf), ...supplies].map(key));
  const joints = call.drawn.flatMap(({ kind, points }) => (["label", "junction"].includes(kind) ? points : []));
  return call.paths.flatMap((path) =>
    wires.map((points) => {
      const waiting = waitingLabels(call, path, points);
      const own = points.filter((_, i) => isMeant(call, path, { points, i, ends }));
      const meant = [...own, ...joints.filter((at) => isOn(points, at)), ...waiting.map(({ at }) => at)];
      return { path, points, meant, waiting };
    }),
  );
});

/**
 * Whether a wire joins what is at one of its points on purpose: at its ends, where it goes straight on
 * through pins that are there to be wired, and where another wire or a supply of the call `ends` on it and
 * nothing else than such pins is.
 */
function isMeant(
  call: Call,
  path: string,
  { points, i, ends }: { points: readonly SheetPoint[]; i: number; ends: ReadonlySet<string> },
): boolean {
  if (i === 0 || i === points.length - 1) return true;
  const [at, bare] = [points[i]!, bareOf(call)];
  const isEnd = ends.has(key(at));
  if (isEnd && !bare.sheet.connectionPoints().has(key(at))) return true;
  return (isEnd || !isBend(points, i)) && isFree(bare, path, at);
}

/**
 * The labels on the way of a wire at which nothing else is, where it has no other name, be it one of this call. None
 * where they would join nets that had pins before: a moved part may have left them behind.
 */
function waitingLabels(call: Call, path: string, points: readonly SheetPoint[]): Label[] {
  const bare = bareOf(call);
  const waiting = labelsOn(call, points).filter((label) => isLoose(bare, label));
  const [name, ...others] = new Set(waiting.map((label) => netText(label.name)));
  if (name === undefined || others.length > 0) return [];
  const isOther = ({ net, names, labels }: Lies) =>
    (net === undefined ? [...names, ...labels] : hasName(net) ? [lastPart(net)] : []).some((one) => one !== name);
  const rest = points.filter((at) => !waiting.some((label) => key(label.at) === key(at)));
  if (rest.some((at) => isOther(liesAt(bare, path, at)))) return [];
  const unlabelled = without(call, waiting);
  if (namesAt(unlabelled, points[0]!).some((one) => one !== name)) return [];
  const named = joinedNets(bare, path, waiting[0]!.at);
  const wired = joinedNets(unlabelled, path, points[0]!);
  const isShort = named.size > 0 && [...wired].some((net) => !named.has(net) && lastPart(net) !== name);
  return isShort ? [] : waiting;
}

/** The nets of before the call to which a point leads by pins that are left on them. */
const joinedNets = (call: Call, path: string, at: SheetPoint): Set<string> =>
  new Set(
    pinsFrom(call, path, at).flatMap((pin) => {
      const net = call.nets.before.get(pin);
      return net === undefined || isUnconnected(net) || !call.nets.stays(pin) ? [] : net;
    }),
  );

/** The names that labels and supplies give to what is wired to a point. */
function namesAt({ sheet }: Call, at: SheetPoint): string[] {
  const { labelsAt, pinsAt } = indexOf(sheet);
  return [...joinedWith(sheet, [at])].flatMap((spot) => [
    ...(labelsAt.get(spot) ?? []).map(({ name }) => netText(name)),
    ...(pinsAt.get(spot) ?? []).filter(isSupply).map(({ symbol }) => suppliedBy(symbol)),
  ]);
}

/** The call on its sheet without some labels. */
function without(call: Call, labels: readonly Label[]): Call {
  const { sheet } = call;
  const edit = new TextEdit(sheet.text);
  for (const { id, node } of indexOf(sheet).labels) if (labels.some((label) => label.id === id)) edit.remove(node);
  return { ...call, sheet: new SheetFile(sheet.file, edit.apply()) };
}

/** The labels, with their places, over which the call's wires pass and whose names they take. */
export const passedLabels = (call: Call): string[] => {
  const wires = drawnWires(call);
  const ends = new Set(wires.flatMap(({ points }) => endsOf(points)).map(key));
  const passed = wires.flatMap(({ waiting }) => waiting.filter(({ at }) => !ends.has(key(at))));
  return [...new Set(passed.map(labelText))];
};

const labelText = ({ name, at }: Label) => `the label ${name} at ${spot([at.x, at.y])}`;

const endsOf = (points: readonly SheetPoint[]) => [points[0]!, points.at(-1)!];

/** Whether a point lies on the way of a wire. */
const isOn = (points: readonly SheetPoint[], at: SheetPoint): boolean =>
  pieces(points).some(([a, b]) => onSegment(key(at), a, b));

const isBend = (points: readonly SheetPoint[], i: number): boolean =>
  i > 0 && i < points.length - 1 && !onSegment(key(points[i]!), points[i - 1]!, points[i + 1]!);

/**
 * Whether the pins at a point are there to be wired: those that the call brought, freed or connected, and free ones.
 */
function isFree(call: Call, path: string, at: SheetPoint): boolean {
  const { pinsAt, noConnectsAt } = indexOf(call.sheet);
  const pins = pinsAt.get(key(at)) ?? [];
  // a supply's symbol that was placed to be wired later
  const isOnly = call.sheet.connectionPoints().get(key(at))?.length === 1;
  const isOpen = (id: string) => !call.nets.stays(id) || isUnconnected(call.nets.before.get(id)!);
  return (
    pins.length > 0 &&
    !noConnectsAt.has(key(at)) &&
    pins.every(({ symbol, power, pin }) => (power ? isOnly : pinIds(call, refAt(symbol, path), pin).every(isOpen)))
  );
}

/** Where the call's wires meet something that they may not mean. */
export const bendsOf = once((call: Call): Bend[] =>
  drawnWires(call).flatMap(({ path, points, meant }) => {
    const isStray = (at: SheetPoint) => !holds(meant, at);
    const [bare, beside] = [bareOf(call), pinsFrom(call, path, points[0]!)[0]];
    const bends = points.filter(isStray).flatMap((at) => {
      const there = indexOf(bare.sheet).pinsAt.get(key(at))?.[0];
      const on = there
        ? `${refAt(there.symbol, path)}.${there.pin.number}`
        : (pinsFrom(bare, path, at)[0] ?? pinlessAt(call, path, at).map((name) => `the label ${name}`)[0]);
      return on === undefined ? [] : { what: `bends at ${spot([at.x, at.y])}, on ${on}`, beside };
    });
    const over = labelsOn(call, points).filter(({ at }) => isStray(at) && !holds(points, at));
    return [...bends, ...over.map((label) => ({ what: `passes over ${labelText(label)}`, beside }))];
  }),
);

/**
 * The labels without a pin on the way of a wire that bends on one of them, or passes over it. Their names make
 * nets as soon as a pin is there.
 */
export const pinlessOf = once((call: Call): PinlessLabel[] =>
  drawnWires(call).flatMap(({ path, points, meant }) => {
    const stray = [...points, ...labelsOn(call, points).map(({ at }) => at)].filter((at) => !holds(meant, at));
    if (!stray.some((at) => pinlessAt(call, path, at).length > 0)) return [];
    const [beside] = pinsFrom(call, path, points[0]!);
    const names = [...stray, ...points].flatMap((at) => pinlessAt(call, path, at));
    return beside === undefined ? [] : [...new Set(names)].map((name) => ({ name, beside }));
  }),
);

const holds = (points: readonly SheetPoint[], at: SheetPoint) => points.some((one) => key(one) === key(at));

/** The labels on the way of a wire that were there before. */
const labelsOn = (call: Call, points: readonly SheetPoint[]): Label[] =>
  indexOf(bareOf(call).sheet).labels.filter(({ at }) => isOn(points, at));

/** The labels to which a point leads, where they lead to no pin. */
function pinlessAt(call: Call, path: string, at: SheetPoint): string[] {
  const { net, pins, names, labels } = liesAt(bareOf(call), path, at);
  return net === undefined && pins.length === 0 ? [...labels, ...names] : [];
}

/**
 * The nets that an item means which the call draws to a point, and the point itself, by which such items hang together.
 */
function meantAt(call: Call, path: string, at: SheetPoint): (string | null)[] {
  const bare = bareOf(call);
  // what ends at a part that came in this call is meant for that, not for what the part lies on
  const came = (indexOf(bare.sheet).pinsAt.get(key(at)) ?? []).filter((placed) => !placed.power && isNew(call, placed));
  if (came.length > 0)
    return [placeNet(key(at)), ...came.map(({ symbol, pin }) => ownNet(pinIds(call, refAt(symbol, path), pin)[0]!))];
  return [placeNet(key(at)), ...ledFrom(call, path, at)];
}

/** The nets to which a point leads, or else the places, as more can be drawn there. */
function ledFrom(call: Call, path: string, at: SheetPoint): (string | null)[] {
  const bare = bareOf(call);
  const lies = liesAt(bare, path, at);
  const places = lies.net === undefined ? [...joinedWith(bare.sheet, [at])] : [];
  return [...places.map(placeNet), ...netsOf(call, lies)];
}

const placeNet = (at: string) => ownNet(`at ${at}`);

function netsOf(call: Call, { net, teller, names, labels, pins }: Lies): (string | null)[] {
  const own = pins.map(ownNet);
  // only the pin tells which piece of a net this is that was cut
  if (net !== undefined) return [teller !== undefined && call.nets.isCut(net) ? ownNet(teller) : net, ...own];
  const isElsewhere = labels.some((label) => isOnBus(call, label));
  return [...names.map((name) => netNamed(call, name) ?? name), ...labels, ...own, ...(isElsewhere ? [null] : [])];
}

const netsNamed = (call: Call, text: string, isGlobal: boolean): (string | null)[] =>
  isGlobalNet(call.nets.before, text)
    ? [text]
    : netsOf(call, { names: isGlobal ? [text] : [], labels: [text], pins: [] });

/** A supply's symbol names what it stands on or is wired to, where that has no name yet: it joins no two. */
function supplyLink(call: Call, path: string, { symbol, pin }: PlacedPin): Link {
  const name = suppliedBy(symbol);
  const bare = bareOf(call);
  const lies = liesAt(bare, path, pin.at);
  const isNameless = lies.net === undefined || !hasName(lies.net) || hasLostName(bare, path, pin.at, lies.net, name);
  if (!isNameless || hasOtherName(call, path, pin.at, name)) return new Set();
  return new Set([...meantAt(call, path, pin.at), ...netsOf(call, lies), ...netsNamed(call, name, true)]);
}

/** The supplies that the call brought, and those that had no pins, in each use of the sheet. */
export function suppliesOf(call: Call): Supply[] {
  const brought = new Set(broughtSupplies(call));
  return indexOf(call.sheet).pins.flatMap((placed) => {
    const { symbol, pin } = placed;
    if (!isSupply(placed)) return [];
    const name = suppliedBy(symbol);
    const isNew = netNamed(call, name) === undefined;
    if (!isNew && !brought.has(placed)) return [];
    return call.paths.map((path) => ({
      pin: `${refAt(symbol, path)}.${pin.number}`,
      name,
      isNew,
      clashes: brought.has(placed) && supplyLink(call, path, placed).size === 0,
      beside: pinsFrom(call, path, pin.at)[0],
    }));
  });
}

/** Whether what a supply's symbol is on or wired to has another global name. */
const hasOtherName = (call: Call, path: string, at: SheetPoint, own: string): boolean =>
  [...reachedFrom(call, { file: call.sheet.file, path, spots: [at] })].some(
    (found) => "name" in found && found.name !== own && (found.symbol !== undefined || wasGlobal(call, found.name)),
  );

/** Whether a label or power symbol of all sheets had a name before the call. */
const wasGlobal = ({ project }: Call, name: string): boolean =>
  [...project.sheets.values()].some((sheet) => placesNamed(sheet, name).length > 0);
