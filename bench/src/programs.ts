// Tells KiCad's share of a piece of work: the time in which at least one of its programs runs.
import { createRequire, syncBuiltinESMExports } from "node:module";

let watching = false;
let running = 0;
let since = 0;
let kicad = 0;
let gits = 0;

/** How long a job takes beside KiCad's runs and within them, in ms, and how many gits it starts. */
export async function besideKicad(job: () => Promise<unknown>): Promise<{ ours: number; kicad: number; gits: number }> {
  watch();
  const start = performance.now();
  [kicad, gits, since] = [0, 0, start];
  await job();
  const end = performance.now();
  if (running > 0) kicad += end - since;
  return { ours: end - start - kicad, kicad, gits };
}

function watch(): void {
  if (watching) return;
  watching = true;
  const programs = createRequire(import.meta.url)("node:child_process") as typeof import("node:child_process");
  const { spawn } = programs;
  const watched = (...args: Parameters<typeof spawn>) => {
    const child = spawn(...args);
    if (args[0] === "git") gits++;
    if (child.pid === undefined || args[0] === "git") return child;
    if (running++ === 0) since = performance.now();
    child.once("exit", () => {
      if (--running === 0) kicad += performance.now() - since;
    });
    return child;
  };
  Object.assign(programs, { spawn: watched });
  syncBuiltinESMExports();
}
