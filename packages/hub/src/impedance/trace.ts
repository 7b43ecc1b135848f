// The first half of the board's check, which runs in a thread: each line is followed along its copper and cut into
// sections of one cross-section. Nothing is solved here, so the thread is soon free again.

import { type BoardFile, copperLayers, segmentDistance, shapeDistance } from "@gavrovesk/kicad/board";
import { islandsByNet } from "@gavrovesk/kicad/connectivity";
import { boxOf } from "@gavrovesk/kicad/geometry";
import {
  type NetPad,
  type NetPiece,
  type NetRoute,
  type NetStub,
  netRoute,
  routeLength,
} from "@gavrovesk/kicad/netpath";
import { type Obstacle, obstacles } from "@gavrovesk/kicad/route";
import { readStackup } from "@gavrovesk/kicad/stackup";
import { FORMATS } from "@gavrovesk/kicad/versions";
import { grow } from "@gavrovesk/protocol/box";
import type { Gaps } from "@gavrovesk/protocol/impedance";
import { oldBoardText } from "@gavrovesk/protocol/kicad/loose";
import { isGround, netSpelling } from "@gavrovesk/protocol/kicad/nets";
import { isByPads } from "@gavrovesk/protocol/layout/status";
import { greatest, sortedNames, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { type BoardStackup, calcLayers } from "@gavrovesk/protocol/stackup";
import type { ControlledLine, LineReport, SectionReport } from "@gavrovesk/protocol/wire/impedance";
import { lineOf } from "../layout/checks/routing/arms.js";
import { padsIn } from "../layout/checks/routing/flow.js";
import { copperOf, lengthOf as segsLength } from "../layout/checks/routing/nets.js";
import { copperByNet, padsByNet } from "../layout/checks/survey.js";
import type { LayoutFacts } from "../layout/context.js";
import type { LayoutRecord } from "../layout/model.js";
import { controlledLines, type LineClass, linesOfNets } from "./lines.js";
import { pairRoutes } from "./pair.js";
import { planesRound } from "./planes.js";
import { inSteps, runsBy } from "./runs.js";
import {
  chords,
  groundGaps,
  type LineSample,
  meanGaps,
  NEAR,
  normalOf,
  partnerFaults,
  type Surroundings,
  samplesOf,
  type Way,
} from "./samples.js";

export interface TracedBoard {
  stackup: BoardStackup;
  lines: TracedLine[];
}

export interface TracedLine {
  /** All but what takes a field solve. */
  report: LineReport;
  hasTracks: boolean;
  ends: EndPad[];
  /** What keeps ground off one of its sides, and where: other parts' pads and others' tracks. */
  beside: { at: Point; what: string }[];
  /**
   * Where the pour keeps off a side since a part leads from the line to ground there, as a match's capacitor is meant
   * to, or since the ground pin beside the line's own stands there.
   */
  shunted: Point[];
  /** How far the plane narrows beside it, and where first. */
  narrow: { length: number; at: Point } | null;
  /** The ground under it. */
  ground: string | null;
  /** The supplies whose planes are its reference, as "In2.Cu (+5V)". */
  supplies: string[];
  /** Where only the pair's other track loses its plane. */
  partnerFaults: ReturnType<typeof partnerFaults>;
}

/** With the coplanar ground beside it. */
export interface EndPad extends Gaps {
  name: string;
  at: Point;
  layer: string;
  /** Of the copper there: its narrower side, or a track over it that is wider. */
  width: number;
  /** Whether that is a track's. */
  covered: boolean;
  /** The layer under a pad on the front or the back. */
  ref: string | null;
}

export interface LineChoice {
  /** Only the lines of these nets, when there are any. */
  nets?: readonly string[];
  /** Also those of them that have no target. */
  uncontrolled?: boolean;
}

/**
 * A study of the walk: the lines of the plan's classes or, while none has a target, of the proposed ones. A net that is
 * in one of the plan's is left without. Null without a board.
 */
export function traceDesign(
  { board }: LayoutFacts,
  { classes }: LayoutRecord,
  proposal: readonly LineClass[],
  choice: LineChoice,
) {
  const planned = new Set(classes.flatMap(({ nets }) => nets));
  const isFree = (net: string) => !planned.has(net);
  const rows = classes.some(({ target }) => target)
    ? classes
    : proposal.map((row) => ({
        ...row,
        nets: row.nets.filter(isFree),
        pairs: row.pairs.filter((pair) => pair.every(isFree)),
      }));
  const from = controlledLines(rows).length === 0 ? "none" : rows === classes ? "layout" : "proposal";
  // Lines are followed from one part's pad to another's.
  if (board && from !== "none" && board.version < FORMATS.board[8]) throw new Error(oldBoardText(board.file));
  return board && ({ from, traced: traceLines(board, rows, choice) } as const);
}

/** The controlled lines of a class table. */
export function traceLines(board: BoardFile, rows: readonly LineClass[], choice: LineChoice = {}): TracedBoard {
  const { uncontrolled } = choice;
  const nets = choice.nets?.length ? choice.nets.map(netSpelling(board.netNames())) : [];
  const measured = (net: string) => uncontrolled === true && board.netNames().includes(net);
  const lines = nets.length > 0 ? linesOfNets(rows, nets, measured) : controlledLines(rows);
  const stackup = readStackup(board);
  if (lines.length === 0) return { stackup, lines: [] };
  const around = surroundings(board, stackup);
  return { stackup, lines: lines.map((line) => traceLine(board, around, line)) };
}

export const surroundings = (board: BoardFile, stackup = readStackup(board)): Surroundings => ({
  copper: copperLayers(board.layers.copper),
  layers: calcLayers(stackup) ?? null,
  planes: planesRound(board),
});

/**
 * The way of a line's net, and that of the other one of a pair. Their paths are empty where
 * the copper joins no two pads.
 */
export type LineRoutes = [NetRoute, NetRoute?];

export const lineRoutes = (board: BoardFile, { nets, pair }: Pick<ControlledLine, "nets" | "pair">): LineRoutes =>
  pair ? pairRoutes(board, pair) : [netRoute(board, nets[0]!, { items: copperByNet(board).get(nets[0]!) ?? [] })];

/** Cuts ways of a line into sections of one cross-section. */
export function cutLine(around: Surroundings, line: ControlledLine, ways: readonly Way[], partner?: Way) {
  const walked = ways.map((way) => samplesOf(around, way, partner));
  const samples = walked.flat();
  const gaps = partner ? heldGaps(samples, line.gap) : [];
  const sections = walked.map((own) =>
    runsBy(own, (sample) => geometryOf(sample, gaps)).map((run) => sectionOf(run, partner !== undefined, gaps)),
  );
  return { samples, gaps, sections };
}

function traceLine(board: BoardFile, around: Surroundings, line: ControlledLine): TracedLine {
  const [route, partner] = lineRoutes(board, line);
  const routed = route.path.length > 0;
  const gone = routed ? [] : line.nets.filter((net) => !padsByNet(board).has(net));
  const open = routed ? openPads(board, route, partner) : [];
  const isReached = ({ to }: NetStub) => to.length === 0 || !to.every((pad) => open.includes(pad));
  const { samples, gaps, sections: byWay } = cutLine(around, line, routed ? [route] : [], partner);
  const sections = byWay.flat();
  const narrow = samples.filter((sample) => sample.narrow && !sample.launch);
  return {
    report: {
      line,
      length: round3(routeLength(route)),
      vias: route.vias.length + (partner?.vias.length ?? 0),
      layers: [...new Set(route.path.map(({ layer }) => layer))],
      refChanges: sections.filter(({ refs }, i) => i > 0 && `${refs}` !== `${sections[i - 1]!.refs}`).length,
      ...(routed && partner
        ? pairFigures(route, partner, samples, gaps)
        : { coupled: null, uncoupled: null, skew: null }),
      // What is missing has a length, too.
      ...(open.length > 0 && { open, skew: null }),
      stubs: [
        ...(routed ? withoutArm(board, route).filter(isReached) : []),
        ...(partner?.stubs ?? []).filter(isReached).map((stub) => ({ ...stub, net: partner!.net })),
      ],
      launches: [],
      sections,
      z: null,
      whole: null,
      status: routed ? "measured" : "unrouted",
      ...(gone.length > 0 && { gone }),
    },
    hasTracks: route.pieces.length > 0,
    ends: (route.ends ?? []).map((pad) => endPad(pad, route, around)),
    beside: samples.flatMap((sample) =>
      line.pair || sample.gMax === undefined ? [] : besideOf(board, line.nets, sample),
    ),
    shunted: line.pair ? [] : shuntedAt(board, around, route, samples),
    narrow: narrow[0] ? { length: stepsOf(narrow), at: narrow[0].at } : null,
    ground: samples.flatMap(({ at, refs }) => groundAt(around, at, refs))[0] ?? null,
    supplies: unique(samples.flatMap((sample) => (sample.launch ? [] : sample.supplies))),
    partnerFaults: routed && partner?.ends ? partnerFaults(around, route, partner, samples) : [],
  };
}

/** The pads of a line's nets that lie in other pieces of their copper than its way does. */
const openPads = (board: BoardFile, ...routes: (NetRoute | undefined)[]): string[] =>
  routes.flatMap((route) => {
    const isEnd = ({ id }: { id: string }) => route!.ends?.some(({ name }) => name === id);
    const pieces = route ? (islandsByNet(board, [route.net]).get(route.net) ?? []).map(padsIn) : [];
    return route?.ends
      ? sortedNames(
          pieces
            .filter((pads) => !pads.some(isEnd))
            .flat()
            .map(({ id }) => id),
        )
      : [];
  });

/** Ground vias find room beside a line where no other copper stands so near, in mm. */
const BESIDE = 0.8;
const COPPER: ReadonlySet<Obstacle["kind"]> = new Set(["pad", "track", "via"]);

/** All copper that stands so near, the line's own and ground included. */
function copperBeside(board: BoardFile, { at, layer, w }: LineSample): Obstacle[] {
  const reach = w / 2 + BESIDE;
  return obstacles(board)
    .near(grow(boxOf([at]), reach), layer)
    .filter(({ kind, shape }) => COPPER.has(kind) && shapeDistance(shape, at) < reach);
}

function besideOf(board: BoardFile, nets: readonly string[], sample: LineSample): TracedLine["beside"] {
  const near = copperBeside(board, sample).filter(({ net }) => net === null || !(nets.includes(net) || isGround(net)));
  const pads = near.filter(({ kind }) => kind === "pad");
  return (pads.length > 0 ? pads : near).map(({ ref, net }) => {
    return { at: sample.at, what: ref ?? (net === null ? "copper without a net" : `the copper of ${net}`) };
  });
}

function shuntedAt(
  board: BoardFile,
  around: Surroundings,
  { pads }: NetRoute,
  samples: readonly LineSample[],
): Point[] {
  const shunts = new Map(pads.map(({ ref, shunt }) => [ref, shunt]));
  return samples.flatMap((sample) => {
    if (sample.gMax === undefined) return [];
    const isBare = bareSide(around, sample);
    const keepsOff = ({ kind, net, ref = "", at }: Obstacle) =>
      kind === "pad" && isGround(net ?? "") && shunts.has(ref) && (shunts.get(ref) || isBare(at));
    return copperBeside(board, sample).some(keepsOff) ? [sample.at] : [];
  });
}

/** Tells which places lie on the side of a line where the ground beside it is farther off. */
function bareSide(around: Surroundings, sample: LineSample): (place: Point) => boolean {
  const { at, normal, refs } = sample;
  const [left, right] = [1, -1].map((side) => groundGaps(around, sample, refs, [side]).g ?? Number.POSITIVE_INFINITY);
  const bare = left! > right! ? 1 : -1;
  return ([x, y]) => bare * ((x - at[0]) * normal[0] + (y - at[1]) * normal[1]) > 0;
}

const groundAt = ({ planes }: Surroundings, at: Point, refs: readonly string[]): string[] =>
  refs.flatMap((ref) => planes.grounds(ref)?.netAt(at) ?? []);

/**
 * An antenna drawn in tracks is no stub of the line that feeds it. The branch that leads to it is
 * as long as its arm, or longer.
 */
function withoutArm(board: BoardFile, { net, stubs }: NetRoute): NetStub[] {
  if (stubs.length === 0) return stubs;
  const copper = copperOf(board, net);
  const arm = segsLength(copper.segs) - segsLength(lineOf(board, copper));
  return arm > LEAST_ARM ? stubs.filter(({ length }) => length < arm) : stubs;
}

/** In mm. What goes on for less past the planes is a stub that ends over a void in them. */
const LEAST_ARM = 5;

const stepsOf = (samples: readonly LineSample[]) => samples.reduce((sum, { step }) => sum + step, 0);

/** Of a pair's length. What is held for less is a way round something. */
const HELD = 0.25;

/**
 * The planned gap of a pair, and any other that it holds; of one that holds none, as arcs round different centres do,
 * that which the greatest length of its tracks comes near.
 */
function heldGaps(samples: readonly LineSample[], planned: number | null): number[] {
  const lengths = new Map<number, number>();
  for (const { s, w, step } of samples)
    if (s !== null && s > 0 && s < NEAR * w) lengths.set(round3(s), (lengths.get(round3(s)) ?? 0) + step);
  const least = HELD * stepsOf(samples);
  const isHeld = (gap: number, on = samples) => stepsOf(on.filter((sample) => isAt(sample, gap))) >= least;
  const gaps = planned === null ? [] : [planned];
  const found = [...lengths].sort((a, b) => b[1] - a[1]).map(([gap]) => gap);
  // What is at one gap makes no other of those that are nearly the same.
  let others = samples.filter((sample) => !gaps.some((gap) => isAt(sample, gap)));
  for (const gap of found) {
    if (!isHeld(gap, others)) continue;
    gaps.push(gap);
    others = others.filter((sample) => !isAt(sample, gap));
  }
  if (gaps.some((gap) => isHeld(gap))) return gaps;
  // A chip's pads all have the same one.
  const tracks = samples.filter(({ covered }) => !covered);
  const near = (gap: number) => stepsOf(tracks.filter((sample) => isAt(sample, gap)));
  const nearest = greatest(found, near);
  return nearest === undefined ? gaps : [...gaps, nearest];
}

const isAt = ({ s }: LineSample, gap: number) => s !== null && Math.abs(s - gap) <= Math.max(0.01, 0.05 * gap);

/** Near enough to one of the pair's gaps to be solved as a pair. The coupled length is counted more strictly. */
const isCoupled = ({ s }: LineSample, gaps: readonly number[]) =>
  s !== null && gaps.some((gap) => Math.abs(s - gap) <= 0.3 * gap + 0.01);

function pairFigures(route: NetRoute, partner: NetRoute, samples: readonly LineSample[], gaps: readonly number[]) {
  const atGap = (sample: LineSample) => gaps.some((gap) => isAt(sample, gap));
  return {
    coupled: round3(stepsOf(samples.filter(atGap))),
    uncoupled: round3(stepsOf(samples.filter((sample) => !atGap(sample)))),
    skew: { mm: round3(Math.abs(routeLength(route) - routeLength(partner))), ps: null },
  };
}

/** Gaps to the ground are cut into steps of a tenth, and on the farther side, which counts for little, of a third. */
const NEARER = 0.1;
const FARTHER = 0.3;

function geometryOf(sample: LineSample, gaps: readonly number[]): string {
  const { layer, refs, w, covered, apart, g, gMax, launch, antenna, problem } = sample;
  const inTenths = (size: number) => Math.round(Math.log(size) / NEARER);
  const sizes = [
    // A round pad's changes with every step.
    covered ? `pad ${inTenths(w)}` : inSteps(w, 0.0005),
    isCoupled(sample, gaps) ? (covered ? inTenths(apart!) : inSteps(apart, 0.002)) : null,
    g && inTenths(g),
  ];
  const farther = gMax === undefined ? "even" : gMax && Math.round(Math.log(gMax) / FARTHER);
  return JSON.stringify([layer, refs, sizes, farther, launch, antenna, problem && isByPads(problem)]);
}

/** Some three degrees. */
const TURN = 0.05;

function turnsOf(run: readonly LineSample[]): Point[] {
  let heading = run[0]!.normal;
  return run.flatMap(({ at, normal }) => {
    if (distance(normal, heading) < TURN) return [];
    heading = normal;
    return [at];
  });
}

function sectionOf(run: readonly LineSample[], isPair: boolean, gaps: readonly number[]): SectionReport {
  const first = run[0]!;
  const { layer, refs, covered, launch, antenna, problem } = first;
  const length = stepsOf(run);
  const mean = (size: (sample: LineSample) => number) =>
    round3(run.reduce((sum, sample) => sum + size(sample) * sample.step, 0) / length);
  const coupled = isCoupled(first, gaps);
  const single = refs.length > 1 ? "stripline" : first.g === null ? "microstrip" : "cpwg";
  const turns = turnsOf(run);
  return {
    layer,
    refs,
    structure: refs.length === 0 ? "none" : coupled ? `diff-${single}` : single,
    from: first.at,
    to: run.at(-1)!.at,
    ...(turns.length > 0 && { turns }),
    length: round3(length),
    w: mean(({ w }) => w),
    ...(covered && { onPad: true }),
    s: coupled ? mean(({ apart }) => apart!) : null,
    ...meanGaps(run),
    ...(antenna !== undefined && { antenna }),
    kind: launch ? "launch" : !isPair ? "line" : coupled ? "coupled" : "uncoupled",
    z: null,
    problem,
  };
}

function endPad({ name, at, layers, size }: NetPad, { pieces, path }: NetRoute, around: Surroundings): EndPad {
  const layer = layers.find((one) => one === "F.Cu" || one === "B.Cu") ?? layers[0]!;
  const inward =
    layer === "F.Cu" ? around.copper.slice(1) : layer === "B.Cu" ? around.copper.slice(0, -1).reverse() : [];
  // Each plane has a hole round a drilled pad.
  const isUnder = (one: string) => layers.length > 1 || around.planes.references(one)?.holds(at);
  const ref = inward.find(isUnder);
  const own = Math.min(...size);
  const isOver = ({ pts, width }: NetPiece) =>
    chords(pts).some((ends) => segmentDistance(at, ...ends) <= (width - own) / 2);
  const over = pieces.filter((piece) => piece.layer === layer && isOver(piece));
  const w = Math.max(own, ...over.map(({ width }) => width));
  const run = path.flatMap(({ pts }) => chords(pts)).filter(([a, b]) => distance(a, b) > 0);
  const nearest = greatest(run, (ends) => -segmentDistance(at, ...ends));
  const gaps = nearest
    ? groundGaps(around, { at, normal: normalOf(nearest), layer, w }, ref ? [ref] : [], [1, -1])
    : { g: null };
  return { name, at, layer, width: round3(w), covered: w > own, ...meanGaps([{ ...gaps, step: 1 }]), ref: ref ?? null };
}
