// Draws a pair that has no room side by side in front of its pads, as at a chip's fine pins, or whose pads lie crossed:
// each track leaves its pad by itself, and from where there is room for both they run coupled.

import type { Box } from "@gavrovesk/protocol/box";
import { greatest } from "@gavrovesk/protocol/lists";
import { distance, dot, lineLength, offset, type Point } from "@gavrovesk/protocol/point";
import { round6 } from "@gavrovesk/protocol/rounding";
import type { BoardFile } from "../board.js";
import { toPoint } from "../formvalues.js";
import { type ClearanceRules, clearanceBetween, clearanceHits, keepsClear, Obstacles } from "../route/obstacles.js";
import { offsetLine } from "../route/pair.js";
import { along, back, cellsIn, DIRS, octant, roundPoint, unit } from "../route/points.js";
import type { LayerStep } from "../route/tracks.js";
import { boxHolds } from "../spatial.js";
import type { PairConnection } from "./open.js";
import {
  endingAt,
  layerOf,
  middle,
  type PadPair,
  type PairResult,
  padsOfPair,
  pointsOf,
  searchLine,
  type Tracks,
  uncoupled,
  withPads,
} from "./pair.js";
import { add } from "./routes.js";
import { CORRIDORS, type Corridor, route } from "./search.js";
import { newCopper } from "./single.js";
import type { RoutedConnection, RouteStepSpec, StepConnection } from "./types.js";

/** A pair at work. */
interface Fan {
  pair: PairConnection;
  layer: string;
  spec: RouteStepSpec;
  rules: ClearanceRules;
  outline: Box | null;
  around: Obstacles;
  /** The same with the pair's own pads, off which the coupled run keeps. */
  offPads: Obstacles;
  /** How many states all searches looked at. */
  states: number;
}

/** A place from which both tracks can run coupled. */
interface Place {
  at: Point;
  /** The direction in which the pair leaves its pads there. */
  out: number;
  ahead: Point;
  cost: number;
}

/** One that both tracks reach from their pads. */
interface Mouth extends Place {
  /** On which side of the direction P runs, as `offsetLine` takes it. */
  side: 1 | -1;
  /** From there into each pad. */
  tails: readonly [p: LayerStep, n: LayerStep];
}

/** How far from the middle of its pads a pair may close up, and how closely that is looked over, in mm. */
const REACH = 2.5;
const LOOK = 0.5;
/** What a way that is not coupled counts times its length. */
const APART = 3;
/** How many places are tried at each end. */
const MOST_PLACES = 80;
/** How many ways from end to end are drawn, of which the best is taken: some wind round an end. */
const MOST_DRAWN = 10;
/** The most states of one track's way into its pad, of one line between the ends, and of all those lines. */
const TAIL_BUDGET = 3000;
const LINE_BUDGET = 400_000;
const MOST_STATES = 600_000;
/** A line has several places to begin and to end at, so that none is worth a long search. */
const LINES: readonly Corridor[] = [
  { reach: 6, cap: LINE_BUDGET, haste: 1.3, coarse: 1 },
  { reach: 16, cap: LINE_BUDGET, haste: 2, coarse: 2 },
];
const SAME = 1e-6;

export function routeFanned(
  board: BoardFile,
  around: Obstacles,
  pair: PairConnection,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  outline: Box | null,
): PairResult {
  const pads = padsOfPair(board, pair);
  const layer = pads && layerOf(pads, spec, pair.nets);
  if (!layer) return { ok: false, why: "", obstacles: [], states: 0 };
  const [start, goal] = [pads.slice(0, 2) as PadPair, pads.slice(2) as PadPair];
  const clearance = clearanceBetween(...pair.nets, rules);
  const offPads = withPads(around, [start, goal], layer, clearance);
  const fan: Fan = { pair, layer, spec, rules, outline, around, offPads, states: 0 };
  const goals = mouthsOf(fan, goal, middle(start));
  const starts = goals.length > 0 ? mouthsOf(fan, start, middle(goal)) : [];
  const joins = starts
    // Coming in, the pair sees P on the other side than going out.
    .flatMap((from) => goals.flatMap((to) => (from.side === -to.side ? { from, to, cost: from.cost + to.cost } : [])))
    .sort((one, other) => one.cost - other.cost);
  const enough = fan.states + MOST_STATES;
  const drawn: Tracks[] = [];
  for (const { from, to } of joins) {
    if (fan.states > enough || drawn.length === MOST_DRAWN) break;
    const tracks = joined(fan, from, to);
    if (tracks) drawn.push(tracks);
  }
  const routed = greatest(drawn, (tracks) => -costOf(tracks));
  const { states } = fan;
  return routed ? { ok: true, states, routed } : { ok: false, why: "", obstacles: [], states };
}

/** The longer track, its way that is not coupled, and what the other lacks of its length. */
export function costOf([p, n]: Tracks, apart = APART): number {
  const single = Math.max(p.single ?? 0, n.single ?? 0);
  return Math.max(p.length, n.length) + (apart - 1) * single + Math.abs(p.length - n.length);
}

const pitchOf = ({ width, gap }: PairConnection): number => width + gap;
const wholeOf = ({ width, gap }: PairConnection): number => 2 * width + gap;

/** The step's settings for one search on the pair's layer. */
const within = ({ spec, layer }: Fan, budget: number): RouteStepSpec => ({
  ...{ ...spec, layers: [layer], viaBudget: 0 },
  budget: Math.min(budget, spec.budget ?? budget),
});

