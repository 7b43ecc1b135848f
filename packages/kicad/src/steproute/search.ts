// Finds the way of one connection over several layers: an A* search whose states are cells of a grid on a layer, with
// the direction that led into them. It ends exactly on a pad, or inside the net's plane.

import { type Box, boxCorners, boxesMeet, grow } from "@gavrovesk/protocol/box";
import { greatest, sum } from "@gavrovesk/protocol/lists";
import { distance, lineLength, type Point } from "@gavrovesk/protocol/point";
import { round6 } from "@gavrovesk/protocol/rounding";
import { type CopperShape, shapeDistance } from "../board.js";
import { boxOf } from "../geometry.js";
import { CUT, noteCuts } from "../route/areas.js";
import { straightIn } from "../route/connect.js";
import { Grid, type Square } from "../route/grid.js";
import { Heap } from "../route/heap.js";
import { neckRooms, placesOn, segmentsOf } from "../route/neck.js";
import {
  breachOf,
  type ClearanceRules,
  HOLE_TO_HOLE,
  LEAST_REACH,
  largestNeed,
  needFrom,
  type Obstacle,
  type Obstacles,
  ownCopper,
  type Placed,
  takesNoVia,
  trackObstacles,
  viaObstacles,
} from "../route/obstacles.js";
import { DIRS, roundPoint } from "../route/points.js";
import {
  Goal,
  maySwing,
  NEAR_END,
  NO_DIRECTION,
  octile,
  States,
  Steps,
  Surroundings,
  stepLength,
  type WayOut,
} from "../route/search.js";
import type { LayerStep, RouteLeg, ViaSize } from "../route/tracks.js";
import { boxHolds, EVERY_LAYER, fillHolds, SpatialIndex } from "../spatial.js";
import { costOnward, costsOf } from "./onward.js";
import { acrossLines, disturbs, hearing, isHeard } from "./quiet.js";
import { pulledTight } from "./tight.js";
import type {
  Crossing,
  FilledArea,
  NetSize,
  Plane,
  RoutedConnection,
  RouteStepSpec,
  SearchResult,
  StepConnection,
} from "./types.js";

export interface Corridor {
  /** How far beside the straight way, in mm. */
  reach: number;
  /** The most states to look at. */
  cap: number;
  /**
   * How much longer the way on counts than it is: in a wide one the search for the very best way would look everywhere.
   */
  haste: number;
  /** How much coarser its grid is than usual. */
  coarse: number;
  /** Whether a way's vias keep apart: only where they would not, as this costs other ways. */
  keepsApart?: boolean;
}

export const CORRIDORS: readonly Corridor[] = [
  { reach: 2, cap: 300_000, haste: 1, coarse: 1 },
  { reach: 6, cap: 700_000, haste: 1.3, coarse: 1 },
  { reach: 16, cap: 1_500_000, haste: 2, coarse: 2 },
];

const DEFAULT_SIZE: NetSize = { width: 0.2, via: { size: 0.6, drill: 0.3 } };
const LEAST_BUDGET = 50_000;
/** One for each direction that may lead into it: with fewer, a search across others would end too soon. */
const STATES_PER_CELL = 9;
/** A drop's via keeps this far from the centres of its net's pads. */
const OFF_CENTRE = 0.25;
/**
 * The solder mask between a pad and a via of its net is at least this wide, in mm: less doesn't hold the solder back.
 */
export const MASK_WEB = 0.1;
/** The same once an earlier way has cut an area in two. */
const CUT_AGAIN = 20;
/** The same near copper that disturbs it: the way round is long, and what hears it is near to its end. */
const HEARD = 20;
/** The same for what disturbs others, near those. */
const LOUD = 3;
/** The same across a crystal's line on the next layer. */
const ACROSS = 8;
/** How much longer a way may be that leads round the return currents of other lines, in mm. */
export const ROUND = 15;
/** How closely a way is looked over for them, in mm. */
const LOOK = 0.25;
/** The same to tell how far it runs through them. */
const FINE_LOOK = 0.05;
/** How much dearer vias are when a way has too many. */
const DEAR = 10;
/** How much longer a way may be for a via that closes no pin's way out, in mm. */
const WALL = 3;
/**
 * What is worst of a way that can't keep off all: it runs beside what disturbs it, through an
 * area, or through a closed one.
 */
const [BESIDE_LOUD, CROSSING, CLOSED] = [1, 2, 3];
const SAME = 1e-9;
/** The most that the way over a cell may count longer: a grid keeps bytes. */
const MOST_LONGER = 250;
/** A search that has looked at so many states finds out what the way on costs from everywhere, and begins again. */
const LONG = 10_000;
/** After so many it looks whether no way leads out of so few cells round its end. */
const SOON = 1000;
const FEW = 300;
/** The grids on which one has: the next finds that out at once. */
const longAcross = new WeakSet<Grid>();
/** The most haste of one that knows it. */
const KNOWN_HASTE = 1.15;
/** Points of boards in inches are rounded to KiCad's unit, in mm. */
const ROUNDED = 2e-6;
const EQUAL = 1e-12;

export const sizeOf = ({ geometry }: Pick<RouteStepSpec, "geometry">, net: string): NetSize =>
  geometry.get(net) ?? DEFAULT_SIZE;

