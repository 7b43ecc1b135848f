// Every field solve of the hub goes through this queue, into one thread that stays and so keeps what it has solved.

import type { ImpedanceInput, ImpedanceResult } from "@gavrovesk/protocol/impedance";
import { type ImpedanceReport, SUPERSEDED } from "@gavrovesk/protocol/wire/impedance";
import type { calc } from "@gavrovesk/tline/calc";
import type { Fab } from "../fab/registry.js";
import { KeptThread, named } from "../threads.js";
import { impedanceCheck, type SolveCache } from "./check.js";
import type { TracedBoard } from "./trace.js";

const CALCULATOR = import.meta.resolve("@gavrovesk/tline/calc");
const SOLVES_KEPT = 4000;
const STOPPED = "The impedance worker stopped";

export class SupersededError extends Error {
  constructor() {
    super(SUPERSEDED);
  }
}

/** How many of its lines a check has done. While the board is still read and its lines are traced, there are none. */
export interface CheckProgress {
  done: number;
  of: number;
}

interface Job {
  input: ImpedanceInput;
  from: object | undefined;
  resolve(result: ImpedanceResult): void;
  reject(error: unknown): void;
}

export class ImpedanceService {
  readonly #thread = new KeptThread();
  readonly #limitMs: number;
  readonly #solves: SolveCache = new Map();
  #waiting: Job[] = [];
  #busy = false;
  #closed = false;

  /** A calculation that takes longer than the limit fails alone. */
  constructor(limitMs = 60_000) {
    this.#limitMs = limitMs;
  }

  /** `from` stands for a caller who only wants its latest request answered. */
  calc(input: ImpedanceInput, from?: object): Promise<ImpedanceResult> {
    if (this.#closed) return Promise.reject(closed());
    if (from) this.drop(from);
    return new Promise((resolve, reject) => {
      this.#waiting.push({ input, from, resolve, reject });
      void this.#pump();
    });
  }

  /** Measures traced lines. What one check has solved no later one solves again, also when nobody waited for it. */
  check(traced: TracedBoard, fab: Fab, progress: CheckProgress = { done: 0, of: 0 }): Promise<ImpedanceReport> {
    if (this.#solves.size > SOLVES_KEPT) this.#solves.clear();
    progress.of = traced.lines.length;
    return impedanceCheck(
      traced,
      (input) => this.calc(input),
      fab,
      this.#solves,
      () => progress.done++,
    );
  }

  /** Fails the caller's requests that have not begun. */
  drop(from: object): void {
    for (const job of this.#waiting) if (job.from === from) job.reject(new SupersededError());
    this.#waiting = this.#waiting.filter((job) => job.from !== from);
  }

  close(): void {
    this.#closed = true;
    this.#thread.close(closed().message);
    for (const { reject } of this.#waiting.splice(0)) reject(closed());
  }

  async #pump(): Promise<void> {
    if (this.#busy) return;
    this.#busy = true;
    const ms = this.#limitMs;
    const limit = { ms, late: `The calculation took longer than ${ms / 1000} s, so it was stopped.` };
    for (let job = this.#waiting.shift(); job; job = this.#waiting.shift())
      await this.#thread
        .call(CALCULATOR, named<typeof calc>("calc"), [job.input], { limit, silent: STOPPED })
        .then(job.resolve, job.reject);
    this.#busy = false;
  }
}

const closed = () => new Error(`${STOPPED} (exit 1).`);
