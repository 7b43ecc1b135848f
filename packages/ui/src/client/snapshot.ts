// All that the page knows of the hub, and what each of the hub's messages changes of it. Nothing is changed in place,
// and a field that a message does not touch stays the very same value: views tell by identity whether to draw again.

import type { DeviceAccess } from "@gavrovesk/protocol/access";
import type { HubEvent } from "@gavrovesk/protocol/events";
import { endedReply, fold, foldAll } from "@gavrovesk/protocol/fold";
import { type ById, emptyState, entryOf, type HubState } from "@gavrovesk/protocol/state";
import type { HubHello, HubMessage, ResultOf, Task, Waiting } from "@gavrovesk/protocol/wire";
import type { AgentSettingsState, AgentsState, LimitWindow, ProvidersState } from "@gavrovesk/protocol/wire/agents";
import type { DevicesState } from "@gavrovesk/protocol/wire/devices";
import type { RunProgress } from "@gavrovesk/protocol/wire/runs";
import type { UsageState } from "@gavrovesk/protocol/wire/usage";
import { toolRunning } from "../lib/tool-words.js";

export interface ClientSnapshot {
  /** From the current socket's hello until it closes. */
  connected: boolean;
  /** Nothing answers at the hub's address. */
  down: boolean;
  /** There is no usable credential. */
  locked: boolean;
  /**
   * How many hellos have come, and how often KiCad has become another or a project has moved since. What was asked
   * before may be old by then.
   */
  hellos: number;
  /**
   * The hub's build when the page was loaded, and whether it is another by now: what is not loaded yet is gone then.
   */
  build: string | null;
  updated: boolean;
  state: HubState;
  /** By chat: the reply that is streaming and not yet recorded. */
  drafts: ById<string>;
  /** By project id, a colon and the path: the last version pushed. Read it through `fileKey`. */
  files: ById<string>;
  /** By project: how often KiCad's checks of it have ended. */
  checked: ById<number>;
  /** By agent. */
  limits: ById<readonly LimitWindow[]>;
  /** By chat: when its agent was last heard from, on the hub's clock. */
  heardAt: ById<number>;
  /** By chat: what the running design tool is doing. */
  progress: ById<ToolProgress>;
  /** The page is a paired device; only then are `access` and `hub`, the other computer's name, set. */
  device: boolean;
  access: DeviceAccess | null;
  hub: string | null;
  /** The agents' settings; the agents themselves are in `agentList`. */
  agents: AgentSettingsState | null;
  agentList: AgentsState | null;
  providers: ProvidersState | null;
  devices: DevicesState | null;
  usage: UsageState | null;
  system: ResultOf<"system.status"> | null;
  /** By run id: the analyses under way in any project. */
  runs: ById<RunProgress>;
  /** By project: what an Undo, a restore or an approval waits for. */
  waits: ById<Waiting>;
  /**
   * By id: what another page has asked for, or this one before it was loaded anew. One that
   * failed stays until it is told.
   */
  tasks: ById<Task>;
}

export interface ToolProgress {
  tool: string;
  text: string;
  /** With what the text begins, when it goes on to tell how far that is. */
  title?: string;
}

export const firstSnapshot = (): ClientSnapshot => ({
  connected: false,
  down: false,
  locked: false,
  hellos: 0,
  build: null,
  updated: false,
  state: emptyState(),
  drafts: {},
  files: {},
  checked: {},
  limits: {},
  heardAt: {},
  progress: {},
  device: false,
  access: null,
  hub: null,
  agents: null,
  agentList: null,
  providers: null,
  devices: null,
  usage: null,
  system: null,
  runs: {},
  waits: {},
  tasks: {},
});

