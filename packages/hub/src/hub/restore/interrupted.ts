// A restore, Undo or Redo that a killed hub had written, wholly or in part, and not yet told. Left so, chats and History
// would go on saying that the change is where it no longer is, and offer what can only be refused.

import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { EventBody } from "@gavrovesk/protocol/events";
import type { FileChange } from "@gavrovesk/protocol/state";
import { readTextOrNull, replacePrivate } from "../../files.js";
import { projectChain } from "../../history.js";
import type { Hub } from "../../hub.js";
import { logFailure, requireProject } from "../core.js";
import { hashesOf, onDisk, takeBack, type UnderWay } from "../underway.js";

/** What is known of a restore before it is written. */
export type Restoring = Omit<EventBody<"DesignRestored">, "after" | "afterTree" | "files">;

interface Note extends UnderWay {
  restoring: Restoring;
}

const noteFile = (hub: Hub, projectId: string): string => join(hub.restoresRoot, `${projectId}.json`);

/** Runs what writes and tells a restore, with a note of it on disk meanwhile. */
export async function withNote<T>(hub: Hub, note: Note, run: () => Promise<T>): Promise<T> {
  const file = noteFile(hub, note.restoring.projectId);
  const write = async () => {
    replacePrivate(file, JSON.stringify(note));
    await onDisk(file);
  };
  // It must keep nobody from going back.
  await write().catch(logFailure("Noting a restore"));
  try {
    return await run();
  } finally {
    await rm(file, { force: true }).catch(logFailure("Removing the note of a restore"));
  }
}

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
  hub.commit({ ...restoring, after, files, afterTree });
}

/** For a caller that holds the project's section: tells a restore that was cut off once it was written, or takes it back. */
export async function settleRestore(hub: Hub, projectId: string): Promise<void> {
  const file = noteFile(hub, projectId);
  const text = await readTextOrNull(file);
  if (text === null) return;
  const { restoring, ...note }: Note = JSON.parse(text);
  const { root, restores } = requireProject(hub, projectId);
  const found = await hashesOf(root, note.writes);
  if (!note.writes.every(({ is }, i) => found[i] === is)) await takeBack(hub, projectId, note, found);
  else if (restores.at(-1)?.before !== restoring.before) {
    const history = hub.history(projectId);
    const chain = projectChain(projectId);
    await history.capture(chain, null, `restore to ${restoring.to}`);
    await tellRestored(hub, restoring, await history.head(chain), note.files);
  }
  await rm(file);
}
