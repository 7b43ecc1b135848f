// Draws what a routing step lacks on the board: its coupled pairs, then the other connections, the shortest first. One that
// finds no way may take up the step's routes in its way, once, if all of them can be drawn again after it.

import { unique } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import type { BoardFile } from "../board.js";
import { boardOutline } from "../geometry.js";
import { copperItems } from "../route/copper.js";
import {
  type ClearanceRules,
  clearanceHits,
  itemObstacles,
  type NewCopper,
  Obstacles,
  obstacles,
  type Placed,
} from "../route/obstacles.js";
import { viasBeside } from "./beside.js";
import { onClearPart, padEnd } from "./ends.js";
import { areasOn, connections, type PairConnection, pairConnections, planes } from "./open.js";
import { routePair } from "./pair.js";
import { asObstacles, CORRIDORS, type Corridor, type Drawn, legsOf, route, sizeOf } from "./search.js";
import type {
  FailedConnection,
  RoutedConnection,
  RouteStepResult,
  RouteStepSpec,
  SearchResult,
  StepConnection,
} from "./types.js";

type Found = Extract<SearchResult, { ok: true }>;

/** The most states of a search that has something to fall back on. */
const SHORT_WAY = 20_000;
/** Before a way goes far round, it may cross others. In a narrow corridor it would cross them before it goes round. */
const NEAR = CORRIDORS.slice(0, -1);
const FAR = CORRIDORS.slice(-1);
/** How much longer a way counts where it crosses a route that was not taken up before. */
const PRICE = 2;
const MOST_PRICE = 240;
/** How many routes one connection may have drawn, itself among them; and where little is left to draw. */
const MOST_TRIES = 20;
const LAST_TRIES = 60;
/** How many obstacles of a failed connection are named. */
const MOST_NAMED = 5;
/** A step that has looked at so many states takes up nothing more: it would run out of its time, and draw nothing at all. */
const ENOUGH = 60_000_000;

