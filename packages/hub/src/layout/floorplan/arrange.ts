// Searches the board's 1 mm grid for the cheapest box of one section, or the cheapest row or column of a
// sheet's copies. The answer is that of trying every position in order, the first of equal ones winning. It
// is quick because a line is tested only against the obstacles that reach into it, and the dear tests are
// left to a box that could still win.

import { boxOf } from "@gavrovesk/kicad/geometry";
import { type Box, centreOf } from "@gavrovesk/protocol/box";
import { sum } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { type Fence, wayRound } from "./barred.js";
import {
  type Edge,
  type EdgeSide,
  FLANKS,
  fits,
  insetsOf,
  nearestSide,
  OUTWARDS,
  overlaps,
  rectGap,
  sizeOf,
} from "./boxes.js";
import type { Feed, Sides } from "./sections.js";

export interface Floor {
  /** The outline's box less the edge distance. */
  usable: Box;
  chords: readonly Edge[];
  edge: number;
  /** The least between two regions, in mm. */
  gap: number;
}

/** Another section that has its place, as the one being placed sees it. */
export interface Neighbour {
  name: string;
  centre: Point;
  /** Its region, or the parts of one that stands on the board. */
  boxes: Box[];
  weight: number;
  apart: number;
  /** Where one of the two measures the air, how much the other heats the board, beside a processor. */
  heat?: number | undefined;
  /** Where that heat seems to come from, where there is any. */
  warmAt?: Point[] | undefined;
}

/** A part that stays, by the two ends of its longer middle line: its region lies along the whole of it where it can. */
export interface Pin {
  ref: string;
  ends: [Box, Box];
  pull: number;
}

/** What a section sees while it is placed. */
export interface Site {
  need: number;
  least: Sides;
  obstacles: Box[];
  /** In block order. */
  neighbours: Neighbour[];
  pins: Pin[];
  feeds: Feed[];
  /** Feeds that others' lines to it may not cross. */
  fences: Fence[];
}

/** Whether a box too near a section that it must keep from is refused, or only dear. */
export type Mode = "strict" | "loose";

const STEP = 1;
/** A part needs room on all its sides, so a region is long and narrow only where no other has room. */
const ASPECTS = [
  [1, 1.5],
  [2, 3],
];
/** The cost of each mm that a box is too near. */
export const SHORT = 100;
/** The cost of each mm that a box lacks for a radio to stand in front of its antenna. */
const CRAMPED = 40;
/** What it costs to have air measured right beside a processor. */
const WARMTH = 100;
/** How far its warmth reaches over the board, in mm. */
const SPREAD = 25;
/** So many times as far away it is no longer felt. */
const FAINT = 3;
/** The pull of a copy towards the one before it. */
const NEXT = 2;
const SLACK = 1e-9;

type Size = [width: number, height: number];
interface Priced {
  box: Box;
  cost: number;
}

/** One box for each site, all of one size; null when there is no room. */
export function arrange(sites: readonly Site[], floor: Floor, mode: Mode): Box[] | null {
  for (const aspects of ASPECTS) {
    const boxes = bestOf(shapes(sites, aspects), sites, floor, mode);
    if (boxes) return boxes;
  }
  return null;
}

function bestOf(sizes: readonly Size[], sites: readonly Site[], floor: Floor, mode: Mode): Box[] | null {
  let best: Box[] | null = null;
  let least = Number.POSITIVE_INFINITY;
  for (const size of sizes) {
    for (const line of lines(floor.usable, size, sites.length > 1)) {
      const found =
        sites.length > 1 ? lineUp(sites, line, floor, mode, least) : cheapest(sites[0]!, line, floor, mode, least);
      if (!found || found.cost >= least - SLACK) continue;
      best = "box" in found ? [found.box] : found.boxes;
      least = found.cost;
    }
  }
  return best;
}

export const gapToPin = (box: Box, { ends: [a, b] }: Pin): number => (rectGap(box, a) + rectGap(box, b)) / 2;

