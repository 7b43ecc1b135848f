// Turns a path given in millimetres into tracks and vias exact to the nanometre: every segment runs at a
// multiple of 45°, ends sit on the pads they are meant for, and legs meet at their vias. Only geometry is
// judged here, never clearance.

import { greatest } from "@gavrovesk/protocol/lists";
import { distance, type NmPoint, type Point, samePoint } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { type BoardFile, type CopperShape, copperLayers, shapeDistance } from "../board.js";
import { EditError } from "../errors.js";
import { toPoint } from "../formvalues.js";
import { outlineHolds, zones } from "../zones.js";
import { copperItems, toItem } from "./copper.js";
import { segmentShape } from "./distance.js";
import { type Necks, segmentsOf } from "./neck.js";
import { drawnOnto } from "./obstacles.js";
import { type BoardPad, netText, padByName, padsOf, padsOfPart } from "./pads.js";
import { angleOf, back, DIRS, fmt, intersect, knee, mmOf, octant, turn } from "./points.js";

/** Where a track passes through the board. */
export interface ViaStep {
  via: Point;
}

/** A polyline on one layer. */
export interface LayerStep {
  layer: string;
  points: Point[];
  necks?: Necks;
}

/** One step of a path: copper on a layer, or a via between two layers. */
export type RouteLeg = LayerStep | ViaStep;

export interface ViaSize {
  size: number;
  drill: number;
}

export interface TrackSpec {
  net: string;
  path: readonly RouteLeg[];
  /** A pad as REF.PIN, or "via" or "zone" for an end that needs no pad. */
  from?: string;
  to?: string;
  width: number;
  via: ViaSize;
  /** Whether segments may run at any angle. */
  any?: boolean;
}

export interface BuiltSegment {
  layer: string;
  from: Point;
  to: Point;
  width: number;
}

export interface BuiltTrack {
  segments: BuiltSegment[];
  vias: (ViaSize & { at: Point })[];
  /** In mm, to 0.001. */
  length: number;
}

/** An end this near to a pad's centre or a via is meant to be there. */
const SNAP = 0.25;
/** A track may end anywhere on a pad that is at least so wide, in mm, such as a chip's exposed one. */
const LARGE = 2;
/** A segment this many degrees off a multiple of 45° is made exact. */
const ALMOST = 0.5;
/** So many nanometres an end may be off such a line if both ends were given to the micrometre. */
const TO_MICROMETRE = 1500;

interface Leg {
  layer: string;
  points: NmPoint[];
  necks?: Necks;
}

export function buildTrack(board: BoardFile, spec: TrackSpec): BuiltTrack {
  const { net, width, any = false } = spec;
  const { legs, vias } = walkPath(board, spec);
  joinAtVias(legs, vias);

  const first = legs[0]!;
  const last = legs[legs.length - 1]!;
  const start = first.points[0]!;
  const { at } = snapEnd(board, spec, "first", first.layer, start);
  first.points.splice(0, 1, ...(!any && isCorner(at, start, first.points[1]) ? [at, start] : [at]));
  const end = last.points.length - 1;
  const moved: Moved[] = [{ from: start, to: at }];
  let pad: CopperShape | undefined;
  // A path that ends in a via of its own ends there.
  if (vias.length < legs.length || namesPad(spec.to)) {
    const snapped = snapEnd(board, spec, "last", last.layer, last.points[end]!);
    moved.push({ from: last.points[end]!, to: snapped.at });
    last.points[end] = snapped.at;
    pad = snapped.pad;
  }

  for (const leg of legs) {
    if (leg.points.length < 2) continue;
    const name = `track ${net} on ${leg.layer}`;
    if (!any) snapAngles(name, leg.points, moved, leg === last ? pad : undefined);
    leg.points = cleanLeg(name, leg.points);
  }
  if (namesPad(spec.to)) Object.assign(last, endedAt(board, spec.to, last, width));
  if (namesPad(spec.from)) Object.assign(first, turned(endedAt(board, spec.from, turned(first), width)));

  const segments = legs
    .flatMap(({ points, ...leg }) => segmentsOf({ ...leg, points: points.map(mmOf) }, width))
    .filter(({ from, to }) => distance(from, to) > 0);
  return {
    segments,
    vias: vias.map((at) => ({ at: mmOf(at), size: spec.via.size, drill: spec.via.drill })),
    length: round3(segments.reduce((sum, { from, to }) => sum + distance(from, to), 0)),
  };
}

