// Circuit simulation, and the setups of all analyses.

import type { Requirement } from "../brief/document.js";
import type { BoardOverlay } from "../overlay.js";
import type { PlotSpec, PolarSpec, SmithSpec } from "../plot.js";
import type { AnalysisKind, MeasureFn, Setup, SimDocument, SimOp } from "../sim/document.js";
import type { DocConflict, Refusal, TurnUndone } from "./documents.js";
import type { AntennaResult, FeedResult, MatchResult, RfBlock, RfLatest, Served, TuneResult } from "./em.js";
import type { Empty } from "./empty.js";
import type { AntennaAnalysis, RunKind, RunProgress } from "./runs.js";
import type { ThermalResult } from "./thermal.js";

export interface SimStatus {
  found: boolean;
  /** Such as "ngspice-44.2". */
  version: string | null;
  lib: string | null;
  /** The kicad-cli in use. */
  kicad: string | null;
  /** When it is not found. */
  why?: string;
}

/** While the file is `invalid` or `missing`, `doc` is its last valid revision. */
export interface SimRead {
  doc: SimDocument;
  invalid: { error: string; line: number | null } | null;
  missing: boolean;
}

/** `changed` holds the removed items too. Only an agent's edit has `conflicts`. */
export type SimEditResult =
  | { ok: true; rev: number; added: string[]; changed: string[] }
  | { ok: false; error: Refusal; conflicts?: DocConflict<Setup>[] };

// The list of setups

export interface SimSetupRow {
  id: string;
  kind: RunKind;
  name: string;
  subtitle: string;
  last: SetupOutcome | null;
  /** Of an antenna setup. */
  tune?: AnalysisLine;
  match?: AnalysisLine;
}

export interface SetupOutcome {
  /** When it was made, or when the run under way began. */
  at: number;
  status: "ok" | "warn" | "fail" | "stale" | "none" | "running";
  verdict: string | null;
  /** Of a bench: what is no longer as the run had it. */
  changed?: "bench" | "schematic" | "models" | null;
  outlived?: Outlived[];
}

/** What was given in a setup for something that is another now, such as a part's watts. */
export interface Outlived {
  /** The check's, or the part's reference. */
  id: string;
  text: string;
}

/** What an analysis of the design came to last. */
export interface JudgedAnalysis {
  kind: "bench" | "feed" | "antenna" | "thermal";
  /** Null for an RF check that an agent asked for without a setup. */
  setupId: string | null;
  /** The setup's, else that of the net or the antenna. */
  name: string;
  /** Of an RF check: its net or antenna. */
  subject?: string;
  /** Also of an outcome that is stale since, but for an antenna's. */
  failed: boolean;
  /** Of a bench whose checks fail with some of its sweep's values: "R7 39k". */
  failedWith?: string;
  /** Of a bench: its checks passed on a result with doubts about it, such as a source that nothing hangs on. */
  doubted?: boolean;
  /** Of a bench none of whose checks fails: one of them could not be judged. */
  unjudged?: boolean;
  /** Of an antenna: the board has parts before it that the outcome leaves out, so it says nothing of the board. */
  uncounted?: boolean;
  last: SetupOutcome;
}

/** One that has not run yet. */
export interface UnrunAnalysis extends Pick<JudgedAnalysis, "kind" | "setupId" | "name" | "subject"> {
  /** No solver can ever run it: it is to be measured, or another check judges it. */
  unsolvable?: true;
}

/** A need of the Brief that no bench has a check for, and many that none could have: nothing here judges it. */
export type UncheckedNeed = Pick<Requirement, "id" | "text">;

export interface AnalysisLine {
  last: SetupOutcome | null;
  blocked: RfBlock;
}

// A bench's run

export interface SimRunSummary extends Judged {
  /** Names the values in the run cache, but for a sweep, whose points have their own. */
  id: string;
  benchId: string;
  benchRev: number;
  /**
   * A hash of what the bench said, which an Undo and its Redo bring back under another
   * revision. Absent from earlier runs.
   */
  benchSha?: string;
  /** Absent when the schematic could not be read. */
  schematicSha?: string;
  /** A hash of what it took from the schematic. Absent from earlier runs. */
  reads?: string;
  /** The model files that the circuit was made with, from the design's folder, and one hash over them all. */
  models?: { files: string[]; sha: string };
  /** When it ended, after so many ms. */
  at: number;
  ms: number;
  engine: string;
  analysis: AnalysisKind;
  /** Of the first run. An operating point has no x. */
  x: VectorInfo | null;
  vectors: VectorInfo[];
  warnings: string[];
  /** Those of the warnings that make the result another than one would think. Absent from earlier runs. */
  doubts?: string[];
  /** Without the parts outside the bench's scope, which `outside` counts. */
  excluded: Exclusion[];
  outside: number;
  /** Parts that ran on the simulator's default model parameters. */
  generic: string[];
  cached: boolean;
  /**
   * With a sweep, the measures and checks are its points'. `own` is the place of the one that has the
   * part's own value, when the others only try values for it; they say nothing of the design then. Absent
   * where all points are the design's.
   */
  sweep: { target: string; points: SweepPoint[]; own?: number } | null;
}

