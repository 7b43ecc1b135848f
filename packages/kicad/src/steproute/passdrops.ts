// Draws connections past the vias by which pads drop to their planes. These come first, where they are shortest, and
// one of them can cost a line two vias for 2 mm: a via finds another place more easily than a line another layer. Where
// no way may change layer, other tracks bar one as well, such as a crystal's two lines each other: it had to go round
// their far end.

import { type Box, boxesMeet, grow } from "@gavrovesk/protocol/box";
import { sum, unique } from "@gavrovesk/protocol/lists";
import { boxOf } from "../geometry.js";
import { type CopperItem, copperItems } from "../route/copper.js";
import { boxOfShape } from "../route/distance.js";
import { itemObstacles, type Obstacles, type Placed } from "../route/obstacles.js";
import { octile } from "../route/search.js";
import { padsAt } from "./drops.js";
import { padEnd } from "./ends.js";
import { planes } from "./open.js";
import { over } from "./routes.js";
import { route } from "./search.js";
import {
  areMade,
  costOfWays,
  draw,
  dropClose,
  isSpent,
  leadNear,
  NEAR,
  newCopper,
  piecesAt,
  place,
  SHORT_WAY,
  search,
  viasIn,
  type Work,
} from "./single.js";
import type { ConnectionEnd, FailedConnection } from "./types.js";

/** Along a longer connection a single via seldom matters but beside its pads, in mm. */
const SHORT = 10;
/** How far from a pad such a via may shut it in, in mm. */
const AT_PAD = 2;
/** How far beside its straight way something may bar it, in mm. */
const BESIDE = 1;

/** `made` are joined by ways that lead past them. */
export function passDrops(work: Work, made: readonly number[]): void {
  const { spec, connections, firstMissing, routes } = work;
  const standing = standingDrops(work);
  /** Whether no way may hop over another. */
  const isFlat = spec.viaBudget === 0 || spec.layers.length === 1;
  const isOwn = (i: number) => {
    const { b, meant, wider, orDrop } = connections[i]!;
    return i >= firstMissing && b && !meant && !wider && !orDrop;
  };
  const goesRound = (i: number) => {
    const { a, b } = connections[i]!;
    return costOfWays(work, [i]) > octile(b!.at[0] - a.at[0], b!.at[1] - a.at[1]) + 2 * spec.cost.via;
  };
  for (const [i] of routes.inOrder()) {
    const { net, a, b, length } = connections[i]!;
    if (!isOwn(i) || length > SHORT || !goesRound(i)) continue;
    if (isSpent(work)) return;
    const room = grow(boxOf([a.at, b!.at]), BESIDE);
    const own = routes.inOrder().flatMap(([j, route]) => {
      const isOther = j >= firstMissing && (route.drop || isFlat) && route.net !== net;
      return isOther && meets(routes.copperOf(route), [room]) ? j : [];
    });
    const others = standing.filter((drop) => drop.net !== net && meets(drop.copper, [room]));
    if (own.length + others.length === 0) continue;
    routes.attempt(() => goPast(work, i, own, others) && areMade(work, made));
  }
  const barred = routes.inOrder().flatMap(([i, route]) => (isOwn(i) && (viasIn(route) > 0 || goesRound(i)) ? i : []));
  for (const { lines, drops } of besideDrops(work, barred)) {
    if (isSpent(work)) return;
    routes.attempt(() => drawBefore(work, lines, drops) && areMade(work, made));
  }
}

interface Beside {
  lines: number[];
  drops: number[];
}

/** Those of some connections at whose pads the step has set such vias, with these: together where they share some. */
function besideDrops({ connections, firstMissing, routes }: Work, barred: readonly number[]): Beside[] {
  const drops = routes.inOrder().filter(([j, { drop }]) => j >= firstMissing && drop);
  let found: Beside[] = [];
  for (const i of barred) {
    const { net, a, b } = connections[i]!;
    const rooms = roomsAt([a, b!]);
    const near = drops.flatMap(([j, route]) => (route.net !== net && meets(routes.copperOf(route), rooms) ? j : []));
    if (near.length === 0) continue;
    const [same, others] = [true, false].map((shares) =>
      found.filter((each) => each.drops.some((j) => near.includes(j)) === shares),
    ) as [Beside[], Beside[]];
    const lines = [...same.flatMap((each) => each.lines), i];
    found = [...others, { lines, drops: unique([...same.flatMap((each) => each.drops), ...near]) }];
  }
  return found;
}

/** Draws lines before the ways of pads to their planes that stood at their ends. It has to save vias, or as much. */
function drawBefore(work: Work, lines: readonly number[], drops: readonly number[]): boolean {
  const { spec, routes } = work;
  const places = [...lines, ...drops];
  const [vias, most] = [viasOf(work, places), costOfWays(work, places)];
  routes.remove(places);
  const isDrawn =
    lines.every((i) => draw(work, i, NEAR).ok) && drops.every((j) => leadNear(work, j) || dropClose(work, j));
  const saved = most - costOfWays(work, places);
  return isDrawn && (saved >= spec.cost.via || (saved > 0 && viasOf(work, places) < vias));
}

