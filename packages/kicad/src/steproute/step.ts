// Draws what a routing step lacks on the board: its coupled pairs, then the other connections, the shortest first. One that
// finds no way may take up the step's routes in its way, once, if all of them can be drawn again after it.

import { type Box, grow } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import type { BoardFile } from "../board.js";
import { boardOutline, boxOf } from "../geometry.js";
import { type ClearanceRules, Obstacles, obstacles } from "../route/obstacles.js";
import { boxHolds } from "../spatial.js";
import { areasOn, connections, type PairConnection, pairConnections, planes } from "./open.js";
import { routePair } from "./pair.js";
import { asObstacles, CORRIDORS, legsOf, route, sizeOf } from "./search.js";
import type { FailedConnection, RoutedConnection, RouteStepResult, RouteStepSpec, StepConnection } from "./types.js";

/** The most states of a search that has something to fall back on. */
const SHORT_WAY = 20_000;

export function routeStep(board: BoardFile, given: RouteStepSpec, rules: ClearanceRules): RouteStepResult {
  const outline = boardOutline(board).box;
  const spec = { ...given, areas: areasOn(board, outline, given.spared) };
  const planesOf = planes(board, spec.nets);
  const pairs = pairConnections(board, spec, planesOf);
  const open = connections(board, spec, planesOf).filter(
    (connection) => !pairs.some((pair) => covers(pair, connection)),
  );
  const failed: FailedConnection[] = [];
  let states = 0;
  let ripped = 0;

  const coupled: RoutedConnection[] = [];
  let fixed = obstacles(board);
  for (const pair of pairs) {
    const result = routePair(board, fixed, pair, spec, rules, outline);
    states += result.states;
    if (result.ok) {
      coupled.push(...result.routed);
      fixed = over(fixed, result.routed, spec, pair.width);
      continue;
    }
    const why = `the pair ${pair.nets.join("/")}: ${result.why}`;
    for (const i of [0, 1] as const)
      failed.push({ net: pair.nets[i], from: pair.a[i], to: pair.b[i], why, obstacles: result.obstacles });
  }

  /** What is drawn, by its place in the order of work. */
  let drawn = new Map<number, RoutedConnection>();
  let around = over(fixed, [], spec);
  const draw = (i: number) => {
    let connection = open[i]!;
    const search = (more: Partial<RouteStepSpec> = {}) => {
      const plane = connection.plane ?? planesOf.get(connection.net);
      const found = route(around, connection, { ...spec, ...more }, rules, outline, plane);
      states += found.states;
      return found;
    };
    let found = search(connection.orDrop ? { viaBudget: 0, budget: SHORT_WAY } : {});
    if (connection.orDrop && !(found.ok && found.length <= 2 * connection.length)) {
      connection = { net: connection.net, a: connection.a, length: 0 };
      found = search();
    }
    const { net, a, b } = connection;
    if (!found.ok) return found;
    const { path, length, vias, drop } = found;
    const onto = { ...(a.onto && { from: a.onto }), ...(b?.onto && { to: b.onto }) };
    const ends = { from: a.name, to: b?.name ?? "", ...((a.onto || b?.onto) && { onto }) };
    const done: RoutedConnection = { net, ...ends, path, length, vias, ...(drop && { drop }) };
    drawn.set(i, done);
    add(around, done, spec);
    const { vias: wanted = 1 } = connection;
    if (drop && wanted > 1) {
      done.more = [];
      while (done.more.length < wanted - 1) {
        connection = { ...connection, apartFrom: [drop, ...done.more.map((each) => each.drop)] };
        const next = search({ budget: SHORT_WAY });
        if (!next.ok || !next.drop) break;
        const way = { path: next.path, drop: next.drop };
        done.more.push(way);
        done.vias += next.vias;
        add(around, { net, ...way }, spec);
      }
      if (done.more.length < wanted - 1) done.wanted = wanted;
    }
    return found;
  };
  const inOrder = () => [...drawn].sort(([i], [j]) => i - j);

  /** Draws a connection in place of what lies in its way, and that again after it; or leaves all as it was. */
  const takeUp = (i: number): boolean => {
    const way = wayOf(open[i]!);
    const blocking = inOrder().filter(([, { net, path }]) => net !== open[i]!.net && passes(path, way));
    if (blocking.length === 0) return false;
    const before = { drawn, around };
    drawn = new Map(drawn);
    for (const [j] of blocking) drawn.delete(j);
    around = over(
      fixed,
      inOrder().map(([, done]) => done),
      spec,
    );
    if ([i, ...blocking.map(([j]) => j)].every((j) => draw(j).ok)) {
      ripped += blocking.length;
      return true;
    }
    ({ drawn, around } = before);
    return false;
  };

  for (const [i, { net, a, b }] of open.entries()) {
    const found = draw(i);
    if (found.ok || takeUp(i)) continue;
    const { why, obstacles } = found;
    failed.push({ net, from: a.name, to: b?.name ?? `the ${net} plane`, why, obstacles });
  }
  return { routed: [...coupled, ...inOrder().map(([, done]) => done)], failed, ripped, states };
}

/** Whether a pair's link is this connection. */
const covers = ({ nets, a, b }: PairConnection, connection: StepConnection) =>
  ([0, 1] as const).some((i) => {
    const ends = [connection.a.name, connection.b?.name];
    return nets[i] === connection.net && ends.includes(a[i]) && ends.includes(b[i]);
  });

/** The box that the widest search of a connection looks at. */
const wayOf = ({ a, b }: StepConnection): Box =>
  grow(boxOf(b ? [a.at, b.at] : [a.at]), CORRIDORS[CORRIDORS.length - 1]!.corridor);

const passes = (path: RoutedConnection["path"], box: Box) =>
  path.some((step) => ("via" in step ? [step.via] : step.points).some((point: Point) => boxHolds(box, point)));

/** The obstacles with some routes on top. Pairs have a width of their own. */
function over(under: Obstacles, routes: readonly RoutedConnection[], spec: RouteStepSpec, width?: number): Obstacles {
  const all = new Obstacles(under);
  for (const done of routes) add(all, done, spec, width);
  return all;
}

function add(
  to: Obstacles,
  route: Pick<RoutedConnection, "net" | "path" | "drop" | "more">,
  spec: RouteStepSpec,
  width?: number,
): void {
  const { net } = route;
  const size = sizeOf(spec, net);
  for (const { obstacle, layers } of asObstacles(net, legsOf(route), width ?? size.width, size.via))
    to.add(obstacle, layers);
}
