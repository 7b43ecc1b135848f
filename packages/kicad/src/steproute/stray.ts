// Leads pads to copper of their net that somebody has set beside them, but not joined: mostly a via that the way is to
// go on from. It stands where another via would have to, so that the pad may have no way without it.

import { greatest } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import type { BoardFile } from "../board.js";
import { islandsByNet, isStray } from "../connectivity.js";
import { boardOutline } from "../geometry.js";
import { type CopperItem, copperItems } from "../route/copper.js";
import { type ClearanceRules, Obstacles } from "../route/obstacles.js";
import { endsBeside, padEnd } from "./ends.js";
import { isPaired, serves } from "./open.js";
import { add, standingFor } from "./routes.js";
import { CORRIDORS, route, sizeOf } from "./search.js";
import { SHORT_WAY } from "./single.js";
import type { RoutedConnection, RouteStepSpec } from "./types.js";

/** How many times as long as straight the way there may be. */
const ROUND = 2;

/** The short tracks to such copper of a step's nets; `isLeft` tells of what nobody has set there. */
export function toStray(
  board: BoardFile,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  isLeft: (item: CopperItem) => boolean,
): RoutedConnection[] {
  const outline = boardOutline(board).box;
  const around = new Obstacles(standingFor(board, spec, new Set()));
  return [...islandsByNet(board, spec.nets)].flatMap(([net, islands]) => {
    if (isPaired(spec, net)) return [];
    const { width } = sizeOf(spec, net);
    const pads = islands.flat().flatMap((item) => (item.kind === "pad" && serves(spec, item.id) ? item : []));
    return islands.filter(isStray).flatMap((items): RoutedConnection[] => {
      const uuids = new Set(items.flatMap((item) => (item.kind === "fill" ? [] : (item.uuid ?? []))));
      if (copperItems(board).every((item) => !uuids.has(item.uuid) || isLeft(item))) return [];
      const links = pads.flatMap((pad) => {
        const [b] = endsBeside(pad, items, width);
        return b
          ? { net, a: padEnd(board, pad.id, pad.at, pad.layers), b, length: round3(distance(pad.at, b.at)) }
          : [];
      });
      const link = greatest(links, ({ length }) => -length);
      if (!link) return [];
      const short = { ...spec, viaBudget: 0, budget: SHORT_WAY };
      const found = route(around, link, short, rules, outline, undefined, CORRIDORS.slice(0, 1));
      if (!found.ok || found.length > ROUND * link.length) return [];
      const { a, b } = link;
      const made = {
        net,
        from: a.name,
        to: b.name,
        onto: { to: b.onto! },
        path: found.path,
        length: found.length,
        vias: 0,
      };
      add(around, made, spec);
      return [made];
    });
  });
}
