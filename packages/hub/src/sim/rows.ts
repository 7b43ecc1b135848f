// Benches and thermal cases as rows of the Simulate stage: what each is, and its latest outcome in a word.

import type { Bench, ThermalCase } from "@gavrovesk/protocol/sim/document";
import { failingWith, judgedPoints, runOutcome } from "@gavrovesk/protocol/sim/outcome";
import { inUnit } from "@gavrovesk/protocol/spice";
import { firstFew, joined } from "@gavrovesk/protocol/text";
import { thermalTone, thermalVerdict } from "@gavrovesk/protocol/thermal";
import type { RunProgress } from "@gavrovesk/protocol/wire/runs";
import type { JudgedAnalysis, Outlived, SetupOutcome, SimRunSummary, SimSetupRow } from "@gavrovesk/protocol/wire/sim";
import type { JudgedThermal } from "@gavrovesk/protocol/wire/thermal";
import { isAsIn, schematicDiffers } from "./sources.js";

/** A run under way goes before any outcome. */
export const runningSince = (at: number): SetupOutcome => ({ at, status: "running", verdict: null });

/**
 * The row's `last` is null when the bench has neither a finished run nor one under way.
 */
export function benchRow(bench: Bench, outcome: SetupOutcome | null, live: RunProgress | null): SimSetupRow {
  // While a run is live its start time stands in for `at` and the verdict is null, so the earlier
  // result and its `outlived` notes drop out of the row.
  const last = live ? runningSince(live.since) : outcome;
  return { id: bench.id, kind: "circuit", name: bench.name, subtitle: analysisWords(bench), last };
}

export function thermalRow(
  setup: ThermalCase,
  live: RunProgress | null,
  solved: JudgedThermal | undefined,
  outlived?: Outlived[],
): SimSetupRow {
  const { id, name, ambient, air, power, bench } = setup;
  // Rounds to whole milliwatts to hide floating-point residue: 0.1 + 0.2 gives 0.3, not
  // 0.30000000000000004. A total under half a milliwatt reads "0 W".
  const watts = Math.round(power.reduce((sum, part) => sum + part.watts, 0) * 1000) / 1000;
  // The bench gives its parts' power on top of what is typed.
  const heat = joined([power.length > 0 && `${watts} W`, bench], " + ");
  // With ambient 25, still air, 1.5 W typed and bench `b1`, this reads "25 °C · Still air · 1.5 W
  // + b1".
  const subtitle = joined([`${ambient} °C`, air === "fan" ? "Fan" : "Still air", heat], " · ");
  const row = (last: SetupOutcome | null): SimSetupRow => ({ id, kind: "thermal", name, subtitle, last });
  if (live) return row(runningSince(live.since));
  // Without a solve there is no outcome to qualify, so `outlived` is left unused.
  return row(solved ? thermalOutcome(solved, outlived) : null);
}

function thermalOutcome({ result, stale }: JudgedThermal, outlived?: Outlived[]): SetupOutcome {
  const verdict = thermalVerdict(result, (t) => `${Math.round(t)} °C`);
  // Staleness hides the tone: a stale solve that failed has status "stale" here, though its
  // verdict still tells what it came to.
  const outcome = { at: result.at, status: stale ? ("stale" as const) : thermalTone(result), verdict };
  return withOutlived(outcome, "part", outlived);
}

/** No result is good that rests on what was given for something else. */
export function withOutlived(outcome: SetupOutcome, what: "need" | "part", outlived: Outlived[] = []): SetupOutcome {
  if (outlived.length === 0) return outcome;
  const { status, verdict } = outcome;
  const ids = outlived.map(({ id }) => id);
  // Only a good status is lowered to "warn"; "fail", "stale" and the others stay, so that a worse
  // one is not softened. In either case the verdict gains the ids, as in "U1, U2: part changed".
  const isGood = status === "ok" || status === "none";
  return {
    ...outcome,
    status: isGood ? "warn" : status,
    verdict: joined([verdict, `${firstFew(ids, 3, ", ")}: ${what} changed`], " · "),
    outlived,
  };
}

/**
 * `failed` tells what the run itself came to, since `runOutcome` gets no change here; what has
 * changed since shows only in `last`.
 */
export function judgedBench({ id, name }: Bench, run: SimRunSummary, last: SetupOutcome): JudgedAnalysis {
  const failedWith = failingWith(run);
  const failed = runOutcome(run).status === "fail";
  const checks = judgedPoints(run).flatMap((point) => point.checks);
  // Doubts count only where a check rests on them: a run with doubts but no checks isn't
  // `doubted`, nor is a failed one.
  const doubted = !failed && Boolean(run.doubts?.length) && checks.length > 0;
  // One check with a null `pass`, at any judged point, is enough.
  const unjudged = !failed && checks.some(({ pass }) => pass === null);
  const judged = {
    ...(failedWith && { failedWith }),
    ...(doubted && { doubted }),
    ...(unjudged && { unjudged }),
  };
  return { kind: "bench", setupId: id, name, failed, ...judged, last };
}

/**
 * `failed` comes from the solve's own tone, not from `last.status`, so a failed solve stays failed
 * once it is stale.
 */
export const judgedThermal = (
  { id, name }: ThermalCase,
  solved: JudgedThermal,
  outlived?: Outlived[],
): JudgedAnalysis => ({
  kind: "thermal",
  setupId: id,
  name,
  failed: thermalTone(solved.result) === "fail",
  last: thermalOutcome(solved, outlived),
});

/** What is no longer as a run had it. `now` are the hashes of the schematic and of the run's models, where known. */
export function changedSince(
  bench: Bench,
  run: SimRunSummary,
  now: { schematic: string | null; models: string | null },
): SetupOutcome["changed"] {
  // Only the first difference found is named, so a changed bench hides a changed schematic, and
  // that hides changed models.
  if (!isAsIn(bench, run.benchRev, run.benchSha)) return "bench";
  if (schematicDiffers(now.schematic, run.schematicSha)) return "schematic";
  // Null also covers models that can't be compared: with either hash unknown, no change is
  // reported.
  return now.models && run.models && now.models !== run.models.sha ? "models" : null;
}

/**
 * There is no default case, so under strict null checks a new kind of analysis won't compile until
 * it has words here.
 */
export function analysisWords({ analysis }: Pick<Bench, "analysis">): string {
  switch (analysis.kind) {
    case "op":
      return "Operating point";
    case "dc":
      // The bounds stand as bare numbers, unlike the hertz and seconds below.
      return `DC sweep of ${analysis.source}, ${analysis.start} to ${analysis.stop}`;
    case "ac":
      return `AC, ${inUnit(analysis.start, "Hz")} to ${inUnit(analysis.stop, "Hz")}`;
    case "tran":
      return `Transient, ${inUnit(analysis.stop, "s")}`;
    case "noise":
      return `Noise at ${analysis.output}`;
  }
}
