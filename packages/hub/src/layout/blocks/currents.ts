// How much current flows through each block, as far as the classes' rows tell it: they have what a net carries in all.

import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { unique } from "@gavrovesk/protocol/lists";
import { takesSupply } from "../classify/names.js";
import { CARRYING } from "../ipc.js";
import { powerFeeds } from "../powerchain.js";
import { isCap, isHighOhmic, isTvs } from "../roles/parts.js";
import { netsOf, partIs } from "../roles/topology.js";
import { regulatorOn, type Seed } from "./seeds.js";
import type { Wiring } from "./wiring.js";

/**
 * None for a block whose share is not known: what feeds a supply carries all of it, each of several loads some part.
 * @param chain the parts that the supply passes
 */
export function currentsOf(seeds: readonly Seed[], { t, rows, partsOn }: Wiring, chain: string[]): Map<Seed, number> {
  const blockOf = new Map(seeds.flatMap((seed) => seed.refs.map((ref) => [ref, seed] as const)));
  const blocksWith = (refs: readonly string[]) => unique(refs.flatMap((ref) => blockOf.get(ref) ?? []));
  const feeds = powerFeeds(t, chain);
  const feedersOf = (net: string) => [
    regulatorOn(t, net) ?? [],
    ...feeds.map((pair) => (pair.every((ref) => netsOf(t, ref).includes(net)) ? pair[0] : [])),
  ];
  // A divider, a clamp or a capacitor takes next to nothing of what the net carries.
  const takes = (ref: string) => !partIs(t, ref, isCap) && !partIs(t, ref, isTvs) && !isHighOhmic(t.parts.get(ref)!);
  const currents = new Map<Seed, number>();
  for (const { kind, nets, current } of rows) {
    if (!CARRYING.includes(kind) || typeof current !== "number") continue;
    for (const net of nets) {
      const takers = partsOn(net).filter(takes);
      // What a chip makes for itself, with no more than a capacitor on it, is a part of what the chip takes.
      if (takers.length < 2) continue;
      const joined = blocksWith(takers);
      // `regulatorOn` may also name the chip that makes another supply of this one, which is a load of it.
      const loads = t.on(net).flatMap(({ ref, node }) => (isIc(ref) && takesSupply(node) ? ref : []));
      const feeding = blocksWith(
        feedersOf(net)
          .flat()
          .filter((ref) => !loads.includes(ref)),
      );
      // One of two takes all that the other feeds, unless that has a chip of its own there.
      const isShared = joined.length > 2 || blocksWith(loads).some((block) => feeding.includes(block));
      for (const block of isShared ? feeding : joined) currents.set(block, Math.max(current, currents.get(block) ?? 0));
    }
  }
  return currents;
}
