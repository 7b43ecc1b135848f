// Chats and their turns: a message starts one or waits for the running one, the agent's program gets it with what the
// person's place in the app and the project tell, and what the program reports becomes events.
//
// A turn is "starting" until its message has gone to the program. A Stop meanwhile is kept in `stopping`, and `start`
// ends the turn instead of sending.

import { createHash } from "node:crypto";
import { stat } from "node:fs/promises";
import { chooseStart, isModelRef, type ModelRef, turnChoice } from "@gavrovesk/protocol/agents";
import type { MessageContext, ThreadMode } from "@gavrovesk/protocol/events";
import { CodedError } from "@gavrovesk/protocol/failure";
import { activityWords, applyTodos, MODEL_WAIT, sameTodos } from "@gavrovesk/protocol/progress";
import { entryOf, isThreadAnchor, isThreadMode, type ThreadState } from "@gavrovesk/protocol/state";
import { messageOf } from "@gavrovesk/protocol/text";
import type { DriverEvent, Harness, TurnOptions } from "../drivers/types.js";
import { threadChain } from "../history.js";
import type { Hub } from "../hub.js";
import { discoverDesigns, looseFiles } from "../kicad/designs.js";
import { designInstructions } from "../kicad/instructions.js";
import { agentKicadConfig } from "../kicad/settings.js";
import { agentName, noteResolved, refusesUnanswered, signInHeard, turnOptions } from "./agents.js";
import {
  alive,
  commitKept,
  commitOrKeep,
  factory,
  guardHistories,
  logFailure,
  push,
  quiet,
  requireProject,
  requireThread,
  shortId,
} from "./core.js";
import { closeEmpty } from "./drafts/interrupted.js";
import { beforeHandEdit, gateAcp, unaskedCall } from "./gate.js";
import { asHeard, isMessage } from "./known.js";
import { followNames, noteNames } from "./renumbered.js";
import { changedOutside, countAtEnd, doneWhenCutOff, namedAnewSince, snapshot, stagedSince } from "./steps.js";
import type { LiveDriver, NewChat, SendOptions, TurnContext, TurnEnd } from "./types.js";

export const MODE_NAMES: Readonly<Record<ThreadMode, string>> = { direct: "Agent", review: "Staged", plan: "Plan" };

export const MODE_RULES: Readonly<Record<ThreadMode, string>> = {
  direct: "Design changes apply as steps the person can undo.",
  review: "Design changes go to a draft the person approves; hand edits to design files are refused.",
  plan:
    "The project folder is read-only: talk with the person, read what you need, and propose the work with next_steps. " +
    "Shell commands may only read; give outputs (kicad-cli -o) an absolute path outside the project folder. " +
    "To change the design, propose it with next_steps; the person starts it.",
};

const UNTITLED = ["New thread", "New task", "New chat"];

// Chats

export function createThread(
  hub: Hub,
  projectId: string,
  { harness, title, mode = "direct", model, layout = false, anchor }: NewChat = {},
): string {
  requireProject(hub, projectId);
  checkMode(mode);
  if (anchor !== undefined && anchor !== null && !isThreadAnchor(anchor))
    throw new Error("Anchor: a part reference or a net name.");
  const { agent, pinned } = agentOf(hub, harness, mode, model, layout);
  const threadId = shortId();
  hub.commit({
    type: "ThreadCreated",
    threadId,
    projectId,
    title: title?.trim() || "New chat",
    harness: agent.id,
    agentName: agent.label,
    mode,
    ...(anchor && { anchor }),
  });
  if (pinned !== null) hub.commit({ type: "ThreadModelSet", threadId, model: pinned });
  return threadId;
}

