// The open list of the path searches.

/** Costs this close are equal. Sums taken in another order differ by less. */
const EQUAL = 1e-12;
/** An entry's cost, its order and its state lie side by side. */
const SIZE = 3;
/**
 * Entries wait unsorted with those of about their cost, until it is the turn of these: most never come to that, and a heap
 * of the few others stays in the processor's cache. In mm.
 */
const SPAN = 0.05;
/** Sums of a grid's steps fall on no bound between two spans, where equal ones could come apart. */
const SHIFT = 0.381966;
/** All that costs more waits together. */
const MOST_SPANS = 1 << 16;

/** A heap that gives the least cost first and, among equal costs, what was pushed first. */
export class Heap {
  /** The heap itself, of all up to the span whose turn it is. */
  #entries = new Float64Array(256 * SIZE);
  #sorted = 0;
  #span = 0;
  /** The others. Places count from 1; each tells the next of its span, or the next free one. */
  #waiting = new Float64Array(1024 * SIZE);
  #next = new Int32Array(1024);
  #used = 0;
  #free = 0;
  #firstOf = new Int32Array(1024);
  #size = 0;
  #pushed = 0;

  get size(): number {
    return this.#size;
  }

  push(cost: number, state: number): void {
    this.#size++;
    const span = Math.min(Math.floor(cost / SPAN + SHIFT), MOST_SPANS);
    if (span <= this.#span) this.#sort(cost, this.#pushed++, state);
    else this.#wait(span, cost, this.#pushed++, state);
  }

  /** Takes out the least entry's state; the heap must hold one. */
  pop(): number {
    this.#size--;
    while (this.#sorted === 0) this.#turnTo(this.#span + 1);
    const entries = this.#entries;
    const top = entries[2]!;
    const last = --this.#sorted;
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

  #wait(span: number, cost: number, order: number, state: number): void {
    let place = this.#free;
    if (place > 0) this.#free = this.#next[place]!;
    else {
      place = ++this.#used;
      if (place === this.#next.length) {
        this.#next = widened(this.#next, new Int32Array(2 * place));
        this.#waiting = widened(this.#waiting, new Float64Array(2 * place * SIZE));
      }
    }
    if (span >= this.#firstOf.length) this.#firstOf = widened(this.#firstOf, new Int32Array(2 * span));
    const at = place * SIZE;
    this.#waiting[at] = cost;
    this.#waiting[at + 1] = order;
    this.#waiting[at + 2] = state;
    this.#next[place] = this.#firstOf[span]!;
    this.#firstOf[span] = place;
  }

  #turnTo(span: number): void {
    this.#span = span;
    const waiting = this.#waiting;
    for (let place = this.#firstOf[span]!; place > 0; ) {
      const at = place * SIZE;
      this.#sort(waiting[at]!, waiting[at + 1]!, waiting[at + 2]!);
      const next = this.#next[place]!;
      this.#next[place] = this.#free;
      this.#free = place;
      place = next;
    }
  }

  #sort(cost: number, order: number, state: number): void {
    const full = this.#entries.length;
    if (this.#sorted * SIZE === full) this.#entries = widened(this.#entries, new Float64Array(2 * full));
    this.#rise(this.#sorted++, cost, order, state);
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

function widened<Numbers extends Int32Array | Float64Array>(from: Numbers, to: Numbers): Numbers {
  to.set(from);
  return to;
}