/** On which layers the tracks of a net may run. */
export const layersOf = ({ layers, layersOf }: Pick<RouteStepSpec, "layers" | "layersOf">, net: string) =>
  layersOf?.get(net) ?? layers;

/** Why nothing can be drawn from a pad or track that isn't inside the outline's box. */
export const offBoard = (name: string, outline: Box | null): string =>
  outline ? `${name} lies outside the board’s outline` : `${name} is not on the board yet`;

// One connection

type Found = Extract<SearchResult, { ok: true }>;

/** Tries some corridors in turn. `outline` is the box of the board's outline, `plane` the net's filled polygons. */
export function route(
  obstacles: Obstacles,
  connection: StepConnection,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  outline: Box | null,
  plane: Plane | undefined,
  corridors: readonly Corridor[] = CORRIDORS,
): SearchResult {
  const off = [connection.a, connection.b].find((end) => end && !(outline && boxHolds(outline, end.at)));
  if (off) return { ok: false, why: offBoard(off.name, outline), obstacles: [], states: 0 };
  const width = connection.width ?? sizeOf(spec, connection.net).width;
  let states = 0;
  let result: SearchResult | undefined;
  let across: (Found & { harm: Harm }) | undefined;
  const attempt = (corridor: Corridor, viaPenalty: number) => {
    const found = search(obstacles, connection, spec, rules, corridor, viaPenalty, plane);
    states += found.states;
    return found;
  };
  const isOver = ({ vias }: Found) => spec.viaBudget !== null && vias > spec.viaBudget;
  for (const corridor of corridors) {
    result = attempt(corridor, 1);
    if (!result.ok) continue;
    if (isOver(result)) {
      const second = attempt(corridor, DEAR);
      const isBetter = second.ok && second.vias <= result.vias;
      if (isBetter && !cutsFarther(spec, connection.net, [second], result)) result = second;
    }
    const isNear = isHeard(obstacles, connection, spec, width, result.path, LOOK);
    const harm = harmOf(connection.net, result.path, spec.returns, isNear);
    if (connection.isThin && harm?.kind === CLOSED) {
      result = { ok: false, why: CUTS_GROUND, obstacles: [], states };
      continue;
    }
    const isFar = across && (result.length > across.length + ROUND || (isOver(result) && !isOver(across)));
    if (!harm) {
      if (isFar && across!.harm.kind < CLOSED) break;
      return { ...result, states };
    }
    // A wider corridor may lead round it, or through less of it.
    if (!across || (isLess(harm, across.harm) && (!isFar || across.harm.kind === CLOSED))) across = { ...result, harm };
  }
  if (!across) return { ...result!, states };
  const { harm: _, ...found } = across;
  return { ...found, states };
}

/** Why what thin tracks join already gets no wider way: return currents need their ground more than that. */
const CUTS_GROUND = "its way would cut a plane that has to stay whole there, as below a line with an impedance target";

/** Whether an area belongs to none of these nets. */
export const isForeign = ({ net, also = [] }: FilledArea, ...nets: string[]): boolean =>
  !nets.some((each) => each === net || also.includes(each));

/** Those areas of other nets through which a way runs. */
export function crossedBy<Area extends FilledArea>(
  net: string,
  path: readonly RouteLeg[],
  areas: readonly Area[] = [],
): Area[] {
  const others = areas.filter((area) => isForeign(area, net));
  return path.flatMap((step) => {
    if ("via" in step) return [];
    const there = others.filter(({ layer }) => layer === step.layer);
    const places = there.length > 0 ? placesOn(step.points, LOOK) : [];
    return there.filter(({ box, polygon }) => places.some((at) => boxHolds(box, at) && fillHolds(polygon, at)));
  });
}

export const isClosed = (area: FilledArea): boolean => area.isClosed === true;

/** How much of a way runs through areas of other nets, in mm. */
export function lengthWithin(net: string, path: readonly RouteLeg[], areas: readonly FilledArea[]): number {
  const places = path.flatMap((step) => {
    const there = "via" in step ? [] : areas.filter((area) => area.layer === step.layer && isForeign(area, net));
    if ("via" in step || there.length === 0) return [];
    const isWithin = (at: Point) => there.some(({ box, polygon }) => boxHolds(box, at) && fillHolds(polygon, at));
    return placesOn(step.points, FINE_LOOK).filter(isWithin);
  });
  return places.length * FINE_LOOK;
}

interface Harm {
  kind: number;
  /** How far the way runs through such areas, in mm. */
  through: number;
}

/** What a way does to return currents, or hears; null for one that keeps off. */
export function harmOf(
  net: string,
  path: readonly RouteLeg[],
  returns: readonly FilledArea[] = [],
  isNear = false,
): Harm | null {
  const crossed = crossedBy(net, path, returns);
  if (crossed.length === 0 && !isNear) return null;
  const closed = crossed.filter(isClosed);
  const kind = closed.length > 0 ? CLOSED : crossed.length > 0 ? CROSSING : BESIDE_LOUD;
  return { kind, through: lengthWithin(net, path, closed.length > 0 ? closed : crossed) };
}

