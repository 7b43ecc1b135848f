// The RF tab: the setups, the picked one's model on the board, in 3D or as its field, and its
// form and results in the drawer.

import type { ApplySource } from "@gavrovesk/protocol/events";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import type { BoardOverlay } from "@gavrovesk/protocol/overlay";
import type { RfSetup } from "@gavrovesk/protocol/sim/document";
import { type EmProjectStatus, isOfOlderBoard, type RfLatest } from "@gavrovesk/protocol/wire/em";
import { useState } from "react";
import { AntennaEmResult, LineEmResult, MatchResultView, TuneResultView } from "../../../analysis/em/results.js";
import { RangeLegend } from "../../../analysis/RangeLegend.js";
import { useAsk, useClient } from "../../../client.js";
import { FieldView, useKept } from "../../../desk.js";
import {
  Boundary,
  CanvasCorner,
  EmptyState,
  Loading,
  Notice,
  Segmented,
  Spinner,
  StopButton,
  useDesign,
  useLayerLabel,
} from "../../../kit.js";
import { groundNet, isRealNet } from "../../../lib/design-index.js";
import { unnumberedText } from "../../../lib/rf/figures.js";
import {
  antennaRefs,
  noArm,
  type RfTab,
  rfAnalysis,
  rfNetsFirst,
  rfResultFor,
  rfTabState,
  subjectOf,
} from "../../../lib/rf/setups.js";
import type { RfApi } from "../../../shell/analysis.js";
import { EmModel3DLazy } from "../../../viewer.js";
import { NoBoard } from "../../absent.js";
import {
  type BoardPaneProps,
  RunSteps,
  SetupFields,
  SetupHead,
  SetupList,
  unlessStopped,
  usePaneAction,
  useSimView,
  useSolve,
  useTrouble,
  useUnsaved,
} from "../pane.js";
import { RfBoardView } from "../RfBoardView.js";
import { MatchForm, type RfChange, SubjectForm, TuneForm } from "./forms.js";

interface RfPaneProps extends BoardPaneProps {
  em: EmProjectStatus | null;
  rf: RfApi;
}

/**
 * Null when there is no setup to look up; both kinds of result carry their data in r, and kind
 * tells which view can draw it.
 */
type Result = ReturnType<typeof rfResultFor>;

const RF_KINDS = [
  { id: "feed", label: "Feed" },
  { id: "antenna", label: "Antenna" },
];

const RF_SUBTABS = [
  { value: "antenna", label: "Antenna" },
  { value: "tune", label: "Tune" },
  { value: "match", label: "Match" },
] as const;

const VIEWS = [
  { value: "2d", label: "2D" },
  { value: "3d", label: "3D" },
  { value: "field", label: "Field" },
] as const;

/**
 * Holds together the list, the picture and the drawer for one picked setup. What the tab shows,
 * whether Run is ready and which result is drawn are all worked out here on each render and handed
 * down, so Picture and CheckResults ask only for their own plots and overlays.
 */
