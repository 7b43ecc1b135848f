// Draws the single connections of a step. One that finds no way may share that of a pad beside it, or take up the
// routes in its way if all of them can be drawn again after it.

import { type Box, grow } from "@gavrovesk/protocol/box";
import { greatest, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, lineLength, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { type BoardFile, type CopperShape, copperLayers, segmentDistance } from "../board.js";
import { islandsOf, itemsByNet, type NetItem, type PadItem } from "../connectivity.js";
import { boxOf } from "../geometry.js";
import { copperItems } from "../route/copper.js";
import { boxOfShape, disc, segmentShape } from "../route/distance.js";
import { PIN_NECK, segmentsOf } from "../route/neck.js";
import {
  type ClearanceHit,
  type ClearanceRules,
  clearanceHits,
  isTooClose,
  itemObstacles,
  keepsClear,
  type NewCopper,
  type Obstacles,
  type Placed,
  partObstacles,
  trackObstacles,
  viaObstacles,
} from "../route/obstacles.js";
import { padsOf } from "../route/pads.js";
import { copperServing } from "../route/ripup.js";
import type { RouteLeg } from "../route/tracks.js";
import { EVERY_LAYER } from "../spatial.js";
import { viasBeside } from "./beside.js";
import { acrossOn } from "./drops.js";
import { leadsBetween, padEnd, placesOn } from "./ends.js";
import { COST } from "./escapes.js";
import { endsToAvoid, leavesFrom, type Planes, refOf } from "./open.js";
import { isDirect } from "./pincap.js";
import { copperOf, over, type Routes, standingFor } from "./routes.js";
import {
  CORRIDORS,
  type Corridor,
  type Drawn,
  dearOn,
  isForeign,
  layersOf,
  legsOf,
  lengthWithin,
  ROUND,
  route,
  sizeOf,
} from "./search.js";
import { nearestTo, type ShutEnd, shutEnds } from "./shutends.js";
import { joinsFor, THIN, thinAmong } from "./thin.js";
import type {
  ConnectionEnd,
  Crossing,
  Ends,
  FailedConnection,
  RoutedConnection,
  RouteStepSpec,
  SearchResult,
  StepConnection,
} from "./types.js";

/** A step at work. */
export interface Work {
  board: BoardFile;
  spec: RouteStepSpec;
  rules: ClearanceRules;
  /** The box of the board's outline. */
  outline: Box | null;
  planes: Planes;
  /** In their order of work: those of earlier routes, then what is missing. */
  connections: readonly StepConnection[];
  /** The place of the first that is missing. */
  firstMissing: number;
  routes: Routes;
  /** What never gives way to a route, without some tracks and vias of the board. */
  fixedBut(uuids: readonly string[]): Obstacles;
  /** How many states all searches looked at, and how many routes were taken up for others. */
  states: number;
  ripped: number;
}

type Found = Extract<SearchResult, { ok: true }>;

/** The most states of a search that has something to fall back on. */
export const SHORT_WAY = 20_000;
/** Before a way goes far round, it may cross others. In a narrow corridor it would cross them before it goes round. */
export const NEAR = CORRIDORS.slice(0, -1);
export const FAR = CORRIDORS.slice(-1);
/** The widest corridor's own grid is coarse, and misses gaps that just fit. */
const FINE = FAR.map((corridor) => ({ ...corridor, coarse: 1 }));
/** Around pads narrower than this a way across others needs such gaps, in mm. */
export const FINE_PAD = 0.5;
/**
 * How much longer a way counts where it crosses a route that was not taken up before, and at most. Where
 * that costs little, it crosses many, which then have to be drawn again across others; where it costs much,
 * the search looks everywhere.
 */
const PRICE = 5;
const MOST_PRICE = 30;
/** How much more each conflict adds at its place. */
const CONTESTED = 2;
/** How often one route may give way for a connection. What can be drawn so nearly always needs it half as often. */
const MOST_TAKEN = 8;
/** How many states it may take: what can be drawn so nearly always needs less. */
export const MOST_STATES = 850_000;
/** How far off the straight way a part may bar it, in mm. */
export const BARRING = 3;
/** How many obstacles of a failed connection are named. */
export const MOST_NAMED = 5;
/**
 * A step that has looked at so many states takes up nothing more: it would run out of its
 * time, and draw nothing at all.
 */
export const ENOUGH = 60_000_000;

/** Whether a step's time is over. */
export const isOver = ({ until = Number.POSITIVE_INFINITY }: Pick<RouteStepSpec, "until">): boolean =>
  Date.now() > until;

/** Whether a step can't come out better than another try of it, by what has no way. */
export const isLost = (
  { lostAt = Number.POSITIVE_INFINITY }: RouteStepSpec,
  failed: readonly FailedConnection[],
): boolean => failed.filter(({ isThin }) => !isThin).length >= lostAt;

/** Whether a step takes up nothing more: it has looked at enough, or its time is over. */
export const isSpent = ({ states, spec }: Work): boolean => states >= ENOUGH || isOver(spec);

/** What has no way yet that may have one: nobody had the time to look everywhere. */
export const notTried = ({ net, from, to }: Pick<FailedConnection, "net" | "from" | "to">): FailedConnection => ({
  ...{ net, from, to },
  why: "the step’s time was over before all its ways were tried",
  late: true,
  obstacles: [],
});

/** From how many pairs of pads another way is looked for, and from how many with the same pad, which may be shut in. */
const MOST_LINKS = 6;
const MOST_FROM_PAD = 2;
/** Among how many pairs these are looked for: large nets have thousands. */
const MOST_PAIRS = 200;

/** The shortest ways between the pieces that a connection is to join, from other pads than its own. */
export function otherLinks(
  work: Work,
  connection: StepConnection,
  isMeant: (ends: Ends) => boolean = () => true,
  { links: most, fromPad } = { links: MOST_LINKS, fromPad: MOST_FROM_PAD },
): StepConnection[] {
  const { board, spec, planes } = work;
  const { net, a, b, width, vias, isThin } = connection;
  if (!b || planes.has(net) || sizeOf(spec, net).padsOnly) return [];
  const pads = piecesWith(work, connection, copperOn(work, net, width), [a, b]).map((items) =>
    items.flatMap((item) => (item.kind === "pad" && !spec.taps?.has(item.id) ? item : [])),
  );
  const [one, other] = pads as [PadItem[], PadItem[]];
  // What others have joined since needs no link.
  if (one.some((pad) => other.includes(pad))) return [];
  const pairs = one.flatMap((from) => other.map((to) => ({ from, to, length: distance(from.at, to.at) })));
  const links: typeof pairs = [];
  for (const pair of pairs.sort((one, other) => one.length - other.length).slice(0, MOST_PAIRS)) {
    const { from, to } = pair;
    const isCommon =
      (one.length > 1 && links.filter((link) => link.from === from).length >= fromPad) ||
      (other.length > 1 && links.filter((link) => link.to === to).length >= fromPad);
    const isOwn = from.id === a.name && to.id === b.name;
    if (!isCommon && !isOwn && isMeant([from.at, to.at])) links.push(pair);
    if (links.length === most) break;
  }
  return links.map(({ from, to, length }) => {
    const ends = { a: padEnd(board, from.id, from.at, from.layers), b: padEnd(board, to.id, to.at, to.layers) };
    const own = {
      ...(width !== undefined && { width }),
      ...(vias !== undefined && { vias }),
      ...(isThin && { isThin }),
    };
    return { net, ...ends, length, ...own };
  });
}

/** From how many places on the copper of each piece a way is looked for. */
const MOST_PLACES = 3;

/** The same connection from the vias and track ends that its pieces have already: what they lead out of may be shut in. */
function linksOnCopper(work: Work, connection: StepConnection): StepConnection[] {
  const { spec, planes } = work;
  const { net, a, b, width = sizeOf(spec, net).width } = connection;
  if (!b || planes.has(net) || sizeOf(spec, net).padsOnly || isMeasuring(spec, connection)) return [];
  const [one, other] = piecesWith(work, connection, copperOn(work, net, connection.width), [a, b]);
  if (one === other) return [];
  const near = (items: readonly NetItem[], to: Point) =>
    placesOn(items, width)
      .sort((p, q) => distance(p.at, to) - distance(q.at, to))
      .slice(0, MOST_PLACES);
  // Elsewhere on that copper, loads come between a tap and the pad that it is to leave from.
  const from = leavesFrom(spec, b.name, a.name) ? [] : near(one!, b.at).map((end) => ({ ...connection, a: end }));
  const to = leavesFrom(spec, a.name, b.name) ? [] : near(other!, a.at).map((end) => ({ ...connection, b: end }));
  return [...from, ...to].map((link) => ({ ...link, length: distance(link.a.at, link.b!.at) }));
}

/** Joins what a connection is to join between other pads, or from other copper: one of its own may be shut in. */
function linkElsewhere(work: Work, i: number): boolean {
  if (work.states >= ENOUGH || work.spec.cutOff) return false;
  const connection = work.connections[i]!;
  return [...otherLinks(work, connection), ...linksOnCopper(work, connection)].some((link) => {
    const found = search(work, link, NEAR, { budget: LEVEL_BUDGET });
    if (found.ok) place(work, i, link, found);
    return found.ok;
  });
}

/** What a way costs, with what it takes from fine pins that need a way out: a shorter one may shut them in. */
export function costOfWay(
  { spec }: Work,
  { net, path, length, vias }: Pick<RoutedConnection, "net" | "path" | "length" | "vias">,
): number {
  const waysOut = (spec.areas ?? []).filter(({ isWayOut }) => isWayOut);
  return length + spec.cost.via * vias + (COST - 1) * lengthWithin(net, path, waysOut);
}

/** What the ways of some connections cost together, of those that are drawn. */
export const costOfWays = (work: Work, places: readonly number[]): number =>
  sum(places.flatMap((i) => work.routes.at(i) ?? []).map((way) => costOfWay(work, way)));

/** How many vias a way has where it changes layer. */
export const viasIn = ({ path }: Pick<RoutedConnection, "path">): number => path.filter((leg) => "via" in leg).length;

/** What a connection is called where it has no way. */
export const endsOf = ({ net, a, b }: StepConnection): Pick<FailedConnection, "net" | "from" | "to"> => ({
  net,
  from: a.name,
  to: b?.name ?? `the ${net} plane`,
});

/**
 * `orElse` may make room where no way is found across other routes: it hears which were in the
 * way, and draws the connection.
 */
export function drawMissing(
  work: Work,
  i: number,
  orElse: (crossed: ReadonlySet<number>) => boolean = () => false,
): FailedConnection | null {
  const ends = endsOf(work.connections[i]!);
  if (isOver(work.spec)) return notTried(ends);
  const firstAcross: FirstAcross = { crossed: new Set() };
  const isLed =
    draw(work, i, NEAR).ok || share(work, i) || dropClose(work, i) || land(work, i) || drawThinner(work, i, NEAR);
  if (isLed) shareNearer(work, i);
  if (isLed || takeUp(work, i, firstAcross) || orElse(firstAcross.crossed)) return null;
  const found = draw(work, i, FAR);
  if (found.ok || drawThinner(work, i, FAR) || drawBack(work, i) || linkElsewhere(work, i)) return null;
  const connection = work.connections[i]!;
  if (connection.isThin) return { ...ends, why: `${found.why}; ${THIN}`, obstacles: [], isThin: true };
  const avoid = endsToAvoid(work.spec, connection);
  // Others would only have given way to it as long as there was time. What can't be searched
  // for at all has its own reason.
  if (isSpent(work) && found.states > 0) return { ...notTried(ends), ...(avoid && { ends: avoid }) };
  const mayLook = !work.spec.cutOff;
  const shut = mayLook ? shutIn(work, connection) : [];
  const { across, beside, copper, atEnds } = mayLook ? closedBy(work, connection, shut) : OPEN;
  // Far from an end that is shut in, what its way would cross is not the trouble.
  const round = unique(atEnds.flatMap((end) => [...end.values()]));
  const crossed = round.length > 0 ? round : [...across.values()];
  const near = crossed.length > 0 ? crossed : shut.flatMap(({ obstacles }) => obstacles);
  const nets = unique([...across.keys(), ...beside]).filter((net) => net !== null);
  const [size, layers] = [sizeOf(work.spec, connection.net), [...layersOf(work.spec, connection.net)]];
  const barring = mayLook ? barredBy(work, connection, across.size > 0, shut) : null;
  const barred = !barring && across.size > 0 ? barredInTurn(work, i, firstAcross) : barring;
  return {
    ...(found.states > 0 && { width: connection.thinner ?? connection.width ?? size.width }),
    ...{ ...ends, why: found.why, obstacles: near.length > 0 ? near.slice(0, MOST_NAMED) : found.obstacles },
    ...(found.offLayers !== undefined && { offLayers: found.offLayers }),
    ...barred,
    ...(nets.length > 0 && { closedBy: nets }),
    ...(copper.length > 0 && { inWay: copper }),
    ...(avoid && { ends: avoid }),
    ...(shut.length > 0 && {
      shut: shut.map(({ end }, i) => ({
        pin: end.name,
        by: [...(atEnds[i]?.keys() ?? [])].filter((net) => net !== null),
        width: connection.width ?? size.width,
        layers,
        ...(work.spec.viaBudget !== 0 && layers.length > 1 && { via: size.via.size }),
      })),
    }),
  };
}

/** Whether the way of an earlier connection has joined both ends on its way past them. */
export function isMade(work: Work, { net, a, b, width }: StepConnection): boolean {
  const drawn = copperOn(work, net, width);
  if (!b || work.planes.has(net) || drawn.length === 0) return false;
  const [one, other] = piecesWith(work, { net, width }, drawn, [a, b]);
  return one === other;
}

/** Whether connections that ways have joined on their way past them still are. */
export const areMade = (work: Work, made: readonly number[]): boolean =>
  made.every((i) => isMade(work, work.connections[i]!));

/** What the step's routes have drawn of a net. Thin tracks join nothing that is to carry its current. */
export function copperOn({ spec, routes }: Work, net: string, width: number | undefined): Placed[] {
  const earlier = (spec.earlier?.routes ?? []).filter(({ connection }) => !connection);
  const all = [...earlier, ...routes.inOrder().map(([, route]) => route)];
  const isThin = (route: RoutedConnection) =>
    width === undefined && (route.width ?? sizeOf(spec, net).width) < sizeOf(spec, net).width && !isDirect(route);
  return all.flatMap((route) => (route.net === net && !isThin(route) ? copperOf(route, spec) : []));
}

/** The pieces of a net in which some ends lie, with what is drawn of it. */
export function piecesWith(
  { board, spec }: Work,
  { net, width }: Pick<StepConnection, "net" | "width">,
  drawn: readonly Placed[],
  ends: readonly ConnectionEnd[],
): NetItem[][] {
  const every = copperLayers(board.layers.copper);
  const solid = (id: string, shape: CopperShape, layers: readonly string[]): NetItem => {
    const on = new Set(layers.includes(EVERY_LAYER) ? every : layers);
    return { kind: "shape", id, net, layers: on, box: boxOfShape(shape), shape };
  };
  const tips = ends.map(({ at, layers }, i) => solid(`end ${i}`, disc(at, 0), layers));
  const own = drawn.flatMap(({ obstacle: { kind, shape }, layers }, i) =>
    kind === "hole" ? [] : solid(`route ${i}`, shape, layers),
  );
  const standing = itemsByNet(board, new Set([net]), new Set(spec.earlier?.copper)).get(net) ?? [];
  const tooThin = width === undefined ? thinAmong(spec, net, standing) : () => false;
  const pieces = islandsOf([...standing.filter((item) => !tooThin(item)), ...own, ...tips], joinsFor(spec));
  return tips.map((tip) => pieces.find((items) => items.includes(tip))!);
}

export function search(
  work: Work,
  connection: StepConnection,
  corridors: readonly Corridor[],
  more: Partial<RouteStepSpec> = {},
  around = work.routes.around,
): SearchResult {
  const { spec, rules, outline, planes } = work;
  const plane = connection.plane ?? planes.get(connection.net);
  // What flows in copper that a line from a shunt joins on its way would count as well.
  const isApart = sizeOf(spec, connection.net).padsOnly || isMeasuring(spec, connection);
  const line = isApart ? besideOwn(work, connection) : connection;
  const layers = layersOf(spec, connection.net);
  const found = route(around, line, { ...spec, layers, ...more }, rules, outline, plane, corridors);
  work.states += found.states;
  return found;
}

const isMeasuring = ({ measuring }: RouteStepSpec, { a, b, isMeasuring }: StepConnection): boolean =>
  isMeasuring || (b !== undefined && [a, b].some(({ name }) => measuring?.has(name)));

/** How much longer a way counts along its own net's tracks, and how far from its ends it may always run there, in mm. */
const ALONG = 2;
const FROM_PAD = 0.5;

/**
 * Keeps a way off the tracks of its own net, which would become one with it: a line that runs back from its ESD part as
 * it came leaves that on a branch.
 */
function besideOwn({ board, spec, rules, routes }: Work, connection: StepConnection): StepConnection {
  const { net, a, b, width = sizeOf(spec, net).width, crossing = [] } = connection;
  const taken = new Set(spec.earlier?.copper);
  const standing = copperItems(board).flatMap(({ kind, uuid, layers, points, width, ...item }): NewCopper[] =>
    item.net === net && kind !== "via" && !taken.has(uuid)
      ? [{ kind: "segment", net, layer: layers[0]!, from: points[0]!, to: points.at(-1)!, width }]
      : [],
  );
  const drawn = routes.inOrder().flatMap(([, way]) => (way.net === net ? newCopper(way, way, spec) : []));
  // A wide line gets off another on the same pad only so far from it. If it had to sooner, it would leave the pad on its
  // far side, and not straight on.
  const abreast = width + rules.clearance(net);
  const isOff = (piece: NewCopper) =>
    piece.kind === "segment" &&
    [a, b].every(
      (end) =>
        !end || (distance(piece.from, end.at) > FROM_PAD && segmentDistance(end.at, piece.from, piece.to) >= abreast),
    );
  const copper = [...standing, ...drawn].flatMap(inPieces).filter(isOff).flatMap(placed);
  return copper.length > 0 ? { ...connection, crossing: [...crossing, { copper, price: ALONG }] } : connection;
}

export function draw(work: Work, i: number, corridors: readonly Corridor[]): SearchResult {
  const connection = work.connections[i]!;
  const { nearer, wider = [], dropWidths = [] } = connection;
  const direct = searchDirect(work, connection);
  if (direct) {
    place(work, i, direct.connection, direct.found);
    return direct.found;
  }
  for (const first of [...(nearer?.wider ?? []), ...wider, ...(nearer ? [nearer] : [])]) {
    const found = drawAs(work, i, first, corridors);
    if (found.ok) return found;
  }
  for (const width of dropWidths) {
    const found = drawAs(work, i, { ...connection, width }, corridors);
    // Thin tracks to all vias that the current fills are better than wide ones to some.
    if (found.ok && work.routes.at(i)!.wanted === undefined) return found;
    work.routes.remove([i]);
  }
  return drawAs(work, i, connection, corridors);
}

/** The short track of a pin to its capacitor, as wide as it has room: any way over vias is worse. */
export function searchDirect(
  work: Work,
  { direct = [] }: StepConnection,
  more: Partial<RouteStepSpec> = {},
): { connection: StepConnection; found: Found } | null {
  for (const connection of direct) {
    // A wider corridor would lead it round other lines' return currents.
    const found = search(work, connection, CORRIDORS.slice(0, 1), { viaBudget: 0, budget: SHORT_WAY, ...more });
    if (found.ok && found.length <= PIN_NECK) return { connection, found };
  }
  return null;
}

export function drawAs(
  work: Work,
  i: number,
  connection: StepConnection,
  corridors: readonly Corridor[],
): SearchResult {
  const meant = connection.meant && search(work, connection.meant, corridors);
  if (meant?.ok) {
    place(work, i, connection.meant!, meant);
    return meant;
  }
  let found = search(work, connection, corridors, connection.orDrop ? { viaBudget: 0, budget: SHORT_WAY } : {});
  if (connection.orDrop && !(found.ok && found.length <= 2 * connection.length)) {
    connection = dropOf(connection);
    found = search(work, connection, corridors);
  }
  if (!found.ok) return found;
  const isNearer = connection === work.connections[i]!.nearer;
  const best = onOneLayer(work, connection, found, isNearer);
  place(work, i, best.connection, best.found);
  return best.found;
}

/** To how many more pads a way on one layer is looked for, and the most states of each search. */
const MOST_PADS = 4;
export const LEVEL_BUDGET = 200_000;

/**
 * The way of a current that asks for several vias at each change of layer, or one to copper nearer than its
 * plane. One without any may be longer by all that these count, and may end on any pad that the net's
 * tracks have joined to the other; but it cuts no pour that carries another supply.
 */
function onOneLayer(
  work: Work,
  connection: StepConnection,
  found: Found,
  isNearer: boolean,
): { connection: StepConnection; found: Found } {
  const { board, spec, planes } = work;
  const { net, a, b, width } = connection;
  const usual = sizeOf(spec, net);
  const { vias = 1 } = usual;
  const way = { connection, found };
  const mayChange = isNearer || (vias > 1 && !planes.has(net));
  if (!b || !mayChange || viasIn(found) === 0 || (width ?? usual.width) < usual.width) return way;
  const costOf = ({ path }: Found) =>
    sum(
      path.map((leg) => ("via" in leg ? vias * spec.cost.via : lineLength(leg.points) * dearOn(spec, net, leg.layer))),
    );
  const pieces = piecesWith(work, connection, copperOn(work, net, width), [a, b]);
  const others = pieces.flatMap((items, i) => {
    const from = i === 0 ? b : a;
    return items.flatMap((item) => {
      if (item.kind !== "pad" || item.id === [a, b][i]!.name || spec.taps?.has(item.id)) return [];
      const to = padEnd(board, item.id, item.at, item.layers);
      return { ...connection, a: from, b: to, length: distance(from.at, to.at) };
    });
  });
  const nearest = others.sort((one, other) => one.length - other.length).slice(0, MOST_PADS);
  const poured = (spec.areas ?? []).filter((area) => !area.isWayOut && !area.offVias);
  const within = ({ path }: Found) => lengthWithin(net, path, poured);
  const level = [connection, ...nearest].flatMap((each) => {
    const level = search(work, each, isNearer ? NEAR : CORRIDORS, {
      viaBudget: 0,
      budget: isNearer ? SHORT_WAY : LEVEL_BUDGET,
    });
    // One along a pour's edge may lie on that.
    const isPast = level.ok && within(level) <= within(found) + usual.width;
    return isPast ? { connection: each, found: level } : [];
  });
  // Too few vias are a bottleneck, which is worth some way round and a cut into a plane.
  const isWeak = viasWith(work, connection, found.path).wanted !== undefined;
  const instead = isWeak ? level.filter((each) => each.found.length <= found.length + ROUND) : [];
  return greatest(instead.length > 0 ? instead : [way, ...level], (each) => -costOf(each.found))!;
}

/**
 * Draws a connection from its other end, through which the grid's lines run then: a fine pin may have no other way out.
 */
function drawBack(work: Work, i: number): boolean {
  const { b, ...rest } = work.connections[i]!;
  if (!b || rest.orDrop || work.states >= ENOUGH) return false;
  const connection = { ...rest, a: b, b: rest.a };
  const found = search(work, connection, FINE);
  if (found.ok) place(work, i, connection, found);
  return found.ok;
}

/** Draws a branch that carries less than its net as wide as that wants it: there may be no room for more. */
function drawThinner(work: Work, i: number, corridors: readonly Corridor[]): boolean {
  const { thinner, ...usual } = work.connections[i]!;
  if (thinner === undefined) return false;
  const connection = { ...usual, width: thinner };
  const found = search(work, connection, corridors);
  if (found.ok) place(work, i, connection, found);
  return found.ok;
}

export const narrowOf = ({ narrow = Number.POSITIVE_INFINITY }: ConnectionEnd): number => narrow;

/** A connection from its narrower pad, through which the grid's lines run then. */
export function fromFinest(connection: StepConnection): StepConnection {
  const { a, b } = connection;
  return b && narrowOf(b) < narrowOf(a) ? { ...connection, a: b, b: a } : connection;
}

/** What is left of a connection that leads to a capacitor, or else to the plane. */
const dropOf = ({ net, a, width, vias = 1, isThin }: StepConnection): StepConnection => ({
  ...{ net, a, length: 0, vias },
  ...(isThin && { isThin }),
  ...(width !== undefined && { width }),
});

/**
 * The further vias for a connection's current where its way changes layer. `wanted` is how many each change
 * asks for, if some are missing.
 */
function viasWith(
  { spec, rules, routes }: Work,
  { net, a, b, width, vias }: StepConnection,
  path: Found["path"],
): { beside: RouteLeg[][]; wanted?: number } {
  const size = sizeOf(spec, net);
  // What leads to a plane or a few pads carries no more than flows there.
  const each = vias ?? size.vias ?? 1;
  const own = { ...size, width: width ?? size.width, vias: each };
  // A step with a via budget keeps to that.
  const byCurrent = spec.viaBudget === null && !spec.cutOff && own.width >= size.width;
  const kept = (spec.areas ?? []).filter((area) => (area.isWayOut || area.offVias) && isForeign(area, net));
  const beside = byCurrent && each > 1 ? viasBeside(net, path, own, routes.around, rules, kept) : [];
  return { beside, ...(!isTap(spec, { a, b }) && beside.length < viasIn({ path }) * (each - 1) && { wanted: each }) };
}

const isTap = ({ taps }: RouteStepSpec, { a, b }: Pick<StepConnection, "a" | "b">): boolean =>
  [a, b].some((end) => end && taps?.has(end.name));

/** Draws a connection as it was found, with the further vias that its current asks for. */
export function place(work: Work, i: number, connection: StepConnection, { path, length, vias, drop }: Found): void {
  const { spec, routes } = work;
  const { net, width, vias: wanted = 1 } = connection;
  const done: RoutedConnection = {
    ...{ net, ...leadsBetween(connection), path, length, vias, ...(drop && { drop }) },
    ...(width !== undefined && { width }),
    connection: work.connections[i]!,
  };
  const further = viasWith(work, connection, path);
  if (further.beside.length > 0) done.beside = further.beside;
  done.vias += further.beside.length;
  // A tap's way may begin at a via that somebody led it out to.
  if (!drop && further.wanted && !isTap(spec, work.connections[i]!)) done.wanted = further.wanted;
  routes.put(i, done);
  if (!drop) return;
  for (let more = 1; more < wanted; more++) {
    const mayAdd = spec.viaBudget === null || done.vias < spec.viaBudget;
    const next = mayAdd ? search(work, connection, CORRIDORS, { budget: SHORT_WAY }) : undefined;
    if (!next?.ok || !next.drop) {
      done.wanted = wanted;
      return;
    }
    done.vias += next.vias;
    routes.extend(done, { path: next.path, drop: next.drop });
  }
}

/** Leads a pad that has no room for a via of its own to one beside it that reaches the plane. */
function share(work: Work, i: number): boolean {
  const { board, connections, firstMissing, routes } = work;
  const { net, beside = [] } = connections[i]!;
  const isOpen = (name: string) =>
    connections.some(
      (other, j) => j >= firstMissing && other.net === net && other.a.name === name && routes.at(j) === undefined,
    );
  const others = beside.filter(({ name }) => !isOpen(name));
  return others.some(({ name, at }) => drawTo(work, i, padEnd(board, name, at)));
}

/**
 * Leads a pad that was cut off to one beside it where its own via stands farther away: a long way to that would cut
 * others off in turn.
 */
function shareNearer(work: Work, i: number): void {
  const { spec, connections, routes } = work;
  const own = routes.at(i);
  if (!spec.cutOff || !own?.drop || (connections[i]!.vias ?? 1) > 1) return;
  routes.attempt(() => {
    routes.remove([i]);
    return share(work, i) && routes.at(i)!.length < own.length;
  });
}

/**
 * Leads a pad to its plane, or to one beside it that has a way there, where its own would be longer by more than a via
 * counts.
 */
export function leadNear(work: Work, i: number): boolean {
  const { spec, connections, routes } = work;
  if (!draw(work, i, NEAR).ok) return share(work, i);
  const own = routes.at(i)!;
  if (!own.drop || (connections[i]!.vias ?? 1) > 1) return true;
  routes.attempt(() => {
    routes.remove([i]);
    return share(work, i) && routes.at(i)!.length + spec.cost.via < own.length;
  });
  return true;
}

/** Leads such a pad to other copper beside it. */
const land = (work: Work, i: number): boolean =>
  (work.connections[i]!.landings ?? []).some((end) => drawTo(work, i, end));

/** Draws a connection to another end than its own, if a short track on one layer does. */
function drawTo(work: Work, i: number, b: ConnectionEnd): boolean {
  const { net, a, isThin } = work.connections[i]!;
  const usual: StepConnection = { net, a, b, length: distance(a.at, b.at), ...(isThin && { isThin }) };
  // In place of a pour that had joined two pads, it is as wide as they are: a converter's current may flow there.
  const most = work.spec.cutOff ? Math.min(a.narrow ?? 0, b.narrow ?? 0) : 0;
  const widths = [most, most / 2].filter((width) => width > sizeOf(work.spec, net).width);
  return [...widths.map((width) => ({ ...usual, width: round3(width) })), usual].some((connection) => {
    const found = search(work, connection, NEAR, { viaBudget: 0, budget: SHORT_WAY });
    if (found.ok) place(work, i, connection, found);
    return found.ok;
  });
}

/**
 * Sets a drop's via close to its own pad where it fits nowhere else, as between the two rows of a small chip's pins.
 */
export function dropClose(work: Work, i: number): boolean {
  const connection = work.connections[i]!;
  if (connection.b) return false;
  const close = { ...connection, isClose: true };
  const found = search(work, close, NEAR);
  if (found.ok) place(work, i, close, found);
  return found.ok;
}

/** The way of a connection across all others' routes, once it was looked for. */
interface FirstAcross {
  /** Those that it and the ways of these have crossed. */
  crossed: Set<number>;
  way?: { connection: StepConnection; found: SearchResult };
}

/**
 * Draws a connection across the routes in its way. They are drawn again after it, and may cross others in turn; or all
 * stays as it was. Each time a route gives way it is dearer to cross, and so is the place for everybody: whoever can go
 * elsewhere leaves it to those who can't.
 */
function takeUp(work: Work, i: number, first: FirstAcross): boolean {
  const { spec, rules, connections, routes } = work;
  if (routes.inOrder().every(([, { net }]) => net === connections[i]!.net)) return false;
  const taken = new Map<number, number>();
  const contested: Crossing[] = [];
  const waiting = [i];
  const enough = Math.min(ENOUGH, work.states + MOST_STATES);
  const isDrawn = routes.attempt(() => {
    while (waiting.length > 0 && work.states < enough) {
      if (isOver(spec) || Math.max(0, ...taken.values()) > MOST_TAKEN) return false;
      const j = waiting[0]!;
      const others = routes.inOrder().filter(([, { net }]) => net !== connections[j]!.net);
      const crossing = others.map(([k, route]) => ({
        copper: routes.copperOf(route),
        price: Math.min(MOST_PRICE, PRICE * 2 ** (taken.get(k) ?? 0)),
      }));
      // Where others wait, too, it has failed once that is spent.
      const left = waiting.length > 1 ? { budget: enough - work.states } : {};
      const way =
        searchDirect(work, connections[j]!) ?? searchAcross(work, connections[j]!, [...crossing, ...contested], left);
      first.way ??= way;
      const { connection, found } = way;
      if (!found.ok) return false;
      const copper = newCopper(connection, found, spec);
      const crossed = others.flatMap(([k, route]) => {
        const met = piecesAt(copper, routes.copperOf(route), rules);
        if (met.length === 0) return [];
        contested.push({ copper: met.flatMap(placed), price: CONTESTED });
        return k;
      });
      for (const k of crossed) {
        taken.set(k, (taken.get(k) ?? 0) + 1);
        first.crossed.add(k);
      }
      waiting.shift();
      waiting.push(...crossed);
      routes.remove(crossed);
      place(work, j, connection, found);
    }
    return waiting.length === 0;
  });
  taken.delete(i);
  if (isDrawn) work.ripped += taken.size;
  return isDrawn;
}

/**
 * The best way of a connection across some routes. Like `draw`, it leads a pad off its plane to copper that lies
 * nearer.
 */
export function searchAcross(
  work: Work,
  whole: StepConnection,
  crossing: readonly Crossing[],
  limit: Pick<RouteStepSpec, "budget">,
  within?: readonly Corridor[],
) {
  const { spec, routes } = work;
  const { nearer, orDrop } = whole;
  const searched = (way: StepConnection, more: Partial<RouteStepSpec> = {}) => {
    const connection = fromFinest(way);
    const corridors = within ?? (narrowOf(connection.a) < FINE_PAD ? FINE : FAR);
    // Vias are lessened once all have their places: long ways on a layer leave others none.
    const viaBudget = spec.viaBudget === 0 ? 0 : null;
    const across = { ...connection, crossing };
    const found = search(work, across, corridors, { viaBudget, ...limit, ...more }, routes.aroundOwn(way.net));
    return { connection, found };
  };
  if (nearer) {
    const short = orDrop ? searched(whole, { viaBudget: 0, budget: SHORT_WAY }) : null;
    if (short?.found.ok && short.found.length <= 2 * whole.length) return short;
    const near = searched(nearer);
    if (near.found.ok) return near;
  }
  return searched(orDrop ? dropOf(whole) : whole);
}

export const placed = (item: NewCopper): Placed[] =>
  item.kind === "via"
    ? viaObstacles(item.net, item.at, item.size, item.drill, "via")
    : trackObstacles(item.net, item.layer, [item.from, item.to], item.width, "track");

/** Those pieces of new copper that come too close to what a route draws. */
export function piecesAt(copper: readonly NewCopper[], drawn: readonly Placed[], rules: ClearanceRules): NewCopper[] {
  const isMet = (item: NewCopper) => drawn.some((placed) => isTooClose(item, placed, rules));
  return copper.filter(isMet).flatMap(inPieces).filter(isMet);
}

/** How long the pieces are in which the place of a conflict is told, in mm. */
const PIECE = 0.25;

function inPieces(item: NewCopper): NewCopper[] {
  if (item.kind === "via") return [item];
  const { from, to } = item;
  const count = Math.ceil(distance(from, to) / PIECE) || 1;
  const at = (i: number): Point => [
    from[0] + ((to[0] - from[0]) * i) / count,
    from[1] + ((to[1] - from[1]) * i) / count,
  ];
  return Array.from({ length: count }, (_, i) => ({ ...item, from: at(i), to: at(i + 1) }));
}

/** The best way of a connection if all tracks and vias gave way, and some parts. */
function searchBare(
  work: Work,
  connection: StepConnection,
  parts: readonly string[] = [],
  limit: Partial<RouteStepSpec> = parts.length === 0 ? {} : { budget: SHORT_WAY },
): SearchResult {
  const { board, spec, routes } = work;
  const { net, crossing = [] } = connection;
  const own = new Set(spec.earlier?.copper);
  const standing = copperItems(board).filter((item) => item.net !== net && !own.has(item.uuid));
  const drawn = routes.inOrder().flatMap(([, route]) => (route.net === net ? [] : routes.copperOf(route)));
  const gone = [...own, ...standing.map(({ uuid }) => uuid), ...parts];
  const tracks = { copper: [...standing.flatMap(itemObstacles), ...drawn], price: PRICE };
  return search(
    work,
    { ...connection, crossing: [...crossing, tracks] },
    FAR,
    limit,
    standingFor(board, spec, new Set(gone)),
  );
}

/** The best way of a connection past all other tracks and vias if some parts gave way, with what leads to them. */
function searchPast(work: Work, connection: StepConnection, parts: readonly string[]): SearchResult {
  const { board, spec, routes } = work;
  const gone = [...parts, ...copperServing(board, new Set(parts)), ...(spec.earlier?.copper ?? [])];
  const leadsTo = ({ from, to }: RoutedConnection) => [from, to].some((pad) => parts.includes(refOf(pad)));
  const others = routes.inOrder().flatMap(([, route]) => (leadsTo(route) ? [] : route));
  const around = over(standingFor(board, spec, new Set(gone)), others, spec);
  return search(work, connection, FAR, { budget: SHORT_WAY }, around);
}

const shutIn = (work: Work, connection: StepConnection): ShutEnd[] =>
  shutEnds(work.board, work.outline, connection, (out, ...how) => search(work, out, ...how));

type Barred = Required<Pick<FailedConnection, "without" | "past">>;

/**
 * The parts that bar a connection's way; null for none. `isClosed` tells that tracks are in its way, too. Where an end is
 * shut in, those beside that do it.
 */
function barredBy(
  work: Work,
  connection: StepConnection,
  isClosed: boolean,
  shut: readonly ShutEnd[] = shutIn(work, connection),
): Barred | null {
  const { board, spec, rules } = work;
  const { a, b = a } = connection;
  const own = [refOf(a.name), refOf(b.name)];
  const off = ({ at }: { at: Point }) => (shut.length > 0 ? nearestTo(shut, at) : segmentDistance(at, a.at, b.at));
  const near = padsOf(board).filter((pad) => !own.includes(pad.ref) && off(pad) <= BARRING);
  const parts = unique(near.sort((one, other) => off(one) - off(other)).map(({ ref }) => ref)).slice(0, MOST_NAMED);
  const crossing = parts.map((part) => ({ copper: partObstacles(board, part), price: PRICE }));
  const found = (isClosed ? searchPast : searchBare)(work, { ...connection, crossing }, parts);
  if (!found.ok) return null;
  const copper = newCopper(connection, found, spec);
  const without = parts.filter((_, i) => piecesAt(copper, crossing[i]!.copper, rules).length > 0);
  return without.length > 0 ? { without, past: copper.flatMap(placed) } : null;
}

/**
 * The parts that bar the step's own ways which a connection could take the place of: where a part pushes one track in
 * front of the next pin, and that the next one, the last has no way, though nothing but tracks is in its way.
 */
function barredInTurn(work: Work, i: number, first: FirstAcross): Barred | null {
  const { spec, rules, connections, routes } = work;
  const placed: number[] = [];
  const waiting = [i];
  const enough = Math.min(ENOUGH, work.states + MOST_STATES);
  let barred: Barred | null = null;
  routes.attempt(() => {
    while (waiting.length > 0 && !barred && work.states < enough && !isOver(spec)) {
      const j = waiting.shift()!;
      const { net } = connections[j]!;
      const all = routes.inOrder().filter(([, route]) => route.net !== net);
      const others = all.filter(([k]) => !placed.includes(k));
      const crossing = others.map(([, route]) => ({ copper: routes.copperOf(route), price: PRICE }));
      const stay = all.flatMap(([k, route]) => (placed.includes(k) ? route : []));
      const searched = () => {
        const connection = fromFinest(connections[j]!);
        const around = over(routes.aroundOwn(net), stay, spec);
        const found = search(work, { ...connection, crossing }, FINE, { budget: LEVEL_BUDGET }, around);
        return { connection, found };
      };
      const { connection, found } = (placed.length === 0 && first.way) || searched();
      if (!found.ok) {
        barred = barredBy(work, connection, true);
        continue;
      }
      const copper = newCopper(connection, found, spec);
      const crossed = others.flatMap(([k, route]) =>
        piecesAt(copper, routes.copperOf(route), rules).length > 0 ? k : [],
      );
      routes.remove(crossed);
      place(work, j, connection, found);
      placed.push(j);
      waiting.push(...crossed);
    }
    return false;
  });
  return barred;
}

/** What the best way would run across if all tracks and vias gave way, by its net. */
export type Across = Map<string | null, string>;

export const acrossOf = (hits: readonly ClearanceHit[]): Across =>
  new Map(hits.map(({ net, obstacle }) => [net, net === null ? obstacle : `${obstacle} (${net})`]));

interface Closing {
  across: Across;
  /** The nets that leave that no room to give way where an end is walled in. */
  beside: string[];
  /** The copper on the board that it would run across, by its uuids. */
  copper: string[];
  /** What it would run across near each end that is shut in. */
  atEnds: Across[];
}

const OPEN: Closing = { across: new Map(), beside: [], copper: [], atEnds: [] };

function closedBy(work: Work, connection: StepConnection, shut: readonly ShutEnd[]): Closing {
  const { board, spec, rules, routes } = work;
  const { net, width } = connection;
  const found = searchBare(work, connection);
  if (!found.ok) return OPEN;
  const copper = newCopper(connection, found, spec);
  const pieces = shut.length > 0 ? copper.flatMap(inPieces) : [];
  const isAt = (end: ShutEnd) => (piece: NewCopper) =>
    nearestTo([end], piece.kind === "via" ? piece.at : piece.from) <= AT_END;
  return {
    atEnds: shut.map((end) => acrossOf(clearanceHits(routes.around, pieces.filter(isAt(end)), rules))),
    across: acrossOf(clearanceHits(routes.around, copper, rules)),
    beside: besideWalls(work, connection, copper),
    copper: acrossOn(board, [{ net, ...(width !== undefined && { width }), ...found }], spec, rules),
  };
}

/** Whether a link leads from a connector to the ESD part that a surge is to meet first. */
function isBeforeGuard(spec: RouteStepSpec, { net, from, to }: RoutedConnection): boolean {
  const { entries = [], guards = [] } = sizeOf(spec, net).guarded ?? {};
  const [one, other] = [refOf(from), refOf(to)];
  return (entries.includes(one) && guards.includes(other)) || (entries.includes(other) && guards.includes(one));
}

/** Whether a way comes over pads of other parts than those at its ends: what is behind these only hangs on them. */
function runsPast({ board, spec }: Work, connection: StepConnection, way: Drawn): boolean {
  const { net, a, b } = connection;
  const ends = [a, b].flatMap((end) => (end ? refOf(end.name) : []));
  const others = padsOf(board).filter((pad) => pad.net === net && !ends.includes(pad.ref));
  return newCopper(connection, way, spec).some(
    (piece) =>
      piece.kind === "segment" &&
      others.some(
        ({ shape, layers }) =>
          layers.includes(piece.layer) && segmentShape(piece.from, piece.to, shape) < piece.width / 2,
      ),
  );
}

/**
 * Notes of ways with fewer vias than their currents ask for, and of those that lead a surge to more than the line's ESD
 * part, what leaves them none without any.
 */
export function noteWeak(work: Work): void {
  const { board, spec, rules, connections, firstMissing, routes } = work;
  for (const [i, route] of routes.inOrder()) {
    const connection = connections[i]!;
    if (i < firstMissing || !connection.b) continue;
    const isFirst = isBeforeGuard(spec, route);
    if (isFirst && (viasIn(route) > 0 || runsPast(work, connection, route))) route.exposed = true;
    if (viasIn(route) === 0 || (route.wanted === undefined && !isFirst)) continue;
    if (isSpent(work)) return;
    const found = searchBare(work, connection, [], { viaBudget: 0, budget: LEVEL_BUDGET });
    if (!found.ok || found.length > route.length + ROUND || (isFirst && runsPast(work, connection, found))) continue;
    const hits = clearanceHits(routes.around, newCopper(connection, found, spec), rules);
    const { net, width } = connection;
    const inWay = acrossOn(board, [{ net, ...(width !== undefined && { width }), ...found }], spec, rules);
    route.closed = { by: unique(hits.map((hit) => hit.net ?? "")), inWay };
  }
}

/** How far from a pad it counts as walled in by what its way would cross, and how near others lie to that, in mm. */
const AT_END = 3;
const BESIDE = 1;

function besideWalls({ rules, routes }: Work, { net, a, b }: StepConnection, copper: readonly NewCopper[]): string[] {
  const ends = [a, b].flatMap((end) => (end ? [end.at] : []));
  const found = copper.flatMap(inPieces).flatMap((piece) => {
    const [from, to, layer] = piece.kind === "via" ? [piece.at, piece.at, null] : [piece.from, piece.to, piece.layer];
    const isAtEnd = ends.some((end) => distance(end, from) <= AT_END);
    if (!isAtEnd || keepsClear(routes.around, [piece], rules)) return [];
    const near = routes.around.near(grow(boxOf([from, to]), BESIDE), layer);
    return near.flatMap(({ kind, net }) => (kind === "track" || kind === "via" ? (net ?? []) : []));
  });
  return unique(found).filter((other) => other !== net);
}

/** What a way draws for a connection. */
export function newCopper(
  { net, width }: Pick<StepConnection, "net" | "width">,
  way: Drawn,
  spec: RouteStepSpec,
): NewCopper[] {
  const { width: usual, via } = sizeOf(spec, net);
  return legsOf(way).flatMap((leg): NewCopper[] =>
    "via" in leg
      ? [{ kind: "via", net, at: leg.via, ...via }]
      : segmentsOf(leg, width ?? usual).map((segment) => ({ kind: "segment", net, ...segment })),
  );
}
