// Who changed the files of a change after it, as a refused Undo or Redo tells it.

import { originsOf } from "@gavrovesk/protocol/documents";
import { unique } from "@gavrovesk/protocol/lists";
import { entryOf, type ProjectState, type RestoreRecord } from "@gavrovesk/protocol/state";
import type { Hub } from "../../hub.js";
import { requireProject, requireThread } from "../core.js";
import { diffNow, nameNow } from "../namethen.js";

export const YOU = "you";

/** Chats by their titles, and the person, whose saves in KiCad belong to no chat. */
export const namesOf = (hub: Hub, by: readonly (string | null)[]): string =>
  unique(by.map((id) => nameOf(hub, id))).join(" and ");

const nameOf = (hub: Hub, id: string | null): string => (id === null ? YOU : `chat “${requireThread(hub, id).title}”`);

/**
 * Who changed these files last, as far as that is known; the person's own Undo by what it was of.
 * @param now the version that holds them
 */
export async function changedBy(
  hub: Hub,
  projectId: string,
  now: string | null,
  paths: readonly string[],
): Promise<string> {
  const project = requireProject(hub, projectId);
  const names = paths.map(async (path) => {
    const restore = await restoredLast(hub, project, now, path);
    if (restore) return `your ${wordsOf(hub, project, restore)}`;
    const by = await hub.writers.lastOf(project.root, path);
    return by === undefined ? [] : nameOf(hub, by);
  });
  return unique((await Promise.all(names)).flat()).join(" and ");
}

/** The restore that left a file as it is in a version. */
export async function restoredLast(
  hub: Hub,
  { id, restores }: ProjectState,
  now: string | null,
  path: string,
): Promise<RestoreRecord | null> {
  const restore = restores.findLast(({ files }) => files.some((file) => nameNow(hub, id, file.path) === path));
  if (!restore?.after || now === null) return null;
  const since = await diffNow(hub, id, restore.after, now);
  return since.some((file) => file.path === path) ? null : restore;
}

/** What the person did by a restore. */
export function wordsOf(hub: Hub, project: ProjectState, restore: RestoreRecord): string {
  const { undo, undid, threadId } = restore;
  const what = undo ? "Undo" : undid ? "Redo" : "restore";
  const change = originsOf(project, hub.state.threads).get(restore)?.made?.change;
  if (change && "ref" in change) return `${what} of ${change.ref}`;
  if (change && "label" in change) return `${what} of “${change.label}”`;
  const chat = entryOf(hub.state.threads, threadId ?? "");
  return chat ? `${what} in ${nameOf(hub, chat.id)}` : what;
}
