// Between which pads a net's current flows, where its parts and the recorded currents tell it.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { once } from "@gavrovesk/kicad/util";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest, groupBy, sum, unique } from "@gavrovesk/protocol/lists";
import { loadOf } from "../../classify/currents.js";
import { railVolts } from "../../classify/names.js";
import {
  bringsIn,
  drivenReturns,
  fedBy,
  isEnd,
  padCurrents,
  padLimits,
  passedOnTo,
  type Return,
  type RowOf,
  returnsTo,
} from "../../padvias.js";
import { feedersOf, type Taker, takersOn } from "../../recorded.js";
import { lightTaps, tapsOn } from "../../taps.js";
import { padName, padsByNet } from "../survey.js";
import type { Routed } from "./nets.js";

interface Feed {
  /** It feeds all others, or takes what they give. */
  main: Taker;
  others: readonly Taker[];
}

interface Shares {
  /** All that flows, in A. */
  all: number;
  /** What comes in by each pad, by REF.PIN, or else leaves by it, below 0. Several pads may have one name. */
  pads: ReadonlyMap<string, number>;
}

/** Null where nobody knows. */
export function feedOf(routed: Routed, net: string): Shares | null {
  const { board, rows } = routed;
  const rowOf = (each: string) => rows.get(each);
  const limits = limitsOn(routed, net);
  const takers = takersOn(board, net, limits).filter(({ amps }) => amps > 0);
  const returns = () => [...returnsOn(routed, net), ...drivenReturns(board, net, rowOf, currentsOf(routed))];
  const feed = isGround(net) ? groundFeed(takers, returns()) : supplyFeed(board, net, rowOf, takers);
  if (!feed) return null;
  const { main, others } = feed;
  const all = sum(others.map(({ amps }) => amps));
  const shares = [{ ...main, amps: -all }, ...others];
  return { all, pads: new Map(shares.flatMap(({ pads, amps }) => pads.map((pad) => [pad, amps / pads.length]))) };
}

/**
 * What flows at most through each pad of a net, as far as that is known: nothing where the
 * router draws a thin track to it.
 */
export function limitsOn(routed: Routed, net: string): Map<string, number> {
  const { board, rows } = routed;
  const currents = currentsOf(routed);
  const taps = tapsOn(board, [net], (each) => rows.get(each)?.kind ?? null, currents);
  const light = lightTaps(board, taps).map(({ pad }) => [pad, 0] as const);
  const limits = new Map([...padLimits(board, net, (each) => rows.get(each), currents), ...light]);
  return new Map([...limits, ...toldLoads(routed, net, limits)]);
}

/** What the Brief says that parts take of a net, in A by REF.PIN. */
function toldLoads(
  { board, layout: { loads } }: Routed,
  net: string,
  limits: ReadonlyMap<string, number>,
): Map<string, number> {
  const byPart = groupBy(padsByNet(board).get(net) ?? [], ({ part }) => part.reference);
  return new Map(
    [...byPart].flatMap(([ref, own]) => {
      const amps = loads && loadOf(loads, ref, net);
      const taking = unique(own.map(padName)).filter((pad) => limits.get(pad) !== 0);
      if (amps === undefined) return [];
      return taking.map((pad) => [pad, Math.min(limits.get(pad) ?? amps, amps / taking.length)] as const);
    }),
  );
}

/** What surely comes back to a ground, and by which parts. */
export const returnsOn = (routed: Routed, ground: string): Return[] =>
  returnsTo(
    routed.board,
    ground,
    (net) => routed.rows.get(net),
    (net) => limitsOn(routed, net),
  );

export const currentsOf = once(({ board, rows }: Routed) => padCurrents(board, (net) => rows.get(net)));

/** What surely returns to a ground leaves it by the terminal or battery that carries the most. */
function groundFeed(takers: readonly Taker[], returns: readonly Return[]): Feed | null {
  const returned = new Map(returns.map(({ ref, amps }) => [ref, amps]));
  const ends = takers.filter(({ part, amps }) => isEnd(part) && amps < Number.POSITIVE_INFINITY);
  const main = greatest(ends, ({ amps }) => amps);
  const others = takers.flatMap((taker) => {
    const amps = taker === main ? undefined : returned.get(taker.part.reference);
    return amps === undefined ? [] : { ...taker, amps };
  });
  const isSure = ends.every((end) => end === main || returned.has(end.part.reference) || end.amps < main!.amps);
  return main && others.length > 0 && isSure ? { main, others: within(main.amps, others) } : null;
}

/** The same shares of no more than `all`: not every load takes its most at once. */
function within(all: number, takers: readonly Taker[]): Taker[] {
  const share = Math.min(1, all / sum(takers.map(({ amps }) => amps)));
  return takers.map((taker) => ({ ...taker, amps: taker.amps * share }));
}

/**
 * The parts by one of which a supply comes to its net, with what each of their pads then gives, in A. Between two it is
 * the same whichever feeds the other.
 */
