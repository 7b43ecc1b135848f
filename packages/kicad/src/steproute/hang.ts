// Lets the pads that only tap a supply hang on its tracks. Their ways were looked for from pad to pad, before those
// tracks were there, and may run along them: the supply would seem to be drawn twice.

import { distance } from "@gavrovesk/protocol/point";
import { nearestOn, onCopper } from "./ends.js";
import { areMade, copperOn, isSpent, NEAR, piecesWith, place, SHORT_WAY, search, viasIn, type Work } from "./single.js";
import type { ConnectionEnd } from "./types.js";

/** How much shorter a way has to be for that, in mm. */
const WORTH = 3;
/** How many tracks are tried. */
const MOST_TRACKS = 4;

/**
 * Comes late: these ways end on tracks that must not move any more. `made` are joined by ways that lead past them.
 * Answers which hang on tracks now.
 */
export function hangTaps(work: Work, made: readonly number[]): number[] {
  const { spec, planes, connections, firstMissing, routes } = work;
  // What measures its supply at a pad stays there, and so does what the call asks for.
  const isLight = ({ name }: ConnectionEnd) =>
    spec.thin?.has(name) === true && !spec.taps?.get(name)?.length && !spec.first?.includes(name);
  const hanging: number[] = [];
  for (const [i, route] of routes.inOrder()) {
    const { net, a, b, width, meant } = connections[i]!;
    if (i < firstMissing || !b || meant || width === undefined || planes.has(net)) continue;
    if (isSpent(work)) return hanging;
    const [tap, other] = isLight(a) ? [a, b] : [b, a];
    if (!isLight(tap)) continue;
    const tracks = routes
      .inOrder()
      .flatMap(([j, { net: its, path }]) => (j !== i && its === net ? path : []))
      .flatMap((leg) => {
        if ("via" in leg) return [];
        const end = onCopper({ kind: "track", layers: new Set([leg.layer]) }, nearestOn(leg.points, tap.at));
        return { end, off: distance(end.at, tap.at) };
      })
      .filter(({ off }) => off < route.length - WORTH)
      .sort((one, another) => one.off - another.off);
    const hangs = tracks.slice(0, MOST_TRACKS).some(({ end, off }) =>
      routes.attempt(() => {
        routes.remove([i]);
        const [own, there, beyond] = piecesWith(work, { net, width }, copperOn(work, net, width), [tap, end, other]);
        if (there !== beyond || there === own) return false;
        const connection = { net, a: tap, b: end, length: off, width };
        const found = search(work, connection, NEAR, { budget: SHORT_WAY });
        if (!found.ok || found.vias > viasIn(route) || found.length > route.length - WORTH) return false;
        place(work, i, connection, found);
        return areMade(work, [...made, ...hanging]);
      }),
    );
    if (hangs) hanging.push(i);
  }
  return hanging;
}
