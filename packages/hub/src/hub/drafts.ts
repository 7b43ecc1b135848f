// A chat's pending changes: a private copy of the design that the person approves as a whole or discards. It also
// carries the changes of a chat that writes directly while KiCad keeps one of their files open.

import { existsSync } from "node:fs";
import type { Author } from "@gavrovesk/protocol/events";
import { entryOf } from "@gavrovesk/protocol/state";
import type { Hub } from "../hub.js";
import { attended, requireThread } from "./core.js";
import { closedDrafts } from "./drafts/approve.js";
import { keepRuns, settleApproval } from "./drafts/interrupted.js";
import { leftInDesign } from "./drafts/left.js";
import { draftDir, dropDraft } from "./drafts/meta.js";
import { PLAN_REFUSALS } from "./gate.js";

export { type ApprovalOptions, approveDraft, endIfMade } from "./drafts/approve.js";
export { workingRoot } from "./drafts/folder.js";
export { previewDraft } from "./drafts/onto.js";

// Changing a draft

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

/**
 * Answers the files that may hold a part of the draft all the same, after an approval that was cut off. Fails where the
 * changes went into the design before this had its turn.
 */
export async function discardDraft(hub: Hub, threadId: string): Promise<string[]> {
  const { projectId } = requireThread(hub, threadId);
  const known = closedDrafts(hub, threadId).length;
  const discard = async () => {
    await settleApproval(hub, threadId);
    const approved = closedDrafts(hub, threadId)
      .slice(known)
      .find(({ outcome }) => outcome === "approved");
    if (approved)
      throw new Error(
        approved.files.length > 0
          ? "Not discarded: these changes have gone into the design meanwhile. Undo takes them back."
          : "Not discarded: the design has these changes already.",
      );
    const { draft, runningTurn } = requireThread(hub, threadId);
    if (runningTurn !== null)
      throw new Error("This chat is running. Stop it or wait for it to finish before discarding.");
    if (!draft && !existsSync(draftDir(hub, threadId))) return [];
    const left = draft ? await leftInDesign(hub, threadId) : [];
    await keepRuns(hub, threadId);
    if (draft)
      hub.commit({
        type: "DraftClosed",
        threadId,
        outcome: "discarded",
        files: draft.files,
        before: null,
        step: null,
        ...(draft.held && { held: true }),
        ...(left.length > 0 && { left }),
      });
    await dropDraft(hub, threadId);
    return left;
  };
  hub.discarding.add(threadId);
  return attended(hub, projectId, discard, "the discarding of staged changes").finally(() =>
    hub.discarding.delete(threadId),
  );
}

// What follows from drafts and boards

/** The chat whose pending changes an author's comment is about, or null. */
export function pendingDraftOf(hub: Hub, author: Author): string | null {
  if (author.kind !== "agent") return null;
  const thread = entryOf(hub.state.threads, author.threadId);
  return thread?.mode === "review" && thread.draft ? thread.id : null;
}