export const gapTo = (box: Box, { boxes }: Neighbour): number =>
  boxes.reduce((least, other) => Math.min(least, rectGap(box, other)), Number.POSITIVE_INFINITY);

/** What it costs that one of the two warms the air which the other measures. */
export function warmthOf(centre: Point, { heat = 0, warmAt = [] }: Neighbour): number {
  let felt = 0;
  for (const at of warmAt) felt += Math.exp(-between(centre, at) / SPREAD);
  return heat * WARMTH * felt;
}

/**
 * Where the heat of what stands on a board seems to come from. None leaves it over an edge, so that a corner gets as
 * warm as if there were more board behind both edges, with the same on it as in a mirror.
 */
export function mirrored([x, y]: Point, board: Box): Point[] {
  const xs = [x, 2 * board.x1 - x, 2 * board.x2 - x];
  const ys = [y, 2 * board.y1 - y, 2 * board.y2 - y];
  const all = xs.flatMap((x) => ys.map((y): Point => [x, y]));
  return all.filter((at) => rectGap(boxOf([at]), board) < FAINT * SPREAD);
}

/** Room enough is not all: a long part needs a long region, and so do those that belong along one. */
function shapes(sites: readonly Site[], aspects: readonly number[]): Size[] {
  const most = (of: (site: Site) => number) => Math.max(...sites.map(of));
  const need = most((site) => site.need);
  const [longest, widest] = [most(({ least }) => least[0]), most(({ least }) => least[1])];
  const up = (length: number) => Math.ceil(length * 2) / 2;
  const sizes = aspects.flatMap((aspect): Size[] => {
    const across = Math.max(widest, Math.min(Math.sqrt(need / aspect), need / longest));
    const [long, short] = [up(Math.max(longest, Math.min(Math.sqrt(need * aspect), need / widest))), up(across)];
    return [
      [long, short],
      [short, long],
    ];
  });
  // A row of small parts along a terminal, each at its pin and turned as its lines ask, needs little room besides.
  const along = sites.flatMap(({ pins }) =>
    pins.flatMap(({ ends: [a, b] }): Size[] => {
      const [width, height] = sizeOf(boxOf([a, b].map(centreOf)));
      const span = up(Math.max(width, height));
      if (sizes.some((size) => Math.max(...size) >= span)) return [];
      const deep = up(Math.max(longest, need / span));
      return [width > height ? [span, deep] : [deep, span]];
    }),
  );
  // An antenna switch stands in a row with its match, which is long beside the room that its few parts need.
  const straight = sites.flatMap(({ feeds }) =>
    feeds.flatMap(({ length }) => {
      const long = Math.ceil(length);
      return sizes.map(
        ([width, height]): Size => (width < height ? [Math.max(width, long), height] : [width, Math.max(height, long)]),
      );
    }),
  );
  return [...new Map([...sizes, ...along, ...straight].map((size) => [size.join(), size])).values()];
}

/** The boxes of a size on the grid: row by row, and then column by column when asked. */
function* lines({ x1, y1, x2, y2 }: Box, [width, height]: Size, columns: boolean): Generator<Box[]> {
  const steps = (low: number, high: number, length: number) =>
    Array.from({ length: Math.floor((high - low - length + SLACK) / STEP) + 1 }, (_, i) => low + i * STEP);
  const [xs, ys] = [steps(x1, x2, width), steps(y1, y2, height)];
  if (xs.length === 0 || ys.length === 0) return;
  const at = (x: number, y: number) => ({ x1: x, y1: y, x2: x + width, y2: y + height });
  for (const y of ys) yield xs.map((x) => at(x, y));
  if (columns) for (const x of xs) yield ys.map((y) => at(x, y));
}

/**
 * Copies take their places on a line one after another, those with pinned parts first, if all cost less than the bound.
 */
