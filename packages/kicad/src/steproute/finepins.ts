// Draws at last what found no way at the pins of a fine-pitch chip. These shut each other in, and it takes long until
// each has found its place: more than a step may spend while others still wait for theirs.

import {
  draw,
  type Effort,
  endsOf,
  FINE_PAD,
  fromFinest,
  isMade,
  isSpent,
  NEAR,
  narrowOf,
  takeUp,
  type Work,
} from "./single.js";
import type { FailedConnection } from "./types.js";

const EFFORT: Effort = { contested: 5, taken: 16, states: 3_000_000 };
/** After so many in vain there is no room for what is left. */
const MOST_IN_VAIN = 3;

/** Answers what is still without a way. `made` are joined by ways that lead past them. */
export function drawAtFinePins(
  work: Work,
  made: readonly number[],
  failed: readonly FailedConnection[],
): FailedConnection[] {
  const { connections, firstMissing, routes } = work;
  let inVain = 0;
  return failed.filter((each) => {
    if (each.isThin || inVain === MOST_IN_VAIN || isSpent(work)) return true;
    const i = connections.findIndex((connection, i) => {
      const { net, from, to } = endsOf(connection);
      return i >= firstMissing && !routes.at(i) && net === each.net && from === each.from && to === each.to;
    });
    if (i < 0 || narrowOf(fromFinest(connections[i]!).a) >= FINE_PAD) return true;
    const isDrawn = routes.attempt(
      () =>
        takeUp(work, i, undefined, EFFORT) &&
        made.every((j) => isMade(work, connections[j]!) || draw(work, j, NEAR).ok),
    );
    if (!isDrawn) inVain++;
    return !isDrawn;
  });
}
