// The square grid over a board, and how much of each cell polygons cover. In board millimetres, y downwards.

import type { Box } from "@gavrovesk/protocol/box";
import { distance, type Point } from "@gavrovesk/protocol/point";
import type { ThermalGrid } from "@gavrovesk/protocol/thermal";

/** Rings that fill by the even-odd rule, so an inner one is a hole. A ring does not repeat its first point. */
export type Polygon = readonly (readonly Readonly<Point>[])[];

/** Some of a grid's cells: the first column and row, and how many of each. */
export interface GridWindow {
  ix0: number;
  iy0: number;
  nx: number;
  ny: number;
}

/** Cells times layers. */
export const MAX_UNKNOWNS = 4e5;
const MIN_CELL = 0.25;

/**
 * The finest grid, in steps of 0.01 mm, that the budget allows for the outline's box; a given cell is taken as it is.
 */
export function gridOver(
  outline: readonly Polygon[],
  layers: number,
  cell?: number,
  budget = MAX_UNKNOWNS,
): ThermalGrid {
  const { x1, y1, x2, y2 } = boxOfPolygons(outline);
  const [width, height] = [x2 - x1, y2 - y1];
  if (!(width > 0 && height > 0)) throw new Error("The outline has no area");
  const count = (length: number, size: number) => Math.max(1, Math.ceil(length / size - 1e-9));
  const gridOf = (size: number) => ({ x0: x1, y0: y1, cell: size, nx: count(width, size), ny: count(height, size) });
  if (cell !== undefined) {
    if (!(cell > 0)) throw new Error("The cell size must be positive");
    return gridOf(cell);
  }
  const least = Math.max(MIN_CELL, Math.sqrt((width * height * layers) / budget));
  for (let hundredths = Math.ceil(least * 100); ; hundredths++) {
    const grid = gridOf(hundredths / 100);
    if (!(grid.nx * grid.ny > Math.max(1, budget / layers))) return grid;
  }
}

export const wholeGrid = ({ nx, ny }: ThermalGrid): GridWindow => ({ ix0: 0, iy0: 0, nx, ny });

/** The cells that a box touches; null when it misses the grid. */
export function windowOf({ x0, y0, cell, nx, ny }: ThermalGrid, box: Box): GridWindow | null {
  const ix0 = Math.max(0, Math.floor((box.x1 - x0) / cell));
  const iy0 = Math.max(0, Math.floor((box.y1 - y0) / cell));
  const ix1 = Math.min(nx - 1, Math.floor((box.x2 - x0) / cell));
  const iy1 = Math.min(ny - 1, Math.floor((box.y2 - y0) / cell));
  return ix1 >= ix0 && iy1 >= iy0 ? { ix0, iy0, nx: ix1 - ix0 + 1, ny: iy1 - iy0 + 1 } : null;
}

/** The index of the cell that holds a point; null outside the grid. */
export function cellAt({ x0, y0, cell, nx, ny }: ThermalGrid, [x, y]: Readonly<Point>): number | null {
  const ix = Math.floor((x - x0) / cell);
  const iy = Math.floor((y - y0) / cell);
  return ix >= 0 && ix < nx && iy >= 0 && iy < ny ? iy * nx + ix : null;
}

/** Scan lines in each row of cells. */
const STRIPS = 16;

/**
 * The share of each of the window's cells that the polygons cover together, row by row. It is exact along x, and
 * sampled on `strips` scan lines in each row of cells.
 */
export function coverage(
  polygons: readonly Polygon[],
  grid: ThermalGrid,
  window = wholeGrid(grid),
  strips = STRIPS,
): Float64Array {
  const { nx, ny } = window;
  const covered = new Float64Array(nx * ny);
  eachLine(polygons, grid, window, strips, (line, spans, count) =>
    cover(covered, Math.floor(line / strips) * nx, spans, count, strips),
  );
  return covered.map((share) => Math.min(share, 1));
}

