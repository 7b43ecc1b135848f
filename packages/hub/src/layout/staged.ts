// Where a chat's staged changes leave the parts. The draft has the board as it was when they began: a part that
// somebody else has moved since, and the chat has not, stays where the project has it.

import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { readFile } from "../files.js";
import { requireThread } from "../hub/core.js";
import type { Hub } from "../hub.js";
import { offThread } from "../threads.js";
import { type FootprintPlace, footprintPlaces } from "./edges.js";

type Places = Map<string, FootprintPlace>;

/** Null when nothing is staged. */
export async function stagedPlaces(hub: Hub, threadId: string): Promise<Places | null> {
  const { projectId, draft } = requireThread(hub, threadId);
  const { root, design } = await hub.design(projectId);
  const { pcb } = design;
  if (!draft?.base || pcb === null) return null;
  const [base, staged, now] = await Promise.all([
    hub.history(projectId).read(draft.base, pcb),
    readFile(join(await hub.workingRoot(threadId), pcb)),
    readFile(join(root, pcb)),
  ]);
  return offThread(import.meta.url, placesAfter, [pcb, base, staged, now]);
}

/** Threads call it. */
export function placesAfter(file: string, ...boards: [base: Uint8Array, staged: Uint8Array, now: Uint8Array]): Places {
  const [base, staged, now] = boards.map((data) =>
    footprintPlaces(new BoardFile(file, Buffer.from(data).toString("utf8"))),
  ) as [Places, Places, Places];
  const same = (a?: FootprintPlace, b?: FootprintPlace) =>
    String(a?.at) === String(b?.at) && a?.rotation === b?.rotation && a?.side === b?.side;
  for (const [ref, place] of staged) if (same(place, base.get(ref))) staged.set(ref, now.get(ref) ?? place);
  return staged;
}
