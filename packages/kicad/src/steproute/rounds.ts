// Draws at last what found no way at the pins of a fine-pitch chip, where ways shut each other in. At first these run
// across each other. Then whoever is in a conflict looks for another way, round after round: conflicts grow dearer, and
// the places of earlier ones stay dear, so that who can go elsewhere leaves them to those who can't. To take up one way
// for the next settles far fewer, as the one that comes last never yields.

import { greatest } from "@gavrovesk/protocol/lists";
import type { Corridor } from "./search.js";
import {
  draw,
  endsOf,
  FINE_PAD,
  fromFinest,
  isMade,
  isOver,
  isSpent,
  NEAR,
  narrowOf,
  newCopper,
  piecesAt,
  place,
  placed,
  searchAcross,
  searchDirect,
  type Work,
} from "./single.js";
import type { Crossing, FailedConnection } from "./types.js";

/** How ways settle that run across each other. */
export interface Terms {
  /** How much longer a way counts at first where it crosses another, and how that grows with each round. */
  price: number;
  growth: number;
  /** What each conflict adds at its place for all later rounds. */
  contested: number;
  /** How many states it may take. */
  states: number;
  /** Whether some may go in the end that leave others no way. */
  mayGo?: boolean;
  /** Those that move for nobody. */
  stays?: (i: number) => boolean;
}

const TERMS: Terms = { price: 5, growth: 1.5, contested: 8, states: 5_000_000, mayGo: true };
const MOST_PRICE = 100;
/** After so many rounds without fewer conflicts one connection has to go; sooner where these take many states. */
const STALE = { rounds: 20, least: 6, states: 500_000 };
/** After so many in vain there is no room for what is left. */
const MOST_IN_VAIN = 2;
/** Where their ways are looked for first: who looks everywhere takes three times as long, and seldom finds more. */
const CLOSE: readonly Corridor[] = [{ reach: 6, cap: 1_500_000, haste: 2, coarse: 1 }];

/** Answers what is still without a way. `made` are joined by ways that lead past them. */
export function drawInRounds(
  work: Work,
  made: readonly number[],
  failed: readonly FailedConnection[],
): FailedConnection[] {
  const places = failed.map((each) => placeAtFinePins(work, each));
  const open = places.flatMap((i) => i ?? []);
  if (open.length === 0 || isSpent(work)) return [...failed];
  const drawn = new Set(drawAmong(work, made, open));
  // Which of several found no room in the end may be chance.
  let inVain = open.length > 1 ? 0 : MOST_IN_VAIN;
  for (const i of open) {
    if (drawn.has(i) || inVain === MOST_IN_VAIN || isSpent(work)) continue;
    if (drawAmong(work, made, [i]).size > 0) drawn.add(i);
    else inVain++;
  }
  return failed.filter((_, at) => !drawn.has(places[at]!));
}

/** The place of such a connection among the step's; undefined for any other. */
function placeAtFinePins({ connections, firstMissing, routes }: Work, failed: FailedConnection): number | undefined {
  if (failed.isThin) return undefined;
  const i = connections.findIndex((connection, i) => {
    const { net, from, to } = endsOf(connection);
    return i >= firstMissing && !routes.at(i) && net === failed.net && from === failed.from && to === failed.to;
  });
  return i >= 0 && narrowOf(fromFinest(connections[i]!).a) < FINE_PAD ? i : undefined;
}

/** Draws those of some connections that all others leave a way in the end, and answers which. */
function drawAmong(work: Work, made: readonly number[], open: readonly number[]): ReadonlySet<number> {
  const { connections, routes } = work;
  const before = new Map(routes.inOrder());
  let drawn: ReadonlySet<number> = new Set();
  const isSettled = routes.attempt(() => {
    drawn = settle(work, open, TERMS);
    return drawn.size > 0 && made.every((j) => isMade(work, connections[j]!) || draw(work, j, NEAR).ok);
  });
  if (!isSettled) return new Set();
  work.ripped += [...before].filter(([i, way]) => routes.at(i) !== way).length;
  return drawn;
}

/** Draws some connections among all others, and answers which have their way: none where it comes to no end. */
export function settle(work: Work, open: readonly number[], terms: Terms): ReadonlySet<number> {
  const { routes, spec } = work;
  const { growth, stays = () => false } = terms;
  const contested: Crossing[] = [];
  const enough = work.states + terms.states;
  const drawAt = (i: number, price: number) => drawAcross(work, i, Math.round(price), contested);
  const left = new Set(open.filter((i) => drawAt(i, terms.price)));
  if (!terms.mayGo && left.size < open.length) return new Set();
  const moved = new Set(left);
  let { price } = terms;
  let best = { conflicts: Number.POSITIVE_INFINITY, rounds: 0, states: 0 };
  while (left.size > 0 && work.states < enough && !isOver(spec)) {
    const conflicts = conflictsOf(work, moved, { price: terms.contested, places: contested });
    if (conflicts.size === 0) return left;
    best.rounds++;
    if (conflicts.size < best.conflicts) best = { conflicts: conflicts.size, rounds: 0, states: work.states };
    const isLong = best.rounds >= STALE.least && work.states >= best.states + STALE.states;
    if (isLong || best.rounds >= STALE.rounds) {
      if (!terms.mayGo) break;
      const last = greatest([...left], (i) => conflicts.get(i) ?? 0)!;
      left.delete(last);
      conflicts.delete(last);
      routes.remove([last]);
      best = { conflicts: Number.POSITIVE_INFINITY, rounds: 0, states: 0 };
    }
    price = Math.min(MOST_PRICE, price * growth);
    for (const i of conflicts.keys()) {
      if (stays(i)) continue;
      const way = routes.at(i)!;
      routes.remove([i]);
      if (drawAt(i, price)) moved.add(i);
      else routes.put(i, way);
    }
  }
  return new Set();
}

/** Draws a connection across all others' routes, which stay. */
function drawAcross(work: Work, i: number, price: number, contested: readonly Crossing[]): boolean {
  const { connections, routes } = work;
  const connection = connections[i]!;
  const others = routes.inOrder().filter(([, { net }]) => net !== connection.net);
  const crossing = [...others.map(([, route]) => ({ copper: routes.copperOf(route), price })), ...contested];
  let way = searchDirect(work, connection) ?? searchAcross(work, connection, crossing, {}, CLOSE);
  if (!way.found.ok) way = searchAcross(work, connection, crossing, {});
  if (way.found.ok) place(work, i, way.connection, way.found);
  return way.found.ok;
}

/** How many others each route is too close to, of which one has moved. Where, is noted as contested. */
function conflictsOf(
  { spec, rules, routes }: Work,
  moved: ReadonlySet<number>,
  contested: { price: number; places: Crossing[] },
): Map<number, number> {
  const all = routes.inOrder();
  const found = new Map<number, number>();
  for (const [i, one] of all) {
    if (!moved.has(i)) continue;
    const copper = newCopper(one, one, spec);
    for (const [j, other] of all) {
      if (other.net === one.net || (moved.has(j) && j <= i)) continue;
      const met = piecesAt(copper, routes.copperOf(other), rules);
      if (met.length === 0) continue;
      contested.places.push({ copper: met.flatMap(placed), price: contested.price });
      for (const k of [i, j]) found.set(k, (found.get(k) ?? 0) + 1);
    }
  }
  return found;
}
