// The summary and a note can have two editors open, of the title and of the text. They share one base revision and send
// one after the other: else each would take the other's edit for somebody else's, and the person would conflict with
// themselves.

import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { readBriefDraft, writeBriefDraft } from "../../lib/brief-drafts.js";
import { type BriefDocument, type BriefEditOutcome, NOT_SAVED } from "./document.js";

const EDITINGS = new WeakMap<BriefDocument, Map<string, ItemEditing>>();

export function editingOf(doc: BriefDocument, id: string): ItemEditing {
  const items = EDITINGS.get(doc) ?? new Map<string, ItemEditing>();
  const editing = items.get(id) ?? new ItemEditing(doc, id);
  EDITINGS.set(doc, items.set(id, editing));
  return editing;
}

export class ItemEditing {
  readonly doc: BriefDocument;
  readonly id: string;
  base = 0;
  /** The item's revision after the last save from here. */
  #saved = 0;
  #titled = false;
  readonly #editors = new Set<{ onEnd(): void }>();
  #queue: Promise<unknown> = Promise.resolve();
  #waiting = 0;
  /** Counts the times that all was given up; what was queued before is not sent. */
  #ends = 0;

  constructor(doc: BriefDocument, id: string) {
    this.doc = doc;
    this.id = id;
  }

  /** Says whether a title is typed on `base` that is not saved. It stays when its editor goes. */
  titled(on: boolean): void {
    this.#titled = on;
    this.doc.dirty(`${this.id} title`, on);
  }

  /**
   * @param rev the item's revision as this editor shows it
   * @param onEnd the item was removed, or the person took the other side of a conflict: the editor must close
   * @returns how to leave
   */
  join(rev: number, onEnd: () => void): () => void {
    if (this.#editors.size === 0 && this.#waiting === 0 && !this.#titled) this.base = rev;
    const editor = { onEnd };
    this.#editors.add(editor);
    return () => this.#editors.delete(editor);
  }

  /** Whether something was sent that an item of this revision doesn't show yet. */
  isAhead(rev: number): boolean {
    return this.#waiting > 0 || Math.max(this.base, this.#saved) > rev;
  }

  /** Whether an item of this revision can be shown in place of a saved text, on which the next edit is based then. */
  follow(rev: number): boolean {
    if (this.isAhead(rev)) return false;
    if (!this.#titled) this.base = rev;
    return true;
  }

  /**
   * `make` is called when the edits before are answered; null has nothing to send any more, and counts as saved.
   * @param seen what the person edits, as they last saw it saved: what else of the item has changed asks them nothing
   */
  send(
    make: (base: number) => BriefOp | null,
    onSaved?: () => void,
    seen?: () => object | undefined,
  ): Promise<BriefEditOutcome> {
    const ends = this.#ends;
    this.#waiting++;
    const sent = this.#queue.then(async (): Promise<BriefEditOutcome> => {
      try {
        if (ends !== this.#ends) return NOT_SAVED;
        const op = make(this.base);
        if (!op) return { saved: true, rev: this.base };
        const outcome = await this.doc.edit([op], seen?.());
        if (outcome.theirs || (outcome.saved && op.op === "remove")) this.#end();
        else if (outcome.saved) {
          this.#saved = outcome.rev;
          // What else was changed may be the title, over which another is typed.
          if (!outcome.beside || !this.#titled) this.#raise(outcome.rev);
          onSaved?.();
        }
        return outcome;
      } finally {
        this.#waiting--;
      }
    });
    this.#queue = sent;
    return sent;
  }

  /** Drops what is typed and closes the editors. */
  giveUp(): void {
    this.#end();
  }

  #raise(rev: number): void {
    const draft = readBriefDraft(this.doc.projectId, this.id);
    if (draft?.base === this.base) writeBriefDraft(this.doc.projectId, this.id, { ...draft, base: rev });
    this.base = rev;
  }

  #end(): void {
    this.#ends++;
    this.titled(false);
    writeBriefDraft(this.doc.projectId, this.id, null);
    this.doc.dirty(this.id, false);
    for (const { onEnd } of this.#editors) onEnd();
    this.#editors.clear();
  }
}
