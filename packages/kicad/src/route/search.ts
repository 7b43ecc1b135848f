// What the path searches share: the copper that a path keeps away from, the exact way from the grid into an end, and
// the costs of the states they reach.

import { type Box, boxesMeet, grow } from "@gavrovesk/protocol/box";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { type CopperShape, shapeDistance } from "../board.js";
import { toPoint } from "../formvalues.js";
import { boxOf } from "../geometry.js";
import { boxHolds, EVERY_LAYER, SpatialIndex } from "../spatial.js";
import { boxOfShape, segmentShape } from "./distance.js";
import type { Grid, Reading, Square } from "./grid.js";
import { cutLine, isInRoom, NECK_STEP, type Neck, type NeckRoom, type Necks, placesOn } from "./neck.js";
import {
  type ClearanceRules,
  clearanceBetween,
  LEAST_REACH,
  largestNeed,
  needFrom,
  type Obstacle,
  type Obstacles,
  ownCopper,
} from "./obstacles.js";
import { back, DIRS, knee, octant, turn } from "./points.js";

/** The direction of a state that none has led to. */
export const NO_DIRECTION = 8;

/** The grid's cells lie up to this part of its pitch, half a cell's diagonal, from the path that runs through them. */
export const SLACK = 0.71;
/** In mm: KiCad's own unit. */
const ROUNDED = 1e-6;

/** A track does not fit, fits with its clearance alone, or with the grid's slack besides. */
const BLOCKED = 0;
const TIGHT = 1;
const ROOMY = 2;

/** An end within this many grid steps can be joined. */
export const NEAR_END = 1.5;
/** So far before a pad, in mm, a track may turn onto the line through its middle, on which no cells may lie. */
const RUN_IN = 0.75;
const SAME = 1e-9;
/** How closely the end of a neck's room is found, in mm. */
const NECK_EDGE = 0.01;

/** The track that is searched. */
export interface Searched {
  net: string;
  width: number;
  /** Nets whose copper is in no way besides the net's own. */
  own?: readonly string[];
  necks?: readonly NeckRoom[];
  rules: ClearanceRules;
}

/** Copper that a pin of another net has yet to get out by. */
export interface WayOut {
  net: string;
  shape: CopperShape;
}

interface Kept {
  shape: CopperShape;
  distance: number;
  /** Holds all places within that distance. */
  box: Box;
}

/** The copper of a layer near a search, with the distance that the track's centre line keeps from each piece. */
export class Surroundings {
  readonly obstacles: Obstacle[];
  readonly #index = new SpatialIndex<Kept>(1);
  readonly #necks: readonly NeckRoom[];

  constructor(
    all: Obstacles,
    private readonly track: Searched,
    box: Box,
    layer: string,
    private readonly grid: number,
  ) {
    const { net, own = [], rules } = track;
    this.#necks = track.necks ?? [];
    const look = Math.max(LEAST_REACH, largestNeed(net, all, rules) + track.width / 2 + (1 + SLACK) * grid);
    this.obstacles = all
      .near(grow(box, look), layer)
      .filter(
        (obstacle) =>
          obstacle.blocks.tracks && !ownCopper(net, obstacle) && !(obstacle.net !== null && own.includes(obstacle.net)),
      );
    for (const obstacle of this.obstacles) {
      const distance = this.keepOff(obstacle);
      const box = grow(obstacle.box, distance);
      this.#index.add({ shape: obstacle.shape, distance, box }, box, [EVERY_LAYER]);
    }
  }

  /** How far a cell keeps from an obstacle. */
  keepOff(obstacle: Obstacle): number {
    const { net, width, rules } = this.track;
    return needFrom(net, obstacle, rules) + width / 2 + SLACK * this.grid;
  }

