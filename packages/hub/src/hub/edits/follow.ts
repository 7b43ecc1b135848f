// Keeps the layout plan's routing steps true to a board that was changed by other means than an edit.

import { join } from "node:path";
import type { BoardFile } from "@gavrovesk/kicad/board";
import type { Author } from "@gavrovesk/protocol/events";
import type { Design, Finding } from "@gavrovesk/protocol/kicad/reports";
import { namesInFile, planInFile } from "../../design/pcbedit/filenames.js";
import { openFindings, shortFindings, wholeOpens } from "../../design/pcbedit/findings.js";
import type { StepMove } from "../../design/types.js";
import type { Fab } from "../../fab/registry.js";
import { readTextOrNull } from "../../files.js";
import type { Hub } from "../../hub.js";
import * as checks from "../../kicad/checks.js";
import { netsSent, type SentNets } from "../../kicad/renamed.js";
import type { LayoutRecord } from "../../layout/model.js";
import { logFailure } from "../core.js";
import { fabOf, netsForThreads, planForBoard } from "../services.js";

/**
 * Follows the board in a plan that has changed, once no edit of the design is under way: that edit may change the
 * board.
 */
export const followPlan = (hub: Hub, projectId: string, by?: Author): Promise<StepMove[]> =>
  hub.exclusive(projectId, () => followBoard(hub, projectId, by), "the steps of a changed layout plan");

/**
 * Moves the layout plan's routing steps to what the project's board holds; answers those moves. For a caller that
 * holds the project's section.
 */
export async function followBoard(hub: Hub, projectId: string, by: Author = { kind: "person" }): Promise<StepMove[]> {
  const found = await hub.designOrNull(projectId);
  const pcb = found?.design.pcb;
  if (!pcb) return [];
  const layout = await hub.layout();
  const plan = await planForBoard(hub, projectId);
  if (plan.steps.every(({ state }) => state === "deferred")) return [];
  const opens = await knownOpens(hub, projectId, found);
  const project = await readTextOrNull(join(found.root, found.design.pro));
  const place = { root: found.root, file: pcb };
  const fab = await fabOf(hub, projectId);
  const nets = await netsForThreads(hub, projectId);
  const moves = await hub.walk().askBoard(place, import.meta.url, movesOn, [plan, opens, project, fab, nets]);
  if (moves.length > 0) await layout.boardSteps(projectId, moves, plan, { by, threadId: null, turnId: null });
  return moves;
}

/** The same after a change by a chat, or by the person for null; a failure leaves the steps as they were. */
export async function followFor(hub: Hub, projectId: string, threadId: string | null): Promise<void> {
  const by = threadId === null ? ({ kind: "person" } as const) : ({ kind: "agent", threadId } as const);
  await followBoard(hub, projectId, by).catch(logFailure("Following a changed board in its routing steps"));
}

interface Found {
  root: string;
  design: Design;
}

/**
 * The open connections and the shorts that KiCad has found on the board as it is; null when it was not asked. An edit
 * goes by them, too.
 */
async function knownOpens(hub: Hub, projectId: string, found: Found): Promise<readonly Finding[] | null> {
  const drc = await knownDrc(hub, projectId, found);
  const opens = drc && wholeOpens(drc, await readTextOrNull(join(found.root, found.design.pro)));
  return opens && [...openFindings(opens), ...shortFindings(opens)];
}

/** What KiCad's DRC has found on the board as it is; null when it was not asked, and it is not asked now. */
export async function knownDrc(
  hub: Hub,
  projectId: string,
  { root, design }: Found,
): Promise<readonly Finding[] | null> {
  const kicad = await hub.walk().kicadOf(projectId);
  const drc = kicad && (await checks.knownDrc(root, design, kicad));
  return drc && drc.problems.length === 0 ? drc.findings : null;
}

/** Runs in the walk's thread. */
export async function movesOn(
  board: BoardFile,
  plan: LayoutRecord,
  opens: readonly Finding[] | null,
  project: string | null,
  fab: Fab | undefined,
  nets: SentNets | null,
): Promise<StepMove[]> {
  const { maskOfFacts } = await import("../../layout/context.js");
  const { stepsOnBoard } = await import("../../design/pcbedit/steps.js");
  const own = planInFile(plan, namesInFile(board, nets ? netsSent(nets) : []));
  return stepsOnBoard(own, board, opens, maskOfFacts({ ...(fab && { fab }) }), project);
}
