// Walks along a net's main path in short steps, and looks across the track at each: for the planes above and below it,
// for ground beside it, and for the other track of its pair.

import { type CopperShape, segmentDistance, shapeDistance } from "@gavrovesk/kicad/board";
import type { NetPad, NetPiece, NetRoute } from "@gavrovesk/kicad/netpath";
import { isInNeck, necksPads } from "@gavrovesk/kicad/route";
import { type Gaps, gapsOf } from "@gavrovesk/protocol/impedance";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isByPads } from "@gavrovesk/protocol/layout/status";
import { greatest, sum } from "@gavrovesk/protocol/lists";
import { distance, dot, offset, type Point } from "@gavrovesk/protocol/point";
import { round1, round3 } from "@gavrovesk/protocol/rounding";
import type { CalcLayer } from "@gavrovesk/protocol/stackup";
import type { PlaneProblem } from "@gavrovesk/protocol/wire/impedance";
import { isLaunch } from "../layout/checks/routing/lands.js";
import { heightBetween, type Planes } from "./planes.js";
import { runsBy } from "./runs.js";
import { place } from "./words.js";

/** A way along a net's copper, from pad to pad or for as far as it is drawn. */
export interface Way extends Pick<NetRoute, "net" | "pads" | "vias"> {
  path: readonly Pick<NetPiece, "pts" | "layer" | "width">[];
  ends: readonly Pick<NetPad, "at">[] | null;
}

export interface LineSample extends Gaps {
  at: Point;
  /** Across the track. */
  normal: Point;
  layer: string;
  /** Of the copper there: the track's, or that of a wider pad over it; of a pair, on the mean of both sides. */
  w: number;
  /** Whether pads make it wider. */
  covered: boolean;
  /** The length that it stands for. */
  step: number;
  /** By a pad or via of the line, in the neck in front of a pad, or in its antenna's room without ground. */
  launch: boolean;
  /** Whose room that is. */
  antenna?: string;
  /** The plane above first. */
  refs: string[];
  problem: PlaneProblem | null;
  /** The plane next to it ends close beside the track. */
  narrow: boolean;
  /** Its references that are supplies, as "In2.Cu (+5V)". */
  supplies: string[];
  /** The gap to the pair's other track, and that between the copper of both. */
  s: number | null;
  apart: number | null;
}

export interface Surroundings {
  /** The copper layers from the front to the back. */
  copper: readonly string[];
  layers: readonly CalcLayer[] | null;
  planes: Planes;
}

const LONGEST_STEP = 0.25;
const LEAST_STEPS = 8;
/** Copper beside a track counts up to so many widths away, and a plane must reach so many heights past its edges. */
export const NEAR = 3;
/** In heights over its plane: ground that is nearer lowers a narrow track's impedance by 2% to 35%. */
const FELT = 2;
/** Gaps that differ by less are alike: that changes an impedance by 1% at most. */
const EVEN = 1.1;
/** A pair's tracks lose their plane at the same slot when they do so nearer to each other, in mm. */
const SAME_FAULT = 2;

/** Across the track at one place. */
interface Cut {
  at: Point;
  normal: Point;
  layer: string;
  w: number;
}

export function samplesOf(around: Surroundings, route: Way, partner?: Way): LineSample[] {
  const routes = partner ? [route, partner] : [route];
  const width = Math.max(...route.path.map((piece) => piece.width));
  const partnerChords = (partner?.path ?? []).flatMap(({ pts, layer, width: w }) =>
    chords(pts).map((ends) => ({ ends, layer, w })),
  );
  return [...cuts(route)].map(({ step, ...cut }, i, all) => {
    const { at, layer, w } = cut;
    const launch = routes.some((one) => isLaunch(one, at, layer)) || isInNeck([at], w, width, necksPads(route.pads, w));
    const beside = nearestChord(partnerChords, cut);
    const s = beside && beside.distance - w;
    const sides = beside && s! < NEAR * w ? [awayFrom(beside.ends[0], cut)] : [1, -1];
    const found = references(around, routes, cut, launch, all[i - 1]);
    const copper = withPad(cut, route);
    const facing = partner && sides.length === 1 ? { ...cut, at: beside!.at, w: beside!.w } : null;
    const other = facing && withPad(facing, partner!);
    const covered = copper !== cut || other !== facing;
    const gap = covered && other ? gapBetween(copper, other) : 0;
    const outside = (of: Cut, side: number) => sidesOf(groundGaps(around, of, found.refs, [side]))[0];
    return {
      at,
      normal: cut.normal,
      layer,
      w: covered && other ? (copper.w + other.w) / 2 : copper.w,
      covered,
      step,
      launch: launch || found.antenna !== undefined,
      ...found,
      ...(other
        ? betweenSides([outside(copper, sides[0]!), outside(other, -sides[0]!)])
        : groundGaps(around, copper, found.refs, sides)),
      s,
      // At a bend, what is across lies beside the other's copper.
      apart: gap > 0 ? gap : s,
    };
  });
}

