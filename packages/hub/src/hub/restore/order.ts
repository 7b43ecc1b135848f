// An Undo or Redo in another order than the changes were made in. What one of them took off, a later one may have drawn
// again, so what goes and what comes back depends on what else is undone. It is worked out anew, from the last version in
// which all of them stood.

import { restoresInEffect, TOLD_APART } from "@gavrovesk/protocol/documents";
import { unique } from "@gavrovesk/protocol/lists";
import type { RestoreRecord } from "@gavrovesk/protocol/state";
import type { Hub } from "../../hub.js";
import { requireProject } from "../core.js";
import { afterRestore, approvalsIn, changeBetween, chatsOf, type Extent } from "../writers.js";

type Steps = Extent["steps"];

/** The versions before and after a change. */
export interface Change {
  to: string;
  after: string;
}

/** What is taken out of a version for the design without a change, and with it; the oldest step comes first. */
export interface Reordered {
  version: string;
  without: Steps;
  with: Steps;
  /** All that the change is about; an Undo of it may have had nothing to do in some. */
  files: readonly string[];
}

/**
 * A change as its Redo brought it back: what others had done again by then is theirs, and stays when the change is undone
 * once more. If some of that was undone since, only the change as it was first made tells what it holds.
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
  if (own.some(isInPart)) return change;
  const madeAt = timing(hub, projectId);
  for (const later of undos.slice(undos.indexOf(redo) + 1))
    if ((await madeAt(originIn(later).after)) > own[0]!.at) return change;
  return { to: redo.before, after: redo.after };
}

/** How a change comes to be taken out; null where nothing that was undone or done again since can matter to it. */
export async function reordered(hub: Hub, projectId: string, asked: Change): Promise<Reordered | null> {
  const madeAt = timing(hub, projectId);
  const restores = restoresInEffect(requireProject(hub, projectId));
  const undos = undosBehind(restores);
  const start = await madeAt(originOf(asked, undos).after);
  const later = undos.filter(({ at }) => at >= start);
  const stepsOf = ({ to, after }: Change): Steps => changeBetween(hub, projectId, to, after)?.steps ?? [];
  const { again, ...change } = originOf(asked, later);
  const files = filesIn(stepsOf(change));
  const related = later.filter((undo) =>
    filesIn(stepsOf(originOf(undoneIn(undo), later))).some((path) => files.includes(path)),
  );
  const originIn = (undo: RestoreRecord) => originOf(undoneIn(undo), undos);
  const wholeOf = (undo: RestoreRecord) => restores.find((made) => !made.undid && madeBy(made, originIn(undo)));
  const begun = related.find((undo) => !wholeOf(undo))?.at ?? Number.POSITIVE_INFINITY;
  const came = restores.filter(({ undid }) => !undid).map(({ at }) => at);
  // An older version that came and went again has left nothing, unless something was undone in it or another one came.
  const hasLeft = related.some((undo) => {
    const since = wholeOf(undo)?.at;
    if (since === undefined) return false;
    return isSame(originIn(undo), change) || [begun, ...came].some((at) => since < at && at < undo.at);
  });
  const since = related.filter((undo) => {
    const whole = wholeOf(undo);
    return !whole || (hasLeft && whole.at <= begun);
  });
  const [first] = since.map((undo) => startOf(undo, start)).sort((a, b) => a.at - b.at);
  // What stays of others was in somebody's way, and would be here, too, and a later Undo takes out no more than the rest. Of
  // the change itself, that can go all the same.
  const isOwn = (undo: RestoreRecord) => !again && keyOf(originOf(undoneIn(undo), later)) === keyOf(change);
  const inPart = undos.filter(isInPart).map(originIn);
  const leavesSome = since.some((undo) => !isOwn(undo) && inPart.some((origin) => isSame(origin, originIn(undo))));
  if (!first?.before || leavesSome || madeBy(since.at(-1)!, asked)) return null;

  const out = new Map<string, Change>();
  for (const undo of since) {
    const { again, ...origin } = originOf(undoneIn(undo), later);
    if (again) out.delete(keyOf(origin));
    else out.set(keyOf(origin), origin);
  }
  out.delete(keyOf(change));
  const timed = (steps: Steps) => {
    const shared = steps.filter((step) => step.files.some((path) => files.includes(path)));
    return Promise.all(shared.map(async (step) => ({ ...step, at: await madeAt(step.to) })));
  };
  const [own, others] = [await timed(stepsOf(change)), await timed([...out.values()].flatMap(stepsOf))];
  // What was undone of the time after it has gone already.
  if (!again && others.every(({ at }) => at > own.at(-1)!.at)) return null;
  const inOrder = (steps: typeof own): Steps => steps.filter(({ at }) => at <= first.at).sort((a, b) => a.at - b.at);
  const [fewer, more] = [inOrder(others), inOrder([...others, ...own])];
  return { version: first.before, ...(again ? { without: fewer, with: more } : { without: more, with: fewer }), files };
}

/**
 * The Undos and Redos that the design has behind it: with an older version of the whole design come those of its time, and
 * go once more as that is taken back.
 */
function undosBehind(restores: readonly RestoreRecord[]): readonly RestoreRecord[] {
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

/** When an Undo or Redo began to change the design, and the version before: that of an earlier try, if it was cut off. */
const startOf = ({ before, at, tried }: RestoreRecord, since: number): Pick<RestoreRecord, "before" | "at"> =>
  tried && tried.at >= since ? tried : { before, at };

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

const filesIn = (steps: Steps): string[] =>
  unique(steps.flatMap(({ files }) => files)).filter((path) => TOLD_APART.test(path));

export const isSame = (one: Change, other: Change): boolean => keyOf(one) === keyOf(other);

const keyOf = ({ to, after }: Change): string => `${to} ${after}`;

export const undoneIn = ({ to, undid }: RestoreRecord): Change => ({ to, after: undid! });

export const madeBy = (undo: RestoreRecord, { to, after }: Change): boolean =>
  undo.before === to && afterRestore(undo) === after;

/** Whether a restore took an earlier one back: as its Undo, or the Redo of an Undo. */
export const takesBack = (restore: RestoreRecord, earlier: RestoreRecord): boolean =>
  restore.undid !== undefined && madeBy(earlier, undoneIn(restore));

/**
 * What was first done, or undone before all of these: each Redo and the next Undo have versions of their own. `again`: to
 * take the given change out is to do that again.
 */
export function originOf(change: Change, undos: readonly RestoreRecord[], again = false): Change & { again: boolean } {
  const place = undos.findLastIndex((undo) => madeBy(undo, change));
  return place < 0 ? { ...change, again } : originOf(undoneIn(undos[place]!), undos.slice(0, place), !again);
}
