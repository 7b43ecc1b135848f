// What the agent of a chat knows of the design: the project as it was when it got its last message, what it changed
// itself since, and nothing that others did meanwhile. It may have read a part before another chat changed it.

import { entryOf, type ThreadItem, type ThreadItemOf, type ThreadState } from "@gavrovesk/protocol/state";

export interface Known {
  /** The end of the chat's last turn. */
  end: ThreadItemOf<"turn-end">;
  /** What was saved later is news. A turn without versions changed nothing, and may have missed all since its start. */
  at: number;
  /** Where the chat's last turn that has a version left the design. */
  version: string | null;
  /** The files that others changed during the last turn, each with the version before that; null for none. */
  meanwhile: ReadonlyMap<string, string | null>;
}

/** The chat as its agent knows it: without the messages that it never got, as when it could not start. */
export function asHeard<Chat extends Pick<ThreadState, "items">>(thread: Chat): Chat {
  const items: ThreadItem[] = [];
  for (const item of thread.items)
    if (item.kind === "turn-end" && item.unsent) items.splice(items.findLastIndex(isMessage), 1);
    else items.push(item);
  return { ...thread, items };
}

export const isMessage = (item: ThreadItem): item is ThreadItemOf<"message"> =>
  item.kind === "message" && item.role === "user";

/** Null before the chat's first turn has ended. */
export function knownOf(thread: ThreadState): Known | null {
  const { items, steps, turns } = thread;
  const place = items.findLastIndex((item) => item.kind === "turn-end");
  const end = items[place];
  if (end?.kind !== "turn-end") return null;
  const since = items.slice(0, place).findLast(isMessage)?.at ?? end.at;
  const until = items.slice(place).find(isMessage)?.at ?? Number.POSITIVE_INFINITY;
  const own = entryOf(turns, end.turnId);
  const meanwhile = new Map<string, string | null>();
  // A change that a kill cut off is told later, as that turn's.
  for (const { commit, at = 0, parent, others = [] } of steps)
    if ((at >= since && at < until) || own?.steps.includes(commit))
      for (const { path, unsure } of others) if (!unsure && !meanwhile.has(path)) meanwhile.set(path, parent);
  return { end, at: own ? end.at : since, version: lastVersion(thread), meanwhile };
}

/** Where the newest finished turn left the design, else where the running one began. */
export function lastVersion({ items, turns, runningTurn }: ThreadState): string | null {
  for (const item of items.toReversed()) {
    const record = item.kind === "turn-end" ? entryOf(turns, item.turnId) : undefined;
    const version = record?.steps.at(-1) ?? record?.base;
    if (version) return version;
  }
  return (runningTurn !== null && entryOf(turns, runningTurn)?.base) || null;
}

/** The version from which on the chat may have missed something: its last turn's end, or an earlier one. */
export function missedSince(thread: ThreadState): string | null {
  const known = knownOf(thread);
  const [first] = known?.meanwhile.values() ?? [];
  return first ?? lastVersion(thread);
}
