// The pins that parts which were placed together leave no way out: else only the router would
// tell, when these have tracks.

import { type BoardFile, copperLayers, type FootprintInfo } from "@gavrovesk/kicad/board";
import { boardOutline, boxOf } from "@gavrovesk/kicad/geometry";
import { Obstacles, type Placed, spiral } from "@gavrovesk/kicad/route";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { type WalledPin, walledPins } from "@gavrovesk/kicad/steproute";
import { boxCorners } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { groupBy, sum } from "@gavrovesk/protocol/lists";
import { distance, offset, type Point } from "@gavrovesk/protocol/point";
import { allOf } from "@gavrovesk/protocol/text";
import type { CopperSettings } from "../../design/copper/types.js";
import { rulesOf } from "../../design/copper.js";
import { copperOn } from "../../design/pcbops/items.js";
import type { PlaceOp } from "../../design/pcbops/types.js";
import { netsOfKind } from "../checks/placed.js";
import { padsByNet, partsOf } from "../checks/survey.js";
import { overlaps } from "../floorplan/boxes.js";
import type { LayoutRecord } from "../model.js";
import { namedStep, stepSpec } from "../routestep.js";
import {
  acrossFeeds,
  boardTest,
  boxTaken,
  feedsBeside,
  inTheWay,
  keptOff,
  movedBox,
  standingParts,
  TIGHT_GAP,
  tracksOn,
  turn,
  WAY_ROUND,
} from "../slots.js";
import { placeOp, type Spot, withPart } from "./trial.js";

/** How the board's tracks are drawn. */
export interface Drawn {
  layout: LayoutRecord;
  settings: CopperSettings;
}

/**
 * How far a part moves to open another's pin, and in what steps, in mm; and by how much its lines may be longer for it.
 */
const MOVES = 1.5;
const STEP = 0.25;
const LONGER = 4;
/** What a part in a radio's line may stand farther from it than before, in mm: roundings. */
const ROUNDED = 0.01;
/** By how much it turns, in degrees: rather not out of its row. */
const TURNS = [
  [0, 180],
  [90, 270],
];
/** Each place that is tried is looked at by the router, which takes up to 2 s on a dense board. */
const MOST_TRIED = 12;
/** How long all parts of a call together may take. */
const OPENING_MS = 15_000;
/** A part with more pads is a chip or a connector, on whose place others go by. */
export const FEW_PADS = 4;
/** Each place has the board read again, which takes too long for one with more characters. */
const LARGE = 8e6;

const walledIn = (board: BoardFile, placed: readonly string[], { layout, settings }: Drawn): WalledPin[] =>
  walledPins(board, placed, (nets) =>
    stepSpec(namedStep(nets, copperLayers(board.layers.copper), null), layout, settings, board),
  );

export const walledNotes = (board: BoardFile, placed: readonly string[], drawn: Drawn): string[] =>
  walledIn(board, placed, drawn).map(
    ({ pin, net, by, isLast }) =>
      `${allOf(by)} ${by.length > 1 ? "leave" : "leaves"} ${pin} (${net}) no way out for a track${isLast ? " once the pins next to it have theirs" : ""}: move ${by.length > 1 ? "them" : "it"} a little before routing.`,
  );

/**
 * What turns small parts round, or moves them a little, where that gives the pins beside them their ways out. One whose
 * place the plan records stays there, and so does one that has tracks.
 * @param until when to try no more places, as `Date.now` tells it
 */
export function openingOps(
  start: BoardFile,
  placed: readonly string[],
  drawn: Drawn,
  until = Date.now() + OPENING_MS,
): { ops: PlaceOp[]; notes: string[] } {
  if (start.text.length >= LARGE) return { ops: [], notes: [] };
  const planned = drawn.layout.anchors.flatMap(({ ref, position }) => (position ? ref : []));
  let board = start;
  const late: string[] = [];
  // Nobody asked for those that stood before to be moved.
  const alone = walledIn(start, placed, drawn).filter(({ by }) => by.length === 1 && placed.includes(by[0]!));
  const ops = [...groupBy(alone, ({ by }) => by[0]!)].flatMap(([by, walled]) => {
    const isFree =
      !planned.includes(by) && partsOf(board).get(by)!.pads.length <= FEW_PADS && copperOn(board, by) === 0;
    const spot =
      isFree &&
      openSpot(
        board,
        by,
        walled.flatMap(({ ways }) => ways),
        drawn,
        until,
      );
    if (spot === "late") late.push(by);
    if (!spot || spot === "late") return [];
    board = withPart(board, by, spot);
    return placeOp(by, spot);
  });
  const note = `The time was over before all places near ${late.join(", ")} were tried: another may leave the pins there a way out.`;
  return { ops, notes: late.length > 0 ? [note] : [] };
}

