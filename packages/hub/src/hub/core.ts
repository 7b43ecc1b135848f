// What every topic of the hub starts from: the event log and its listeners, the look-ups, the section in which changes
// of one project follow one another, and small helpers.

import { AsyncLocalStorage } from "node:async_hooks";
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { EventBody, EventType, HubEvent } from "@gavrovesk/protocol/events";
import { endedReply, fold } from "@gavrovesk/protocol/fold";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { HUB_RESTARTED } from "@gavrovesk/protocol/recorded";
import { entryOf, type ProjectState, type ThreadState } from "@gavrovesk/protocol/state";
import { allOf, messageOf } from "@gavrovesk/protocol/text";
import type { HubMessage } from "@gavrovesk/protocol/wire";
import type { DriverFactory, Harness } from "../drivers/types.js";
import { drivers } from "../drivers.js";
import { requireFolder } from "../files.js";
import { formerPlace, listHistory } from "../history/repository.js";
import type { VeskBranchHost } from "../history/veskbranch.js";
import { DesignHistory, projectChain } from "../history.js";
import type { Hub } from "../hub.js";
import { discoverDesigns } from "../kicad/designs.js";
import { canonical, folderId } from "../paths.js";
import type { ChatEventBody, HubListener, SectionHolder } from "./types.js";

/** "alive" is told at most this often for one chat. */
export const ALIVE_MS = 5000;

/** How long a change waits for its project before the log says what holds it. Board edits often take a while. */
const PATIENCE_MS = 60_000;

/** This user's own folder among the temporary files. */
export const USER_TMP = join(tmpdir(), `gavrovesk-${process.getuid?.() ?? "user"}`);

/** The built-in agent drivers, by a harness's `driver`. */
export const defaultDrivers: Readonly<Record<string, DriverFactory>> = drivers;

export const shortId = (): string => randomUUID().replaceAll("-", "").slice(0, 12);

/** Handles a failure of background work that nobody waits for. What the project's removal has ended is none. */
export const logFailure =
  (what: string) =>
  (error: unknown): void => {
    if (!(error instanceof ProjectGone))
      console.error(`${what} failed: ${isBug(error) ? error.stack : messageOf(error)}`);
  };

/** The sentence that answers a failed request. A bug of ours also leaves its stack in the log. */
export function refusalOf(what: string, error: unknown): string {
  if (isBug(error)) logFailure(what)(error);
  return messageOf(error);
}

/** What a page is told that had no answer, where nothing came of its request. */
export const lostMeanwhile = (refusal: string): Error =>
  new Error(`${refusal}. The connection to the hub was lost meanwhile.`);

/** Our own refusals are plain errors; these come from the language. */
const isBug = (error: unknown): error is Error =>
  error instanceof TypeError || error instanceof RangeError || error instanceof ReferenceError;

// The event log

/**
 * The one way in which the state changes. Nothing here may wait: the log, the state, every client and the mirror of the
 * design see all events in one order.
 */
export function commit<Type extends EventType>(hub: Hub, body: EventBody<Type>): HubEvent<Type> {
  const stored = hub.opts.store.append(body);
  const event = stored as HubEvent;
  hub.state = fold(hub.state, event);
  const ended = endedReply(event);
  if (ended !== null) hub.replies.end(ended);
  push(hub, { kind: "event", event });
  hub.veskBranch.note(event);
  return stored;
}

/** Commits what has happened whether the log takes it or not. It fails like `commit`, but is kept for `commitKept`. */
export function commitOrKeep(hub: Hub, body: ChatEventBody): void {
  hub.unstored.set(body.threadId, [...(hub.unstored.get(body.threadId) ?? []), body]);
  commitKept(hub, body.threadId);
}

/** Commits what is kept of a chat, in its order. */
export function commitKept(hub: Hub, threadId: string): void {
  const kept = hub.unstored.get(threadId) ?? [];
  for (; kept[0]; kept.shift()) hub.commit(kept[0]);
  hub.unstored.delete(threadId);
}

export function push(hub: Hub, message: HubMessage): void {
  for (const listener of hub.listeners) listener(message);
}

/** The listener neither throws nor commits. Answers how to stop listening. */
export function subscribe(hub: Hub, listener: HubListener): () => void {
  hub.listeners.add(listener);
  return () => hub.listeners.delete(listener);
}