/** The agent of a new chat, and the model to pin to it when that is not the one its first turn gets anyway. */
function agentOf(
  hub: Hub,
  wanted: string | null | undefined,
  mode: ThreadMode,
  model: ModelRef | null | undefined,
  layout: boolean,
): { agent: Harness; pinned: string | null } {
  const harnesses = hub.harnesses();
  const settings = hub.agentStore.get();
  const known = (id: string | null | undefined) => harnesses.find((harness) => harness.id === id);
  if (!wanted && !model) {
    const start = chooseStart(hub.providers().starts(), { mode, settings, agents: harnesses });
    if (!start) throw new Error("Add an agent in Settings › Setup first.");
    return agentOf(hub, start.agent, mode, start.model, layout);
  }
  if (!model) {
    const agent = known(wanted);
    if (!agent) throw new Error(`Unknown agent: ${wanted}`);
    return { agent, pinned: null };
  }
  const fault = isModelRef(model);
  if (fault !== true) throw new Error(`Model: ${fault}.`);
  const serving = hub.providers().agentFor(model);
  const harness = known(serving);
  if (!harness) throw new Error(`Unknown agent: ${serving}`);
  if (wanted && wanted !== harness.id)
    throw new Error(`${model.model} runs in ${harness.label}, not ${known(wanted)?.label ?? wanted}.`);
  const usual = turnChoice({ pin: null, mode, layout, harness, settings });
  return { agent: harness, pinned: usual.model === model.model ? null : model.model };
}

export function renameThread(hub: Hub, threadId: string, title: string): void {
  requireThread(hub, threadId);
  hub.commit({ type: "ThreadRenamed", threadId, title });
}

export function setMode(hub: Hub, threadId: string, mode: ThreadMode): void {
  const thread = requireThread(hub, threadId);
  checkMode(mode);
  if (mode === thread.mode) return;
  if (thread.runningTurn !== null)
    throw new CodedError(
      "chat-running",
      "This chat is running. Stop it or wait for it to finish before switching mode.",
    );
  if (thread.draft && mode !== "review")
    throw new Error("This chat has staged changes. Approve or discard them before leaving Staged.");
  hub.commit({ type: "ThreadModeSet", threadId, mode });
}

function checkMode(mode: unknown): void {
  if (!isThreadMode(mode)) throw new Error(`Unknown mode: ${mode}.`);
}

// Messages

/** Starts a turn with the person's message, or queues it while one runs. */
export async function send(
  hub: Hub,
  threadId: string,
  text: string,
  context?: MessageContext,
  options: SendOptions = {},
): Promise<{ turnId: string } | { queued: string }> {
  storeKeptEnd(hub, threadId);
  const thread = requireThread(hub, threadId);
  const { mode, starts, label } = options;
  if (mode !== undefined) checkMode(mode);
  if (thread.runningTurn === null) {
    // A turn may have ended since the person chose the mode for a message that was to be queued.
    if (mode !== undefined) setMode(hub, threadId, mode);
    return { turnId: await start(hub, threadId, text, context, { starts, label }) };
  }
  if (starts) throw new Error("This chat is running. Start the steps when it has finished.");
  const asked = label === undefined ? undefined : askedAlready(thread, text);
  if (asked) return asked;
  const messageId = shortId();
  hub.commit({
    type: "MessageQueued",
    threadId,
    messageId,
    text,
    ...(context && { context }),
    ...(mode && { mode }),
    ...(label && { label }),
  });
  return { queued: messageId };
}

/** For what a button sends while a turn runs: two people may press it at once, as Resume after a stop. */
function askedAlready({ items, runningTurn, queued }: ThreadState, text: string) {
  const latest = items.findLast((item) => item.kind === "message" && item.role === "user");
  if (runningTurn !== null && latest?.kind === "message" && latest.text === text) return { turnId: runningTurn };
  const waiting = queued?.find((message) => message.text === text);
  return waiting && { queued: waiting.id };
}

/** Withdraws a queued message. */
export function unqueue(hub: Hub, threadId: string, messageId: string): void {
  const { queued } = requireThread(hub, threadId);
  if (hub.nextUp.get(threadId) === messageId) hub.nextUp.delete(threadId);
  if (queued?.some(({ id }) => id === messageId))
    hub.commit({ type: "MessageUnqueued", threadId, messageId, sent: false });
}

