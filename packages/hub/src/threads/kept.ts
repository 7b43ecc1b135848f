// A thread that stays between its jobs, so that its modules keep what they have loaded, read or worked out.

import type { Job } from "./crossing.js";
import { type CallOptions, IDLE_MS, outside, STOPPED, type StartOptions, Thread } from "./thread.js";

export interface KeptOptions extends StartOptions {
  /** Ends the thread when it has had no job for so long; two minutes unless given. */
  idleMs?: number;
  /** Of every job that has none of its own. */
  limit?: CallOptions["limit"];
}

/**
 * Jobs run one after another. The thread starts with the first, and never keeps the process alive between jobs. A job
 * that is stopped, late or ends the thread fails alone: the next gets a new thread, without the old one's state.
 */
export class KeptThread {
  readonly #options: KeptOptions;
  #thread: Thread | null = null;
  #busy = false;
  readonly #waiting = new Set<{ start(): void; fail(error: Error): void }>();
  #idle: NodeJS.Timeout | undefined;

  constructor(options: KeptOptions = {}) {
    this.#options = options;
  }

  /** Has the thread ready ahead of a job that is sure to come: to load many modules takes a few tenths of a second. */
  start(...preload: string[]): void {
    if (this.#busy) return;
    if (this.#thread === null || this.#thread.ended) this.#thread = new Thread({ ...this.#options, preload });
    this.#endWhenIdle();
  }

  async call<Args extends unknown[], Answer>(
    module: string,
    job: Job<Args, Answer>,
    args: NoInfer<Args>,
    options: CallOptions = {},
  ): Promise<Awaited<Answer>> {
    if (options.signal?.aborted) throw new Error(STOPPED);
    if (this.#busy) await this.#turn(options.signal);
    this.#busy = true;
    clearTimeout(this.#idle);
    const { limit } = this.#options;
    try {
      if (options.signal?.aborted) throw new Error(STOPPED);
      if (this.#thread === null || this.#thread.ended) this.#thread = new Thread(this.#options);
      return (await this.#thread.run(module, job.name, args, {
        ...(limit && { limit }),
        ...options,
      })) as Awaited<Answer>;
    } finally {
      this.#next();
    }
  }

  /**
   * Ends the thread; the job under way and the waiting ones fail with the reason. A later job starts another thread.
   */
  close(reason = STOPPED): void {
    clearTimeout(this.#idle);
    for (const { fail } of this.#waiting) fail(new Error(reason));
    this.#waiting.clear();
    this.#thread?.end(new Error(reason));
    this.#thread = null;
  }

  #turn(signal: AbortSignal | undefined): Promise<void> {
    let leave: () => void;
    return new Promise<void>((start, fail) => {
      const waiter = { start, fail };
      this.#waiting.add(waiter);
      leave = () => this.#waiting.delete(waiter) && fail(new Error(STOPPED));
      signal?.addEventListener("abort", leave);
    }).finally(() => signal?.removeEventListener("abort", leave));
  }

  #next(): void {
    const [first] = this.#waiting;
    this.#busy = first !== undefined;
    if (first) {
      this.#waiting.delete(first);
      first.start();
    } else this.#endWhenIdle();
  }

  #endWhenIdle(): void {
    const { idleMs = IDLE_MS } = this.#options;
    clearTimeout(this.#idle);
    this.#idle = outside(() => setTimeout(() => this.close(), idleMs).unref());
  }
}
