// The open list of the path searches.

/** Costs this close are equal. Sums taken in another order differ by less. */
const EQUAL = 1e-12;
/** An entry's cost, its order and its state lie side by side. */
const SIZE = 3;

/** A heap that gives the least cost first and, among equal costs, what was pushed first. */
export class Heap {
  #entries = new Float64Array(1024 * SIZE);
  #size = 0;
  #pushed = 0;

  get size(): number {
    return this.#size;
  }

  push(cost: number, state: number): void {
    if (this.#size * SIZE === this.#entries.length) this.#grow();
    this.#rise(this.#size++, cost, this.#pushed++, state);
  }

  /** Takes out the least entry's state; the heap must hold one. */
  pop(): number {
    const entries = this.#entries;
    const top = entries[2]!;
    const last = --this.#size;
    let slot = 0;
    for (let next = 1; next < last; next = 2 * slot + 1) {
      const right = (next + 1) * SIZE;
      if (next + 1 < last && this.#isLess(entries[right]!, entries[right + 1]!, next)) next++;
      this.#move(next, slot);
      slot = next;
    }
    // The last entry mostly belongs near the bottom.
    const at = last * SIZE;
    this.#rise(slot, entries[at]!, entries[at + 1]!, entries[at + 2]!);
    return top;
  }

  /** Puts an entry into a free slot, or as far above it as it belongs. */
  #rise(slot: number, cost: number, order: number, state: number): void {
    while (slot > 0) {
      const parent = (slot - 1) >> 1;
      if (!this.#isLess(cost, order, parent)) break;
      this.#move(parent, slot);
      slot = parent;
    }
    const at = slot * SIZE;
    this.#entries[at] = cost;
    this.#entries[at + 1] = order;
    this.#entries[at + 2] = state;
  }

  #grow(): void {
    const wide = new Float64Array(2 * this.#entries.length);
    wide.set(this.#entries);
    this.#entries = wide;
  }

  /** Whether an entry comes before the one in a slot. */
  #isLess(cost: number, order: number, slot: number): boolean {
    const at = slot * SIZE;
    const other = this.#entries[at]!;
    return Math.abs(cost - other) > EQUAL ? cost < other : order < this.#entries[at + 1]!;
  }

  #move(from: number, to: number): void {
    const entries = this.#entries;
    const [source, target] = [from * SIZE, to * SIZE];
    entries[target] = entries[source]!;
    entries[target + 1] = entries[source + 1]!;
    entries[target + 2] = entries[source + 2]!;
  }
}
