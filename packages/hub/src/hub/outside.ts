// What changes in the design without Vesk: the person saves in KiCad, or git checks something out. Each is a change of
// its own, which can be undone like any other. While a chat is at work, its versions tell who did what.

import { existsSync } from "node:fs";
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { approvalsOf, overKicad } from "@gavrovesk/protocol/documents";
import type { FileChange } from "@gavrovesk/protocol/events";
import { unique } from "@gavrovesk/protocol/lists";
import { veskToolName } from "@gavrovesk/protocol/progress";
import {
  entryOf,
  ownFiles,
  type ProjectOutside,
  type RestoreRecord,
  type Step,
  type ThreadItem,
  type ThreadState,
} from "@gavrovesk/protocol/state";
import { asRecorded } from "../design/restore.js";
import type { FileWrite } from "../design/write.js";
import { readFile } from "../files.js";
import { type GivenFile, projectChain, savesChain, threadChain } from "../history.js";
import type { Hub } from "../hub.js";
import { logFailure, requireProject, runningChats, treeAsFound } from "./core.js";
import { followOverKicad } from "./held/over.js";
import { isOlder } from "./restore/format.js";
import { timesOf } from "./restore/order.js";
import { restoredLast } from "./restore/since.js";
import { isRewritten } from "./rewritten.js";
import { followSaved } from "./spicemodels.js";
import { holdsChange, lacksChange } from "./texts.js";
import { chatsOf } from "./writers.js";

/**
 * Saves within this time of the first are one change: a sheet and then its board, or somebody who saves all the time.
 * What follows a request, a named version or order files is another.
 */
const ONE_CHANGE_MS = 2 * 60_000;

/**
 * After so long no further chat is looked for whose change a save has taken back: a large board takes seconds for each,
 * and an older one, as git checks it out, may lack the changes of many.
 */
const NAMING_MS = 10_000;

/** Records the design as found on disk, and tells what is new in it. For a caller that holds the project's section. */
export async function tellFound(hub: Hub, projectId: string): Promise<void> {
  // What KiCad's save took back is told of that change, and is none of the person's.
  await followOverKicad(hub, projectId).catch(logFailure("Looking for changes that KiCad saved over"));
  const history = hub.history(projectId);
  const head = () => history.head(projectChain(projectId)).catch(() => null);
  const cutOff = chatsOf(hub, projectId).filter(({ id }) => hub.cutOff.delete(id));
  const maybe = cutOff.filter((chat) => hasOwnCalls(chat)).map(({ id }) => id);
  for (const chat of cutOff)
    await tellUntold(hub, projectId, chat, maybe).catch(
      logFailure("Telling what was saved before the hub was stopped"),
    );
  const found = await treeAsFound(hub, projectId).catch(() => null);
  const commit = await head();
  const tree = found ?? (await history.treeOf(commit).catch(() => null));
  // The tree lets a chat's Undo know that the design moved on since its turn.
  if (!tree || tree === entryOf(hub.state.projects, projectId)?.tree) return;
  const { version } = requireProject(hub, projectId);
  // The person may have deleted the history that had the version before.
  const outside = found && commit ? await changedSince(hub, projectId, commit).catch(() => null) : null;
  hub.commit({
    type: "DesignObserved",
    projectId,
    tree,
    ...(commit && { commit }),
    ...(outside && { outside: { ...outside, ...(maybe.length > 0 && { maybe }) } }),
  });
  if (version && commit) await followSaved(hub, projectId, version, commit);
}

/**
 * Tells what had been found on disk when the hub was stopped in the middle of a chat's turn: it was about to, or the
 * chat's next version would have told that.
 */
async function tellUntold(
  hub: Hub,
  projectId: string,
  { id, items, steps, turns }: ThreadState,
  maybe: readonly string[],
): Promise<void> {
  const turn = items.findLast((item) => item.kind === "turn-end");
  if (!turn || !entryOf(turns, turn.turnId)) return;
  const last = steps.at(-1);
  if (last) await tellMeanwhile(hub, projectId, last);
  const { version, tree } = requireProject(hub, projectId);
  const history = hub.history(projectId);
  const parent = await history.head(threadChain(id));
  if (!version || !tree || !parent || parent === version) return;
  const files = (await history.diff(parent, version)).map(({ path }) => path);
  const found = { parent, commit: version, tree, at: hub.opts.store.now() };
  if (files.length > 0) await tellTheirs(hub, projectId, found, files, [], maybe);
}

