// A pin that stands between a pair's pads, as a protector's ground and supply do, gets out only over a via. Where two of
// them face each other, one has its via between them; the pair leaves the other room for one behind its pad.

import { grow } from "@gavrovesk/protocol/box";
import { distance, dot, offset, type Point } from "@gavrovesk/protocol/point";
import type { BoardFile } from "../board.js";
import { boxOf } from "../geometry.js";
import { type Placed, viaObstacles } from "../route/obstacles.js";
import { type BoardPad, padByName, padsOf } from "../route/pads.js";
import { roundPoint } from "../route/points.js";
import { boxHolds } from "../spatial.js";
import { type PairConnection, refOf } from "./open.js";
import { isShort, padsOfPair } from "./pair.js";
import { MASK_WEB, sizeOf } from "./search.js";
import type { RouteStepSpec } from "./types.js";

/** From there on two such pins have room for a via each between them, in mm from pad to pad. */
const ROOM = 1.5;
/** The search for such a via's place looks at a grid, in mm. */
const PLAY = 0.15;
/** Pads in a row stand within this of its middle line, in mm. */
const IN_ROW = 0.05;

/** Whether a link's tracks keep off such vias. Those of a short one leave the pins their ways by themselves. */
export function keepsOff(board: BoardFile, pair: PairConnection): boolean {
  const ends = padsOfPair(board, pair);
  return ends !== null && !isShort(pair.length, ends);
}

/** The vias to come behind such pins, on the side to which a pair's link leads. */
export function viasBehind(board: BoardFile, pair: PairConnection, spec: RouteStepSpec): Placed[] {
  const { a, b } = pair;
  if (!padsOfPair(board, pair)) return [];
  return [
    [a, b],
    [b, a],
  ].flatMap(([own, other]) => {
    const [p, n] = own!.map((name) => padByName(board, name));
    const row = grow(boxOf([p!.at, n!.at]), IN_ROW);
    const pads = padsOf(board).filter(({ ref, net }) => ref === refOf(own![0]) && net !== null);
    const between = pads.filter((pad) => pad.net !== p!.net && pad.net !== n!.net && boxHolds(row, pad.at));
    const [pin] = between;
    if (!pin || between.length > 1) return [];
    const along = offset(p!.at, n!.at);
    const isFacing = (pad: BoardPad) =>
      pad !== pin &&
      pad.net !== pin.net &&
      Math.abs(dot(offset(pin.at, pad.at), along)) < IN_ROW * distance(p!.at, n!.at);
    const facing = pads.find(isFacing);
    if (!facing) return [];
    const apart = distance(pin.at, facing.at);
    const [x, y] = offset(facing.at, pin.at).map((length) => length / apart) as Point;
    const half = Math.max(Math.abs(x) * (pin.box.x2 - pin.box.x1), Math.abs(y) * (pin.box.y2 - pin.box.y1)) / 2;
    const leadsOn = dot([x, y], offset(pin.at, padByName(board, other![0]).at)) > 0;
    if (!leadsOn || apart - 2 * half > ROOM) return [];
    const { size, drill } = sizeOf(spec, pin.net!).via;
    const out = half + MASK_WEB + (size + PLAY) / 2;
    const at = roundPoint([pin.at[0] + x * out, pin.at[1] + y * out]);
    return viaObstacles(pin.net, at, size + PLAY, drill, "via to come");
  });
}
