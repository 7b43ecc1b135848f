// What every step of making blocks looks up about a design, indexed once.

import type { Brief } from "@gavrovesk/protocol/brief/document";
import { isConnectorRef } from "@gavrovesk/protocol/kicad/refs";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { sortedNames } from "@gavrovesk/protocol/lists";
import { kindOn } from "../loads.js";
import type { ClassRow, LayoutRegion } from "../model.js";
import { CONNECTOR, isChip, isMainsConverter, isTvs } from "../roles/parts.js";
import { partIs } from "../roles/topology.js";
import type { DecouplingAssignment, NetTopology, PassiveRole } from "../roles.js";

export interface BlockInput {
  netlist: Netlist;
  t: NetTopology;
  roles: readonly PassiveRole[];
  rows: readonly Pick<ClassRow, "kind" | "nets" | "current" | "rate">[];
  decoupling?: readonly DecouplingAssignment[];
  brief?: Pick<Brief, "functions"> | null;
  /** The plan's regions, which may hold a function's parts apart. */
  regions?: readonly Pick<LayoutRegion, "blocks">[];
  /** What parts turn to heat, in W, where that is known. */
  watts?: ReadonlyMap<string, number>;
  /** A part's courtyard, in mm². */
  area?: (ref: string) => number | null;
}

export interface Wiring extends BlockInput {
  /** The fitted parts that are on a net, by reference. */
  wired: string[];
  /** The fitted parts on a net, by reference. */
  partsOn(net: string): readonly string[];
  kindOf(net: string): ClassKind;
  pinCount(ref: string): number;
  /** What a block gathers round: nothing that clamps a connector's line, or a supply. */
  isKeyChip(ref: string): boolean;
  /** Unlike the test for passive roles, this takes in USB1 and does not look at the footprint. */
  isConnector(ref: string): boolean;
}

/** A net on more parts than this does not tell which block a part belongs to. */
export const WIDE = 6;

export function wiringOf(input: BlockInput): Wiring {
  const { netlist, t, roles, rows } = input;
  const guards = new Set(roles.flatMap(({ ref, role }) => (role === "esd" ? ref : [])));
  const parts = new Map(netlist.nets.map(({ name }) => [name, sortedNames(t.on(name).map(({ ref }) => ref))]));
  const kinds = new Map(rows.flatMap((row) => row.nets.map((net) => [net, kindOn(t, row, net)] as const)));
  return {
    ...input,
    wired: sortedNames(t.pinsOf.keys()),
    partsOn: (net) => parts.get(net) ?? [],
    kindOf: (net) => kinds.get(net) ?? "signal",
    pinCount: (ref) => t.pinsOf.get(ref)?.size ?? 0,
    isKeyChip: (ref) =>
      partIs(t, ref, (part) => isMainsConverter(part) || (isChip(part) && !isTvs(part))) && !guards.has(ref),
    isConnector: (ref) => isConnectorRef(ref) || CONNECTOR.test(t.parts.get(ref)?.lib ?? ""),
  };
}
