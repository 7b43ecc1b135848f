// What the Simulate stage hands its three panes, and the furniture that they share.

import { failureCode } from "@gavrovesk/protocol/failure";
import { rounded } from "@gavrovesk/protocol/rounding";
import type { SimDocument, SimOp } from "@gavrovesk/protocol/sim/document";
import { THERMAL_LIMITS_TEXT } from "@gavrovesk/protocol/thermal";
import type { RunKind, RunProgress, RunStep } from "@gavrovesk/protocol/wire/runs";
import type { SimRead, SimRunSummary, SimSetupRow } from "@gavrovesk/protocol/wire/sim";
import { type FormEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { FieldView, useDesk, useKept, useOwned, useWork, type Work } from "../../desk.js";
import {
  ErrorNotice,
  Icon,
  IconButton,
  type Kind,
  Meter,
  MoreMenu,
  NewMenu,
  Notice,
  Spinner,
  StopButton,
  useNow,
  useOnChange,
  useStable,
} from "../../kit.js";
import { secondsText } from "../../lib/numbers.js";
import type { RfTab } from "../../lib/rf/setups.js";
import { changedText, RUN_TONES, shortCheckText } from "../../lib/sim/runs.js";
import { linesOf } from "../../lib/text.js";
import type { Failable } from "../StageError.js";

export interface PaneProps {
  projectId: string;
  read: SimRead;
  /** These three are of the pane's own kind. */
  rows: readonly SimSetupRow[];
  runs: readonly RunProgress[];
  /** The edits under way, for which a solve waits. */
  edits: Work;
  edit: EditSetups;
  /** Removes a setup; `then` is called once it is gone. */
  remove(id: string, then?: () => void): void;
  /** Shows the failure of an action in the stage's notice. */
  report(error: unknown): void;
  /** Shows the failure of a question there, until the function that it answers is called. */
  trouble(failed: Failable): () => void;
  /** Makes the drawer, with this as its Setup tab. */
  drawer(setup?: ReactNode): ReactNode;
  publish(action: PaneAction | null): void;
}

/**
 * Sends the operations that `make` finds for the document as it is when their turn comes: others may have changed it
 * since it was read. Answers whether it went through; by then `read` is as the hub saved it.
 * @param work whose edit it is, when it isn't one of `edits`
 */
export type EditSetups = (
  make: (now: SimDocument) => readonly SimOp[] | Promise<readonly SimOp[]>,
  then?: (added: string, now: SimDocument) => void,
  work?: Work,
) => Promise<boolean>;

interface SimView {
  tab: RunKind;
  picked: Partial<Record<RunKind, string | undefined>>;
  /** The picked bench's run that a chat's card has opened. */
  opened: SimRunSummary | null;
  list: "benches" | "models";
  rfTab: RfTab;
}

const FIRST_VIEW: SimView = { tab: "circuit", picked: {}, opened: null, list: "benches", rfTab: "antenna" };

/** What the stage shows of which setup. */
export function useSimView() {
  const [view, setView] = useKept("simulate", FIRST_VIEW);
  return {
    ...view,
    change: (patch: Partial<SimView>) => setView((view) => ({ ...view, ...patch })),
    pick: (kind: RunKind, id: string | undefined, opened: SimRunSummary | null = null) =>
      setView((view) => ({ ...view, opened, picked: { ...view.picked, [kind]: id } })),
  };
}

export interface BoardPaneProps extends PaneProps {
  pcb: string | null;
  pcbVersion: string;
  stackupLine: ReactNode;
  /** The person has picked a setup in the list. */
  onPicked(): void;
}

/** The stage's Run button. */
export interface PaneAction {
  disabled: boolean;
  busy: boolean;
  title?: string | undefined;
  run(): void;
}

export function usePaneAction(publish: PaneProps["publish"], action: PaneAction | null): void {
  const run = useStable(() => action?.run());
  useOnChange(JSON.stringify(action), () => publish(action && { ...action, run }));
  useEffect(() => () => publish(null), [publish]);
}

/**
 * For panes whose fields save themselves: whether a text is typed that may give Run something to do. The click
 * on Run is also what leaves its field, so the button must be ready before the text is saved. `watch` goes on
 * the element round the fields.
 */
export function useUnsaved({ queue }: Work) {
  const [unsaved, setUnsaved] = useState(false);
  const inputs = useRef(0);
  const onInput = ({ target }: FormEvent) => {
    // What is chosen from a list is saved at once.
    if (target instanceof HTMLSelectElement) return;
    inputs.current++;
    setUnsaved(true);
  };
  const onBlur = async () => {
    const before = inputs.current;
    await queue.settled();
    if (inputs.current === before) setUnsaved(false);
  };
  return { unsaved, watch: { onInput, onBlur } };
}

/** Shows the failure of a pane's questions for as long as it stands. */
export function useTrouble(trouble: PaneProps["trouble"], ...asked: Failable[]): void {
  const failed = asked.find(({ error }) => error);
  useOnChange(failed?.error, () => failed && trouble(failed));
}

/** A setup's own work: later edits don't wait for it, nor do other setups. */
export const useSolve = (setupId: string | undefined): Work => useWork(solveOf(setupId));
const solveOf = (setupId: string | undefined) => `solve ${setupId}`;

/** Round the fields of a setup, which its solve uses. */
export const SetupFields = ({ of, children }: { of: string; children: ReactNode }) => (
  <FieldView name={`setup ${of}`} usedBy={solveOf(of)}>
    {children}
  </FieldView>
);

/** For a solve's failure, which the person's own Stop is not. */
export function unlessStopped(failure: unknown): void {
  if (failureCode(failure) !== "stopped") throw failure;
}

interface SolveFailureProps {
  setupId: string;
  rev: number;
  /** Absent until the hub has told the setups' outcomes. */
  row: SimSetupRow | undefined;
}

/**
 * A solve that failed is told whichever setup shows, until that setup is changed or somebody has solved it. What a field
 * refused stands until the field is corrected: the change may be of another one, saved just before.
 */
export function SolveFailure({ setupId, rev, row }: SolveFailureProps) {
  const { desk } = useDesk();
  const { error, setError, queue } = useSolve(setupId);
  const solvedAt = row ? lastSolved(row) : null;
  // An agent may do either while the person looks at another stage.
  const seen = useOwned(`${solveOf(setupId)} seen`, () => ({ rev, solvedAt }));
  useOnChange(`${rev} ${solvedAt}`, () => {
    const isSolved = solvedAt !== null && seen.solvedAt !== null && solvedAt > seen.solvedAt;
    if ((rev !== seen.rev || isSolved) && !desk.stands(queue.state.error)) setError(null);
    seen.rev = rev;
    if (solvedAt !== null) seen.solvedAt = Math.max(solvedAt, seen.solvedAt ?? 0);
  });
  return (
    <ErrorNotice error={error && `${setupId}: ${error}`}>
      <IconButton sm c="close" label="Dismiss" onClick={() => setError(null)} />
    </ErrorNotice>
  );
}

/** While one runs, the last outcome isn't told. */
function lastSolved({ last, tune, match }: SimSetupRow): number {
  const outcomes = [last, tune?.last, match?.last];
  return Math.max(0, ...outcomes.flatMap((last) => (last && last.status !== "running" ? last.at : [])));
}

interface SetupListProps extends Pick<PaneProps, "rows" | "runs" | "read"> {
  picked: string | undefined;
  kinds?: readonly Kind[];
  onPick(id: string): void;
  onNew(kind?: string): void;
  /** On top. */
  children?: ReactNode;
}

export function SetupList({ rows, runs, read, picked, kinds, onPick, onNew, children }: SetupListProps) {
  return (
    <div className="side scroll list setups">
      {children}
      {rows.map((row) => (
        <button
          key={row.id}
          type="button"
          className="item setup"
          aria-current={row.id === picked || undefined}
          onClick={() => onPick(row.id)}
        >
          <span className="cut" title={row.name}>
            <span className="mono faint">{row.id}</span> {row.name}
          </span>
          <span className="row">
            <span className="cut small faint" title={row.subtitle}>
              {row.subtitle}
            </span>
            <span className="end">
              <RunStatusChip row={row} running={runs.some(({ setupId }) => setupId === row.id)} />
            </span>
          </span>
        </button>
      ))}
      <NewMenu kinds={kinds} disabled={read.invalid !== null} onNew={onNew} />
    </div>
  );
}

function RunStatusChip({ row: { kind, last, tune, match }, running }: { row: SimSetupRow; running: boolean }) {
  if (running || [last, tune?.last, match?.last].some((outcome) => outcome?.status === "running")) {
    return (
      <span className="status muted">
        <Spinner />
        Running
      </span>
    );
  }
  if (!last) return <span className="status faint">Not run</span>;
  return (
    <span
      className={`status ${RUN_TONES[last.status]}`}
      title={last.status === "stale" ? (changedText(last) ?? "Changed since") : undefined}
    >
      <span className="dot" />
      <span className="cut" title={linesOf(last.verdict, kind === "thermal" && THERMAL_LIMITS_TEXT) || undefined}>
        {last.verdict ? shortCheckText(last.verdict) : "Done"}
      </span>
      {last.status === "stale" && "· stale"}
    </span>
  );
}

export function SetupHead(props: { id: string; name: string; title?: string; onRemove(): void; children?: ReactNode }) {
  const { id, name, title = `${id} ${name}`, onRemove, children } = props;
  return (
    <header className="row">
      <h2 className="heading cut" title={title}>
        <span className="mono faint">{id}</span> {name}
      </h2>
      <div className="end">
        {children}
        <MoreMenu sm={false} items={[{ label: "Remove", c: "remove", danger: true, run: onRemove }]} />
      </div>
    </header>
  );
}

/** `keep` makes the edit that gives one of them anew. */
export function OutlivedNotices({ of, keep }: { of: SimSetupRow | undefined; keep(id: string): void }) {
  return (of?.last?.outlived ?? []).map(({ id, text }) => (
    <Notice key={id} tone="warn" text={text}>
      <button type="button" className="button sm" onClick={() => keep(id)}>
        Still holds
      </button>
    </Notice>
  ));
}

const STEP_LOOKS: Record<RunStep["state"], [look: string, mark: ReactNode]> = {
  done: ["completed", <Icon key="done" c="todoDone" className="ok" />],
  active: ["in_progress", <Spinner key="active" />],
  failed: ["error", <Icon key="failed" c="notDone" className="error" />],
  todo: ["pending", <Icon key="todo" c="todoPending" />],
};

const GIB = 2 ** 30;

export function RunSteps({
  progress: { steps, since, eta, memory },
  onStop,
}: {
  progress: RunProgress;
  onStop(): void;
}) {
  const now = useNow(500);
  const share = memory ? memory.now / Math.max(1, memory.limit) : 0;
  return (
    <div className="card card-body stack">
      <ul className="todos" aria-live="polite">
        {steps.map(({ id, state, label, detail }) => (
          <li key={id} className={STEP_LOOKS[state][0]}>
            {STEP_LOOKS[state][1]}
            {label}
            <span className="faint">{detail}</span>
          </li>
        ))}
      </ul>
      <div className="wrap small muted">
        {secondsText(Math.max(0, now - since) / 1000)}
        {eta !== undefined && ` · ${secondsText(eta)} left`}
        {memory && (
          <span className="row" title="Memory">
            <Meter share={share} tone={share > 0.85 ? "warn" : undefined} />
            {rounded(memory.now / GIB, 1)} / {rounded(memory.limit / GIB, 1)} GB
          </span>
        )}
        <StopButton onClick={onStop} />
      </div>
    </div>
  );
}
