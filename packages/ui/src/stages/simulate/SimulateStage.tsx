// Where the project's analyses are set up and run. The stage loads the setups and owns their one edit action; the pane
// of each tab says what the Run button does. Panes show the document as the hub saved it, never a hopeful copy. Each
// solve waits for the edits before it, and goes on when the stage is gone.

import { kindOf } from "@gavrovesk/protocol/sim/document";
import { messageOf } from "@gavrovesk/protocol/text";
import type { EmStatus } from "@gavrovesk/protocol/wire/em";
import type { RunKind } from "@gavrovesk/protocol/wire/runs";
import type { SimStatus } from "@gavrovesk/protocol/wire/sim";
import { useState } from "react";
import { useEmStatus } from "../../analysis/em/status.js";
import { StackupLine } from "../../analysis/stackup.js";
import { useAsk, useCan, useClient, useSnapshot } from "../../client.js";
import { useRemovals, useRequest, useWork } from "../../desk.js";
import { Icon, Loading, Notice, Segmented, Spinner, StageBar, useOnChange, useStable } from "../../kit.js";
import { installLabel, refusalText } from "../../lib/text.js";
import type { SimulateStageProps } from "../inputs.js";
import { type Failable, StageError } from "../StageError.js";
import { BenchesPane } from "./benches/BenchesPane.js";
import { useSimDrawer } from "./drawer.js";
import { type EditSetups, type PaneAction, SolveFailure, useSimView } from "./pane.js";
import { RfSetupsPane } from "./rf/RfSetupsPane.js";
import { ThermalCasesPane } from "./thermal/ThermalCasesPane.js";
import "./simulate.css";

/**
 * The value is the run kind that rows and runs carry; the list is the document's key for setups of
 * that kind. They differ for circuit alone, whose setups are under benches, so don't use one for
 * the other.
 */
const TABS = [
  { value: "circuit", label: "Circuit", list: "benches" },
  { value: "rf", label: "RF", list: "rf" },
  { value: "thermal", label: "Thermal", list: "thermal" },
] as const;

/**
 * An id of any kind but rf or thermal falls to the circuit tab.
 */
function tabOf(setupId: string): RunKind {
  const kind = kindOf(setupId);
  return kind === "rf" || kind === "thermal" ? kind : "circuit";
}

