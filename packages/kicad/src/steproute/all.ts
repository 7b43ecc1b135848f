// Draws all that a step lacks, then looks for better ways where the order of work has cost some: what is drawn first
// takes places that others need more.

import { sum, unique } from "@gavrovesk/protocol/lists";
import { lineLength, segmentsCross } from "@gavrovesk/protocol/point";
import { opened } from "../route/areas.js";
import { keepsClear } from "../route/obstacles.js";
import { hangTaps } from "./hang.js";
import { isFirst } from "./open.js";
import { leavePlanes } from "./outofplanes.js";
import { leadPastDrops, passDrops } from "./passdrops.js";
import { linkPastShut } from "./pastshut.js";
import { isDirect } from "./pincap.js";
import { drawInRounds } from "./rounds.js";
import { CORRIDORS, type Corridor, crossedBy, cutsFarther, isClosed, lengthWithin, ROUND, sizeOf } from "./search.js";
import { shareVias } from "./sharevias.js";
import { openPins } from "./shutin.js";
import {
  areMade,
  costOfWay,
  costOfWays,
  draw,
  drawAs,
  drawMissing,
  ENOUGH,
  FAR,
  fromFinest,
  isLost,
  isMade,
  isOver,
  isSpent,
  LEVEL_BUDGET,
  MOST_STATES,
  NEAR,
  newCopper,
  noteWeak,
  otherLinks,
  place,
  search,
  viasIn,
  type Work,
} from "./single.js";
import { straighten } from "./straighten.js";
import type { FailedConnection, RoutedConnection, SearchResult, StepConnection } from "./types.js";

/** Draws all that is missing, and says why not where it can't. `tell` hears how many are made. */
export function drawAll(work: Work, tell: (made: number) => void): FailedConnection[] {
  const places = [...work.connections.keys()].slice(work.firstMissing);
  const { made, failed: open } = drawInTurn(work, places, (waiting) => tell(places.length - waiting));
  if (isLost(work.spec, open)) return open;
  const failed = drawInRounds(work, made, open);
  if (failed.length === 0) straighten(work, made);
  leavePlanes(work, made);
  if (work.ripped > 0) widen(work, made);
  linkNearer(work, made);
  hopOverSeveral(work, made);
  passDrops(work, made);
  linkBeside(work, made);
  leadRound(work, made);
  lessenVias(work, made);
  leadAcross(work, made);
  openPins(work, made);
  shareVias(work, [...made, ...hangTaps(work, made)]);
  widenLines(work);
  const left = leadPastDrops(work, linkPastShut(work, failed));
  if (left.length === 0) noteWeak(work);
  return left;
}

interface InTurn {
  /** Those that ways of others have joined on their way past them. */
  made: number[];
  failed: FailedConnection[];
}

/** `tell` hears how many still lack a way. `mayWait` tells whether supplies may be left to the last. */
function drawInTurn(work: Work, places: readonly number[], tell: (open: number) => void, mayWait = true): InTurn {
  const failed: FailedConnection[] = [];
  let made = [...places];
  let waiting = made.length;
  for (let ripped = -1; ripped < work.ripped; ) {
    ripped = work.ripped;
    // What a way has joined as it passed is open again once that way is moved.
    const joined: number[] = [];
    for (const [at, i] of made.entries()) {
      if (isLost(work.spec, failed)) return { made: joined, failed };
      let rest: InTurn | undefined;
      const suppliesLast = (crossed: ReadonlySet<number>) => {
        const left = [...made.slice(at), ...joined];
        rest = mayWait ? drawSuppliesLast(work, left, crossed, (open) => tell(open + failed.length)) : undefined;
        return rest !== undefined;
      };
      const isThere = isMade(work, work.connections[i]!);
      const why = isThere ? null : drawMissing(work, i, suppliesLast);
      if (rest) return { made: rest.made, failed: [...failed, ...rest.failed] };
      if (isThere) joined.push(i);
      if (why) failed.push(why);
      waiting = Math.max(0, waiting - 1);
      tell(waiting + failed.length);
    }
    made = joined;
  }
  return { made, failed };
}

