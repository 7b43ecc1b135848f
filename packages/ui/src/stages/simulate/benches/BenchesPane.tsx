// The Circuit tab: the benches, the picked one with its editor and its results, and how every part is simulated. There is
// one edit for the whole pane, so it outlives a look at another bench.

import type { Bench } from "@gavrovesk/protocol/sim/document";
import { entryOf, type ProjectState } from "@gavrovesk/protocol/state";
import { messageOf } from "@gavrovesk/protocol/text";
import type { SimRunSummary, SimStatus } from "@gavrovesk/protocol/wire/sim";
import { useState } from "react";
import { useAsk, useClient } from "../../../client.js";
import { EmptyState, IconButton, Notice, Segmented, useKeyedState, useOnChange } from "../../../kit.js";
import {
  type BenchEditState,
  benchCanRun,
  benchDirty,
  benchEdit,
  hasSource,
  newBench,
  startEdit,
} from "../../../lib/sim/bench-edit.js";
import { linesOf, sheetLabel } from "../../../lib/text.js";
import { type PaneProps, RunSteps, SetupHead, SetupList, usePaneAction, useReported, useSimView } from "../pane.js";
import { BenchEditor } from "./BenchEditor.js";
import { BenchParts, BenchResults } from "./BenchResults.js";
import { ModelHealthTable } from "./ModelHealthTable.js";

interface BenchesPaneProps extends PaneProps {
  project: ProjectState;
  version: string;
  ngspice: SimStatus | null;
  onPick(benchId: string): void;
  onAsk(text: string): void;
}

const VIEWS = [
  { value: "benches", label: "Benches" },
  { value: "models", label: "Models" },
] as const;

export function BenchesPane(props: BenchesPaneProps) {
  const { projectId, project, version, read, rows, runs, edit, report } = props;
  const client = useClient();
  const { list: view, picked, change, pick } = useSimView();
  const setPicked = (id: string | undefined) => pick("circuit", id);
  const [starting, setStarting] = useState<string | null>(null);
  const [editing, setEditing] = useState<BenchEditState | null>(null);
  const bench = read.doc.benches.find(({ id }) => id === picked.circuit) ?? read.doc.benches[0];
  const [asking, setAsking] = useKeyedState(bench?.id, false);
  useOnChange(bench?.id, () => bench && props.onPick(bench.id));

  const health = useAsk("sim.health", (view === "models" || (bench && !hasSource(bench))) && { projectId }, {
    version,
  });
  useReported(report, health);

  const last = bench && entryOf(project.sim?.runs ?? {}, bench.id);
  const progress = runs.find(({ setupId }) => setupId === bench?.id);
  const driven = bench && benchCanRun(bench, health.loading ? null : health.answer);
  const run = async (benchId: string) => {
    setStarting(benchId);
    await client.request("sim.run", { projectId, benchId }).catch(report);
    setStarting((now) => (now === benchId ? null : now));
  };
  usePaneAction(
    props.publish,
    bench && view === "benches"
      ? {
          disabled: !props.ngspice?.found || read.invalid !== null || !driven,
          busy: starting === bench.id || progress !== undefined,
          title: driven ? runTitle(last) : "No sources",
          run: () => run(bench.id),
        }
      : null,
  );

  const add = () =>
    edit([{ op: "add", bench: newBench(read.doc.next.SB) }]).then(({ added }) => setPicked(added[0]), report);
  const save = async (state: BenchEditState) => {
    const made = benchEdit(state);
    if (!made.ok) return setEditing({ ...state, error: made.error });
    try {
      if (Object.keys(made.patch).length > 0) await edit([{ op: "set", id: state.base.id, patch: made.patch }]);
      setEditing((now) => (now === state ? null : now));
    } catch (error) {
      setEditing((now) => now && { ...now, error: messageOf(error) });
    }
  };
  const begin = (base: Bench) => {
    setAsking(false);
    setEditing(startEdit(base));
  };

  const views = <Segmented label="View" options={VIEWS} value={view} onChange={(list) => change({ list })} />;
  if (view === "models") {
    return (
      <div className="stage-body wordy">
        <ModelHealthTable health={health} views={views} onAsk={props.onAsk} />
        {props.drawer()}
      </div>
    );
  }
  const own = editing?.base.id === bench?.id ? editing : null;
  const unsaved = editing && read.doc.benches.some(({ id }) => id === editing.base.id) && benchDirty(editing);
  return (
    <div className="stage-body wordy">
      <div className="with-list">
        <SetupList rows={rows} read={read} picked={bench?.id} onPick={setPicked} onNew={add}>
          {views}
        </SetupList>
        {bench ? (
          <div className="subject scroll stack">
            <SetupHead
              id={bench.id}
              name={bench.name}
              title={benchTitle(bench, rows.find(({ id }) => id === bench.id)?.subtitle)}
              onRemove={() => edit([{ op: "remove", id: bench.id }]).catch(report)}
            >
              <IconButton
                c="edit"
                disabled={own !== null || asking}
                onClick={() => (unsaved ? setAsking(true) : begin(bench))}
              />
            </SetupHead>
            {asking && editing && !own && (
              <Notice tone="warn" text={`Unsaved ${editing.base.id}`}>
                <button type="button" className="button sm" onClick={() => begin(bench)}>
                  Discard
                </button>
                <button type="button" className="button ghost sm" onClick={() => setAsking(false)}>
                  Keep
                </button>
              </Notice>
            )}
            {own && (
              <BenchEditor
                state={own}
                onChange={setEditing}
                onSave={() => save(own)}
                onCancel={() => setEditing(null)}
              />
            )}
            {progress && (
              <RunSteps
                progress={progress}
                onStop={() => client.request("sim.cancel", { projectId, benchId: bench.id }).catch(report)}
              />
            )}
            <BenchParts bench={bench} />
            {last && (
              <BenchResults
                key={`${bench.id} ${last.id} ${last.at}`}
                projectId={projectId}
                bench={bench}
                run={last}
                report={report}
              />
            )}
          </div>
        ) : (
          <EmptyState
            c="simulate"
            text="No benches"
            action={{ label: "New bench", disabled: read.invalid !== null, run: add }}
          />
        )}
      </div>
      {props.drawer()}
    </div>
  );
}

function benchTitle({ scope, ground, sweep }: Bench, subtitle: string | undefined): string {
  const within = [...scope.sheets.map(sheetLabel), ...scope.parts].join(", ") || "whole design";
  const swept = sweep && `sweep ${sweep.target}: ${sweep.values.join(", ")}`;
  return [subtitle, within, `ground ${ground}`, swept].filter(Boolean).join(" · ");
}

function runTitle(run: SimRunSummary | undefined): string | undefined {
  if (!run?.ok) return undefined;
  return linesOf(`${run.engine} · ${(run.ms / 1000).toFixed(1)} s${run.cached ? " · cached" : ""}`, ...run.warnings);
}
