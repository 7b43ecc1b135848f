// Compares two netlists of KiCad: in words for people and agents, and with what an edit promised.

import type { BoardFile } from "@gavrovesk/kicad/board";
import type { EditExpectation, Landing } from "@gavrovesk/kicad/ops";
import { isUnconnected, isUnnamed } from "@gavrovesk/kicad/ops/nets";
import { allNumbers, numberField, partNumbers } from "@gavrovesk/protocol/fabs";
import { isGround, netKind, POWER_CLASS } from "@gavrovesk/protocol/kicad/nets";
import { type Netlist, type NetlistNode, type NetlistPart, pathsOf } from "@gavrovesk/protocol/kicad/reports";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import { plainOrder } from "@gavrovesk/protocol/order";
import {
  isBoughtAlike,
  isPassive,
  otherPackage,
  outgrownNumbers,
  quantity,
  symbolsNumbers,
} from "@gavrovesk/protocol/partvalue";
import type { PinsSince } from "../types.js";

/** REF.PIN to the name of its net. */
export const pinNets = ({ nets }: Netlist): Map<string, string> =>
  new Map(nets.flatMap(({ name, nodes }) => nodes.map(({ ref, pin }) => [`${ref}.${pin}`, name] as const)));

/**
 * A sentence for each two pins on one point that were to have different nets, and for what else is broken of the promises:
 * all that is on either net is on the other one then, too.
 */
export function shortsOn(expect: readonly EditExpectation[], after: Netlist, landed: readonly Landing[]): string[] {
  const promised = new Map(
    expect.flatMap((promise) =>
      promise.kind === "pin-on-net" ? [[`${promise.ref}.${promise.pin}`, promise.net]] : [],
    ),
  );
  const is = pinNets(after);
  const shorts = landed.flatMap(({ pin, on, at }) => {
    const [own, other] = [promised.get(pin), promised.get(on)];
    if (!own || !other || own === other || is.get(pin) !== is.get(on)) return [];
    const pins = [`${pin} (${own})`, `${on} (${other})`].sort(plainOrder);
    const text = `${pins.join(" and ")} lie on one point, ${at}, which joins the two nets: place one elsewhere`;
    return { nets: [own, other], text };
  });
  if (shorts.length === 0) return [];
  const joined = shorts.flatMap(({ nets }) => nets);
  const others = expect.filter((promise) => promise.kind !== "pin-on-net" || !joined.includes(promise.net));
  return [...shorts.map(({ text }) => text), ...checkExpectations(others, after)];
}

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

export const classText = ({ net, from, to }: ClassChange): string =>
  `${net} is in the net class ${to} now, not ${from}`;

/** A line for each new supply that has another class than supplies have, as USB_VBUS gets that of USB_*. */
export function supplyClasses(before: Netlist, after: Netlist): string[] {
  const known = new Set(before.nets.map(({ name }) => name));
  return after.nets.flatMap((net) => {
    const { name, netClass } = net;
    const isUsual = !netClass || netClass.startsWith(DEFAULT) || POWER_CLASS.test(netClass);
    return known.has(name) || isUsual || isGround(name) || netKind(net) !== "power"
      ? []
      : `${name} is a supply, and KiCad has it in the net class ${netClass}: give it a row in the layout’s classes with its current, or its tracks may be as narrow as that class’s`;
  });
}

/** The class of the nets that have none of their own. */
const DEFAULT = "Default";

