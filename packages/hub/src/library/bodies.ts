// Which of a board's parts its 3D view shows as bare pads. What counts are the models that the board's own footprints
// name, not those that their libraries have by now.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { atomsOf, childrenOf, glance } from "@gavrovesk/kicad/cst";
import type { BoardBodies } from "@gavrovesk/protocol/wire/library";
import { type BoardPlace, boardThread } from "../threads/boardthread.js";
import { modelState } from "./models.js";

export async function boardBodies(place: BoardPlace, variables: ReadonlyMap<string, string>): Promise<BoardBodies> {
  const bodies: BoardBodies = { missing: 0, unknown: 0, none: 0 };
  for (const [models, count] of await boardThread.ask(place, import.meta.url, modelsOnBoard, [])) {
    const state = await modelState(models, variables);
    if (state !== "ok") bodies[state] += count;
  }
  return bodies;
}

/**
 * The boards' thread calls it. Each set of models once, with how many parts have it; what the schematic lacks is no
 * part.
 */
export function modelsOnBoard(board: BoardFile): [models: string[], count: number][] {
  const found = new Map<string, [string[], number]>();
  for (const { node, path } of board.footprints()) {
    if (!path) continue;
    const models = childrenOf(glance(node), "model").flatMap((model) => atomsOf(model).slice(0, 1));
    const key = JSON.stringify(models);
    found.set(key, [models, (found.get(key)?.[1] ?? 0) + 1]);
  }
  return [...found.values()];
}
