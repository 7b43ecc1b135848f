// Answers questions about boards in a thread, since a large one takes seconds to read and search. The thread keeps the
// board that it read last, so that an agent's next question about it is answered at once.

import { Worker } from "node:worker_threads";
import type { BoardFile } from "@gavrovesk/kicad/board";

/** A board file, relative to the folder in which it is read: a project's own or a draft's. */
export interface BoardPlace {
  root: string;
  file: string;
}

/** What a thread can be asked: an exported function whose other parameters and answer are plain data. */
export type BoardQuestion<Args extends unknown[], Answer> = (board: BoardFile, ...args: Args) => Answer;

export interface BoardJob extends BoardPlace {
  /** Where the function is, and its name. */
  module: string;
  name: string;
  args: readonly unknown[];
}

export type BoardReply = { ok: true; answer: unknown } | { ok: false; error: string };

/** Agents give up on a call after a minute. */
const PATIENCE_MS = 50_000;
/** A large board takes a gigabyte. */
const IDLE_MS = 120_000;

export class BoardThread {
  #worker: Worker | null = null;
  #waiting: { resolve(reply: BoardReply): void; reject(reason: Error): void } | null = null;
  #last: Promise<unknown> = Promise.resolve();
  #idle: NodeJS.Timeout | undefined;

  /** Questions are answered one after another. One that takes longer than its limit, in ms, fails and ends the thread. */
  ask<Args extends unknown[], Answer>(
    { root, file }: BoardPlace,
    module: string,
    question: BoardQuestion<Args, Answer>,
    args: Args,
    limit = PATIENCE_MS,
  ): Promise<Awaited<Answer>> {
    const job = { root, file, module, name: question.name, args };
    const answer = this.#last.then(() => this.#run(job, limit));
    this.#last = answer.catch(() => {});
    return answer as Promise<Awaited<Answer>>;
  }

  async #run(job: BoardJob, limit: number): Promise<unknown> {
    clearTimeout(this.#idle);
    const worker = (this.#worker ??= this.#start());
    worker.ref();
    const late = setTimeout(
      () => this.close(`This takes longer than ${Math.round(limit / 1000)} s on ${job.file}, so it was stopped.`),
      limit,
    );
    try {
      const reply = await new Promise<BoardReply>((resolve, reject) => {
        this.#waiting = { resolve, reject };
        worker.postMessage(job);
      });
      if (!reply.ok) throw new Error(reply.error);
      return reply.answer;
    } finally {
      clearTimeout(late);
      this.#waiting = null;
      worker.unref();
      this.#idle = setTimeout(() => this.close(), IDLE_MS).unref();
    }
  }

  #start(): Worker {
    const worker = new Worker(new URL("./boardthread-worker.js", import.meta.url));
    const ended = (error: Error) => {
      if (this.#worker !== worker) return;
      this.#worker = null;
      this.#waiting?.reject(error);
    };
    worker.on("message", (reply: BoardReply) => {
      if (this.#worker === worker) this.#waiting?.resolve(reply);
    });
    worker.on("error", ended);
    worker.on("exit", (code) => ended(new Error(`The thread that reads boards ended (exit ${code}).`)));
    return worker;
  }

  /** Ends the thread; a question under way fails with the reason. The next question starts another thread. */
  close(reason = "the run was stopped."): void {
    const worker = this.#worker;
    this.#worker = null;
    clearTimeout(this.#idle);
    this.#waiting?.reject(new Error(reason));
    void worker?.terminate();
  }
}

/** The thread for questions that are answered in seconds. Long searches start threads of their own. */
export const boardThread = new BoardThread();
