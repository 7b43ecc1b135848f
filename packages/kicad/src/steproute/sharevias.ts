// Lets the ways of a net leave a pad by one via. Each was looked for from pad to pad, and found a place of its own to
// change its layer, right beside the other's.

import { distance, type Point } from "@gavrovesk/protocol/point";
import { onCopper, padEnd } from "./ends.js";
import { isFirst, isPaired } from "./open.js";
import { sizeOf } from "./search.js";
import {
  areMade,
  copperOn,
  costOfWays,
  isSpent,
  LEVEL_BUDGET,
  NEAR,
  piecesWith,
  place,
  search,
  viasIn,
  type Work,
} from "./single.js";
import type { RoutedConnection } from "./types.js";

/** How far apart two vias stand at most of which one may do, in mm. */
const BESIDE = 2;

/** `made` are joined by ways that lead past them. These ways begin on others, which must not move any more. */
export function shareVias(work: Work, made: readonly number[]): void {
  const { board, spec, planes, connections, firstMissing, routes } = work;
  const sharing: number[] = [];
  for (const [i, route] of routes.inOrder()) {
    const { net, width, onto, path } = route;
    const { vias = 1, padsOnly } = sizeOf(spec, net);
    // Where the current of a net asks for several, they stand side by side on purpose.
    if (i < firstMissing || !connections[i]!.b || onto || planes.has(net) || vias > 1 || padsOnly) continue;
    if (viasIn(route) === 0 || isPaired(spec, net) || isFirst(spec, route.from, route.to)) continue;
    // What measures a supply at a pad stays there.
    if ([route.from, route.to].some((pad) => spec.taps?.get(pad)?.length)) continue;
    if (isSpent(work)) return;
    const others = routes.inOrder().flatMap(([j, other]) => (j !== i && other.net === net ? viasOf(other) : []));
    const tips = [path[0]!, path.at(-1)!].map((leg, end) => ("via" in leg ? leg.via : leg.points.at(-end)!));
    const [from, to] = [route.from, route.to].map((name, end) => padEnd(board, name, tips[end]!));
    const own = viasOf(route);
    const most = costOfWays(work, [i]);
    const ways = [
      { near: from!, far: to!, via: own[0]! },
      { near: to!, far: from!, via: own.at(-1)! },
    ];
    const shares = ways.some(({ near, far, via }) =>
      others
        .filter((at) => distance(at, via) <= BESIDE)
        .some((at) =>
          routes.attempt(() => {
            routes.remove([i]);
            const shared = onCopper({ kind: "via", layers: new Set(spec.layers) }, at);
            const drawn = copperOn(work, net, width);
            const [here, there, beyond] = piecesWith(work, { net, ...(width && { width }) }, drawn, [
              near,
              shared,
              far,
            ]);
            if (here !== there || there === beyond) return false;
            const link = { net, a: shared, b: far, length: distance(at, far.at), ...(width && { width }) };
            const found = search(work, link, NEAR, { budget: LEVEL_BUDGET });
            if (!found.ok || found.vias >= viasIn(route)) return false;
            place(work, i, link, found);
            return costOfWays(work, [i]) < most && areMade(work, [...made, ...sharing]);
          }),
        ),
    );
    if (shares) sharing.push(i);
  }
}

const viasOf = ({ path }: Pick<RoutedConnection, "path">): Point[] =>
  path.flatMap((leg) => ("via" in leg ? [leg.via] : []));