/**
 * Whether a path that begins in the middle of its pad still needs the place where it was given: the next segment is
 * exact only from there. So it may begin with the knee that a refusal names.
 */
function isCorner(at: NmPoint, given: NmPoint, next: NmPoint | undefined): boolean {
  if (!next || samePoint(at, given) || nearestDirection(at, next).off <= ALMOST) return false;
  const [out, on] = [octant(at, given), octant(given, next)];
  return out !== null && on !== null && turn(out, on) <= 2;
}

/** The path's legs and, between each and the next, its vias. */
function walkPath(board: BoardFile, { net, path }: TrackSpec): { legs: Leg[]; vias: NmPoint[] } {
  const refuse = (why: string) => new EditError(`track ${net}: ${why}`);
  const copper = copperLayers(board.layers.copper);
  const legs: Leg[] = [];
  const vias: NmPoint[] = [];
  for (const step of path) {
    // After a via there are as many vias as legs.
    const afterVia = vias.length === legs.length;
    if ("via" in step) {
      if (legs.length === 0) throw refuse("the path starts with a via; start on a layer ({layer, points}).");
      if (afterVia) throw refuse("two vias in a row; a leg on a layer goes between them.");
      vias.push(toPoint(step.via));
      continue;
    }
    const { layer, points, necks } = step;
    if (!copper.includes(layer))
      throw refuse(`${board.file} has no copper layer ${layer} (it has ${copper.join(", ")}).`);
    if (points.length === 0) throw refuse(`a leg on ${layer} needs points.`);
    const before = legs[legs.length - 1];
    if (before === undefined || afterVia) legs.push({ layer, points: points.map(toPoint), ...(necks && { necks }) });
    else if (before.layer === layer) before.points.push(...points.map(toPoint));
    else
      throw refuse(
        `the path goes from ${before.layer} to ${layer} with no via; add {via: [x, y]} where it changes layer.`,
      );
  }
  if (legs.length === 0) throw refuse("no points.");
  return { legs, vias };
}

/** Lets the legs before and after each via end on it. */
function joinAtVias(legs: readonly Leg[], vias: readonly NmPoint[]): void {
  for (const [i, via] of vias.entries()) {
    const isNear = (point: NmPoint) => distance(mmOf(point), mmOf(via)) <= SNAP;
    const before = legs[i]!.points;
    if (isNear(before[before.length - 1]!)) before[before.length - 1] = via;
    else before.push(via);
    const after = legs[i + 1]?.points;
    if (after === undefined) continue;
    if (isNear(after[0]!)) after[0] = via;
    else after.unshift(via);
  }
}

const namesPad = (end: string | undefined): end is string => end !== undefined && end !== "via" && end !== "zone";

/** An end of the path as it was given, and where it was put. */
interface Moved {
  from: NmPoint;
  to: NmPoint;
}

interface Snapped {
  at: NmPoint;
  /** The copper of the pad that the end names. */
  pad?: CopperShape;
}

/** Pulls an end of the path onto the pad it names, or else onto copper of its net that it almost meets. */
function snapEnd(board: BoardFile, spec: TrackSpec, which: "first" | "last", layer: string, end: NmPoint): Snapped {
  const named = which === "first" ? spec.from : spec.to;
  const { net } = spec;
  const point = mmOf(end);
  if (!namesPad(named)) {
    // An end on the middle of a via or track, on a pad's copper or in a zone needs no other copper.
    if (named !== undefined && isMiddle(board, net, layer, point, named)) return { at: end };
    if (named === "zone" && isInZone(board, net, layer, point)) return { at: end };
    return { at: toPoint(ownCopperAt(board, net, layer, point, named === "via") ?? point) };
  }

  const pad = padByName(board, named, point, [layer]);
  const refuse = (why: string, help?: string) =>
    new EditError({ text: `track ${net}: ${why}`, ...(help !== undefined && { help }) });
  if (pad.net !== net) throw refuse(`${named} is on ${netText(pad.net)}, not ${net}.`);
  if (!pad.layers.includes(layer))
    throw refuse(`${named} has no copper on ${layer} (its layers: ${pad.layers.join(", ")}).`);
  const off = distance(point, pad.at);
  if (off > SNAP && shapeDistance(pad.shape, point) > 0) {
    throw refuse(
      `the ${which} point ${fmt(point)} is ${round3(off)} mm from ${named}'s center ${fmt(pad.at)}`,
      `start or end on the pad (within ${SNAP} mm of its center, or inside its copper).`,
    );
  }
  return { at: toPoint(endOn(pad, point)), pad: pad.shape };
}

