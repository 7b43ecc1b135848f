// Leads ways straight on that took many vias or went far round, where others can make room for less than that costs.
// What comes first may lie between others and their pads, though there is a place for all on one layer.

import { sum } from "@gavrovesk/protocol/lists";
import { CUT } from "../route/areas.js";
import { isFirst } from "./open.js";
import { costOf } from "./outofplanes.js";
import { settle, type Terms } from "./rounds.js";
import { crossedBy, lengthWithin } from "./search.js";
import { areMade, isSpent, viasIn, type Work } from "./single.js";
import type { RoutedConnection } from "./types.js";

/** A way that counts so many vias more than straight on is worth a try. */
const MANY = 3;
/** How many states all tries may take. */
const STATES = 2_000_000;
/** How much dearer vias are in a try. */
const DEAR = 2;
const TERMS: Terms = { price: 2, growth: 1.2, contested: 2, states: 500_000 };

/** `made` are joined by ways that lead past them. */
export function straighten(work: Work, made: readonly number[]): void {
  const { spec, connections, firstMissing, routes } = work;
  const { quiet, cost } = spec;
  const enough = work.states + STATES;
  const isPlain = (i: number) => {
    const { net, a, b, width, meant, wider, direct, orDrop } = connections[i]!;
    const isHeard = quiet?.from.includes(net) || [a, b].some((end) => end && quiet?.ends.includes(end.name));
    const isOwn = width !== undefined || meant || wider || direct || orDrop || isFirst(spec, a.name, b?.name);
    return i >= firstMissing && b !== undefined && !isOwn && !isHeard;
  };
  const plain = routes.inOrder().flatMap(([i]) => (isPlain(i) ? i : []));
  if (spec.cutOff || plain.length < 2) return;
  /** Each is asked for at every try, and large planes take long. */
  const known = new WeakMap<RoutedConnection, number>();
  const priceAt = (i: number) => {
    const route = routes.at(i)!;
    const price = known.get(route) ?? priceOf(work, route);
    known.set(route, price);
    return price;
  };
  const isRound = (i: number) => viasIn(routes.at(i)!) > 0 && priceAt(i) > connections[i]!.length + MANY * cost.via;
  const round = plain.filter(isRound).map((i) => ({ i, more: priceAt(i) - connections[i]!.length }));
  for (const { i } of round.sort((one, other) => other.more - one.more)) {
    if (work.states >= enough || isSpent(work)) return;
    // Others' tries may have led it straight on.
    if (!isRound(i)) continue;
    const most = sum(plain.map(priceAt)) - cost.via / 2;
    routes.attempt(() => {
      routes.remove([i]);
      work.spec = { ...spec, cost: { ...cost, via: DEAR * cost.via } };
      const isDrawn = settle(work, [i], { ...TERMS, stays: (other) => !isPlain(other) }).size > 0;
      work.spec = spec;
      return isDrawn && sum(plain.map(priceAt)) < most && areMade(work, made);
    });
  }
}

/** What a way counts with the areas that it cuts. */
function priceOf({ spec }: Work, route: RoutedConnection): number {
  const areas = new Set(crossedBy(route.net, route.path, spec.areas));
  const cuts = [...areas].map((area) => ((area.cost ?? CUT) - 1) * lengthWithin(route.net, route.path, [area]));
  return costOf(spec, route) + sum(cuts);
}