/** From so long on, the ways of supplies may wait for others, in mm: shorter ones lead pins to their capacitors. */
const LONG_SUPPLY = 3;

/**
 * Draws what is left before the long ways of supplies where one of these was in the way of a connection that finds
 * none: they are wide, and close a chip's side. A supply can hop over signals, whose pins have one way out. Undefined
 * where that took all the time that was left: then all stays as it was.
 */
function drawSuppliesLast(
  work: Work,
  left: readonly number[],
  crossed: ReadonlySet<number>,
  tell: (open: number) => void,
): InTurn | undefined {
  const { spec, planes, connections, firstMissing, routes } = work;
  const isSupply = (i: number) => {
    const { net, a, b, length, meant, wider } = connections[i]!;
    const isOne = sizeOf(spec, net).decoupled && !planes.has(net) && b !== undefined && length > LONG_SUPPLY;
    return isOne && !meant && !wider && !isFirst(spec, a.name, b.name);
  };
  const drawn = routes.inOrder().flatMap(([i]) => (i >= firstMissing && isSupply(i) ? i : []));
  const supplies = [...drawn, ...left.filter(isSupply)].sort((one, other) => one - other);
  if (supplies.includes(left[0]!) || !drawn.some((i) => crossed.has(i))) return undefined;
  let all: InTurn | undefined;
  routes.attempt(() => {
    routes.remove(drawn);
    all = drawInTurn(work, [...left.filter((i) => !supplies.includes(i)), ...supplies], tell, false);
    if (isOver(spec)) all = undefined;
    return all !== undefined;
  });
  if (all) work.ripped += drawn.length;
  return all;
}

/** Draws a pair's lines that run by themselves as wide as beside each other, wherever their ways have room for that. */
function widenLines({ spec, rules, firstMissing, routes }: Work): void {
  for (const [i, route] of routes.inOrder()) {
    const { paired: width } = sizeOf(spec, route.net);
    if (i < firstMissing || !width || route.width !== undefined) continue;
    if (!keepsClear(routes.around, newCopper({ net: route.net, width }, route, spec), rules)) continue;
    routes.remove([i]);
    routes.put(i, { ...route, width });
  }
}

/** Draws as wide as before what others have moved since, where it has room now. */
function widen(work: Work, made: readonly number[]): void {
  const { spec, connections, routes } = work;
  for (const [i, { net, width = sizeOf(spec, net).width }] of routes.inOrder()) {
    const wider = (connections[i]!.wider ?? []).filter((each) => each.width! > width);
    wider.some((connection) => {
      if (isSpent(work)) return true;
      return routes.attempt(() => {
        routes.remove([i]);
        return drawAs(work, i, connection, NEAR).ok && areMade(work, made);
      });
    });
  }
}

/** From so many ways that hop over a supply's, that one does better to hop over them. */
const SEVERAL = 3;

/** Lets a supply change layer where several others had to for it: it was only drawn before them. */
function hopOverSeveral(work: Work, made: readonly number[]): void {
  const { spec, connections, firstMissing, routes } = work;
  const enough = Math.min(ENOUGH, work.states + MOST_STATES);
  const isPlain = (i: number) => i >= firstMissing && !connections[i]!.wider;
  for (const [i, { net }] of routes.inOrder()) {
    if (work.states >= enough || isOver(spec)) return;
    if (!isPlain(i) || spec.viaBudget === 0 || !sizeOf(spec, net).decoupled) continue;
    const way = routes.at(i)!;
    const others = routes.inOrder().filter(([j, other]) => isPlain(j) && other.net !== net);
    const hopping = others.flatMap(([j, other]) => (hopsOver(other, way) ? j : []));
    if (hopping.length < SEVERAL) continue;
    const all = [...hopping, i];
    const most = costOfWays(work, all) - spec.cost.via;
    routes.attempt(() => {
      routes.remove(all);
      const isBetter = all.every((j) => draw(work, j, NEAR).ok && costOfWays(work, all) < most);
      return isBetter && areMade(work, made);
    });
  }
}

