// Beside the panel's settings: the newest build's picture, the plan, what was built, and what is wrong with it.

import { joined } from "@gavrovesk/protocol/text";
import type { FabRule, ProfileStatus } from "@gavrovesk/protocol/wire/fab";
import type { KikitStatus, PanelBuild, PanelPatch, PanelStatus } from "@gavrovesk/protocol/wire/panel";
import type { ReactNode } from "react";
import { ErrorNotice, Notice } from "../../kit.js";
import { panelFindings } from "../../lib/fab/findings.js";
import { assemblyText, buildTerms, kikitTrouble, panelFreshness, planTerms } from "../../lib/fab/panel.js";
import { linesOf } from "../../lib/text.js";
import { dayTimeText } from "../../lib/time.js";
import { PanelViewer } from "./PanelViewer.js";
import { FabFindings, Ruled, TermList } from "./pieces.js";

/**
 * What the plan summary needs, kept apart so that the report can hand it all on in one spread.
 */
interface PlanProps {
  status: PanelStatus;
  profile: ProfileStatus | null;
  disabled: boolean;
  onProfile(): void;
  /**
   * The result is `unknown` because nothing here waits for it, so a saving function that returns a
   * promise fits too.
   */
  onPatch(patch: PanelPatch): unknown;
}

interface PanelReportProps extends PlanProps {
  projectId: string;
  rules: readonly FabRule[];
  /** Stands on top. */
  children: ReactNode;
}

/**
 * Whatever isn't named here gathers in `plan`, which is exactly `PlanProps`. A prop added to
 * `PanelReportProps` alone must also be named here, or it is passed on to the plan summary.
 */
export function PanelReport({ projectId, rules, children, ...plan }: PanelReportProps) {
  const { status } = plan;
  // Can be absent, and a build may have no board file. The viewer needs `files.pcb`, but the build
  // summary needs only a build, so a failed one still reports its log.
  const build = status.lastBuild;
  // `checked` decides whether an empty list may read "No findings.". With no plan and a build that
  // is no longer current it is false, and the Checks section vanishes instead of claiming a clean
  // result.
  return (
    <div className="subject scroll stack">
      {children}
      {build?.files.pcb && (
        <PanelViewer
          projectId={projectId}
          build={build}
          freshness={panelFreshness(build, status, plan.profile?.fab.id)}
        />
      )}
      <PanelPlanSummary {...plan} />
      <KikitStateNotice kikit={status.kikit} />
      {build && <PanelBuildSummary build={build} />}
      <FabFindings
        checked={Boolean(status.plan || (build && status.buildCurrent))}
        findings={panelFindings(status)}
        rules={rules}
      />
    </div>
  );
}

function PanelPlanSummary({ status, profile, disabled, onProfile, onPatch }: PlanProps) {
  // Without a plan there are no terms to list. A `planError` is quoted as the reason, and its
  // absence is put down to there being no board.
  if (!status.plan)
    return (
      <ErrorNotice
        error={status.planError ? `No panel can be planned from this board: ${status.planError}` : "No board"}
      />
    );
  const title = linesOf(
    profile?.seeded ? "Seeded from the board" : "From the profile",
    "The profile’s fab and assembly type set which rules apply",
  );
  // Capitalised although it is an element and not a component: the variable's name becomes the
  // object key below, and `TermList` prints that key as the term. The same goes for `Settings`.
  const Assembly = (
    <>
      {assemblyText(status, profile)}{" "}
      <button type="button" className="link" title={title} onClick={onProfile}>
        Profile
      </button>
    </>
  );
  const { standing, saved } = status;
  const setBack = () => {
    // Takes out the two fields that the patch must not carry; all other settings go back in a
    // single patch. The `!` holds because the only button that calls this is drawn when `standing`
    // exists.
    const { version: _, assembly: __, ...settings } = standing!.settings;
    onPatch(settings);
  };
  // Comes out falsy when nothing stands against the present settings or when `byFab` is set, and
  // `TermList` then drops the whole row.
  const Settings = standing && !standing.byFab && (
    <>
      Other than the {saved ? "saved panel’s" : "last build’s"}{" "}
      <button type="button" className="link" disabled={disabled} onClick={setBack}>
        Set back
      </button>
    </>
  );
  // Key order is display order: assembly first, the plan's own terms next, the way back last.
  return <TermList terms={{ Assembly, ...planTerms(status.plan, saved), Settings }} />;
}

function KikitStateNotice({ kikit }: { kikit: KikitStatus }) {
  const trouble = kikitTrouble(kikit);
  // No trouble text means nothing is drawn. The title turns null into undefined, the form an
  // optional prop takes.
  return trouble && <Notice tone="error" text={trouble} title={kikit.error ?? undefined} />;
}

function PanelBuildSummary({ build }: { build: PanelBuild }) {
  const { at, ok, seconds, kikit, kicad, log, findings } = build;
  // DRC is taken out so that it can be put back inside a span with a tooltip; being added after
  // the spread, it stands last.
  const { DRC, ...terms } = buildTerms(build);
  // `FabFindings` shows errors and warnings only, so an info finding from DRC would go unseen
  // there. The first such text becomes the tooltip of the DRC term.
  const expected = findings.find(({ stage, severity }) => stage === "drc" && severity === "info")?.text;
  const made = `${dayTimeText(at)} · ${seconds} s · KiKit ${kikit} · KiCad ${kicad}`;
  // The heading's tooltip holds when and with what the build was made, then the log. A build
  // without a summary shows the heading alone.
  return (
    <Ruled label={ok ? "Built" : "Build failed"} title={joined([made, log], "\n\n")}>
      {build.summary && <TermList terms={{ ...terms, DRC: <span title={expected}>{DRC}</span> }} />}
    </Ruled>
  );
}
