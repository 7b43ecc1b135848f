// What all analyses tell while they run.

export type RunKind = "circuit" | "rf" | "thermal";

export type AntennaAnalysis = "tune" | "match";

/** How far a run has come. */
export interface RunProgress {
  runId: string;
  projectId: string;
  kind: RunKind;
  /** Empty for an EM check that belongs to no setup. */
  setupId: string;
  /** An antenna setup's Tune or Match, as opposed to its own analysis. */
  analysis?: AntennaAnalysis;
  steps: RunStep[];
  since: number;
  /** Whole seconds left. */
  eta?: number;
  memory?: { now: number; limit: number };
}

export interface RunStep {
  id: string;
  label: string;
  state: "todo" | "active" | "done" | "failed";
  /** Such as "3/5" or "42%". */
  detail?: string;
}

/** What a kept result says of the board that it was worked out on. */
export interface OfBoard {
  /** SHA-256 of the file. */
  boardSha: string;
  /** The hash of what is drawn in it. Older versions did not keep it. */
  drawnSha?: string | undefined;
}
