// Symbols and footprints for a candidate that lacks them, and among them a pair that can be placed as it is.

import { mpnBase, normMpn } from "@gavrovesk/protocol/brief";
import type { Candidate } from "@gavrovesk/protocol/brief/document";
import { isPlaceable, type SuggestedPair } from "@gavrovesk/protocol/brief/status";
import type { Use } from "./boards.js";
import type { CandidateCheckEnv, CheckIndex } from "./env.js";
import { type FoundFootprint, type FoundSymbol, footprintOf, libraryOf, symbolOf } from "./find.js";
import { packageMount, packageSize, padsFit, pitchFits } from "./packages.js";

export interface Suggestions {
  symbols: string[];
  footprints: string[];
  pair: SuggestedPair | null;
}

const idOf = ({ lib, name }: { lib: string; name: string }) => `${lib}:${name}`;
const distinct = (ids: readonly (string | undefined)[]) => [...new Set(ids.flatMap((id) => id || []))];
const lacks = ({ state }: FoundSymbol | FoundFootprint) => state === "missing" || state === "unset";

export async function suggestions(
  candidate: Candidate,
  env: CandidateCheckEnv,
  symbol: FoundSymbol,
  footprint: FoundFootprint,
  uses: readonly Use[],
): Promise<Suggestions> {
  const { index } = env;
  if (!index) return { symbols: [], footprints: [], pair: null };
  const lacksFootprint = lacks(footprint) || footprint.state === "past-board";
  const named = lacks(symbol)
    ? distinct([...uses.map((use) => (use.is ? use.libId : "")), ...(await namedLike(candidate, env, index))])
    : [];
  const searched = lacks(symbol) ? index.searchSymbols(mpnBase(candidate.mpn), 3).map(idOf) : [];
  const earlier = distinct(uses.map((use) => (use.is?.match === "exact" ? use.footprint : "")));
  const byPackage = lacksFootprint && candidate.package ? index.searchFootprints(candidate.package, 3).map(idOf) : [];
  const firstFive = (ids: readonly (string | undefined)[], own: string | null) =>
    distinct(ids)
      .filter((id) => id !== own)
      .slice(0, 5);

  const symbols = lacks(symbol) ? await Promise.all(named.slice(0, 3).map((id) => symbolOf(env, id))) : [symbol];
  const footprintsFor = async ({ footprint: usual }: FoundSymbol) => {
    if (!lacksFootprint) return [footprint];
    const ids = distinct([...earlier, ...(candidate.package ? [usual, ...byPackage] : [])]).slice(0, 6);
    return (await Promise.all(ids.map((id) => footprintOf(env, id)))).filter(({ state }) => state === "installed");
  };
  return {
    symbols: firstFive([...named, ...searched], symbol.id),
    footprints: lacksFootprint ? firstFive([symbol.footprint, ...earlier, ...byPackage], footprint.id) : [],
    pair: lacks(symbol) || lacksFootprint ? await pickSuggested(candidate, symbols, footprintsFor, footprint) : null,
  };
}

/** The installed symbols whose name the part number begins with. */
async function namedLike({ mpn }: Candidate, env: CandidateCheckEnv, index: CheckIndex): Promise<string[]> {
  const norm = normMpn(mpn);
  const found: string[] = [];
  for (const symbol of index.symbolsStartingWith(norm.slice(0, 3)))
    if (namePrefixes(symbol.name, norm) && (await libraryOf(env, "symbol", symbol.lib))) found.push(idOf(symbol));
  return found;
}

/** KiCad writes a small x for any letter or digit: STM32F103C8Tx. */
const namePrefixes = (name: string, norm: string): boolean =>
  name.length >= 4 &&
  [...name].every((letter, i) => (letter === "x" ? /[A-Z0-9]/.test(norm[i] ?? "") : letter.toUpperCase() === norm[i]));

/** The first pair in which every pin has a pad and the footprint fits the package. `own` is the candidate's footprint. */
async function pickSuggested(
  candidate: Candidate,
  symbols: readonly FoundSymbol[],
  footprintsFor: (symbol: FoundSymbol) => Promise<FoundFootprint[]>,
  own: FoundFootprint,
): Promise<SuggestedPair | null> {
  const size = packageSize(candidate.package ?? "");
  const mounting = packageMount(candidate.package ?? "");
  for (const symbol of symbols) {
    const { state: symbolState, numbers: pins } = symbol;
    if (symbolState === "made" || symbolState === "missing" || symbolState === "unset" || !pins?.length) continue;
    for (const footprint of await footprintsFor(symbol)) {
      const { numbers: pads, pitch, mount } = footprint;
      if (!isPlaceable(footprint.state) || !pads || !pins.every((pin) => pads.includes(pin))) continue;
      if (size.pins !== null && !padsFit(size.pins, pads.length)) continue;
      if (size.pitch !== null && pitch !== null && !pitchFits(size.pitch, pitch)) continue;
      if (footprint !== own && mounting && mount && mount !== "mixed" && mount !== mounting) continue;
      return { symbol: symbol.id!, symbolState, pins: pins.length, footprint: footprint.id!, pads: pads.length };
    }
  }
  return null;
}
