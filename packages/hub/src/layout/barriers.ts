// The nets that a part's own lines may not cross: an antenna's feed has to stay on its layer over unbroken ground, and
// a switch node couples into all that passes it.

import type { FootprintInfo } from "@gavrovesk/kicad/board";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { netsOfKind, type Row } from "./checks/placed.js";

/**
 * Antennas' feeds and, unless the part is on one or has but supplies, switch nodes.
 * @param lines the part's nets but for grounds and supplies
 */
export function barriersTo(rows: readonly Row[], lines: readonly string[]): string[] {
  const nodes = netsOfKind(rows, "switching");
  const isKept = lines.length > 0 && !lines.some((net) => nodes.includes(net));
  return [...netsOfKind(rows, "rf"), ...(isKept ? nodes : [])];
}

/** The same of a part as the board has it, by the plan's classes alone. */
export function barriersOnBoard(rows: readonly Row[], { pads }: Pick<FootprintInfo, "pads">): string[] {
  const supplies = netsOfKind(rows, "ground", "power", "high-current");
  const isLine = (net: string) => !isGround(net) && !supplies.includes(net);
  return barriersTo(
    rows,
    pads.flatMap(({ net }) => (net && isLine(net) ? net : [])),
  );
}