/** Ends what a stopped hub left running, holds what waited in queues, and finds folders that moved. */
export function recover(hub: Hub): void {
  for (const { id: threadId, runningTurn, queued, updatedAt: heardAt } of Object.values(hub.state.threads)) {
    if (runningTurn !== null) {
      const text = hub.opts.store.keptReply(threadId)?.trimEnd();
      // What the person saw of a reply that was cut off.
      if (text)
        hub.commit({ type: "MessageAdded", threadId, messageId: shortId(), role: "assistant", text: `${text} …` });
      hub.commit({
        type: "TurnEnded",
        threadId,
        turnId: runningTurn,
        status: "interrupted",
        error: HUB_RESTARTED,
        heardAt,
      });
      hub.cutOff.add(threadId);
    }
    if (queued?.some(({ held }) => !held)) hub.commit({ type: "QueueHeld", threadId });
  }
  for (const { id: projectId, root, folder } of Object.values(hub.state.projects)) {
    if (!existsSync(root)) continue;
    const now = placeOf(root);
    // An older hub didn't note which folder it was. Whether another one has its place, the first look at it tells.
    if (now.root === root && (folder ?? now.folder) === folder) continue;
    const from = formerPlace(now.root, root);
    hub.commit({ type: "ProjectMoved", projectId, ...now, ...(folder && { folder }), ...(from && { from }) });
  }
  guardHistories(hub);
}

/** Where a project lies, as its events have it. */
export function placeOf(path: string): { root: string; folder?: string } {
  const root = canonical(path);
  const folder = folderId(root);
  return { root, ...(folder && { folder }) };
}

// Look-ups

export function requireProject(hub: Hub, projectId: string): ProjectState {
  const project = entryOf(hub.state.projects, projectId);
  if (!project) throw new ProjectGone("Project not found.");
  return project;
}

class ProjectGone extends Error {}

export function requireThread(hub: Hub, threadId: string): ThreadState {
  const thread = entryOf(hub.state.threads, threadId);
  if (!thread) throw new Error("Chat not found.");
  return thread;
}

/**
 * The chats of the project that run a turn; `recorded` leaves out those whose turn has no version of the design yet.
 */
export const runningChats = (hub: Hub, projectId: string, { recorded = false } = {}): ThreadState[] =>
  Object.values(hub.state.threads).filter(
    (thread) =>
      thread.projectId === projectId &&
      thread.runningTurn !== null &&
      (!recorded || entryOf(thread.turns, thread.runningTurn)),
  );

/** Why the person has to wait, with all the chats that have to end first; null for none. */
export function busyText(chats: readonly ThreadState[], way: (them: "it" | "them") => string): string | null {
  const titles = chats.map(({ title }) => `“${title}”`);
  if (titles.length === 0) return null;
  return titles.length > 1
    ? `Chats ${allOf(titles)} are running. ${way("them")}`
    : `Chat ${titles[0]} is running. ${way("it")}`;
}

/** A project's name for messages, or its id once it is gone. */
export const projectName = (hub: Hub, projectId: string): string =>
  entryOf(hub.state.projects, projectId)?.name ?? projectId;

/** The project's folder and its main design. */
export async function design(hub: Hub, projectId: string): Promise<{ root: string; design: Design }> {
  const found = await designOrNull(hub, projectId);
  if (found) return found;
  await requireFolder(requireProject(hub, projectId).root);
  throw new Error("No KiCad project in this folder.");
}

/** The same, null while the folder has no KiCad project. A folder that can't be read fails here, too. */
export async function designOrNull(hub: Hub, projectId: string): Promise<{ root: string; design: Design } | null> {
  const { root } = requireProject(hub, projectId);
  const [main] = await discoverDesigns(root);
  return main ? { root, design: main } : null;
}

export function history(hub: Hub, projectId: string): DesignHistory {
  const { root, formerly } = requireProject(hub, projectId);
  let known = hub.histories.get(projectId);
  if (!known) hub.histories.set(projectId, (known = new DesignHistory(root, formerly, hub.opts.store)));
  return known;
}

/**
 * Keeps the projects' histories out of the sight of what agents run, for as long as one of them works: one project may
 * lie in another's folder, or beside it.
 */
export function guardHistories(hub: Hub): void {
  const works = Object.values(hub.state.threads).some(({ runningTurn }) => runningTurn !== null);
  for (const { root } of Object.values(hub.state.projects)) listHistory(root, hub.closed || !works);
}

// The project's section

/** The changes inside which a call runs, one for each project that it holds. */
const entered = new AsyncLocalStorage<readonly SectionHolder[]>();

/**
 * Runs the job once every earlier one of the project has ended. `what` names the job for the log, and for the
 * person who waits for it: "An Undo waits for a board edit". Fails when called from inside a job of the same project:
 * each would wait for the other's end.
 */
export async function exclusive<T>(hub: Hub, projectId: string, job: () => Promise<T>, what = "a change"): Promise<T> {
  const around = entered.getStore() ?? [];
  const under = hub.holders.get(projectId);
  if (under && around.includes(under))
    throw new TypeError(`${projectName(hub, projectId)}: ${what} can't begin inside ${under.what}.`);
  const patience = setTimeout(() => {
    const holder = hub.holders.get(projectId);
    if (!holder) return;
    const seconds = Math.round((Date.now() - holder.since) / 1000);
    console.error(`${projectName(hub, projectId)}: ${what} waits for ${holder.what}, under way for ${seconds} s.`);
  }, PATIENCE_MS).unref();
  const turn = (hub.writeLocks.get(projectId) ?? Promise.resolve()).then(async () => {
    clearTimeout(patience);
    const holder = { what, since: Date.now() };
    hub.holders.set(projectId, holder);
    try {
      return await entered.run([...around, holder], job);
    } finally {
      hub.holders.delete(projectId);
    }
  });
  const settled = () => {};
  hub.writeLocks.set(projectId, turn.then(settled, settled));
  return turn;
}

