// The page's copy of one project's Brief, and the way its edits take to the hub. It is bound to its project and works
// on when the stage is gone, so an editor's last save still arrives where it was typed.

import { type Brief, type BriefItem, findItem } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { type FailureCode, failureCode } from "@gavrovesk/protocol/failure";
import { messageOf } from "@gavrovesk/protocol/text";
import type { BriefReading } from "@gavrovesk/protocol/wire/brief";
import type { DocConflict } from "@gavrovesk/protocol/wire/documents";
import type { HubClient } from "../../client.js";
import { refusalText } from "../../lib/text.js";
import { isNews } from "./words.js";

/**
 * `theirs`: the person chose the other side of a conflict; `away`: the hub was not there, or its folder is read-only;
 * `beside`: somebody else had changed something else of the item.
 */
export type BriefEditOutcome =
  | { saved: true; rev: number; beside?: true; theirs?: never; away?: never }
  | { saved: false; theirs: boolean; away?: boolean; beside?: never };

export const NOT_SAVED: BriefEditOutcome = { saved: false, theirs: false };

export interface HeldConflict {
  ops: readonly BriefOp[];
  conflicts: readonly DocConflict<BriefItem>[];
  /** The item as the person saw it, where its editor knows. */
  was: object | undefined;
  /** It was sent by the item's form, which may show something else by now. */
  form: boolean;
  answer(outcome: BriefEditOutcome | Promise<BriefEditOutcome>): void;
}

export interface BriefDocumentState {
  read: BriefReading | null;
  error: string | null;
  held: HeldConflict | null;
  saving: "saving" | "unsaved" | "saved";
}

/** An agent's turn changes the Brief several times in a row. */
const SETTLE_MS = 300;

/** So often the hub is asked whether a folder that was read-only still is. */
const READ_ONLY_MS = 5000;

const itemOf = (op: BriefOp): string | undefined => (op.op === "summary" ? "summary" : op.id);

/** The operations, based on what the items have become. */
const onTopOf = (conflicts: HeldConflict["conflicts"], ops: readonly BriefOp[]): BriefOp[] =>
  ops.map((op) => {
    const conflict = conflicts.find(({ id }) => id === itemOf(op));
    return conflict ? { ...op, base: conflict.rev } : op;
  });

/** A conflict with what the item is by now: its author may have gone on since the hub told of it. */
function asIn(brief: Brief, conflict: HeldConflict["conflicts"][number]): HeldConflict["conflicts"][number] {
  const current = findItem(brief, conflict.id)?.item;
  return current && current.rev > conflict.rev ? { ...conflict, current, by: current.by, rev: current.rev } : conflict;
}

type BriefClient = Pick<HubClient, "request" | "subscribe" | "snapshot">;

export class BriefDocument {
  state: BriefDocumentState = { read: null, error: null, held: null, saving: "saved" };
  /** Settles when the latest read has been answered. */
  reading: Promise<void> = Promise.resolve();
  readonly projectId: string;
  readonly #client: BriefClient;
  readonly #tell: (error: string) => void;
  readonly #listeners = new Set<() => void>();
  readonly #dirty = new Set<string>();
  /** By item: sends a text again that did not reach the hub. */
  readonly #unsent = new Map<string, () => unknown>();
  /** By item: what its open form would save. */
  readonly #forms = new Map<string, () => BriefOp | null>();
  /** What the error line says, where that may end by itself: the hub was not there, or the folder is read-only. */
  #cause: FailureCode | undefined;
  /** The error line says why the Brief could not be read, and not what became of an edit. */
  #isUnread = false;
  #inFlight = 0;
  #readsSent = 0;
  #readShown = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #watching: ReturnType<typeof setTimeout> | undefined;

  /** @param tell a refused edit, in case nobody looks at the Brief any more */
  constructor(client: BriefClient, projectId: string, tell: (error: string) => void) {
    this.#client = client;
    this.#tell = tell;
    this.projectId = projectId;
    // For as long as the page.
    let { connected } = client.snapshot;
    client.subscribe(() => {
      const was = connected;
      connected = client.snapshot.connected;
      if (connected && !was) this.#sendAgain();
    });
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  /** The Brief may have changed. */
  changed(): void {
    clearTimeout(this.#timer);
    if (this.state.read) this.#timer = setTimeout(() => this.reload(), SETTLE_MS);
    else this.reload();
  }

  reload(): void {
    clearTimeout(this.#timer);
    this.reading = this.#read();
  }

  /**
   * Never fails. After a conflict the outcome waits for the person's choice, unless all that they saw is as it was.
   * @param was the item as the person saw it, or the part of it that they edit
   * @param form whether the item's form sends it
   */
  async edit(ops: readonly BriefOp[], was?: object, form = false): Promise<BriefEditOutcome> {
    this.#inFlight++;
    this.#set({});
    const answer = await this.#client.request("brief.edit", { projectId: this.projectId, ops }).catch((failure) => ({
      ok: false as const,
      errors: [{ text: messageOf(failure) }],
      conflicts: [],
      cause: failureCode(failure),
    }));
    this.#inFlight--;
    if (answer.ok) {
      this.setError(null);
      this.reload();
      return { saved: true, rev: answer.rev };
    }
    if (answer.conflicts.length === 0) {
      const cause = "cause" in answer ? answer.cause : undefined;
      const error = refusalText(...answer.errors);
      this.setError(error, cause);
      if (cause !== "disconnected") this.#tell(`The Brief was not saved: ${error}`);
      return { saved: false, theirs: false, away: cause === "disconnected" || cause === "read-only" };
    }
    if (was && !answer.conflicts.some(({ current }) => isNews(current, was))) {
      const outcome = await this.edit(onTopOf(answer.conflicts, ops), was, form);
      return outcome.saved ? { ...outcome, beside: true } : outcome;
    }
    this.reload();
    this.#tell(`The Brief was not saved: ${answer.conflicts.map(({ id }) => id).join(", ")} changed elsewhere`);
    this.state.held?.answer(NOT_SAVED);
    return new Promise((resolve) =>
      this.#set({ held: { ops, conflicts: answer.conflicts, was, form, answer: resolve } }),
    );
  }

