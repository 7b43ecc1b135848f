// What an antenna comes to with the parts that its board holds now, by the solve of an earlier match. Parts and copper
// change after it, so this is asked of the board as it is, and kept with no result.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { EmModelError } from "@gavrovesk/kicad/em";
import type { AntennaResult, MatchNetwork, MatchRequest, MatchResult, MatchSlot } from "@gavrovesk/protocol/wire/em";
import { sha256 } from "../../files.js";
import { type AntennaModel, antennaModel, runnable } from "../models.js";
import { MatchError, networkOf, solveRequest } from "./network.js";
import { benchOf, currentNetwork, judge } from "./solutions.js";

/** The hash of what is solved, which no part's value changes. */
export const copperHash = (model: AntennaModel): string => sha256(JSON.stringify(runnable(model)));

export const copperOf = (board: BoardFile, request: MatchRequest, network: MatchNetwork): string =>
  copperHash(antennaModel(board, solveRequest(request, network)));

/** Whether the board still has the copper that an analysis solved. */
export function hasCopper(board: BoardFile, { request, copper }: NonNullable<AntennaResult["solved"]>): boolean {
  try {
    return copperHash(antennaModel(board, request)) === copper;
  } catch (error) {
    if (error instanceof EmModelError) return false;
    throw error;
  }
}

/** The network's parts as the board has them; null when the antenna or the network is gone, or the copper is another. */
export function slotsNow(board: BoardFile, { solved }: MatchResult): MatchSlot[] | null {
  if (!solved?.copper) return null;
  const { request, copper } = solved;
  try {
    const { network } = networkOf(board, request);
    return copperOf(board, request, network) === copper ? network.slots : null;
  } catch (error) {
    if (error instanceof MatchError || error instanceof EmModelError) return null;
    throw error;
  }
}

/** `solve` is what the match stands on. Null also where nothing is fitted: then the antenna stands alone. */
export function judgeSlots(slots: readonly MatchSlot[], match: MatchResult, solve: AntennaResult) {
  const fitted = currentNetwork(slots);
  return fitted && fitted.length > 0 ? judge(fitted, benchOf(solve.curve ?? solve.points, solve.ohms, match)) : null;
}

/** Whether a match is of the antenna and the band that an analysis is of. */
export function isMatchOf({ antenna, band, solved }: MatchResult, result: AntennaResult): boolean {
  const { footprint, feed } = solved?.request ?? {};
  // A footprint may hold two antennas, and then the request names the feed.
  const isSameFeed = !footprint || !feed || feed === result.feed;
  return antenna === result.antenna && isSameFeed && band.start <= result.band.start && band.stop >= result.band.stop;
}
