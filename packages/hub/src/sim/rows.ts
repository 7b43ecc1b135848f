// Benches and thermal cases as rows of the Simulate stage: what each is, and its latest outcome in a word.

import type { Bench, ThermalCase } from "@gavrovesk/protocol/sim/document";
import { formatSi, parseSpiceNumber } from "@gavrovesk/protocol/spice";
import { joined } from "@gavrovesk/protocol/text";
import { thermalTone } from "@gavrovesk/protocol/thermal";
import type { RunProgress } from "@gavrovesk/protocol/wire/runs";
import type { SetupOutcome, SimRunSummary, SimSetupRow } from "@gavrovesk/protocol/wire/sim";
import { thermalStale } from "../thermal/result.js";
import type { ThermalResults } from "../thermal/service.js";

/** A run under way goes before any outcome. */
export const runningSince = (at: number): SetupOutcome => ({ at, status: "running", verdict: null });

/** `schematicSha` is the schematic's hash now, where that is known. */
export function benchRow(
  bench: Bench,
  run: SimRunSummary | undefined,
  live: RunProgress | null,
  schematicSha: string | null,
): SimSetupRow {
  const last = live ? runningSince(live.since) : run ? benchOutcome(bench, run, schematicSha) : null;
  return { id: bench.id, kind: "circuit", name: bench.name, subtitle: analysisWords(bench), last };
}

export function thermalRow(
  setup: ThermalCase,
  live: RunProgress | null,
  thermal: ThermalResults | null,
  benches: readonly Bench[],
): SimSetupRow {
  const { id, name, ambient, air, power, bench } = setup;
  const watts = Math.round(power.reduce((sum, part) => sum + part.watts, 0) * 1000) / 1000;
  const subtitle = joined(
    [`${ambient} °C`, air === "fan" ? "Fan" : "Still air", power.length > 0 && `${watts} W`, bench],
    " · ",
  );
  const row = (last: SetupOutcome | null): SimSetupRow => ({ id, kind: "thermal", name, subtitle, last });
  const result = thermal?.results.get(id);
  if (live) return row(runningSince(live.since));
  if (!thermal || !result) return row(null);
  const stale = thermalStale(setup, result, thermal.boardSha, benches, thermal.schematicSha);
  return row({
    at: result.at,
    status: stale ? "stale" : thermalTone(result),
    verdict: `Max ${Math.round(result.max.t)} °C`,
  });
}

export const benchStale = (bench: Pick<Bench, "rev">, run: SimRunSummary, schematicSha: string | null): boolean =>
  bench.rev !== run.benchRev || Boolean(schematicSha && run.schematicSha && schematicSha !== run.schematicSha);

/** Over all points of a sweep. */
export function checkCounts(run: SimRunSummary) {
  const checks = (run.sweep?.points ?? [run]).flatMap((point) => point.checks);
  const count = (pass: boolean | null) => checks.filter((check) => check.pass === pass).length;
  return { total: checks.length, pass: count(true), fail: count(false), unmeasured: count(null) };
}

export function analysisWords({ analysis }: Pick<Bench, "analysis">): string {
  switch (analysis.kind) {
    case "op":
      return "Operating point";
    case "dc":
      return `DC sweep of ${analysis.source}, ${analysis.start} to ${analysis.stop}`;
    case "ac":
      return `AC, ${inUnit(analysis.start, "Hz")} to ${inUnit(analysis.stop, "Hz")}`;
    case "tran":
      return `Transient, ${inUnit(analysis.stop, "s")}`;
    case "noise":
      return `Noise at ${analysis.output}`;
  }
}

/** "85u" reads "85 µs"; what is no number stays as typed. */
function inUnit(typed: string, unit: string): string {
  const value = parseSpiceNumber(typed);
  return value === null ? `${typed} ${unit}` : formatSi(value, unit);
}

function benchOutcome(bench: Bench, run: SimRunSummary, schematicSha: string | null): SetupOutcome {
  if (!run.ok) return { at: run.at, status: "fail", verdict: "Failed" };
  const { total, pass, fail, unmeasured } = checkCounts(run);
  const judged = fail > 0 ? `${fail} of ${total} fail` : pass > 0 && `${pass} pass`;
  const verdict = joined([judged, unmeasured > 0 && `${unmeasured} not measured`], " · ") || "Ran";
  const status = total === 0 ? "none" : fail > 0 ? "fail" : unmeasured > 0 ? "warn" : "ok";
  return { at: run.at, status: benchStale(bench, run, schematicSha) ? "stale" : status, verdict };
}
