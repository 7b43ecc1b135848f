// The Fab stage: what is ordered from whom, the panel, and the files to send.

import { failureCode } from "@gavrovesk/protocol/failure";
import { type Refusal, readRefusal } from "@gavrovesk/protocol/panel";
import type { FabRule, OrderFilesRequest, ProfilePatch } from "@gavrovesk/protocol/wire/fab";
import type { KikitStatus, PanelPatch, PanelStatus } from "@gavrovesk/protocol/wire/panel";
import { StackupLine } from "../../analysis/stackup.js";
import { useAsk, useClient } from "../../client.js";
import { FieldView, useKept, useRequest, useWork, type Work } from "../../desk.js";
import {
  ErrorNotice,
  Icon,
  IconButton,
  Loading,
  Notice,
  Segmented,
  Spinner,
  StageBar,
  ToolButton,
  useNow,
  useOnChange,
} from "../../kit.js";
import {
  type BuildOperations,
  type BuildOutcome,
  installKikitAndBuild,
  runPanelBuild,
  savedTrouble,
} from "../../lib/fab/panel.js";
import { NO_INSPECTOR, useStageDrawer } from "../drawer.js";
import type { FabStageProps } from "../inputs.js";
import { useChosen } from "./chosen.js";
import { FabProfileEditor } from "./FabProfileEditor.js";
import { KikitInstallNotice } from "./KikitInstallNotice.js";
import { OrderFilesView } from "./OrderFilesView.js";
import { PanelReport } from "./PanelReport.js";
import { PanelSettingsEditor } from "./PanelSettingsEditor.js";
import { BUILDING, WRITING } from "./pieces.js";
import "./fab.css";

const TABS = [
  { value: "profile", label: "Profile" },
  { value: "panel", label: "Panel" },
  { value: "files", label: "Order files" },
] as const;

/**
 * One array for the whole module, so that children get the same reference on each render while no
 * rules have been answered.
 */
const NO_RULES: readonly FabRule[] = [];

/** A build of somebody else's that breaks off tells nobody. */
const BUILDING_POLL_MS = 3000;

/**
 * Holds the requests and the writes for all three tabs, and passes the tabs answers and callbacks.
 * Writes go through the one work object, so they share its busy state, its lock and its error.
 */