/** Sends a queued message next, stopping the running turn for it. */
export async function sendNow(hub: Hub, threadId: string, messageId: string): Promise<void> {
  const { queued, runningTurn } = requireThread(hub, threadId);
  if (!queued?.some(({ id }) => id === messageId)) return;
  if (runningTurn === null) return dequeue(hub, threadId, messageId);
  hub.nextUp.set(threadId, messageId);
  stopTurn(hub, threadId);
}

/** The person's Stop: what is queued waits for the person, too. */
export function interrupt(hub: Hub, threadId: string): void {
  hub.nextUp.delete(threadId);
  try {
    if (entryOf(hub.state.threads, threadId)?.runningTurn) holdQueue(hub, threadId);
  } finally {
    // also when the disk is full
    stopTurn(hub, threadId);
  }
}

export function stopTurn(hub: Hub, threadId: string): void {
  if (storeKeptEnd(hub, threadId)) return;
  hub.searches.get(threadId)?.abort();
  for (const check of hub.routableChecks.values()) if (check.threadId === threadId) check.stop.abort();
  const live = hub.live.get(threadId);
  if (live && live.turnId !== null) live.driver.interrupt();
  else if (entryOf(hub.state.threads, threadId)?.runningTurn) hub.stopping.add(threadId);
}

/** Ends the turn whose end the log could not take when it came, if there is one. Fails while the disk is still full. */
function storeKeptEnd(hub: Hub, threadId: string): boolean {
  const end = hub.unstored.get(threadId)?.find((body) => body.type === "TurnEnded");
  if (!end) return false;
  commitKept(hub, threadId);
  afterTurn(hub, threadId, { status: end.status, limit: end.limit !== undefined });
  return true;
}

/** Ends a chat's agent program for good: a running turn as Stop does, and the program after that turn's end. */
export function dismiss(hub: Hub, threadId: string): void {
  interrupt(hub, threadId);
  const live = hub.live.get(threadId);
  if (live?.turnId === null) void endProgram(hub, threadId, live);
}

/** Ends a chat's program. The chat keeps it until it is gone: two programs must never write to one session. */
function endProgram(hub: Hub, threadId: string, live: LiveDriver): Promise<void> {
  live.turnId = null;
  clearTimeout(live.idle);
  const gone = () => {
    if (hub.live.get(threadId) === live) hub.live.delete(threadId);
  };
  live.ending ??= live.driver.stop().then(gone, gone);
  return live.ending;
}

function holdQueue(hub: Hub, threadId: string): void {
  if (entryOf(hub.state.threads, threadId)?.queued?.some(({ held }) => !held))
    hub.commit({ type: "QueueHeld", threadId });
}

/** The turn that the chat's agent works on now. */
export const liveTurn = (hub: Hub, threadId: string): string | null => hub.live.get(threadId)?.turnId ?? null;

// Turns

