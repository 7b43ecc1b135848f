// Finds places in a region: with a part's pins near where they are pulled, or packed at one end.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { type Box, boxCorners } from "@gavrovesk/protocol/box";
import { distance, dot, offset, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { cuts, OUTWARDS, overlaps } from "../floorplan/boxes.js";
import type { BoardSide } from "../model.js";
import { type OffCopper, yielding } from "./copper.js";
import { acrossFeeds, feedsBeside, WAY_ROUND } from "./feeds.js";
import { CUT, isManyPinned, LINK, linksOf, spreadingLines, stoodIn } from "./lines.js";
import { PLACE_ANYWAY, roomFor } from "./room.js";
import {
  type Around,
  type Blocker,
  boardTest,
  clearPlaces,
  fromOtherSide,
  gapOf,
  isDrilled,
  metBy,
  movedBox,
  padBox,
  partsOf,
  ROTATIONS,
  SLACK,
  sideOfPad,
  turn,
  turnedBox,
} from "./taken.js";

export interface PartSpot {
  at: Point;
  rotation: number;
  /** From the part's pad to the pin, or what the spot costs. */
  distance: number;
}

/** Draws one of a part's pins to a point. */
export interface Pull {
  pin: string;
  /** What is drawn there instead, as the part lies now: where the line ends that begins at the pin. */
  from?: Point;
  to: Point;
  /** Where the line ends, if that is not where it draws the part. */
  end?: Point;
  w: number;
  /** Whether a bend on the way costs as much as its length: an antenna's feed runs straight where it can. */
  straight?: boolean;
}

export type Area = Box & { sides?: readonly BoardSide[] };

export interface SpotOptions extends Around {
  /** The gap to parts that are not the block's `own`. */
  channel?: { gap: number; own: ReadonlySet<string> };
  /** Further areas that the part keeps out of, on all sides of the board or some. */
  avoid?: readonly Area[];
  /** Keeps the part's pads out of the short lines between others, and out of those that spread from fine-pitch pins. */
  offLines?: boolean;
  /** Keeps the part's pads off the tracks that stay, and off the board's edge. */
  offCopper?: OffCopper | undefined;
  /** A box that is to be free together with the part's own, as the part lies now: others will stand there. */
  company?: Box | undefined;
  /** The same for a radio's match, which may stand in the area that is drawn round its antenna. */
  row?: Box | undefined;
  /** The only angle that will do. */
  rotation?: number | undefined;
  /**
   * Takes the spot that leaves most of the region's length free, whatever pulls: from the corner that
   * is farthest from this point.
   */
  pack?: Point | undefined;
}

export const SPOT_GRID = 0.25;
/**
 * What a line costs, in mm, that leaves a chip with pins at a fine pitch on the side away from what it leads to: it has
 * to go round the chip, and outside the others that do. That is so from this cosine on.
 */
const ROUND = 6;
const AWAY = -0.7;
/** Where a part goes that fits nowhere on the usual grid. */
const FINE_GRID = 0.05;

/** The best spot in a region: its pins near where they are pulled, else in the middle. Null when there is no room. */
export function spotFor(
  board: BoardFile,
  ref: string,
  region: Box,
  pulls: readonly Pull[],
  options: SpotOptions = {},
): PartSpot | null {
  const gap = gapOf(options);
  const { ignore, channel, avoid = [], pack, company, row } = options;
  const { part, box: own, others, keepouts, matched } = roomFor(board, ref, PLACE_ANYWAY, ignore);
  const kept = company ? boxOf([own, company].flatMap(boxCorners)) : own;
  const box = row ? boxOf([kept, row].flatMap(boxCorners)) : kept;
  const widest = Math.max(gap, channel?.gap ?? 0);
  const near = others.filter((other) => !ignore?.has(other.ref) && overlaps(other.box, region, widest));
  const beside: Blocker[] = near
    .filter((other) => other.side === part.side)
    .map(({ ref, box }) => ({ box, gap: channel && !channel.own.has(ref) ? widest : gap }));
  const isHere = ({ sides }: Area) => !sides || sides.includes(part.side) || part.pads.some(isDrilled);
  const open = row ? matched : [];
  const barred = [...keepouts.filter((area) => !open.includes(area)), ...avoid.filter(isHere)];
  beside.push(...barred.map((box) => ({ box, gap: 0 })));
  const behind = fromOtherSide(part, near, gap);

  const isStanding = (other: FootprintInfo) => !ignore?.has(other.reference) && overlaps(padBox(other), region, LINK);
  const lines = options.offLines ? linksOf(partsOf(board), part, isStanding) : [];
  const ways = options.offLines ? spreadingLines(partsOf(board), part, isStanding) : [];
  const feeds = feedsBeside(partsOf(board), part, options.feeds, isStanding);
  const pads = new Map(part.pads.map(({ number, at }) => [number, offset(part.at, at)]));
  const waysOut = new Map<string, Point>(
    isManyPinned(part) ? part.pads.map((pad) => [pad.number, [...OUTWARDS[sideOfPad(part, pad)]]]) : [],
  );
  const centre: Point = [(region.x1 + region.x2) / 2, (region.y1 + region.y2) / 2];
  const isOnBoard = boardTest(board, part);
  const isClear = options.offCopper?.(board, part, ignore ?? new Set()) ?? (() => true);
  let best: (PartSpot & { cost: number }) | undefined;
  for (const rotation of options.rotation === undefined ? ROTATIONS : [options.rotation]) {
    const angle = rotation - part.angle;
    const turned = (point: Point) => turn(offset(part.at, point), angle);
    const ownBox = turnedBox(box, turned);
    const ownPads = boxOf(boxCorners(padBox(part)).map(turned));
    const keptBox = turnedBox(kept, turned);
    const areas = open.map((area) => ({ box: metBy(area, keptBox, ownBox), gap: 0 }));
    const blockers = [...beside, ...areas, ...behind(ownBox, turned)];
    const middle: Point = [(ownBox.x1 + ownBox.x2) / 2, (ownBox.y1 + ownBox.y2) / 2];
    const drawn = pulls.flatMap(({ pin, from, to, end = to, w, straight = false }) => {
      const pad = from ? offset(part.at, from) : pads.get(pin);
      const plain = straight ? alongGrid : distance;
      const out = waysOut.get(pin);
      return pad
        ? { from: turn(pad, angle), to, end, w, lengthOf: out ? roundFrom(turn(out, angle), plain) : plain }
        : [];
    });
    if (pulls.length === 0) drawn.push({ from: middle, to: centre, end: centre, w: 1, lengthOf: distance });
    for (const [x, y] of clearPlaces(ownBox, region, options.tight ? FINE_GRID : SPOT_GRID, blockers)) {
      let cost = pack
        ? packingCost(movedBox(ownBox, [x, y]), region, pack)
        : drawn.reduce((sum, { from, to, w, lengthOf }) => sum + w * lengthOf([x + from[0], y + from[1]], to), 0);
      if (lines.length + ways.length > 0 && (!best || cost < best.cost)) {
        const here = movedBox(ownPads, [x, y]);
        cost +=
          CUT * (lines.filter((line) => cuts(line, here)).length + ways.filter((way) => stoodIn(way, here)).length);
      }
      if (feeds && (!best || cost < best.cost)) {
        const own =
          pulls.length > 0 ? drawn.map(({ from, end }) => ({ a: end, b: [x + from[0], y + from[1]] as Point })) : [];
        cost += WAY_ROUND * acrossFeeds(feeds, own, [movedBox(ownPads, [x, y])]);
      }
      const isBetter = !best || cost < best.cost - SLACK;
      if (isBetter && isOnBoard(movedBox(ownBox, [x, y])) && isClear([x, y], rotation))
        best = { at: [round3(x), round3(y)], rotation, distance: round3(cost), cost };
    }
  }
  return best ? { at: best.at, rotation: best.rotation, distance: best.distance } : null;
}

/** The same from a pin that lines leave one way. */
const roundFrom =
  (out: Point, lengthOf: typeof distance): typeof distance =>
  (from, to) =>
    lengthOf(from, to) + (dot(offset(from, to), out) < AWAY * distance(from, to) ? ROUND : 0);

const alongGrid = ([x, y]: Readonly<Point>, [u, v]: Readonly<Point>): number => Math.abs(x - u) + Math.abs(y - v);

/** The same, off copper and with its channel as far as there is room: rather without the channel than on a track. */
export function bestSpot(
  board: BoardFile,
  ref: string,
  region: Box,
  pulls: readonly Pull[],
  { channel, offCopper, ...options }: SpotOptions,
): PartSpot | null {
  for (const off of yielding(offCopper))
    for (const wide of channel ? [{ channel }, {}] : [{}]) {
      const spot = spotFor(board, ref, region, pulls, { ...options, offCopper: off, ...wide });
      if (spot) return spot;
    }
  return null;
}

/**
 * How far a box reaches along a region's longer side; of equal ones, the one that reaches less far across is cheaper.
 */
function packingCost(box: Box, { x1, y1, x2, y2 }: Box, [x, y]: Point): number {
  const along = x - x1 >= x2 - x ? box.x2 - x1 : x2 - box.x1;
  const down = y - y1 >= y2 - y ? box.y2 - y1 : y2 - box.y1;
  return x2 - x1 >= y2 - y1 ? along + down / 1000 : down + along / 1000;
}