/** The pins that stand on one net only: a reference that two parts share says nothing. */
export function onePin({ nets }: Netlist): Map<string, string> {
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

/**
 * The pins that went from one net to another, each with its new one, and those that are joined no more with a pin that is
 * gone. A net that has only another name moves none.
 */
export function reconnected(before: Netlist, after: Netlist): Map<string, string> {
  const was = onePin(before);
  const moves = [...onePin(after)].flatMap(([pin, now]) => (was.has(pin) ? { pin, old: was.get(pin)!, now } : []));
  const [from, to] = [groupBy(moves, ({ old }) => old), groupBy(moves, ({ now }) => now)];
  const split = new Set([...from].flatMap(([old, all]) => (unique(all.map(({ now }) => now)).length > 1 ? old : [])));
  const joined = new Set([...to].flatMap(([now, all]) => (unique(all.map(({ old }) => old)).length > 1 ? now : [])));
  const lost = netsWithout(before, after);
  const isMoved = (old: string, now: string) => split.has(old) || lost.has(old) || joined.has(now);
  return new Map(moves.flatMap(({ pin, old, now }) => (old !== now && isMoved(old, now) ? [[pin, now]] : [])));
}

/** The nets that have lost a pin with its part. One that has another reference now is still there. */
function netsWithout(before: Netlist, after: Netlist): Set<string> {
  const [left, symbols] = [new Set(pinNets(after).keys()), new Set(after.parts.flatMap(pathsOf))];
  const kept = new Set(
    before.parts.flatMap((part) => (pathsOf(part).some((path) => symbols.has(path)) ? part.ref : [])),
  );
  const isGone = ({ ref, pin }: NetlistNode) => !kept.has(ref) && !left.has(`${ref}.${pin}`);
  return new Set(before.nets.flatMap(({ name, nodes }) => (nodes.some(isGone) ? name : [])));
}

/**
 * A line for each pin that came, went or is on another net, and for each that others have left alone. One alone on a
 * named net may be a slip in the name.
 */
export function netChanges(before: Netlist, after: Netlist): string[] {
  const lonely = new Map(
    after.nets.flatMap(({ name, nodes: [node, ...others] }) =>
      node && others.length === 0 && !isUnnamed(name) && !isUnconnected(name)
        ? [[name, `${node.ref}.${node.pin}`]]
        : [],
    ),
  );
  const changes = pinChanges(before, after, {
    was: (net) => net,
    is: (_, net) => (lonely.has(net) ? `${net}, with nothing else on it` : net),
  });
  const left = before.nets.flatMap(({ name, nodes }) => {
    const pin = lonely.get(name);
    const stayed = nodes.length > 1 && nodes.some((node) => `${node.ref}.${node.pin}` === pin);
    return stayed ? `${pin} is alone on ${name} now` : [];
  });
  return [...changes, ...left];
}

/** The same, naming every pin that a pin is joined with now, but for a supply's: those come and go with any part. */
export function connectionChanges(before: Netlist, after: Netlist): string[] {
  const pins = new Map<string, string[]>();
  const supplies = new Set(after.nets.flatMap((net) => (netKind(net) === "power" ? net.name : [])));
  for (const { name, nodes } of after.nets)
    pins.set(name, [...(pins.get(name) ?? []), ...nodes.map(({ ref, pin }) => `${ref}.${pin}`)]);
  const was = (net: string) => (isUnconnected(net) ? "unconnected" : net);
  const is = (pin: string, net: string) => {
    if (isUnconnected(net)) return "unconnected";
    const others = (pins.get(net) ?? []).filter((other) => other !== pin).sort(plainOrder);
    if (supplies.has(net) && others.length > 0) return net;
    return `${net} with ${others.join(" ") || "nothing"}`;
  };
  return pinChanges(before, after, { was, is });
}

export function pinsSince(before: Netlist, after: Netlist): PinsSince {
  const now = pinNets(after);
  const then = [...pinNets(before)];
  if (then.some(([pin, net]) => !isUnconnected(net) && now.has(pin) && now.get(pin) !== net)) return "moved";
  return then.every(([pin]) => now.has(pin)) ? "kept" : "removed";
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

/**
 * A line for each number that would buy another value than its part has: that of its old value, that of its library
 * symbol or another part's; and for each that would buy its old package.
 */
export function wrongNumbers(before: Netlist, after: Netlist): string[] {
  const was = new Map(before.parts.map((part) => [part.ref, part]));
  return after.parts.flatMap((part) => {
    const { ref, value, symbol } = part;
    const old = was.get(ref);
    if (old?.value === value && String(partNumbers(old.fields)) === String(partNumbers(part.fields)))
      return misfits(old, part);
    const told = (numbers: [name: string, number: string][], still: string, whose: string) =>
      numbers.map(
        ([name, number]) =>
          `${ref} is ${value} now, but its ${numberField(part.fields, name)} is ${still}${number}, ${whose}; set the new one's`,
      );
    const ways = [
      () =>
        old && old.value !== value ? told(outgrownNumbers(old, part), "still ", `as when it was ${old.value}`) : [],
      () => (symbol ? told(symbolsNumbers(part, symbol), "", `the number of the ${symbol.value} part`) : []),
      () => sharedNumbers(part, after.parts),
      () => (old ? misfits(old, part) : []),
    ];
    for (const way of ways) {
      const lines = way();
      if (lines.length > 0) return lines;
    }
    return [];
  });
}

/**
 * A line for each further field that goes on naming a part's old value, such as "6pF 10% 50V". One without a digit, as
 * "Fuse", is what the library calls the part, and still true.
 */
export function oldTexts(before: Netlist, after: Netlist): string[] {
  const was = new Map(before.parts.map((part) => [part.ref, part]));
  return after.parts.flatMap(({ ref, value, fields }) => {
    const old = was.get(ref);
    if (!old || old.value === value || !/\d/.test(old.value)) return [];
    const numbers = new Set(allNumbers(fields).map(([name]) => numberField(fields, name)));
    return Object.entries(fields).flatMap(([name, text]) =>
      text === old.fields[name] && !numbers.has(name) && text.split(/[\s,;/]+/).includes(old.value)
        ? `${ref} is ${value} now, but its ${name} still says “${text}”; set it, too`
        : [],
    );
  });
}

function misfits(old: NetlistPart, part: NetlistPart): string[] {
  const { from, numbers } = otherPackage(old, part);
  return numbers.map(
    ([name, number]) =>
      `${part.ref} has another footprint now, but its ${numberField(part.fields, name)} is still ${number}, the number of the part in ${from}; set the new one's`,
  );
}

/** A line for each number of a part by which another one is bought, whose value is not the same. */
export function sharedNumbers({ ref, value, fields }: NetlistPart, parts: readonly NetlistPart[]): string[] {
  const amount = quantity(value);
  if (amount === null || !isPassive(ref)) return [];
  const others = parts.filter((other) => {
    const its = isPassive(other.ref) ? quantity(other.value) : null;
    return its !== null && !isBoughtAlike(its, amount);
  });
  return partNumbers(fields).flatMap(([name, number]) => {
    const other = others.find((one) => partNumbers(one.fields).some((its) => its[0] === name && its[1] === number));
    return other
      ? `${ref} is ${value}, but its ${numberField(fields, name)} ${number} is also that of ${other.ref}, which is ${other.value}; set the right one`
      : [];
  });
}

/** The same for numbers that only the board has, of a part whose fields are being changed there, too. */
export function keptOnBoard(
  board: BoardFile,
  { ref, value, footprint, fields }: NetlistPart,
  changed: Iterable<readonly [name: string, to: string | null]>,
): string[] {
  const placed = board.footprint(ref);
  if (!placed) return [];
  const { value: was, properties } = placed;
  const now = new Map([...properties, ...[...changed].map(([name, to]) => [name, to ?? ""] as const)]);
  const own = allNumbers(fields).map(([name]) => name);
  const kept = outgrownNumbers({ value: was, fields: properties }, { ref, value, footprint, fields: now });
  return kept.flatMap(([name, number]) =>
    own.includes(name)
      ? []
      : `${ref} is ${value} now, but its ${numberField(now, name)} on the board is still ${number}, as when it was ${was}; set the new one's`,
  );
}
