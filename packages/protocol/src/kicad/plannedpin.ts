// What is said of a planned connection's pin, on the page and in the order notes.

import type { PlannedPinStatus } from "../wire/library.js";
import { unescapeNet } from "./nets.js";

export function plannedPinTitle({ spec, ref, state, net }: PlannedPinStatus): string {
  return {
    ok: `${spec} is on this net`,
    elsewhere: `${spec} is on ${unescapeNet(net ?? "")} instead`,
    unconnected: `${spec} is not connected`,
    "missing-part": `${ref} is not in the schematic`,
    "unknown-pin": `${ref} has no pin “${spec.slice(ref.length + 1)}” in the schematic`,
  }[state];
}
