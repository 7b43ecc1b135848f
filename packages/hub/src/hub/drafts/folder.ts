// A draft's folder: a private copy of the design, laid out like the project's work tree, with the record draft.json.

import { AsyncLocalStorage } from "node:async_hooks";
import { existsSync, renameSync } from "node:fs";
import { mkdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { wasBehindSince } from "@gavrovesk/protocol/clock";
import { HUB_RESTARTED } from "@gavrovesk/protocol/recorded";
import { entryOf, type ThreadState } from "@gavrovesk/protocol/state";
import { writeFiles } from "../../design/write.js";
import { readFile, retryBusy, scratchRm } from "../../files.js";
import { type DesignHistory, draftChain, threadChain } from "../../history.js";
import type { Hub } from "../../hub.js";
import { IMPEDANCE_JSON, targetChanges } from "../../layout/netclasses.js";
import { logFailure, requireProject, requireThread } from "../core.js";
import { drawnFiles, goneSince, snapshot } from "../steps.js";
import { readTargets } from "../targets.js";
import type { DraftFolder, DraftMeta } from "../types.js";
import { settleApproval } from "./interrupted.js";
import {
  asTold,
  besideFiles,
  draftDir,
  dropDraft,
  furtherFiles,
  lastDir,
  readDraftMeta,
  recordIn,
  stagedTargets,
  writeRecord,
} from "./meta.js";

/**
 * The chat's draft folder, or null when its change goes to the project. `open` makes one; `held` are the files that the
 * coming edit of a chat that writes directly needs and KiCad holds.
 */
export async function draftFolder(
  hub: Hub,
  threadId: string | null,
  open: boolean,
  held: readonly string[] = [],
): Promise<DraftFolder | null> {
  if (threadId !== null) await settleApproval(hub, threadId);
  const thread = threadId === null ? undefined : entryOf(hub.state.threads, threadId);
  if (!thread) return null;
  const { mode, draft } = thread;
  const waits = mode === "direct" && (draft !== null || held.length > 0);
  if (mode !== "review" && !waits) return null;
  if (draft) return presentFolder(hub, thread);
  return open ? openFolder(hub, thread, held) : null;
}

/** Notes that what runs in it read a draft in place of the design. */
export const draftReads = new AsyncLocalStorage<{ draft: boolean }>();

/** Where the chat reads the design: its draft while it has one, else the project. */
export async function workingRoot(hub: Hub, threadId: string): Promise<string> {
  const thread = requireThread(hub, threadId);
  if (!thread.draft) return requireProject(hub, thread.projectId).root;
  const reads = draftReads.getStore();
  if (reads) reads.draft = true;
  return (await presentFolder(hub, thread)).root;
}

/**
 * The design's files that were saved since a chat's draft began, which doesn't show it, and
 * when; null for a deleted one.
 */
export async function savedSince(hub: Hub, threadId: string): Promise<{ file: string; at: Date | null }[]> {
  const { projectId, draft } = requireThread(hub, threadId);
  if (!draft?.base) return [];
  const { base } = draft;
  const history = hub.history(projectId);
  const { root, design } = await hub.design(projectId);
  // Where the computer's clock was set back, the files' times don't tell.
  const at = (await history.commitInfo(base))?.at ?? 0;
  const begun = hub.opts.store.behind > 0 || wasBehindSince(at, hub.state.lags) ? 0 : at;
  const saved: { file: string; at: Date | null }[] = [];
  for (const file of await drawnFiles(root, design)) {
    const found = await stat(join(root, file)).catch(() => null);
    if (!found || found.mtimeMs < begun) continue;
    const [was, now] = await Promise.all([history.read(base, file), readFile(join(root, file))].map(orNull));
    if (now && !was?.equals(now)) saved.push({ file, at: found.mtime });
  }
  const gone = await goneSince(hub, projectId, root, base);
  return [...saved, ...gone.map((file) => ({ file, at: null }))];
}

const orNull = (read: Promise<Buffer>): Promise<Buffer | null> => read.catch(() => null);

/** By folder: the draft being made again. Tools read a draft without waiting for one another. */
const remaking = new Map<string, Promise<DraftFolder>>();

/** The folder of a chat's draft, which is made again where it is missing. */
export async function presentFolder(hub: Hub, thread: ThreadState): Promise<DraftFolder> {
  const dir = draftDir(hub, thread.id);
  if (existsSync(recordIn(dir))) return { dir, root: await hub.history(thread.projectId).rootIn(dir) };
  return remake(hub, thread);
}

/** Makes the draft's folder again as it was last told. */
function remake(hub: Hub, { id, projectId, draft }: ThreadState): Promise<DraftFolder> {
  const dir = draftDir(hub, id);
  const make = async () => {
    const meta = asTold(await readDraftMeta(hub, id), draft);
    // A new base may not have been told either.
    return freshFolder(hub, projectId, id, draft!.head, { ...meta, base: draft!.base });
  };
  const job = remaking.get(dir) ?? make().finally(() => remaking.delete(dir));
  remaking.set(dir, job);
  return job;
}

/**
 * Takes out of the draft's folder what a killed hub had written there and not told: the call reads as stopped, and
 * approving would leave the change out, while the agent found it there.
 */
export async function dropUntold(hub: Hub, threadId: string): Promise<void> {
  const thread = requireThread(hub, threadId);
  const end = thread.items.findLast((item) => item.kind === "turn-end");
  // Without the project's disk the folder could not be made again.
  if (thread.draft && end?.error === HUB_RESTARTED && (await hub.history(thread.projectId).existing()))
    await remake(hub, thread);
}

/**
 * Takes an edit that could not be recorded out of the draft's folder: it was reported as failed, and would
 * pass for a part of the next one.
 */
export async function dropFailed(hub: Hub, threadId: string): Promise<void> {
  const thread = requireThread(hub, threadId);
  if (!thread.draft) return dropDraft(hub, threadId);
  const dir = draftDir(hub, threadId);
  await rm(lastDir(dir), scratchRm());
  // A full disk has room for this. Whoever needs the folder next makes it again, if that fails now.
  await retryBusy(async () => renameSync(dir, lastDir(dir)));
  await remake(hub, thread);
}

async function openFolder(
  hub: Hub,
  { id, projectId, mode }: ThreadState,
  held: readonly string[],
): Promise<DraftFolder> {
  await snapshot(hub, id, null);
  const failure = hub.historyErrors.get(id);
  if (failure !== undefined)
    throw new Error(`History could not be recorded, so changes cannot be staged for review: ${failure}`);
  const history = hub.history(projectId);
  const base = await history.head(threadChain(id));
  // The steps of an earlier draft must not carry over.
  await history.dropChain(draftChain(id));
  const meta = { base, edits: [], replayable: true, ...(mode === "direct" && { held }) };
  return freshFolder(hub, projectId, id, base, meta);
}

/**
 * Replaces whatever is at a chat's draft folder by a version of the design, with its record and what that brings. The
 * edits are nowhere else, so the folder there stays until the new one is whole.
 */
export async function freshFolder(
  hub: Hub,
  projectId: string,
  threadId: string,
  version: string | null,
  meta: DraftMeta,
): Promise<DraftFolder> {
  const history = hub.history(projectId);
  const dir = draftDir(hub, threadId);
  const made = `${dir}.new`;
  await rm(made, scratchRm());
  await mkdir(made, { recursive: true, mode: 0o700 });
  const root = await layOut(history, version, made);
  // The history leaves them out, and net classes go on from them.
  const project = requireProject(hub, projectId).root;
  const targets = (await stagedTargets(project, meta))?.is ?? (await readTargets(project));
  await writeFiles(root, [
    ...furtherFiles(meta),
    ...(targets === null ? [] : [{ path: IMPEDANCE_JSON, data: targets }]),
  ]);
  await writeRecord(made, meta, true);
  await putInPlace(made, dir);
  return { dir, root: await history.rootIn(dir) };
}

/** Whenever a kill comes, one of the folders has a record. */
async function putInPlace(made: string, dir: string): Promise<void> {
  const last = lastDir(dir);
  await rm(existsSync(recordIn(dir)) ? last : dir, scratchRm());
  await retryBusy(async () => {
    // Nothing may look for the draft in between.
    if (existsSync(dir)) renameSync(dir, last);
    renameSync(made, dir);
  });
  await rm(last, scratchRm()).catch(logFailure("Removing a draft's last folder"));
}

/** Writes a version into a folder, null as the empty design, and answers the project's folder in it. */
export async function layOut(history: DesignHistory, version: string | null, dir: string): Promise<string> {
  if (version !== null) return history.materialize(version, dir);
  const root = await history.rootIn(dir);
  await mkdir(root, { recursive: true });
  return root;
}

/** Tells how the draft stands; `lines` are the latest change's, and `toolId` is the agent's call that made it. */
export async function tellDraft(
  hub: Hub,
  threadId: string,
  meta: DraftMeta,
  head: string,
  lines: readonly string[],
  toolId: string | null = null,
): Promise<void> {
  const { base, held } = meta;
  const { projectId } = requireThread(hub, threadId);
  const files = await hub.history(projectId).diff(base, head);
  const { root } = requireProject(hub, projectId);
  const beside = await besideFiles(root, meta, files);
  const change = await stagedTargets(root, meta);
  const targets = change ? targetChanges(change).map(({ text }) => text) : [];
  const { mode, draft } = requireThread(hub, threadId);
  hub.commit({
    type: "DraftChanged",
    threadId,
    base,
    head,
    files,
    ...(beside.length > 0 && { beside }),
    ...(targets.length > 0 && { targets }),
    summary: [...(draft?.summary ?? []), ...lines],
    ...(mode === "direct" && held && { held }),
    ...(toolId !== null && { toolId }),
  });
}
