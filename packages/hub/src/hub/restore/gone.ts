// In which of its items a change is no longer in the design, where Undos, Redos and older versions
// have moved it piece by piece.

import { restoresInEffect } from "@gavrovesk/protocol/documents";
import type { RestoreRecord } from "@gavrovesk/protocol/state";
import type { Hub } from "../../hub.js";
import { requireProject } from "../core.js";
import { changeBetween } from "../writers.js";
import { type Change, isInPart, isSame, madeBy, originOf, takesBack, timing, undoneIn } from "./order.js";
import { itemsChanged } from "./without.js";

type Items = ReadonlySet<string>;

const NONE: Items = new Set();

/**
 * The items, by their uuids, in which a change has been taken back since, and not in others: what has become of them is
 * no part of it. The change may be an Undo or a restore itself.
 */
export async function takenOutBefore(hub: Hub, projectId: string, asked: Change): Promise<string[]> {
  const restores = restoresInEffect(requireProject(hub, projectId));
  const undos = restores.filter(({ undid }) => undid);
  const wholeOf = (change: Change) => restores.findIndex((made) => !made.undid && madeBy(made, change));
  const { again: isUndo, ...change } = originOf(asked, undos);
  const whole = wholeOf(change);
  const madeAt = timing(hub, projectId);
  const start = restores[whole]?.at ?? (await madeAt(change.after));
  const later = restores.slice(whole + 1).filter(({ at }) => at >= start);
  const about = new Map(undos.map((undo) => [undo, originOf(undoneIn(undo), undos)]));
  const isOwn = (restore: RestoreRecord) => about.has(restore) && isSame(about.get(restore)!, change);
  const isOfWhole = (restore: RestoreRecord) => about.has(restore) && wholeOf(about.get(restore)!) >= 0;
  // Otherwise it is in the design with all its items, or with none.
  if (!later.some((restore) => isInPart(restore) && (isOwn(restore) || isOfWhole(restore)))) return [];

  const itemsOf = async (steps: Parameters<typeof itemsChanged>[2]) =>
    (await itemsChanged(hub, projectId, steps)).ids as Items;
  const movedBy = ({ before, after, files }: RestoreRecord) =>
    before && after ? itemsOf([{ from: before, to: after, files: files.map(({ path }) => path) }]) : NONE;
  /** What the design lacked of the change at a time before its end. */
  const lackedAt = async (at: number): Promise<Items> => {
    const steps = changeBetween(hub, projectId, change.to, change.after)?.steps ?? [];
    const times = await Promise.all(steps.map(({ to }) => madeAt(to)));
    const made = await itemsOf(steps.filter((_, place) => times[place]! <= at));
    return without(await itemsOf(steps.filter((_, place) => times[place]! > at)), made);
  };
  /** What the change was no longer in after each of them. */
  const gone: Items[] = [];
  const goneAfter = async (restore: RestoreRecord, place: number): Promise<Items> => {
    const last = gone.at(-1) ?? NONE;
    const { to, toAt = 0, undid } = restore;
    if (!undid) {
      const then = later.findLastIndex((old, i) => i < place && (old.after === to || old.at <= toAt));
      if (then >= 0) return gone[then]!;
      if (toAt >= start || to === change.after) return NONE;
      return whole < 0 ? lackedAt(toAt) : last;
    }
    if (isOwn(restore)) {
      const moved = await movedBy(restore);
      return about.get(restore)!.again ? without(last, moved) : new Set([...last, ...moved]);
    }
    const taken = isOfWhole(restore) ? later.findLastIndex((old, i) => i < place && takesBack(restore, old)) : -1;
    if (taken < 0) return last;
    const moved = await movedBy(restore);
    const [then, made] = [gone[taken - 1] ?? NONE, gone[taken]!];
    // Where the change was undone or done again since, that stands.
    const isOut = (id: string) => (moved.has(id) && last.has(id) === made.has(id) ? then : last).has(id);
    return new Set([...last, ...then].filter(isOut));
  };
  for (const [place, restore] of later.entries()) gone.push(await goneAfter(restore, place));
  const then = gone[later.findLastIndex((made) => madeBy(made, asked))] ?? NONE;
  const now = gone.at(-1)!;
  // To take an Undo back is to have the change again.
  return [...(isUndo ? without(then, now) : without(now, then))];
}

const without = (items: Items, others: Items): Items => new Set([...items].filter((id) => !others.has(id)));
