// The record of one chat. A long chat opens at once because only its last rows are drawn; earlier ones are added as the
// person scrolls towards them. Give it the chat's id as `key`.

import type { ProjectState, ThreadState } from "@gavrovesk/protocol/state";
import { type ComponentType, memo, type ReactNode, useLayoutEffect, useMemo, useRef, useState } from "react";
import { Boundary, DesignContext, Icon, Spinner, useDesign, useNow, useOnChange } from "../kit.js";
import { indexThen } from "../lib/design-index.js";
import { onClock } from "../lib/time.js";
import { type ResumeState, resumeState } from "../lib/turns.js";
import type { ChatActions } from "../shell/actions.js";
import { DraftEndItem, ThreadSummary, TurnEndItem } from "./cards/ends.js";
import { NextStepsCard } from "./cards/NextStepsCard.js";
import { GateNoticeItem, PointerItem } from "./cards/notes.js";
import { NewPartItem, PartSwapItem } from "./cards/parts.js";
import { StagedChangesCard } from "./cards/StagedChangesCard.js";
import { TurnResults } from "./cards/TurnResults.js";
import { type CardProps, RESULT_CARDS, type ResultKind } from "./cards.js";
import type { Message } from "./sending.js";
import { type Entry, groupTimeline } from "./timeline/entries.js";
import { AssistantMessage, QueuedMessageRow, StreamingReply, UserMessage } from "./timeline/messages.js";
import { useStickToEnd } from "./timeline/scroll.js";
import { ToolGroup } from "./timeline/ToolGroup.js";

/**
 * What the rows and cards need of the chat; it is spread into most of them as it is.
 */
interface Chat {
  thread: ThreadState;
  project: ProjectState;
  actions: ChatActions;
}

interface ChatTimelineProps extends Chat {
  /** The message on its way to the hub. */
  sending: Message | null;
  /** Each change scrolls to the end. */
  pinned: number;
  /**
   * With `edit` the prompt is put in the message box instead of being sent.
   */
  onResume(state: ResumeState, edit: boolean): void;
}

/**
 * Counted in entries, where a group of tool calls is one, however many calls it holds.
 */
const PAGE_ROWS = 60;
/**
 * Earlier rows are added this far before the top, so that the person seldom runs into it.
 */
const NEAR_TOP_PX = 800;
/** After this long, a turn that completed with tasks left open is summed up too. */
const AWAY_MS = 3_600_000;

