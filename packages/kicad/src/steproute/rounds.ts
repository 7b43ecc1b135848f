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

/** How much longer a way counts at first where it crosses another, how that grows with each round, and at most. */
const PRICE = 5;
const GROWTH = 1.5;
const MOST_PRICE = 100;
/** What each conflict adds at its place for all later rounds. */
const CONTESTED = 8;
/** After so many rounds without fewer conflicts one connection has to go; sooner where these take many states. */
const STALE = { rounds: 20, least: 6, states: 500_000 };
/** How many states it may take to settle some connections. */
const STATES = 5_000_000;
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
  const drawn = new Set(settle(work, made, open));
  // Which of several found no room in the end may be chance.
  let inVain = open.length > 1 ? 0 : MOST_IN_VAIN;
  for (const i of open) {
    if (drawn.has(i) || inVain === MOST_IN_VAIN || isSpent(work)) continue;
    if (settle(work, made, [i]).size > 0) drawn.add(i);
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
function settle(work: Work, made: readonly number[], open: readonly number[]): ReadonlySet<number> {
  const { connections, routes } = work;
  const before = new Map(routes.inOrder());
  const contested: Crossing[] = [];
  const enough = work.states + STATES;
  const left = new Set<number>();
  const isSettled = routes.attempt(() => {
    for (const i of open) if (drawAcross(work, i, PRICE, contested)) left.add(i);
    const moved = new Set(left);
    let price = PRICE;
    let best = { conflicts: Number.POSITIVE_INFINITY, rounds: 0, states: 0 };
    while (left.size > 0 && work.states < enough && !isOver(work.spec)) {
      const conflicts = conflictsOf(work, moved, contested);
      if (conflicts.size === 0) return made.every((j) => isMade(work, connections[j]!) || draw(work, j, NEAR).ok);
      best.rounds++;
      if (conflicts.size < best.conflicts) best = { conflicts: conflicts.size, rounds: 0, states: work.states };
      const isLong = best.rounds >= STALE.least && work.states >= best.states + STALE.states;
      if (isLong || best.rounds >= STALE.rounds) {
        const last = greatest([...left], (i) => conflicts.get(i) ?? 0)!;
        left.delete(last);
        conflicts.delete(last);
        routes.remove([last]);
        best = { conflicts: Number.POSITIVE_INFINITY, rounds: 0, states: 0 };
      }
      price = Math.min(MOST_PRICE, price * GROWTH);
      for (const i of conflicts.keys()) {
        const way = routes.at(i)!;
        routes.remove([i]);
        if (drawAcross(work, i, Math.round(price), contested)) moved.add(i);
        else routes.put(i, way);
      }
    }
    return false;
  });
  if (!isSettled) return new Set();
  work.ripped += [...before].filter(([i, way]) => routes.at(i) !== way).length;
  return left;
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
  contested: Crossing[],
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
      contested.push({ copper: met.flatMap(placed), price: CONTESTED });
      for (const k of [i, j]) found.set(k, (found.get(k) ?? 0) + 1);
    }
  }
  return found;
}