export function FabStage(props: FabStageProps) {
  const { project, pcbVersion } = props;
  const projectId = project.id;
  const client = useClient();
  const work = useWork("fab");
  // Part of the version of both asks below and of the order files, so that a change in the project
  // or in work.ended reaches all of them.
  const version = `${props.version} ${work.ended}`;
  const [tab, setTab] = useKept<(typeof TABS)[number]["value"]>("fab tab", "panel");
  // Without an aside the inspector tab is filtered out, so the drawer has no tabs until the
  // stackup or the history is opened.
  const drawer = useStageDrawer("fab", NO_INSPECTOR, { stackup: props.stackup, history: props.historyPanel });

  const panel = useAsk("panel.get", { projectId }, { version });
  const profile = useAsk("fab.profile", { projectId }, { version });
  const status = panel.answer;
  const fab = profile.answer?.profile.fab;
  // The rules depend on the answer to the profile: there is no request until the fab is known, and
  // another fab in the profile asks for other rules.
  const rules = useAsk("fab.rules", fab ? { fab } : null).answer ?? NO_RULES;
  // Asked only while the profile tab shows, the one place that draws it. Its version follows the
  // board and the fab, not the project's version.
  const stackup = useAsk("design.stackup", tab === "profile" && { projectId }, { version: `${pcbVersion} ${fab}` });
  // The timer fires once, and the polling repeats through the key: it goes false while a refresh
  // is loading and true again after an answer that still says building. Taking panel.loading out
  // of the key would end the polling after one refresh.
  useOnChange(status?.building && !panel.loading, () => {
    const timer = status?.building && !panel.loading ? setTimeout(panel.refresh, BUILDING_POLL_MS) : undefined;
    return () => clearTimeout(timer);
  });

  const { save: saveEdit, busy, locked, error } = work;
  // The build that a save would send now. It is noted with each attempt to save or write, to tell
  // later which build a refusal was about.
  const newest = status?.lastBuild?.id;
  // Errors keep a build from being saved; an agent may have built another since.
  const [refusedBuild, setRefusedBuild] = useKept<string | undefined>("refused build", undefined);
  const refused = error && readRefusal(error);
  // A refusal that can be forced shows only while the refused build is still the newest. If build
  // A was refused and B has been made since, Save anyway would force B, whose errors nobody has
  // seen, so the refusal is hidden. Refusals of other kinds do not depend on the build and stay.
  const refusal = refused && status && refused.overrule === "force" && refusedBuild !== newest ? null : refused;
  const builder = useBuilder(projectId, work);
  // The tab changes first because the question about KiKit and the report of the build are drawn
  // only on the panel tab.
  const build = () => {
    setTab("panel");
    void builder.build();
  };
  useRequest("panel", true, build);

  const panelChoices = useChosen<PanelPatch>("panel", work);
  // The answer of panel.set becomes the answer of the panel ask, so the editor and the report go
  // on from the same status without asking again.
  const patchPanel = (patch: PanelPatch) =>
    panelChoices.save(patch, async () => panel.setAnswer(await client.request("panel.set", { projectId, patch })));
  const profileChoices = useChosen<ProfilePatch>("fab profile", work);
  // The answer may name another fab. As it replaces that of the profile ask, the rules and the
  // stackup follow from it.
  const patchProfile = (patch: ProfilePatch, reset = false) =>
    profileChoices.save(patch, async () =>
      profile.setAnswer(await client.request("fab.setProfile", { projectId, patch, reset })),
    );
  const save = (overrule?: "force" | "overwrite") => {
    const overwrite = overrule === "overwrite";
    const hasErrors = status?.lastBuild?.findings.some(({ severity }) => severity === "error");
    // Overwriting a build with errors must carry force as well. Such a build can be refused twice:
    // Save anyway sends force alone, and if the existing panel then stands in the way, Replace
    // sends overwrite. Without force in that second request the consent already given would be
    // lost.
    const force = overrule === "force" || (overwrite && hasErrors);
    // Set before the request, so that a refusal that comes back finds its build noted and is
    // shown.
    setRefusedBuild(newest);
    return saveEdit(() => client.request("panel.save", { projectId, buildId: newest, force, overwrite }));
  };

  // Order files that were refused for the panel's sake are written once that is saved all the same.
  const [refusedOrder, setRefusedOrder] = useKept<OrderFilesRequest | null>("refused order", null);
  // Order files can be refused because of the panel's errors too, hence the note of the build
  // here. The request is kept if it fails, so that it can be sent again after the overrule, and
  // forgotten once it succeeds.
  const write = async (request: OrderFilesRequest) => {
    setRefusedBuild(newest);
    const went = await work.run(WRITING, () => client.request("fab.outputs", { projectId, request }));
    setRefusedOrder(went ? null : request);
  };
  const savePanel = () => {
    // A save from the bar stands for itself. An order refused earlier must not be written because
    // this save is later forced.
    setRefusedOrder(null);
    void save();
  };
  // For replace, the kept order goes out again with the folder it may replace, and the panel is
  // not touched. For the others the panel is saved first and the order follows only on success. If
  // that save is refused in turn, the order stays kept for the next overrule.
  const doAnyway = async ({ overrule, folder }: Refusal) => {
    if (overrule === "replace") void (refusedOrder && write({ ...refusedOrder, replace: folder }));
    else if ((await save(overrule)) && refusedOrder) void write(refusedOrder);
  };

  const body = () => {
    // On an error nothing is drawn here, as the notice above the body tells it. An answer that is
    // already there goes on being shown.
    if (!status) return !panel.error && <Loading />;
    switch (tab) {
      case "profile":
        if (!profile.answer) return !profile.error && <Loading />;
        return (
          <FieldView name="profile" action={WRITING}>
            <FabProfileEditor
              st={{ ...profile.answer, profile: profileChoices.over(profile.answer.profile) }}
              rules={rules}
              disabled={locked}
              onPatch={patchProfile}
              stack={
                stackup.answer || stackup.error ? (
                  <StackupLine
                    stackup={stackup.error ? null : stackup.answer}
                    onOpen={() => drawer.shown === "stackup" || drawer.toggle("stackup")}
                  />
                ) : (
                  <span className="row label">
                    Board stackup <Spinner />
                  </span>
                )
              }
            />
          </FieldView>
        );
      case "panel":
        return (
          <>
            <FieldView name="panel" action={BUILDING}>
              <PanelSettingsEditor s={panelChoices.over(status.settings)} disabled={locked} onPatch={patchPanel} />
            </FieldView>
            <PanelReport
              projectId={projectId}
              status={status}
              profile={profile.answer}
              rules={rules}
              disabled={locked}
              onProfile={() => setTab("profile")}
              onPatch={patchPanel}
            >
              {builder.question && (
                <KikitInstallNotice
                  kikit={builder.question}
                  installing={busy?.label === "Installing"}
                  canInstall={props.canInstall}
                  busy={busy !== null}
                  onInstall={builder.install}
                  onClose={builder.closeQuestion}
                />
              )}
            </PanelReport>
          </>
        );
      case "files":
        // The profile is part of this version as text, so a change of fab or finish counts as a
        // change even where the project's version stays the same.
        return (
          <FieldView name="files" action={WRITING}>
            <OrderFilesView
              projectId={projectId}
              st={status}
              rules={rules}
              work={work}
              version={`${version} ${JSON.stringify(profile.answer?.profile)}`}
              sheetsVersion={props.sheetsVersion}
              findingsVersion={props.findingsVersion}
              chatRunning={props.chatRunning}
              onWrite={write}
            />
          </FieldView>
        );
    }
  };

  return (
    <>
      <StageBar
        title="Fab"
        end={
          <>
            <Progress busy={busy} status={status} fab={profile.answer?.fab.id} />
            <ToolButton c="stackup" on={drawer.shown === "stackup"} onClick={() => drawer.toggle("stackup")} />
            <ToolButton c="history" on={drawer.shown === "history"} onClick={() => drawer.toggle("history")} />
            {status && tab === "panel" && <SaveButton status={status} busy={busy !== null} onClick={savePanel} />}
          </>
        }
        primary={<BuildButton status={status} locked={locked} onClick={build} />}
      >
        <Segmented label="Section" options={TABS} value={tab} onChange={setTab} />
      </StageBar>
      {refusal ? (
        <Notice tone="error" text={refusal.short ?? refusal.text} title={refusal.short && refusal.text}>
          {refusal.overrule && (
            <button type="button" className="button sm" disabled={busy !== null} onClick={() => doAnyway(refusal)}>
              {refusal.overrule === "force" ? "Save anyway" : "Replace"}
            </button>
          )}
          <IconButton c="close" sm label="Dismiss" onClick={() => work.setError(null)} />
        </Notice>
      ) : (
        <ErrorNotice error={panel.error ?? profile.error} />
      )}
      <div className="stage-body wordy">
        <div className="fab">
          <div className="columns">{body()}</div>
        </div>
        {drawer.element}
      </div>
    </>
  );
}

