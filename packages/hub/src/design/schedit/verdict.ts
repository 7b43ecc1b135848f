// Judges what an edit did to pins that it does not name, by KiCad's netlists from before and after. Nets may join or
// part only where a drawn or deleted item does that on purpose.

import type { Link, SheetEditResult } from "@gavrovesk/kicad/ops";
import { hasName, isUnconnected, isUnnamed, ownNet } from "@gavrovesk/kicad/ops/nets";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { lastPart } from "@gavrovesk/protocol/text";
import { classChanges, classText, onePin, pinNets } from "./changes.js";

export interface Verdict {
  /** A sentence for each net that was joined or parted and that nobody asked for. */
  unasked: string[];
  /** The same for what was asked for, by drawing or deleting. */
  asked: string[];
}

interface Finding {
  isAsked: boolean;
  text: string;
}

/** What the operations say of themselves. */
export type Told = Pick<SheetEditResult, "nets" | "landed" | "supplies" | "links" | "bends" | "pinless">;

/** An edit by its netlists, and each pin's net in them. */
interface Edit extends Told {
  before: Netlist;
  after: Netlist;
  was: ReadonlyMap<string, string>;
  is: ReadonlyMap<string, string>;
  /** The pins that had a no-connect flag, with the net that each was alone on. */
  flagged: ReadonlyMap<string, string>;
}

/** For each net the nets of the other netlist that share pins with it, each with one such pin. */
type Shared = Map<string, Map<string, string>>;

export function judgeNets(before: Netlist, after: Netlist, told: Told): Verdict {
  const [was, is] = [onePin(before), onePin(after)];
  const edit: Edit = { ...told, before, after, was, is, flagged: flaggedPins(before) };
  const joined = joinedNets(edit);
  const joins = [...joined].flatMap(([net, group]) => judgeJoin(edit, net, group));
  // what comes apart of nets that are joined by accident comes of that
  const met = new Set(joins.flatMap(({ isAsked, net }) => (isAsked ? [] : [...joined.get(net)!.keys()])));
  const findings = [
    ...judgeSharedPins(edit),
    ...joins,
    ...judgeFlags(edit),
    ...[...partedNets(edit)].flatMap(([net, group]) => (met.has(net) ? [] : judgeParting(edit, net, group))),
    ...judgeClasses(edit, joined),
  ];
  const texts = (isAsked: boolean) => findings.flatMap((one) => (one.isAsked === isAsked ? one.text : []));
  return { unasked: texts(false), asked: texts(true) };
}

function share(nets: Shared, net: string, other: string, pin: string): void {
  const group = nets.get(net) ?? new Map<string, string>();
  if (!group.has(other)) nets.set(net, group.set(other, pin));
}

/** For each net of now the earlier nets and the new names that went into it. */
function joinedNets({ was, is, nets, supplies, links, pinless }: Edit): Shared {
  const joined: Shared = new Map();
  for (const [pin, now] of is) {
    const net = was.get(pin);
    if (net !== undefined && nets.stays(pin)) share(joined, now, net, pin);
  }
  // what is drawn to a new pin leads to nothing else by accident either
  for (const [pin, now] of is)
    if (!nets.stays(pin) && typeof nets.netOf(pin) !== "string" && !isUnconnected(now))
      if (links().some((link) => link.has(ownNet(pin)))) share(joined, now, ownNet(pin), pin);
  for (const { pin, name, isNew, beside = "" } of supplies) {
    const now = is.get(beside);
    if (isNew && now !== undefined) share(joined, now, name, pin);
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
    share(joined, now, net, pin);
  }
  // one label may name a net that has no name
  const labels: Shared = new Map();
  for (const { name, beside } of pinless()) share(labels, is.get(beside) ?? "", name, "a label");
  for (const [now, names] of labels) {
    const named = [...(joined.get(now)?.keys() ?? [])].filter(hasName);
    if (names.size + named.length > 1) for (const [name, told] of names) share(joined, now, name, told);
  }
  return joined;
}

/** For each earlier net what has become of it. */
function partedNets({ was, is, nets }: Edit): Shared {
  const parted: Shared = new Map();
  for (const [pin, now] of is) {
    const net = was.get(pin);
    if (net !== undefined && nets.stays(pin) && !isUnconnected(net)) share(parted, net, now, pin);
  }
  return parted;
}

function judgeJoin(edit: Edit, net: string, group: ReadonlyMap<string, string>): (Finding & { net: string })[] {
  const { nets, flagged } = edit;
  // to connect one pin of an unnamed net connects them all
  const isCounted = (old: string) => !nets.hasJoined(old) && ![...flagged.values()].includes(old) && !isLaid(edit, old);
  const counted = group.size < 2 ? [] : [...group].filter(([old]) => isCounted(old));
  if (counted.length < 2) return [];
  const tell = (some: typeof counted) =>
    some.map(([old, pin]) => (isUnconnected(old) ? pin : `${old} (${pin})`)).join(" and ");
  const names = counted.map(([old]) => old);
  if (areLinked(names, [...edit.links(), ...piecesIn(edit, net)])) {
    // a piece that was cut off and led on to another net is told as parted, and a net that has got a name, or another
    // one, as changed
    const isNewName = (old: string, pin: string) => edit.was.get(pin) !== old && group.has(edit.was.get(pin) ?? "");
    const told = counted.filter(
      ([old, pin]) =>
        !isUnconnected(old) && !isNewName(old, pin) && !(nets.isCut(old) && old !== net && isLeft(edit, old)),
    );
    const isTold = told.filter(([old]) => !isUnnamed(old)).length > 1;
    return isTold ? [{ net, isAsked: true, text: `joined ${tell(told)}` }] : [];
  }
  return [{ net, isAsked: false, text: `this joins ${tell(counted)}${whyJoined(edit, net, group)}` }];
}

