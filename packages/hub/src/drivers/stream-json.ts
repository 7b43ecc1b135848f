// Runs agent programs that take their conversation as JSON lines and print their progress as JSON lines. One process
// serves a chat for as long as its model and effort stay; every further one resumes the chat's session. The chat's
// token is only ever in private files: a command line can be read by every user of the machine.

import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { countOf, isRecord, isText, type Json } from "@gavrovesk/protocol/json";
import { killTree, spawnCommand } from "../env.js";
import { privateFile, writePrivate } from "./private-files.js";
import { AgentProcess } from "./process.js";
import { isFailure, StreamLines } from "./stream-lines.js";
import type { Driver, DriverEvent, DriverListener, DriverOptions, Harness, TurnOptions } from "./types.js";

const HOOK_SECONDS = 120;
const PRE_HOOK_SECONDS = 30;

/** What one process is started with. */
interface Choice {
  model: string | null;
  effort: string | null;
}

export class StreamJsonDriver implements Driver {
  /** How long an interrupted turn may take to wind down before its program is ended. */
  interruptGraceMs = 5000;

  private readonly listeners: DriverListener[] = [];
  private proc: AgentProcess | undefined;
  private procChoice: Choice = { model: null, effort: null };
  private lines = new StreamLines();
  /** The process was asked to resume a session and has not said yet that it did. */
  private resuming = false;
  /** It was started without the chat's session, which an earlier one did not know. */
  private forgot = false;
  private sessionId: string | null;
  private inTurn = false;
  private interrupting = false;
  /** The running turn's message. */
  private message = "";
  /** Messages sent, so that an interrupt's timer never ends a later turn. */
  private sent = 0;
  /** Text streamed since the last finished text or tool call. */
  private partial = "";
  /** Tokens in the model's context at its latest call. */
  private context: number | null = null;
  private settingsFile: string | undefined;
  private mcpFile: string | undefined;
  private instructionsFile: string | undefined;
  /** Settles when every process that was given up is gone. */
  private ending: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly harness: Harness,
    private readonly opts: DriverOptions,
  ) {
    this.sessionId = opts.sessionId;
  }

  onEvent(listener: DriverListener): void {
    this.listeners.push(listener);
  }

  send(text: string, turn: TurnOptions): void {
    const choice = { model: turn.model || this.harness.model || null, effort: turn.effort || null };
    const { model, effort } = this.procChoice;
    if (this.proc?.ended || choice.model !== model || choice.effort !== effort) this.endProcess();
    if (!this.proc) this.start(choice, this.sessionId);
    this.inTurn = true;
    this.interrupting = false;
    this.message = text;
    this.sent += 1;
    this.lines.newTurn();
    this.writeMessage();
  }

  interrupt(): void {
    const { proc, sent } = this;
    if (!proc || !this.inTurn) return;
    this.interrupting = true;
    proc.write({ type: "control_request", request_id: `int-${Date.now()}`, request: { subtype: "interrupt" } });
    const timer = setTimeout(() => {
      if (proc === this.proc && this.inTurn && sent === this.sent) void proc.end();
    }, this.interruptGraceMs);
    timer.unref();
  }

  resumable(): boolean {
    return this.sessionId !== null;
  }

  async stop(): Promise<void> {
    this.inTurn = false;
    this.endProcess();
    for (const file of [this.settingsFile, this.mcpFile, this.instructionsFile])
      if (file) rmSync(file, { force: true });
    this.settingsFile = this.mcpFile = this.instructionsFile = undefined;
    await this.ending;
  }

  /** Gives the process up: nothing that it still says counts. */
  private endProcess(): void {
    if (!this.proc) return;
    this.ending = Promise.all([this.ending, this.proc.end()]);
    this.proc = undefined;
  }

  private start(choice: Choice, sessionId: string | null): void {
    const { opts } = this;
    this.settingsFile ??= writeSettingsFile(opts);
    this.mcpFile ??= writeMcpConfigFile(opts);
    if (process.platform === "win32") this.instructionsFile ??= writeInstructionsFile(opts);
    const args = streamArgs(
      { ...this.harness, model: undefined },
      { ...opts, sessionId, ...choice },
      this.settingsFile,
      this.mcpFile,
      this.instructionsFile,
    );
    const proc: AgentProcess = new AgentProcess(this.harness, opts, args, {
      message: (line) => {
        if (proc === this.proc) this.read(line);
      },
      exit: (reason) => {
        if (proc === this.proc) this.exited(reason);
      },
    });
    this.proc = proc;
    this.procChoice = choice;
    this.lines = new StreamLines(this.harness.label);
    this.resuming = sessionId !== null;
    this.forgot = sessionId !== this.sessionId;
  }

  private writeMessage(): void {
    const content = [{ type: "text", text: this.message }];
    this.proc!.write({ type: "user", message: { role: "user", content } });
  }

  private read(line: Json): void {
    if (line.type === "system" && line.subtype === "init") this.resuming = false;
    if (line.type === "result" && isFailure(line) && this.startAfresh()) return;
    if (line.type === "assistant" && !isText(line.parent_tool_use_id) && isRecord(line.message)) {
      const { usage } = line.message;
      if (isRecord(usage))
        this.context =
          countOf(usage.input_tokens) +
          countOf(usage.cache_read_input_tokens) +
          countOf(usage.cache_creation_input_tokens);
    }
    const events = this.lines.parse(line);
    if (events.length === 0) this.emit({ type: "alive" });
    for (const event of events)
      this.emit(event.type === "usage" ? { ...event, usage: { ...event.usage, context: this.context } } : event);
  }

  private exited(reason: string): void {
    if (this.startAfresh()) return;
    this.proc = undefined;
    this.emit({ type: "turn.end", status: "failed", error: reason });
  }

  /**
   * A program that no longer knows the chat's session gives up before its "init" line. It is started once more without
   * the session, which is only forgotten when that works.
   */
  private startAfresh(): boolean {
    if (!this.resuming || !this.inTurn || this.interrupting) return false;
    this.endProcess();
    try {
      this.start(this.procChoice, null);
    } catch {
      return false;
    }
    this.writeMessage();
    return true;
  }

  private emit(event: DriverEvent): void {
    let reported = event;
    if (event.type === "session") {
      this.sessionId = event.sessionId;
      if (this.forgot) reported = { ...event, forgot: true };
      this.forgot = false;
    } else if (event.type === "text.delta") this.partial += event.text;
    else if (event.type === "text" || event.type === "tool.start") this.partial = "";
    else if (event.type === "turn.end") {
      if (!this.inTurn) return;
      this.inTurn = false;
      const text = this.partial;
      this.partial = "";
      if (text.trim() !== "") this.tell({ type: "text", text });
      if (this.interrupting) reported = { type: "turn.end", status: "interrupted" };
      this.interrupting = false;
    }
    this.tell(reported);
  }

  private tell(event: DriverEvent): void {
    for (const listener of this.listeners) listener(event);
  }
}

