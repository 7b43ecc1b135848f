// A run's folder in the cache: "vectors.bin" with the values of its x axis and of its probes, and "index.json", which
// says where they lie. The index is written last, so a folder without it holds no run.

import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { AnalysisKind } from "@gavrovesk/protocol/sim/document";
import { giveWay } from "../../giveway.js";
import { type BenchProbe, GROUND_VECTOR, probeKey } from "../bench/probes.js";
import { type Supply, supplyVolts } from "../bench/supply.js";
import { type EngineReply, type EngineVector, vectorFinder } from "../engine/run.js";

export const INDEX_FILE = "index.json";
export const VECTORS_FILE = "vectors.bin";

/** Offsets and lengths count values. */
export interface RunIndex {
  x: { name: string; unit: string; length: number; offset: number; log: boolean } | null;
  series: RunSeries[];
  version: string | null;
  output: string[];
  ok: boolean;
  error: string | null;
  /** What ngspice could not read in the circuit. */
  unread?: string | undefined;
  /** A transient had no operating point to start from. */
  unfound?: boolean | undefined;
  ms: number;
  /** Vectors that ngspice did not have, and the probes that needed them. */
  missing: string[];
  /** What `supplyVolts` told of those that were asked for. */
  supplies?: (number | null)[];
  /** The probes at which an AC analysis gave no number. */
  unsolved?: string[];
  /** Not stored. */
  cached?: true;
}

export interface RunSeries {
  probe: string;
  unit: string;
  complex: boolean;
  length: number;
  offset: number;
  imag: number | null;
  /** Nothing drives its net, so its values are none. */
  undriven?: true;
  /** One before it is the same, by another of its net's names: V(OUT) for V(/OUT). */
  again?: true;
}

/** What is to be kept of a run. */
export interface Wanted {
  probes: readonly BenchProbe[];
  analysis: AnalysisKind;
  /** What people call the deck's nodes: "V(/OUT)" for "n_out". */
  names: ReadonlyMap<string, string>;
  /** Of a noise analysis whose input is a current source: what its input noise is in. */
  input?: "V" | "A" | undefined;
  supplies?: readonly Supply[];
  /** The deck's nodes that nothing drives. */
  undriven?: readonly string[];
}

/** A series' values are `plus` less `minus`; what is absent is the ground. */
interface Difference {
  probe: string;
  unit: string;
  plus?: EngineVector | undefined;
  minus?: EngineVector | undefined;
  undriven?: true;
  again?: true;
}

const OUTPUT_LINES = 200;
/** Values worked out between two turns of the event loop. */
const PIECE = 1 << 18;

/** A failed run is answered and not written. */
export async function keep(folder: string, reply: EngineReply, wanted: Wanted): Promise<RunIndex> {
  const { version, ok, error, unread, unfound, ms, scale } = reply;
  const output = reply.output.slice(-OUTPUT_LINES);
  const index: RunIndex = {
    x: null,
    series: [],
    version,
    output,
    ok,
    error,
    unread,
    unfound,
    ms,
    missing: [...reply.missing],
  };
  if (!ok) return index;

  const find = vectorFinder(reply);
  if (wanted.supplies) index.supplies = await supplyVolts(wanted.supplies, (name) => find(name)?.re);
  const length = scale?.re.length ?? 1;
  const log = wanted.analysis === "ac" || wanted.analysis === "noise";
  index.x = scale && { name: scale.name, unit: scaleUnit(scale.name), length, offset: 0, log };
  const columns: Column[] = scale ? [[scale.re, null]] : [];
  const floating = await floatingIn(reply, wanted.analysis);
  for (const { probe, unit, plus, minus, ...about } of seriesOf(reply, wanted, length, index.missing, floating)) {
    if (wanted.analysis === "ac" && [plus, minus].some((vector) => Number.isNaN(vector?.re[0])))
      index.unsolved = [...(index.unsolved ?? []), probe];
    const complex = Boolean(plus?.im ?? minus?.im) || wanted.analysis === "ac";
    const offset = columns.length * length;
    columns.push([plus?.re, minus?.re]);
    if (complex) columns.push([plus?.im, minus?.im]);
    index.series.push({ probe, unit, complex, length, offset, imag: complex ? offset + length : null, ...about });
  }
  try {
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, VECTORS_FILE), pieces(columns, length));
    await writeFile(join(folder, INDEX_FILE), JSON.stringify(index));
  } catch (failure) {
    await rm(folder, { recursive: true, force: true }).catch(() => {});
    throw failure;
  }
  return index;
}

