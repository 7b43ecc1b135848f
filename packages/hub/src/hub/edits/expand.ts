// Replaces the operations that stand for many: those that place or repeat a whole region, and those that have the router
// draw a step. A call holds at most one of them; the gate sees to that.

import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { BoardFile, copperLayers } from "@gavrovesk/kicad/board";
import type { RouteStepResult } from "@gavrovesk/kicad/steproute";
import type { PcbEditInput, PcbOp, Refused } from "../../design/types.js";
import type { LayoutRecord, RoutingStep } from "../../layout/model.js";
import type { LayoutFacts } from "../../layout/walk.js";
import { messageOf } from "../core.js";
import * as pipelines from "../pipelines.js";

/** The operations to run instead, and what there is to say of them. */
type Expanded = { ops: PcbOp[]; notes: string[] } | Refused;

const notDone = (why: string): Refused => ({ ok: false, error: `Not done: ${why}` });

const REGIONS: ReadonlySet<string> = new Set(["place_block", "replicate", "replicate_copper"]);

export function withoutRegions(asked: readonly PcbOp[], facts: LayoutFacts, layout: LayoutRecord): Expanded {
  if (!asked.some(({ op }) => REGIONS.has(op))) return { ops: [...asked], notes: [] };
  const proposal = pipelines.classProposal(facts, layout);
  const ops: PcbOp[] = [];
  const notes: string[] = [];
  for (const call of asked) {
    if (!REGIONS.has(call.op)) {
      ops.push(call);
      continue;
    }
    const { op, region, from, to, tracks } = call as PcbOp & Record<"region" | "from", string> & { to?: string[] };
    const expansion =
      op === "place_block"
        ? pipelines.blockOps(facts, layout, proposal, region)
        : op === "replicate"
          ? pipelines.replicateOps(facts, layout, proposal, from, to)
          : pipelines.replicateCopperOps(facts, layout, proposal, from, to);
    if (typeof expansion === "string") return { ok: false, error: expansion };
    for (const made of expansion.ops)
      ops.push(tracks !== undefined && pipelines.PLACING.has(made.op) ? { ...made, tracks } : made);
    notes.push(...expansion.notes);
  }
  return ops.length > 0 ? { ops, notes } : notDone(`nothing to place. ${notes.join(" ")}`.trim());
}

export async function withoutRouteSteps(
  asked: readonly PcbOp[],
  facts: LayoutFacts,
  input: Omit<PcbEditInput, "ops">,
): Promise<Expanded> {
  if (!asked.some(({ op }) => op === "route_step")) return { ops: [...asked], notes: [] };
  const { board, design, root } = facts;
  if (!board || !design.pro || !design.pcb) return notDone("route_step needs the board.");
  const { layout, signal } = input;
  const project = await readFile(join(root, design.pro), "utf8").catch(() => null);
  const settings = pipelines.copperSettings(layout, project);
  const ops: PcbOp[] = [];
  const notes: string[] = [];
  for (const call of asked) {
    if (call.op !== "route_step") {
      ops.push(call);
      continue;
    }
    const step = stepOf(call, layout, board);
    if (typeof step === "string") return notDone(`${step}.`);

    // What comes earlier in the call is drawn first, in memory.
    let start = board;
    if (ops.length > 0) {
      const before = await pipelines.editPcb({ ...input, ops, apply: false, memory: true, before: null });
      if (!before.ok) return before;
      if (before.board !== undefined) start = new BoardFile(board.file, before.board);
    }
    const { spec, rules } = pipelines.stepSpec(step, layout, settings, start);
    let result: RouteStepResult;
    try {
      result = await pipelines.routeOffLoop(start, spec, rules, undefined, signal);
    } catch (error) {
      return notDone(messageOf(error));
    }
    const lines = pipelines.routeNotes(step, result);
    if (result.routed.length === 0)
      return result.failed.length === 0
        ? notDone(
            `route_step ${step.id} has nothing to draw: every connection of its nets (${step.nets.join(", ")}) is already made on the board. To draw them again, remove their copper first (remove_copper before route_step in the same call).`,
          )
        : notDone(`route_step ${step.id} drew nothing. ${lines.slice(1).join(" ")}`.trim());
    ops.push(...pipelines.routedOps(result, step.id));
    notes.push(...lines);
  }
  return { ops, notes };
}

/** The step that a call means, or what is missing. */
function stepOf(call: PcbOp, layout: LayoutRecord, board: BoardFile): RoutingStep | string {
  const { step, nets, layers, viaBudget } = call as PcbOp &
    Partial<{ step: string; nets: string[]; layers: string[]; viaBudget: number }>;
  if (nets) return pipelines.namedStep(nets, layers ?? copperLayers(board.layers.copper), viaBudget ?? null);
  if (step !== undefined) return layout.steps.find(({ id }) => id === step) ?? `no routing step ${step}`;
  return pipelines.activeStep(layout) ?? "no active routing step";
}
