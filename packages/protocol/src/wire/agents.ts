// The agents, their settings, and the providers of their models.

import type { AgentSettings, ChatStart, ChoosingAgent } from "../agents.js";
import type { Empty } from "./empty.js";

export interface AgentMethods {
  "settings.read": { params: Empty; result: AgentSettingsState };
  "settings.write": { params: { settings: AgentSettings }; result: AgentSettingsState };
  "agents.connections": { params: { refresh?: boolean }; result: { connections: AgentConnection[] } };
  "agents.signIn": { params: { harness: string }; result: { started: true } };
  "agents.list": { params: Empty; result: AgentsState };
  /** From a template, or the person's own command. */
  "agents.add": {
    params: { template?: string; custom?: { label: string; command: string; args?: string[] } };
    result: AgentsState;
  };
  "agents.update": {
    params: { id: string; patch: Partial<Pick<AgentRecord, "label" | "command" | "args" | "models">> };
    result: AgentsState;
  };
  "agents.remove": { params: { id: string }; result: AgentsState };
  "agents.addProvider": {
    params: { agent: string; provider: ProviderEndpoint };
    result: { configFile: string; signIn: string };
  };
  "providers.list": { params: { refresh?: boolean }; result: ProvidersState };
  /** Where the hub can't start the sign-in, `command` is what the person has to run. */
  "providers.connect": {
    params: { id: string; agent?: string | null };
    result: { started: boolean; command: string | null };
  };
  "providers.remove": { params: { id: string }; result: ProvidersState };
  "providers.setModels": { params: { id: string; models: string[] }; result: ProvidersState };
}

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
  /** For a program that takes the design tools only in a folder that it trusts: whose rules of trust it follows. */
  trust?: "gemini";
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

export interface HarnessInfo
  extends Pick<
    AgentNaming,
    "models" | "modelVariants" | "modelIds" | "keepAliases" | "efforts" | "defaults" | "usageWindows" | "provider"
  > {
  id: string;
  label: string;
  driver: string;
  /** The program is there and can be driven. */
  available: boolean;
  gate: "refuses" | "flags";
  gateNote?: string;
  model?: string;
  version?: string;
}

/** What one agent program offered. */
export interface AgentOffer {
  options: AgentOption[];
  /** The program's version when it offered them. */
  version: string | null;
  /** Milliseconds since 1970. */
  at: number;
  /** The full model id that each alias turned out to be. */
  resolved?: Record<string, string>;
}

export interface AgentSettingsState {
  settings: AgentSettings;
  /** Why `settings.json` is not used. */
  problem: string | null;
  /** Why `harnesses.json` was not taken over. */
  harnessesProblem: string | null;
  /** By agent id. */
  offered: Record<string, AgentOffer>;
}

export interface AgentTemplate {
  id: string;
  /** The name people know the program by. */
  label: string;
  driver: DriverName;
  /** A bare name, looked up on the search path. */
  command: string;
  args: string[];
  install: { url: string } & Readonly<Record<string, unknown>>;
  /** The command line that signs in when run in a terminal. */
  signIn?: string;
  [section: string]: unknown;
}

/** One provider that can be connected. */
export interface CatalogEntry {
  id: string;
  label: string;
  /** The templates of the programs that reach it, and words that say how. */
  routes: { agent: string; via: string }[];
  /** It is connected by adding an endpoint, not by signing in. */
  endpoint?: true;
  /** It stands for the person's own endpoint. */
  custom?: true;
}

export interface AgentRecord {
  id: string;
  /** The template it was made from; null for the person's own command. */
  template: string | null;
  label: string;
  driver: DriverName;
  command: string;
  args: string[];
  env?: Record<string, string>;
  /** Models that the person added. */
  models?: Choice[];
  gate?: "refuses" | "flags";
}

export interface AgentsState {
  agents: readonly AgentRecord[];
  templates: readonly AgentTemplate[];
  /** Why `agents.json` is not used. */
  problem: string | null;
}

/** What one agent's program said of itself. */
export interface AgentConnection {
  /** The agent's id. */
  harness: string;
  installed: boolean;
  /** The program's full path. */
  path: string | null;
  version: string | null;
  /** Null: not known. */
  signedIn: boolean | null;
  /** Through what it is signed in, in words. */
  via: string | null;
  /** The command line that signs in when run in a terminal. */
  signInCommand: string | null;
  /** The program can sign in by opening the browser itself. */
  canSignIn: boolean;
  models: Choice[];
  /** The full model id of each alias, less the alias's variant. */
  resolved?: Record<string, string>;
  /** Milliseconds since 1970. */
  checkedAt: number;
  /** The first thing that went wrong. */
  error: string | null;
  /** Why the program crashes as soon as it is started, as it would for a chat. */
  broken?: string;
}

/** An endpoint as the person gives it. */
export interface ProviderEndpoint {
  id: string;
  name: string;
  baseURL: string;
  models: string[];
}

/** One provider as people see it. */
export interface ProviderEntry {
  id: string;
  label: string;
  connected: boolean;
  /** It counts as connected, though nobody can tell whether its program is signed in. */
  untold?: true;
  via: string | null;
  agent: string | null;
  models: { value: string; label: string; custom?: true }[];
  /** How to connect it: the agent, its command line, and whether the hub can start the sign-in. */
  connect: { agent: string; command: string; canStart: boolean } | null;
  removable: boolean;
}

export interface ProvidersState {
  providers: ProviderEntry[];
  /** What else can be connected. */
  catalog: Omit<CatalogEntry, "endpoint">[];
  /** In the order in which they are offered. */
  starts: ChatStart[];
  /** Milliseconds since 1970. */
  checkedAt: number;
}
