// The Review stage: every known problem of the design in one list, the bill of materials, and the comments.

import { useMemo, useState } from "react";
import { useAsk, useClient } from "../../client.js";
import { CommentsSection } from "../../comments.js";
import {
  EmptyState,
  ErrorNotice,
  ICONS,
  Icon,
  Notice,
  Segmented,
  SideDrawer,
  Spinner,
  StageBar,
  ToolButton,
  useAttempt,
} from "../../kit.js";
import type { ReviewStageProps } from "../inputs.js";
import { BomView } from "./BomView.js";
import { Findings } from "./Findings.js";
import { reviewGroups } from "./groups.js";
import type { ReviewState } from "./state.js";
import "./review.css";

const RUN_TITLE = "Run ERC and DRC";
const GENERATE_TITLE = "Generate the BOM";

export function ReviewStage(inputs: ReviewStageProps) {
  const { project, state, historyPanel, onAsk, onOpen } = inputs;
  const { section, checks, bom, baseBom } = state;
  const { busy, error, show, runChecks, generateBom, waive, removeWaiver } = useReviewActions(inputs);
  const groups = useGroups(inputs);
  const [historyOpen, setHistoryOpen] = useState(false);
  const history = historyPanel();
  const openComments = project.comments.filter(({ resolved }) => !resolved).length;
  const lastRun =
    checks && new Date(checks.ranAt).toLocaleTimeString(undefined, { hour: "numeric", minute: "2-digit" });

  const notRun = !checks && groups.every(({ rows }) => rows.length === 0);

  const body = () => {
    if (section === "comments") return <CommentsSection project={project} onAsk={onAsk} />;
    if (section === "bom") {
      if (bom) return <BomView rows={bom} base={baseBom} />;
      const action = {
        label: "Generate",
        c: "refresh",
        title: GENERATE_TITLE,
        disabled: busy,
        run: generateBom,
      } as const;
      return <EmptyState c="parts" text="Not generated" action={action} />;
    }
    if (notRun) {
      const action = { label: "Run checks", c: "run", title: RUN_TITLE, disabled: busy, run: runChecks } as const;
      return <EmptyState c="review" text="Not run" action={action} />;
    }
    return (
      <Findings
        groups={groups}
        problems={checks?.problems ?? []}
        busy={busy}
        onOpen={onOpen}
        onWaive={waive}
        onRemoveWaiver={removeWaiver}
      />
    );
  };

  return (
    <>
      <StageBar
        title="Review"
        end={
          <>
            {section === "checks" && notRun && inputs.layout === "loading" && (
              <span className="status" role="status">
                <Spinner />
                Layout rules…
              </span>
            )}
            {section === "bom" && (
              <ToolButton
                c="refresh"
                label={bom ? "Refresh" : "Generate"}
                title={bom ? "Refresh" : GENERATE_TITLE}
                disabled={busy}
                onClick={generateBom}
              >
                {busy && <Spinner />}
              </ToolButton>
            )}
            {history && <ToolButton c="history" on={historyOpen} onClick={() => setHistoryOpen(!historyOpen)} />}
          </>
        }
        primary={
          <button
            type="button"
            className="button primary"
            title={lastRun ? `${RUN_TITLE}\nLast run ${lastRun}` : RUN_TITLE}
            disabled={busy}
            onClick={runChecks}
          >
            {busy && section === "checks" ? <Spinner /> : <Icon c="run" />}
            Run checks
          </button>
        }
      >
        <Segmented
          label="Sections"
          value={section}
          onChange={show}
          options={[
            { value: "checks", label: "Checks" },
            { value: "bom", label: "Bill of materials" },
            { value: "comments", label: "Comments", count: openComments || undefined },
          ]}
        />
      </StageBar>
      <ErrorNotice error={error} />
      {section === "checks" && checks && state.checksOf !== inputs.designVersion && (
        <Notice tone="warn" text={`The design has changed since ERC and DRC ran at ${lastRun}.`} />
      )}
      {section === "bom" && bom && state.bomOf !== inputs.sheetsVersion && (
        <Notice tone="warn" text="The schematic has changed since this list was made." />
      )}
      <div className="stage-body wordy">
        <div className="stage-main review">{body()}</div>
        {history && historyOpen && (
          <SideDrawer
            tabs={[{ id: "history", label: ICONS.history.label, body: history }]}
            active="history"
            onTab={() => {}}
            onClose={() => setHistoryOpen(false)}
          />
        )}
      </div>
    </>
  );
}

/** What the person can ask of the hub here. All of it shares one busy flag and one error line. */
function useReviewActions({ project, baseCommit, setState, designVersion, sheetsVersion }: ReviewStageProps) {
  const projectId = project.id;
  const client = useClient();
  const { busy, error, run: act } = useAttempt();
  const merge = (news: Partial<ReviewState>) => setState((state) => ({ ...state, ...news }));
  return {
    busy,
    error,
    show: (section: ReviewState["section"]) => merge({ section }),
    runChecks: () =>
      act(async () => {
        merge({ section: "checks" });
        merge({ checks: await client.request("review.checks", { projectId }), checksOf: designVersion });
      }),
    generateBom: () =>
      act(async () => {
        const [now, base] = await Promise.all([
          client.request("review.bom", { projectId }),
          baseCommit === null ? null : client.request("review.bom", { projectId, commit: baseCommit }),
        ]);
        merge({ bom: now.rows, bomOf: sheetsVersion, baseBom: base?.rows ?? null });
      }),
    waive: (rule: string, target: string, reason: string) =>
      act(() => client.request("layout.waive", { projectId, rule, target, reason })),
    removeWaiver: (id: string) =>
      act(async () => {
        // An edit that is refused is an answer, not a failed request.
        const answer = await client.request("layout.edit", { projectId, ops: [{ op: "remove", id }] });
        if (!answer.ok) throw new Error(answer.errors[0] ?? `${id} changed meanwhile`);
      }),
  };
}

/** Asks for the impedance report and the benches' names while the checks are shown. */
function useGroups({ project, state, layout, panel, design, boardVersion }: ReviewStageProps) {
  const board = design.pcb;
  const asking = state.section === "checks" && { projectId: project.id };
  const runs = project.sim?.runs;
  const ran = Object.keys(runs ?? {}).length;
  const lines = useAsk("impedance.board", board !== null && asking, { version: `${board}|${boardVersion}` });
  const setups = useAsk("sim.read", ran > 0 && asking, { version: `${ran}|${project.sim?.rev}` }).answer;
  const report = lines.error === null ? lines.answer : null;
  const impedance = lines.loading && !lines.answer && lines.error === null ? "loading" : report;
  return useMemo(() => {
    const benches = setups && new Map(setups.doc.benches.map(({ id, name }) => [id, name]));
    return reviewGroups({
      run: state.checks,
      design,
      layout,
      panel,
      impedance,
      runs: Object.values(runs ?? {}),
      benches,
    });
  }, [state.checks, design, layout, impedance, panel, runs, setups]);
}