/** The same leg from its other end. */
const turned = ({ points, necks, ...leg }: Leg): Leg => ({
  ...leg,
  points: points.toReversed(),
  ...(necks && { necks: { ...(necks.to && { from: necks.to }), ...(necks.from && { to: necks.from }) } }),
});

/** A leg to the middle of a pad, without what its round end is not to reach there. */
function endedAt(board: BoardFile, name: string, leg: Leg, width: number): Leg {
  const points = offDrawing(board, name, leg, width);
  if (points !== leg.points) return { ...leg, points };
  const ended = outOfGap(board, name, leg, width);
  const { from, to } = leg.necks ?? {};
  const cut = distance(mmOf(ended.at(-1)!), mmOf(points.at(-1)!));
  // A neck that is longer keeps the wide track's end out of there, too.
  if (to && cut <= to.length) return { ...leg, points: outOfGap(board, name, leg, to.width) };
  return { ...leg, points: ended, ...(leg.necks && { necks: from ? { from } : {} }) };
}

/** How deep in its pad a track ends at least, in mm: KiCad joins them where the end lies on the pad. */
const INSIDE = 0.05;

/**
 * A way to one of a part's two pads, which ends before its middle where its round end would reach out of the pad towards
 * the other one. A gap that is narrower than the pads leave it puts a capacitance across a radio's small parts.
 */
function outOfGap(board: BoardFile, name: string, { layer, points: way }: Leg, width: number): NmPoint[] {
  const [from, to] = [way.at(-2), way.at(-1)!];
  const pads = padsOfPart(board, name.slice(0, name.lastIndexOf("."))).filter((pad) => pad.layers.includes(layer));
  const own = pads.find(({ shape }) => shapeDistance(shape, mmOf(to)) === 0);
  const other = pads.find((pad) => pad !== own);
  if (!from || !own || !other || pads.length !== 2 || other.net === own.net) return way;
  const apart = distance(own.at, other.at);
  const towards = ([x, y]: Point) =>
    ((x - own.at[0]) * (other.at[0] - own.at[0]) + (y - own.at[1]) * (other.at[1] - own.at[1])) / apart;
  const steps = Math.max(...from.map((value, axis) => Math.abs(to[axis]! - value)));
  const before = (step: number) =>
    to.map((value, axis) => Math.round(value + ((from[axis]! - value) / steps) * step)) as NmPoint;
  const isIn = (point: Point) => shapeDistance(own.shape, point) === 0;
  const edge = lastThat(Math.round(apart * 1e6), (step) => {
    const share = step / 1e6 / apart;
    return isIn([own.at[0] + (other.at[0] - own.at[0]) * share, own.at[1] + (other.at[1] - own.at[1]) * share]);
  });
  const reach = round3(edge / 1e6) - width / 2;
  if (towards(mmOf(to)) <= reach + 1e-6 || towards(mmOf(from)) >= towards(mmOf(to))) return way;
  const deep = Math.round(INSIDE * 1e6);
  const most = lastThat(Math.min(steps - 1, Math.round(SNAP * 1e6)), (step) => isIn(mmOf(before(step + deep))));
  const back = lastThat(most, (step) => towards(mmOf(before(step))) > reach + 5e-7);
  return back > 0 ? [...way.slice(0, -1), before(Math.min(most, back + 1))] : way;
}

/** The last of the whole numbers from 0 on for which something holds, which it does up to there. */
function lastThat(most: number, holds: (step: number) => boolean): number {
  let [on, off] = [0, most + 1];
  while (off - on > 1) {
    const middle = Math.floor((on + off) / 2);
    if (holds(middle)) on = middle;
    else off = middle;
  }
  return on;
}

/** How far the round end of a track that ends before its pad reaches onto that at least, in mm. */
export const ONTO = 0.1;

/**
 * A way to a pad, which ends as soon as it reaches that if it would run on into what the part draws in copper onto the
 * pad, as printed antennas do: KiCad has that on no net, and takes a track that touches it for a short.
 */
