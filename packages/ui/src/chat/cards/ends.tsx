// How a turn or a set of staged changes ended, with the way back; and the card that takes stopped work up again.

import {
  filesOfTurn,
  lackingFiles,
  ownSteps,
  type Redo,
  turnPlace,
  type Undone,
  undoneBy,
} from "@gavrovesk/protocol/documents";
import { fullListsText } from "@gavrovesk/protocol/kicad/reports";
import {
  entryOf,
  type OverKicad,
  type ProjectState,
  type ThreadItemOf,
  type ThreadState,
} from "@gavrovesk/protocol/state";
import { clipLine, plural } from "@gavrovesk/protocol/text";
import { useState } from "react";
import { CardLine, Chevron, classes, Icon, type Tone, useSteadyJob } from "../../kit.js";
import {
  apartLines,
  apartText,
  keptFiles,
  lostNow,
  savedOver,
  stagedFiles,
  UNDO_REST,
  wayBack,
} from "../../lib/history.js";
import { linesOf } from "../../lib/text.js";
import { durationText, onClock, timeNow, timeText } from "../../lib/time.js";
import {
  approvedTurns,
  type Beside,
  besideDesign,
  changesBy,
  ENDING_TAGS,
  limitText,
  MADE_ALREADY,
  type ResumeState,
  redoneWords,
  redoVerb,
  type TurnEnding,
  todoCounts,
  turnEnding,
  undoneText,
} from "../../lib/turns.js";
import type { ChatActions } from "../../shell/actions.js";
import { TodoList } from "../todos.js";
import { CardButton } from "./CardButton.js";

/**
 * `Kind` narrows `item` to one kind of thread item, so both endings share these props and read
 * their own fields without a cast. Each adds the thread itself.
 */
interface EndProps<Kind extends "draft" | "turn-end"> {
  item: ThreadItemOf<Kind>;
  project: ProjectState;
  actions: ChatActions;
}

/**
 * Tells one of three endings: the changes had been made already, they were applied, or they were
 * discarded. For applied ones it then works out what still stands, since an undo, a later save
 * from KiCad or a lost file can each take some of it back, and offers the way there or back
 * through WayBack.
 */
export function DraftEndItem({ item, thread, project, actions }: EndProps<"draft"> & { thread: ThreadState }) {
  const { outcome, files, before, step, left, already, fullLists, at } = item;
  const approved = outcome === "approved";
  // Compared with undefined and not by truth, so any value that is set counts, even a zero or an
  // empty one. Returning here also means that no Undo is offered for these changes.
  if (already !== undefined)
    return (
      <div className="turn-end">
        <span className="badge">{MADE_ALREADY.title}</span>
        <span className="faint">{MADE_ALREADY.by(already)}</span>
      </div>
    );
  // Both the commit before and the step made are needed to look for an undo; without either, the
  // changes count as not undone.
  const undone = before && step ? undoneBy(project, before, step, at) : null;
  // Has to follow the search for an undo, whose result lostNow takes into account.
  const lost = lostNow(project, item, undone);
  // The agent is asked to make changes again only where something was lost and the undo, if there
  // was one, was not partial. Otherwise the list is empty and its button stays away.
  const lacking = lost.length > 0 && !undone?.part ? lackingFiles(project, item) : [];
  // What KiCad's save took back is told by its files.
  const over = approved && step && !undone && lost.length === 0 ? savedOver(project, [step]) : undefined;
  // The count is shown from two upwards: three replies read "Applied: … of 3 replies", while a
  // single one adds nothing.
  const replies = approvedTurns(thread, item).length;
  // The badge is green only while the whole approval stands; an undo, a save over it or a lost
  // file takes the colour away, though the word stays "Applied". The way back needs an approval, a
  // commit to return to and at least one file.
  return (
    <div className="turn-end">
      <span className={classes("badge", approved && !undone && !over && lost.length === 0 && "ok")}>
        {approved
          ? `Applied: ${keptFiles(stagedFiles(item), lost)}${replies > 1 ? ` of ${replies} replies` : ""}`
          : "Discarded"}
      </span>
      {over && <SavedOverNote at={over.save.at} isAll={over.isAll} />}
      {left && (
        <span className="warn" title="An approval was cut off, and they were saved or open in KiCad since">
          Some of it may have stayed in {left.join(", ")}
        </span>
      )}
      {fullLists && !undone && (
        <span className="warn" title={fullListsText(fullLists)}>
          DRC list full: {fullLists.join(", ")}
        </span>
      )}
      {approved && before && files.length > 0 && (
        <WayBack
          change={{ commit: before, after: step }}
          files={files.map(({ path }) => path)}
          undone={undone}
          redoTitle={`Reapply ${redoneWords(undone?.redo, "the approved changes")}`}
          project={project}
          actions={actions}
        />
      )}
      {lacking.length > 0 && (
        <CardButton
          title="Send a message that has the agent make the same changes there again"
          onClick={() => actions.drafts.again(lacking)}
        >
          Redo with agent
        </CardButton>
      )}
    </div>
  );
}