/**
 * Through the same kind of areas a way has to run half as far: one that leads round them on a grid
 * may still cut their corners.
 */
export const isLess = (harm: Harm, than: Harm): boolean =>
  harm.kind < than.kind || (harm.kind === than.kind && harm.through < than.through / 2);

/** What a way's length counts times on a layer. */
export const dearOn = ({ dear, through }: RouteStepSpec, net: string, layer: string): number =>
  through?.nets.includes(net) && through.layers.includes(layer) ? 1 : (dear?.get(layer) ?? 1);

/** From so much track in a plane on, a net cuts it over a long way, in mm. */
export const LONG_CUT = 15;

/**
 * Whether ways cut planes over a long way where the one that they would replace doesn't as far: no fewer vias are worth
 * that. Where there is no layer but for planes, none can keep off them.
 */
export function cutsFarther(spec: RouteStepSpec, net: string, ways: readonly Way[], than: Way): boolean {
  if (spec.layers.every((layer) => dearOn(spec, net, layer) > 1)) return false;
  const inPlanes = ({ path }: Way) =>
    sum(path.map((leg) => ("via" in leg || dearOn(spec, net, leg.layer) <= 1 ? 0 : lineLength(leg.points))));
  const cut = sum(ways.map(inPlanes));
  return cut >= LONG_CUT && cut > inPlanes(than);
}

type Way = Pick<RoutedConnection, "path">;

