// The Circuit tab: the benches, the picked one with its editor and its results, and how every part is simulated. There
// is one edit for the whole pane, so it outlives a look at another bench.

import { sheetLabels } from "@gavrovesk/protocol/kicad/sheets";
import { benchCanRun, hasSource } from "@gavrovesk/protocol/sim";
import type { Bench } from "@gavrovesk/protocol/sim/document";
import { entryOf, type ProjectState } from "@gavrovesk/protocol/state";
import type { SimRunSummary, SimStatus } from "@gavrovesk/protocol/wire/sim";
import { useAsk, useClient } from "../../../client.js";
import { EmptyState, IconButton, Notice, Segmented, useDesign, useKeyedState, useOnChange } from "../../../kit.js";
import {
  benchDirty,
  editedBench,
  newBench,
  startEdit,
  startNew,
  startWithSource,
} from "../../../lib/sim/bench-edit.js";
import { linesOf } from "../../../lib/text.js";
import {
  OutlivedNotices,
  type PaneProps,
  RunSteps,
  SetupHead,
  SetupList,
  usePaneAction,
  useSimView,
  useSolve,
  useTrouble,
} from "../pane.js";
import { BenchEditor } from "./BenchEditor.js";
import { BenchParts, BenchResults } from "./BenchResults.js";
import { useBenchEdit } from "./editing.js";
import { ModelHealthTable } from "./ModelHealthTable.js";

interface BenchesPaneProps extends PaneProps {
  project: ProjectState;
  version: string;
  /**
   * Null counts as not found, which keeps Run disabled.
   */
  ngspice: SimStatus | null;
  /**
   * Told of the bench that is shown, also when it is shown only because the picked one is gone.
   */
  onPick(benchId: string): void;
  /**
   * Used by the models view alone.
   */
  onAsk(text: string): void;
}

const VIEWS = [
  { value: "benches", label: "Benches" },
  { value: "models", label: "Models" },
] as const;

/**
 * The shown bench, run and edit are picked apart here, as they needn't belong together: the edit
 * may be of another bench, and the opened run may be an older one or another bench's. Most names
 * below settle one such question, and the markup only combines them.
 */
