// Replaces the operations that stand for many: those that place or repeat a whole region, and those that have the router
// draw a step. A call holds at most one of them; the gate sees to that.

import type { Refused } from "@gavrovesk/protocol/wire/design";
import type { PcbEditInput, PcbOp } from "../../design/types.js";
import type { LayoutRecord } from "../../layout/model.js";
import type * as place from "../../layout/place.js";
import type { Survey } from "../../layout/walk/survey.js";
import { named } from "../../threads.js";
import * as pipelines from "../pipelines.js";

/** The operations to run instead, and what there is to say of them. */
type Expanded = { ops: PcbOp[]; notes: string[] } | Refused;

const notDone = (why: string): Refused => ({ ok: false, error: `Not done: ${why}` });

const PLACE = import.meta.resolve("../../layout/place.js");
const REGIONS: ReadonlySet<string> = new Set(["place_block", "replicate", "replicate_copper"]);

export async function withoutRegions(asked: readonly PcbOp[], survey: Survey, layout: LayoutRecord): Promise<Expanded> {
  if (!asked.some(({ op }) => REGIONS.has(op))) return { ops: [...asked], notes: [] };
  const ops: PcbOp[] = [];
  const notes: string[] = [];
  for (const call of asked) {
    if (!REGIONS.has(call.op)) {
      ops.push(call);
      continue;
    }
    const { op, region, from, to, tracks } = call as PcbOp & Record<"region" | "from", string> & { to?: string[] };
    const expansion = await (op === "place_block"
      ? survey.ask(PLACE, named<typeof place.blockOps>("blockOps"), layout, [region])
      : survey.ask(
          PLACE,
          named<typeof place.replicateOps>(op === "replicate" ? "replicateOps" : "replicateCopperOps"),
          layout,
          [from, to],
        ));
    if (typeof expansion === "string") return { ok: false, error: expansion };
    for (const made of expansion.ops)
      ops.push(tracks !== undefined && pipelines.PLACING.has(made.op) ? { ...made, tracks } : made);
    notes.push(...expansion.notes);
  }
  return ops.length > 0 ? { ops, notes } : notDone(`nothing to place. ${notes.join(" ")}`.trim());
}

export async function withoutRouteSteps(asked: readonly PcbOp[], input: Omit<PcbEditInput, "ops">): Promise<Expanded> {
  const ops: PcbOp[] = [];
  const notes: string[] = [];
  for (const call of asked) {
    if (call.op !== "route_step") {
      ops.push(call);
      continue;
    }
    // What comes earlier in the call is drawn first, in memory.
    const drawn = await pipelines.drawRouteStep({ ...input, ops: [...ops] }, call);
    if (!drawn.ok) return drawn;
    ops.push(...drawn.ops);
    notes.push(...drawn.notes);
  }
  return { ops, notes };
}
