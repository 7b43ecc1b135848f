// Draws links of pairs as two single connections where that is better. Side by side the tracks keep their
// impedance; but nobody wants them so where they go a multiple of the straight way for it, one much farther than
// the other, or leave others none.

import { greatest, sum } from "@gavrovesk/protocol/lists";
import { round3 } from "@gavrovesk/protocol/rounding";
import { costOf } from "./fanned.js";
import type { PairConnection } from "./open.js";
import { longest, ROUND, type Tracks, uncoupled } from "./pair.js";
import type { FailedConnection, RoutedConnection } from "./types.js";

/** What a step draws on the nets of its pairs. */
export interface DrawnNets {
  routed: readonly RoutedConnection[];
  failed: readonly FailedConnection[];
}

/** As how long a connection without a way counts, in mm. */
const OPEN = 1000;
/** How many times its length a single way counts, for a pair with an impedance to keep and for others. */
const APART = 2;
const APART_ANYWAY = 1.25;

/**
 * The best of some tries where pairs that were drawn coupled go far round; null where they don't. `draw` draws all that
 * the pairs' nets lack, some of the links singly.
 */
export function inParts<Try extends DrawnNets>(
  pairs: readonly PairConnection[],
  coupled: DrawnNets,
  draw: (singly: readonly PairConnection[]) => Try,
): Try | null {
  const stuck = pairs.filter((pair) => !tracksOf(pair, coupled.routed));
  const far = pairs.filter((pair) => {
    const tracks = tracksOf(pair, coupled.routed);
    if (!tracks) return pair.mayPart;
    // A branch that never was side by side, as to a terminator, may as well run elsewhere.
    const isInWay = isUncoupled(tracks) && stuck.some(({ nets }) => nets[0] === pair.nets[0]);
    return isInWay || longest(tracks) > ROUND * pair.length || isSkewed(pair, tracks);
  });
  if (far.length === 0) return null;
  // Whether a pair without a way side by side may do without its impedance is for whoever asked for it to settle.
  const all = pairs.filter(
    (pair) => far.some(({ nets }) => nets[0] === pair.nets[0]) && (pair.mayPart || tracksOf(pair, coupled.routed)),
  );
  const tries = [[], far, ...(all.length > far.length ? [all] : [])].map(draw);
  return greatest(tries, (drawn) => -costIn(pairs, drawn))!;
}

/** Notes on links that run singly how long they would be side by side. */
export function noteParted(
  singly: readonly PairConnection[],
  coupled: DrawnNets,
  routed: readonly RoutedConnection[],
): void {
  for (const pair of singly) {
    const [tracks, before] = [tracksOf(pair, routed), tracksOf(pair, coupled.routed)];
    if (!tracks) continue;
    const [first, second] = tracks;
    // A short link is never coupled.
    const wasSingle = before !== null && isUncoupled(before);
    if (!wasSingle) first.parted = { other: pair.nets[1], length: second.length, coupled: before && longest(before) };
    else if (before[0].closes && longest(tracks) > ROUND * pair.length) first.closes = before[0].closes;
  }
}

/** Whether a link runs as two single tracks all the way, as a short one does. */
const isUncoupled = ([first]: Tracks): boolean => (first.single ?? 0) >= round3(first.length);

const isSkewed = (pair: PairConnection, tracks: Tracks): boolean => beyondSkew(pair, tracks) > 0;

/** How much of its skew a pair has too much: 1 is as much again. */
const beyondSkew = ({ skew = Number.POSITIVE_INFINITY }: PairConnection, [p, n]: Tracks): number =>
  Math.max(0, Math.abs(p.length - n.length) / skew - 1);

/** Both tracks of a pair's link, also where these are single connections. */
function tracksOf({ nets, a, b }: PairConnection, routed: readonly RoutedConnection[]): Tracks | null {
  const [p, n] = nets.map((net, i) =>
    routed.find(({ net: own, from, to }) => own === net && [from, to].includes(a[i]!) && [from, to].includes(b[i]!)),
  );
  return p && n ? [p, n] : null;
}

function costIn(pairs: readonly PairConnection[], { routed, failed }: DrawnNets): number {
  const links = pairs.flatMap((pair) => {
    const tracks = tracksOf(pair, routed);
    return tracks ? { pair, tracks } : [];
  });
  const costs = links.map(({ pair, tracks }) => {
    const [p, n] = tracks;
    const times = pair.mayPart ? APART_ANYWAY : APART;
    const apart = costOf(uncoupled(tracks, [p.length, n.length]), times);
    if (!p.pair && !p.apart) return apart;
    const coupled = costOf(tracks, times);
    // With twice its skew it has nothing of running side by side.
    return coupled + (apart - coupled) * Math.min(1, beyondSkew(pair, tracks));
  });
  // What joins the pads of one part has to go round the pairs.
  const others = routed.filter((route) => !links.some(({ tracks }) => tracks.includes(route)));
  return OPEN * failed.length + sum([...costs, ...others.map(({ length }) => length)]);
}
