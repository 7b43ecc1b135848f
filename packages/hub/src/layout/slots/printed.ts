// The room of an antenna that its footprint draws in copper: what it takes itself, and what it needs free round that.

import { type BoardFile, copperLayers, type FootprintInfo } from "@gavrovesk/kicad/board";
import { crossedOut, SLACK } from "@gavrovesk/kicad/em";
import { boardOutline, boxOf, courtyards, footprintChords } from "@gavrovesk/kicad/geometry";
import { areaOf, type Box, boxCorners, boxesMeet, commonBox, grow } from "@gavrovesk/protocol/box";
import { greatest } from "@gavrovesk/protocol/lists";
import { EDGE_SIDES, type EdgeSide, insetsOf, overlaps, SIDES } from "../floorplan/boxes.js";

/**
 * How far from an antenna's copper other parts and other copper still detune it, in mm: about as far as the outer edge
 * of one for 2.4 GHz stands from its own ground.
 */
export const DETUNES = 5;
/** From here on, nothing is said of it. */
export const ENOUGH = DETUNES * (1 - SLACK);
/** How far a pad may lie inside the end of an antenna's copper and still stand there, in mm. */
const AT_RIM = 0.05;
/** In mm: a pad is as broad as the copper that it feeds, or a little broader. */
const STANDS_OUT = 0.5;

/**
 * Round an antenna that its footprint draws in copper, and the sides of that at which all its pads
 * lie; null for any other part.
 */
export function printedCopper(board: BoardFile, part: FootprintInfo): { copper: Box; fed: EdgeSide[] } | null {
  const layers = new Set(copperLayers(board.layers.copper));
  const drawn = footprintChords(part, layers, (name) => board.layer(name)).flatMap(({ a, b }) => [a, b]);
  if (drawn.length === 0 || part.pads.length === 0) return null;
  const copper = boxOf(drawn);
  const insets = feeding(part).map((pad) => insetsOf(pad, copper));
  const most = (side: EdgeSide) => Math.max(...insets.map((inset) => inset[side]));
  const fed = EDGE_SIDES.filter((side) => most(side) < AT_RIM);
  // A lone pad in a corner leads out where it stands out.
  const outmost = Math.min(...fed.map(most));
  return { copper, fed: fed.filter((side) => most(side) < outmost + STANDS_OUT) };
}

/** The pads that lead to an antenna; those without a number are holes that it winds through. */
function feeding({ pads }: FootprintInfo): Box[] {
  const numbered = pads.filter(({ number }) => number !== "");
  return (numbered.length > 0 ? numbered : pads).map(({ box }) => box);
}

export interface Printed {
  /** Where its copper is. */
  room: Box;
  /**
   * What all else keeps out of, on every layer: it ends where the antenna's ground begins. Where it isn't known at
   * which side that is, only what the footprint itself takes.
   */
  free: Box;
  /** The sides at which all its pads lie. */
  fed: readonly EdgeSide[];
}

/**
 * Null for an antenna that draws no copper. Ground may begin at its pads' inner ends, where
 * the board's copper meets it.
 */
export function printedRoom(board: BoardFile, part: FootprintInfo, reach = DETUNES): Printed | null {
  const printed = printedCopper(board, part);
  if (!printed) return null;
  const { copper, fed } = printed;
  const pads = feeding(part);
  const roomIn = (to: Box): Box => ({
    x1: fed.includes("left") ? Math.max(...pads.map(({ x2 }) => x2)) : to.x1,
    y1: fed.includes("top") ? Math.max(...pads.map(({ y2 }) => y2)) : to.y1,
    x2: fed.includes("right") ? Math.min(...pads.map(({ x1 }) => x1)) : to.x2,
    y2: fed.includes("bottom") ? Math.min(...pads.map(({ y1 }) => y1)) : to.y2,
  });
  const taken = [
    ...boxCorners(fed.length === 1 ? grow(copper, reach) : copper),
    ...courtyards(board, [part]).flatMap(({ box }) => boxCorners(box)),
    ...(crossedOut(board, part) ?? []),
  ];
  return { room: roomIn(copper), free: roomIn(boxOf(taken)), fed };
}

/**
 * Where no other copper may lie: the free room as far as that matters, or the antenna's own
 * where its ground isn't known.
 */
export const printedField = (board: BoardFile, part: FootprintInfo): Box | null =>
  printedKeepout(board, part, ENOUGH) ?? printedRoom(board, part)?.room ?? null;

/** What a rule area takes of the free room round an antenna that draws copper; null where its ground isn't known. */
export function printedKeepout(board: BoardFile, part: FootprintInfo, reach: number): Box | null {
  const printed = printedRoom(board, part, reach);
  return printed?.fed.length === 1 ? keepoutIn(board, printed.free, printed.room) : null;
}

/**
 * The rule area to draw round an antenna that draws copper. Where it would leave but a finger of ground between itself
 * and the board's edge, it takes that too, unless a part there needs it.
 */
export function drawnKeepout(board: BoardFile, { free, room, fed }: Printed): Box {
  let box = keepoutIn(board, free, room);
  const outline = boardOutline(board).box;
  if (!outline || fed.length !== 1) return box;
  const pads = joinedPads(board);
  for (const side of EDGE_SIDES) {
    const gap = insetsOf(box, outline)[side];
    if (fed.includes(side) || gap <= 0 || gap >= DETUNES) continue;
    const wider = { ...box, [SIDES[side]]: outline[SIDES[side]] };
    if (!pads.some((pad) => overlaps(pad, wider) && !overlaps(pad, box))) box = wider;
  }
  return box;
}

/** How much of the ground round other parts' pads stays theirs, in mm. */
const AROUND_PADS = 1;

/** A mounting hole needs no pour. */
const joinedPads = (board: BoardFile): Box[] =>
  board.footprints().flatMap(({ pads }) => pads.filter(({ net }) => net).map(({ box }) => box));

/**
 * What a rule area may take of the room that an antenna needs free: up to the board's edge, and to parts that stand
 * there all the same, whose pads need their pours and vias. `least` is what the antenna takes itself.
 */
export function keepoutIn(board: BoardFile, free: Box, least: Box): Box {
  const outline = boardOutline(board).box;
  let box = outline && boxesMeet(outline, free) ? commonBox(outline, free) : free;
  for (const pad of joinedPads(board)) {
    if (!overlaps(pad, box) || overlaps(pad, least)) continue;
    const cuts: Box[] = [];
    if (pad.x2 <= least.x1) cuts.push({ ...box, x1: Math.min(least.x1, pad.x2 + AROUND_PADS) });
    if (pad.y2 <= least.y1) cuts.push({ ...box, y1: Math.min(least.y1, pad.y2 + AROUND_PADS) });
    if (pad.x1 >= least.x2) cuts.push({ ...box, x2: Math.max(least.x2, pad.x1 - AROUND_PADS) });
    if (pad.y1 >= least.y2) cuts.push({ ...box, y2: Math.max(least.y2, pad.y1 - AROUND_PADS) });
    box = greatest(cuts, areaOf) ?? box;
  }
  return box;
}
