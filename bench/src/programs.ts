// Tells other programs' share of a piece of work: the time in which at least one of them runs.
import type { ChildProcess } from "node:child_process";
import { subscribe, unsubscribe } from "node:diagnostics_channel";

/** Whether a program's time is not ours, by its command line. */
type Picks = (command: readonly string[]) => boolean;

export const GIT: Picks = ([program]) => program === "git";
/** Its command-line tool and its Python. */
export const KICAD: Picks = (command) => !GIT(command);
export const ON_A_BOARD: Picks = (command) => command.at(-1)!.endsWith(".kicad_pcb");

/** How long a job takes beside those programs' runs and within them, in ms, and how many of them it starts. */
export async function beside(
  picks: Picks,
  job: () => Promise<unknown>,
): Promise<{ ours: number; theirs: number; runs: number }> {
  let [theirs, running, since, runs] = [0, 0, 0, 0];
  const started = (message: unknown) => {
    const child = (message as { process: ChildProcess }).process;
    child.once("spawn", () => {
      if (!picks(child.spawnargs)) return;
      runs++;
      if (running++ === 0) since = performance.now();
      child.once("exit", () => {
        if (--running === 0) theirs += performance.now() - since;
      });
    });
  };
  subscribe("child_process", started);
  const start = performance.now();
  await job().finally(() => unsubscribe("child_process", started));
  const end = performance.now();
  if (running > 0) theirs += end - since;
  return { ours: end - start - theirs, theirs, runs };
}
