// Runs agent programs that speak the Agent Client Protocol, version 1. One process and one session serve a chat; a new
// process loads the session again where the program can, and else opens a new one that gets the standing instructions
// with its first message. The program reads and writes files itself and asks permission, which the hub's gate answers.

import { countOf, filled, isRecord, isText, type Json, listOf, numberOrNull, recordOf } from "@gavrovesk/protocol/json";
import type { AgentOption } from "@gavrovesk/protocol/wire/agents";
import { AcpCalls } from "./acp-calls.js";
import { apiMessage, failureWords, isSignedOut, noteIn, tellsOfFailure } from "./acp-failures.js";
import { JsonRpc } from "./jsonrpc.js";
import { AgentProcess } from "./process.js";
import { namesTools } from "./program-env.js";
import type { Driver, DriverEvent, DriverListener, DriverOptions, Harness, TurnOptions, TurnStatus } from "./types.js";

const NO_CLIENT_METHODS = { fs: { readTextFile: false, writeTextFile: false }, terminal: false };

/** After this long a silence, what the program said between turns is a whole message. */
const PAUSE_MS = 1000;

const OTHER_PROTOCOL =
  "Does it speak the Agent Client Protocol? Many programs need an argument for that, such as “acp”.";

/** One program process and what is known of it. */
interface Connection {
  proc: AgentProcess;
  rpc: JsonRpc;
  canLoad: boolean;
  /** The program can reach an MCP server over HTTP. */
  httpMcp: boolean;
  /** What the program calls itself. */
  name?: string | undefined;
  version: string | null;
  /** The session's models are no configuration option but a list of their own, as in the protocol's early form. */
  listsModels?: boolean;
  /** The process has the chat's session open. */
  ready: boolean;
  /** Called for each message while somebody watches for silence. */
  heard?: (() => void) | undefined;
}

interface Turn {
  interrupting: boolean;
  /** The message has gone out, so there is something to cancel. */
  prompting: boolean;
  /** The program did not wind down after an interrupt and was ended for it. */
  ended: boolean;
  /** The program told of a failure, whatever it ends the turn with. */
  failed?: boolean;
}

/** Context use as the program last reported it. */
interface ContextUse {
  used: number | null;
  size: number | null;
  /** US dollars. */
  cost: number | null;
}

export class AcpDriver implements Driver {
  /** How long an interrupted turn may take to wind down before its program is ended. */
  interruptGraceMs = 5000;
  /** How long a program may say nothing while it starts or opens a session. */
  silenceMs = 60_000;

