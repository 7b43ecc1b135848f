// One run of a bench, or one for each value of its sweep, from the deck to the summary.

import type { Bench } from "@gavrovesk/protocol/sim/document";
import type { Judged, SimRunSummary } from "@gavrovesk/protocol/wire/sim";
import { sha256 } from "../../files.js";
import type { RunIndex, Wanted } from "../cache/keep.js";
import { runId, shortHash } from "../cache.js";
import type { EngineOptions } from "../engine/run.js";
import type { RunHandle } from "../runs.js";
import { genericParts, strayNodes } from "../spice/circuit.js";
import { OUT_OF_SCOPE, type RenderedCircuit } from "./render.js";
import { prepare, type Rig, timeoutMsOf } from "./rig.js";

export type RunOptions = Omit<EngineOptions, "timeoutMs">;

interface Outcome extends Judged {
  /** Empty, and without an index, when the deck never reached the simulator. */
  run: string;
  index: RunIndex | null;
  rendered: RenderedCircuit;
}

const KICAD_LINES = 10;
const ENGINE_WARNINGS = 12;

/** `engine` names the simulator where the run itself does not. The summary's `ms` is left to the caller. */
export async function runBench(
  rig: Rig,
  bench: Bench,
  engine: string,
  options: RunOptions,
  progress: RunHandle,
): Promise<SimRunSummary> {
  const { sweep } = bench;
  const values = sweep?.values ?? [null];
  const outcomes: Outcome[] = [];
  for (const [k, value] of values.entries()) {
    progress.step("solve", values.length > 1 ? `${k + 1}/${values.length}` : undefined);
    outcomes.push(await runPoint(rig, bench, value, options));
  }
  const first = outcomes[0]!;
  const failed = outcomes.find(({ ok }) => !ok);
  if (!failed) progress.step("done");
  const summary = { ...blankSummary(bench, engine, Date.now()), ...described(rig, first, engine) };
  if (!sweep) {
    const { run, index, rendered: _rendered, ...judged } = first;
    return { ...summary, ...judged, id: run || shortHash(judged.error!), cached: index?.cached === true };
  }
  const points = outcomes.map(({ index: _index, rendered: _rendered, ...point }, k) => ({
    value: sweep.values[k]!,
    ...point,
  }));
  const id = shortHash(points.map(({ run }) => run).join(","));
  return { ...summary, id, ok: !failed, error: failed?.error ?? null, sweep: { target: sweep.target, points } };
}

/** Of a run that never came to a deck. */
export const failureSummary = (bench: Bench, engine: string, at: number, error: string): SimRunSummary => ({
  ...blankSummary(bench, engine, at),
  id: sha256(`${bench.id}:${error}`).slice(0, 16),
  error,
});

/** The summary as the event log keeps it. */
export const capped = (run: SimRunSummary): SimRunSummary => ({
  ...run,
  warnings: run.warnings.slice(0, 20),
  excluded: run.excluded.slice(0, 80),
  generic: run.generic.slice(0, 80),
});

export const engineWarnings = (output: readonly string[]): string[] =>
  output
    .filter((line) => /^stderr.*warning/i.test(line) && !/can't find the initialization file spinit/i.test(line))
    .map((line) => line.slice("stderr".length).trim())
    .slice(0, ENGINE_WARNINGS);

async function runPoint(rig: Rig, bench: Bench, value: string | null, options: RunOptions): Promise<Outcome> {
  const prepared = await prepare(rig, ...atPoint(bench, value));
  const { rendered, job } = prepared;
  const unmeasured = { rendered, ok: false, measures: [], checks: [] };
  if (!job) return { ...unmeasured, run: "", index: null, error: prepared.error };
  const names = new Map([...rendered.nodes].map(([net, node]) => [node, `V(${net})`]));
  const wanted: Wanted = { probes: rendered.probes, analysis: bench.analysis.kind, names };
  const run = runId(job, wanted);
  const index = await rig.cache.cachedOrRun(run, job, wanted, { ...options, timeoutMs: timeoutMsOf(bench) });
  if (!index.ok) return { ...unmeasured, run, index, error: missingModel(rig, rendered, index.error) ?? index.error };
  return { run, index, rendered, ok: true, error: null, ...(await rig.cache.measures(run, index, bench)) };
}

/** KiCad writes a part such as its stock LED with its value for a model, and ngspice's complaint names neither plainly. */
function missingModel({ circuit }: Rig, { excluded }: RenderedCircuit, error: string | null): string | null {
  const model = /can't find model '([^']+)'/.exec(error ?? "")?.[1];
  const refs = circuit.parts
    .filter(
      ({ ref, tail }) => tail.some((word) => word.toLowerCase() === model) && !excluded.some((one) => one.ref === ref),
    )
    .map(({ ref }) => ref);
  if (refs.length === 0) return null;
  const them = refs.length > 1 ? "them" : "it";
  return `${refs.join(", ")}: model ${model} is not in the included models. Give ${them} a model, or exclude ${them} from the bench.`;
}

/** A swept element of the bench gets the value here; a part or the temperature gets it in the deck. */
function atPoint(bench: Bench, value: string | null): [Bench, Parameters<typeof prepare>[2]] {
  if (!bench.sweep || value === null) return [bench, {}];
  const { target } = bench.sweep;
  const swept = bench.elements.find(({ id }) => id.toLowerCase() === target.toLowerCase());
  if (!swept) return [bench, { vary: { target, value } }];
  return [{ ...bench, elements: bench.elements.map((one) => (one === swept ? { ...one, value } : one)) }, {}];
}

const blankSummary = (bench: Bench, engine: string, at: number): SimRunSummary => ({
  id: "",
  benchId: bench.id,
  benchRev: bench.rev,
  at,
  ms: 0,
  engine,
  analysis: bench.analysis.kind,
  x: null,
  vectors: [],
  warnings: [],
  excluded: [],
  outside: 0,
  generic: [],
  cached: false,
  ok: false,
  error: null,
  measures: [],
  checks: [],
  sweep: null,
});

/** What the first point says of the whole run. */
function described({ circuit, errors, schematicSha }: Rig, { rendered, index }: Outcome, engine: string) {
  const { excluded, readAs } = rendered;
  const inScope = excluded.filter(({ why }) => why !== OUT_OF_SCOPE);
  const left = new Set(excluded.map(({ ref }) => ref));
  const warnings = [
    ...rendered.warnings,
    ...strayNodes(circuit)
      .filter((node) => rendered.nodes.has(node))
      .map((node) => `KiCad’s node ${node} matches no single net: the bench’s ground, elements and probes miss it`),
    ...readAs.map(({ ref, from, to }) => `${ref}: “${from}” read as ${to}`),
    ...errors.slice(0, KICAD_LINES),
    ...engineWarnings(index?.output ?? []),
  ];
  return {
    schematicSha,
    engine: index?.version ?? engine,
    x: index?.x ? { name: index.x.name, unit: index.x.unit, complex: false, length: index.x.length } : null,
    vectors: (index?.series ?? []).map(({ probe, unit, complex, length }) => ({ name: probe, unit, complex, length })),
    warnings: [...new Set(warnings)],
    excluded: inScope,
    outside: excluded.length - inScope.length,
    generic: genericParts(circuit).filter((ref) => !left.has(ref)),
  };
}
