// Finds the way of one connection on one layer, inside a corridor round a guide line: an A* search over
// a fine grid that starts at one end and joins the other exactly. The same request on the same board
// always answers the same points.

import { type Box, grow } from "@gavrovesk/protocol/box";
import { distance, lineLength, type Point } from "@gavrovesk/protocol/point";
import { type BoardFile, type CopperShape, segmentDistance, shapeDistance } from "../board.js";
import { EditError } from "../errors.js";
import { toPoint } from "../formvalues.js";
import { boxOf } from "../geometry.js";
import { boxHolds } from "../spatial.js";
import { type FilledArea, noteCuts } from "./areas.js";
import { segmentShape } from "./distance.js";
import { Grid } from "./grid.js";
import { Heap } from "./heap.js";
import { neckRooms } from "./neck.js";
import { type ClearanceRules, type Obstacles, placeAt, toldAt } from "./obstacles.js";
import { netText, padsByName } from "./pads.js";
import { DIRS, mmOf, octant, roundPoint } from "./points.js";
import {
  Goal,
  maySwing,
  NO_DIRECTION,
  octile,
  type SearchEnd,
  type Searched,
  States,
  Steps,
  Surroundings,
  stepLength,
} from "./search.js";
import { ownCopperAt, slide } from "./tracks.js";

export interface ConnectSpec {
  net: string;
  /** A pad as REF.PIN, or a via that is already there. */
  from: string | { via: Point };
  to: string | { via: Point };
  /** Where the guide line passes between the ends. */
  through?: readonly Point[];
  layer: string;
  width: number;
  /** The narrowest that the track may be in front of a narrower pad; without it, it keeps its width. */
  neck?: number;
  /** How wide the corridor round the guide line is, in mm. */
  corridor: number;
  /** What the track goes round on its layer, if its corridor has room for that. */
  areas?: readonly FilledArea[];
  /** In ms; none when absent. */
  timeLimit?: number;
}

export type ConnectResult =
  { ok: true; points: Point[]; states: number } | { ok: false; error: string; obstacles: string[] };

const GRID = 0.05;
/** What a bend costs in mm. */
const BEND = 0.2;
const CORRIDOR_MARGIN = 0.5;
const LEAST_STATES = 20_000;
const MOST_STATES = 2_000_000;
/** The clock is read once in so many states. */
const CLOCK = 4096;
/** Last pieces shorter than this are drawn into the run before them. */
const TINY = 0.05;
const SAME = 1e-9;
const EQUAL = 1e-12;

/** Fails when an end is no pad of the net on that layer; a way that isn't found is an answer. */
export function connectPath(
  board: BoardFile,
  obstacles: Obstacles,
  spec: ConnectSpec,
  rules: ClearanceRules,
): ConnectResult {
  const { net, layer, width, corridor } = spec;
  const [from, to] = nearestEnds(endsOf(board, spec, spec.from), endsOf(board, spec, spec.to), spec.through);
  const track = { net, width, rules, necks: neckRooms([from, to], width, spec.neck) };
  const guide = [from.at, ...(spec.through ?? []), to.at];
  const box = grow(boxOf(guide), corridor / 2 + CORRIDOR_MARGIN);
  const around = new Surroundings(obstacles, track, box, layer, GRID);
  const budget = budgetFor(guide, corridor);

  const { areas = [], timeLimit } = spec;
  const found = search({ guide, half: corridor / 2, box, track, to, around, areas, budget, timeLimit });
  if ("points" in found) {
    const points = to.shape ? straightIn(found.points, to.at, to.shape, around) : found.points;
    return { ok: true, points, states: found.states };
  }
  const count = (n: number) => n.toLocaleString("en-US");
  const why = {
    late: `the search stopped after ${Math.round((spec.timeLimit ?? 0) / 1000)} s (${count(found.states)} states)`,
    budget: `the search stopped at ${count(budget)} states, the ${corridor} mm corridor's size`,
    none: `no path within the ${corridor} mm corridor`,
  }[found.stopped];
  return { ok: false, error: `connect ${net} on ${layer}: ${why}.`, obstacles: nearest(around, guide, corridor / 2) };
}

