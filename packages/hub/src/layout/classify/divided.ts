// What stands between the resistors by which a high voltage is measured or bled: of 400 V over two equal ones and a small
// one at ground, the first net has 200 V.

import { sum } from "@gavrovesk/protocol/lists";
import { ohmsOf } from "@gavrovesk/protocol/partvalue";
import { isRes } from "../roles/parts.js";
import { type NetTopology, netsOf, partIs } from "../roles/topology.js";

/** The nets on the way from one over resistors to ground, each with its share of the voltage. */
export function dividedFrom(t: NetTopology, from: string): [net: string, share: number][] {
  const behind = (net: string, but: ReadonlySet<string>) =>
    t.on(net).flatMap(({ ref }) => {
      const [other, ...more] = netsOf(t, ref).filter((each) => each !== net);
      const isNext = partIs(t, ref, isRes) && other !== undefined && more.length === 0 && !but.has(other);
      return isNext ? { net: other, ohms: ohmsOf(t.parts.get(ref)!.value) ?? Number.NaN } : [];
    });
  return behind(from, new Set()).flatMap((first) => {
    const way = [first];
    const passed = new Set([from, first.net]);
    for (let { net } = first; !t.isGround(net); net = way.at(-1)!.net) {
      const next = behind(net, passed);
      const onwards = next.find((each) => t.isGround(each.net)) ?? (next.length === 1 ? next[0] : undefined);
      if (!onwards) return [];
      way.push(onwards);
      passed.add(onwards.net);
    }
    const total = sum(way.map(({ ohms }) => ohms));
    let left = total;
    return way.slice(0, -1).map(({ net, ohms }): [string, number] => [net, (left -= ohms) / total]);
  });
}