/** The fields that a message changes; none for a kind that this page does not know. */
export function changesOf(was: ClientSnapshot, message: HubHello | HubMessage, now: number): Partial<ClientSnapshot> {
  const heard = (threadId: string) => ({ heardAt: { ...was.heardAt, [threadId]: now } });
  switch (message.kind) {
    case "hello":
      return afterHello(was, message);
    case "event":
      return afterEvent(was, message.event);
    case "settings":
      return { agents: message.state };
    case "agents":
      return { agentList: message.state };
    case "providers":
    case "devices":
    case "usage":
    case "system":
      return { [message.kind]: message.state };
    case "limits":
      return { limits: { ...was.limits, [message.harness]: message.windows } };
    case "file":
      return { files: { ...was.files, [`${message.projectId}:${message.path}`]: message.version } };
    case "checked": {
      const { projectId } = message;
      return { checked: { ...was.checked, [projectId]: (entryOf(was.checked, projectId) ?? 0) + 1 } };
    }
    case "delta": {
      const { threadId, text } = message;
      return {
        drafts: { ...was.drafts, [threadId]: (entryOf(was.drafts, threadId) ?? "") + text },
        ...heard(threadId),
      };
    }
    case "alive":
      return heard(message.threadId);
    case "progress": {
      const { threadId, tool, text, title } = message;
      const line = text !== null && { tool, text, ...(title !== undefined && { title }) };
      const progress = line ? { ...was.progress, [threadId]: line } : dropKey(was.progress, threadId);
      return { progress, ...heard(threadId) };
    }
    case "run": {
      const { runId, progress } = message;
      return { runs: progress === null ? dropKey(was.runs, runId) : { ...was.runs, [runId]: progress } };
    }
    case "waits": {
      const { projectId, job, what } = message;
      return { waits: what === null ? dropKey(was.waits, projectId) : { ...was.waits, [projectId]: { job, what } } };
    }
    case "task": {
      const { id, task } = message;
      return { tasks: task === null ? dropKey(was.tasks, id) : { ...was.tasks, [id]: task } };
    }
    default:
      return {};
  }
}

/** Then the line above every stage says so. */
export const kicadMissing = ({ system }: ClientSnapshot): boolean =>
  system?.rows.some(({ id, dot }) => id === "kicad" && dot !== "ready") ?? false;

/** A text that changes whenever one of these files may have. */
export function fileKey(
  { files, hellos }: Pick<ClientSnapshot, "files" | "hellos">,
  projectId: string,
  paths: readonly (string | null | undefined)[],
): string {
  // The version of a file that is gone is empty.
  return [hellos, ...paths.map((path) => (path ? (files[`${projectId}:${path}`] ?? "-") : ""))].join(":");
}

export function replaceProjectRuns(runs: ById<RunProgress>, projectId: string, now: readonly RunProgress[]) {
  const others = Object.values(runs).filter((run) => run.projectId !== projectId);
  return Object.fromEntries([...others, ...now].map((run) => [run.runId, run]));
}

function afterHello(was: ClientSnapshot, hello: HubHello): Partial<ClientSnapshot> {
  const device = hello.device === true;
  return {
    connected: true,
    hellos: was.hellos + 1,
    build: was.build ?? hello.build,
    updated: was.build !== null && was.build !== hello.build,
    // A file that a restarted hub has put back is told with the version that it had before.
    files: {},
    state: foldAll(hello.events),
    drafts: hello.replies ?? {},
    progress: {},
    runs: {},
    waits: hello.waits ?? {},
    tasks: hello.tasks ?? {},
    limits: hello.limits ?? {},
    agents: hello.agents ?? null,
    providers: hello.providers ?? null,
    device,
    access: device ? (hello.access ?? "device") : null,
    hub: device ? (hello.hub ?? null) : null,
  };
}

function afterEvent(was: ClientSnapshot, event: HubEvent): Partial<ClientSnapshot> {
  const state = fold(was.state, event);
  let { drafts, progress } = was;
  const ended = endedReply(event);
  if (ended !== null) drafts = dropKey(drafts, ended);
  if (event.type === "TurnEnded" || event.type === "ToolEnded") {
    const line = entryOf(progress, event.threadId);
    const thread = entryOf(state.threads, event.threadId);
    const goesOn = line && thread && event.type === "ToolEnded" && toolRunning(thread, line.tool);
    if (!goesOn) progress = dropKey(progress, event.threadId);
  }
  // All that was read of the folder that is gone is asked for anew.
  return { state, drafts, progress, ...(event.type === "ProjectMoved" && { hellos: was.hellos + 1 }) };
}

function dropKey<Value>(record: ById<Value>, key: string): ById<Value> {
  if (!Object.hasOwn(record, key)) return record;
  const { [key]: _dropped, ...rest } = record;
  return rest;
}
