// Holds KiCad's netlist after a part swap to the one before it: every connection must have been kept, of the swapped
// part and of all others.

import { plainOrder } from "@gavrovesk/protocol/order";
import type { EditExpectation } from "../ops.js";
import { byNumber } from "./pinplan.js";

/** REF.PIN to the name of its net. */
export type PinNets = ReadonlyMap<string, string>;

/** What is connected otherwise than before, one line a fault; empty when all is well. */
export function checkCarry(expect: readonly EditExpectation[], before: PinNets, after: PinNets): string[] {
  const swapped = new Set<string>();
  const renamed = new Map<string, string[]>();
  /** New pins that only their own symbol joins. */
  const stacked = new Set<string>();
  for (const promise of expect) {
    if (promise.kind !== "carry") continue;
    const { ref, carry, stacks } = promise;
    swapped.add(ref);
    const taken = new Set(carry.map(({ to }) => to));
    for (const { from, to } of carry) {
      const old = `${ref}.${from}`;
      const along = stacks.find((pins) => pins.includes(to))?.filter((pin) => !taken.has(pin)) ?? [];
      renamed.set(old, [...(renamed.get(old) ?? []), ...[to, ...along].map((pin) => `${ref}.${pin}`)]);
    }
    for (const pins of stacks)
      if (!pins.some((pin) => taken.has(pin))) stacked.add(inOrder(pins.map((pin) => `${ref}.${pin}`)).join(" "));
  }
  const isSwapped = (pin: string) => swapped.has(pin.slice(0, Math.max(0, pin.lastIndexOf("."))));
  const carried = (pin: string) => (isSwapped(pin) ? (renamed.get(pin) ?? []) : [pin]);

  const matesBefore = matesOf(before, carried, isSwapped);
  const matesAfter = matesOf(after, (pin) => [pin], isSwapped);
  const failures: string[] = [];
  for (const pin of [...new Set([...matesBefore.keys(), ...matesAfter.keys()])].sort(byNumber)) {
    const [was, is] = [matesBefore.get(pin), matesAfter.get(pin)];
    if (was?.text === is?.text || (!was && stacked.has(is!.text))) continue;
    const tell = (net: Joined | undefined) => net?.pins.filter((mate) => mate !== pin).join(" ") || "nothing";
    failures.push(`${pin} is joined with ${tell(is)}, not ${tell(was)}`);
  }
  return [...failures, ...lonePins(before, after, carried)];
}

/** The pins of one net, sorted. */
interface Joined {
  pins: string[];
  text: string;
}

/** Numbers that read the same (1 and 01) still need one order before and after. */
const inOrder = (pins: Iterable<string>): string[] => [...pins].sort((a, b) => byNumber(a, b) || plainOrder(a, b));

/** What each pin is joined with; pins alone on their nets are left out. */
function matesOf(
  nets: PinNets,
  carried: (pin: string) => string[],
  isSwapped: (pin: string) => boolean,
): Map<string, Joined> {
  const byNet = new Map<string, Set<string>>();
  for (const [pin, net] of nets) {
    // the numbers of one open pin share such a net
    if (net.startsWith("unconnected-") && isSwapped(pin)) continue;
    const pins = byNet.get(net) ?? new Set();
    for (const key of carried(pin)) pins.add(key);
    byNet.set(net, pins);
  }
  const mates = new Map<string, Joined>();
  for (const pins of byNet.values()) {
    if (pins.size < 2) continue;
    const sorted = inOrder(pins);
    const joined = { pins: sorted, text: sorted.join(" ") };
    for (const pin of sorted) mates.set(pin, joined);
  }
  return mates;
}

/** A pin that is alone on a named net, such as one with only a power symbol, has no mates to tell a lost connection. */
function lonePins(before: PinNets, after: PinNets, carried: (pin: string) => string[]): string[] {
  const sizes = new Map<string, number>();
  for (const net of before.values()) sizes.set(net, (sizes.get(net) ?? 0) + 1);
  const failures: string[] = [];
  for (const [old, net] of before) {
    if (sizes.get(net) !== 1 || net.startsWith("unconnected-")) continue;
    for (const pin of carried(old)) {
      const now = after.get(pin);
      if (now === undefined || now.startsWith("unconnected-")) failures.push(`${pin} lost its connection to ${net}`);
      // KiCad names an unnamed net after one of its pins, so that name may change with the pin.
      else if (!net.startsWith("Net-(") && now !== net) failures.push(`${pin} is on ${now}, not ${net}`);
    }
  }
  return failures;
}