/**
 * Draws a connection anew as if some others were not there, then those that it meets. It has to save more than a via.
 */
function goPast(work: Work, i: number, own: readonly number[], others: readonly Standing[]): boolean {
  const { spec, rules, connections, routes } = work;
  const connection = connections[i]!;
  const places = [i, ...own];
  const before = new Map(own.map((j) => [j, routes.at(j)!]));
  const most = costOfWays(work, places);
  routes.remove(places);
  const around = others.length > 0 ? aroundBut(work, others) : routes.around;
  const found = search(work, connection, NEAR, { budget: SHORT_WAY }, around);
  if (!found.ok) return false;
  place(work, i, connection, found);
  const copper = newCopper(connection, found, spec);
  const isMet = (drop: readonly Placed[]) => piecesAt(copper, drop, rules).length > 0;
  const met = own.filter((j) => isMet(routes.copperOf(before.get(j)!)));
  for (const j of own) if (!met.includes(j)) routes.put(j, before.get(j)!);
  return (
    met.every((j) => draw(work, j, NEAR).ok || dropClose(work, j)) &&
    costOfWays(work, places) + spec.cost.via <= most &&
    others.every((drop) => !isMet(drop.copper) || canLead(work, drop))
  );
}

/**
 * Draws what found no way but past such vias; its own may stand as close to its pads as they do: a protector's supply
 * pin has its place between the rows, where the ground pin's via is. Answers what is still without a way.
 */
export function leadPastDrops(work: Work, failed: readonly FailedConnection[]): FailedConnection[] {
  const { spec, connections, firstMissing, routes } = work;
  if (spec.cutOff) return [...failed];
  const standing = standingDrops(work);
  return failed.filter(({ net, from, to }) => {
    const i = connections.findIndex(
      (each, j) =>
        j >= firstMissing && !routes.at(j) && each.net === net && each.a.name === from && each.b?.name === to,
    );
    return i < 0 || isSpent(work) || !routes.attempt(() => leadClose(work, i, standing));
  });
}

function leadClose(work: Work, i: number, standing: readonly Standing[]): boolean {
  const { spec, rules, connections, routes } = work;
  const connection = connections[i]!;
  const { net, a, b } = connection;
  const rooms = roomsAt([a, b!]);
  const others = standing.filter((drop) => drop.net !== net && meets(drop.copper, rooms));
  const around = others.length > 0 ? aroundBut(work, others) : routes.around;
  const found = search(work, { ...connection, isClose: true }, NEAR, {}, around);
  if (!found.ok) return false;
  place(work, i, connection, found);
  const copper = newCopper(connection, found, spec);
  return others.every((drop) => piecesAt(copper, drop.copper, rules).length === 0 || canLead(work, drop));
}

/** Where a via may shut in the pads at some ends: a connector's are longer than the room before them. */
const roomsAt = (ends: readonly ConnectionEnd[]): Box[] =>
  ends.map(({ at, shape }) => grow(shape ? boxOfShape(shape) : boxOf([at]), AT_PAD));

const meets = (copper: readonly Placed[], rooms: readonly Box[]): boolean =>
  copper.some(({ obstacle }) => rooms.some((room) => boxesMeet(obstacle.box, room)));

const viasOf = ({ routes }: Work, places: readonly number[]): number => sum(places.map((i) => routes.at(i)?.vias ?? 0));

/** One that an earlier step drew for a net of its own. */
interface Standing {
  net: string;
  items: CopperItem[];
  copper: Placed[];
}

function standingDrops({ board, spec }: Work): Standing[] {
  // What has cost a way before stays where it is.
  if (!spec.drops || spec.earlier) return [];
  const byId = new Map(copperItems(board).map((item) => [item.uuid, item]));
  return spec.drops.flatMap((uuids) => {
    const items = uuids.flatMap((uuid) => byId.get(uuid) ?? []);
    return items.length > 0 ? { net: items[0]!.net!, items, copper: items.flatMap(itemObstacles) } : [];
  });
}

const aroundBut = ({ spec, routes, fixedBut }: Work, drops: readonly Standing[]): Obstacles =>
  over(
    fixedBut(drops.flatMap(({ items }) => items.map(({ uuid }) => uuid))),
    routes.inOrder().map(([, route]) => route),
    spec,
  );

/** Whether the pad of such a drop has another place for its via, as all is drawn now. */
function canLead(work: Work, drop: Standing): boolean {
  const { board, spec, rules, outline } = work;
  const { net, items } = drop;
  const [pad] = padsAt(board, items);
  const via = items.find(({ kind }) => kind === "via");
  const plane = planes(board, [net]).get(net);
  if (!pad || !via || !plane) return false;
  const a = padEnd(board, `${pad.ref}.${pad.number}`, pad.at, pad.layers);
  const width = Math.min(...items.flatMap((item) => (item === via ? [] : item.width)));
  const own = { ...spec, geometry: new Map([[net, { width, via: { size: via.width, drill: via.drill } }]]) };
  const around = aroundBut(work, [drop]);
  return route(around, { net, a, length: 0, isClose: true }, own, rules, outline, plane, NEAR).ok;
}