/** Starts a turn and answers its id, also when it was stopped before the agent had the message. */
export async function start(
  hub: Hub,
  threadId: string,
  text: string,
  context?: MessageContext,
  { starts, label }: SendOptions = {},
): Promise<string> {
  const before = requireThread(hub, threadId);
  if (before.mode === "review" && !before.draft && before.runningTurn === null) setMode(hub, threadId, "direct");
  // Nothing waits from here until the turn is recorded, so of two messages sent at once one is queued.
  const thread = requireThread(hub, threadId);
  if (thread.runningTurn !== null) throw new Error("This chat is already running.");
  const { mode, projectId } = thread;
  const turnId = shortId();
  if (thread.items.length === 0 && UNTITLED.includes(thread.title))
    renameThread(hub, threadId, (label || text).trim().split(/\r?\n/, 1)[0]!.slice(0, 60).trimEnd());
  const previous = asHeard(thread).items.findLast(isMessage);
  hub.commit({
    type: "MessageAdded",
    threadId,
    messageId: shortId(),
    role: "user",
    text,
    mode,
    ...(context && { context }),
    ...(starts && { starts }),
    ...(label && { label }),
  });
  hub.stopping.delete(threadId);
  hub.commit({ type: "TurnStarted", threadId, turnId });

  let live: LiveDriver | undefined;
  try {
    if (mode === "plan") await refusesUnanswered(hub, thread.harness);
    if (!quiet(hub, thread))
      await hub.exclusive(projectId, () => recordBase(hub, projectId, threadId, turnId), "the start of a chat’s reply");
    if (stopped(hub, threadId, turnId)) return turnId;

    const options = turnOptions(hub, threadId, context?.stage);
    live = await driverFor(hub, threadId, options);
    const brief = await hub.brief();
    await brief.probe(projectId);
    const project = entryOf(hub.state.projects, projectId);
    // What a kill had cut off may have been finished just before this turn, which is none that the agent knows.
    const known = asHeard({ ...requireThread(hub, threadId), runningTurn: null });
    const outside = previous
      ? [
          doneWhenCutOff(hub, known, text),
          ...stagedSince(hub, known),
          await changedOutside(hub, known),
          project ? namedAnewSince(project, previous.at) : null,
        ]
      : [];
    const message = withContext(text, {
      mode,
      previous: previous?.mode,
      context,
      news: previous ? brief.news(projectId, threadId, previous.at) : [],
      outside: outside.filter((line) => line !== null),
    });
    // Nothing waits from this check to the sending, or a Stop in between would be lost.
    if (stopped(hub, threadId, turnId)) return turnId;
    if (hub.closed) throw new Error("Vesk is shutting down.");
    live.turnId = turnId;
    live.model = options.model;
    guardHistories(hub);
    live.driver.send(message, options);
    return turnId;
  } catch (error) {
    if (live) void endProgram(hub, threadId, live);
    commitOrKeep(hub, { type: "TurnEnded", threadId, turnId, status: "failed", error: messageOf(error), unsent: true });
    afterTurn(hub, threadId, { status: "failed", unstarted: true });
    throw error;
  }
}

/** Records the version that the turn starts from. */
async function recordBase(hub: Hub, projectId: string, threadId: string, turnId: string): Promise<void> {
  // Without its project the turn ends at the next step, which says why.
  if (!entryOf(hub.state.projects, projectId)) return;
  await snapshot(hub, threadId, null);
  const history = hub.history(projectId);
  // When the design could not be recorded, the chat's last version is too old: to undo the turn would also take back
  // what the person saved since. The first write finds a base then.
  const failed = hub.historyErrors.has(threadId);
  const commit = failed ? null : await history.begin(threadChain(threadId)).catch(() => null);
  const tree = commit && (await history.treeOf(commit).catch(() => null));
  hub.commit({ type: "TurnBaseRecorded", threadId, turnId, commit, tree });
  await noteNames(hub, projectId, commit).catch(logFailure("Noting whose names the documents have"));
  // The person may have annotated the schematic and saved it just now, of which the agent has to be told.
  await followNames(hub, projectId);
}

/** Ends a turn that was stopped before the agent had its message. */
function stopped(hub: Hub, threadId: string, turnId: string): boolean {
  if (!hub.stopping.delete(threadId)) return false;
  hub.commit({ type: "TurnEnded", threadId, turnId, status: "interrupted", unsent: true });
  afterTurn(hub, threadId, { status: "interrupted" });
  return true;
}

/** Sends a queued message as the next turn. A failure is told by that turn's end. */
export async function dequeue(hub: Hub, threadId: string, messageId: string): Promise<void> {
  const message = entryOf(hub.state.threads, threadId)?.queued?.find(({ id }) => id === messageId);
  if (!message) return;
  hub.commit({ type: "MessageUnqueued", threadId, messageId, sent: true });
  const { text, context, mode, label } = message;
  try {
    if (mode) setMode(hub, threadId, mode);
  } catch {
    // staged changes keep the chat in its mode, and the message goes in that
  }
  await start(hub, threadId, text, context, { label }).catch(() => {});
}

