// Draws short connections past the vias by which pads drop to their planes. These come first, where they are
// shortest, and one of them can cost a line two vias for 2 mm: a via finds another place more easily than a line
// another layer. Where no way may change layer, other tracks bar one as well, such as a crystal's two lines each
// other: it had to go round their far end.

import { boxesMeet, grow } from "@gavrovesk/protocol/box";
import { boxOf } from "../geometry.js";
import { type CopperItem, copperItems } from "../route/copper.js";
import { itemObstacles, type Obstacles, type Placed } from "../route/obstacles.js";
import { padsOf } from "../route/pads.js";
import { octile } from "../route/search.js";
import { boxHolds } from "../spatial.js";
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
  NEAR,
  newCopper,
  piecesAt,
  place,
  SHORT_WAY,
  search,
  type Work,
} from "./single.js";
import type { FailedConnection } from "./types.js";

/** A longer connection seldom lies with a single via, in mm. */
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
  for (const [i] of routes.inOrder()) {
    const { net, a, b, meant, wider, orDrop, length } = connections[i]!;
    if (i < firstMissing || !b || meant || wider || orDrop || length > SHORT) continue;
    const least = octile(b.at[0] - a.at[0], b.at[1] - a.at[1]);
    if (costOfWays(work, [i]) <= least + 2 * spec.cost.via) continue;
    if (isSpent(work)) return;
    const room = grow(boxOf([a.at, b.at]), BESIDE);
    const isNear = (copper: readonly Placed[]) => copper.some(({ obstacle }) => boxesMeet(obstacle.box, room));
    const own = routes.inOrder().flatMap(([j, route]) => {
      const isOther = j >= firstMissing && (route.drop || isFlat) && route.net !== net;
      return isOther && isNear(routes.copperOf(route)) ? j : [];
    });
    const others = standing.filter((drop) => drop.net !== net && isNear(drop.copper));
    if (own.length + others.length === 0) continue;
    routes.attempt(() => goPast(work, i, own, others) && areMade(work, made));
  }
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
  const rooms = [a, b!].map(({ at }) => grow(boxOf([at]), AT_PAD));
  const others = standing.filter(
    (drop) =>
      drop.net !== net && drop.copper.some(({ obstacle }) => rooms.some((room) => boxesMeet(obstacle.box, room))),
  );
  const around = others.length > 0 ? aroundBut(work, others) : routes.around;
  const found = search(work, { ...connection, isClose: true }, NEAR, {}, around);
  if (!found.ok) return false;
  place(work, i, connection, found);
  const copper = newCopper(connection, found, spec);
  return others.every((drop) => piecesAt(copper, drop.copper, rules).length === 0 || canLead(work, drop));
}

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
  const tips = items.flatMap(({ kind, points }) => (kind === "via" ? [] : points));
  const pad = padsOf(board).find((pad) => pad.net === net && tips.some((tip) => boxHolds(pad.box, tip)));
  const via = items.find(({ kind }) => kind === "via");
  const plane = planes(board, [net]).get(net);
  if (!pad || !via || !plane) return false;
  const a = padEnd(board, `${pad.ref}.${pad.number}`, pad.at);
  const width = Math.min(...items.flatMap((item) => (item === via ? [] : item.width)));
  const own = { ...spec, geometry: new Map([[net, { width, via: { size: via.width, drill: via.drill } }]]) };
  const around = aroundBut(work, [drop]);
  return route(around, { net, a, length: 0, isClose: true }, own, rules, outline, plane, NEAR).ok;
}
