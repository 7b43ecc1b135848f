/*
 * Draws one entry of the history: its line, its button and menu, the question before a restore,
 * and the steps it unfolds to. Which row asks or is unfolded is held by the parent and comes in as
 * props. A Restore, from the button or the menu, first goes up through `onAsking` and comes back
 * as `asking`; the next click on the button then carries it out. Opening a line shows a design
 * version or a change of the Brief through the panel's callbacks.
 */
import { joined } from "@gavrovesk/protocol/text";
import type { ReactNode } from "react";
import { Chevron, classes, type MenuItem, MoreMenu, useSteadyJob } from "../kit.js";
import { documentAsks, restoreAsks, shortDate, UNDO_REST } from "../lib/history.js";
import { onClock } from "../lib/time.js";
import type { HistoryPanelProps } from "../shell/pieces.js";
import { type AskedAction, type DesignVersion, type HistoryEntry, isAsNow, restoreTo } from "./entries.js";
import type { Naming } from "./HistoryPanel.js";

/**
 * Both `asking` and `unfolded` are the parent's; the row only reports what should change.
 */
interface HistoryRowProps {
  entry: HistoryEntry;
  panel: HistoryPanelProps;
  /** A Restore that waits for a second click. What that says stands below, where a tooltip would cover it. */
  asking: AskedAction | null;
  /**
   * Null takes the question back.
   */
  onAsking(act: AskedAction | null): void;
  /** Its steps show. */
  unfolded: boolean;
  onUnfolded(on: boolean): void;
  onNaming(naming: Naming): void;
}

/** So many letters and the time fit on two lines of the drawer, beside a button. */
const TWO_LINES = 56;

/**
 * Works out how the source and time are laid out and what a click on the line opens, then leaves
 * the button to `Action` and the menu to `menuOf`.
 */
export function HistoryRow(props: HistoryRowProps) {
  const { entry, panel, unfolded, onUnfolded } = props;
  const { title, source, at, tip, steps, brief } = entry;
  // What undoes the rest may be in the menu, where nobody looks for it unasked.
  const state = entry.partly && "partly undone";
  // Beside that and a button, one line has no room for a chat's name.
  const told = entry.told ?? (state && 2);
  // With "partly undone", a source of 40 letters makes 40 + 3 + 13 = 56 and still flows; one of 41
  // makes 57 and is clamped to `told` lines. An infinite `told` is never cut. In the clamped form
  // the time is placed before the source, so that the cut falls on the source.
  const isCut = told && told < Infinity && joined([source, state], " · ").length > TWO_LINES;
  const menu = menuOf(props);
  const time = (
    <span className="time" title={new Date(onClock(at)).toLocaleString()}>
      {source && " · "}
      {joined([state, shortDate(at)], " · ")}
    </span>
  );
  // A change of the Brief comes first, if the panel can show it; otherwise the line opens its
  // design version. With neither there is no `onOpen`, and the line can't be clicked.
  const opening =
    brief?.after && panel.onBrief
      ? { current: panel.briefShown === brief.after, onOpen: () => panel.onBrief?.(brief) }
      : showing(panel, entry.version);
  // The number on the fold button leaves out steps numbered 0: steps 0, 1 and 2 give "2", yet all
  // three are listed when unfolded. While a question stands, the tooltip and the menu are gone.
  // `restoreAsks` is told whether the commit asked about is this row's own, since a row's button
  // may restore another one.
  return (
    <li>
      <Line
        tip={props.asking ? "" : tip}
        {...opening}
        end={
          <>
            {steps && (
              <button
                type="button"
                className="fold"
                title="Steps"
                aria-expanded={unfolded}
                onClick={() => onUnfolded(!unfolded)}
              >
                {steps.filter(({ number }) => number > 0).length}
                <Chevron />
              </button>
            )}
            <Action {...props} />
            {menu.length > 0 && !props.asking && <MoreMenu items={menu} />}
          </>
        }
      >
        <span className={classes("cut", brief && "items")}>{title}</span>
        <span className={classes("detail small", told !== undefined && (isCut ? "told" : "flowing"))}>
          {isCut ? (
            <span className="cut" style={{ WebkitLineClamp: told }}>
              {time}
              {source}
            </span>
          ) : (
            <>
              {source && <span className="cut">{source}</span>}
              {time}
            </>
          )}
        </span>
      </Line>
      {props.asking && (
        <p className="asking small">
          {props.asking.on === "design"
            ? restoreAsks(props.asking.commit === entry.version?.commit)
            : documentAsks(props.asking.on)}
        </p>
      )}
      {unfolded && steps && (
        <div className="steps">
          {steps.map((step) => (
            <Line key={step.id} tip={step.tip} {...showing(panel, step.version)}>
              <span className="cut small">{step.title}</span>
            </Line>
          ))}
        </div>
      )}
    </li>
  );
}