/** `summarized`: the summary card tells how this turn ended. */
export function TurnEndItem({
  item,
  thread,
  project,
  summarized,
  actions,
}: EndProps<"turn-end"> & { thread: ThreadState; summarized: boolean }) {
  // This hook has to stay above the early return below, since React needs the same hooks in the
  // same order at each render.
  const [open, setOpen] = useState(false);
  const turn = entryOf(thread.turns, item.turnId);
  const place = turnPlace(project, thread, item.turnId, item.at);
  // An undone turn is not asked about, because its change is out of the files already and WayBack
  // tells of that instead.
  const over = turn && place?.place !== "undone" ? savedOver(project, turn.steps) : undefined;
  const todos = entryOf(thread.todoTurns, item.turnId) ?? [];
  // Null for a completed turn, and for one whose ending the summary card tells, so that the thread
  // does not say it twice.
  const ending = item.status !== "completed" && !summarized ? turnEnding(item) : null;
  // With no place in the history, no ending to tell and no tasks, the row would be empty, so none
  // is drawn.
  if (!place && !ending && todos.length === 0) return null;

  const { done, total } = todoCounts(todos);
  // A limit with no known reset reads just "Limit", since the filter drops the empty half. The
  // note of a save says "Taken" only if the save took everything and the turn had exactly one step
  // of its own; otherwise it says "Some of it taken". The change handed to WayBack runs from the
  // turn's base to its last step, or to null where it has no steps.
  return (
    <>
      <div className="turn-end">
        {total > 0 && (
          <button type="button" className="fold" aria-expanded={open} onClick={() => setOpen(!open)}>
            <Icon c="verbTodo" />
            Tasks {done}/{total}
            <Chevron />
          </button>
        )}
        {ending && (
          <span className={ending.kind === "failed" ? "error" : "faint"} title={item.error}>
            {ending.kind === "limit"
              ? ["Limit", resetOf(ending, timeNow())].filter(Boolean).join(" · ")
              : ENDING_TAGS[ending.kind]}
          </span>
        )}
        {over && <SavedOverNote at={over.save.at} isAll={over.isAll && ownSteps(thread, item.turnId).length === 1} />}
        {place && turn?.base && (
          <WayBack
            change={{ commit: turn.base, after: turn.steps.at(-1) ?? null }}
            files={filesOfTurn(thread, item.turnId)}
            undone={place.place === "undone" ? place : null}
            beside={place.place === "undone" ? besideDesign(project, thread, item.turnId) : undefined}
            redoTitle={`Reapply ${redoneWords(place.redo)}`}
            project={project}
            actions={actions}
          />
        )}
      </div>
      {open && <TodoList todos={todos} running={false} />}
    </>
  );
}

/**
 * The stored time passes through onClock before it is set against timeNow(), as the times in
 * ThreadSummary do.
 */
const SavedOverNote = ({ at, isAll }: { at: number; isAll: boolean }) => (
  <span className="warn" title="History lists that save, whose Undo brings this back">
    {isAll ? "Taken" : "Some of it taken"} back by the save of {timeText(onClock(at), timeNow())}
  </span>
);

/**
 * `change` names the commits on either side of the change, and `undone` is null while no undo is
 * known. `files` is only for the tooltip of Undo: what gets restored follows from the commits that
 * wayBack picks.
 */
