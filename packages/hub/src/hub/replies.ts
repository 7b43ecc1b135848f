// The replies that stream now, by chat. The log takes only whole ones, so what has come of one is kept beside the log
// about once a second: a hub that is killed finds it again at its next start.

import { messageOf } from "@gavrovesk/protocol/text";
import type { EventStore } from "../store.js";

const KEEP_MS = 1000;

export class Replies {
  readonly #texts = new Map<string, string>();
  /** For the chats of which more has come than is kept. */
  readonly #timers = new Map<string, NodeJS.Timeout>();

  constructor(private readonly store: Pick<EventStore, "keepReply">) {}

  add(threadId: string, piece: string): void {
    this.#texts.set(threadId, (this.#texts.get(threadId) ?? "") + piece);
    if (!this.#timers.has(threadId))
      this.#timers.set(threadId, setTimeout(() => this.#keep(threadId), KEEP_MS).unref());
  }

  /** The log has it now, or its turn is over. */
  end(threadId: string): void {
    this.#texts.delete(threadId);
    clearTimeout(this.#timers.get(threadId));
    this.#timers.delete(threadId);
  }

  texts(): Record<string, string> {
    return Object.fromEntries(this.#texts);
  }

  /** Keeps at once what has come. */
  close(): void {
    for (const threadId of [...this.#timers.keys()]) this.#keep(threadId);
  }

  #keep(threadId: string): void {
    clearTimeout(this.#timers.get(threadId));
    this.#timers.delete(threadId);
    try {
      this.store.keepReply(threadId, this.#texts.get(threadId) ?? "");
    } catch (error) {
      // The next piece has it tried again.
      console.error(`Keeping the reply that streams in chat ${threadId} failed: ${messageOf(error)}`);
    }
  }
}
