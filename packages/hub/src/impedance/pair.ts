// How the signal goes along both nets of a pair: between pads that are used together.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { type NetPad, type NetRoute, netRoute } from "@gavrovesk/kicad/netpath";
import { prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { greatest } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import { copperByNet } from "../layout/checks/survey.js";

/**
 * The main ways of both nets. A USB-C socket has each line on two pads, of which a plug meets one row: the ways of two
 * rows are not to be compared. Where there is no such choice each is the net's own.
 */
export function pairRoutes(board: BoardFile, [p, n]: readonly [string, string]): [NetRoute, NetRoute] {
  const route = (net: string, ends?: [string, string]) =>
    netRoute(board, net, { items: copperByNet(board).get(net) ?? [], ...(ends && { ends }) });
  const own = route(p);
  const other = route(n);
  const [from, to] = own.ends?.map((end) => togetherAt(end, own, other)) ?? [];
  if (!from || !to) return [own, other];
  const ways: [NetRoute, NetRoute] = [route(p, [from[0], to[0]]), route(n, [from[1], to[1]])];
  return ways.every(({ path }) => path.length > 0) ? ways : [own, other];
}

/** The pads of the two nets that are used together at one of the first net's ends; that end itself if it can be. */
function togetherAt(end: NetPad, own: NetRoute, other: NetRoute): [string, string] | undefined {
  const [ps, ns] = [own, other].map(({ pads }) => pads.filter(({ ref }) => ref === end.ref)) as [NetPad[], NetPad[]];
  // Else their ends are two parts of a kind, as the resistors in series with both.
  const alike = other.pads.filter(({ ref }) => prefixOf(ref) === prefixOf(end.ref));
  const [firsts, seconds] = ns.length > 0 ? [[end, ...ps], ns] : [[end], alike];
  const both = firsts.flatMap((a) => seconds.map((b) => ({ a, b, apart: distance(a.at, b.at) })));
  const inRow = both.filter(({ a, b }) => ns.length > 0 && rowOf(a) !== null && rowOf(a) === rowOf(b));
  const nearest = greatest(inRow.length > 0 ? inRow : both, ({ apart }) => -apart);
  return nearest && [nearest.a.name, nearest.b.name];
}

/** "A" of A6. */
const rowOf = ({ number }: NetPad): string | null => /^([A-Z]+)\d+$/.exec(number)?.[1] ?? null;
