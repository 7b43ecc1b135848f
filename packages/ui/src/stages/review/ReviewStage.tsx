// The Review stage: every known problem of the design in one list, the bill of materials, and the comments.

import type { JudgedAnalysis } from "@gavrovesk/protocol/wire/sim";
import { useMemo } from "react";
import { useAsk, useClient, useFileKey } from "../../client.js";
import { CommentsSection } from "../../comments.js";
import { useKept, useWork } from "../../desk.js";
import {
  EmptyState,
  ErrorNotice,
  ICONS,
  Icon,
  Loading,
  Notice,
  Segmented,
  SideDrawer,
  Spinner,
  StageBar,
  ToolButton,
  useActions,
  useHours,
  useOnChange,
} from "../../kit.js";
import { dateTimeText, refusalText } from "../../lib/text.js";
import { onClock } from "../../lib/time.js";
import type { ReviewStageProps } from "../inputs.js";
import { BomView } from "./BomView.js";
import { Findings } from "./Findings.js";
import { CHECK_FAMILY_LABELS, checkFailText, isBlank, oldBenchRuns, outdatedText, underWay } from "./groups.js";
import { newReviewState, REVIEW, type ReviewState } from "./state.js";
import "./review.css";

const RUN_TITLE = "Run ERC and DRC";
const GENERATE_TITLE = "Generate the BOM";

/**
 * The checks that "Run checks" starts. Their problems, the time of the last run and the outdated
 * ones are gathered in this order.
 */
const CHECKS = ["erc", "drc"] as const;

