// Finds the short way for which a drawn one goes round what others need: whoever reads of a long way wants to know what
// it spares.

import type { BoardFile } from "../board.js";
import { boardOutline } from "../geometry.js";
import type { ClearanceRules, Obstacles } from "../route/obstacles.js";
import { escapes } from "./escapes.js";
import { standingFor } from "./routes.js";
import { CORRIDORS, crossedBy, route } from "./search.js";
import type { FilledArea, RoutedConnection, RouteStepSpec } from "./types.js";

export interface ShortWay {
  /** In mm. */
  length: number;
  /** The areas of other nets that it cuts. */
  through: FilledArea[];
}

/** So many states such a search is worth. */
const BUDGET = 100_000;

/** Tells of a way on a drawn board which one would be half as long, if that only cut areas which tracks go round. */
export function shortWays(board: BoardFile, spec: RouteStepSpec, rules: ClearanceRules) {
  let read: { around: Obstacles; waysOut: FilledArea[] } | undefined;
  return ({ net, connection, length }: RoutedConnection): ShortWay | null => {
    if (!connection?.b) return null;
    read ??= { around: standingFor(board, spec, new Set()), waysOut: escapes(board) };
    const { around, waysOut } = read;
    const { crossing: _, ...link } = connection;
    const any = { ...spec, viaBudget: null, budget: BUDGET, returns: [], areas: waysOut };
    const found = route(around, link, any, rules, boardOutline(board).box, undefined, CORRIDORS.slice(0, 2));
    if (!found.ok || found.length > length / 2 || crossedBy(net, found.path, waysOut).length > 0) return null;
    const through = crossedBy(net, found.path, spec.returns);
    return through.length > 0 ? { length: found.length, through } : null;
  };
}
