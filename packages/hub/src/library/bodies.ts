// Which of a board's parts its 3D view shows as bare pads. What counts are the models that the board's own footprints
// name, not those that their libraries have by now.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { atomsOf, childrenOf, glance } from "@gavrovesk/kicad/cst";
import type { BoardBodies } from "@gavrovesk/protocol/wire/library";
import { type BoardPlace, boardThread } from "../threads/boardthread.js";
import { modelState } from "./models.js";

export async function boardBodies(place: BoardPlace, variables: ReadonlyMap<string, string>): Promise<BoardBodies> {
  const bodies: BoardBodies = { missing: 0, unknown: 0, none: 0 };
  for (const [models, refs] of await boardThread.ask(place, import.meta.url, modelsOnBoard, [])) {
    const state = await modelState(models, variables);
    if (state !== "ok") bodies[state] += refs.length;
  }
  return bodies;
}

/** The references of the parts that have a body on the board. */
export async function partsWithBody(place: BoardPlace, variables: ReadonlyMap<string, string>): Promise<Set<string>> {
  const found = new Set<string>();
  for (const [models, refs] of await boardThread.ask(place, import.meta.url, modelsOnBoard, []))
    if ((await modelState(models, variables)) === "ok") for (const ref of refs) found.add(ref);
  return found;
}

/** The boards' thread calls it. Each set of models once, with the parts that have it; what the schematic lacks is none. */
export function modelsOnBoard(board: BoardFile): [models: string[], refs: string[]][] {
  const found = new Map<string, [string[], string[]]>();
  for (const { node, path, reference } of board.footprints()) {
    if (!path) continue;
    const models = childrenOf(glance(node), "model").flatMap((model) => atomsOf(model).slice(0, 1));
    const key = JSON.stringify(models);
    if (!found.get(key)?.[1].push(reference)) found.set(key, [models, [reference]]);
  }
  return [...found.values()];
}