/** Searches one corridor. */
export function search(
  obstacles: Obstacles,
  connection: StepConnection,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  corridor: Corridor,
  viaPenalty: number,
  plane: Plane | undefined,
): SearchResult {
  const { reach, cap, haste, coarse, keepsApart = false } = corridor;
  const { net, a, b, minRun, startDir = NO_DIRECTION, endDir } = connection;
  const { layers, cost } = spec;
  const width = connection.width ?? sizeOf(spec, net).width;
  const pitch = pitchFor(width, coarse, a.at, b && b.onto !== "zone" ? b.at : padBeside(a.at, obstacles));

  const refuse = (why: string, near: string[] = [], offLayers?: string): SearchResult => ({
    ...{ ok: false, why, obstacles: near, states: 0 },
    ...(offLayers !== undefined && { offLayers }),
  });
  for (const end of [a, b]) {
    if (end && !layers.some((layer) => end.layers.includes(layer)))
      return refuse(`${end.name} has no copper on the step's layers (${layers.join(", ")})`, [], end.name);
  }
  if (!b && !plane) return refuse(`${net} has no plane to drop to`);

  const field = fieldOf(obstacles, connection, spec, rules, width, reach, pitch, plane);
  const { grid, around, steps, costs, cuts, prices, viaPrice, viaOk, dropOk, wallsIn, goal } = field;
  /** What the way on from a cell costs at least, times the haste. */
  let estimate = (i: number, j: number, _layer: number) =>
    goal ? haste * octile(goal.at[0] - a.at[0] - i * pitch, goal.at[1] - a.at[1] - j * pitch) : 0;

  // A state is a cell on a layer, the direction that led into it and the straight moves since the last bend.
  const runSteps = minRun === undefined ? 0 : Math.ceil(minRun / pitch - SAME);
  const runs = runSteps + 1;
  const stateAt = (cell: number, layer: number, direction: number, run: number) =>
    ((cell * layers.length + layer) * 9 + direction) * runs + run;
  const read = (state: number) => {
    const entered = Math.floor(state / runs);
    const on = Math.floor(entered / 9);
    const cell = Math.floor(on / layers.length);
    return { run: state - entered * runs, direction: entered - on * 9, layer: on - cell * layers.length, cell };
  };

  if (goal && endDir !== undefined && !hasWayIn(grid, steps[0]!, goal.at, endDir, runSteps)) {
    const near = inTheWay(obstacles, { ...connection, a: b!, b: undefined }, layers, field.box);
    return refuse(`the way to ${b!.name} is blocked`, near);
  }

  const noStates = () => new States(grid.size * layers.length * 9 * runs);
  let states = noStates();
  let open = new Heap();
  const enter = (state: number, total: number, from: number, i: number, j: number, layer: number) => {
    if (states.cost(state) <= total + EQUAL) return;
    states.set(state, total, from);
    open.push(total + estimate(i, j, layer), state);
  };
  const begin = () => {
    for (const [layer, name] of layers.entries()) {
      const start = stateAt(grid.number(0, 0), layer, startDir, 0);
      if (a.layers.includes(name)) enter(start, 0, start, 0, 0, layer);
    }
  };
  begin();

  const strides = grid.strides();
  const stepCosts = layers.map((layer) =>
    DIRS.map(
      (_, next) =>
        pitch *
        stepLength(next) *
        againstFactor(spec.direction.get(layer) ?? null, next, cost.against) *
        dearOn(spec, net, layer),
    ),
  );

  const budget = Math.min(
    cap,
    spec.budget ?? Number.POSITIVE_INFINITY,
    Math.max(LEAST_BUDGET, Math.ceil(grid.size * layers.length * STATES_PER_CELL)),
  );
  const endsOn = layers.map((layer) => b?.layers.includes(layer) === true);
  const mayChangeLayer = spec.viaBudget !== 0 && layers.length > 1;
  const startJoins = b !== undefined && distance(a.at, b.at) < pitch;

  /** What ends the way at a state: nothing, or the knee before its end. */
  const finish = (i: number, j: number, layer: number, direction: number, run: number): Point[] | null => {
    if (!goal) return direction !== NO_DIRECTION && viaOk.at(i, j) && dropOk(i, j) && !viaPrice?.at(i, j) ? [] : null;
    if (minRun !== undefined && endDir !== undefined)
      return direction === endDir && run >= runSteps && distance(grid.point(i, j), goal.at) <= NEAR_END * pitch
        ? []
        : null;
    if (!endsOn[layer] || (i === 0 && j === 0 && !startJoins)) return null;
    const join = goal.join(grid.point(i, j), direction, around[layer]!);
    return join && [...join, goal.at];
  };

  const lanes = (layer: string) =>
    (spec.areas ?? []).flatMap((area) =>
      area.isWayOut && area.layer === layer && isForeign(area, net, ...(connection.own ?? [])) ? laneIn(area) : [],
    );

  const { via, vias = 1, width: usual } = sizeOf(spec, net);
  const apart = via.size + rules.clearance(net);
  /** What a change of layer adds. A large current asks for several vias at each. */
  const change = cost.via * viaPenalty * (width < usual ? 1 : vias);
  const changeAt = (cell: number) => change + via.size * (viaPrice?.of(cell) ?? 0) + (wallsIn.of(cell) ? WALL : 0);
  /** How much longer a step into a cell counts. */
  const longerAt = (layer: number, cell: number) => (cuts[layer]?.of(cell) ?? 0) + (prices[layer]?.of(cell) ?? 0);
  /** Whether a via at a state would stand too near to the one by which its way came to the layer. */
  const isBesideVia = (state: number, i: number, j: number, layer: number): boolean => {
    for (let on = state, before = states.from(on); before !== on; on = before, before = states.from(on)) {
      const there = read(before);
      const [k, l] = grid.cell(there.cell);
      if (pitch * Math.hypot(i - k, j - l) > apart - SAME) return false;
      if (there.layer !== layer) return true;
    }
    return false;
  };

  /** What the way on costs, found out from at most so many cells. */
  const onward = (most: number) => {
    if (!goal || minRun !== undefined) return null;
    const { from, cells } = costOnward(
      {
        grid,
        steps,
        around,
        costs,
        stepCosts,
        endsOn,
        longer: longerAt,
        // In haste length counts more, and so do vias, or the way would have many.
        leastChange: haste * change,
        change: (cell) => (mayChangeLayer && viaOk.of(cell) ? haste * changeAt(cell) : null),
      },
      goal,
      haste,
      most,
    );
    return { from, cells, isWalledIn: !from && cells <= most };
  };

  /** What the last piece of a way, which leaves the grid's steps, adds for the areas that it cuts, in mm. */
  const cutsAtEnd = (layer: number, piece: readonly Point[]) => {
    const longer = cuts[layer];
    // From its end, as the step into its first cell has counted that.
    return longer ? pitch * sum(placesOn(piece.toReversed(), pitch).map((at) => longer.at(...grid.nearest(at)))) : 0;
  };

  /** Ends that cut areas, and drops that would close another pin's way out, wait for what costs less. */
  const waiting = new Set<number>();
  let taken = 0;
  let cells = 0;
  const isLong = longAcross.has(grid);
  /** Looks for the end of the way; null where none leads there. */
  const explore = () => {
    while (open.size > 0) {
      const state = open.pop();
      // In haste a cheaper way to a state may turn up later: to go on from it again and again would use up all states.
      const spent = states.settle(state);
      if (spent < 0 && !waiting.has(state)) continue;
      const { run, direction, layer, cell } = read(state);
      const [i, j] = grid.cell(cell);
      taken++;
      if (taken > budget) return null;
      // What is known of the way on is noted in the same place.
      if (taken === SOON && !isLong && onward(FEW)?.isWalledIn) return null;
      const known = taken === (isLong ? 1 : LONG) ? onward(budget) : null;
      if (known) {
        longAcross.add(grid);
        cells = known.cells;
        const { from } = known;
        if (!from) return null;
        estimate = (i, j, layer) => Math.min(haste, KNOWN_HASTE) * from(i, j, layer);
        states = noStates();
        open = new Heap();
        waiting.clear();
        begin();
        continue;
      }

      const end = finish(i, j, layer, direction, run);
      const wall = !goal && wallsIn.of(cell) ? WALL : 0;
      const more = end && !waiting.has(state) ? wall + cutsAtEnd(layer, [grid.point(i, j), ...end]) : 0;
      if (more > 0) {
        waiting.add(state);
        open.push(spent + more + estimate(i, j, layer), state);
      } else if (end) return { state, i, j, layer, end };

      for (let next = 0; next < 8; next++) {
        const bends = direction !== NO_DIRECTION && next !== direction;
        if (!maySwing(direction, next) || (bends && run < runSteps)) continue;
        const there = cell + strides[next]!;
        const reached = stateAt(there, layer, next, Math.min(bends ? 1 : run + 1, runSteps));
        const least = stepCosts[layer]![next]!;
        // Most are known for no dearer: that is seen sooner than whether the step is clear.
        if (states.cost(reached) <= spent + least || !steps[layer]!.may(cell, next)) continue;
        const length = least * (1 + longerAt(layer, there));
        const step = DIRS[next]!;
        enter(reached, spent + length + (bends ? cost.bend : 0), state, i + step[0], j + step[1], layer);
      }
      if (!mayChangeLayer || direction === NO_DIRECTION) continue;
      for (let other = 0; other < layers.length; other++) {
        const reached = stateAt(cell, other, NO_DIRECTION, 0);
        if (other === layer || states.cost(reached) <= spent + change || !steps[other]!.isFreeAt(cell)) continue;
        if (!viaOk.of(cell) || (keepsApart && isBesideVia(state, i, j, layer))) break;
        enter(reached, spent + changeAt(cell), state, i, j, other);
      }
    }
    return null;
  };

  const reached = explore();
  if (reached) {
    const { state, i, j, layer, end } = reached;
    const trail = states.way(state).map((on) => {
      const { cell, layer } = read(on);
      return { point: grid.point(...grid.cell(cell)), layer: layers[layer]! };
    });
    // a via that meets the plane on the track's own layer only would lead nowhere
    const drops =
      !b && plane!.some((fill) => fill.layer !== layers[layer] && fillHolds(fill.polygon, grid.point(i, j)));
    const tidy = (leg: LayerStep, isLast: boolean): Point[] => {
      if (minRun !== undefined) return leg.points;
      const on = layers.indexOf(leg.layer);
      const isClear = (from: Point, to: Point) => around[on]!.isClear(from, to);
      const isFree = (from: Point, to: Point) => isClear(from, to) && !field.isDear(on, from, to);
      const way = pulledTight(leg.points, isFree, cost.bend, isClear);
      return isLast && b?.shape && !b.onto ? straightIn(way, b.at, b.shape, around[on]!) : way;
    };
    const found = pathOf(trail, end, drops, tidy);
    const path = neckedPath(found.path, (layer) => around[layers.indexOf(layer)]!, lanes);
    const isTight = !keepsApart && hasViasWithin(found.path, via.drill + (rules.holeToHole ?? HOLE_TO_HOLE));
    if (path && !isTight) return { ok: true, ...found, path, states: taken + cells };
    const { neck: _, ...wide } = spec;
    const next = isTight ? { ...corridor, keepsApart: true } : corridor;
    const again = search(obstacles, connection, path ? spec : wide, rules, next, viaPenalty, plane);
    return { ...again, states: taken + cells + again.states };
  }

  const spentAll = Math.max(taken, cells) > budget;
  return {
    ok: false,
    why: `no path${spentAll ? ` within ${budget.toLocaleString("en-US")} states` : ""} in a ${reach} mm corridor`,
    obstacles: inTheWay(obstacles, connection, layers, field.box),
    states: taken + cells,
  };
}

