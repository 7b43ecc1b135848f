// The nets that carry the mains: what an AC/DC converter takes in, or a connector by the names L and N or by its value,
// and whatever no isolator keeps apart from that. By their pins they are supplies or signals like any others.

import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { TOUCHED_VOLTS } from "../ipc.js";
import {
  COIL_PIN,
  isConnector,
  isFuse,
  isHighOhmic,
  isInductor,
  isJumper,
  isLed,
  isMainsConverter,
  isMechanical,
  isRelay,
  isRes,
  isSwitch,
  isTransformer,
  isTvs,
  isVariable,
  libraryText,
  type Told,
} from "../roles/parts.js";
import { groundSides } from "../roles/sides.js";
import { isControl, type NetPin, type NetTopology, netsOf, partIs, pinsOfPart } from "../roles/topology.js";
import { dividedFrom } from "./divided.js";
import { AC_PIN, EARTH, MEASURED_CURRENT, ownName, pinType } from "./names.js";

/** One of these alone is anything. */
const [LIVE, NEUTRAL] = [/^(?:AC_?)?(?:L|LINE|LIVE)(?:_?IN)?$/i, /^(?:AC_?)?(?:N|NEUTRAL)(?:_?IN)?$/i];
/** What a terminal or a varistor is for, by its value: "Fan 230 V", 275VAC. */
export const AC_VOLTS = /(?<![\d.,])(?:1[0-3]|2\d)\d ?V(?! ?DC)/i;
const TRIAC = /\bTriac_Thyristor:/;
/** Optocouplers and digital isolators, whose package has one side for each half of its pins: by library, words or value. */
const ISOLATOR =
  /\b(?:Isolator|Relay_SolidState):|opto-?(?:coupler|isolator|triac)|\bdigital isolator|\b(?:PC8[1-4]7|EL8[1-5]7|LTV-?8[1-4]\d|TLP\d{3}|MOC3\d{3}|4N[23]\d|6N13\d|H11[A-Z]{1,2}\d)/i;
export const isIsolator = (part: Told): boolean =>
  ISOLATOR.test(`${libraryText(part)} ${part.value} ${part.fields?.Description ?? ""}`);
/** Which of its pins are one side's, no symbol tells. */
const isApart = (part: Told): boolean => isTransformer(part) || /\bConverter_DCDC:/.test(libraryText(part));

const PEAK_VOLTS = 325;
/** The voltage that a class row of such nets needs. */
export const PEAK = `the peak (230 V AC: ${PEAK_VOLTS} V)`;

interface MainsNet {
  /** What takes it in. */
  pin: NetPin;
  /** Whether a load's current flows there: not behind a resistor or in a chip. */
  isLine: boolean;
}

export function mainsNets(t: NetTopology): Map<string, MainsNet> {
  const found = new Map<string, MainsNet>();
  const add = (net: string, pin: NetPin, isLine = true) => found.set(net, { pin, isLine });
  for (const [ref, part] of t.parts) {
    const pins = pinsOfPart(t, ref);
    const named = [LIVE, NEUTRAL].map((name) => pins.filter(({ net }) => name.test(ownName(net)) && !isHeard(t, net)));
    if (isConnector(part) && named.every(({ length }) => length > 0)) for (const pin of named.flat()) add(pin.net, pin);
    const isRated = (isConnector(part) || isVariable(part)) && AC_VOLTS.test(part.value);
    for (const pin of pins)
      if (
        (isMainsConverter(part) && pin.node.type === "power_in") ||
        AC_PIN.test(pin.fn) ||
        (isRated && !found.has(pin.net) && !isEarthed(t, pin.net) && !t.rails.has(pin.net))
      )
        add(pin.net, pin);
  }
  if (found.size === 0) return found;
  // Where another ground is kept apart from it, that behind a rectifier is none that may be touched.
  const isKeptApart = groundSides(t).size > 0;
  // A map that grows while it is walked gives what was added, too.
  for (const [net, { pin }] of found)
    for (const { ref } of t.on(net))
      for (const next of passedOn(t, ref))
        if (!found.has(next) && (!t.isGround(next) || (isKeptApart && partIs(t, ref, isRectifier)))) add(next, pin);
  for (const [ref, part] of t.parts)
    if (isTransformer(part)) for (const { net, pin } of joinedHalves(t, ref, found)) add(net, pin);
  // Of what measures them, the last resistor alone has a harmless voltage.
  for (const [line, { pin }] of [...found])
    for (const [net, share] of dividedFrom(t, line))
      if (!found.has(net) && share * PEAK_VOLTS > TOUCHED_VOLTS) add(net, pin, false);
  // A load hangs at a terminal, whatever switches it.
  for (const [net, pin] of afloat(t, found))
    add(
      net,
      pin,
      t.on(net).some(({ ref }) => partIs(t, ref, isConnector)),
    );
  return found;
}

/**
 * The grounds that a link or a shunt joins to the mains, as an energy meter's own, each with that part and the line. All
 * that hangs there is live, and has but a few volts against its ground: a class for the mains would keep a chip's pins
 * from one another.
 */
export function liveGrounds(
  t: NetTopology,
  lines: ReadonlyMap<string, MainsNet>,
): Map<string, { ref: string; line: string }> {
  const found = new Map<string, { ref: string; line: string }>();
  for (const [line, { isLine }] of lines)
    for (const { ref } of isLine ? t.on(line) : []) {
      if (!partIs(t, ref, isLink)) continue;
      for (const net of netsOf(t, ref)) if (t.isGround(net) && !lines.has(net)) found.set(net, { ref, line });
    }
  return found;
}