/** Whether the agent called any but Vesk's tools in a turn that has ended; without its id in the last one. */
export function hasOwnCalls({ items }: ThreadState, turnId?: string): boolean {
  const isEnd = (item: ThreadItem) => item.kind === "turn-end" && (turnId === undefined || item.turnId === turnId);
  const before = items.slice(0, items.findLastIndex(isEnd));
  const turn = before.slice(before.findLastIndex(({ kind }) => kind === "turn-end") + 1);
  return turn.some((item) => item.kind === "tool" && !veskToolName(item.name, item.input));
}

/**
 * Records the design before Vesk changes it for the person, and tells what was saved until then: it would pass for a
 * part of that. Answers the version, null for none. Fails where it can't be recorded.
 */
export async function recordTold(hub: Hub, projectId: string): Promise<string | null> {
  const tree = await treeAsFound(hub, projectId);
  if (tree !== requireProject(hub, projectId).tree)
    await tellFound(hub, projectId).catch(logFailure("Telling what was saved outside"));
  return hub.history(projectId).head(projectChain(projectId));
}

/** Tells what was saved a moment ago, if anything was, before something else follows it. Never fails. */
export async function tellSaved(hub: Hub, projectId: string): Promise<void> {
  if (hub.observing.has(projectId)) await tellFound(hub, projectId).catch(logFailure("Telling what was saved outside"));
}

/**
 * The same before the board is read for order files: what is saved from now on, while they are made, is another change.
 */
export async function tellOrdered(hub: Hub, projectId: string): Promise<void> {
  await tellSaved(hub, projectId);
  hub.ordered.set(projectId, hub.opts.store.now());
}

/**
 * Tells what the person saved while a chat is at work, as its new version has it: to undo the chat's reply leaves that,
 * and it may stand in the way of undoing another. Never fails.
 * @param held what of it KiCad's editor held unsaved: the file is as Vesk wrote it since
 */
export async function tellMeanwhile(
  hub: Hub,
  projectId: string,
  step: Step,
  held: readonly string[] = [],
): Promise<void> {
  const theirs = (step.others ?? []).filter(({ by, too }) => by === null && !too).map(({ path }) => path);
  if (step.parent === null || theirs.length === 0) return;
  const made = { ...step, parent: step.parent, at: step.at ?? hub.opts.store.now() };
  await tellTheirs(hub, projectId, made, theirs, held).catch(
    logFailure("Telling what was saved outside while a chat is at work"),
  );
  await followSaved(hub, projectId, step.parent, step.commit);
}

/**
 * The same of what KiCad's board editor held unsaved before a change that is in no chat's turn, as the version `kept` has
 * it. Told before that change is.
 */
export async function tellKept(hub: Hub, projectId: string, kept: string): Promise<void> {
  const { version } = requireProject(hub, projectId);
  if (!version || version === kept) return;
  try {
    const history = hub.history(projectId);
    const [changes, tree] = await Promise.all([history.diff(version, kept), history.treeOf(kept)]);
    const files = changes.map(({ path }) => path);
    if (files.length > 0 && tree)
      hub.commit({ type: "DesignObserved", projectId, tree, commit: kept, outside: { before: version, files } });
  } catch (error) {
    logFailure("Telling what KiCad’s board editor held unsaved")(error);
  }
}

