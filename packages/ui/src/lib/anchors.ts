// A side chat is anchored to a part or a net.

import type { NewNames } from "@gavrovesk/protocol/events";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { DELETED } from "@gavrovesk/protocol/newnames";
import type { ThreadAnchor, ThreadState } from "@gavrovesk/protocol/state";

export const anchorKey = (anchor: ThreadAnchor): string => ("ref" in anchor ? anchor.ref : anchor.net);

export const anchorLabel = (anchor: ThreadAnchor): string => unescapeNet(anchorKey(anchor));

export function anchorMatches(anchor: ThreadAnchor | null | undefined, target: ThreadAnchor): boolean {
  return !!anchor && "ref" in anchor === "ref" in target && anchorKey(anchor) === anchorKey(target);
}

/** The same part or net, by its new name; null when it is gone. */
export function anchorNow(anchor: ThreadAnchor, { parts, nets }: NewNames): ThreadAnchor | null {
  const [, is = anchorKey(anchor)] = ("ref" in anchor ? parts : nets).find(([was]) => was === anchorKey(anchor)) ?? [];
  if (DELETED.test(is)) return null;
  return "ref" in anchor ? { ref: is } : { net: is };
}

export function latestAnchoredChat(threads: readonly ThreadState[], target: ThreadAnchor): ThreadState | null {
  const anchored = threads.filter((thread) => anchorMatches(thread.anchor, target));
  return anchored.sort((a, b) => b.updatedAt - a.updatedAt)[0] ?? null;
}
