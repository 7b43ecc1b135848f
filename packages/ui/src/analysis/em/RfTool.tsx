// The RF tab beside the board: it follows the antenna that the person is looking at, shows its latest analysis, and
// draws and applies what is proposed for it.

import type { ApplySource } from "@gavrovesk/protocol/events";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import type { PlotSpec } from "@gavrovesk/protocol/plot";
import { isAntennaPart } from "@gavrovesk/protocol/sim";
import type { RfSetup } from "@gavrovesk/protocol/sim/document";
import type { EmProjectStatus } from "@gavrovesk/protocol/wire/em";
import { useEffect, useState } from "react";
import { useAsk, useClient } from "../../client.js";
import { classes, Loading, NetChip, RefChip, Segmented, Spinner, StopButton, useDesign, useNow } from "../../kit.js";
import { type Mark, resultMarks } from "../../lib/marks.js";
import { secondsText } from "../../lib/numbers.js";
import {
  antennaFigures,
  antennaLevel,
  convergenceLabel,
  dbText,
  mhzRange,
  unnumberedText,
  VERDICT_TONES,
} from "../../lib/rf/figures.js";
import { armMarks, keepoutMarks } from "../../lib/rf/marks.js";
import { armKey, pickedSubject, type RfSubject, rfSetupsOf, rfSubject } from "../../lib/rf/setups.js";
import type { DesignViewState } from "../../lib/view-state.js";
import { PlotOf } from "../../plots.js";
import type { RfApi } from "../../shell/analysis.js";
import { FiguresTable } from "../FiguresTable.js";
import { OpenInKicad } from "../stackup.js";
import { RfBar, SimulateButton } from "./bars.js";
import { StaleBadge } from "./pieces.js";
import { KeepoutSection, MatchSection, type SectionProps, TuneSection } from "./proposals.js";
import { useEmStatus } from "./status.js";

/**
 * Picks the antenna to show from the selection on the board or from what is known of the project,
 * finds the setup and result that stand for it, and shows them with a tuning, matching or keepout
 * proposal. RfTool settles subject, setup and staleness, then mounts Antenna under a key made from
 * the subject, so its state starts afresh for another antenna. Antenna asks for the plan and the
 * latest results, hands the canvas its marks, and passes apply and simulate down to the section of
 * the current pane.
 */
type Pane = DesignViewState["rfPane"];

export interface RfToolProps {
  projectId: string;
  rf: RfApi;
  pane: Pane;
  onPane(pane: Pane): void;
  picked: readonly { ref?: string }[];
  nets: readonly string[];
  boardVersion: string;
  /** Of all that the analyses read. */
  simVersion: string;
  /** Must keep its identity. */
  onMarks(marks: readonly Mark[]): void;
  onOpenKicad?: (() => void) | undefined;
}

const PANES = [
  { value: "tune", label: "Tune" },
  { value: "match", label: "Match" },
  { value: "keepout", label: "Keepout" },
] as const;

/**
 * Looked up by the current pane, so its keys must match the values in PANES.
 */
const SECTIONS = { tune: TuneSection, match: MatchSection, keepout: KeepoutSection };

