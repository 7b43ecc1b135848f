// What the hub and the drivers of agent programs tell each other. One driver runs one chat's agent program, whatever
// protocol the program speaks.

import type { ChoosingAgent } from "@gavrovesk/protocol/agents";
import type { TurnStatus, TurnUsage, UsageLimitHit } from "@gavrovesk/protocol/events";
import type { TodoChange } from "@gavrovesk/protocol/progress";

export type { TodoChange } from "@gavrovesk/protocol/progress";
export type { TurnStatus, TurnUsage };

/** The plan's usage limit stopped the turn. */
export type TurnLimit = UsageLimitHit;

/** The protocols that agent programs speak: JSON lines both ways, or the Agent Client Protocol. */
export type DriverName = "stream-json" | "acp";

/** A value that an agent program takes, and how people read it. */
export interface Choice {
  value: string;
  label: string;
}

/** How one agent program names its models, efforts and usage windows, from its template. */
export interface AgentNaming {
  models?: Choice[];
  /** A variant of a model is asked for by appending `suffix` to the model's name. */
  modelVariants?: { suffix: string; label: string }[];
  /** How a full model id reads: groups of `regex` put into `label`. */
  modelIds?: { regex: string; label: string };
  /** Short names that are never tied to the full model id they turn out to be. */
  keepAliases?: string[];
  efforts?: Choice[];
  defaults?: NonNullable<ChoosingAgent["defaults"]>;
  usageWindows?: Record<string, string>;
  /** The provider whose models the program serves by default. */
  provider?: string;
  /** From this version on the program refuses an edit when its pre-tool hook gets no answer. */
  refusesFrom?: string;
  /** What the design tool server adds to seldom-needed tools so that this program loads them on demand. */
  onDemand?: Record<string, unknown>;
}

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
  tool: string;
  kind: string | null;
  input: unknown;
  /** The files it says it touches. */
  paths: string[];
}

/** How much of one usage window of the agent's plan is used. */
export interface LimitWindow {
  name: string;
  /** As the program reports it. */
  utilization: number;
  /** Milliseconds since 1970; 0 when not known. */
  resetsAt: number;
}

/** One choice that a program offers for its session. */
export interface AgentOption {
  id: string;
  name: string;
  category: "model" | "thought_level";
  current: string;
  values: { value: string; name: string }[];
}

export type DriverEvent =
  /** Later turns and later processes resume this session. */
  | { type: "session"; sessionId: string }
  /** A piece of the reply as it streams; the whole comes as "text". */
  | { type: "text.delta"; text: string }
  | { type: "text"; text: string }
  | { type: "tool.start"; toolId: string; name: string; input: unknown }
  /** `reason`: why it failed, on one line. */
  | { type: "tool.end"; toolId: string; ok: boolean; reason?: string }
  | { type: "todos"; change: TodoChange }
  | { type: "usage"; usage: TurnUsage }
  | { type: "limits"; windows: LimitWindow[] }
  /** Comes exactly once for each message sent. */
  | { type: "turn.end"; status: TurnStatus; error?: string; limit?: TurnLimit }
  /** The program said something that carries nothing else. */
  | { type: "alive" }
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
  /** Ends the program for good, without a "turn.end". Settles when nothing of it runs any more. */
  stop(): Promise<void>;
}

export type DriverFactory = (harness: Harness, options: DriverOptions) => Driver;
