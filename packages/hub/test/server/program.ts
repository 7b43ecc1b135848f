// The hub's program as people start it, in a process of its own.

import { type ChildProcess, fork, spawn } from "node:child_process";
import { fileURLToPath } from "node:url";
import { afterEach } from "vitest";
import { scratch } from "../../../../testing/kicad.js";

const MAIN = fileURLToPath(import.meta.resolve("@gavrovesk/hub/main"));

const running: Started[] = [];
// A killed hub would leave its KiCad at work, which writes into the folders of the test while they are removed.
afterEach(async () => {
  const all = running.splice(0);
  for (const { child } of all) child.kill("SIGTERM");
  await Promise.all(all.map(({ ended }) => ended));
});

export interface Started {
  child: ChildProcess;
  out: () => string;
  /** Waits for a line of the standard output and answers its first group. */
  line(pattern: RegExp): Promise<string>;
  /** All that was printed, and the exit status. */
  ended: Promise<{ code: number | null; out: string; err: string }>;
}

/**
 * Starts a hub's program, ended after the test. Unless `env` says more, it finds no KiCad and none of this machine's
 * agents. `within` is a command that runs it.
 */
export function start(
  args: string[],
  env: Record<string, string> = {},
  via: "spawn" | "fork" = "spawn",
  within: readonly string[] = [],
): Started {
  const bare = { PATH: "/usr/bin:/bin", HOME: scratch("user"), GAVROVESK_KICAD_CLI: "/none" };
  const options = { env: { ...bare, GAVROVESK_LIBRARY_SCOPE: "projects", ...env } };
  const [program, ...words] = [...within, process.execPath, MAIN, ...args];
  const child = via === "fork" ? fork(MAIN, args, { ...options, silent: true }) : spawn(program!, words, options);
  let out = "";
  let err = "";
  child.stderr!.on("data", (data) => (err += data));
  child.stdout!.on("data", (data) => (out += data));
  const ended = new Promise<{ code: number | null; out: string; err: string }>((resolve) =>
    child.on("close", (code) => resolve({ code, out, err })),
  );
  const line = (pattern: RegExp) =>
    new Promise<string>((resolve, reject) => {
      const look = () => {
        const found = pattern.exec(out);
        if (found) resolve(found[1]!);
      };
      child.stdout!.on("data", look);
      void ended.then(() => reject(new Error(`It ended: ${out}${err}`)));
      look();
    });
  const started = { child, out: () => out, line, ended };
  running.push(started);
  return started;
}

/** What it prints once it serves, with its port. */
export const READY = /^Gavro Vesk hub on http:\/\/127\.0\.0\.1:(\d+).*\n/m;