function offDrawing(board: BoardFile, name: string, { layer, points: way }: Leg, width: number): NmPoint[] {
  const drawn = drawnOnto(board, name.slice(0, name.lastIndexOf(".")), layer);
  const pad = drawn.length > 0 ? padByName(board, name, mmOf(way.at(-1)!), [layer]).shape : null;
  const isThere = (point: NmPoint) => shapeDistance(pad!, mmOf(point)) <= Math.max(0, width / 2 - ONTO);
  const at = pad ? way.findIndex(isThere) : -1;
  if (at <= 0) return way;
  const [from, to] = [way[at - 1]!, way[at]!];
  const steps = Math.max(...from.map((value, axis) => Math.abs(to[axis]! - value)));
  const along = (step: number) => from.map((value, axis) => value + ((to[axis]! - value) / steps) * step) as NmPoint;
  let [off, on] = [0, steps];
  while (on - off > 1) {
    const middle = Math.floor((off + on) / 2);
    if (isThere(along(middle))) on = middle;
    else off = middle;
  }
  const ended = [...way.slice(0, at), along(on)];
  const touches = (points: readonly NmPoint[]) =>
    points
      .slice(1)
      .some((to, i) =>
        drawn.some(({ obstacle: { shape } }) => segmentShape(mmOf(points[i]!), mmOf(to), shape) <= width / 2),
      );
  return touches(way) && !touches(ended) ? ended : way;
}

/** Where a track ends that leads to some place on a pad. */
const endOn = ({ at, narrow }: Pick<BoardPad, "at" | "narrow">, point: Point): Point =>
  distance(point, at) > SNAP && narrow >= LARGE ? point : at;

/** How far from a track's middle a rounded point of it may lie, in mm. */
const ROUNDED = 2e-6;

function isMiddle(board: BoardFile, net: string, layer: string, point: Point, named: string): boolean {
  const isOn = (item: { net: string | null; layers: readonly string[] }) =>
    item.net === net && item.layers.includes(layer);
  if (named === "zone" && padsOf(board).some((pad) => isOn(pad) && shapeDistance(pad.shape, point) === 0)) return true;
  return copperItems(board)
    .filter(isOn)
    .some((item) =>
      item.kind === "via"
        ? distance(item.points[0]!, point) <= ROUNDED
        : named === "zone" && toItem(point, item) <= ROUNDED,
    );
}

const isInZone = (board: BoardFile, net: string, layer: string, point: Point) =>
  zones(board).some(
    (zone) => !zone.keepout && zone.net === net && zone.layers.includes(layer) && outlineHolds(zone, point),
  );

/** The place on a pad, the via or the track end of a net that a point on a layer is meant for. */
export function ownCopperAt(
  board: BoardFile,
  net: string,
  layer: string,
  point: Point,
  viaFirst: boolean,
): Point | undefined {
  const items = copperItems(board).filter((item) => item.net === net && item.layers.includes(layer));
  const holds = ({ kind, points, width }: (typeof items)[number]) =>
    kind === "via" && distance(points[0]!, point) <= width / 2;
  const via = viaFirst && items.find(holds);
  if (via) return via.points[0];

  const pads = padsOf(board).filter(
    ({ net: own, layers, at, shape }) =>
      own === net && layers.includes(layer) && (distance(at, point) <= SNAP || shapeDistance(shape, point) === 0),
  );
  // An exposed pad has small ones for its vias in it.
  const pad = greatest(pads, ({ narrow }) => narrow);
  if (pad) return endOn(pad, point);
  // Wide tracks hold the ends of several short ones.
  const near = items.flatMap((item) => {
    if (item.kind === "via") return holds(item) ? [item.points[0]!] : [];
    const reach = Math.max(item.width / 2, 0.001);
    return item.kind === "segment" ? item.points.filter((own) => distance(own, point) <= reach) : [];
  });
  return greatest(near, (own) => -distance(own, point));
}

// Exact angles

const degrees = (v: number, digits = 1) => v.toFixed(digits);

/** The multiple of 45° nearest to a step, as a direction, and how many degrees the step is off. */
export function nearestDirection(a: NmPoint, b: NmPoint): { direction: number; angle: number; off: number } {
  const angle = angleOf(a, b);
  const steps = Math.round(angle / 45);
  return { direction: steps % 8, angle, off: Math.abs(angle - steps * 45) };
}

