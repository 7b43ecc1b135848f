// An agent program at work: JSON lines in both directions, and an end that leaves nothing of it running. The program
// leads a process group of its own, so the end of the hub does not reach it by itself.

import type { ChildProcess } from "node:child_process";
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import type { Readable } from "node:stream";
import { StringDecoder } from "node:string_decoder";
import { setTimeout as wait } from "node:timers/promises";
import { isRecord, type Json } from "@gavrovesk/protocol/json";
import { neededNode } from "../agents/templates.js";
import { killTree, spawnCommand } from "../env.js";
import { crashReason } from "../run.js";
import { directToHub, startError } from "./driver.js";
import { programEnv } from "./program-env.js";
import type { DriverOptions, Harness } from "./types.js";

/** How long a program that was asked to end, and all that it started, may take before it is killed. */
const END_MS = 2000;
/** How long killed processes may take to be gone. */
const KILL_MS = 2000;
const POLL_MS = 20;
/**
 * How long the output of a program that has ended may stay open: something that left its group can hold it for ever.
 */
const DRAIN_MS = 1000;
const TAIL = 2000;

const running = new Set<ChildProcess>();
process.on("exit", () => {
  for (const child of running) killTree(child, "SIGKILL", true);
});

export interface AgentListener {
  /** One JSON object that the program printed; other lines are dropped. */
  message(message: Json): void;
  /** Comes once, after the last message and when nothing of the program runs any more. */
  exit(reason: string): void;
}

export class AgentProcess {
  /** The program itself has ended, though its last lines may still be on their way. */
  ended = false;
  /** For the person: why the program has no design tools. */
  readonly notice: string | undefined;
  private readonly child: ChildProcess;
  private readonly headersFile: string | undefined;
  private errors = "";
  private ending: Promise<void> | undefined;
  /** Processes of the group that outlived the program. */
  private members: string[] = [];

  /** Throws when the system can't be given the command line. */
  constructor(harness: Harness, options: DriverOptions, args: readonly string[], listener: AgentListener) {
    const { env, headersFile, notice } = programEnv(harness, options);
    this.headersFile = headersFile;
    this.notice = notice;
    const child = spawnCommand(harness.command, args, {
      cwd: options.cwd,
      env: directToHub({ ...process.env, ...env, ...options.env }),
      stdio: "pipe",
      detached: process.platform !== "win32",
    });
    this.child = child;
    running.add(child);
    const closed = new Promise<void>((resolve) => child.once("close", () => resolve()));

    readLines(child.stdout!, (line) => {
      const message = parsed(line);
      if (message) listener.message(message);
    });
    child.stderr!.setEncoding("utf8").on("data", (text: string) => {
      this.errors = (this.errors + text).slice(-TAIL);
    });
    // A program that is gone shows through its exit.
    for (const stream of [child.stdin!, child.stdout!, child.stderr!]) stream.on("error", () => {});

    child.on("error", (error) => {
      if (child.pid !== undefined) return;
      this.ended = true;
      this.forget();
      // The system's error for a missing folder reads as if the program were missing.
      const folder = existsSync(options.cwd) ? undefined : new Error(`there is no folder ${options.cwd}`);
      listener.exit(startError(harness, folder ?? error));
    });
    child.on("exit", async (code, signal) => {
      this.ended = true;
      await this.end();
      await orLater(closed, DRAIN_MS);
      child.stdout!.destroy();
      child.stderr!.destroy();
      listener.exit(
        `${harness.command} exited (${signal ?? code}) ${lastWords(this.errors, neededNode(harness))}`.trim(),
      );
    });
  }

  write(message: Json): void {
    this.child.stdin!.write(`${JSON.stringify(message)}\n`);
  }

  /** Ends the program with everything it started; settles when that is gone. */
  end(): Promise<void> {
    this.ending ??= this.endAll();
    return this.ending;
  }

  private async endAll(): Promise<void> {
    const { child } = this;
    for (const [signal, patience] of [["SIGTERM", END_MS] as const, ["SIGKILL", KILL_MS] as const]) {
      if (!this.runs()) break;
      killTree(child, signal, true);
      const until = performance.now() + patience;
      while (this.runs() && performance.now() < until) await wait(POLL_MS);
    }
    this.forget();
  }

  private forget(): void {
    running.delete(this.child);
    if (this.headersFile) rmSync(this.headersFile, { force: true });
  }

  /** Whether anything is left of the program and its process group. */
  private runs(): boolean {
    const { pid, exitCode, signalCode } = this.child;
    if (pid === undefined) return false;
    if (exitCode === null && signalCode === null) return true;
    if (process.platform === "win32") return false;
    try {
      process.kill(-pid, 0);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EPERM") return false;
    }
    if (process.platform !== "linux") return true;
    // Dead processes stay in their group until the system's first process collects them: in a container maybe never.
    // Looking through all processes takes a while, so those found are watched first.
    this.members = this.members.filter((id) => runsIn(pid, id));
    if (this.members.length === 0)
      this.members = readdirSync("/proc").filter((id) => /^\d+$/.test(id) && runsIn(pid, id));
    return this.members.length > 0;
  }
}

/** Whether a process is of a group and alive. */
function runsIn(group: number, id: string): boolean {
  try {
    // "42 (name) state parent group …", where the name may hold anything
    const stat = readFileSync(`/proc/${id}/stat`, "latin1");
    const [state, , pgrp] = stat.slice(stat.lastIndexOf(")") + 2).split(" ");
    return Number(pgrp) === group && state !== "Z" && state !== "X";
  } catch {
    return false; // gone meanwhile
  }
}

/** Waits for something, but not for long. What has arrived by then is read first, even when the hub was busy. */
function orLater(done: Promise<void>, ms: number): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => setImmediate(resolve), ms);
    done.then(() => {
      clearTimeout(timer);
      resolve();
    });
  });
}

/** What a program printed as it died, the reason first: the person reads the first line. */
function lastWords(errors: string, node: string | undefined): string {
  const text = errors.trim();
  const why = crashReason(text, node);
  return why && !text.startsWith(why) ? `${why}\n${text}` : text;
}

/** Lines end at "\n" only: Node's own reader also ends them at U+2028, which JSON texts may hold. */
function readLines(stream: Readable, onLine: (line: string) => void): void {
  const decoder = new StringDecoder("utf8");
  let pieces: string[] = [];
  stream.on("data", (chunk: Buffer) => {
    const [first, ...lines] = decoder.write(chunk).split("\n");
    pieces.push(first!);
    for (const next of lines) {
      onLine(pieces.join(""));
      pieces = [next];
    }
  });
  stream.on("end", () => onLine(pieces.join("")));
}

function parsed(line: string): Json | undefined {
  try {
    const message: unknown = JSON.parse(line);
    return isRecord(message) ? message : undefined;
  } catch {
    return undefined;
  }
}
