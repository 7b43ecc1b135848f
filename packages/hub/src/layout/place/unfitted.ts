// Parts that are marked "do not populate" belong to no block, and yet the board needs their pads.

import type { Box } from "@gavrovesk/protocol/box";
import { partsOf, placementFacts } from "../checks.js";
import type { ProposedClass } from "../classify.js";
import { type LayoutFacts, unfittedRefs } from "../context.js";
import { toBox } from "../floorplan.js";
import type { LayoutRecord } from "../model.js";
import { allFitted, isSupply, pinsOfPart } from "../roles/topology.js";
import type { SpotOp } from "./trial.js";

/**
 * Puts each beside the pin that it would serve, else beside one that it is joined to, where that is one of some parts.
 */
export function unfittedOps(
  facts: LayoutFacts,
  layout: LayoutRecord,
  proposal: readonly ProposedClass[],
  { refs, staying, within }: { refs: readonly string[]; staying: ReadonlySet<string>; within: Box },
): SpotOp[] {
  const { board, netlist } = facts;
  const unfitted = [...unfittedRefs(facts)].filter(
    (ref) => partsOf(board!).has(ref) && !staying.has(ref) && !refs.includes(ref),
  );
  if (!netlist || unfitted.length === 0) return [];
  const whole = { ...netlist, parts: allFitted(netlist) };
  const { t, roles } = placementFacts({ ...facts, netlist: whole }, layout, proposal);
  return unfitted.flatMap((ref): SpotOp[] => {
    const served = roles.find((role) => role.ref === ref)?.anchor ?? [];
    const joined = pinsOfPart(t, ref).flatMap(({ net }) => (t.isGround(net) || isSupply(t, net) ? [] : t.on(net)));
    const anchor = [served, joined].flat().find((pin) => pin.ref !== ref);
    if (!anchor || !refs.includes(anchor.ref)) return [];
    return [{ op: "place_near", ref, anchor: `${anchor.ref}.${anchor.pin}`, within: toBox(within), ignore: [] }];
  });
}
