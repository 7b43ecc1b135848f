// All that crosses the socket between the hub and its clients. Each topic declares its methods, with the records that
// they carry, in its own file in `wire`. Types only: the hub takes no client's word for its parameters.

import type { DeviceAccess, Method } from "./access.js";
import type { HubEvent } from "./events.js";
import type { FailureCode } from "./failure.js";
import type { AgentMethods, AgentSettingsState, AgentsState, LimitWindow, ProvidersState } from "./wire/agents.js";
import type { BriefMethods } from "./wire/brief.js";
import type { ChatMethods } from "./wire/chats.js";
import type { DesignMethods } from "./wire/design.js";
import type { DeviceMethods, DevicesState } from "./wire/devices.js";
import type { EmMethods } from "./wire/em.js";
import type { FabMethods } from "./wire/fab.js";
import type { ImpedanceMethods } from "./wire/impedance.js";
import type { KicadMethods } from "./wire/kicad.js";
import type { LayoutMethods } from "./wire/layout.js";
import type { LibraryMethods } from "./wire/library.js";
import type { PanelMethods } from "./wire/panel.js";
import type { PartMethods } from "./wire/parts.js";
import type { ProjectMethods } from "./wire/projects.js";
import type { RunProgress } from "./wire/runs.js";
import type { SimMethods } from "./wire/sim.js";
import type { SetupState, SystemMethods } from "./wire/system.js";
import type { ThermalMethods } from "./wire/thermal.js";
import type { UsageMethods, UsageState } from "./wire/usage.js";

interface Topics
  extends ProjectMethods,
    DesignMethods,
    PartMethods,
    LibraryMethods,
    ChatMethods,
    AgentMethods,
    KicadMethods,
    DeviceMethods,
    UsageMethods,
    SystemMethods,
    BriefMethods,
    LayoutMethods,
    SimMethods,
    ThermalMethods,
    ImpedanceMethods,
    EmMethods,
    PanelMethods,
    FabMethods {}

/** Compiles only when `Table` has a row for each method of the access table, and for nothing else. */
type Complete<
  Table extends Record<Method, { params: object; result: unknown }> & Record<Exclude<keyof Table, Method>, never>,
> = Table;

export type Methods = Complete<Topics>;
export type ParamsOf<M extends Method> = Methods[M]["params"];
export type ResultOf<M extends Method> = Methods[M]["result"];

export interface HubRequest {
  /** Chosen by the client; the reply carries it back. */
  id: number;
  method: string;
  params?: unknown;
}

export type HubReply =
  | { kind: "reply"; id: number; ok: true; result?: unknown }
  | { kind: "reply"; id: number; ok: false; error: string; code?: FailureCode | undefined };

export interface HubHello {
  kind: "hello";
  version: string;
  build: string;
  /** The whole log, for the client to fold. */
  events: HubEvent[];
  /** How much of each agent's plan is used, by agent id. */
  limits: Record<string, readonly LimitWindow[]>;
  /** By chat: what has come of a reply that streams. */
  replies: Record<string, string>;
  /** By project. */
  waits: Record<string, Waiting>;
  /** By id: what takes long. */
  tasks: Record<string, Task>;
  agents: AgentSettingsState;
  providers: ProvidersState;
  // On the device front only
  device?: true;
  access?: DeviceAccess;
  /** The computer's name. */
  hub?: string;
}

/** What the person has asked for while another job holds the project: "a restore" waits for "a board edit". */
export interface Waiting {
  job: string;
  what: string;
}

/** Something that the person has asked for and that takes long. */
export interface Task {
  projectId: string;
  /** "Replacing 25 parts". */
  what: string;
  /** Why it failed, where the page that asked is gone. */
  error?: string;
}

/** What every client is told. Only events are recorded. */
export type HubMessage =
  | { kind: "event"; event: HubEvent }
  | { kind: "settings"; state: AgentSettingsState }
  | { kind: "agents"; state: AgentsState }
  | { kind: "providers"; state: ProvidersState }
  | { kind: "devices"; state: DevicesState }
  | { kind: "usage"; state: UsageState }
  | { kind: "system"; state: SetupState }
  /** The chat's agent is busy. */
  | { kind: "alive"; threadId: string }
  /**
   * What a design tool is doing, or why the model does not answer (`MODEL_WAIT`); null once the call is done. A text
   * that goes on to tell how far that is begins with the `title`, which stays.
   */
  | { kind: "progress"; threadId: string; tool: string; text: string | null; title?: string }
  /** How far an analysis has come; null once it has ended. */
  | { kind: "run"; projectId: string; runId: string; progress: RunProgress | null }
  /** What a project's Undo, restore or approval waits for. Null once it begins. */
  | { kind: "waits"; projectId: string; job: string; what: string | null }
  /** Told to all but the page that asked for it. Null once it has ended. */
  | { kind: "task"; id: string; task: Task | null }
  /** A project file changed on disk; the version is empty when it is gone. */
  | { kind: "file"; projectId: string; path: string; version: string }
  /** KiCad has checked the project's files: `review.known` may answer more. */
  | { kind: "checked"; projectId: string }
  /** A piece of the agent's reply as it streams. */
  | { kind: "delta"; threadId: string; text: string }
  | { kind: "limits"; harness: string; windows: readonly LimitWindow[] };
