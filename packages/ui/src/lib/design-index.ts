// The netlist and the Brief as chips look names up in them. An index is replaced whole, never edited.

import type { NewNames } from "@gavrovesk/protocol/events";
import type { TextKind } from "@gavrovesk/protocol/kicad/compare";
import { lastSegment, netAliases, unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import type { Netlist, UndrawnPart } from "@gavrovesk/protocol/kicad/reports";
import { namesSince } from "@gavrovesk/protocol/newnames";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { ProjectState } from "@gavrovesk/protocol/state";
import type { BriefIndexEntry } from "@gavrovesk/protocol/wire/brief";

type Net = Netlist["nets"][number];

export type PartPin = Net["nodes"][number] & { net: string };

export interface DesignIndex {
  parts: ReadonlyMap<string, Netlist["parts"][number]>;
  /** By full name, with the sheet's path. */
  nets: ReadonlyMap<string, Net>;
  /** Every spelling of a net, with the full names that it can stand for. */
  aliases: ReadonlyMap<string, readonly string[]>;
  /** By full name: what the net's chip shows. */
  display: ReadonlyMap<string, string>;
  /** By "U1.3": the full name of that pin's net. */
  pinNet: ReadonlyMap<string, string>;
  /** By reference, in the pins' natural order. */
  pinsOf: ReadonlyMap<string, readonly PartPin[]>;
  /** By full name: what the board's file calls those nets that it has by another name. */
  onBoard: ReadonlyMap<string, string>;
  /** The schematic's parts that KiCad leaves out of all that. */
  undrawn: readonly UndrawnPart[];
}

export type BriefMap = ReadonlyMap<string, BriefIndexEntry>;

export const netShortName = (net: string): string => unescapeNet(lastSegment(net));

/** What a line, of one net or of a pair, is called everywhere: "D+ / D-". */
export const lineName = (nets: readonly string[], index: Pick<DesignIndex, "display"> | null = null): string =>
  nets.map((net) => index?.display.get(net) ?? netShortName(net)).join(" / ");

export function designIndex(
  { parts, nets, undrawn = [] }: Netlist,
  onBoard: Iterable<readonly [net: string, onBoard: string]> = [],
): DesignIndex {
  const aliases = netAliases(nets);
  const own = new Map(onBoard);
  // KiCad's reports of the board have its names.
  for (const [net, name] of own) if (aliases.has(net) && !aliases.has(name)) aliases.set(name, [net]);
  const display = new Map<string, string>();
  const pinNet = new Map<string, string>();
  const pinsOf = new Map<string, PartPin[]>();
  for (const { name, nodes } of nets) {
    const shared = (aliases.get(lastSegment(name))?.length ?? 0) > 1;
    display.set(name, unescapeNet(shared ? name.replace(/^\//, "") : lastSegment(name)));
    for (const node of nodes) {
      const pin = { ...node, net: name };
      pinNet.set(`${node.ref}.${node.pin}`, name);
      if (!pinsOf.get(node.ref)?.push(pin)) pinsOf.set(node.ref, [pin]);
    }
  }
  for (const pins of pinsOf.values()) pins.sort((a, b) => naturalOrder(a.pin, b.pin));
  return {
    parts: new Map(parts.map((part) => [part.ref, part])),
    nets: new Map(nets.map((net) => [net.name, net])),
    aliases,
    display,
    pinNet,
    pinsOf,
    onBoard: own,
    undrawn,
  };
}

/** A net as a file's own text names it, with the pins that the netlist has on it. */
export const netIn = (kind: TextKind, index: DesignIndex | null, name: string) => ({
  name: (kind === "pcb" && index?.onBoard.get(name)) || name,
  nodes: index?.nets.get(name)?.nodes ?? [],
});

/** The net that the board's file calls so. */
export const netOnBoard = (index: DesignIndex | null, name: string): string =>
  [...(index?.onBoard ?? [])].find(([, own]) => own === name)?.[0] ?? name;

const earlier = new WeakMap<DesignIndex, Map<string, DesignIndex>>();

/** For what was said at a time: by the names of then, each with the part or net as it is called now. */
export function indexThen(index: DesignIndex, project: Pick<ProjectState, "renumbered">, at: number): DesignIndex {
  const later = project.renumbered?.filter(({ savedAt, at: since = savedAt }) => since > at) ?? [];
  if (later.length === 0) return index;
  const key = later.map(({ savedAt, at: since = savedAt }) => since).join();
  const known = earlier.get(index) ?? new Map<string, DesignIndex>();
  earlier.set(index, known);
  const { parts, nets } = namesSince(project, at);
  const then = known.get(key) ?? withNames(index, namesThen(parts), namesThen(nets));
  known.set(key, then);
  return then;
}

type NameThen = (name: string) => string | null;

/** Null for what came later, under the name of something else. */
function namesThen(names: NewNames["parts"]): NameThen {
  const then = new Map<string, string | null>(names.map(([was]) => [was, null]));
  for (const [was, is] of names) then.set(is, was);
  return (name) => (then.has(name) ? then.get(name)! : name);
}

function withNames({ parts, nets, onBoard }: DesignIndex, partThen: NameThen, netThen: NameThen): DesignIndex {
  const renamed = <Item>(items: Iterable<Item>, nameOf: (item: Item) => string | null) =>
    [...items].flatMap((item) => {
      const name = nameOf(item);
      return name === null ? [] : [[name, item] as const];
    });
  const netsThen = renamed(nets.values(), ({ name }) => netThen(name));
  const nodesThen = (net: Net) =>
    renamed(net.nodes, ({ ref }) => partThen(ref)).map(([ref, node]) => ({ ...node, ref }));
  return {
    ...designIndex(
      { parts: [], nets: netsThen.map(([name, net]) => ({ ...net, name, nodes: nodesThen(net) })) },
      onBoard,
    ),
    parts: new Map(renamed(parts.values(), ({ ref }) => partThen(ref))),
    nets: new Map(netsThen),
  };
}

/**
 * A net's full name means that net, also where a sheet has one of its own whose name ends so. Null for a name that
 * several have: a sheet drawn twice has two of each, and either may be the wrong one.
 */
export function netByAlias(index: DesignIndex, text: string): string | null {
  const name = text.trim();
  if (index.nets.has(name)) return name;
  const [net = null, ...others] = index.aliases.get(name) ?? [];
  return others.length === 0 ? net : null;
}

/** Reads "U1", "U1.3", "U1:3" or "U1 pin 3". The part must exist; the pin is not looked up. */
export function partPin(index: DesignIndex, text: string): { ref: string; pin?: string } | null {
  const name = text.trim();
  if (index.parts.has(name)) return { ref: name };
  const [, ref, pin] = /^([A-Za-z#]+\d+[A-Za-z]?)(?:[.:]| pin )([A-Za-z0-9]+)$/.exec(name) ?? [];
  return ref && index.parts.has(ref) ? { ref, pin } : null;
}

/** "R5 (10k)", or the reference alone where the value is not known. */
export function partLabel(index: DesignIndex | null, ref: string): string {
  const value = index?.parts.get(ref)?.value;
  return value ? `${ref} (${value})` : ref;
}

/** "REQ-3 (Runs from USB)" of the label "REQ-3 Runs from USB", in at most so many characters. */
export function briefChipLabel(id: string, label: string, most = 60): string {
  const words = label.startsWith(`${id} `) ? label.slice(id.length).trim() : "";
  const whole = words ? `${id} (${words})` : id;
  return whole.length > most ? `${whole.slice(0, most - 2).trimEnd()}…)` : whole;
}

/** KiCad gives each pin that is on no net a net of its own. */
export const isRealNet = (name: string | null): name is string => Boolean(name) && !name!.startsWith("unconnected-");

/** The net that a simulation takes as its ground, of these full names. */
export function groundNet(names: Iterable<string>): string | null {
  const all = [...names];
  const named = (pattern: RegExp) => all.find((name) => pattern.test(lastSegment(name)));
  return named(/^GND$/i) ?? named(/^(?:[ADPS]GND\d*|VSS|0V)$/i) ?? null;
}

export const byId = <Item extends { id: string }>(items: readonly Item[]): Map<string, Item> =>
  new Map(items.map((item) => [item.id, item]));