/** What joins nets by accident, and how to join them on purpose. */
function whyJoined({ is, landed, supplies, bends }: Edit, net: string, group: ReadonlyMap<string, string>): string {
  const [onPurpose, alone] = [
    "; to join them on purpose, draw one wire for each pair, from one to the other",
    ", in a call of its own",
  ];
  const landing = landed.find((one) => one.net !== undefined && group.has(one.net));
  if (landing) return `, as ${landing.pin} lies on ${landing.on}${onPurpose}${alone}; if not, place it elsewhere`;
  const supply = supplies.find(({ clashes, beside = "" }) => clashes && is.get(beside) === net);
  if (supply) return `, as ${supply.pin} names it ${supply.name}${onPurpose}${alone}`;
  const bend = bends().find(({ beside = "" }) => is.get(beside) === net);
  return `${bend ? `, as a wire ${bend.what}` : ""}${onPurpose}`;
}

/** Whether a part lies on a pin that had no net, or on a net with all that is wired to it and has none. */
const isLaid = ({ landed, links }: Edit, net: string): boolean =>
  isUnconnected(net) &&
  landed.some(
    (one) =>
      one.net === net ||
      (one.net !== undefined && !isUnconnected(one.net) && chainOf(net, links()).reached.has(ownNet(one.pin))),
  );

/** The pieces of nets that were cut, as far as they lie in a net of now. */
const piecesIn = ({ is, was, nets }: Edit, net: string): Link[] =>
  [...is].flatMap(([pin, now]) =>
    now === net && nets.stays(pin) && nets.isCut(was.get(pin) ?? "") ? new Set([ownNet(pin), was.get(pin)!]) : [],
  );

/** Whether some pins of an earlier net are left on a net of its name. */
const isLeft = ({ was, is, nets }: Edit, net: string): boolean =>
  [...is].some(([pin, now]) => now === net && was.get(pin) === net && nets.stays(pin));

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

/** A pin that its part draws several times joins the nets on which it then stands. */
function judgeSharedPins({ before, after, was }: Edit): Finding[] {
  const old = pinNets(before);
  const first = new Map<string, string>();
  const findings = new Map<string, Finding>();
  for (const { name, nodes } of after.nets)
    for (const { ref, pin } of isUnconnected(name) ? [] : nodes) {
      const id = `${ref}.${pin}`;
      const other = first.get(id);
      first.set(id, name);
      if (other === undefined || other === name || !(was.has(id) || !old.has(id))) continue;
      const text = `this puts ${id} on ${other} and on ${name}: the pin is drawn in several units of its part, and joins both`;
      findings.set(id, { isAsked: false, text });
    }
  return [...findings.values()];
}

const flaggedPins = ({ nets }: Netlist): Map<string, string> =>
  new Map(
    nets
      .filter(({ name, nodes }) => isUnconnected(name) && nodes.some(({ type }) => type?.endsWith("+no_connect")))
      .flatMap((net) => net.nodes.map(({ ref, pin }) => [`${ref}.${pin}`, net.name] as const)),
  );

function judgeFlags({ after, flagged, nets, landed, links }: Edit): Finding[] {
  return joinedFlags(flagged, after).flatMap(({ pin, old, others }) => {
    if (!nets.stays(pin) || nets.isCut(old)) return [];
    const landing = landed.find((one) => one.net === old);
    const told = `${pin}, which is marked as not connected, with ${others.join(" ")}`;
    if (!landing && links().some((link) => link.has(old)))
      return { isAsked: true, text: `joined ${told}; delete its no-connect flag` };
    const why = landing ? `, as ${landing.pin} lies on ${landing.on}` : "";
    return { isAsked: false, text: `this joins ${told}${why}; to join it on purpose, connect it by its name` };
  });
}

/** The pins that have a no-connect flag and are joined with `others` now. */
function joinedFlags(
  flagged: ReadonlyMap<string, string>,
  after: Netlist,
): { pin: string; old: string; others: string[] }[] {
  return after.nets.flatMap(({ nodes }) => {
    const pins = nodes.map(({ ref, pin }) => `${ref}.${pin}`);
    const marked = new Map(pins.flatMap((pin) => (flagged.has(pin) ? [[flagged.get(pin)!, pin] as const] : [])));
    return [...marked].flatMap(([old, pin]) => {
      const others = pins.filter((other) => flagged.get(other) !== old);
      return others.length === 0 ? [] : { pin, old, others };
    });
  });
}

function judgeParting({ nets, landed }: Edit, net: string, group: ReadonlyMap<string, string>): Finding[] {
  if (group.size < 2) return [];
  const told = [...group].map(([now, pin]) => (isUnconnected(now) ? pin : `${pin} (${now})`)).join(" and ");
  if (nets.isCut(net)) return [{ isAsked: true, text: `parted ${net}: ${told}` }];
  // a pin on a bus takes the bus apart
  const landing = landed.find((one) => one.net === undefined);
  const remedy = landing
    ? `, as ${landing.pin} lies on ${landing.on}; place it elsewhere`
    : "; delete what is between them to do so";
  return [{ isAsked: false, text: `this parts ${told}, which were joined on ${net}${remedy}` }];
}

function judgeClasses({ before, after, was, nets }: Edit, joined: Shared): Finding[] {
  return classChanges(before, after, (id) => nets.stays(id)).map((change) => {
    const { pin, from, net, isLost } = change;
    const isMeant = !isLost || nets.isCut(was.get(pin)!) || (joined.get(net)?.size ?? 0) > 1;
    const text = isMeant
      ? classText(change)
      : `this takes ${net} (${pin}) out of the net class ${from}, as the flag for that stands on what goes`;
    return { isAsked: isMeant, text };
  });
}