export const ChatTimeline = memo(function ChatTimeline({ sending, pinned, onResume, ...chat }: ChatTimelineProps) {
  const { thread, project, actions } = chat;
  // Both results are kept until their inputs change: the clock below draws this again every
  // minute, and a long chat should not be grouped anew for that.
  const entries = useMemo(() => groupTimeline(thread.items), [thread.items]);
  const resume = useMemo(() => resumeState(thread, project), [thread, project]);
  const now = useNow(60_000);
  const running = thread.runningTurn !== null;
  // A turn that ended in another way is summed up at once. One that completed with two tasks open
  // is not at 59 minutes, but is at 60. If `resume` is null the first test is true, yet the
  // summary is still null.
  const unfinished =
    resume?.ending.kind !== "completed" || (resume.open.length > 0 && now - onClock(thread.updatedAt) >= AWAY_MS);
  const summary = unfinished ? resume : null;

  const { view, rows, spacer, sticking, toEnd, onScroll } = useStickToEnd();
  useOnChange(pinned, toEnd);

  // The index of the first entry drawn, set once on mounting; without a new key it would carry
  // over to another chat. With 200 entries it is 140, then 80, 20 and 0 as the person goes back.
  // New entries join at the end and are drawn without moving it.
  const [first, setFirst] = useState(Math.max(0, entries.length - PAGE_ROWS));
  // How far the scroll position was from the end when earlier rows were asked for; null when there
  // is nothing to restore.
  const fromEnd = useRef<number | null>(null);
  const showEarlier = () => {
    // Rows added above change the distance from the top but not that from the end. At a height of
    // 5000 and a position of 700 this is 4300; if the new rows make the height 8000, the position
    // becomes 3700 and the same text stays in view.
    fromEnd.current = view.current!.scrollHeight - view.current!.scrollTop;
    setFirst(Math.max(0, first - PAGE_ROWS));
  };
  // It runs after each render and before the browser paints, so the jump is never seen. The reset
  // keeps later renders from moving the person back.
  useLayoutEffect(() => {
    if (fromEnd.current !== null) view.current!.scrollTop = view.current!.scrollHeight - fromEnd.current;
    fromEnd.current = null;
  });
  const scrolled = () => {
    onScroll();
    // Restoring the position normally takes it beyond the limit, which ends the loading. If the
    // added rows were short, the next scroll event loads more, until `first` is 0.
    if (first > 0 && view.current!.scrollTop < NEAR_TOP_PX) showEarlier();
  };

  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a keyboard must be able to scroll it
    <section ref={view} className="timeline" aria-label="Messages" tabIndex={0} onScroll={scrolled}>
      <div ref={rows} className="rows">
        {first > 0 && (
          <button type="button" className="link small earlier" onClick={showEarlier}>
            Earlier messages
          </button>
        )}
        {entries.slice(first).map((entry) => (
          <Boundary key={entry.key}>
            <SaidThen at={"calls" in entry ? entry.calls[0]!.at : entry.item.at} project={project}>
              <Row entry={entry} chat={chat} summarized={summary?.turnId} />
            </SaidThen>
          </Boundary>
        ))}
        <StreamingReply threadId={thread.id} />
        {thread.runningTurn && <TurnResults {...chat} turnId={thread.runningTurn} endedAt={null} />}
        {thread.draft && (
          <StagedChangesCard threadId={thread.id} draft={thread.draft} running={running} actions={actions} />
        )}
        {sending && (
          <UserMessage said={sending} look="sending">
            <span className="row small faint">
              <Spinner /> Sending…
            </span>
          </UserMessage>
        )}
        {summary && !sending && <ThreadSummary state={summary} thread={thread} now={now} onResume={onResume} />}
        {thread.queued?.map((message) => (
          <QueuedMessageRow key={message.id} message={message} running={running} actions={actions} />
        ))}
      </div>
      <div ref={spacer} />
      <div className="latest">
        {!sticking && (
          <button type="button" className="button" title="Latest" onClick={toEnd}>
            <Icon c="latest" />
            Latest
          </button>
        )}
      </div>
    </section>
  );
});

/** Parts and nets in it are those that had these names then. */
function SaidThen({ at, project, children }: { at: number; project: ProjectState; children: ReactNode }) {
  const design = useDesign();
  // Only this field is taken, so that other changes of the project don't build the index again for
  // every row.
  const { renumbered } = project;
  const then = useMemo(() => {
    const index = design.index && indexThen(design.index, { renumbered }, at);
    // With no index, or with the very same one back, the design is passed on as it is, and what
    // reads the context sees no new value.
    return index === design.index ? design : { ...design, index };
  }, [design, renumbered, at]);
  return <DesignContext value={then}>{children}</DesignContext>;
}

/** `summarized` is the turn that the summary card is about. */
function Row({ entry, chat, summarized }: { entry: Entry; chat: Chat; summarized: string | undefined }) {
  // An entry is either a group of tool calls or a single item, and only the group has `calls`.
  if ("calls" in entry) return <ToolGroup calls={entry.calls} {...chat} />;
  const { item } = entry;
  switch (item.kind) {
    case "message":
      return item.role === "user" ? <UserMessage said={item} /> : <AssistantMessage text={item.text} />;
    case "pointer":
      return <PointerItem item={item} />;
    case "notice":
      return <GateNoticeItem item={item} project={chat.project} />;
    case "draft":
      return <DraftEndItem item={item} {...chat} />;
    case "part":
      return <NewPartItem item={item} {...chat} />;
    case "swap":
      return <PartSwapItem item={item} {...chat} />;
    case "next-steps":
      return <NextStepsCard item={item} {...chat} />;
    // The results of a turn stand just above its end. While it still runs, the timeline draws them
    // itself below the last row, with `endedAt` null.
    case "turn-end":
      return (
        <>
          <TurnResults {...chat} turnId={item.turnId} endedAt={item.at} />
          <TurnEndItem item={item} summarized={summarized === item.turnId} {...chat} />
        </>
      );
    default: {
      // Every kind without a case above must have its card in this table. The cast is needed
      // because the compiler can't tie the card it finds to the type of this item.
      const Card = RESULT_CARDS[item.kind] as ComponentType<CardProps<ResultKind>>;
      return <Card item={item} {...chat} />;
    }
  }
}
