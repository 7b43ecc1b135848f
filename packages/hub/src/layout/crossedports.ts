// Finds the switches in radio lines whose ports lie in the other order than the pins that they lead to. Wherever the two
// parts stand, one line then has to go round the other: only the schematic can exchange the ports.

import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { isMatching, isRfPort, MOST_PINS } from "./roles/match.js";
import { isBalun } from "./roles/parts.js";
import { isSupply, type NetPin, type NetTopology, netsOf, partIs, pinsOfPart } from "./roles/topology.js";

export interface CrossedPorts {
  /** The switch. */
  ref: string;
  ports: readonly [NetPin, NetPin];
  /** The chip, filter or balun that both lead to. */
  to: string;
}

export function crossedPorts(t: NetTopology, padAt: (ref: string, pin: string) => Point | null): CrossedPorts[] {
  return [...t.pinsOf.keys()].flatMap((ref) => {
    const ways = pinsOfPart(t, ref).flatMap((port) => {
      // A switch's grounds may be passive pins, too.
      const end = isRfPort(t, port) && !t.isGround(port.net) ? endOf(t, port) : undefined;
      const [from, to] = [end && padAt(ref, port.pin), end && padAt(end.ref, end.pin)];
      return end && from && to ? { port, end: end.ref, from, to } : [];
    });
    return ways.flatMap((one, i) =>
      ways.slice(i + 1).flatMap((other): CrossedPorts | [] => {
        const isCrossed = one.end === other.end && segmentsCross(one.from, one.to, other.from, other.to);
        return isCrossed ? { ref, ports: [one.port, other.port], to: one.end } : [];
      }),
    );
  });
}

/** The pin that a port's line leads to, past its match. */
function endOf(t: NetTopology, { ref, net }: NetPin): NetPin | undefined {
  const met = new Set([net]);
  // Nets that are met on the way are walked too.
  for (const line of met)
    for (const pin of t.on(line)) {
      if (pin.ref === ref) continue;
      if (isIc(pin.ref) || partIs(t, pin.ref, isBalun)) return pin;
      if (!partIs(t, pin.ref, isMatching)) continue;
      for (const next of netsOf(t, pin.ref))
        if (!t.isGround(next) && !isSupply(t, next) && t.on(next).length <= MOST_PINS) met.add(next);
    }
  return undefined;
}
