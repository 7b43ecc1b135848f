// What the person has in hand in one project: how they left each view, what they typed and have not sent,
// the actions under way with their failures, and what a view is asked to show. Views come and go; all this
// stays for as long as the page.

import type { ThreadAnchor } from "@gavrovesk/protocol/state";
import { WorkQueue } from "./queue.js";
import type { RequestKind, Requests } from "./requests.js";

/** Where a view is on the page. */
export type Spot = "drawer" | "stage" | null;

interface Shown {
  subject: string;
  spot: Spot;
}

/** Where a field's text belongs, and what it holds back while it is neither saved nor given up. */
export interface FieldText {
  /** The fields that come and go together. */
  view: string;
  /** The subject of the work that uses the field. */
  work: string;
  /** The label of the only one of its actions that does. */
  action: string | undefined;
  /** What that action says in place of running; null while the text is on its way. */
  reason: string | null;
}

/** What something typed is about, with which it may lose its place. */
export type About =
  | { kind: "item"; anchor: ThreadAnchor }
  /** Typed in a side chat, which may have no chat yet. */
  | { kind: "side chat"; anchor: ThreadAnchor; threadId: string | null }
  | { kind: "staged changes"; threadId: string }
  /** For this chat and no other; null is one that has yet to begin. */
  | { kind: "chat"; threadId: string | null }
  | { kind: "finding"; rule: string; target: string };

interface Notes {
  field: FieldText | null;
  about: About | null;
}

interface Entry extends Notes {
  value: unknown;
  typed: boolean;
  /** What it is about has gone, and may come back. */
  idle: boolean;
}

export class Desk {
  readonly #values = new Map<string, Entry>();
  readonly #owned = new Map<string, unknown>();
  readonly #queues = new Map<string, WorkQueue>();
  readonly #requests = new Map<RequestKind, object>();
  readonly #shown = new Set<Shown>();
  readonly #listeners = new Set<() => void>();

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  /** The record keeps its identity until the next `keep`; undefined for what nobody has touched. */
  read(subject: string): { readonly value: unknown; readonly about: About | null } | undefined {
    return this.#values.get(subject);
  }

  /** @param typed it is lost unless the person sends it or gives it up */
  keep(subject: string, value: unknown, typed: boolean, notes: Partial<Notes> = {}): void {
    this.#put(subject, { field: null, about: null, ...notes, value, typed: typed && value !== "", idle: false });
  }

  /** Nobody misses it while no view shows it. */
  setIdle(subject: string, idle: boolean): void {
    const entry = this.#values.get(subject);
    if (entry && entry.idle !== idle) this.#put(subject, { ...entry, idle });
  }

  drop(subject: string): void {
    if (this.#values.has(subject)) this.#put(subject, null);
  }

  dropAll(isMeant: (subject: string) => boolean): void {
    for (const subject of [...this.#values.keys()].filter(isMeant)) this.drop(subject);
  }

  /** Gives up what was typed into fields that the view, which shows, has no more. */
  dropMissing(view: string): void {
    const isMissing = (subject: string) => this.#values.get(subject)?.field?.view === view && !this.shows(subject);
    if (this.shows(view)) this.dropAll(isMissing);
  }

  #put(subject: string, entry: Entry | null): void {
    const was = this.#values.get(subject)?.field;
    if (entry) this.#values.set(subject, entry);
    else this.#values.delete(subject);
    if (was?.reason && !this.stands(was.reason)) this.queue(was.work).lift(was.reason);
    this.#tell();
  }

  /** Whether a field still holds something back for this reason. */
  stands(reason: string | null): boolean {
    return reason !== null && [...this.#values.values()].some(({ field }) => field?.reason === reason);
  }

  #reasonAgainst(work: string, action: string): string | null {
    const texts = [...this.#values.values()].flatMap(({ field }) => field ?? []);
    const uses = (text: FieldText) => text.work === work && (text.action ?? action) === action;
    return texts.find((text) => text.reason && uses(text))?.reason ?? null;
  }

  /** An object that tells its own changes. */
  own<Thing>(subject: string, make: () => Thing): Thing {
    if (!this.#owned.has(subject)) this.#owned.set(subject, make());
    return this.#owned.get(subject) as Thing;
  }

  /** The hub is there again: what failed for want of it says so. */
  connected(): void {
    for (const queue of this.#queues.values()) queue.connected();
  }

  queue(subject: string): WorkQueue {
    const make = () =>
      new WorkQueue(
        () => this.#tell(),
        (action) => this.#reasonAgainst(subject, action),
      );
    const queue = this.#queues.get(subject) ?? make();
    this.#queues.set(subject, queue);
    return queue;
  }

  /** Notes a view on the screen, and answers how to take it off. */
  show(subject: string, spot: Spot): () => void {
    const view = { subject, spot };
    this.#shown.add(view);
    return () => this.#shown.delete(view);
  }

  shows(subject: string): boolean {
    return [...this.#shown].some((view) => view.subject === subject);
  }

  /** Whether a view on the screen shows that it is at work. */
  isAtWork(): boolean {
    return [...this.#queues].some(([subject, { state }]) => state.locked && this.shows(subject));
  }

  /** Whether the person has typed something there that is neither sent nor given up. */
  hasTyped(spot: Spot): boolean {
    return [...this.#shown].some((view) => view.spot === spot && this.#values.get(view.subject)?.typed);
  }

  /** What was typed about something, and no view shows. */
  unseen(): { subject: string; value: unknown; about: About }[] {
    return [...this.#values].flatMap(([subject, { value, typed, about }]) =>
      typed && about && !this.shows(subject) ? [{ subject, value, about }] : [],
    );
  }

  /** Whether any view has such, also of those that don't show. */
  hasUnsent(): boolean {
    return [...this.#values].some(([subject, { typed, idle }]) => typed && (!idle || this.shows(subject)));
  }

  ask<Kind extends RequestKind>(kind: Kind, request: Requests[Kind]): void {
    // A copy, so that the same request made twice is two.
    this.#requests.set(kind, { ...request });
    this.#tell();
  }

  request<Kind extends RequestKind>(kind: Kind): Requests[Kind] | undefined {
    return this.#requests.get(kind) as Requests[Kind] | undefined;
  }

  /** It was carried out, or nobody waits for it any more. */
  take<Kind extends RequestKind>(kind: Kind, request: Requests[Kind]): void {
    if (this.#requests.get(kind) !== request) return;
    this.#requests.delete(kind);
    this.#tell();
  }

  #tell(): void {
    for (const listener of [...this.#listeners]) listener();
  }
}