export function routeStep(board: BoardFile, given: RouteStepSpec, rules: ClearanceRules): RouteStepResult {
  const outline = boardOutline(board).box;
  const spec = { ...given, areas: areasOn(board, outline, given.spared) };
  const { routes: earlier, copper } = given.earlier ?? { routes: [], copper: [] };
  const movable = earlier.filter(({ connection }) => connection);
  const planesOf = planes(board, unique([...spec.nets, ...movable.map(({ net }) => net)]));
  const pairs = pairConnections(board, spec, planesOf);
  let fixed = new Obstacles(obstacles(board, new Set(copper)));
  for (const route of earlier) if (!route.connection) add(fixed, route, spec, pairWidth(route, spec));
  const missing = connections(board, spec, planesOf)
    .filter((connection) => !pairs.some((pair) => covers(pair, connection)))
    .map((connection): StepConnection => {
      const { net, a, b } = connection;
      const track = { net, width: sizeOf(spec, net).width, rules };
      const [from, to] = [a, b].map((end) => end && onClearPart(end, fixed, track, spec.layers));
      return { ...connection, a: from!, ...(to && { b: to }) };
    });
  /** In their order of work. */
  const all = [...movable.map(({ connection }) => connection!), ...missing];
  const failed: FailedConnection[] = [];
  let states = 0;
  let ripped = 0;

  const coupled: RoutedConnection[] = [];
  for (const pair of pairs) {
    const result = routePair(board, over(fixed, movable, spec), pair, spec, rules, outline);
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

  /** What is drawn, by its place among all. */
  let drawn = new Map(movable.entries());
  let around = over(fixed, movable, spec);
  const search = (
    connection: StepConnection,
    corridors: readonly Corridor[],
    more: Partial<RouteStepSpec> = {},
    on = around,
  ) => {
    const plane = connection.plane ?? planesOf.get(connection.net);
    const found = route(on, connection, { ...spec, ...more }, rules, outline, plane, corridors);
    states += found.states;
    return found;
  };
  const draw = (i: number, corridors: readonly Corridor[]) => {
    let connection = all[i]!;
    let found = search(connection, corridors, connection.orDrop ? { viaBudget: 0, budget: SHORT_WAY } : {});
    if (connection.orDrop && !(found.ok && found.length <= 2 * connection.length)) {
      connection = dropOf(connection);
      found = search(connection, corridors);
    }
    if (found.ok) place(i, connection, found);
    return found;
  };
  /** Draws a connection as it was found. */
  const place = (i: number, connection: StepConnection, { path, length, vias, drop }: Found) => {
    const { net, a, b, vias: wanted = 1 } = connection;
    const onto = { ...(a.onto && { from: a.onto }), ...(b?.onto && { to: b.onto }) };
    const ends = { from: a.name, to: b?.name ?? "", ...((a.onto || b?.onto) && { onto }) };
    const done: RoutedConnection = { net, ...ends, path, length, vias, ...(drop && { drop }), connection: all[i]! };
    // A step with a via budget keeps to that.
    const byCurrent = spec.viaBudget === null && !spec.cutOff;
    const beside = byCurrent ? viasBeside(net, path, sizeOf(spec, net), around, rules) : [];
    if (beside.length > 0) done.beside = beside;
    done.vias += beside.length;
    drawn.set(i, done);
    add(around, done, spec);
    if (!drop || wanted <= 1) return;
    done.more = [];
    while (done.more.length < wanted - 1 && (spec.viaBudget === null || done.vias < spec.viaBudget)) {
      const next = search(connection, CORRIDORS, { budget: SHORT_WAY });
      if (!next.ok || !next.drop) break;
      const way = { path: next.path, drop: next.drop };
      done.more.push(way);
      done.vias += next.vias;
      add(around, { net, ...way }, spec);
    }
    if (done.more.length < wanted - 1) done.wanted = wanted;
  };
  const inOrder = () => [...drawn].sort(([i], [j]) => i - j);

  /** Leads a pad that has no room for a via of its own to one beside it that reaches the plane. */
  const share = (i: number): boolean => {
    const { net, a, beside = [] } = all[i]!;
    const isOpen = (name: string) =>
      missing.some((other, nth) => other.net === net && other.a.name === name && !drawn.has(movable.length + nth));
    for (const { name, at } of beside.filter(({ name }) => !isOpen(name))) {
      const connection = { net, a, b: padEnd(board, name, at), length: distance(a.at, at) };
      const found = search(connection, NEAR, { viaBudget: 0, budget: SHORT_WAY });
      if (!found.ok) continue;
      place(i, connection, found);
      return true;
    }
    return false;
  };

  /**
   * Draws a connection across the routes in its way. They are drawn again after it, and may cross others in turn, each time
   * at a higher price; or all stays as it was.
   */
  const takeUp = (i: number): boolean => {
    if (inOrder().every(([, { net }]) => net === all[i]!.net)) return false;
    const before = { drawn, around };
    drawn = new Map(drawn);
    const taken = new Map<number, number>();
    const waiting = [i];
    const most = earlier.length > 0 ? LAST_TRIES : MOST_TRIES;
    for (let tries = 0; waiting.length > 0 && tries < most && states < ENOUGH; tries++) {
      const j = waiting[0]!;
      const connection = all[j]!.orDrop ? dropOf(all[j]!) : all[j]!;
      const others = inOrder().filter(([, { net }]) => net !== connection.net);
      const own = inOrder().flatMap(([, done]) => (done.net === connection.net ? done : []));
      const crossing = others.map(([k, done]) => ({
        copper: copperOf(done, spec),
        price: Math.min(MOST_PRICE, PRICE * 2 ** (taken.get(k) ?? 0)),
      }));
      const found = search({ ...connection, crossing }, FAR, {}, over(fixed, own, spec));
      if (!found.ok) break;
      waiting.shift();
      for (const [k, done] of others) {
        if (!crosses(connection.net, found, done, spec, rules)) continue;
        drawn.delete(k);
        taken.set(k, (taken.get(k) ?? 0) + 1);
        waiting.push(k);
      }
      around = over(
        fixed,
        inOrder().map(([, done]) => done),
        spec,
      );
      place(j, connection, found);
    }
    if (waiting.length === 0) {
      taken.delete(i);
      ripped += taken.size;
      return true;
    }
    ({ drawn, around } = before);
    return false;
  };

  /** What the best way of a connection would run across if all tracks and vias gave way. */
  const closedBy = (connection: StepConnection): string[] => {
    if (states >= ENOUGH || spec.cutOff) return [];
    const { net } = connection;
    const own = new Set(copper);
    const standing = copperItems(board).filter((item) => item.net !== net && !own.has(item.uuid));
    const routes = inOrder().filter(([, done]) => done.net !== net);
    const crossed = [...standing.flatMap(itemObstacles), ...routes.flatMap(([, done]) => copperOf(done, spec))];
    const bare = obstacles(board, new Set([...own, ...standing.map(({ uuid }) => uuid)]));
    const found = search({ ...connection, crossing: [{ copper: crossed, price: PRICE }] }, FAR, {}, bare);
    const hits = found.ok ? clearanceHits(around, newCopper(net, found, spec), rules) : [];
    const byNet = new Map(
      hits.map((hit) => [hit.net, hit.net === null ? hit.obstacle : `${hit.obstacle} (${hit.net})`]),
    );
    return [...byNet.values()].slice(0, MOST_NAMED);
  };

  for (const [nth, { net, a, b }] of missing.entries()) {
    const i = movable.length + nth;
    if (draw(i, NEAR).ok || share(i) || takeUp(i)) continue;
    const found = draw(i, FAR);
    if (found.ok) continue;
    const closing = closedBy(all[i]!);
    const near = closing.length > 0 ? closing : found.obstacles;
    failed.push({ net, from: a.name, to: b?.name ?? `the ${net} plane`, why: found.why, obstacles: near });
  }
  const stays = new Set<RoutedConnection>(movable.filter((route, i) => drawn.get(i) === route));
  const routed = [...coupled, ...inOrder().flatMap(([, done]) => (stays.has(done) ? [] : done))];
  const moved = earlier.flatMap((route, i) => (route.connection && !stays.has(route) ? i : []));
  return { routed, ...(moved.length > 0 && { moved }), failed, ripped, states };
}

/** The width of a pair's track, which has one of its own. */
const pairWidth = ({ net, pair, coupled }: RoutedConnection, { pairs = [] }: RouteStepSpec) =>
  pair || coupled !== undefined ? pairs.find(({ nets }) => nets.includes(net))?.width : undefined;

/** Whether a pair's link is this connection. */
const covers = ({ nets, a, b }: PairConnection, connection: StepConnection) =>
  ([0, 1] as const).some((i) => {
    const ends = [connection.a.name, connection.b?.name];
    return nets[i] === connection.net && ends.includes(a[i]) && ends.includes(b[i]);
  });

/** What is left of a connection that leads to a capacitor, or else to the plane. */
const dropOf = ({ net, a }: StepConnection): StepConnection => ({ net, a, length: 0 });

/** Whether a way comes too close to a route. */
function crosses(
  net: string,
  found: Found,
  done: RoutedConnection,
  spec: RouteStepSpec,
  rules: ClearanceRules,
): boolean {
  const route = new Obstacles();
  for (const { obstacle, layers } of copperOf(done, spec)) route.add(obstacle, layers);
  return clearanceHits(route, newCopper(net, found, spec), rules).length > 0;
}

function newCopper(net: string, found: Found, spec: RouteStepSpec): NewCopper[] {
  const { width, via } = sizeOf(spec, net);
  return legsOf(found).flatMap((leg): NewCopper[] =>
    "via" in leg
      ? [{ kind: "via", net, at: leg.via, ...via }]
      : leg.points
          .slice(1)
          .map((to, i) => ({ kind: "segment", net, layer: leg.layer, from: leg.points[i]!, to, width })),
  );
}

/** The obstacles with some routes on top. Pairs have a width of their own. */
function over(under: Obstacles, routes: readonly RoutedConnection[], spec: RouteStepSpec, width?: number): Obstacles {
  const all = new Obstacles(under);
  for (const done of routes) add(all, done, spec, width);
  return all;
}

function add(to: Obstacles, route: Copper, spec: RouteStepSpec, width?: number): void {
  for (const { obstacle, layers } of copperOf(route, spec, width)) to.add(obstacle, layers);
}

type Copper = Drawn & Pick<RoutedConnection, "net">;

const copperOf = (route: Copper, spec: RouteStepSpec, width = sizeOf(spec, route.net).width): Placed[] =>
  asObstacles(route.net, legsOf(route), width, sizeOf(spec, route.net).via);
