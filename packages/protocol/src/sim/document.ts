// The project's simulation setups: circuit benches (SB-n), RF setups (RF-n) and thermal cases (TH-n). A bench keeps its
// numbers as the texts that were typed, and they are read only when it runs.

import type { ItemMeta } from "../wire/documents.js";

export interface SimDocument {
  rev: number;
  /** The number of each kind's next item. They never go down, so no id is given twice. */
  next: Record<SetupPrefix, number>;
  benches: Bench[];
  rf: RfSetup[];
  thermal: ThermalCase[];
}

export type SetupKind = "bench" | "rf" | "thermal";
export type SetupPrefix = "SB" | "RF" | "TH";
export type Setup = Bench | RfSetup | ThermalCase;

export const PREFIX = { bench: "SB", rf: "RF", thermal: "TH" } as const satisfies Record<SetupKind, SetupPrefix>;
export const SETUP_KINDS: readonly SetupKind[] = ["bench", "rf", "thermal"];

export const kindOf = (id: string): SetupKind | undefined =>
  /^..-\d{1,9}$/.test(id) ? SETUP_KINDS.find((kind) => id.startsWith(PREFIX[kind])) : undefined;

// Benches

export interface Bench extends BenchFields, ItemMeta {
  id: string;
}

export interface BenchFields {
  name: string;
  /** Both empty: the whole design. */
  scope: { sheets: string[]; parts: string[] };
  /** The net that is node 0. */
  ground: string;
  elements: BenchElement[];
  overrides: { ref: string; value: string }[];
  exclude: string[];
  analysis: BenchAnalysis;
  /** V(net), V(net,net) or I(part). */
  probes: string[];
  measures: BenchMeasure[];
  checks: BenchCheck[];
  /**
   * One run for each value of a part, of a bench element, or of "temp". A `trial` looks for a part's value: the design,
   * which has none of the others, is judged with the part's own alone.
   */
  sweep: { target: string; values: string[]; trial?: boolean } | null;
  options: BenchOptions;
  notes: string;
}

export const FREQUENCY_SWEEPS = ["dec", "oct", "lin"] as const;

/** `points` are per decade, per octave, or in all. */
export interface FrequencySweep {
  sweep: (typeof FREQUENCY_SWEEPS)[number];
  points: number;
  start: string;
  stop: string;
}

export type BenchAnalysis =
  | { kind: "op" }
  | { kind: "dc"; source: string; start: string; stop: string; step: string }
  | ({ kind: "ac" } & FrequencySweep)
  | { kind: "tran"; step: string; stop: string; start?: string; maxStep?: string; uic?: boolean }
  | ({ kind: "noise"; output: string; reference?: string; source: string } & FrequencySweep);

export type AnalysisKind = BenchAnalysis["kind"];

export const ELEMENT_KINDS = ["V", "I", "R", "C", "L"] as const;

/**
 * A source or a load between two of the design's nets, or nodes that only the bench has ("bench:coil"). Its
 * id is its name in the circuit.
 */
export interface BenchElement {
  id: string;
  kind: (typeof ELEMENT_KINDS)[number];
  pos: string;
  neg: string;
  value: string;
  note?: string;
}

export const AC_FNS = ["gain", "phase", "f3db", "peak", "pm"] as const;
export const MEASURE_FNS = [
  ...(["min", "max", "avg", "rms", "pp", "final", "at", "integral", "cross", "rise", "fall", "settle"] as const),
  ...AC_FNS,
] as const;

export type MeasureFn = (typeof MEASURE_FNS)[number];

export interface BenchMeasure {
  id: string;
  /** A probe. */
  of: string;
  fn: MeasureFn;
  from?: string;
  to?: string;
  at?: string;
  level?: string;
  edge?: "rise" | "fall" | "any";
  /** A percentage of the final value, or a value. */
  band?: string;
}

export type MeasureField = Exclude<keyof BenchMeasure, "id" | "of" | "fn">;

/** What a function reads of a measure. A value in any other field changes nothing. */
export function measureFields(fn: MeasureFn): readonly MeasureField[] {
  if (fn === "at" || fn === "gain" || fn === "phase") return ["at"];
  if (fn === "cross") return ["from", "to", "level", "edge"];
  return fn === "settle" ? ["from", "to", "band"] : ["from", "to"];
}

/** Names the fields that a measure gives and its function doesn't read: "at isn’t used: max takes from, to". */
export function unusedFields(measure: BenchMeasure): string | null {
  const fields = measureFields(measure.fn);
  const unused = MEASURE_FIELDS.filter((field) => measure[field] && !fields.includes(field));
  if (unused.length === 0) return null;
  return `${unused.join(", ")} ${unused.length > 1 ? "aren’t" : "isn’t"} used: ${measure.fn} takes ${fields.join(", ")}`;
}

const MEASURE_FIELDS: readonly MeasureField[] = ["from", "to", "at", "level", "edge", "band"];

export interface BenchCheck {
  id: string;
  measure: string;
  min?: string;
  max?: string;
  /** Of the Brief, such as "REQ-3". */
  requirement?: string;
  /** What that said when the check was set. */
  need?: string;
  note?: string;
}

export interface BenchOptions {
  temp?: string;
  /** Unless it is false, every node has 1 TΩ to ground. */
  rshunt?: boolean;
  reltol?: string;
  /** Seconds. */
  timeout?: number;
  saveAll?: boolean;
  /** Do-not-populate parts are simulated too. */
  dnp?: boolean;
}

// RF setups. Frequencies are hertz.

export interface RfSetup extends RfFields, ItemMeta {
  id: string;
}

export interface RfFields {
  name: string;
  kind: "feed" | "antenna";
  net: string | null;
  /** An antenna's reference. */
  footprint: string | null;
  /** Pads such as "U4.15"; an antenna's first is its feed pad. */
  ends: [string, string] | null;
  bands: RfBand[];
  /** Null: made from the bands. */
  sweep: RfSpan | null;
  /** Mm. */
  margin: number | null;
  tune?: RfTune | null;
  match?: RfMatch | null;
}

export interface RfSpan {
  start: number;
  stop: number;
}

export interface RfBand extends RfSpan {
  name?: string;
}

export interface RfTune {
  target: { kind: "band" } | { kind: "resonance"; f: number };
  /** Null: 0.5 % of the target. */
  tolerance: number | null;
}

export interface RfMatch {
  /** Null: 30 for inductors, 60 for capacitors. */
  q: { inductor: number | null; capacitor: number | null };
  /** Empty: the network is found on the board. */
  parts: string[];
}

// Thermal cases

export interface ThermalCase extends ThermalFields, ItemMeta {
  id: string;
}

export interface ThermalFields {
  name: string;
  /** °C. */
  ambient: number;
  air: "still" | "fan";
  power: PartPower[];
  /** It gives the power of the parts that `power` leaves out or lists at 0 W. */
  bench: string | null;
}

export interface PartPower {
  ref: string;
  watts: number;
  /** The junction-to-board resistance in K/W. */
  thetaJB: number | null;
  /** The part's value when this was typed. */
  part?: string;
}

// Changing them

type With<Fields, Needed extends keyof Fields> = Partial<Fields> & Pick<Fields, Needed>;

/** A patch's fields replace the item's whole. */
export type SimOp =
  | { op: "add"; bench: With<BenchFields, "name" | "analysis"> }
  | { op: "add"; rf: With<RfFields, "name" | "kind"> }
  | { op: "add"; thermal: With<ThermalFields, "name"> }
  | { op: "set"; id: string; patch: Partial<BenchFields> | Partial<RfFields> | Partial<ThermalFields> }
  | { op: "remove"; id: string };
