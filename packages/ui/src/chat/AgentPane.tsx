// The right-hand column, in which the person talks to an agent about the open project: one chat or the list of all, and
// the composer. Folded, it is a strip; what was typed stays.

import "./chat.css";
import { entryOf, type ThreadState } from "@gavrovesk/protocol/state";
import { capitalize } from "@gavrovesk/protocol/text";
import type { HarnessInfo } from "@gavrovesk/protocol/wire/agents";
import { type DragEvent, useRef, useState } from "react";
import { useSnapshot } from "../client.js";
import { useRequest } from "../desk.js";
import { classes, DRAG_TYPE, Icon, IconButton, readDrop, Spinner, useOnChange, useStable } from "../kit.js";
import { type ResumeState, resumePrompt } from "../lib/turns.js";
import { ChatDock } from "./ChatDock.js";
import { ChatList, THREAD_STATUS, threadStatus } from "./ChatList.js";
import { ChatTimeline } from "./ChatTimeline.js";
import { useChatChoice } from "./choice.js";
import type { AgentPaneProps } from "./inputs.js";
import { NoAgent } from "./NoAgent.js";
import { PaneComposer } from "./PaneComposer.js";
import { COMPOSER, useSending, useWaitingChat } from "./sending.js";
import { LimitBadge, UsageMeter } from "./usage.js";

/**
 * Every way to write to the agent meets in `sending`: the composer and Resume go through `send`,
 * while an ask, a suggestion and a prompt to edit are only offered as text. Below the header
 * stands one of three bodies: the list, the timeline of the open chat, or, without a chat, buttons
 * for the running chats and the suggestions. The composer stays under each of them, or NoAgent
 * where there is neither a chat nor the means to start one.
 */
