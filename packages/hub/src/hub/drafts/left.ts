// What an approval that was cut off has left in files that somebody has saved since. Made again, the draft would clash
// with its own half, so that is taken out of them, and the rest of the save stays.

import { join } from "node:path";
import { unique } from "@gavrovesk/protocol/lists";
import { readTextOrNull } from "../../files.js";
import type { Hub } from "../../hub.js";
import { logFailure, requireProject, requireThread } from "../core.js";
import { tellPartly } from "../edits/interrupted.js";
import { tellFound } from "../outside.js";
import { recordHalves, restOf } from "../restore/halves.js";
import type { LeftPart } from "../types.js";
import { overBetween, type SavedOver } from "../underway.js";
import { readDraftMeta, writeDraftMeta } from "./meta.js";

/**
 * For a caller that holds the project's section: takes out what it can. Answers the files that may hold a part of the
 * draft all the same, by their names on disk.
 */
export async function leftInDesign(hub: Hub, threadId: string): Promise<string[]> {
  const { projectId } = requireThread(hub, threadId);
  const { left: parts = [], ...meta } = await readDraftMeta(hub, threadId);
  if (parts.length === 0) return [];
  const paths = unique(parts.map(({ path }) => path));
  // The project's disk may be away.
  const recorded = await hub
    .history(projectId)
    .existing()
    .catch(() => null);
  if (!recorded) return paths;
  const left: LeftPart[] = [];
  const untold: LeftPart[] = [];
  for (const part of parts) {
    const [rest] = await restOf(hub, projectId, part);
    if (!rest) continue;
    if (part.cutOff === undefined) untold.push(part);
    left.push({ ...rest, ...(part.cutOff !== undefined && { cutOff: part.cutOff }) });
  }
  const at = untold.length > 0 ? await tellLeft(hub, threadId, untold) : undefined;
  const told = left.map((part) => ({ ...part, cutOff: part.cutOff ?? at }));
  await writeDraftMeta(hub, threadId, { ...meta, ...(told.length > 0 && { left: told }) });
  for (const cutOff of unique(parts.flatMap((part) => part.cutOff ?? [])))
    if (!told.some((part) => part.cutOff === cutOff)) hub.commit({ type: "ChangeMended", projectId, cutOff });
  // The rest of what was saved is the person's.
  await tellFound(hub, projectId).catch(logFailure("Telling what was saved outside"));
  return unique(left.map(({ path }) => path));
}

/**
 * Tells what stays, in the chat and in History, where it would pass for the person's own. Answers when that was told.
 */
async function tellLeft(hub: Hub, threadId: string, parts: readonly LeftPart[]): Promise<number> {
  const { projectId } = requireThread(hub, threadId);
  const { root, tree } = requireProject(hub, projectId);
  const history = hub.history(projectId);
  const before = parts[0]!.from ?? null;
  const halves: SavedOver[] = [];
  for (const { path, from, to } of parts) {
    const now = await readTextOrNull(join(root, path));
    if (now === null || !from || !to || from !== before) continue;
    const [was, made] = [await history.read(from, path).catch(() => null), await history.read(to, path)];
    const half = await overBetween(path, now, was && String(was), String(made));
    if (half?.isEdited) halves.push(half);
  }
  // Others may have gone on from there.
  if (before !== null && halves.length > 0 && (await history.treeOf(before)) === tree)
    hub.commit({ type: "DesignObserved", projectId, ...(await recordHalves(hub, projectId, before, halves)) });
  return tellPartly(hub, { projectId, before }, threadId, parts);
}