/** What an end may be: a part can have several pads of one number, of which those on the net and the layer count. */
function endsOf(board: BoardFile, { net, layer }: ConnectSpec, end: string | { via: Point }): SearchEnd[] {
  // The track will end on the via itself, however roughly that was named.
  if (typeof end !== "string") return [{ at: ownCopperAt(board, net, layer, end.via, true) ?? end.via }];
  const pads = padsByName(board, end);
  const own = pads.filter((pad) => pad.net === net);
  if (own.length === 0) throw new EditError(`connect ${net}: ${end} is on ${netText(pads[0]!.net)}, not ${net}.`);
  const here = own.filter(({ layers }) => layers.includes(layer));
  if (here.length > 0) return here;
  throw new EditError({
    text: `connect ${net}: ${end} has no copper on ${layer}`,
    help: "connect never changes layer (place a via with the via op first, then connect from it).",
  });
}

/** The two different ends between which the guide line is the shortest. */
function nearestEnds(
  starts: readonly SearchEnd[],
  ends: readonly SearchEnd[],
  through: readonly Point[] = [],
): [SearchEnd, SearchEnd] {
  const pairs = starts.flatMap((from) => ends.map((to): [SearchEnd, SearchEnd] => [from, to]));
  const length = ([from, to]: [SearchEnd, SearchEnd]) => lineLength([from.at, ...through, to.at]);
  const apart = pairs.filter(([from, to]) => distance(from.at, to.at) > SAME);
  return (apart.length > 0 ? apart : pairs).reduce((best, pair) => (length(pair) < length(best) ? pair : best));
}

/** The distance from a point to the guide line. */
function toLine(point: Point, guide: readonly Point[]): number {
  let least = Number.POSITIVE_INFINITY;
  for (let i = 1; i < guide.length; i++) least = Math.min(least, segmentDistance(point, guide[i - 1]!, guide[i]!));
  return least;
}

/** How many states a search may take: twice each cell of the corridor from each of its neighbours. */
function budgetFor(guide: readonly Point[], corridor: number): number {
  const length = guide.slice(1).reduce((sum, point, i) => sum + distance(guide[i]!, point), 0);
  const cells = ((length + corridor) * corridor) / GRID ** 2;
  return Math.min(MOST_STATES, Math.max(LEAST_STATES, Math.ceil(16 * cells)));
}

interface Task {
  guide: readonly Point[];
  half: number;
  box: Box;
  track: Searched;
  to: SearchEnd;
  around: Surroundings;
  areas: readonly FilledArea[];
  budget: number;
  timeLimit: number | undefined;
}

type Found = { points: Point[]; states: number } | { stopped: "late" | "budget" | "none"; states: number };

/** A state is a cell and the direction that led into it: cell number × 9 + direction. */
function search({ guide, half, box, track, to, around, areas, budget, timeLimit }: Task): Found {
  const [x0, y0] = guide[0]!;
  const goal = new Goal(to, GRID);
  const grid = new Grid(
    [x0, y0],
    GRID,
    [Math.floor((box.x1 - x0) / GRID) - 2, Math.floor((box.y1 - y0) / GRID) - 2],
    [Math.ceil((box.x2 - x0) / GRID) + 1, Math.ceil((box.y2 - y0) / GRID) + 1],
  );
  const steps = new Steps(grid, around, (point) => boxHolds(box, point) && toLine(point, guide) <= half);
  const cuts = grid.reading((longer, square) => noteCuts(longer, square, areas));
  const estimate = ([x, y]: Point) => octile(goal.at[0] - x, goal.at[1] - y);

  const states = new States(grid.size * 9);
  const open = new Heap();
  const start = grid.number(0, 0) * 9 + NO_DIRECTION;
  const startJoins = distance(guide[0]!, to.at) < GRID;
  states.set(start, 0, start);
  open.push(estimate(guide[0]!), start);
  const end = timeLimit === undefined ? Number.POSITIVE_INFINITY : Date.now() + timeLimit;

  let taken = 0;
  while (open.size > 0) {
    const state = open.pop();
    taken++;
    if (taken > budget) return { stopped: "budget", states: taken };
    if (taken % CLOCK === 0 && Date.now() > end) return { stopped: "late", states: taken };
    const cell = Math.floor(state / 9);
    const direction = state - cell * 9;
    const [i, j] = grid.cell(cell);
    const join = (i !== 0 || j !== 0 || startJoins) && goal.join(grid.point(i, j), direction, around);
    if (join) {
      const way = states.way(state).map((on) => grid.point(...grid.cell(Math.floor(on / 9))));
      return { points: cornersOf(way, join, to.at), states: taken };
    }

    const cost = states.cost(state);
    for (let next = 0; next < 8; next++) {
      if (!maySwing(direction, next) || !steps.may(cell, next)) continue;
      const [dx, dy] = DIRS[next]!;
      const point = grid.point(i + dx, j + dy);
      const stray = Math.max(0, toLine(point, guide) - track.width) / Math.max(half, GRID);
      const bend = direction !== NO_DIRECTION && next !== direction ? BEND : 0;
      const total = cost + GRID * stepLength(next) * (1 + 0.5 * stray + cuts.at(i + dx, j + dy)) + bend;
      const reached = grid.number(i + dx, j + dy) * 9 + next;
      if (states.cost(reached) <= total + EQUAL) continue;
      states.set(reached, total, state);
      open.push(total + estimate(point), reached);
    }
  }
  return { stopped: "none", states: taken };
}