/** The command line of one process. */
export function streamArgs(
  harness: Pick<Harness, "args" | "efforts"> & { model?: string | undefined },
  options: Pick<DriverOptions, "instructions" | "sessionId"> & Partial<Choice>,
  settingsFile: string,
  mcpFile?: string,
  instructionsFile?: string,
): string[] {
  const { sessionId, effort } = options;
  const model = options.model || harness.model;
  return [
    "-p",
    ...["--input-format", "stream-json"],
    ...["--output-format", "stream-json"],
    "--verbose",
    "--include-partial-messages",
    ...["--settings", settingsFile],
    ...(mcpFile ? ["--mcp-config", mcpFile, "--allowedTools", "mcp__vesk"] : []),
    "--strict-mcp-config",
    ...(instructionsFile
      ? ["--append-system-prompt-file", instructionsFile]
      : ["--append-system-prompt", options.instructions]),
    ...(sessionId ? ["--resume", sessionId] : []),
    ...(model ? ["--model", model] : []),
    ...(effort && harness.efforts?.some(({ value }) => value === effort) ? ["--effort", effort] : []),
    // The chat's own mode governs.
    ...["--disallowedTools", "EnterPlanMode,ExitPlanMode"],
    ...harness.args,
  ];
}

/** An HTTP hook as the program reads it; `timeout` is in seconds. */
interface Hook {
  type: "http";
  url: string;
  timeout: number;
  headers?: { Authorization: string };
}

