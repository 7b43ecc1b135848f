// What an antenna comes to with the parts that its board holds now, by a solve at the pad where they begin. Parts and
// copper change after it, so this is asked of the board as it is, and kept with no result.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { EmModelError } from "@gavrovesk/kicad/em";
import type {
  AntennaResult,
  EmResponse,
  MatchedAntenna,
  MatchNetwork,
  MatchRequest,
  MatchResult,
  MatchSlot,
  TuneResult,
} from "@gavrovesk/protocol/wire/em";
import { smithTraces } from "@gavrovesk/tline/matching";
import { sha256 } from "../../files.js";
import { asSolved } from "../job.js";
import { type AntennaModel, antennaModel, runnable } from "../models.js";
import { type Known, MatchError, networkOf, solveRequest } from "./network.js";
import { heldParts } from "./parts.js";
import { benchOf, currentNetwork, isEmptyPlace, isSameNetwork, judge, Z0 } from "./solutions.js";
import type { DrawnAs } from "./sourcing.js";
import { parseValue } from "./values.js";

/** The hash of what is solved, which no part's value changes. */
export const copperHash = (model: AntennaModel): string => sha256(JSON.stringify(asSolved(runnable(model))));

export const copperOf = (board: BoardFile, request: MatchRequest, network: MatchNetwork): string =>
  copperHash(antennaModel(board, solveRequest(request, network)));

/** Whether the board still has the copper that an analysis solved. */
export const hasCopper = (board: BoardFile, { request, copper }: NonNullable<AntennaResult["solved"]>): boolean =>
  copper !== "" && (unlessGone(() => copperHash(antennaModel(board, request)) === copper) ?? false);

/** The network as the board has it; null when it or the antenna is gone, or the copper is another. */
function networkNow(
  board: BoardFile,
  { solved, told }: Pick<MatchResult, "solved" | "told">,
  known: Known,
): MatchNetwork | null {
  if (!solved?.copper) return null;
  const { request, copper } = solved;
  return unlessGone(() => {
    const { network } = networkOf(board, request, { ...known, told });
    return copperOf(board, request, network) === copper ? network : null;
  });
}

/** The same as the board tells it, by which its antenna is judged: a question may have named some of the parts only. */
export function networkJudged(board: BoardFile, match: MatchResult, known: Known): MatchNetwork | null {
  const asked = networkNow(board, match, known);
  if (!asked) return null;
  const { parts, ...request } = match.solved!.request;
  const own = unlessGone(() => networkOf(board, request, { ...known, told: match.told ?? parts }).network);
  // The solve is of the antenna at that pad.
  return own?.port === asked.port ? own : asked;
}

/** Whether a match still proposes the same: the board has the copper that it solved, and the network as it was. */
export function holdsMatch(board: BoardFile, match: MatchResult, known: Known): boolean {
  const now = networkNow(board, match, known);
  // The kinds that the match goes by are its schematic's.
  const placed = ({ antennaNet, sourceNet, port, slots }: MatchNetwork) =>
    JSON.stringify([antennaNet, sourceNet, port, slots.map(({ kind: _kind, ...slot }) => slot)]);
  return now !== null && placed(now) === placed(match.network);
}

/** The same of a tuning, which counts none of the parts before the antenna. */
export function holdsTune(board: BoardFile, { solved, uncounted = [] }: TuneResult, known: Known): boolean {
  if (!solved || !hasCopper(board, solved)) return false;
  const now = networkBefore(board, solved, known);
  const parts = Array.isArray(now) ? now : fittedParts(now?.slots ?? []);
  return parts.join() === uncounted.join();
}

/**
 * The network before an antenna that was solved alone, or the fitted parts that don't make a
 * clear one; null without any.
 */
export function networkBefore(
  board: BoardFile,
  { request }: NonNullable<AntennaResult["solved"]>,
  known: Known,
): MatchNetwork | string[] | null {
  return unlessGone(() => {
    try {
      return networkOf(board, request, known).network;
    } catch (error) {
      if (error instanceof MatchError && error.unclear.length > 0) return fittedParts(error.unclear);
      throw error;
    }
  });
}

function unlessGone<T>(ask: () => T): T | null {
  try {
    return ask();
  } catch (error) {
    if (error instanceof MatchError || error instanceof EmModelError) return null;
    throw error;
  }
}

/**
 * What the parts at an antenna's foot make of it. With none the antenna stands alone;
 * `uncounted` can't be reckoned with.
 */
export type Fitted = { matched: MatchedAntenna | null; isBest?: true } | { uncounted: string[] };

/** `solve` is what this stands on. A reference alone doesn't tell what a part is: `drawnAs` has the symbols by it. */
export function judgeNetwork(
  { slots, sourceNet, reference }: MatchNetwork,
  of: Pick<MatchResult, "band" | "sweep" | "q"> & Partial<Pick<MatchResult, "solutions">>,
  solve: AntennaResult,
  drawnAs: DrawnAs,
): Fitted {
  const [fitted, parts] = [currentNetwork(heldParts(slots, drawnAs)), fittedParts(slots)];
  const [best] = of.solutions ?? [];
  const wanted = best?.settings.filter(({ fit }) => fit === "element");
  const isBest = fitted && wanted && isSameNetwork(wanted, fitted) && { isBest: true as const };
  if (parts.length === 0) return { matched: null, ...isBest };
  // A value may not be readable, and an empty place in series is a gap.
  if (!fitted || !reference) return { uncounted: parts };
  const response = solve.curve ?? solve.points;
  const bench = benchOf(response, solve.ohms, of);
  const { re, im } = smithTraces(fitted, bench.load, response.f, Z0, bench.loss).matched;
  const curve: EmResponse = { f: response.f, s11: re.map((part, i) => [part, im[i]!]) };
  return { matched: { s11: judge(fitted, bench).worst, parts, at: sourceNet, reference, ...isBest, curve } };
}

/** Such as "R6 0.7pF"; links and empty places are none. */
export const fittedParts = (slots: readonly MatchSlot[]): string[] =>
  slots.flatMap((slot) => {
    const isLink = slot.topology === "series" && parseValue(slot.value) === 0;
    return isLink || isEmptyPlace(slot) ? [] : `${slot.ref} ${slot.value}`;
  });

/** Whether a match is of the antenna and the band that an analysis is of. */
export function isMatchOf({ antenna, band, solve, solved }: MatchResult, result: AntennaResult): boolean {
  const { footprint, feed } = solved?.request ?? {};
  // A footprint may hold two antennas, and then the request names the feed.
  const isSameFeed = !footprint || !feed || feed === result.feed;
  const isSame = (antenna === result.antenna && isSameFeed) || solve === result.id;
  return isSame && band.start <= result.band.start && band.stop >= result.band.stop;
}
