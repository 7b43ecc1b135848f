// Keeps the layout plan's routing steps true to a board that was changed by other means than an edit.

import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import type { Hub } from "../../hub.js";
import * as pipelines from "../pipelines.js";

/** Moves the layout plan's routing steps to what the board on disk holds; answers the steps moved. */
export async function followBoard(hub: Hub, projectId: string): Promise<string[]> {
  const found = hub.services.layout.built ? await hub.design(projectId).catch(() => null) : null;
  const pcb = found?.design.pcb;
  if (!pcb) return [];
  const layout = await hub.layout();
  const plan = (await layout.peek(projectId)).layout;
  if (!plan.steps.some(({ state }) => state === "done" || state === "active")) return [];
  const text = await readFile(join(found.root, pcb), "utf8").catch(() => null);
  if (text === null) return [];
  const moves = pipelines.stepsOnBoard(plan, new BoardFile(pcb, text));
  if (moves.length > 0)
    await layout.boardSteps(projectId, moves, { by: { kind: "person" }, threadId: null, turnId: null });
  return moves.map(({ id }) => id);
}
