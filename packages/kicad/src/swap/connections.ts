// Reads how a sheet is connected before a part on it is swapped: what is joined at a pin, what its wires reach, and the
// name under which a net can be joined again.

import { unique } from "@gavrovesk/protocol/lists";
import { lastPart } from "@gavrovesk/protocol/text";
import { type CstList, childrenOf } from "../cst.js";
import {
  embeddedName,
  firstAtom,
  instanceRefs,
  key,
  netOfPin,
  properties,
  refAt,
  type SheetFile,
  type SheetPoint,
  type SymbolPin,
} from "../schematic.js";
import type { LabelKind } from "../sheetitems.js";
import { within } from "./paths.js";
import { indexOf, type Label, powerNamed, type Wire } from "./sheetindex.js";

export interface LabelRef {
  /** Uuid. */
  id: string;
  kind: LabelKind;
  name: string;
  shape: string;
}

/** What the wires from a point reach. */
export interface Strand {
  /** Uuids of the wires, followed end to end. */
  wires: string[];
  labels: LabelRef[];
  /** Nothing but wires and labels: no pin of another symbol, no sheet pin and no bus. */
  bare: boolean;
  /** The one power symbol that hangs on its wires, where nothing else does. */
  power?: string | undefined;
}

/** What connects at a point. Uuids, where nothing else is said. */
export interface Attachment {
  wires: string[];
  labels: LabelRef[];
  strand: Strand;
  powers: string[];
  /** Other parts' pins, as REF.PIN. */
  pins: string[];
  /** Names. */
  sheetPins: string[];
  junctions: string[];
  noConnects: string[];
}

/** How a net is joined by name on a sheet. */
export interface NetLabel {
  kind: LabelKind;
  name: string;
  shape: string;
  /** The embedded name of a power symbol that stands for the net; it is placed in place of a label. */
  power?: string | undefined;
  /** The name was made up for this swap, so the old side must get it too. */
  derived: boolean;
}

const labelRef = ({ id, kind, name, shape }: Label): LabelRef => ({ id, kind, name, shape });

export function attachedAt(sheet: SheetFile, point: SheetPoint, leftOut: ReadonlySet<string>): Attachment {
  const index = indexOf(sheet);
  const spot = key(point);
  const pins = (index.pinsAt.get(spot) ?? []).filter(({ owner }) => !leftOut.has(owner));
  return {
    wires: (index.wiresAt.get(spot) ?? []).map(({ uuid }) => uuid),
    labels: (index.labelsAt.get(spot) ?? []).map(labelRef),
    strand: strandAt(sheet, point, leftOut),
    powers: pins.filter(({ power }) => power).map(({ owner }) => owner),
    pins: pins
      .filter(({ power }) => !power)
      .map(({ symbol, pin }) => `${properties(symbol).get("Reference") ?? "?"}.${pin.number}`),
    sheetPins: [...(index.sheetPinsAt.get(spot) ?? [])],
    junctions: [...(index.junctionsAt.get(spot) ?? [])],
    noConnects: [...(index.noConnectsAt.get(spot) ?? [])],
  };
}

/**
 * Wires join at their ends; a wire end on another wire's middle does not carry the strand on. Labels and junctions hold
 * a wire anywhere.
 */
export function strandAt(sheet: SheetFile, point: SheetPoint, leftOut: ReadonlySet<string>): Strand {
  const { wiresAt, labels, pinsAt, sheetPinsAt, busEntriesAt, junctions } = indexOf(sheet);
  const wires = new Set<Wire>();
  const spots = new Set([key(point)]);
  // A set that grows while it is walked hands out its new members too.
  for (const spot of spots) {
    for (const wire of wiresAt.get(spot) ?? []) {
      wires.add(wire);
      spots.add(key(wire.a)).add(key(wire.b));
    }
  }
  const onMiddle = (at: SheetPoint) => [...wires].some(({ a, b }) => within([a, b], at));
  const pins = [...spots].flatMap((spot) => pinsAt.get(spot) ?? []).filter(({ owner }) => !leftOut.has(owner));
  const isJoined =
    [...spots].some((spot) => sheetPinsAt.has(spot) || busEntriesAt.has(spot)) || junctions.some(onMiddle);
  const held = labels.filter(({ at }) => spots.has(key(at)) || onMiddle(at));
  const [first, ...others] = pins;
  const isPower = first?.power && first.pin.type === "power_in" && others.length + held.length === 0;
  return {
    wires: [...wires].map(({ uuid }) => uuid),
    labels: held.map(labelRef),
    bare: pins.length === 0 && !isJoined,
    power: isPower && !isJoined ? first.owner : undefined,
  };
}

