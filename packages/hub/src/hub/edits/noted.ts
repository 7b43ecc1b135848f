// What a design edit of a chat is about to write, noted for the next hub in case this one is killed before it is told.

import { entryOf } from "@gavrovesk/protocol/state";
import type { FileWrite } from "../../design/write.js";
import type { Hub } from "../../hub.js";
import { IMPEDANCE_JSON } from "../../layout/netclasses.js";
import { requireProject, requireThread } from "../core.js";
import { readTargets } from "../targets.js";
import { keepWritten, type UnderWay, underWay, writeNote } from "../underway.js";

export interface EditNote extends UnderWay {
  turnId: string;
  /** The agent's call. */
  toolId: string | null;
  /** Those that also get the person's unsaved work from KiCad. */
  shared: readonly string[];
  /** How many edits the turn had told before this one. */
  edits: number;
  /** The impedance targets before, null for none, if it writes them. */
  targets?: string | null;
}

/** Notes what an edit of the chat's running turn is about to write; the design as it is now has just been recorded. */
export async function noteEdit(
  hub: Hub,
  threadId: string,
  toolId: string | null,
  writes: readonly FileWrite[],
  shared: readonly string[],
): Promise<void> {
  const { projectId, runningTurn: turnId, turns } = requireThread(hub, threadId);
  const turn = turnId === null ? undefined : entryOf(turns, turnId);
  if (turnId === null || !turn?.base) return;
  const inBytes = writes.map(asBytes);
  const under = await underWay(turn.steps.at(-1) ?? turn.base, { files: [] }, inBytes);
  const targets = writes.some(({ path }) => path === IMPEDANCE_JSON) && {
    targets: await readTargets(requireProject(hub, projectId).root),
  };
  const note: EditNote = { ...under, turnId, toolId, shared, edits: editsOf(hub, threadId, turnId), ...targets };
  await writeNote(hub, threadId, note);
  await keepWritten(hub, threadId, inBytes);
}

/** To encode a large board takes long, and it is both hashed and kept. */
const asBytes = (write: FileWrite): FileWrite =>
  typeof write.data === "string" ? { ...write, data: Buffer.from(write.data) } : write;

/** How many edits the turn has told. */
export const editsOf = (hub: Hub, threadId: string, turnId: string): number =>
  entryOf(requireThread(hub, threadId).designTurns, turnId)?.changes ?? 0;
