// How a board's antennas stand: all that tells of one goes by this.

import { type AntennaResult, isOfOlderBoard, type MatchResult } from "@gavrovesk/protocol/wire/em";
import { isMatchOf } from "./match/fitted.js";
import { antennaKeyOf } from "./requests.js";

/**
 * An analysis that is out of date makes way for what the latest match of its antenna solved, where that is of the board
 * as it is, or else newer. An antenna that has none stands by its match alone, once parts are fitted. The newest first.
 */
export function standing(
  results: readonly AntennaResult[],
  matches: readonly MatchResult[],
  boardSha: string | undefined,
): AntennaResult[] {
  const solves = matches.flatMap((match) => {
    const solve = results.find(({ id }) => id === match.solve);
    return solve ? { match, solve: asAnalysis(solve, match) } : [];
  });
  const own = results.map((result) => {
    if (!isOfOlderBoard(result, boardSha)) return result;
    const better = solves.find(
      ({ match, solve }) => isMatchOf(match, result) && (!isOfOlderBoard(solve, boardSha) || solve.at > result.at),
    );
    return better ? { ...better.solve, setupId: result.setupId } : result;
  });
  const alone = solves.flatMap(({ solve }) =>
    solve.matched && own.every(({ antenna }) => antenna !== solve.antenna) ? solve : [],
  );
  return [...own, ...alone].sort((a, b) => b.at - a.at);
}

/** What a match solved, under the antenna's own name and question. */
const asAnalysis = (solve: AntennaResult, { antenna, solved }: MatchResult): AntennaResult => ({
  ...solve,
  antenna,
  key: solved && antennaKeyOf({ ...solved.request, kind: "antenna" }),
});
