// Under a turn: what it changed in the design, the Brief, the layout plan and the simulations, and what it asks.

import { turnPlace } from "@gavrovesk/protocol/documents";
import type { BeforeAfter } from "@gavrovesk/protocol/events";
import { type DocCard, type DocTurn, entryOf, type ProjectState, type ThreadState } from "@gavrovesk/protocol/state";
import { plural } from "@gavrovesk/protocol/text";
import type { TurnUndone } from "@gavrovesk/protocol/wire/documents";
import { useKept } from "../../desk.js";
import { replyWork } from "../../history/work.js";
import { CardLine, classes, statusWord, useAttempt, useDesign } from "../../kit.js";
import { UNDO_REST } from "../../lib/history.js";
import { MINUS } from "../../lib/numbers.js";
import { capitalize } from "../../lib/text.js";
import { addedFaults, approvalUndone, changesOf, keptFaults, revertedWord } from "../../lib/turns.js";
import type { ChatActions } from "../../shell/actions.js";
import { CardButton } from "./CardButton.js";
import {
  kindCounts,
  layoutResultRows,
  openQuestions,
  type ResultRow,
  simResultRows,
  turnResultRows,
} from "./result-rows.js";

interface TurnProps {
  project: ProjectState;
  thread: ThreadState;
  turnId: string;
  /** Null while the turn runs. */
  endedAt: number | null;
  actions: ChatActions;
}

/**
 * Each section looks up its own record under the turn's id and draws nothing without one, so a
 * turn that changed nothing leaves no cards. Questions hang on the Brief's record, as they are
 * noted there.
 */
export function TurnResults(props: TurnProps) {
  const { thread, turnId, actions } = props;
  return (
    <>
      <DesignResult {...props} />
      <BriefResult {...props} />
      <QuestionsResult turn={entryOf(thread.briefTurns, turnId)} onView={actions.brief.view} />
      <LayoutResult {...props} />
      <SimSetupsResult {...props} />
    </>
  );
}

/**
 * Splits the turn's steps into its own and staged ones, finds out whether they still stand, and
 * shows the DRC and connection counts only while these still tell something.
 */
function DesignResult({ project, thread, turnId, endedAt, actions: { layout } }: TurnProps) {
  const counts = entryOf(thread.designTurns, turnId);
  if (!counts?.changes) return null;
  const { own, staged } = changesOf(counts);
  // Only a finished turn with steps of its own has a place to look up. For a turn that only
  // staged, this stays null.
  const place = endedAt === null || own === 0 ? null : turnPlace(project, thread, turnId, endedAt);
  const end = thread.items.find((item) => item.kind === "turn-end" && item.turnId === turnId);
  const approval = end && counts.wasStaged ? approvalUndone(project, thread, end) : null;
  // The undoing of an approval speaks for the whole turn only if it has no place of its own. When
  // a turn has both kinds of steps, the approval's fate is told by `below` instead.
  const undone = place?.place === "undone" ? place : !place && approval;
  const word = undone && revertedWord(undone);
  // Counts are left out while the turn runs, once it is undone, and when they are marked stale.
  const checked = endedAt !== null && !undone && !counts.stale;
  // They went into a design that may have had other faults than the copy that was checked.
  const beyond = counts.wasStaged ? 0 : undefined;
  // True while staged steps still wait. The counts' names then begin with "staged", but only if
  // the turn has no steps of its own.
  const isStaged = staged > 0 && !counts.wasStaged;
  const name = (what: string) => (isStaged && own === 0 ? `staged ${what}` : what);
  // The warning colour needs faults that the turn kept and that are still there. With `drc` ending
  // at 5, a layout that now has 5 or more errors confirms it and one with 4 does not; if the
  // layout's faults are unknown, there is no warning. Staged steps skip this comparison.
  const counter = (kind: "drc" | "open") => ({
    counts: counts[kind],
    others: counts.others?.[kind] ?? beyond,
    stands:
      keptFaults(thread, turnId, kind) &&
      (isStaged || (layout.faults !== null && layout.faults[kind] >= (counts[kind]?.[1] ?? 0))),
  });
  const below = `${approval ? revertedWord(approval).toLowerCase() : "applied"} below`;
  // Three own steps and two waiting ones read "3 steps, 2 more staged". With none of its own it
  // reads "2 steps, staged". Once those two were approved, the first becomes "3 steps, 2 more
  // applied below".
  const what = (
    <>
      {/* What a comparison lists as changed are items, of which one step may change hundreds. */}
      {plural(own || staged, "step")}
      {own === 0 && !counts.wasStaged && ", staged"}
      {word && `, ${word}`}
      {own > 0 && staged > 0 && `, ${staged} more ${counts.wasStaged ? below : "staged"}`}
      {checked && <Counter name={name("DRC errors")} {...counter("drc")} />}
      {checked && <Counter name={name("Unconnected")} {...counter("open")} />}
    </>
  );
  const work = replyWork(thread, turnId);
  // The button is for connections that this turn left open. If the layout's open nets aren't
  // known, the turn's own count is believed; only a known zero hides the button.
  const unrouted = checked && counts.board && (counts.open?.[1] ?? 0) > 0 && layout.openNets?.size !== 0;
  return (
    <div className="card">
      <CardLine tag="Design" what={what} whole>
        {unrouted && layout.kicad && <CardButton onClick={layout.kicad}>Open in KiCad</CardButton>}
        <CardButton title={work.title} onClick={() => layout.viewWork(work)}>
          View
        </CardButton>
      </CardLine>
    </div>
  );
}

