// Keeps the layout plan's routing steps true to a board that was changed by other means than an edit.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { Author } from "@gavrovesk/protocol/events";
import type { StepMove } from "../../design/types.js";
import type { Hub } from "../../hub.js";
import type { LayoutRecord } from "../../layout/model.js";

/** Moves the layout plan's routing steps to what the project's board holds; answers the steps moved. */
export async function followBoard(hub: Hub, projectId: string, by: Author = { kind: "person" }): Promise<string[]> {
  const found = await hub.designOrNull(projectId);
  const pcb = found?.design.pcb;
  if (!pcb) return [];
  const layout = await hub.layout();
  const plan = (await layout.peek(projectId)).layout;
  if (plan.steps.every(({ state }) => state === "deferred")) return [];
  const moves = await hub.walk().askBoard({ root: found.root, file: pcb }, import.meta.url, movesOn, [plan]);
  if (moves.length > 0) await layout.boardSteps(projectId, moves, { by, threadId: null, turnId: null });
  return moves.map(({ id }) => id);
}

/** Runs in the walk's thread. */
export const movesOn = async (board: BoardFile, plan: LayoutRecord): Promise<StepMove[]> =>
  (await import("../../design/pcbedit/steps.js")).stepsOnBoard(plan, board);
