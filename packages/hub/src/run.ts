// The hub's one way to start an outside program and collect what it prints. `run` never fails: whatever happens comes
// back as a `RunResult`, so callers test `error` and read `stderr` for the reason.

import { type ChildProcess, spawn } from "node:child_process";
import type { Socket } from "node:net";
import { constants, getPriority, setPriority } from "node:os";
import { StringDecoder } from "node:string_decoder";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { type Env, killTree } from "./env.js";

export const MB = 1_048_576;

export interface RunOptions {
  cwd?: string;
  /** The program's whole environment, not merged with the hub's. */
  env?: Env;
  /** 0 or absent: no limit. */
  timeoutMs?: number;
  /** The most bytes that each of the two output streams may carry. */
  maxBuffer?: number;
  /** Ends the program, with all that it started. */
  signal?: AbortSignal | undefined;
  /** Leaves the processor to others first: for work that nobody waits for yet. */
  lowPriority?: boolean | undefined;
}

/** A program with the arguments that stand before all others, as those of `flatpak run` before a Flatpak's. */
export interface Command {
  file: string;
  args: readonly string[];
}

/** A command as it is written in a shell, where no word of it needs quotes. */
export const commandText = ({ file, args }: Command): string => [file, ...args].join(" ");

export interface RunResult {
  /** The exit status; -1 when the program could not start, was stopped or was ended by a signal. */
  code: number;
  /** Present exactly when the run failed. */
  error?: Error;
  crashed?: Ending["crashed"];
  stdout: string;
  stderr: string;
}

export interface FollowOptions extends Omit<RunOptions, "maxBuffer"> {
  /** Written to its input, which is then closed. Without it the program has no input. */
  stdin?: string | undefined;
  /** How long a program that is stopped may tidy up: SIGTERM comes first, and SIGKILL after this time. */
  graceMs?: number;
  /** The arguments are quoted for the Windows command interpreter already. */
  verbatim?: boolean;
  /**
   * What it leaves running may go on writing to its output, unheard. A closed output would end that at its next line.
   */
  leavesServices?: boolean;
}

export interface Ending {
  started: boolean;
  /** The exit status; null when the program could not start, was stopped or was ended by a signal. */
  code: number | null;
  /** Present when it was stopped or was ended by a signal. */
  signal?: NodeJS.Signals;
  /** Present exactly when the run failed. */
  error?: Error;
  /** Present when it failed by a fault of its own, such as a wrong access to memory: another run may succeed. */
  crashed?: true;
}

/**
 * How long a program that has ended may leave its output open. One that it started and left running can hold the
 * streams for ever.
 */
const DRAIN_MS = 1000;

// Each program leads a process group of its own, so the end of the hub does not reach it by itself.
const running = new Set<ChildProcess>();
process.on("exit", () => {
  for (const child of running) killTree(child, "SIGKILL", true);
});

export async function run(
  command: string | Command,
  args: readonly string[],
  options: RunOptions = {},
): Promise<RunResult> {
  const { maxBuffer = MB } = options;
  const program = typeof command === "string" ? command : commandText(command);
  const output = { stdout: { chunks: [] as Buffer[], bytes: 0 }, stderr: { chunks: [] as Buffer[], bytes: 0 } };
  const ending = await follow(command, args, options, (chunk, stream, stop) => {
    const collected = output[stream];
    const room = maxBuffer - collected.bytes;
    if (room > 0) collected.chunks.push(chunk.length > room ? chunk.subarray(0, room) : chunk);
    collected.bytes += chunk.length;
    if (chunk.length > room)
      stop(`${program} wrote more than ${maxBuffer} bytes to its ${stream === "stderr" ? "error" : "output"}`);
  });
  const { code, error, crashed } = ending;
  return {
    code: code ?? -1,
    ...(error && { error }),
    ...(crashed && { crashed }),
    stdout: textOf(output.stdout.chunks),
    stderr: textOf(output.stderr.chunks),
  };
}

/** Runs KiCad once more when it crashed: its zone filler does now and then, on a board that it fills the next time. */
export async function againIfCrashed<Result extends Pick<Ending, "crashed">>(
  start: () => Promise<Result>,
): Promise<Result> {
  const first = await start();
  return first.crashed ? start() : first;
}

/** The signals that end a program for what it did itself. */
const FAULTS = ["SIGSEGV", "SIGABRT", "SIGBUS", "SIGILL", "SIGFPE"] as const;
/** From here on the exit statuses of Windows stand for such faults. */
const WINDOWS_FAULT = 0xc0000000;

/** A program that started another tells its signal as a status, from 128 on. */
const isCrash = ({ code, signal }: Pick<Ending, "code" | "signal">): boolean =>
  (code ?? 0) >= WINDOWS_FAULT || FAULTS.some((fault) => signal === fault || code === 128 + constants.signals[fault]);

/**
 * Runs a program and hands on its output as it comes, keeping none. Never fails. What a program that ends by itself has
 * left running stays.
 */
