// Why one change can't be taken out of a design that others went on with, though each file could get back what it held.

import { dirname, join } from "node:path";
import {
  type Design,
  type Netlist,
  type NetlistNet,
  type NetlistPart,
  pathsOf,
} from "@gavrovesk/protocol/kicad/reports";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import { bracketed } from "@gavrovesk/protocol/text";
import { pinNets } from "../../design/schedit.js";
import { designSheets } from "../../design/sheets.js";
import type { FileWrite } from "../../design/write.js";
import { isFile } from "../../files.js";
import type { Hub } from "../../hub.js";
import type { Kicad } from "../../kicad/register.js";
import { designLibraries } from "../../library/tables.js";
import { logFailure } from "../core.js";
import { drawnAt, drawnIn, inVersion, newlyTwice } from "../drafts/effect.js";
import { diffNow } from "../namethen.js";
import { someFiles } from "../steps.js";
import { takenBy } from "./clash.js";

/** A recorded version, or what some writes make of it. */
export interface Drawing {
  version: string;
  writes: readonly FileWrite[];
}

/** A part of a change of the sheets. */
export interface Redrawn {
  from: Drawing | null;
  to: Drawing;
}

export interface Redrawing {
  parts: readonly Redrawn[];
  /** Connections come back, and others have drawn some since. */
  beside: boolean;
  /** What of the change stays, by the references of parts, if some does. */
  staying?: readonly string[] | undefined;
}

/** What speaks against a design that an Undo or Redo would leave. */
export interface Fault {
  /** A sentence. */
  text: string;
  /** KiCad reads the design all the same, and shows what is wrong: the person may want it so. */
  mayStay: boolean;
  /** What came later, if that is why. */
  later?: readonly string[];
}

/**
 * What would be wrong with the schematic of a version after some writes; null for nothing, or when KiCad can't tell.
 * @param to the version that the writes are from
 * @param taken the change, when it is taken out of sheets that others have changed since: KiCad has to judge these
 */
export async function faultAfter(
  hub: Hub,
  projectId: string,
  version: string,
  to: string,
  writes: readonly FileWrite[],
  taken: Redrawing | null,
): Promise<Fault | null> {
  if (!writes.some(({ path }) => /\.kicad_(?:sch|sym|mod)$|-lib-table$/.test(path))) return null;
  const rest = (await diffNow(hub, projectId, to, version)).filter(
    ({ path }) => !writes.some((write) => write.path === path),
  );
  if (!taken && !rest.some(({ path }) => path.endsWith(".kicad_sch"))) return null;
  const kicad = await hub.kicad();
  const design = (await hub.designOrNull(projectId))?.design;
  if (!kicad || !design?.sch) return taken && refusing(UNREAD);
  return inVersion(hub, projectId, version, [], (now) =>
    inVersion(hub, projectId, version, writes, async (then) => {
      const [before, left] = await Promise.all([drawnIn(kicad, now, design), drawnIn(kicad, then, design)]);
      const twice = newlyTwice(before, left);
      if (twice.length > 0) return refusing(usedTwice(twice, await takenBy(hub, projectId, twice, to, version)));
      const after = calledAs(before, left);
      const lacks = await faultBetween(kicad, design, { now, then, parts: after.parts });
      if (lacks !== null) return refusing(lacks);
      const drawn = async ({ version, writes }: Drawing) =>
        calledAs(
          before,
          await (writes.length > 0
            ? inVersion(hub, projectId, version, writes, (root) => drawnIn(kicad, root, design))
            : drawnAt(hub, projectId, kicad, design, version)),
        );
      const astray = taken ? await notTakenBack(before, after, taken, drawn) : [];
      const first = taken && (astray.length > 0 || taken.staying) ? await drawn({ version: to, writes: [] }) : null;
      const mixed = first ? mixedUp(before, after, first, taken?.staying ?? []) : [];
      if (mixed.length > 0) return refusing(`${someFiles(mixed)} would be connected with what the change had parted`);
      if (astray.length > 0) return connectedLater(cameLater(astray, before, after, first!));
      const open = first ? cutOff(before, after, first) : [];
      return open.length > 0 ? connectedLater(open) : null;
    }),
  ).catch((error) => {
    // It must keep nobody from going back.
    logFailure("Checking the schematic that an Undo or Redo leaves")(error);
    return taken && refusing(UNREAD);
  });
}