export interface SweepPoint extends Judged {
  value: string;
  /** Empty when the point never reached the simulator. */
  run: string;
}

export interface Judged {
  /** It ran; that says nothing of its checks. */
  ok: boolean;
  error: string | null;
  measures: MeasureResult[];
  checks: CheckResult[];
}

export interface VectorInfo {
  name: string;
  unit: string;
  complex: boolean;
  length: number;
}

export interface Exclusion {
  ref: string;
  why: string;
}

export interface MeasureResult {
  id: string;
  of: string;
  fn: MeasureFn;
  /**
   * What of the run it looked at, when not at all of it: "from 6 ms to 8 ms", "at 1 kHz", "to within
   * 2%". Absent from earlier runs.
   */
  span?: string;
  value: number | null;
  unit: string;
  text: string;
  error?: string;
  /** The run cuts off the change that it is of, so that all of it takes longer. */
  atLeast?: true;
  /** Its text names fields that its function doesn't read, so it isn't what was asked for. */
  misasked?: true;
}

export interface CheckResult {
  id: string;
  measure: string;
  requirement?: string;
  /** Null: it can't be judged. */
  pass: boolean | null;
  text: string;
}

/** A run's values for drawing. Thinning keeps every peak and dip. */
export interface RunVectors {
  run: string;
  x: { name: string; unit: string; log: boolean; values: number[] };
  series: {
    name: string;
    unit: string;
    complex: boolean;
    values: number[];
    imag?: number[];
    /** Nothing in the bench drives the net: the simulator's 0 V there is no voltage. */
    undriven?: true;
    /** The same as one before it, whose net it calls otherwise. */
    again?: true;
  }[];
  decimated: boolean;
}

export type SetupRan =
  | { kind: "bench"; setupId: string; run: SimRunSummary }
  | { kind: "thermal"; setupId: string; result: ThermalResult }
  | { kind: "feed"; setupId: string; result: Served<FeedResult> }
  | { kind: "antenna"; setupId: string; result: Served<AntennaResult> }
  | { kind: "tune"; setupId: string; result: TuneResult }
  | { kind: "match"; setupId: string; result: MatchResult };

// How each part is simulated

export const MODEL_KINDS = ["vendor", "typed", "value", "source", "generic", "excluded", "missing"] as const;

export type ModelKind = (typeof MODEL_KINDS)[number];

export interface ModelHealth {
  rows: ModelHealthRow[];
  counts: Record<ModelKind, number>;
  /** The schematic's own analyses, which benches never run. */
  directives: string[];
  /** What KiCad said while it wrote its SPICE netlist. */
  errors: string[];
}

export interface ModelHealthRow {
  ref: string;
  value: string;
  sheet: string | null;
  kind: ModelKind;
  /** A few words for the screen, and the same in full. */
  detail: string;
  note: string;
  problem: boolean;
  /** Of a vendor's model. */
  model?: string;
  library?: string;
}

type OfSetup = { projectId: string; setupId: string };

export interface SimMethods {
  "sim.status": { params: Empty; result: SimStatus };
  "sim.health": { params: { projectId: string }; result: ModelHealth };
  "sim.read": { params: { projectId: string }; result: SimRead };
  "sim.edit": { params: { projectId: string; ops: readonly SimOp[] }; result: SimEditResult };
  /** Brings a removed setup back under its old id. */
  "sim.restore": { params: { projectId: string; id: string }; result: { rev: number } };
  "sim.undoTurn": { params: { threadId: string; turnId: string; redo?: boolean }; result: TurnUndone };
  "sim.run": { params: { projectId: string; benchId: string }; result: SimRunSummary };
  "sim.runSetup": { params: OfSetup & { analysis?: AntennaAnalysis }; result: SetupRan };
  "sim.rfLatest": { params: OfSetup; result: RfLatest | null };
  /** Stops the setup's run, or without one the bench's. */
  "sim.cancel": { params: { projectId: string; setupId?: string; benchId?: string }; result: Empty };
  "sim.vectors": { params: { run: string; probes?: readonly string[]; points?: number }; result: RunVectors };
  "sim.list": { params: { projectId: string }; result: SimSetupRow[] };
  /** Every analysis that has run. */
  "sim.judged": { params: { projectId: string }; result: JudgedAnalysis[] };
  "sim.unchecked": { params: { projectId: string }; result: UncheckedNeed[] };
  /** `run` is one of a bench that a chat tells of; without it, the last one. */
  "sim.plot": { params: OfSetup & { run?: string }; result: PlotSpec | null };
  "sim.smith": { params: OfSetup; result: SmithSpec | null };
  "sim.polar": { params: OfSetup; result: PolarSpec | null };
  "sim.overlay": { params: OfSetup & { layer?: string | null; view?: "field" | null }; result: BoardOverlay | null };
  "sim.running": { params: { projectId: string }; result: RunProgress[] };
}
