// What parts take up on a board, and where there is room beside them.

import { type BoardFile, type FootprintInfo, type PadInfo, padShape, writtenLayers } from "@gavrovesk/kicad/board";
import { childrenOf, glance } from "@gavrovesk/kicad/cst";
import { boardOutline, boxOf, type Chord, courtyardLines, footprintChords, isBody } from "@gavrovesk/kicad/geometry";
import { closedRings, joinLooseEnds } from "@gavrovesk/kicad/outline";
import { boxOfShape } from "@gavrovesk/kicad/route";
import { once } from "@gavrovesk/kicad/util";
import { type Box, boxCorners, grow } from "@gavrovesk/protocol/box";
import { distance, offset, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { type EdgeSide, fits, insetsOf, nearestSide } from "../floorplan/boxes.js";
import type { BoardSide } from "../model.js";

/** What keeps others off. */
export interface Around {
  /** To other courtyards; from 0.2 to 1 mm. */
  gap?: number;
  /** Whether it goes as close to them as it may, whatever the gap. */
  tight?: boolean;
  /** References of parts that are not in the way. */
  ignore?: ReadonlySet<string>;
  /** Nets whose lines the part's own don't cross where there is room for it on their side. */
  feeds?: readonly string[] | undefined;
}

export const ROTATIONS = [0, 90, 180, 270];
export const SLACK = 1e-9;
/**
 * What turning a part may add to its box, in mm: without it, a place that just fits would
 * depend on how the part lay before.
 */
const ROUNDING = 1e-6;

/** The box round some of a part's points once they are turned. */
export const turnedBox = (box: Box, turned: (point: Point) => Point): Box =>
  grow(boxOf(boxCorners(box).map(turned)), -ROUNDING);

/** Turns a point about the origin, counter-clockwise on screen; quarter turns are exact. */
export function turn([u, v]: Point, degrees: number): Point {
  const angle = (degrees * Math.PI) / 180;
  const c = Math.round(Math.cos(angle) * 1e12) / 1e12;
  const s = Math.round(Math.sin(angle) * 1e12) / 1e12;
  return [u * c + v * s, v * c - u * s];
}

export const holds = (outer: Box, box: Box) =>
  box.x1 >= outer.x1 && box.y1 >= outer.y1 && box.x2 <= outer.x2 && box.y2 <= outer.y2;

export const movedBox = ({ x1, y1, x2, y2 }: Box, [x, y]: Point): Box => ({
  x1: x1 + x,
  y1: y1 + y,
  x2: x2 + x,
  y2: y2 + y,
});

const roundedPoint = ([x, y]: Point): Point => [round3(x) + 0, round3(y) + 0];

/** Where a pad will be once its part is at a place, or null when it has no such pad. */
export function padAfter(part: FootprintInfo, at: Point, rotation: number, pin: string): Point | null {
  const pad = part.pads.find(({ number }) => number === pin);
  if (!pad) return null;
  const [x, y] = turn(offset(part.at, pad.at), rotation - part.angle);
  return roundedPoint([at[0] + x, at[1] + y]);
}

export const nearest = (from: Point, points: readonly Point[]): Point | undefined =>
  points.reduce<Point | undefined>(
    (best, point) => (best && distance(from, best) <= distance(from, point) ? best : point),
    undefined,
  );

export const isWithin = ({ x1, y1, x2, y2 }: Box, [x, y]: Point) => x > x1 && x < x2 && y > y1 && y < y2;

/** One box that a part takes up. A part without a courtyard takes up its body and its clusters of pads. */
export interface Extent {
  ref: string;
  footprint: FootprintInfo;
  side: BoardSide;
  box: Box;
  /** Whether it is a courtyard. */
  drawn: boolean;
}

const PAD_MARGIN = 0.5;
const BODY_MARGIN = 0.25;
const PAD_GROUP = 10;

/** The box round a part's pads. */
export const padBox = ({ pads, at }: Pick<FootprintInfo, "pads" | "at">): Box =>
  pads.length === 0 ? boxOf([at]) : boxOf(pads.flatMap(({ box }) => boxCorners(box)));

/**
 * The side of its part that a pad is on, and its line leads out of. Where the first and the last pad of two rows lie at
 * the corners, as a module's do, they are on two sides, and lead out lengthwise.
 */
export function sideOfPad(part: Pick<FootprintInfo, "pads" | "at">, pad: PadInfo): EdgeSide {
  const [box, outer] = [pad.box, padBox(part)];
  const insets = insetsOf(box, outer);
  // A pad as broad as its part, as a resistor's, is that end of it.
  const isEnd = insets.top + insets.bottom < ROUNDING;
  const isWide = box.x2 - box.x1 > box.y2 - box.y1 && insets.left + insets.right >= ROUNDING;
  const lengthwise = isEnd || isWide ? (["left", "right"] as const) : (["top", "bottom"] as const);
  const [side, end] = [nearestSide(box, outer), nearestSide(box, outer, lengthwise)];
  return insets[end] < insets[side] + ROUNDING ? end : side;
}

/** Pads in clusters: each lies within 10 mm of another one of its cluster. */
export function padGroups(pads: FootprintInfo["pads"]): FootprintInfo["pads"][] {
  let left = pads;
  const groups: FootprintInfo["pads"][] = [];
  while (left.length > 0) {
    const group = [left[0]!];
    left = left.slice(1);
    for (const pad of group) {
      const isNear = (other: (typeof pads)[number]) => distance(pad.at, other.at) < PAD_GROUP;
      group.push(...left.filter(isNear));
      left = left.filter((other) => !isNear(other));
    }
    groups.push(group);
  }
  return groups;
}

/**
 * A courtyard that is one ring of horizontal and vertical lines, cut into boxes from corner to corner, so that the room
 * beside a module's antenna stays free. Any other courtyard is its one box.
 */
function courtyardBoxes(chords: readonly Chord[]): Box[] {
  const whole = boxOf(chords.flatMap(({ a, b }) => [a, b]));
  // Most have a circle or a cut corner, and to join their lines takes ten times as long as this look.
  if (chords.length <= 4 || chords.some(isAslant)) return [whole];
  const { rings, open } = closedRings(joinLooseEnds(chords));
  const [ring = []] = rings;
  if (rings.length !== 1 || open.length > 0 || ring.length === 4) return [whole];
  const corners = ring.map(roundedPoint);
  const lines = corners.map((from, i): [Point, Point] => [from, corners[(i + 1) % corners.length]!]);
  if (lines.some(([[ax, ay], [bx, by]]) => ax !== bx && ay !== by)) return [whole];
  const levels = [...new Set(corners.map(([, y]) => y))].sort((a, b) => a - b);
  return levels.slice(1).flatMap((y2, i) => {
    const y1 = levels[i]!;
    const crossed = lines.filter(([[, a], [, b]]) => Math.min(a, b) <= y1 && Math.max(a, b) >= y2);
    const xs = crossed.map(([[x]]) => x).sort((a, b) => a - b);
    return xs.flatMap((x1, j) => (j % 2 === 0 ? { x1, y1, x2: xs[j + 1]!, y2 } : []));
  });
}

/** In mm: however its ends are rounded, neither horizontal nor vertical. */
const ASLANT = 0.002;

const isAslant = ({ a, b }: Chord): boolean => Math.abs(a[0] - b[0]) > ASLANT && Math.abs(a[1] - b[1]) > ASLANT;

/** The socket that a card's edge goes into takes the room on both sides of it. */
const takenBehind = (extent: Extent): Extent[] =>
  hasFingers(extent.footprint) ? [extent, { ...extent, side: extent.side === "front" ? "back" : "front" }] : [extent];

/** So few pads of the kind may as well be a shield's or a mounting hole's. */
const FINGERS = 4;

/** Whether a part is the gold fingers of a card's edge, for which KiCad has a kind of pad. */
export const hasFingers = ({ pads }: Pick<FootprintInfo, "pads">): boolean =>
  !pads.some(isDrilled) &&
  new Set(pads.flatMap(({ type, number }) => (type === "connect" ? number : []))).size >= FINGERS;

export function extents(board: BoardFile, footprints = board.footprints()): Extent[] {
  return footprints.flatMap((footprint): Extent[] => {
    const { reference: ref, side, pads, at } = footprint;
    const drawn = courtyardLines(board, footprint);
    if (drawn.length > 0)
      return drawn.flatMap(({ side, chords }) =>
        courtyardBoxes(chords).flatMap((box) => takenBehind({ ref, footprint, side, box, drawn: true })),
      );
    if (pads.length === 0) return [];
    const boxes = padGroups(pads).map((group) => grow(padBox({ pads: group, at }), PAD_MARGIN));
    const body = bodyBox(board, footprint);
    if (body) boxes.unshift(grow(body, BODY_MARGIN));
    return boxes.flatMap((box) => takenBehind({ ref, footprint, side, box, drawn: false }));
  });
}

/** What is drawn of a part for the assembly. Where that is only a mark, the silkscreen has its outline. */
function bodyBox(board: BoardFile, footprint: FootprintInfo): Box | null {
  const face = footprint.side === "front" ? "F" : "B";
  const drawnOn = (layer: string) => footprintChords(footprint, new Set([layer]), (name) => board.layer(name));
  // Where a footprint brings the board's outline, as a shield's template does, its body is the board.
  if (drawnOn("Edge.Cuts").length > 0) return null;
  const drawn = drawnOn(`${face}.Fab`);
  if (drawn.length === 0) return null;
  const box = boxOf(drawn.flatMap(({ a, b }) => [a, b]));
  if (isBody(box)) return box;
  // It is open at the pads, and short lines are signs beside the part.
  const lines = drawnOn(`${face}.SilkS`).flatMap(({ a, b, arc }) => (arc ? [] : { a, b, length: distance(a, b) }));
  const longest = Math.max(0, ...lines.map(({ length }) => length));
  const outline = lines.filter(({ length }) => length >= longest / 2);
  return boxOf([...boxCorners(box), ...outline.flatMap(({ a, b }) => [a, b])]);
}

/** The one box round all that a part takes up; null for a part with neither courtyard nor pads. */
export function boxTaken(board: BoardFile, part: FootprintInfo): Box | null {
  const corners = extents(board, [part]).flatMap(({ box }) => boxCorners(box));
  return corners.length > 0 ? boxOf(corners) : null;
}

export interface Parts {
  footprints: FootprintInfo[];
  extents: Extent[];
}

export const partsOf = once((board: BoardFile): Parts => {
  const footprints = board.footprints();
  return { footprints, extents: extents(board, footprints) };
});

/** The footprints that draw on the board's edge, but for a part: its own cut-outs go along with it. */
export const othersAtEdge = (board: BoardFile, part: FootprintInfo): FootprintInfo[] =>
  board.footprintsWith(writtenLayers(board, new Set(["Edge.Cuts"]))).filter(({ node }) => node !== part.node);

/** Tells whether a box lies on the board. An outline that does not close can't tell, and lets every box pass. */
export function boardTest(board: BoardFile, part: FootprintInfo): (box: Box) => boolean {
  const chords = joinLooseEnds(boardOutline(board, othersAtEdge(board, part)).chords);
  const { rings, open } = closedRings(chords);
  return rings.length > 0 && open.length === 0 ? (box) => fits(box, chords, 0) : () => true;
}

/** A box that a part keeps off by a gap. */
export interface Blocker {
  box: Box;
  gap: number;
}

/**
 * A box drawn in by as much as a part's whole box reaches past some of it, so that the whole meets it where only that
 * would meet the box.
 */
export const metBy = (box: Box, some: Box, whole: Box): Box => ({
  x1: box.x1 + whole.x2 - some.x2,
  y1: box.y1 + whole.y2 - some.y2,
  x2: box.x2 + whole.x1 - some.x1,
  y2: box.y2 + whole.y1 - some.y1,
});

/**
 * Drilled pads go through the board. Answers what a part must keep off on the other side, for its box at a turn: the
 * drilled pads there, and every part there that its own drilled pads would meet.
 */
export function fromOtherSide(part: FootprintInfo, others: readonly Extent[], gap: number) {
  const behind = others.filter(({ side }) => side !== part.side);
  const pads = [...new Set(behind.map(({ footprint }) => footprint))].flatMap(drilledPads);
  const own = drilledPads(part).flatMap(boxCorners);
  return (ownBox: Box, turned: (point: Point) => Point): Blocker[] => {
    const pins = own.length > 0 && boxOf(own.map(turned));
    const met = pins ? behind.map(({ box }) => metBy(box, pins, ownBox)) : [];
    return [...pads, ...met].map((box) => ({ box, gap }));
  };
}

export const isDrilled = ({ type }: { type: string }) => type === "thru_hole" || type === "np_thru_hole";

export function drilledPads(part: FootprintInfo): Box[] {
  if (!part.pads.some(isDrilled)) return [];
  const lists = childrenOf(glance(part.node), "pad");
  return part.pads.flatMap((pad, i) => (isDrilled(pad) ? boxOfShape(padShape(part, lists[i]!)) : []));
}

/** The least between two courtyards. */
export const TIGHT_GAP = 0.1;

export const gapOf = ({ gap = 0.3, tight = false }: Around) => (tight ? TIGHT_GAP : Math.min(1, Math.max(0.2, gap)));

/**
 * The grid points, row by row, where a part's box lies in a region and clear of the blockers. `box` is relative to the
 * part's position.
 */
export function* clearPlaces(box: Box, region: Box, step: number, blockers: readonly Blocker[]): Generator<Point> {
  const first = (low: number, side: number) => Math.ceil((low - side - SLACK) / step);
  const last = (high: number, side: number) => Math.floor((high - side + SLACK) / step);
  const end = last(region.x2, box.x2);
  for (let j = first(region.y1, box.y1); j <= last(region.y2, box.y2); j++) {
    const y = j * step;
    const row = blockers.filter(({ box: b, gap }) => y + box.y1 < b.y2 + gap && y + box.y2 + gap > b.y1);
    for (let i = first(region.x1, box.x1); i <= end; ) {
      const x = i * step;
      const blocker = row.find(({ box: b, gap }) => x + box.x1 < b.x2 + gap && x + box.x2 + gap > b.x1);
      if (!blocker) {
        yield [x, y];
        i++;
      } else {
        // Nothing is clear before the part has passed it.
        i = Math.max(i + 1, Math.ceil((blocker.box.x2 + blocker.gap - box.x1) / step) - 1);
      }
    }
  }
}
