// Actions of one subject, one at a time in the order asked. Leaving a field saves it, so a click on Run or Write often
// comes while a save is under way. If that save is refused they must not run: they would use what the
// person just meant to change.

import { messageOf } from "@gavrovesk/protocol/text";
import { CONNECTED_AGAIN, type Lost, lostIn } from "../client.js";
import { timeNow } from "../lib/time.js";
import { currentPress } from "./press.js";

export interface WorkState {
  busy: { label: string; since: number } | null;
  /** More than saving is under way, or waits. */
  locked: boolean;
  /** Why the last action failed. It stands until the next one begins, or until it is dismissed. */
  error: string | null;
  /** How many actions have ended. As part of a `version` it asks again after each. */
  ended: number;
}

/** `relabel` also starts the seconds anew. */
export type Action = (relabel: (label: string) => void) => unknown;

const SAVING = "Saving";

export class WorkQueue {
  state: WorkState = { busy: null, locked: false, error: null, ended: 0 };
  readonly #changed: () => void;
  #last: Promise<unknown> = Promise.resolve();
  #locks = 0;
  #refusedAt = 0;
  #lost: Lost | null = null;
  readonly #reasonAgainst: (label: string) => string | null;

  /** @param reasonAgainst why an action can't run now: it would not use what the person has typed */
  constructor(changed: () => void, reasonAgainst: (label: string) => string | null) {
    this.#changed = changed;
    this.#reasonAgainst = reasonAgainst;
  }

  /** An edit, which is sent also when one before it was refused. These two answer whether the action went through. */
  save(action: Action, onFailed?: (error: string) => void): Promise<boolean> {
    return this.#add(SAVING, action, onFailed);
  }

  /**
   * What uses the edits before it: it does nothing when one of them is refused.
   * @param edits of another subject, which it waits for without holding up later ones
   */
  run(label: string, action: Action, onFailed?: (error: string) => void, edits?: WorkQueue): Promise<boolean> {
    return this.#add(label, action, onFailed, edits?.settled());
  }

  /** Answers false when one of the actions under way is refused. */
  async settled(): Promise<boolean> {
    const { since, released } = pressed();
    await released;
    await this.#last;
    return this.#refusedAt <= since;
  }

  /** The reason no longer stands. */
  lift(reason: string): void {
    if (this.state.error === reason) this.setError(null);
  }

  setError(error: string | null, lost: Lost | null = null): void {
    this.#lost = lost;
    this.#set({ error });
  }

  /** The hub is there again. */
  connected(): void {
    if (this.#lost) this.setError(CONNECTED_AGAIN[this.#lost]);
  }

  #add(label: string, action: Action, onFailed?: (error: string) => void, ready?: Promise<boolean>): Promise<boolean> {
    const { since, released } = pressed();
    const saves = label === SAVING;
    const relabel = (next: string) => this.#set({ busy: { label: next, since: timeNow() } });
    // As it is now: what is typed from here on is meant for the next run.
    const reason = saves ? null : this.#reasonAgainst(label);
    if (!saves) this.#lock(1);
    const done = this.#last.then(async () => {
      await released;
      const refusedMeanwhile = this.#refusedAt > since || (await ready) === false;
      try {
        if (refusedMeanwhile && !saves) return false;
        if (reason) throw new Error(reason);
        if (!refusedMeanwhile) this.setError(null);
        relabel(label);
        await action(relabel);
        return true;
      } catch (failure) {
        this.#refusedAt = performance.now();
        this.setError(messageOf(failure), lostIn(failure));
        onFailed?.(messageOf(failure));
        return false;
      } finally {
        if (!saves) this.#lock(-1);
        this.#set({ busy: null, ended: this.state.ended + 1 });
      }
    });
    this.#last = done;
    return done;
  }

  #lock(change: 1 | -1): void {
    this.#locks += change;
    this.#set({ locked: this.#locks > 0 });
  }

  #set(change: Partial<WorkState>): void {
    this.state = { ...this.state, ...change };
    this.#changed();
  }
}

const pressed = () => {
  const press = currentPress();
  return { since: press?.began ?? performance.now(), released: press?.ended };
};
