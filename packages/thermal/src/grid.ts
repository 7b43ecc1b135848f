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
  let line = 0;
  for (const spans of spansOf(polygons, grid, window, strips)) {
    const row = Math.floor(line++ / strips) * nx;
    for (let i = 0; i < spans.length; i += 2) {
      const [start, end] = [spans[i]!, spans[i + 1]!];
      for (let ix = Math.floor(start); ix < end; ix++)
        covered[row + ix]! += (Math.min(end, ix + 1) - Math.max(start, ix)) / strips;
    }
  }
  return covered.map((share) => Math.min(share, 1));
}

/**
 * From each cell's middle to that of the next along x, the mean of what the row's strips conduct side by side.
 * `conducts` answers for a strip by the share of its length that the polygons cover.
 */
export function conductedAlong(
  polygons: readonly Polygon[],
  grid: ThermalGrid,
  conducts: (share: number) => number,
): Float64Array {
  const { nx, ny } = grid;
  const joined = new Float64Array(nx * ny);
  const [bare, covered] = [new Float64Array(nx), new Float64Array(nx)];
  let line = 0;
  for (const spans of spansOf(polygons, grid, wholeGrid(grid), STRIPS)) {
    const row = Math.floor(line++ / STRIPS) * nx;
    covered.set(bare);
    for (let i = 0; i < spans.length; i += 2) {
      const [start, end] = [spans[i]!, spans[i + 1]!];
      for (let ix = Math.max(0, Math.floor(start - 0.5)); ix + 0.5 < end; ix++)
        covered[ix]! += Math.min(end, ix + 1.5) - Math.max(start, ix + 0.5);
    }
    for (let ix = 0; ix < nx - 1; ix++) joined[row + ix]! += conducts(Math.min(covered[ix]!, 1)) / STRIPS;
  }
  return joined;
}

/**
 * What the polygons cover together of each of the window's scan lines: a start, its end, the next start and so on, in
 * cells from the window's left side.
 */
function* spansOf(
  polygons: readonly Polygon[],
  { x0, y0, cell }: ThermalGrid,
  { ix0, iy0, nx, ny }: GridWindow,
  strips: number,
): Generator<number[]> {
  const left = x0 + ix0 * cell;
  const top = y0 + iy0 * cell;
  const bottom = top + ny * cell;
  const pitch = cell / strips;
  const lines = ny * strips;
  const lineFrom = (y: number) => Math.min(lines, Math.max(0, Math.ceil((y - top) / pitch - 0.5)));

  // The spans inside each polygon.
  const lists = () => Array.from({ length: lines }, (): number[] => []);
  const [starts, ends, crossings] = [lists(), lists(), lists()];
  for (const polygon of polygons) {
    let [first, last] = [lines, 0];
    for (const ring of polygon) {
      for (let i = 0; i < ring.length; i++) {
        const p = ring[i]!;
        const q = ring[(i + 1) % ring.length]!;
        // Of a large pour most edges lie above or below a small window.
        if ((p[1] < top && q[1] < top) || (p[1] > bottom && q[1] > bottom)) continue;
        const [a, b] = p[1] < q[1] ? [p, q] : [q, p];
        const [from, to] = [lineFrom(a[1]), lineFrom(b[1])];
        const slope = (b[0] - a[0]) / (b[1] - a[1]);
        for (let k = from; k < to; k++)
          crossings[k]!.push((a[0] + (top + (k + 0.5) * pitch - a[1]) * slope - left) / cell);
        first = Math.min(first, from);
        last = Math.max(last, to);
      }
    }
    for (let k = first; k < last; k++) {
      const xs = crossings[k]!.sort((a, b) => a - b);
      for (let i = 0; i + 1 < xs.length; i += 2) {
        const [start, end] = [Math.max(0, xs[i]!), Math.min(nx, xs[i + 1]!)];
        if (end <= start) continue;
        starts[k]!.push(start);
        ends[k]!.push(end);
      }
      xs.length = 0;
    }
  }

  for (const [k, list] of starts.entries()) {
    const [from, to] = [Float64Array.from(list).sort(), Float64Array.from(ends[k]!).sort()];
    const spans: number[] = [];
    // With both sorted by themselves, the union has a gap exactly where an end comes before the next start.
    for (let i = 0; i < from.length; i++) {
      const start = from[i]!;
      while (i + 1 < from.length && from[i + 1]! <= to[i]!) i++;
      spans.push(start, to[i]!);
    }
    yield spans;
  }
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