/** What a search sees of the board: its cells, and which of them a track or a via may use. */
function fieldOf(
  obstacles: Obstacles,
  connection: StepConnection,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  width: number,
  reach: number,
  pitch: number,
  plane: Plane | undefined,
) {
  const ground = groundOf(obstacles, { connection, spec, rules, width, reach, pitch, plane });
  const { net, crossing = [] } = connection;
  const { layers } = spec;
  const { grid, seen, areasAt } = ground;
  const pricesOn = (on: readonly string[], half: number) => {
    const index = new SpatialIndex<{ shape: CopperShape; keep: number; room: Box; of: Crossing; number: number }>(1);
    for (const [i, of] of crossing.entries())
      for (const { obstacle, layers } of of.copper) {
        if (!obstacle.blocks.tracks || !layers.some((layer) => layer === EVERY_LAYER || on.includes(layer))) continue;
        const keep = needFrom(net, obstacle, rules) + half;
        const room = grow(obstacle.box, keep);
        if (boxesMeet(room, seen))
          index.add({ shape: obstacle.shape, keep, room, of, number: i + 1 }, room, [EVERY_LAYER]);
      }
    return index;
  };
  /** Each route that a cell is on counts there once. Undefined where there is none. */
  const priced = (index: ReturnType<typeof pricesOn>) => {
    if (index.size === 0) return undefined;
    const counted = new Uint16Array(grid.size);
    return grid.reading((longer, square) => {
      for (const { shape, keep, room, of, number } of index.query(square.box, EVERY_LAYER))
        square.each(room, (cell, at) => {
          if (counted[cell] === number || longer[cell] === MOST_LONGER || shapeDistance(shape, at) >= keep) return;
          counted[cell] = number;
          longer[cell] = Math.min(MOST_LONGER, longer[cell]! + of.price);
        });
    });
  };
  const priceAt = layers.map((layer) => pricesOn([layer], width / 2));
  return {
    ...ground,
    /** How much longer the way counts where it crosses routes, and what a via there does. */
    prices: priceAt.map(priced),
    /** Whether a straight piece of track cuts an area or crosses a route. */
    isDear: (layer: number, from: Point, to: Point) => {
      const steps = Math.ceil(distance(from, to) / pitch);
      return Array.from({ length: steps + 1 }, (_, i): Point => {
        const along = i / (steps || 1);
        return [from[0] + along * (to[0] - from[0]), from[1] + along * (to[1] - from[1])];
      }).some(
        (point) =>
          areasAt[layer]?.isAt(point) ||
          priceAt[layer]!.some(point, EVERY_LAYER, ({ shape, keep }) => shapeDistance(shape, point) < keep),
      );
    },
    viaPrice: priced(pricesOn(layers, sizeOf(spec, net).via.size / 2)),
  };
}