/** Goes on with the chat's queue, or holds it for the person. */
export function afterTurn(hub: Hub, threadId: string, end: TurnEnd): void {
  const next = hub.nextUp.get(threadId);
  hub.nextUp.delete(threadId);
  const thread = entryOf(hub.state.threads, threadId);
  guardHistories(hub);
  if (!thread || thread.runningTurn !== null || hub.closed) return;
  const queued = thread.queued ?? [];
  const chosen = end.unstarted ? undefined : queued.find(({ id }) => id === next);
  const hold = end.status === "interrupted" || end.limit || end.unstarted;
  const message = chosen ?? (hold ? undefined : queued.find(({ held }) => !held));
  if (message) dequeue(hub, threadId, message.id).catch(logFailure("Sending a queued message"));
  else if (hold) holdQueue(hub, threadId);
}

// The agent's program

const IDLE_MS = 10 * 60_000;

/** The chat's agent program, kept from turn to turn while it is the one that would be started now. */
async function driverFor(hub: Hub, threadId: string, turn: TurnOptions): Promise<LiveDriver> {
  if (hub.closed) throw new Error("Vesk is shutting down.");
  const kicad = await hub.kicad();
  const config = kicad && (await agentKicadConfig(kicad));
  const thread = requireThread(hub, threadId);
  const project = entryOf(hub.state.projects, thread.projectId);
  if (!project) throw new Error("This chat’s project was removed.");
  const harness = hub.harnesses().find(({ id }) => id === thread.harness);
  if (!harness) throw new Error(`${agentName(hub, thread)} was removed. Add it again in Settings › Agents.`);
  const env: Record<string, string> = config === null ? {} : { KICAD_CONFIG_HOME: config };
  // These programs take the model and effort as arguments, the others are told in their session.
  const choice = harness.driver === "stream-json" ? turn : null;
  const startedWith = await startOf(harness, [env, kicad?.cli, choice], project.root);
  const known = hub.live.get(threadId);
  if (known && !known.ending && known.startedWith === startedWith) return known;
  if (known) await endProgram(hub, threadId, known);
  const make = factory(hub, harness);
  if (!make) throw new Error(`Unsupported agent driver: ${harness.driver}`);
  await refusesUnanswered(hub, harness.id);
  const designs = await discoverDesigns(project.root);
  const loose = designs.length > 0 ? [] : await looseFiles(project.root);
  const instructions = designInstructions(designs, kicad, loose);
  // The hub may have begun to close meanwhile, and would never stop this program.
  if (hub.closed) throw new Error("Vesk is shutting down.");

  const base = hub.opts.baseUrl?.() ?? "";
  const token = hub.auth.threadToken(threadId);
  const driver = make(harness, {
    cwd: project.root,
    sessionId: requireThread(hub, threadId).sessionId,
    instructions,
    hookUrl: `${base}/hooks/tool/${threadId}?key=${token}`,
    preHookUrl: `${base}/hooks/pre/${threadId}?key=${token}`,
    gate: async (call) => {
      const refusal = gateAcp(hub, threadId, call);
      if (refusal === null) await beforeHandEdit(hub, threadId, call.callId ?? null);
      return refusal;
    },
    ...(hub.opts.mcp !== false && { mcp: { url: `${base}/mcp/${threadId}`, token } }),
    privateDir: hub.privateDir,
    env,
  });
  const idle = hub.outside(() => setTimeout(() => endIdle(hub, threadId, live), hub.opts.agentIdleMs ?? IDLE_MS));
  const live: LiveDriver = {
    driver,
    turnId: null,
    hooked: new Set(),
    recorded: Promise.resolve(),
    model: null,
    startedWith,
    idle: idle.unref(),
  };
  const failed = logFailure(`Recording what the agent of chat ${threadId} did`);
  driver.onEvent((event) => {
    if (!live.ending) idle.refresh();
    onDriverEvent(hub, threadId, live, event).catch(failed);
  });
  hub.live.set(threadId, live);
  return live;
}

