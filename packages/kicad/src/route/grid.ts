// The cells of the path searches, and what is known of each. A search asks for most cells of a place, so all that lie
// in a small square are made out at once, from what is there: to look up each by itself takes several times as long.

import type { Box } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import { DIRS } from "./points.js";

/** How many cells a square is wide and high. */
const SQUARE = 16;
/** Cells so near to the edge of a box lie in it, as a part of the pitch. */
const SAME = 1e-6;

/** A cell of a square that has not been read yet: no value is as large. */
const UNREAD = 255;

/** Some cells that are read together. */
export interface Square {
  box: Box;
  /** Goes over those in a box. The point is good only until the next. */
  each(within: Box, visit: (cell: number, at: Point) => void): void;
}

/** The cells of a search, counted from its start: cell (0, 0) is exactly there. */
export class Grid {
  readonly #columns: number;
  readonly #rows: number;

  /** `from` and `to` are the first and the last cell in both directions. */
  constructor(
    private readonly start: Point,
    readonly pitch: number,
    private readonly from: readonly [i: number, j: number],
    to: readonly [i: number, j: number],
  ) {
    this.#columns = to[0] - from[0] + 1;
    this.#rows = to[1] - from[1] + 1;
  }

  get size(): number {
    return this.#columns * this.#rows;
  }

  point(i: number, j: number): Point {
    return [this.start[0] + i * this.pitch, this.start[1] + j * this.pitch];
  }

  /** The cell that lies nearest to a point. */
  nearest([x, y]: Point): [i: number, j: number] {
    return [Math.round((x - this.start[0]) / this.pitch), Math.round((y - this.start[1]) / this.pitch)];
  }

  holds(i: number, j: number): boolean {
    const [i0, j0] = this.from;
    return i >= i0 && j >= j0 && i < i0 + this.#columns && j < j0 + this.#rows;
  }

  /** Cells are numbered row by row. */
  number(i: number, j: number): number {
    return (j - this.from[1]) * this.#columns + (i - this.from[0]);
  }

  /** What a step in each direction adds to a cell's number. */
  strides(): number[] {
    return DIRS.map(([i, j]) => j * this.#columns + i);
  }

  cell(number: number): [i: number, j: number] {
    const j = this.row(number);
    return [this.column(number, j), j];
  }

  /** The two parts of a cell by themselves: for each of many thousands a list would take long. */
  row(number: number): number {
    return Math.floor(number / this.#columns) + this.from[1];
  }

  column(number: number, row: number): number {
    return number - this.number(0, row);
  }

  /** `read` sets the values of a square's cells, by their numbers; all are 0 before. */
  reading(read: (values: Uint8Array, square: Square) => void): Reading {
    const values = new Uint8Array(this.size).fill(UNREAD);
    const readSquare = (cell: number) => {
      const column = cell % this.#columns;
      const row = (cell - column) / this.#columns;
      const square = this.#square(column - (column % SQUARE), row - (row % SQUARE));
      square.each(square.box, (cell) => {
        values[cell] = 0;
      });
      read(values, square);
    };
    return new Reading(this, values, readSquare);
  }

  /** A test of cells, which none outside the grid passes. Each is tested by itself, when it is asked for. */
  test(passes: (point: Point) => boolean): (i: number, j: number) => boolean {
    const answers = new Uint8Array(this.size);
    return (i, j) => {
      if (!this.holds(i, j)) return false;
      const cell = this.number(i, j);
      if (answers[cell] === 0) answers[cell] = passes(this.point(i, j)) ? 2 : 1;
      return answers[cell] === 2;
    };
  }

  #square(column: number, row: number): Square {
    const { pitch, from } = this;
    const [x0, y0] = this.point(from[0], from[1]);
    const [lastColumn, lastRow] = [
      Math.min(column + SQUARE, this.#columns) - 1,
      Math.min(row + SQUARE, this.#rows) - 1,
    ];
    const at: Point = [0, 0];
    return {
      box: {
        x1: x0 + column * pitch,
        y1: y0 + row * pitch,
        x2: x0 + lastColumn * pitch,
        y2: y0 + lastRow * pitch,
      },
      each: ({ x1, y1, x2, y2 }, visit) => {
        const first = Math.max(column, Math.ceil((x1 - x0) / pitch - SAME));
        const last = Math.min(lastColumn, Math.floor((x2 - x0) / pitch + SAME));
        const lowest = Math.min(lastRow, Math.floor((y2 - y0) / pitch + SAME));
        for (let j = Math.max(row, Math.ceil((y1 - y0) / pitch - SAME)); j <= lowest; j++) {
          // As `point` has it, to the last bit.
          at[1] = this.start[1] + (j + from[1]) * pitch;
          for (let i = first; i <= last; i++) {
            at[0] = this.start[0] + (i + from[0]) * pitch;
            visit(j * this.#columns + i, at);
          }
        }
      },
    };
  }
}

/** A small number for each cell. */
export class Reading {
  constructor(
    private readonly grid: Grid,
    private readonly values: Uint8Array,
    private readonly readSquare: (cell: number) => void,
  ) {}

  /** That of a cell, by its number. */
  of(cell: number): number {
    if (this.values[cell] === UNREAD) this.readSquare(cell);
    return this.values[cell]!;
  }

  /** 0 outside the grid. */
  at(i: number, j: number): number {
    return this.grid.holds(i, j) ? this.of(this.grid.number(i, j)) : 0;
  }
}
