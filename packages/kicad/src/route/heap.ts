// The open list of the path searches.

/** Costs this close are equal. Sums taken in another order differ by less. */
const EQUAL = 1e-12;
/** An entry's cost, its order and its state lie side by side. */
const SIZE = 3;
/**
 * Entries wait unsorted with those of about their cost, until it is the turn of these: a heap of so few takes few
 * steps, and most entries never come to that. In mm.
 */
const SPAN = 0.002;
/** Sums of a grid's steps fall on no bound between two spans, where equal ones could come apart. */
const SHIFT = 0.381966;
/** All that costs more waits together. */
const MOST_SPANS = 1 << 18;

/** A heap that gives the least cost first and, among equal costs, what was pushed first. */
export class Heap {
  /** Their places count from 1. Each tells the next of its span, or the next free one. */
  #entries = new Float64Array(1024 * SIZE);
  #next = new Int32Array(1024);
  #used = 0;
  #free = 0;
  /** The first of each span. All before the one whose turn it is are empty. */
  #firstOf = new Int32Array(1024);
  #span = 0;
  /** The heap itself: the places of that span's entries. */
  #sorted = new Int32Array(256);
  #count = 0;
  #size = 0;
  #pushed = 0;

  get size(): number {
    return this.#size;
  }

  push(cost: number, state: number): void {
    const place = this.#free > 0 ? this.#free : this.#unused();
    this.#free = this.#next[place]!;
    const at = place * SIZE;
    this.#entries[at] = cost;
    this.#entries[at + 1] = this.#pushed++;
    this.#entries[at + 2] = state;
    this.#size++;
    const span = Math.max(0, Math.min(Math.floor(cost / SPAN + SHIFT), MOST_SPANS));
    if (span > this.#span) this.#wait(place, span);
    else {
      if (span < this.#span) this.#turnBack(span);
      this.#sort(place);
    }
  }

  /** Takes out the least entry's state; the heap must hold one. */
  pop(): number {
    if (this.#count === 0) this.#turnOn();
    this.#size--;
    const sorted = this.#sorted;
    const top = sorted[0]!;
    const count = --this.#count;
    const last = sorted[count]!;
    let slot = 0;
    for (let next = 1; next < count; next = 2 * slot + 1) {
      if (next + 1 < count && this.#isLess(sorted[next + 1]!, sorted[next]!)) next++;
      if (this.#isLess(last, sorted[next]!)) break;
      sorted[slot] = sorted[next]!;
      slot = next;
    }
    sorted[slot] = last;
    this.#next[top] = this.#free;
    this.#free = top;
    return this.#entries[top * SIZE + 2]!;
  }

  #unused(): number {
    const place = ++this.#used;
    if (place === this.#next.length) {
      this.#next = widened(this.#next, new Int32Array(2 * place));
      this.#entries = widened(this.#entries, new Float64Array(2 * place * SIZE));
    }
    return place;
  }

  #wait(place: number, span: number): void {
    if (span >= this.#firstOf.length) this.#firstOf = widened(this.#firstOf, new Int32Array(2 * span));
    this.#next[place] = this.#firstOf[span]!;
    this.#firstOf[span] = place;
  }

  /** Goes on to the next span that has entries. */
  #turnOn(): void {
    const firstOf = this.#firstOf;
    let span = this.#span + 1;
    while (firstOf[span] === 0) span++;
    this.#span = span;
    let place = firstOf[span]!;
    firstOf[span] = 0;
    while (place > 0) {
      const next = this.#next[place]!;
      this.#sort(place);
      place = next;
    }
  }

  /** Where a search finds a cheaper way on than it expected, what was sorted waits again. */
  #turnBack(span: number): void {
    for (let slot = 0; slot < this.#count; slot++) this.#wait(this.#sorted[slot]!, this.#span);
    this.#count = 0;
    this.#span = span;
  }

  #sort(place: number): void {
    if (this.#count === this.#sorted.length) this.#sorted = widened(this.#sorted, new Int32Array(2 * this.#count));
    const sorted = this.#sorted;
    let slot = this.#count++;
    while (slot > 0) {
      const parent = (slot - 1) >> 1;
      if (!this.#isLess(place, sorted[parent]!)) break;
      sorted[slot] = sorted[parent]!;
      slot = parent;
    }
    sorted[slot] = place;
  }

  /** Whether the entry in a place comes before another. */
  #isLess(place: number, other: number): boolean {
    const entries = this.#entries;
    const [at, to] = [place * SIZE, other * SIZE];
    const more = entries[at]! - entries[to]!;
    return Math.abs(more) > EQUAL ? more < 0 : entries[at + 1]! < entries[to + 1]!;
  }
}

function widened<Numbers extends Int32Array | Float64Array>(from: Numbers, to: Numbers): Numbers {
  to.set(from);
  return to;
}
