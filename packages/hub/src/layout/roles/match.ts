// The matching networks of RF lines: coils, capacitors and 0 Ω links between an antenna or a socket and the chip, or
// the balun before it. All their nets are one line, and they stand in a row from the chip on.

import { once } from "@gavrovesk/kicad/util";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import type { Netlist, NetlistNet, NetlistNode } from "@gavrovesk/protocol/kicad/reports";
import { groupBy } from "@gavrovesk/protocol/lists";
import { valueNumber } from "@gavrovesk/protocol/partvalue";
import {
  ANALOG_PIN,
  DIFFERENCE_PIN,
  fnMatches,
  isAntenna,
  isCoaxial,
  isRfEnd,
  isRfPin,
  pinType,
} from "../classify/names.js";
import { isBalun, isCap, isChip, isCoil, isInductor, isRes, isTvs, type Told } from "./parts.js";
import { allFitted, isSupply, type NetPin, type NetTopology, netsOf, pinsOfPart, topology } from "./topology.js";

/** A net of more pins leads elsewhere. */
export const MOST_PINS = 6;

const ZERO_OHMS = /^0(?:[.,R]0*)?\s*(?:R|\u03a9|\u2126|ohms?)?$/i;

/** Whether a part may stand in an RF line, or beside it, as a piece of its match. */
export const isMatching = (part: Told): boolean => isCap(part) || isCoil(part) || isLink(part);

export const isLink = (part: Told): boolean => isRes(part) && ZERO_OHMS.test(part.value);

const isAtChip = (t: NetTopology, { ref }: NetPin): boolean => isIc(ref) || isBalun(t.parts.get(ref)!);

/** The nets between the ends of RF lines and their chips, each with the part that it lies behind. */
export const matchedNets = (t: NetTopology, ends: readonly string[]): Map<string, string> =>
  waysToChips(t, ends, (net) => !hasChip(t, net));

/** The nets between the switches of RF lines and the chips behind them, likewise. */
export const switchedNets = (t: NetTopology, lines: readonly string[]): Map<string, string> =>
  waysToChips(t, lines, (net) => t.on(net).some((pin) => isRfPort(t, pin)));

/**
 * The nets to which a chip's own RF pin leads over a capacitor, each with that: they are the same line, whatever the chip
 * there calls its pin. A coil may lead to the pin that biases this one.
 */
export function coupledNets(t: NetTopology, lines: readonly string[]): Map<string, string> {
  const found = new Map<string, string>();
  for (const line of lines) {
    const chips = t.on(line).flatMap(({ ref, node }) => (isIc(ref) && isRfPin(node) ? ref : []));
    if (chips.length === 0) continue;
    for (const { ref } of t.on(line).filter((pin) => isCap(t.parts.get(pin.ref)!)))
      for (const next of netsOf(t, ref)) {
        const pins = t.on(next);
        const isOn = pins.some((pin) => isAtChip(t, pin) && !chips.includes(pin.ref));
        if (isOn && !t.isGround(next) && !isSupply(t, next) && pins.length <= MOST_PINS) found.set(next, ref);
      }
  }
  return found;
}

/**
 * The nets that lead to a balun: what lies before that is as the chip's maker draws it, and of no known impedance. One of
 * single parts has a coil from line to line, which no other pair could work with.
 */
export const balancedLines = once(({ parts, nets }: Netlist): ReadonlySet<string> => {
  const known = new Map(parts.map((part) => [part.ref, part]));
  const those = (test: (part: Told) => boolean, { nodes }: NetlistNet) =>
    nodes.flatMap(({ ref }) => (known.has(ref) && test(known.get(ref)!) ? ref : []));
  const atBaluns = nets.filter((net) => those(isBalun, net).length > 0);
  const ends = groupBy(
    nets.flatMap((net) => those(isCoil, net).map((coil) => ({ coil, net }))),
    ({ coil }) => coil,
  );
  const joined = [...ends.values()].flatMap((own) => {
    const [one, other] = own.map(({ net }) => net);
    if (own.length !== 2 || one === other) return [];
    const chips = those(isChip, one!);
    return those(isChip, other!).some((ref) => chips.includes(ref)) ? [one!, other!] : [];
  });
  return new Set([...atBaluns, ...joined].map(({ name }) => name));
});

/**
 * The nets between baluns and their chips, each with both: a transmitter's or a bias line may lead there beside the
 * pair. Parts of the match may stand between. The chip on the balun's other side is an antenna's switch.
 */
