// Small groups that hang on a chip by one signal and serve people, not the chip: a lamp with its resistor, a button with its
// pull-up, a buzzer with its driver. They belong together, and need not be near the pin.

import { once } from "@gavrovesk/kicad/util";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { sortedNames, unique } from "@gavrovesk/protocol/lists";
import { isCap, isConnector, isLed, isSounder, isSwitch } from "./parts.js";
import { FEEDBACK } from "./passives.js";
import { isControl, isSupply, type NetPin, type NetTopology, netsOf } from "./topology.js";

export interface Hanging {
  /** The chip's pin. */
  at: NetPin;
  refs: string[];
}

/**
 * A part's lines, those among them that a transistor switches for its load alone: the plan may call such a net power, for the
 * width of its tracks.
 */
export function leadsOf(t: NetTopology, ref: string): string[] {
  const isSwitched = (net: string) => {
    const pins = t.rails.has(net) ? [] : t.on(net);
    return (
      pins.some((pin) => prefixOf(pin.ref) === "Q" && !isControl(pin)) &&
      !pins.some((pin) => isIc(pin.ref) || isConnector(t.parts.get(pin.ref)!))
    );
  };
  return netsOf(t, ref).filter((net) => !t.isGround(net) && (!isSupply(t, net) || isSwitched(net)));
}

export const hangingGroups = once((t: NetTopology): readonly Hanging[] => {
  const left = new Set(t.pinsOf.keys());
  return sortedNames(left).flatMap((first) => {
    const part = t.parts.get(first)!;
    if (!left.has(first) || ![isLed, isSwitch, isSounder].some((is) => is(part))) return [];
    const group = new Set([first]);
    const ends: NetPin[] = [];
    // Parts that are met on the way are walked too.
    for (const ref of group)
      for (const pin of leadsOf(t, ref).flatMap(t.on)) {
        const met = t.parts.get(pin.ref)!;
        if (isIc(pin.ref) || isConnector(met)) ends.push(pin);
        else if (!isCap(met)) group.add(pin.ref);
      }
    const [at, ...others] = unique(ends);
    // A lamp that its driver measures the current of serves that.
    if (!at || others.length > 0 || !isIc(at.ref) || FEEDBACK.test(at.fn)) return [];
    for (const ref of group) left.delete(ref);
    return { at, refs: [...group] };
  });
});