const gapBetween = ({ at, normal, w }: Cut, other: Cut) =>
  Math.abs(dot(offset(at, other.at), normal)) - (w + other.w) / 2;

/** The same cut, as wide as a pad over the track makes the copper there. */
function withPad(cut: Cut, { pads }: Pick<Way, "pads">): Cut {
  const over = pads.filter(({ layers, shape }) => layers.includes(cut.layer) && shapeDistance(shape, cut.at) === 0);
  const [nx, ny] = cut.normal;
  const reach = (side: 1 | -1) =>
    Math.max(cut.w / 2, ...over.map(({ shape }) => reachIn(shape, cut.at, [nx * side, ny * side])));
  const [left, right] = [reach(1), reach(-1)];
  const w = round3(left + right);
  if (w <= round3(cut.w)) return cut;
  const off = (left - right) / 2;
  return { ...cut, at: [cut.at[0] + nx * off, cut.at[1] + ny * off], w };
}

/** How far a shape goes on from a point in it, in mm. */
function reachIn(shape: CopperShape, [x, y]: Point, [ux, uy]: Point): number {
  const holds = (by: number) => shapeDistance(shape, [x + ux * by, y + uy * by]) === 0;
  let [inside, outside] = [0, 0.05];
  while (holds(outside)) [inside, outside] = [outside, outside + 0.05];
  while (outside - inside > 1e-5) {
    const middle = (inside + outside) / 2;
    if (holds(middle)) inside = middle;
    else outside = middle;
  }
  return (inside + outside) / 2;
}

/** Where a pair's other track loses its plane while the first one, which was sampled, has its own. */
export function partnerFaults(
  around: Surroundings,
  route: NetRoute,
  partner: NetRoute,
  samples: readonly LineSample[],
) {
  const told = samples.flatMap(({ at, problem }) => (problem ? { at, problem } : []));
  const routes = [route, partner];
  const walked = [...cuts(partner)].map((cut, i, all) => {
    const launch = routes.some((one) => isLaunch(one, cut.at, cut.layer));
    return {
      at: cut.at,
      step: cut.step,
      problem: references(around, routes, cut, launch, all[i - 1]).problem,
    };
  });
  return runsBy(walked, ({ problem }) => problem && String(isByPads(problem))).flatMap((run) => {
    const { at, problem } = run[0]!;
    if (!problem) return [];
    const length = sum(run.map(({ step }) => step));
    const asGrave = told.filter((other) => isByPads(problem) || !isByPads(other.problem));
    const isTold = run.some((one) => asGrave.some((other) => distance(one.at, other.at) < SAME_FAULT));
    return isTold ? [] : { problem, at, length };
  });
}

function* cuts({ path, ends }: Way): Generator<Cut & { step: number }> {
  let standing = ends![0]!.at;
  for (const piece of path) {
    const pts = walked(piece, standing);
    standing = pts.at(-1)!;
    for (const [a, b] of chords(pts)) {
      const length = distance(a, b);
      if (length < 1e-6) continue;
      const count = Math.max(1, Math.round(length / Math.min(LONGEST_STEP, length / LEAST_STEPS)));
      const step = length / count;
      const normal = normalOf([a, b]);
      const [ux, uy] = [normal[1], -normal[0]];
      for (let k = 0.5; k < count; k++)
        yield {
          at: [a[0] + ux * k * step, a[1] + uy * k * step],
          normal,
          layer: piece.layer,
          w: piece.width,
          step,
        };
    }
  }
}

