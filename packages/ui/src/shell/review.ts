// What is known of the design's checks, on every stage: the rail counts the problems.

import { isLineWaived, type LayoutStatus } from "@gavrovesk/protocol/layout/status";
import { entryOf } from "@gavrovesk/protocol/state";
import { useMemo, useState } from "react";
import { useAsk, useRunsOf, useSnapshot } from "../client.js";
import { type Desk, useKeptOn } from "../desk.js";
import { useKeyedState, useOnChange } from "../kit.js";
import type { IsWaived } from "../lib/impedance/lines.js";
import { hitsOf, isUnchecked, type ReviewSources, reviewGroups } from "../stages/review/groups.js";
import { newReviewState, REVIEW, withKnown } from "../stages/review/state.js";
import { type ProjectDesign, SETTLE_MS } from "./design.js";
import type { Place } from "./route.js";

export function useReview(
  { project, projectId, stage }: Place,
  { design, index, versions, panel }: ProjectDesign,
  desk: Desk,
) {
  const [kept, setKept] = useKeptOn(desk, REVIEW, newReviewState);
  const params = design && projectId ? { projectId } : null;

  // Nothing is run for this. Other views and agents run the checks, too.
  const runs = useSnapshot(({ checked }) => (projectId && entryOf(checked, projectId)) ?? 0);
  const known = useAsk("review.known", params, { version: `${versions.design} ${runs}`, delayMs: SETTLE_MS });
  const news = useMemo(
    () => (known.answer && !known.loading ? { runs: known.answer, of: versions.design } : null),
    [known.answer, known.loading, versions.design],
  );
  const { checks, live } = useMemo(() => (news ? withKnown(kept, news.runs, news.of) : kept), [kept, news]);
  useOnChange(news, () => news && setKept((state) => withKnown(state, news.runs, news.of)));

  // A change counts until the hub is found to know the new design's checks. After a reconnection there may be none, and
  // until it has told the project's design, nobody has asked for its checks yet.
  const isReading = design === null || known.loading;
  const hellos = useSnapshot((snapshot) => snapshot.hellos);
  const isOld = [checks.erc, checks.drc].some((run) => run && run.of !== versions.design);
  const [last, setLast] = useKeyedState(projectId, { changed: false, hellos: -1 });
  const changed = isReading && last.hellos !== hellos ? last.changed : isOld;
  if (!isReading && (last.changed !== isOld || last.hellos !== hellos)) setLast({ changed: isOld, hellos });

  // Reading the rules of a design costs an ERC and a DRC, unless both are known.
  const current =
    (design?.sch === null || checks.erc?.of === versions.design) &&
    (design?.pcb === null || checks.drc?.of === versions.design);
  // Another design of the folder may come first some day: then nothing that was found of this one is shown for it.
  const subject = `${projectId} ${design?.pro}`;
  const session = `${subject} ${hellos}`;
  const readAt = useLastWhile(current || live, versions.layout, session);
  // Reading the rules measures the same lines, so the rail asks for no work of its own.
  const measuredAt = useLastWhile(current || live || stage === "review", versions.layout, session);
  // Until the rules are read, the stage shows what they last found, like a page that was open then.
  const before = useAsk("review.last", readAt === null && !known.loading && params, { version: runs });

  const plan = useAsk("layout.read", readAt === null ? null : params, { version: readAt, delayMs: SETTLE_MS });
  const answer = useLastAnswer(plan.answer ?? before.answer?.layout ?? null, subject);
  const layout: ReviewSources["layout"] = answer
    ? answer.status.checks
    : plan.loading || before.loading
      ? "loading"
      : null;

  const measured = useAsk("impedance.board", design?.pcb != null && measuredAt !== null && params, {
    version: `${design?.pcb}|${measuredAt}`,
    delayMs: SETTLE_MS,
  });
  const lines = useLastAnswer(measured.answer ?? before.answer?.impedance ?? null, `${subject} ${design?.pcb}`);
  const impedance: ReviewSources["impedance"] =
    measured.error === null ? (lines ?? (measured.loading ? "loading" : null)) : null;

  const numbers = useAsk("fab.wrongNumbers", design?.pcb != null && params, {
    version: `${versions.fab} ${versions.sheets} ${project?.ordered?.at}`,
    delayMs: SETTLE_MS,
  });
  const wrongNumbers: ReviewSources["wrongNumbers"] = numbers.answer ?? (numbers.loading ? "loading" : null);

  // An agent's RF check needs no setup, and then counts from the first of KiCad's checks on.
  const isAsked = Boolean(project?.sim) || stage === "review" || checks.erc !== null || checks.drc !== null;
  const simRuns = project?.sim?.runs;
  const ran = Object.values(simRuns ?? {}).map(({ at }) => at);
  // All that is told of an RF check or a thermal solve is that it runs no longer.
  const underWay = useRunsOf(projectId);
  const judged = useAsk("sim.judged", isAsked && params, {
    version: [versions.sim, versions.design, ran, underWay].join("|"),
    delayMs: SETTLE_MS,
  });
  const { answer: analyses, loading, error } = judged;
  const { answer: unchecked } = useAsk("sim.unchecked", isAsked && params, {
    version: versions.sim,
    delayMs: SETTLE_MS,
  });

  /** Whether the layout rules are known to find nothing there any more that could be waived. */
  const isSettled = (rule: string, target: string) => answer !== null && isClear(answer.status.checks, rule, target);

  const hits = useMemo(() => hitsOf(layout), [layout]);
  /** Whether the layout's waivers cover that fault of a controlled line. */
  const isWaived: IsWaived = (finding) => isLineWaived(finding, hits);

  const groups = useMemo(() => {
    const runs = Object.values(simRuns ?? {});
    const judging = { loading, error };
    const rerunning = [plan.loading && ("layout" as const), measured.loading && ("impedance" as const)];
    const found = {
      layout,
      decisions: answer?.layout.decisions,
      impedance,
      panel: panel.answer,
      wrongNumbers,
      runs,
      analyses,
      unchecked,
      judging,
      rerunning: rerunning.filter((id) => id !== false),
    };
    return reviewGroups({ checks, ...(design && { design }), index, ...found });
  }, [
    checks,
    design,
    index,
    layout,
    answer,
    impedance,
    panel.answer,
    wrongNumbers,
    simRuns,
    analyses,
    unchecked,
    loading,
    error,
    plan.loading,
    measured.loading,
  ]);

  // Each source answers in its own time, and after a reconnection some are asked only once the design's checks are
  // known: the sum of old and new answers was never true, nor is that of the first few.
  const isTold = answer !== null || plan.error !== null || readAt === null;
  const isMeasured = design?.pcb === null || lines !== null || measured.error !== null || measuredAt === null;
  const isAsking = [known, before, plan, measured, panel, numbers, judged].some(({ loading }) => loading);
  const isWhole = isTold && isMeasured && !isReading && !isAsking && !groups.some(isUnchecked);
  const { design: version } = versions;
  const whole = useMemo(() => ({ groups, version, hellos }), [groups, version, hellos]);
  const [settled, setSettled] = useKeyedState<typeof whole | null>(projectId, null);
  if (isWhole && settled !== whole) setSettled(whole);
  const counted = isWhole ? whole : settled;

  const [found, setFound] = useState({ groups, version: 0 });
  if (found.groups !== groups) setFound({ groups, version: found.version + 1 });

  return {
    checks,
    groups,
    wrongNumbers,
    settled: counted && {
      groups: counted.groups,
      /** Some of it was found before the design changed, whatever is known of the rest by now. */
      isOld: changed || (counted.version !== version && counted.hellos === hellos),
    },
    analyses,
    isSettled,
    isWaived,
    asking: known.loading,
    /** For the questions whose answers tell of the findings, too. */
    version: found.version,
  };
}

/** After a reconnection the last answer stays until the design is known to be the same, and the question put again. */
function useLastAnswer<Answer>(answer: Answer | null, key: string | null): Answer | null {
  const [last, setLast] = useKeyedState(key, answer);
  if (answer && answer !== last) setLast(answer);
  return answer ?? last;
}

/** The version as it was when `follows` last held; null until then. */
function useLastWhile(follows: boolean, version: string, key: string): string | null {
  const [last, setLast] = useKeyedState<string | null>(key, null);
  if (follows && last !== version) setLast(version);
  return follows ? version : last;
}

function isClear(checks: LayoutStatus["checks"], rule: string, target: string): boolean {
  const check = Object.values(checks).find(({ rules }) => rules.includes(rule));
  if (!check || check.skipped.some((one) => one.rule === rule)) return false;
  return !check.hits.some((hit) => hit.rule === rule && hit.target === target && hit.waived === null);
}
