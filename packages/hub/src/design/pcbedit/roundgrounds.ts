// Looks for the call that joins the ground of a capacitor to its chip's again, where a step's tracks part the two: only
// what was tried is advised.

import { isOver, type RoutedConnection, type RouteStepSpec } from "@gavrovesk/kicad/steproute";
import { sum } from "@gavrovesk/protocol/lists";
import { isJoinedOn, keptOff, type PartedGround, partingNets } from "../../layout/partedgrounds.js";
import type { RouteAfter } from "./closed.js";

/** Each is a try of its own. */
const MOST = 3;
/** So many vias more the tracks may take for it. */
const MORE_VIAS = 2;

/**
 * One for which a keepout has its ground whole, and still leaves the tracks a way that is about as good as theirs among
 * the `routed`. Fewer find one more easily. `harmed` tells whose ground the new ways cut in turn: they may do no other
 * harm than those that stand, or the advice would only be followed by the next.
 */
export async function freeRound(
  parted: readonly PartedGround[],
  routed: readonly Pick<RoutedConnection, "net" | "vias">[],
  route: RouteAfter,
  signal: AbortSignal,
  spec: Pick<RouteStepSpec, "fields" | "until">,
  harmed: (made: Awaited<ReturnType<RouteAfter>>) => readonly string[],
  standing: readonly string[],
): Promise<PartedGround | null> {
  const found = parted.map((ground) => ({ ground, nets: partingNets(ground) })).filter(({ nets }) => nets.length > 0);
  found.sort((one, other) => one.nets.length - other.nets.length);
  for (const { ground, nets } of found.slice(0, MOST)) {
    if (isOver(spec)) return null;
    const ops = nets.map((net) => ({ op: "remove_copper" as const, net }));
    const limit = { fields: [...(spec.fields ?? []), keptOff(ground)], lostAt: 1, until: spec.until };
    try {
      const made = await route(ops, nets, limit);
      const isAsGood = viasOn(made.routed, nets) <= viasOn(routed, nets) + MORE_VIAS;
      if (made.isGivenUp || made.failed.length > 0 || !isAsGood || !isJoinedOn(made.board, ground)) continue;
      if (harmed(made).every((name) => name !== ground.name && standing.includes(name))) return ground;
    } catch (error) {
      // What was drawn stands without the advice.
      if (signal.aborted) throw error;
      console.error(`Looking for ways round the ground at ${ground.name} failed:`, error);
    }
  }
  return null;
}

const viasOn = (routed: readonly Pick<RoutedConnection, "net" | "vias">[], nets: readonly string[]): number =>
  sum(routed.map(({ net, vias }) => (nets.includes(net) ? vias : 0)));
