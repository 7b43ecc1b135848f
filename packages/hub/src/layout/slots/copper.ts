// Keeps a part's pads off copper that stays where it is, and off the board's edge.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { type ClearanceRules, copperItems, itemObstacles, Obstacles, partObstacles } from "@gavrovesk/kicad/route";
import { offset, type Point } from "@gavrovesk/protocol/point";
import { fitPads, padTest } from "./fit.js";
import { partsOf, turn } from "./taken.js";

/**
 * Tells for a part whether it keeps clear at a place and a final angle. The parts to `ignore` still wait for their
 * places; where they are not known, other parts don't count.
 */
export interface OffCopper {
  (board: BoardFile, part: FootprintInfo, ignore?: ReadonlySet<string>): (at: Point, rotation: number) => boolean;
  /** The same of the board's edge alone: copper can go where there is no room off it, the edge can't. */
  edge?: OffCopper;
}

/** What parts are kept off, and what still where that leaves no room. */
export const yielding = (off: OffCopper | undefined): (OffCopper | undefined)[] =>
  off?.edge ? [off, off.edge] : [off];

/** Keeps parts off the board's edge, but for what they cut out themselves. */
export const offEdge = (rules: ClearanceRules): OffCopper => keptFrom(new Obstacles(), rules);

/** Keeps parts off what stands somewhere, but for their own copper, and off the board's edge. */
export const keptOff = (standing: Obstacles, rules: ClearanceRules): OffCopper =>
  Object.assign(keptFrom(standing, rules), { edge: offEdge(rules) });

/** Courtyards, a gap apart, hold pads this far apart by themselves, in mm. */
const HELD = 0.6;

/** The same, and off other parts' pads where a net asks for more than courtyards hold: one that carries the mains. */
export function offPads(off: OffCopper, board: BoardFile, rules: ClearanceRules): OffCopper {
  const isWide = ({ pads }: FootprintInfo) => pads.some(({ net }) => net !== undefined && rules.clearance(net) > HELD);
  if (!partsOf(board).footprints.some(isWide)) return off;
  const both: OffCopper = (now, part, ignore) => {
    const isClear = off(now, part, ignore);
    if (!ignore) return isClear;
    const pads = new Obstacles();
    for (const other of partsOf(now).footprints) {
      if (ignore.has(other.reference) || !(isWide(part) || isWide(other))) continue;
      for (const { obstacle, layers } of partObstacles(now, other.reference)) pads.add(obstacle, layers);
    }
    const isApart = keptFrom(pads, rules)(now, part);
    return (at, rotation) => isClear(at, rotation) && isApart(at, rotation);
  };
  return Object.assign(both, { edge: off.edge ?? off });
}

const keptFrom =
  (standing: Obstacles, rules: ClearanceRules): OffCopper =>
  (board, part) => {
    const isClear = padTest(board, part, standing, rules);
    const turns = new Map<number, ReturnType<typeof fitPads>>();
    const padsAt = (rotation: number) => {
      const turned = (point: Point) => turn(offset(part.at, point), rotation - part.angle);
      const pads = turns.get(rotation) ?? fitPads(board, part, false, turned);
      turns.set(rotation, pads);
      return pads;
    };
    return (at, rotation) => padsAt(rotation).every((pad) => isClear(pad, at));
  };

/** The board's tracks and vias; those to `skip` are about to go. */
export function tracksOn(board: BoardFile, skip: ReadonlySet<string> = new Set()): Obstacles {
  const tracks = new Obstacles();
  for (const item of copperItems(board))
    if (!skip.has(item.uuid)) for (const { obstacle, layers } of itemObstacles(item)) tracks.add(obstacle, layers);
  return tracks;
}

/** Pads and vias that lie this near to each other, in mm, count as touching. */
const TOUCHING = 0.01;

/** Keeps a part's pads off vias, those of their own nets too: these serve others, and drain the solder. */
export const offVias: OffCopper = (board, part) => {
  const vias = new Obstacles();
  for (const item of copperItems(board))
    if (item.kind === "via")
      for (const { obstacle, layers } of itemObstacles({ ...item, net: null })) vias.add(obstacle, layers);
  return keptFrom(vias, { clearance: () => TOUCHING, edge: 0 })(board, part);
};
