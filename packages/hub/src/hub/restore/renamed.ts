// Files that were renamed after a change: what the log tells of them by their earlier names still stands, under others.

import type { Hub } from "../../hub.js";
import { requireProject } from "../core.js";
import { goneFrom, renamedBetween } from "../namethen.js";
import { approvalsIn, chatsOf } from "../writers.js";
import type { Change } from "./order.js";

/**
 * Notes what the files are called in the design as it is, at `now`, for all that asks by `nameNow` and its like until
 * the next change is taken back.
 * @param change what is to be taken out
 * @returns whether that renamed files itself: then it is about the very names, and none are followed
 */
export async function followNames(hub: Hub, projectId: string, now: string, { to, after }: Change): Promise<boolean> {
  hub.renamed.delete(projectId);
  if ((await renamedBetween(hub, projectId, to, after)).length > 0) return true;
  const told = filesTold(hub, projectId);
  const gone = await goneFrom(hub, projectId, now, [...told.keys()]);
  const renamed = new Map<string, string>();
  for (const version of new Set(gone.map((path) => told.get(path)!)))
    for (const [was, is] of await renamedBetween(hub, projectId, version, now)) renamed.set(was, is);
  hub.renamed.set(projectId, renamed);
  return false;
}

/** The files of the design that the log tells of, each with the version before the last change of it. */
function filesTold(hub: Hub, projectId: string): ReadonlyMap<string, string> {
  const { applies = [], swaps = [], outside = [], restores } = requireProject(hub, projectId);
  const steps = chatsOf(hub, projectId).flatMap((chat) => chat.steps);
  const changes = [
    ...[...applies, ...swaps, ...outside, ...restores, ...approvalsIn(hub, projectId)],
    ...steps.map(({ parent: before, at = 0, files }) => ({ before, at, files })),
  ].sort((one, other) => one.at - other.at);
  const told = new Map<string, string>();
  for (const { before, files } of changes)
    for (const file of files) {
      const path = typeof file === "string" ? file : file.path;
      if (before && /\.kicad_\w+$/.test(path)) told.set(path, before);
    }
  return told;
}
