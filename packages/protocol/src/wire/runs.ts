// What all analyses tell while they run.

/** How far a run has come. */
export interface RunProgress {
  runId: string;
  [field: string]: unknown;
}