interface WayBackProps {
  change: Redo;
  files: readonly string[];
  undone: Undone | null;
  beside?: Beside | undefined;
  redoTitle: string;
  project: ProjectState;
  actions: ChatActions;
}

/**
 * The default for callers that pass no `beside`, which are the draft endings and the turns that
 * are not undone.
 */
const NOTHING: Beside = { documents: false, files: [] };

/**
 * Undo and Redo are one button, and never `disabled`: a keyboard keeps its place. The shell runs one restore of a
 * project at a time.
 */
function WayBack({ change, files, undone, beside = NOTHING, redoTitle, project, actions }: WayBackProps) {
  // wayBack makes every decision here: the direction, the commits to restore, and which notes
  // apply. Without a `way` there is no main button, and `rest` adds a second one that undoes what
  // is left.
  const { redoes, way, rest, over, outOver, apart } = wayBack(project, change, undone);
  // Both buttons get the same busy props, so a restore that is running shows on each of them.
  const busy = useSteadyJob(redoes ? "Redo" : "Undo", actions.restoring);
  // The second argument of onRestore is true for an undo and false for a redo, hence `!redoes` on
  // the main button and a plain true on the one for the rest. An empty list of files joins to "",
  // which `|| undefined` turns into no tooltip at all.
  return (
    <>
      {redoes && undone && (
        <span className="faint" title={beside.files.join("\n") || undefined}>
          {undoneText(undone, beside)}
        </span>
      )}
      {over && <OverKicadNotes over={over} />}
      {outOver && <OverKicadNotes over={outOver} isOut />}
      {apart.length > 0 && (
        <span className="warn" title={apartLines(apart).join("\n")}>
          {apartText(apart, "still ")}
        </span>
      )}
      {way && (
        <CardButton
          look="ghost"
          title={redoes ? redoTitle : files.join("\n")}
          {...busy}
          onClick={() => actions.onRestore(way.commit, !redoes, way.after)}
        >
          <Icon c={redoes ? "rotate" : "undo"} />
          {redoes ? redoVerb(way) : "Undo"}
        </CardButton>
      )}
      {rest && (
        <CardButton
          look="ghost"
          title={UNDO_REST.title}
          {...busy}
          onClick={() => actions.onRestore(rest.commit, true, rest.after)}
        >
          <Icon c="undo" />
          {UNDO_REST.label}
        </CardButton>
      )}
    </>
  );
}

/** `isOut`: of what took the change out, which is there again where KiCad's save took that back. */
function OverKicadNotes({ over: { open, lost }, isOut = false }: { over: OverKicad; isOut?: boolean }) {
  // The two notes are independent: `lost` is what a save has already taken, `open` what the next
  // save would take. Either is left out when its list is empty.
  return (
    <>
      {lost.length > 0 && (
        <span className="warn" title="KiCad still had the file as it was before, and saved that">
          {isOut ? "There again" : "Taken back"} by KiCad’s save: {lost.join(", ")}
        </span>
      )}
      {open.length > 0 && (
        <span className="warn" title="KiCad still has the file as it was before: its next save would take this back">
          Reopen in KiCad without saving: {open.join(", ")}
        </span>
      )}
    </>
  );
}

/**
 * Partial on purpose of the lookup: a kind that is not listed, such as "restart", gives undefined
 * and the card gets no tone.
 */
const ENDING_TONES: Partial<Record<TurnEnding["kind"], Tone>> = { limit: "warn", failed: "error", completed: "accent" };

/**
 * Sums up where the thread stopped, in one line with the details in its tooltip, and offers to go
 * on. Each phrase comes from summaryPhrases as a pair, the short half for the line and the long
 * half for the tooltip, so the two tell the same facts in the same order.
 */
