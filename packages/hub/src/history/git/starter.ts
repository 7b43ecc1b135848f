// Starts git from a small process. Linux starts a program as a copy of the process that asks for it, which is held up
// for as long as its memory takes to list: 20 ms for each git once the hub has read a board, and more with larger ones.

import { type ChildProcess, fork } from "node:child_process";
import { outside } from "../../threads/thread.js";
import { type GitFailure, type GitHearer, type GitJob, runJob } from "./job.js";

export type FromProgram =
  "ready" | { id: number; pid: number } | { id: number; output: Buffer } | { id: number; failure: GitFailure | null };

interface Waiting extends GitHearer {
  pid?: number;
  ended(failure: GitFailure | null): void;
}

/** A longer input takes longer to hand on than git to start, and every other git waits behind it. */
const MAX_INPUT = 4_000_000;

let starter: Starter | null = null;

/** Runs git like `runJob`. The hub starts it itself where that costs less, and while the other process can't. */
export function startGit(job: GitJob, hearer: GitHearer): Promise<GitFailure | null> {
  if (process.platform !== "linux" || (job.input?.length ?? 0) > MAX_INPUT) return runJob(job, hearer);
  try {
    starter ??= new Starter();
  } catch {
    // there is no memory for another process: git's own failure tells
  }
  return starter?.ready ? starter.run(job, hearer) : runJob(job, hearer);
}

class Starter {
  ready = false;
  readonly #waiting = new Map<number, Waiting>();
  readonly #child: ChildProcess;
  #ids = 0;

  constructor() {
    this.#child = outside(() =>
      fork(new URL("./program.js", import.meta.url), {
        cwd: "/",
        execArgv: [],
        stdio: ["ignore", "ignore", "inherit", "ipc"],
        serialization: "advanced",
        detached: true,
      }),
    );
    this.#child
      .on("message", (message: FromProgram) => this.#hear(message))
      .on("disconnect", () => this.#ended())
      .on("error", () => this.#ended());
    // Only a job keeps the hub alive.
    this.#child.unref();
    this.#child.channel?.unref();
  }

  run(job: GitJob, hearer: GitHearer): Promise<GitFailure | null> {
    const id = ++this.#ids;
    return new Promise((ended) => {
      this.#waiting.set(id, { ...hearer, ended });
      this.#child.channel?.ref();
      this.#child.send({ id, job });
    });
  }

  #hear(message: FromProgram): void {
    if (message === "ready") {
      this.ready = true;
      return;
    }
    const waiting = this.#waiting.get(message.id);
    if (!waiting) return;
    if ("output" in message) waiting.printed(message.output);
    else if ("pid" in message) waiting.pid = message.pid;
    else {
      this.#waiting.delete(message.id);
      if (this.#waiting.size === 0) this.#child.channel?.unref();
      waiting.ended(message.failure);
    }
  }

  #ended(): void {
    // One that could not even start is not tried again.
    if (this.ready && starter === this) starter = null;
    this.ready = false;
    for (const { pid, ended } of this.#waiting.values()) {
      try {
        // It must not go on while the same is tried again.
        if (pid !== undefined) process.kill(-pid, "SIGTERM");
      } catch {
        // it had ended already
      }
      ended({ code: null, reason: "the process that starts git has ended" });
    }
    this.#waiting.clear();
  }
}
