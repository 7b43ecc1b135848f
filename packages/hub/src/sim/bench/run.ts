// One run of a bench, or one for each value of its sweep, from the deck to the summary.

import { withPlainNets } from "@gavrovesk/protocol/kicad/nets";
import type { AnalysisKind, Bench } from "@gavrovesk/protocol/sim/document";
import { parseSpiceNumber } from "@gavrovesk/protocol/spice";
import type { Judged, SimRunSummary } from "@gavrovesk/protocol/wire/sim";
import { sha256 } from "../../files.js";
import type { RunIndex, Wanted } from "../cache/keep.js";
import { runId, shortHash } from "../cache.js";
import { GAVE_UP } from "../engine/job.js";
import { CANCELLED, type EngineOptions } from "../engine/run.js";
import { NO_START, settledFor } from "../engine/start.js";
import type { RunHandle } from "../runs.js";
import { modelsOf, setupSha } from "../sources.js";
import { genericParts, strayNodes } from "../spice/circuit.js";
import type { Inlined } from "../spice/includes.js";
import { coarseSteps, explained, unsolved } from "./lacks.js";
import { proven } from "./proof.js";
import {
  type BenchCircuit,
  exclusions,
  isInDeck,
  NEEDS_NONE,
  noiseSource,
  OUT_OF_SCOPE,
  probesOf,
  resolve,
} from "./resolve.js";
import { prepare, type Rig, timeoutMsOf } from "./rig.js";
import { suppliesOf, unpowered } from "./supply.js";
import { undriven } from "./undriven.js";
import { isReason } from "./values.js";

export type RunOptions = Omit<EngineOptions, "timeoutMs">;

interface Outcome extends Judged {
  /** Empty, and without an index, when the deck never reached the simulator. */
  run: string;
  index: RunIndex | null;
  circuit: BenchCircuit;
  models?: Inlined["files"];
  doubts: string[];
  notes: string[];
}

const KICAD_LINES = 10;
/** What a bench needs of the models is said of its parts. */
const OF_MODELS = /simulation model|does not exist|:\d+:\d+: /i;
const ENGINE_WARNINGS = 12;
const WARNING_LENGTH = 300;

/** `engine` names the simulator where the run itself does not. The summary's `ms` is left to the caller. */
export async function runBench(
  rig: Rig,
  bench: Bench,
  engine: string,
  options: RunOptions,
  progress: RunHandle,
): Promise<SimRunSummary> {
  const { sweep } = bench;
  const own = sweep?.trial ? ownValue(rig, bench, sweep) : undefined;
  const values = own ? own.values : (sweep?.values ?? [null]);
  const outcomes: Outcome[] = [];
  for (const [k, value] of values.entries()) {
    progress.step("solve", values.length > 1 ? `${k + 1}/${values.length}` : undefined);
    outcomes.push(await runPoint(rig, bench, k === own?.at ? null : value, options));
  }
  const first = outcomes[0]!;
  const failed = outcomes.find(({ ok }) => !ok);
  if (!failed) progress.step("done");
  const reads = await benchReads(rig, bench);
  const summary = { ...blankSummary(bench, engine, Date.now()), ...described(rig, outcomes, engine, own), reads };
  if (!sweep) {
    const { run, index, ...judged } = first;
    return { ...summary, ...judgedOf(judged), id: run || shortHash(judged.error!), cached: index?.cached === true };
  }
  const points = outcomes.map((point, k) => ({ value: values[k]!, run: point.run, ...judgedOf(point) }));
  const id = shortHash(points.map(({ run }) => run).join(","));
  return {
    ...summary,
    id,
    ok: !failed,
    error: failed?.error ?? null,
    sweep: { target: sweep.target, points, ...(own && { own: own.at }) },
  };
}

interface OwnValue {
  /** A trial's, and the part's own, if it is not among them. */
  values: string[];
  /** The place of the part's own. */
  at: number;
}

/**
 * Undefined where a sweep tries nothing: the design has to stand all values of a source, of a load, of the temperature,
 * or of a thermistor, also where the person has put one of these in place of the part that was swept. A part that can't
 * be swept has its own value too, so that a slip in its name is no failure of the design.
 */