interface CounterProps {
  name: string;
  counts: BeforeAfter | null;
  /** What others added meanwhile; absent when the board was the turn's alone, whose counts are then told whole. */
  others: number | undefined;
  /** The board is known to have as many still. */
  stands: boolean;
}

/**
 * Has two forms. Without `others` it gives the whole change, as "2 → 5", and shows it even when
 * both numbers are equal. With `others` it gives only the difference that is the turn's, as "+3",
 * and draws nothing when that is 0.
 */
function Counter({ name, counts, others, stands }: CounterProps) {
  if (!counts) return null;
  const more = addedFaults(counts, others);
  if (others !== undefined && more === 0) return null;
  const count = others === undefined ? counts.join(" → ") : `${more > 0 ? "+" : MINUS}${Math.abs(more)}`;
  return (
    <>
      ,{" "}
      <span className={classes("cut", more > 0 && stands && "warn")} title="As this reply left the board">
        {`${name} ${count}`}
      </span>
    </>
  );
}

function BriefResult({ project, thread, turnId, actions }: TurnProps) {
  const { brief } = useDesign();
  const turn = entryOf(thread.briefTurns, turnId);
  if (!turn) return null;
  const changes = Object.values(turn.items);
  const rows = turnResultRows(changes, brief);
  // Removed items are left out, since the Brief no longer has them to show.
  const view = () => actions.brief.view(changes.filter(({ op }) => op !== "removed").map(({ id }) => id));
  return (
    <ResultSection
      tag="Brief"
      summary={kindCounts(rows)}
      onView={view}
      undo={actions.brief.undo}
      {...{ document: project.brief, thread, turnId, turn, rows }}
    />
  );
}

function QuestionsResult({ turn, onView }: { turn: DocTurn | undefined; onView(ids: readonly string[]): void }) {
  const { brief } = useDesign();
  const open = openQuestions(turn?.questions ?? [], brief);
  // A turn that is wholly undone asks nothing any more. One undone only in part may still have
  // open questions, so its card stays.
  if (open.length === 0 || (turn?.undone && !turn.part)) return null;
  return (
    <div className="card">
      <CardLine
        tag="Questions"
        tone="accent"
        what={open.length}
        title={open.map((id) => brief?.get(id)?.label ?? id).join("\n")}
      >
        <CardButton onClick={() => onView(open)}>View</CardButton>
      </CardLine>
    </div>
  );
}

/**
 * View opens the plan as a whole here, not the single items that changed.
 */
function LayoutResult({ project, thread, turnId, actions: { layout } }: TurnProps) {
  const turn = entryOf(thread.layoutTurns, turnId);
  if (!turn) return null;
  const rows = layoutResultRows(Object.values(turn.items));
  return (
    <ResultSection
      tag="Layout"
      summary={kindCounts(rows)}
      onView={layout.plan}
      undo={layout.undo}
      {...{ document: project.layout, thread, turnId, turn, rows }}
    />
  );
}

