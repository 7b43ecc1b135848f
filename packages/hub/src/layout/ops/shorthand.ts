// The two fields of an operation that stand for something read from the design. Both functions throw an `OpError` at
// the first that they can't fill in.

import type { LayoutOp } from "@gavrovesk/protocol/layout/ops";
import { refuse } from "../../docstore/ops.js";
import type { FootprintPlace } from "../edges.js";
import type { Floorplan } from "../floorplan.js";

/** `fixed: true` becomes the place that the part has now. */
export const resolveFixed = (ops: readonly LayoutOp[], places?: ReadonlyMap<string, FootprintPlace>): LayoutOp[] =>
  ops.map((op) => {
    if (op.op !== "edge" || op.fixed !== true) return op;
    const { onBoard, ...fixed } =
      places?.get(op.id) ?? refuse(`${op.id} is not on the board, so there is no place to keep.`);
    if (onBoard === false) refuse(`${op.id} is outside the outline: place it where it fits first, then fix it.`);
    return { ...op, fixed };
  });

/** `adopt` becomes the proposed region's fields, but for those that the operation gives. */
export const resolveRegions = (ops: readonly LayoutOp[], regions?: Floorplan["regions"]): LayoutOp[] =>
  ops.map((op) => {
    if (op.op !== "region" || !op.adopt) return op;
    const { adopt: _, ...given } = op;
    const { name, isPart, box, blocks } =
      regions?.find(({ id }) => id === op.id) ?? refuse(`Vesk proposes no region ${op.id}${instead(regions)}.`);
    // What a part is called now would stay in the plan when another takes its place.
    return {
      ...given,
      name: op.name?.trim() || (isPart ? op.id : name),
      box: op.box ?? box,
      blocks: op.blocks ?? blocks,
    };
  });

function instead(regions: Floorplan["regions"] | undefined): string {
  if (!regions) return " (no board, netlist or outline to plan on)";
  if (regions.length === 0)
    return ": every block stands as placed or has its region. Give it its box and blocks instead of adopt";
  return `; its regions are ${regions.map(({ id }) => id).join(", ")}`;
}
