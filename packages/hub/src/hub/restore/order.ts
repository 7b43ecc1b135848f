// Which change an Undo or Redo is about, however often that was undone and done again, and which of them the design has
// behind it.

import { coursesOf, restoresInEffect } from "@gavrovesk/protocol/documents";
import type { RestoreRecord } from "@gavrovesk/protocol/state";
import type { Hub } from "../../hub.js";
import { requireProject } from "../core.js";
import { afterRestore, approvalsIn, chatsOf } from "../writers.js";

/** The versions before and after a change. */
export interface Change {
  to: string;
  after: string;
}

/**
 * A change as its Redo brought it back: what others had done again by then is theirs, and stays when the change is
 * undone once more. If some of that was undone since, only the change as it was first made tells what it holds.
 */
export async function asRedone(
  hub: Hub,
  projectId: string,
  asked: Change,
  restores: readonly RestoreRecord[] = requireProject(hub, projectId).restores,
): Promise<Change> {
  const undos = undosBehind(restoresInEffect(requireProject(hub, projectId), restores));
  const originIn = (undo: RestoreRecord) => originOf(undoneIn(undo), undos);
  const { again, ...change } = originOf(asked, undos);
  const own = undos.filter((undo) => keyOf(originIn(undo)) === keyOf(change));
  const redo = own.at(-1);
  if (again || !redo?.before || !redo.after || !originIn(redo).again) return asked;
  // The Redo of a part has brought back no more than that, and what kept the rest may be gone.
  if (own.some(isInPart) || redo.covered) return change;
  // Who takes back a restore means just that.
  if (!isSame(change, asked)) return asked;
  // Something of it may have come back otherwise.
  const project = { ...requireProject(hub, projectId), restores };
  const all = restoresInEffect(project);
  const course = coursesOf(project, hub.state.threads, { to: redo.before, undid: redo.after }).find(
    ({ before, after }) => isSame({ to: before, after }, change),
  );
  if (course?.isIn(all.length + 1)) return change;
  const madeAt = timing(hub, projectId);
  for (const later of undos.slice(undos.indexOf(redo) + 1))
    if ((await madeAt(originIn(later).after)) > own[0]!.at) return change;
  return { to: redo.before, after: redo.after };
}

/**
 * The Undos and Redos that the design has behind it: with an older version of the whole design come those of its time,
 * and go once more as that is taken back.
 */
export function undosBehind(restores: readonly RestoreRecord[]): readonly RestoreRecord[] {
  const behind: (readonly RestoreRecord[])[] = [];
  /** The restores of older versions, and what takes them back. */
  const whole = new Set<RestoreRecord>();
  for (const [place, restore] of restores.entries()) {
    const { to, toAt = 0, undid } = restore;
    const last = behind.at(-1) ?? [];
    const taken = restores.slice(0, place).findLastIndex((earlier) => takesBack(restore, earlier));
    if (!undid) {
      whole.add(restore);
      behind.push(behind[restores.findLastIndex((old, i) => i < place && (old.after === to || old.at <= toAt))] ?? []);
    } else if (whole.has(restores[taken]!)) {
      whole.add(restore);
      // With another one since, it moves no more than what that has left.
      if (restores.slice(taken + 1, place).some((made) => !made.undid)) {
        behind.push([...last, restore]);
        continue;
      }
      const then = behind[taken - 1] ?? [];
      const since = last.filter((undo) => whole.has(undo) || restores.indexOf(undo) > taken);
      behind.push([...then.filter((undo) => !since.includes(undo)), ...since, restore]);
    } else behind.push([...last, restore]);
  }
  return behind.at(-1) ?? [];
}

/** Tells when a version was recorded. */
export function timing(hub: Hub, projectId: string): (version: string) => Promise<number> {
  const times = timesOf(hub, projectId);
  return async (version) => times.get(version) ?? (await hub.history(projectId).commitInfo(version))?.at ?? 0;
}

/** When versions were recorded, as the log tells it: several chats may work within one of git's whole seconds. */
export function timesOf(hub: Hub, projectId: string): ReadonlyMap<string, number> {
  const { applies = [], swaps = [], outside = [] } = requireProject(hub, projectId);
  const made = [
    ...[...applies, ...swaps, ...outside].map(({ after, at }) => ({ commit: after, at })),
    ...approvalsIn(hub, projectId).map(({ step, at }) => ({ commit: step, at })),
    ...chatsOf(hub, projectId).flatMap(({ steps }) => steps),
  ];
  return new Map(made.flatMap(({ commit, at }) => (commit && at !== undefined ? [[commit, at] as const] : [])));
}

export const isInPart = ({ kept, items }: RestoreRecord): boolean => Boolean(kept || items);

export const isSame = (one: Change, other: Change): boolean => keyOf(one) === keyOf(other);

export const keyOf = ({ to, after }: Change): string => `${to} ${after}`;

export const undoneIn = ({ to, undid }: RestoreRecord): Change => ({ to, after: undid! });

export const madeBy = (undo: RestoreRecord, { to, after }: Change): boolean =>
  undo.before === to && afterRestore(undo) === after;

/** Whether a restore took an earlier one back: as its Undo, or the Redo of an Undo. */
export const takesBack = (restore: RestoreRecord, earlier: RestoreRecord): boolean =>
  restore.undid !== undefined && madeBy(earlier, undoneIn(restore));

/**
 * What was first done, or undone before all of these: each Redo and the next Undo have versions of their own. `again`:
 * to take the given change out is to do that again.
 */
export function originOf(change: Change, undos: readonly RestoreRecord[], again = false): Change & { again: boolean } {
  const place = undos.findLastIndex((undo) => madeBy(undo, change));
  return place < 0 ? { ...change, again } : originOf(undoneIn(undos[place]!), undos.slice(0, place), !again);
}
