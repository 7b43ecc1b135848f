// The square grid over a board, and how much of each cell polygons cover. In board millimetres, y downwards.

import type { Box } from "@gavrovesk/protocol/box";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { eachLine, type Polygon } from "@gavrovesk/protocol/scanlines";
import type { ThermalGrid } from "@gavrovesk/protocol/thermal";

export type { Polygon };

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
  linesIn(polygons, grid, window, strips, (line, spans, count) =>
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
  linesIn(polygons, grid, wholeGrid(grid), STRIPS, visit, isTurned);
  return { joined, covered: covered.map((share) => Math.min(share, 1)) };
}

/** What `eachLine` tells of the scan lines in a window's rows of cells, in cells from its left side. */
const linesIn = (
  polygons: readonly Polygon[],
  { x0, y0, cell }: ThermalGrid,
  { ix0, iy0, nx, ny }: GridWindow,
  strips: number,
  visit: (line: number, spans: Float64Array, count: number) => void,
  isTurned = false,
): void => {
  const [left, top] = [x0 + ix0 * cell, y0 + iy0 * cell];
  eachLine(polygons, { left, top, unit: cell, width: nx, lines: ny * strips, pitch: cell / strips }, visit, isTurned);
};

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
