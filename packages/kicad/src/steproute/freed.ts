// Finds the nets whose tracks take the room of others. One that leads round a chip closes several of its pins in, while
// what lies nearest to each of these may be any other.

import { greatest, groupBy, unique } from "@gavrovesk/protocol/lists";
import type { BoardFile } from "../board.js";
import { boardOutline } from "../geometry.js";
import { copperItems } from "../route/copper.js";
import type { ClearanceRules } from "../route/obstacles.js";
import { connections, planes } from "./open.js";
import { over, standingFor } from "./routes.js";
import { CORRIDORS, route } from "./search.js";
import { fromFinest, isOver, LEVEL_BUDGET } from "./single.js";
import type { RoutedConnection, RouteStepSpec, StepConnection } from "./types.js";

export interface Freed {
  /** The net that is in the way. */
  by: string;
  /** The nets of the connections that have ways without its tracks. */
  nets: string[];
}

/** On its own grid the widest corridor misses gaps that just fit. */
const WAYS = CORRIDORS.map((corridor) => ({ ...corridor, coarse: 1 }));

/**
 * Which of some nets leave no way to what `spec` still lacks, the one that frees most first, and each further
 * one without those before it.
 */
export function freedBy(
  board: BoardFile,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  others: readonly string[],
): Freed[] {
  const copper = groupBy(copperItems(board), ({ net }) => net);
  const copperOf = (nets: readonly string[]) => nets.flatMap((net) => copper.get(net) ?? []).map(({ uuid }) => uuid);
  const all = connections(board, spec, planes(board, spec.nets));
  let ways = waysFor(all, { board, spec, rules, gone: [], ways: [] });
  let left = without(all, ways);
  const found: Freed[] = [];
  while (left.length > 0) {
    const taken = found.map(({ by }) => by);
    const tries = others.flatMap((by) => {
      if (isOver(spec) || taken.includes(by)) return [];
      const freed = waysFor(left, { board, spec, rules, gone: copperOf([...taken, by]), ways });
      return freed.length > 0 ? { by, freed } : [];
    });
    const best = greatest(tries, ({ freed }) => freed.length);
    if (!best) break;
    found.push({ by: best.by, nets: unique(best.freed.map(({ net }) => net)) });
    ways = [...ways, ...best.freed];
    left = without(left, best.freed);
  }
  return found;
}

const without = (links: readonly StepConnection[], ways: readonly RoutedConnection[]) =>
  links.filter(
    ({ net, a, b }) => !ways.some((way) => way.net === net && way.from === a.name && way.to === (b?.name ?? "")),
  );

interface Around {
  board: BoardFile;
  spec: RouteStepSpec;
  rules: ClearanceRules;
  /** The copper that is not there, by its uuids. */
  gone: readonly string[];
  /** What is drawn besides. */
  ways: readonly RoutedConnection[];
}

/** The ways of those links that have one, each past those before it, whatever areas they cut. */
function waysFor(links: readonly StepConnection[], { board, spec, rules, gone, ways }: Around): RoutedConnection[] {
  const any = { ...spec, viaBudget: null, budget: LEVEL_BUDGET, areas: [], returns: [] };
  const outline = boardOutline(board).box;
  const poured = planes(board, spec.nets);
  let around = over(standingFor(board, spec, new Set(gone)), ways, spec);
  return links.flatMap((link) => {
    if (isOver(spec)) return [];
    const { net, a, b, width } = link;
    const found = route(around, fromFinest(link), any, rules, outline, link.plane ?? poured.get(net), WAYS);
    if (!found.ok) return [];
    const way = { ...found, net, from: a.name, to: b?.name ?? "", ...(width !== undefined && { width }) };
    around = over(around, [way], spec);
    return way;
  });
}
