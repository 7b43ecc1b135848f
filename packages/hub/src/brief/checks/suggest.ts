// Symbols and footprints for a candidate that lacks them, and among them a pair that can be placed as it is.

import { mpnBase, normMpn } from "@gavrovesk/protocol/brief";
import type { Candidate } from "@gavrovesk/protocol/brief/document";
import { isPlaceable, type SuggestedPair } from "@gavrovesk/protocol/brief/status";
import { footprintFilter } from "@gavrovesk/protocol/kicad/libid";
import { escapeRegExp } from "@gavrovesk/protocol/text";
import type { Use } from "./boards.js";
import type { CandidateCheckEnv, CheckIndex, FootprintNamed } from "./env.js";
import { type FoundFootprint, type FoundSymbol, footprintOf, libraryOf, symbolOf } from "./find.js";
import { misfitsOf, packageMount, packageSize } from "./packages.js";

export interface Suggestions {
  symbols: string[];
  footprints: string[];
  pair: SuggestedPair | null;
}

/** More footprints than any one package has. */
const MOST_HITS = 100;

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
  const hits = lacksFootprint && candidate.package ? await ofPackage(candidate.package, env, index) : [];
  const firstFive = (ids: readonly (string | undefined)[], own: string | null) =>
    distinct(ids)
      .filter((id) => id !== own)
      .slice(0, 5);

  const symbols = lacks(symbol) ? await Promise.all(named.slice(0, 3).map((id) => symbolOf(env, id))) : [symbol];
  const footprintsFor = async (tried: FoundSymbol) => {
    if (!lacksFootprint) return [footprint];
    const byPackage = candidate.package ? [tried.footprint, onlyOne(suiting(hits, tried), candidate.package)] : [];
    const ids = distinct([...earlier, ...byPackage]).slice(0, 6);
    return (await Promise.all(ids.map((id) => footprintOf(env, id)))).filter(({ state }) => state === "installed");
  };
  const likely = [...suiting(hits, symbols[0]), ...hits].map(idOf);
  return {
    symbols: firstFive([...named, ...searched], symbol.id),
    footprints: lacksFootprint
      ? firstFive([symbol.footprint, ...earlier, ...distinct(likely).slice(0, 3)], footprint.id)
      : [],
    pair: lacks(symbol) || lacksFootprint ? await pickSuggested(candidate, symbols, footprintsFor, footprint) : null,
  };
}

/** Without those of other projects' libraries. */
async function ofPackage(name: string, env: CandidateCheckEnv, index: CheckIndex): Promise<FootprintNamed[]> {
  const found: FootprintNamed[] = [];
  for (const hit of index.searchFootprints(name, MOST_HITS))
    if (await libraryOf(env, "footprint", hit.lib)) found.push(hit);
  return found;
}

/** The footprints that the symbol's filters allow and that have no pad too few, nor one to spare unless all have. */
function suiting(hits: readonly FootprintNamed[], symbol: FoundSymbol | undefined): FootprintNamed[] {
  const isAllowed = footprintFilter(symbol?.fpFilters);
  const allowed = isAllowed ? hits.filter((hit) => isAllowed(idOf(hit))) : hits;
  const pins = symbol?.numbers?.length ?? 0;
  const exact = allowed.filter(({ pads }) => pads === pins);
  return exact.length > 0 ? exact : allowed.filter(({ pads }) => pads > pins);
}

/**
 * The footprint of a package, where there is no choice but among its variants ("…_HandSoldering"). KiCad has four
 * bodies for "SOIC-8", and a suggested one is placed without a second look.
 */
function onlyOne(hits: readonly FootprintNamed[], name: string): string | undefined {
  // Datasheets call the wide body, KiCad's SOIC-16W, "SOIC-16" too.
  const whole = new RegExp(`(?<![a-z0-9])${escapeRegExp(name.split(/\s+/)[0]!)}W?(?![a-z0-9])`, "i");
  const [plain, ...others] = hits.filter((hit) => whole.test(hit.name)).sort((a, b) => a.name.length - b.name.length);
  const alone = plain && (plain.name === name || others.every((other) => other.name.startsWith(`${plain.name}_`)));
  return alone ? idOf(plain) : undefined;
}

/** The installed symbols whose name the part number begins with, the longest first: AMS1117-3.3 is no AMS1117. */
async function namedLike({ mpn }: Candidate, env: CandidateCheckEnv, index: CheckIndex): Promise<string[]> {
  const norm = normMpn(mpn);
  const like = index.symbolsStartingWith(norm.slice(0, 3)).filter(({ name }) => namePrefixes(name, norm));
  const found: string[] = [];
  for (const symbol of like.sort((a, b) => b.name.length - a.name.length))
    if (await libraryOf(env, "symbol", symbol.lib)) found.push(idOf(symbol));
  return found;
}

/** KiCad writes a small x for any letter or digit: STM32F103C8Tx. */
const namePrefixes = (name: string, norm: string): boolean =>
  name.length >= 4 &&
  [...name].every((letter, i) => (letter === "x" ? /[A-Z0-9]/.test(norm[i] ?? "") : letter.toUpperCase() === norm[i]));

/**
 * The first pair in which every pin has a pad and the footprint fits the package. `own` is the candidate's footprint.
 */
async function pickSuggested(
  candidate: Candidate,
  symbols: readonly FoundSymbol[],
  footprintsFor: (symbol: FoundSymbol) => Promise<FoundFootprint[]>,
  own: FoundFootprint,
): Promise<SuggestedPair | null> {
  const mounting = packageMount(candidate.package ?? "");
  const leads = packageSize(candidate.package ?? "").pins ?? 0;
  for (const symbol of symbols) {
    const { state: symbolState, numbers: pins } = symbol;
    if (symbolState === "made" || symbolState === "missing" || symbolState === "unset" || !pins?.length) continue;
    for (const footprint of await footprintsFor(symbol)) {
      const { numbers: pads, mount } = footprint;
      if (!isPlaceable(footprint.state) || !pads || !pins.every((pin) => pads.includes(pin))) continue;
      if (misfitsOf(candidate.package ?? "", footprint).length > 0) continue;
      // Where leads share a pin, only a symbol of the very part counts its pins so.
      if (leads > pads.length && pads.length !== pins.length) continue;
      if (footprint !== own && mounting && mount && mount !== "mixed" && mount !== mounting) continue;
      return { symbol: symbol.id!, symbolState, pins: pins.length, footprint: footprint.id!, pads: pads.length };
    }
  }
  return null;
}
