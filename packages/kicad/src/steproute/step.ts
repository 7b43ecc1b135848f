// Draws what a routing step lacks on the board: its coupled pairs, then the other connections, the shortest first.

import type { Box } from "@gavrovesk/protocol/box";
import { sum, unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { type BoardFile, segmentDistance } from "../board.js";
import { boardOutline } from "../geometry.js";
import { copperItems } from "../route/copper.js";
import { neckRooms } from "../route/neck.js";
import { type ClearanceRules, clearanceHits, Obstacles, type Placed } from "../route/obstacles.js";
import { padsOf } from "../route/pads.js";
import { drawAll } from "./all.js";
import { keepsOff, viasBehind } from "./between.js";
import { clearEnd, drawnBesideEnds } from "./clearend.js";
import { doubledFirst } from "./doubled.js";
import { acrossOn } from "./drops.js";
import { escapes, viaRooms } from "./escapes.js";
import { costOf, routeFanned } from "./fanned.js";
import { areasOn, connections, type PairConnection, pairConnections, planes, refOf } from "./open.js";
import { foldsBack, longest, middle, type PairResult, padsOfPair, ROUND, routeApart, routePair } from "./pair.js";
import { inParts, noteParted } from "./parted.js";
import { drawPast } from "./past.js";
import { pinRooms } from "./pinrooms.js";
import { add, over, Routes, standingFor } from "./routes.js";
import { isClosed, sizeOf } from "./search.js";
import { type Across, acrossOf, BARRING, isOver, MOST_NAMED, newCopper, notTried, type Work } from "./single.js";
import type {
  ConnectionEnd,
  FailedConnection,
  RoutedConnection,
  RouteStepResult,
  RouteStepSpec,
  StepConnection,
} from "./types.js";

/** @param onMade hears how many of the step's connections have a way, and how many there are */
export function routeStep(
  board: BoardFile,
  asked: RouteStepSpec,
  rules: ClearanceRules,
  onMade: (made: number, of: number) => void = () => {},
): RouteStepResult {
  const nets = unique([...asked.nets, ...(asked.earlier?.routes ?? []).map(({ net }) => net)]);
  const trackTo = (end: ConnectionEnd, net: string, width = sizeOf(asked, net).width) => {
    return { net, width, rules, necks: neckRooms([end], width, asked.neck) };
  };
  const drawn = drawnBesideEnds(board, nets, trackTo, asked.layers);
  const given = drawn.length > 0 ? { ...asked, fields: [...(asked.fields ?? []), ...drawn] } : asked;
  const outline = boardOutline(board).box;
  const poured = areasOn(board, outline, given.spared);
  const waysOut = escapes(board);
  const returns = [...(given.returns ?? []), ...waysOut, ...pinRooms(board, given), ...poured.filter(isClosed)];
  const spec = { ...given, returns, areas: unique([...poured, ...returns, ...viaRooms(board, waysOut, given)]) };
  const { routes: earlier, copper } = given.earlier ?? { routes: [], copper: [] };
  const movable = earlier.filter(({ connection }) => connection);
  const planesOf = planes(board, unique([...spec.nets, ...movable.map(({ net }) => net)]));
  const pairs = pairConnections(board, spec, planesOf);
  const fixedBut = (uuids: readonly string[], routes: readonly RoutedConnection[] = []) => {
    const gone = new Set([...copper, ...(given.yielding ?? []), ...uuids]);
    const stays = earlier.filter(({ connection }) => !connection);
    return over(standingFor(board, given, gone), [...stays, ...routes], spec);
  };
  const fixed = fixedBut([]);
  const openIn = (spec: RouteStepSpec) =>
    connections(board, spec, planesOf).map(function cleared(connection): StepConnection {
      const { net, a, b, width, nearer, wider, direct } = connection;
      const [from, to] = [a, b].map(
        (end) => end && (clearEnd(end, fixed, trackTo(end, net, width), spec.layers) ?? end),
      );
      const others = {
        ...(nearer && { nearer: cleared(nearer) }),
        ...(wider && { wider: wider.map(cleared) }),
        ...(direct && { direct: direct.map(cleared) }),
      };
      return { ...connection, a: from!, ...(to && { b: to }), ...others };
    });
  const openOn = (net: string, last: readonly string[]) =>
    openIn({ ...spec, nets: [net], taps: new Map(last.map((pad) => [pad, []])) });
  const past = spec.hanging ? drawPast(openOn, over(fixed, movable, spec), spec, rules, outline) : [];
  for (const route of past) add(fixed, route, spec);
  const open = openIn(spec).filter(({ net }) => !past.some((route) => route.net === net));
  const besides = (pairs: readonly PairConnection[]) =>
    open.filter((connection) => !pairs.some((pair) => covers(pair, connection)));

  // What leads pads to their planes again was not asked for.
  const before = past.length + earlier.filter(({ connection, drop }) => connection || !drop).length;
  const all = before + 2 * pairs.length + besides(pairs).length;
  const tell = (made: number) => onMade(before + made, all);
  tell(0);
  const workWith = ({ around, routed, states }: DrawnPairs, missing: readonly StepConnection[]): Work => {
    const routes = new Routes(around, movable, spec);
    const inTurn = doubledFirst(missing, pairs, routes, spec, rules, outline);
    return {
      ...{ board, spec, rules, outline, planes: planesOf, routes, states, ripped: 0 },
      connections: [...movable.map(({ connection }) => connection!), ...inTurn],
      firstMissing: movable.length,
      fixedBut: (uuids) => fixedBut(uuids, [...past, ...routed]),
    };
  };
  const draw = (order: readonly PairConnection[]) =>
    drawPairs(board, order, spec, rules, outline, fixed, movable, tell);
  const usual = inBestOrder(pairs, draw);
  const best = inParts(pairs, usual, (singly) => {
    const rest = pairs.filter((pair) => !singly.includes(pair));
    const coupled = singly.length > 0 ? inBestOrder(rest, draw) : usual;
    const own = besides(rest).filter(({ net }) => pairs.some(({ nets }) => nets.includes(net)));
    const work = workWith(coupled, own);
    const failed = [...coupled.failed, ...drawAll(work, () => {})];
    return { singly, coupled, routed: [...coupled.routed, ...work.routes.inOrder().map(([, route]) => route)], failed };
  });
  const coupled = best?.coupled ?? usual;
  const singly = best?.singly ?? [];
  // The order that was tried last may not be the one that stays.
  if (pairs.length > 0) tell(coupled.routed.length);
  const undrawn = coupled.failed.map((each) => besideOwn(each, pairs));
  const drawRest = (kept: readonly Placed[]) => {
    const around = withPlaced(coupled.around, kept);
    const work = workWith({ ...coupled, around }, besides(pairs.filter((pair) => !singly.includes(pair))));
    return { work, left: drawAll(work, (made) => tell(coupled.routed.length + made)) };
  };
  // What joins the doubled pads of a socket may run anywhere before them.
  const kept = pairs.flatMap((pair) => viasBehind(board, pair, spec));
  const roomy = kept.length > 0 ? drawRest(kept) : null;
  const { work, left } = roomy?.left.length === 0 ? roomy : drawRest([]);
  const failed = [...undrawn, ...left];

  const stays = new Set(movable.filter((route, i) => work.routes.at(i) === route));
  const routed = [
    ...past,
    ...coupled.routed,
    ...work.routes.inOrder().flatMap(([, route]) => (stays.has(route) ? [] : route)),
  ];
  noteParted(singly, usual, routed);
  const moved = earlier.flatMap((route, i) => (route.connection && !stays.has(route) ? i : []));
  return { routed, ...(moved.length > 0 && { moved }), failed, ripped: work.ripped, states: work.states };
}

type DrawnPairs = ReturnType<typeof drawPairs>;

/** Draws the pairs again where some have closed others in, or left them a long way round: these then come first. */
function inBestOrder(
  pairs: readonly PairConnection[],
  draw: (order: readonly PairConnection[]) => DrawnPairs,
): DrawnPairs {
  const behindIn = ({ routed, failed }: DrawnPairs) => {
    const drawn = routed.map(({ net }) => net);
    return pairs.filter(
      (pair) =>
        failed.some((each) => isOf(pair, each) && each.closedBy?.some((net) => drawn.includes(net))) ||
        routed.some((route) => isOf(pair, route) && route.length > ROUND * pair.length),
    );
  };
  const first = draw(pairs);
  const behind = behindIn(first);
  const order = [...behind, ...pairs.filter((pair) => !behind.includes(pair))];
  if (order.every((pair, i) => pair === pairs[i])) return first;
  const second = draw(order);
  const isBetter = second.failed.length - first.failed.length || lengthOf(second) - lengthOf(first);
  const [best, other] = isBetter < 0 ? [second, first] : [first, second];
  const [now, then] = [behindIn(best), behindIn(other)];
  // Of two links of one pair that each go round the other, one crosses it.
  for (const pair of now) {
    const across = then.find((each) => !now.includes(each) && each.nets[0] === pair.nets[0]);
    const route = best.routed.find((each) => isOf(pair, each));
    if (across && route && !then.includes(pair)) route.across = [across.a[0], across.b[0]];
  }
  return { ...best, states: first.states + second.states };
}

/** Whether a way is a pair's first. Two links of one pair may begin at the same pads. */
const isOf = ({ a, b }: PairConnection, { from, to }: { from: string; to: string }) => from === a[0] && to === b[0];

/**
 * What helps where some links of one pair cross, by the pads that they join: its lines leave two parts in opposite
 * order. On a part between those they would only cross on its other side.
 */
export function uncrossing(links: readonly (readonly [from: string, to: string])[]): string {
  // A socket's doubled pads may have two links to the same part.
  const joined = new Map(links.map((ends) => ends.map(refOf).sort()).map((refs) => [refs.join(" "), refs]));
  const refs = [...joined.values()].flat();
  const outer = refs.filter((ref) => refs.indexOf(ref) === refs.lastIndexOf(ref));
  return `turn ${outer.join(" or ")}, or swap the pair’s two nets on one of them whose pins may be in any order, as a plain terminal’s`;
}

/** Tells of a pair's link that its own tracks to another part close it: no other net can make room there. */
function besideOwn(failed: FailedConnection, pairs: readonly PairConnection[]): FailedConnection {
  const { closedBy = [], ...rest } = failed;
  const { nets } = pairs.find(({ nets }) => nets.includes(failed.net))!;
  const others = closedBy.filter((net) => !nets.includes(net));
  if (others.length === closedBy.length) return failed;
  const links = pairs.flatMap(({ nets: [own], a, b }) => (own === nets[0] ? [[a[0], b[0]] as const] : []));
  const why = `${failed.why}; the pair’s own tracks to another part are in its way: ${uncrossing(links)}`;
  return { ...rest, why, ...(others.length > 0 && { closedBy: others }) };
}

/** What the pairs count together. A pair's tracks follow each other. */
const lengthOf = ({ routed }: DrawnPairs): number =>
  sum(routed.flatMap((p, i) => (i % 2 === 0 ? costOf([p, routed[i + 1]!]) : [])));

/** The pairs that were drawn, on top of the obstacles that never give way, and those that were not. */
function drawPairs(
  board: BoardFile,
  pairs: readonly PairConnection[],
  spec: RouteStepSpec,
  rules: ClearanceRules,
  outline: Box | null,
  fixed: Obstacles,
  movable: readonly RoutedConnection[],
  tell: (made: number) => void,
) {
  const routed: RoutedConnection[] = [];
  const failed: FailedConnection[] = [];
  let around = fixed;
  let states = 0;
  for (const pair of pairs) {
    if (isOver(spec)) {
      failed.push(...pair.nets.map((net, i) => notTried({ net, from: pair.a[i]!, to: pair.b[i]! })));
      continue;
    }
    const all = over(around, movable, spec);
    const kept = keepsOff(board, pair) ? viasBehind(board, pair, spec) : [];
    const roomy = kept.length > 0 ? bestPair(board, withPlaced(all, kept), pair, spec, rules, outline) : null;
    const isGood = roomy?.ok && longest(roomy.routed) <= ROUND * pair.length;
    const result = isGood ? roomy : bestPair(board, all, pair, spec, rules, outline);
    states += result.states;
    if (result.ok) {
      routed.push(...result.routed);
      tell(routed.length);
      around = over(around, result.routed, spec);
      continue;
    }
    // Where it would run without others' tracks, these are the cause.
    const isFirst = routed.length + movable.length === 0;
    const { across, copper } = acrossTracks(board, all, pair, spec, rules, outline, isFirst);
    const drawn = [...routed, ...movable];
    const without = across.size === 0 && result.remedy ? partsBetween(board, drawn, pair, spec, rules, outline) : [];
    const remedy = across.size === 0 && without.length === 0 && result.remedy ? `; ${result.remedy}` : "";
    const closedBy = [...across.keys()].filter((net) => net !== null);
    const told = {
      why: `the pair ${pair.nets.join("/")}: ${result.why}${remedy}`,
      obstacles: across.size > 0 ? [...across.values()].slice(0, MOST_NAMED) : result.obstacles,
      ...(without.length > 0 && { without }),
      ...(closedBy.length > 0 && { closedBy }),
      ...(copper.length > 0 && { inWay: copper }),
    };
    for (const i of [0, 1] as const) failed.push({ net: pair.nets[i], from: pair.a[i], to: pair.b[i], ...told });
  }
  return { routed, failed, around, states };
}

/** From so many times the length on, two tracks that wind to run side by side over a short way do better singly. */
const WINDING = 1.5;

/**
 * Draws a pair coupled from pad to pad. If that can't be done well, its tracks run singly near those, or over a short
 * way.
 */
function bestPair(...args: Parameters<typeof routePair>): PairResult {
  const coupled = routePair(...args);
  if (coupled.ok && !coupled.routed.some(foldsBack)) {
    const length = longest(coupled.routed);
    const apart = length > WINDING * args[2].length ? routeApart(...args) : null;
    const isBetter = apart?.ok && length > WINDING * longest(apart.routed);
    return { ...(isBetter ? apart : coupled), states: coupled.states + (apart?.states ?? 0) };
  }
  const wasSought = coupled.ok || coupled.hadWay !== undefined;
  const ways = [...(coupled.ok ? [] : [routeApart]), ...(wasSought ? [routeFanned] : [])];
  let { states } = coupled;
  for (const way of ways) {
    const found = way(...args);
    states += found.states;
    if (found.ok) return { ...found, states };
  }
  return { ...coupled, states };
}

/** What a pair would run across that can't be drawn. `isFirst` tells that the step itself has drawn nothing yet. */
function acrossTracks(
  board: BoardFile,
  all: Obstacles,
  pair: PairConnection,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  outline: Box | null,
  isFirst: boolean,
): { across: Across; copper: string[] } {
  const isOther = ({ net }: { net: string | null }) => net === null || !pair.nets.includes(net);
  const standing = outline ? all.near(outline, null).filter(({ kind }) => kind === "track" || kind === "via") : [];
  const none = { across: new Map(), copper: [] };
  if (isFirst && !standing.some(isOther)) return none;
  const others = copperItems(board).filter(isOther);
  const bare = standingFor(board, spec, new Set(others.map(({ uuid }) => uuid)));
  const found = bestPair(board, bare, pair, spec, rules, outline);
  if (!found.ok) return none;
  const copper = found.routed.flatMap((route) => newCopper(route, route, spec));
  return { across: acrossOf(clearanceHits(all, copper, rules)), copper: acrossOn(board, found.routed, spec, rules) };
}

/** The parts beside a pair's way that leave it none: where one of them does so, that one. To turn its ends helps nothing. */
function partsBetween(
  board: BoardFile,
  drawn: readonly RoutedConnection[],
  pair: PairConnection,
  spec: RouteStepSpec,
  rules: ClearanceRules,
  outline: Box | null,
): string[] {
  const ends = padsOfPair(board, pair);
  if (!ends) return [];
  const own = [...pair.a, ...pair.b].map(refOf);
  const [from, to] = [middle([ends[0]!, ends[1]!]), middle([ends[2]!, ends[3]!])];
  const off = ({ at }: { at: Point }) => segmentDistance(at, from, to);
  const near = padsOf(board).filter((pad) => !own.includes(pad.ref) && off(pad) <= BARRING);
  const parts = unique(near.sort((one, other) => off(one) - off(other)).map(({ ref }) => ref))
    .filter((ref) => !board.footprint(ref)?.locked)
    .slice(0, MOST_NAMED);
  const hasWay = (without: readonly string[]) => {
    const gone = new Set([...(spec.earlier?.copper ?? []), ...(spec.yielding ?? []), ...without]);
    return (
      !isOver(spec) && bestPair(board, over(standingFor(board, spec, gone), drawn, spec), pair, spec, rules, outline).ok
    );
  };
  if (parts.length === 0 || !hasWay(parts)) return [];
  const one = parts.length > 1 ? parts.find((ref) => hasWay([ref])) : undefined;
  return one === undefined ? parts : [one];
}

function withPlaced(under: Obstacles, placed: readonly Placed[]): Obstacles {
  const all = new Obstacles(under);
  for (const { obstacle, layers } of placed) all.add(obstacle, layers);
  return all;
}

/** Whether a pair's link is this connection. */
const covers = ({ nets, a, b }: PairConnection, connection: StepConnection) =>
  ([0, 1] as const).some((i) => {
    const ends = [connection.a.name, connection.b?.name];
    return nets[i] === connection.net && ends.includes(a[i]) && ends.includes(b[i]);
  });
