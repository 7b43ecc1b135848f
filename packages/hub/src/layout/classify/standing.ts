// The nets that stand at a high supply's voltage though it feeds nothing there: behind its resistor, an anode has all of
// it while no current flows.

import { prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { unique } from "@gavrovesk/protocol/lists";
import { isFuse, isInductor, isJumper, isRes, isSwitch, type Told } from "../roles/parts.js";
import { isSupply, type NetTopology, netsOf, partIs } from "../roles/topology.js";
import { railVolts } from "./names.js";

/** What may be touched, by IEC 62368-1. */
const HARMLESS = 60;

/** By net, the supply and its voltage. */
export function standingAt(t: NetTopology, nets: readonly string[]): Map<string, { rail: string; volts: number }> {
  const found = new Map<string, { rail: string; volts: number }>();
  for (const rail of nets) {
    const volts = railVolts(rail) ?? 0;
    if (volts <= HARMLESS || t.isGround(rail)) continue;
    const joined = (net: string) =>
      unique(t.on(net).flatMap(({ ref }) => (partIs(t, ref, isJoining) ? netsOf(t, ref) : []))).filter(
        (other) => other !== rail,
      );
    for (const start of joined(rail)) {
      const behind = new Set([start]);
      // A set that grows while it is walked gives what was added, too.
      for (const net of behind) if (!isHeld(t, net)) for (const next of joined(net)) behind.add(next);
      if ([...behind].some((net) => isHeld(t, net))) continue;
      for (const net of behind) if (volts > (found.get(net)?.volts ?? 0)) found.set(net, { rail, volts });
    }
  }
  return found;
}

/** What passes a steady current on. A transistor, a valve or a chip may be off. */
const isJoining = (part: Told): boolean =>
  [isRes, isInductor, isFuse, isJumper, isSwitch].some((is) => is(part)) || prefixOf(part.ref) === "D";

const isHeld = (t: NetTopology, net: string): boolean => t.isGround(net) || isSupply(t, net) || railVolts(net) !== null;