export function SimulateStage(props: SimulateStageProps) {
  const { project, version, pcb, pcbVersion } = props;
  const projectId = project.id;
  const client = useClient();
  const { tab, change, pick } = useSimView();
  // What the Run button does, as the open pane published it. While it is null the button is
  // disabled.
  const [action, setAction] = useState<PaneAction | null>(null);
  const [troubles, setTroubles] = useState<readonly Failable[]>([]);
  const edits = useWork("simulate");
  const installing = useWork("install EMerge");
  const [asksInstall, setAsksInstall] = useState(false);
  const report = useStable((failure: unknown) => edits.setError(messageOf(failure)));
  // The copy gives each report an identity of its own. Two equal failures make two entries, and
  // the function that is returned takes away just the one it was made for, since the filter
  // compares references.
  const trouble = useStable(({ error, code }: Failable) => {
    const one = { error, code };
    setTroubles((all) => [...all, one]);
    return () => setTroubles((all) => all.filter((other) => other !== one));
  });
  const drawer = useSimDrawer(props);
  // The tab follows from the id of the setup. The tab in the request only chooses among the RF
  // ones, where anything but tune or match becomes antenna. A circuit request also sets the list
  // back to benches; spreading false adds nothing for the other kinds.
  useRequest("bench", true, ({ benchId, tab, run }) => {
    const kind = tabOf(benchId);
    const rfTab = tab === "tune" || tab === "match" ? tab : "antenna";
    change({ tab: kind, ...(kind === "circuit" && { list: "benches" }), ...(kind === "rf" && { rfTab }) });
    pick(kind, benchId, run);
    drawer.showSetup();
  });

  const runs = useProjectRuns(projectId, report);
  const ngspice = useAsk("sim.status", {});
  const read = useAsk("sim.read", { projectId }, { version });
  const em = useEmStatus(projectId, pcbVersion, installing.locked);
  const ran = Object.values(project.sim?.runs ?? {}).map(({ at }) => at);
  // Whatever can change the rows goes into this key, and the list is asked for by it. Inner arrays
  // join with commas and undefined joins as nothing: version "a", runs at 1 and 2, one running "x"
  // and the last three undefined give "a|1,2|x|||".
  const changes = [version, ran, runs.map(({ runId }) => runId), em.answer?.running?.net, em.kept, em.answer?.boardSha];
  const list = useAsk("sim.list", { projectId }, { version: changes.join("|") });
  // Without a board the parameters are false instead of an object, as there is no stackup to ask
  // for.
  const stackup = useAsk("design.stackup", pcb !== null && { projectId }, { version: pcbVersion });

  // The operations are made from a document read inside the save, not from the one on screen,
  // which may be older by then. After the edit the document is read again and shown before the
  // callback gets it, so the callback and the panes see the same one.
  const edit: EditSetups = useStable((make, then, work = edits) =>
    work.save(async () => {
      const ops = await make((await client.request("sim.read", { projectId })).doc);
      // With nothing to do, the callback isn't called either.
      if (ops.length === 0) return;
      const outcome = await client.request("sim.edit", { projectId, ops });
      // A refusal comes as a normal answer. Throwing skips the second read and the callback, so
      // nobody hears of a change that the hub didn't make.
      if (!outcome.ok) throw new Error(refusalText(outcome.error));
      const saved = await client.request("sim.read", { projectId });
      read.setAnswer(saved);
      // The callback gets the id of the first setup that was added, or an empty string where the
      // edit added none, as a removal does.
      then?.(outcome.added[0] ?? "", saved.doc);
    }),
  );
  const remove = (id: string, then?: () => void) =>
    void edit(
      () => [{ op: "remove", id }],
      () => {
        // Both calls wait for the hub to accept the removal. The pane's own goes first, then the
        // stage's owner is told.
        then?.();
        props.onRemoved(id);
      },
    );
  const install = () => {
    setAsksInstall(false);
    return installing.run("Installing", async () => {
      // The request can resolve with a failed state instead of rejecting, so its message is thrown
      // to make the work fail.
      const { state, error } = await client.request("em.install", {});
      if (state === "error" && error) throw new Error(error);
    });
  };

  const rowsOf = (kind: RunKind) => (list.answer ?? []).filter((row) => row.kind === kind);
  // Falsy until the document has been read, and no pane is drawn before that. Rows and runs are
  // cut down to the open tab, while the edit functions are the same for all three.
  const pane = read.answer && {
    projectId,
    read: read.answer,
    rows: rowsOf(tab),
    runs: runs.filter(({ kind }) => kind === tab),
    edits,
    edit,
    remove,
    report,
    trouble,
    drawer: drawer.render,
    publish: setAction,
  };
  // After a failed ask an earlier answer isn't used, so the stackup line and the thermal pane
  // don't show it as current.
  const known = stackup.error ? null : stackup.answer;
  const stackupLine = pcb !== null && <StackupLine stackup={known} onOpen={() => drawer.open("stackup")} />;
  const board = { pcb, pcbVersion, stackupLine, onPicked: drawer.showSetup };
  const invalid = read.answer?.invalid;
  // The setups of all tabs, not of the open one alone: a failed solve is shown whichever tab is
  // open.
  const setups = read.answer
    ? TABS.flatMap(({ list }): readonly { id: string; rev: number }[] => read.answer!.doc[list])
    : [];
  // Null while the document is unread or invalid. An empty list would say that the project has no
  // setups, which isn't known then.
  useRemovals("setup ", read.answer && !invalid ? setups.map(({ id }) => `setup ${id}`) : null);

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
                installing={installing.locked}
                onInstall={() => setAsksInstall(true)}
                onStop={() => client.request("em.stopPreparing", {}).then(em.refresh, report)}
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
            onClick={() => action?.run()}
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
      {asksInstall && em.answer && isToInstall(em.answer.install) && !installing.locked && (
        <Notice
          c="install"
          text={installLabel("EMerge", em.answer.install.size)}
          title={`EMerge ${em.answer.install.version}`}
        >
          <button type="button" className="button primary sm" onClick={install}>
            Install
          </button>
          <button type="button" className="button ghost sm" onClick={() => setAsksInstall(false)}>
            Cancel
          </button>
        </Notice>
      )}
      <StageError of={[edits, installing, ...troubles, ngspice, read, list, em]} />
      {setups.map(({ id, rev }) => (
        <SolveFailure key={id} setupId={id} rev={rev} row={list.answer?.find((row) => row.id === id)} />
      ))}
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
      {pane && tab === "rf" && <RfSetupsPane {...pane} {...board} em={em.answer} rf={props.rf} />}
      {pane && tab === "thermal" && (
        <ThermalCasesPane {...pane} {...board} noStackup={known?.stackup.source === "none"} />
      )}
    </>
  );
}

