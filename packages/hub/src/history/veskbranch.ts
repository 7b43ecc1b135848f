// Decides when the design goes on the branch "vesk" and under which message: a few seconds after the last change, once
// the project is quiet, with all changes of that time in one commit.

import { AsyncResource } from "node:async_hooks";
import type { HubEvent } from "@gavrovesk/protocol/events";
import { entryOf, type HubState, type ThreadState } from "@gavrovesk/protocol/state";
import { clipLine } from "@gavrovesk/protocol/text";
import type { DesignHistory } from "../history.js";

export interface VeskBranchHost {
  state(): HubState;
  history(projectId: string): Pick<DesignHistory, "mirror">;
  /** The tree of the project's design as it is on disk now. */
  current(projectId: string): Promise<string | null>;
  /** Whether the project has work under way that is still to bring events. */
  busy(projectId: string): boolean;
  failed(projectId: string, error: unknown): void;
}

interface BranchPending {
  /** A version from before the pending changes. */
  before: string | null;
  changes: Change[];
  timer: NodeJS.Timeout | null;
}

interface Change {
  subject: string;
}

export interface BranchNote {
  projectId: string;
  /** A version whose design preceded a change. */
  before?: string;
  change?: Change;
}

const OUTSIDE = "Changes made outside Vesk";

export class VeskBranch {
  readonly #host: VeskBranchHost;
  readonly #settleMs: number;
  readonly #pending = new Map<string, BranchPending>();
  /** Timers run in the context in which the branch was made, not in that of the tool call that started them. */
  readonly #context = new AsyncResource("VeskBranch");
  #closed = false;

  constructor(host: VeskBranchHost, settleMs = 3000) {
    this.#host = host;
    this.#settleMs = settleMs;
  }

  /** Takes every event that the hub commits, once its state holds it. */
  note(event: HubEvent): void {
    if (this.#closed) return;
    const note = branchNote(this.#host.state(), event);
    if (!note) return;
    const { projectId, before, change } = note;
    let pending = this.#pending.get(projectId);
    if (!pending) this.#pending.set(projectId, (pending = { before: null, changes: [], timer: null }));
    if (before !== undefined) {
      if (pending.changes.length > 0) {
        if (pending.before) this.write(projectId, pending.before, OUTSIDE);
        pending.before = null;
        this.write(projectId, before, branchMessage(pending.changes.splice(0)));
      } else pending.before ??= before;
    }
    if (change) {
      pending.changes.push(change);
      this.schedule(projectId, pending);
    }
  }

  close(): void {
    this.#closed = true;
    for (const { timer } of this.#pending.values()) if (timer) clearTimeout(timer);
    this.#pending.clear();
  }

  schedule(projectId: string, pending: BranchPending): void {
    if (pending.timer) clearTimeout(pending.timer);
    const settle = () => void this.settle(projectId);
    pending.timer = this.#context.runInAsyncScope(() => setTimeout(settle, this.#settleMs).unref());
  }

  async settle(projectId: string): Promise<void> {
    const pending = this.#pending.get(projectId);
    if (!pending || this.#closed) return;
    pending.timer = null;
    if (pending.changes.length === 0) return;
    if (this.#host.busy(projectId)) {
      this.schedule(projectId, pending);
      return;
    }
    const changes = pending.changes.splice(0);
    const { before } = pending;
    pending.before = null;
    if (before) this.write(projectId, before, OUTSIDE);
    try {
      const tree = await this.#host.current(projectId);
      if (tree && !this.#closed) this.write(projectId, tree, branchMessage(changes));
    } catch (error) {
      this.failed(projectId, error);
    }
  }

  write(projectId: string, tree: string, message: string): void {
    const failed = (error: unknown) => this.failed(projectId, error);
    try {
      this.#host.history(projectId).mirror(tree, message).catch(failed);
    } catch (error) {
      failed(error);
    }
  }

  /** What was still under way may have lost its project or its hub since: then nothing has failed. */
  failed(projectId: string, error: unknown): void {
    if (!this.#closed && entryOf(this.#host.state().projects, projectId)) this.#host.failed(projectId, error);
  }
}

/** What an event means for the branch. Edits within a turn are left to the turn's own end. */
export function branchNote(state: HubState, event: HubEvent): BranchNote | null {
  const chat = (threadId: string | null | undefined): ThreadState | undefined =>
    threadId != null && Object.hasOwn(state.threads, threadId) ? state.threads[threadId] : undefined;
  const named = (words: string, thread: ThreadState | undefined) => (thread ? `${words}: ${thread.title}` : words);
  const note = (projectId: string, subject: string, before?: string | null): BranchNote => ({
    projectId,
    ...(before && { before }),
    change: { subject: clipLine(subject, 72) },
  });

  switch (event.type) {
    case "TurnBaseRecorded": {
      const thread = chat(event.threadId);
      return thread && event.commit ? { projectId: thread.projectId, before: event.commit } : null;
    }
    case "TurnEnded": {
      const thread = chat(event.threadId);
      const turn = thread && Object.hasOwn(thread.turns, event.turnId) ? thread.turns[event.turnId] : undefined;
      if (!thread || !turn || turn.steps.length === 0) return null;
      const message = thread.items.findLast((item) => item.kind === "message" && item.role === "user");
      const said = message?.kind === "message" ? (message.label ?? message.text) : "";
      return note(thread.projectId, said.trim() === "" ? named("Reply", thread) : said);
    }
    case "DraftClosed": {
      const thread = chat(event.threadId);
      if (!thread || event.outcome !== "approved" || !event.step) return null;
      return note(thread.projectId, named(event.held ? "Applied" : "Approved", thread), event.before);
    }
    case "DesignRestored":
      return note(event.projectId, named(event.undo ? "Undo" : "Restore", chat(event.threadId)), event.before);
    case "DesignApplied":
      return note(event.projectId, `Apply ${event.label}`, event.before);
    case "DesignEdited":
      return chat(event.threadId)?.runningTurn ? null : note(event.projectId, event.summary[0] || "Edit");
    case "PartSaved":
      if (event.inDraft || chat(event.threadId)?.runningTurn) return null;
      return note(event.projectId, `Save part ${event.symbol}`);
    default:
      return null;
  }
}

/** One subject is the message; of several the first is, and the others follow below it. */
export function branchMessage(changes: readonly Change[]): string {
  const [first = OUTSIDE, ...others] = new Set(changes.map((change) => change.subject));
  return others.length === 0 ? first : `${first}\n\n${others.join("\n")}`;
}
