// One run of git, in whichever process starts it.

import { type ChildProcess, spawn } from "node:child_process";
import { type Env, killTree } from "../../env.js";

export interface GitJob {
  cwd: string;
  args: readonly string[];
  env: Env;
  input: string | Uint8Array | undefined;
  /** The most bytes that it may print. */
  limit: number;
}

/** Why git did not do its work; its exit code is null when it ended without one. */
export interface GitFailure {
  code: number | null;
  reason: string;
}

/** Hears that git has started, and what it prints, piece by piece. */
export interface GitHearer {
  started?(pid: number): void;
  printed(output: Buffer): void;
}

// Each git leads a process group of its own, with the filters it starts. A signal lets it remove its lock files.
const running = new Set<ChildProcess>();
process.on("exit", () => {
  for (const child of running) killTree(child, "SIGTERM", true);
});

/** Runs git. Never fails: null when all went well. */
export function runJob({ cwd, args, env, input, limit }: GitJob, hearer: GitHearer): Promise<GitFailure | null> {
  return new Promise((resolve) => {
    const refuse = (code: number | null, reason: string) => resolve({ code, reason });
    let child: ChildProcess;
    try {
      child = spawn("git", args, {
        cwd,
        env,
        stdio: [input === undefined ? "ignore" : "pipe", "pipe", "pipe"],
        windowsHide: true,
        detached: process.platform !== "win32",
      });
    } catch (error) {
      // an argument that no program can be given, such as one with a NUL character
      refuse(null, (error as Error).message);
      return;
    }
    let failure: string | null = null;
    child.on("error", (error) => {
      failure ??= error.message;
      // one that did not start has no output to close when no more files can be opened
      if (child.pid === undefined) refuse(null, failure);
    });
    if (child.pid === undefined) return;

    hearer.started?.(child.pid);
    running.add(child);
    const errors: Buffer[] = [];
    for (const [stream, hear] of [
      [child.stdout!, (chunk: Buffer) => hearer.printed(chunk)],
      [child.stderr!, (chunk: Buffer) => errors.push(chunk)],
    ] as const) {
      let bytes = 0;
      stream.on("data", (chunk: Buffer) => {
        bytes += chunk.length;
        if (bytes <= limit) hear(chunk);
        else if (failure === null) {
          failure = `more than ${limit} bytes of output`;
          killTree(child, "SIGKILL", true);
        }
      });
    }
    // git may end without reading all of its input; its exit code tells whether that matters
    child.stdin?.on("error", () => {});
    child.stdin?.end(input);
    child.on("close", (code) => {
      running.delete(child);
      if (code === 0 && failure === null) resolve(null);
      else refuse(failure === null ? code : null, failure ?? Buffer.concat(errors).toString("utf8"));
    });
  });
}
