// What draws blocks together, what keeps them apart, and how firmly each part hangs in its own.

import type { ClassKind } from "@gavrovesk/protocol/layout";
import { sortedNames, sum, unique } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { round2 } from "@gavrovesk/protocol/rounding";
import { heavyLoads } from "../loads.js";
import { powerChain, powerFeeds } from "../powerchain.js";
import { netsOf } from "../roles/topology.js";
import { rule } from "../rules.js";
import type { BoardBlock } from "./block.js";
import { WIDE, type Wiring } from "./wiring.js";

export interface BlockLink {
  a: string;
  b: string;
  kind: "power" | "signal";
  nets: string[];
  weight: number;
  /** How much of the weight is copper that should lead there by the shortest way, past no other block. */
  direct?: number;
}

export interface BlockApart {
  /** The converter. */
  a: string;
  b: string;
  mm: number;
  rule: "LW-402" | "LW-405";
  why: string;
}

/** How much it matters that a net of a kind is short. */
export const WEIGHT: Readonly<Record<ClassKind, number>> = {
  rf: 8,
  switching: 6,
  diff: 4,
  "high-current": 3,
  clock: 3,
  analog: 2,
  signal: 1,
  power: 1,
  ground: 1,
  "high-voltage": 1,
};

/** What the way of the supply through the board adds to a link: its tracks are wide and carry all that is used. */
const FEEDS = 4;

/** A load's line carries power as well, but only between what drives it and its connector. */
const isRail = ({ t, kindOf }: Wiring, net: string) => t.rails.has(net) || kindOf(net) === "power";

/** What carries much, or takes no detour without harm. */
const DIRECT: readonly ClassKind[] = ["rf", "switching", "high-current"];

const weightOf = (wiring: Wiring, net: string) => (isRail(wiring, net) ? 1 : WEIGHT[wiring.kindOf(net)]);

/** The heaviest first. */
export function linksOf(blocks: readonly BoardBlock[], wiring: Wiring): BlockLink[] {
  const { netlist, t } = wiring;
  const blockOf = new Map(blocks.flatMap(({ id, refs }) => refs.map((ref) => [ref, id] as const)));
  const links = new Map<string, BlockLink>();
  for (const { name: net } of netlist.nets) {
    if (t.isGround(net)) continue;
    const ids = sortedNames(wiring.partsOn(net).map((ref) => blockOf.get(ref)!));
    const kind = isRail(wiring, net) ? "power" : "signal";
    for (const [i, a] of ids.entries()) {
      for (const b of ids.slice(i + 1)) {
        const key = `${a} ${b} ${kind}`;
        const link: BlockLink = links.get(key) ?? { a, b, kind, nets: [], weight: 0 };
        links.set(key, link);
        link.nets.push(net);
        const weight = weightOf(wiring, net) / (ids.length - 1);
        link.weight += weight;
        if (kind === "signal" && DIRECT.includes(wiring.kindOf(net))) link.direct = (link.direct ?? 0) + weight;
      }
    }
  }
  const chain = powerChain(t);
  const between = (...pair: string[]) => [...sortedNames(pair.map((ref) => blockOf.get(ref)!)), "power"].join(" ");
  const loads = heavyLoads(t, wiring.rows, chain).map(({ from, ref }) => between(from, ref));
  for (const key of [...powerFeeds(t, chain).map((pair) => between(...pair)), ...unique(loads)]) {
    const link = links.get(key);
    if (!link) continue;
    link.weight += FEEDS;
    link.direct = (link.direct ?? 0) + FEEDS;
  }
  return [...links.values()]
    .map((link) => ({ ...link, nets: sortedNames(link.nets), weight: round2(link.weight) }))
    .sort((x, y) => y.weight - x.weight || naturalOrder(x.a, y.a) || naturalOrder(x.b, y.b));
}

export function keptApart(blocks: readonly BoardBlock[], { t }: Pick<Wiring, "t">): BlockApart[] {
  const converters = blocks.filter(({ kind, noisy }) => kind === "converter" && noisy.length > 0);
  return converters.flatMap((a) => {
    // A block is called after its key part, which may only measure what transistors beside it switch.
    const isOwn = a.anchor === null || netsOf(t, a.anchor).some((net) => a.noisy.includes(net));
    const nodes = isOwn ? `${a.name}'s switch nodes` : `the switch nodes beside ${a.name}`;
    return blocks.flatMap(({ id, name, kind, sensitive }) => {
      const by = (ruleId: BlockApart["rule"], what: string): BlockApart => ({
        a: a.id,
        b: id,
        mm: rule(ruleId).params.min,
        rule: ruleId,
        why: `${nodes} and ${name}'s ${what}`,
      });
      if (kind === "rf") return by("LW-402", "RF");
      if (kind === "converter" || sensitive.length === 0) return [];
      return by("LW-405", sensitive.length === 1 ? sensitive[0]! : `${sensitive.length} sensitive nets`);
    });
  });
}

export function tiesOf(blocks: readonly BoardBlock[], wiring: Wiring): Map<string, number> {
  const ties = new Map<string, number>();
  for (const { refs } of blocks) {
    const own = new Set(refs);
    const tie = (net: string) => {
      const parts = wiring.partsOn(net);
      if (wiring.t.isGround(net) || parts.length < 2 || parts.length > WIDE) return 0;
      return (weightOf(wiring, net) * (parts.filter((ref) => own.has(ref)).length - 1)) / (parts.length - 1);
    };
    for (const ref of refs) ties.set(ref, round2(sum([...new Set(netsOf(wiring.t, ref))].map(tie))));
  }
  return ties;
}