async function tellTheirs(
  hub: Hub,
  projectId: string,
  { parent, commit, tree, at: until }: Pick<Step, "commit" | "tree"> & { parent: string; at: number },
  theirs: readonly string[],
  held: readonly string[],
  maybe: readonly string[] = [],
): Promise<void> {
  const history = hub.history(projectId);
  const { root } = requireProject(hub, projectId);
  const saved = theirs.filter((path) => !held.includes(path));
  const ours = await hub.writers.asWritten(root, saved);
  const recordedAt = async (version: string) => (await history.commitInfo(version))?.at ?? 0;
  const since = await recordedAt(parent);
  const told = toldChanges(hub, projectId)
    .filter(({ at, files }) => at >= since && theirs.some((path) => files.includes(path)))
    .sort((a, b) => a.at - b.at);
  const trees = new Map<string, Awaited<ReturnType<typeof history.tree>>>();
  for (const version of [parent, commit, ...told.flatMap(({ before, after }) => [before, after])])
    if (!trees.has(version)) trees.set(version, await history.tree(version));
  const blobIn = (version: string, path: string) => trees.get(version)!.get(path)?.blob;

  const [was, is]: [GivenFile[], GivenFile[]] = [[], []];
  for (const path of theirs.filter((path) => !ours.includes(path))) {
    let from = parent;
    // Another chat at work may have told it, or some of it, or have written the file before:
    // that is none of the person's.
    for (const { before, after, files, at } of told) {
      // What was changed since this version is not in it.
      if (at > until && blobIn(from, path) === blobIn(commit, path)) break;
      if (files.includes(path) && blobIn(before, path) === blobIn(from, path)) from = after;
    }
    if (blobIn(from, path) === blobIn(commit, path)) continue;
    const [old, now] = await Promise.all(
      [from, commit].map((version) => asRecorded(history, trees.get(version)!, path)),
    );
    const data = (write: FileWrite) => async () => Buffer.from(write.data!);
    if (old!.link || now!.link || (old!.data && now!.data && (await isRewritten(path, data(old!), data(now!)))))
      continue;
    const isGone = now!.data === null;
    // It is only kept out of the history from now on.
    if (isGone && existsSync(join(root, path))) continue;
    was.push({ path, data: old!.data, ...(isGone && { isGone }) });
    is.push({ path, data: now!.data });
  }
  if (is.length === 0) return;
  // The chat's version may hold more than that. Who reads the project's own newest version
  // meanwhile must not get one of these.
  const chain = savesChain(projectId);
  const record = async (given: readonly GivenFile[]) =>
    (await history.capture(chain, null, "saved while a chat is at work", { given }))?.commit ??
    (await history.head(chain))!;
  const before = await record(was);
  const after = await record(is);
  const afterTree = (await history.treeOf(after))!;
  const files = is.map(({ path }) => path);
  const tookBack = await changeTakenBack(hub, projectId, { before, after, files });
  // Versions since the chat's have it, too, however long this took. The history knows whole seconds.
  const at = Math.min(hub.opts.store.now(), (await recordedAt(commit)) + 999);
  const isNewest = requireProject(hub, projectId).version === commit;
  hub.commit({
    type: "DesignObserved",
    projectId,
    tree: afterTree,
    commit: after,
    outside: { before, files, at, ...(maybe.length > 0 && { maybe }), ...tookBack },
  });
  // These versions also hold what was saved since the chat's, which is yet to be told.
  if (isNewest && afterTree !== tree) hub.commit({ type: "DesignObserved", projectId, tree, commit });
}

interface Told {
  before: string;
  after: string;
  files: readonly string[];
  at: number;
}

/** The changes that have an Undo of their own, whoever made them. */
function toldChanges(hub: Hub, projectId: string): Told[] {
  const { outside = [], swaps = [], applies = [] } = requireProject(hub, projectId);
  return [...outside, ...swaps, ...applies, ...chatsChanges(hub, projectId)].flatMap(({ before, after, at, files }) =>
    before && after && at !== undefined ? [{ before, after, at, files }] : [],
  );
}

interface OwnStep {
  /** The chat. */
  by: string;
  step: Step;
}

/** What a chat changed in one of its steps, or by staged changes that were approved. */
interface ChatsChange {
  by: string;
  before: string | null;
  after: string;
  at: number | undefined;
  files: readonly string[];
}

const chatsChanges = (hub: Hub, projectId: string): ChatsChange[] => [
  ...ownSteps(hub, projectId).map(({ by, step }) => ({
    by,
    before: step.parent,
    after: step.commit,
    at: step.at,
    files: ownFiles([step]),
  })),
  ...chatsOf(hub, projectId).flatMap((chat) =>
    approvalsOf([chat]).flatMap(({ before = null, step, at, files }) =>
      step ? { by: chat.id, before, after: step, at, files: files.map(({ path }) => path) } : [],
    ),
  ),
];