export function AgentPane(pane: AgentPaneProps) {
  const { project, thread, actions, follow } = pane;
  const sending = useSending(COMPOSER, thread);
  const waiting = useWaitingChat(thread);
  const choice = useChatChoice(pane);
  const { dropping, dropZone } = useDrop(pane.onDrop);
  const [listShown, setListShown] = useState(false);
  // Only a change of this number counts, so each request for the focus adds one. It starts at 0
  // because Composer ignores an empty key, and so mounting the pane does not take the focus from
  // elsewhere.
  const [focusKey, setFocusKey] = useState(0);
  const focusComposer = () => setFocusKey(focusKey + 1);

  // `showChats` works as a signal: a new value flips the list, whatever that value is. The ref
  // holds the value handled last, so a run of the callback with the same value leaves the list as
  // it is.
  const toggles = useRef(pane.showChats);
  useOnChange(pane.showChats, () => {
    if (toggles.current !== pane.showChats) setListShown(!listShown);
    toggles.current = pane.showChats;
  });
  // The mode and title go to `choice` only while no chat is open, since they are for one yet to be
  // started. An ask without text leaves what is typed alone and just moves the focus.
  useRequest("ask", true, (ask) => {
    setListShown(false);
    if (!thread) choice.setAsked({ mode: ask.mode, title: ask.title });
    if (ask.text) sending.offer(ask);
    focusComposer();
  });

  // The callback delivers the message, and its result says whether that worked. Without a chat it
  // starts one; with one it sends there, whether or not a turn is running.
  const send = (text: string, label?: string) =>
    sending.send(text, label, async (message, made) => {
      setListShown(false);
      // Without a `newChat` this yields false and starts nothing. The message is spread last, so
      // its fields win over those of the same name in `newChat`.
      if (!thread) return choice.newChat !== undefined && pane.onStart({ ...choice.newChat, ...message }, made);
      // The mode is taken out before the wait, so a second message sent meanwhile does not carry
      // it too.
      const mode = choice.takeQueuedMode();
      const went = await pane.onSend(message.text, mode, message.label);
      // A failed send puts the mode back for the next try. `thread` is the chat this message was
      // meant for, even if the person has opened another one during the wait.
      if (!went && mode) choice.queue(thread.id, mode);
      return went;
    });
  // ChatTimeline is memoized, and a handler with a new identity on each render would make it draw
  // again every time.
  const onResume = useStable((state: ResumeState, edit: boolean) => {
    // To edit, the prompt is put in the box for the person to send. Otherwise it goes out at once
    // under the label "Resume", except while another message is being sent: then nothing goes, and
    // only the focus moves.
    if (edit) sending.offer({ text: resumePrompt(state) });
    else if (!sending.busy) void send(resumePrompt(state), "Resume");
    focusComposer();
  });
  // Null stands for no chat, which leads to the start page. The strip, the list, the header and
  // the link to a waiting chat all come through here, so each of them also closes the list and
  // unfolds the pane.
  const select = (threadId: string | null) => {
    setListShown(false);
    // Without an agent an empty chat's column is folded until it is asked for.
    pane.onFold(false);
    pane.onSelectThread(threadId);
    focusComposer();
  };
  const suggest = (text: string) => {
    sending.offer({ text });
    focusComposer();
  };

  // This return has to stay below the hooks: React needs the same hooks in the same order on every
  // render. It also means that the pane's own state, such as `listShown`, outlives folding.
  if (pane.folded) return <AgentStrip pane={pane} onList={() => setListShown(true)} onSelect={select} />;
  return (
    <aside className={classes("agent-pane", dropping && "dropping")} aria-label="Agent" {...dropZone}>
      <header>
        <IconButton c="chats" title="Chats in this project" on={listShown} onClick={() => setListShown(!listShown)} />
        {thread && !listShown ? (
          <h2 className="cut" title={thread.title}>
            {thread.title}
          </h2>
        ) : (
          <span className="end" />
        )}
        {pane.onFeedback && <IconButton c="feedback" onClick={pane.onFeedback} />}
        <IconButton
          c="follow"
          label="Follow the agent"
          title={follow ? "Stop following the agent’s selection" : "Follow the agent’s selection"}
          on={follow}
          onClick={() => pane.onFollow(!follow)}
        />
        <IconButton c="newChat" onClick={() => select(null)} />
        <IconButton label="Fold" onClick={() => pane.onFold(true)}>
          <Icon c="fold" size={14} />
        </IconButton>
      </header>
      {thread && !listShown && <ChatFacts thread={thread} harness={choice.harness} />}
      {listShown ? (
        <ChatList
          threads={pane.threads}
          inKicad={pane.inKicad}
          current={thread?.id}
          onPick={select}
          onRename={pane.onRename}
        />
      ) : thread ? (
        <ChatTimeline
          key={thread.id}
          sending={sending.shown}
          pinned={sending.sends}
          {...{ thread, project, actions, onResume }}
        />
      ) : (
        <div className="start">
          {pane.threads
            .filter(({ runningTurn }) => runningTurn)
            .map(({ id, title }) => (
              <button key={id} type="button" className="button" title={title} onClick={() => select(id)}>
                <span className={`dot ${THREAD_STATUS.working.dot}`} />
                <span className="cut">
                  {title} · {THREAD_STATUS.working.words}
                </span>
              </button>
            ))}
          {(choice.newChat ? pane.suggestions : []).map(({ label, text }) => (
            <button key={label} type="button" className="button agent" title={text} onClick={() => suggest(text)}>
              <Icon c="agent" />
              {label}
            </button>
          ))}
        </div>
      )}
      {thread?.runningTurn && <ChatDock thread={thread} onStop={actions.onStop} />}
      {thread || choice.newChat ? (
        <PaneComposer
          onSend={send}
          onOpenWaiting={waiting && (() => select(waiting.threadId))}
          {...{ pane, sending, dropping, focusKey }}
        >
          {choice.controls}
        </PaneComposer>
      ) : (
        <NoAgent onGetAgent={pane.onGetAgent} />
      )}
    </aside>
  );
}

