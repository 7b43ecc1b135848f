// The loads that take much: what switches each of them or leads it out, and where its supply comes from.

import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { unique } from "@gavrovesk/protocol/lists";
import type { ClassRow } from "./model.js";
import { isConnector } from "./roles/parts.js";
import { type NetTopology, netsOf, partIs } from "./roles/topology.js";

type Row = Pick<ClassRow, "kind" | "nets" | "current">;

export interface HeavyLoad {
  /** The net between the load and what switches it. */
  line: string;
  /** A part that the load's current passes. */
  ref: string;
  rail: string;
  /** The part in the supply's way that feeds that rail. */
  from: string;
  /** Its share of what the rail carries. */
  share: number;
}

/** So many amperes need a wide track, which should be short. */
const MUCH = 1;

/** A class's kind for one of its nets. Power that feeds no chip is a load's line: it carries much, unless it is known not to. */
export const kindOn = (t: NetTopology, { kind, current }: Omit<Row, "nets">, net: string): ClassKind =>
  kind === "power" && !t.rails.has(net) && (current ?? MUCH) >= MUCH ? "high-current" : kind;

/** `chain` has the parts that the design's supply passes (`powerChain`). A rail that is not known to carry much feeds none. */
export function heavyLoads(t: NetTopology, rows: readonly Row[], chain: readonly string[]): HeavyLoad[] {
  const heavyRails = rows.flatMap(({ nets, current }) =>
    nets.flatMap((rail) => (t.rails.has(rail) && (current ?? 0) >= MUCH ? { rail, amps: current! } : [])),
  );
  const passes = (ref: string) =>
    !chain.includes(ref) && (isIc(ref) || prefixOf(ref) === "Q" || partIs(t, ref, isConnector));
  const partsOn = (line: string) => unique(t.on(line).map(({ ref }) => ref)).filter(passes);
  return rows.flatMap((row) =>
    row.nets
      .filter((net) => !t.rails.has(net) && kindOn(t, row, net) === "high-current")
      .flatMap((line) =>
        partsOn(line).flatMap((ref) =>
          heavyRails.flatMap(({ rail, amps }) => {
            const from = netsOf(t, ref).includes(rail) && chain.find((each) => netsOf(t, each).includes(rail));
            return from ? { line, ref, rail, from, share: Math.min(1, (row.current ?? MUCH) / amps) } : [];
          }),
        ),
      ),
  );
}
