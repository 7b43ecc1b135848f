// Finds places for one part on a board: beside the pin that it serves, inside a region, or anywhere its copper keeps clear
// of everything else; and the moves that line parts up. Nothing is written. What can't be done is thrown as a sentence for
// the agent. A rotation is the part's final angle; offsets are from its position.

import {
  type BoardFile,
  type CopperShape,
  copperLayers,
  expandLayers,
  type FootprintInfo,
  type PadInfo,
  padShape,
  writtenLayers,
} from "@gavrovesk/kicad/board";
import { childrenOf, glance } from "@gavrovesk/kicad/cst";
import { boardOutline, boxOf, courtyards, footprintChords, ruleAreas } from "@gavrovesk/kicad/geometry";
import { closedRings, joinLooseEnds } from "@gavrovesk/kicad/outline";
import { boxOfShape, type Obstacle, obstacles, shapeGap } from "@gavrovesk/kicad/route";
import { once } from "@gavrovesk/kicad/util";
import { type Box, boxCorners, centreOf, commonBox, grow } from "@gavrovesk/protocol/box";
import { groupBy } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { distance, offset, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { GROUND, ownName } from "./classify/names.js";
import { cuts, fits, nearestSide, OUTWARDS, overlaps } from "./floorplan/boxes.js";
import type { BoardSide } from "./model.js";

/** One box that a part takes up. A part without a courtyard takes up its body and its clusters of pads. */
export interface Extent {
  ref: string;
  footprint: FootprintInfo;
  side: BoardSide;
  box: Box;
  /** Whether it is a courtyard. */
  drawn: boolean;
}

export interface PartSpot {
  at: Point;
  rotation: number;
  /** From the part's pad to the pin, or what the spot costs. */
  distance: number;
}

/** Draws one of a part's pins to a point. */
export interface Pull {
  pin: string;
  to: Point;
  w: number;
}

export interface SlotOptions {
  /** To other courtyards; from 0.2 to 1 mm. */
  gap?: number;
  side?: "n" | "e" | "s" | "w" | "auto";
  within?: Box;
  /** References of parts that are not in the way. */
  ignore?: ReadonlySet<string>;
  /** Whether the part's pads keep off the copper of other nets, too. */
  offCopper?: boolean;
}

export interface SpotOptions extends Pick<SlotOptions, "gap" | "ignore"> {
  /** The gap to parts that are not the block's `own`. */
  channel?: { gap: number; own: ReadonlySet<string> };
  /** Keeps the part out of the outline's notches and cut-outs too, which a region alone does not. */
  onBoard?: boolean;
  /** Further areas that the part keeps out of. */
  avoid?: readonly Box[];
  /** Keeps the part's pads out of the short lines between others. */
  offLines?: boolean;
  /** A box that is to be free together with the part's own, as the part lies now: others will stand there. */
  company?: Box;
  /** Takes the spot that leaves most of the region's length free, whatever pulls: from the corner that is farthest from this point. */
  pack?: Point | undefined;
}

export interface FitOptions {
  side?: BoardSide;
  near?: Point;
  /** What copper of a net needs; null stands for copper without one. */
  clearance(net: string | null): number;
  holeClearance: number;
  /** Tracks and vias that will be gone. */
  skip: ReadonlySet<string>;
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
  fromPin?: number;
}

export interface Move {
  ref: string;
  by: Point;
}

export const ROTATIONS = [0, 90, 180, 270];
const SLACK = 1e-9;

// Geometry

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

// What parts take up

const PAD_MARGIN = 0.5;
const BODY_MARGIN = 0.25;
const PAD_GROUP = 10;

/** A pad's extent on the board; that of a pad at an odd angle is large enough for any. */
export function padExtent({ at: [x, y], angle, size }: Pick<PadInfo, "at" | "angle" | "size">): Box {
  const turned = ((Math.round(angle) % 180) + 180) % 180;
  const diagonal = Math.hypot(...size);
  const [width, height] = turned === 0 ? size : turned === 90 ? [size[1], size[0]] : [diagonal, diagonal];
  return { x1: x - width / 2, y1: y - height / 2, x2: x + width / 2, y2: y + height / 2 };
}

export type Compass = "n" | "e" | "s" | "w";

/** The box round a part's pads. */
export const padBox = ({ pads, at }: Pick<FootprintInfo, "pads" | "at">): Box =>
  pads.length === 0 ? boxOf([at]) : boxOf(pads.map(padExtent).flatMap(boxCorners));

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
function courtyardBoxes(board: BoardFile, footprint: FootprintInfo, side: BoardSide, whole: Box): Box[] {
  const layer = new Set([side === "front" ? "F.CrtYd" : "B.CrtYd"]);
  const chords = footprintChords(footprint, layer, (name) => board.layer(name));
  if (chords.length <= 4) return [whole];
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

export function extents(board: BoardFile, footprints = board.footprints()): Extent[] {
  return footprints.flatMap((footprint): Extent[] => {
    const { reference: ref, side, pads, at } = footprint;
    const drawn = courtyards(board, [footprint]);
    if (drawn.length > 0)
      return drawn.flatMap(({ side, box }) =>
        courtyardBoxes(board, footprint, side, box).map((part) => ({ ref, footprint, side, box: part, drawn: true })),
      );
    if (pads.length === 0) return [];
    const drawnOn = (layer: string) => footprintChords(footprint, new Set([layer]), (name) => board.layer(name));
    // Where a footprint brings the board's outline, as a shield's template does, its body is the board.
    const body = drawnOn("Edge.Cuts").length > 0 ? [] : drawnOn(side === "front" ? "F.Fab" : "B.Fab");
    const boxes = padGroups(pads).map((group) => grow(padBox({ pads: group, at }), PAD_MARGIN));
    if (body.length > 0) boxes.unshift(grow(boxOf(body.flatMap(({ a, b }) => [a, b])), BODY_MARGIN));
    return boxes.map((box) => ({ ref, footprint, side, box, drawn: false }));
  });
}

/** The one box round all that a part takes up; null for a part with neither courtyard nor pads. */
export function boxTaken(board: BoardFile, part: FootprintInfo): Box | null {
  const corners = extents(board, [part]).flatMap(({ box }) => boxCorners(box));
  return corners.length > 0 ? boxOf(corners) : null;
}

interface Parts {
  footprints: FootprintInfo[];
  extents: Extent[];
}

const partsOf = once((board: BoardFile): Parts => {
  const footprints = board.footprints();
  return { footprints, extents: extents(board, footprints) };
});

/** The part, the boxes of its own and of the others, and the keepouts that it must stay out of. */
function roomFor(board: BoardFile, ref: string, noRoom: string) {
  const { footprints, extents } = partsOf(board);
  const part = footprints.find(({ reference }) => reference === ref);
  if (!part) throw new Error(`No footprint ${ref} on the board.`);
  const box = boxTaken(board, part);
  if (!box) throw new Error(`${ref} has no courtyard and no pads${noRoom}`);
  return {
    footprints,
    part,
    box,
    others: extents.filter(({ footprint }) => footprint !== part),
    keepouts: keepoutsFor(board, footprints, ref),
  };
}

/** Tells whether a box lies on the board. An outline that does not close can't tell, and lets every box pass. */
function boardTest(board: BoardFile, part: FootprintInfo): (box: Box) => boolean {
  const others = board
    .footprintsWith(writtenLayers(board, new Set(["Edge.Cuts"])))
    .filter(({ node }) => node !== part.node);
  const chords = joinLooseEnds(boardOutline(board, others).chords);
  const { rings, open } = closedRings(chords);
  return rings.length > 0 && open.length === 0 ? (box) => fits(box, chords, 0) : () => true;
}

const PLACE_ANYWAY = "; place it with place {at} instead.";

function keepoutsFor(board: BoardFile, footprints: FootprintInfo[], own: string): Box[] {
  return ruleAreas(board, footprints)
    .filter(({ ref, no }) => ref !== own && (no.footprints || no.pads || (no.tracks && no.vias)))
    .map(({ box }) => box);
}

/** A box that a part keeps off by a gap. */
export interface Blocker {
  box: Box;
  gap: number;
}

/**
 * Drilled pads go through the board. Answers what a part must keep off on the other side, for its box at a turn: the
 * drilled pads there, and every part there that its own drilled pads would meet.
 */
function fromOtherSide(part: FootprintInfo, others: readonly Extent[], gap: number) {
  const behind = others.filter(({ side }) => side !== part.side);
  const pads = [...new Set(behind.map(({ footprint }) => footprint))].flatMap(drilledPads);
  const own = drilledPads(part).flatMap(boxCorners);
  return (ownBox: Box, turned: (point: Point) => Point): Blocker[] => {
    const pins = own.length > 0 && boxOf(own.map(turned));
    // Drawn in by as much as the part's box reaches past its pads, so that the part's box can stand for them.
    const met = pins
      ? behind.map(({ box }) => ({
          x1: box.x1 + ownBox.x2 - pins.x2,
          y1: box.y1 + ownBox.y2 - pins.y2,
          x2: box.x2 + ownBox.x1 - pins.x1,
          y2: box.y2 + ownBox.y1 - pins.y1,
        }))
      : [];
    return [...pads, ...met].map((box) => ({ box, gap }));
  };
}

/** What keeps others off a part's side of the board as it stands, but for some parts. */
export function inTheWay(board: BoardFile, ref: string, ignore: ReadonlySet<string>, gap: number): Blocker[] {
  const { part, others, keepouts } = roomFor(board, ref, PLACE_ANYWAY);
  const there = others.filter((other) => !ignore.has(other.ref));
  const behind = new Set(there.flatMap(({ side, footprint }) => (side === part.side ? [] : footprint)));
  return [
    ...[...there.flatMap(({ side, box }) => (side === part.side ? box : [])), ...[...behind].flatMap(drilledPads)].map(
      (box) => ({ box, gap }),
    ),
    ...keepouts.map((box) => ({ box, gap: 0 })),
  ];
}

const isDrilled = ({ type }: { type: string }) => type === "thru_hole" || type === "np_thru_hole";

function drilledPads(part: FootprintInfo): Box[] {
  if (!part.pads.some(isDrilled)) return [];
  const lists = childrenOf(glance(part.node), "pad");
  return part.pads.flatMap((pad, i) => (isDrilled(pad) ? boxOfShape(padShape(part, lists[i]!)) : []));
}

const gapOf = ({ gap = 0.3 }: { gap?: number | undefined }) => Math.min(1, Math.max(0.2, gap));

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

// Beside a pin

const GRID = 0.05;
const RADIUS = 12;
/** What a pad keeps from other nets' copper at least, in mm: what the nets ask for is not known here. */
const OFF_COPPER = { clearance: () => 0.1, holeClearance: 0.1 };
const EDGE = 1;
/** A net with more pads than this, a rail, says nothing about where a part should be. */
const TIE_PADS = 4;
const TIE_WEIGHT = 2;
/** For a pad on a rail or on ground, towards the same net's pad on the part that is served. */
const RETURN_WEIGHT = 0.5;

let steps: [i: number, j: number][] | undefined;

/** Every grid step round a pin, the nearest first, then by i and j. */
export function offsets(): readonly [i: number, j: number][] {
  if (steps) return steps;
  const reach = Math.round(RADIUS / GRID);
  const width = 2 * reach + 1;
  const keys: number[] = [];
  for (let i = -reach; i <= reach; i++)
    for (let j = -reach; j <= reach; j++)
      if (i * i + j * j <= reach * reach) keys.push((i * i + j * j) * width * width + (i + reach) * width + j + reach);
  steps = [...Float64Array.from(keys).sort()].map((key) => {
    const place = key % (width * width);
    return [Math.floor(place / width) - reach, (place % width) - reach];
  });
  return steps;
}

/**
 * The places round one, the nearest first, where a part's box lies in a room and clear of the blockers. `reach` tells how far
 * out it is still worth looking. Most steps are blocked, so they are tested without making anything.
 */
function* placesRound(
  [startX, startY]: Point,
  box: Box,
  room: Box,
  blockers: readonly Blocker[],
  reach: () => number,
): Generator<{ at: Point; away: number }> {
  const inRoom = blockers.filter(({ box, gap }) => overlaps(box, room, gap));
  // Neighbouring steps are mostly blocked by the same box.
  let last: Blocker | undefined;
  for (const [i, j] of offsets()) {
    const away = Math.sqrt(i * i + j * j) * GRID;
    if (away > reach()) return;
    const [x, y] = [round3(startX + i * GRID), round3(startY + j * GRID)];
    const [x1, y1, x2, y2] = [box.x1 + x, box.y1 + y, box.x2 + x, box.y2 + y];
    if (x1 < room.x1 || y1 < room.y1 || x2 > room.x2 || y2 > room.y2) continue;
    const isBlocking = ({ box: b, gap }: Blocker) =>
      x1 < b.x2 + gap && x2 + gap > b.x1 && y1 < b.y2 + gap && y2 + gap > b.y1;
    if (last && isBlocking(last)) continue;
    last = inRoom.find(isBlocking);
    if (!last) yield { at: [x, y], away };
  }
}

/** In its region, a part goes to another side of its pin than the wished one where that is so far off, in mm. */
const FAR = 5;
/** How much farther from its pin a part may stand there for the gap that it is wished, in mm. */
const FOR_ROOM = 2;

/** The slot that a search answers, or null where it throws that there is none. */
function found(search: () => PartSpot): PartSpot | null {
  try {
    return search();
  } catch {
    return null;
  }
}

/**
 * The nearest legal slot for a part beside a pin; in its region when one is given, as long as there is room, and there with
 * the wished gap only where that leaves it near.
 */
export function placeNear(board: BoardFile, ref: string, anchor: string, options: SlotOptions = {}): PartSpot {
  const { gap, ...closer } = options;
  const { within, ignore, side: wished } = options;
  if (!within) return slotNear(board, ref, anchor, options);
  if (gap !== undefined) {
    const tight = placeNear(board, ref, anchor, closer);
    const roomy = found(() => slotNear(board, ref, anchor, options));
    return roomy && roomy.distance < tight.distance + FOR_ROOM ? roomy : tight;
  }
  try {
    const slot = slotNear(board, ref, anchor, options);
    if (!wished || slot.distance <= FAR) return slot;
    const nearest = slotNear(board, ref, anchor, { ...options, side: "auto" });
    return nearest.distance <= FAR ? nearest : slot;
  } catch (failure) {
    const pull = pullTo(board, ref, anchor);
    const kept = { ...(ignore && { ignore }) };
    const spot = pull && spotFor(board, ref, within, [pull], { ...kept, offLines: true });
    if (spot) return spot;
    try {
      const { within: _region, ...anywhere } = options;
      return slotNear(board, ref, anchor, anywhere);
    } catch {
      const outline = boardOutline(board).box;
      const last = pull && outline && spotFor(board, ref, grow(outline, -EDGE), [pull], { ...kept, onBoard: true });
      if (last) return last;
      throw failure;
    }
  }
}

/** The pin that a part is placed beside, and the part that has it. */
interface Served {
  owner: FootprintInfo;
  pad: PadInfo;
}

function anchorPad({ footprints }: Parts, anchor: string): Served | undefined {
  const dot = anchor.lastIndexOf(".");
  const owner = footprints.find(({ reference }) => reference === anchor.slice(0, dot));
  const pad = owner?.pads.find(({ number }) => number === anchor.slice(dot + 1));
  return owner && pad && { owner, pad };
}

/** Draws the part's pad on an anchor pin's net to that pin. */
export function pullTo(board: BoardFile, ref: string, anchor: string): Pull | null {
  const parts = partsOf(board);
  const pin = anchorPad(parts, anchor)?.pad;
  const own = parts.footprints
    .find(({ reference }) => reference === ref)
    ?.pads.find(({ net }) => net !== undefined && net === pin?.net);
  return pin && own ? { pin: own.number, to: pin.at, w: 1 } : null;
}

export function slotNear(board: BoardFile, ref: string, anchor: string, options: SlotOptions = {}): PartSpot {
  const gap = gapOf(options);
  const { side = "auto", within, ignore } = options;
  const parts = partsOf(board);
  const part = parts.footprints.find(({ reference }) => reference === ref);
  if (!part) throw new Error(`No footprint ${ref} on the board.`);
  const served = anchorPad(parts, anchor);
  if (!served) throw new Error(`No pad ${anchor} on the board; name the anchor as REF.PIN (U9.6).`);
  const { pad: pin } = served;
  const own = part.pads.find(({ net }) => net !== undefined && net === pin.net);
  if (!own) throw new Error(`${ref} has no pad on ${anchor}'s net (${pin.net ?? "no net"}).`);
  const outline = boardOutline(board).box;
  if (!outline) throw new Error("The board has no outline yet.");
  const { box, others, keepouts } = roomFor(board, ref, PLACE_ANYWAY);

  const reach = grow(boxOf([pin.at]), RADIUS + 20);
  const near = others.filter((other) => !ignore?.has(other.ref) && overlaps(other.box, reach));
  const beside: Blocker[] = [
    ...near.filter((other) => other.side === part.side).map(({ box }) => ({ box, gap })),
    ...keepouts.map((box) => ({ box, gap: 0 })),
  ];
  const behind = fromOtherSide(part, near, gap);
  const inner = grow(outline, -EDGE);
  const room = within ? commonBox(inner, within) : inner;
  const isBeside = {
    auto: () => true,
    n: ([, y]: Point) => y < pin.at[1],
    s: ([, y]: Point) => y > pin.at[1],
    e: ([x]: Point) => x > pin.at[0],
    w: ([x]: Point) => x < pin.at[0],
  }[side];

  const isOnBoard = boardTest(board, part);
  const standing = (box: Box, layer: string | null) => obstacles(board).near(box, layer);
  const isClear = padTest(OFF_COPPER, standing, (one) => one.ref === ref, []);
  // A block's parts keep out of the others' ways; alone, a part goes where it is nearest.
  const stands = (other: FootprintInfo) => !ignore?.has(other.reference) && isWithin(outline, other.at);
  const costsAt = lineCosts(parts, served, part, own, outline, within ? stands : null);
  let slot: (PartSpot & { score: number }) | undefined;
  for (const rotation of ROTATIONS) {
    const turned = (point: Point) => turn(offset(part.at, point), rotation - part.angle);
    const ownBox = boxOf(boxCorners(box).map(turned));
    const blockers = [...beside, ...behind(ownBox, turned)];
    const pads = options.offCopper ? fitPads(board, part, false, turned) : [];
    const cost = costsAt(turned);
    let nearestClear = Number.POSITIVE_INFINITY;
    const reach = () => Math.min(slot ? slot.score + SLACK : Number.POSITIVE_INFINITY, nearestClear + GIVES_WAY);
    for (const { at, away } of placesRound(offset(turned(own.at), pin.at), ownBox, room, blockers, reach)) {
      const here = movedBox(ownBox, at);
      if (!isBeside(centreOf(here)) || !isOnBoard(here) || !pads.every((pad) => isClear(pad, at))) continue;
      let score = away + cost.lines(at);
      if (!slot || score < slot.score) score += cost.crossings(at);
      if (!slot || score < slot.score - SLACK) slot = { at, rotation, distance: round3(away), score };
      if (!within) break;
      nearestClear = Math.min(nearestClear, away);
    }
  }
  if (!slot) {
    const where = side === "auto" ? "" : ` on its ${side} side`;
    throw new Error(
      `No legal slot for ${ref} within ${RADIUS} mm of ${anchor}${where}: the courtyards around it leave no room ${gap} mm clear.`,
    );
  }
  return { at: slot.at, rotation: slot.rotation, distance: slot.distance };
}

/** How much farther from its pin a part of a block goes to fit in better, in mm. */
const GIVES_WAY = 1.5;
/** What it costs to stand in the line between two pads, if that is shorter than `LINK`, in mm. */
const CUT = 1.5;
const LINK = 12;
/** The same for a part with two lines to its chip, as a crystal has: they must be short, and others go round it. */
const CUT_BY_PAIR = 0.5;

/** What a line costs that leads over another pad of its own part, in mm. */
const BEHIND = 3;

/** What a track needs beside its middle, of the usual width and clearance, in mm. */
const TRACK = 0.3;

interface Link {
  a: Point;
  b: Point;
}

/**
 * What a part's lines cost at a turn and a place: all but that to its pin by their length; and, among others that stand,
 * what they bar and cross.
 */
function lineCosts(
  parts: Parts,
  served: Served,
  part: FootprintInfo,
  own: PadInfo,
  outline: Box,
  stands: ((other: FootprintInfo) => boolean) | null,
) {
  const { owner, pad: pin } = served;
  let ties = [...tiesOf(parts, part, own, pin.at, outline), ...returnsOf(parts, served, part, own)];
  if (ties.length === 0) ties = railTieOf(parts, part, own, pin.at, outline);
  const isLine = ({ at, net }: PadInfo) =>
    !GROUND.test(ownName(net ?? "")) && ties.some(({ to, weight }) => to === at && weight === TIE_WEIGHT);
  const cut = owner.pads.some(isLine) ? CUT_BY_PAIR : CUT;
  const links = stands ? [...linksOf(parts, part, stands), ...waysOutOf(parts, part, owner, stands)] : [];
  const near = links.filter(({ a }) => distance(a, pin.at) < RADIUS);
  return (turned: (point: Point) => Point) => {
    const drawn = [{ from: turned(own.at), to: pin.at, weight: TIE_WEIGHT }];
    const tied = ties.map((tie) => ({ ...tie, from: turned(tie.from) }));
    drawn.push(...tied.filter(({ weight }) => weight === TIE_WEIGHT));
    const pads = part.pads.map((pad) => boxOf(boxCorners(padExtent(pad)).map(turned)));
    const all = boxOf(pads.flatMap(boxCorners));
    return {
      lines: ([x, y]: Point) =>
        tied.reduce((sum, { from, to, weight }) => sum + weight * distance([x + from[0], y + from[1]], to), 0),
      crossings: (at: Point) => {
        if (!stands) return 0;
        const lines = drawn.map(({ from, to }): Link => ({ a: to, b: [at[0] + from[0], at[1] + from[1]] }));
        const barred = near.filter((link) => isBarred(link, lines[0]!, movedBox(all, at)));
        const over = lines.filter((line) => pads.some((pad) => leadsOver(line, movedBox(pad, at))));
        return cut * barred.length + BEHIND * over.length;
      },
    };
  };
}

/** Whether a line passes one of its part's pads on its way to another one. */
const leadsOver = (line: Link, pad: Box): boolean => !isWithin(pad, line.b) && cuts(line, pad);

/** Whether a part's pads stand in a line's way, or its own line crosses that. */
function isBarred(link: Link, own: Link, { x1, y1, x2, y2 }: Box): boolean {
  const [upright, level] = [0, 1].map((axis) => (link.a[axis] === link.b[axis] ? TRACK : 0)) as Point;
  const pads = { x1: x1 - upright, y1: y1 - level, x2: x2 + upright, y2: y2 + level };
  return cuts(link, pads) || segmentsCross(link.a, link.b, own.a, own.b);
}

/** The straight lines between the pads of small nets that have their places, but for the part's own nets. */
function linksOf({ footprints }: Parts, part: FootprintInfo, stands: (other: FootprintInfo) => boolean): Link[] {
  const own = new Set(part.pads.map(({ net }) => net));
  const placed = footprints.filter((other) => other !== part && stands(other));
  const pads = placed.flatMap((other) => other.pads.filter(({ net }) => net !== undefined && !own.has(net)));
  return [...groupBy(pads, ({ net }) => net!).values()].flatMap((on) =>
    on.length > TIE_PADS
      ? []
      : on.flatMap(({ at }, i) => {
          const to = nearest(
            at,
            on.slice(0, i).map((other) => other.at),
          );
          return to && distance(at, to) < LINK ? { a: at, b: to } : [];
        }),
  );
}

/** How far a line needs the board in front of its chip, from the pin's middle, in mm. */
const WAY_OUT = 2.5;

/** A part with more pads is a chip or a connector, whose lines need their ways out. */
const FEW_PADS = 4;

/**
 * The lines straight out of a chip's pins on small nets, wherever those go, but for the part's own nets; and those out of
 * the other chips that have their places.
 */
function waysOutOf(
  { footprints }: Parts,
  part: FootprintInfo,
  served: FootprintInfo,
  stands: (other: FootprintInfo) => boolean,
): Link[] {
  const own = new Set(part.pads.map(({ net }) => net));
  const onNet = groupBy(
    footprints.flatMap(({ pads }) => pads),
    ({ net }) => net,
  );
  const isLine = ({ net }: PadInfo) => {
    const count = onNet.get(net)!.length;
    return net !== undefined && !own.has(net) && count >= 2 && count <= TIE_PADS;
  };
  return footprints
    .filter((chip) => chip === served || (chip !== part && chip.pads.length > FEW_PADS && stands(chip)))
    .flatMap((chip) => chip.pads.filter(isLine).map((pad) => ({ a: pad.at, b: outOf(chip, pad) })));
}

/** The end of the straight way out of a chip from one of its pins. */
function outOf(chip: FootprintInfo, pad: PadInfo): Point {
  const [x, y] = OUTWARDS[nearestSide(padExtent(pad), padBox(chip))];
  return [pad.at[0] + x * WAY_OUT, pad.at[1] + y * WAY_OUT];
}

const isWithin = ({ x1, y1, x2, y2 }: Box, [x, y]: Point) => x > x1 && x < x2 && y > y1 && y < y2;

/** Where a part's other pads go: each on a small net to the net's pad nearest the pin. */
function tiesOf({ footprints }: Parts, part: FootprintInfo, own: object, pin: Point, outline: Box) {
  return part.pads.flatMap((pad) => {
    if (pad === own || pad.net === undefined) return [];
    const onNet = (footprint: FootprintInfo) => footprint.pads.filter(({ net }) => net === pad.net);
    const others = footprints.filter((footprint) => footprint !== part).flatMap(onNet);
    if (others.length + onNet(part).length > TIE_PADS) return [];
    const to = nearest(
      pin,
      others.map(({ at }) => at).filter((at) => isWithin(outline, at)),
    );
    return to ? { from: pad.at, to, weight: TIE_WEIGHT } : [];
  });
}

/**
 * Where the other pad of a part with two goes: to its net's on the part that it serves. A pull-up or a pull-down is in no
 * hurry to its rail, and stands on end beside its pin, so that the next pins keep their ways out.
 */
function returnsOf({ footprints }: Parts, { owner, pad: pin }: Served, part: FootprintInfo, own: object) {
  const other = part.pads.find((pad) => pad !== own);
  if (part.pads.length !== 2 || other?.net === undefined || other.net === pin.net) return [];
  const there = (of: FootprintInfo) => of.pads.flatMap(({ net, at }) => (net === other.net ? [at] : []));
  const isPull = /^R\d/.test(part.reference) && footprints.flatMap(there).length > TIE_PADS;
  const to = isPull ? outOf(owner, pin) : nearest(pin.at, there(owner));
  return to ? [{ from: other.at, to, weight: RETURN_WEIGHT }] : [];
}

/** A part with two pads that nothing else turns, such as a diode in a supply, faces with its other pad where that rail goes on. */
function railTieOf({ footprints }: Parts, part: FootprintInfo, own: object, pin: Point, outline: Box) {
  const other = part.pads.find((pad) => pad !== own);
  if (part.pads.length !== 2 || other?.net === undefined) return [];
  const there = footprints.flatMap((footprint) =>
    footprint === part ? [] : footprint.pads.filter(({ net, at }) => net === other.net && isWithin(outline, at)),
  );
  const to = nearest(
    pin,
    there.map(({ at }) => at),
  );
  return to ? [{ from: other.at, to, weight: RETURN_WEIGHT }] : [];
}

const nearest = (from: Point, points: readonly Point[]): Point | undefined =>
  points.reduce<Point | undefined>(
    (best, point) => (best && distance(from, best) <= distance(from, point) ? best : point),
    undefined,
  );

// In a region

const SPOT_GRID = 0.25;

/** The best spot in a region: its pins near where they are pulled, else in the middle. Null when there is no room. */
export function spotFor(
  board: BoardFile,
  ref: string,
  region: Box,
  pulls: readonly Pull[],
  options: SpotOptions = {},
): PartSpot | null {
  const gap = gapOf(options);
  const { ignore, channel, avoid = [], pack, company } = options;
  const { part, box: own, others, keepouts } = roomFor(board, ref, PLACE_ANYWAY);
  const box = company ? boxOf([own, company].flatMap(boxCorners)) : own;
  const widest = Math.max(gap, channel?.gap ?? 0);
  const near = others.filter((other) => !ignore?.has(other.ref) && overlaps(other.box, region, widest));
  const beside: Blocker[] = near
    .filter((other) => other.side === part.side)
    .map(({ ref, box }) => ({ box, gap: channel && !channel.own.has(ref) ? widest : gap }));
  beside.push(...[...keepouts, ...avoid].map((box) => ({ box, gap: 0 })));
  const behind = fromOtherSide(part, near, gap);

  const isStanding = (other: FootprintInfo) => !ignore?.has(other.reference) && overlaps(padBox(other), region, LINK);
  const lines = options.offLines ? linksOf(partsOf(board), part, isStanding) : [];
  const pads = new Map(part.pads.map(({ number, at }) => [number, offset(part.at, at)]));
  const centre: Point = [(region.x1 + region.x2) / 2, (region.y1 + region.y2) / 2];
  const isOnBoard = options.onBoard ? boardTest(board, part) : () => true;
  let best: (PartSpot & { cost: number }) | undefined;
  for (const rotation of ROTATIONS) {
    const angle = rotation - part.angle;
    const turned = (point: Point) => turn(offset(part.at, point), angle);
    const ownBox = boxOf(boxCorners(box).map(turned));
    const ownPads = boxOf(boxCorners(padBox(part)).map(turned));
    const blockers = [...beside, ...behind(ownBox, turned)];
    const middle: Point = [(ownBox.x1 + ownBox.x2) / 2, (ownBox.y1 + ownBox.y2) / 2];
    const drawn = pulls.flatMap(({ pin, to, w }) => {
      const pad = pads.get(pin);
      return pad ? { from: turn(pad, angle), to, w } : [];
    });
    if (pulls.length === 0) drawn.push({ from: middle, to: centre, w: 1 });
    for (const [x, y] of clearPlaces(ownBox, region, SPOT_GRID, blockers)) {
      let cost = pack
        ? packingCost(movedBox(ownBox, [x, y]), region, pack)
        : drawn.reduce((sum, { from, to, w }) => sum + w * distance([x + from[0], y + from[1]], to), 0);
      if (lines.length > 0 && (!best || cost < best.cost))
        cost += CUT * lines.filter((line) => cuts(line, movedBox(ownPads, [x, y]))).length;
      if ((!best || cost < best.cost - SLACK) && isOnBoard(movedBox(ownBox, [x, y])))
        best = { at: [round3(x), round3(y)], rotation, distance: round3(cost), cost };
    }
  }
  return best ? { at: best.at, rotation: best.rotation, distance: best.distance } : null;
}

/** How far a box reaches along a region's longer side; of equal ones, the one that reaches less far across is cheaper. */
function packingCost(box: Box, { x1, y1, x2, y2 }: Box, [x, y]: Point): number {
  const along = x - x1 >= x2 - x ? box.x2 - x1 : x2 - box.x1;
  const down = y - y1 >= y2 - y ? box.y2 - y1 : y2 - box.y1;
  return x2 - x1 >= y2 - y1 ? along + down / 1000 : down + along / 1000;
}

// Anywhere on the board

const FIT_GRID = 0.25;
const FIT_APART = 3;
const FIT_EDGE = 1;
const FIT_GAP = 0.1;
const LEAST_REACH = 0.5;

interface FitPad {
  net: string | null;
  at: Point;
  shape: CopperShape;
  box: Box;
  layers: string[];
  drilled: boolean;
}

/** Places where a part's courtyard and copper are clear, the nearest to what it connects to first. */
export function fitsFor(board: BoardFile, ref: string, options: FitOptions): FitSpot[] {
  const { near, planeNets, skip, max = 5 } = options;
  const { footprints, part, box, others, keepouts } = roomFor(board, ref, ", so nothing says how much room it takes.");
  const outline = boardOutline(board).box;
  if (!outline) throw new Error("The board has no outline.");
  const side = options.side ?? part.side;
  const flipped = side !== part.side;

  const standing = obstacles(board, skip);
  const isOwn = (one: Obstacle) => one.ref === ref;
  const padHoles = standing.list.filter((one) => one.kind === "hole" && one.ref !== undefined && !isOwn(one));
  const blockers: Blocker[] = [
    ...others.filter((other) => other.side === side).map(({ box }) => ({ box, gap: FIT_GAP })),
    ...[...keepouts, ...padHoles.map(({ box }) => box)].map((box) => ({ box, gap: 0 })),
  ];
  const netPads = new Map<string, Point[]>();
  for (const footprint of footprints) {
    if (footprint === part) continue;
    for (const { net, at } of footprint.pads) {
      if (net === undefined || planeNets.has(net)) continue;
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
    return { rotation, box: boxOf(boxCorners(box).map(turned)), pads: fitPads(board, part, flipped, turned) };
  });
  // Large boards have millions of places, so they are kept as columns of numbers and put in order only as far as needed.
  const [xs, ys, netLines, fromPin, turnOf]: [number[], number[], number[], number[], number[]] = [[], [], [], [], []];
  for (const [t, { box, pads }] of turns.entries()) {
    const targets = pads.map(({ net, at }) => ({ at, others: (net !== null && netPads.get(net)) || [] }));
    for (const [x, y] of clearPlaces(box, grow(outline, -FIT_EDGE), FIT_GRID, blockers)) {
      let lines = 0;
      let toPin = Number.POSITIVE_INFINITY;
      for (const { at, others } of targets) {
        const here: Point = [x + at[0], y + at[1]];
        const to = nearest(here, others);
        if (to) lines += distance(here, to);
        if (near) toPin = Math.min(toPin, distance(here, near));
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

  // The copper is looked at last, and only where a place could still be offered.
  const isClear = padTest(options, standing.near.bind(standing), isOwn, others);
  const isOnBoard = boardTest(board, part);
  const offered: FitSpot[] = [];
  for (const i of order) {
    const at: Point = [xs[i]!, ys[i]!];
    const { rotation, box, pads } = turns[turnOf[i]!]!;
    if (offered.some((spot) => distance(spot.at, at) < FIT_APART)) continue;
    if (!isOnBoard(movedBox(box, at)) || !pads.every((pad) => isClear(pad, at))) continue;
    offered.push({ at, rotation, side, netLines: netLines[i]!, ...(near && { fromPin: fromPin[i]! }) });
    if (offered.length >= max) break;
  }
  return offered;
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

function fitPads(board: BoardFile, part: FootprintInfo, flipped: boolean, turned: (point: Point) => Point): FitPad[] {
  const lists = childrenOf(glance(part.node), "pad");
  const copper = copperLayers(board.layers.copper);
  const otherSide = (layer: string) => (layer === "F.Cu" ? "B.Cu" : layer === "B.Cu" ? "F.Cu" : layer);
  return part.pads.map(({ net, type, at, layers }, i) => {
    const shape = {
      parts: padShape(part, lists[i]!).parts.map(({ pts, radius }) => ({ pts: pts.map(turned), radius })),
    };
    return {
      net: net ?? null,
      at: turned(at),
      shape,
      box: boxOfShape(shape),
      layers: expandLayers(layers)
        .map((layer) => (flipped ? otherSide(layer) : layer))
        .filter((layer) => copper.includes(layer)),
      drilled: isDrilled({ type }),
    };
  });
}

/** Whether a pad's copper keeps clear of all that isn't its part's own, with the part at some place. */
function padTest(
  { clearance, holeClearance }: Pick<FitOptions, "clearance" | "holeClearance">,
  near: (box: Box, layer: string | null) => Obstacle[],
  isOwn: (obstacle: Obstacle) => boolean,
  others: readonly Extent[],
) {
  return ({ net, shape: own, box: ownBox, layers, drilled }: FitPad, at: Point): boolean => {
    const box = movedBox(ownBox, at);
    const shape = {
      parts: own.parts.map(({ pts, radius }) => ({ pts: pts.map(([x, y]): Point => [x + at[0], y + at[1]]), radius })),
    };
    const reach = grow(box, Math.max(holeClearance, clearance(net), LEAST_REACH));
    const around = (layer: string | null) => near(reach, layer).filter((one) => one.kind !== "keepout" && !isOwn(one));
    if (drilled) {
      if (others.some((other) => overlaps(box, other.box))) return false;
      if (around(null).some((one) => one.net !== net && shapeGap(shape, one.shape) < holeClearance)) return false;
    }
    return !layers.some((layer) =>
      around(layer).some(
        (one) =>
          (one.net === null || one.net !== net) &&
          shapeGap(shape, one.shape) < Math.max(clearance(net), clearance(one.net)),
      ),
    );
  };
}

// Rows and columns

const axisIndex = { x: 0, y: 1 } as const;
type Axis = keyof typeof axisIndex;

function named(board: BoardFile, refs: readonly string[]): FootprintInfo[] {
  const byRef = new Map(board.footprintsWith(refs).map((footprint) => [footprint.reference, footprint]));
  return refs.map((ref) => {
    const footprint = byRef.get(ref);
    if (!footprint) throw new Error(`No footprint ${ref} on the board.`);
    return footprint;
  });
}

function moveTo({ reference: ref, at }: FootprintInfo, axis: Axis, to: number): Move | [] {
  const by = round3(to - at[axisIndex[axis]]);
  if (by === 0) return [];
  return { ref, by: axis === "x" ? [by, 0] : [0, by] };
}

/** Gives parts one coordinate, the first part's unless one is given: along x they end in a column, along y in a row. */
export function alignMoves(board: BoardFile, refs: readonly string[], axis: Axis, to?: number): Move[] {
  const parts = named(board, refs);
  const target = to ?? parts[0]?.at[axisIndex[axis]] ?? 0;
  return parts.flatMap((part) => moveTo(part, axis, target));
}

/** Spaces parts evenly from the first one on: by a pitch, else up to where the last one is. */
export function distributeMoves(board: BoardFile, refs: readonly string[], axis: Axis, pitch?: number): Move[] {
  const place = ({ at }: FootprintInfo) => at[axisIndex[axis]];
  const parts = named(board, refs).sort((a, b) => place(a) - place(b) || naturalOrder(a.reference, b.reference));
  if (parts.length < 2) return [];
  const start = place(parts[0]!);
  const step = pitch ?? (place(parts[parts.length - 1]!) - start) / (parts.length - 1);
  return parts.flatMap((part, i) => moveTo(part, axis, start + i * step));
}

/** Where a pad will be once its part is at a place, or null when it has no such pad. */
export function padAfter(part: FootprintInfo, at: Point, rotation: number, pin: string): Point | null {
  const pad = part.pads.find(({ number }) => number === pin);
  if (!pad) return null;
  const [x, y] = turn(offset(part.at, pad.at), rotation - part.angle);
  return roundedPoint([at[0] + x, at[1] + y]);
}