const walked = ({ pts }: Pick<NetPiece, "pts">, from: Point) =>
  distance(pts.at(-1)!, from) < distance(pts[0]!, from) ? pts.toReversed() : pts;

export const chords = (pts: readonly Point[]) => pts.slice(1).map((b, i): [Point, Point] => [pts[i]!, b]);

export function normalOf([a, b]: readonly [Point, Point]): Point {
  const length = distance(a, b);
  return [(a[1] - b[1]) / length, (b[0] - a[0]) / length];
}

const bothSides = ({ at: [x, y], normal: [nx, ny] }: Cut, by: number): Point[] => [
  [x + nx * by, y + ny * by],
  [x - nx * by, y - ny * by],
];

/** So near to a line's pads, in mm, one at a socket or a protector may have to cross another. */
const AT_PADS = 3;

/** Whether another line's track may cross a line there on a board of two layers. `beyond` is how far its cut reaches. */
export const mayBeCrossed = (pads: readonly Pick<NetPad, "shape">[], at: Point, beyond = 0): boolean =>
  pads.some(({ shape }) => shapeDistance(shape, at) < AT_PADS - beyond);

/** Whose tracks a line crosses by its pads on a board of two layers, which may leave it no other way. */
export function crossedAtPads(
  { copper, planes }: Pick<Surroundings, "copper" | "planes">,
  routes: readonly Pick<Way, "net" | "pads">[],
  { at, layer }: Pick<Cut, "at" | "layer">,
): ReturnType<Planes["cutBy"]> {
  const other = copper.find((each) => each !== layer);
  if (copper.length !== 2 || other === undefined || !routes.some(({ pads }) => mayBeCrossed(pads, at))) return null;
  const nets = routes.map(({ net }) => net);
  return planes.cutBy(other, at, nets);
}

function references(
  around: Surroundings,
  routes: readonly Pick<Way, "net" | "pads" | "vias">[],
  cut: Cut,
  launch: boolean,
  before: Cut | undefined,
) {
  const { copper, layers, planes } = around;
  const nets = routes.map(({ net }) => net);
  const own = copper.indexOf(cut.layer);
  const found: Pick<LineSample, "refs" | "problem" | "narrow" | "supplies" | "antenna"> = {
    refs: [],
    problem: null,
    narrow: false,
    supplies: [],
  };
  const sides = { above: copper.slice(0, own).reverse(), below: copper.slice(own + 1) };
  for (const [side, beyond] of Object.entries(sides)) {
    const [adjacent] = beyond;
    if (adjacent === undefined) continue;
    const layer = beyond.find((each) => planes.references(each)?.holds(cut.at));
    const plane = layer ? planes.references(layer) : null;
    const net = plane?.netAt(cut.at);
    if (layer) found.refs.push(layer);
    if (net && !isGround(net)) found.supplies.push(`${layer} (${net})`);
    if (plane && layer === adjacent) {
      const margin = cut.w / 2 + NEAR * heightBetween(layers, own, copper.indexOf(layer));
      found.narrow ||= ![...bothSides(cut, cut.w / 2), ...bothSides(cut, margin)].every(plane.holds);
      // The slit between two planes may lie between two samples.
      const left = before?.layer === cut.layer && plane.netAt(before.at);
      if (!launch && left && left !== net)
        found.problem = {
          fault: "void",
          text: `crosses from ${left} to ${net} in ${layer}'s plane at ${place(cut.at)}`,
        };
      continue;
    }
    const antenna = planes.antennaAt(adjacent, cut.at, nets);
    if (antenna !== undefined) {
      // A plane farther down goes on under some.
      if (!layer) found.antenna = antenna;
      continue;
    }
    const by = launch ? planes.cutBy(adjacent, cut.at, nets) : crossedAtPads(around, routes, cut);
    if (!launch || by === "others") {
      const text = layer
        ? `crosses a void in ${adjacent}'s plane at ${place(cut.at)} (its reference falls to ${layer})`
        : `has no reference plane ${side} it at ${place(cut.at)}`;
      const tracks = by === "own" ? "its own tracks cross" : "other nets' tracks cut it";
      found.problem = by
        ? { fault: "cut-by-pads", text: `${text}: ${tracks} ${fromLand(routes, cut.at)}` }
        : { fault: layer ? "void" : "no-plane", text };
    }
  }
  return found;
}

