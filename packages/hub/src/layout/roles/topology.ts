// A netlist's fitted parts with their pins, indexed by part and by net, and its rails.

import { isGround as isNamedGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { Netlist, NetlistNode, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { greatest, groupBy, unique } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { distance, type Point } from "@gavrovesk/protocol/point";
import {
  CONVERTER_INPUT,
  CONVERTER_OUTPUT,
  DIFFERENCE_PIN,
  fnMatches,
  isDriven,
  isLeftOpen,
  OWN_SWITCH_PIN,
  pinFn,
  pinType,
  SWITCH_PIN,
  takesSupply,
} from "../classify/names.js";
import { isCap, isCard, isChip, isCoil, isLed, isRes, isShunt, isTvs, type Told } from "./parts.js";
import { returnsByPins } from "./returns.js";

export interface PinRef {
  ref: string;
  pin: string;
  /** Its function, as `pinFn` gives it. */
  fn: string;
}

export interface NetPin extends PinRef {
  net: string;
  node: NetlistNode;
}

export interface NetTopology {
  /** The fitted parts. */
  parts: ReadonlyMap<string, NetlistPart>;
  /** By reference and pin number, both in the order in which the netlist's nets name them. */
  pinsOf: ReadonlyMap<string, ReadonlyMap<string, NetPin>>;
  /** The pins on a net, in the order of `pinsOf`. */
  on(net: string): readonly NetPin[];
  /** The parts that are drawn but not fitted, with their nets. */
  unfitted: ReadonlyMap<string, readonly string[]>;
  isGround(net: string): boolean;
  /** The nets that feed an IC. */
  rails: ReadonlySet<string>;
  /** Those that a chip makes for itself: only its capacitors hang there, and the coil that the current comes through. */
  ownRails: ReadonlySet<string>;
  /** What switches a load's supply pin towards ground, by its net: a sensor's heater has one at VH-. */
  lowSides: ReadonlyMap<string, NetPin>;
  /** The nets that the class rows call power. */
  power: ReadonlySet<string>;
  supplyPins: readonly PinRef[];
}

/** A pin by its part's reference and its number. */
export type Pin = Pick<PinRef, "ref" | "pin">;

/** How far the copper of two pins is apart on the board, in mm; infinite while one of them is not there. */
export type PinGap = (one: Pin, other: Pin) => number;

/** Before there is a board. */
export const nowhere: PinGap = () => Number.POSITIVE_INFINITY;

const SUPPLY =
  /^(?:[AD]?VDD|IOVDD|P?VIN|V_?REF|V(?:AA|CC|IO(?!UT)|BAT|REG|BUS|PP|\+))|^IN_\w+$|^VS(?:\d*|[-+_]\w*)$|^(?:BATT?|V?SYS)\d*$/i;
/**
 * What chips call the output of a regulator of their own, or the reference that they make: a symbol may have it as a
 * passive pin, or as anything else.
 */
const OWN_SUPPLY =
  /^(?:DEC(?:\d|[A-Z]{1,3}|OUPLE)|DCOUPL|[UV]_?CAP\w*|[AD]?REG\d?CAP\w*|REFCAP\w*|REG(?:OUT|N|O)?|VR_\w+|C?LDO\d*(?:_?O(?:UT)?)?|INTV\w+|VCORE|V18)$/i;
export const isOwnSupplyName = ({ node }: Pick<NetPin, "node">): boolean => fnMatches(node, OWN_SUPPLY);

/** What older converters call it, such as the LM2596, and every linear regulator its output. */
const PLAIN_OUTPUT = /^OUT(?:PUT)?$/i;
/** What the TPS61200 and the TPS63000 call the ends of their coil. */
const COIL_PIN = /^L\d?$/i;
const NOT_SUPPLY = /^(?:EN|ENABLE|FB|ADJ|SHDN|UVLO|PG|PGOOD|NC)$/i;
/** What only watches a supply: VBUS_DET, VBAT_SENSE, the V_{IN_REG} by which an LT3652 holds a solar panel's voltage. */
const WATCHES = /_(?:DET|MON|OK|SENSE|SNS)$|IN_REG$/i;

export function topology(
  netlist: Netlist,
  ground: ReadonlySet<string> = new Set(),
  power: ReadonlySet<string> = new Set(),
): NetTopology {
  const parts = new Map(netlist.parts.filter(({ dnp }) => !dnp).map((part) => [part.ref, part]));
  const pinsOf = new Map<string, Map<string, NetPin>>();
  for (const { name: net, nodes } of netlist.nets) {
    for (const node of nodes) {
      const { ref, pin } = node;
      if (parts.has(ref))
        pinsOf.set(ref, (pinsOf.get(ref) ?? new Map()).set(pin, { ref, pin, fn: pinFn(node), net, node }));
    }
  }
  const unfitted = new Map(netlist.parts.flatMap(({ ref, dnp }) => (dnp ? [[ref, [] as string[]]] : [])));
  for (const { name, nodes } of netlist.nets) for (const { ref } of nodes) unfitted.get(ref)?.push(name);
  const pins = [...pinsOf.values()].flatMap((own) => [...own.values()]);
  const byNet = groupBy(pins, ({ net }) => net);
  const isKnownGround = (net: string) => ground.has(net) || isNamedGround(net);
  const returns = returnsByPins({ parts, pinsOf }, isKnownGround);
  const isGround = (net: string) => isKnownGround(net) || returns.has(net);
  const isCapToGround = (ref: string) =>
    isCap(parts.get(ref)!) && [...pinsOf.get(ref)!.values()].some(({ net }) => isGround(net));
  const isOwnSupply = ({ ref, net, node }: NetPin) => {
    if (pinType(node) !== "power_out" && !fnMatches(node, OWN_SUPPLY)) return false;
    const others = byNet.get(net)!.filter((pin) => pin.ref !== ref);
    const caps = others.filter((pin) => isCapToGround(pin.ref));
    const coils = others.filter((pin) => isCoil(parts.get(pin.ref)!));
    // What a second coil or a capacitor in the line leads on from there is a signal.
    return caps.length > 0 && coils.length <= 1 && caps.length + coils.length === others.length;
  };
  /** Whether a line comes to a pin over a capacitor alone, as to a radio's filter or amplifier: no current does. */
  const isBlocked = ({ ref, net }: NetPin) => {
    const others = byNet.get(net)!.filter((pin) => pin.ref !== ref && !isTvs(parts.get(pin.ref)!));
    return others.every((pin) => isCap(parts.get(pin.ref)!)) && others.some((pin) => !isCapToGround(pin.ref));
  };
  const isSupplyPin = (pin: NetPin) =>
    !NOT_SUPPLY.test(pin.fn) &&
    !isLeftOpen(pin.node) &&
    !isNamedSwitch({ pinsOf }, pin) &&
    !OWN_SWITCH_PIN.test(pin.fn) &&
    !isFloating({ pinsOf }, pin) &&
    (takesSupply(pin.node) ||
      isOwnSupply(pin) ||
      (SUPPLY.test(pin.fn) && ![DIFFERENCE_PIN, WATCHES].some((other) => other.test(pin.fn))) ||
      (isNamedInput({ pinsOf, isGround }, pin) && !isBlocked(pin)));
  /** An LED with a controller of its own has a supply pin, and others have none. */
  const isFed = (ref: string) => [isChip, isCard, isLed].some((is) => is(parts.get(ref)!));
  const given = { parts, pinsOf, isGround, on: (net: string) => byNet.get(net) ?? [] };
  const lowSides = new Map(
    [...byNet.keys()].flatMap((net) => {
      const pin = isGround(net) ? undefined : lowSideAt(given, net);
      return pin ? [[net, pin] as const] : [];
    }),
  );
  const supplies = pins.filter(
    (pin) => isFed(pin.ref) && !isGround(pin.net) && !lowSides.has(pin.net) && isSupplyPin(pin),
  );
  return {
    ...given,
    unfitted,
    rails: new Set(supplies.map(({ net }) => net)),
    ownRails: new Set(supplies.filter(isOwnSupply).map(({ net }) => net)),
    lowSides,
    power,
    // What clamps a rail takes no current from it.
    supplyPins: supplies
      .filter(({ ref }) => !isTvs(parts.get(ref)!))
      .map(pinRef)
      .sort((a, b) => naturalOrder(a.ref, b.ref) || naturalOrder(a.pin, b.pin)),
  };
}

/** A netlist's parts as though all were fitted. */
export const allFitted = ({ parts }: Pick<Netlist, "parts">): NetlistPart[] =>
  parts.map(({ dnp: _, unmarked: _only, ...part }) => part);

export const pinRef = ({ ref, pin, fn }: PinRef): PinRef => ({ ref, pin, fn });

export const pinsOfPart = (t: Pick<NetTopology, "pinsOf">, ref: string): NetPin[] => [
  ...(t.pinsOf.get(ref)?.values() ?? []),
];

/** The net of each of a part's pins, so a net may repeat. */
export const netsOf = (t: Pick<NetTopology, "pinsOf">, ref: string): string[] =>
  pinsOfPart(t, ref).map(({ net }) => net);

/** Asks of a part what it is. The plan may name one that is gone. */
export const partIs = (t: Pick<NetTopology, "parts">, ref: string, is: (part: Told) => boolean): boolean => {
  const part = t.parts.get(ref);
  return part !== undefined && is(part);
};

export const isSupply = (t: NetTopology, net: string): boolean => t.rails.has(net) || t.power.has(net);

/** A part's nets but for grounds and rails. */
export const linesOf = (t: NetTopology, ref: string): string[] =>
  netsOf(t, ref).filter((net) => !t.isGround(net) && !isSupply(t, net));

/**
 * Two pins of one chip whose lines a capacitor, a resistor or a coil joins, as a difference's filter, a
 * pair's terminator and a receiver's match do: it belongs where both ways are short. Of several chips, that which takes
 * the lines in; none that only drives them.
 */
export function pinsAcross(t: NetTopology, ref: string): [NetPin, NetPin] | undefined {
  const nets = unique(netsOf(t, ref));
  const [one, other] = [isCap, isRes, isCoil].some((is) => partIs(t, ref, is)) ? nets : [];
  if (!one || !other || nets.length > 2 || linesOf(t, ref).length < 2) return;
  const pairs = t.on(one).flatMap((pin): [NetPin, NetPin][] => {
    const second = isIc(pin.ref) && t.on(other).find((each) => each.ref === pin.ref);
    return second ? [[pin, second]] : [];
  });
  const taken = pairs.filter((pair) => !pair.every(({ node }) => isDriven(node)));
  return greatest(taken, (pair) => pair.filter(({ node }) => node.type === "input").length);
}

/** Whether a net is what a processor's or a radio's own small converter switches: it couples into little. */
export const isOwnSwitch = (t: Pick<NetTopology, "on">, net: string): boolean =>
  t.on(net).some(({ fn }) => OWN_SWITCH_PIN.test(fn));

/** Whether a high side's driver has its output's return at a pin, which swings with that: VS beside VB. */
const isFloating = (t: Pick<NetTopology, "pinsOf">, { ref, fn, node }: NetPin): boolean =>
  /^VS\d?$/i.test(fn) &&
  pinType(node) !== "power_in" &&
  [...t.pinsOf.get(ref)!.values()].some((own) => own.fn.toUpperCase() === fn.toUpperCase().replace("S", "B"));

/**
 * Whether a pin is called as a converter's switch pin is. An L1 is one beside an input and an output: a
 * radio has one for its oscillator.
 */
function isNamedSwitch(t: Pick<NetTopology, "pinsOf">, { ref, fn }: PinRef): boolean {
  if (SWITCH_PIN.test(fn)) return true;
  const own = COIL_PIN.test(fn) ? [...t.pinsOf.get(ref)!.values()] : [];
  return [CONVERTER_INPUT, CONVERTER_OUTPUT].every((name) => own.some((pin) => name.test(pin.fn)));
}

/**
 * Whether a converter switches its coil at a pin: by its name, or by the coil and the catch diode at a plain output.
 */
export function isSwitchPin(t: NetTopology, pin: NetPin): boolean {
  const { ref, fn, net } = pin;
  if (!isIc(ref)) return false;
  if (isNamedSwitch(t, pin)) return true;
  if (!PLAIN_OUTPUT.test(fn) || t.isGround(net)) return false;
  const parts = t.on(net).map((pin) => t.parts.get(pin.ref)!);
  // One that makes a negative supply has its ground pin there.
  const isLower = (other: string) =>
    t.isGround(other) || t.on(other).some((own) => own.ref === ref && own.fn === "GND");
  const toGround = parts.filter((part) => netsOf(t, part.ref).some(isLower));
  return (
    parts.some(isCoil) &&
    toGround.some((part) => prefixOf(part.ref) === "D" && !isTvs(part) && !isLed(part)) &&
    // A steady output has one.
    !toGround.some(isCap)
  );
}

/**
 * Whether a pin is called as a converter's input is. So are the logic inputs of a motor's or a gate's driver, and those
 * of an amplifier, but another pin feeds these.
 */
export function isNamedInput(t: Pick<NetTopology, "pinsOf" | "isGround">, { ref, fn, node }: NetPin): boolean {
  if (!CONVERTER_INPUT.test(fn)) return false;
  const isFed = (other: NetPin) => takesSupply(other.node) && !t.isGround(other.net);
  return !(node.type === "input" && /^IN\d*$/i.test(fn) && [...t.pinsOf.get(ref)!.values()].some(isFed));
}

/** Whether a converter takes its current in at a pin: at its supply pin where none is called so. */
export function isInputPin(t: NetTopology, pin: NetPin): boolean {
  const isNamed = (own: NetPin) => isNamedInput(t, own);
  return isNamed(pin) || (takesSupply(pin.node) && !pinsOfPart(t, pin.ref).some(isNamed));
}

/**
 * Where a converter that switches both ends of its coil, to step up and down, has the second one; none of any other.
 */
export function secondSwitchPin(t: NetTopology, ic: string): NetPin | undefined {
  const [first, ...others] = pinsOfPart(t, ic).filter((pin) => isSwitchPin(t, pin));
  const coils = first ? t.on(first.net).filter(({ ref }) => partIs(t, ref, isCoil)) : [];
  const behind = coils.flatMap(({ ref }) => netsOf(t, ref));
  return others.find(({ net }) => net !== first!.net && behind.includes(net));
}

/**
 * The output of a boost converter that needs no diode: its coil hangs at its only input, or is switched at both ends.
 */
export function boostOutput(t: NetTopology, ic: string): NetPin | undefined {
  const pins = pinsOfPart(t, ic).filter(({ net }) => !t.isGround(net));
  const node = pins.find((pin) => isSwitchPin(t, pin))?.net;
  if (node === undefined) return;
  const coils = t.on(node).filter(({ ref }) => partIs(t, ref, isCoil));
  const behind = coils.flatMap(({ ref }) => netsOf(t, ref)).filter((net) => net !== node);
  const inputs = pins.filter((pin) => pin.net !== node && isInputPin(t, pin));
  const isBoost = inputs.length > 0 && inputs.every(({ net }) => behind.includes(net));
  if (!isBoost && !secondSwitchPin(t, ic)) return;
  return pins.find(({ fn, net }) => CONVERTER_OUTPUT.test(fn) && !behind.includes(net));
}

/** Whether a transistor is switched by a pin. */
export const isControl = ({ fn }: PinRef): boolean => /^(?:G|GATE|B|BASE)\d*$/i.test(fn);

/**
 * The gate or base of the transistor between whose control pin and source or emitter a part lies, as a clamp or what
 * slows the switching does. A level shifter's gate lies at a supply, which needs neither.
 */
export function controlledAcross(t: NetTopology, ref: string): NetPin | undefined {
  const nets = unique(netsOf(t, ref));
  /** A part may hold two transistors: G1 belongs to S1. */
  const unit = ({ fn }: PinRef) => /\d*$/.exec(fn)![0];
  const isSourceOf = (gate: NetPin) => (pin: NetPin) =>
    /^(?:S|SOURCE|E|EMITTER)\d*$/i.test(pin.fn) && unit(pin) === unit(gate) && pin.net !== gate.net;
  if (nets.length !== 2) return;
  return nets
    .flatMap((net) => (t.isGround(net) || isSupply(t, net) ? [] : t.on(net)))
    .filter((pin) => prefixOf(pin.ref) === "Q" && isControl(pin))
    .find((gate) => pinsOfPart(t, gate.ref).some((pin) => nets.includes(pin.net) && isSourceOf(gate)(pin)));
}

/** What a netlist tells before its rails are known. */
type Joined = Pick<NetTopology, "parts" | "pinsOf" | "isGround" | "on">;

/** The pin of a transistor that draws a line to ground, be it over the shunt that the current is measured by. */
export function drawnDownAt(t: Joined, net: string): NetPin | undefined {
  const isReturn = (other: string) =>
    t.isGround(other) || t.on(other).some(({ ref }) => partIs(t, ref, isShunt) && netsOf(t, ref).some(t.isGround));
  return t
    .on(net)
    .find(
      (pin) =>
        prefixOf(pin.ref) === "Q" &&
        !isControl(pin) &&
        pinsOfPart(t, pin.ref).some(
          (other) => other.net !== net && !isControl(other) && isReturn(other.net) && isSameOfTwo(pin, other),
        ),
    );
}

/**
 * What switches the current of a load on its way to ground, where no supply comes in: the load has it at another pin.
 * Symbols call both ends of a heater a power input.
 */
function lowSideAt(t: Joined, net: string): NetPin | undefined {
  const loads = t.on(net).filter(({ ref, node }) => isIc(ref) && takesSupply(node));
  const isFedElsewhere = ({ ref }: NetPin) =>
    pinsOfPart(t, ref).some((pin) => pin.net !== net && !t.isGround(pin.net) && takesSupply(pin.node));
  if (loads.length === 0 || !loads.every(isFedElsewhere)) return;
  const low = drawnDownAt(t, net) ?? t.on(net).find(({ ref, node }) => isIc(ref) && node.type === "open_collector");
  /** The load's own diode leads away from there, and a lamp beside it has its current from the same supply. */
  const bringsNone = ({ ref, fn }: NetPin) =>
    ref === low?.ref ||
    partIs(t, ref, isCap) ||
    partIs(t, ref, isLed) ||
    (prefixOf(ref) === "D" && /^A\d*$/i.test(fn)) ||
    netsOf(t, ref).every((other) => other === net);
  return t.on(net).every((pin) => loads.includes(pin) || bringsNone(pin)) ? low : undefined;
}

/**
 * Whether pins belong to the same transistor where a part holds two: a half bridge has its supply at
 * one, its ground at the other.
 */
export function isSameOfTwo(...pins: [Pick<PinRef, "fn">, Pick<PinRef, "fn">]): boolean {
  const [own, others] = pins.map(({ fn }) =>
    fn.split("/").flatMap((name) => /^[BCDEGS]([12NP])$/i.exec(name)?.[1] ?? []),
  );
  return own!.length === 0 || others!.length === 0 || own!.some((each) => others!.includes(each));
}

/** The distance; infinite when a point is missing. */
export const apart = (a: Point | null | undefined, b: Point | null | undefined): number =>
  a && b ? distance(a, b) : Number.POSITIVE_INFINITY;

/** Orders distances; two infinite ones tie. */
export const nearerFirst = (a: number, b: number): number => (a === b ? 0 : a - b);
