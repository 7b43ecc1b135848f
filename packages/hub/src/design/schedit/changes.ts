// Compares two netlists of KiCad: in words for people and agents, and with what an edit promised.

import type { EditExpectation, Link, SheetEditResult } from "@gavrovesk/kicad/ops";
import { ownNet } from "@gavrovesk/kicad/ops/nets";
import type { Netlist, NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { plainOrder } from "@gavrovesk/protocol/order";
import { lastPart } from "@gavrovesk/protocol/text";

/** REF.PIN to the name of its net. */
export const pinNets = ({ nets }: Netlist): Map<string, string> =>
  new Map(nets.flatMap(({ name, nodes }) => nodes.map(({ ref, pin }) => [`${ref}.${pin}`, name] as const)));

/** What KiCad calls the net of a pin that is joined with nothing. */
const isUnconnected = (net: string) => net.startsWith("unconnected-");
const isUnnamed = (net: string) => net.startsWith("Net-(");

/** A sentence for each promise that the netlist breaks. */
export function checkExpectations(expect: readonly EditExpectation[], after: Netlist): string[] {
  const refs = new Set(after.parts.map(({ ref }) => ref));
  const nets = pinNets(after);
  const nodesOf = new Map(after.nets.map(({ name, nodes }) => [name, nodes]));
  return expect.flatMap((promise) => {
    const { ref } = promise;
    if (promise.kind === "part") return refs.has(ref) ? [] : [`${ref} is not in the KiCad netlist`];
    if (promise.kind === "no-part") return refs.has(ref) ? [`${ref} is still in the KiCad netlist`] : [];
    if (promise.kind === "carry") return [];
    const pin = `${ref}.${promise.pin}`;
    const net = nets.get(pin);
    const nodes = (net !== undefined && nodesOf.get(net)) || [];
    if (promise.kind === "pin-unconnected") {
      const own = promise.stack ?? [promise.pin];
      return nodes.every((node) => node.ref === ref && own.includes(node.pin))
        ? []
        : [`${pin} is still connected (${net})`];
    }
    if (net === undefined || (!promise.anyName && net.slice(net.lastIndexOf("/") + 1) !== promise.net))
      return [`${pin} is on ${net ?? "no net"}, not ${promise.net}`];
    if (promise.notAlone && nodes.length < 2)
      return [`${pin} is alone on ${net}: the label ${promise.net} of this sheet leads to no other pin`];
    // two nets of different sheets can end in the same name
    const { beside, apart = [] } = promise;
    if (beside !== undefined && nets.get(beside) !== net)
      return [`${pin} is on ${net}, but ${beside} is on ${nets.get(beside) ?? "no net"}`];
    const joined = apart.filter((other) => nets.get(other) === net);
    return joined.length > 1 ? [`${joined.join(" and ")} were on different nets, and are joined on ${net}`] : [];
  });
}

/** What an edit did to pins that it does not name. */
export interface Verdict {
  /** A sentence for each net that was joined or parted and that nobody asked for. */
  unasked: string[];
  /** The same for what was asked for, by drawing or deleting. */
  asked: string[];
}

/**
 * Holds all pins that the operations left alone to how they were joined before. What the call drew joins on purpose the nets
 * at the points for which it was drawn, unless a pin landed there in the same call: that is more likely a slip.
 */
export function judgeNets(
  before: Netlist,
  after: Netlist,
  { nets, landed, links }: Pick<SheetEditResult, "nets" | "landed" | "links">,
): Verdict {
  const [was, is] = [onePin(before), onePin(after)];
  /** For each net of now, one pin of every net that went into it; and for each earlier net, one for every net it became. */
  const [joined, parted] = [new Map<string, Map<string, string>>(), new Map<string, Map<string, string>>()];
  const note = (groups: typeof joined, of: string, other: string, pin: string) => {
    const group = groups.get(of) ?? new Map<string, string>();
    if (!group.has(other)) groups.set(of, group.set(other, pin));
  };
  for (const [pin, now] of is) {
    const net = was.get(pin);
    if (net === undefined || !nets.stays(pin)) continue;
    note(joined, now, net, pin);
    if (!isUnconnected(net)) note(parted, net, now, pin);
  }
  // what is drawn to a new pin leads to nothing else by accident either
  for (const [pin, now] of is)
    if (!nets.stays(pin) && typeof nets.netOf(pin) !== "string" && !isUnconnected(now))
      if (links().some((link) => link.has(ownNet(pin)))) note(joined, now, ownNet(pin), pin);
  for (const { pin, newName, beside = "" } of landed) {
    const now = is.get(beside);
    if (newName !== undefined && now !== undefined) note(joined, now, newName, pin);
  }
  // the pins that were connected stand for the net that was asked for, where that is new or has lost its own
  const held = new Set([...was].flatMap(([pin, net]) => (nets.stays(pin) ? lastPart(net) : [])));
  const fresh = new Map<string, string>();
  for (const [pin, now] of is) {
    const asked = nets.stays(pin) && !nets.hasJoined(was.get(pin) ?? "") ? undefined : nets.netOf(pin);
    if (typeof asked !== "string" || held.has(lastPart(asked))) continue;
    // one call can give its name in full, and without its sheet
    const net = fresh.get(lastPart(asked)) ?? asked;
    fresh.set(lastPart(asked), net);
    note(joined, now, net, pin);
  }

  const flagged = flaggedPins(before);
  const isFlagged = (net: string) => [...flagged.values()].includes(net);
  const verdict: Verdict = { unasked: [], asked: [] };
  const old = pinNets(before);
  for (const [pin, [one, other]] of splitPins(after))
    if (was.has(pin) || !old.has(pin))
      verdict.unasked.push(
        `this puts ${pin} on ${one} and on ${other}: the pin is drawn in several units of its part, and joins both`,
      );
  /** Nets that are joined by accident: what comes apart of them comes of that. */
  const met = new Set<string>();
  const isNamed = (net: string) =>
    nets.hasJoined(net) || (isUnnamed(net) && landed.some((one) => one.net === net && one.names));
  const isLinked = (net: string) => links().some((link) => link.has(net));
  // a part may lie on a net with all that is wired to it and has none
  const isLaid = (net: string) =>
    isUnconnected(net) &&
    landed.some(
      (one) => one.net === net || (!isUnconnected(one.net ?? "") && chainOf(net, links()).reached.has(ownNet(one.pin))),
    );
  for (const [net, group] of joined) {
    if (group.size < 2) continue;
    // to connect one pin of an unnamed net connects them all, and a power symbol names it
    const counted = [...group].filter(([old]) => !isNamed(old) && !isFlagged(old) && !isLaid(old));
    if (counted.length < 2) continue;
    const tell = (some: typeof counted) =>
      some.map(([old, pin]) => (isUnconnected(old) ? pin : `${old} (${pin})`)).join(" and ");
    const names = counted.map(([old]) => old);
    const cut = [...is].filter(([pin, now]) => now === net && nets.stays(pin) && nets.isCut(was.get(pin) ?? ""));
    const pieces = cut.map(([pin]) => new Set([ownNet(pin), was.get(pin)!]));
    if (areLinked(names, [...links(), ...pieces])) {
      // a piece that was cut off and led on to another net is told as parted
      const isPiece = (old: string) => nets.isCut(old) && old !== net && parted.get(old)?.has(old);
      const told = counted.filter(([old]) => !isUnconnected(old) && !isPiece(old));
      if (told.length > 1) verdict.asked.push(`joined ${tell(told)}`);
      continue;
    }
    for (const old of group.keys()) met.add(old);
    const landing = landed.find((one) => one.net !== undefined && group.has(one.net));
    const [why, remedy] = landing
      ? [`, as ${landing.pin} lies on ${landing.on}`, "; if not, place it elsewhere"]
      : ["", ""];
    verdict.unasked.push(
      `this joins ${tell(counted)}${why}; to join them on purpose, draw one wire for each pair, from one to the other, in a call of its own${remedy}`,
    );
  }
  for (const { pin, old, others } of joinedFlags(before, after)) {
    if (!nets.stays(pin) || nets.isCut(old)) continue;
    const landing = landed.find((one) => one.net === old);
    const told = `${pin}, which is marked as not connected, with ${others.join(" ")}`;
    if (!landing && isLinked(old)) verdict.asked.push(`joined ${told}; delete its no-connect flag`);
    else
      verdict.unasked.push(
        `this joins ${told}${landing ? `, as ${landing.pin} lies on ${landing.on}` : ""}; to join it on purpose, connect it by its name`,
      );
  }
  for (const [net, group] of parted) {
    if (group.size < 2 || met.has(net)) continue;
    const told = [...group].map(([now, pin]) => (isUnconnected(now) ? pin : `${pin} (${now})`)).join(" and ");
    if (nets.isCut(net)) verdict.asked.push(`parted ${net}: ${told}`);
    else {
      // a pin on a bus takes the bus apart
      const landing = landed.find((one) => one.net === undefined);
      const remedy = landing
        ? `, as ${landing.pin} lies on ${landing.on}; place it elsewhere`
        : "; delete what is between them to do so";
      verdict.unasked.push(`this parts ${told}, which were joined on ${net}${remedy}`);
    }
  }
  for (const { pin, from, to, net, isLost } of classChanges(before, after, (id) => nets.stays(id))) {
    const isMeant = !isLost || nets.isCut(was.get(pin)!) || (joined.get(net)?.size ?? 0) > 1;
    verdict[isMeant ? "asked" : "unasked"].push(
      isMeant
        ? `${net} is in the net class ${to} now, not ${from}`
        : `this takes ${net} (${pin}) out of the net class ${from}, as the flag for that stands on what goes`,
    );
  }
  return verdict;
}

interface ClassChange {
  /** A pin that stayed on the net. */
  pin: string;
  net: string;
  from: string;
  to: string;
  /** Whether that can only be for a flag on the sheet: a class can also come from the net's name. */
  isLost: boolean;
}

/** The nets that are in another net class now. */
export function classChanges(before: Netlist, after: Netlist, stays: (pin: string) => boolean): ClassChange[] {
  const [was, is] = [onePin(before), onePin(after)];
  const classes = ({ nets }: Netlist) => new Map(nets.map(({ name, netClass }) => [name, netClass ?? DEFAULT]));
  const [old, now] = [classes(before), classes(after)];
  const found = new Map<string, ClassChange>();
  for (const [pin, net] of is) {
    const formerly = was.get(pin);
    if (formerly === undefined || isUnconnected(formerly) || !stays(pin)) continue;
    // a pin that went on to another net takes that one's class
    if (formerly !== net && old.has(net) && !isUnnamed(net)) continue;
    const [from, to] = [old.get(formerly)!, now.get(net)!];
    if (from === to || found.has(net)) continue;
    const isSame = formerly === net || (isUnnamed(net) && !isUnnamed(formerly));
    found.set(net, { pin, net, from, to, isLost: isSame && from !== DEFAULT && !to.includes(from) });
  }
  return [...found.values()];
}

/** The class of the nets that have none of their own. */
const DEFAULT = "Default";

/** The pins that have a no-connect flag, with the net that each is alone on. */
const flaggedPins = ({ nets }: Netlist): Map<string, string> =>
  new Map(
    nets
      .filter(({ name, nodes }) => isUnconnected(name) && nodes.some(({ type }) => type?.endsWith("+no_connect")))
      .flatMap((net) => net.nodes.map(({ ref, pin }) => [`${ref}.${pin}`, net.name] as const)),
  );

/** The pins that have a no-connect flag and are joined with `others` now. */
function joinedFlags(before: Netlist, after: Netlist): { pin: string; old: string; others: string[] }[] {
  const flagged = flaggedPins(before);
  return after.nets.flatMap(({ nodes }) => {
    const pins = nodes.map(({ ref, pin }) => `${ref}.${pin}`);
    const marked = new Map(pins.flatMap((pin) => (flagged.has(pin) ? [[flagged.get(pin)!, pin] as const] : [])));
    return [...marked].flatMap(([old, pin]) => {
      const others = pins.filter((other) => flagged.get(other) !== old);
      return others.length === 0 ? [] : { pin, old, others };
    });
  });
}

/** Whether drawn items lead from one of some nets to all others. What only KiCad can follow leads to one more. */
const areLinked = (nets: readonly string[], links: readonly Link[]): boolean =>
  nets.some((first) => {
    const { reached, open } = chainOf(first, links);
    return nets.filter((net) => !reached.has(net)).length <= open;
  });

/** The nets that drawn items lead to from one, and how many of those items lead where only KiCad can follow. */
function chainOf(first: string, links: readonly Link[]): { reached: Set<string>; open: number } {
  const reached = new Set([first]);
  const walked = new Set<Link>();
  // a set that grows while it is walked hands out its new members too
  for (const net of reached)
    for (const link of links)
      if (link.has(net)) {
        walked.add(link);
        for (const other of link) if (other !== null) reached.add(other);
      }
  return { reached, open: [...walked].filter((link) => link.has(null)).length };
}

/** The pins that stand on two nets, which their part joins. */
function splitPins({ nets }: Netlist): Map<string, [string, string]> {
  const first = new Map<string, string>();
  const split = new Map<string, [string, string]>();
  for (const { name, nodes } of nets)
    for (const { ref, pin } of isUnconnected(name) ? [] : nodes) {
      const id = `${ref}.${pin}`;
      const other = first.get(id);
      if (other !== undefined && other !== name) split.set(id, [other, name]);
      first.set(id, name);
    }
  return split;
}

/** The pins that stand on one net only: a reference that two parts share says nothing. */
function onePin({ nets }: Netlist): Map<string, string> {
  const found = new Map<string, string>();
  const twice = new Set<string>();
  for (const { name, nodes } of nets)
    for (const { ref, pin } of nodes) {
      const id = `${ref}.${pin}`;
      if (found.has(id)) twice.add(id);
      found.set(id, name);
    }
  for (const id of twice) found.delete(id);
  return found;
}

/** A line for each pin that came, went or is on another net. */
export const netChanges = (before: Netlist, after: Netlist): string[] =>
  pinChanges(before, after, {
    was: (net) => net,
    is: (_, net) => net,
  });

/** The same, naming every pin that a pin is joined with now. */
export function connectionChanges(before: Netlist, after: Netlist): string[] {
  const pins = new Map<string, string[]>();
  for (const { name, nodes } of after.nets)
    pins.set(name, [...(pins.get(name) ?? []), ...nodes.map(({ ref, pin }) => `${ref}.${pin}`)]);
  const was = (net: string) => (isUnconnected(net) ? "unconnected" : net);
  const is = (pin: string, net: string) => {
    if (isUnconnected(net)) return "unconnected";
    const others = (pins.get(net) ?? []).filter((other) => other !== pin).sort(plainOrder);
    return `${net} with ${others.join(" ") || "nothing"}`;
  };
  return pinChanges(before, after, { was, is });
}

/** How a pin's net is told: the one that it was on, and the one that it is on now. */
interface NetWords {
  was(net: string): string;
  is(pin: string, net: string): string;
}

function pinChanges(before: Netlist, after: Netlist, words: NetWords): string[] {
  const [old, now] = [pinNets(before), pinNets(after)];
  const lines: string[] = [];
  for (const [pin, net] of now) {
    const was = old.get(pin);
    if (was === undefined) lines.push(`${pin} added on ${words.is(pin, net)}`);
    else if (was !== net && !(isUnconnected(was) && isUnconnected(net)))
      lines.push(`${pin}: ${words.was(was)} → ${words.is(pin, net)}`);
  }
  for (const [pin, net] of old) if (!now.has(pin)) lines.push(`${pin} removed (was on ${words.was(net)})`);
  return lines;
}

/** A line for each part that was added, removed, or changed in value or footprint. */
export function partChanges(before: Netlist, after: Netlist): string[] {
  const describe = ({ value, footprint }: NetlistPart) => `${value} ${footprint}`.trim();
  const was = new Map(before.parts.map((part) => [part.ref, describe(part)]));
  const lines: string[] = [];
  for (const part of after.parts) {
    const [old, now] = [was.get(part.ref), describe(part)];
    if (old === undefined) lines.push(`${part.ref} added (${now})`);
    else if (old !== now) lines.push(`${part.ref}: ${old} → ${now}`);
    was.delete(part.ref);
  }
  for (const [ref, old] of was) lines.push(`${ref} removed (${old})`);
  return lines;
}