export function RfTool(props: RfToolProps) {
  const { projectId, boardVersion, simVersion } = props;
  const { index } = useDesign();
  const status = useEmStatus(projectId, boardVersion);
  // Joins what the two answers below depend on; a change in the board, in the inputs of the
  // analyses or in status.kept makes a new version.
  const version = `${boardVersion} ${simVersion} ${status.kept}`;
  const read = useAsk("sim.read", { projectId }, { version });
  const judged = useAsk("sim.judged", { projectId }, { version });
  // Waits until each query has answered or failed. A failed one counts as empty from here on, so
  // it doesn't keep the tab on the loading state.
  if ([status, read, judged].some(({ answer, error }) => !answer && !error)) return <Loading />;
  const setups = read.answer?.doc.rf ?? [];
  const design = { parts: [...(index?.parts.values() ?? [])], nets: [...(index?.nets.keys() ?? [])] };
  const picked = props.picked.map((item) => index?.parts.get(item.ref ?? "") ?? item);
  // What is picked on the board goes first. Without an antenna among it, rfSubject chooses from
  // the status, the setups and the design, and may find none.
  const subject = pickedSubject(picked, props.nets) ?? rfSubject(status.answer?.antennas ?? [], setups, design);
  const isChoice = design.parts.some(isAntennaPart);
  const own = subject ? rfSetupsOf(setups, subject, "antenna") : [];
  const standing = judged.answer?.find((one) => one.kind === "antenna" && subject && one.subject === armKey(subject));
  // The running setup goes before the one whose result was judged, and either counts just when it
  // belongs to this antenna. If B runs while A was judged, B is shown; if the run is for another
  // antenna, A is.
  const shown = [status.answer?.running?.setupId, standing?.setupId].find((id) => own.some((one) => one.id === id));
  return (
    <div className="scroll stack analysis">
      {subject ? (
        <Antenna
          key={armKey(subject)}
          {...props}
          subject={subject}
          setup={own.find(({ id }) => id === shown) ?? (standing?.setupId === null ? undefined : own[0])}
          isOneOfSeveral={own.length > 1}
          stale={standing?.last.status === "stale" && (!shown || shown === standing.setupId)}
          status={status}
        />
      ) : (
        <div className="faint">
          <p>{isChoice ? "No antenna picked" : "No antenna"}</p>
          <p className="small">
            {isChoice ? "The board has several: click one." : "One inside a module can’t be analysed here."}
          </p>
        </div>
      )}
    </div>
  );
}

interface AntennaProps extends RfToolProps {
  subject: RfSubject;
  /** Of several, the one that runs, or else whose result stands for the antenna; none when that is of no setup. */
  setup: RfSetup | undefined;
  isOneOfSeveral: boolean;
  /**
   * True when the judged result is out of date and is also the one on show. While another of the
   * antenna's setups runs, shown differs from the judged setupId and the mark is dropped.
   */
  stale: boolean;
  status: ReturnType<typeof useEmStatus>;
}

function Antenna(props: AntennaProps) {
  const { projectId, rf, pane, boardVersion, onMarks, subject, setup, status } = props;
  const client = useClient();
  const name = armKey(subject);
  // Counts finished applies. It is part of the version below, so the plan and the results are
  // asked for again after a write even if boardVersion hasn't moved yet.
  const [applied, setApplied] = useState(0);

  const version = `${setup?.rev} ${boardVersion} ${applied}`;
  const about = setup ? { setupId: setup.id } : { antenna: subject };
  const planned = useAsk("em.antennaPlan", { projectId, ...about, quick: true }, { version });
  const results = { version: `${version} ${status.kept}` };
  // Just one of these two queries has parameters: this one goes by the setup, and em.plots by the
  // antenna's key when there is no setup.
  const latest = useAsk("sim.rfLatest", setup && { projectId, setupId: setup.id }, results);
  const plots = useAsk("em.plots", !setup && { projectId, antenna: name }, results);
  // An error discards the plan, so no marks or proposals are drawn from an answer that may still
  // stand beside it.
  const plan = planned.error ? null : planned.answer;
  const tune = latest.answer?.tune;

  // Plan marks show in each pane, keepout marks while the area is not on the board yet, and arm
  // marks while the tune still holds. The cleanup clears them when the tab closes. onMarks is a
  // dependency, so a new function on each render would clear and send the marks every time.
  useEffect(() => {
    const keepout = plan?.addKeepout;
    onMarks([
      ...resultMarks(plan?.overlay),
      ...(pane === "keepout" && keepout && !keepout.exists ? keepoutMarks(keepout) : []),
      ...(pane === "tune" && tune && !tune.stale ? armMarks(tune.result) : []),
    ]);
    return () => onMarks([]);
  }, [pane, plan, tune, onMarks]);

  const apply = async (source: ApplySource) => {
    // A keepout is written for the antenna itself, so it carries no setup.
    const setupId = source.kind === "keepout" ? undefined : setup?.id;
    const left = unnumberedText(latest.answer?.match?.result, source);
    // The status is refreshed whether the write succeeds or fails. A failure still reaches the
    // caller and skips the count below.
    await rf.apply({ ...source, setupId }, left).finally(status.refresh);
    setApplied((count) => count + 1);
  };
  const simulate: SectionProps["simulate"] = (tab) => rf.simulate(subject, "antenna", tab, setup?.id);
  // Whether it was stopped or not, the status tells.
  const stop = () => client.request("em.cancel", { projectId }).then(status.refresh, status.refresh);

  const band = setup?.bands[0];
  const lacksStackup = planned.code === "no-stackup";
  const running = status.answer?.running;
  const Section = SECTIONS[pane];
  return (
    <>
      <RfBar end={lacksStackup && <OpenInKicad onClick={props.onOpenKicad} />}>
        {"footprint" in subject ? <RefChip part={name} /> : <NetChip name={name} />}
        {setup && props.isOneOfSeveral && <span className="small">{`${setup.id} ${setup.name}`}</span>}
        {band && <span className="small muted">{band.name ?? mhzRange(band.start, band.stop)}</span>}
        <Trouble text={lacksStackup ? "No stackup" : "No model"} why={planned.error} />
        <Trouble text="Read failed" why={latest.error ?? plots.error ?? status.error} />
      </RfBar>
      {running && <Running {...running} own={running.net === name} onStop={stop} />}
      <RfAnalysis
        solver={status.answer?.install.state}
        unsolvable={planned.code === "unsolvable"}
        result={
          setup
            ? status.answer?.antennas.find(({ setups }) => setups?.includes(setup.id))
            : status.answer?.antennas.find(({ antenna }) => antenna === name)
        }
        s11={(latest.answer?.plots ?? plots.answer)?.s11}
        stale={props.stale}
        onSimulate={() => simulate("antenna")}
      />
      <Segmented label="Proposal" options={PANES} value={pane} onChange={props.onPane} />
      <Section name={name} plan={plan} latest={latest.answer} apply={apply} simulate={simulate} />
    </>
  );
}