const refusing = (text: string): Fault => ({ text, mayStay: false });

function usedTwice(refs: readonly string[], by: readonly string[]): string {
  const [others, them] = refs.length === 1 ? ["Another part has that reference", "it"] : ["Others have them", "them"];
  const undo = [`what brought ${them}`, "that"][by.length] ?? "those";
  const way = `undo ${undo}, or renumber ${them} in KiCad, first`;
  return `${someFiles(refs)} would be used twice. ${others} by now${bracketed(by.join("; "))}: ${way}`;
}

/** Why a change is not taken out unasked: these pins, parts or nets. */
export const connectedLater = (names: readonly string[]): Fault => ({
  text: `What came later is connected with this change: ${someFiles(names)}`,
  later: names,
  mayStay: true,
});

const UNREAD = "KiCad could not read the schematic that would be left";

/**
 * A schematic with its parts called as they are in the design now: KiCad may have annotated them anew, and names the
 * nets that nobody named by their pins.
 */
function calledAs(now: Netlist, netlist: Netlist): Netlist {
  const known = new Map(now.parts.flatMap((part) => pathsOf(part).map((path) => [path, part.ref] as const)));
  const refs = new Map(
    netlist.parts.map((part) => [part.ref, pathsOf(part).flatMap((path) => known.get(path) ?? [])[0]]),
  );
  if ([...refs].every(([old, ref]) => ref === undefined || ref === old)) return netlist;
  const taken = new Set(refs.values());
  // One that is gone may have had a number that another has got since.
  const called = (ref: string) => refs.get(ref) ?? (taken.has(ref) ? `earlier ${ref}` : ref);
  const netCalled = (name: string) =>
    isUnnamed(name) ? name.replace(/(?<=\()[^\d-]+\d+/, (ref) => called(ref)) : name;
  return {
    ...netlist,
    parts: netlist.parts.map((part) => ({ ...part, ref: called(part.ref) })),
    nets: netlist.nets.map((net) => ({
      ...net,
      name: netCalled(net.name),
      nodes: net.nodes.map((node) => ({ ...node, ref: called(node.ref) })),
    })),
  };
}

/** The pins and parts that are not what they were, had the change alone been taken out of the schematic. */
async function notTakenBack(
  now: Netlist,
  then: Netlist,
  { parts, beside }: Redrawing,
  drawn: (at: Drawing) => Promise<Netlist>,
): Promise<string[]> {
  const expected = factsOf(now);
  const astray = new Set<string>();
  const [known, changed] = [new Set<string>(), new Set<string>()];
  const there = new Set(now.parts.flatMap(pathsOf));
  for (const { from, to } of parts.toReversed()) {
    const [after, first] = await Promise.all([drawn(to), from && drawn(from)]);
    const renamed = renamedSince(after, now);
    const made = factsOf(after, renamed);
    // A name that the change itself gave to a net or took from it goes with it, unless others have joined that since.
    const isLater = (name: string) => [...expected].some(([pin, net]) => net === name && made.get(pin) !== name);
    const own = [...(first ? throughBoth(renamedSince(first, after), renamed) : [])];
    const before = new Map([
      ...renamed,
      ...own.filter(([old, name]) => (isUnnamed(old) && isUnnamed(name)) || isLater(name)),
    ]);
    const was = first ? factsOf(first, before) : new Map<string, string>();
    const joined = first && beside ? joinedPins(first) : new Set<string>();
    const symbols = [...(first?.parts ?? []), ...after.parts];
    for (const { path = "" } of symbols) known.add(path);
    // Another part may have got the number of one that the change had brought.
    const isGone = (part: NetlistPart) => !was.has(part.ref) && !pathsOf(part).some((path) => there.has(path));
    const gone = new Set(after.parts.filter(isGone).map(({ ref }) => ref));
    const refs = new Set(differing(was, made).map(partIn));
    for (const part of symbols) if (refs.has(part.ref)) changed.add(symbolOf(part));
    for (const key of differing(was, made)) {
      const [left, old] = [expected.get(key), was.get(key)];
      // Others have taken the part away, or an Undo has: nothing is connected with it.
      if (gone.has(partIn(key)) || (made.has(key) && !expected.has(key) && !expected.has(partIn(key)))) continue;
      // Others have taken it off, or drawn it again: then it would be there twice.
      if (left === old) {
        if (joined.has(key)) astray.add(key);
        continue;
      }
      // Nothing is connected with an open pin of a part that goes.
      if (left !== made.get(key) && (old !== undefined || !left?.startsWith(OPEN))) astray.add(key);
      if (old === undefined) expected.delete(key);
      else expected.set(key, old);
    }
  }
  // What was changed on a sheet is changed in the uses of it, too, that came since.
  const follows = (part: NetlistPart) => !known.has(part.path ?? "") && changed.has(symbolOf(part));
  const following = new Set([...now.parts, ...then.parts].flatMap((part) => (follows(part) ? part.ref : [])));
  const rest = (facts: Facts) => byPins(new Map([...facts].filter(([key]) => !following.has(partIn(key)))));
  return [...astray, ...differing(rest(expected), rest(factsOf(then))).filter((key) => !astray.has(key))];
}

/**
 * What holds these pins and parts, for the person to look for: where others have joined a net that the change had
 * renamed, its old pins are those that would go astray.
 * @param first as it was before the change
 */
function cameLater(astray: readonly string[], now: Netlist, then: Netlist, first: Netlist): string[] {
  const [is, stays, was] = [pinNets(now), pinNets(then), pinNets(first)];
  const names = astray.flatMap((key) => {
    const net = is.get(key);
    const old = was.get(key);
    if (net === undefined || old === undefined) return key;
    const joined = [...is].flatMap(([pin, on]) =>
      on === net && stays.get(pin) === net && was.get(pin) !== old ? pin : [],
    );
    return joined.length > 0 ? joined : key;
  });
  return unique(names);
}

/** The part that a fact is about. */
const partIn = (key: string): string => key.replace(/\.[^.]*$/, "");

const symbolOf = ({ path = "" }: NetlistPart): string => path.slice(path.lastIndexOf("/") + 1);

type Facts = ReadonlyMap<string, string>;

const differing = (one: Facts, other: Facts): string[] =>
  [...new Set([...one.keys(), ...other.keys()])].filter((key) => one.get(key) !== other.get(key));

/** Pins of what stays that would lose all that the change had joined them to, and were not open before it either. */
function cutOff(now: Netlist, then: Netlist, first: Netlist): string[] {
  const [pins, known] = [pinNets(then), pinNets(first)];
  const [left, was] = [joinedPins(then), joinedPins(first)];
  return [...joinedPins(now)].filter((pin) => pins.has(pin) && !left.has(pin) && (was.has(pin) || !known.has(pin)));
}

/**
 * Pins of the parts that stay which others would join that are on another net now, and were before the change. It had
 * led a pin from that net to the parts', and with only half of that taken back, the pin would join the two.
 */
function mixedUp(now: Netlist, then: Netlist, first: Netlist, staying: readonly string[]): string[] {
  const [is, was, renamed] = [pinNets(now), pinNets(first), renamedSince(first, now)];
  const before = (pin: string) => renamed.get(was.get(pin) ?? "") ?? was.get(pin);
  return then.nets.flatMap(({ nodes }) => {
    const pins = nodes.map(({ ref, pin }) => `${ref}.${pin}`).filter((pin) => is.has(pin));
    const isAnew = (pin: string, net = is.get(pin)) =>
      pins.some((other) => is.get(other) !== net && before(other) !== net);
    return pins.filter((pin) => staying.includes(partIn(pin)) && isAnew(pin));
  });
}

const joinedPins = (netlist: Netlist): Set<string> =>
  new Set([...pinNets(netlist)].flatMap(([pin, net]) => (net.startsWith(OPEN) ? [] : pin)));

/** How KiCad names the net of a pin that is joined to nothing. */
const OPEN = "unconnected-";

/** The net of each pin, and what each part is. */
const factsOf = (netlist: Netlist, renamed: Facts = new Map()): Map<string, string> =>
  new Map([
    ...[...pinNets(netlist)].map(([pin, net]) => [pin, renamed.get(net) ?? net] as const),
    ...netlist.parts.map(({ ref, value, footprint }) => [ref, `${value} ${footprint}`] as const),
  ]);

/** KiCad names such a net by its pins, so that it may have another name whenever one comes or goes. */
const isUnnamed = (net: string): boolean => /^(?:Net|unconnected)-\(/.test(net);

/** The same facts, but with each unnamed net told by the pins that it joins. */
function byPins(facts: Facts): Facts {
  const first = new Map<string, string>();
  for (const [pin, net] of [...facts].sort(([a], [b]) => (a < b ? -1 : 1)))
    if (isUnnamed(net) && !first.has(net)) first.set(net, pin);
  return new Map([...facts].map(([pin, net]) => [pin, first.get(net) ?? net]));
}

/**
 * The nets of a schematic that have another name by now. An unnamed one is still the same where
 * most of its pins are joined.
 */
function renamedSince(then: Netlist, now: Netlist): Facts {
  const [before, there] = [pinNets(then), pinNets(now)];
  const [old, later] = [netsOf(then), netsOf(now)];
  const renamed = new Map<string, string>();
  for (const net of then.nets) {
    const [first, ...others] = placesOf(net, there);
    const joined = stillJoined(net, there);
    const isOne = joined !== undefined && stillJoined(later.get(joined)!, before) === net.name;
    const name = isOne ? joined : others.length === 0 && !isUnnamed(net.name) ? first?.[0] : undefined;
    if (name !== undefined) {
      const isKnown = (!isUnnamed(net.name) && later.has(net.name)) || (!isUnnamed(name) && old.has(name));
      if (name !== net.name && !isKnown) renamed.set(net.name, name);
    } else if (isUnnamed(net.name) && later.has(net.name) && !placesOf(net, there).has(net.name))
      renamed.set(net.name, `Net-(${net.name}`); // another net has its name by now
  }
  return renamed;
}

const netsOf = ({ nets }: Netlist): ReadonlyMap<string, NetlistNet> => new Map(nets.map((net) => [net.name, net]));

/** The nets on which the pins of one are in another schematic. */
const placesOf = ({ nodes }: NetlistNet, there: Facts): ReadonlyMap<string, string[]> =>
  groupBy(
    nodes.flatMap(({ ref, pin }) => there.get(`${ref}.${pin}`) ?? []),
    (name) => name,
  );

/** The one of them on which several are. */
function stillJoined(net: NetlistNet, there: Facts): string | undefined {
  const [joined, ...others] = [...placesOf(net, there)].filter(([, pins]) => pins.length > 1);
  return others.length === 0 ? joined?.[0] : undefined;
}

/** The names that nets got in two goes. */
const throughBoth = (first: Facts, second: Facts): Facts =>
  new Map([...first].map(([net, name]) => [net, second.get(name) ?? name]));

/** What the schematic in one folder, with these parts, lacks that the one in another has. */
async function faultBetween(
  kicad: Kicad,
  design: Design,
  { now, then, parts }: { now: string; then: string; parts: Netlist["parts"] },
): Promise<string | null> {
  const sheets = design.sch === null ? [] : await designSheets(then, design, design.sch);
  // KiCad says nothing of a sheet that it doesn't find.
  const isGone = (file: string) => file !== design.sch && isFile(join(now, file)) && !isFile(join(then, file));
  const gone = "error" in sheets ? [] : sheets.filter(isGone);
  if (gone.length > 0) return `The schematic still uses ${someFiles(gone)}`;

  const [had, has] = await Promise.all(
    [now, then].map((root) => designLibraries(dirname(join(root, design.pro)), kicad, null)),
  );
  // The installed libraries stay as they are, and are large.
  const isOwn = (kind: "symbol" | "footprint", id: string) => had!.entry(kind, id)?.scope === "project";
  for (const { ref, lib = "", footprint } of parts) {
    if (isOwn("symbol", lib) && (await had!.hasSymbol(lib)) && !(await has!.hasSymbol(lib)))
      return `${ref} still uses ${lib}`;
    if (isOwn("footprint", footprint) && (await had!.footprint(footprint)) && !(await has!.footprint(footprint)))
      return `${ref} still uses ${footprint}`;
  }
  return null;
}
