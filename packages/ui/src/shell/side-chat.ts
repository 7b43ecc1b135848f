// The side chat: a chat about one part or net, inside that item's inspector.

import type { ThreadAnchor } from "@gavrovesk/protocol/state";
import type { SideChatProps } from "../chat/inputs.js";
import { useClient } from "../client.js";
import { type Desk, useKeptOn } from "../desk.js";
import { anchorKey, anchorLabel, anchorMatches, latestAnchoredChat } from "../lib/anchors.js";
import { partLabel } from "../lib/design-index.js";
import { stageLabel } from "../stages/list.js";
import type { ProjectDesign } from "./design.js";
import type { Pane } from "./pane.js";
import type { Place } from "./route.js";
import type { Toasts } from "./toast.js";

export interface SideChatState {
  anchor: ThreadAnchor;
  /** Null until its first message has made it. */
  threadId: string | null;
}

/**
 * Asking only chooses the chat and hands the text on; a thread that does not exist yet is made by
 * `send`, with the first message.
 */
export function useSideChat(
  { projectId, stage, thread, threads }: Place,
  { index }: ProjectDesign,
  pane: Pane,
  toasts: Toasts,
  desk: Desk,
) {
  const client = useClient();
  const [current, setCurrent] = useKeptOn<SideChatState | null>(desk, "side chat", null);

  const askAbout = (anchor: ThreadAnchor, label: string, text: string) => {
    const chat = latestAnchoredChat(threads, anchor);
    // A chat that already shows in the unfolded pane takes the question there, so that it is not
    // opened a second time beside itself.
    if (chat && chat.id === thread?.id && !pane.folded) pane.onAsk(text, label);
    else {
      setCurrent({ anchor, threadId: chat?.id ?? null });
      desk.ask("askBeside", { name: anchorKey(anchor), label, text });
    }
  };

  const send: SideChatProps["onSend"] = (text, label, { harness, providerModel: model }) =>
    toasts.runToasted(async () => {
      if (!current || !projectId) return;
      // Held from before the request, so that the thread and its first message are about the same
      // item, even if `current` changes meanwhile.
      const { anchor } = current;
      const layout = stage === "layout";
      const fresh = { projectId, mode: pane.startMode, title: anchorLabel(anchor), anchor, harness, model, layout };
      const threadId = current.threadId ?? (await client.request("thread.create", fresh)).threadId;
      // While the thread was being made, the side chat may have been closed or moved to another
      // item. Then that state stays: if R1's thread arrives when C3 is open, C3 does not get its
      // id, but the message still goes to R1's thread.
      setCurrent((now) => (now && anchorMatches(now.anchor, anchor) ? { ...now, threadId } : now));
      const selection = ["ref" in anchor ? partLabel(index, anchor.ref) : `net ${anchorLabel(anchor)}`];
      await client.request("turn.send", { threadId, text, label, context: { stage: stageLabel(stage), selection } });
    });

  return { current, askAbout, send, close: () => setCurrent(null) };
}
