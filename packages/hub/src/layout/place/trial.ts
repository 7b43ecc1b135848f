// Tries a block's placement on a copy of the board. A proposed region is not much larger than its parts, so the key
// part in its middle can leave no room for a large part that comes last; and a part that then lands in the next region
// starts the same trouble there.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { EditError } from "@gavrovesk/kicad/errors";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { editItems } from "@gavrovesk/kicad/pcbops";
import { areaOf, type Box, commonBox, grow } from "@gavrovesk/protocol/box";
import { sum } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { spotOf } from "../../design/pcbops/items.js";
import type { PlaceInOp, PlaceNearOp, PlaceOp } from "../../design/pcbops/types.js";
import { fromBox } from "../floorplan/boxes.js";
import { rule } from "../rules.js";
import {
  type Area,
  bestSpot,
  boxTaken,
  holds,
  type OffCopper,
  type PartSpot,
  type Pull,
  pullsOn,
  pullTo,
  roomAtPins,
  SPOT_GRID,
  spotFor,
  standingParts,
} from "../slots.js";

/** What puts one part somewhere: a place that is settled, or a search for one. */
export type SpotOp = (PlaceOp & Spot) | PlaceNearOp | PlaceInOp;
export type Spot = Pick<PartSpot, "at" | "rotation">;

export type Spots = ReadonlyMap<string, Spot>;
export const NOWHERE: Spots = new Map();

/** Each part that is tried out has the board read again; of a board with more characters only one plan is tried. */
export const LARGE = 8e6;

export interface Trial {
  ops: SpotOp[];
  /** The parts that found no room in the region. */
  outside: string[];
  /** Those that found none on the whole board, and so have no operation. */
  homeless: string[];
  /** The board as it then is. */
  board: BoardFile;
}

/** A region whose parts cover less than this share of it has room for them in any order. */
const TIGHT = 0.25;
/** A part that covers this share of its region needs its room before the small ones cut it up. */
const BULKY = 0.04;
/** How far from its region, beyond its own size, a part without room looks for some, in mm. */
const REACH = 10;

export const boxOfPart = (board: BoardFile, ref: string): Box | null => boxTaken(board, board.footprint(ref)!);

/** In mm². Rounded, or of equal parts the larger one would change with their places. */
export const areaOfPart = (board: BoardFile, ref: string): number => {
  const box = boxOfPart(board, ref);
  return box ? round3(areaOf(box)) : 0;
};

export const isTight = (board: BoardFile, refs: readonly string[], region: Box): boolean =>
  sum(refs.map((ref) => areaOfPart(board, ref))) > TIGHT * areaOf(region);

/** What parts keep clear of. */
export interface Clear {
  /** Where those without room in their region don't go. */
  avoid: readonly Area[];
  /** The tracks that stay. */
  offCopper?: OffCopper | undefined;
  /** What a part has of a room: beside an isolation barrier only its own side. */
  roomFor?: ((ref: string, room: Box) => Box) | undefined;
}

/** Runs placing operations. A part without room in the region gets a place beside it. */
export function tryOut(start: BoardFile, asked: readonly SpotOp[], region: Box, clear: Clear): Trial {
  const ops: SpotOp[] = [];
  const outside: string[] = [];
  const homeless: string[] = [];
  let board = start;
  for (const op of asked) {
    const { ref } = op;
    const search = op.op === "place" ? null : op;
    const found = op.op === "place" ? op : foundSpot(board, op, clear.offCopper);
    if (!found) {
      homeless.push(ref);
      continue;
    }
    const next = withPart(board, ref, found);
    // Beside an isolation barrier, a part has only its own side of the region.
    const room = search?.within ? fromBox(search.within) : region;
    const spills = search && !holds(grow(room, 0.001), boxOfPart(next, ref)!);
    const close = spills && spotWithin(board, search, room, clear);
    const spot = close || (spills && spotBeside(board, search, region, clear));
    if (spills && !close) outside.push(ref);
    ops.push(spot ? placeOp(ref, spot) : op);
    board = spot ? withPart(board, ref, spot) : next;
  }
  return { ops, outside, homeless, board };
}

