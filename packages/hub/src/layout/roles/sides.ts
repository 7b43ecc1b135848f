// Grounds that nothing joins, and what belongs to each.

import { prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { unique } from "@gavrovesk/protocol/lists";
import { isCap, isFuse, isHighOhmic, isInductor, isJumper, isRes } from "./parts.js";
import { type NetTopology, netsOf } from "./topology.js";

/**
 * A ground's side for each net that it is joined to, other than through a chip or the like; empty where all have one.
 */
export function groundSides(t: NetTopology): ReadonlyMap<string, string> {
  const grounds = unique([...t.parts.keys()].flatMap((ref) => netsOf(t, ref))).filter(t.isGround);
  const sides = new Map<string, string>();
  for (const ground of grounds) {
    if (grounds.length < 2 || sides.has(ground)) continue;
    const side = new Set([ground]);
    for (const net of side)
      for (const { ref } of t.on(net)) if (isJoining(t, ref)) for (const next of netsOf(t, ref)) side.add(next);
    for (const net of side) sides.set(net, ground);
  }
  return new Set(sides.values()).size > 1 ? sides : new Map();
}

/** A capacitor or a large resistor between two grounds is what such a barrier may have across it. */
function isJoining(t: NetTopology, ref: string): boolean {
  const part = t.parts.get(ref)!;
  if (isCap(part) || isHighOhmic(part)) return !netsOf(t, ref).every(t.isGround);
  return isRes(part) || isInductor(part) || isFuse(part) || isJumper(part) || ["D", "Q"].includes(prefixOf(ref));
}
