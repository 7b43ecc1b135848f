// How the person and the agents point each other at the design: comments, what the person looks at, what an agent
// shows, and the work that a Plan chat proposes.

import type { Author, CommentAnchor, PointTarget, ThreadMode } from "@gavrovesk/protocol/events";
import { entryOf } from "@gavrovesk/protocol/state";
import type { ProjectView } from "@gavrovesk/protocol/wire/chats";
import type { Hub } from "../hub.js";
import { requireProject, requireThread, shortId } from "./core.js";
import { pendingDraftOf } from "./drafts.js";
import type { CommentAnswer } from "./types.js";

// Comments

export function addComment(hub: Hub, projectId: string, anchor: CommentAnchor, text: string, author: Author): string {
  requireProject(hub, projectId);
  const words = text.trim();
  if (!words) throw new Error("Comment text is required.");
  const kept = keptAnchor(anchor);
  if (!kept.ref && !kept.net && !kept.at) throw new Error("Attach the comment to a part, pin, net or point.");
  const commentId = shortId();
  hub.commit({
    type: "CommentAdded",
    projectId,
    commentId,
    anchor: kept,
    text: words.slice(0, 8000),
    author,
    draft: pendingDraftOf(hub, author),
  });
  return commentId;
}

/** What of an anchor belongs together. */
function keptAnchor({ ref, pin, net, via, file, at }: CommentAnchor): CommentAnchor {
  const kept: CommentAnchor = {};
  if (ref?.trim()) {
    kept.ref = ref.trim();
    if (pin?.trim()) kept.pin = pin.trim();
  }
  if (net?.trim()) {
    kept.net = net.trim();
    if (via?.trim()) kept.via = via;
  }
  if (file?.trim()) {
    kept.file = file;
    if (at && Number.isFinite(at.x) && Number.isFinite(at.y)) kept.at = { x: at.x, y: at.y };
  }
  return kept;
}

/** Resolves a comment, or opens it again. */
export function resolveComment(
  hub: Hub,
  projectId: string,
  commentId: string,
  { resolved, by, note }: CommentAnswer,
): void {
  requireComment(hub, projectId, commentId);
  hub.commit({
    type: "CommentResolved",
    projectId,
    commentId,
    resolved,
    by,
    note: note?.trim().slice(0, 4000) || null,
    draft: resolved ? pendingDraftOf(hub, by) : null,
  });
}

export function removeComment(hub: Hub, projectId: string, commentId: string): void {
  requireComment(hub, projectId, commentId);
  hub.commit({ type: "CommentRemoved", projectId, commentId });
}

function requireComment(hub: Hub, projectId: string, commentId: string): void {
  if (!entryOf(hub.state.projects, projectId)?.comments.some(({ id }) => id === commentId))
    throw new Error("Comment not found.");
}

// What is looked at

export function setView(hub: Hub, projectId: string, view: Omit<ProjectView, "at">): void {
  requireProject(hub, projectId);
  hub.views.set(projectId, { ...view, at: Date.now() });
}

/** An agent shows the person parts, pins or nets. */
export function point(hub: Hub, threadId: string, targets: readonly PointTarget[], caption: string | null): void {
  requireThread(hub, threadId);
  hub.commit({ type: "AgentPointed", threadId, targets, caption });
}

// Next steps

export interface Proposal {
  summary: string;
  steps?: readonly string[];
  assumptions?: readonly string[];
  /** For the work; "review" unless given. */
  mode?: ThreadMode;
}

/** Records the work that a Plan chat proposes, and answers what the Brief still leaves open. */
export async function proposeSteps(
  hub: Hub,
  threadId: string,
  { summary, steps, assumptions, mode = "review" }: Proposal,
): Promise<{ blockers: string[] }> {
  const thread = requireThread(hub, threadId);
  if (thread.mode !== "plan") throw new Error("next_steps is for Plan chats; carry out the steps in this chat.");
  const blockers = (await (await hub.brief()).blockers(thread.projectId)).slice(0, 30);
  hub.commit({
    type: "NextStepsProposed",
    threadId,
    turnId: hub.liveTurn(threadId),
    summary: summary.trim(),
    steps: worded(steps),
    assumptions: worded(assumptions),
    mode,
    blockers,
  });
  return { blockers };
}

const worded = (lines: readonly string[] = []): string[] => lines.map((line) => line.trim()).filter(Boolean);