/** The person sees at once that something is under way, and is soon told what it waits for. */
const TELL_MS = 1000;

/**
 * Like `exclusive`, for what the person has asked for and looks at: the pages are told which other job it waits for,
 * and one that is loaded meanwhile, too.
 */
export async function attended<T>(hub: Hub, projectId: string, job: () => Promise<T>, what: string): Promise<T> {
  let told: string | null = null;
  const tell = (next: string | null) => {
    if (next === told) return;
    told = next;
    if (next === null) hub.waits.delete(projectId);
    else hub.waits.set(projectId, { job: what, what: next });
    push(hub, { kind: "waits", projectId, job: what, what: next });
  };
  const watch = setInterval(() => tell(hub.holders.get(projectId)?.what ?? told), TELL_MS).unref();
  const begin = () => {
    clearInterval(watch);
    tell(null);
  };
  const begun = () => {
    begin();
    return job();
  };
  return exclusive(hub, projectId, begun, what).finally(begin);
}

/** What puts design changes on the person's own branch asks of the hub. */
export const branchHost = (hub: Hub): VeskBranchHost => ({
  state: () => hub.state,
  history: (projectId) => hub.history(projectId),
  current: (projectId) => hub.exclusive(projectId, () => treeAsFound(hub, projectId), "a look at the design"),
  busy: (projectId) =>
    hub.observing.has(projectId) ||
    Object.values(hub.state.threads).some((thread) => thread.projectId === projectId && thread.runningTurn !== null),
  failed: (projectId, error) =>
    console.error(`Putting ${projectName(hub, projectId)}'s changes on the branch "vesk" failed:`, error),
});

/** Records the design on disk on the project's own chain and answers its tree; for a caller that holds the section. */
export async function treeAsFound(hub: Hub, projectId: string): Promise<string | null> {
  const versions = hub.history(projectId);
  const chain = projectChain(projectId);
  const step = await versions.capture(chain, null, "as found on disk");
  return step ? step.tree : versions.treeOf(await versions.head(chain));
}

// Chats and drivers

/**
 * Whether the chat keeps no versions of its turns: a Plan chat whose program refuses every call that the hub can't
 * answer has nothing to record.
 */
export function quiet(hub: Hub, thread: ThreadState): boolean {
  if (thread.mode !== "plan" || hub.refusing.get(thread.harness) !== true) return false;
  return hub.harnesses().find(({ id }) => id === thread.harness)?.driver === "stream-json";
}

export function factory(hub: Hub, harness: Pick<Harness, "driver">): DriverFactory | undefined {
  const all = { ...defaultDrivers, ...hub.opts.drivers };
  return Object.hasOwn(all, harness.driver) ? all[harness.driver] : undefined;
}

/** Tells every client that the chat's agent is busy. */
export function alive(hub: Hub, threadId: string): void {
  const now = Date.now();
  if (now - (hub.heard.get(threadId) ?? 0) < ALIVE_MS) return;
  hub.heard.set(threadId, now);
  push(hub, { kind: "alive", threadId });
}

// KiCad, and the end

/** The person has chosen another KiCad, or upgraded the one in use. */
export function kicadChanged(hub: Hub): void {
  hub.glbCache?.stopAhead();
  for (const service of Object.values(hub.services)) service.kicadChanged();
}

/** Everything is closed when this returns; the promise settles when the agents' programs have ended, too. */
export async function close(hub: Hub): Promise<void> {
  hub.closed = true;
  for (const threadId of [...hub.unstored.keys()]) {
    try {
      commitKept(hub, threadId);
    } catch (error) {
      logFailure(`Storing the end of chat ${threadId}`)(error); // the disk is still full
    }
  }
  hub.replies.close();
  for (const { stop } of hub.routableChecks.values()) stop.abort();
  hub.usageStats.close();
  hub.veskBranch.close();
  hub.endChecked();
  if (hub.heldTimer) clearTimeout(hub.heldTimer);
  for (const service of Object.values(hub.services)) service.close();
  hub.walkFacts?.close();
  for (const watcher of hub.watchers.values()) watcher.stop();
  hub.watchers.clear();
  for (const timers of [hub.prebuilds, hub.observing]) {
    for (const timer of timers.values()) clearTimeout(timer);
    timers.clear();
  }
  hub.glbCache?.stopAhead();
  const stopped = [...hub.live.values()].map(({ driver }) => driver.stop());
  hub.live.clear();
  hub.kicadLink.close();
  await Promise.allSettled(stopped);
  guardHistories(hub);
}