export function RfSetupsPane(props: RfPaneProps) {
  const { projectId, read, rows, runs, pcb, pcbVersion, em, edits, edit, report } = props;
  const client = useClient();
  const { index } = useDesign();
  const view = useSimView();
  const setTab = (rfTab: RfTab) => view.change({ rfTab });

  // With nothing picked, or when the picked setup has been removed, the first one shows. It is
  // undefined only when the document has no RF setups.
  const setup = read.doc.rf.find(({ id }) => id === view.picked.rf) ?? read.doc.rf[0];
  const row = rows.find(({ id }) => id === setup?.id);
  // A feed has no sub-tabs, so its plain check goes by "antenna" too. The kept rfTab is left alone
  // here.
  const tab = setup?.kind === "antenna" ? view.rfTab : "antenna";
  const result = setup ? rfResultFor(setup, em) : null;
  // A run counts as this tab's progress only if its analysis matches too: while a tune runs, the
  // Match tab of the same setup shows no steps.
  const progress = runs.find((run) => run.setupId === setup?.id && rfAnalysis(run) === tab);
  const solve = useSolve(setup?.id);
  const { unsaved, watch } = useUnsaved(edits);

  const about = setup && { projectId, setupId: setup.id };
  // Goes into the questions below so that an edit of the setup or a change of the board asks them
  // anew.
  const version = `${setup?.rev} ${pcbVersion}`;
  const feeds = useAsk("em.feeds", { projectId }, { version: pcbVersion });
  const model = useAsk("sim.overlay", pcb !== null && about, { version });
  // The outcomes in the row and the end of the page's own solve are part of the version, because a
  // finished run gives new proposals without touching the setup's rev or the board.
  const latest = useAsk("sim.rfLatest", setup?.kind === "antenna" && about, {
    version: JSON.stringify([version, row?.last, row?.tune, row?.match, solve.ended]),
  });
  useTrouble(props.trouble, model, latest);

  // The plain check is never blocked. For the other two, the answer about the latest results wins,
  // and the row's own word stands in until that answer has come.
  const blocked = tab === "antenna" ? null : latest.answer ? latest.answer.blocked[tab] : (row?.[tab]?.blocked ?? null);
  const state = rfTabState(row, tab, blocked);
  // Covers any run in the list, a check that belongs to no setup, and this setup's own solve while
  // it is locked. One is enough to keep Run disabled, whichever setup it is for.
  const atWork = runs.length > 0 || Boolean(em?.running) || solve.locked;
  const ready = em?.install.state === "ready";
  // solve.run below is given the tab as its label, which is what this compares. Work on another
  // tab therefore disables the button without making it look busy.
  const isBusy = solve.busy?.label === tab || progress !== undefined;
  const refused = tab === "antenna" ? model.answer?.refused : undefined;
  // A band that is still being typed isn't in setup.bands yet, so unsaved text counts as one.
  // Otherwise the button would be disabled at the very click that leaves the field.
  const complete = setup && subjectOf(setup) && (setup.bands.length > 0 || unsaved) && pcb !== null;
  // Unsaved text may cure a refusal, so it lifts that one, but it doesn't lift a block or a tab
  // that can't run.
  const canRun = state.run && blocked === null && (unsaved || !refused);
  // Queued with the edits, for which the solve waits, so that the list is asked about the setup as
  // it was saved.
  const run = (setupId: string) => {
    const analysis = tab === "antenna" ? undefined : tab;
    const ask = async () => {
      // What was just typed may have changed nothing, and a solve takes minutes.
      const now = state.current && (await client.request("sim.list", { projectId })).find(({ id }) => id === setupId);
      // Say a current setup has its band retyped with the same value: unsaved enables Run, the
      // fresh row is still current, and the click ends here without a solve.
      if (now && rfTabState(now, tab, null).current) return;
      // A run that the person stopped rejects as well; unlessStopped swallows that and throws
      // every other failure on to the solve.
      await client.request("sim.runSetup", { projectId, setupId, analysis }).catch(unlessStopped);
    };
    return solve.run(tab, ask, edits);
  };
  const inTheWay = atWork && !isBusy ? "Another check is running" : undefined;
  // A result that is current disables Run until something is typed. The title gives the first
  // reason that applies: the refusal, then a solver that isn't ready, then what is missing from
  // the setup, then other work. While em is unknown the button is disabled but the solver isn't
  // blamed.
  usePaneAction(
    props.publish,
    setup
      ? {
          disabled: !(complete && ready && canRun) || atWork || (state.current && !unsaved),
          busy: isBusy,
          title:
            refused ??
            (em && !ready ? "Needs EMerge" : complete || pcb === null ? inTheWay : "Choose what to solve, and a band"),
          run: () => run(setup.id),
        }
      : null,
  );

  const pick = (id: string | undefined) => {
    // Another setup opens on its plain check, while picking the same one again keeps the tab. A
    // newly added setup comes through here too, as the callback of add.
    if (id !== setup?.id) setTab("antenna");
    view.pick("rf", id);
    props.onPicked();
  };
  const refs = antennaRefs([...(index?.parts.values() ?? [])]);
  const names = [...(index?.nets.keys() ?? [])];
  const ground = groundNet(names);
  // Ground is taken out along with the names that aren't real nets, and the nets that em.feeds
  // answered go in front. Until that answer comes the list is merely unsorted by it, and a new
  // feed takes whichever net is first.
  const nets = rfNetsFirst(
    names.filter((name) => isRealNet(name) && name !== ground),
    feeds.answer ?? [],
  );
  // The operations are made when the edit's turn comes, so next.RF is the number free at that
  // moment and two quick additions don't share a name. Any kind but "feed", none included, adds an
  // antenna.
  const add = (kind?: string) =>
    edit(async ({ next }) => {
      if (kind === "feed") return [{ op: "add", rf: { name: `Feed ${next.RF}`, kind, net: nets[0] } }];
      // Without a board there is no place to ask for, and spreading null adds no fields to the new
      // antenna.
      const at = pcb === null ? null : await client.request("em.antennaAt", { projectId });
      return [{ op: "add", rf: { name: `Antenna ${next.RF}`, kind: "antenna", ...at } }];
    }, pick);

  // An agent's check may have no setup, and the person alone can stop it.
  const otherWork = !progress && atWork && (
    <p className="row small muted">
      {!em?.running?.waits && <Spinner />}
      <span className="cut">
        {em?.running ? unescapeNet(em.running.net) : "EM"}
        {em?.running?.waits && " · Waiting"}
      </span>
      {em?.running && <StopButton onClick={() => client.request("em.cancel", { projectId }).catch(report)} />}
    </p>
  );
  const body = (shown: RfSetup) => {
    const form = {
      setup: shown,
      set: (change: RfChange) =>
        edit(({ rf }) => {
          // The change is worked out from the setup as it is in the document now, not as it was
          // drawn, so edits made in between aren't overwritten. The drawn one serves only if the
          // setup is no longer there.
          const patch = change(rf.find(({ id }) => id === shown.id) ?? shown);
          return [{ op: "set", id: shown.id, patch }];
        }),
    };
    // The key remounts the whole form when another setup is picked, so no field carries its state
    // over from the last one.
    return (
      <div key={shown.id} className="scroll stack analysis">
        <SetupHead id={shown.id} name={shown.name} onRemove={() => props.remove(shown.id)}>
          {state.badge && !(state.current && isBusy) && (
            <span className={state.current ? "badge ok" : "badge"}>{state.badge}</span>
          )}
        </SetupHead>
        {shown.kind === "antenna" && (
          <Segmented label="Analysis of the antenna" options={RF_SUBTABS} value={tab} onChange={setTab} />
        )}
        <SetupFields of={shown.id}>
          <FieldView name={tab} action={tab === "antenna" ? undefined : tab}>
            {tab === "antenna" && <SubjectForm {...form} refs={refs} nets={nets} model={model.answer} />}
            {tab === "antenna" && props.stackupLine}
            {tab === "tune" &&
              (state.run ? <TuneForm {...form} /> : <p className="muted">{noArm(shown.footprint ?? "")}</p>)}
            {tab === "match" && <MatchForm {...form} />}
          </FieldView>
        </SetupFields>
        {refused && <Notice tone="warn" text={refused} />}
        {tab === "match" && !state.current && result?.kind === "antenna" && result.r.uncounted && (
          <p className="small muted">May solve the antenna once more, where its match begins</p>
        )}
        {progress && (
          <RunSteps
            progress={progress}
            onStop={() => client.request("sim.cancel", { projectId, setupId: shown.id }).catch(report)}
          />
        )}
        {otherWork}
        {tab === "antenna" && result && (
          <CheckResults
            key={result.r.id}
            {...props}
            setupId={shown.id}
            result={result}
            stale={row?.last?.status === "stale"}
          />
        )}
        {tab !== "antenna" && state.run && latest.answer && (
          <Proposals
            tab={tab}
            latest={latest.answer}
            apply={async (source) => {
              // Taken before the apply, from the match result that the person was looking at.
              const left = unnumberedText(latest.answer?.match?.result, source);
              await props.rf.apply({ ...source, setupId: shown.id }, left);
              if (source.kind !== "match") return;
              // What is under way by now, the page may not know yet.
              const now = await client.request("em.status", { projectId });
              // The match names the antenna solve that it began from. Only if that solve is still
              // listed and belongs to the present board does the match run again by itself.
              const solve = now.antennas.find(({ id }) => id === latest.answer?.match?.result.solve);
              // Nobody asked for another solve. With one that still holds, this takes seconds.
              const holds = solve && !isOfOlderBoard(solve, now.boardSha);
              // This run is the one made for the tab in view, so it repeats the match and not the
              // plain check. It isn't awaited: apply is done once the solve has been started.
              if (holds && now.install.state === "ready" && !now.running) run(shown.id);
            }}
          />
        )}
      </div>
    );
  };

  const empty = { label: "New setup", kinds: RF_KINDS, disabled: read.invalid !== null, run: add };
  const noSetup = (
    <>
      {otherWork && <div className="analysis">{otherWork}</div>}
      <EmptyState c="rf" text="No setups" action={empty} />
    </>
  );
  // Input and blur events bubble in React, so the watch here hears the fields in the drawer as
  // well as those in the stage.
  return (
    <div className="stage-body" {...watch}>
      <div className="with-list">
        <SetupList rows={rows} runs={runs} read={read} picked={setup?.id} kinds={RF_KINDS} onPick={pick} onNew={add} />
        <div className="stage-main">
          {pcb === null ? (
            <NoBoard />
          ) : (
            <Picture {...props} pcb={pcb} setup={setup} result={result} model={model.answer} />
          )}
        </div>
      </div>
      {props.drawer(setup ? body(setup) : noSetup)}
    </div>
  );
}

