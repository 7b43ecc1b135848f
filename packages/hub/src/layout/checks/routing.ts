// The rules on routed copper (LW-601 to LW-613). They read only the board and the plan, so board edits run them too, on
// the nets that they drew. Planes are read as they were last filled.

import type { PhaseResult } from "@gavrovesk/protocol/layout/status";
import { ledAside } from "./aside.js";
import { withoutArms } from "./routing/arms.js";
import { underCrystals } from "./routing/crossings.js";
import { unknownReturns, viaCurrents, widths } from "./routing/current.js";
import { esdInLine } from "./routing/esd.js";
import { farFed } from "./routing/farfed.js";
import { rfFences } from "./routing/fence.js";
import { impedances, pairSkews, planeEdges } from "./routing/lines.js";
import { pourNecks } from "./routing/necks.js";
import { type RoutingInput, routedOf } from "./routing/nets.js";
import { nodeWays } from "./routing/nodeways.js";
import { sensed } from "./routing/sensed.js";
import { corners, directions } from "./routing/shape.js";
import { smoothed } from "./routing/smoothed.js";
import { thinFed } from "./routing/thinfed.js";
import { returnVias, viaBudgets, viasInPads } from "./routing/vias.js";
import { judged, ruleIds, type Verdicts } from "./verdicts.js";
import { NO_CLASSES } from "./words.js";

export { measurable } from "./routing/lines.js";
export type { RoutingInput };

/** In the order of the rules' numbers. */
const CHECKS = [
  widths,
  farFed,
  thinFed,
  sensed,
  smoothed,
  ledAside,
  nodeWays,
  impedances,
  rfFences,
  viaBudgets,
  corners,
  returnVias,
  underCrystals,
  viaCurrents,
  pourNecks,
  unknownReturns,
  pairSkews,
  esdInLine,
  viasInPads,
  directions,
  planeEdges,
];

export const checkRouting = (input: RoutingInput): PhaseResult => judged((out) => judgeCopper(out, input));

export function judgeCopper(out: Verdicts, input: RoutingInput) {
  const routed = withoutArms(routedOf(input));
  if (routed.nets.length > 0) {
    for (const check of CHECKS) check(out, routed);
    return;
  }
  if (input.nets) return out.skip(ruleIds(601, 613), "The step’s nets have no tracks or vias yet.");
  // Solder runs into a via whatever its net is.
  viasInPads(out, routed);
  const others = ruleIds(601, 613).filter((id) => id !== "LW-611");
  if (input.layout.classes.length === 0) out.skip(others, NO_CLASSES);
  else out.skip(others, "No classed net has tracks or vias yet (the rules read the class table’s nets).");
}
