// A long text while it is edited: kept in the browser at every key, and saved whenever the typing pauses. While nothing
// in it is unsaved, it follows what others make of the item, since it would stand there as saved.

import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { draftState, readBriefDraft, writeBriefDraft } from "../../lib/brief-drafts.js";
import type { ItemEditing } from "./editing.js";

const PAUSE_MS = 800;

interface ProseItem {
  text: string;
  rev: number;
}

export type ProseOp = (text: string, base: number) => BriefOp;

export class Prose {
  text: string;
  /** Somebody has removed the item: only the person may add it again. */
  removed = false;
  readonly #editing: ItemEditing;
  readonly #op: ProseOp;
  readonly #rev: number;
  /** Of a text that was typed earlier and never saved. */
  #draftBase: number | null;
  /** Null when the item does not exist any more. */
  #saved: string | null;
  /** The item as the page last read it. */
  #latest: ProseItem;
  #onNews: ((text: string) => void) | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(editing: ItemEditing, item: ProseItem, op: ProseOp) {
    const start = draftState(readBriefDraft(editing.doc.projectId, editing.id), item);
    this.text = start.text;
    this.#editing = editing;
    this.#op = op;
    this.#rev = item.rev;
    this.#draftBase = start.unsaved ? start.base : null;
    this.#saved = item.text;
    this.#latest = item;
  }

  /**
   * @param onNews shows a text that others have made of it
   * @returns what to call when the editor goes away, which saves one last time
   */
  open(onEnd: () => void, onNews?: (text: string) => void): () => void {
    const editing = this.#editing;
    this.#onNews = onNews;
    let ended = false;
    const leave = editing.join(this.#rev, () => {
      ended = true;
      clearTimeout(this.#timer);
      onEnd();
    });
    editing.base = Math.min(editing.base, this.#draftBase ?? editing.base);
    this.#keep();
    return () => {
      if (!ended) void this.save();
      leave();
    };
  }

  /** The page has read the item anew. */
  read(item: ProseItem): void {
    this.#latest = item;
    this.#follow();
  }

  type(text: string): void {
    this.text = text;
    this.#keep();
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.save(), PAUSE_MS);
  }

  /** Answers whether the hub has the text as it was when its turn came. */
  async save(): Promise<boolean> {
    clearTimeout(this.#timer);
    if (this.removed) return false;
    let sent = this.text;
    const outcome = await this.#editing.send(
      (base) => {
        sent = this.text;
        return sent === this.#saved ? null : this.#op(sent, base);
      },
      () => {
        this.#saved = sent;
        this.#keep();
      },
      () => (this.#draftBase === null && this.#saved !== null ? { text: this.#saved } : undefined),
    );
    const { doc, id } = this.#editing;
    doc.sendLater(id, outcome.away ? () => this.save() : null);
    if (outcome.saved) this.#follow();
    return outcome.saved;
  }

  addAgain(): Promise<boolean> {
    this.removed = false;
    this.#saved = null;
    return this.save();
  }

  #follow(): void {
    const { text, rev } = this.#latest;
    if (this.text !== this.#saved || !this.#editing.follow(rev)) return;
    this.#draftBase = null;
    if (text === this.text) return;
    this.text = text;
    this.#saved = text;
    this.#onNews?.(text);
  }

  #keep(): void {
    const { doc, id, base } = this.#editing;
    const unsaved = this.text !== this.#saved;
    writeBriefDraft(doc.projectId, id, unsaved ? { text: this.text, base } : null);
    doc.dirty(id, unsaved);
  }
}
