// A chat's pending changes: a private copy of the design that the person approves as a whole or discards. It also
// carries the changes of a chat that writes directly while KiCad keeps one of their files open.

import { join } from "node:path";
import type { Author } from "@gavrovesk/protocol/events";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { entryOf } from "@gavrovesk/protocol/state";
import type { EditorBoard, NewFile, SchEditDone, SheetOp } from "../design/types.js";
import type { Hub } from "../hub.js";
import { notBuilt } from "./core.js";
import type { Approval, DraftEdit, DraftFolder, DraftMeta, NetlistEffect } from "./types.js";

export const draftDir = (hub: Hub, threadId: string): string => join(hub.draftsRoot, threadId);

export async function readDraftMeta(_hub: Hub, _threadId: string): Promise<DraftMeta> {
  throw notBuilt("Staging changes");
}

export async function writeDraftMeta(_hub: Hub, _threadId: string, _meta: DraftMeta): Promise<void> {
  throw notBuilt("Staging changes");
}

/**
 * The chat's draft folder, or null when its change goes to the project. `open` makes one; `held` are the files that the
 * coming edit of a chat that writes directly needs and KiCad holds.
 */
export async function draftFolder(
  _hub: Hub,
  _threadId: string | null,
  _open: boolean,
  _held: readonly string[] = [],
): Promise<DraftFolder | null> {
  throw notBuilt("Staging changes");
}

/** Records a change that was made in the draft folder. */
export async function draftChanged(
  _hub: Hub,
  _threadId: string,
  _draft: DraftFolder,
  _edit: DraftEdit,
  _summary: readonly string[],
): Promise<void> {
  throw notBuilt("Staging changes");
}

/** The same for a schematic edit. */
export async function draftEdited(
  _hub: Hub,
  _threadId: string,
  _draft: DraftFolder,
  _sheet: string | null,
  _ops: readonly SheetOp[],
  _outcome: SchEditDone,
  _files: readonly NewFile[] = [],
): Promise<void> {
  throw notBuilt("Staging changes");
}

/** Where the chat reads the design: its draft while it has one, else the project. */
export async function workingRoot(_hub: Hub, _threadId: string): Promise<string> {
  throw notBuilt("Staging changes");
}

/** The agent's own account of its pending changes. */
export function noteDraft(_hub: Hub, _threadId: string, _note: string): void {
  throw notBuilt("Staging changes");
}

/** `head` is the draft that the person reviewed; `force` writes files that KiCad holds. */
export async function approveDraft(
  _hub: Hub,
  _threadId: string,
  _options: { force?: boolean; head?: string } = {},
): Promise<Approval> {
  throw notBuilt("Approving changes");
}

/** The approval itself, for a caller that holds the project's section; `viaKicad` are files that KiCad reloads after. */
export async function approveNow(
  _hub: Hub,
  _threadId: string,
  _options: { force?: boolean; head?: string },
  _viaKicad: readonly string[],
  _board: EditorBoard | null = null,
): Promise<Approval> {
  throw notBuilt("Approving changes");
}

/** KiCad's netlist of a recorded version; an empty one for none. */
export async function netlistAt(_hub: Hub, _projectId: string, _commit: string | null, _sch: string): Promise<Netlist> {
  throw notBuilt("Approving changes");
}

/** What going from one version to the other does in KiCad's netlist; null when KiCad can't tell. */
export async function changeOf(
  _hub: Hub,
  _projectId: string,
  _from: string | null,
  _to: string,
): Promise<NetlistEffect | null> {
  throw notBuilt("Approving changes");
}

/** The draft's files laid over a version; answers the result's commit. */
export async function overlayDraft(
  _hub: Hub,
  _projectId: string,
  _threadId: string,
  _before: string | null,
  _head: string,
  _files: readonly string[],
): Promise<string> {
  throw notBuilt("Approving changes");
}

/** Makes the draft the given version on a new base, to be reviewed again. */
export async function rebaseDraft(_hub: Hub, _threadId: string, _base: string | null, _version: string): Promise<void> {
  throw notBuilt("Approving changes");
}

/** The draft's edits made again on a version. */
export async function replayDraft(
  _hub: Hub,
  _threadId: string,
  _before: string | null,
): Promise<{ ok: true; head: string } | { ok: false; error: string }> {
  throw notBuilt("Approving changes");
}

export async function discardDraft(_hub: Hub, _threadId: string): Promise<void> {
  throw notBuilt("Discarding changes");
}

/** Removes the draft's folder and its chain. */
export async function dropDraft(_hub: Hub, _threadId: string): Promise<void> {
  throw notBuilt("Discarding changes");
}

/** The chat whose pending changes an author's comment is about, or null. */
export function pendingDraftOf(hub: Hub, author: Author): string | null {
  if (author.kind !== "agent") return null;
  const thread = entryOf(hub.state.threads, author.threadId);
  return thread?.mode === "review" && thread.draft ? thread.id : null;
}

/** Moves the layout plan's routing steps to what the board on disk holds; answers the steps moved. */
export async function followBoard(_hub: Hub, _projectId: string): Promise<string[]> {
  throw notBuilt("The layout plan");
}