export function ThreadSummary({
  state,
  thread,
  now,
  onResume,
}: {
  state: ResumeState;
  thread: ThreadState;
  /**
   * Every time on the card is told from this one moment, so "stopped" and "Last active" cannot
   * disagree.
   */
  now: number;
  /**
   * `edit` is true from the menu's "Edit message" and false from Resume; both pass the same state.
   */
  onResume(state: ResumeState, edit: boolean): void;
}) {
  const { ending, done, open } = state;
  const phrases = summaryPhrases(state, changesBy(thread, state));
  // A turn that completed is only summed up for somebody who has been away.
  const left = ending.kind === "completed";
  // After a completed turn the thread's last update counts, and after any other ending the moment
  // of that ending.
  const at = onClock(left ? thread.updatedAt : state.at);
  const limited = ending.kind === "limit";
  const cutOff = ending.kind === "restart";
  // A bare time beside a limit would be read as the limit's end.
  const before = limited ? "stopped " : cutOff ? "after " : "";
  // Entries that do not apply are false and fall out at the join. An error gives its first line,
  // clipped to 160 characters, and loses its full stop because a comma follows. A limit with two
  // of five tasks done reads as its limit text, then "stopped" with the time, then "2 of 5 tasks".
  const what = [
    // Its end says what to do.
    ending.kind === "failed" && clipLine(ending.error.split("\n")[0]!, 160).replace(/\.$/, ""),
    limited && limitText(ending, now),
    `${before}${timeText(at, now)}`,
    ...phrases.map(([short]) => short),
  ];
  // A completed or cut-off thread tells how long ago it was active, the others at what time they
  // ended. A failed one does not use this: its whole error takes that place in the tooltip.
  const when = left || cutOff ? `Last active ${durationText(now - at)} ago` : `Ended ${timeText(at, now)}`;
  const title = linesOf(
    ending.kind === "failed" ? ending.error : linesOf(limited && ending.said, when),
    state.request,
    ...phrases.map(([, long]) => long),
    state.files.join(", "),
    done.length > 0 && linesOf("Done:", ...done.map(({ text }) => `✓ ${text}`)),
    open.length > 0 && linesOf("Open:", ...open.map(({ text }) => `○ ${text}`)),
  );
  const menu = [{ label: "Edit message", c: "edit" as const, run: () => onResume(state, true) }];
  return (
    <div className="card">
      <CardLine
        tag={ENDING_TAGS[ending.kind]}
        tone={ENDING_TONES[ending.kind]}
        what={what.filter(Boolean).join(", ")}
        title={title}
        menu={menu}
        whole
      >
        <CardButton
          look="primary"
          title="Send a message that continues from here, with the request and what is done and open"
          onClick={() => onResume(state, false)}
        >
          Resume
        </CardButton>
      </CardLine>
    </div>
  );
}

/**
 * Counts of zero add no phrase, so a thread that changed nothing and had no tasks gives an empty
 * list, and the card then shows only how and when it ended.
 */
function summaryPhrases(
  { done, open, undone, brief, draft }: ResumeState,
  { made, staged }: ReturnType<typeof changesBy>,
): [short: string, long: string][] {
  // The total is done plus open: with 2 done and 3 open this is "2 of 5 tasks", and the long form
  // adds "done".
  const tasks = `${done.length} of ${plural(done.length + open.length, "task")}`;
  const phrases: [string, string][] = [];
  if (done.length + open.length > 0) phrases.push([tasks, `${tasks} done`]);
  if (made > 0) phrases.push([plural(made, "design change"), plural(made, "design change")]);
  // Only "partly" is told apart; any other value that is set reads as undone in full.
  const undoing = undone === "partly" ? "undone in part" : "undone";
  if (undone) phrases.push([undoing, `design changes ${undoing}`]);
  // "more" needs design changes named before it: with 1 made and 2 staged the line says "2 more
  // staged", with none made "2 design changes staged". The tooltip counts the files of the draft
  // instead.
  if (staged > 0)
    phrases.push([
      made > 0 ? `${staged} more staged` : `${plural(staged, "design change")} staged`,
      `${plural(draft.length, "file")} in staged changes`,
    ]);
  if (brief > 0) phrases.push([plural(brief, "Brief item"), `${plural(brief, "Brief item")} changed`]);
  return phrases;
}

/**
 * Without an exact time, the reset as it was worded stands in; if that is empty too, TurnEndItem
 * drops it.
 */
const resetOf = ({ resetsAt, resets }: Extract<TurnEnding, { kind: "limit" }>, now: number) =>
  resetsAt === null ? resets : timeText(resetsAt, now);
