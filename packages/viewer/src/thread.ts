// Calling functions that run in a Web Worker. Both ends are here, so that they agree.

// biome-ignore lint/suspicious/noExplicitAny: a table of functions, each with parameters of its own
type Jobs = Record<string, (...args: any[]) => unknown>;

type Answer = { id: number; value?: unknown; error?: string };

/** In the worker: does the jobs one after the other, in the order in which they were asked for. */
export function serve(jobs: Jobs): void {
  let queue = Promise.resolve();
  self.onmessage = ({ data: { id, job, args } }) => {
    queue = queue.then(async () => {
      try {
        const value = await jobs[job]!(...args);
        // A picture is handed over, not copied.
        self.postMessage({ id, value }, { transfer: value instanceof ImageBitmap ? [value] : [] });
      } catch (error) {
        self.postMessage({ id, error: error instanceof Error ? error.message : String(error) });
      }
    });
  };
}

/** On the page: a worker that serves these jobs. What is still asked when it is ended is never answered. */
export class Thread<T extends Jobs> {
  private readonly waiting = new Map<number, (answer: Answer) => void>();
  private count = 0;
  private failure: string | undefined;
  private worker: Worker;

  constructor(private readonly start: () => Worker) {
    this.worker = this.started();
  }

  private started(): Worker {
    const worker = this.start();
    worker.onmessage = ({ data }: MessageEvent<Answer>) => this.settle(data);
    worker.onerror = (event) => {
      this.failure = event.message || "A script of the page could not be loaded. Reload the page.";
      for (const id of [...this.waiting.keys()]) this.settle({ id, error: this.failure });
    };
    return worker;
  }

  /**
   * Starts another worker where this one failed: its script does not come while the hub is
   * away. That one knows nothing yet.
   */
  revive(): void {
    if (!this.failed) return;
    this.worker.terminate();
    this.failure = undefined;
    this.worker = this.started();
  }

  /** It answers nothing any more: its script did not come, or threw. */
  get failed(): boolean {
    return this.failure !== undefined;
  }

  ask<K extends keyof T & string>(job: K, ...args: Parameters<T[K]>): Promise<Awaited<ReturnType<T[K]>>> {
    return new Promise((resolve, reject) => {
      if (this.failure) return reject(new Error(this.failure));
      const id = this.count++;
      this.waiting.set(id, ({ value, error }) =>
        error === undefined ? resolve(value as never) : reject(new Error(error)),
      );
      this.worker.postMessage({ id, job, args });
    });
  }

  end(): void {
    this.worker.terminate();
    this.waiting.clear();
  }

  private settle(answer: Answer): void {
    this.waiting.get(answer.id)?.(answer);
    this.waiting.delete(answer.id);
  }
}