/** Where a place lies by the nearest of a line's pads and vias: "1.5 mm from J1.2". */
function fromLand(routes: readonly Pick<Way, "pads" | "vias">[], at: Point): string {
  const lands = routes.flatMap(({ pads, vias }) => [
    ...pads.map(({ name, shape }) => ({ name, off: shapeDistance(shape, at) })),
    ...vias.map(({ points, width }) => ({ name: "its via", off: distance(points[0]!, at) - width / 2 })),
  ]);
  const { name, off } = greatest(lands, ({ off }) => -off)!;
  return round1(off) > 0 ? `${round1(off)} mm from ${name}` : `at ${name}`;
}

/** How far beside a track ground still counts, in mm. */
export function groundReach(
  { copper, layers }: Pick<Surroundings, "copper" | "layers">,
  { layer, w }: Pick<Cut, "layer" | "w">,
  refs: readonly string[],
): number {
  const heights = refs.map((ref) => heightBetween(layers, copper.indexOf(layer), copper.indexOf(ref)));
  return Math.max(NEAR * w, refs.length > 0 ? FELT * Math.min(...heights) : 0);
}

/** A side is 1 along the normal and -1 against it. `refs` are the layers of the track's planes. */
export function groundGaps(
  { copper, layers, planes }: Omit<Surroundings, "planes"> & { planes: Pick<Planes, "grounds"> },
  { at, normal: [nx, ny], layer, w }: Cut,
  refs: readonly string[],
  sides: readonly number[],
): Gaps {
  const ground = planes.grounds(layer);
  const reach = groundReach({ copper, layers }, { layer, w }, refs);
  const gaps = sides.map((side) =>
    ground ? ground.edgeAlong(at, [nx * side, ny * side], reach + w / 2) - w / 2 : Number.POSITIVE_INFINITY,
  );
  return betweenSides(gaps.map((gap) => (gap <= reach ? gap : Number.POSITIVE_INFINITY)));
}

/** The gaps on the nearer and the farther side, infinite without ground there. */
export function sidesOf(gaps: Gaps): [number, number] {
  const [near = Number.POSITIVE_INFINITY, far = near] = gapsOf(gaps);
  return [near, far];
}

/** The other way round. */
export function betweenSides(sides: readonly number[]): Gaps {
  const [g, gMax] = [Math.min(...sides), Math.max(...sides)];
  if (g === Number.POSITIVE_INFINITY) return { g: null };
  if (gMax <= EVEN * g) return { g };
  return { g, gMax: Number.isFinite(gMax) ? gMax : null };
}

/** Of places that are alike, by their lengths. */
export function meanGaps(places: readonly (Gaps & Pick<LineSample, "step">)[]): Gaps {
  const length = places.reduce((sum, { step }) => sum + step, 0);
  const mean = (side: 0 | 1) =>
    round3(places.reduce((sum, place) => sum + sidesOf(place)[side] * place.step, 0) / length);
  return betweenSides([mean(0), mean(1)]);
}

function nearestChord(all: readonly { ends: [Point, Point]; layer: string; w: number }[], { at, layer }: Cut) {
  let nearest: { distance: number; ends: [Point, Point]; w: number } | null = null;
  for (const { ends, w, ...chord } of all) {
    if (chord.layer !== layer) continue;
    const apart = segmentDistance(at, ...ends);
    if (!nearest || apart < nearest.distance) nearest = { distance: apart, ends, w };
  }
  return nearest && { ...nearest, at: nearestOn(nearest.ends, at) };
}

function nearestOn([a, b]: [Point, Point], to: Point): Point {
  const run = offset(a, b);
  const along = dot(offset(a, to), run) / (dot(run, run) || 1);
  const t = Math.min(Math.max(along, 0), 1);
  return [a[0] + t * run[0], a[1] + t * run[1]];
}

const awayFrom = ([x, y]: Point, { at, normal }: Cut) =>
  (x - at[0]) * normal[0] + (y - at[1]) * normal[1] >= 0 ? -1 : 1;