export function balunNets(t: NetTopology): Map<string, { balun: string; chip: string }> {
  const isLine = (net: string) => !t.isGround(net) && !isSupply(t, net) && t.on(net).length <= MOST_PINS;
  const chipOn = (net: string) => t.on(net).find(({ ref }) => isChip(t.parts.get(ref)!))?.ref;
  const found = new Map<string, { balun: string; chip: string }>();
  for (const [balun, part] of t.parts) {
    if (!isBalun(part)) continue;
    for (const net of netsOf(t, balun).filter(isLine)) {
      const behind = t.on(net).flatMap(({ ref }) => (isMatching(t.parts.get(ref)!) ? netsOf(t, ref) : []));
      for (const next of chipOn(net) ? [net] : behind.filter(isLine)) {
        const chip = chipOn(next);
        if (chip) for (const each of [net, next]) found.set(each, { balun, chip });
      }
    }
  }
  return found;
}

/** The common port of a switch, and the others. */
const RF_COMMON = /^RFC(?:OM)?$/i;
const RF_PORT = /^(?:RF|J)\d$/i;

/** Whether a switch leads an RF line on at a pin, in KiCad's library of whatever name. What sets it are inputs. */
export function isRfPort(t: NetTopology, { ref, fn, node }: NetPin): boolean {
  if (t.parts.get(ref)?.lib?.startsWith("RF_Switch:")) return pinType(node) === "passive";
  if (!isIc(ref)) return false;
  if (RF_COMMON.test(fn)) return true;
  // A processor's RF2 is a port of another kind, and no passive pin. Many older symbols of switches have none, either.
  return RF_PORT.test(fn) && (isPassiveRf(fn, node) || pinsOfPart(t, ref).some((own) => RF_COMMON.test(own.fn)));
}

const isPassiveRf = (fn: string, node: NetlistNode) => /^RF/i.test(fn) && pinType(node) === "passive";

const hasChip = (t: NetTopology, net: string) => t.on(net).some((pin) => isAtChip(t, pin));

function waysToChips(t: NetTopology, ends: readonly string[], isStart: (end: string) => boolean): Map<string, string> {
  const found = new Map<string, string>();
  const ways = new Map<string, { from: string; ref: string } | null>(ends.map((net) => [net, null]));
  const starts = new Set(ends.filter(isStart));
  // A set that grows while it is walked gives what was added, too.
  const reached = new Set(starts);
  for (const net of reached) {
    if (hasChip(t, net) && !starts.has(net)) continue;
    for (const { ref } of t.on(net)) {
      if (!isMatching(t.parts.get(ref)!)) continue;
      for (const next of netsOf(t, ref)) {
        // The chip's own pin may be named as an end, too.
        const isGoal = next !== net && ways.get(next) === null && hasChip(t, next) && !found.has(next);
        if ((ways.has(next) && !isGoal) || t.isGround(next) || isSupply(t, next) || t.on(next).length > MOST_PINS)
          continue;
        if (!isGoal) ways.set(next, { from: net, ref });
        reached.add(next);
        // A choke that brings a supply leads to no chip.
        if (!hasChip(t, next)) continue;
        found.set(next, ref);
        for (let on = net, way = ways.get(on); way; on = way.from, way = ways.get(on)) found.set(on, way.ref);
      }
    }
  }
  return found;
}

/**
 * A netlist's topology. The places of a matching network that stay empty until somebody has measured are among its
 * parts: they stand in the line, too.
 */
export function matchedTopology(netlist: Netlist, ...named: [ground: Set<string>, power: Set<string>]): NetTopology {
  const t = topology(netlist, ...named);
  const fitted = allFitted(netlist);
  if (t.parts.size === fitted.length) return t;
  const match = matchParts(topology({ ...netlist, parts: fitted }, ...named));
  const parts = netlist.parts.map((part, i) => (match.has(part.ref) ? fitted[i]! : part));
  const known = new Map(netlist.parts.map((part) => [part.ref, part]));
  const matched = topology({ ...netlist, parts }, ...named);
  return { ...matched, parts: new Map([...matched.parts.keys()].map((ref) => [ref, known.get(ref)!])) };
}

/**
 * The parts of matching networks from the chip on, each with the pin that it stands at: the chip's, or that of the part
 * before it.
 */
