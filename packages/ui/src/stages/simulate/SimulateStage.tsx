// Where the project's analyses are set up and run. The stage loads the setups and owns their one edit action; the pane of
// each tab says what the Run button does. Panes show the document as the hub saved it, never a hopeful copy.

import { kindOf, type SimOp } from "@gavrovesk/protocol/sim/document";
import { messageOf } from "@gavrovesk/protocol/text";
import type { EmStatus } from "@gavrovesk/protocol/wire/em";
import type { RunKind } from "@gavrovesk/protocol/wire/runs";
import type { SimStatus } from "@gavrovesk/protocol/wire/sim";
import { useState } from "react";
import { useEmStatus } from "../../analysis/em/status.js";
import { StackupLine } from "../../analysis/stackup.js";
import { useAsk, useCan, useClient, useSnapshot } from "../../client.js";
import { useRequest } from "../../desk.js";
import { ErrorNotice, Icon, Loading, Notice, Segmented, Spinner, StageBar, useOnChange, useStable } from "../../kit.js";
import type { SimulateStageProps } from "../inputs.js";
import { BenchesPane } from "./benches/BenchesPane.js";
import { useSimDrawer } from "./drawer.js";
import { type PaneAction, useSimView } from "./pane.js";
import { RfSetupsPane } from "./rf/RfSetupsPane.js";
import { ThermalCasesPane } from "./thermal/ThermalCasesPane.js";
import "./simulate.css";

const TABS = [
  { value: "circuit", label: "Circuit", list: "benches" },
  { value: "rf", label: "RF", list: "rf" },
  { value: "thermal", label: "Thermal", list: "thermal" },
] as const;

function tabOf(setupId: string): RunKind {
  const kind = kindOf(setupId);
  return kind === "rf" || kind === "thermal" ? kind : "circuit";
}

