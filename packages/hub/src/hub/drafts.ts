// A chat's pending changes: a private copy of the design that the person approves as a whole or discards. It also
// carries the changes of a chat that writes directly while KiCad keeps one of their files open.

import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import type { Author } from "@gavrovesk/protocol/events";
import { entryOf } from "@gavrovesk/protocol/state";
import type { NewFile, SchEditDone, SheetOp } from "../design/types.js";
import { draftChain } from "../history.js";
import type { Hub } from "../hub.js";
import { requireThread } from "./core.js";
import { tellDraft } from "./drafts/folder.js";
import { PLAN_REFUSALS } from "./gate.js";
import * as pipelines from "./pipelines.js";
import type { DraftEdit, DraftFolder } from "./types.js";

export { approveDraft, approveNow } from "./drafts/approve.js";
export { changeOf, netlistAt } from "./drafts/effect.js";
export { draftDir, draftFolder, dropDraft, readDraftMeta, workingRoot, writeDraftMeta } from "./drafts/folder.js";
export { overlayDraft, rebaseDraft, replayDraft } from "./drafts/redo.js";

// Changing a draft

/** Records a change that was made in the draft folder. */
export async function draftChanged(
  hub: Hub,
  threadId: string,
  { dir }: DraftFolder,
  edit: DraftEdit,
  summary: readonly string[],
): Promise<void> {
  const meta = await hub.readDraftMeta(threadId);
  await hub.writeDraftMeta(threadId, { ...meta, edits: [...meta.edits, edit] });
  const history = hub.history(requireThread(hub, threadId).projectId);
  const chain = draftChain(threadId);
  await history.capture(chain, null, `draft: ${summary.join("; ").slice(0, 200)}`, dir);
  const head = await history.head(chain);
  if (head === null) return;
  await tellDraft(hub, threadId, meta, head, summary);
  hub.watchHeld();
}

/** The same for a schematic edit. */
export async function draftEdited(
  hub: Hub,
  threadId: string,
  draft: DraftFolder,
  sheet: string | null,
  ops: readonly SheetOp[],
  { placed, summary }: SchEditDone,
  files: readonly NewFile[] = [],
): Promise<void> {
  // Other bytes than a Buffer's don't come back from JSON.
  const kept = files.map(({ path, data }) => ({ path, data: typeof data === "string" ? data : Buffer.from(data) }));
  const edit: DraftEdit = {
    kind: "sch",
    sheet,
    ops,
    placed: placed.map(({ refs }) => refs),
    ...(kept.length > 0 && { files: kept }),
  };
  await hub.draftChanged(threadId, draft, edit, summary);
}

/** The agent's own account of its pending changes. */
export function noteDraft(hub: Hub, threadId: string, note: string): void {
  if (hub.inPlan(threadId)) throw new Error(PLAN_REFUSALS.note);
  const { mode, draft } = requireThread(hub, threadId);
  if (mode !== "review")
    throw new Error("draft_note is for Staged chats; in this chat changes apply as steps the person can undo.");
  if (!draft)
    throw new Error("No pending changes to describe yet: sch_edit, pcb_edit, part_swap and part_save make them.");
  hub.commit({ type: "DraftNoted", threadId, note: note.trim().slice(0, 4000) });
}

export async function discardDraft(hub: Hub, threadId: string): Promise<void> {
  const { projectId } = requireThread(hub, threadId);
  const discard = async () => {
    const { draft, runningTurn } = requireThread(hub, threadId);
    if (runningTurn !== null)
      throw new Error("This chat is running. Stop it or wait for it to finish before discarding.");
    if (!draft && !existsSync(hub.draftDir(threadId))) return;
    if (draft)
      hub.commit({
        type: "DraftClosed",
        threadId,
        outcome: "discarded",
        files: draft.files,
        before: null,
        step: null,
        ...(draft.held && { held: true }),
      });
    await hub.dropDraft(threadId);
  };
  await hub.exclusive(projectId, discard, "the discarding of staged changes");
}

// What follows from drafts and boards

/** The chat whose pending changes an author's comment is about, or null. */
export function pendingDraftOf(hub: Hub, author: Author): string | null {
  if (author.kind !== "agent") return null;
  const thread = entryOf(hub.state.threads, author.threadId);
  return thread?.mode === "review" && thread.draft ? thread.id : null;
}

/** Moves the layout plan's routing steps to what the board on disk holds; answers the steps moved. */
export async function followBoard(hub: Hub, projectId: string): Promise<string[]> {
  const found = hub.services.layout.built ? await hub.design(projectId).catch(() => null) : null;
  const pcb = found?.design.pcb;
  if (!pcb) return [];
  const layout = await hub.layout();
  const plan = (await layout.peek(projectId)).layout;
  if (!plan.steps.some(({ state }) => state === "done" || state === "active")) return [];
  const text = await readFile(join(found.root, pcb), "utf8").catch(() => null);
  if (text === null) return [];
  const moves = pipelines.stepsOnBoard(plan, new BoardFile(pcb, text));
  if (moves.length > 0)
    await layout.boardSteps(projectId, moves, { by: { kind: "person" }, threadId: null, turnId: null });
  return moves.map(({ id }) => id);
}