/**
 * The agent's name comes from the harness if that is known, then from the chat's own record, and
 * last from the harness id with a capital.
 */
function ChatFacts({ thread, harness }: { thread: ThreadState; harness: HarnessInfo | undefined }) {
  // Limits are looked up by harness and not by chat, so all chats on one harness show the same
  // windows.
  const windows = useSnapshot((snapshot) => entryOf(snapshot.limits, thread.harness));
  const model = thread.usage.last?.model;
  return (
    <div className="meta">
      <span className="badge" title={model ? `The last reply ran on ${model}` : undefined}>
        {harness?.label ?? thread.agentName ?? capitalize(thread.harness)}
      </span>
      <UsageMeter usage={thread.usage} />
      <LimitBadge windows={windows ?? []} names={harness?.usageWindows} />
      {thread.runningTurn && (
        <span className="badge accent end">
          <Spinner /> Running
        </span>
      )}
    </div>
  );
}

/**
 * A click on any button here bubbles to the column, which unfolds the pane. That is why `onList`
 * only has to turn the list on.
 */
function AgentStrip({
  pane,
  onList,
  onSelect,
}: {
  pane: AgentPaneProps;
  onList(): void;
  onSelect(threadId: string | null): void;
}) {
  const running = pane.threads.filter((thread) => thread.runningTurn);
  // Every running chat gets a dot, but of those with a staged draft only the one updated last. Two
  // running and three staged make three dots. A running chat is left out here, or it would appear
  // twice under one key.
  const staged = pane.threads
    .filter((thread) => thread.draft && !thread.runningTurn)
    .sort((a, b) => b.updatedAt - a.updatedAt);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: a key on one of its buttons is a click that arrives here
    <aside className="agent-strip" aria-label="Agent" onClick={() => pane.onFold(false)}>
      <IconButton c="chats" onClick={onList} />
      <IconButton c="newChat" onClick={() => onSelect(null)} />
      {pane.onFeedback && (
        <IconButton
          c="feedback"
          onClick={(event) => {
            // Without this the click would reach the column and unfold the pane as well.
            event.stopPropagation();
            pane.onFeedback?.();
          }}
        />
      )}
      {[...running, ...staged.slice(0, 1)].map((thread) => {
        const { id, title } = thread;
        // The status can't be null here: each of these chats has a running turn or a draft, and
        // `threadStatus` answers for both before it comes to null.
        const { words, dot } = THREAD_STATUS[threadStatus(thread, pane)!];
        return (
          <IconButton key={id} label={title} title={`${title} · ${words}`} onClick={() => onSelect(id)}>
            <span className={`dot ${dot}`} />
          </IconButton>
        );
      })}
    </aside>
  );
}

/** A thing of the design that is dropped on the pane is attached; over the text box its name is typed instead. */
function useDrop(onDrop: AgentPaneProps["onDrop"]) {
  const [dropping, setDropping] = useState(false);
  const inTextBox = ({ target }: DragEvent) =>
    target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement;
  const dropZone = {
    onDragOver(event: DragEvent) {
      // During a drag the browser reveals only the types, not the data, so this is all there is to
      // go by until the drop.
      if (!event.dataTransfer.types.includes(DRAG_TYPE)) return;
      setDropping(true);
      if (inTextBox(event)) return;
      // Cancelling the event is what permits a drop here. Over a text box it is left alone, and
      // the browser types the text itself.
      event.preventDefault();
      event.dataTransfer.dropEffect = "copy";
    },
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      // This event also fires when the pointer moves on to a child of the pane, which does not
      // count as leaving. Out of the window `relatedTarget` is null, `contains` gives false, and
      // the mark goes.
      if (!currentTarget.contains(relatedTarget as Node | null)) setDropping(false);
    },
    onDrop(event: DragEvent) {
      setDropping(false);
      const payload = !inTextBox(event) && readDrop(event);
      if (!payload) return;
      event.preventDefault();
      onDrop(payload);
    },
  };
  return { dropping, dropZone };
}
