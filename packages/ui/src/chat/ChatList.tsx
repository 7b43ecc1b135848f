// The project's chats, to pick or rename one.

import { ownSteps } from "@gavrovesk/protocol/documents";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { entryOf, type ThreadState } from "@gavrovesk/protocol/state";
import { plural } from "@gavrovesk/protocol/text";
import { type KeyboardEvent, useState } from "react";
import { classes, IconButton, SearchField, Spinner, useNow } from "../kit.js";
import { anchorLabel } from "../lib/anchors.js";
import { relativeTime } from "../lib/text.js";
import { ENDING_TAGS, goesInAlone, MODE_LABELS, openInKicad, turnEnding } from "../lib/turns.js";

interface ChatListProps {
  threads: readonly ThreadState[];
  inKicad: readonly string[] | null;
  current: string | undefined;
  onPick(threadId: string): void;
  onRename(threadId: string, title: string): void;
}

/**
 * The search looks in the title and in the label of the anchor, in any case: " GND " becomes "gnd"
 * and finds "Check GND". An empty search is part of every text and so keeps all. Each row's status
 * is worked out from all `threads`, not the ones found, because a chat may be waiting for one that
 * the search hides.
 */
export function ChatList({ threads, inKicad, current, onPick, onRename }: ChatListProps) {
  const [search, setSearch] = useState("");
  const wanted = search.trim().toLowerCase();
  // `filter` makes a new array, so the sort below, which works in place, does not reorder the
  // caller's.
  const kept = threads.filter(({ title, anchor }) =>
    [title, anchor ? anchorLabel(anchor) : ""].some((text) => text.toLowerCase().includes(wanted)),
  );
  return (
    <div className="chat-list">
      <SearchField label="Search chats" autoFocus value={search} onChange={setSearch} />
      <div className="list scroll">
        {threads.length === 0 && <p className="faint">No chats</p>}
        {kept
          .sort((a, b) => b.updatedAt - a.updatedAt)
          .map((thread) => (
            <ChatRow
              key={thread.id}
              status={threadStatus(thread, { threads, inKicad })}
              on={thread.id === current}
              {...{ thread, onPick, onRename }}
            />
          ))}
      </div>
    </div>
  );
}

/**
 * The words and the dot's class for each status, shared by the list, the start page and the folded
 * strip.
 */
export const THREAD_STATUS = {
  working: { words: "Working", dot: "accent" },
  approval: { words: "Needs approval", dot: "warn" },
  waiting: { words: "Waiting for KiCad", dot: "warn" },
  next: { words: "Waiting for other chats", dot: "warn" },
  entering: { words: "Going in", dot: "warn" },
  done: { words: "Done", dot: "ok" },
  /** Without words of its own: the chat says how its reply ended, and the list the same. */
  ended: { words: "", dot: "faint" },
};

/**
 * Null is a chat with no turn running, nothing staged and no turn ended yet; its dot is hollow.
 */
type Status = keyof typeof THREAD_STATUS | null;

/**
 * @param threads all chats of the project
 * @param inKicad the files that KiCad has open, null while that can't be told
 */
export function threadStatus(
  { runningTurn, draft, items, todoTurns }: ThreadState,
  { threads, inKicad }: Pick<ChatListProps, "threads" | "inKicad">,
): Status {
  // The order decides. A chat that works on while it has a draft is "working", and a draft that
  // needs approval says so even if KiCad has its files open.
  if (runningTurn) return "working";
  if (draft && !goesInAlone(draft)) return "approval";
  if (draft && openInKicad(draft, inKicad).length > 0) return "waiting";
  // This chat has no running turn at this point, so finding itself among `threads` does no harm. A
  // draft that could go in by itself is "next" while some other chat runs, and "entering" once
  // none does.
  if (draft) return threads.some((other) => other.runningTurn) ? "next" : "entering";
  const end = lastEnd(items);
  if (!end) return null;
  // Only the tasks of the turn that ended last count. If it completed with three of its four tasks
  // done, the chat is "ended" and not "done"; a turn without a task list has nothing left.
  const isLeft = entryOf(todoTurns, end.turnId)?.some(({ status }) => status !== "completed");
  return end.status === "completed" && !isLeft ? "done" : "ended";
}

const lastEnd = (items: ThreadState["items"]) => items.findLast((item) => item.kind === "turn-end");

/**
 * An "ended" chat takes its words from how that turn ended. Null gives an empty text, which the
 * row leaves out together with its separator.
 */
function statusWords(status: Status, { items }: ThreadState): string {
  const end = status === "ended" && lastEnd(items);
  return end ? ENDING_TAGS[turnEnding(end).kind] : status ? THREAD_STATUS[status].words : "";
}

function ChatRow({
  thread,
  status,
  on,
  onPick,
  onRename,
}: { thread: ThreadState; status: Status; on: boolean } & Pick<ChatListProps, "onPick" | "onRename">) {
  const { id, title, anchor, usage } = thread;
  const [renaming, setRenaming] = useState(false);
  // Renewed each minute, so that the relative time moves on in a chat where nothing happens.
  const now = useNow(60_000);
  // Between its turns a chat records only how it found the design.
  const steps = Object.keys(thread.turns).flatMap((turnId) => ownSteps(thread, turnId));
  // Facts that don't apply are false and get filtered out of the tooltip. A cost of null is left
  // out, but a cost of 0 shows as $0.00.
  const facts = [
    MODE_LABELS[thread.mode],
    steps.length > 0 && plural(steps.length, "step"),
    usage.costUsd !== null && `$${usage.costUsd.toFixed(2)}`,
  ];

  // Every way out of the box ends here, through its blur. An empty or unchanged name is not
  // reported, so the old one stays.
  const finish = (text: string) => {
    setRenaming(false);
    if (text && text !== title) onRename(id, text);
  };
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // The box is uncontrolled, so its value can be set directly. With the old title back in it,
    // the blur below hands `finish` a name that has not changed.
    if (event.key === "Escape") event.currentTarget.value = title;
    if (event.key === "Escape" || event.key === "Enter") event.currentTarget.blur();
  };
  return (
    <div className="item" aria-current={on || undefined} title={facts.filter(Boolean).join(" · ")}>
      <span className="mark">
        {status === "working" ? (
          <Spinner className="accent" />
        ) : (
          <span className={classes("dot", status ? THREAD_STATUS[status].dot : "hollow")} />
        )}
      </span>
      {renaming ? (
        <input
          className="input"
          aria-label="Chat name"
          // biome-ignore lint/a11y/noAutofocus: the person has just asked for this box
          autoFocus
          defaultValue={title}
          onKeyDown={onKeyDown}
          onBlur={(event) => finish(event.target.value.trim())}
        />
      ) : (
        <>
          <button type="button" className="pick" onClick={() => onPick(id)}>
            <span className="cut">
              {anchor && <span className={"ref" in anchor ? "chip part" : "chip net"}>{anchorLabel(anchor)}</span>}{" "}
              {!(anchor && unescapeNet(title) === anchorLabel(anchor)) && title}
            </span>
            <span className="small faint">
              {[statusWords(status, thread), relativeTime(thread.updatedAt, now)].filter(Boolean).join(" · ")}
            </span>
          </button>
          <IconButton c="edit" label="Rename" sm className="reveal" onClick={() => setRenaming(true)} />
        </>
      )}
    </div>
  );
}