/** Where the two halves of a transformer's winding meet, between its pins at the mains, and nothing else is. */
function joinedHalves(t: NetTopology, ref: string, lines: ReadonlyMap<string, MainsNet>) {
  const pins = pinsOfPart(t, ref);
  const live = pins.filter(({ net }) => lines.has(net));
  const isBetween = ({ pin, net }: NetPin) =>
    !lines.has(net) &&
    t.on(net).every((other) => other.ref === ref) &&
    live.some((own) => Number(own.pin) < Number(pin)) &&
    live.some((own) => Number(own.pin) > Number(pin));
  return pins.filter(isBetween).map(({ net }) => ({ net, pin: lines.get(live[0]!.net)!.pin }));
}

/** Whether a chip's signal pin is on a net: a joystick has its lines N and L, too. */
const isHeard = (t: NetTopology, net: string): boolean =>
  t
    .on(net)
    .some(
      ({ ref, node }) =>
        isIc(ref) &&
        !isMainsConverter(t.parts.get(ref)!) &&
        ["input", "output", "bidirectional", "tri_state"].includes(pinType(node)),
    );

/** The nets that a part joins for the mains' current. */
function passedOn(t: NetTopology, ref: string): string[] {
  const part = t.parts.get(ref)!;
  if (isIsolator(part)) return [];
  if (isRelay(part))
    return pinsOfPart(t, ref).flatMap(({ pin, net }) => (COIL_PIN.test(pin) || isDriven(t, net) ? [] : net));
  if (TRIAC.test(libraryText(part)) || prefixOf(ref) === "Q")
    return pinsOfPart(t, ref).flatMap((pin) => (isControl(pin) ? [] : pin.net));
  const measured = pinsOfPart(t, ref).flatMap(({ fn, net }) => (MEASURED_CURRENT.test(fn) ? net : []));
  if (measured.length > 0) return measured;
  const isJoining = [isFuse, isSwitch, isInductor, isVariable, isRectifier, isLink].some((is) => is(part));
  return isJoining ? netsOf(t, ref) : [];
}

/** A shunt, or what limits the inrush, too. */
const isLink = (part: Told): boolean => isJumper(part) || (isRes(part) && !isHighOhmic(part));

const isRectifier = (part: Told): boolean => prefixOf(part.ref) === "D" && !isLed(part) && !isTvs(part);

/**
 * What hangs on the mains by a resistor, a capacitor or a chip is as live as they are, unless it is held to a ground, as
 * what measures them is.
 */
function afloat(t: NetTopology, lines: ReadonlyMap<string, MainsNet>): Map<string, NetPin> {
  const found = new Map<string, NetPin>();
  const held = new Set<string>();
  const isKnown = (net: string) => lines.has(net) || found.has(net);
  const isHeld = (net: string) => held.has(net) || isEarthed(t, net);
  const next = (net: string) => t.on(net).flatMap((own) => joinedAt(t, own).filter((other) => !isKnown(other)));
  for (const [line, { pin }] of lines)
    for (const start of next(line)) {
      if (isKnown(start) || held.has(start)) continue;
      const behind = new Set([start]);
      for (const net of behind) for (const other of next(net)) behind.add(other);
      const isAfloat = ![...behind].some(isHeld);
      for (const net of behind) {
        if (!isAfloat) held.add(net);
        // A chip's pin that is left open needs no class.
        else if (t.on(net).length > 1) found.set(net, pin);
      }
    }
  return found;
}

const isEarthed = (t: NetTopology, net: string): boolean =>
  t.isGround(net) ||
  EARTH.test(ownName(net)) ||
  t.on(net).some(({ ref, fn }) => EARTH.test(fn) || partIs(t, ref, isMechanical));

/** The nets that a part does not isolate from one of its pins. */
function joinedAt(t: NetTopology, { ref, pin, net }: NetPin): string[] {
  const part = t.parts.get(ref)!;
  if (isConnector(part) || isMainsConverter(part) || isApart(part)) return [];
  if (isIsolator(part)) {
    const numbers = pinsOfPart(t, ref).map((own) => Number(own.pin));
    const isFirstHalf = (number: number) => number <= Math.max(...numbers) / 2;
    return pinsOfPart(t, ref).flatMap((own) =>
      isFirstHalf(Number(own.pin)) === isFirstHalf(Number(pin)) ? own.net : [],
    );
  }
  const contacts = passedOn(t, ref);
  if (!isRelay(part) && !pinsOfPart(t, ref).some(({ fn }) => MEASURED_CURRENT.test(fn))) return netsOf(t, ref);
  return contacts.includes(net) ? contacts : [];
}

/** Whether a relay is driven from a net, or fed: by a chip, also through a resistor, or by a transistor. */
function isDriven(t: NetTopology, net: string): boolean {
  const hasChip = (on: string) => t.on(on).some(({ ref }) => isIc(ref) && !isMainsConverter(t.parts.get(ref)!));
  const isDriving = ({ ref }: NetPin) =>
    ["Q", "D"].includes(prefixOf(ref)) || (partIs(t, ref, isRes) && netsOf(t, ref).some(hasChip));
  return hasChip(net) || t.on(net).some(isDriving);
}