/** Whether a way crosses another's on a layer that it has changed to. */
function hopsOver(one: RoutedConnection, other: RoutedConnection): boolean {
  const piecesOf = ({ path }: RoutedConnection) =>
    path.flatMap((leg) =>
      "via" in leg ? [] : leg.points.slice(1).map((to, i) => ({ layer: leg.layer, from: leg.points[i]!, to })),
    );
  return (
    viasIn(one) > 0 &&
    piecesOf(one).some((a) =>
      piecesOf(other).some((b) => a.layer !== b.layer && segmentsCross(a.from, a.to, b.from, b.to)),
    )
  );
}

/** Whether a way goes on from a via that somebody drew for its connection. */
const isAsMeant = ({ meant }: StepConnection, { from, to }: RoutedConnection): boolean =>
  meant?.a.name === from && meant.b?.name === to;

/** From so much longer than straight on, a way may be shorter between other pads, in mm. */
const ROUNDABOUT = 5;
/** Among how many pairs of pads it is looked for, and among how many with the same pad. */
const AMONG = { links: 16, fromPad: 4 };

/**
 * Joins the pieces of a net between those pads that have the shortest way. The nearest may have to be led round all
 * that stands between them, past other pads of the net: a supply would enclose a chip, and the ways out of its pins.
 */
function linkNearer(work: Work, made: readonly number[]): void {
  const { spec, planes, connections, firstMissing, routes } = work;
  for (const [i, route] of routes.inOrder()) {
    const connection = connections[i]!;
    const { net, a, b, width, length, wider, orDrop } = connection;
    if (i < firstMissing || !b || width !== undefined || wider || orDrop || planes.has(net)) continue;
    if (isAsMeant(connection, route)) continue;
    if (route.length <= length + ROUNDABOUT || [a, b].some(({ name }) => spec.taps?.has(name))) continue;
    if (isFirst(spec, a.name, b.name)) continue;
    if (isSpent(work)) return;
    const most = costOfWays(work, [i]);
    routes.attempt(() => {
      routes.remove([i]);
      const passed = linkPassed(work, net, made);
      linkShortest(work, i);
      return costOfWays(work, [i, ...passed]) < most && areMade(work, [i, ...made]);
    });
  }
}

/** Draws ways of their own for those connections that a way of their net had joined as it passed, and does no more. */
function linkPassed(work: Work, net: string, made: readonly number[]): number[] {
  const passed = made.filter((j) => work.connections[j]!.net === net && !isMade(work, work.connections[j]!));
  for (const j of passed) {
    const connection = work.connections[j]!;
    if (!connection.direct || !draw(work, j, NEAR).ok) linkShortest(work, j, [connection]);
  }
  return passed;
}

/** Draws the shortest of some ways and of those between other pads of the pieces that a connection is to join. */
function linkShortest(work: Work, i: number, own: readonly StepConnection[] = []): void {
  let best: { link: StepConnection; found: Extract<SearchResult, { ok: true }> } | null = null;
  let least = Number.POSITIVE_INFINITY;
  for (const link of [...own, ...otherLinks(work, work.connections[i]!, undefined, AMONG)]) {
    // They come by their distance, and no way is shorter than that.
    if (link.length >= least) break;
    const found = search(work, link, CORRIDORS, { budget: LEVEL_BUDGET });
    const price = found.ok ? costOfWay(work, { ...found, net: link.net }) : least;
    if (!found.ok || price >= least) continue;
    best = { link, found };
    least = price;
  }
  if (best) place(work, i, best.link, best.found);
}

/**
 * Joins the pieces of a net between other pads where the way between the nearest had to cut the ground below a
 * controlled line: others may lie on one side of it.
 */
