// Above the composer while a turn runs: the agent's tasks, and what it is doing now.

import type { TodoItem } from "@gavrovesk/protocol/progress";
import { entryOf, type ThreadState } from "@gavrovesk/protocol/state";
import { useState } from "react";
import { useSnapshot } from "../client.js";
import { Chevron, classes, Icon, Meter, Spinner, useNow } from "../kit.js";
import { clockText, durationText, onClock } from "../lib/time.js";
import { activityText } from "../lib/tool-words.js";
import { stallState, todoCounts } from "../lib/turns.js";
import { TodoList } from "./todos.js";

export function ChatDock({ thread, onStop }: { thread: ThreadState; onStop(): void }) {
  const { items = [], turnId } = thread.todos ?? {};
  // A list from an earlier turn shows only while something of it is left to do.
  const live = turnId === thread.runningTurn ? items.length > 0 : items.some(({ status }) => status !== "completed");
  const connected = useSnapshot((snapshot) => snapshot.connected);
  return (
    <div className="dock">
      {live && <TodoDock todos={items} />}
      {connected ? <LiveActivity thread={thread} onStop={onStop} /> : <NotConnected />}
    </div>
  );
}

function TodoDock({ todos }: { todos: readonly TodoItem[] }) {
  const [open, setOpen] = useState(false);
  const { done, total, current } = todoCounts(todos);
  return (
    <>
      <button type="button" aria-expanded={open} onClick={() => setOpen(!open)}>
        <Icon c="verbTodo" className="faint" />
        <strong>Tasks</strong>
        <span className="count">
          {done}/{total}
        </span>
        <Meter share={done / total} tone="accent" />
        <span className="cut muted">{current?.active ?? current?.text}</span>
        <Chevron />
      </button>
      {open && <TodoList todos={todos} running />}
    </>
  );
}

/** Nobody knows what the agent does, or whether it still runs. */
function NotConnected() {
  return (
    <div className="live">
      <span className="dot hollow" />
      <span className="cut">Not connected</span>
    </div>
  );
}

/** A call that takes longer than this shows its own time. */
const LONG_CALL_MS = 10_000;

function LiveActivity({ thread, onStop }: { thread: ThreadState; onStop(): void }) {
  const now = useNow(1000);
  const streaming = useSnapshot((snapshot) => Boolean(entryOf(snapshot.drafts, thread.id)));
  const progress = useSnapshot((snapshot) => entryOf(snapshot.progress, thread.id));
  // In whole seconds: each piece of a reply renews it.
  const heardAt = useSnapshot((snapshot) => Math.floor((entryOf(snapshot.heardAt, thread.id) ?? 0) / 1000) * 1000);

  const { quiet, stalled } = stallState(thread, heardAt, now);
  const [doing, far] = activityText(thread, progress, streaming);
  const call = thread.items.findLast((item) => item.kind === "tool" && item.state === "running");
  const called = call ? now - onClock(call.at) : 0;
  const since = thread.runningSince && onClock(thread.runningSince);
  const time = (at: number) => new Date(at).toLocaleTimeString();
  const title = [
    since && `Started ${time(since)}`,
    `last activity ${time(Math.max(onClock(thread.updatedAt), heardAt))}`,
  ];
  return (
    <div className={classes("live", stalled && "warn")} title={title.filter(Boolean).join(" · ")}>
      {stalled ? <span className="dot hollow" /> : <Spinner className="accent" />}
      {/* Only what it does is announced, not how far that is, nor the clock beside it. */}
      <span className="cut" title={doing + far}>
        <span role="status">{doing}</span>
        {far}
      </span>
      {called >= LONG_CALL_MS && <span className="faint">{durationText(called)}</span>}
      {stalled ? `Idle ${durationText(quiet)}` : since && <span className="mono faint">{clockText(now - since)}</span>}
      {stalled && (
        <button type="button" className="button sm" title="Stop this turn" onClick={() => onStop()}>
          Stop
        </button>
      )}
    </div>
  );
}
