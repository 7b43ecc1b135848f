// Counts what KiCad's checks leave to do on a board.

import type { BoardCheckCounts } from "@gavrovesk/protocol/events";
import { countFaults, type Finding } from "@gavrovesk/protocol/kicad/reports";

/** Before and after a change. */
export function boardCounts(before: readonly Finding[], after: readonly Finding[]): BoardCheckCounts {
  const [was, is] = [countFaults(before), countFaults(after)];
  return { drc: [was.drc, is.drc], open: [was.open, is.open] };
}
