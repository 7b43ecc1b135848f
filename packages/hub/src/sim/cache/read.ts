// What is worked out from a kept run's values: its measures, and its traces thinned for drawing. A run may hold 400 MB,
// so for a large one these are called in a thread.

import { join } from "node:path";
import { netSpelling } from "@gavrovesk/protocol/kicad/nets";
import type { Bench } from "@gavrovesk/protocol/sim/document";
import type { Judged, MeasureResult, RunVectors } from "@gavrovesk/protocol/wire/sim";
import { probeKey, readProbe } from "../bench/probes.js";
import { readDoubles } from "../doubles.js";
import { check, measure, otherWay } from "../measures.js";
import { countWhile } from "../traces.js";
import { type RunIndex, type RunSeries, VECTORS_FILE } from "./keep.js";

/** More values than this are gone through in a thread. */
export const MANY_VALUES = 200_000;

export interface KeptRun {
  id: string;
  folder: string;
  index: RunIndex;
}

/** Every value of a run. */
export interface RunSamples {
  run: string;
  x: { name: string; unit: string; log: boolean; values: Float64Array };
  series: (Pick<RunSeries, "unit" | "complex" | "undriven" | "again"> & {
    name: string;
    values: Float64Array;
    imag: Float64Array | null;
  })[];
  /** Probes that were asked for and that the run has not. */
  missing: string[];
}

/** Of the named probes, or of all when none is named. */
export async function samplesOf({ id, folder, index }: KeptRun, probes: readonly string[] = []): Promise<RunSamples> {
  const read = (offset: number, length: number) => readDoubles(join(folder, VECTORS_FILE), offset, length);
  const keyOf = netKeys(index.series.map(({ probe }) => probe));
  const keys = new Map(probes.map((probe) => [keyOf(probe), probe]));
  const found = new Set<string>();
  const series: RunSamples["series"] = [];
  for (const { probe, offset, length, imag, ...about } of index.series) {
    if (keys.size > 0 && !keys.has(keyOf(probe))) continue;
    found.add(keyOf(probe));
    const values = await read(offset, length);
    series.push({ ...about, name: probe, values, imag: imag === null ? null : await read(imag, length) });
  }
  const { name = "point", unit = "", log = false } = index.x ?? {};
  const values = index.x ? await read(index.x.offset, index.x.length) : new Float64Array(1);
  const missing = [...keys].flatMap(([key, probe]) => (found.has(key) ? [] : probe));
  return { run: id, x: { name, unit, log, values }, series, missing };
}

/** `probeKey`, but alike for V(OUT) and V(/OUT) where the run kept one of them. */
function netKeys(kept: readonly string[]): (probe: string) => string {
  const netsOf = (probe: string) => {
    const { current, args } = readProbe(probe);
    return current ? [] : args;
  };
  const spelled = netSpelling(kept.flatMap(netsOf));
  return (probe) => {
    const nets = netsOf(probe);
    return probeKey(nets.length > 0 ? `V(${nets.map(spelled).join()})` : probe);
  };
}

export async function measureRun(
  run: KeptRun,
  bench: Pick<Bench, "analysis" | "measures" | "checks">,
): Promise<Pick<Judged, "measures" | "checks">> {
  const probes = bench.measures.map(({ of }) => of);
  const samples = probes.length > 0 ? await samplesOf(run, probes) : null;
  const back = new Map<string, number>();
  const measures = bench.measures.map((asked): MeasureResult => {
    const { id, of, fn } = asked;
    const { x, series } = samples!;
    // Two nets may differ in nothing but their case.
    const named = series.filter(({ name }) => probeKey(name) === probeKey(of));
    const kept = named.find(({ name }) => name.replace(/\s/g, "") === of.replace(/\s/g, "")) ?? named[0];
    const isNoise = bench.analysis.kind === "noise";
    const why = isNoise ? `a noise run keeps only onoise and inoise, not ${of}` : `${of} was not kept by the run`;
    const error = kept ? `nothing in this bench drives ${of}` : why;
    if (!kept || kept.undriven) return { id, of, fn, value: null, unit: "", text: error, error };
    const trace = { x: x.values, y: kept.values, im: kept.imag, unit: kept.unit, xUnit: x.unit };
    if (bench.checks.some((one) => one.measure === id)) back.set(id, otherWay(asked, trace, bench.analysis.kind));
    return measure(asked, trace, bench.analysis.kind);
  });
  return { measures, checks: bench.checks.map((asked) => check(asked, measures, back.get(asked.measure))) };
}

/** At most `limit` values of each probe: the lowest and the highest of each stretch of x, so no peak is lost. */
export async function drawRun(run: KeptRun, probes: readonly string[], limit: number): Promise<RunVectors> {
  const { x, series } = await samplesOf(run, probes);
  const buckets = x.values.length > limit ? bucketsOf(x, Math.floor(limit / 2)) : null;
  const at = (values: Float64Array, picks?: number[]) => picks?.map((i) => values[i]!) ?? Array.from(values);
  return {
    run: run.id,
    x: { ...x, values: at(x.values, buckets?.flat()) },
    series: series.map(({ values, imag, ...about }) => {
      const picks = buckets?.flatMap((bucket) => extremes(values, imag, bucket));
      return { ...about, values: at(values, picks), ...(imag && { imag: at(imag, picks) }) };
    }),
    decimated: buckets !== null,
  };
}

type Bucket = [first: number, last: number];

/** Of equal widths on the axis as it is drawn; the empty ones are left out. */
function bucketsOf({ values, log }: RunSamples["x"], count: number): Bucket[] {
  const place = log && values[0]! > 0 && values.at(-1)! > 0 ? Math.log10 : (value: number) => value;
  const [from, to] = [place(values[0]!), place(values.at(-1)!)];
  const buckets: Bucket[] = [];
  for (let b = 1, first = 0; b <= count; b++) {
    const bound = from + ((to - from) * b) / count;
    const end = b === count ? values.length : countWhile(values, (value) => place(value) <= bound);
    if (end > first) buckets.push([first, end - 1]);
    first = Math.max(first, end);
  }
  return buckets;
}

/** In the order in which they occur. */
function extremes(re: Float64Array, im: Float64Array | null, [first, last]: Bucket): number[] {
  const low = { at: first, size: Number.POSITIVE_INFINITY };
  const high = { at: first, size: Number.NEGATIVE_INFINITY };
  for (let i = first; i <= last; i++) {
    const size = im ? re[i]! * re[i]! + im[i]! * im[i]! : re[i]!;
    if (size < low.size) {
      low.at = i;
      low.size = size;
    }
    if (size > high.size) {
      high.at = i;
      high.size = size;
    }
  }
  return low.at < high.at ? [low.at, high.at] : [high.at, low.at];
}
