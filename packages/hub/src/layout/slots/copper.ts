// Keeps a part's pads off copper that stays where it is, and off the board's edge.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { type ClearanceRules, copperItems, itemObstacles, Obstacles } from "@gavrovesk/kicad/route";
import { offset, type Point } from "@gavrovesk/protocol/point";
import { fitPads, padTest } from "./fit.js";
import { turn } from "./taken.js";

/** Tells for a part whether it keeps clear at a place and a final angle. */
export interface OffCopper {
  (board: BoardFile, part: FootprintInfo): (at: Point, rotation: number) => boolean;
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