function ownValue(rig: Rig, bench: Bench, { target, values }: NonNullable<Bench["sweep"]>): OwnValue | undefined {
  if (target === "temp" || bench.elements.some(({ id }) => id.toLowerCase() === target.toLowerCase())) return undefined;
  const part = resolve(rig, bench, {}).elements.find(({ own, ref }) => !own && ref === target);
  if (part && (/^[VI]$/.test(part.letter) || (part.readAs && !part.bead))) return undefined;
  const given = bench.overrides.find(({ ref }) => ref === target)?.value;
  const shown = given ?? rig.netlist.parts.find(({ ref }) => ref === target)?.value ?? "";
  const tail = part?.out === null && /^[RCL]$/.test(part.letter) ? part.tail : [];
  const amount = isReason(tail) ? null : parseSpiceNumber(tail[0] ?? "");
  const isOwn = (value: string) => amount !== null && Math.abs(parseSpiceNumber(value)! - amount) <= 1e-9 * amount;
  const at = values.findIndex(isOwn);
  return at < 0 ? { values: [...values, shown], at: values.length } : { values, at };
}

/**
 * A hash of all that a bench takes from the design: a run holds as long as it is the same, whatever else has changed.
 * What the judgement reads of the design beside the deck, it tells itself: by a run whose checks all pass, and by those
 * that it would not let fail.
 */
export async function benchReads(rig: Rig, bench: Bench): Promise<string> {
  const { circuit, doubts, notes, ...made } = await prepare(rig, bench, {});
  const run = made.job ? runId(made.job, wantedOf(rig, circuit)) : made.error;
  const judgedAs = (pass: boolean) => {
    const checks = bench.checks.map(({ id, measure }) => ({ id, measure, pass, text: "" }));
    return proven(circuit, rig.netlist, genericParts(rig.circuit), { measures: bench.measures, checks });
  };
  const unfailed = judgedAs(false).checks.flatMap(({ id, pass }) => (pass === null ? id : []));
  const left = leftOutOf(circuit).filter(({ why }) => why !== NEEDS_NONE);
  return shortHash(JSON.stringify([run, doubts, notes, left, suppliesOf(circuit), judgedAs(true), ...unfailed]));
}

/** The parts that would be in the bench's scope. */
const leftOutOf = (circuit: BenchCircuit) => exclusions(circuit).filter(({ why }) => why !== OUT_OF_SCOPE);

/** Of a run that never came to a deck. */
export const failureSummary = (
  bench: Bench,
  engine: string,
  at: number,
  error: string,
  schematic: string | null,
): SimRunSummary => ({
  ...blankSummary(bench, engine, at),
  ...(schematic && { schematicSha: schematic }),
  id: sha256(`${bench.id}:${error}`).slice(0, 16),
  error,
});

/** The summary as the event log keeps it. */
export const capped = (run: SimRunSummary): SimRunSummary => ({
  ...run,
  warnings: run.warnings.slice(0, 20),
  ...(run.doubts && { doubts: run.doubts.slice(0, 20) }),
  excluded: run.excluded.slice(0, 80),
  generic: run.generic.slice(0, 80),
});