function lineUp(
  sites: readonly Site[],
  line: Box[],
  floor: Floor,
  mode: Mode,
  bound: number,
): { boxes: Box[]; cost: number } | null {
  const order = [...sites.entries()].sort(([, a], [, b]) => Number(a.pins.length === 0) - Number(b.pins.length === 0));
  const boxes: Box[] = [];
  let [free, cost] = [line, 0];
  for (const [i, site] of order) {
    const found = cheapest(site, free, floor, mode, bound - cost, boxes[i - 1]);
    if (!found) return null;
    boxes[i] = found.box;
    cost += found.cost;
    free = free.filter((box) => !overlaps(box, found.box, floor.gap));
  }
  return { boxes, cost };
}

/**
 * What a box lacks, in mm, on which sides, for a radio and its match to stand in it straight in front of the antenna.
 */
export function lacksFor(box: Box, { at, length, reach }: Feed): { side: EdgeSide | null; mm: number }[] {
  const antenna = boxOf([at]);
  const side = nearestSide(antenna, box);
  const insets = insetsOf(antenna, box);
  const [width, height] = sizeOf(box);
  const lacking = [
    { side: null, mm: length - (OUTWARDS[side][0] === 0 ? height : width) },
    ...FLANKS[side].map((flank, i) => ({ side: flank, mm: reach[i]! - insets[flank] })),
  ];
  return lacking.filter(({ mm }) => mm > 0);
}

/** What it costs that a radio can't stand in a box straight in front of its antenna. */
export const crampedFor = (box: Box, feed: Feed): number => CRAMPED * sum(lacksFor(box, feed).map(({ mm }) => mm));

/**
 * Not `distance`: its `Math.hypot`, which guards against lengths that no board has, takes a
 * quarter of the search's time.
 */
const between = (a: Point, b: Point): number => Math.sqrt((b[0] - a[0]) ** 2 + (b[1] - a[1]) ** 2);

/** The cheapest box of a line, if it costs less than the bound. */
function cheapest(site: Site, line: Box[], floor: Floor, mode: Mode, bound: number, before?: Box): Priced | null {
  if (line.length === 0) return null;
  const strip = { ...line[0]!, x2: line.at(-1)!.x2, y2: line.at(-1)!.y2 };
  const obstacles = site.obstacles.filter((obstacle) => overlaps(obstacle, strip));
  const linked = site.neighbours.filter(({ weight }) => weight > 0);
  const warm = site.neighbours.filter(({ heat = 0 }) => heat > 0);
  const kept = site.neighbours
    .filter(({ apart }) => apart > 0)
    .map((other) => ({ ...other, boxes: other.boxes.filter((box) => overlaps(box, strip, other.apart)) }));

  let best: Priced | null = null;
  // Neighbouring boxes are mostly blocked by the same obstacle.
  let blocker: Box | undefined;
  for (const box of line) {
    if (blocker && overlaps(box, blocker)) continue;
    blocker = obstacles.find((obstacle) => overlaps(box, obstacle));
    if (blocker) continue;
    const limit: number = (best?.cost ?? bound) - SLACK;
    const centre = centreOf(box);
    let cost = before ? NEXT * between(centre, centreOf(before)) : 0;
    for (const other of linked) {
      if (cost >= limit) break;
      cost += other.weight * between(centre, other.centre);
    }
    for (const pin of site.pins) cost += pin.pull * gapToPin(box, pin);
    for (const feed of site.feeds) cost += crampedFor(box, feed);
    for (const fence of site.fences) cost += wayRound(box, fence);
    for (const other of warm) cost += warmthOf(centre, other);
    for (const other of kept) {
      if (cost >= limit) break;
      const short = other.apart - gapTo(box, other);
      if (short > 0) cost += mode === "strict" ? Number.POSITIVE_INFINITY : SHORT * short;
    }
    if (cost < limit && fits(box, floor.chords, floor.edge)) best = { box, cost };
  }
  return best;
}
