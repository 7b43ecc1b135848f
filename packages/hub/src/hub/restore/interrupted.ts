// A restore, Undo or Redo that was written, wholly or in part, and not told, by a kill or a full disk. Left so, chats
// and History would go on saying that the change is where it no longer is, and offer what can only be refused.

import type { EventBody } from "@gavrovesk/protocol/events";
import type { FileChange } from "@gavrovesk/protocol/state";
import { messageOf } from "@gavrovesk/protocol/text";
import type { FileWrite } from "../../design/write.js";
import { projectChain } from "../../history.js";
import type { Hub } from "../../hub.js";
import { logFailure, requireProject } from "../core.js";
import { tellParts } from "../edits/interrupted.js";
import { restoreKey } from "../edits/mended.js";
import { followRestore, tellCutOff } from "../held/over.js";
import { followModels } from "../spicemodels.js";
import { followTargets } from "../targets.js";
import {
  besideOf,
  dropNote,
  keepWritten,
  notingWritten,
  readNote,
  settleWrites,
  type UnderWay,
  writeNote,
} from "../underway.js";
import { type Restored, tellApart } from "./apart.js";
import { outOfSaves } from "./halves.js";

/** What is known of a restore before it is written. */
export type Restoring = Omit<EventBody<"DesignRestored">, "after" | "afterTree" | "files">;

interface Note extends UnderWay {
  restoring: Restoring;
}

/** The files were restored, and only the history or the hub's log failed. */
export class UnrecordedRestore extends Error {
  readonly files: readonly FileChange[];

  constructor(failure: unknown, files: readonly FileChange[]) {
    super(
      `Files were restored, but the result could not be recorded (${messageOf(failure)}). History lists the previous version.`,
    );
    this.files = files;
  }
}

/** The log had no room for what a restore wrote, so its note has to stay. The cause is what the person is told. */
export class Untold extends Error {
  constructor(cause: Error) {
    super(cause.message, { cause });
  }
}

/**
 * Runs what writes and tells a restore, with a note of it on disk. `compareRestored` drops that at the end; after a
 * failure it stays only if what was written is untold.
 */
export async function withNote<T>(
  hub: Hub,
  note: Note,
  writes: readonly FileWrite[],
  run: () => Promise<T>,
): Promise<T> {
  const { projectId } = note.restoring;
  await writeNote(hub, projectId, note);
  await keepWritten(hub, projectId, writes);
  try {
    return await notingWritten(hub, projectId, projectId, run);
  } catch (error) {
    if (error instanceof Untold) throw error.cause;
    await dropNote(hub, projectId);
    throw error;
  }
}

/** Tells where a restore has left board and schematic apart. Until that is done, its note stays. */
export const compareRestored = (hub: Hub, projectId: string, restored: Restored): Promise<void> =>
  tellApart(hub, projectId, restored).then(
    () => dropNote(hub, projectId),
    logFailure("Comparing board and schematic after a restore"),
  );

export async function tellRestored(
  hub: Hub,
  restoring: Restoring,
  after: string | null,
  files: readonly FileChange[],
): Promise<void> {
  const afterTree = await hub
    .history(restoring.projectId)
    .treeOf(after)
    .catch(() => null);
  // Once the restore is told, nobody would make up for this after a kill.
  await followTargets(hub, restoring, after);
  await followModels(hub, restoring, after);
  try {
    hub.commit({ ...restoring, after, files, afterTree });
  } catch (error) {
    throw new Untold(new UnrecordedRestore(error, files));
  }
  await followRestore(hub, restoring, files).catch(logFailure("Looking for what a restore brought back"));
}

/**
 * For a caller that holds the project's section: tells a restore that was cut off once it was written, or takes back
 * one that is half written. What somebody has saved since stays, and is told.
 */
export async function settleRestore(hub: Hub, projectId: string): Promise<void> {
  const noted = await readNote<Note>(hub, projectId);
  if (!noted) return;
  const { restoring, ...note } = noted;
  const { before } = restoring;
  const last = requireProject(hub, projectId).restores.at(-1);
  if (last?.before === before) return compareRestored(hub, projectId, last);
  const left = await settleWrites(hub, projectId, projectId, note, async (made, given) => {
    const history = hub.history(projectId);
    const chain = projectChain(projectId);
    await history.capture(chain, null, `restore to ${restoring.to}`, { beside: besideOf(before, note.writes), given });
    const after = await history.head(chain);
    const files = note.files.filter((_, i) => made.includes(note.writes[i]!.path));
    await tellRestored(hub, restoring, after, files);
    const saved = given.map(({ path }) => path);
    await tellCutOff(hub, projectId, { before, after }, note.writes, saved);
    await tellApart(hub, projectId, { before, after, files }).catch(
      logFailure("Comparing board and schematic after an interrupted restore"),
    );
  });
  const still = await outOfSaves(hub, projectId, projectId, note, left);
  tellParts(hub, { projectId, before, again: restoreKey(restoring) }, still);
  await dropNote(hub, projectId);
}