type Column = [plus: Float64Array | null | undefined, minus: Float64Array | null | undefined];

function* pieces(columns: readonly Column[], length: number): Generator<Uint8Array> {
  for (const [plus, minus] of columns)
    for (let start = 0; start < length; start += PIECE) {
      const piece = new Float64Array(Math.min(PIECE, length - start));
      if (plus) piece.set(plus.subarray(start, start + piece.length));
      if (minus) for (let i = 0; i < piece.length; i++) piece[i]! -= minus[start + i]!;
      yield new Uint8Array(piece.buffer);
    }
}

/**
 * In volts: where a load draws from a net that nothing supplies, ngspice goes on to what its least conductance gives.
 */
const FLOATING = 5e5;

/** The vectors that would be such voltages. */
async function floatingIn({ vectors }: EngineReply, analysis: AnalysisKind): Promise<ReadonlySet<EngineVector>> {
  const found = new Set<EngineVector>();
  for (const vector of analysis === "ac" || analysis === "noise" ? [] : vectors) {
    if (vector.re.some((value) => Math.abs(value) >= FLOATING)) found.add(vector);
    await giveWay(); // a transient may have millions of points
  }
  return found;
}

function scaleUnit(name: string): string {
  if (name === "time") return "s";
  if (name === "frequency") return "Hz";
  return name.startsWith("i-") ? "A" : name.startsWith("temp") ? "°C" : "V";
}

function seriesOf(
  reply: EngineReply,
  { probes, analysis, names, input = "V", undriven = [] }: Wanted,
  length: number,
  missing: string[],
  floating: ReadonlySet<EngineVector>,
) {
  // Asked for what it did not save, ngspice may answer a device's last value alone.
  const vectors = reply.vectors.filter(({ re }) => re.length === length);
  const series: Difference[] = [];
  if (analysis === "noise") {
    for (const plus of vectors)
      if (plus.name === "onoise_spectrum") series.push({ probe: "onoise", unit: "V/√Hz", plus });
      else if (plus.name === "inoise_spectrum") series.push({ probe: "inoise", unit: `${input}/√Hz (input)`, plus });
    return series;
  }
  const find = vectorFinder({ vectors });
  const dead = new Set(undriven.map((node) => `v(${node})`));
  const toldOf = (unit: string, read: readonly string[], found: readonly (EngineVector | undefined)[]) => {
    const isFloating = unit === "V" && found.some((vector) => vector && floating.has(vector));
    return isFloating || read.some((name) => dead.has(name)) ? ({ undriven: true } as const) : {};
  };
  const known = new Set<string>();
  for (const { probe, unit, vectors: needed } of probes) {
    const again = known.has(needed.join()) && ({ again: true } as const);
    known.add(needed.join());
    const [plus, minus] = needed.map((name) => (name === GROUND_VECTOR ? undefined : find(name)));
    if (needed.some((name) => name !== GROUND_VECTOR && !find(name))) missing.push(probe);
    else series.push({ probe, unit, plus, minus, ...toldOf(unit, needed, [plus, minus]), ...again });
  }
  const keys = new Set(series.map(({ probe }) => probeKey(probe)));
  // A probe may call its net otherwise than the deck's names do: V(OUT) or V(/A/B) for V(/OUT) and V(/A{slash}B).
  const told = new Set(series.flatMap(({ plus, minus }) => (minus ? [] : plus)));
  for (const plus of analysis === "op" ? vectors : []) {
    const label = labelOf(plus.name.toLowerCase(), names);
    if (label === null || told.has(plus) || keys.has(probeKey(label))) continue;
    keys.add(probeKey(label));
    const unit = label.startsWith("I(") ? "A" : "V";
    series.push({ probe: label, unit, plus, ...toldOf(unit, [`v(${plus.name.toLowerCase()})`], [plus]) });
  }
  return series;
}

function labelOf(vector: string, names: Wanted["names"]): string | null {
  const [, branch, device] = /^(.+)#branch$|^@(\w+)\[(?:i|current)\]$/.exec(vector) ?? [];
  const element = branch ?? device;
  return names.get(vector) ?? (element === undefined ? null : `I(${element.toUpperCase()})`);
}