/** The corners of a way over the grid, with what joins it to its end. */
function cornersOf(way: readonly Point[], join: readonly Point[], goal: Point): Point[] {
  const points = [way[0]!];
  for (let i = 1; i < way.length - 1; i++) {
    const [a, b, c] = [way[i - 1]!, way[i]!, way[i + 1]!];
    const cross = (b[0] - a[0]) * (c[1] - b[1]) - (b[1] - a[1]) * (c[0] - b[0]);
    if (Math.abs(cross) >= EQUAL) points.push(roundPoint(b));
  }
  const isNew = (point: Point) => distance(points[points.length - 1]!, point) > SAME;
  const last = roundPoint(way[way.length - 1]!);
  if (isNew(last)) points.push(last);
  points.push(...join);
  if (isNew(goal)) points.push(goal);
  return points;
}

/**
 * Leaves out tiny last pieces into a pad: the run before them goes straight on to its centre, moved aside as far as
 * that needs, or onto its copper when it has no corner to move. The track is then built just so.
 */
export function straightIn(points: Point[], goal: Point, pad: CopperShape, around: Surroundings): Point[] {
  const n = points.length;
  if (n < 3) return points;
  const [a, b] = [points[n - 3]!, points[n - 2]!];
  const isFirstTiny = distance(a, b) < TINY;
  if (!isFirstTiny && distance(b, goal) >= TINY) return points;
  const anchorAt = isFirstTiny && n > 3 ? n - 4 : n - 3;
  const anchor = points[anchorAt]!;
  const direction = octant(toPoint(anchor), toPoint(isFirstTiny ? a : b));
  if (direction === null) return points;
  const before = points[anchorAt - 1];
  const corner = before && slide(toPoint(before), toPoint(anchor), toPoint(goal), direction);
  if (corner) {
    const moved = mmOf(corner);
    return around.isClear(before, moved) && around.isClear(moved, goal)
      ? [...points.slice(0, anchorAt), moved, goal]
      : points;
  }
  const [dx, dy] = DIRS[direction]!;
  const ahead = ((goal[0] - anchor[0]) * dx + (goal[1] - anchor[1]) * dy) / (dx * dx + dy * dy);
  const end = roundPoint([anchor[0] + ahead * dx, anchor[1] + ahead * dy]);
  if (ahead <= 0 || shapeDistance(pad, end) > 0 || !around.isClear(anchor, end)) return points;
  return [...points.slice(0, anchorAt + 1), end];
}

/** What lies nearest to the guide line. */
function nearest(around: Surroundings, guide: readonly Point[], half: number): string[] {
  const edges = guide.slice(1).map((end, i) => [guide[i]!, end] as const);
  return around.obstacles
    .map((obstacle) => ({ obstacle, off: Math.min(...edges.map(([a, b]) => segmentShape(a, b, obstacle.shape))) }))
    .filter(({ obstacle, off }) => off <= half + around.keepOff(obstacle) + CORRIDOR_MARGIN)
    .sort((a, b) => a.off - b.off)
    .slice(0, 5)
    .map(({ obstacle }) => toldAt(obstacle.label, obstacle.net, placeAt(obstacle, guide)));
}