  private readonly listeners: DriverListener[] = [];
  private conn: Connection | undefined;
  private sessionId: string | null;
  /** The next message carries the standing instructions. */
  private needsContext: boolean;
  /** The last program ended while it loaded the session, maybe because of it: the next one opens a new session. */
  private lost = false;
  private turn: Turn | undefined;
  /** A loaded session replays its history, which is no news. */
  private replaying = false;
  /** Reply text since the last finished piece. */
  private text = "";
  /** The piece that this text ends with. */
  private lastPiece = "";
  /** Runs while the program speaks between turns, where nothing else ends what it says. */
  private spoken: NodeJS.Timeout | undefined;
  private readonly calls = new AcpCalls();
  private ctx: ContextUse | undefined;
  private options: AgentOption[] = [];
  /** Settles when every process that was given up is gone. */
  private ending: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly harness: Harness,
    private readonly opts: DriverOptions,
  ) {
    this.sessionId = opts.sessionId;
    this.needsContext = opts.sessionId === null;
  }

  onEvent(listener: DriverListener): void {
    this.listeners.push(listener);
  }

  send(text: string, options: TurnOptions): void {
    const turn = { interrupting: false, prompting: false, ended: false };
    this.turn = turn;
    this.run(turn, text, options).catch((error: Error) => {
      if (isSignedOut(error)) this.tell({ type: "signed.out" });
      this.endTurn(turn, "failed", turn.ended ? undefined : failureWords(this.harness.label, error));
    });
  }

  /** Also ends a turn whose message has not gone out yet; it is not sent then. */
  interrupt(): void {
    const { turn, conn, sessionId } = this;
    if (!turn || turn.interrupting) return;
    turn.interrupting = true;
    if (turn.prompting) conn?.rpc.notify("session/cancel", { sessionId });
    const timer = setTimeout(() => {
      if (this.turn !== turn || !this.conn) return;
      turn.ended = true;
      void this.conn.proc.end();
    }, this.interruptGraceMs);
    timer.unref();
  }

  resumable(): boolean {
    return this.conn?.canLoad ?? true;
  }

  async stop(): Promise<void> {
    this.turn = undefined;
    this.disconnect(new Error("stopped"));
    await this.ending;
  }

  /** The whole turn, step by step; an interrupt that comes before the message has gone out ends it there. */
  private async run(turn: Turn, text: string, options: TurnOptions): Promise<void> {
    const goesOn = () => {
      if (turn.interrupting) this.endTurn(turn, "interrupted");
      return this.turn === turn;
    };
    const conn = this.conn && !this.conn.proc.ended ? this.conn : await this.connect();
    if (!goesOn()) return;
    const sessionId = await this.ensureSession(conn, goesOn);
    if (sessionId === null || !goesOn()) return;
    await this.choose(conn, sessionId, "model", options.model || this.harness.model);
    if (!goesOn()) return;
    await this.choose(conn, sessionId, "thought_level", options.effort);
    if (!goesOn()) return;

    const message = this.needsContext ? `${this.opts.instructions}\n\n${text}` : text;
    this.ctx = undefined;
    turn.prompting = true;
    const prompt = [{ type: "text", text: message }];
    await conn.rpc.request("session/prompt", { sessionId, prompt }, ({ usage, stopReason }) => {
      if (this.turn !== turn) return;
      this.needsContext = false;
      this.reportUsage(usage);
      if (stopReason === "end_turn") this.finish(turn, conn);
      else if (stopReason === "cancelled") this.endTurn(turn, "interrupted");
      else this.endTurn(turn, "failed", `stopped: ${String(stopReason).replaceAll("_", " ")}`);
    });
  }

  /** Some programs tell an error as the last piece of the reply, and end the turn as if all were well. */
  private finish(turn: Turn, { name }: Connection): void {
    if (!turn.failed && noteIn(name, this.lastPiece) !== "Error") {
      this.endTurn(turn, "completed");
      return;
    }
    const words = this.lastPiece.replace(/^Error: /, "").trim();
    this.text = this.text.slice(0, this.text.length - this.lastPiece.length);
    this.endTurn(turn, "failed", apiMessage(words) ?? (words || undefined));
  }

  private async connect(): Promise<Connection> {
    this.disconnect(new Error("replaced"));
    const proc: AgentProcess = new AgentProcess(this.harness, this.opts, this.harness.args, {
      message: (message) => {
        conn.heard?.();
        conn.rpc.receive(message);
      },
      exit: (reason) => {
        if (this.conn === conn) this.conn = undefined;
        conn.rpc.close(new Error(reason));
      },
    });
    const rpc = new JsonRpc((message) => proc.write(message), {
      request: (method, params) => (method === "session/request_permission" ? this.permission(params) : undefined),
      notification: (method, params) => {
        if (method === "session/update" && this.conn === conn && params.sessionId === this.sessionId)
          this.onUpdate(recordOf(params.update));
      },
    });
    const conn: Connection = { proc, rpc, canLoad: false, httpMcp: false, version: null, ready: false };
    this.conn = conn;
    const hello = { protocolVersion: 1, clientCapabilities: NO_CLIENT_METHODS };
    try {
      const greet = () =>
        rpc.request("initialize", hello, ({ agentCapabilities, agentInfo }) => {
          const able = recordOf(agentCapabilities);
          conn.canLoad = able.loadSession === true;
          conn.httpMcp = recordOf(able.mcpCapabilities).http === true;
          conn.name = filled(recordOf(agentInfo).name);
          this.calls.announcesEarly = conn.name === "OpenCode";
          conn.version = filled(recordOf(agentInfo).version) ?? null;
        });
      await this.unlessSilent(conn, greet, OTHER_PROTOCOL);
    } catch (error) {
      // A program that refused may run on, and is of no use.
      if (this.conn === conn) this.disconnect(error as Error);
      throw error;
    }
    if (proc.notice) this.tell({ type: "notice", text: proc.notice });
    return conn;
  }

  /** Gives the process up: nothing that it still says counts. */
  private disconnect(reason: Error): void {
    const { conn } = this;
    if (!conn) return;
    this.conn = undefined;
    this.ending = Promise.all([this.ending, conn.proc.end()]);
    conn.rpc.close(reason);
  }

  /** Ends the program, and fails, when it says nothing for too long while it should answer. */
  private async unlessSilent<T>(conn: Connection, ask: () => Promise<T>, advice = ""): Promise<T> {
    let timer: NodeJS.Timeout | undefined;
    conn.heard = () => {
      clearTimeout(timer);
      timer = setTimeout(() => {
        const seconds = this.silenceMs / 1000;
        const silent = `${this.harness.label} said nothing for ${seconds} seconds while starting. ${advice}`;
        const reason = new Error(silent.trim());
        if (this.conn === conn) this.disconnect(reason);
      }, this.silenceMs);
    };
    conn.heard();
    try {
      return await ask();
    } finally {
      clearTimeout(timer);
      conn.heard = undefined;
    }
  }

  /** The session that is open on this process in the end; null when the turn ended meanwhile. */
  private async ensureSession(conn: Connection, goesOn: () => boolean): Promise<string | null> {
    const { sessionId } = this;
    if (conn.ready && sessionId !== null) return sessionId;
    const place = { cwd: this.opts.cwd, mcpServers: this.mcpServers(conn) };
    if (sessionId !== null && conn.canLoad && !this.lost) {
      this.replaying = true;
      const load = () =>
        conn.rpc.request("session/load", { sessionId, ...place }, ({ configOptions, models }) => {
          this.replaying = false;
          conn.ready = true;
          this.takeOptions(conn, configOptions, models);
        });
      try {
        await this.unlessSilent(conn, load);
        return sessionId;
      } catch (error) {
        if (!goesOn()) return null;
        // The session can't be loaded; a program that is gone can't open a new one either.
        this.lost = this.conn !== conn;
        if (this.lost) throw error;
      } finally {
        this.replaying = false;
      }
    }
    return this.unlessSilent(conn, () =>
      conn.rpc.request("session/new", place, ({ sessionId: opened, configOptions, models }) => {
        if (!isText(opened)) throw new Error(`${this.harness.label} opened no session.`);
        // A session that never got a message is forgotten: a later driver would think that it has the instructions.
        if (!goesOn()) return null;
        this.sessionId = opened;
        this.lost = false;
        conn.ready = true;
        this.needsContext = true;
        this.tell({ type: "session", sessionId: opened, ...(sessionId !== null && { forgot: true }) });
        this.takeOptions(conn, configOptions, models);
        return opened;
      }),
    );
  }

  /** The design tools, for a program that can reach them and does not have them from its environment. */
  private mcpServers({ httpMcp }: Connection): object[] {
    const { mcp } = this.opts;
    if (!mcp || !httpMcp || namesTools(this.harness)) return [];
    const headers = [{ name: "Authorization", value: `Bearer ${mcp.token}` }];
    return [{ type: "http", name: "vesk", url: mcp.url, headers }];
  }

  /** A value that the program does not offer is left: the turn then runs on the program's current one. */
  private async choose(
    conn: Connection,
    sessionId: string,
    category: AgentOption["category"],
    value: string | null | undefined,
  ): Promise<void> {
    const option = this.options.find((each) => each.category === category);
    if (!value || !option || option.current === value || !option.values.some((each) => each.value === value)) return;
    if (conn.listsModels)
      return conn.rpc.request("session/set_model", { sessionId, modelId: value }, () => {
        this.options = [{ ...option, current: value }];
      });
    const change = { sessionId, configId: option.id, value };
    await conn.rpc.request("session/set_config_option", change, ({ configOptions }) =>
      this.setOptions(conn, configOptions),
    );
  }

  /** What a session offers as it opens. */
  private takeOptions(conn: Connection, configOptions: unknown, models: unknown): void {
    conn.listsModels = !Array.isArray(configOptions) && isRecord(models);
    this.setOptions(conn, conn.listsModels ? [modelsAsOption(recordOf(models))] : configOptions);
  }

  private setOptions(conn: Connection, given: unknown): void {
    if (!Array.isArray(given)) return;
    this.options = agentOptions(given);
    this.tell({ type: "options", options: this.options, version: conn.version });
  }

  /**
   * The refusal's words are for the person and do not go to the program. What comes after an interrupt or between turns
   * is not asked of anybody: nothing starts any more.
   */
  private async permission({ toolCall, options }: Json): Promise<object> {
    const cancelled = { outcome: { outcome: "cancelled" } };
    const { turn } = this;
    const over = () => turn === undefined || turn !== this.turn || turn.interrupting;
    if (over()) return cancelled;
    const refusal = await this.opts.gate?.(this.calls.toJudge(recordOf(toolCall)));
    if (over()) return cancelled;
    const wanted = refusal ? ["reject_once", "reject_always"] : ["allow_once", "allow_always"];
    const offered = listOf(options).map(recordOf);
    const chosen = wanted.map((each) => offered.find((option) => option.kind === each)).find(Boolean);
    return chosen ? { outcome: { outcome: "selected", optionId: chosen.optionId } } : cancelled;
  }

  private onUpdate(update: Json): void {
    if (update.sessionUpdate === "config_option_update") {
      if (this.conn) this.setOptions(this.conn, update.configOptions);
      return;
    }
    if (this.replaying) return;
    switch (update.sessionUpdate) {
      case "agent_message_chunk": {
        const { type, text } = recordOf(update.content);
        if (type !== "text" || !isText(text)) return;
        this.lastPiece = noteIn(this.conn?.name, text) === "Info" ? `${text}\n\n` : text;
        this.text += this.lastPiece;
        this.tell({ type: "text.delta", text: this.lastPiece });
        clearTimeout(this.spoken);
        if (!this.turn) this.spoken = setTimeout(() => this.turn || this.flushText(), PAUSE_MS).unref();
        return;
      }
      case "tool_call":
        this.flushText();
        this.tellOfCall(this.calls.begin(update));
        return;
      case "tool_call_update":
        this.tellOfCall(this.calls.update(update));
        return;
      case "usage_update": {
        const cost = recordOf(update.cost);
        this.ctx = {
          used: numberOrNull(update.used),
          size: numberOrNull(update.size),
          cost: cost.currency === "USD" ? numberOrNull(cost.amount) : null,
        };
        return;
      }
      case "plan": {
        const items = listOf(update.entries).map((entry, i) => {
          const { content, status } = recordOf(entry);
          return { id: String(i + 1), text: String(content ?? ""), status: String(status) };
        });
        this.tell({ type: "todos", change: { items } });
        return;
      }
      default:
        if (this.turn && tellsOfFailure(update)) {
          this.flushText();
          this.turn.failed = true;
        }
        this.tell({ type: "alive" });
    }
  }

  private tellOfCall(events: readonly DriverEvent[]): void {
    if (events.length === 0) this.tell({ type: "alive" });
    for (const event of events) this.tell(event);
  }

  private reportUsage(given: unknown): void {
    const { ctx } = this;
    if (!isRecord(given) && !ctx) return;
    const { inputTokens, outputTokens, cachedReadTokens, cachedWriteTokens } = recordOf(given);
    const usage = {
      input: countOf(inputTokens),
      output: countOf(outputTokens),
      cacheRead: countOf(cachedReadTokens),
      cacheWrite: countOf(cachedWriteTokens),
      costUsd: ctx?.cost ?? null,
      model: this.modelNow(),
      context: ctx?.used ?? null,
      contextWindow: ctx?.size ?? null,
    };
    this.tell({ type: "usage", usage });
  }

  private modelNow(): string | null {
    const option = this.options.find(({ category }) => category === "model");
    if (!option) return null;
    return option.values.find(({ value }) => value === option.current)?.name ?? option.current;
  }

  private flushText(): void {
    const { text } = this;
    this.text = this.lastPiece = "";
    if (text.trim() !== "") this.tell({ type: "text", text });
  }

  private endTurn(turn: Turn, status: TurnStatus, error?: string): void {
    if (this.turn !== turn) return;
    this.turn = undefined;
    this.flushText();
    this.calls.clear();
    const ended = turn.interrupting ? "interrupted" : status;
    this.tell({ type: "turn.end", status: ended, ...(error !== undefined && { error }) });
  }

  private tell(event: DriverEvent): void {
    for (const listener of this.listeners) listener(event);
  }
}

function modelsAsOption({ availableModels, currentModelId }: Json): Json {
  const options = listOf(availableModels)
    .map(recordOf)
    .map(({ modelId, name }) => ({ value: modelId, name }));
  return { type: "select", id: "model", name: "Model", category: "model", currentValue: currentModelId, options };
}

/** The session options that the hub keeps: the model and how hard it thinks. */
export function agentOptions(given: readonly unknown[]): AgentOption[] {
  return given.flatMap((each) => {
    const { type, id, name, category, currentValue, options } = recordOf(each);
    if (type !== "select" || (category !== "model" && category !== "thought_level")) return [];
    const values = listOf(options)
      .map(recordOf)
      .flatMap((option) => (option.group === undefined ? [option] : listOf(option.options).map(recordOf)))
      .map(({ value, name }) => ({ value: String(value), name: String(name) }));
    return [{ id: String(id), name: String(name), category, current: String(currentValue), values }];
  });
}
