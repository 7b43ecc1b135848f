// Replaces the operations that stand for many: those that place or repeat a whole region, and those that have the
// router draw a step. A call holds at most one of them; the gate sees to that.

import type { Refused } from "@gavrovesk/protocol/wire/design";
import { isKind, stepOp } from "../../design/pcbops/table.js";
import type { OpsByKind, PcbOp, RouteStepOp } from "../../design/pcbops/types.js";
import type { EditorBoard, PcbEditInput } from "../../design/types.js";
import type * as expansion from "../../layout/place/expansion.js";
import type * as place from "../../layout/place.js";
import type { Survey } from "../../layout/walk/survey.js";
import { named } from "../../threads.js";
import * as pipelines from "../pipelines.js";
import { atPins, reasonedParts } from "./reasons.js";

/** The operations to run instead, and what there is to say of them. */
type Expanded = expansion.Expanded | Refused;

type Given = Omit<PcbEditInput, "ops">;

const notDone = (why: string): Refused => ({ ok: false, error: `Not done: ${why}` });

/**
 * The edit with plain operations in place of those, and what there is to say of them. They are worked out on the board
 * that the edit then changes, with KiCad's unsaved work; should somebody change it meanwhile, the edit is refused.
 */
export async function workedOut(
  asked: readonly PcbOp[],
  survey: Survey,
  given: Given,
  editor: EditorBoard | null,
): Promise<{ input: PcbEditInput; notes: string[] } | Refused> {
  if (!asked.some((op) => isKind(op, "whole"))) return { input: { ...given, ops: asked }, notes: [] };
  const open = await editor?.read();
  const seen = open?.unsaved ? await survey.withBoard(open.text) : survey;
  const regions = await withoutRegions(asked, seen, given);
  if ("error" in regions) return regions;
  const { hotLoops } = regions;
  // The parts of a block may give way to a pin; a copy is to stay like the others.
  const opens = asked.some(({ op }) => op === "place_block");
  const input = { ...given, boardSha: survey.facts.boardSha, ...(hotLoops && { hotLoops }), opens };
  const routes = await withoutRouteSteps(regions.ops, input);
  if ("error" in routes) return routes;
  if (editor && !(await editor.holds()))
    return notDone("the board changed in KiCad while this step was worked out. Nothing was written; repeat the call.");
  return { input: { ...input, ops: routes.ops, routed: routes.nets }, notes: [...regions.notes, ...routes.notes] };
}

const PLACE = import.meta.resolve("../../layout/place.js");

type RegionOp = Exclude<OpsByKind["whole"], RouteStepOp>;
const isRegionOp = (op: PcbOp): op is RegionOp => isKind(op, "whole") && op.op !== "route_step";

async function withoutRegions(asked: readonly PcbOp[], survey: Survey, given: Given): Promise<Expanded> {
  if (!asked.some(isRegionOp)) return { ops: [...asked], notes: [] };
  const ops: PcbOp[] = [];
  const notes: string[] = [];
  let measured: Pick<expansion.Expanded, "hotLoops"> = {};
  for (const call of asked) {
    if (!isRegionOp(call)) {
      ops.push(call);
      continue;
    }
    const seen = await after(ops, survey, given);
    if ("error" in seen) return seen;
    const made = await expand(call, seen, given, ops.map(stepOp));
    if (typeof made === "string") return { ok: false, error: made };
    const { hotLoops, standing = [] } = made;
    if (hotLoops) measured = { hotLoops };
    const tracks = "tracks" in call ? call.tracks : undefined;
    for (const op of made.ops)
      ops.push(isKind(op, "part") ? { ...op, ...(tracks !== undefined && { tracks }), arranged: true } : op);
    // Their references may lie under what was placed since.
    for (const ref of standing) ops.push({ op: "move", ref, by: [0, 0], arranged: true });
    notes.push(...made.notes);
  }
  return ops.length > 0 ? { ops, notes, ...measured } : notDone(`nothing to place. ${notes.join(" ")}`.trim());
}

/** The design with its board as the operations before it in the call leave it. */
async function after(ops: readonly PcbOp[], survey: Survey, given: Given): Promise<Survey | Refused> {
  if (ops.length === 0) return survey;
  const made = await pipelines.changeBoard({ ...given, ops, memory: true });
  if (!made.ok) return made;
  return made.board === undefined ? survey : survey.withBoard(made.board);
}

/** Worked out once for an edit that is refused and then repeated: laying out a converter alone takes seconds. */
function expand(
  call: RegionOp,
  survey: Survey,
  { layout, antennas = [] }: Given,
  before: Parameters<typeof reasonedParts>[0],
): Promise<expansion.Expansion> {
  switch (call.op) {
    case "place_block":
      return survey.askOnce(PLACE, named<typeof place.blockOps>("blockOps"), layout, [
        call.region,
        {
          ...{ antennas, reasoned: reasonedParts(before), atPins: atPins(before) },
          ...{ also: call.also ?? [], tracks: call.tracks },
        },
      ]);
    case "replicate":
      return survey.askOnce(PLACE, named<typeof place.replicateOps>("replicateOps"), layout, [call.from, call.to]);
    case "replicate_copper":
      return survey.askOnce(PLACE, named<typeof place.replicateCopperOps>("replicateCopperOps"), layout, [
        call.from,
        call.to,
      ]);
  }
}

/** What the layout rules find amiss of a block's parts, on the board that has them in their places. */
export async function amissOn(survey: Survey, board: string, { ops, layout }: PcbEditInput): Promise<string[]> {
  const placed = ops.flatMap((op) => (isKind(op, "part") && op.arranged ? op.ref : []));
  const seen = await survey.withBoard(board);
  return seen.ask(PLACE, named<typeof place.farFromPins>("farFromPins"), layout, [placed]);
}

async function withoutRouteSteps(
  asked: readonly PcbOp[],
  input: Given,
): Promise<{ ops: PcbOp[]; notes: string[]; nets: string[] } | Refused> {
  const ops: PcbOp[] = [];
  const notes: string[] = [];
  const nets: string[] = [];
  for (const call of asked) {
    if (call.op !== "route_step") {
      ops.push(call);
      continue;
    }
    // What comes earlier in the call is drawn first, in memory.
    const drawn = await pipelines.drawRouteStep({ ...input, ops: [...ops] }, call);
    if (!drawn.ok) return drawn;
    // the call's other operations don't wait for it, but copper stays that would only have been drawn again
    const others = asked.filter((op) => op !== call && !(drawn.failed && op.op === "remove_copper"));
    if (drawn.ops.length === 0 && others.length === 0) return notDone(drawn.notes.join(" "));
    ops.push(...drawn.ops);
    notes.push(...drawn.notes);
    nets.push(...(drawn.nets ?? []));
  }
  return { ops, notes, nets };
}
