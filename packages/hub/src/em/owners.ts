// Which setups a kept check is of. A net or an antenna may have several, each with its own answer.

import type { RfSetup } from "@gavrovesk/protocol/sim/document";
import type { AntennaResult, FeedResult, MatchResult, TuneResult } from "@gavrovesk/protocol/wire/em";
import { rfOwnKey, sameBand } from "../sim/rf.js";

type Result = FeedResult | AntennaResult;

/** The net or the antenna, as results are kept by it. */
export const nameOfResult = (result: Result | TuneResult | MatchResult): string =>
  "antenna" in result ? result.antenna : result.net;

/** The antenna itself: what a Match solves of it is kept under its port, too. */
export const antennaOf = ({ solved, antenna }: AntennaResult): string =>
  solved?.request.footprint ?? solved?.request.net ?? antenna;

/**
 * A check is of the setup that it ran for, and of each whose question it answers. One that ran for none, as an agent's
 * may, is of a setup of the same net or antenna and the same bands that has no other.
 */
export function withSetups<Kept extends Result>(results: readonly Kept[], setups: readonly RfSetup[]): Kept[] {
  const keys = setups.map((setup) => ({ setup, key: rfOwnKey(setup) }));
  const own = results.map((result) =>
    keys.flatMap(({ setup, key }) =>
      isOfSubject(result, setup) && (setup.id === result.setupId || (key !== null && key === result.key))
        ? setup.id
        : [],
    ),
  );
  const answered = new Set(own.flat());
  return results.map((result, i) => {
    if (own[i]!.length > 0 || result.setupId) return { ...result, setups: own[i]! };
    const free = setups.find(
      (setup) => isOfSubject(result, setup) && isOfBands(result, setup) && !answered.has(setup.id),
    );
    if (free) answered.add(free.id);
    return { ...result, setups: free ? [free.id] : [] };
  });
}

/** Whether a check judges all that a setup is to be judged in: an antenna's first band, or a feed's bands. */
export function isOfBands(result: Result, { kind, bands }: RfSetup): boolean {
  const judged = "kind" in result ? [result.band] : result.bands;
  return (kind === "antenna" ? bands.slice(0, 1) : bands).every((band) => judged.some((one) => sameBand(one, band)));
}

const isOfSubject = (result: Result, { kind, footprint, net }: RfSetup): boolean =>
  kind === ("kind" in result ? "antenna" : "feed") &&
  nameOfResult(result) === (kind === "antenna" ? footprint || net : net);
