// Counts what KiCad's checks leave to do on a board.

import type { BoardCheckCounts } from "@gavrovesk/protocol/events";
import { type Finding, isLive } from "@gavrovesk/protocol/kicad/reports";

/** DRC errors and connections not yet made, before and after a change; what somebody excluded does not count. */
export function boardCounts(before: readonly Finding[], after: readonly Finding[]): BoardCheckCounts {
  const live = (findings: readonly Finding[]) => findings.filter(isLive);
  const errors = (findings: readonly Finding[]) =>
    live(findings).filter(({ source, severity }) => source === "drc" && severity === "error").length;
  const open = (findings: readonly Finding[]) => live(findings).filter(({ source }) => source === "unconnected").length;
  return { drc: [errors(before), errors(after)], open: [open(before), open(after)] };
}