/** What the searches of a connection differ in, but for what they may cross. */
interface Searching {
  connection: StepConnection;
  spec: RouteStepSpec;
  rules: ClearanceRules;
  width: number;
  reach: number;
  pitch: number;
  plane: Plane | undefined;
}

type Ground = ReturnType<typeof readGround>;

/** The grounds of the last searches among some obstacles, the latest first. */
const grounds = new WeakMap<Obstacles, { count: number; known: { by: readonly unknown[]; ground: Ground }[] }>();
/** How many cells these have together at most. */
const MOST_CELLS = 8_000_000;

/** What stays as it is while a connection is searched again and again, each time across other routes. */
function groundOf(obstacles: Obstacles, searching: Searching): Ground {
  const { connection, spec, rules, width, reach, pitch, plane } = searching;
  const { net, a, b, own, isClose } = connection;
  const { layers, neck, areas, spared } = spec;
  const by = [net, a, b, own, isClose, layers, neck, areas, spared, rules, width, reach, pitch, plane];
  const { count } = obstacles;
  const among = grounds.get(obstacles);
  const known = among?.count === count ? among.known : [];
  const same = known.find((each) => each.by.every((value, i) => value === by[i])) ?? {
    by,
    ground: readGround(obstacles, searching),
  };
  let cells = 0;
  const latest = [same, ...known.filter((each) => each !== same)].filter(({ ground: { grid } }) => {
    cells += grid.size * layers.length;
    return cells <= MOST_CELLS;
  });
  grounds.set(obstacles, { count, known: latest });
  return same.ground;
}

function readGround(obstacles: Obstacles, { connection, spec, rules, width, reach, pitch, plane }: Searching) {
  const { net, a, b, own = [], isClose = false } = connection;
  const { layers } = spec;
  // The line between a pair's two tracks has none.
  const necksOn = (layer: string) =>
    neckRooms(own.length === 0 ? [a, b].filter((end) => end?.layers.includes(layer)) : [], width, spec.neck);
  const box = grow(boxOf(b ? [a.at, b.at] : [a.at]), reach);
  const [x, y] = a.at;
  const grid = new Grid(
    a.at,
    pitch,
    [Math.floor((box.x1 - x) / pitch) - 1, Math.floor((box.y1 - y) / pitch) - 1],
    [Math.ceil((box.x2 - x) / pitch), Math.ceil((box.y2 - y) / pitch)],
  );
  const around = layers.map(
    (layer) => new Surroundings(obstacles, { net, width, own, rules, necks: necksOn(layer) }, box, layer, pitch),
  );
  /** No cell lies farther out. */
  const seen = grow(box, 2 * pitch);
  const usual = spec.spared?.length ? CUT_AGAIN : CUT;
  const hears = hearing(obstacles, { net, a, b }, spec, width, seen);
  const crosses = acrossLines(obstacles, [net, ...own], spec, width, seen);
  const areasAt = layers.map((layer) => {
    const areas = (spec.areas ?? []).filter(
      (area) => area.layer === layer && isForeign(area, net, ...own) && boxesMeet(area.box, box),
    );
    if (areas.length === 0 && !hears && !crosses) return undefined;
    return {
      isAt: (point: Point) =>
        hears?.(layer, point) ||
        crosses?.(layer, point) ||
        areas.some(({ box, polygon }) => boxHolds(box, point) && fillHolds(polygon, point)),
      longer: grid.reading((longer, square) => {
        if (hears)
          square.each(square.box, (cell, at) => {
            if (hears(layer, at)) longer[cell] = (disturbs(spec.quiet, net) ? LOUD : HEARD) - 1;
          });
        if (crosses)
          square.each(square.box, (cell, at) => {
            if (crosses(layer, at)) longer[cell] = Math.max(longer[cell]!, ACROSS - 1);
          });
        noteCuts(longer, square, areas, usual);
      }),
    };
  });
  const viaSize = sizeOf(spec, net).via.size;
  const waysOut = (spec.areas ?? []).flatMap((area) => {
    const room = grow(area.box, viaSize / 2);
    return (area.isWayOut || area.offVias) && isForeign(area, net, ...own) && boxesMeet(room, box) ? room : [];
  });
  const places = new ViaPlaces(obstacles, net, sizeOf(spec, net).via, rules, grow(box, pitch), isClose);
  return {
    box,
    seen,
    grid,
    around,
    steps: around.map((on) => new Steps(grid, on)),
    costs: costsOf(grid, layers.length),
    areasAt,
    /** How much longer the way counts where it would cut another net's area. */
    cuts: areasAt.map((areas) => areas?.longer),
    viaOk: grid.reading((free, square) => places.note(free, square)),
    wallsIn: grid.reading((walls, square) => {
      for (const room of waysOut)
        square.each(room, (cell) => {
          walls[cell] = 1;
        });
    }),
    dropOk: grid.test((point) => places.isOffPads(point) && plane!.some(({ polygon }) => fillHolds(polygon, point))),
    /** Absent for a drop. */
    goal: b && new Goal(b, pitch),
  };
}

