// What tells how much a supply carries that no row of the plan lists yet, as between a new socket and the board's fuse:
// what goes in by a part comes out of it.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { isUnconnected } from "@gavrovesk/kicad/ops/nets";
import { isGround, netKind } from "@gavrovesk/protocol/kicad/nets";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { unique } from "@gavrovesk/protocol/lists";
import { nodeOf, padsByNet, partsOf as partsByRef } from "./checks/survey.js";
import { takesSupply } from "./classify/names.js";
import { isEnd, passedOnTo } from "./padvias.js";
import { powerWays, type Stretch } from "./powerchain.js";
import {
  isCap,
  isFerrite,
  isFuse,
  isInductor,
  isJumper,
  isLed,
  isShunt,
  isSwitch,
  isTestPoint,
  isTvs,
  toldOf,
} from "./roles/parts.js";

/** The nearest supplies of which `isKnown` says that it tells their width, behind the parts that a net's current passes. */
export function suppliesAcross(board: BoardFile, start: string, isKnown: (net: string) => boolean): string[] {
  if (isGround(start) || isUnconnected(start) || !padsByNet(board).has(start)) return [];
  const isReached = (net: string) => net !== start && isKnown(net);
  const onwards = (net: string): Stretch[] =>
    isReached(net)
      ? []
      : partsOn(board, net).flatMap((part) =>
          passedTo(board, part, net, isKnown).map((next) => ({ ref: part.reference, net: next })),
        );
  const ways = [...powerWays(start, onwards)];
  const isEnded = ways.some(([net]) => !isReached(net) && partsOn(board, net).some(isEnd));
  // Chips behind a filter alone take little of what their supply gives to others.
  const isFilter = ({ ref }: Stretch) => isCoiled(partsByRef(board).get(ref)!);
  return ways.flatMap(([net, way]) => (isReached(net) && (isEnded || !way.every(isFilter)) ? net : []));
}

const partsOn = (board: BoardFile, net: string): FootprintInfo[] =>
  unique((padsByNet(board).get(net) ?? []).map(({ part }) => part));

/** The nets on which the current of a supply goes on behind a part, or by which it came to that. */
function passedTo(board: BoardFile, part: FootprintInfo, from: string, isKnown: (net: string) => boolean): string[] {
  const told = toldOf(part);
  if (isIc(told.ref)) return isFedBy(part, from) ? passedOnTo(board, part, from) : [];
  if (isFuse(told) || isShunt(told)) return passedOnTo(board, part, from);
  // The others may as well clamp a signal, give it a level, or bring an antenna its supply.
  const isPassing = (isCoiled(part) || isContact(part)) && isSupply(board, from);
  return isPassing ? passedOnTo(board, part, from).filter((net) => isKnown(net) || isSupply(board, net)) : [];
}

/**
 * Whether a chip takes all by one supply: a regulator's input carries what it puts out, but its output not what others
 * take of its input.
 */
const isFedBy = ({ pads }: FootprintInfo, supply: string): boolean =>
  pads.some((pad) => pad.net === supply && takesSupply(nodeOf(pad))) &&
  pads.every((pad) => !pad.net || pad.net === supply || isGround(pad.net) || !takesSupply(nodeOf(pad)));

function isCoiled(part: FootprintInfo): boolean {
  const told = toldOf(part);
  return isInductor(told) || isFerrite(told);
}

function isContact(part: FootprintInfo): boolean {
  const told = toldOf(part);
  if (prefixOf(told.ref) === "D") return !isLed(told) && !isTvs(told);
  return prefixOf(told.ref) === "Q" || isSwitch(told) || isJumper(told);
}

/** By its name and its pins, or as nothing is there that could hear a signal, or draw a load's line to ground. */
export function isSupply(board: BoardFile, name: string): boolean {
  const nodes = (padsByNet(board).get(name) ?? []).map((pad) => ({ ref: pad.part.reference, ...nodeOf(pad) }));
  if (netKind({ name, nodes }) === "power") return true;
  return partsOn(board, name).every((part) => {
    const told = toldOf(part);
    if (prefixOf(told.ref) === "Q") return passedOnTo(board, part, name).length > 0;
    return isEnd(part) || isContact(part) || isFuse(told) || isCap(told) || isTvs(told) || isTestPoint(told);
  });
}
