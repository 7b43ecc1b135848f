// draft.json, the record beside a draft's files. A folder without it is made again.

import { rm } from "node:fs/promises";
import { join } from "node:path";
import { type DraftState, entryOf, type FileChange } from "@gavrovesk/protocol/state";
import type { NewFile } from "../../design/types.js";
import { readTextOrNull, replaceFile, scratchRm } from "../../files.js";
import { draftChain } from "../../history.js";
import type { Hub } from "../../hub.js";
import {
  IMPEDANCE_JSON,
  impedanceTargets,
  type TargetsChange,
  targetChanges,
  withTargets,
} from "../../layout/netclasses.js";
import { readTargets } from "../targets.js";
import type { DraftMeta } from "../types.js";
import { onDisk } from "../underway.js";

export const draftDir = (hub: Hub, threadId: string): string => join(hub.draftsRoot, threadId);

/** Where a draft's folder is while another takes its place. */
export const lastDir = (dir: string): string => `${dir}.last`;

export const recordIn = (dir: string): string => join(dir, "draft.json");

/** The record as far as it can be told: without a readable one, from the state, which keeps no edits. */
export async function readDraftMeta(hub: Hub, threadId: string): Promise<DraftMeta> {
  // One that is there and can't be read may tell of an approval that was cut off.
  const dir = draftDir(hub, threadId);
  const text = await readTextOrNull(recordIn(dir));
  const draft = entryOf(hub.state.threads, threadId)?.draft;
  try {
    if (text !== null) return JSON.parse(text, withBytes);
    // Nobody is about to tell an edit of a folder that was taken away.
    return asTold(JSON.parse((await readTextOrNull(recordIn(lastDir(dir)))) ?? "", withBytes), draft);
  } catch {
    return {
      base: draft?.base ?? null,
      edits: [],
      replayable: false,
      ...(draft?.held && { held: draft.held.files }),
    };
  }
}

/** A record without the last edit, if that has not been told. */
export function asTold({ after, ...meta }: DraftMeta, draft: DraftState | null | undefined): DraftMeta {
  const isTold = after === undefined || after !== draft?.at;
  return isTold ? meta : { ...meta, edits: meta.edits.slice(0, -1) };
}

/**
 * What the draft's edits wrote beside the design, such as SPICE models. The history records no such file, so only the
 * record brings them into the project, or into a folder that is made anew.
 */
export function furtherFiles({ edits }: DraftMeta): NewFile[] {
  const files = edits.flatMap((edit) => (edit.kind === "sch" ? (edit.files ?? []) : []));
  return [...new Map(files.map((file) => [file.path, file])).values()];
}

/**
 * What staged net classes do to the project's impedance targets, by the class table as it was then; null for nothing.
 * The history leaves these out, too.
 */
export async function stagedTargets(root: string, { edits }: DraftMeta): Promise<TargetsChange | null> {
  const was = await readTargets(root);
  let is = was;
  for (const edit of edits) {
    if (edit.kind !== "pcb" || !edit.layout) continue;
    for (const op of edit.ops) {
      if (op.op !== "netclasses") continue;
      // Without it, all that was written is the edit's own.
      const found = edit.targets === undefined ? is : edit.targets;
      is = withTargets(is, { was: found, is: impedanceTargets(edit.layout.classes, found, op.classes) ?? found });
    }
  }
  return is === was ? null : { was, is };
}

/**
 * A line for each staged impedance target that others have set otherwise since: approving would put an older one back.
 */
export async function targetClashes(root: string, meta: DraftMeta): Promise<string[]> {
  const change = await stagedTargets(root, meta);
  const edit = meta.edits.find((edit) => edit.kind === "pcb" && edit.targets !== undefined);
  const found = meta.targets !== undefined ? meta.targets : edit?.kind === "pcb" ? edit.targets : undefined;
  if (!change || found === undefined) return [];
  const theirs = new Set(targetChanges({ was: found, is: change.was }).map(({ id }) => id));
  return targetChanges(change).flatMap(({ id, text }) =>
    theirs.has(id) ? `impedance target ${text}, which was changed meanwhile, too` : [],
  );
}

/** The files that approving a draft writes beside those that its version tells. */
export async function besideFiles(root: string, meta: DraftMeta, files: readonly FileChange[]): Promise<string[]> {
  const further = furtherFiles(meta).map(({ path }) => path);
  const targets = (await stagedTargets(root, meta)) === null ? [] : [IMPEDANCE_JSON];
  return [...further.filter((path) => files.every((file) => file.path !== path)), ...targets];
}

/** The references that the staged changes of a project's other chats give their new parts: each is to have its own. */
export async function stagedRefs(hub: Hub, projectId: string, threadId: string | null): Promise<string[]> {
  const others = Object.values(hub.state.threads).filter(
    (thread) => thread.projectId === projectId && thread.draft && thread.id !== threadId,
  );
  const edits = await Promise.all(others.map(async ({ id }) => (await readDraftMeta(hub, id)).edits));
  return edits.flat().flatMap((edit) => (edit.kind === "sch" ? edit.placed.flat() : []));
}

/** Reads back a Buffer as JSON writes one. */
const withBytes = (_key: string, value: { type?: unknown; data?: unknown } | null): unknown =>
  value?.type === "Buffer" && Array.isArray(value.data) ? Buffer.from(value.data) : value;

export const writeDraftMeta = (hub: Hub, threadId: string, meta: DraftMeta): Promise<void> =>
  writeRecord(draftDir(hub, threadId), meta, meta.approving !== undefined);

/** @param lasting whether a power cut must not lose it */
export async function writeRecord(dir: string, meta: DraftMeta, lasting: boolean): Promise<void> {
  const file = recordIn(dir);
  replaceFile(file, JSON.stringify(meta));
  if (lasting) await onDisk(file);
}

/** Removes the draft's folder and its chain. */
export async function dropDraft(hub: Hub, threadId: string): Promise<void> {
  const dir = draftDir(hub, threadId);
  for (const folder of [lastDir(dir), `${dir}.new`, dir]) await rm(folder, scratchRm());
  const thread = entryOf(hub.state.threads, threadId);
  if (thread && entryOf(hub.state.projects, thread.projectId))
    await hub
      .history(thread.projectId)
      .dropChain(draftChain(threadId))
      .catch(() => {});
}
