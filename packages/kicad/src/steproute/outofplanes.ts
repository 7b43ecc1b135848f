// Leads ways out of the planes that they were let through: where many shut each other in, that gives all a place, and
// once all have theirs, most find one that leaves the planes whole.

import { greatest, sum } from "@gavrovesk/protocol/lists";
import { lineLength } from "@gavrovesk/protocol/point";
import { CORRIDORS, dearOn } from "./search.js";
import { areMade, draw, isOver, isSpent, type Work } from "./single.js";
import type { RoutedConnection, RouteStepSpec } from "./types.js";

/** How much of a way lies on some layers, in mm. */
const lengthOn = ({ path }: Pick<RoutedConnection, "path">, isOn: (layer: string) => boolean): number =>
  sum(path.map((leg) => ("via" in leg || !isOn(leg.layer) ? 0 : lineLength(leg.points))));

/** What a way counts, but for its bends. */
export const costOf = (spec: RouteStepSpec, { net, path, vias }: RoutedConnection): number =>
  vias * spec.cost.via +
  sum(path.map((leg) => ("via" in leg ? 0 : lineLength(leg.points) * dearOn(spec, net, leg.layer))));

/** Shorter ways through a plane stay, in mm: they are worth no search. */
const SHORT = 3;

/**
 * Draws the ways through planes anew, at what those count: the longest first. `made` are joined
 * by ways that lead past them.
 */
export function leavePlanes(work: Work, made: readonly number[]): void {
  const { through, ...spec } = work.spec;
  if (!through) return;
  work.spec = spec;
  const { routes } = work;
  const isNew = (route: RoutedConnection) => !spec.earlier?.routes.includes(route);
  const inPlanes = (route: RoutedConnection) => lengthOn(route, (layer) => through.layers.includes(layer));
  let left = routes
    .inOrder()
    .filter(([, route]) => isNew(route) && through.nets.includes(route.net) && inPlanes(route) > SHORT);
  // A try that finds all its ways is worth nothing once the time is over.
  const until = (Date.now() + (spec.until ?? Number.POSITIVE_INFINITY)) / 2;
  while (left.length > 0 && !isSpent(work) && !isOver({ until })) {
    const [i, route] = greatest(left, ([, route]) => inPlanes(route))!;
    left = left.filter(([j]) => j !== i);
    const most = costOf(spec, route);
    routes.attempt(() => {
      routes.remove([i]);
      return draw(work, i, CORRIDORS).ok && costOf(spec, routes.at(i)!) < most && areMade(work, made);
    });
  }
}
