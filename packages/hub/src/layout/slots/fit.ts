// Finds places anywhere on a board where a part's copper keeps clear of everything else.

import {
  type BoardFile,
  type CopperShape,
  copperLayers,
  expandLayers,
  type FootprintInfo,
  padShape,
  shapeDistance,
} from "@gavrovesk/kicad/board";
import { childrenOf, glance } from "@gavrovesk/kicad/cst";
import { boardOutline, boxOf, type Forbidden, ruleAreas } from "@gavrovesk/kicad/geometry";
import {
  boxOfShape,
  type ClearanceRules,
  type CopperItem,
  edgeObstacles,
  needFrom,
  type Obstacle,
  Obstacles,
  obstacles,
  padsOfPart,
  shapeGap,
} from "@gavrovesk/kicad/route";
import type { Drawing } from "@gavrovesk/kicad/route/drawings";
import { SpatialIndex } from "@gavrovesk/kicad/spatial";
import { type Box, boxCorners, centreOf, grow } from "@gavrovesk/protocol/box";
import { greatest } from "@gavrovesk/protocol/lists";
import { distance, offset, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { openVias } from "../drained.js";
import { overlaps, rectGap } from "../floorplan/boxes.js";
import { openingsOn } from "../maskopenings.js";
import type { BoardSide } from "../model.js";
import { rule } from "../rules.js";
import { armFields, withArms } from "./antennas.js";
import { acrossFeeds, feedsBeside, WAY_ROUND } from "./feeds.js";
import { TIE_PADS } from "./lines.js";
import { printOn } from "./print.js";
import { roomFor } from "./room.js";
import {
  type Blocker,
  boardTest,
  clearPlaces,
  type Extent,
  isDrilled,
  isWithin,
  movedBox,
  nearest,
  othersAtEdge,
  ROTATIONS,
  SLACK,
  TIGHT_GAP,
  turn,
} from "./taken.js";

export interface FitOptions {
  rules: ClearanceRules;
  side?: BoardSide;
  /** The copper of the pin that it is to be near. */
  near?: readonly Box[];
  /** That pin's net: of the part's pads those on it are to be near, where there are any. */
  nearNet?: string | undefined;
  /** Tracks and vias that will be gone. */
  skip: ReadonlySet<string>;
  /** The nets of the RF setups' antennas. */
  antennas?: readonly string[];
  /** The nets that the part's lines may not cross. */
  feeds?: readonly string[];
  /** Nets that a part reaches anywhere. */
  planeNets: ReadonlySet<string>;
  max?: number;
}

export interface FitSpot {
  at: Point;
  rotation: number;
  side: BoardSide;
  /** From its pads to the nearest others of their nets, summed. */
  netLines: number;
  /** From the copper of its pad that serves that pin, or of its nearest one, to that pin's. */
  fromPin?: number;
  /** Whether the way there crosses a line that none may cross. */
  barred?: boolean;
  /** Whether it covers a text or a logo on the board. */
  covers?: boolean;
  /** Whether its pads stand where the board's drawing leaves the solder mask open. */
  bare?: boolean;
  /** Whether a via's hole would drain one of its pads. */
  drained?: boolean;
}

const FIT_GRID = 0.25;
const FIT_APART = 3;
const FIT_EDGE = 1;
/** A place on a text is as good as one so much farther off, in mm. */
const TEXT_COST = 3;
/** The same for one among bare copper, as along a card's guides. */
const BARE_COST = 10;
/** The same for one with a pad over a via's hole. */
const HOLE_COST = 3;

interface FitPad {
  net: string | null;
  at: Point;
  shape: CopperShape;
  box: Box;
  layers: string[];
  drilled: boolean;
  /** What it keeps from others by itself, as a fiducial does. */
  margin: number;
}

/** Places where a part's courtyard and copper are clear, the nearest to what it connects to first. */
export function fitsFor(board: BoardFile, ref: string, options: FitOptions): FitSpot[] {
  const { near, nearNet, planeNets, skip, antennas, feeds, max = 5 } = options;
  const { footprints, part, box, others, keepouts } = roomFor(board, ref, ", so nothing says how much room it takes.");
  const outline = boardOutline(board).box;
  if (!outline) throw new Error("The board has no outline.");
  const side = options.side ?? part.side;
  const flipped = side !== part.side;

  const standing = withArms(obstacles(board, skip), armFields(board, antennas));
  const isOwn = (one: Obstacle) => one.ref === ref;
  const padHoles = standing.list.filter((one) => one.kind === "hole" && one.ref !== undefined && !isOwn(one));
  const blockers: Blocker[] = [
    ...others.filter((other) => other.side === side).map(({ box }) => ({ box, gap: TIGHT_GAP })),
    ...[...keepouts, ...padHoles.map(({ box }) => box)].map((box) => ({ box, gap: 0 })),
  ];
  const netPads = new Map<string, Point[]>();
  for (const footprint of footprints) {
    if (footprint === part) continue;
    for (const { net, at } of footprint.pads) {
      // A part that waits beside the board says nothing of where it will be.
      if (net === undefined || planeNets.has(net) || !isWithin(outline, at)) continue;
      const known = netPads.get(net);
      if (known) known.push(at);
      else netPads.set(net, [at]);
    }
  }

  const turns = ROTATIONS.map((rotation) => {
    const turned = (point: Point): Point => {
      const [u, v] = offset(part.at, point);
      return flipped ? turn([u, -v], rotation + part.angle) : turn([u, v], rotation - part.angle);
    };
    return {
      rotation,
      box: boxOf(boxCorners(box).map(turned)),
      pads: fitPads(board, part, flipped, turned),
      areas: ownAreas(board, part, flipped, turned),
    };
  });
  const isServing = nearNet !== undefined && turns[0]!.pads.some(({ net }) => net === nearNet);
  const serves = (net: string | null) => !isServing || net === nearNet;
  // Large boards have millions of places, so they are kept as columns of numbers and put in
  // order only as far as needed.
  const [xs, ys, netLines, fromPin, turnOf]: [number[], number[], number[], number[], number[]] = [[], [], [], [], []];
  for (const [t, { box, pads }] of turns.entries()) {
    const targets = pads.map((pad) => ({ ...pad, others: (pad.net !== null && netPads.get(pad.net)) || [] }));
    for (const [x, y] of clearPlaces(box, grow(outline, -FIT_EDGE), FIT_GRID, blockers)) {
      let lines = 0;
      let toPin = Number.POSITIVE_INFINITY;
      for (const { net, at, box, others } of targets) {
        const here: Point = [x + at[0], y + at[1]];
        const to = nearest(here, others);
        if (to) lines += distance(here, to);
        if (!serves(net)) continue;
        for (const pad of near ?? []) toPin = Math.min(toPin, rectGap(movedBox(box, [x, y]), pad));
      }
      xs.push(round3(x));
      ys.push(round3(y));
      netLines.push(round3(lines));
      fromPin.push(toPin === Number.POSITIVE_INFINITY ? 0 : round3(toPin));
      turnOf.push(t);
    }
  }
  const order = leastFirst(
    xs.length,
    (a, b) => fromPin[a]! - fromPin[b]! || netLines[a]! - netLines[b]! || ys[a]! - ys[b]! || xs[a]! - xs[b]! || a - b,
  );

  const fed = feedsBeside({ footprints }, part, feeds, ({ at }) => isWithin(outline, at), side);
  /**
   * Told by the way to the named pin, else by those to the nearest pads of small nets: a rail comes from wherever it
   * is.
   */
  const isBarred = (i: number): boolean => {
    if (!fed) return false;
    const [x, y] = [xs[i]!, ys[i]!];
    const own = turns[turnOf[i]!]!.pads.map(({ net, at, box }) => ({
      net,
      a: [x + at[0], y + at[1]] as Point,
      box: movedBox(box, [x, y]),
      others: (net !== null && netPads.get(net)) || [],
    }));
    const toPin = own.flatMap(({ net, a, box }) =>
      serves(net) ? (near ?? []).map((pad) => ({ a, b: centreOf(pad), gap: rectGap(box, pad) })) : [],
    );
    const lines = own.flatMap(({ a, others }) => {
      const b = others.length < TIE_PADS ? nearest(a, others) : undefined;
      return b ? { a, b } : [];
    });
    return acrossFeeds(fed, near ? [greatest(toPin, ({ gap }) => -gap) ?? []].flat() : lines, []) > 0;
  };
  const figureOf = (i: number) => (near ? fromPin[i]! : netLines[i]!);
  const print = printOn(board, side);
  const covers = (i: number) => {
    const own = movedBox(turns[turnOf[i]!]!.box, [xs[i]!, ys[i]!]);
    return print.some((box) => overlaps(own, box));
  };
  const openings = openingsOn(board, side);
  const isBare = (i: number) =>
    turns[turnOf[i]!]!.pads.some(({ shape, box }) => {
      const [x, y] = [xs[i]!, ys[i]!];
      const isOver = (one: Drawing) =>
        overlaps(movedBox(box, [x, y]), one.box) && shapeGap(movedShape(shape, [x, y]), one.shape) <= 0;
      return openings.some(isOver);
    });
  const holes = new SpatialIndex<CopperItem>();
  for (const via of openVias(board))
    if (!skip.has(via.uuid)) holes.add(via, grow(boxOf(via.points), via.drill / 2), via.layers);
  const isDrained = (i: number) =>
    turns[turnOf[i]!]!.pads.some(({ shape, box, layers, drilled }) => {
      if (drilled || Math.min(box.x2 - box.x1, box.y2 - box.y1) >= rule("LW-611").params.pad) return false;
      const here = movedBox(box, [xs[i]!, ys[i]!]);
      const moved = movedShape(shape, [xs[i]!, ys[i]!]);
      const isIn = (via: CopperItem) =>
        via.layers.some((layer) => layers.includes(layer)) && shapeDistance(moved, via.points[0]!) < via.drill / 2;
      return holes.query(here, null).some(isIn);
    });
  const lateBy = (i: number) =>
    (isBarred(i) ? WAY_ROUND : 0) +
    (covers(i) ? TEXT_COST : 0) +
    (isBare(i) ? BARE_COST : 0) +
    (isDrained(i) ? HOLE_COST : 0);

  // The copper is looked at last, and only where a place could still be offered.
  const isClear = padTest(board, part, standing, options.rules, others);
  const isOnBoard = boardTest(board, part);
  const offered: FitSpot[] = [];
  for (const i of delayed(order, lateBy, figureOf)) {
    const at: Point = [xs[i]!, ys[i]!];
    const { rotation, box, pads, areas } = turns[turnOf[i]!]!;
    if (offered.some((spot) => distance(spot.at, at) < FIT_APART)) continue;
    if (!isOnBoard(movedBox(box, at)) || !pads.every((pad) => isClear(pad, at))) continue;
    if (areas.some((area) => hasCopper(standing, area, at))) continue;
    offered.push({
      at,
      rotation,
      side,
      netLines: netLines[i]!,
      ...(near && { fromPin: fromPin[i]! }),
      ...(isBarred(i) && { barred: true }),
      ...(covers(i) && { covers: true }),
      ...(isBare(i) && { bare: true }),
      ...(isDrained(i) && { drained: true }),
    });
    if (offered.length >= max) break;
  }
  return offered;
}

const movedShape = ({ parts }: CopperShape, [dx, dy]: Point): CopperShape => ({
  parts: parts.map(({ pts, radius }) => ({ pts: pts.map(([x, y]): Point => [x + dx, y + dy]), radius })),
});

/** Numbers in the order of their figures, some of them as though theirs were larger. */
function* delayed(
  order: Iterable<number>,
  lateBy: (item: number) => number,
  figureOf: (item: number) => number,
): Generator<number> {
  const queues: { late: number; items: number[]; next: number }[] = [];
  /** The waiting one that comes first, if it comes before a figure. */
  const dueBefore = (figure: number) => {
    let first: (typeof queues)[number] | undefined;
    let least = figure;
    for (const queue of queues) {
      const item = queue.items[queue.next];
      const own = item === undefined ? least : figureOf(item) + queue.late;
      if (own < least) [first, least] = [queue, own];
    }
    return first?.items[first.next++];
  };
  for (const item of order) {
    for (let due = dueBefore(figureOf(item)); due !== undefined; due = dueBefore(figureOf(item))) yield due;
    const late = lateBy(item);
    if (late === 0) yield item;
    else {
      const queue = queues.find((each) => each.late === late);
      if (queue) queue.items.push(item);
      else queues.push({ late, items: [item], next: 0 });
    }
  }
  for (let due = dueBefore(Infinity); due !== undefined; due = dueBefore(Infinity)) yield due;
}

/** The numbers from 0 up to a count in the order of a comparison, each worked out when it is asked for. */
function* leastFirst(count: number, compare: (a: number, b: number) => number): Generator<number> {
  const heap = Uint32Array.from({ length: count }, (_, i) => i);
  const sink = (from: number, size: number) => {
    const item = heap[from]!;
    let at = from;
    for (let below = 2 * at + 1; below < size; below = 2 * at + 1) {
      if (below + 1 < size && compare(heap[below + 1]!, heap[below]!) < 0) below++;
      if (compare(item, heap[below]!) <= 0) break;
      heap[at] = heap[below]!;
      at = below;
    }
    heap[at] = item;
  };
  for (let i = count >> 1; i-- > 0; ) sink(i, count);
  for (let size = count; size > 0; ) {
    yield heap[0]!;
    heap[0] = heap[--size]!;
    sink(0, size);
  }
}

interface OwnArea {
  points: Point[];
  layers: string[];
  no: Forbidden;
}

/** Where the part itself allows no tracks or vias, as under a sensor. */
function ownAreas(board: BoardFile, part: FootprintInfo, flipped: boolean, turned: (point: Point) => Point): OwnArea[] {
  const copper = copperLayers(board.layers.copper);
  return ruleAreas(board, [part]).flatMap(({ ref, no, points, layers }) =>
    ref !== null && (no.tracks || no.vias)
      ? { points: points.map(turned), layers: layersAfter(layers, flipped, copper), no }
      : [],
  );
}

function hasCopper(standing: Obstacles, { points, layers, no }: OwnArea, at: Point): boolean {
  const pts = points.map(([x, y]): Point => [x + at[0], y + at[1]]);
  const shape = { parts: [{ pts, radius: 0 }] };
  const isBarred = ({ kind }: Obstacle) => (kind === "track" && no.tracks) || (kind === "via" && no.vias);
  return layers.some((layer) =>
    standing.some(boxOf(pts), layer, (one) => isBarred(one) && shapeGap(shape, one.shape) <= 0),
  );
}

const OTHER_SIDE: Readonly<Record<string, string>> = { "F.Cu": "B.Cu", "B.Cu": "F.Cu" };

const layersAfter = (layers: readonly string[], flipped: boolean, copper: readonly string[]): string[] =>
  expandLayers(layers)
    .map((layer) => (flipped ? (OTHER_SIDE[layer] ?? layer) : layer))
    .filter((layer) => copper.includes(layer));

export function fitPads(
  board: BoardFile,
  part: FootprintInfo,
  flipped: boolean,
  turned: (point: Point) => Point,
): FitPad[] {
  const lists = childrenOf(glance(part.node), "pad");
  const copper = copperLayers(board.layers.copper);
  const margins = padsOfPart(board, part.reference).map(({ margin }) => margin);
  return part.pads.map(({ net, type, at, layers }, i) => {
    const shape = {
      parts: padShape(part, lists[i]!).parts.map(({ pts, radius }) => ({ pts: pts.map(turned), radius })),
    };
    return {
      net: net ?? null,
      at: turned(at),
      shape,
      box: boxOfShape(shape),
      layers: layersAfter(layers, flipped, copper),
      drilled: isDrilled({ type }),
      margin: margins[i] ?? 0,
    };
  });
}

/**
 * Whether a pad's copper keeps clear of what stands and isn't its part's own, and of the board's edge, with the part at
 * some place. Drilled pads keep out of the `others` too.
 */
export function padTest(
  board: BoardFile,
  part: FootprintInfo,
  standing: Obstacles,
  rules: ClearanceRules,
  others: readonly Extent[] = [],
) {
  const { clearance, hole = 0 } = rules;
  const edges = new Obstacles();
  for (const { obstacle, layers } of edgeObstacles(board, othersAtEdge(board, part))) edges.add(obstacle, layers);
  const most = Math.max(hole, rules.edge, standing.largestClearance(rules));
  const barred = new Map<string, Obstacle>();
  return ({ net, shape: own, box: ownBox, layers, drilled, margin }: FitPad, at: Point): boolean => {
    const box = movedBox(ownBox, at);
    const shape = movedShape(own, at);
    const isClose = (one: Obstacle) => {
      const isCopper = one.kind !== "hole" && one.kind !== "edge";
      const need = one.kind === "hole" ? hole : Math.max(needFrom(net, one, rules), isCopper ? margin : 0);
      return (one.net === null || one.net !== net) && shapeGap(shape, one.shape) < need - SLACK;
    };
    if (edges.near(grow(box, rules.edge), null).some(isClose)) return false;
    const reach = grow(box, Math.max(most, clearance(net), margin));
    // The edge in there has the part's own cut-outs, which go along with it.
    const isOther = ({ kind, ref }: Obstacle) => kind !== "keepout" && kind !== "edge" && ref !== part.reference;
    const around = (layer: string | null) => standing.near(reach, layer).filter(isOther);
    if (drilled) {
      if (others.some((other) => overlaps(box, other.box))) return false;
      if (around(null).some((one) => one.net !== net && shapeGap(shape, one.shape) < hole)) return false;
    }
    return !layers.some((layer) => {
      // Neighbouring places are mostly barred by the same copper.
      const last = barred.get(layer);
      if (last && isClose(last)) return true;
      const bar = around(layer).find(isClose);
      if (bar) barred.set(layer, bar);
      return bar !== undefined;
    });
  };
}