export function BenchesPane(props: BenchesPaneProps) {
  const { projectId, project, version, read, rows, runs, edit, report } = props;
  const client = useClient();
  const { list: view, picked, opened, change, pick } = useSimView();
  const setPicked = (id: string | undefined) => pick("circuit", id);
  const { index } = useDesign();
  const { editing, ...editor } = useBenchEdit(edit);
  // The picked id may be unset or its bench removed; the first bench then stands in. It is
  // undefined only when there are no benches.
  const bench = read.doc.benches.find(({ id }) => id === picked.circuit) ?? read.doc.benches[0];
  // Whether to ask about an unsaved edit first. It is keyed by the bench, as the question is put
  // at that bench.
  const [asking, setAsking] = useKeyedState(bench?.id, false);
  useOnChange(bench?.id, () => bench && props.onPick(bench.id));

  // Asked for in the models view, and for a bench without a source of its own, where `benchCanRun`
  // has to go by the answer.
  const health = useAsk("sim.health", (view === "models" || (bench && !hasSource(bench))) && { projectId }, {
    version,
  });
  useTrouble(props.trouble, health);

  // Runs are filed under the bench's id, so each bench has one last run at most.
  const last = bench && entryOf(project.sim?.runs ?? {}, bench.id);
  // Both the id and the time must agree: the same id with another time is a different run.
  const isOpenedLast = opened !== null && opened.id === last?.id && opened.at === last.at;
  // With no run opened, or one of another bench, the last run is shown. It is false only while an
  // older or other run of this very bench is open.
  const isLast = isOpenedLast || opened?.benchId !== bench?.id;
  // The next run takes the last one's place.
  useOnChange(isOpenedLast, () => isOpenedLast && change({ opened: null }));
  // The run under way for this bench, if there is one; it also marks Run as busy.
  const progress = runs.find(({ setupId }) => setupId === bench?.id);
  // The last run's failure would read as that of the one under way.
  const shown = isLast ? !(progress && last?.ok === false) && last : opened;
  // The edit, but only while its own bench is shown; the editor is drawn from this.
  const own = editing?.base.id === bench?.id ? editing : null;
  // The edit, whichever bench it is of, if it would be lost by beginning another. An edit that was
  // opened but changes nothing is not asked about.
  const unsaved = editing && editor.changed && benchDirty(editing) ? editing : null;
  // An edit that can't be saved says why when it is run.
  const edited = own && editor.changed ? editedBench(own) : bench;
  // Judged by the edited bench, so a source typed into the form enables Run before it is saved.
  // Without a bench it is true, which keeps the "No sources" texts away.
  const driven = !edited || benchCanRun(edited, health.loading ? null : health.answer);
  const solve = useSolve(bench?.id);
  // Lets go of an opened run first, so that the new result is the one shown. The save is only
  // started here; `editor.saving`, the work it is done in, goes to `solve.run` along with the
  // request.
  const run = (benchId: string) => {
    change({ opened: null });
    if (own && editor.changed) void editor.save(own);
    void solve.run("Running", () => client.request("sim.run", { projectId, benchId }), editor.saving);
  };
  // Null takes the action away: there is nothing to run without a bench or in the models view.
  usePaneAction(
    props.publish,
    bench && view === "benches"
      ? {
          disabled: !props.ngspice?.found || read.invalid !== null || !driven,
          busy: solve.locked || progress !== undefined,
          title: driven ? runTitle(last) : "No sources",
          run: () => run(bench.id),
        }
      : null,
  );

  // Until the index is there, no part counts as present.
  const hasPart = (ref: string) => index?.parts.has(ref) ?? false;
  // The first function makes the new bench from the document, the second gets the id it was given
  // and the document that has it.
  const add = () =>
    edit(
      ({ next }) => [{ op: "add", bench: newBench(next.SB) }],
      (id, { benches }) => {
        setPicked(id);
        const added = benches.find((one) => one.id === id);
        // There is one edit for the pane, so beginning here would throw away an unsaved one. The
        // new bench is then picked without its editor.
        if (added && !unsaved) editor.begin(startNew(added, hasPart));
      },
    );
  const keepCheck = (of: Bench, checkId: string) =>
    edit(({ benches }) => {
      // The patch carries the whole list of checks, so it is built on the bench as the document
      // has it now. Building on the drawn one could undo a change made since.
      const { id, checks } = benches.find(({ id }) => id === of.id) ?? of;
      return [
        { op: "set", id, patch: { checks: checks.map((one) => (one.id === checkId ? { ...one, need: "" } : one)) } },
      ];
    });
  // Replaces whatever edit there is, unsaved or not. Callers must have asked first, as `open`
  // does.
  const begin = (base: Bench) => {
    setAsking(false);
    editor.begin(startEdit(base));
  };
  const open = (bench: Bench) => (unsaved ? setAsking(true) : begin(bench));

  const views = <Segmented label="View" options={VIEWS} value={view} onChange={(list) => change({ list })} />;
  if (view === "models") {
    return (
      <div className="stage-body wordy">
        <ModelHealthTable health={health} views={views} onAsk={props.onAsk} />
        {props.drawer()}
      </div>
    );
  }
  // The edit's bench is gone from the document, but what was typed is still here. It is drawn in
  // both branches below, so it can be rescued also when no bench is left.
  const removed = unsaved && !read.doc.benches.some(({ id }) => id === unsaved.base.id) && (
    <Notice tone="warn" text={`${unsaved.base.id} was removed`}>
      <button type="button" className="button sm" onClick={() => editor.addAgain(unsaved, setPicked)}>
        Add again
      </button>
      <button type="button" className="button ghost sm" onClick={editor.close}>
        Discard
      </button>
    </Notice>
  );
  // While another bench's edit is unsaved, both the edit button and "Add source" raise the
  // question instead of beginning, and "Discard" there begins the new edit. The key of the results
  // has the run's time besides its id, so a run that reuses an id still gets them made anew.
  return (
    <div className="stage-body wordy">
      <div className="with-list">
        <SetupList rows={rows} runs={runs} read={read} picked={bench?.id} onPick={setPicked} onNew={add}>
          {views}
        </SetupList>
        {bench ? (
          <div className="subject scroll stack">
            {removed}
            <SetupHead
              id={bench.id}
              name={bench.name}
              title={benchTitle(bench, rows.find(({ id }) => id === bench.id)?.subtitle)}
              onRemove={() => props.remove(bench.id, () => own && editor.close())}
            >
              <IconButton c="edit" disabled={own !== null || asking} onClick={() => open(bench)} />
            </SetupHead>
            {asking && unsaved && !own && (
              <Notice tone="warn" text={`Unsaved ${unsaved.base.id}`}>
                <button type="button" className="button sm" onClick={() => begin(bench)}>
                  Discard
                </button>
                <button type="button" className="button ghost sm" onClick={() => setAsking(false)}>
                  Keep
                </button>
              </Notice>
            )}
            {own && (
              <BenchEditor state={own} onChange={editor.set} onSave={() => editor.save(own)} onCancel={editor.close} />
            )}
            {!driven && !own && !asking && (
              <Notice tone="warn" text="Nothing to run yet: no sources">
                <button
                  type="button"
                  className="button sm"
                  onClick={() => (unsaved ? setAsking(true) : editor.begin(startWithSource(bench, hasPart)))}
                >
                  Add source
                </button>
              </Notice>
            )}
            {progress && (
              <RunSteps
                progress={progress}
                onStop={() => client.request("sim.cancel", { projectId, benchId: bench.id }).catch(report)}
              />
            )}
            <BenchParts bench={bench} />
            <OutlivedNotices of={rows.find(({ id }) => id === bench.id)} keep={(id) => keepCheck(bench, id)} />
            {!isLast && (
              <Notice text="A chat’s run, not the project’s last">
                {last && (
                  <button type="button" className="button sm" onClick={() => change({ opened: null })}>
                    Show last
                  </button>
                )}
              </Notice>
            )}
            {shown && (
              <BenchResults
                key={`${bench.id} ${shown.id} ${shown.at}`}
                projectId={projectId}
                bench={bench}
                run={shown}
                isLast={isLast}
                outcome={isLast ? rows.find(({ id }) => id === bench.id)?.last : null}
                trouble={props.trouble}
              />
            )}
          </div>
        ) : (
          <div className="stage-main">
            {removed}
            <EmptyState
              c="simulate"
              text="No benches"
              action={{ label: "New bench", disabled: read.invalid !== null, run: add }}
            />
          </div>
        )}
      </div>
      {props.drawer()}
    </div>
  );
}

/**
 * Joins what there is and drops the rest. With no subtitle, no scope, ground GND and a sweep of R1
 * it reads "whole design · ground GND · sweep R1: 1k, 2k".
 */
function benchTitle({ scope, ground, sweep }: Bench, subtitle: string | undefined): string {
  const within = [...sheetLabels(scope.sheets), ...scope.parts].join(", ") || "whole design";
  const swept = sweep && `sweep ${sweep.target}: ${sweep.values.join(", ")}`;
  return [subtitle, within, `ground ${ground}`, swept].filter(Boolean).join(" · ");
}

/**
 * Nothing for a bench that was never run or whose last run failed. The time is given in seconds
 * with one decimal: 1234 ms becomes "1.2 s". The warnings follow on lines of their own.
 */
function runTitle(run: SimRunSummary | undefined): string | undefined {
  if (!run?.ok) return undefined;
  return linesOf(`${run.engine} · ${(run.ms / 1000).toFixed(1)} s${run.cached ? " · cached" : ""}`, ...run.warnings);
}
