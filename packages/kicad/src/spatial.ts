// Finds the items near a place on the board: a grid of square cells for each layer, whose cells list the items that
// reach into them. Items are only ever added.

import { type Box, boxesMeet } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import { insidePolygon } from "./board.js";
import { isEmptyBox } from "./geometry.js";
import { once } from "./util.js";

/** Stands for every layer when an item is added. */
export const EVERY_LAYER = "*";

/** An item that reaches into more cells than this is listed once instead, and looked at in every search. */
const WIDE = 2000;

interface Grid {
  cells: Map<number, number[]>;
  wide: number[];
}

/** Both numbers in one small integer. Cells some 30 m apart share a list, which the boxes then tell apart. */
const cellKey = (i: number, j: number) => ((i & 0x7fff) << 15) | (j & 0x7fff);

export const boxHolds = (box: Box, [x, y]: Point) => x >= box.x1 && x <= box.x2 && y >= box.y1 && y <= box.y2;

export class SpatialIndex<T> {
  readonly #items: T[] = [];
  readonly #boxes: Box[] = [];
  readonly #grids = new Map<string, Grid>();

  /** `cell` is the size of a cell in mm. */
  constructor(readonly cell = 2) {}

  get size(): number {
    return this.#items.length;
  }

  /** Adds an item on its layers, or on `EVERY_LAYER`. One with an empty box is counted and never found. */
  add(item: T, box: Box, layers: Iterable<string>): void {
    const id = this.#items.length;
    this.#items.push(item);
    this.#boxes.push(box);
    if (isEmptyBox(box)) return;
    for (const layer of layers) {
      let grid = this.#grids.get(layer);
      if (grid === undefined) {
        grid = { cells: new Map(), wide: [] };
        this.#grids.set(layer, grid);
      }
      const { i1, i2, j1, j2 } = this.#cells(box);
      if (!((i2 - i1 + 1) * (j2 - j1 + 1) <= WIDE)) {
        grid.wide.push(id);
        continue;
      }
      for (let i = i1; i <= i2; i++) {
        for (let j = j1; j <= j2; j++) {
          const key = cellKey(i, j);
          const ids = grid.cells.get(key);
          if (ids) ids.push(id);
          else grid.cells.set(key, [id]);
        }
      }
    }
  }