export function engineWarnings(output: readonly string[]): string[] {
  const warnings: string[] = [];
  // It has other ways to the operating point.
  const isFound = !output.some((line) => GAVE_UP.test(line));
  for (const line of output) {
    const text = /^stderr\s+(.+)/.exec(line)?.[1] ?? "";
    if (/can't find the initialization file spinit/i.test(text)) continue;
    if (isFound && /(?:gmin|source) stepping failed/i.test(text)) continue;
    if (/warning/i.test(text)) warnings.push(text.replace(/^warning: */i, ""));
    // "Model issue on line 56 :", and what it is on the lines after
    else if (text && warnings.at(-1)?.startsWith("Model issue")) warnings.push(`${warnings.pop()} ${text}`);
  }
  return warnings.slice(0, ENGINE_WARNINGS).map((text) => text.slice(0, WARNING_LENGTH));
}

const judgedOf = ({ ok, error, measures, checks }: Judged): Judged => ({
  ok,
  error: error && withPlainNets(error),
  measures: measures.map((measure) => ({
    ...measure,
    text: withPlainNets(measure.text),
    ...(measure.error && { error: withPlainNets(measure.error) }),
  })),
  checks: checks.map((check) => ({ ...check, text: withPlainNets(check.text) })),
});

async function runPoint(rig: Rig, bench: Bench, value: string | null, options: RunOptions): Promise<Outcome> {
  const solved = await solve(rig, bench, value, options);
  const { run, index, doubts } = solved;
  if (!index?.ok) return solved;
  const { measures, checks } = await rig.cache.measures(run, index, withProbes(bench));
  const judged = proven(solved.circuit, rig.netlist, genericParts(rig.circuit), { measures, checks });
  const off = await withoutPower(rig, bench, value, options, solved);
  const done = { ...solved, measures, checks: judged.checks, doubts: [...doubts, ...judged.doubts, ...off] };
  return index.unfound ? withoutStart(rig, bench, value, options, done) : done;
}

/** By how much of itself a figure may differ from another start's, and by how many volts or amperes. */
const SAME = { share: 0.01, least: 1e-6 };

/**
 * Of a transient that had no operating point to start from. What it measures is true where its start no longer matters:
 * where a run gives the same that starts once the circuit has been left alone for as long as the bench lasts.
 */
async function withoutStart(
  rig: Rig,
  bench: Bench,
  value: string | null,
  options: RunOptions,
  done: Outcome,
): Promise<Outcome> {
  const doubts = [NO_START, ...done.doubts];
  if (bench.analysis.kind !== "tran" || done.checks.length === 0) return { ...done, doubts };
  const [step, stop] = [bench.analysis.step, bench.analysis.stop].map(parseSpiceNumber);
  const { run, index } = await solve(rig, bench, value, options, settledFor(step!, stop!));
  if (index?.error === CANCELLED) return { ...done, ok: false, error: CANCELLED };
  const others = index?.ok ? (await rig.cache.measures(run, index, bench)).measures : [];
  const settled = done.measures.flatMap(({ id, value: one, unit }) => {
    const other = others.find((measure) => measure.id === id)?.value ?? null;
    if (one === null || other === null) return [];
    const least = unit === "V" || unit === "A" ? SAME.least : 0;
    return Math.abs(one - other) <= least + SAME.share * Math.abs(one) ? id : [];
  });
  // Without the other run nobody knows.
  const depends = index?.ok ? "depends" : "may depend";
  const checks = done.checks.map((check) =>
    check.pass === null || settled.includes(check.measure)
      ? check
      : { ...check, pass: null, text: `${check.text}, not judged: it ${depends} on how the run starts` },
  );
  return { ...done, checks, doubts };
}

/** A swept operating point has neither a plot nor one list of values: its probes are told as its measures are. */
function withProbes(bench: Bench): Bench {
  const { analysis, sweep, probes, measures } = bench;
  if (analysis.kind !== "op" || !sweep) return bench;
  const others = probes.filter((probe) => !measures.some(({ of, fn }) => of === probe && fn === "final"));
  const told = others.map((of) => ({ id: withPlainNets(of), of, fn: "final" as const }));
  return { ...bench, measures: [...measures, ...told] };
}

async function solve(
  rig: Rig,
  bench: Bench,
  value: string | null,
  options: RunOptions,
  settle?: string,
): Promise<Outcome> {
  const vary = bench.sweep && value !== null ? { target: bench.sweep.target, value } : null;
  const { circuit, doubts, notes, ...prepared } = await prepare(rig, bench, { vary });
  const unmeasured = { circuit, doubts, notes, ok: false, measures: [], checks: [] };
  if (!prepared.job) return { ...unmeasured, run: "", index: null, models: prepared.models, error: prepared.error };
  const { models } = prepared;
  const job = { ...prepared.job, ...(settle && { settle }) };
  const wanted = wantedOf(rig, circuit);
  const run = runId(job, wanted);
  const index = await rig.cache.cachedOrRun(run, job, wanted, { ...options, timeoutMs: timeoutMsOf(bench) });
  if (!index.ok) return { ...unmeasured, run, index, models, error: explained(circuit, job, index) };
  return { ...unmeasured, doubts: [...doubts, ...unsolved(job, index)], run, index, models, ok: true, error: null };
}

function wantedOf({ netlist }: Rig, circuit: BenchCircuit): Wanted {
  const names = new Map([...circuit.nodes].map(([net, node]) => [node, `V(${net})`]));
  const input = noiseSource(circuit)?.letter === "I" ? "A" : undefined;
  const { kind } = circuit.bench.analysis;
  const supplies = ownVoltages(kind) ? suppliesOf(circuit) : [];
  const dead = undriven(circuit, netlist);
  return {
    probes: probesOf(circuit),
    analysis: kind,
    names,
    input,
    ...(supplies.length > 0 && { supplies }),
    ...(dead.length > 0 && { undriven: dead }),
  };
}

/** Those analyses that solve the voltages as they are. */
const ownVoltages = (kind: AnalysisKind): boolean => kind === "op" || kind === "tran";

/** A DC sweep's supply may be 0 V at one of its points, so it is not judged. */
async function withoutPower(
  rig: Rig,
  bench: Bench,
  value: string | null,
  options: RunOptions,
  solved: Outcome,
): Promise<string[]> {
  const { kind } = bench.analysis;
  const supplies = kind === "dc" ? [] : suppliesOf(solved.circuit);
  if (supplies.length === 0) return [];
  const still: Bench = { ...bench, analysis: { kind: "op" }, probes: [], measures: [], checks: [] };
  const { index } = ownVoltages(kind) ? solved : await solve(rig, still, value, options);
  return unpowered(supplies, index?.supplies ?? []);
}

const blankSummary = (bench: Bench, engine: string, at: number): SimRunSummary => ({
  id: "",
  benchId: bench.id,
  benchRev: bench.rev,
  benchSha: setupSha(bench),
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

/** The first point that ran tells of the whole run, but each value of a sweep may give a warning of its own. */
function described(
  { circuit, errors, schematicSha, places }: Rig,
  outcomes: readonly Outcome[],
  engine: string,
  own: OwnValue | undefined,
) {
  const { circuit: first, index, models } = outcomes.find(({ ok }) => ok) ?? outcomes[0]!;
  const said = engineWarnings((own ? outcomes[own.at]! : { index }).index?.output ?? []);
  const saidElse = outcomes.flatMap(({ circuit: { vary }, index: other }) =>
    engineWarnings(other?.output ?? []).flatMap((line) => (said.includes(line) ? [] : `With ${vary?.value}: ${line}`)),
  );
  const judged = own ? [outcomes[own.at]!] : outcomes;
  const used = own ? judged[0]!.circuit : first;
  const failed = new Set(judged.flatMap(({ checks }) => checks.flatMap(({ id, pass }) => (pass ? [] : id))));
  const passed = new Set(used.bench.checks.flatMap(({ id }) => (failed.has(id) ? [] : id)));
  const excluded = exclusions(used);
  const inScope = leftOutOf(used);
  const left = new Set(excluded.map(({ ref }) => ref));
  const doubts = [...new Set(judged.flatMap((point) => point.doubts))];
  const tried = outcomes.flatMap((point, k) =>
    point.doubts.flatMap((doubt) => (doubts.includes(doubt) ? [] : `With ${own!.values[k]}: ${doubt}`)),
  );
  const warnings = [
    ...doubts,
    ...tried,
    ...outcomes.flatMap(({ notes }) => notes),
    ...coarseSteps(used, passed),
    ...strayNodes(circuit)
      .filter((node) => used.nodes.has(node))
      .map((node) => `KiCad’s node ${node} matches no single net: the bench’s ground, elements and probes miss it`),
    ...used.elements
      .filter(isInDeck)
      .flatMap(({ ref, readAs }) => (readAs ? [`${ref}: “${readAs.from}” read as ${readAs.to}`] : [])),
    ...errors.filter((line) => !OF_MODELS.test(line)).slice(0, KICAD_LINES),
    ...[...said, ...saidElse].slice(0, ENGINE_WARNINGS),
  ];
  return {
    schematicSha,
    ...(models && { models: modelsOf(models, places) }),
    engine: index?.version ?? engine,
    x: index?.x ? { name: index.x.name, unit: index.x.unit, complex: false, length: index.x.length } : null,
    vectors: (index?.series ?? []).map(({ probe, unit, complex, length }) => ({ name: probe, unit, complex, length })),
    doubts: doubts.map((doubt) => withPlainNets(doubt)),
    warnings: [...new Set(warnings.map((warning) => withPlainNets(warning)))],
    excluded: inScope,
    outside: excluded.length - inScope.length,
    generic: genericParts(circuit).filter((ref) => !left.has(ref)),
  };
}