export function sourcesOn(routed: Routed, net: string, limits: ReadonlyMap<string, number>): Map<string, number>[] {
  const { board, rows } = routed;
  const rowOf = (each: string) => rows.get(each);
  const all = rowOf(net)?.current ?? 0;
  const takers = takersOn(board, net, limits, all).filter(({ amps }) => amps > 0);
  if (takers.length < 2) return [];
  const outlets = feedersOf(board, net, rowOf);
  const full = takers.filter(({ amps }) => amps >= all - 1e-9);
  const found = [
    takers.filter(({ part }) => outlets.includes(part)),
    full.filter(({ part }) => bringsIn(board, part, net, rowOf)),
    full.filter(({ part }) => isEnd(part)),
    takers.length === 2 ? takers.slice(1) : [],
  ].find((some) => some.length > 0);
  return (found ?? full).map(({ pads }) => {
    const shares = pads.map((pad) => Math.min(all, limits.get(pad) ?? all));
    return new Map(pads.map((pad, i) => [pad, (all * shares[i]!) / sum(shares)]));
  });
}

/**
 * Those of several sources by which as much as the net carries surely comes in at times, as by a shunt from a solar
 * panel's terminal: so much is recorded for what lies before them, and it has no other way on.
 */
export function surelyFeeding<Source extends ReadonlyMap<string, number>>(
  routed: Routed,
  net: string,
  sources: readonly Source[],
): Source[] {
  const { board, rows } = routed;
  const all = rows.get(net)?.current ?? 0;
  const isOnlyWay = (part: FootprintInfo, from: string) => {
    const own = rows.get(from)?.current ?? 0;
    if (isGround(from) || own < all - 1e-9) return false;
    const takers = takersOn(board, from, limitsOn(routed, from), own).filter(({ amps }) => amps > 0);
    return takers.length === 2 && takers.some((taker) => taker.part === part);
  };
  // All comes in by the only one.
  if (sources.length < 2) return [];
  return sources.filter((source) => {
    const part = (padsByNet(board).get(net) ?? []).find((pad) => source.has(padName(pad)))?.part;
    return part !== undefined && !isEnd(part) && passedOnTo(board, part, net).some((from) => isOnlyWay(part, from));
  });
}

/**
 * What some pads of a net surely take, in A by REF.PIN, as the Brief or the rows of what they lead to tell it. A
 * terminal may take little of what its net carries, and a chip less than it gives at a lower voltage. A driver or a
 * switch hands its supply on, to nets whose names tell no voltage.
 */
export function drawsOn(
  routed: Routed,
  net: string,
  sources: readonly ReadonlyMap<string, number>[],
  limits: ReadonlyMap<string, number>,
) {
  const rowOf = (each: string) => routed.rows.get(each);
  const volts = railVolts(net) ?? Number.POSITIVE_INFINITY;
  const partOf = (out: string) => {
    const own = railVolts(out);
    return own === null ? Number(rowOf(out)?.kind !== "switching") : own / volts;
  };
  const known = new Map(
    currentsOf(routed).flatMap((each) => (each.net === net ? [[each.pad, each.amps] as const] : [])),
  );
  const told = toldLoads(routed, net, limits);
  const takers = [...groupBy(padsByNet(routed.board).get(net) ?? [], ({ part }) => part)];
  return new Map(
    takers.flatMap(([part, own]) => {
      const pads = own.map(padName);
      const isSource = sources.some((source) => source.has(pads[0]!));
      if (!isSource && pads.some((pad) => told.has(pad))) return pads.map((pad) => [pad, told.get(pad) ?? 0] as const);
      const all = sum(pads.map((pad) => known.get(pad) ?? 0));
      if (all === 0 || isEnd(part) || isSource) return [];
      const fed = isIc(part.reference) ? fedBy(routed.board, part, rowOf) : [];
      const given = sum(fed.map((out) => (rowOf(out)?.current ?? 0) * partOf(out)));
      const share = fed.length > 0 ? Math.min(1, given / all) : 1;
      return pads.map((pad) => [pad, share * (known.get(pad) ?? 0)] as const);
    }),
  );
}

function supplyFeed(board: BoardFile, net: string, rowOf: RowOf, takers: readonly Taker[]): Feed | null {
  const all = rowOf(net)?.current;
  if (!all) return null;
  const outlets = feedersOf(board, net, rowOf);
  const isSource = ({ part, amps }: Taker) =>
    amps >= all - 1e-9 && (outlets.length > 0 ? outlets.includes(part) : bringsIn(board, part, net, rowOf));
  // Between two it is the same whichever feeds the other.
  const [main, ...more] = takers.length === 2 ? takers.slice(1) : takers.filter(isSource);
  if (!main || more.length > 0 || takers.length < 2) return null;
  const through = ({ amps }: Taker) => (takers.length === 2 ? all : Math.min(all, amps));
  const others = takers.flatMap((taker) => (taker === main ? [] : { ...taker, amps: through(taker) }));
  return { main, others: within(all, others) };
}
