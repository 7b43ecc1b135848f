// The nets that carry the mains: what an AC/DC converter takes in, or a connector by the names L and N, and what fuses,
// chokes and contacts join to that. By their pins they are supplies or signals like any others.

import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import {
  isConnector,
  isFuse,
  isInductor,
  isJumper,
  isRelay,
  isRes,
  isSwitch,
  isVariable,
  libraryText,
  type Told,
} from "../roles/parts.js";
import { type NetPin, type NetTopology, netsOf, partIs, pinsOfPart } from "../roles/topology.js";
import { ownName } from "./names.js";

const isConverter = (part: Told): boolean => /\bConverter_ACDC:/.test(libraryText(part));
/** As KiCad's symbols of such converters call them: AC/L, AC(N). */
const AC_PIN = /^AC ?[/(_][LN]\)?$/i;
/** One of these alone is anything. */
const [LIVE, NEUTRAL] = [/^(?:AC_?)?(?:L|LINE|LIVE)(?:_?IN)?$/i, /^(?:AC_?)?(?:N|NEUTRAL)(?:_?IN)?$/i];
const TRIAC = /\bTriac_Thyristor:/;
/** A relay's coil, by EN 50005. */
const COIL_PIN = /^A[12]$/;

/** The voltage that a class row of such nets needs. */
export const PEAK = "the peak (230 V AC: 325 V)";

/** Each with the pin that takes it in. */
export function mainsNets(t: NetTopology): Map<string, NetPin> {
  const found = new Map<string, NetPin>();
  for (const [ref, part] of t.parts) {
    const pins = pinsOfPart(t, ref);
    const named = [LIVE, NEUTRAL].map((name) => pins.filter(({ net }) => name.test(ownName(net))));
    if (isConnector(part) && named.every(({ length }) => length > 0))
      for (const pin of named.flat()) found.set(pin.net, pin);
    for (const pin of pins)
      if ((isConverter(part) && pin.node.type === "power_in") || AC_PIN.test(pin.fn)) found.set(pin.net, pin);
  }
  // A map that grows while it is walked gives what was added, too.
  for (const [net, pin] of found)
    for (const { ref } of t.on(net))
      for (const next of passedOn(t, ref)) if (!found.has(next) && !t.isGround(next)) found.set(next, pin);
  return found;
}

/** The nets that a part joins for the mains' current. */
function passedOn(t: NetTopology, ref: string): string[] {
  const part = t.parts.get(ref)!;
  if (isRelay(part))
    return pinsOfPart(t, ref).flatMap(({ pin, net }) => (COIL_PIN.test(pin) || isDriven(t, net) ? [] : net));
  const isJoining = [isFuse, isSwitch, isJumper, isInductor, isVariable].some((is) => is(part));
  return isJoining || TRIAC.test(libraryText(part)) ? netsOf(t, ref) : [];
}

/** Whether a relay is driven from a net, or fed: by a chip, also through a resistor, or by a transistor. */
function isDriven(t: NetTopology, net: string): boolean {
  const hasChip = (on: string) => t.on(on).some(({ ref }) => isIc(ref) && !isConverter(t.parts.get(ref)!));
  const isDriving = ({ ref }: NetPin) =>
    ["Q", "D"].includes(prefixOf(ref)) || (partIs(t, ref, isRes) && netsOf(t, ref).some(hasChip));
  return hasChip(net) || t.on(net).some(isDriving);
}
