// Finds places beside a pin: the nearest that is legal, unless a part of a block fits in better a little farther off.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boardOutline, boxOf } from "@gavrovesk/kicad/geometry";
import { type Box, centreOf, commonBox, grow } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { unique } from "@gavrovesk/protocol/lists";
import { distance, offset, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import type { PlaceInOp } from "../../design/pcbops/types.js";
import { isCrystal } from "../classify/names.js";
import { OUTWARDS, overlaps } from "../floorplan/boxes.js";
import { type OffCopper, offVias } from "./copper.js";
import { acrossFeeds, besideFeed, feedsBeside, WAY_ROUND } from "./feeds.js";
import { lineCosts, padsBefore, RADIUS, type Served, type Stands, tieAcross } from "./lines.js";
import { marksBeyond, offPrint } from "./print.js";
import { type PartSpot, type Pull, spotFor } from "./region.js";
import { PLACE_ANYWAY, roomFor } from "./room.js";
import {
  type Around,
  type Blocker,
  boardTest,
  fromOtherSide,
  gapOf,
  holds,
  isWithin,
  movedBox,
  type Parts,
  padAfter,
  partsOf,
  ROTATIONS,
  SLACK,
  sideOfPad,
  turn,
  turnedBox,
} from "./taken.js";

export type Compass = "n" | "e" | "s" | "w";

/** Whether a place lies on that side of another. */
const LIES: Readonly<Record<Compass | "auto", (place: Point, from: Point) => boolean>> = {
  auto: () => true,
  n: ([, y], [, from]) => y < from,
  s: ([, y], [, from]) => y > from,
  e: ([x], [from]) => x > from,
  w: ([x], [from]) => x < from,
};

export interface SlotOptions extends Around {
  side?: Compass | "auto";
  within?: Box;
  /** The only angle that will do. */
  rotation?: number | undefined;
  /** Whether its other end leads to the same part, and belongs as near to its pin there. */
  both?: boolean | undefined;
  /** Keeps the part's pads off copper that stays; in its region as far as there is room. */
  offCopper?: OffCopper | undefined;
  /** How far from its pin it may go, in mm. */
  most?: number;
}

const GRID = 0.05;
const EDGE = 1;
/** In its region, a part goes to another side of its pin than the wished one where that is so far off, in mm. */
const FAR = 5;
/** How much farther from its pin a part may stand for its gap to others, in mm. */
const FOR_ROOM = 2;
/** How much farther from its pin a part of a block goes to fit in better, or one alone to stand off vias, in mm. */
const GIVES_WAY = 1.5;
/** The same of one alone, so as not to cover what is printed: that matters less than its way. */
const FOR_PRINT = 0.5;
/** The same at a pin beside a feed, where its neighbours on the other side need what room there is. */
const GIVES_WAY_TO_FEED = 2.5;
/** The same for a crystal, of whose two pads either may be the one that is farther from the chip. */
const TURNED = 2;
/** The same so that its track needn't go round the chip's other pads: that costs more than it saves. */
const FOR_WAY = 3;
/** How far beyond its courtyard a part has a mark at most, in mm. */
const MARKED = 1;
/** A part alone stays this near to its pin, in mm, also where its other lines then go round a feed. */
const BESIDE = 5;
/** How far out of a chip what need not be near its pin is drawn, in mm. */
const IN_FRONT = 3;

/**
 * The nearest legal slot for a part beside a pin; in its region when one is given, as long as there is room, and there
 * with the wished gap only where that leaves it near. So does one alone with the usual gap.
 */
export function placeNear(board: BoardFile, ref: string, anchor: string, options: SlotOptions = {}): PartSpot {
  if (!options.within) return withOpenWay(board, ref, anchor, options);
  const edge = options.offCopper?.edge;
  const off = edge && found(() => placeIn(board, ref, anchor, options));
  return off ?? placeIn(board, ref, anchor, edge ? { ...options, offCopper: edge } : options);
}

/** The nearest slot; where the chip's own pads bar its way to the pin, one a little farther off with an open one. */
function withOpenWay(board: BoardFile, ref: string, anchor: string, options: SlotOptions): PartSpot {
  const slot = besideOthers(board, ref, anchor, options);
  const served = anchorPad(partsOf(board), anchor)!;
  const isOpen: OffCopper = (_board, part) => {
    const own = part.pads.find(({ net }) => net === served.pad.net)!;
    return (at, rotation) => padsBefore(served, padAfter(part, at, rotation, own.number)!).length === 0;
  };
  const part = partsOf(board).footprints.find(({ reference }) => reference === ref)!;
  // Ground has a plane, and from the other side a via leads to the pin.
  const hasVia = isGround(served.pad.net!) || part.side !== served.owner.side;
  if (hasVia || isOpen(board, part)(slot.at, slot.rotation)) return slot;
  const most = Math.min(options.most ?? Number.POSITIVE_INFINITY, slot.distance + FOR_WAY);
  const offCopper = bothOf(isOpen, options.offCopper);
  return found(() => besideOthers(board, ref, anchor, { ...options, offCopper, most })) ?? slot;
}

const bothOf =
  (one: OffCopper, other: OffCopper | undefined): OffCopper =>
  (...args) => {
    const [isFirst, isSecond] = [one(...args), other?.(...args)];
    return (at, rotation) => isFirst(at, rotation) && isSecond?.(at, rotation) !== false;
  };

function besideOthers(board: BoardFile, ref: string, anchor: string, options: SlotOptions): PartSpot {
  const search = (tight = options.tight) => besideVias(board, ref, anchor, { ...options, tight });
  if (options.gap !== undefined || options.tight) return search();
  const roomy = found(search);
  if (roomy && roomy.distance <= FOR_ROOM) return roomy;
  const close = found(() => search(true));
  if (close && !(roomy && roomy.distance < close.distance + FOR_ROOM)) return close;
  return roomy ?? search();
}

/**
 * The nearest slot; where that has a pad on a via, or covers what is printed, one hardly farther off, close to other
 * parts if need be.
 */
function besideVias(board: BoardFile, ref: string, anchor: string, options: SlotOptions): PartSpot {
  const { offCopper, gap, tight = false, ignore } = options;
  const slot = slotNear(board, ref, anchor, options);
  const part = partsOf(board).footprints.find(({ reference }) => reference === ref)!;
  const isOffVias = offVias(board, part);
  const isOffPrint = offPrint(board, part, roomFor(board, ref, PLACE_ANYWAY, ignore).box);
  const last = slot.distance + (isOffVias(slot.at, slot.rotation) ? FOR_PRINT : GIVES_WAY);
  // A via drains the solder: rather a covered text than that.
  const wishes = [[isOffVias, isOffPrint], [isOffVias], [isOffPrint]];
  for (const wished of wishes) {
    if (wished.every((isClear) => isClear(slot.at, slot.rotation))) return slot;
    const all = bothOf(() => (at, rotation) => wished.every((each) => each(at, rotation)), offCopper);
    // No farther: the best one there may hide those that are near enough, and over a large logo it takes seconds.
    for (const isTight of gap === undefined && !tight ? [false, true] : [tight]) {
      const near = { ...options, tight: isTight, offCopper: all, most: last };
      const other = found(() => slotNear(board, ref, anchor, near));
      if (other && other.distance <= last) return other;
    }
  }
  return slot;
}

function placeIn(board: BoardFile, ref: string, anchor: string, options: SlotOptions): PartSpot {
  const { gap, ...closer } = options;
  const { within, ignore, rotation, side: wished, offCopper, feeds } = options;
  if (!within) return slotNear(board, ref, anchor, options);
  if (gap !== undefined) {
    const tight = placeIn(board, ref, anchor, closer);
    const roomy = found(() => slotNear(board, ref, anchor, options));
    return roomy && roomy.distance < tight.distance + FOR_ROOM ? roomy : tight;
  }
  try {
    const slot = slotNear(board, ref, anchor, options);
    if (slot.distance <= FAR) return slot;
    // Rather close to other parts than far off its pin.
    const close = found(() => slotNear(board, ref, anchor, { ...options, tight: true, most: slot.distance - FAR }));
    if (close || !wished) return close ?? slot;
    const nearest = slotNear(board, ref, anchor, { ...options, side: "auto" });
    return nearest.distance <= FAR ? nearest : slot;
  } catch (failure) {
    const pull = pullTo(board, ref, anchor);
    const kept = { ...(ignore && { ignore }), rotation, feeds };
    const spot = pull && spotFor(board, ref, within, [pull], { ...kept, offLines: true, offCopper });
    if (spot) return spot;
    // Rather on a track, which can go, than far away.
    if (offCopper?.edge) throw failure;
    try {
      const { within: _region, ...anywhere } = options;
      return slotNear(board, ref, anchor, anywhere);
    } catch {
      const outline = boardOutline(board).box;
      const last = pull && outline && spotFor(board, ref, grow(outline, -EDGE), [pull], { ...kept, offCopper });
      if (last) return last;
      throw failure;
    }
  }
}

/** The slot that a search answers, or null where it throws that there is none. */
function found(search: () => PartSpot): PartSpot | null {
  try {
    return search();
  } catch {
    return null;
  }
}

/** The nearest slot, or one hardly farther off where that lies on what a neighbour has printed beyond its courtyard. */
function slotNear(board: BoardFile, ref: string, anchor: string, options: SlotOptions = {}): PartSpot {
  const slot = slotFor(board, ref, anchor, options);
  const { ignore } = options;
  const { part, box, others } = roomFor(board, ref, PLACE_ANYWAY, ignore);
  const turned = turnedBox(box, (point) => turn(offset(part.at, point), slot.rotation - part.angle));
  const here = movedBox(turned, slot.at);
  const near = others.filter(
    ({ ref, side, box }) => side === part.side && !ignore?.has(ref) && overlaps(box, here, MARKED),
  );
  const marks = unique(near.map(({ footprint }) => footprint)).flatMap((other) => marksBeyond(board, other));
  if (!marks.some((mark) => overlaps(mark, here))) return slot;
  const most = Math.min(options.most ?? Number.POSITIVE_INFINITY, slot.distance + FOR_PRINT);
  return found(() => slotFor(board, ref, anchor, { ...options, most }, marks)) ?? slot;
}

/** `marks` are kept free, too. */
function slotFor(
  board: BoardFile,
  ref: string,
  anchor: string,
  options: SlotOptions,
  marks: readonly Box[] = [],
): PartSpot {
  const gap = gapOf(options);
  const { side = "auto", within, ignore, offCopper, most = Number.POSITIVE_INFINITY } = options;
  const parts = partsOf(board);
  const part = parts.footprints.find(({ reference }) => reference === ref);
  if (!part) throw new Error(`No footprint ${ref} on the board.`);
  const served = anchorPad(parts, anchor);
  if (!served) throw new Error(`No pad ${anchor} on the board; name the anchor as REF.PIN (U9.6).`);
  const { owner, pad: pin } = served;
  const own = part.pads.find(({ net }) => net !== undefined && net === pin.net);
  if (!own) throw new Error(`${ref} has no pad on ${anchor}'s net (${pin.net ?? "no net"}).`);
  const outline = boardOutline(board).box;
  if (!outline) throw new Error("The board has no outline yet.");
  const { box, others, keepouts, antennas } = roomFor(board, ref, PLACE_ANYWAY, ignore);

  const reach = grow(boxOf([pin.at]), RADIUS + 20);
  const near = others.filter((other) => !ignore?.has(other.ref) && overlaps(other.box, reach));
  const beside: Blocker[] = [
    ...near.filter((other) => other.side === part.side).map(({ box }) => ({ box, gap })),
    ...[...keepouts, ...marks].map((box) => ({ box, gap: 0 })),
  ];
  const behind = fromOtherSide(part, near, gap);
  const inner = grow(outline, -EDGE);
  const room = within ? commonBox(inner, within) : inner;

  const isOnBoard = boardTest(board, part);
  const isClear = offCopper?.(board, part, ignore ?? new Set());
  // A block's parts keep out of the others' ways; alone, a part goes where it is nearest.
  const stands: Stands = (other, at = other.at) => !ignore?.has(other.reference) && isWithin(outline, at);
  const across = options.both ? tieAcross(served, part) : undefined;
  const costsAt = lineCosts(parts, served, part, own, stands, within !== undefined, options.feeds, across);
  let isBarred = false;
  const turns = (options.rotation === undefined ? ROTATIONS : [options.rotation]).map((rotation): Turn => {
    const turned = (point: Point) => turn(offset(part.at, point), rotation - part.angle);
    const ownBox = turnedBox(box, turned);
    const blockers = [...beside, ...behind(ownBox, turned)];
    return {
      rotation,
      cost: costsAt(turned),
      places: (reach) =>
        placesRound(offset(turned(own.at), pin.at), ownBox, room, blockers, () => Math.min(reach(), most)),
      isFree: (at) => {
        const here = movedBox(ownBox, at);
        if (!LIES[side](centreOf(here), pin.at) || !isOnBoard(here)) return false;
        const isOff = isClear?.(at, rotation) !== false;
        isBarred ||= !isOff;
        return isOff;
      },
    };
  });
  const usual = isCrystal(ref) ? TURNED : GIVES_WAY;
  const givesWay = besideFeed(owner, pin, options.feeds) ? GIVES_WAY_TO_FEED : usual;
  // Halfway between two pins is farther from the first than right beside it.
  const slot = sameSide(turns, within && givesWay + (across ? distance(across.to, pin.at) : 0));
  if (!slot) {
    const where = side === "auto" ? "" : ` on its ${side} side`;
    const free = antennas.flatMap((antenna) => (overlaps(antenna.box, boxOf([pin.at]), RADIUS) ? antenna.ref : []));
    const round = ["the courtyards around it", ...free.map((ref) => `what ${ref} needs free as an antenna`)];
    const why = isBarred
      ? "wherever the courtyards leave room, its pads would be too close to copper of other nets, to the board's edge or to an antenna's arm. Take tracks off first that may go (remove_copper before it in the same call), or place it elsewhere."
      : `${round.join(" and ")} leave no room ${gap} mm clear.`;
    throw new Error(`No legal slot for ${ref} within ${RADIUS} mm of ${anchor}${where}: ${why}`);
  }
  return slot;
}

/** How far the middle of a part's nearest pad on a pin's net is from that pin, in mm. */
export function farFrom(board: BoardFile, ref: string, anchor: string): number {
  const parts = partsOf(board);
  const pin = anchorPad(parts, anchor)?.pad;
  const pads = parts.footprints.find(({ reference }) => reference === ref)?.pads ?? [];
  const own = pads.filter(({ net }) => net && net === pin?.net);
  return pin && own.length > 0 ? Math.min(...own.map(({ at }) => distance(at, pin.at))) : 0;
}

/** The first of some nets that lies between a part, where it stands, and the pin that it serves. */
export function barredBy(board: BoardFile, ref: string, anchor: string, nets: readonly string[]): string | undefined {
  const parts = partsOf(board);
  const part = parts.footprints.find(({ reference }) => reference === ref);
  const pin = anchorPad(parts, anchor)?.pad;
  const own = part?.pads.find(({ net }) => net !== undefined && net === pin?.net);
  const outline = boardOutline(board).box;
  if (!part || !pin || !own || !outline || isGround(pin.net ?? "")) return;
  const fedBy = (some: readonly string[]) => feedsBeside(parts, part, some, ({ at }) => isWithin(outline, at));
  if (!fedBy(nets)) return;
  return nets.find((net) => {
    const fed = fedBy([net]);
    return fed !== null && acrossFeeds(fed, [{ a: pin.at, b: own.at }], []) > 0;
  });
}

/** A part turned one way, beside the pin that it serves. */
interface Turn {
  rotation: number;
  cost: ReturnType<ReturnType<typeof lineCosts>>;
  /** The nearest first, as long as they are nearer than `reach`. */
  places(reach: () => number): ReturnType<typeof placesRound>;
  isFree(at: Point): boolean;
}

/**
 * The best place; one across a feed only where that is nearer than the way round, which then counts for its distance.
 */
function sameSide(turns: readonly Turn[], givesWay: number | undefined): PartSpot | undefined {
  const slot = bestSlot(turns, givesWay);
  if (!slot || !turns.some(({ rotation, cost }) => rotation === slot.rotation && cost.isAcross(slot.at))) return slot;
  const apart = turns.map((each) => ({ ...each, isFree: (at: Point) => !each.cost.isAcross(at) && each.isFree(at) }));
  const other = bestSlot(apart, givesWay);
  const distance = round3(slot.distance + WAY_ROUND);
  const most = givesWay === undefined ? Math.max(slot.distance, BESIDE) : distance;
  return other && other.distance <= most ? other : { ...slot, distance };
}

/** @param givesWay how much farther off than it must a block's part may go, however turned; undefined for one alone */
function bestSlot(turns: readonly Turn[], givesWay: number | undefined): PartSpot | undefined {
  const isInBlock = givesWay !== undefined;
  const most = isInBlock ? nearestFree(turns) + givesWay : Number.POSITIVE_INFINITY;
  let best: { spot: PartSpot; score: number } | undefined;
  const reach = () => Math.min(best ? best.score + SLACK : Number.POSITIVE_INFINITY, most);
  for (const { rotation, cost, places, isFree } of turns) {
    for (const { at, away } of places(reach)) {
      let score = away + cost.lines(at);
      const isWorse = best !== undefined && score >= best.score - SLACK;
      if ((isWorse && isInBlock) || !isFree(at)) continue;
      if (!isWorse) score += cost.crossings(at);
      if (!best || score < best.score - SLACK) best = { spot: { at, rotation, distance: round3(away) }, score };
      if (!isInBlock) break;
    }
  }
  return best?.spot;
}

/** How far off the nearest free place is, whichever way the part is turned. */
function nearestFree(turns: readonly Turn[]): number {
  let nearest = Number.POSITIVE_INFINITY;
  for (const { places, isFree } of turns)
    for (const { at, away } of places(() => nearest))
      if (isFree(at)) {
        nearest = away;
        break;
      }
  return nearest;
}

export function anchorPad({ footprints }: Parts, anchor: string): Served | undefined {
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

/** Pulls with the points that they lead to on the board as it is. */
export function pullsOn(board: BoardFile, pulls: PlaceInOp["pulls"]): Pull[] {
  return pulls.flatMap(({ to, ...pull }): Pull | [] => {
    if (typeof to !== "string") return { ...pull, to };
    const served = anchorPad(partsOf(board), to);
    if (!served) return [];
    const { owner, pad } = served;
    const [x, y] = OUTWARDS[sideOfPad(owner, pad)];
    return { ...pull, to: [pad.at[0] + IN_FRONT * x, pad.at[1] + IN_FRONT * y], end: pad.at };
  });
}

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
 * The places round one, the nearest first, where a part's box lies in a room and clear of the blockers. `reach` tells
 * how far out it is still worth looking.
 */
function* placesRound(
  [startX, startY]: Point,
  box: Box,
  room: Box,
  blockers: readonly Blocker[],
  reach: () => number,
): Generator<{ at: Point; away: number }> {
  const inRoom = blockers.filter(({ box, gap }) => overlaps(box, room, gap));
  // Most of a hundred thousand steps are blocked: one box serves them all.
  const here = { ...box };
  // Neighbouring steps are mostly blocked by the same box.
  let last: Blocker | undefined;
  for (const [i, j] of offsets()) {
    const away = Math.sqrt(i * i + j * j) * GRID;
    if (away > reach()) return;
    const [x, y] = [round3(startX + i * GRID), round3(startY + j * GRID)];
    here.x1 = box.x1 + x;
    here.y1 = box.y1 + y;
    here.x2 = box.x2 + x;
    here.y2 = box.y2 + y;
    if (!holds(room, here) || (last && overlaps(here, last.box, last.gap))) continue;
    last = inRoom.find((other) => overlaps(here, other.box, other.gap));
    if (!last) yield { at: [x, y], away };
  }
}
