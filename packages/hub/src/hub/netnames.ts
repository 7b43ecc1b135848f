// Which nets have another name than before. A name can also go to other pins, and a net can fall apart or join another:
// then nobody can tell which one was meant, and none is told as renamed.

import { isUnconnected, isUnnamed } from "@gavrovesk/kicad/ops/nets";
import type { NetlistNet } from "@gavrovesk/protocol/kicad/reports";

type Names = [was: string, is: string][];

/** @param parts the parts that were annotated anew between the two, by what they were called before */
export function renamedNets(
  before: readonly NetlistNet[],
  after: readonly NetlistNet[],
  parts: ReadonlyMap<string, string> = new Map(),
): Names {
  const joined = (nets: readonly NetlistNet[]) => nets.filter(({ name }) => !isUnconnected(name));
  const pinsThen = ({ nodes }: NetlistNet) => nodes.map(({ ref, pin }) => `${parts.get(ref) ?? ref}.${pin}`);
  const pinsNow = ({ nodes }: NetlistNet) => nodes.map(({ ref, pin }) => `${ref}.${pin}`);
  const was = new Map(joined(before).map((net) => [net.name, new Set(pinsThen(net))]));
  const is = new Map(joined(after).map((net) => [net.name, new Set(pinsNow(net))]));
  const [netThen, netNow] = [was, is].map(
    (nets) => new Map([...nets].flatMap(([name, pins]) => [...pins].map((pin) => [pin, name] as const))),
  ) as [Map<string, string>, Map<string, string>];

  return [...was].flatMap(([name, pins]): Names => {
    const there = new Set([...pins].flatMap((pin) => netNow.get(pin) ?? []));
    const [to, ...others] = there;
    if (to === undefined || to === name || others.length > 0) return [];
    const now = [...is.get(to)!];
    // KiCad names these by one of their pins, so that two may have changed names when parts were annotated anew.
    if (isUnnamed(name) && isUnnamed(to) && now.length === pins.size && now.every((pin) => pins.has(pin)))
      return [[name, to]];
    const isFree = !is.has(name) && !was.has(to);
    const stayed = now.filter((pin) => pins.has(pin)).length;
    const isWhole = stayed * 2 > pins.size && now.every((pin) => pins.has(pin) || !netThen.has(pin));
    return isFree && isWhole ? [[name, to]] : [];
  });
}
