// Carries out install plans. Each runner answers how its program ended; none fails because the program did.

import { mkdir, rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { StringDecoder } from "node:string_decoder";
import { setTimeout as wait } from "node:timers/promises";
import { fetchHttps } from "../download.js";
import { alive, type Env, launch, quoteWords, shQuote } from "../env.js";
import { readOrNull, readTextOrNull } from "../files.js";
import { follow, keepEnd } from "../run.js";
import type { InstallStep, ScriptPlan } from "./plans.js";
import { LOGIN_SHELL } from "./terminal.js";

export interface StepResult {
  /** Null when it was ended by a signal, was cancelled, did not start, or left no status. */
  code: number | null;
  /** The end of what it printed, or why it did not run. */
  output: string;
}

export interface Followed {
  signal?: AbortSignal | undefined;
  onOutput?: ((text: string) => void) | undefined;
}

export const CANCELED = "Canceled";

const KEPT_CHARACTERS = 100_000;
/** How long a cancelled installer may tidy up. */
const GRACE_MS = 5000;

/** Fails only for an argument that a Windows command file can't be given. */
export async function runFollowed(
  step: InstallStep,
  options: Followed & { env?: Env; cwd?: string; stdin?: string } = {},
): Promise<StepResult> {
  const { signal, onOutput, stdin, cwd = homedir() } = options;
  if (signal?.aborted) return { code: null, output: CANCELED };
  const env = { ...(options.env ?? process.env), ...step.env };
  const { file, args, verbatim } = launch(step.file, step.args, env);
  const decoders = { stdout: new StringDecoder(), stderr: new StringDecoder() };
  let output = "";
  const how = { cwd, env, signal, stdin, verbatim, graceMs: GRACE_MS, leavesServices: true };
  const { started, code, error } = await follow(file, args, how, (chunk, stream) => {
    const text = decoders[stream].write(chunk);
    output = keepEnd(output, text, KEPT_CHARACTERS);
    onOutput?.(text);
  });
  return { code, output: started ? output.slice(-KEPT_CHARACTERS) : error!.message };
}

/** Fetches a maker's install script and runs it. The makers publish no digests: HTTPS is all that vouches for it. */
export async function runScript(plan: ScriptPlan, folder: string, options: Followed = {}): Promise<StepResult> {
  const text = await (await fetchHttps(plan.url, options.signal)).text();
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const file = join(folder, `install-${process.pid}-${Date.now()}.${plan.shell === "bash" ? "sh" : "ps1"}`);
  const step =
    plan.shell === "bash"
      ? { file: "bash", args: [file] }
      : {
          file: "powershell.exe",
          args: ["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass", "-File", file],
        };
  try {
    await writeFile(file, text, { mode: 0o700 });
    return await runFollowed({ ...step, env: plan.env }, options);
  } finally {
    await rm(file, { force: true });
  }
}

export interface TerminalOptions extends Followed {
  /** Opens a `.command` file in Terminal. */
  open(file: string): Promise<void>;
  pollMs?: number;
  /** How long Terminal may take to start the program. */
  startMs?: number;
}

interface TerminalFiles {
  log: string;
  pid: string;
  status: string;
}

/** Runs a step in a window of macOS's Terminal, and follows it through the files that the window writes. */
export async function runInTerminal(step: InstallStep, folder: string, options: TerminalOptions): Promise<StepResult> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const stem = join(folder, `terminal-${process.pid}-${Date.now()}`);
  const files = { log: `${stem}.log`, pid: `${stem}.pid`, status: `${stem}.status`, command: `${stem}.command` };
  try {
    await writeFile(files.command, terminalScript(step, files), { mode: 0o700 });
    await options.open(files.command);
    return await watchTerminal(files, options);
  } finally {
    await Promise.allSettled(Object.values(files).map((file) => rm(file, { force: true })));
  }
}

/** `script` logs what the program shows and leaves it the window's terminal, where sudo can ask for the password. */
export function terminalScript({ file, args }: InstallStep, { log, pid, status }: TerminalFiles): string {
  const noteOwnId = `echo $$ > ${shQuote(pid)}; exec "$0" "$@"`;
  const whole = shQuote(`${status}.tmp`);
  return [
    "#!/bin/sh",
    'cd "$HOME"',
    `/usr/bin/script -q -F ${shQuote(log)} /bin/sh -c ${quoteWords([noteOwnId, file, ...args])}`,
    `echo $? > ${whole} && mv ${whole} ${shQuote(status)}`,
    LOGIN_SHELL,
    "",
  ].join("\n");
}

/** For how many polls the program may be gone before its status is written. */
const GONE_POLLS = 5;

async function watchTerminal(files: TerminalFiles, options: TerminalOptions): Promise<StepResult> {
  const { signal, onOutput, pollMs = 500, startMs = 120_000 } = options;
  const opened = Date.now();
  const decoder = new StringDecoder();
  let [output, read, gone] = ["", 0, 0];
  const without = (why: string) => ({ code: null, output: `${output}\n${why}` });
  for (;;) {
    await wait(pollMs);
    const pid = Number(await readTextOrNull(files.pid));
    if (signal?.aborted) {
      if (pid > 0) interrupt(pid);
      return without(CANCELED);
    }
    // before the log, which is whole once there is a status
    const status = await readTextOrNull(files.status);
    const log = await readOrNull(files.log);
    if (log && log.length > read) {
      const text = decoder.write(log.subarray(read));
      read = log.length;
      output = (output + text).slice(-KEPT_CHARACTERS);
      onOutput?.(text);
    }
    if (status !== null) return { code: Number.parseInt(status, 10), output };
    if (!(pid > 0) && Date.now() - opened >= startMs) return without("Terminal did not start the install.");
    if (pid > 0 && !alive(pid) && ++gone === GONE_POLLS) return without("The Terminal window was closed.");
  }
}

/** As Ctrl-C in its window would. */
function interrupt(pid: number): void {
  try {
    process.kill(pid, "SIGINT");
  } catch {
    // it has ended, or runs as root by now
  }
}

export interface DialogOptions {
  /** Whether the tool is there now. */
  done(): Promise<boolean>;
  signal?: AbortSignal | undefined;
  timeoutMs?: number;
  pollMs?: number;
}

/**
 * Opens Apple's installer dialog and waits for the tool. A cancel leaves the dialog open: it is the person's to close.
 */
export async function waitForInstaller(step: InstallStep, options: DialogOptions): Promise<StepResult> {
  const { done, signal, timeoutMs = 7_200_000, pollMs = 5000 } = options;
  const opened = await runFollowed(step);
  if (opened.code !== 0 && !/already installed/i.test(opened.output)) return opened;
  for (const end = Date.now() + timeoutMs; Date.now() < end; await wait(pollMs)) {
    if (signal?.aborted) return { code: null, output: CANCELED };
    if (await done()) return { code: 0, output: opened.output };
  }
  return { code: null, output: "The installer did not finish in two hours." };
}
