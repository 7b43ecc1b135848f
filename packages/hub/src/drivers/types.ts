// What the hub and the drivers of agent programs tell each other. One driver runs one chat's agent program, whatever
// protocol the program speaks.

import type { TurnStatus, TurnUsage, UsageLimitHit } from "@gavrovesk/protocol/events";
import type { TodoChange } from "@gavrovesk/protocol/progress";
import type { AgentNaming, AgentOption, DriverName, LimitWindow } from "@gavrovesk/protocol/wire/agents";

export type { TodoChange } from "@gavrovesk/protocol/progress";
export type { TurnStatus, TurnUsage };

/** The plan's usage limit stopped the turn. */
export type TurnLimit = UsageLimitHit;

/** An agent as a driver starts it. */
export interface Harness extends AgentNaming {
  id: string;
  /** The name people know the program by. */
  label: string;
  driver: DriverName;
  /** A bare name is looked up on the search path. */
  command: string;
  args: string[];
  env?: Record<string, string>;
  /** Used when a turn names no model. */
  model?: string;
  /** Whether the program's own edits outside the chat's mode are refused before they run, or happen and are flagged. */
  gate?: "refuses" | "flags";
}

/** What a driver is given for its chat. */
export interface DriverOptions {
  /** The project's root folder. */
  cwd: string;
  /** The agent's session that the chat used last. */
  sessionId: string | null;
  /** The standing instructions for the chat's agent. */
  instructions: string;
  /** Called after each tool call; carries the chat's token as `key`. */
  hookUrl: string;
  /** Called before each tool call, and may refuse it. */
  preHookUrl?: string;
  /** A reason to refuse a tool call that a program asks permission for, or null. */
  gate?: (call: GateCall) => string | null | Promise<string | null>;
  /** The chat's design tools; absent when the hub runs without them. */
  mcp?: { url: string; token: string };
  /** A folder that only this user may read. */
  privateDir: string;
  env: Record<string, string>;
}

/** Null leaves the choice to the agent. */
export interface TurnOptions {
  model: string | null;
  effort: string | null;
}

/** A tool call that a program of the Agent Client Protocol asks permission for. */
export interface GateCall {
  /** By which its end is told. */
  callId?: string;
  tool: string;
  kind: string | null;
  input: unknown;
  /** The files it says it touches. */
  paths: string[];
}

export type DriverEvent =
  /**
   * Later turns and later processes resume this session. `forgot`: the program could not go on in the one before it.
   */
  | { type: "session"; sessionId: string; forgot?: true }
  /** A piece of the reply as it streams; the whole comes as "text". */
  | { type: "text.delta"; text: string }
  | { type: "text"; text: string }
  /** `call`: what a program did that need not have asked permission. */
  | { type: "tool.start"; toolId: string; name: string; input: unknown; call?: GateCall }
  /** `reason`: why it failed, on one line. */
  | { type: "tool.end"; toolId: string; ok: boolean; reason?: string }
  | { type: "todos"; change: TodoChange }
  | { type: "usage"; usage: TurnUsage }
  | { type: "limits"; windows: LimitWindow[] }
  /** The program has no account or key, or its provider refused it. */
  | { type: "signed.out" }
  /** Comes exactly once for each message sent. */
  | { type: "turn.end"; status: TurnStatus; error?: string; limit?: TurnLimit }
  /** The program said something that carries nothing else. */
  | { type: "alive" }
  /** Why the program waits for its model; null once that answers. */
  | { type: "waiting"; text: string | null }
  /** What the person should know of how the program runs. */
  | { type: "notice"; text: string }
  | { type: "options"; options: AgentOption[]; version: string | null };

export type DriverListener = (event: DriverEvent) => void;

/** Runs one chat's agent program, and keeps it for later turns. */
export interface Driver {
  onEvent(listener: DriverListener): void;
  /**
   * Starts a turn and returns at once; never called while a turn runs. Throws when the program can't be launched at
   * all: then the turn is over and the driver is to be stopped.
   */
  send(text: string, turn: TurnOptions): void;
  /** Asks the running turn to stop; it then ends as "interrupted". */
  interrupt(): void;
  /** Whether a later program can go on in this one's session. */
  resumable(): boolean;
  /** Ends the program for good, without a "turn.end". Settles when nothing of it runs any more. */
  stop(): Promise<void>;
}

export type DriverFactory = (harness: Harness, options: DriverOptions) => Driver;