/** Asked once for each connection; from then on the hub's pushes keep them. */
function useProjectRuns(projectId: string, report: (error: unknown) => void) {
  const client = useClient();
  // False while disconnected, and then nothing is asked. Otherwise it is the value of hellos, so a
  // new one asks again even where no render saw the gap between two connections.
  const connection = useSnapshot((snapshot) => snapshot.connected && snapshot.hellos);
  useOnChange(
    connection,
    () =>
      connection && client.request("sim.running", { projectId }).then((now) => client.setRuns(projectId, now), report),
  );
  // The snapshot's runs aren't limited to this project, hence the filter. The array is made
  // outside the selector, which returns the stored object itself; an array made inside would be a
  // new one at each call.
  return Object.values(useSnapshot((snapshot) => snapshot.runs)).filter((run) => run.projectId === projectId);
}

/**
 * The tooltip gives the library where ngspice was found, and the reason where it wasn't.
 */
function NgspiceBadge({ found, version, lib, why }: SimStatus) {
  return (
    <span className={found ? "badge ok" : "badge warn"} title={(found ? lib : why) ?? undefined}>
      {found ? version : "No ngspice"}
    </span>
  );
}

/**
 * A failed installation counts too, so it can be tried again from the same notice.
 */
const isToInstall = ({ state }: EmStatus): boolean => state === "missing" || state === "error";

interface EmBadgeProps {
  status: EmStatus;
  installing: boolean;
  onInstall(): void;
  /** Stops its preparation. */
  onStop(): void;
}

/**
 * The order of the branches decides which badge wins. Preparation comes first, so a status that is
 * ready but still preparing shows the spinner with Stop, not the version.
 */
function EmBadge({ status, installing, onInstall, onStop }: EmBadgeProps) {
  const can = useCan();
  const { state, preparing, version, size, error } = status;
  if (preparing) {
    return (
      <>
        <span className="badge" title="About 5 minutes, once">
          <Spinner />
          Preparing EMerge
        </span>
        <button type="button" className="button sm" onClick={onStop}>
          <Icon c="stop" />
          Stop
        </button>
      </>
    );
  }
  if (state === "ready") return <span className="badge ok">EMerge {version}</span>;
  // The local flag covers the time before the status says installing. It is tested ahead of the
  // cases below, so a retry after an error shows the spinner instead of the button.
  if (installing || state === "installing") {
    return (
      <span className="badge">
        <Spinner />
        EMerge
      </span>
    );
  }
  // Someone who may not install sees the same badge as on an unsupported system, with the error,
  // if there is one, as its tooltip.
  if (state === "unsupported" || !can("em.install")) {
    return (
      <span className="badge warn" title={error ?? undefined}>
        No EM
      </span>
    );
  }
  // What is left is a missing or failed installation that this person may start. The click only
  // opens the notice, which asks before anything is installed.
  return (
    <button type="button" className="button sm" title={`EMerge ${version} · ${size}`} onClick={onInstall}>
      Install EMerge
    </button>
  );
}