export const matchParts = once((t: NetTopology): ReadonlyMap<string, NetPin> => {
  const pins = [...t.pinsOf.keys()].flatMap((ref) => pinsOfPart(t, ref));
  // An antenna or a socket has its shield or its foot on ground.
  const isLine = ({ ref, node, net }: NetPin) =>
    isRfEnd(node, t.parts.get(ref)!) && !t.isGround(net) && !probePin(t, net);
  const ends = pins.filter(isLine).map(({ net }) => net);
  const lines = new Set([...ends, ...matchedNets(t, ends).keys()]);
  const anchors = new Map<string, NetPin>();
  const row = [...lines].flatMap((net) => t.on(net).find((pin) => isAtChip(t, pin)) ?? []);
  for (const { ref } of row)
    if (!isChip(t.parts.get(ref)!)) for (const [part, pin] of balancedParts(t, ref, lines)) anchors.set(part, pin);
  for (const pin of row)
    for (const { ref } of t.on(pin.net)) {
      const beyond = pinsOfPart(t, ref).find(({ net }) => net !== pin.net);
      if (ref === pin.ref || anchors.has(ref) || !beyond || !isMatching(t.parts.get(ref)!)) continue;
      if (!t.isGround(beyond.net) && !lines.has(beyond.net)) continue;
      anchors.set(ref, pin);
      if (lines.has(beyond.net)) row.push(beyond);
    }
  return anchors;
});

/** Symbols of chips that measure or amplify slowly. */
const SLOW_CHIP = /^(?:Amplifier_|Comparator|Analog_|Sensor)/;
/**
 * The least that ends a cable, in Ω, the most to ground, and the most in series: 100 Ω there only
 * part an amplifier from its load.
 */
const TERMINATION = { least: 45, shunt: 110, series: 80 };

/**
 * The pin of an amplifier or a converter that a coaxial socket's line leads to, as that of an electrode does: such a
 * line is no RF line. None where the line is terminated at either end, or where anything else may want its 50 Ω.
 */
export function probePin(t: NetTopology, net: string): NetPin | undefined {
  if (t.isGround(net) || !t.on(net).some(({ ref }) => isCoaxial(t.parts.get(ref)!.footprint))) return undefined;
  const pins: NetPin[] = [];
  const line = new Set([net]);
  // Nets that are met on the way are walked too.
  for (const on of line) {
    for (const pin of t.on(on)) {
      const part = t.parts.get(pin.ref)!;
      if (isRfPin(pin.node) || isAntenna(part) || isBalun(part)) return undefined;
      if (isIc(pin.ref) && !isTvs(part)) pins.push(pin);
      if (!isRes(part) && !isCap(part) && !isInductor(part)) continue;
      const others = netsOf(t, pin.ref).filter((next) => next !== on);
      const ohms = isRes(part) ? valueNumber(part.value) : null;
      const most = TERMINATION[others.some(t.isGround) ? "shunt" : "series"];
      if (ohms !== null && ohms >= TERMINATION.least && ohms <= most) return undefined;
      for (const next of others)
        if (!t.isGround(next) && !isSupply(t, next) && t.on(next).length <= MOST_PINS) line.add(next);
    }
  }
  const isSlow = ({ ref, node }: NetPin) =>
    SLOW_CHIP.test(t.parts.get(ref)!.lib ?? "") || fnMatches(node, ANALOG_PIN) || fnMatches(node, DIFFERENCE_PIN);
  return pins.every(isSlow) ? pins[0] : undefined;
}

/** A balun, after the parts between it and its chip, each with the pin that it stands at. */
function balancedParts(t: NetTopology, balun: string, lines: ReadonlySet<string>): [ref: string, at: NetPin][] {
  const chipOn = (net: string) => t.on(net).find(({ ref }) => isChip(t.parts.get(ref)!));
  const sides = pinsOfPart(t, balun).filter(({ net }) => !t.isGround(net) && !isSupply(t, net) && !lines.has(net));
  const between = sides.flatMap(({ net }) =>
    t.on(net).flatMap((pin): { at: NetPin; pin: NetPin }[] => {
      const beyond = isMatching(t.parts.get(pin.ref)!) && pinsOfPart(t, pin.ref).find((other) => other.net !== net);
      const at = beyond ? chipOn(beyond.net) : undefined;
      return at ? [{ at, pin }] : [];
    }),
  );
  const before = between[0]?.pin ?? sides.flatMap(({ net }) => chipOn(net) ?? [])[0];
  return before ? [...between.map(({ at, pin }): [string, NetPin] => [pin.ref, at]), [balun, before]] : [];
}
