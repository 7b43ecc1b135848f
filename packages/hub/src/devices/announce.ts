// Announces the device front on the local network with DNS-SD, so that phones and other computers find it. The system's
// own tool does it, as a child that ends with the hub even when the hub is killed.

import { type ChildProcessByStdio, spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";

export const SERVICE_TYPE = "_gavrovesk._tcp";

export interface Command {
  program: string;
  args: readonly string[];
}

export interface AnnounceOptions {
  /** The computer's name. */
  name: string;
  port: number;
  system?: NodeJS.Platform;
  /** Where problems are told. */
  log?: (problem: string) => void;
}

const MAX_NAME_BYTES = 63;
const LONG_RUN_MS = 60_000;
const FIRST_DELAY_MS = 2000;
const LONGEST_DELAY_MS = 60_000;

/** Announces the front until the answered function is called or the hub ends. */
export function announce({ name, port, system = process.platform, log = warn }: AnnounceOptions): () => void {
  const command = announceCommand(system, name, port);
  return command === null ? () => {} : keepRunning(command, log);
}

const warn = (problem: string) => console.warn(`Not announced on the network: ${problem}`);

/** The system's tool and its arguments; null where there is none. */
export function announceCommand(system: NodeJS.Platform, name: string, port: number): Command | null {
  const instance = instanceName(name);
  if (system === "darwin")
    return { program: "dns-sd", args: ["-R", instance, SERVICE_TYPE, "local", `${port}`, "v=1"] };
  if (system === "linux") return { program: "avahi-publish-service", args: [instance, SERVICE_TYPE, `${port}`, "v=1"] };
  return null;
}

/** A computer's name as DNS-SD takes it: at most 63 bytes, no character cut in two. */
export function instanceName(name: string): string {
  let instance = "";
  let bytes = 0;
  for (const letter of name.replace(/\p{Cc}/gu, "").trim()) {
    bytes += Buffer.byteLength(letter);
    if (bytes > MAX_NAME_BYTES) break;
    instance += letter;
  }
  return instance.trim() || "Vesk";
}

/**
 * Runs the program given as arguments until it ends, or until the standard input gets a line or closes, as it does
 * however the hub ends. Exits with the program's own status: 127 when there is no such program.
 */
const WATCH = `
exec 3<&0
"$@" </dev/null 2>&1 3<&- &
program=$!
{ read -r line <&3; kill "$program"; } >/dev/null 2>&1 &
watch=$!
exec 3<&-
wait "$program"
status=$?
kill "$watch" 2>/dev/null
exit "$status"
`;

/** Starts a program that can't outlive this process. */
export function tied({ program, args }: Command): ChildProcessByStdio<Writable, Readable, null> {
  return spawn("/bin/sh", ["-c", WATCH, "sh", program, ...args], { stdio: ["pipe", "pipe", "ignore"] });
}

/** Runs a command, again whenever it stops on its own, until the answered function is called. */
export function keepRunning(command: Command, log: (problem: string) => void): () => void {
  let stopped = false;
  let delay = 0;
  let restart: NodeJS.Timeout | undefined;
  let child: ReturnType<typeof tied>;

  const start = () => {
    const started = Date.now();
    let said = "";
    child = tied(command);
    child.on("error", (error) => log(`${command.program}: ${error.message}`));
    if (child.pid === undefined) return; // it has no streams then
    child.stdin.on("error", () => {}); // it ended first
    child.stdout.setEncoding("utf8").on("data", (chunk: string) => {
      said = lastLine(chunk) || said;
    });
    child.on("close", (status) => {
      child.stdin.end();
      if (stopped) return;
      if (status === 127) return log(`${command.program} is not installed.`);
      delay = nextDelay(delay, Date.now() - started);
      if (delay === FIRST_DELAY_MS) log(`${command.program} stopped${said && `: ${said}`}`);
      restart = setTimeout(start, delay).unref();
    });
  };
  start();

  return () => {
    stopped = true;
    clearTimeout(restart);
    child.stdin?.end();
  };
}

/** How long to wait before the next start: none after a long run, else twice as long as before. */
export function nextDelay(previous: number, ranMs: number): number {
  return ranMs > LONG_RUN_MS ? 0 : Math.min(Math.max(2 * previous, FIRST_DELAY_MS), LONGEST_DELAY_MS);
}

/** Without the time that dns-sd writes before its lines. */
const lastLine = (chunk: string) =>
  chunk
    .trim()
    .split("\n")
    .at(-1)!
    .replace(/^\d\d:\d\d:\d\d\.\d+\s+/, "");