function linkBeside(work: Work, made: readonly number[]): void {
  const { spec, connections, firstMissing, routes } = work;
  const closed = (spec.returns ?? []).filter(isClosed);
  if (closed.length === 0) return;
  for (const [i, route] of routes.inOrder()) {
    const { net, path } = route;
    const { a, b, wider, orDrop } = connections[i]!;
    if (i < firstMissing || wider || orDrop || crossedBy(net, path, closed).length === 0) continue;
    if (isAsMeant(connections[i]!, route)) continue;
    if (isFirst(spec, a.name, b?.name)) continue;
    if (isSpent(work)) return;
    const crosses = (path: RoutedConnection["path"]) => crossedBy(net, path, closed).length > 0;
    const areBeside = (ways: readonly Way[]) => !ways.some(({ path }) => crosses(path));
    routes.attempt(() => {
      routes.remove([i]);
      const beside = otherLinks(work, connections[i]!, ([from, to]) =>
        spec.layers.every((layer) => !crosses([{ layer, points: [from, to] }])),
      );
      return beside.some((link) => {
        const found = search(work, link, CORRIDORS, { budget: LEVEL_BUDGET });
        return routes.attempt(() => placeAnew(work, i, link, found, made, areBeside));
      });
    });
  }
}

/** What tells a better way from another. */
type Way = Pick<RoutedConnection, "path" | "length" | "vias">;

/**
 * Draws a connection another way, with ways of their own for those that its old one had joined as it passed. It has to
 * be better by itself and with these.
 */
function placeAnew(
  work: Work,
  i: number,
  connection: StepConnection,
  found: SearchResult,
  made: readonly number[],
  areBetter: (ways: readonly Way[]) => boolean,
): boolean {
  if (!found.ok || !areBetter([found])) return false;
  place(work, i, connection, found);
  const ways = [i, ...linkPassed(work, connection.net, made)].flatMap((j) => work.routes.at(j) ?? []);
  return areBetter(ways) && areMade(work, made);
}

/**
 * Looks farther off for a way round what tracks keep from, such as the copper below a switch node, where one leads
 * through: that was the best near its straight way. Round a closed area it may be as long as it takes.
 */
function leadRound(work: Work, made: readonly number[]): void {
  const { spec, connections, firstMissing, routes } = work;
  // To cross a fine pin's way out is worth no long way: only a via closes it.
  const areas = (spec.returns ?? []).filter(({ isWayOut }) => !isWayOut);
  if (areas.length === 0) return;
  for (const [i, route] of routes.inOrder()) {
    const connection = connections[i]!;
    const { net, b, wider, orDrop } = connection;
    const isClear = ({ path }: Pick<RoutedConnection, "path">) => crossedBy(net, path, areas).length === 0;
    if (i < firstMissing || !b || wider || orDrop || isClear(route) || isAsMeant(connection, route)) continue;
    if (isSpent(work)) return;
    const throughClosed = ({ path }: Pick<RoutedConnection, "path">) => lengthWithin(net, path, areas.filter(isClosed));
    const through = throughClosed(route);
    if (through === 0 && isDirect(route)) continue;
    const areBetter = (ways: readonly Way[]) => {
      if (through > 0) return sum(ways.map(throughClosed)) < through / 2;
      const isShort = sum(ways.map(({ length }) => length)) <= route.length + ROUND;
      return isShort && sum(ways.map(({ vias }) => vias)) <= route.vias && ways.every(isClear);
    };
    routes.attempt(() => {
      routes.remove([i]);
      const found = search(work, connection, FAR, { budget: LEVEL_BUDGET });
      return placeAnew(work, i, connection, found, made, areBetter);
    });
  }
}

/** So many times as far a way may run through closed areas where it may cross them as it did elsewhere. */
const ALONG = 1.5;

/**
 * Leads ways across closed areas where they may cross these: those that go far round, and those that had to cross
 * elsewhere. It comes last, once all have their places: earlier, a crossing would take others' room.
 */