/** Those that chats made in their turns: what they record between these is somebody else's. */
const ownSteps = (hub: Hub, projectId: string): OwnStep[] =>
  chatsOf(hub, projectId).flatMap(({ id, steps, turns }) => {
    const inTurns = new Set(Object.values(turns).flatMap(({ steps }) => steps));
    return steps.flatMap((step) => (inTurns.has(step.commit) ? { by: id, step } : []));
  });

/** What was changed outside Vesk up to a version, and the version before that; null for nothing that needs telling. */
async function changedSince(
  hub: Hub,
  projectId: string,
  now: string,
): Promise<({ before: string; files: string[]; at?: number } & TakenBack) | null> {
  const project = requireProject(hub, projectId);
  const { version, outside = [] } = project;
  if (!version || runningChats(hub, projectId, { recorded: true }).length > 0) return null;
  const last = outside.at(-1);
  const usedAt = Math.max(hub.ordered.get(projectId) ?? 0, ...project.checkpoints.map(({ at }) => at));
  const since = Math.max(hub.startedAt, hub.opts.store.now() - ONE_CHANGE_MS, lastTurnAt(hub, projectId), usedAt);
  const goesOn = last?.after === version && last.at > since;
  const before = goesOn ? last.before : version;
  const files = await changedFiles(hub, projectId, before, now);
  const { before: had = "", lost = [] } = overKicad(project, version) ?? {};
  const isLost = (path: string) => lost.includes(path);
  if (had && files.every(isLost)) {
    // The person went on from what KiCad still had.
    const theirs = (await changedFiles(hub, projectId, had, now)).filter(isLost);
    return theirs.length > 0 ? { before: had, files: theirs } : null;
  }
  if (files.length === 0) return goesOn ? { before, files } : null;
  const at = await savedAt(hub, projectId, files);
  const tookBack = await changeTakenBack(hub, projectId, { before, after: now, files });
  return { before, files, ...(at < hub.startedAt && { at }), ...tookBack };
}

type TakenBack = Pick<ProjectOutside, "tookBack" | "tookAll">;

/**
 * Finds the restores of which a save has taken some back, and the chats' changes of which it has left nothing: an
 * editor that no lock tells of may still have had the file as it was before that.
 */
async function changeTakenBack(
  hub: Hub,
  projectId: string,
  { before, after, files }: Omit<Told, "at">,
): Promise<TakenBack> {
  const project = requireProject(hub, projectId);
  const found: string[] = [];
  /** The files that each of them changed, without those that have nothing of it any more. */
  const left = new Map<string, Set<string>>();
  const isGone = (path: string, version: string, paths: readonly string[]) => {
    if (!left.has(version)) left.set(version, new Set(paths));
    left.get(version)!.delete(path);
  };
  const until = Date.now() + NAMING_MS;
  for (const path of files) {
    const read = async (version: string | null) =>
      version &&
      (await hub
        .history(projectId)
        .read(version, path)
        .catch(() => null));
    const save = { path, after, read };
    const restore = await restoredLast(hub, project, before, path);
    if (!restore) {
      for (const change of await changesTakenBack(save, await changesUpTo(hub, projectId, before, path), until)) {
        found.push(change.after);
        isGone(path, change.after, change.files);
      }
      continue;
    }
    const taken = await restoreTakenBack(save, restore);
    if (taken) found.push(restore.after!);
    if (taken === "all")
      isGone(
        path,
        restore.after!,
        restore.files.map((file) => file.path),
      );
  }
  const tookBack = unique(found);
  const tookAll = tookBack.filter((version) => left.get(version)?.size === 0);
  return { ...(tookBack.length > 0 && { tookBack }), ...(tookAll.length > 0 && { tookAll }) };
}

/** A file that somebody saved outside Vesk, and the version that has it so. */
interface SavedFile {
  path: string;
  after: string;
  read: (version: string | null) => Promise<Buffer | "" | null>;
}

