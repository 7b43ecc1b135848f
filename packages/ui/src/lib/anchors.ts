// A side chat is anchored to a part or a net.

import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import type { ThreadAnchor, ThreadState } from "@gavrovesk/protocol/state";

export const anchorKey = (anchor: ThreadAnchor): string => ("ref" in anchor ? anchor.ref : anchor.net);

export const anchorLabel = (anchor: ThreadAnchor): string => unescapeNet(anchorKey(anchor));

export function anchorMatches(anchor: ThreadAnchor | null | undefined, target: ThreadAnchor): boolean {
  return !!anchor && "ref" in anchor === "ref" in target && anchorKey(anchor) === anchorKey(target);
}

export function latestAnchoredChat(threads: readonly ThreadState[], target: ThreadAnchor): ThreadState | null {
  const anchored = threads.filter((thread) => anchorMatches(thread.anchor, target));
  return anchored.sort((a, b) => b.updatedAt - a.updatedAt)[0] ?? null;
}