type HookEntry = { matcher: "*"; hooks: (Hook & { onFailure?: "block" })[] };

export interface AgentHookSettings {
  hooks: { PostToolUse: HookEntry[]; PreToolUse?: HookEntry[] };
}

export interface AgentMcpConfig {
  mcpServers: {
    vesk: { type: "http"; url: string; headers: { Authorization: string }; alwaysLoad: true };
  };
}

export function streamSettings({ hookUrl, preHookUrl }: DriverOptions): AgentHookSettings {
  const entry = (hook: HookEntry["hooks"][number]): HookEntry[] => [{ matcher: "*", hooks: [hook] }];
  return {
    hooks: {
      PostToolUse: entry(hubHook(hookUrl, HOOK_SECONDS)),
      ...(preHookUrl && { PreToolUse: entry({ ...hubHook(preHookUrl, PRE_HOOK_SECONDS), onFailure: "block" }) }),
    },
  };
}

/** The agent is shown the address of a hook that failed, so the key goes into a header. */
export function hubHook(address: string, timeout: number): Hook {
  const url = new URL(address);
  const key = url.searchParams.get("key");
  url.searchParams.delete("key");
  return { type: "http", url: url.href, timeout, ...(key && { headers: { Authorization: `Bearer ${key}` } }) };
}

export function streamMcpConfig({ url, token }: NonNullable<DriverOptions["mcp"]>): AgentMcpConfig {
  const headers = { Authorization: `Bearer ${token}` };
  // Loaded up front, not found through the program's tool search.
  return { mcpServers: { vesk: { type: "http", url, headers, alwaysLoad: true } } };
}

export const writeSettingsFile = (options: DriverOptions): string =>
  privateFile(options, "agent-settings", streamSettings(options));

export const writeMcpConfigFile = (options: DriverOptions): string | undefined =>
  options.mcp && privateFile(options, "agent-mcp", streamMcpConfig(options.mcp));

/** The instructions hold line breaks, which a Windows command line can't always carry. */
export const writeInstructionsFile = (options: DriverOptions): string =>
  writePrivate(options, `agent-prompt-${randomUUID()}.txt`, options.instructions);

/** The version of an installed program ("2.1.303"), or null when it can't be learned. */
export function agentVersion(
  command: string,
  env: Record<string, string> = {},
  timeoutMs = 5000,
): Promise<string | null> {
  return new Promise((resolve) => {
    const child = (() => {
      try {
        return spawnCommand(command, ["--version"], {
          env: { ...process.env, ...env },
          stdio: ["ignore", "pipe", "ignore"],
          detached: process.platform !== "win32",
        });
      } catch {
        return null;
      }
    })();
    if (!child) return resolve(null);
    let output = "";
    child.stdout!.setEncoding("utf8").on("data", (text: string) => {
      output += text;
    });
    const timer = setTimeout(() => {
      // A wrapper script's children go with it.
      killTree(child, "SIGKILL", true);
      resolve(null);
    }, timeoutMs);
    const answer = (version: string | null) => {
      clearTimeout(timer);
      resolve(version);
    };
    child.on("error", () => answer(null));
    child.on("close", (code) => answer((code === 0 && /^\s*(\d+\.\d+\.\d+)/.exec(output)?.[1]) || null));
  });
}

/**
 * Whether a program of this version refuses a tool call when the hub does not answer its pre-tool hook. Without
 * `refusesFrom` every version does.
 */
export function blocksOnFailure(version: string, refusesFrom?: string): boolean {
  const ordinal = (text: string) => text.split(".").reduce((sum, part) => sum * 100_000 + Number(part), 0);
  return refusesFrom === undefined || ordinal(version) >= ordinal(refusesFrom);
}
