// What the person and the agent said.

import { entryOf, type MessageContext, type QueuedMessage, type ThreadMode } from "@gavrovesk/protocol/state";
import { memo, type ReactNode, useDeferredValue, useState } from "react";
import { useSnapshot } from "../../client.js";
import { Chevron, classes } from "../../kit.js";
import { MODE_LABELS } from "../../lib/turns.js";
import type { ChatActions } from "../../shell/actions.js";
import { MarkdownText } from "../MarkdownText.js";
import { splitDetails } from "./entries.js";

/**
 * A queued message is passed whole as `said`, so the fields here have to stay compatible with
 * those of `QueuedMessage`.
 */
interface Said {
  text: string;
  /**
   * Drawn in place of `text` when it isn't empty; the full text then moves to the tooltip.
   */
  label?: string;
  context?: MessageContext;
  mode?: ThreadMode;
}

export function UserMessage({
  said,
  look,
  children,
}: {
  said: Said;
  look?: "queued" | "sending";
  children?: ReactNode;
}) {
  const { text, label, context, mode } = said;
  // Direct mode adds nothing, and absent parts are dropped before the join. Direct mode with stage
  // "layout" and selection "R1", "R2" gives "layout · R1 · R2".
  const where = [mode && mode !== "direct" && MODE_LABELS[mode], context?.stage, ...(context?.selection ?? [])].filter(
    Boolean,
  );
  return (
    <div className={classes("said", look)}>
      {where.length > 0 && <span className="context">{where.join(" · ")}</span>}
      <p title={label ? text : undefined}>{label || text}</p>
      {children}
    </div>
  );
}

/**
 * "Held" shows only while no turn runs; during a turn even a held message reads "Queued". Both
 * buttons pass just the message's id to `actions`.
 */
export function QueuedMessageRow({
  message,
  running,
  actions,
}: {
  message: QueuedMessage;
  running: boolean;
  actions: ChatActions;
}) {
  return (
    <UserMessage said={message} look="queued">
      <div className="row">
        <span className="badge">{message.held && !running ? "Held" : "Queued"}</span>
        <button type="button" className="button ghost sm" onClick={() => actions.onUnqueue(message.id)}>
          Remove
        </button>
        <button
          type="button"
          className="button sm"
          title={running ? "Stop the running turn and send this next" : undefined}
          onClick={() => actions.onSendNow(message.id)}
        >
          {running ? "Send now" : "Send"}
        </button>
      </div>
    </UserMessage>
  );
}

/**
 * `text` is the sole prop and a string, so `memo` spares a finished reply from being split and
 * drawn again when its parent redraws. Without details there is no button.
 */
export const AssistantMessage = memo(function AssistantMessage({ text }: { text: string }) {
  const [open, setOpen] = useState(false);
  const { shown, details } = splitDetails(text);
  return (
    <div className="reply">
      <MarkdownText text={shown} />
      {details && (
        <button type="button" className="fold" aria-expanded={open} onClick={() => setOpen(!open)}>
          Details
          <Chevron />
        </button>
      )}
      {open && <MarkdownText text={details} />}
    </div>
  );
});

/** The one view that draws again with each piece of a reply. It is deferred, so that typing goes first. */
export function StreamingReply({ threadId }: { threadId: string }) {
  const streamed = useSnapshot((snapshot) => entryOf(snapshot.drafts, threadId) ?? "");
  const drawn = useDeferredValue(streamed);
  // `drawn` may lag behind `streamed`. Testing both takes the reply away as soon as its draft is
  // gone, though the deferred value still holds the old text.
  if (!streamed || !drawn) return null;
  // Once the "---" line has arrived, what streams after it stays hidden, and there is no button to
  // unfold it here.
  return (
    <div className="reply streaming">
      <MarkdownText text={splitDetails(drawn).shown} />
    </div>
  );
}
