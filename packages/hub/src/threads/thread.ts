// One worker thread, and one job in it. A job that is stopped or late takes its thread with
// it: nothing else ends a loop.

import { AsyncLocalStorage } from "node:async_hooks";
import { Worker } from "node:worker_threads";
import { giveWay } from "../giveway.js";
import { type Crossing, crossings, errorOf, type FromThread, failureOf, type ToThread } from "./crossing.js";

export interface CallOptions {
  /** Ends the thread, and fails the call with `STOPPED`. */
  signal?: AbortSignal | undefined;
  /** Ends the thread so long after the job has begun, and fails the call with the sentence. */
  limit?: { ms: number; late: string };
  /** What the call fails with when the thread ends of itself; " (exit 1)." is added. */
  silent?: string;
  /** Buffers of the arguments that are moved instead of being copied. The caller has them no longer. */
  transfer?: readonly ArrayBuffer[];
}

export interface StartOptions {
  /** Modules that are loaded at once, before any job asks for them. */
  preload?: readonly string[];
  /** Variables on top of the hub's own. */
  env?: Readonly<Record<string, string>>;
}

export const STOPPED = "the run was stopped.";

/** How long a thread waits for another job. Its modules alone take tens of megabytes, and a large board a gigabyte. */
export const IDLE_MS = 120_000;

/** What is copied into a thread at once, in characters; some 50 ms for the sender. */
const PIECE = 4_000_000;

/**
 * Runs something outside every call context: a thread outlives its first caller and must not keep that one's rights.
 */
export const outside = AsyncLocalStorage.snapshot();

interface Running {
  hear(message: FromThread): void;
  fail(error: Error): void;
  silent: string;
}

export class Thread {
  readonly #worker: Worker;
  #running: Running | null = null;
  #jobs = 0;
  #ended = false;
  #tidy = false;

  constructor({ preload = [], env }: StartOptions = {}) {
    const options = { workerData: preload, ...(env && { env: { ...process.env, ...env } }) };
    this.#worker = outside(() => new Worker(new URL("./program.js", import.meta.url), options))
      .on("message", (message: FromThread) => message.job === this.#jobs && this.#running?.hear(message))
      .on("error", (error) => this.end(error))
      .on("exit", (code) => this.end(new Error(`${this.#running?.silent} (exit ${code}).`)));
    // Only a job keeps the process alive.
    this.#worker.unref();
  }

  get ended(): boolean {
    return this.#ended;
  }

  /** Its last job succeeded, and left neither work nor much memory behind. */
  get tidy(): boolean {
    return this.#tidy && !this.#ended;
  }

  /** Ends the thread; a job under way fails. */
  end(error = new Error(STOPPED)): void {
    this.#ended = true;
    this.#running?.fail(error);
    void this.#worker.terminate();
  }

  /** The thread has no other job, and has not ended. */
  async run(module: string, name: string, args: readonly unknown[], options: CallOptions): Promise<unknown> {
    const { signal, limit, silent = `${name} ended without an answer` } = options;
    const job = ++this.#jobs;
    this.#tidy = false;
    const inContext = AsyncLocalStorage.snapshot();
    const timer = limit && setTimeout(() => this.end(new Error(limit.late)), limit.ms);
    const listeners = new Map<() => void, AbortSignal>();
    if (signal) listeners.set(() => this.end(), signal);
    for (const [arg, value] of args.entries())
      if (value instanceof AbortSignal) listeners.set(() => this.#send({ kind: "abort", job, arg }), value);
    for (const [listener, from] of listeners) from.addEventListener("abort", listener);
    this.#worker.ref();
    try {
      return await new Promise((resolve, fail) => {
        const hear = (message: FromThread) => {
          if (message.kind !== "done") inContext(() => this.#serve(args, message)).catch((error) => this.end(error));
          else if (message.failure) fail(errorOf(message.failure));
          else {
            this.#tidy = message.tidy === true;
            resolve(message.value);
          }
        };
        this.#running = { hear, fail, silent };
        this.#sendJob(job, module, name, args, options.transfer).catch((error) => this.end(error));
      });
    } finally {
      this.#running = null;
      clearTimeout(timer);
      for (const [listener, from] of listeners) from.removeEventListener("abort", listener);
      this.#worker.unref();
    }
  }

  async #sendJob(job: number, module: string, name: string, args: readonly unknown[], moved?: readonly ArrayBuffer[]) {
    const ways = args.map(crossingOf);
    for (const [arg, text] of (args as string[]).entries())
      for (let at = 0; ways[arg] === "pieces" && at < text.length && !this.#ended; at += PIECE) {
        this.#send({ kind: "piece", arg, text: text.slice(at, at + PIECE) });
        await giveWay();
      }
    const copies = args.map((value, arg) => {
      if (ways[arg] === "ask") return Object.keys(value as object);
      if (ways[arg] === "signal") return (value as AbortSignal).aborted;
      return ways[arg] === null ? value : null;
    });
    this.#send({ kind: "job", job, module, name, args: copies, crossings: ways }, moved);
  }

  async #serve(args: readonly unknown[], message: Exclude<FromThread, { kind: "done" }>): Promise<void> {
    type Call = (...args: unknown[]) => unknown;
    if (message.kind === "tell") return void (args[message.arg] as Call)(...message.args);
    const { question, arg, name } = message;
    try {
      const value = await (args[arg] as Record<string, Call>)[name]!(...message.args);
      this.#send({ kind: "answer", question, value });
    } catch (error) {
      this.#send({ kind: "answer", question, failure: failureOf(error) });
    }
  }

  #send(message: ToThread, moved?: readonly ArrayBuffer[]): void {
    this.#worker.postMessage(message, moved);
  }
}

function crossingOf(value: unknown): Crossing | null {
  if (typeof value === "string") return value.length > PIECE ? "pieces" : null;
  return value instanceof AbortSignal ? "signal" : (crossings.get(value as object) ?? null);
}
