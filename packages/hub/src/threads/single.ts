// Threads that have one job to themselves. They end with it, so that whatever memory it took is free again.

import type { Job } from "./crossing.js";
import { type CallOptions, IDLE_MS, outside, STOPPED, type StartOptions, Thread } from "./thread.js";

/** Calls an exported function of a module in a thread of its own. */
export async function offThread<Args extends unknown[], Answer>(
  module: string,
  job: Job<Args, Answer>,
  args: NoInfer<Args>,
  options: CallOptions & Pick<StartOptions, "env"> & { spare?: SpareThread } = {},
): Promise<Awaited<Answer>> {
  if (options.signal?.aborted) throw new Error(STOPPED);
  const { spare } = options;
  const thread = spare?.take() ?? new Thread(options);
  try {
    return (await thread.run(module, job.name, args, options)) as Awaited<Answer>;
  } finally {
    if (spare) spare.takeBack(thread);
    else thread.end();
  }
}

/**
 * Keeps one thread started, with its modules loaded, for the next `offThread` call that is given it as `spare`: loading
 * them takes a few tenths of a second, and code that has run before is several times quicker. So a thread that its job
 * left tidy serves again, and its modules may keep nothing that a later job would be misled by. It never keeps the
 * process alive, and ends when nobody has come for it in a while.
 */
export class SpareThread {
  readonly #preload: readonly string[];
  #thread: Thread | null = null;
  #idle: NodeJS.Timeout | undefined;

  constructor(...preload: string[]) {
    this.#preload = preload;
  }

  /** Has one ready ahead of the first job. */
  start(): void {
    if (this.#thread === null || this.#thread.ended) this.#thread = new Thread({ preload: this.#preload });
    clearTimeout(this.#idle);
    this.#idle = outside(() => setTimeout(() => this.close(), IDLE_MS).unref());
  }

  /** Gives the started thread away, if there is one. */
  take(): Thread | null {
    const ready = this.#thread;
    this.#thread = null;
    return ready?.ended ? null : ready;
  }

  /** After a job: keeps its thread or starts the next. */
  takeBack(thread: Thread): void {
    if (thread.tidy && this.#thread === null) this.#thread = thread;
    else thread.end();
    this.start();
  }

  close(): void {
    clearTimeout(this.#idle);
    this.#thread?.end();
    this.#thread = null;
  }
}
