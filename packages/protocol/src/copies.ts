// The lists and maps that grow with the log. Copying them for every event of a long log takes minutes, so a fold copies
// each of them once and then changes its own copy in place. What came from outside is never touched.
import type { ThreadItem } from "./state.js";
import { Timeline } from "./timeline.js";

export class Copies {
  readonly #own = new WeakSet<object>();
  readonly #timelines = new WeakMap<readonly ThreadItem[], Timeline>();
  readonly #manyEvents: boolean;

  constructor({ manyEvents = false } = {}) {
    this.#manyEvents = manyEvents;
  }

  /** The list with one entry more. */
  added<T>(given: readonly T[] = [], entry: T): T[] {
    if (!this.#own.has(given)) {
      given = given.slice();
      this.#own.add(given);
    }
    (given as T[]).push(entry);
    return given as T[];
  }

  /** The map with one entry set. */
  with<T>(given: Readonly<Record<string, T>> = {}, key: string, value: T): Record<string, T> {
    const map = this.#map(given);
    // Plainly assigned, `__proto__` would not become an entry.
    if (key === "__proto__")
      Object.defineProperty(map, key, { value, writable: true, enumerable: true, configurable: true });
    else map[key] = value;
    return map;
  }

  /** The map without one entry. */
  without<T>(given: Readonly<Record<string, T>>, key: string): Record<string, T> {
    const map = this.#map(given);
    delete map[key];
    return map;
  }

  timeline(given: readonly ThreadItem[]): Timeline {
    const known = this.#timelines.get(given);
    if (known) return known;
    const timeline = new Timeline(given.slice(), this.#manyEvents);
    this.#timelines.set(timeline.items, timeline);
    return timeline;
  }

  #map<T>(given: Readonly<Record<string, T>>): Record<string, T> {
    if (this.#own.has(given)) return given as Record<string, T>;
    const copy = { ...given };
    this.#own.add(copy);
    return copy;
  }
}
