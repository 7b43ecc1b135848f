// The nets of the design as the table lists and filters them.

import { isSinglePinNet, type NetKind, netKind, unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import type { NetlistNet, NetlistNode } from "@gavrovesk/protocol/kicad/reports";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { DesignIndex } from "../../lib/design-index.js";

export interface NetRow {
  net: NetlistNet;
  kind: NetKind;
  display: string;
  /** In lower case: the name as KiCad writes it and as people do. */
  names: string[];
}

/**
 * Ranks for sorting, lowest first. A new NetKind needs a rank here, or the comparison in netRows
 * has no number to work with.
 */
const NET_KIND_ORDER = { power: 0, signal: 1, unnamed: 2, unconnected: 3 };

export const NET_FILTERS = [
  { value: "all", label: "All" },
  { value: "power", label: "Power" },
  { value: "signal", label: "Signals" },
  { value: "unnamed", label: "Unnamed", title: "Unlabeled nets, auto-named after a pin" },
  { value: "single", label: "Single pin", title: "Single-pin nets, often a missing wire" },
  { value: "unconnected", label: "Not connected", title: "Unconnected pins" },
] as const;

export type NetFilter = (typeof NET_FILTERS)[number]["value"];

/**
 * Sorts by kind first, then by display name in natural order, so that "D2" comes before "D10". The
 * spread makes a new array, which leaves the index untouched by the sort.
 */
export function netRows({ nets, display }: DesignIndex): NetRow[] {
  const rows = [...nets.values()].map((net) => ({
    net,
    kind: netKind(net),
    display: display.get(net.name) ?? net.name,
    names: [net.name.toLowerCase(), unescapeNet(net.name).toLowerCase()],
  }));
  return rows.sort((a, b) => NET_KIND_ORDER[a.kind] - NET_KIND_ORDER[b.kind] || naturalOrder(a.display, b.display));
}

/**
 * "single" is a test on the net itself and cuts across the kinds; the remaining values are
 * compared with the kind.
 */
export const netMatchesFilter = ({ net, kind }: NetRow, filter: NetFilter): boolean =>
  filter === "all" || (filter === "single" ? isSinglePinNet(net) : kind === filter);

/**
 * A name matches on any part of it, a node only as a whole: "r1" finds the nets at R1 but not
 * those that merely touch R10, and "r1.2" finds the net at that pin. Blank text lets every row of
 * the filter through.
 */
export function filterNets(rows: readonly NetRow[], filter: NetFilter, typed: string): NetRow[] {
  const text = typed.trim().toLowerCase();
  const isNamed = ({ ref, pin }: NetlistNode) => ref.toLowerCase() === text || `${ref}.${pin}`.toLowerCase() === text;
  return rows.filter(
    (row) =>
      netMatchesFilter(row, filter) && (row.names.some((name) => name.includes(text)) || row.net.nodes.some(isNamed)),
  );
}