  /**
   * Notes the open form of an item, and answers how to take it off.
   * @param edit what it would save now; null while it can't be saved
   */
  showForm(id: string, edit: () => BriefOp | null): () => void {
    this.#forms.set(id, edit);
    return () => this.#forms.get(id) === edit && this.#forms.delete(id);
  }

  keepMine(): void {
    const { held } = this.state;
    if (!held) return;
    const shown = held.ops.flatMap((op) => {
      const form = held.form ? this.#forms.get(itemOf(op) ?? "") : undefined;
      return form ? (form() ?? []) : op;
    });
    this.#set({ held: null });
    // What can't be saved as the form shows it stays there.
    const isWhole = shown.length === held.ops.length;
    const outcome = isWhole ? this.edit(onTopOf(held.conflicts, shown), held.was, held.form) : NOT_SAVED;
    if (held.form) held.answer(outcome);
    else void this.#askAgain(held, outcome);
  }

  /** Without a form nothing else has the edit, so its question stays until the hub has taken the answer. */
  async #askAgain(held: HeldConflict, outcome: BriefEditOutcome | Promise<BriefEditOutcome>): Promise<void> {
    const answer = await outcome;
    if ("away" in answer && answer.away && !this.state.held) this.#set({ held });
    else held.answer(answer);
  }

  takeTheirs(): void {
    this.state.held?.answer({ saved: false, theirs: true });
    this.#set({ held: null });
    this.reload();
  }

  /** Keeps what to do about an item's unsaved text when the hub is back; null when it has been sent. */
  sendLater(id: string, send: (() => unknown) | null): void {
    if (send) this.#unsent.set(id, send);
    else this.#unsent.delete(id);
  }

  /** Marks or clears an item's unsaved text. */
  dirty(id: string, on: boolean): void {
    if (on === this.#dirty.has(id)) return;
    if (on) this.#dirty.add(id);
    else this.#dirty.delete(id);
    this.#set({});
  }

  setError(error: string | null, cause?: FailureCode): void {
    this.#cause = cause;
    this.#isUnread = false;
    clearTimeout(this.#watching);
    if (cause === "read-only") this.#watching = setTimeout(() => this.#watchFolder(), READ_ONLY_MS);
    this.#set({ error });
  }

  /** Ends the line that says so once the folder can be written, and sends what waits for that. */
  async #watchFolder(): Promise<void> {
    const { error } = this.state;
    const isWritable = await this.#client.request("brief.writable", { projectId: this.projectId }).catch(() => false);
    if (this.#cause !== "read-only" || this.state.error !== error) return;
    this.setError(isWritable ? null : error, isWritable ? undefined : "read-only");
    if (isWritable) this.#sendAgain();
  }

  #sendAgain(): void {
    for (const send of [...this.#unsent.values()]) send();
  }

  /** Runs something whose failure belongs into the error line. */
  async attempt(action: () => Promise<unknown>): Promise<void> {
    await action().catch((failure) => this.setError(messageOf(failure), failureCode(failure)));
  }

  async #read(): Promise<void> {
    const number = ++this.#readsSent;
    try {
      const news = await this.#client.request("brief.read", { projectId: this.projectId });
      if (number < this.#readShown) return;
      this.#readShown = number;
      const { read, error, held } = this.state;
      this.#set({
        held: held && { ...held, conflicts: held.conflicts.map((conflict) => asIn(news.brief, conflict)) },
        // Each of the person's edits is read twice: at once, and when its event comes.
        read: JSON.stringify(news) === JSON.stringify(read) ? read : news,
        error: this.#isUnread || this.#cause === "disconnected" ? null : error,
      });
    } catch (failure) {
      this.setError(messageOf(failure), failureCode(failure));
      this.#isUnread = true;
    }
  }

  #set(change: Partial<BriefDocumentState>): void {
    const state = { ...this.state, ...change };
    const unsaved = this.#dirty.size > 0 || state.held !== null;
    this.state = { ...state, saving: this.#inFlight > 0 ? "saving" : unsaved ? "unsaved" : "saved" };
    for (const listener of this.#listeners) listener();
  }
}