export function SimulateStage(props: SimulateStageProps) {
  const { project, version, pcb, pcbVersion } = props;
  const projectId = project.id;
  const client = useClient();
  const { tab, change, pick } = useSimView();
  const [action, setAction] = useState<PaneAction | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [emRequest, setEmRequest] = useState<"run" | "install" | null>(null);
  const report = useStable((failure: unknown) => setError(messageOf(failure)));
  const drawer = useSimDrawer(props);
  useRequest("bench", true, ({ benchId, tab }) => {
    const kind = tabOf(benchId);
    const rfTab = tab === "tune" || tab === "match" ? tab : "antenna";
    change({ tab: kind, ...(kind === "circuit" && { list: "benches" }), ...(kind === "rf" && { rfTab }) });
    pick(kind, benchId);
    drawer.showSetup();
  });

  const runs = useProjectRuns(projectId, report);
  const ngspice = useAsk("sim.status", {});
  const read = useAsk("sim.read", { projectId }, { version });
  const em = useEmStatus(projectId, pcbVersion, emRequest !== null || runs.some(({ kind }) => kind === "rf"));
  const ran = Object.values(project.sim?.runs ?? {}).map(({ at }) => at);
  const changes = [version, ran, runs.map(({ runId }) => runId), em.answer?.running?.net, em.kept, em.answer?.boardSha];
  const list = useAsk("sim.list", { projectId }, { version: changes.join("|") });
  const stackup = useAsk("design.stackup", pcb !== null && { projectId }, { version: pcbVersion });

  const edit = useStable(async (ops: readonly SimOp[]) => {
    setError(null);
    const outcome = await client.request("sim.edit", { projectId, ops });
    if (!outcome.ok) throw new Error(outcome.error);
    const [saved, rows] = await Promise.all([
      client.request("sim.read", { projectId }),
      client.request("sim.list", { projectId }),
    ]);
    read.setAnswer(saved);
    list.setAnswer(rows);
    return outcome;
  });
  const askEm = async (kind: "run" | "install", request: () => Promise<unknown>) => {
    setEmRequest(kind);
    setError(null);
    await request().catch(report);
    setEmRequest(null);
    em.refresh();
  };
  const install = async () => {
    const { state, error } = await client.request("em.install", {});
    if (state === "error" && error) throw new Error(error);
  };

  const rowsOf = (kind: RunKind) => (list.answer ?? []).filter((row) => row.kind === kind);
  const pane = read.answer && {
    projectId,
    read: read.answer,
    rows: rowsOf(tab),
    runs: runs.filter(({ kind }) => kind === tab),
    edit,
    report,
    drawer: drawer.render,
    publish: setAction,
  };
  const known = stackup.error ? null : stackup.answer;
  const stackupLine = pcb !== null && <StackupLine stackup={known} onOpen={() => drawer.open("stackup")} />;
  const board = { pcb, pcbVersion, stackupLine, onPicked: drawer.showSetup };
  const invalid = read.answer?.invalid;

  return (
    <>
      <StageBar
        title="Simulate"
        end={
          <>
            {ngspice.answer && <NgspiceBadge {...ngspice.answer} />}
            {em.answer && (
              <EmBadge
                status={em.answer.install}
                installing={emRequest === "install"}
                onInstall={() => askEm("install", install)}
              />
            )}
            {drawer.buttons}
          </>
        }
        primary={
          <button
            type="button"
            className="button primary"
            title={action?.title}
            disabled={!action || action.disabled || action.busy}
            onClick={() => {
              setError(null);
              action?.run();
            }}
          >
            {action?.busy ? <Spinner /> : <Icon c="run" />}
            Run
          </button>
        }
      >
        <Segmented
          label="Analysis"
          options={TABS.map((one) => ({ ...one, count: (read.answer?.doc[one.list] ?? rowsOf(one.value)).length }))}
          value={tab}
          onChange={(tab) => change({ tab })}
        />
      </StageBar>
      <ErrorNotice error={error ?? [ngspice, read, list, em].find((asked) => asked.error)?.error} />
      {invalid && <Notice tone="error" text="sim.json unreadable" title={invalid.error} />}
      {!pane && !read.error && <Loading />}
      {pane && tab === "circuit" && (
        <BenchesPane
          {...pane}
          project={project}
          version={version}
          ngspice={ngspice.answer}
          onPick={props.onPick}
          onAsk={props.onAsk}
        />
      )}
      {pane && tab === "rf" && (
        <RfSetupsPane {...pane} {...board} em={em.answer} askEm={(request) => askEm("run", request)} />
      )}
      {pane && tab === "thermal" && (
        <ThermalCasesPane {...pane} {...board} noStackup={known?.stackup.source === "none"} />
      )}
    </>
  );
}

/** Asked once for each connection; from then on the hub's pushes keep them. */
function useProjectRuns(projectId: string, report: (error: unknown) => void) {
  const client = useClient();
  const connection = useSnapshot((snapshot) => snapshot.connected && snapshot.hellos);
  useOnChange(
    connection,
    () =>
      connection && client.request("sim.running", { projectId }).then((now) => client.setRuns(projectId, now), report),
  );
  return Object.values(useSnapshot((snapshot) => snapshot.runs)).filter((run) => run.projectId === projectId);
}

function NgspiceBadge({ found, version, lib, why }: SimStatus) {
  return (
    <span className={found ? "badge ok" : "badge warn"} title={(found ? lib : why) ?? undefined}>
      {found ? version : "No ngspice"}
    </span>
  );
}

function EmBadge({ status, installing, onInstall }: { status: EmStatus; installing: boolean; onInstall(): void }) {
  const can = useCan();
  const { state, version, size, error } = status;
  if (state === "ready") return <span className="badge ok">EMerge {version}</span>;
  if (installing || state === "installing") {
    return (
      <span className="badge">
        <Spinner />
        EMerge
      </span>
    );
  }
  if (state === "unsupported" || !can("em.install")) {
    return (
      <span className="badge warn" title={error ?? undefined}>
        No EM
      </span>
    );
  }
  return (
    <button type="button" className="button sm" title={`EMerge ${version} · ${size}`} onClick={onInstall}>
      Install EMerge
    </button>
  );
}
