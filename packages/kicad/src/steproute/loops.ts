// Takes off what drawn ways have in common with other copper of their net. A way is looked for between two places, and
// may come past others that are joined to these: over a pad on its way, or beside a track that leads there already.

import { sum } from "@gavrovesk/protocol/lists";
import { distance, lineLength, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { type BoardFile, copperLayers, shapeDistance } from "../board.js";
import { hasPad, islandsOf, isPour, itemsByNet, looseEnds, type NetItem } from "../connectivity.js";
import { boxOfShape, disc, joinRadius } from "../route/distance.js";
import { roundPoint } from "../route/points.js";
import type { LayerStep, RouteLeg } from "../route/tracks.js";
import { nearestOn, onCopper } from "./ends.js";
import { legsOf, sizeOf } from "./search.js";
import type { ConnectionEnd, RoutedConnection, RouteStepSpec } from "./types.js";

/** Less than this is not worth it, in mm. */
const WORTH = 1;
/** Points are rounded to KiCad's unit, in mm. */
const ROUNDED = 2e-6;
/** How far beside another's middle a track along it is still on it, in parts of its half width. */
const BESIDE = 0.5;

/** What the items of ways are called, beside those that stand. */
const NEW = "new";

type Spec = Pick<RouteStepSpec, "geometry" | "taps" | "first">;

/**
 * `board` has the ways, whose tracks and vias are `fresh`. Answers what is left of each: mostly all of it, and nothing
 * where the others join all that it does.
 */
export function withoutLoops(
  board: BoardFile,
  fresh: ReadonlySet<string>,
  ways: readonly RoutedConnection[],
  spec: Spec,
): RoutedConnection[][] {
  const standing = itemsByNet(board, new Set(ways.map(({ net }) => net)), fresh);
  const layers = new Set(copperLayers(board.layers.copper));
  const left = new Map(ways.map((way) => [way, [way]]));
  // The longest have most to lose.
  for (const way of [...ways].sort((one, other) => other.length - one.length)) {
    const own = standing.get(way.net) ?? [];
    // In a pour all is joined many times.
    if (!mayEndOnCopper(way, spec) || own.some(isPour)) continue;
    const others = ways.flatMap((other) => (other.net === way.net && other !== way ? left.get(other)! : []));
    const items = [...own, ...others.flatMap((other) => itemsOf(other, spec, layers))];
    left.set(way, needed(way, items, spec, layers) ?? [way]);
  }
  return ways.map((way) => left.get(way)!);
}

function mayEndOnCopper(
  { net, from, to, length, connection, pair, coupled, apart, drop }: RoutedConnection,
  spec: Spec,
) {
  const { padsOnly, vias = 1 } = sizeOf(spec, net);
  const isAsked = [from, to].some((pad) => spec.taps?.get(pad)?.length || spec.first?.includes(pad));
  const isPlain = connection?.b && !connection.wider && !connection.isThin && !connection.orDrop;
  return isPlain && length > WORTH && !drop && !pair && !coupled && !apart && !padsOnly && vias === 1 && !isAsked;
}

function itemsOf(way: RoutedConnection, spec: Spec, layers: ReadonlySet<string>): NetItem[] {
  const { width: usual, via } = sizeOf(spec, way.net);
  const width = way.width ?? usual;
  return legsOf(way).map((leg, i): NetItem => {
    const own = { id: `${NEW} ${way.from} ${i}`, net: way.net };
    if ("via" in leg) {
      const [at, r] = [leg.via, via.size / 2];
      const shape = disc(at, joinRadius(via.size));
      return { ...own, kind: "via", layers, box: boxOfShape(shape), at, r, shape };
    }
    const { layer, points } = leg;
    const parts = points.slice(1).map((to, k) => ({ pts: [points[k]!, to], radius: joinRadius(width) }));
    return {
      ...own,
      kind: "track",
      layers: new Set([layer]),
      box: boxOfShape({ parts }),
      points,
      width,
      shape: { parts },
    };
  });
}

interface Met {
  /** On the way itself. */
  at: Point;
  /** Where it may end there: in the middle of a via or a track. */
  end: ConnectionEnd;
  island: NetItem[];
  leg: number;
  /** After which of its points. */
  after: number;
  /** How far along the way, in mm. */
  along: number;
}

/**
 * What is needed of a way to join all that it joins: between two places where it meets the same copper, or pieces that
 * the rest of it joins, it is not. Null for all of it.
 */
function needed(
  way: RoutedConnection,
  items: readonly NetItem[],
  spec: Spec,
  layers: ReadonlySet<string>,
): RoutedConnection[] | null {
  const width = way.width ?? sizeOf(spec, way.net).width;
  // What is thinner leads its current nowhere.
  const isWide = (item: NetItem) => item.kind !== "track" || item.width >= width - ROUNDED;
  const islands = islandsOf(items.filter(isWide));
  let along = 0;
  const met = way.path.flatMap((leg, at) => {
    if ("via" in leg) return [];
    const start = along;
    along += lineLength(leg.points);
    return metOn(leg, islands).map((each) => ({ ...each, leg: at, along: start + each.along }));
  });
  const [start, end] = tipsOf(way.path);
  if (met.length < 2 || !isAt(met[0]!, start) || !isAt(met.at(-1)!, end)) return null;
  const stretches = met.slice(1).map((to, i) => ({ from: met[i]!, to, length: to.along - met[i]!.along }));
  const joined = new Map(islands.map((island) => [island, island]));
  const rootOf = (island: NetItem[]): NetItem[] =>
    joined.get(island) === island ? island : rootOf(joined.get(island)!);
  const spare = new Set<(typeof stretches)[number]>();
  for (const each of [...stretches].sort((one, other) => one.length - other.length)) {
    const [one, other] = [rootOf(each.from.island), rootOf(each.to.island)];
    if (one === other) spare.add(each);
    else joined.set(one, other);
  }
  const lengthOf = (some: typeof stretches) => sum(some.map(({ length }) => length));
  const runs: (typeof stretches)[] = [];
  let last: typeof stretches = [];
  for (const each of stretches) {
    if (spare.has(each)) {
      last.push(each);
      continue;
    }
    const isClose = lengthOf(last) < WORTH;
    if (isClose && runs.length > 0) runs.at(-1)!.push(...last, each);
    else runs.push(isClose ? [...last, each] : [each]);
    last = [];
  }
  if (lengthOf(last) < WORTH) runs.at(-1)?.push(...last);
  const made = runs.map((run) => part(way, run[0]!.from, run.at(-1)!.to));
  if (sum(made.map(({ length }) => length)) > way.length - WORTH) return null;
  // What it joined on its way stays joined, and no way that ended on it leads nowhere now.
  const [was, is] = [[way], made].map((ways) => [...items, ...ways.flatMap((one) => itemsOf(one, spec, layers))]);
  const piecesOf = (all: readonly NetItem[]) => islandsOf(all).filter(hasPad).length;
  const looseOf = (all: readonly NetItem[]) => looseEnds(all).filter(({ item }) => item.startsWith(NEW)).length;
  return piecesOf(is!) === piecesOf(was!) && looseOf(is!) <= looseOf(was!) ? made : null;
}

function part(way: RoutedConnection, from: Met, to: Met): RoutedConnection {
  const path = between(way.path, from, to);
  const length = sum(path.map((leg) => ("via" in leg ? 0 : lineLength(leg.points))));
  const vias = path.filter((leg) => "via" in leg).length;
  return { ...way, ...endsBetween(way, from, to), path, length, vias };
}

/** Where a piece of a way lies on other copper, in its order: on a pad, or on the middle of a track. */
function metOn({ layer, points }: LayerStep, islands: readonly NetItem[][]): Omit<Met, "leg">[] {
  const all = islands.flatMap((island) => island.flatMap((item) => (item.layers.has(layer) ? { island, item } : [])));
  let start = 0;
  return points.slice(1).flatMap((to, after) => {
    const from = points[after]!;
    const found = all.flatMap(({ island, item }) =>
      commonPoints([from, to], item).map((at) => {
        const along = start + distance(from, at);
        const middle = item.kind === "via" ? item.at : item.kind === "track" ? nearestOn(item.points, at) : at;
        const end = onCopper(item, middle);
        return { at: roundPoint(at), end: item.kind === "pad" ? { ...end, name: item.id } : end, island, after, along };
      }),
    );
    start += distance(from, to);
    return found.sort((one, other) => one.along - other.along);
  });
}

function commonPoints([a, b]: readonly [Point, Point], item: NetItem): Point[] {
  if (item.kind === "pad" || item.kind === "via") {
    const near = nearestOn([a, b], item.at);
    const holds = (point: Point) => shapeDistance(item.shape, point) === 0;
    // From beside a via's middle, square to it, a track leads on at a multiple of 45°.
    const isSquare = ![a, b].some((end) => distance(end, near) <= ROUNDED) || distance(near, item.at) <= ROUNDED;
    return (item.kind === "pad" ? [a, near, b] : isSquare ? [near] : []).filter(holds);
  }
  if (item.kind !== "track") return [];
  const line = item.points;
  const isOn = (point: Point, other: readonly Point[]) => distance(point, nearestOn(other, point)) <= ROUNDED;
  const ends = [...line.filter((point) => isOn(point, [a, b])), ...[a, b].filter((point) => isOn(point, line))];
  const beside = [a, b].filter((point) => !isOn(point, line) && runsAlong([a, b], point, item));
  const crossings = line.slice(1).flatMap((d, i) => {
    const c = line[i]!;
    if (!segmentsCross(a, b, c, d)) return [];
    const [u, v] = [b, d].map((to, k) => [to[0] - [a, c][k]![0], to[1] - [a, c][k]![1]] as const) as [Point, Point];
    const t = ((c[0] - a[0]) * v[1] - (c[1] - a[1]) * v[0]) / (u[0] * v[1] - u[1] * v[0]);
    return [[a[0] + t * u[0], a[1] + t * u[1]] as Point];
  });
  return [...ends, ...beside, ...crossings];
}

/** Whether a piece of a way leads along a track from one of its ends, so little beside its middle that it joins no more. */
function runsAlong([a, b]: readonly [Point, Point], from: Point, { points: line, width }: NetItem & { kind: "track" }) {
  const [c, d] = [line[0]!, line.at(-1)!];
  const length = distance(a, b) * distance(c, d);
  const cross = (b[0] - a[0]) * (d[1] - c[1]) - (b[1] - a[1]) * (d[0] - c[0]);
  const near = nearestOn(line, from);
  const isInside = [c, d].every((end) => distance(end, near) > ROUNDED);
  return (
    line.length === 2 && isInside && Math.abs(cross) < 1e-6 * length && distance(from, near) <= (BESIDE * width) / 2
  );
}

const tipsOf = (path: readonly RouteLeg[]): (Point | undefined)[] => {
  const legs = path.flatMap((leg) => ("via" in leg ? [] : leg));
  return [legs[0]?.points[0], legs.at(-1)?.points.at(-1)];
};

const isAt = ({ at }: Met, tip: Point | undefined): boolean => !!tip && distance(at, tip) <= ROUNDED;

/** The ends of a way that leads from one place on it to a later one: its own where it still begins or ends there. */
function endsBetween({ path, from, to, onto }: RoutedConnection, leaves: Met, comes: Met) {
  const [start, end] = tipsOf(path);
  const first = isAt(leaves, start) ? { name: from, onto: onto?.from } : leaves.end;
  const last = isAt(comes, end) ? { name: to, onto: onto?.to } : comes.end;
  const on = { ...(first.onto && { from: first.onto }), ...(last.onto && { to: last.onto }) };
  return { from: first.name, to: last.name, onto: on };
}

/** A path from one place on it to a later one. */
function between(path: readonly RouteLeg[], from: Met, to: Met): RouteLeg[] {
  const [start, end] = tipsOf(path);
  return path.slice(from.leg, to.leg + 1).map((leg, i) => {
    if ("via" in leg) return leg;
    const [isFirst, isLast] = [i === 0, from.leg + i === to.leg];
    const points = leg.points.slice(isFirst ? from.after + 1 : 0, isLast ? to.after + 1 : undefined);
    const { necks, ...bare } = leg;
    const left = {
      ...(necks?.from && (!isFirst || isAt(from, start)) && { from: necks.from }),
      ...(necks?.to && (!isLast || isAt(to, end)) && { to: necks.to }),
    };
    const tip = ({ at, end }: Met) => (distance(at, end.at) > ROUNDED ? [end.at, at] : [at]);
    const whole = [...(isFirst ? tip(from) : []), ...points, ...(isLast ? tip(to).reverse() : [])];
    // It may end where a corner is.
    const line = whole.filter((point, k) => k === 0 || distance(point, whole[k - 1]!) > ROUNDED);
    return { ...bare, points: line, ...((left.from || left.to) && { necks: left }) };
  });
}