interface PictureProps extends RfPaneProps {
  pcb: string;
  setup: RfSetup | undefined;
  result: Result;
  model: BoardOverlay | null;
}

/**
 * Draws one of three views and asks only for what that view needs; the board's plain overlay comes
 * from the pane, which needs its refusal anyway.
 */
function Picture({ projectId, pcb, pcbVersion, setup, result, model, trouble }: PictureProps) {
  const [chosen, setChosen] = useKept<(typeof VIEWS)[number]["value"]>("rf picture", "2d");
  const field = result?.r.field;
  const layerLabel = useLayerLabel();
  // The choice is kept while it can't be shown. With "field" chosen, a setup without a solved
  // field shows in 2D, and the next one that has a field shows it again.
  const view = !setup || (chosen === "field" && !field) ? "2d" : chosen;
  const about = setup && { projectId, setupId: setup.id };
  // The result's id is included because a new solve changes the field and the model while the
  // setup and the board stay the same.
  const version = `${setup?.rev} ${pcbVersion} ${result?.r.id}`;
  const picture = useAsk("sim.overlay", view === "field" && about && { ...about, view }, { version });
  const solid = useAsk("em.model", view === "3d" && about, { version });
  useTrouble(trouble, picture, solid);

  const corner = setup && (
    <CanvasCorner at="tl">
      <Segmented
        label="Picture"
        options={VIEWS.filter(({ value }) => field || value !== "field")}
        value={view}
        onChange={setChosen}
      />
      {solid.answer && <span className="small muted">{solid.answer.run ? "Solved" : "Plan"}</span>}
      {view === "field" && field && (
        <span
          className="small muted"
          title={`In dB below its strongest, ${field.lift} mm above ${layerLabel(field.layer)}`}
        >
          E field · {layerLabel(field.layer)} · {(field.f / 1e6).toFixed(1)} MHz
        </span>
      )}
    </CanvasCorner>
  );
  if (view === "3d") {
    // No model is said only once the question has stopped loading, so the empty text doesn't flash
    // up before the answer.
    const nothing = solid.loading ? <Loading /> : <EmptyState c="rf" text="No model" />;
    return (
      <>
        <Boundary>{solid.answer ? <EmModel3DLazy model={solid.answer} /> : nothing}</Boundary>
        {corner}
      </>
    );
  }
  // Only a feed in 2D passes its net on; an antenna, and the field view of either kind, pass null.
  const net = view === "2d" && setup?.kind === "feed" ? setup.net : null;
  return (
    <RfBoardView
      projectId={projectId}
      path={pcb}
      version={pcbVersion}
      overlay={view === "field" ? picture.answer : model}
      net={net}
    >
      {corner}
      <RangeLegend overlay={picture.answer} />
    </RfBoardView>
  );
}

