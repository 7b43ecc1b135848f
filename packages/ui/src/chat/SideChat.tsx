// A compact chat about one part or net, inside its inspector.

import { useState } from "react";
import { useSnapshot } from "../client.js";
import { useRequest } from "../desk.js";
import { Icon, IconButton, useStable } from "../kit.js";
import { anchorKey, anchorLabel } from "../lib/anchors.js";
import { chatIn, threadModelLabel } from "../lib/models.js";
import { linesOf } from "../lib/text.js";
import { MODE_LABELS, type ResumeState, resumePrompt } from "../lib/turns.js";
import { ChatDock } from "./ChatDock.js";
import { ChatTimeline } from "./ChatTimeline.js";
import { Composer, InstructionsChip } from "./Composer.js";
import { useStarts } from "./choice.js";
import type { SideChatProps } from "./inputs.js";
import { MODE_HINTS } from "./modes.js";
import { NoAgent } from "./NoAgent.js";
import { sideComposer, useSending } from "./sending.js";

/**
 * Works with or without a thread. Without one, the composer still appears if there is a `start` to
 * begin a chat with; if that is missing too, `NoAgent` takes its place.
 */
export function SideChat({
  project,
  thread,
  harnesses,
  actions,
  startMode,
  picked,
  anchor,
  onSend,
  onGetAgent,
  onOpen,
  onClose,
}: SideChatProps) {
  const agents = useSnapshot((snapshot) => snapshot.agents);
  const name = anchorLabel(anchor);
  const about = { kind: "side chat", anchor, threadId: thread?.id ?? null } as const;
  const sending = useSending(sideComposer(anchor), thread, about);
  const [focusKey, setFocusKey] = useState(0);
  // A request may be meant for another part or net. One whose name is not this anchor's key is
  // answered with false before the text or the focus is touched.
  useRequest("askBeside", true, (ask) => {
    if (ask.name !== anchorKey(anchor)) return false;
    sending.offer(ask);
    // The number itself means nothing; a new value is what tells the composer that focus is wanted
    // again.
    setFocusKey(focusKey + 1);
  });

  const { start } = useStarts(startMode, picked, harnesses);
  // An existing chat's own mode and model are shown. What is picked for new chats counts only
  // while there is no thread.
  const mode = thread?.mode ?? startMode;
  const model = thread ? threadModelLabel(thread, harnesses, agents) : start?.label;
  // Both the composer and Resume send through here. The picked start goes along with each message,
  // or an empty choice when there is none.
  const send = (text: string, label?: string) =>
    sending.send(text, label, (message) => onSend(message.text, message.label, start ? chatIn(start) : {}));
  // With `edit` the prompt is only offered to the composer, for the person to change. Otherwise it
  // is sent at once under the label "Resume", unless another message is being sent, in which case
  // the click does nothing.
  const onResume = useStable((state: ResumeState, edit: boolean) => {
    if (edit) sending.offer({ text: resumePrompt(state) });
    else if (!sending.busy) void send(resumePrompt(state), "Resume");
  });

  // The timeline is keyed by the chat's id, so going to another chat mounts a new one and no local
  // state carries over. The dock is there only while a turn runs.
  return (
    <section className="side-chat" aria-label={`Chat about ${name}`}>
      <header className="row">
        <Icon c="agent" className="accent" />
        <span className="mono cut">{name}</span>
        <span className="badge" title={linesOf(MODE_HINTS[mode], model && `Model: ${model}`)}>
          {MODE_LABELS[mode]}
          {model && <span className="faint cut">· {model}</span>}
        </span>
        <span className="end">
          {onOpen && (
            <button type="button" className="button ghost sm" onClick={onOpen}>
              Open in Chats
            </button>
          )}
          <IconButton c="close" sm onClick={onClose} />
        </span>
      </header>
      {thread && (
        <ChatTimeline
          key={thread.id}
          sending={sending.shown}
          pinned={sending.sends}
          {...{ thread, project, actions, onResume }}
        />
      )}
      {thread?.runningTurn && <ChatDock thread={thread} onStop={actions.onStop} />}
      {thread || start ? (
        <Composer
          sending={sending}
          running={Boolean(thread?.runningTurn)}
          focusKey={focusKey}
          chips={sending.instructions && <InstructionsChip sending={sending} />}
          onSend={send}
          onStop={actions.onStop}
        />
      ) : (
        <NoAgent onGetAgent={onGetAgent} />
      )}
    </section>
  );
}
