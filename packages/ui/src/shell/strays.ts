// What was typed and has lost its place: what it is about has gone, or its chat shows elsewhere. A message goes on in
// its own chat and in no other, and waits until that shows. A comment was meant for none, so it goes on in the agent
// pane's composer under the name of its part. All else waits until its place is back.

import { isText } from "@gavrovesk/protocol/json";
import type { ThreadAnchor, ThreadState } from "@gavrovesk/protocol/state";
import { useEffect, useSyncExternalStore } from "react";
import { addMessage, bringForward, COMPOSER, putAside, sideComposer, takeMessages } from "../chat/sending.js";
import type { About, Desk } from "../desk.js";
import { useOnChange } from "../kit.js";
import { anchorKey, anchorLabel, anchorMatches } from "../lib/anchors.js";
import { selectionAnchor } from "./selection.js";
import type { SideChatState } from "./side-chat.js";
import type { Shell } from "./state.js";

/** What decides where things typed belong. */
export interface Places {
  /** The agent pane's chat. */
  pane: Pick<ThreadState, "id" | "anchor"> | null;
  beside: SideChatState | null;
  inspected: ThreadAnchor | null;
  hasGone(anchor: ThreadAnchor): boolean;
  /** The chat's staged changes were approved or discarded. */
  isDecided(threadId: string): boolean;
  /** The finding has gone. */
  isSettled(rule: string, target: string): boolean;
}

export function useStrays({ place, desk, design: { index }, selection, sideChat, review }: Shell): void {
  const { thread: pane, threads } = place;
  // A part that is on the board alone is in no index: only what has been in one can have gone from it.
  const known = desk.own("known items", () => ({ parts: new Set<string>(), nets: new Set<string>() }));
  useOnChange(index, () => {
    for (const ref of index?.parts.keys() ?? []) known.parts.add(ref);
    for (const net of index?.nets.keys() ?? []) known.nets.add(net);
  });
  const places: Places = {
    pane,
    beside: sideChat.current,
    inspected: selection.target && selectionAnchor(selection.target),
    hasGone(anchor) {
      const kind = "ref" in anchor ? "parts" : "nets";
      const name = anchorKey(anchor);
      return index !== null && known[kind].has(name) && !index[kind].has(name);
    },
    isDecided: (threadId) => threads.some(({ id, draft }) => id === threadId && !draft),
    isSettled: review.isSettled,
  };
  // Once the composer is free, a message that waits for it goes there.
  useSyncExternalStore(desk.subscribe, () => !isTaken(desk) && desk.unseen().length);
  useEffect(() => settleStrays(desk, places));
}

const isTaken = (desk: Desk): boolean => Boolean(desk.read(COMPOSER)?.value);

export function settleStrays(desk: Desk, places: Places): void {
  const held = desk.read(COMPOSER)?.about;
  if (held?.kind === "chat" && held.threadId !== (places.pane?.id ?? null)) {
    for (const message of takeMessages(desk, COMPOSER)) putAside(desk, COMPOSER, message, held);
    bringForward(desk, COMPOSER);
  }
  for (const { subject, value, about } of desk.unseen()) {
    if (about.kind === "finding") desk.setIdle(subject, places.isSettled(about.rule, about.target));
    else if (about.kind === "item" && !isText(value)) desk.setIdle(subject, places.hasGone(about.anchor));
    else {
      const next = nextPlace(about, places, !isTaken(desk));
      if (!next) continue;
      for (const { text, instructions } of takeMessages(desk, subject)) {
        const message = { text: (next.name ?? "") + text, instructions };
        if (next.composer) addMessage(desk, next.composer, message, next.about);
        else putAside(desk, COMPOSER, message, next.about);
      }
    }
  }
}

interface NextPlace {
  /** Null while its chat doesn't show. */
  composer: string | null;
  about: About | null;
  /** Goes in front of the text. */
  name?: string;
}

/**
 * Null while it is in its place, or has none now.
 * @param free nothing is typed in the pane's composer, behind which it would wait for whichever chat is open then
 */
function nextPlace(about: Exclude<About, { kind: "finding" }>, places: Places, free: boolean): NextPlace | null {
  const { pane, beside, inspected, hasGone, isDecided } = places;
  // The inspector of what has gone is there until another takes its place.
  const isLost = (anchor: ThreadAnchor) => hasGone(anchor) && !(inspected && anchorMatches(inspected, anchor));
  const sideAnchor = beside && !isLost(beside.anchor) ? beside.anchor : null;
  const inChat = (threadId: string | null): NextPlace => {
    const about = { kind: "chat", threadId } as const;
    if (free && threadId === (pane?.id ?? null)) return { composer: COMPOSER, about };
    if (!sideAnchor || !threadId || beside?.threadId !== threadId) return { composer: null, about };
    return { composer: sideComposer(sideAnchor), about: { kind: "side chat", anchor: sideAnchor, threadId } };
  };

  if (about.kind === "staged changes") return isDecided(about.threadId) ? inChat(about.threadId) : null;
  if (about.kind === "chat") {
    const next = inChat(about.threadId);
    return next.composer ? next : null;
  }
  const { anchor } = about;
  let threadId: string | null = null;
  if (about.kind === "side chat") {
    if (anchorMatches(sideAnchor, anchor)) return null;
    threadId = about.threadId ?? (pane && anchorMatches(pane.anchor, anchor) ? pane.id : null);
    if (free && threadId && threadId === pane?.id) return inChat(threadId);
  }
  if (!isLost(anchor)) return null;
  return threadId ? inChat(threadId) : { composer: COMPOSER, about: null, name: `${anchorLabel(anchor)}: ` };
}
