// Decides from the layout plan and the chat whether a `pcb_edit` call may be made at all, before its fields are
// checked. Each refusal tells the agent what to do instead; the first rule that applies decides which one it reads.

import { isDeepStrictEqual } from "node:util";
import type { ThreadMode } from "@gavrovesk/protocol/events";
import { recordOf } from "@gavrovesk/protocol/json";
import { decisionAgreed } from "@gavrovesk/protocol/layout";
import type { BoardOpName } from "@gavrovesk/protocol/progress";
import { allOf } from "@gavrovesk/protocol/text";
import { activeStep } from "../design/connectpool.js";
import { isPcbOp, isStill, kindOf, mayBringToBack, PCB_OPS } from "../design/pcbops/table.js";
import type { PcbOp } from "../design/pcbops/types.js";
import type { LayoutRecord } from "./model.js";

export const PLAN_PCB =
  "Plan chat: the board is read-only, so nothing was changed. Read it with board_get and propose the change with next_steps.";

export const NEWER_PCB =
  "Not done: the board is in a format newer than KiCad 10’s; pcb_edit writes KiCad 9 and 10 boards. Reads and checks work.";

export const OLDER_PCB =
  "Not done: the board is in a format older than KiCad 9’s; pcb_edit writes KiCad 9 and 10 boards. Open it in KiCad 9 or later and save it once. Reads and checks work.";

/** Why a board from that major version of KiCad is not written. */
export const formatRefusal = (major: number): string => (major < 9 ? OLDER_PCB : NEWER_PCB);

export interface GateContext {
  /** "direct" outside a chat. */
  mode: ThreadMode;
  /** Whether the call writes. */
  apply: boolean;
  /** The sentence for a board whose format can't be written. */
  unwritable: string | null;
}

/** An operation as the agent sent it, but for its name. */
type Asked = Readonly<Record<string, unknown>> & { op: BoardOpName };

/** An operation as it was sent or as it is carried out. */
type Moving = { op: PcbOp["op"] } & Partial<
  Record<"ref" | "refs" | "axis" | "by" | "at" | "rotation" | "side", unknown>
>;

/** Whether an operation puts a part back to where it is fixed, which the person may have moved it from in KiCad. */
function isReturn({ op, ref, at, rotation, side }: Moving, edges: LayoutRecord["edges"]): boolean {
  const fixed = edges.find(({ id }) => id === ref)?.fixed;
  return op === "place" && !!fixed && isDeepStrictEqual({ at, rotation, side }, fixed);
}

const WHOLE = PCB_OPS.filter((op) => kindOf(op) === "whole");

/** The sentence that refuses a call as a whole, or null. */
export function pcbGate(layout: LayoutRecord, asked: readonly unknown[], context: GateContext): string | null {
  if (asked.length === 0) return "Not done: no operations.";
  if (context.mode === "plan") return PLAN_PCB;
  const ops: Asked[] = [];
  for (const each of asked) {
    const { op, ...fields } = recordOf(each);
    if (!isPcbOp(op)) return `Not done: ${op} is not a pcb_edit operation.`;
    ops.push({ ...fields, op });
  }

  const fixed = movesFixed(layout, ops);
  if (fixed !== null) return fixed;
  if (ops.filter(({ op }) => kindOf(op) === "whole").length > 1)
    return `Not done: at most one of ${allOf(WHOLE)} per call. Vesk never places or routes a whole board in one go.`;
  if (context.apply && context.unwritable !== null && ops.some(({ op }) => kindOf(op) !== "project"))
    return context.unwritable;
  return leavesSide(layout, ops) ?? lacksStep(layout, ops);
}

/**
 * The sentence that refuses to move what the person put where it must stay for the board to fit its
 * housing. Asked again of the operations that are carried out: one may have come in place of others, or
 * from a draft that is made again.
 */
export function movesFixed({ edges }: LayoutRecord, ops: readonly Moving[]): string | null {
  const fixed = new Set<unknown>(edges.flatMap(({ id, fixed }) => (fixed ? id : [])));
  for (const each of ops) {
    const { op, ref, refs, axis, by } = each;
    if (isStill({ op, by }) || isReturn(each, edges)) continue;
    const kind = kindOf(op);
    const moved: readonly unknown[] = kind === "part" ? [ref] : kind === "parts" && Array.isArray(refs) ? refs : [];
    const held = moved.find((one) => typeof one === "string" && fixed.has(one));
    if (held === undefined) continue;
    const refusal = `Not done: ${held} is fixed for fit; the person placed it, and it stays where it is.`;
    if (op === "align")
      return `${refusal} Line the others up to it: align without ${held}, with to: its ${axis === "y" ? "y" : "x"}.`;
    return op === "distribute" ? `${refusal} Distribute the others without it.` : refusal;
  }
  return null;
}

/** The rule by which a board has parts on one side only. */
const ONE_SIDE = "LW-511";

/** What the person agreed to that keeps the parts on one side. */
export const oneSideDecision = ({ decisions }: LayoutRecord) =>
  decisions.find((each) => each.kind === "decision" && decisionAgreed(each) && each.links.includes(ONE_SIDE));

function leavesSide(layout: LayoutRecord, ops: readonly Asked[]): string | null {
  const decision = oneSideDecision(layout);
  const leaving = ops.find(mayBringToBack);
  if (!decision || !leaving) return null;
  const part = typeof leaving.ref === "string" ? leaving.ref : "A part";
  return `Not done: ${decision.id} keeps every part on one side (${ONE_SIDE}): ${decision.title}. ${part} stays on the top unless the person changes that decision.`;
}

function lacksStep(layout: LayoutRecord, ops: readonly Asked[]): string | null {
  for (const { op, step, nets } of ops) {
    if (op !== "route_step" || Array.isArray(nets)) continue;
    const named = typeof step === "string";
    if (named ? layout.steps.some(({ id }) => id === step) : activeStep(layout) !== null) continue;
    const missing = named ? `no routing step ${step}` : "no active routing step";
    return `Not done: ${missing}; layout_get {section: "routing"} shows the plan, or give route_step its nets.`;
  }
  return null;
}