  /** Notes how a track fits that runs through the cells of a square. */
  fit(cells: Uint8Array, square: Square): void {
    square.each(square.box, (cell) => {
      cells[cell] = ROOMY;
    });
    for (const kept of this.#index.query(square.box, EVERY_LAYER)) {
      const exactly = this.#exactly(kept);
      square.each(kept.box, (cell, at) => {
        if (cells[cell] === BLOCKED) return;
        const off = shapeDistance(kept.shape, at);
        if (off < exactly) cells[cell] = BLOCKED;
        else if (off < kept.distance) cells[cell] = TIGHT;
      });
    }
    for (const neck of this.#necks)
      square.each(neck.box, (cell, at) => {
        if (cells[cell] === BLOCKED && isInRoom(neck, at) && this.#keepsOff(at, at, neck.width)) cells[cell] = TIGHT;
      });
  }

  /** Whether a straight piece of the track keeps its exact clearances, if need be in a neck. */
  isClear(a: Point, b: Point, necks = this.#necks): boolean {
    if (this.#keepsOff(a, b, this.track.width)) return true;
    const near = necks.filter((neck) => isInRoom(neck, a) || isInRoom(neck, b));
    const narrowest = Math.min(...near.map(({ width }) => width));
    if (near.length === 0 || !this.#keepsOff(a, b, narrowest)) return false;
    if (near.some((neck) => isInRoom(neck, a) && isInRoom(neck, b) && this.#keepsOff(a, b, neck.width))) return true;
    if (distance(a, b) < NECK_EDGE) return false;
    const middle: Point = [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2];
    return this.isClear(a, middle, necks) && this.isClear(middle, b, necks);
  }

  /**
   * The shortest necks at the ends of a line, none where it keeps its width; null where it isn't clear with them
   * either. They go on as far as that leaves the pins beside them their ways out.
   */
  necksOf(line: readonly Point[], waysOut: readonly WayOut[] = []): Necks | null {
    if (this.#necks.length === 0) return {};
    if (!this.#isLineClear(line, this.#necks)) return null;
    const from = this.#neckAt(line, this.#necks, waysOut);
    const [, rest] = cutLine(line, from?.length ?? 0);
    const back = rest.toReversed();
    const to = rest.length > 1 ? this.#neckAt(back, [], waysOut) : undefined;
    // In the room round a pad, a line that doesn't end on it may be no narrower.
    if (!this.#isLineClear(cutLine(back, to?.length ?? 0)[1], [])) return null;
    return { ...(from && { from }), ...(to && { to }) };
  }

  /** The neck that a line begins with, as far as its room goes; `others` may make its rest narrower, too. */
  #neckAt(line: readonly Point[], others: readonly NeckRoom[], waysOut: readonly WayOut[]): Neck | undefined {
    const own = this.#necks.find(({ shape }) => shapeDistance(shape, line[0]!) === 0);
    if (!own) return undefined;
    const left = others.filter((each) => each !== own);
    let steps = this.#stepsPast(line, own, waysOut);
    let rest = cutLine(line, steps * NECK_STEP)[1];
    while (!this.#isLineClear(rest, left) && isInRoom(own, rest[0]!)) rest = cutLine(line, ++steps * NECK_STEP)[1];
    return steps > 0 ? { width: own.width, length: round3(steps * NECK_STEP) } : undefined;
  }

  /** How long a neck has to be that leaves ways out open which the track at its full width would close. */
  #stepsPast(line: readonly Point[], own: NeckRoom, waysOut: readonly WayOut[]): number {
    const { net, width, rules } = this.track;
    const near = waysOut.filter(({ shape }) => boxesMeet(own.box, boxOfShape(shape)));
    if (near.length === 0) return 0;
    const { x1, y1, x2, y2 } = own.box;
    const places = placesOn(cutLine(line, Math.hypot(x2 - x1, y2 - y1))[0], NECK_STEP);
    // Before another pad it may have to be narrower than its own.
    const end = places.findIndex(
      (place, i) => !isInRoom(own, place) || !this.#keepsOff(place, places[i + 1] ?? place, own.width),
    );
    const isBetterIn = (place: Point) =>
      near.some((way) => {
        const off = shapeDistance(way.shape, place) - clearanceBetween(net, way.net, rules);
        return off < width / 2 - ROUNDED && off >= own.width / 2 - ROUNDED;
      });
    return (end < 0 ? places : places.slice(0, end)).findLastIndex(isBetterIn) + 1;
  }

  #isLineClear(line: readonly Point[], necks: readonly NeckRoom[]): boolean {
    return line.slice(1).every((to, i) => this.isClear(line[i]!, to, necks));
  }

  #keepsOff(a: Point, b: Point, width: number): boolean {
    const less = (this.track.width - width) / 2;
    return !this.#index.someMeets(
      boxOf([a, b]),
      EVERY_LAYER,
      (kept) => segmentShape(a, b, kept.shape) < this.#exactly(kept) - less,
    );
  }

  /** What a track keeps from an obstacle without the grid's slack. */
  #exactly(kept: Kept): number {
    return kept.distance - SLACK * this.grid - ROUNDED;
  }
}

export interface SearchEnd {
  at: Point;
  shape?: CopperShape | undefined;
  /** The smaller size of its pad. */
  narrow?: number;
}

/** The end of a search: cells on its pad, or within some grid steps of it, can be joined to it exactly. */
export class Goal {
  readonly at: Point;
  readonly #shape: CopperShape | undefined;
  readonly #near: number;
  /** No cell outside it can be joined. */
  readonly box: Box;

  constructor({ at, shape }: SearchEnd, pitch: number) {
    this.at = at;
    this.#shape = shape;
    this.#near = NEAR_END * pitch;
    this.box = grow(boxOf([at], shape && boxOfShape(shape)), shape ? Math.max(this.#near, RUN_IN) : this.#near);
  }

  /** Whether a cell lies beside one of the lines on which tracks run into the end. */
  #isBesideLine([x, y]: Point): boolean {
    const [dx, dy] = [Math.abs(x - this.at[0]), Math.abs(y - this.at[1])];
    const aside = Math.min(dx, dy, Math.abs(dx - dy));
    return aside > SAME && aside <= this.#near;
  }

  /**
   * How a path that reached a cell in a direction ends: with the knee it needs, or with none. Null when the cell is too
   * far off or the way is not clear.
   */
  join(cell: Point, direction: number, around: Surroundings): Point[] | null {
    if (!boxHolds(this.box, cell)) return null;
    const off = distance(cell, this.at);
    if (off > this.#near && !(this.#shape && (this.#isBesideLine(cell) || shapeDistance(this.#shape, cell) === 0)))
      return null;
    if (off <= SAME) return [];
    for (const diagonalFirst of [true, false]) {
      const bend = knee(cell, this.at, diagonalFirst);
      if (runsWell(bend ? [cell, bend, this.at] : [cell, this.at], direction, around)) return bend ? [bend] : [];
      if (!bend) return null;
    }
    return null;
  }
}

function runsWell(points: readonly Point[], direction: number, around: Surroundings): boolean {
  let before = direction;
  for (let i = 1; i < points.length; i++) {
    const next = octant(toPoint(points[i - 1]!), toPoint(points[i]!));
    if (next === null || !maySwing(before, next)) return false;
    before = next;
  }
  return points.slice(1).every((point, i) => around.isClear(points[i]!, point));
}

/** Whether a path may go on in a direction: it turns by 90° at most. */
export const maySwing = (from: number, to: number) => from === NO_DIRECTION || turn(from, to) <= 2;

/** The length of the shortest way at multiples of 45°. */
export function octile(dx: number, dy: number): number {
  const [w, h] = [Math.abs(dx), Math.abs(dy)];
  return Math.max(w, h) + (Math.SQRT2 - 1) * Math.min(w, h);
}

/** The length of a step in a direction, in cells. */
export const stepLength = (direction: number): number => (direction % 2 === 1 ? Math.SQRT2 : 1);

/**
 * The steps that a track may take from cell to cell. Between roomy cells any is clear; where the track only just fits,
 * each is measured, so that it passes wherever its clearances allow.
 */
export class Steps {
  readonly #fit: Reading;
  /**
   * For each cell, eight bits on the directions that were looked into, and above them eight on those that are clear.
   */
  readonly #known: Uint16Array;

  constructor(
    private readonly grid: Grid,
    private readonly around: Surroundings,
    within?: (point: Point) => boolean,
  ) {
    this.#fit = grid.reading((cells, square) => {
      around.fit(cells, square);
      if (within)
        square.each(square.box, (cell, at) => {
          if (!within(at)) cells[cell] = BLOCKED;
        });
    });
    this.#known = new Uint16Array(grid.size);
  }

  isFree(i: number, j: number): boolean {
    return this.#fit.at(i, j) !== BLOCKED;
  }

  /** The same for a cell of the grid, by its number. */
  isFreeAt(cell: number): boolean {
    return this.#fit.of(cell) !== BLOCKED;
  }

  /** From a cell of the grid, by its number. */
  may(cell: number, direction: number): boolean {
    const known = this.#known[cell]!;
    return known & (1 << direction) ? (known & (CLEAR << direction)) !== 0 : this.#look(cell, direction);
  }

  #look(cell: number, direction: number): boolean {
    const [i, j] = this.grid.cell(cell);
    const [dx, dy] = DIRS[direction]!;
    const [here, there] = [this.#fit.of(cell), this.#fit.at(i + dx, j + dy)];
    const isClear =
      there !== BLOCKED &&
      ((here === ROOMY && there === ROOMY) ||
        (direction < 4 ? this.#isClear(i, j, direction) : this.#isClear(i + dx, j + dy, direction - 4)));
    this.#note(i, j, direction, isClear);
    // The way back is as clear, unless it leads into what is blocked.
    if (here !== BLOCKED && there !== BLOCKED) this.#note(i + dx, j + dy, back(direction), isClear);
    return isClear;
  }

  #note(i: number, j: number, direction: number, isClear: boolean): void {
    this.#known[this.grid.number(i, j)]! |= (isClear ? CLEAR | 1 : 1) << direction;
  }

  #isClear(i: number, j: number, direction: number): boolean {
    const [dx, dy] = DIRS[direction]!;
    return this.around.isClear(this.grid.point(i, j), this.grid.point(i + dx, j + dy));
  }
}

/** Where the bits begin that tell which steps are clear. */
const CLEAR = 1 << 8;

const PAGE = 512;
/** The cost of a settled state: no way to it is cheaper. */
const SETTLED = -1;

/**
 * The least cost of each state and the state it was reached from. Kept in pages, since a search sees few of all.
 * Numbers of states may pass 32 bits, where a remainder costs far more than a division.
 */
export class States {
  /** Each page holds its states' costs, then where they were reached from. */
  readonly #pages: (Float64Array | undefined)[];

  constructor(count: number) {
    this.#pages = new Array(Math.ceil(count / PAGE));
  }

  /** Infinity for a state not reached. */
  cost(state: number): number {
    const number = Math.floor(state / PAGE);
    const page = this.#pages[number];
    return page === undefined ? Number.POSITIVE_INFINITY : page[state - number * PAGE]!;
  }

  set(state: number, cost: number, from: number): void {
    const number = Math.floor(state / PAGE);
    let page = this.#pages[number];
    if (page === undefined) {
      page = new Float64Array(2 * PAGE).fill(Number.POSITIVE_INFINITY);
      this.#pages[number] = page;
    }
    const at = state - number * PAGE;
    page[at] = cost;
    page[at + PAGE] = from;
  }

  /**
   * Settles a state that was reached, and answers its cost, or less than 0 where it was settled: a
   * search goes on from each once.
   */
  settle(state: number): number {
    const number = Math.floor(state / PAGE);
    const page = this.#pages[number]!;
    const at = state - number * PAGE;
    const cost = page[at]!;
    page[at] = SETTLED;
    return cost;
  }

  /** Where a state was reached from: a first one from itself. */
  from(state: number): number {
    const number = Math.floor(state / PAGE);
    return this.#pages[number]![state - number * PAGE + PAGE]!;
  }

  /** The states on the way to one, itself last. */
  way(state: number): number[] {
    const way = [state];
    for (;;) {
      const from = this.from(state);
      if (from === state) return way.reverse();
      way.push(from);
      state = from;
    }
  }
}
