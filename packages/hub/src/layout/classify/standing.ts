// The voltages that nets' own names don't tell: what a terminal takes in or gives by its value ("400V", "24V IN"), and what
// comes up to a high supply without being called so. Behind its resistor, an anode has all of it while no current flows.

import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { greatest, unique } from "@gavrovesk/protocol/lists";
import { TOUCHED_VOLTS } from "../ipc.js";
import {
  isBattery,
  isConnector,
  isFuse,
  isInductor,
  isJumper,
  isLed,
  isLoad,
  isRes,
  isShunt,
  isSwitch,
  isTransformer,
  isTvs,
  type Told,
} from "../roles/parts.js";
import { drawnDownAt, isSupply, type NetPin, type NetTopology, netsOf, partIs } from "../roles/topology.js";
import { dividedFrom } from "./divided.js";
import { AC_VOLTS } from "./mains.js";
import { EARTH, ownName, railVolts } from "./names.js";

export interface Standing {
  volts: number;
  /** The supply or the terminal that has it. */
  from: string;
  /** Whether resistors leave only so much of it. */
  isDivided?: boolean;
}

/** A direct voltage in a terminal's value, and none in a part's number. */
const RATED = /(?<![\w.,]|[a-z]-)(\d+(?:[.,]\d+)?) ?V(?:DC)?(?![\w~-])(?! ?AC)/gi;

/**
 * By net, all voltages that its name doesn't tell; of what may be touched, only that of the terminal itself.
 * @param carrying the nets that carry power
 */
export function standingAt(
  t: NetTopology,
  nets: readonly string[],
  carrying: ReadonlySet<string>,
): Map<string, Standing> {
  const isShunted = ({ ref }: NetPin) => partIs(t, ref, isShunt) && netsOf(t, ref).some(t.isGround);
  const isEarth = (net: string) => t.isGround(net) || EARTH.test(ownName(net)) || t.on(net).some(isShunted);
  const found = new Map<string, Standing>();
  const voltsOf = (net: string) => railVolts(net) ?? found.get(net)?.volts ?? 0;
  const add = (net: string, volts: number, from: string, isDivided = false) => {
    if (!isEarth(net) && railVolts(net) === null && volts > voltsOf(net)) found.set(net, { volts, from, isDivided });
  };
  for (const [ref, part] of t.parts) {
    if (!(isConnector(part) || isBattery(part)) || AC_VOLTS.test(part.value)) continue;
    const told = [...part.value.matchAll(RATED)].map(([, volts]) => Number(volts!.replace(",", ".")));
    const own = unique(netsOf(t, ref));
    // Where one supply there is called so, the others are others.
    if (own.some((net) => told.includes(railVolts(net) ?? 0))) continue;
    // Next to a supply, a terminal may have signals.
    const isMeant = (net: string) => carrying.has(net) || !t.on(net).some((pin) => isIc(pin.ref));
    for (const net of own) if (isMeant(net)) add(net, Math.max(0, ...told), ref);
  }

  const rails = nets.filter((net) => voltsOf(net) > TOUCHED_VOLTS && !isEarth(net));
  const isTold = new Set([...found.keys(), ...nets.filter((net) => railVolts(net) !== null)]);
  for (const rail of rails) {
    const from = found.get(rail)?.from ?? ownName(rail);
    const rise = (net: string) => add(net, voltsOf(rail), from);
    const way = new Set([rail]);
    // A set that grows while it is walked gives what was added, too.
    for (const net of way)
      for (const next of t.on(net).flatMap((pin) => ledOn(t, pin)))
        if (carrying.has(next) && !isTold.has(next) && !isEarth(next)) way.add(next);
    for (const net of [...way, ...behindResistors(t, rail, isTold)]) if (net !== rail) rise(net);
    for (const [net, share] of dividedFrom(t, rail))
      if (voltsOf(rail) * share > TOUCHED_VOLTS) add(net, Math.round(voltsOf(rail) * share), from, true);
  }
  const high = new Map(nets.flatMap((net) => (voltsOf(net) > TOUCHED_VOLTS ? [[net, voltsOf(net)] as const] : [])));
  for (const net of nets) {
    if (!carrying.has(net) || isTold.has(net)) continue;
    const on = unique(t.on(net).map(({ ref }) => ref));
    // A switch node comes up to where its diode or its upper transistor leads, and what a transistor draws down comes
    // up to its load's other end.
    const isNode = on.some((ref) => partIs(t, ref, isWound));
    const isDrawn = drawnDownAt(t, net) !== undefined;
    const ways = on.filter(
      (ref) => (isNode && isSwitching(t, ref)) || (isDrawn && [isConnector, isLoad].some((is) => partIs(t, ref, is))),
    );
    const top = greatest(
      ways.flatMap((ref) => netsOf(t, ref)).filter((other) => high.has(other)),
      (other) => high.get(other)!,
    );
    if (top !== undefined) add(net, high.get(top)!, found.get(top)?.from ?? ownName(top));
  }
  return found;
}

const isWound = (part: Told): boolean => isInductor(part) || isTransformer(part);
const isDiode = (part: Told): boolean => prefixOf(part.ref) === "D" && !isTvs(part) && !isLed(part);

const isSwitching = (t: NetTopology, ref: string): boolean =>
  prefixOf(ref) === "Q" || [isWound, isDiode].some((is) => partIs(t, ref, is));

/** Where a part leads a supply on to from a pin: a diode does so from its anode. */
const ledOn = (t: NetTopology, { ref, fn }: NetPin): string[] =>
  [isFuse, isSwitch, isJumper, isInductor, isShunt].some((is) => partIs(t, ref, is)) ||
  (fn === "A" && partIs(t, ref, isDiode))
    ? netsOf(t, ref)
    : [];

/** What hangs on a supply alone. */
function behindResistors(t: NetTopology, rail: string, isTold: ReadonlySet<string>): string[] {
  const isHeld = (net: string) => t.isGround(net) || isSupply(t, net) || isTold.has(net);
  const joined = (net: string) =>
    unique(t.on(net).flatMap(({ ref }) => (partIs(t, ref, isJoining) ? netsOf(t, ref) : []))).filter(
      (other) => other !== rail,
    );
  return joined(rail).flatMap((start) => {
    const behind = new Set([start]);
    for (const net of behind) if (!isHeld(net)) for (const next of joined(net)) behind.add(next);
    return [...behind].some(isHeld) ? [] : [...behind];
  });
}

/** What passes a steady current on. A transistor, a valve or a chip may be off. */
const isJoining = (part: Told): boolean =>
  [isRes, isInductor, isFuse, isJumper, isSwitch].some((is) => is(part)) || prefixOf(part.ref) === "D";
