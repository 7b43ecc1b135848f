// The parts that a floorplan can be built round.

import type { NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { sortedNames } from "@gavrovesk/protocol/lists";
import { isChip, isCrystal, isFuse, isInductor, isMainsConverter, isRelay, isReservoir, libraryText } from "./parts.js";
import type { PassiveRole } from "./passives.js";
import { isSwitchPin, type NetTopology, netsOf } from "./topology.js";

export interface AnchorCandidate {
  ref: string;
  why: string;
}

/** In reference order. */
export function anchorCandidates(t: NetTopology, roles: readonly PassiveRole[]): AnchorCandidate[] {
  // One hot loop anywhere among the roles is enough; it isn't matched to a particular inductor.
  const hasHotLoop = roles.some(({ role }) => role === "hot-loop");
  // Looks one net away: a switch pin on one of the part's nets suffices, whichever part that pin
  // belongs to.
  const isSwitched = (ref: string) => netsOf(t, ref).some((net) => t.on(net).some((pin) => isSwitchPin(t, pin)));
  // The first test that fits gives the reason, so their order counts; null keeps a part out of the
  // list.
  const whyOf = (part: NetlistPart) => {
    if (isChip(part)) return libraryText(part).includes("Module") ? "module" : "IC";
    if (isMainsConverter(part)) return "module";
    if (isCrystal(part)) return "crystal or oscillator";
    if (isRelay(part)) return "relay";
    if (isFuse(part)) return "fuse";
    // With a hot loop this settles it: an inductor on no switch pin's net gets null and never
    // reaches the reservoir test.
    if (isInductor(part) && hasHotLoop) return isSwitched(part.ref) ? "a converter’s inductor" : null;
    return isReservoir(part) ? "bulk capacitor of 47 µF or more" : null;
  };
  return sortedNames(t.parts.keys()).flatMap((ref) => {
    const why = whyOf(t.parts.get(ref)!);
    return why ? { ref, why } : [];
  });
}
