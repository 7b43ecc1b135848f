// The room that an antenna needs which its footprint draws in copper.

import { type BoardFile, copperLayers, type FootprintInfo } from "@gavrovesk/kicad/board";
import { boxOf, courtyards, footprintChords, ruleAreas } from "@gavrovesk/kicad/geometry";
import { once } from "@gavrovesk/kicad/util";
import { type Box, boxCorners, grow } from "@gavrovesk/protocol/box";
import { isAntenna } from "../classify/names.js";
import { EDGE_SIDES, type EdgeSide, insetsOf, SIDES } from "../floorplan/boxes.js";
import { padExtent } from "./taken.js";

/** How far a pad may lie inside the end of an antenna's copper and still stand there, in mm. */
const AT_RIM = 0.05;

/** Round an antenna that its footprint draws in copper, and the sides of that at which all its pads lie; null for any other part. */
export function printedCopper(board: BoardFile, part: FootprintInfo): { copper: Box; fed: EdgeSide[] } | null {
  const layers = new Set(copperLayers(board.layers.copper));
  const drawn = footprintChords(part, layers, (name) => board.layer(name)).flatMap(({ a, b }) => [a, b]);
  if (drawn.length === 0 || part.pads.length === 0) return null;
  const copper = boxOf(drawn);
  const insets = part.pads.map((pad) => insetsOf(padExtent(pad), copper));
  return { copper, fed: EDGE_SIDES.filter((side) => insets.every((inset) => inset[side] < AT_RIM)) };
}

export interface Printed {
  /** Where its copper is. */
  room: Box;
  /** The same with the space round it that its footprint takes. */
  keepout: Box;
  /** The sides at which all its pads lie. */
  fed: readonly EdgeSide[];
}

/** Null for an antenna that draws no copper. Ground may begin at its pads' inner ends, where the board's copper meets it. */
export function printedRoom(board: BoardFile, part: FootprintInfo): Printed | null {
  const printed = printedCopper(board, part);
  if (!printed) return null;
  const { copper, fed } = printed;
  const pads = part.pads.map(padExtent);
  const roomIn = (to: Box): Box => ({
    x1: fed.includes("left") ? Math.max(...pads.map(({ x2 }) => x2)) : to.x1,
    y1: fed.includes("top") ? Math.max(...pads.map(({ y2 }) => y2)) : to.y1,
    x2: fed.includes("right") ? Math.min(...pads.map(({ x1 }) => x1)) : to.x2,
    y2: fed.includes("bottom") ? Math.min(...pads.map(({ y1 }) => y1)) : to.y2,
  });
  const taken = [copper, ...courtyards(board, [part]).map(({ box }) => box)];
  return { room: roomIn(copper), keepout: roomIn(boxOf(taken.flatMap(boxCorners))), fed };
}

/** How far from an antenna's copper other parts would still detune it, in mm. */
const DETUNES = 5;

/** Where other parts would stand in the field of an antenna that keeps none off itself: round it, up to the line of its ground. */
export const antennaSpaces = once((board: BoardFile): { ref: string; box: Box }[] => {
  const printed = board.footprints().filter(({ libId }) => isAntenna({ footprint: libId }));
  if (printed.length === 0) return [];
  const areas = ruleAreas(board, printed);
  return printed.flatMap((part) => {
    const { reference: ref } = part;
    const found = areas.some((area) => area.ref === ref) ? null : printedRoom(board, part);
    const [side, ...others] = found?.fed ?? [];
    if (!found || !side || others.length > 0) return [];
    const ground = SIDES[side];
    return { ref, box: { ...grow(found.room, DETUNES), [ground]: found.room[ground] } };
  });
});
