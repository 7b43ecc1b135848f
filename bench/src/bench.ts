// What a benchmark file gives: rows of one table. KiCad's own time is taken in the same run, since machines vary.
import { spawnSync } from "node:child_process";
import { monitorEventLoopDelay } from "node:perf_hooks";

export interface Row {
  /** What was measured. */
  what: string;
  /** On which file or input. */
  on: string;
  /** Our time in milliseconds. */
  ours: number;
  /** KiCad's time for the same job in milliseconds, where it has one. */
  kicad?: number;
}

export const DEMOS = "/usr/share/kicad/demos";

/** The best of some runs in milliseconds. */
export function time(job: () => unknown, runs = 3): number {
  let best = Number.POSITIVE_INFINITY;
  for (let i = 0; i < runs; i++) {
    const start = performance.now();
    job();
    best = Math.min(best, performance.now() - start);
  }
  return best;
}

/** A job's time, and the longest that it held the event loop. */
export async function withLongestHold(what: string, on: string, job: () => Promise<unknown>): Promise<Row[]> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const start = performance.now();
  await job();
  const ours = performance.now() - start;
  delay.disable();
  return [
    { what, on, ours },
    { what: "  longest hold of the event loop", on, ours: delay.max / 1e6 },
  ];
}

/** Runs a script in KiCad's Python (`pcbnew` and `time` are imported) that prints its own milliseconds. */
export function pcbnewTime(script: string, ...args: string[]): number {
  const run = spawnSync("python3", ["-c", `import sys, time\nimport pcbnew\n${script}`, ...args], { encoding: "utf8" });
  const line = run.stdout.trim().split("\n").at(-1);
  if (run.status !== 0 || !line) throw new Error(`KiCad's Python failed: ${run.stderr}`);
  return Number(line);
}