/** The point nearest to `b` on the line that leaves `a` in a direction. */
export function project(a: NmPoint, b: NmPoint, direction: number): NmPoint {
  const [dx, dy] = DIRS[direction]!;
  if (dy === 0) return [b[0], a[1]];
  if (dx === 0) return [a[0], b[1]];
  const t = Math.round((Math.abs(b[0] - a[0]) + Math.abs(b[1] - a[1])) / 2);
  return [a[0] + t * dx, a[1] + t * dy];
}

/**
 * Moves a leg's inner points so that its segments run at exact multiples of 45°. Its ends stay, but on a named pad or
 * where they were only rounded.
 */
function snapAngles(name: string, points: NmPoint[], moved: readonly Moved[], pad: CopperShape | undefined): void {
  for (let i = 1; i < points.length; i++) {
    const a = points[i - 1]!;
    const b = points[i]!;
    if (samePoint(a, b) || octant(a, b) !== null) continue;
    const { direction, angle, off } = nearestDirection(a, b);
    const exact = project(a, b, direction);
    const isRounded = distance(b, exact) <= TO_MICROMETRE;
    const isAlmost = off <= ALMOST || isRounded;
    const isLast = i === points.length - 1;
    const onPad = isLast && pad !== undefined && shapeDistance(pad, mmOf(exact)) === 0;
    const bend = knee(mmOf(a), mmOf(b));
    const step = `${fmt(mmOf(a))} → ${fmt(mmOf(b))}`;

    if (!isAlmost && !onPad) {
      throw new EditError({
        text: `${name}: the segment ${step} runs at ${degrees(angle)}° (${degrees(off)}° off a multiple of 45°)`,
        help: `tracks run at multiples of 45°.${bend ? ` A knee at ${fmt(bend)} fixes it.` : ""}${movedNote(moved, [a, b])}`,
      });
    }
    if (!isAlmost || !isLast) {
      points[i] = exact;
      continue;
    }
    const slid = i > 1 ? slide(points[i - 2]!, a, b, direction) : null;
    if (slid) points[i - 1] = slid;
    else if (onPad || isRounded) points[i] = exact;
    else {
      throw new EditError(
        `${name}: the last segment ${step} is ${degrees(off, 2)}° off a multiple of 45° and both its ends are fixed.` +
          (bend ? ` Add a knee at ${fmt(bend)}.` : ""),
      );
    }
  }
}

/** Tells of a segment's ends that are not where the path had them. */
function movedNote(moved: readonly Moved[], ends: readonly NmPoint[]): string {
  const own = moved.filter(
    ({ from, to }) => distance(from, to) > TO_MICROMETRE && ends.some((end) => samePoint(end, to)),
  );
  return own.map(({ from, to }) => ` ${fmt(mmOf(from))} snapped to the copper at ${fmt(mmOf(to))}.`).join("");
}

/** Moves `a` along the segment that reaches it from `before`, until the way on to `b` runs exactly in the direction. */
export function slide(before: NmPoint, a: NmPoint, b: NmPoint, direction: number): NmPoint | null {
  const along = octant(before, a);
  if (along === null) return null;
  const met = intersect(before, DIRS[along]!, b, DIRS[back(direction)]!);
  return met && octant(before, met) === along && octant(met, b) === direction ? met : null;
}

/** A leg without repeated and collinear points. Corners under 90° are refused. */
export function cleanLeg(name: string, leg: readonly NmPoint[]): NmPoint[] {
  const points = leg.filter((point, i) => i === 0 || !samePoint(point, leg[i - 1]!));
  for (let i = 1; i < points.length - 1; ) {
    const b = points[i]!;
    const into = octant(points[i - 1]!, b);
    const out = octant(b, points[i + 1]!);
    if (into !== null && into === out) {
      points.splice(i, 1);
      continue;
    }
    const bend = into === null || out === null ? 0 : turn(into, out);
    const at = fmt(mmOf(b));
    if (bend === 4)
      throw new EditError(`${name}: the path folds back on itself at ${at}. Remove the point, or route round.`);
    if (bend === 3) {
      throw new EditError(
        `${name}: the corner at ${at} is 45°, under 90° (an acid trap). Add a point to make two 45° bends.`,
      );
    }
    i++;
  }
  return points;
}
