// What polygons cover together, told line by line: exact along each line, and sampled across them.

import type { Point } from "./point.js";

/** Rings that fill by the even-odd rule, so an inner one is a hole. A ring does not repeat its first point. */
export type Polygon = readonly (readonly Readonly<Point>[])[];

/** Scan lines, of which the first runs half a `pitch` below `top`. */
export interface ScanLines {
  left: number;
  top: number;
  pitch: number;
  lines: number;
  /** How long they are, in `unit`. */
  width: number;
  unit: number;
}

/**
 * Tells for each scan line what the polygons cover of it together: a start, its end, the next start and so on, in
 * `unit` from the left. `spans` has `count` of these, and is used again for the next line. With `isTurned`, the lines
 * run along the polygons' y.
 */
export function eachLine(
  polygons: readonly Polygon[],
  { left, top, pitch, lines, width, unit }: ScanLines,
  visit: (line: number, spans: Float64Array, count: number) => void,
  isTurned = false,
): void {
  const [x, y] = isTurned ? ([1, 0] as const) : ([0, 1] as const);
  const bottom = top + lines * pitch;
  const lineFrom = (y: number) => Math.min(lines, Math.max(0, Math.ceil((y - top) / pitch - 0.5)));

  // The spans inside each polygon.
  const [starts, ends, crossings] = [new LineLists(lines), new LineLists(lines), new LineLists(lines)];
  for (const polygon of polygons) {
    let [first, last] = [lines, 0];
    for (const ring of polygon) {
      for (let i = 0; i < ring.length; i++) {
        const p = ring[i]!;
        const q = ring[(i + 1) % ring.length]!;
        // Of a large pour most edges lie above or below a small window.
        if ((p[y] < top && q[y] < top) || (p[y] > bottom && q[y] > bottom)) continue;
        const [a, b] = p[y] < q[y] ? [p, q] : [q, p];
        const [from, to] = [lineFrom(a[y]), lineFrom(b[y])];
        const slope = (b[x] - a[x]) / (b[y] - a[y]);
        for (let k = from; k < to; k++)
          crossings.add(k, (a[x] + (top + (k + 0.5) * pitch - a[y]) * slope - left) / unit);
        first = Math.min(first, from);
        last = Math.max(last, to);
      }
    }
    for (let k = first; k < last; k++) {
      const count = crossings.sort(k);
      const xs = crossings.sorted;
      for (let i = 0; i + 1 < count; i += 2) {
        const [start, end] = [Math.max(0, xs[i]!), Math.min(width, xs[i + 1]!)];
        if (end <= start) continue;
        starts.add(k, start);
        ends.add(k, end);
      }
    }
    crossings.clear(first, last);
  }

  let spans = new Float64Array(32);
  for (let k = 0; k < lines; k++) {
    const count = starts.sort(k);
    ends.sort(k);
    const [from, to] = [starts.sorted, ends.sorted];
    if (spans.length < 2 * count) spans = new Float64Array(4 * count);
    let found = 0;
    // With both sorted by themselves, the union has a gap exactly where an end comes before the next start.
    for (let i = 0; i < count; i++) {
      const start = from[i]!;
      while (i + 1 < count && from[i + 1]! <= to[i]!) i++;
      spans[found++] = start;
      spans[found++] = to[i]!;
    }
    visit(k, spans, found);
  }
}

/** Lists of numbers, one for each scan line, in arrays that they share: a board's copper fills millions of them. */
class LineLists {
  /** One line's numbers, once `sort` was asked for them. */
  sorted = new Float64Array(32);
  /** Of each line, the place after that of its newest number; and the same of each number, for the one before it. */
  readonly #newest: Int32Array;
  #before = new Int32Array(64);
  #values = new Float64Array(64);
  #size = 0;

  constructor(lines: number) {
    this.#newest = new Int32Array(lines);
  }

  add(line: number, value: number): void {
    if (this.#size === this.#values.length) {
      this.#before = grown(this.#before, new Int32Array(2 * this.#size));
      this.#values = grown(this.#values, new Float64Array(2 * this.#size));
    }
    this.#before[this.#size] = this.#newest[line]!;
    this.#values[this.#size] = value;
    this.#newest[line] = ++this.#size;
  }

  /** Puts a line's numbers in order, and answers how many they are. */
  sort(line: number): number {
    let count = 0;
    for (let at = this.#newest[line]!; at > 0; at = this.#before[at - 1]!) {
      if (count === this.sorted.length) this.sorted = grown(this.sorted, new Float64Array(2 * count));
      this.sorted[count++] = this.#values[at - 1]!;
    }
    if (count > FEW) this.sorted.subarray(0, count).sort();
    else inOrder(this.sorted, count);
    return count;
  }

  /** Takes all numbers away, which are on these lines. */
  clear(first: number, end: number): void {
    if (first < end) this.#newest.fill(0, first, end);
    this.#size = 0;
  }
}

/** Up to so many numbers are put in order faster one by one. */
const FEW = 24;

function inOrder(numbers: Float64Array, count: number): void {
  for (let i = 1; i < count; i++) {
    const one = numbers[i]!;
    let at = i;
    for (; at > 0 && numbers[at - 1]! > one; at--) numbers[at] = numbers[at - 1]!;
    numbers[at] = one;
  }
}

function grown<List extends Int32Array | Float64Array>(old: List, larger: List): List {
  larger.set(old);
  return larger;
}