export function ReviewStage(inputs: ReviewStageProps) {
  const { project, baseCommit, checks, groups, wrongNumbers, asking, historyPanel, onAsk, onOpen, designVersion } =
    inputs;
  // Holds the section on show and the last bill of materials together with what it was made from:
  // `bomOf` for the schematic and `bomFab` for the fab files.
  const [state, setState] = useKept(REVIEW, newReviewState);
  const { section, bom } = state;
  const fab = useFileKey(project.id, ".gavrovesk/fab.json", ".gavrovesk/panel.json");
  const { running, generating, waiving, show, runChecks, generateBom, waive, removeWaiver } = useReviewActions(
    inputs,
    setState,
    fab,
  );
  // True when a list exists and is on show. The requests below hang on it, so the other sections
  // don't ask for what only the list needs.
  const listed = section === "bom" && bom !== null;
  // Makes the list again when the fab files are no longer those it was made with. Returning to the
  // section with the same files does nothing, and the first list is never made here, since
  // `listed` needs one.
  useOnChange(`${listed} ${fab}`, () => listed && fab !== state.bomFab && generateBom());
  // A change may have been taken back, and a reconnection changes every version.
  const schematic = useAsk("design.schematicSha", listed && { projectId: project.id }, {
    version: designVersion,
  });
  // An old list may be from before the open chat: what changed between the two would be told backwards.
  const isCurrent = schematic.answer !== null && schematic.answer === state.bomOf;
  // As that chat found it.
  const base = useAsk(
    "review.bom",
    listed && isCurrent && baseCommit !== null && { projectId: project.id, commit: baseCommit },
  );
  // Memoized so that `Findings` gets the same array until the checks change.
  const problems = useMemo(() => CHECKS.flatMap((id) => checks[id]?.problems ?? []), [checks]);
  const [historyOpen, setHistoryOpen] = useKept("review history", false);
  const history = historyPanel();
  const openComments = project.comments.filter(({ resolved }) => !resolved).length;

  useHours();
  // A check that has not run adds nothing. The length is tested in the next step because
  // `Math.max` of no arguments is -Infinity, which is no time to show.
  const runs = CHECKS.flatMap((id) => checks[id] ?? []);
  const lastRun = runs.length > 0 && dateTimeText(Math.max(...runs.map(({ ranAt }) => ranAt)));
  // Findings can come from elsewhere than these two checks, so the empty state also needs the
  // groups to be blank.
  const notRun = runs.length === 0 && isBlank(groups);

  const body = () => {
    if (section === "comments") return <CommentsSection project={project} onAsk={onAsk} />;
    if (section === "bom") {
      // While the wrong numbers load, the list is drawn without their notices rather than held
      // back.
      const known = wrongNumbers === "loading" ? null : wrongNumbers;
      // What isn't sourced is counted there.
      const wrong = known?.filter(({ severity }) => severity !== "info") ?? [];
      // Once a base has arrived, loading it again doesn't bring back "Comparing…", as the changes
      // shown stay.
      const since = base.answer?.rows ?? null;
      if (bom) return <BomView {...bom} wrong={wrong} base={since} comparing={base.loading && !since} />;
      const action = {
        label: "Generate",
        c: "refresh",
        title: GENERATE_TITLE,
        disabled: generating.locked,
        run: generateBom,
      } as const;
      return <EmptyState c="parts" text="Not generated" action={action} />;
    }
    if (notRun) {
      // Measuring the controlled lines has KiCad run its checks, too.
      if (asking || running.locked || groups.some(({ loading }) => loading)) return <Loading />;
      return (
        <EmptyState
          c="review"
          text="Not run"
          action={{ label: "Run checks", c: "run", title: RUN_TITLE, run: runChecks }}
        />
      );
    }
    // During a run the groups go through `underWay` first, so they aren't presented as the
    // finished result.
    return (
      <Findings
        groups={running.locked ? groups.map(underWay) : groups}
        problems={problems}
        busy={waiving.busy !== null}
        onOpen={onOpen}
        onWaive={waive}
        onRemoveWaiver={removeWaiver}
      />
    );
  };

  // The notice on a changed schematic waits for a settled answer: `isCurrent` is also false while
  // there is none, and would warn too early. The error notice shows one error at a time, the first
  // in the order given.
  return (
    <>
      <StageBar
        title="Review"
        end={
          <>
            {section === "bom" && (
              <ToolButton
                c="refresh"
                label={bom ? "Refresh" : "Generate"}
                title={bom ? "Refresh" : GENERATE_TITLE}
                disabled={generating.locked}
                onClick={generateBom}
              >
                {generating.locked && <Spinner />}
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
            disabled={running.locked}
            onClick={runChecks}
          >
            {running.locked ? <Spinner /> : <Icon c="run" />}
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
      <ErrorNotice error={running.error ?? generating.error ?? waiving.error ?? base.error} />
      {section === "checks" && !asking && (
        <Outdated checks={checks} now={designVersion} analyses={inputs.analyses ?? []} onOpen={onOpen} />
      )}
      {listed && schematic.answer && !schematic.loading && !isCurrent && (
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

/**
 * Tells of results that were found in an earlier state of the design. One of a check that could not run tells nothing.
 * "Run checks" runs no bench, so the way to those stands beside what is said of them.
 */
function Outdated(
  props: Pick<ReviewStageProps, "checks" | "onOpen"> & { now: string; analyses: readonly JudgedAnalysis[] },
) {
  const { checks, now, analyses, onOpen } = props;
  // `of` is the design version noted when the check was started. A check that never ran is
  // skipped, as it has no result that could be old.
  const old = CHECKS.filter((id) => checks[id] && checks[id].of !== now && checks[id].problems.length === 0);
  const benches = oldBenchRuns(analyses);
  // The button leads to the first of these benches, though the text tells of each.
  const [bench] = benches;
  if (old.length + benches.length === 0) return null;
  // The assertions hold because `old` was filtered to checks that have a result.
  const ran = [
    ...old.map((id) => ({ name: CHECK_FAMILY_LABELS[id], at: checks[id]!.ranAt, by: checks[id]!.by })),
    ...benches.map(({ name, at }) => ({ name, at: onClock(at) })),
  ];
  return (
    <Notice tone="warn" text={outdatedText(ran)}>
      {bench && (
        <button type="button" className="button sm" onClick={() => onOpen({ kind: "bench", benchId: bench.benchId })}>
          Open Simulate
        </button>
      )}
    </Notice>
  );
}

/** What the person can ask of the hub here. */
function useReviewActions(
  { project, designVersion }: ReviewStageProps,
  setState: (change: (state: ReviewState) => ReviewState) => void,
  bomFab: string,
) {
  // Running, generating and waiving are separate pieces of work, each with its own lock and error,
  // so making the list doesn't block the checks.
  const projectId = project.id;
  const client = useClient();
  const running = useWork("review checks");
  const generating = useWork("review bom");
  const waiving = useWork("review waivers");
  // Changes the state as it is at that moment, not as it was when the action began. A list that
  // arrives during a check run therefore doesn't undo what the run has stored.
  const merge = (news: Partial<ReviewState>) => setState((state) => ({ ...state, ...news }));
  const actions = useActions({
    show: (section: ReviewState["section"]) => merge({ section }),
    runChecks: () =>
      running.run("Running", async () => {
        // Turns to the checks before the answer is there, so the run can be watched from any
        // section.
        merge({ section: "checks", live: true });
        // Noted before the request: if the design changes while KiCad works, the result belongs to
        // the earlier version and is told of as outdated.
        const of = designVersion;
        const { erc, drc } = await client.request("review.checks", { projectId });
        // Each result carries its version along; a check that gave no result is stored as it came.
        merge({ checks: { erc: erc && { ...erc, of }, drc: drc && { ...drc, of } } });
        // The results are stored even if a check failed. One problem is enough to tell here, ERC
        // before DRC, since `Findings` lists them all.
        const [problem] = [erc, drc].flatMap((run) => run?.problems ?? []);
        if (problem) running.tell(checkFailText(problem));
      }),
    generateBom: () =>
      generating.run("Generating", async () => {
        // The hash must be asked for before the list. If the schematic changes between the two
        // requests, `bomOf` is then older than the list and the stage warns needlessly at worst.
        // The other way round, an old list would pass for current.
        const bomOf = await client.request("design.schematicSha", { projectId });
        // List, hash and fab key are stored in one step after both answers, so they belong
        // together. If a request fails, the earlier list stays.
        merge({ bom: await client.request("review.bom", { projectId }), bomOf, bomFab });
      }),
    waive: (rule: string, target: string, reason: string) =>
      waiving.save(() => client.request("layout.waive", { projectId, rule, target, reason })),
    removeWaiver: (id: string) =>
      waiving.save(async () => {
        // An edit that is refused is an answer, not a failed request.
        const answer = await client.request("layout.edit", { projectId, ops: [{ op: "remove", id }] });
        // Thrown so that `waiving` treats the refusal like a failed request and the stage can show
        // it. Where the errors give no text, the message names the waiver instead.
        if (!answer.ok) throw new Error(refusalText(...answer.errors) || `${id} changed meanwhile`);
      }),
  });
  return { running, generating, waiving, ...actions };
}
