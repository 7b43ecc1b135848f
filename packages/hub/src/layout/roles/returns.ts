// Grounds that only their chips' pins tell, such as a battery's B- or the middle of a transformer's two windings.

import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { groupBy } from "@gavrovesk/protocol/lists";
import { isDriven, isTerminal, pinType, railVolts, takesSupply } from "../classify/names.js";
import { farads, isBattery, isCap, isCoil, isReservoir, isTransformer } from "./parts.js";
import type { NetPin, NetTopology } from "./topology.js";

/** GND, VSS, and an isolated driver's VSSB. */
const LOWER = /^(?:[ADP]?GND|VSS)[A-D]?\d?$/i;
/** The same of an amplifier, which has a negative supply there where the design has a ground. */
const LOWER_ALONE = /^(?:V-|VEE)$/i;

/** What is led past a barrier to a ground, and steadies nothing there, in farads. */
const MOST_ACROSS = 10e-9;

/**
 * The nets that chips have for their ground, where a supply's current comes back to a terminal, a battery or a winding.
 * @param isGround whether a net is one by its name, or by the plan
 */
export function returnsByPins(
  { parts, pinsOf }: Pick<NetTopology, "parts" | "pinsOf">,
  isGround: (net: string) => boolean,
): Set<string> {
  const pins = [...pinsOf.values()].flatMap((own) => [...own.values()]);
  const byNet = groupBy(pins, ({ net }) => net);
  const isAlone = ![...byNet.keys()].some(isGround);
  const isLower = ({ ref, fn, node }: NetPin) =>
    isIc(ref) &&
    ["power_in", "unspecified"].includes(pinType(node)) &&
    (LOWER.test(fn) || (isAlone && LOWER_ALONE.test(fn)));
  const isUpper = (pin: NetPin) => takesSupply(pin.node) && !isLower(pin);
  const partOf = ({ ref }: NetPin) => parts.get(ref)!;
  const others = (pin: NetPin) => [...pinsOf.get(pin.ref)!.values()].filter(({ net }) => net !== pin.net);
  /** An upper transistor's source is what it feeds. */
  const isFeeding = (pin: NetPin) =>
    prefixOf(pin.ref) === "Q" &&
    (/^[DC]\d*$/i.test(pin.fn) ||
      others(pin).some(
        ({ fn, net }) =>
          /^[DC]\d*$/i.test(fn) && byNet.get(net)!.some((other) => isUpper(other) || isReservoir(partOf(other))),
      ));
  /** A negative supply has its capacitors to ground. */
  const isHeldUp = (pin: NetPin) =>
    isCap(partOf(pin)) &&
    others(pin).some(({ net }) => isGround(net)) &&
    (farads(partOf(pin).value) ?? Infinity) > MOST_ACROSS;
  const isReturn = (own: readonly NetPin[]) => {
    const chips = own.filter(isLower);
    const isOther = (pin: NetPin) => (isIc(pin.ref) && (isUpper(pin) || isDriven(pin.node))) || isCoil(partOf(pin));
    if (chips.length === 0 || own.some((pin) => isOther(pin) || isFeeding(pin) || isHeldUp(pin))) return false;
    const supplies = new Set(chips.flatMap((chip) => others(chip).flatMap((pin) => (isUpper(pin) ? pin.net : []))));
    const isSteadying = (pin: NetPin) => isCap(partOf(pin)) && others(pin).some(({ net }) => supplies.has(net));
    const isSource = (pin: NetPin) => isTerminal(pin.ref) || isBattery(partOf(pin)) || isTransformer(partOf(pin));
    return own.some(isSteadying) && own.some(isSource);
  };
  return new Set(
    [...byNet].flatMap(([net, own]) => (!isGround(net) && railVolts(net) === null && isReturn(own) ? net : [])),
  );
}