/**
 * Whether any straight run of so many steps in a direction leads to an end. One that begins at the start may be
 * shorter.
 */
function hasWayIn(grid: Grid, cells: Steps, end: Point, direction: number, steps: number): boolean {
  const [dx, dy] = DIRS[direction]!;
  const [i0, j0] = grid.nearest(end);
  const leadsIn = (i: number, j: number) => {
    for (let back = 0; back <= steps; back++) {
      const [k, l] = [i - back * dx, j - back * dy];
      if (k === 0 && l === 0) return true;
      if (!cells.isFree(k, l)) return false;
    }
    return true;
  };
  const around = [-2, -1, 0, 1, 2];
  return around.some((i) => around.some((j) => leadsIn(i0 + i, j0 + j)));
}

/** A quarter of a tenth of an inch, in mm: the pins of many parts stand on multiples of it. */
const QUARTER = 0.635;

/** The pins of one part stand within this of each other, in mm. */
const BESIDE = 3;

/**
 * The pitch of the grid for a track's width, in mm. Where both ends stand parts of an inch apart, its lines run through
 * both and between the pins beside them, so it may be coarser.
 */
function pitchFor(width: number, coarse: number, from: Point, to?: Point): number {
  const usual = coarse * Math.min(0.25, Math.max(0.1, Math.floor(width / 0.2 + SAME) / 20));
  const isOn = (length: number) => Math.abs(length - Math.round(length / QUARTER) * QUARTER) < ROUNDED;
  if (!to || !isOn(to[0] - from[0]) || !isOn(to[1] - from[1])) return usual;
  return QUARTER / Math.max(1, Math.round(QUARTER / (1.5 * usual)));
}

/** The pad nearest to another, whose part's grid a way out of it has to follow. */
function padBeside(at: Point, obstacles: Obstacles): Point | undefined {
  const pads = obstacles.near(grow(boxOf([at]), BESIDE), null).filter(({ kind }) => kind === "pad");
  const others = pads.map((pad) => pad.at).filter((other) => distance(other, at) > SAME);
  return greatest(others, (other) => -distance(other, at));
}

/** What a layer's own direction multiplies the length of a step by. */
function againstFactor(prefers: "h" | "v" | null, direction: number, against: number): number {
  if (prefers === null) return 1;
  if (direction % 2 === 1) return (1 + against) / 2;
  return (direction % 4 === 0) === (prefers === "h") ? 1 : against;
}

// Vias

/** Where a via of a net fits. */
class ViaPlaces {
  readonly #index = new SpatialIndex<{ obstacle: Obstacle; room: Box }>(1);
  readonly #pads: Obstacle[];
  readonly #off: number;
  /** The same from its net's pads. */
  readonly #offOwn: number;

  constructor(
    obstacles: Obstacles,
    private readonly net: string,
    private readonly via: ViaSize,
    private readonly rules: ClearanceRules,
    box: Box,
    isClose: boolean,
  ) {
    const reach = Math.max(LEAST_REACH, largestNeed(net, obstacles, rules)) + via.size / 2;
    const near = obstacles.near(grow(box, reach), null);
    this.#off = via.size / 2 + rules.clearance(net);
    this.#offOwn = isClose ? Math.min(this.#off, via.size / 2 + MASK_WEB) : this.#off;
    for (const obstacle of near) {
      if (ownCopper(net, obstacle) && obstacle.kind !== "pad" && obstacle.kind !== "via") continue;
      const keep = Math.max(this.#off, needFrom(net, obstacle, rules) + via.size / 2);
      const room = grow(obstacle.box, keep);
      this.#index.add({ obstacle, room }, room, [EVERY_LAYER]);
    }
    this.#pads = near.filter((obstacle) => obstacle.kind === "pad" && ownCopper(net, obstacle));
  }

  /**
   * Notes the cells at which a via keeps its clearances, from its own net's vias too, and off
   * SMD pads too narrow for one.
   */
  note(free: Uint8Array, square: Square): void {
    square.each(square.box, (cell) => {
      free[cell] = 1;
    });
    for (const { obstacle, room } of this.#index.query(square.box, EVERY_LAYER)) {
      const isApart = obstacle.kind === "via" || takesNoVia(obstacle);
      const off = obstacle.kind === "pad" && ownCopper(this.net, obstacle) ? this.#offOwn : this.#off;
      square.each(room, (cell, at) => {
        if (free[cell] === 0) return;
        const via = { kind: "via" as const, net: this.net, at, ...this.via };
        const isNear = isApart && shapeDistance(obstacle.shape, at) < off - SAME;
        if (isNear || breachOf(via, obstacle, this.rules) !== null) free[cell] = 0;
      });
    }
  }

  /** Whether a via here stands apart from the net's own pads. */
  isOffPads(at: Point): boolean {
    return this.#pads.every(
      (pad) => shapeDistance(pad.shape, at) >= this.#offOwn && distance(pad.at, at) > OFF_CENTRE + SAME,
    );
  }
}