/** Null for a part that finds no room; on a board without an outline none has any. */
function foundSpot(board: BoardFile, op: PlaceNearOp | PlaceInOp, off?: OffCopper): Spot | null {
  try {
    return spotOf(board, op, off);
  } catch (error) {
    if (error instanceof EditError && boardOutline(board).box) return null;
    throw error;
  }
}

export interface Packing {
  /** Where the region's lines lead: parts are packed away from there. */
  lead: Point;
  /** What turns a part once it has its place at the end. */
  pulls(ref: string): Pull[];
}

/**
 * Places for the large ones of some parts, the largest first, as close to one end of the region as they go, but not
 * right before the pins of a chip that stands. The parts that are `waiting` for their places are in nobody's way.
 */
export function packBulky(
  start: BoardFile,
  refs: readonly string[],
  waiting: readonly string[],
  region: Box,
  { lead, pulls, offCopper, roomFor }: Packing & Pick<Clear, "offCopper" | "roomFor">,
): Map<string, PartSpot> {
  const area = (ref: string) => areaOfPart(start, ref);
  const ignore = new Set(waiting);
  const packed = new Map<string, PartSpot>();
  let board = start;
  for (const ref of refs.filter((each) => area(each) >= BULKY * areaOf(region)).sort((a, b) => area(b) - area(a))) {
    const { side } = board.footprint(ref)!;
    const stands = (chip: FootprintInfo) => chip.side === side && chip.reference !== ref && !ignore.has(chip.reference);
    const avoid = roomAtPins(standingParts(board), stands);
    const own = roomFor?.(ref, region) ?? region;
    const end = bestSpot(board, ref, own, [], { ignore, avoid, pack: lead, offCopper });
    if (!end) continue;
    // It takes the same room the other way round.
    const room = commonBox(own, grow(boxOfPart(withPart(board, ref, end), ref)!, SPOT_GRID));
    const drawn = pulls(ref);
    const spot = (drawn.length > 0 && bestSpot(board, ref, room, drawn, { ignore, avoid, offCopper })) || end;
    packed.set(ref, spot);
    ignore.delete(ref);
    board = withPart(board, ref, spot);
  }
  return packed;
}

export const placeOp = (ref: string, { at, rotation }: Spot) => ({ op: "place" as const, ref, at, rotation });

/** The board with a part in another place. */
export const withPart = (board: BoardFile, ref: string, spot: Spot) => editItems(board, [placeOp(ref, spot)], {}).board;

/** Where a part of that size goes that found no room in its region. */
export const besideRegion = ({ x1, y1, x2, y2 }: Box, region: Box): Box =>
  grow(region, REACH + Math.max(x2 - x1, y2 - y1));

/** The room that there is in the region closer to other parts than they stand elsewhere. */
function spotWithin(board: BoardFile, op: PlaceNearOp | PlaceInOp, region: Box, { offCopper }: Clear) {
  const options = { ignore: new Set(op.ignore), feeds: op.feeds, offCopper, tight: true };
  return spotFor(board, op.ref, region, pullsOf(board, op), options);
}

function spotBeside(board: BoardFile, op: PlaceNearOp | PlaceInOp, region: Box, { roomFor, ...clear }: Clear) {
  const outline = boardOutline(board).box;
  if (!outline) return null;
  const round = commonBox(besideRegion(boxOfPart(board, op.ref)!, region), grow(outline, -rule("LW-502").params.min));
  const room = roomFor?.(op.ref, round) ?? round;
  return bestSpot(board, op.ref, room, pullsOf(board, op), { ignore: new Set(op.ignore), feeds: op.feeds, ...clear });
}

const pullsOf = (board: BoardFile, op: PlaceNearOp | PlaceInOp): Pull[] =>
  op.op === "place_near" ? [pullTo(board, op.ref, op.anchor) ?? []].flat() : pullsOn(board, op.pulls);
