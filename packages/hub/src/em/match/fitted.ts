// What an earlier match says of the parts that a board holds now. Parts and copper change after it, so this is asked of the
// board as it is, and kept with no result.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { EmModelError } from "@gavrovesk/kicad/em";
import type {
  AntennaResult,
  MatchJudgement,
  MatchNetwork,
  MatchRequest,
  MatchResult,
  MatchSlot,
  SlotSetting,
} from "@gavrovesk/protocol/wire/em";
import { sha256 } from "../../files.js";
import { antennaModel, runnable } from "../models.js";
import { MatchError, networkOf, solveRequest } from "./network.js";
import { currentNetwork } from "./solutions.js";

/** The hash of what is solved for a match, which no part's value changes. */
export const copperOf = (board: BoardFile, request: MatchRequest, network: MatchNetwork): string =>
  sha256(JSON.stringify(runnable(antennaModel(board, solveRequest(request, network)))));

/** Null when the antenna or its network is gone, the copper is another, or the match has not judged these parts. */
export function judgedNow(board: BoardFile, match: MatchResult): MatchJudgement | null {
  if (!match.solved) return null;
  const { request, copper } = match.solved;
  try {
    const { network } = networkOf(board, request);
    const judged = judgementOf(network.slots, match);
    return judged && copperOf(board, request, network) === copper ? judged : null;
  } catch (error) {
    if (error instanceof MatchError || error instanceof EmModelError) return null;
    throw error;
  }
}

/** Null also where nothing is fitted: then the antenna stands alone. */
export function judgementOf(
  slots: readonly MatchSlot[],
  { network, current, solutions }: Pick<MatchResult, "network" | "current" | "solutions">,
): MatchJudgement | null {
  const now = currentNetwork(slots);
  if (!now || now.length === 0) return null;
  const isFitted = (elements: readonly Pick<SlotSetting, "kind" | "topology" | "value">[] | null) =>
    elements?.length === now.length &&
    elements.every(({ kind, topology, value }, i) => {
      const own = now[i]!;
      return own.kind === kind && own.topology === topology && Math.abs(own.value - value) <= 0.01 * value;
    });
  if (isFitted(currentNetwork(network.slots))) return current;
  return solutions.find(({ settings }) => isFitted(settings.filter(({ fit }) => fit === "element")))?.after ?? null;
}

/** Whether a match is of the antenna and the band that an analysis is of. */
export function isMatchOf({ antenna, band, solved }: MatchResult, result: AntennaResult): boolean {
  const { footprint, feed } = solved?.request ?? {};
  // A footprint may hold two antennas, and then the request names the feed.
  const isSameFeed = !footprint || !feed || feed === result.feed;
  return antenna === result.antenna && isSameFeed && band.start <= result.band.start && band.stop >= result.band.stop;
}
