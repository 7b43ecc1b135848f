// Lists and maps that grow with the log. Copying them for every event takes minutes for a long one; so a fold of many
// events copies each of them once and then changes its own copy. What came from outside is never touched.

export class Copies {
  readonly #own = new WeakSet<object>();

  /** The list, to be changed in place: a copy, or the very one if it is ours already. */
  list<T>(given: readonly T[]): T[] {
    if (this.#own.has(given)) return given as T[];
    const copy = given.slice();
    this.#own.add(copy);
    return copy;
  }

  /** The map with one entry set. */
  with<T>(given: Readonly<Record<string, T>>, key: string, value: T): Record<string, T> {
    const map = this.#map(given);
    // An assignment to `__proto__` would not make an entry.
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

  #map<T>(given: Readonly<Record<string, T>>): Record<string, T> {
    if (this.#own.has(given)) return given as Record<string, T>;
    const copy = { ...given };
    this.#own.add(copy);
    return copy;
  }
}
