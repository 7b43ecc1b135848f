// The agent pane's composer, which asks before it sends the same message twice in a row.

import type { ThreadState } from "@gavrovesk/protocol/state";
import { type ReactNode, useRef } from "react";
import { Notice, useKeyedState } from "../kit.js";
import { onClock, timeNow } from "../lib/time.js";
import { Composer, InstructionsChip, Token } from "./Composer.js";
import { CardButton } from "./cards/CardButton.js";
import type { AgentPaneProps } from "./inputs.js";
import type { Sending } from "./sending.js";

/**
 * A text equal to the last one is held back while its age is below this. At exactly 30 000 ms it
 * goes out unasked.
 */
const REPEAT_WINDOW_MS = 30_000;
/**
 * Below this age the notice gives no seconds: 1499 ms reads "just now" in the tooltip, 1500 ms
 * reads "2 s ago", since 1.5 rounds up.
 */
const JUST_NOW_MS = 1500;

interface PaneComposerProps {
  pane: AgentPaneProps;
  sending: Sending;
  dropping: boolean;
  focusKey: unknown;
  children: ReactNode;
  /**
   * Resolves to false when the message did not arrive, which makes the composer forget it as a
   * possible duplicate.
   */
  onSend(text: string): Promise<boolean>;
  /** Opens another chat, for which a text waits. */
  onOpenWaiting: (() => void) | undefined;
}

export function PaneComposer({
  pane,
  sending,
  dropping,
  focusKey,
  children,
  onSend,
  onOpenWaiting,
}: PaneComposerProps) {
  const { thread } = pane;
  const [duplicate, setDuplicate] = useKeyedState<{ text: string; age: number } | null>(thread?.id, null);
  // Remembers the latest send of this composer, so a repeat is noticed even before the message
  // shows among the thread's items. The chat's id is kept with it, because the same text in
  // another chat is no repeat.
  const last = useRef<{ threadId: string | undefined; text: string; at: number } | null>(null);

  // The record is written before the wait, so the same text sent again while the first is still on
  // its way already meets the question.
  const send = async (text: string) => {
    setDuplicate(null);
    last.current = { threadId: thread?.id, text, at: timeNow() };
    // What never arrived is not repeated by trying again.
    if (!(await onSend(text))) last.current = null;
  };
  // Takes the later of two times, this composer's own send and the person's last message in the
  // thread, where 0 stands for never. A text sent 12 s ago gives 12 000, which is under the
  // window, so the person is asked. After a failed turn the text goes out at once.
  const sendUnlessRepeated = (text: string) => {
    const sentAt = last.current?.text === text && last.current.threadId === thread?.id ? last.current.at : 0;
    // The floor of 0 covers a message whose time lies ahead of this clock.
    const age = Math.max(0, timeNow() - Math.max(sentAt, lastSaidAt(thread, text)));
    if (age >= REPEAT_WINDOW_MS || hasFailed(thread)) return send(text);
    setDuplicate({ text, age });
    // The notice shows only while the box holds this same text, so the text is put there. Editing
    // it hides the question.
    sending.setText(text);
  };
  // Skips the check on purpose, as the person has just answered it.
  const sendAgain = (text: string) => {
    sending.setText("");
    void send(text);
  };

  const ago = duplicate && duplicate.age >= JUST_NOW_MS && `${Math.round(duplicate.age / 1000)} s`;
  const elsewhere = onOpenWaiting && (
    <Notice text="Unsent text">
      <CardButton onClick={onOpenWaiting}>Open chat</CardButton>
    </Notice>
  );
  // The question about a duplicate comes before the hint of unsent text elsewhere, which returns
  // once the question is cancelled or the text is edited.
  const notice =
    duplicate?.text === sending.text.trim() ? (
      <Notice
        tone="warn"
        text={ago ? `Duplicate · ${ago}` : "Duplicate"}
        title={`Same as the message sent ${ago ? `${ago} ago` : "just now"}`}
      >
        <CardButton look="primary" disabled={sending.busy} onClick={() => sendAgain(duplicate.text)}>
          Send again
        </CardButton>
        <CardButton look="ghost" onClick={() => setDuplicate(null)}>
          Cancel
        </CardButton>
      </Notice>
    ) : (
      elsewhere
    );
  const chips = (
    <>
      <span className="badge" title="Current stage, sent to the agent">
        {pane.stage}
      </span>
      {dropping && <span className="badge accent">Drop to attach</span>}
      <InstructionsChip sending={sending} />
      {pane.context.map(({ key, label, onRemove }) => (
        <Token key={key} name={label} title="Sent with the message as context" onRemove={onRemove} />
      ))}
    </>
  );
  return (
    <Composer
      running={Boolean(thread?.runningTurn)}
      onSend={sendUnlessRepeated}
      onStop={pane.actions.onStop}
      {...{ sending, focusKey, notice, chips }}
    >
      {children}
    </Composer>
  );
}

/** The last turn came to nothing, so its message is rightly sent again. */
const hasFailed = (thread: ThreadState | null): boolean =>
  thread?.runningTurn === null && thread.items.findLast((item) => item.kind === "turn-end")?.status === "failed";

/** When the chat's last message of the person came, if it reads the same; else 0. */
function lastSaidAt(thread: ThreadState | null, text: string): number {
  // Only the person's very last message counts, so a text said earlier with another in between is
  // no repeat. A message with a label is compared by that label.
  const said = thread?.items.filter((item) => item.kind === "message").findLast(({ role }) => role === "user");
  return said && (said.label ?? said.text).trim() === text ? onClock(said.at) : 0;
}