function SimSetupsResult({ project, thread, turnId, actions }: TurnProps) {
  const { sim } = actions.drafts;
  const turn = entryOf(thread.simTurns, turnId);
  if (!turn) return null;
  const changes = Object.values(turn.items);
  const rows = simResultRows(changes);
  // One change of another kind is enough to call them all setups.
  const benches = changes.every(({ kind }) => kind === "bench");
  return (
    <ResultSection
      tag={benches ? "Benches" : "Setups"}
      summary={benches ? plural(rows.length, "bench", "benches") : plural(rows.length, "setup")}
      onView={() => sim.open(rows.find(({ status }) => status !== "removed")?.id)}
      undo={sim.undo}
      {...{ document: project.sim, thread, turnId, turn, rows }}
    />
  );
}

/**
 * What the Brief, the layout plan and the simulations have in common. `undo` serves both
 * directions: its second argument is true for a redo, and it resolves to what was skipped, or to
 * null.
 */
interface ResultSectionProps {
  tag: string;
  summary: string;
  document: DocCard | undefined;
  thread: ThreadState;
  turnId: string;
  turn: DocTurn;
  rows: readonly ResultRow[];
  onView(): void;
  undo(turnId: string, redo: boolean): Promise<TurnUndone | null>;
}

function ResultSection({ tag, summary, document, thread, turnId, turn, rows, onView, undo }: ResultSectionProps) {
  const { busy, run } = useAttempt();
  // The tag is part of the key because one turn can have several of these sections, each with its
  // own skipped items.
  const [told, setTold] = useKept<TurnUndone | null>(`${turnId} ${tag} skipped`, null);
  // Comes after the hooks, which React needs called in the same order on every render.
  if (rows.length === 0) return null;
  // The revision of the document's last undo or restore, or 0 without one. A note about skipped
  // items from revision 7 stays while this is 7, and is dropped once another undo makes it 9.
  const putBack = document?.log.findLast(({ source }) => source === "undo" || source === "restore")?.rev ?? 0;
  const skipped = told && told.rev >= putBack ? told.skipped : [];

  // One item whose `to` is null is enough to rule out undoing the turn. The menu then shows a
  // disabled "No undo" rather than nothing.
  const recorded = Object.values(turn.items).every(({ to }) => to !== null);
  // Disabled while any turn of this chat runs, not just this one.
  const way = (label: string, redo: boolean) => ({
    label,
    disabled: !recorded || busy || thread.runningTurn !== null,
    run() {
      // The old note goes first, so it doesn't stand beside an attempt that is still under way.
      setTold(null);
      void run(async () => setTold(await undo(turnId, redo)));
    },
  });
  // `turn.undone` chooses both the label and the direction, so the two can't disagree. A turn
  // undone in part gets a second entry, which always undoes.
  const ways = [way(recorded ? (turn.undone ? "Redo" : "Undo") : "No undo", turn.undone)];
  if (recorded && turn.part) ways.push(way(UNDO_REST.label, false));
  // `trim` removes the gap that an empty id or title would leave. The status follows only if there
  // is one.
  const line = ({ id, title, status }: ResultRow) =>
    `${id} ${title}`.trim() + (status ? ` · ${capitalize(statusWord(status))}` : "");
  // While this very turn runs the menu is empty. During a later turn the entries are listed but
  // disabled.
  return (
    <div className="card">
      <CardLine
        tag={tag}
        what={turn.undone ? `${summary}, ${revertedWord(turn)}` : summary}
        title={rows.map(line).join("\n")}
        whole
        menu={thread.runningTurn === turnId ? [] : ways}
      >
        <CardButton onClick={onView}>View</CardButton>
      </CardLine>
      {skipped.length > 0 && (
        <p className="card-body small warn" title={skipped.map(({ id, why }) => `${id}: ${why}`).join("\n")}>
          Skipped: {skipped.map(({ id }) => id).join(", ")}
        </p>
      )}
    </div>
  );
}
