// What a benchmark file gives: rows of one table. KiCad's own time is taken in the same run, since machines vary.
import { spawnSync } from "node:child_process";
import { cpSync, mkdirSync } from "node:fs";
import { basename, join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as wait } from "node:timers/promises";
import { Kicads } from "@gavrovesk/hub/kicad/register";

export interface Row {
  /** What was measured. */
  what: string;
  /** On which file or input. */
  on: string;
  /** Our figure: a time in milliseconds, unless it has another unit. */
  ours: number;
  unit?: string;
  /** What it must stay under. A row without that only explains the others. */
  under?: number | undefined;
  /** KiCad's time for the same job in milliseconds, where it has one. */
  kicad?: number;
}

/** The KiCads that the hubs of the benchmarks use. */
export const KICADS = new Kicads();

export const DEMOS = "/usr/share/kicad/demos";

/**
 * A new project folder below a scratch folder: a copy of `from`, or empty. It lies two levels down, since every run of
 * KiCad mirrors the two folders above a project, and the system's temporary one may hold thousands of entries.
 */
export function projectIn(scratch: string, from?: string): string {
  const root = join(scratch, "projects", basename(from ?? "empty"));
  mkdirSync(root, { recursive: true });
  if (from) cpSync(from, root, { recursive: true });
  return root;
}

/** The best of some runs in milliseconds, of a job that is done when it returns. */
export function time(job: () => unknown, runs = 3): number {
  let best = Number.POSITIVE_INFINITY;
  for (let i = 0; i < runs; i++) {
    const start = performance.now();
    const result = job();
    best = Math.min(best, performance.now() - start);
    if (result instanceof Promise) throw new Error("What takes its time later is timed with `timed`.");
  }
  return best;
}

/** How long a job takes, in milliseconds. */
export async function timed(job: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await job();
  return performance.now() - start;
}

/** A job's result, and a row that tells the longest that the event loop was held meanwhile. */
export async function watchingLoop<T>(on: string, job: () => Promise<T>): Promise<[T, Row]> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  // Only what lies between two of its ticks is seen.
  await wait(5);
  const result = await job();
  await wait(5);
  delay.disable();
  return [result, { what: "  longest hold of the event loop", on, ours: delay.max / 1e6, under: 100 }];
}

/** A job's time, and the longest that it held the event loop. */
export async function withLongestHold(
  what: string,
  on: string,
  job: () => Promise<unknown>,
  under?: number,
): Promise<Row[]> {
  const [ours, hold] = await watchingLoop(on, () => timed(job));
  return [{ what, on, ours, under }, hold];
}

export const middle = (values: number[]): number => values.sort((a, b) => a - b)[values.length >> 1]!;

/** Runs a script in KiCad's Python (`pcbnew` and `time` are imported) that prints its own milliseconds. */
export function pcbnewTime(script: string, ...args: string[]): number {
  const run = spawnSync("python3", ["-c", `import sys, time\nimport pcbnew\n${script}`, ...args], { encoding: "utf8" });
  const line = run.stdout.trim().split("\n").at(-1);
  if (run.status !== 0 || !line) throw new Error(`KiCad's Python failed: ${run.stderr}`);
  return Number(line);
}
