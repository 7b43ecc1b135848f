// The two fields of an operation that stand for something read from the design. Both functions throw an `OpError` at
// the first that they can't fill in.

import type { LayoutOp } from "@gavrovesk/protocol/layout/ops";
import { refuse } from "../../docstore/ops.js";
import type { FootprintPlace } from "../edges.js";
import type { Floorplan } from "../floorplan.js";
import type { LayoutRegion } from "../model.js";

/** `fixed: true` becomes the place that the part has now. */
export const resolveFixed = (ops: readonly LayoutOp[], places?: ReadonlyMap<string, FootprintPlace>): LayoutOp[] =>
  ops.map((op) => {
    if (op.op !== "edge" || op.fixed !== true) return op;
    const { onBoard, ...fixed } =
      places?.get(op.id) ?? refuse(`${op.id} is not on the board, so there is no place to keep.`);
    if (onBoard === false) refuse(`${op.id} is outside the outline: place it where it fits first, then fix it.`);
    return { ...op, fixed };
  });

/**
 * `adopt` becomes the proposed region's fields, but for those that the operation gives. One that the plan has already,
 * maybe under a name of its own, becomes what is proposed for its blocks.
 * @param known the plan's regions
 */
export const resolveRegions = (
  ops: readonly LayoutOp[],
  plan: Floorplan | null | undefined,
  known: readonly Pick<LayoutRegion, "id" | "name" | "blocks">[] = [],
): LayoutOp[] =>
  ops.map((op) => {
    if (op.op !== "region" || !op.adopt) return op;
    const { adopt: _, ...given } = op;
    const { name, isPart, box, blocks } =
      plan?.regions.find(({ id }) => id === op.id) ??
      anew(
        plan?.regions,
        known.find(({ id }) => id === op.id),
      ) ??
      refuse(`Vesk proposes no region ${op.id}${instead(op.id, plan)}.`);
    // What a part is called now would stay in the plan when another takes its place.
    return {
      ...given,
      name: op.name?.trim() || (isPart ? op.id : name),
      box: op.box ?? box,
      blocks: op.blocks ?? blocks,
    };
  });

function anew(proposed: Floorplan["regions"] = [], known?: Pick<LayoutRegion, "name" | "blocks">) {
  if (!known || known.blocks.length === 0) return undefined;
  const region = proposed.find(({ blocks }) => known.blocks.every((id) => blocks.includes(id)));
  return region && { ...region, name: known.name, isPart: false };
}

function instead(id: string, plan: Floorplan | null | undefined): string {
  if (!plan) return " (no board, netlist or outline to plan on)";
  const { regions, placed, unplaced, recorded } = plan;
  const holds = ({ blocks }: { blocks: readonly string[] }) => blocks.includes(id);
  const own = "Give it its box and blocks instead of adopt";
  const proposed = regions.find(holds);
  if (proposed) return `: its block is in region ${proposed.id}; adopt that one`;
  const holding = recorded.find(holds);
  if (holding) return `: its block is in region ${holding.id}; adopt that one, or remove it first`;
  if (placed.some(holds)) return `: its block stands as placed. ${own}`;
  const roomless = unplaced.find(holds);
  if (roomless) return `: ${roomless.why.replace(/\.$/, "")}. ${own}`;
  if (regions.length === 0) return `: every block stands as placed or has its region. ${own}`;
  return `; its regions are ${regions.map((region) => region.id).join(", ")}. For one of your own, give box and blocks instead of adopt`;
}