function cover(covered: Float64Array, row: number, spans: Float64Array, count: number, strips: number): void {
  for (let i = 0; i < count; i += 2) {
    const [start, end] = [spans[i]!, spans[i + 1]!];
    for (let ix = Math.floor(start); ix < end; ix++)
      covered[row + ix]! += (Math.min(end, ix + 1) - Math.max(start, ix)) / strips;
  }
}

/**
 * From each cell's middle to that of the next along x, the mean of what the row's strips conduct side by side; and each
 * cell's coverage, which the same pass tells. `conducts` answers for a strip by the share of its length that the
 * polygons cover. With `isTurned`, the grid's x is the polygons' y.
 */
export function conductedAlong(
  polygons: readonly Polygon[],
  grid: ThermalGrid,
  conducts: (share: number) => number,
  isTurned = false,
): { joined: Float64Array; covered: Float64Array } {
  const { nx, ny } = grid;
  const [joined, covered] = [new Float64Array(nx * ny), new Float64Array(nx * ny)];
  const between = new Float64Array(nx);
  const bare = conducts(0) / STRIPS;
  const visit = (line: number, spans: Float64Array, count: number) => {
    const row = Math.floor(line / STRIPS) * nx;
    cover(covered, row, spans, count, STRIPS);
    for (let i = 0; i < count; i += 2) {
      const [start, end] = [spans[i]!, spans[i + 1]!];
      for (let ix = Math.max(0, Math.floor(start - 0.5)); ix + 0.5 < end; ix++)
        between[ix]! += Math.min(end, ix + 1.5) - Math.max(start, ix + 0.5);
    }
    for (let ix = 0; ix < nx - 1; ix++)
      joined[row + ix]! += between[ix] === 0 ? bare : conducts(Math.min(between[ix]!, 1)) / STRIPS;
    between.fill(0);
  };
  eachLine(polygons, grid, wholeGrid(grid), STRIPS, visit, isTurned);
  return { joined, covered: covered.map((share) => Math.min(share, 1)) };
}

/**
 * Tells for each of the window's scan lines what the polygons cover of it together: a start, its end, the next start and
 * so on, in cells from the window's left side. `spans` has `count` of these, and is used again for the next line.
 */
function eachLine(
  polygons: readonly Polygon[],
  { x0, y0, cell }: ThermalGrid,
  { ix0, iy0, nx, ny }: GridWindow,
  strips: number,
  visit: (line: number, spans: Float64Array, count: number) => void,
  isTurned = false,
): void {
  const [x, y] = isTurned ? ([1, 0] as const) : ([0, 1] as const);
  const left = x0 + ix0 * cell;
  const top = y0 + iy0 * cell;
  const bottom = top + ny * cell;
  const pitch = cell / strips;
  const lines = ny * strips;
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
          crossings.add(k, (a[x] + (top + (k + 0.5) * pitch - a[y]) * slope - left) / cell);
        first = Math.min(first, from);
        last = Math.max(last, to);
      }
    }
    for (let k = first; k < last; k++) {
      const count = crossings.sort(k);
      const xs = crossings.sorted;
      for (let i = 0; i + 1 < count; i += 2) {
        const [start, end] = [Math.max(0, xs[i]!), Math.min(nx, xs[i + 1]!)];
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

export function perimeter(polygons: readonly Polygon[]): number {
  let length = 0;
  for (const ring of polygons.flat())
    for (const [i, point] of ring.entries()) length += distance(point, ring.at(i - 1)!);
  return length;
}

/** Without points its low corner is infinite, and its high one minus infinite. */
export function boxOfPolygons(polygons: readonly Polygon[]): Box {
  const box = { x1: Infinity, y1: Infinity, x2: -Infinity, y2: -Infinity };
  for (const [x, y] of polygons.flat(2)) {
    box.x1 = Math.min(box.x1, x);
    box.y1 = Math.min(box.y1, y);
    box.x2 = Math.max(box.x2, x);
    box.y2 = Math.max(box.y2, y);
  }
  return box;
}
