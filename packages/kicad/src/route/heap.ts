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
    const order = this.#pushed++;
    let slot = this.#size++;
    while (slot > 0) {
      const parent = (slot - 1) >> 1;
      if (!this.#isLess(cost, order, parent)) break;
      this.#move(parent, slot);
      slot = parent;
    }
    this.#set(slot, cost, order, state);
  }

  /** Takes out the least entry; the heap must hold one. */
  pop(): { cost: number; state: number } {
    const top = { cost: this.#costs[0]!, state: this.#states[0]! };
    const size = --this.#size;
    const cost = this.#costs[size]!;
    const order = this.#orders[size]!;
    const state = this.#states[size]!;
    if (size === 0) return top;
    let slot = 0;
    for (;;) {
      const left = 2 * slot + 1;
      const right = left + 1;
      let least = slot;
      if (left < size && !this.#isLess(cost, order, left)) least = left;
      if (right < size) {
        const isLess =
          least === slot
            ? !this.#isLess(cost, order, right)
            : this.#isLess(this.#costs[right]!, this.#orders[right]!, left);
        if (isLess) least = right;
      }
      if (least === slot) break;
      this.#move(least, slot);
      slot = least;
    }
    this.#set(slot, cost, order, state);
    return top;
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
    this.#set(to, this.#costs[from]!, this.#orders[from]!, this.#states[from]!);
  }

  #set(slot: number, cost: number, order: number, state: number): void {
    this.#costs[slot] = cost;
    this.#orders[slot] = order;
    this.#states[slot] = state;
  }
}
