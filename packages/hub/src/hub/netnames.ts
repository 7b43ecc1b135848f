// Which nets have another name than before. A net is known by its pins, so that two may have exchanged their names. Of
// one that fell apart or joined another, nobody can tell what it is called now.

import { isUnconnected, isUnnamed } from "@gavrovesk/kicad/ops/nets";
import type { NewNames } from "@gavrovesk/protocol/events";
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
 * @param isNamed whether anything on record names a net
 * @param earlier the new names that nets had got before
 */
export function netsSince(
  before: readonly NetlistNet[],
  after: readonly NetlistNet[],
  parts: ReadonlyMap<string, string> = new Map(),
  lost: readonly LostNet[] = [],
  isNamed: (name: string) => boolean = () => true,
  earlier: NewNames["nets"] = [],
): NetsSince {
  const asNow = ({ name, nodes }: LostNet): LostNet => ({
    name,
    nodes: nodes.map(({ ref, pin }) => ({ ref: parts.get(ref) ?? ref, pin })),
  });
  const [joined, joinedNow] = joinedNets(before, after, isNamed, earlier);
  const then = joined.map(asNow);
  const [was, is] = [pinsByNet(then), pinsByNet(joinedNow)];
  const known = [...lost.filter(({ name }) => !was.has(name)).map(asNow), ...then];
  const knownPins = pinsByNet(known);
  const renamed = withFreeNames(stayedWhole(knownPins, was, is), knownPins, was, is);

  const [there, netNow] = [netByPin(pinsByNet(after)), netByPin(is)];
  /**
   * Whether most of its pins are still there, and on no other's net. Another part may get the
   * reference of one that is gone.
   */
  const isLeft = (pins: ReadonlySet<string>) => {
    const left = [...pins].filter(
      (pin) => there.has(pin) && isWithin(is.get(netNow.get(pin) ?? "") ?? new Set(), pins),
    );
    return left.length * 2 > pins.size;
  };
  return {
    renamed: [...renamed],
    lost: known.filter(({ name }) => !is.has(name) && !renamed.has(name) && isLeft(knownPins.get(name)!)),
  };
}

/**
 * The nets before and after. A lone pin with a label counts as none where a larger net takes that name and nothing on
 * record means the pin, nor where a net has its earlier name back, as after an Undo, and has left the pin its last one.
 */
function joinedNets(
  before: readonly NetlistNet[],
  after: readonly NetlistNet[],
  isNamed: (name: string) => boolean,
  earlier: NewNames["nets"],
): [before: LostNet[], after: LostNet[]] {
  const [here, there] = [pinsByNet(before), pinsByNet(after)];
  const isLone = ({ nodes }: LostNet) => nodes.length === 1;
  const isTaken = ({ name }: LostNet) => !isNamed(name) && (there.get(name)?.size ?? 0) > 1;
  const isLeftOver = ({ name }: LostNet) =>
    earlier.some(([was, is]) => is === name && there.has(was) && !here.has(was));
  return [
    before.filter((net) => isJoined(net) && !(isLone(net) && isTaken(net))),
    after.filter((net) => isJoined(net) && !(isLone(net) && isLeftOver(net))),
  ];
}

/** Nets with their pins. */
type Nets = ReadonlyMap<string, ReadonlySet<string>>;

/** The nets most of whose pins are together on one of another name, with none that was on another net. */
function stayedWhole(known: Nets, was: Nets, is: Nets): Map<string, string> {
  const [netThen, netNow] = [netByPin(was), netByPin(is)];
  const whole = new Map<string, string>();
  for (const [name, pins] of known) {
    const [to, ...others] = new Set([...pins].flatMap((pin) => netNow.get(pin) ?? []));
    if (to === undefined || to === name || others.length > 0) continue;
    const now = [...is.get(to)!];
    const stayed = now.filter((pin) => pins.has(pin)).length;
    if (stayed * 2 > pins.size && now.every((pin) => pins.has(pin) || !netThen.has(pin))) whole.set(name, to);
  }
  return whole;
}

/** Those of these nets that can have taken their new names: no other net kept them. */
function withFreeNames(whole: ReadonlyMap<string, string>, known: Nets, was: Nets, is: Nets): Map<string, string> {
  const renamed = new Map(whole);
  /**
   * Whether the name was nobody's, or that of some of these pins, or of a net which has another now. A lone pin that
   * takes such a name has another task: its label was put right before anything was joined to it.
   */
  const isFree = (to: string, pins: ReadonlySet<string>) =>
    !was.has(to) || isWithin(was.get(to)!, pins) || (pins.size > 1 && renamed.has(to));
  /** KiCad names these by one of their pins, so that others may get the name when parts are annotated anew. */
  const isSame = (name: string, to: string, pins: ReadonlySet<string>) =>
    isUnnamed(name) && isUnnamed(to) && is.get(to)!.size === pins.size && isWithin(pins, is.get(to)!);
  // Where a net keeps its name, the one that would have had it keeps its own, too, and so on.
  for (let size = -1; size !== renamed.size; ) {
    size = renamed.size;
    for (const [name, to] of renamed) {
      const pins = known.get(name)!;
      if (!isFree(to, pins) && !isSame(name, to, pins)) renamed.delete(name);
    }
  }
  return renamed;
}

const isWithin = (net: ReadonlySet<string>, pins: ReadonlySet<string>): boolean =>
  [...net].every((pin) => pins.has(pin));

const isJoined = ({ name }: LostNet): boolean => !isUnconnected(name);

const pinsByNet = (nets: readonly LostNet[]): Map<string, Set<string>> =>
  new Map(nets.map(({ name, nodes }) => [name, new Set(nodes.map(({ ref, pin }) => `${ref}.${pin}`))]));

const netByPin = (nets: Nets): Map<string, string> =>
  new Map([...nets].flatMap(([name, pins]) => [...pins].map((pin) => [pin, name] as const)));