async function restoreTakenBack(
  { path, after, read }: SavedFile,
  restore: RestoreRecord,
): Promise<"some" | "all" | null> {
  const [was, made, is] = await Promise.all([restore.before, restore.after!, after].map(read));
  if (!was || !made || !is) return null;
  const texts = [String(is), String(was), String(made)] as const;
  // What KiCad writes into every file that it saves was there before the restore, too, and is there again.
  if (isNewer(...texts) || (await isRewritten(path, given(made), given(was)))) return null;
  if ((await holdsChange(path, ...texts)) !== false) return null;
  return (await lacksChange(path, ...texts)) ? "all" : "some";
}

/** Each chat is named once, by its newest change. The save found the file as the first of these changes had left it. */
async function changesTakenBack(
  { path, after, read }: SavedFile,
  changes: readonly ChatsChange[],
  until: number,
): Promise<ChatsChange[]> {
  const found = new Map<string, ChatsChange>();
  if (changes.length === 0) return [];
  const is = String((await read(after)) ?? "");
  let had: string | undefined;
  for (const change of changes) {
    if (found.has(change.by)) continue;
    const [was, made] = (await Promise.all([change.before, change.after].map(read))).map((data) => String(data ?? ""));
    if (!is || !was || !made || isNewer(is, was, made)) break;
    had ??= made;
    // What the person has changed again of an agent's work is no news to them.
    if (!(await lacksChange(path, is, was, made))) break;
    // It may have been undone before, or have been changed again.
    if (made === had || (await holdsChange(path, had, was, made))) found.set(change.by, change);
    if (Date.now() > until) break;
  }
  return [...found.values()];
}

/** Else all that a newer KiCad writes otherwise would seem to be back with its first save. */
const isNewer = (is: string, was: string, made: string): boolean => isOlder(made, is) && !isOlder(was, is);

/** The changes that chats made to a file, the newest first; none where it has changed since the last of them. */
async function changesUpTo(hub: Hub, projectId: string, now: string, path: string): Promise<ChatsChange[]> {
  const made = chatsChanges(hub, projectId)
    .filter(({ files }) => files.includes(path))
    .sort((a, b) => (b.at ?? 0) - (a.at ?? 0));
  const last = made[0];
  if (!last) return [];
  // The person may have deleted the history that had it.
  const since = await hub
    .history(projectId)
    .diffRaw(last.after, now)
    .catch(() => null);
  return !since || since.some((file) => file.path === path) ? [] : made;
}

const given = (data: Buffer) => async () => data;

const lastTurnAt = (hub: Hub, projectId: string): number =>
  Math.max(
    0,
    ...chatsOf(hub, projectId).map(({ items }) => items.findLast(({ kind }) => kind === "turn-end")?.at ?? 0),
  );

/** When files were first saved, but not before the project's latest change, which they follow. */
async function savedAt(hub: Hub, projectId: string, files: readonly string[]): Promise<number> {
  const { root, restores } = requireProject(hub, projectId);
  const found = await Promise.all(files.map((path) => stat(join(root, path)).catch(() => null)));
  const { behind } = hub.opts.store;
  const saved = Math.min(
    hub.opts.store.now(),
    ...found.flatMap((file) => (file ? [Math.floor(file.ctimeMs) + behind] : [])),
  );
  return Math.max(saved, ...[...timesOf(hub, projectId).values(), ...restores.map(({ at }) => at)].map((at) => at + 1));
}

async function changedFiles(hub: Hub, projectId: string, before: string, now: string): Promise<string[]> {
  const changed = await hub.history(projectId).diff(before, now);
  const ours = await hub.writers.asWritten(requireProject(hub, projectId).root, changed);
  const files: string[] = [];
  for (const change of changed)
    if (!ours.includes(change) && (await isChange(hub, projectId, before, change))) files.push(change.path);
  return files;
}

/** Whether a file was changed, and not only written anew by KiCad or kept out of the history from now on. */
async function isChange(hub: Hub, projectId: string, before: string, { status, path }: FileChange): Promise<boolean> {
  const file = join(requireProject(hub, projectId).root, path);
  if (status === "D") return !existsSync(file);
  if (status !== "M") return true;
  const was = () => hub.history(projectId).read(before, path);
  return !(await isRewritten(path, was, () => readFile(file)));
}
