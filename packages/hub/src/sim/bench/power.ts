// What each part dissipates on a bench, for the thermal analysis: the bench runs once more with an ammeter at every pin
// of every part that turns power into heat.

import { sum } from "@gavrovesk/protocol/lists";
import { NO_MODEL } from "@gavrovesk/protocol/sim";
import type { Bench } from "@gavrovesk/protocol/sim/document";
import { benchPowerNote, deliveringPower, unsteady, unswept } from "@gavrovesk/protocol/thermal";
import { giveWay } from "../../giveway.js";
import { vectorFinder } from "../engine/run.js";
import { NO_START } from "../engine/start.js";
import { modelsOf, setupSha } from "../sources.js";
import { integral } from "../traces.js";
import { type BenchCircuit, type DeckElement, exclusions, LEFT_OUT, OUT_OF_SCOPE, resolve } from "./resolve.js";
import { prepare, type Rig, timeoutMsOf } from "./rig.js";
import { benchReads } from "./run.js";
import { suppliesOf, supplyVolts, unpowered } from "./supply.js";

export interface BenchPower {
  parts: { ref: string; watts: number }[];
  benchRev: number;
  benchSha: string;
  schematicSha: string;
  reads: string;
  models: ReturnType<typeof modelsOf>;
  /** Notes for the thermal result. */
  left: string[];
  /** Parts that the bench left out or that are outside its scope, so that nothing tells their power. */
  absent: string[];
}

const MIN_POWER = 0.001;
/** By how much of a run's power that of its second half may differ before its mean is called unsteady. */
const UNSTEADY = 0.1;
/** Sources deliver power; ideal capacitors and coils give back what they take. */
const NO_HEAT = "VIKCL";
const TRAN_NO_CURRENTS = "Transient bench: run it with currents saved";

/** At the operating point, or for a transient its mean. */
export async function benchPower(rig: Rig, bench: Bench, signal?: AbortSignal): Promise<BenchPower> {
  const { id } = bench;
  const transient = bench.analysis.kind === "tran";
  const bare: Bench = {
    ...bench,
    analysis: transient ? bench.analysis : { kind: "op" },
    probes: [],
    measures: [],
    options: { ...bench.options, saveAll: false },
  };
  const prepared = await prepare(rig, bare, { sense: ({ letter }) => !NO_HEAT.includes(letter) });
  if (!prepared.job) throw new Error(`${id}: ${prepared.error}`);
  const reply = await rig.cache.runUncached(prepared.job, { timeoutMs: timeoutMsOf(bench), signal });
  if (!reply.ok) throw new Error(`${id}’s operating point: ${reply.error}`);

  const find = vectorFinder(reply);
  const series = (name: string) => find(name)?.re;
  const powers: BenchPower["parts"] = [];
  const changes: number[] = [];
  for (const { ref, ammeters: pins } of prepared.circuit.elements.filter(({ ammeters }) => ammeters.length > 0)) {
    const mean = transient ? meanPower(reply.scale?.re, pins, series) : null;
    const watts = mean ? mean.watts : powerAt(1, pins, series)?.[0];
    if (watts === undefined || !Number.isFinite(watts))
      throw new Error(transient ? `${id}: ${TRAN_NO_CURRENTS}` : `${id}’s operating point kept no current for ${ref}`);
    powers.push({ ref, watts });
    changes.push(Math.abs((mean?.late ?? watts) - watts));
    await giveWay(); // a transient may have millions of points
  }
  const absent = exclusions(prepared.circuit).filter(({ why }) => why === NO_MODEL || why === LEFT_OUT);
  const outside = outsideScope(prepared.circuit, resolve(rig, { ...bare, scope: { sheets: [], parts: [] } }, {}));
  const heating = powers.filter(({ watts }) => watts >= MIN_POWER);
  const sources = powers.filter(({ watts }) => watts <= -MIN_POWER);
  const supplies = suppliesOf(prepared.circuit);
  const doubts = [
    ...(reply.unfound ? [NO_START] : []),
    ...prepared.doubts,
    ...unpowered(supplies, await supplyVolts(supplies, series)),
  ];
  const left = [
    benchPowerNote(id, transient),
    ...(bench.sweep && !bench.sweep.trial ? [unswept(id, bench.sweep.target)] : []),
    ...(sum(changes) > Math.max(MIN_POWER, UNSTEADY * sum(heating.map(({ watts }) => watts))) ? [unsteady(id)] : []),
    ...doubts.map((doubt) => `${id}: ${doubt}`),
    ...(sources.length > 0 ? [deliveringPower(refsOf(sources).join(", "))] : []),
  ];
  const models = modelsOf(prepared.models, rig.places);
  const reads = await benchReads(rig, bench);
  const of = { benchRev: bench.rev, benchSha: setupSha(bench), schematicSha: rig.schematicSha };
  return { parts: heating, ...of, reads, models, left, absent: refsOf([...absent, ...outside]) };
}

/** The parts beyond a bench's scope that may turn power into heat: `whole` is the same bench with all of the design. */
function outsideScope(circuit: BenchCircuit, whole: BenchCircuit): DeckElement[] {
  const refs = new Set(exclusions(circuit).flatMap(({ ref, why }) => (why === OUT_OF_SCOPE ? ref : [])));
  return whole.elements.filter(
    ({ ref, letter, out }) => refs.has(ref) && (out === NO_MODEL || (out === null && !NO_HEAT.includes(letter))),
  );
}

type Series = (name: string) => Float64Array | undefined;

/** Over the whole run and over its second half; not a number when that can't be told. */
function meanPower(time: Float64Array | undefined, pins: DeckElement["ammeters"], series: Series) {
  const power = time && powerAt(time.length, pins, series);
  if (!power) return { watts: Number.NaN, late: Number.NaN };
  const middle = (time[0]! + time.at(-1)!) / 2;
  const half = Math.max(0, time.findIndex((t) => t > middle) - 1);
  const meanFrom = (i: number) => integral({ x: time.subarray(i), y: power.subarray(i) }) / (time.at(-1)! - time[i]!);
  return { watts: meanFrom(0), late: meanFrom(half) };
}

/** At each of the first points; null when a vector is missing or short. */
function powerAt(points: number, pins: DeckElement["ammeters"], series: Series): Float64Array | null {
  const power = new Float64Array(points);
  for (const { node, source } of pins.filter(({ node }) => node !== "0")) {
    const [volts, amps] = [series(node), series(`${source}#branch`)];
    if (!volts || !amps || Math.min(volts.length, amps.length) < points) return null;
    for (let i = 0; i < points; i++) power[i]! += volts[i]! * amps[i]!;
  }
  return power;
}

const refsOf = (parts: readonly { ref: string }[]) => parts.map(({ ref }) => ref);