/** A click shows the version, and a click on the one that shows goes back to the person's files. */
function showing({ shown, onShow }: HistoryPanelProps, version: DesignVersion | undefined) {
  // Spread into `Line`, the empty object leaves it without a button.
  if (!version || !onShow) return {};
  const current = shown === version.id;
  return { current, onOpen: () => onShow(current ? null : version) };
}

/**
 * `end` stands beside the opening button and not within it: buttons can't be nested, and a click
 * on one of these must not open the line as well. `|| undefined` leaves the attributes out, where
 * a false `aria-current` would be written as "false".
 */
function Line(props: { tip: string; current?: boolean; onOpen?(): void; end?: ReactNode; children: ReactNode }) {
  const { tip, current, onOpen, end, children } = props;
  return (
    <div className="item" title={tip || undefined} aria-current={current || undefined}>
      {onOpen ? (
        <button type="button" className="what" aria-current={current || undefined} onClick={onOpen}>
          {children}
        </button>
      ) : (
        <div className="what">{children}</div>
      )}
      {end && <div className="end">{end}</div>}
    </div>
  );
}

/**
 * The row's button, and Cancel beside it while a question stands. While `watchPresses` is on, the
 * second click of a double-click is dropped, so it can't answer the question that the first one
 * raised.
 */
function Action({ entry, panel, asking, onAsking }: HistoryRowProps) {
  const { actions, onBriefRestored } = panel;
  // Called before the early returns, as hooks must run in the same order on each render.
  const steady = useSteadyJob(entry.act?.label);
  // A question from the menu may be about another commit than the row's own action, so it goes
  // first. It also brings up a button in a row that has no action.
  const act = asking ?? entry.act;
  if (!act) return null;
  // A setup is restored on the first click, without a question.
  if (act.on === "setups")
    return (
      <button type="button" className="button sm" {...steady} onClick={() => actions.restoreSetup(act.id)}>
        {act.label}
      </button>
    );
  // Only the label "Restore" asks first; an action with any other label runs at once.
  const asks = act.label === "Restore" && !asking;
  const run = () => {
    // The first click on Restore sets the question and stops below. The second finds `asking` set,
    // clears it and goes on to the restore.
    onAsking(asks ? act : null);
    if (asks) return;
    // Only a design restore carries the thread and the undo details. After the Brief's,
    // `onBriefRestored` is called only if the restore answers that it went through.
    if (act.on === "design") void actions.restore(act.commit, act.threadId, act.undo, act.after);
    else if (act.on === "layout") void actions.restoreLayout(act.commit);
    else void actions.restoreBrief(act.commit).then((done) => done && onBriefRestored?.());
  };
  return (
    <>
      <button
        type="button"
        className={asking ? "button primary sm" : "button sm"}
        title={asking || act.on !== "design" ? undefined : act.tip}
        disabled={actions.restoring}
        {...(!asking && steady)}
        onClick={run}
      >
        {act.label}
      </button>
      {asking && (
        <button type="button" className="button ghost sm" onClick={() => onAsking(null)}>
          Cancel
        </button>
      )}
    </>
  );
}

/**
 * Undoing the rest needs no version, so it is added before the early return; each of the other
 * items works on the version's commit.
 */
function menuOf({ entry: { version, rest, checkpoint }, panel, onNaming, onAsking }: HistoryRowProps): MenuItem[] {
  const { project, actions, shown, onShow } = panel;
  const items: MenuItem[] = [];
  if (rest) {
    // Runs on the click, with no question, and passes true for undo.
    const run = () => void actions.restore(rest.commit, rest.threadId, true, rest.after);
    items.push({ ...UNDO_REST, c: "undo", disabled: actions.restoring, run });
  }
  if (!version) return items;
  const { commit } = version;
  if (!checkpoint && !isAsNow(project, version)) {
    const act = restoreTo(commit);
    // The row's own button may restore the version before it.
    items.push({
      label: "Restore",
      c: "restore",
      title: act.tip,
      disabled: actions.restoring,
      // This only raises the question. The button in `Action` then turns into this restore and
      // carries it out.
      run: () => onAsking(act),
    });
  }
  items.push({ label: "Name version", c: "checkpoint", run: () => onNaming({ mode: "name", commit }) });
  if (actions.canFork) items.push({ label: "New revision", c: "fork", run: () => onNaming({ mode: "fork", commit }) });
  if (checkpoint) {
    const run = () => {
      void actions.removeCheckpoint(checkpoint);
      // If the removed version is the one on show, the view goes back to the person's files.
      if (shown === version.id) onShow?.(null);
    };
    items.push({ label: "Remove", c: "remove", danger: true, run });
  }
  return items;
}