/** The best place for each direction and each order of the tracks. */
function mouthsOf(fan: Fan, pads: PadPair, to: Point): Mouth[] {
  const found = new Map<string, Mouth>();
  for (const place of placesBy(fan, middle(pads), to))
    for (const side of [1, -1] as const) {
      const key = `${place.out} ${side}`;
      const tails = found.has(key) ? null : tailsOf(fan, place, side, pads);
      if (!tails) continue;
      const longest = Math.max(...tails.map(({ points }) => lineLength(points)));
      found.set(key, { ...place, side, tails, cost: APART * longest + distance(place.ahead, to) });
    }
  return [...found.values()];
}

function placesBy({ pair, layer, rules, outline, offPads }: Fan, from: Point, to: Point): Place[] {
  const [x, y] = from;
  const box = { x1: x - REACH, y1: y - REACH, x2: x + REACH, y2: y + REACH };
  const places = cellsIn(box, from, LOOK).flatMap(([i, j]) => {
    const at = roundPoint([x + i * LOOK, y + j * LOOK]);
    return DIRS.flatMap((_, out): Place[] => {
      const ahead = along(at, out, wholeOf(pair));
      const leadsOff = dot(offset(from, at), unit(out)) > 0;
      if (!leadsOff || !(outline && boxHolds(outline, ahead))) return [];
      return [{ at, out, ahead, cost: APART * distance(from, at) + distance(ahead, to) }];
    });
  });
  const [net, other] = pair.nets;
  const isFree = ({ at, ahead }: Place) => {
    const both = { kind: "segment" as const, net, layer, from: at, to: ahead, width: wholeOf(pair) };
    return clearanceHits(offPads, [both], rules).every((hit) => hit.net === other);
  };
  return places
    .sort((one, other) => one.cost - other.cost)
    .filter(isFree)
    .slice(0, MOST_PLACES);
}

/** The ways of both tracks from a place into their pads, clear of each other. */
function tailsOf(fan: Fan, { at, out, ahead }: Place, side: number, pads: PadPair): Mouth["tails"] | null {
  const { pair, layer, spec, around } = fan;
  const { nets, width } = pair;
  const lines = [side, -side].map((by) => offsetLine([at, ahead], (by * pitchOf(pair)) / 2));
  const others = new Obstacles(around);
  for (const [i, points] of lines.entries()) add(others, { net: nets[i]!, path: [{ layer, points }], width }, spec);
  const tail = (i: 0 | 1): LayerStep | null => {
    const found = search(fan, others, {
      net: nets[i],
      a: { name: nets[i], at: lines[i]![0]!, layers: [layer] },
      b: { name: nets[i], ...pads[i] },
      length: distance(at, pads[i].at),
      width,
      startDir: back(out),
    });
    if (!found || lineLength(found.points) > 2 * REACH) return null;
    // Pulled tight, it may leave the coupled run at a sharp angle.
    const [first, next = first] = found.points;
    return dot(offset(first!, next!), unit(out)) <= SAME ? found : null;
  };
  const p = tail(0);
  if (!p) return null;
  add(others, { net: nets[0], path: [p], width }, spec);
  const n = tail(1);
  return n && [p, n];
}

function search(fan: Fan, others: Obstacles, connection: StepConnection): LayerStep | null {
  const { rules, outline } = fan;
  const near = CORRIDORS.slice(0, 1);
  const found = route(others, connection, within(fan, TAIL_BUDGET), rules, outline, undefined, near);
  fan.states += found.states;
  const leg = found.ok ? found.path[0]! : null;
  return leg && !("via" in leg) ? leg : null;
}

/** Both tracks from pad to pad, coupled between two mouths. */
function joined(fan: Fan, from: Mouth, to: Mouth): Tracks | null {
  const { pair, layer, spec, rules, around, offPads } = fan;
  const { nets, a, b, width, length } = pair;
  const end = ({ at }: Mouth) => ({ name: nets.join("/"), at, layers: [layer] });
  const line: StepConnection = {
    ...{ net: nets[0], a: end(from), b: end(to), length, own: nets, width: wholeOf(pair) },
    ...{ startDir: from.out, endDir: back(to.out), minRun: pitchOf(pair) },
  };
  const { found, states } = searchLine(offPads, line, within(fan, LINE_BUDGET), rules, LINES);
  fan.states += states;
  if (!found.ok) return null;
  const centre = endingAt(to.at, pointsOf(found.path));
  // A straight line may end beside the other mouth, by less than the search's grid tells.
  if (centre.length === 2 && octant(toPoint(from.at), toPoint(to.at)) === null) return null;
  const track = (i: 0 | 1): RoutedConnection => {
    const coupled = offsetLine(centre, ((i === 0 ? from.side : -from.side) * pitchOf(pair)) / 2);
    const [out, into] = [from.tails[i], to.tails[i]];
    const points = [...out.points.toReversed(), ...coupled.slice(1, -1), ...into.points];
    const necks = { ...(out.necks?.to && { from: out.necks.to }), ...(into.necks?.to && { to: into.necks.to }) };
    return {
      ...{ net: nets[i], from: a[i], to: b[i], width, vias: 0, length: round6(lineLength(points)) },
      path: [{ layer, points, ...((necks.from || necks.to) && { necks }) }],
    };
  };
  const [p, n] = [track(0), track(1)];
  const besideP = new Obstacles(around);
  add(besideP, p, spec);
  const isClear = keepsClear(around, newCopper(p, p, spec), rules) && keepsClear(besideP, newCopper(n, n, spec), rules);
  const single = (i: 0 | 1) => lineLength(from.tails[i].points) + lineLength(to.tails[i].points);
  return isClear ? uncoupled([p, n], [single(0), single(1)]) : null;
}
