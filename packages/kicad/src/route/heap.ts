// The open list of the path searches.

/** Costs this close are equal. Sums taken in another order differ by less. */
const EQUAL = 1e-12;

/** A heap that gives the least cost first and, among equal costs, what was pushed first. */
export class Heap {
  #costs = new Float64Array(1024);
  #orders = new Float64Array(1024);
  #states = new Float64Array(1024);
  #size = 0;
  #pushed = 0;

  get size(): number {
    return this.#size;
  }

  push(cost: number, state: number): void {
    if (this.#size === this.#costs.length) this.#grow();
    this.#rise(this.#size++, cost, this.#pushed++, state);
  }

  /** Takes out the least entry's state; the heap must hold one. */
  pop(): number {
    const top = this.#states[0]!;
    const last = --this.#size;
    let slot = 0;
    for (let next = 1; next < last; next = 2 * slot + 1) {
      if (next + 1 < last && this.#isLess(this.#costs[next + 1]!, this.#orders[next + 1]!, next)) next++;
      this.#move(next, slot);
      slot = next;
    }
    // The last entry mostly belongs near the bottom.
    this.#rise(slot, this.#costs[last]!, this.#orders[last]!, this.#states[last]!);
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
    this.#costs[slot] = cost;
    this.#orders[slot] = order;
    this.#states[slot] = state;
  }

  #grow(): void {
    const twice = (old: Float64Array) => {
      const wide = new Float64Array(2 * old.length);
      wide.set(old);
      return wide;
    };
    this.#costs = twice(this.#costs);
    this.#orders = twice(this.#orders);
    this.#states = twice(this.#states);
  }

  /** Whether an entry comes before the one in a slot. */
  #isLess(cost: number, order: number, slot: number): boolean {
    const other = this.#costs[slot]!;
    return Math.abs(cost - other) > EQUAL ? cost < other : order < this.#orders[slot]!;
  }

  #move(from: number, to: number): void {
    this.#costs[to] = this.#costs[from]!;
    this.#orders[to] = this.#orders[from]!;
    this.#states[to] = this.#states[from]!;
  }
}
