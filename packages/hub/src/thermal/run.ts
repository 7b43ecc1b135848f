// Runs one thermal solve in a thread of its own. It has no time limit. The solver looks for a stop only every 50
// iterations of a pass, and many passes are shorter, so a thread that has not answered a stop within a second is ended.

import { CodedError } from "@gavrovesk/protocol/failure";
import type { ThermalGrid } from "@gavrovesk/protocol/thermal";
import { named, offThread, tellHub } from "../threads.js";
import type { BoardSolve, solveBoard, ThermalJob } from "./thermal-worker.js";

export class StoppedError extends CodedError {
  constructor() {
    super("stopped", "Stopped");
  }
}

export interface SolveOptions {
  signal?: AbortSignal;
  /** Once, when the board is read. */
  onModel?(grid: ThermalGrid, layers: number): void;
  /** At most every 200 ms, and for a quick solve never. */
  onSolve?(iterations: number, outer: number): void;
}

const WORKER = new URL("./thermal-worker.js", import.meta.url).href;
const GRACE_MS = 1000;

/** The board's bytes move to the thread: the caller has them no longer. */
export async function solveInWorker(job: ThermalJob, options: SolveOptions = {}): Promise<BoardSolve> {
  const { signal, onModel = () => {}, onSolve = () => {} } = options;
  if (signal?.aborted) throw new StoppedError();
  const stop = new Int32Array(new SharedArrayBuffer(4));
  const ending = new AbortController();
  let grace: NodeJS.Timeout | undefined;
  const askToStop = () => {
    Atomics.store(stop, 0, 1);
    grace = setTimeout(() => ending.abort(), GRACE_MS);
  };
  signal?.addEventListener("abort", askToStop);
  try {
    return await offThread(
      WORKER,
      named<typeof solveBoard>("solveBoard"),
      [job, stop, tellHub(onModel), tellHub(onSolve)],
      {
        signal: ending.signal,
        silent: "The thermal solver stopped",
        transfer: [job.board.bytes.buffer],
      },
    );
  } catch (error) {
    throw signal?.aborted ? new StoppedError() : error;
  } finally {
    signal?.removeEventListener("abort", askToStop);
    clearTimeout(grace);
  }
}

const START_S = 0.6;
const PER_UNKNOWN_S = 5.5e-6;

/** About how many seconds a solve takes. */
export const thermalEta = (cells: number, layers: number): number =>
  START_S + PER_UNKNOWN_S * Math.max(0, cells) * Math.max(1, layers);
