// Tells other programs' share of a piece of work: the time in which at least one of them runs.
import type { ChildProcess } from "node:child_process";
import { subscribe, unsubscribe } from "node:diagnostics_channel";
import type { FromProgram } from "@gavrovesk/hub/history/git/starter";

/** Whether a program's time is not ours, by its command line. */
type Picks = (command: readonly string[]) => boolean;

export const GIT: Picks = ([program]) => program === "git";
/** On Linux, the hub has git started by this small process, which goes on running. */
const startsGit: Picks = (command) => command.at(-1)!.endsWith("/git/program.js");
/** Its command-line tool and its Python. */
export const KICAD: Picks = (command) => !GIT(command) && !startsGit(command);
export const ON_A_BOARD: Picks = (command) => command.at(-1)!.endsWith(".kicad_pcb");

let gitStarter: ChildProcess | null = null;
subscribe("child_process", (message) => {
  const child = (message as { process: ChildProcess }).process;
  child.once("spawn", () => {
    if (startsGit(child.spawnargs)) gitStarter = child;
  });
});

/** How long a job takes beside those programs' runs and within them, in ms, and how many of them it starts. */
export async function beside(
  picks: Picks,
  job: () => Promise<unknown>,
): Promise<{ ours: number; theirs: number; runs: number }> {
  let [theirs, running, since, runs] = [0, 0, 0, 0];
  const begun = () => {
    runs++;
    if (running++ === 0) since = performance.now();
  };
  const ended = () => {
    if (--running === 0) theirs += performance.now() - since;
  };
  const started = (message: unknown) => {
    const child = (message as { process: ChildProcess }).process;
    child.once("spawn", () => {
      if (!picks(child.spawnargs)) return;
      begun();
      child.once("exit", ended);
    });
  };
  subscribe("child_process", started);
  const stopHearing = picks === GIT && gitStarter ? hearGits(gitStarter, begun, ended) : () => {};
  const start = performance.now();
  await job().finally(() => {
    unsubscribe("child_process", started);
    stopHearing();
  });
  const end = performance.now();
  if (running > 0) theirs += end - since;
  return { ours: end - start - theirs, theirs, runs };
}

/** Tells of each git from when the hub asks its small process for it until that answers. */
function hearGits(starter: ChildProcess, begun: () => void, ended: () => void): () => void {
  const asked = new Set<number>();
  const { send } = starter;
  starter.send = (message: { id: number }) => {
    asked.add(message.id);
    begun();
    return send.call(starter, message);
  };
  const hear = (message: FromProgram) => {
    if (typeof message === "object" && "failure" in message && asked.delete(message.id)) ended();
  };
  starter.on("message", hear);
  return () => {
    starter.send = send;
    starter.off("message", hear);
  };
}