// Answers

/** The legs of a way, its end included. The last has a single point where the way comes up by a via in its end. */
function pathOf(
  trail: readonly { point: Point; layer: string }[],
  end: readonly Point[],
  drops: boolean,
  tidy: (leg: LayerStep, isLast: boolean) => Point[],
) {
  let leg = { layer: trail[0]!.layer, points: [trail[0]!.point] };
  const path: RouteLeg[] = [leg];
  for (const { point, layer } of trail.slice(1)) {
    const at = roundPoint(point);
    if (layer === leg.layer) leg.points.push(at);
    else {
      leg = { layer, points: [at] };
      path.push({ via: at }, leg);
    }
  }
  leg.points.push(...end);
  const drop = leg.points[leg.points.length - 1]!;

  const cleaned = path.map((step, i): RouteLeg => {
    if ("via" in step) return step;
    const { layer } = step;
    return { layer, points: tidy({ layer, points: withoutIdle(step.points) }, i === path.length - 1) };
  });
  const length = sum(cleaned.map((step) => ("via" in step ? 0 : lineLength(step.points))));
  const vias = cleaned.filter((step) => "via" in step).length;
  return { path: cleaned, length: round6(length), vias: vias + (drops ? 1 : 0), ...(drops && { drop }) };
}

/** Whether two vias that follow each other on a way are nearer than this. */
function hasViasWithin(path: readonly RouteLeg[], least: number): boolean {
  const vias = path.flatMap((step) => ("via" in step ? [step.via] : []));
  return vias.some((via, i) => i > 0 && distance(via, vias[i - 1]!) < least - SAME);
}

/** What a fine pin's own track takes of the room before it, which is twice as wide. */
function laneIn({ net, box }: FilledArea): WayOut {
  const narrow = Math.min(box.x2 - box.x1, box.y2 - box.y1) / 2;
  return { net, shape: { parts: [{ pts: boxCorners(grow(box, -narrow / 2)), radius: 0 }] } };
}

/** A way with its necks; null where it would need one elsewhere than before a pad. */
function neckedPath(
  path: readonly RouteLeg[],
  around: (layer: string) => Surroundings,
  lanes: (layer: string) => WayOut[],
): RouteLeg[] | null {
  const legs = path.map((step): RouteLeg | null => {
    if ("via" in step) return step;
    const necks = around(step.layer).necksOf(step.points, lanes(step.layer));
    return necks && (necks.from || necks.to ? { ...step, necks } : step);
  });
  return legs.every((leg) => leg !== null) ? legs : null;
}

/** A polyline without the points that it passes straight, and without repeated ones. */
function withoutIdle(points: readonly Point[]): Point[] {
  const kept = [points[0]!];
  for (let i = 1; i < points.length; i++) {
    const last = kept[kept.length - 1]!;
    const point = points[i]!;
    const next = points[i + 1];
    if (distance(last, point) <= SAME) continue;
    const cross = next && (point[0] - last[0]) * (next[1] - point[1]) - (point[1] - last[1]) * (next[0] - point[0]);
    if (cross === undefined || Math.abs(cross) > EQUAL) kept.push(point);
  }
  return kept;
}

/** What lies in a corridor, the nearest to an end first. */
function inTheWay(
  obstacles: Obstacles,
  { net, own = [], a, b }: StepConnection,
  layers: readonly string[],
  box: Box,
): string[] {
  const found = new Set(layers.flatMap((layer) => obstacles.near(box, layer)));
  const ends = b ? [a.at, b.at] : [a.at];
  return [...found]
    .filter((obstacle) => ![net, ...own].some((each) => ownCopper(each, obstacle)))
    .filter(({ kind }) => kind !== "hole" && kind !== "edge")
    .map(({ shape, label, net }) => ({ label, net, off: Math.min(...ends.map((end) => shapeDistance(shape, end))) }))
    .sort((one, other) => one.off - other.off)
    .slice(0, 5)
    .map(({ label, net }) => (net === null ? label : `${label} (${net})`));
}

/** All that a route draws. */
export const legsOf = ({ path, drop, more = [], beside = [] }: Drawn): RouteLeg[] => [
  ...[{ path, drop }, ...more].flatMap(({ path, drop }) => (drop ? [...path, { via: drop }] : path)),
  ...beside.flat(),
];

export type Drawn = Pick<RoutedConnection, "path" | "drop" | "more" | "beside">;

/** A drawn path as obstacles for the connections after it. */
export function asObstacles(net: string, path: readonly RouteLeg[], width: number, { size, drill }: ViaSize): Placed[] {
  const write = (at: Point) => roundPoint(at).join(", ");
  return path.flatMap((step) =>
    "via" in step
      ? viaObstacles(net, step.via, size, drill, "step via", [EVERY_LAYER], write)
      : segmentsOf(step, width).flatMap(({ layer, from, to, width }) =>
          trackObstacles(net, layer, [from, to], width, "step track", write),
        ),
  );
}
