// Draws an open link of a coupled pair: one search for the centre line, out of the pads of one part and into those of
// the other, and then the two tracks beside it.

import { type Box, boxCorners } from "@gavrovesk/protocol/box";
import { greatest, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, dot, offset, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import type { BoardFile } from "../board.js";
import { EditError } from "../errors.js";
import { toPoint } from "../formvalues.js";
import { boxOf } from "../geometry.js";
import { boxOfShape } from "../route/distance.js";
import { placesOn } from "../route/neck.js";
import { type ClearanceRules, clearanceBetween, Obstacles } from "../route/obstacles.js";
import { type PadRef, padByName, padsOf } from "../route/pads.js";
import { type FittedPair, fittedPair } from "../route/pair.js";
import { along, back, DIRS, intersect, mmOf, roundPoint, unit } from "../route/points.js";
import type { BuiltTrack, RouteLeg } from "../route/tracks.js";
import { boxHolds } from "../spatial.js";
import { COST, dropsBy, wayOf, waysOutCrossed } from "./escapes.js";
import { type PairConnection, refOf } from "./open.js";
import { add, over } from "./routes.js";
import { CORRIDORS, layersOf, offBoard, route, search, sizeOf } from "./search.js";
import type { FilledArea, RoutedConnection, RouteStepSpec, SearchResult, StepConnection } from "./types.js";

export type Tracks = [p: RoutedConnection, n: RoutedConnection];

export type PairResult =
  | { ok: true; states: number; routed: Tracks }
  | {
      ok: false;
      why: string;
      obstacles: string[];
      states: number;
      /**
       * Whether there was a way for the centre line, if not for the tracks beside it; absent where none was looked for.
       */
      hadWay?: boolean;
      /** What may help where nothing else is in the way. */
      remedy?: string;
    };

/** What a pair's tracks get to spread from their pads to their gap, besides the way aside, in mm. */
const SPREAD = 0.25;
/**
 * What a via needs that stands between the pads, as that of a protector's ground pin does: the pair closes up behind
 * it.
 */
const BEHIND = 1;
/** What the search's grid may ask for beside a track, beyond its clearance, in mm. */
const GRID_SLACK = 0.2;
const STEP = 0.05;
const SAME = 1e-9;

type Failed = Extract<PairResult, { ok: false }>;

export function routePair(
  board: BoardFile,
  obstacles: Obstacles,
  pair: PairConnection,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  outline: Box | null,
): PairResult {
  const { nets, a, b, gap } = pair;
  const [refA, refB] = [refOf(a[0]), refOf(b[0])];
  const fail = (why: string, obstacles: string[] = [], states = 0): Failed => ({ ok: false, why, obstacles, states });

  const pads = padsOfPair(board, pair);
  if (!pads) return fail("a pad of the pair is not on the board");
  const off = [...a, ...b].find((_, i) => !(outline && boxHolds(outline, pads[i]!.at)));
  if (off !== undefined) return fail(offBoard(off, outline));
  const layer = layerOf(pads, spec, pair.nets);
  if (layer === undefined)
    return fail(`no layer of the step's (${layersOf(spec, nets[0]).join(", ")}) holds all four of its pads`);
  const clearance = clearanceBetween(...nets, rules);
  if (gap < clearance - SAME) {
    const [whose, remedy] = rules.coupled?.(nets[0])
      ? ["the board's least clearance", "give the pair a gap of that or more"]
      : ["its nets' clearance", "set the class's clearance to the gap or less"];
    return fail(`its gap (${gap} mm) is under ${whose} (${clearance} mm), so its own tracks would fail DRC; ${remedy}`);
  }

  const [start, goal] = [pads.slice(0, 2) as PadPair, pads.slice(2) as PadPair];
  const way = offset(middle(start), middle(goal));
  const [out, into] = [leaving(start, way), leaving(goal, way)];
  if (out === null || into === null) return fail(`its pads at ${refA} or ${refB} are not square to a multiple of 45°`);
  const draw = (out: number, into: number, offPads: boolean, behind = 0) =>
    drawPair(board, obstacles, pair, spec, rules, { layer, start, goal, out, into, offPads, behind });
  if (side(start, out) === side(goal, into)) {
    const short = draw(out, into, false);
    if (short.ok) return short;
    if (!short.hadWay) {
      const late = short.states > 0 ? draw(out, into, false, BEHIND) : short;
      return late.ok ? { ...late, states: short.states + late.states } : short;
    }
    const long = draw(out, into, true);
    return { ...(long.ok ? long : short), states: short.states + long.states };
  }
  // On the straight way P and N would cross, so the pair comes round to the far side of one end's pads.
  const aroundGoal = draw(out, back(into), true);
  if (aroundGoal.ok) return aroundGoal;
  const aroundStart = draw(back(out), into, true);
  const states = aroundGoal.states + aroundStart.states;
  if (aroundStart.ok) return { ...aroundStart, states };
  const why =
    `P and N swap sides between ${refA} and ${refB}, and no way leads round to the far side of either's pads ` +
    `(${aroundGoal.why})`;
  return { ...fail(why, aroundGoal.obstacles, states), hadWay: false, remedy: "turn one of the parts" };
}

/**
 * So short a link may run as two single tracks, in mm, besides what these take to close up from pads that stand wide
 * apart: between a socket and its protection there is no room to couple them.
 */
const SHORT = 5;
/** A pair that runs so many times as far as its pads lie apart has been left a way round others. */
export const ROUND = 2;

/**
 * Draws both tracks of a short link one by one, on one layer; or neither. The one that is drawn first may
 * leave the other a long way round, so that each is once; and none goes far for the ways out of other pins
 * where vias lead these out, too.
 */
export function routeApart(
  board: BoardFile,
  obstacles: Obstacles,
  pair: PairConnection,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  outline: Box | null,
): PairResult {
  const { nets, a, b, width, length } = pair;
  let states = 0;
  const fail = (): PairResult => ({ ok: false, why: "", obstacles: [], states });
  const pads = padsOfPair(board, pair);
  const layer = pads && layerOf(pads, spec, pair.nets);
  if (!layer) return fail();
  if (!isShort(length, pads)) return fail();
  const areas = [...(spec.areas ?? []), ...[a, b].flatMap((ends) => roomBetween(board, ends))];
  const draw = (around: Obstacles, i: 0 | 1, areas: readonly FilledArea[]): RoutedConnection | null => {
    const one = { ...spec, layers: [layer], viaBudget: 0, areas };
    const [net, from, to] = [nets[i], a[i], b[i]];
    const connection = { net, a: { name: from, ...pads[i]! }, b: { name: to, ...pads[i + 2]! }, length, width };
    const found = route(around, connection, one, rules, outline, undefined, CORRIDORS.slice(0, 1));
    states += found.states;
    return found.ok ? { net, from, to, path: found.path, length: found.length, vias: 0, width } : null;
  };
  const both = (i: 0 | 1, areas: readonly FilledArea[]): Tracks[] => {
    const first = draw(obstacles, i, areas);
    if (!first) return [];
    const around = new Obstacles(obstacles);
    add(around, first, spec);
    const second = draw(around, i === 0 ? 1 : 0, areas);
    return second ? [i === 0 ? [first, second] : [second, first]] : [];
  };
  const straight = Math.max(...[0, 1].map((i) => distance(pads[i]!.at, pads[i + 2]!.at)));
  const drawn = [...both(0, areas), ...both(1, areas)];
  let closes: string[] = [];
  if (outline && drawn.every((tracks) => longest(tracks) > ROUND * straight)) {
    const others = areas.filter(({ isWayOut }) => !isWayOut);
    const shorter = [...both(0, others), ...both(1, others)].sort((one, other) => longest(one) - longest(other));
    const open = shorter.find((tracks) => {
      const around = over(obstacles, tracks, spec);
      const pins = dropsBy(board, waysOutCrossed(tracks, spec), spec, outline).filter(
        (out) => !wayOf(board, around, out, spec, rules, outline).ok,
      );
      if (closes.length === 0) closes = unique(pins.map(({ net, a }) => `${a.name} (${net})`));
      return pins.length === 0;
    });
    if (open) drawn.push(open);
  }
  const best = greatest(drawn, (tracks) => -longest(tracks));
  if (!best) return fail();
  const [p, n] = uncoupled(best, [best[0].length, best[1].length]);
  const isRound = closes.length > 0 && longest(best) > ROUND * straight;
  return { ok: true, states, routed: [isRound ? { ...p, closes } : p, n] };
}

/** Whether a link may run as two single tracks from pad to pad. */
export function isShort(length: number, pads: readonly PadRef[]): boolean {
  const apart = sum([0, 2].map((i) => distance(pads[i]!.at, pads[i + 1]!.at)));
  return length <= SHORT + apart / 2;
}

export const longest = (tracks: Tracks): number => Math.max(...tracks.map(({ length }) => length));

/** Both tracks of a pair that is coupled in part at most; `single` tells how much of each runs by itself, in mm. */
export const uncoupled = ([p, n]: Tracks, single: readonly [p: number, n: number]): Tracks => [
  { ...p, apart: "first", single: round3(single[0]) },
  { ...n, apart: "second", single: round3(single[1]) },
];

/** How closely a track is looked over for a place where it comes back to itself, and after what way, in mm. */
const LOOK = 0.1;
const WAY = 1.5;

/** Whether a track runs back beside itself, as into a pad that its pair has passed. */
export function foldsBack({ path, width = 0 }: Pick<RoutedConnection, "path" | "width">): boolean {
  const places = placesOn(pointsOf(path), LOOK);
  return places.some((at, i) => places.slice(i + WAY / LOOK).some((later) => distance(at, later) < width + LOOK / 2));
}

/** The room that a pad between those of a pair needs for a way of its own, in mm. */
const ROOM = 1.2;

function roomBetween(board: BoardFile, [p, n]: readonly [string, string]): FilledArea[] {
  const own = [p, n].map((name) => padByName(board, name));
  const { x1, y1, x2, y2 } = boxOf(own.map(({ at }) => at));
  const [wide, high] = x2 - x1 > y2 - y1 ? [0, ROOM] : [ROOM, 0];
  return padsOf(board).flatMap(({ ref, net, at, box, layers }) => {
    if (ref !== refOf(p) || net === null || own.some((pad) => pad.net === net)) return [];
    if (!boxHolds({ x1: x1 - SAME, y1: y1 - SAME, x2: x2 + SAME, y2: y2 + SAME }, at)) return [];
    const room = { x1: box.x1 - wide, y1: box.y1 - high, x2: box.x2 + wide, y2: box.y2 + high };
    return layers.map((layer) => ({ net, layer, polygon: boxCorners(room), box: room, cost: COST }));
  });
}

/** How a pair runs from its first pads to its last. */
interface Way {
  layer: string;
  start: PadPair;
  goal: PadPair;
  /** The directions in which the pair leaves its first pads and comes into its last. */
  out: number;
  into: number;
  /** Whether the centre line keeps off the pair's own pads. It then takes more room in front of them. */
  offPads: boolean;
  /** How much farther from its pads the pair closes up, in mm. */
  behind: number;
}

function drawPair(
  board: BoardFile,
  obstacles: Obstacles,
  { nets, a, b, width, gap, length }: PairConnection,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  { layer, start, goal, out, into, offPads, behind }: Way,
): PairResult {
  const fail = (why: string, obstacles: string[], states: number, hadWay: boolean): PairResult => ({
    ok: false,
    why,
    obstacles,
    states,
    hadWay,
  });
  const pitch = width + gap;
  const whole = 2 * width + gap;
  const room = behind + (offPads ? Math.max(SPREAD, whole / 2 + GRID_SLACK) : SPREAD);
  const end = (name: string, at: Point) => ({ name, at, layers: [layer] });
  const line: StepConnection = {
    net: nets[0],
    a: end(`${nets.join("/")} out of ${refOf(a[0])}`, along(middle(start), out, spread(start, out, pitch, room))),
    b: end(`${nets.join("/")} into ${refOf(b[0])}`, along(middle(goal), into, -spread(goal, into, pitch, room))),
    length,
    own: nets,
    width: whole,
    startDir: out,
    endDir: into,
    minRun: pitch,
  };
  const { found, states } = searchLine(
    offPads ? withPads(obstacles, [start, goal], layer) : obstacles,
    line,
    { ...spec, layers: [layer], viaBudget: 0 },
    rules,
  );
  if (!found.ok) {
    const inTheWay = found.obstacles.filter((label) => label !== OWN_PADS);
    return fail(found.why, inTheWay, states, false);
  }
  const centre = endingAt(line.b!.at, pointsOf(found.path));

  let built: FittedPair;
  try {
    const size = { width, gap, via: sizeOf(spec, nets[0]).via, neck: spec.neck };
    built = fittedPair(board, { nets, layer, centre, from: a, to: b, ...size }, obstacles, rules);
  } catch (error) {
    if (!(error instanceof EditError)) throw error;
    return fail(`no room to bend both tracks between ${refOf(a[0])} and ${refOf(b[0])}`, [], states, true);
  }
  const tracks = [built.p, built.n];
  const { hits, necked } = built;
  if (hits[0]) {
    const { gap, obstacle, at } = hits[0];
    const named = [...new Set(hits.map(({ obstacle }) => obstacle))].slice(0, 5);
    const why = `its tracks come ${gap} mm from ${obstacle} at ${roundPoint(at).join(", ")}`;
    return fail(why, named, states, true);
  }
  const routed = (i: 0 | 1): RoutedConnection => ({
    net: nets[i],
    from: a[i],
    to: b[i],
    ...drawn(tracks[i]!, width),
    vias: 0,
    width,
  });
  return {
    ok: true,
    states,
    routed: [
      { ...routed(0), pair: { nets, layer, centre, from: a, to: b, necked } },
      { ...routed(1), coupled: nets[0] },
    ],
  };
}

export type PadPair = [p: PadRef, n: PadRef];

/** The first layer of a pair's nets that holds all of its pads. */
export const layerOf = (pads: readonly PadRef[], spec: RouteStepSpec, [net]: PairConnection["nets"]) =>
  layersOf(spec, net).find((layer) => pads.every(({ layers }) => layers.includes(layer)));

export function padsOfPair(board: BoardFile, { a, b }: PairConnection): PadRef[] | null {
  try {
    return [...a, ...b].map((name) => padByName(board, name));
  } catch (error) {
    if (error instanceof EditError) return null;
    throw error;
  }
}

export function searchLine(
  obstacles: Obstacles,
  line: StepConnection,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  corridors = CORRIDORS,
) {
  let states = 0;
  let found: SearchResult | undefined;
  for (const corridor of corridors) {
    found = search(obstacles, line, spec, rules, corridor, 1, undefined);
    states += found.states;
    if (found.ok) break;
  }
  return { found: found!, states };
}

/** The points of a path on one layer. */
export const pointsOf = (path: readonly RouteLeg[]): Point[] => {
  const points = path.flatMap((step) => ("via" in step ? [] : step.points));
  return points.filter((point, i) => i === 0 || distance(points[i - 1]!, point) > SAME);
};

const drawn = ({ segments, length }: BuiltTrack, usual: number) => ({
  path: segments.map(({ layer, from, to, width }): RouteLeg => {
    const neck = width < usual && { necks: { from: { width, length: distance(from, to) } } };
    return { layer, points: [from, to], ...neck };
  }),
  length,
});

/**
 * A line whose last run leads exactly to its end, which the search's grid may miss: the pads
 * beside fine pins ask for that.
 */
export function endingAt(end: Point, line: Point[]): Point[] {
  const [before, corner, last] = line.slice(-3);
  const moved = last && intersect(toPoint(before!), offset(before!, corner!), toPoint(end), offset(corner!, last));
  return moved ? [...line.slice(0, -2), mmOf(moved), end] : line;
}

const OWN_PADS = "the pair's own pads";

/**
 * The obstacles with the pair's own pads, over which its centre line would run: each track may touch only its own.
 * `off` is how far the line keeps off them.
 */
export function withPads(under: Obstacles, ends: readonly PadPair[], layer: string, off = 0): Obstacles {
  const all = new Obstacles(under);
  for (const [p, n] of ends) {
    const parts = [...p.shape.parts, ...n.shape.parts, { pts: [p.at, n.at], radius: 0 }];
    const shape = { parts: parts.map((part) => ({ ...part, radius: part.radius + off })) };
    const pads = { kind: "keepout" as const, net: null, label: OWN_PADS, at: p.at, shape, smd: null };
    all.add({ ...pads, box: boxOfShape(shape), blocks: { tracks: true, vias: true } }, [layer]);
  }
  return all;
}

// Directions

export const middle = ([p, n]: PadPair): Point => [(p.at[0] + n.at[0]) / 2, (p.at[1] + n.at[1]) / 2];

/** The direction whose unit vector this is, within 0.001. */
export function dirIndex([x, y]: Point): number | null {
  const found = DIRS.findIndex((_, direction) => {
    const [ux, uy] = unit(direction);
    return Math.abs(ux - x) <= 0.001 && Math.abs(uy - y) <= 0.001;
  });
  return found < 0 ? null : found;
}

/** The direction square to two pads that does not point against the way. */
function leaving([p, n]: PadPair, way: Point): number | null {
  const [dx, dy] = offset(p.at, n.at);
  const length = Math.hypot(dx, dy);
  if (length < SAME) return null;
  const normal: Point = [dy / length, -dx / length];
  return dirIndex(dot(normal, way) < 0 ? [-normal[0], -normal[1]] : normal);
}

/** On which side of a direction N lies from P. */
function side([p, n]: PadPair, direction: number): number {
  const [ux, uy] = unit(direction);
  const [dx, dy] = offset(p.at, n.at);
  return Math.sign(ux * dy - uy * dx);
}

/** How far from its pads' middle the centre line begins. */
function spread(pads: PadPair, direction: number, pitch: number, room: number): number {
  const [ux, uy] = unit(direction);
  const extents = pads.map(({ shape }) => {
    const { x1, y1, x2, y2 } = boxOfShape(shape);
    return (Math.abs(ux) * (x2 - x1) + Math.abs(uy) * (y2 - y1)) / 2;
  });
  const aside = Math.abs(distance(pads[0].at, pads[1].at) - pitch) / 2;
  return Math.ceil((Math.max(...extents) + aside + room) / STEP - SAME) * STEP;
}