export function follow(
  command: string | Command,
  args: readonly string[],
  options: FollowOptions,
  onOutput: (chunk: Buffer, stream: "stdout" | "stderr", stop: (reason: string) => void) => void,
): Promise<Ending> {
  const { cwd, env, timeoutMs = 0, signal, lowPriority, stdin, graceMs, verbatim = false } = options;
  const { file, args: first } = typeof command === "string" ? { file: command, args: [] } : command;
  const program = commandText({ file, args: first });
  return new Promise((resolve) => {
    let child: ChildProcess;
    try {
      child = spawn(file, [...first, ...args], {
        cwd,
        env: env ?? process.env,
        stdio: [stdin === undefined ? "ignore" : "pipe", "pipe", "pipe"],
        windowsHide: true,
        windowsVerbatimArguments: verbatim,
        detached: process.platform !== "win32",
      });
    } catch (error) {
      // an argument that no program can be given, such as one with a NUL character
      resolve({ started: false, code: null, error: error as Error });
      return;
    }
    if (child.pid === undefined) {
      // without output to read when no more files can be opened
      child.on("error", (error) => resolve({ started: false, code: null, error }));
      return;
    }
    running.add(child);
    if (lowPriority) lowerPriority(child.pid);
    // a program that ends without reading it
    child.stdin?.on("error", () => {}).end(stdin);

    let stopped: Error | undefined;
    let ended: { status: number | null; signal: NodeJS.Signals | null } | undefined;
    let drain: NodeJS.Timeout | undefined;
    const stop = (reason: string) => {
      if (stopped) return;
      stopped = new Error(reason);
      killTree(child, graceMs ? "SIGTERM" : "SIGKILL", true);
      // Also after its own end, for the rest of its group. Windows has ended them all, and reuses process ids soon.
      if (graceMs && process.platform !== "win32") setTimeout(() => killTree(child, "SIGKILL", true), graceMs).unref();
    };
    const abort = () => stop(`${program} was stopped`);
    if (signal?.aborted) abort();
    signal?.addEventListener("abort", abort);
    for (const stream of ["stdout", "stderr"] as const)
      child[stream]!.on("data", (chunk: Buffer) => onOutput(chunk, stream, stop)).on("error", () => {});
    const timer =
      timeoutMs > 0
        ? setTimeout(() => stop(`${program} was stopped after ${timeoutMs / 1000} seconds`), timeoutMs)
        : undefined;

    let answered = false;
    const answer = () => {
      if (answered) return;
      answered = true;
      running.delete(child);
      clearTimeout(timer);
      clearTimeout(drain);
      signal?.removeEventListener("abort", abort);
      for (const stream of [child.stdout, child.stderr] as Socket[]) {
        if (options.leavesServices && !stopped) stream.removeAllListeners("data").resume().unref();
        else stream.destroy();
      }
      const status = ended?.status ?? null;
      const error =
        stopped ??
        (status === 0
          ? undefined
          : new Error(
              status === null ? `${program} was ended by ${ended?.signal}` : `${program} ended with status ${status}`,
            ));
      const by = ended?.signal ?? (stopped && "SIGTERM");
      const ending = {
        started: true,
        code: stopped ? null : status,
        ...(by && { signal: by }),
        ...(error && { error }),
      };
      resolve({ ...ending, ...(isCrash(ending) && { crashed: true }) });
    };
    // a signal that did not reach it; its end tells the rest
    child.on("error", () => {});
    child.on("exit", (status, signal) => {
      ended = { status, signal };
      clearTimeout(timer);
      // Output that waits in the pipes is read before the answer, even when the hub was busy for longer.
      drain = setTimeout(() => setImmediate(() => answer()), DRAIN_MS);
    });
    child.on("close", () => answer());
  });
}

/**
 * A text with a piece added, cut back to its last `kept` characters once it is twice as long. Cutting it at every piece
 * would copy it each time.
 */
export function keepEnd(text: string, piece: string, kept: number): string {
  const all = text + piece;
  return all.length > 2 * kept ? all.slice(-kept) : all;
}

/** A program that uses more of Node than the installed one has. */
const NODE_TOO_OLD = /^SyntaxError: The requested module 'node:|\[ERR_UNKNOWN_BUILTIN_MODULE\]/;

/**
 * Why a program died, from what it printed: a crash tells where before it tells why. Null where none is told.
 * `needed` is the version of Node that the program is known to need.
 */
export function crashReason(text: string, needed?: string): string | null {
  const why = /^(?:Traceback| {4}at )/m.test(text) && text.match(/^[\w.]+(?: \[\w+\])?: .+$/gm)?.at(-1);
  if (!why) return null;
  const [, node] = /^Node\.js v(\S+)$/m.exec(text) ?? [];
  if (!node || !NODE_TOO_OLD.test(why)) return why;
  // The program's newest version may need more than is known here.
  const known = needed && naturalOrder(node, needed) < 0 ? `: ${needed} or later` : "";
  return `It needs a newer Node.js than ${node}${known}.`;
}

/** Text without what a terminal would not show. */
export const stripAnsi = (text: string): string =>
  text.replace(/\x1b\[[\d;?]*[ -/]*[@-~]|\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)/g, "");

function lowerPriority(pid: number): void {
  try {
    setPriority(pid, Math.max(getPriority(), constants.priority.PRIORITY_BELOW_NORMAL));
  } catch {
    // it has ended already
  }
}

/** A character that the output limit cut in two is left out. */
function textOf(chunks: Buffer[]): string {
  return new StringDecoder("utf8").write(Buffer.concat(chunks));
}
