// Runs the supervisor, and through it the runner, in a job's folder. A solve is stopped by closing the supervisor's
// input, so that it ends the runner's whole tree itself; the same happens when the hub dies.

import { type ChildProcess, spawn } from "node:child_process";
import { createWriteStream } from "node:fs";
import { dirname, join } from "node:path";
import { createInterface } from "node:readline";
import { isRecord, isText } from "@gavrovesk/protocol/json";
import { type Env, killTree } from "../../env.js";
import { type EmEnv, type EmEvent, EmRunError } from "./types.js";

export interface SolveOptions {
  limitBytes: number;
  threads: number;
  /** The longest time without an event of the runner's own. */
  timeoutMs: number;
  signal?: AbortSignal | undefined;
  onEvent?: ((event: EmEvent) => void) | undefined;
}

export interface Ended {
  /** The supervisor's exit code, or the signal that ended it. */
  code: number | string;
  stopped: string | null;
  events: EmEvent[];
  /** The end of standard error. */
  tail: string;
}

export const JOB_FILES = { model: "model.json", partial: "result.partial.json", options: "options.json" } as const;

/** How long the supervisor has to end by itself once told to, and its error output to close once it has. */
const GRACE_MS = 5000;
const TAIL = 4000;

export async function supervise(env: EmEnv, dir: string, options: SolveOptions): Promise<Ended> {
  const { signal, onEvent } = options;
  const child = await start(env, dir, options);
  // Without its log a solve is only harder to look into.
  const log = createWriteStream(join(dir, "runner.log")).on("error", () => {});
  const logged = new Promise<void>((resolve) => log.once("close", resolve));
  const ended: Ended = { code: 0, stopped: null, events: [], tail: "" };
  let runner: number | undefined;
  const killRunner = () => {
    if (runner !== undefined) killTree({ pid: runner, kill: () => false } as ChildProcess, "SIGKILL", true);
    runner = undefined;
  };

  let isSolving = false;
  let silence: NodeJS.Timeout | undefined;
  const watch = () => {
    clearTimeout(silence);
    silence = setTimeout(() => stop("timeout"), options.timeoutMs).unref();
  };

  createInterface({ input: child.stdout! })
    .on("line", (line) => {
      if (line.trim() !== "") log.write(`${line.trim()}\n`);
      const event = eventOf(line);
      if (!event) return;
      ended.events.push(event);
      // A first solve compiles for minutes, and a slow machine still gets there: only silence counts.
      if (event.event !== "memory") watch();
      if (event.event === "runner" && typeof event.pid === "number" && event.pid > 0) runner = event.pid;
      if (event.event === "exit") {
        runner = undefined;
        if (isText(event.stopped)) ended.stopped ??= event.stopped;
      }
      if (event.event === "progress") isSolving = true;
      // What is compiled after the first matrix, as for the far field, takes seconds, not the minutes that are told.
      if (event.stage !== "compile" || !isSolving) onEvent?.(event);
    })
    // A supervisor that was killed leaves the runner with nobody to hold it to the limit.
    .on("close", killRunner);
  child.stderr!.setEncoding("utf8").on("data", (text: string) => {
    log.write(text);
    ended.tail = (ended.tail + text).slice(-TAIL);
  });

  const timers: NodeJS.Timeout[] = [];
  const after = (ms: number, then: () => void) => timers.push(setTimeout(then, ms).unref());
  const stop = (reason: "cancelled" | "timeout") => {
    ended.stopped = reason;
    child.stdin!.end();
    after(GRACE_MS, () => {
      killTree(child, "SIGKILL", true);
      killRunner();
    });
  };
  const cancel = () => stop("cancelled");
  const disarm = () => {
    signal?.removeEventListener("abort", cancel);
    clearTimeout(silence);
    for (const timer of timers.splice(0)) clearTimeout(timer);
  };
  // The supervisor may be gone by the time its input is closed.
  child.stdin!.on("error", () => {});
  watch();
  if (signal?.aborted) cancel();
  else signal?.addEventListener("abort", cancel);
  child.once("exit", () => {
    disarm();
    after(GRACE_MS, () => child.stderr!.destroy());
  });

  // Not at its exit: its last lines, which say why it ended, may still be on their way then.
  ended.code = await new Promise((resolve) => child.once("close", (code, by) => resolve(code ?? String(by))));
  disarm();
  log.end();
  await logged;
  return ended;
}

/** The hub's environment, without what would bring other Python packages in. */
export function pythonEnv(): Env {
  const { PYTHONPATH: _path, PYTHONHOME: _home, ...env } = process.env;
  return { ...env, PYTHONNOUSERSITE: "1", MPLBACKEND: "Agg" };
}

function start({ python, dir: scripts }: EmEnv, dir: string, options: SolveOptions): Promise<ChildProcess> {
  const files = Object.values(JOB_FILES).map((name) => join(dir, name));
  const limit = String(Math.round(options.limitBytes));
  const args = ["-I", "-X", "utf8", join(scripts, "supervise.py"), limit, join(scripts, "runner.py"), ...files];
  const env = {
    ...pythonEnv(),
    PYVISTA_OFF_SCREEN: "true",
    NUMBA_CACHE_DIR: join(dirname(dirname(dir)), "numba-cache"),
    VECLIB_MAXIMUM_THREADS: String(options.threads),
    OMP_NUM_THREADS: String(options.threads),
    MKL_NUM_THREADS: String(options.threads),
  };
  return new Promise<ChildProcess>((resolve, reject) => {
    // In a group of its own, or a Ctrl+C meant for the hub would end it before it has killed the runner.
    const child = spawn(python, args, { cwd: dir, env, windowsHide: true, detached: process.platform !== "win32" });
    child.on("error", reject).once("spawn", () => resolve(child));
  }).catch((error: Error) => {
    throw new EmRunError("failed", `The solver could not start: ${error.message}`);
  });
}

function eventOf(line: string): EmEvent | null {
  try {
    const value: unknown = JSON.parse(line);
    return isRecord(value) && isText(value.event) ? (value as EmEvent) : null;
  } catch {
    // not JSON: something that a library printed
    return null;
  }
}