/**
 * Its caller keys it by the result's id, so a new solve starts with no cursor.
 */
function CheckResults(props: RfPaneProps & { setupId: string; result: NonNullable<Result>; stale: boolean }) {
  const { projectId, setupId, result, stale, report, trouble } = props;
  const [cursor, setCursor] = useState<number | null>(null);
  const about = { projectId, setupId };
  // The parts before an antenna change without a solve, and one may be of another kind with the same name and value.
  const { parts, s11 } = (result.kind === "antenna" && result.r.matched) || {};
  // The time of the result alone would miss a change of the matching parts, so these and their s11
  // are part of the version. For a feed both are simply undefined.
  const options = { version: `${result.r.at} ${parts} ${s11}` };
  const plot = useAsk("sim.plot", about, options);
  // A feed is drawn with a Smith chart and an antenna with a polar plot, so one of these two
  // questions is always given false in place of its subject.
  const smith = useAsk("sim.smith", result.kind === "feed" && about, options);
  const polar = useAsk("sim.polar", result.kind === "antenna" && about, options);
  useTrouble(trouble, plot, smith, polar);
  // One cursor serves the views of a result, so pointing at a frequency in one can mark it in the
  // others.
  const shared = { plot: plot.answer, stale, cursor, onCursor: setCursor, onError: report };
  if (result.kind === "feed") return <LineEmResult r={result.r} smith={smith.answer} {...shared} />;
  return <AntennaEmResult r={result.r} polar={polar.answer} {...shared} />;
}

interface ProposalsProps {
  tab: "tune" | "match";
  latest: RfLatest;
  apply(source: ApplySource): Promise<void>;
}

function Proposals({ tab, latest: { tune, match, plots }, apply }: ProposalsProps) {
  const [cursor, setCursor] = useState<number | null>(null);
  const shared = { plots, apply, cursor, onCursor: setCursor };
  // With no result of the tab's kind yet this gives null and nothing is drawn. Each result carries
  // its own stale mark, so a stale tune says nothing about the match.
  if (tab === "tune") return tune && <TuneResultView r={tune.result} stale={tune.stale} {...shared} />;
  return match && <MatchResultView m={match.result} stale={match.stale} {...shared} />;
}
