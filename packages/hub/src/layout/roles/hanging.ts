// Small groups that hang on a chip by one signal and serve people, not the chip: a lamp with its resistor, a button
// with its pull-up, a buzzer with its driver. They belong together, and need not be near the pin.

import { once } from "@gavrovesk/kicad/util";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { sortedNames, unique } from "@gavrovesk/protocol/lists";
import { ohmsOf } from "@gavrovesk/protocol/partvalue";
import { ANALOG_PIN, fnMatches, isOutputPin } from "../classify/names.js";
import { farads, isCap, isConnector, isHighOhmic, isLed, isRelay, isRes, isSounder, isSwitch } from "./parts.js";
import { FEEDBACK, type PassiveRole } from "./passives.js";
import {
  drawnDownAt,
  isControl,
  isSupply,
  type NetPin,
  type NetTopology,
  netsOf,
  type PinRef,
  partIs,
  pinsAcross,
  pinsOfPart,
} from "./topology.js";

export interface Hanging {
  /** The chip's pin. */
  at: NetPin;
  refs: string[];
}

/**
 * A part's lines, those among them that a transistor switches for its load alone: the plan may call such a net power,
 * for the width of its tracks.
 */
export const leadsOf = (t: NetTopology, ref: string): string[] =>
  netsOf(t, ref).filter((net) => !t.isGround(net) && (!isSupply(t, net) || isSwitched(t, net)));

function isSwitched(t: NetTopology, net: string): boolean {
  const pins = t.rails.has(net) ? [] : t.on(net);
  return (
    pins.some((pin) => prefixOf(pin.ref) === "Q" && !isControl(pin)) &&
    !pins.some((pin) => isIc(pin.ref) || isConnector(t.parts.get(pin.ref)!))
  );
}

/** The pin of a relay's coil that a transistor switches or a diode lies across: what drives a coil stands at it. */
export function coilPin(t: NetTopology, ref: string): NetPin | undefined {
  if (!["Q", "D"].includes(prefixOf(ref))) return;
  return pinsOfPart(t, ref)
    .filter((pin) => !isControl(pin) && !t.isGround(pin.net) && isSwitched(t, pin.net))
    .flatMap(({ net }) => t.on(net))
    .find((pin) => partIs(t, pin.ref, isRelay));
}

/**
 * Where a diode belongs through which a load's current goes on when its transistor switches it off: at the relay's
 * coil, else at the transistor, as the load is beyond a terminal.
 */
export function freewheelPin(t: NetTopology, ref: string): NetPin | undefined {
  const nets = prefixOf(ref) === "D" && !partIs(t, ref, isLed) ? netsOf(t, ref) : [];
  if (nets.some(t.isGround) || nets.some((net) => isFedBy(t, net, ref))) return;
  const [switching] = nets.flatMap((net) => drawnDownAt(t, net) ?? []);
  return switching && (coilPin(t, ref) ?? switching);
}

/**
 * Whether a diode brings a net all that chips take there, as one against a reversed battery does: the load that a
 * transistor draws from that battery isn't between its ends.
 */
function isFedBy(t: NetTopology, net: string, diode: string): boolean {
  const others = t.on(net).filter(({ ref }) => ref !== diode);
  const takes = ({ ref, node }: NetPin) => isIc(ref) && !isOutputPin(node);
  const isBeside = ({ ref }: NetPin) => [isCap, isHighOhmic].some((is) => partIs(t, ref, is));
  return others.some(takes) && others.every((pin) => takes(pin) || isBeside(pin));
}

/** The least time constant, in seconds, of a line that a longer track does no harm to. */
const SLOW = 1e-5;

/**
 * Whether a resistor sets what a chip does by the voltage or current at a pin: one to ground at an analog pin, as a
 * charger's current is set, or half of a divider at an input, as that which tells a converter when to start.
 */
function isSetBy(t: NetTopology, { ref, pin }: PinRef, resistor: string): boolean {
  const at = t.pinsOf.get(ref)?.get(pin);
  if (at === undefined || !isIc(ref)) return false;
  const isToGround = netsOf(t, resistor).some(t.isGround);
  if (isToGround && (at.node.type === "passive" || fnMatches(at.node, ANALOG_PIN))) return true;
  const isOtherHalf = (other: string) =>
    other !== resistor &&
    partIs(t, other, isRes) &&
    netsOf(t, other).some((net) => net !== at.net && (isToGround ? isSupply(t, net) : t.isGround(net)));
  return at.node.type === "input" && t.on(at.net).some((each) => isOtherHalf(each.ref));
}

/** Whether a part needn't stand at the pin that it serves: a pull, or a capacitor that a resistor charges slowly. */
export function isUnhurried(t: NetTopology, { ref, role, net, anchor }: PassiveRole): boolean {
  if (role === "pull") return anchor === null || !isSetBy(t, anchor, ref);
  // Between two pins it would draw both lines out with it.
  if (pinsAcross(t, ref)) return false;
  const capacity = role === "filter" && partIs(t, ref, isCap) && farads(t.parts.get(ref)!.value);
  if (!capacity || net === null || isSupply(t, net)) return false;
  const resistors = t.on(net).flatMap((pin) => (partIs(t, pin.ref, isRes) ? t.parts.get(pin.ref)! : []));
  return resistors.some(({ value }) => (ohmsOf(value) ?? 0) * capacity >= SLOW);
}

export const hangingGroups = once((t: NetTopology): readonly Hanging[] => {
  /** An LED with a controller of its own is a chip, too. */
  const fed = new Set(t.supplyPins.map(({ ref }) => ref));
  const left = new Set([...t.pinsOf.keys()].filter((ref) => !fed.has(ref)));
  return sortedNames(left).flatMap((first) => {
    const part = t.parts.get(first)!;
    if (!left.has(first) || ![isLed, isSwitch, isSounder].some((is) => is(part))) return [];
    const group = new Set([first]);
    const ends: NetPin[] = [];
    // Parts that are met on the way are walked too.
    for (const ref of group)
      for (const pin of leadsOf(t, ref).flatMap(t.on)) {
        const met = t.parts.get(pin.ref)!;
        if (isIc(pin.ref) || fed.has(pin.ref) || isConnector(met)) ends.push(pin);
        else if (!isCap(met)) group.add(pin.ref);
      }
    const [at, ...others] = unique(ends);
    // A lamp that its driver measures the current of serves that.
    if (!at || others.length > 0 || !isIc(at.ref) || FEEDBACK.test(at.fn)) return [];
    for (const ref of group) left.delete(ref);
    return { at, refs: [...group] };
  });
});