/**
 * All that decides how a chat's program runs, with the kicad-cli that its instructions name. A folder that was deleted
 * and made again is another one.
 */
async function startOf(
  { driver, command, args, env }: Harness,
  more: readonly unknown[],
  root: string,
): Promise<string> {
  const folder = await stat(root, { bigint: true }).catch(() => null);
  return JSON.stringify([driver, command, args, env, more, root, String(folder?.dev), String(folder?.ino)]);
}

/** Lets a program go that nobody has used for a while, unless its session would go with it. */
function endIdle(hub: Hub, threadId: string, live: LiveDriver): void {
  if (entryOf(hub.state.threads, threadId)?.runningTurn || !live.driver.resumable()) live.idle.refresh();
  else void endProgram(hub, threadId, live);
}

/**
 * Each event is committed before the first wait, so that the log keeps the program's order. What a full disk refuses is
 * kept: nobody says it again.
 */
export async function onDriverEvent(hub: Hub, threadId: string, live: LiveDriver, event: DriverEvent): Promise<void> {
  const thread = entryOf(hub.state.threads, threadId);
  switch (event.type) {
    case "session":
      if (event.sessionId !== thread?.sessionId)
        commitOrKeep(hub, { type: "SessionBound", threadId, sessionId: event.sessionId });
      if (event.forgot && thread && hasAnswered(thread)) {
        const text = `${agentName(hub, thread)} lost its session: it knows nothing from before your last message.`;
        addNotice(hub, threadId, text);
      }
      return;
    case "text.delta":
      hub.replies.add(threadId, event.text);
      return push(hub, { kind: "delta", threadId, text: event.text });
    case "alive":
      return alive(hub, threadId);
    case "waiting":
      return hub.toolProgress(threadId, MODEL_WAIT, event.text);
    case "notice": {
      const { text } = event;
      // Every program of the chat says it again.
      if (!thread?.items.some((item) => item.kind === "notice" && item.text === text)) addNotice(hub, threadId, text);
      return;
    }
    case "options":
      if (thread) hub.agentStore.offer(thread.harness, event.options, event.version);
      return;
    case "text":
      commitOrKeep(hub, { type: "MessageAdded", threadId, messageId: shortId(), role: "assistant", text: event.text });
      return;
    case "tool.start": {
      const { toolId, name, input, call } = event;
      if (call) unaskedCall(hub, threadId, call);
      const doing = activityWords(name, input) || null;
      commitOrKeep(hub, { type: "ToolStarted", threadId, toolId, name, input: compactInput(input), doing });
      return;
    }
    case "tool.end": {
      const { toolId, ok, reason } = event;
      const hooked = live.hooked.delete(toolId);
      const idle = hub.idleCalls.delete(`${threadId} ${toolId}`) && { idle: true as const };
      try {
        commitOrKeep(hub, {
          type: "ToolEnded",
          threadId,
          toolId,
          ok,
          ...(reason !== undefined && { reason }),
          ...idle,
        });
        if (!hooked) {
          const version = snapshot(hub, threadId, toolId, true);
          live.recorded = Promise.allSettled([live.recorded, version]);
          await version;
        }
      } finally {
        if (!hooked) hub.writers.ended(threadId, toolId);
      }
      return;
    }
    case "usage":
      if (live.turnId !== null)
        commitOrKeep(hub, { type: "UsageRecorded", threadId, turnId: live.turnId, usage: event.usage });
      return noteResolved(hub, threadId, live.model, event.usage.model);
    case "limits":
      if (!thread) return;
      hub.limits.set(thread.harness, event.windows);
      return push(hub, { kind: "limits", harness: thread.harness, windows: event.windows });
    case "signed.out":
      if (thread) signInHeard(hub, thread.harness, false);
      return hub.outside(() => hub.discoverAgents());
    case "todos": {
      const old = thread?.todos?.items ?? [];
      const items = applyTodos(old, event.change);
      if (!sameTodos(old, items)) commitOrKeep(hub, { type: "TodosUpdated", threadId, turnId: live.turnId, items });
      return;
    }
    case "turn.end":
      return turnEnded(hub, threadId, live, event);
  }
}

