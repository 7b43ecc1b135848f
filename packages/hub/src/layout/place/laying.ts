// Finds places for parts round one that stands, all at once: it keeps the best few layouts and puts the next part into
// each of them, so that a place that is good for one part and bad for a later one loses. A part goes where it touches
// others or lines its pads up with theirs, since the best places are among those.

import { expandLayers, type FootprintInfo, isCopper } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { type Box, boxCorners, centreOf, grow } from "@gavrovesk/protocol/box";
import { greatest, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, offset, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { cuts, overlaps, rectGap } from "../floorplan/boxes.js";
import { type Blocker, holds, movedBox, ROTATIONS, turn } from "../slots.js";
import type { Link } from "./hotloop.js";
import type { Spot } from "./trial.js";

/** Between the courtyards that are laid out: the least that a place beside a pin may have. */
export const CORE_GAP = 0.2;
/**
 * The room beside a chip's pins for a row of small parts, a crystal among them, and for another row behind it, in mm.
 */
export const BESIDE = 3;
export const BEHIND = 2;
/** What a crystal keeps free round it, in mm, for its capacitors and for its chip's other signals. */
export const ROUND_CRYSTAL = 0.5;

/** What draws some of a part's pads to the nearest of others' that have their places. */
export interface Tie {
  from: Link["from"];
  to: readonly Link["from"][];
  weight: number;
  /** Pads whose copper is farther apart, in mm, are too far from each other: what is beyond that counts twice. */
  most?: number;
  /** Of a track that has to find its way between the pads of other nets. */
  net?: string | null;
  way?: Link["way"];
  /** The switch nodes that its track may not cross. */
  off?: readonly string[];
}

/** A part that is to be laid out; its box is what it takes up where it lies now. */
export interface Piece {
  part: FootprintInfo;
  box: Box;
  /** Whether a layout without it is none. */
  isNeeded: boolean;
  /** How far its middle is from some points at least. */
  away?: { from: readonly Point[]; least: number };
}

interface Pad {
  number: string;
  net: string | undefined;
  at: Point;
  box: Box;
}

export interface Standing {
  spot: Spot;
  box: Box;
  pads: readonly Pad[];
}

interface Layout {
  parts: ReadonlyMap<string, Standing>;
  /** Round all of them. */
  box: Box;
  /** How many parts found no place. */
  missing: number;
  /** By how much tied pads are farther apart than they may be, in mm. */
  tooFar: number;
  cost: number;
}

interface Site {
  /** What the parts keep clear of, besides each other. */
  blockers: readonly Blocker[];
  room?: Box;
  /** Whether a box round all parts would do. */
  fits?(box: Box): boolean;
}

const STEP = 0.05;
const SLACK = 1e-6;
/** So many layouts are kept, and so many places tried in each. */
const KEPT = 24;
const TRIED = 16;
/** What another net's pad on a track's straight way costs, a part that finds no place, and each mm round the whole. */
const DETOUR = 3;
/** From the middle of a track to another net's pad, in mm. */
const ROOM = 0.25;
const MISSING = 20;
/** What a track costs that would have to cross a switch node: it goes round the converter. */
const AROUND = 10;
const SPREAD = 0.05;
/** So many of the best layouts are settled, as long as a round gains so much. */
const SETTLED = 4;
const GAIN = 0.1;

/** The best layout of pieces round the first one, which stays; null where one that is needed finds no place. */
export function laidOut(pieces: readonly Piece[], ties: readonly Tie[], site: Site): Layout | null {
  const [first, ...others] = pieces as [Piece, ...Piece[]];
  const start = standingAt(first.part.at, turnedPiece(first, first.part.angle));
  let layouts: Layout[] = [priced(new Map([[first.part.reference, start]]), 0, ties)];
  for (const piece of others) {
    const further = layouts.flatMap((layout) => {
      const next = layoutsWith(piece, layout, ties, site);
      return next.length > 0 || piece.isNeeded ? next : priced(layout.parts, layout.missing + 1, ties);
    });
    layouts = further.sort((a, b) => a.cost - b.cost).slice(0, KEPT);
  }
  const best = layouts.slice(0, SETTLED).map((layout) => settled(layout, others, ties, site));
  return greatest(best, ({ cost }) => -cost) ?? null;
}

/** Lets each part take a better place now that the others have theirs. */
function settled(start: Layout, pieces: readonly Piece[], ties: readonly Tie[], site: Site): Layout {
  let best = start;
  for (let before = Number.POSITIVE_INFINITY; best.cost < before - GAIN; ) {
    before = best.cost;
    for (const piece of pieces) {
      const parts = new Map(best.parts);
      const missing = best.missing - (parts.delete(piece.part.reference) ? 0 : 1);
      for (const next of layoutsWith(piece, { ...best, parts, missing }, ties, site))
        if (next.cost < best.cost - SLACK) best = next;
    }
  }
  return best;
}

const layoutsWith = (piece: Piece, layout: Layout, ties: readonly Tie[], site: Site): Layout[] =>
  placesFor(piece, layout, ties, site).map((place) =>
    priced(new Map(layout.parts).set(piece.part.reference, place), layout.missing, ties),
  );

function priced(parts: ReadonlyMap<string, Standing>, missing: number, ties: readonly Tie[]): Layout {
  const box = boxOf([...parts.values()].flatMap((part) => boxCorners(part.box)));
  const pads = [...parts.values()].flatMap((part) => part.pads);
  let cost = MISSING * missing + SPREAD * (box.x2 - box.x1 + box.y2 - box.y1);
  let tooFar = 0;
  const ways: { net: string; a: Point; b: Point }[] = [];
  const drawnOn: { net: string; a: Point; b: Point }[] = [];
  const [chip, ...others] = [...parts.values()];
  const around = others.flatMap((part) => part.pads);
  for (const tie of ties) {
    const { weight, most, way, net, off } = tie;
    const drawn = drawnBetween(tie, parts, pads);
    if (!drawn) continue;
    const { a, b, barred } = drawn;
    const length = distance(a, b);
    const over = most === undefined ? 0 : Math.max(0, gapOf(tie, parts) - most);
    tooFar += over;
    cost += weight * (length + over);
    if (way !== undefined) {
      for (const other of ways) if (other.net !== way && segmentsCross(a, b, other.a, other.b)) cost += DETOUR;
      for (const pad of around) if (pad.net !== way && cuts({ a, b }, grow(pad.box, ROOM))) cost += DETOUR;
      // It leaves the chip close to its pin's neighbours, but doesn't run across them.
      if (off && chip!.pads.some((pad) => pad.net !== way && cuts({ a, b }, pad.box))) cost += DETOUR;
      ways.push({ net: way, a, b });
    }
    if (net) drawnOn.push({ net, a, b });
    if (off?.length) {
      const isAcross =
        drawnOn.some((other) => off.includes(other.net) && segmentsCross(a, b, other.a, other.b)) ||
        pads.some((pad) => pad.net !== undefined && off.includes(pad.net) && cuts({ a, b }, pad.box));
      if (isAcross) cost += AROUND;
    }
    cost += barred;
  }
  return { parts, missing, box, tooFar, cost };
}

/** A tie's straight way, and what the pads in it cost: of several ends that would do, to the one that costs least. */
function drawnBetween(tie: Tie, parts: Layout["parts"], pads: readonly Pad[]) {
  const { to, net, weight } = tie;
  if (!net || to.length === 1) return straightWay(tie, parts, pads);
  const ways = to.flatMap((end) => straightWay({ ...tie, to: [end] }, parts, pads) ?? []);
  return greatest(ways, ({ a, b, barred }) => -weight * distance(a, b) - barred);
}

function straightWay(tie: Tie, parts: Layout["parts"], pads: readonly Pad[]) {
  const ends = endsOf(tie, parts);
  if (!ends) return;
  const { net } = tie;
  const [a, b] = ends;
  const barred = net ? DETOUR * pads.filter((pad) => pad.net !== net && cuts({ a, b }, pad.box)).length : 0;
  return { a, b, barred };
}

/** The pads that a tie draws to each other; null while one of its parts has no place. */
export function endsOf({ from, to }: Tie, parts: Layout["parts"]): [Point, Point] | null {
  const starts = padsOf(parts, [from]);
  const ends = padsOf(parts, to);
  return starts.length > 0 && ends.length > 0 ? nearest(starts, ends) : null;
}

/** From copper to copper between the pads that a tie draws to each other, in mm. */
function gapOf({ from, to }: Tie, parts: Layout["parts"]): number {
  let least = Number.POSITIVE_INFINITY;
  for (const own of parts.get(from.ref)?.pads ?? []) {
    if (!from.pads.includes(own.number)) continue;
    for (const { ref, pads } of to)
      for (const other of parts.get(ref)?.pads ?? [])
        if (pads.includes(other.number)) least = Math.min(least, rectGap(own.box, other.box));
  }
  return least;
}

/** Called for each tie of each layout that is tried, so it makes no lists on its way. */
function padsOf(parts: ReadonlyMap<string, Standing>, ends: readonly Link["from"][]): Point[] {
  const points: Point[] = [];
  for (const { ref, pads } of ends)
    for (const { number, at } of parts.get(ref)?.pads ?? []) if (pads.includes(number)) points.push(at);
  return points;
}

function nearest(from: readonly Point[], to: readonly Point[]): [Point, Point] {
  let best: [Point, Point] = [from[0]!, to[0]!];
  let least = Number.POSITIVE_INFINITY;
  for (const a of from)
    for (const b of to) {
      const squared = (a[0] - b[0]) ** 2 + (a[1] - b[1]) ** 2;
      if (squared >= least) continue;
      least = squared;
      best = [a, b];
    }
  return best;
}

/** The best places for a piece in a layout, those that differ by more than a nudge. */
function placesFor(piece: Piece, { parts }: Layout, ties: readonly Tie[], site: Site): Standing[] {
  const boxes = [...parts.values()].map(({ box }) => box);
  const around = boxOf(boxes.flatMap(boxCorners));
  const near = grow(around, Math.max(piece.box.x2 - piece.box.x1, piece.box.y2 - piece.box.y1) + 1);
  const blockers = [...site.blockers, ...boxes.slice(1).map((box) => ({ box, gap: CORE_GAP }))].filter(({ box }) =>
    overlaps(box, near),
  );
  const isFit = (box: Box) =>
    (!site.room || holds(site.room, box)) &&
    (!site.fits || site.fits(boxOf([...boxCorners(around), ...boxCorners(box)]))) &&
    (!piece.away || gapBetween([centreOf(box)], 0, 0, piece.away.from) >= piece.away.least);

  const best = new Map<string, { at: Point; turned: Turned; cost: number }>();
  for (const turned of ROTATIONS.map((rotation) => turnedPiece(piece, rotation))) {
    const { box, rotation } = turned;
    const drawn = drawnOf(piece.part.reference, turned, parts, ties);
    const [across, down] = [Math.max(1, (box.x2 - box.x1) / 2), Math.max(1, (box.y2 - box.y1) / 2)];
    const ys = levels(1, box, blockers, drawn);
    for (const x of levels(0, box, blockers, drawn)) {
      const column = blockers.filter(
        ({ box: b, gap }) => x + box.x1 < b.x2 + gap - SLACK && x + box.x2 > b.x1 - gap + SLACK,
      );
      for (const y of ys) {
        const cost = sum(drawn.map(({ from, to, weight }) => weight * gapBetween(from, x, y, to)));
        const key = `${rotation} ${Math.round(x / across)} ${Math.round(y / down)}`;
        if (cost >= (best.get(key)?.cost ?? Number.POSITIVE_INFINITY)) continue;
        if (column.some(({ box: b, gap }) => y + box.y1 < b.y2 + gap - SLACK && y + box.y2 > b.y1 - gap + SLACK))
          continue;
        if (isFit(movedBox(box, [x, y]))) best.set(key, { at: [x, y], turned, cost });
      }
    }
  }
  const cheapest = [...best.values()].sort((a, b) => a.cost - b.cost).slice(0, TRIED);
  return cheapest.map(({ at, turned }) => standingAt(at, turned));
}

/** What draws a part's pads to those that have their places. */
function drawnOf(ref: string, { pads }: Turned, parts: ReadonlyMap<string, Standing>, ties: readonly Tie[]) {
  return ties.flatMap(({ from, to, weight }) => {
    const isOwn = from.ref === ref;
    const mine = (isOwn ? [from] : to).flatMap((end) => (end.ref === ref ? end.pads : []));
    const there = mine.length > 0 ? padsOf(parts, isOwn ? to : [from]) : [];
    const own = pads.flatMap(({ number, at }) => (mine.includes(number) ? [at] : []));
    // A footprint may lack a pin's pad.
    return there.length > 0 && own.length > 0 ? { from: own, to: there, weight } : [];
  });
}

/** Where along an axis a box touches a blocker, or a pad is in line with what draws it. */
function levels(
  axis: 0 | 1,
  box: Box,
  blockers: readonly Blocker[],
  drawn: readonly { from: readonly Point[]; to: readonly Point[] }[],
): number[] {
  const [low, high] = axis === 0 ? (["x1", "x2"] as const) : (["y1", "y2"] as const);
  const up = (at: number) => Math.ceil(at / STEP - SLACK) * STEP;
  const touching = blockers.flatMap(({ box: other, gap }) => [
    up(other[high] + gap - box[low]),
    -up(-(other[low] - gap - box[high])),
  ]);
  const inLine = drawn.flatMap(({ from, to }) =>
    from.flatMap((mine) => to.map((there) => Math.round((there[axis] - mine[axis]) / STEP) * STEP)),
  );
  return unique([...touching, ...inLine]);
}

/** The least distance between points, the first ones moved. */
function gapBetween(from: readonly Point[], dx: number, dy: number, to: readonly Point[]): number {
  let least = Number.POSITIVE_INFINITY;
  for (const [x, y] of from)
    for (const [u, v] of to) {
      const [across, down] = [x + dx - u, y + dy - v];
      least = Math.min(least, across * across + down * down);
    }
  return Math.sqrt(least);
}

export interface Turned {
  rotation: number;
  box: Box;
  pads: readonly Pad[];
}

/** A piece at an angle, as if its place were the origin. */
export function turnedPiece({ part, box }: Pick<Piece, "part" | "box">, rotation: number): Turned {
  const turned = (point: Point) => turn(offset(part.at, point), rotation - part.angle);
  const boxTurned = (of: Box) => boxOf(boxCorners(of).map(turned));
  // Openings for solder paste alone, as a large pad has them, bar no track.
  const copper = part.pads.filter(({ layers }) => expandLayers(layers).some(isCopper));
  const pads = copper.map((pad) => ({
    number: pad.number,
    net: pad.net,
    at: turned(pad.at),
    box: boxTurned(pad.box),
  }));
  return { rotation, box: boxTurned(box), pads };
}

export function standingAt(at: Point, { rotation, box, pads }: Turned): Standing {
  return {
    spot: { at, rotation },
    box: movedBox(box, at),
    pads: pads.map((pad) => ({ ...pad, at: [pad.at[0] + at[0], pad.at[1] + at[1]], box: movedBox(pad.box, at) })),
  };
}