/** Rather off some tracks that there would be without the part. `late` when the time was over first. */
function openSpot(
  board: BoardFile,
  ref: string,
  ways: readonly Placed[],
  drawn: Drawn,
  until: number,
): Spot | "late" | undefined {
  const standing = tracksOn(board);
  const wanted = new Obstacles(standing);
  for (const { obstacle, layers } of ways) wanted.add(obstacle, layers);
  const feeds = feedsAt(board, ref, drawn.layout);
  const most = linesOf(board, ref, feeds) + LONGER;
  const radio = new Set(netsOfKind(drawn.layout.classes, "rf"));
  const stubs = gapsOf(board, ref, radio);
  const isOnLine = (moved: BoardFile) => gapsOf(moved, ref, radio).every((mm, i) => mm <= stubs[i]! + ROUNDED);
  const placesOff = placesNear(board, ref, drawn.settings, MOVES);
  const tried = new Set<string>();
  for (const tracks of [wanted, standing])
    for (const turns of TURNS)
      for (const spots of placesOff(tracks, turns)) {
        const fresh = spots.flatMap((spot) => {
          if (tried.has(JSON.stringify(spot))) return [];
          const moved = withPart(board, ref, spot);
          return isOnLine(moved) ? { spot, moved, lines: linesOf(moved, ref, feeds) } : [];
        });
        for (const { spot, moved, lines } of fresh.sort((one, other) => one.lines - other.lines)) {
          if (Date.now() > until) return "late";
          if (lines > most) continue;
          if (walledIn(moved, [ref], drawn).length === 0) return spot;
          if (tried.add(JSON.stringify(spot)).size === MOST_TRIED) return;
        }
      }
  return;
}

/**
 * Finds the places round a part's own where it has room between the other parts, and keeps off some tracks: for each
 * place, the nearest first, those of its turns that do.
 */
export function placesNear(
  board: BoardFile,
  ref: string,
  settings: CopperSettings,
  within: number,
): (tracks: Obstacles, turns: readonly number[]) => Generator<Spot[]> {
  const part = partsOf(board).get(ref)!;
  const blockers = inTheWay(board, ref, new Set(), TIGHT_GAP);
  const isOnBoard = boardTest(board, part);
  const corners = boxCorners(boxTaken(board, part)!).map((corner) => offset(part.at, corner));
  return function* (tracks, turns) {
    const isClear = keptOff(tracks, rulesOf(settings))(board, part);
    for (const at of spiral(part.at, within, STEP))
      yield turns.flatMap((by) => {
        const box = movedBox(boxOf(corners.map((corner) => turn(corner, by))), at);
        const spot = { at, rotation: (part.angle + by) % 360 };
        const isFree = isOnBoard(box) && isClear(at, spot.rotation);
        return isFree && !blockers.some((each) => overlaps(box, each.box, each.gap)) ? spot : [];
      });
  };
}

/** The antennas' feeds beside a part, wherever that moves. */
function feedsAt(board: BoardFile, ref: string, { classes }: LayoutRecord): ReturnType<typeof feedsBeside> {
  const outline = boardOutline(board).box;
  const isOnBoard = (other: FootprintInfo) => outline !== null && boxHolds(outline, other.at);
  return feedsBeside(standingParts(board), partsOf(board).get(ref)!, netsOfKind(classes, "rf"), isOnBoard);
}

/** How far a part's pads on some nets are from the nearest others there, in mm: what a radio's line has as a stub. */
function gapsOf(board: BoardFile, ref: string, nets: ReadonlySet<string>): number[] {
  const pads = partsOf(board)
    .get(ref)!
    .pads.filter(({ net }) => net !== undefined && nets.has(net));
  return pads.map(({ net, at }) => {
    const others = padsByNet(board)
      .get(net!)!
      .filter((other) => other.part.reference !== ref);
    return Math.min(...others.map((other) => distance(other.at, at)));
  });
}

/** From a part's pads to the nearest others of their nets, in mm: to those across an antenna's feed round its chip. */
function linesOf(board: BoardFile, ref: string, feeds: ReturnType<typeof feedsBeside>): number {
  const isAcross = (a: Point, b: Point, net: string) =>
    feeds !== null && !isGround(net) && acrossFeeds(feeds, [{ a, b }], []) > 0;
  return sum(
    partsOf(board)
      .get(ref)!
      .pads.map(({ net = "", at }) => {
        const others = (padsByNet(board).get(net) ?? []).filter((other) => other.part.reference !== ref);
        const lengths = others.map((other) => distance(other.at, at) + (isAcross(other.at, at, net) ? WAY_ROUND : 0));
        return lengths.length > 0 ? Math.min(...lengths) : 0;
      }),
  );
}
