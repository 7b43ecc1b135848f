// Which nets have another name than before. A net is known by its pins, so that two may have exchanged their names. Of one
// that fell apart or joined another, nobody can tell what it is called now.

import { isUnconnected, isUnnamed } from "@gavrovesk/kicad/ops/nets";
import type { NetlistNet, NetlistNode } from "@gavrovesk/protocol/kicad/reports";

/** A net that is gone, with the pins that it had. A later edit may join them again, under another name. */
export interface LostNet {
  name: string;
  nodes: readonly Pick<NetlistNode, "ref" | "pin">[];
}

export interface NetsSince {
  renamed: [was: string, is: string][];
  lost: LostNet[];
}

/**
 * @param parts the parts that were annotated anew between the two, by what they were called before
 * @param lost the nets that were gone before
 */
export function netsSince(
  before: readonly NetlistNet[],
  after: readonly NetlistNet[],
  parts: ReadonlyMap<string, string> = new Map(),
  lost: readonly LostNet[] = [],
): NetsSince {
  const asNow = ({ name, nodes }: LostNet): LostNet => ({
    name,
    nodes: nodes.map(({ ref, pin }) => ({ ref: parts.get(ref) ?? ref, pin })),
  });
  const then = before.filter(isJoined).map(asNow);
  const [was, is] = [pinsByNet(then), pinsByNet(after.filter(isJoined))];
  const [netThen, netNow] = [netByPin(was), netByPin(is)];
  const known = [...lost.filter(({ name }) => !was.has(name)).map(asNow), ...then];
  const knownPins = pinsByNet(known);

  const whole = new Map<string, string>();
  for (const [name, pins] of knownPins) {
    const [to, ...others] = new Set([...pins].flatMap((pin) => netNow.get(pin) ?? []));
    if (to === undefined || to === name || others.length > 0) continue;
    const now = [...is.get(to)!];
    const stayed = now.filter((pin) => pins.has(pin)).length;
    if (stayed * 2 > pins.size && now.every((pin) => pins.has(pin) || !netThen.has(pin))) whole.set(name, to);
  }
  const isWithin = (net: ReadonlySet<string>, pins: ReadonlySet<string>) => [...net].every((pin) => pins.has(pin));
  /**
   * Whether the name was nobody's, or that of some of these pins, or of a net which has another now. A lone pin that takes such
   * a name has another task: its label was put right before anything was joined to it.
   */
  const isFree = (to: string, pins: ReadonlySet<string>) =>
    !was.has(to) || isWithin(was.get(to)!, pins) || (pins.size > 1 && whole.has(to));
  /** KiCad names these by one of their pins, so that others may get the name when parts are annotated anew. */
  const isSame = (name: string, to: string, pins: ReadonlySet<string>) =>
    isUnnamed(name) && isUnnamed(to) && is.get(to)!.size === pins.size && isWithin(pins, is.get(to)!);
  // Where a net keeps its name, the one that would have had it keeps its own, too, and so on.
  for (let size = -1; size !== whole.size; ) {
    size = whole.size;
    for (const [name, to] of whole) {
      const pins = knownPins.get(name)!;
      if (!isFree(to, pins) && !isSame(name, to, pins)) whole.delete(name);
    }
  }

  const there = netByPin(pinsByNet(after));
  /** Whether most of its pins are still there, and on no other's net. Another part may get the reference of one that is gone. */
  const isLeft = (pins: ReadonlySet<string>) => {
    const left = [...pins].filter(
      (pin) => there.has(pin) && isWithin(is.get(netNow.get(pin) ?? "") ?? new Set(), pins),
    );
    return left.length * 2 > pins.size;
  };
  return {
    renamed: [...whole],
    lost: known.filter(({ name }) => !is.has(name) && !whole.has(name) && isLeft(knownPins.get(name)!)),
  };
}

const isJoined = ({ name }: LostNet): boolean => !isUnconnected(name);

const pinsByNet = (nets: readonly LostNet[]): Map<string, Set<string>> =>
  new Map(nets.map(({ name, nodes }) => [name, new Set(nodes.map(({ ref, pin }) => `${ref}.${pin}`))]));

const netByPin = (nets: ReadonlyMap<string, ReadonlySet<string>>): Map<string, string> =>
  new Map([...nets].flatMap(([name, pins]) => [...pins].map((pin) => [pin, name] as const)));