/** Every spot that the sheet's wires, but for some, join with the given ones, as KiCad joins them. */
export function joinedWith(
  sheet: SheetFile,
  starts: SheetPoint[],
  without: ReadonlySet<CstList> = new Set(),
): Set<string> {
  const { wires, labels, junctions } = indexOf(sheet);
  const joints = [...junctions, ...labels.map(({ at }) => at)];
  const jointAt = new Set(joints.map(key));
  const left = new Set(wires.filter(({ node }) => !without.has(node)));
  const reached = new Map(starts.map((at) => [key(at), at]));
  for (const [spot, at] of reached) {
    for (const wire of left) {
      const { a, b } = wire;
      if (key(a) !== spot && key(b) !== spot && !(jointAt.has(spot) && within([a, b], at))) continue;
      left.delete(wire);
      for (const next of [a, b, ...joints.filter((joint) => within([a, b], joint))]) reached.set(key(next), next);
    }
  }
  return new Set(reached.keys());
}

/**
 * The power symbols that name a net on a sheet, with those that they lead to, such as a PWR_FLAG; null where they lead
 * to anything else, which may have the net's name from another one.
 */
export function idleSupplies(sheet: SheetFile, net: string): string[] | null {
  const { pins, labelsAt, sheetPinsAt } = indexOf(sheet);
  const named = pins.filter(({ power, symbol }) => power && properties(symbol).get("Value") === net);
  const reached = joinedWith(
    sheet,
    named.map(({ pin }) => pin.at),
  );
  const found = pins.filter(({ pin }) => reached.has(key(pin.at)));
  const isIdle =
    found.every(({ power }) => power) && ![...reached].some((at) => labelsAt.has(at) || sheetPinsAt.has(at));
  return isIdle ? unique(found.map(({ symbol }) => properties(symbol).get("Reference") ?? "")) : null;
}

/** The name under which an old pin's net is joined on this sheet. */
export function labelFor(
  sheet: SheetFile,
  attachment: Attachment,
  net: string,
  ref: string,
  pin: SymbolPin,
  pinNets: ReadonlyMap<string, string>,
): NetLabel {
  const { labels, pins } = indexOf(sheet);
  const own = attachment.labels[0] ?? attachment.strand.labels[0];
  if (own) return { kind: own.kind, name: own.name, shape: own.shape, derived: false };

  // The net may be known by several names; the power symbol on the pin's own wires says which one this sheet uses.
  const joined = joinedWith(sheet, [pin.at]);
  const supply = pins.find(({ power, pin: one }) => power && one.type === "power_in" && joined.has(key(one.at)));
  if (supply) {
    const name = properties(supply.symbol).get("Value") ?? net;
    return { kind: "global_label", name, shape: "input", power: embeddedName(supply.symbol), derived: false };
  }

  if (!net.startsWith("Net-(") && !net.startsWith("/")) {
    const twin = labels.find((label) => label.kind === "global_label" && label.name === net);
    const power = powerNamed(sheet, net);
    const shape = power ? "input" : (twin?.shape ?? "input");
    return { kind: "global_label", name: net, shape, power, derived: false };
  }
  if (net.startsWith("/")) {
    const name = lastPart(net);
    const order: LabelKind[] = ["label", "hierarchical_label", "global_label"];
    const twin = order.flatMap((kind) => labels.filter((label) => label.kind === kind && label.name === name))[0];
    if (twin && carries(sheet, name, net, ref, pinNets)) {
      return { kind: twin.kind, name, shape: twin.shape, derived: false };
    }
  }

  const taken = new Set([...[...pinNets.values()].map(lastPart), ...labels.map((label) => label.name)]);
  const spoken = pin.name && pin.name !== "~" ? pin.name : pin.number;
  const base = `${ref}_${spoken.replace(/~\{([^}]*)\}/g, "n$1")}`.replace(/[^A-Za-z0-9_+]/g, "_");
  let name = base;
  for (let n = 2; taken.has(name); n++) name = `${base}_${n}`;
  return { kind: "label", name, shape: "input", derived: true };
}

/**
 * Whether the labels of this name on the sheet are on the net. The net may be named on another sheet, and this one have
 * a net of its own whose label reads the same; only pins on the labels' wires can tell.
 */
function carries(
  sheet: SheetFile,
  name: string,
  net: string,
  ref: string,
  pinNets: ReadonlyMap<string, string>,
): boolean {
  const { labels, pinsAt } = indexOf(sheet);
  const path = pathOf(sheet, ref);
  const named = labels.filter((label) => label.name === name).map((label) => label.at);
  const spots = joinedWith(sheet, named);
  const nets = [...spots].flatMap((spot) =>
    (pinsAt.get(spot) ?? []).flatMap(({ symbol, pin }) => {
      const other = refAt(symbol, path);
      // The part itself may show its new pins by now, which the nets know nothing of.
      return other === ref ? [] : (netOfPin(pinNets, other, pin.number) ?? []);
    }),
  );
  return nets.length > 0 && nets.every((found) => found === net);
}

/** The use of the sheet in which a part has this reference. */
function pathOf(sheet: SheetFile, ref: string): string | undefined {
  for (const symbol of sheet.symbols()) {
    const use = instanceRefs(symbol).find(({ reference }) => reference === ref);
    if (use) return use.path;
  }
  return undefined;
}

/** The placed symbol of a uuid. */
export function symbolOf(sheet: SheetFile, uuid: string): CstList | undefined {
  return childrenOf(sheet.root, "symbol").find((symbol) => firstAtom(symbol, "uuid") === uuid);
}