function leadAcross(work: Work, made: readonly number[]): void {
  const { spec, connections, firstMissing, routes } = work;
  if (!spec.returns?.some(({ staysClosed }) => staysClosed)) return;
  const open = {
    returns: spec.returns.flatMap(opened),
    areas: (spec.areas ?? []).flatMap(opened),
    budget: LEVEL_BUDGET,
  };
  const [all, closed] = [spec.returns, open.returns].map((areas) => areas.filter(isClosed));
  for (const [i, route] of routes.inOrder()) {
    const connection = connections[i]!;
    const { net, b, length, wider, orDrop } = connection;
    if (i < firstMissing || !b || wider || orDrop || isAsMeant(connection, route)) continue;
    const within = (ways: readonly Way[], areas = closed!) =>
      sum(ways.map(({ path }) => lengthWithin(net, path, areas)));
    const through = within([route]);
    if (through === 0 && route.length <= length + ROUND) continue;
    if (isSpent(work)) return;
    const most = Math.max(route.vias, spec.viaBudget ?? Number.POSITIVE_INFINITY);
    const areBetter = (ways: readonly Way[]) => {
      if (ways.some(({ vias }) => vias > most)) return false;
      const left = within(ways);
      // It is to cross them there, not to run along.
      if (left < through / 2) return within(ways, all) <= ALONG * within([route], all);
      return left <= through && sum(ways.map((way) => way.length)) + ROUND < route.length;
    };
    routes.attempt(() => {
      routes.remove([i]);
      return placeAnew(work, i, connection, search(work, connection, CORRIDORS, open), made, areBetter);
    });
  }
}

/** So many vias on one way are too many where the step sets no budget. */
const MANY = 4;
/** How much dearer vias are then, and how many times as long a way with fewer may be. */
const DEAR = 10;
const LONGER = 1.2;

/**
 * Looks for a way with fewer vias wherever one has too many, once all others have their places: on a layer that it
 * should leave soon, a way runs from gap to gap. `made` are joined by ways that lead past them.
 */
function lessenVias(work: Work, made: readonly number[]): void {
  const { spec, connections, firstMissing, routes } = work;
  const cost = { ...spec.cost, via: DEAR * spec.cost.via };
  for (const [i, route] of routes.inOrder()) {
    const connection = fromFinest(connections[i]!);
    const { b, wider, orDrop } = connection;
    if (i < firstMissing || !b || wider || orDrop || viasIn(route) <= (spec.viaBudget ?? MANY)) continue;
    if (isAsMeant(connection, route)) continue;
    if (isSpent(work)) return;
    const areBetter = (ways: readonly Way[]) =>
      sum(ways.map(viasIn)) < viasIn(route) &&
      sum(ways.map(({ length }) => length)) <= LONGER * route.length &&
      !cutsFarther(spec, connection.net, ways, route);
    const isLessened = (corridors: readonly Corridor[]) =>
      routes.attempt(() => {
        routes.remove([i]);
        const found = search(work, connection, corridors, { cost, viaBudget: null });
        return placeAnew(work, i, connection, found, made, areBetter);
      });
    // Far off it may find the way with the fewest in a plane alone.
    if (!isLessened(FAR) && spec.dear) isLessened(NEAR);
    noteFewer(work, i, connection);
  }
}

/** Notes the way that would keep the step's via budget, if that only fails to as tracks are not to cut up a plane. */
function noteFewer(work: Work, i: number, connection: StepConnection): void {
  const { spec, routes } = work;
  const { viaBudget, dear, cost, returns } = spec;
  const route = routes.at(i)!;
  if (viaBudget === null || !dear || viasIn(route) <= viaBudget || isOver(spec)) return;
  const found = search(work, connection, FAR, {
    cost: { ...cost, via: DEAR * cost.via },
    viaBudget: null,
    dear: new Map(),
  });
  if (!found.ok || found.vias > viaBudget || found.length > LONGER * route.length) return;
  const had = crossedBy(connection.net, route.path, returns);
  if (crossedBy(connection.net, found.path, returns).some((area) => !had.includes(area))) return;
  const inPlane = found.path.flatMap((leg) => ("via" in leg || !dear.has(leg.layer) ? [] : leg));
  // It would leave the planes whole, but takes another connection's place.
  if (inPlane.length === 0) return;
  const layers = unique(inPlane.map(({ layer }) => layer));
  route.fewer = { vias: found.vias, inPlane: sum(inPlane.map(({ points }) => lineLength(points))), layers };
}