  /** The items whose boxes meet a box on a layer, or on any layer for null, each once and in the order added. */
  query(box: Box, layer: string | null): T[] {
    if (isEmptyBox(box)) return [];
    const found: number[] = [];
    let isInOrder = true;
    this.#someList(box, layer, (ids) => {
      for (const id of ids) {
        if (!boxesMeet(this.#boxes[id]!, box)) continue;
        if (found.length > 0 && found[found.length - 1]! >= id) isInOrder = false;
        found.push(id);
      }
      return false;
    });
    // Most boxes lie in one cell, whose items come as they were added.
    if (isInOrder) return found.map((id) => this.#items[id]!);
    found.sort((a, b) => a - b);
    return found.filter((id, k) => id !== found[k - 1]).map((id) => this.#items[id]!);
  }

  /** The items whose boxes meet the square round a point that reaches `distance` to each side. */
  near([x, y]: Point, distance: number, layer: string | null): T[] {
    return this.query({ x1: x - distance, y1: y - distance, x2: x + distance, y2: y + distance }, layer);
  }

  /** Whether some item whose box holds the point passes the test. What searches ask of every cell of their way. */
  some(point: Point, layer: string | null, test: (item: T) => boolean): boolean {
    const key = cellKey(Math.floor(point[0] / this.cell), Math.floor(point[1] / this.cell));
    if (layer !== null)
      return (
        (layer !== EVERY_LAYER && this.#someIn(this.#grids.get(layer), key, point, test)) ||
        this.#someIn(this.#grids.get(EVERY_LAYER), key, point, test)
      );
    for (const grid of this.#grids.values()) if (this.#someIn(grid, key, point, test)) return true;
    return false;
  }

  /** Whether some item whose box meets a box passes the test, which may be asked of one more than once. */
  someMeets(box: Box, layer: string | null, test: (item: T) => boolean): boolean {
    const passes = (id: number) => boxesMeet(this.#boxes[id]!, box) && test(this.#items[id]!);
    return this.#someList(box, layer, (ids) => ids.some(passes));
  }

  /** The lists in which the items lie that may meet a box, until one passes the test. */
  #someList(box: Box, layer: string | null, test: (ids: readonly number[]) => boolean): boolean {
    const { i1, i2, j1, j2 } = this.#cells(box);
    for (const { cells, wide } of this.#searched(layer)) {
      if (test(wide)) return true;
      if (!((i2 - i1 + 1) * (j2 - j1 + 1) <= cells.size)) {
        for (const ids of cells.values()) if (test(ids)) return true;
        continue;
      }
      for (let i = i1; i <= i2; i++)
        for (let j = j1; j <= j2; j++) {
          const ids = cells.get(cellKey(i, j));
          if (ids && test(ids)) return true;
        }
    }
    return false;
  }

  #someIn(grid: Grid | undefined, key: number, point: Point, test: (item: T) => boolean): boolean {
    if (grid === undefined) return false;
    for (const ids of [grid.cells.get(key), grid.wide]) {
      if (ids) for (const id of ids) if (boxHolds(this.#boxes[id]!, point) && test(this.#items[id]!)) return true;
    }
    return false;
  }

  #cells({ x1, y1, x2, y2 }: Box) {
    const at = (v: number) => Math.floor(v / this.cell);
    return { i1: at(x1), i2: at(x2), j1: at(y1), j2: at(y2) };
  }

  #searched(layer: string | null): Iterable<Grid> {
    if (layer === null) return this.#grids.values();
    const every = this.#grids.get(EVERY_LAYER);
    const own = layer === EVERY_LAYER ? undefined : this.#grids.get(layer);
    return [own, every].filter((grid) => grid !== undefined);
  }
}

/** Polygons with fewer corners are quicker to walk than to look up. */
const LARGE = 100;
/** How high a band is, in mm. */
const BAND = 0.5;

/** The edges of a polygon that reach into each band of y, by the number of their second corner. */
const bandsOf = once((polygon: readonly Point[]) => {
  const bands = new Map<number, number[]>();
  let before = polygon[polygon.length - 1]!;
  for (const [i, point] of polygon.entries()) {
    const last = Math.floor(Math.max(before[1], point[1]) / BAND);
    for (let band = Math.floor(Math.min(before[1], point[1]) / BAND); band <= last; band++) {
      const edges = bands.get(band);
      if (edges) edges.push(i);
      else bands.set(band, [i]);
    }
    before = point;
  }
  return bands;
});

/** Whether some edge of a polygon that may reach into a box passes the test. */
export function someEdge(polygon: readonly Point[], box: Box, test: (a: Point, b: Point) => boolean): boolean {
  const passes = (i: number) => {
    const a = polygon[i]!;
    const b = polygon[i === 0 ? polygon.length - 1 : i - 1]!;
    if ((a[0] < box.x1 && b[0] < box.x1) || (a[0] > box.x2 && b[0] > box.x2)) return false;
    return !((a[1] < box.y1 && b[1] < box.y1) || (a[1] > box.y2 && b[1] > box.y2)) && test(a, b);
  };
  if (polygon.length < LARGE) return polygon.some((_, i) => passes(i));
  const bands = bandsOf(polygon);
  for (let band = Math.floor(box.y1 / BAND); band <= Math.floor(box.y2 / BAND); band++)
    if (bands.get(band)?.some(passes)) return true;
  return false;
}

/**
 * How far from a point, along a unit direction, the edge from a to b is met; infinity when it is not within the reach.
 */
export function rayToEdge([x, y]: Point, [ux, uy]: Point, reach: number, a: Point, b: Point): number {
  const [ex, ey, dx, dy] = [b[0] - a[0], b[1] - a[1], a[0] - x, a[1] - y];
  const cross = ux * ey - uy * ex;
  if (Math.abs(cross) < 1e-12) return Infinity;
  const [along, onEdge] = [(dx * ey - dy * ex) / cross, (dx * uy - dy * ux) / cross];
  return along >= 0 && along <= reach && onEdge >= 0 && onEdge <= 1 ? along : Infinity;
}

/** What `pointInPolygon` answers, for many points in one large polygon such as a zone's fill. */
export function fillHolds(polygon: readonly Point[], point: Point): boolean {
  if (polygon.length < LARGE) return insidePolygon(point, polygon);
  const [x, y] = point;
  let inside = false;
  for (const i of bandsOf(polygon).get(Math.floor(y / BAND)) ?? []) {
    const [x1, y1] = polygon[i]!;
    const [x2, y2] = polygon[i === 0 ? polygon.length - 1 : i - 1]!;
    if (y1 > y !== y2 > y && x < ((x2 - x1) * (y - y1)) / (y2 - y1) + x1) inside = !inside;
  }
  return inside;
}
