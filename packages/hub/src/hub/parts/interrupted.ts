// A change of the person's own, such as a replaced part, that a kill or a full disk cut off before it was told. Once
// its files are written it gets its row in History, with an Undo; one that is half written is taken back.

import type { EventBody } from "@gavrovesk/protocol/events";
import type { FileWrite } from "../../design/write.js";
import { projectChain } from "../../history.js";
import type { Hub } from "../../hub.js";
import { logFailure, requireProject } from "../core.js";
import { tellParts } from "../edits/interrupted.js";
import { outOfSaves } from "../restore/halves.js";
import {
  besideOf,
  dropNote,
  keepWritten,
  notingWrites,
  notingWritten,
  readNote,
  settleWrites,
  type UnderWay,
  underWay,
  writeNote,
} from "../underway.js";
import { recordForPerson } from "./record.js";

type Result = "before" | "after" | "files";

/** What is known of the change before it is written. */
type Changing = Omit<EventBody<"DesignApplied">, Result> | Omit<EventBody<"PartSwapped">, Result>;

interface Note extends UnderWay {
  changing: Changing;
}

/** The project's own id is a restore's. */
const noteId = (projectId: string): string => `${projectId}-edit`;

/** Runs what makes and tells the change, with a note on disk of what it writes. The note of one that fails stays. */
export async function withChangeNoted<T>(hub: Hub, changing: Changing, run: () => Promise<T>): Promise<T> {
  const { projectId } = changing;
  // The note of one that is still untold would give way to this one's.
  await settleChange(hub, projectId).catch(logFailure("Telling an earlier change"));
  const project = requireProject(hub, projectId).root;
  const noted = async (writes: readonly FileWrite[]) => {
    // The design has just been recorded there.
    const before = await hub.history(projectId).head(projectChain(projectId));
    const note: Note = { ...(await underWay(before, { files: [] }, writes)), changing };
    await writeNote(hub, noteId(projectId), note);
    await keepWritten(hub, noteId(projectId), writes);
  };
  const done = await notingWritten(hub, projectId, noteId(projectId), () => notingWrites(project, noted, run));
  await dropNote(hub, noteId(projectId));
  return done;
}

/**
 * For a caller that holds the project's section. What somebody has saved since stays, and is told.
 */
export async function settleChange(hub: Hub, projectId: string): Promise<void> {
  const note = await readNote<Note>(hub, noteId(projectId));
  if (!note) return;
  const { before, changing } = note;
  const { applies = [], swaps = [] } = requireProject(hub, projectId);
  if (before !== null && ![...applies, ...swaps].some((told) => told.before === before)) {
    const left = await settleWrites(hub, projectId, noteId(projectId), note, async (files, given) => {
      const { after } = await recordForPerson(hub, projectId, "vesk edit", besideOf(before, note.writes), given);
      hub.commit({ ...changing, before, ...(after !== null && { after }), files });
    });
    const again = changing.type === "PartSwapped" ? changing.swap.ref : changing.label;
    tellParts(hub, { projectId, before, again }, await outOfSaves(hub, projectId, noteId(projectId), note, left));
  }
  await dropNote(hub, noteId(projectId));
}