const Trouble = ({ text, why }: { text: string; why: string | null }) =>
  why && (
    <span className="badge warn" title={why}>
      {text}
    </span>
  );

function Running(props: NonNullable<EmProjectStatus["running"]> & { own: boolean; onStop(): void }) {
  const { net, stage, since, waits, own, onStop } = props;
  const now = useNow(1000);
  // The clock ticks once a second and may lag behind a run that has just begun, so a negative time
  // is held at 0.
  const time = waits ? "Waiting" : secondsText(Math.max(0, now - since) / 1000);
  return (
    <div className="row small muted" title={stage}>
      {!waits && <Spinner />}
      <span className="cut">{own ? time : `${unescapeNet(net)} · ${time}`}</span>
      <StopButton onClick={onStop} />
    </div>
  );
}

interface RfAnalysisProps {
  solver: EmProjectStatus["install"]["state"] | undefined;
  unsolvable: boolean;
  result: EmProjectStatus["antennas"][number] | undefined;
  s11: PlotSpec | null | undefined;
  stale: boolean;
  onSimulate(): void;
}

/**
 * Without a result the reasons are ranked: nothing to solve, then a solver known not to be ready,
 * then plain absence. While the status has no answer, solver is undefined and the text is "No
 * result". A stale result loses its verdict colour, so that an old judgement doesn't look current.
 */
function RfAnalysis({ solver, unsolvable, result, s11, stale, onSimulate }: RfAnalysisProps) {
  const end = <SimulateButton onClick={onSimulate} />;
  if (!result) {
    return (
      <RfBar end={end}>
        <span className="faint">
          {unsolvable ? "Nothing to solve" : solver && solver !== "ready" ? "No EM solver" : "No result"}
        </span>
      </RfBar>
    );
  }
  const meshes = convergenceLabel(result);
  return (
    <>
      <RfBar end={end}>
        <strong className={stale ? undefined : VERDICT_TONES[result.status]}>{antennaLevel(result, dbText)}</strong>
        <span className={classes("badge", meshes.tone)}>{meshes.text}</span>
        <StaleBadge stale={stale} />
      </RfBar>
      {s11 && <PlotOf spec={s11} height={120} />}
      {result.matched && <span className="label">Antenna alone</span>}
      <FiguresTable figures={antennaFigures(result).slice(0, 3)} />
    </>
  );
}
