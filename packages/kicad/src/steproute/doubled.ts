// The order in which a pair's nets join the pads of one part, as the doubled ones of a USB-C socket: one of the two
// links runs in front of the pads and one behind them, and the first that is drawn may take the only way of the other.

import type { Box } from "@gavrovesk/protocol/box";
import { sum } from "@gavrovesk/protocol/lists";
import { type ClearanceRules, Obstacles } from "../route/obstacles.js";
import { type PairConnection, refOf } from "./open.js";
import { ROUND } from "./pair.js";
import { add, type Routes } from "./routes.js";
import { CORRIDORS, route } from "./search.js";
import type { RouteStepSpec, StepConnection } from "./types.js";

/**
 * How much longer such a way may be for the pins between its pads, and as how long one counts that is shut in, in mm.
 */
const ASIDE = 2;
const SHUT = 30;

/** The connections with these links first, in an order that leaves each a short way where there is one. */
export function doubledFirst(
  connections: readonly StepConnection[],
  pairs: readonly PairConnection[],
  routes: Routes,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  outline: Box | null,
): readonly StepConnection[] {
  const isDoubled = ({ net, a, b }: StepConnection) =>
    b !== undefined && refOf(a.name) === refOf(b.name) && pairs.some(({ nets }) => nets.includes(net));
  const links = connections.filter(isDoubled);
  if (links.length < 2) return connections;
  /** How long the ways are, each on top of those before it. */
  const lengthsIn = (order: readonly StepConnection[]) => {
    const all = new Obstacles(routes.around);
    return order.map((link) => {
      const found = route(all, link, { ...spec, viaBudget: 0 }, rules, outline, undefined, CORRIDORS.slice(0, 1));
      if (found.ok) add(all, { net: link.net, path: found.path }, spec);
      return found.ok ? found.length : SHUT;
    });
  };
  const isFar = (length: number, link: StepConnection) => length > ROUND * link.length + ASIDE;
  const first = lengthsIn(links);
  const far = links.filter((link, i) => isFar(first[i]!, link));
  if (far.length === 0) return connections;
  const turned = [...far, ...links.filter((link) => !far.includes(link))];
  const isBetter = sum(lengthsIn(turned)) < sum(first);
  return isBetter ? [...turned, ...connections.filter((each) => !links.includes(each))] : connections;
}
