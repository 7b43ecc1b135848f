// An Undo or Redo in another order than the changes were made in. What one of them took off, a later one may have drawn
// again, so what goes and what comes back depends on what else is undone. It is worked out anew, from the last
// version in which all of them stood.

import { restoresInEffect, TOLD_APART } from "@gavrovesk/protocol/documents";
import { unique } from "@gavrovesk/protocol/lists";
import type { RestoreRecord } from "@gavrovesk/protocol/state";
import type { Hub } from "../../hub.js";
import { requireProject } from "../core.js";
import { changeBetween } from "../writers.js";
import { movedItems } from "./gone.js";
import { type Change, isInPart, isSame, keyOf, madeBy, originOf, timing, undoneIn, undosBehind } from "./order.js";
import { withStanding } from "./standing.js";
import { itemsChanged } from "./without.js";

export type Steps = readonly PartStep[];

export interface PartStep {
  from: string | null;
  to: string;
  files: readonly string[];
  /** The items, by their uuids, in which it stays. */
  kept?: readonly string[];
  /** It is another change's, and stays where others have gone on with the same. */
  isBeside?: true;
}

/** What is taken out of a version for the design without a change, and with it; the oldest step comes first. */
export interface Reordered {
  version: string;
  without: Steps;
  with: Steps;
  /** All that the change is about; an Undo of it may have had nothing to do in some. */
  files: readonly string[];
}

/** How a change comes to be taken out; null where nothing that was undone or done again since can matter to it. */
export async function reordered(hub: Hub, projectId: string, asked: Change): Promise<Reordered | null> {
  const madeAt = timing(hub, projectId);
  const restores = restoresInEffect(requireProject(hub, projectId));
  const stepsOf = ({ to, after }: Change): Steps => changeBetween(hub, projectId, to, after)?.steps ?? [];
  const made = originOf(
    asked,
    restores.filter(({ undid }) => undid),
  );
  // Only what is itself about older changes has to be worked out from all that they went through.
  if (!made.again && !restores.some((restore) => madeBy(restore, made))) {
    const standing = await withStanding(hub, projectId, asked, made, filesIn(stepsOf(made)));
    if (standing) return standing;
  }

  const undos = undosBehind(restores);
  const start = await madeAt(originOf(asked, undos).after);
  const later = undos.filter(({ at }) => at >= start);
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
  const [first] = since.map((undo) => ({ ...startOf(undo, start), undo })).sort((a, b) => a.at - b.at);
  if (!first?.before || madeBy(since.at(-1)!, asked)) return null;

  const movedInPart = undos.filter(isInPart).map(originIn);
  const isPartly = (undo: RestoreRecord) => movedInPart.some((origin) => isSame(origin, originIn(undo)));
  const isOwn = (undo: RestoreRecord) => !again && isSame(originOf(undoneIn(undo), later), change);
  // What of the others is out is told by items: settings and a board's nets are none, and an
  // older version moves all at once.
  const isGone = restores.some((made) => madeBy(made, asked) && !undos.includes(made));
  const areTold = !isGone && files.every((path) => path.endsWith(".kicad_sch"));
  if (since.some((undo) => !isOwn(undo) && isPartly(undo) && (!areTold || wholeOf(undo)))) return null;

  /** The last Undo or Redo of each other change. */
  const last = new Map(since.map((undo) => [keyOf(originOf(undoneIn(undo), later)), undo]));
  last.delete(keyOf(change));
  // An older version of the whole design replaces what an earlier one had led to. With both taken out, what a restore
  // between the two had done would pass for what others have there by now.
  const place = restores.findIndex((made) => !made.undid && madeBy(made, change));
  for (const [key, undo] of last) {
    const earlier = restores.indexOf(wholeOf(undo)!);
    if (earlier >= 0 && earlier < place - 1) last.delete(key);
  }
  const out: PartStep[] = [];
  for (const undo of last.values()) {
    const origin = originOf(undoneIn(undo), later);
    const steps = stepsOf(origin);
    if (!isPartly(undo)) {
      if (!origin.again) out.push(...steps);
      continue;
    }
    const { out: moved } = await movedItems(hub, projectId, origin, first.undo);
    if (moved.size === 0) continue;
    const { ids } = await itemsChanged(hub, projectId, steps);
    const kept = [...ids].filter((id) => !moved.has(id));
    out.push(...steps.map((step) => ({ ...step, kept })));
  }
  const timed = (steps: Steps) => {
    const shared = steps.filter((step) => step.files.some((path) => files.includes(path)));
    return Promise.all(shared.map(async (step) => ({ ...step, at: await madeAt(step.to) })));
  };
  const [own, others] = [await timed(stepsOf(change)), await timed(out)];
  // What was undone of the time after it has gone already.
  if (!again && others.every(({ at }) => at > own.at(-1)!.at)) return null;
  const inOrder = (steps: typeof own): Steps => steps.filter(({ at }) => at <= first.at).sort((a, b) => a.at - b.at);
  const [fewer, more] = [inOrder(others), inOrder([...others, ...own])];
  return { version: first.before, ...(again ? { without: fewer, with: more } : { without: more, with: fewer }), files };
}

/**
 * When an Undo or Redo began to change the design, and the version before: that of an earlier try, if it was cut off.
 */
const startOf = ({ before, at, tried }: RestoreRecord, since: number): Pick<RestoreRecord, "before" | "at"> =>
  tried && tried.at >= since ? tried : { before, at };

const filesIn = (steps: Steps): string[] =>
  unique(steps.flatMap(({ files }) => files)).filter((path) => TOLD_APART.test(path));
