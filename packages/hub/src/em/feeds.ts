// The lines that are worth a feed's check. Threads call it.

import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import type { ClassRow } from "@gavrovesk/protocol/layout/document";
import { unique } from "@gavrovesk/protocol/lists";
import { proposeClasses } from "../layout/classify.js";

/** The plan's lines come first, then those that it has in no class. */
export function feedNets(planned: readonly Pick<ClassRow, "nets" | "target">[], netlist: Netlist): string[] {
  const linesOf = (rows: typeof planned) => rows.flatMap(({ nets, target }) => (target?.mode === "single" ? nets : []));
  const classed = new Set(planned.flatMap(({ nets }) => nets));
  const inferred = linesOf(proposeClasses({ netlist }).classes).filter((net) => !classed.has(net));
  return unique([...linesOf(planned), ...inferred]);
}