const addNotice = (hub: Hub, threadId: string, text: string): void =>
  commitOrKeep(hub, { type: "GateNotice", threadId, kind: "outside", text, files: [] });

const hasAnswered = ({ items }: ThreadState): boolean =>
  items.some((item) => item.kind === "tool" || (item.kind === "message" && item.role === "assistant"));

async function turnEnded(
  hub: Hub,
  threadId: string,
  live: LiveDriver,
  { status, error, limit }: Extract<DriverEvent, { type: "turn.end" }>,
): Promise<void> {
  const { turnId } = live;
  live.turnId = null;
  const thread = entryOf(hub.state.threads, threadId);
  if (thread && !entryOf(hub.state.projects, thread.projectId)) void endProgram(hub, threadId, live);
  const close = async () => {
    await snapshot(hub, threadId, null, true).catch(logFailure(`Recording the last step of chat ${threadId}`));
    hub.ownSteps.delete(threadId);
    hub.writers.turnEnded(threadId);
    if (turnId === null) return;
    await countAtEnd(hub, threadId).catch(logFailure(`Counting what chat ${threadId} left to do on the board`));
    commitOrKeep(hub, {
      type: "TurnEnded",
      threadId,
      turnId,
      status,
      ...(error !== undefined && { error }),
      ...(limit && { limit }),
    });
    await closeEmpty(hub, threadId).catch(logFailure(`Ending the staged changes of chat ${threadId}`));
  };
  await live.recorded;
  await (thread && !quiet(hub, thread) ? hub.exclusive(thread.projectId, close, "the end of a chat’s reply") : close());
  if (thread && status === "completed") signInHeard(hub, thread.harness, true);
  if (turnId !== null) afterTurn(hub, threadId, { status, limit: limit !== undefined });
  if (thread && !hub.closed && entryOf(hub.state.projects, thread.projectId))
    hub.history(thread.projectId).pack().catch(logFailure("Packing the design history"));
}

// What the agent is told, and what the log keeps

export function modeLine(mode: ThreadMode, previous?: ThreadMode): string {
  const from = previous && previous !== mode ? ` (changed from ${MODE_NAMES[previous]})` : "";
  return `Mode: ${MODE_NAMES[mode]}${from}. ${MODE_RULES[mode]}`;
}

export function withContext(text: string, { mode, previous, context, news, outside = [] }: TurnContext): string {
  const lines = [modeLine(mode, previous)];
  if (context) {
    lines.push(`Stage: ${context.stage}`);
    if (context.selection.length > 0) lines.push(`Selected: ${context.selection.join(", ")}`);
  }
  if (news.length > 0) lines.push(`Changed in the Brief since your last message: ${news.join("; ")}.`);
  lines.push(...outside);
  return ["<vesk_context>", ...lines, "</vesk_context>", "", text].join("\n");
}

const TEXT_KEPT = 400;

/** A tool call's input as the log keeps it: a board written by hand must not fill a log that is read at every start. */
export function compactInput(input: unknown, limit = 4096): unknown {
  return (JSON.stringify(input ?? null) ?? "null").length <= limit ? input : compact(input, 0);
}

function compact(value: unknown, depth: number): unknown {
  if (typeof value === "string") {
    if (value.length <= TEXT_KEPT) return value;
    const hash = createHash("sha256").update(value).digest("hex").slice(0, 16);
    return `${value.slice(0, 200)}… [${Buffer.byteLength(value)} bytes, sha256 ${hash}]`;
  }
  if (Array.isArray(value))
    return depth > 4 ? `[${value.length} items]` : value.slice(0, 50).map((item) => compact(item, depth + 1));
  if (typeof value !== "object" || value === null) return value;
  if (depth > 4) return "{…}";
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, compact(item, depth + 1)]));
}