/** Builds, and keeps the question whether to install KiKit when a build was refused for want of it. */
function useBuilder(projectId: string, { run }: Work) {
  const client = useClient();
  const [question, setQuestion] = useKept<KikitStatus | null>("fab kikit", null);
  // The two requests as plain functions, which leaves the order of installing and building to the
  // library functions that receive them.
  const operations: BuildOperations = {
    build: () => client.request("panel.build", { projectId }),
    install: () => client.request("kikit.install", { projectId }),
  };
  // Each outcome settles the question: one with ask opens it, and any other closes it.
  const take = (outcome: BuildOutcome) => setQuestion("ask" in outcome ? outcome.ask : null);
  // Canceling an install is the user's own wish and must not show as an error. Other failures are
  // thrown on, so that run receives them.
  const unlessCanceled = (failure: unknown) => {
    if (failureCode(failure) !== "stopped") throw failure;
  };
  return {
    question,
    closeQuestion: () => setQuestion(null),
    build: () => run(BUILDING, () => runPanelBuild(operations).then(take)),
    install: () =>
      run(BUILDING, (relabel) => {
        // This exact label is what the panel tab compares with to turn the notice from its
        // question to its progress. The question stays set until the callback below, since the
        // notice with its Cancel button is drawn only while there is one.
        relabel("Installing");
        return installKikitAndBuild(operations, () => {
          setQuestion(null);
          relabel(BUILDING);
        }).then(take, unlessCanceled);
      }),
  };
}

/**
 * Work of this stage shows its label and its seconds. A build known only from the status has no
 * start time here, so it shows without a count.
 */
function Progress(props: { busy: Work["busy"]; status: PanelStatus | null; fab: string | undefined }) {
  const { busy, status, fab } = props;
  const trouble = status && savedTrouble(status, fab);
  return (
    <>
      {(busy || status?.building) && (
        <span className="status muted fab-busy">
          <Spinner />
          {busy ? <Elapsed key={busy.since} {...busy} /> : "Building…"}
        </span>
      )}
      {status?.saved && (
        <span className={trouble ? "badge warn" : "badge ok"} title={trouble ?? "Saved panel up to date"}>
          {trouble ? "Check saved panel" : "Panel saved"}
        </span>
      )}
    </>
  );
}

function Elapsed({ label, since }: NonNullable<Work["busy"]>) {
  // Both times are in milliseconds: 12,400 ms since the start gives 12 s. The key on since, set by
  // the caller, starts a fresh component for each new piece of work.
  return `${label}… ${Math.round((useNow(1000) - since) / 1000)} s`;
}

/**
 * Errors among the findings do not disable the button. The save may then be refused, and the
 * notice offers to save anyway.
 */
function SaveButton({ status, busy, onClick }: { status: PanelStatus; busy: boolean; onClick(): void }) {
  const { lastBuild, buildCurrent } = status;
  const title = buildCurrent
    ? "Save this build into panel/ beside the board"
    : "The board, its design rules, the fab, the settings or Vesk changed since this build: rebuild first";
  return (
    <button
      type="button"
      className="button"
      title={lastBuild ? title : "Build the panel first"}
      disabled={busy || !lastBuild?.ok || !buildCurrent}
      onClick={onClick}
    >
      Save
    </button>
  );
}

/**
 * A missing KiKit leaves the button enabled, because building is what leads to the question
 * whether to install it. Any other state that is not ready disables it, as does a status without a
 * plan.
 */
function BuildButton({ status, locked, onClick }: { status: PanelStatus | null; locked: boolean; onClick(): void }) {
  const kikit = status?.kikit;
  const ready = kikit?.state === "ready";
  return (
    <button
      type="button"
      className="button primary"
      title={ready ? `KiKit ${kikit.version} · KiCad ${kikit.kicad?.version}` : undefined}
      disabled={locked || !status?.plan || status.building || !(ready || kikit?.state === "missing")}
      onClick={onClick}
    >
      <Icon c="build" />
      Build panel
    </button>
  );
}
