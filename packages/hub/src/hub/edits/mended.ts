// What a change that was cut off may have left in files. It is told until it is so no more: the person may have gone
// back, made the same change again, or closed KiCad, which could have saved a part of it once more.

import { join } from "node:path";
import type { EarlierTry } from "@gavrovesk/protocol/events";
import { unique } from "@gavrovesk/protocol/lists";
import type { ProjectCutOff, ProjectState, RestoreRecord } from "@gavrovesk/protocol/state";
import { nullIfMissing, readFile, requireFolder } from "../../files.js";
import type { Hub } from "../../hub.js";
import { requireProject } from "../core.js";
import { kicadHolds } from "../held/files.js";
import { isRewritten } from "../rewritten.js";

/** By what a restore, Undo or Redo is known when it is made again. */
export const restoreKey = ({ to, undid = "" }: Pick<RestoreRecord, "to" | "undid">): string => `${to} ${undid}`;

/** What the same Undo or Redo had done when it was cut off, if that may still be in files. */
export function triedBefore(
  { cutOff = [], restores }: ProjectState,
  change: Pick<RestoreRecord, "to" | "undid">,
): EarlierTry | undefined {
  const key = restoreKey(change);
  const last = restores.findLast((restore) => restoreKey(restore) === key)?.at ?? 0;
  const tries = cutOff.filter(({ again, at }) => again === key && at > last);
  const [first] = tries;
  return first?.before
    ? { before: first.before, files: unique(tries.flatMap(({ files }) => files)), at: first.at }
    : undefined;
}

/** Tells which of such changes are no longer in part in the design. */
export async function followCutOff(hub: Hub, projectId: string): Promise<void> {
  for (const change of requireProject(hub, projectId).cutOff ?? []) {
    const isMended = (await isSettledSince(hub, projectId, change)) || (await isNowhere(hub, projectId, change));
    // What KiCad has open, it may save again.
    if (isMended && (await kicadHolds(hub, projectId, change.files)).length === 0)
      hub.commit({ type: "ChangeMended", projectId, cutOff: change.at });
  }
}

/** Whether the person has gone back to before the change since, or made it again. */
async function isSettledSince(hub: Hub, projectId: string, { at, before, files, again }: ProjectCutOff) {
  const { restores, applies = [], swaps = [] } = requireProject(hub, projectId);
  const isLater = (made: { at: number }) => made.at > at;
  const whole = restores.filter(
    (restore) => isLater(restore) && !restore.items && !restore.kept?.some((path) => files.includes(path)),
  );
  const made = [
    ...whole.map(restoreKey),
    ...applies.filter(isLater).map(({ label }) => label),
    ...swaps.filter(isLater).map(({ ref }) => ref),
  ];
  if (again !== undefined && made.includes(again)) return true;
  if (before === null || whole.length === 0) return false;
  const start = (await hub.history(projectId).commitInfo(before))?.at ?? 0;
  return whole.some(({ to, toAt = Number.POSITIVE_INFINITY }) => to === before || toAt <= start);
}

/** Whether all the files are as before the change. */
async function isNowhere(hub: Hub, projectId: string, { before, files }: ProjectCutOff): Promise<boolean> {
  const { root } = requireProject(hub, projectId);
  await requireFolder(root);
  const history = hub.history(projectId);
  const recorded = before === null ? null : await history.tree(before);
  const given = (data: Buffer) => async () => data;
  for (const path of files) {
    const now = await readFile(join(root, path)).catch(nullIfMissing);
    const was = before !== null && recorded?.has(path) ? await history.read(before, path) : null;
    const isAsBefore = now && was ? now.equals(was) || (await isRewritten(path, given(was), given(now))) : now === was;
    if (!isAsBefore) return false;
  }
  return true;
}
