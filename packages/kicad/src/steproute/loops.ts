// Takes off what drawn ways have in common with other copper of their net. Where the nearest pads of two pieces are shut
// in, a way begins at others, and may come past copper that leads there already: both would join the same.

import { groupBy } from "@gavrovesk/protocol/lists";
import { distance, lineLength, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import type { BoardFile } from "../board.js";
import { hasPad, islandsOf, isPour, itemsByNet, type NetItem } from "../connectivity.js";
import { boxOfShape } from "../route/distance.js";
import type { LayerStep, RouteLeg } from "../route/tracks.js";
import { nearestOn, onCopper } from "./ends.js";
import { copperOf } from "./routes.js";
import { sizeOf } from "./search.js";
import type { ConnectionEnd, RoutedConnection, RouteStepSpec } from "./types.js";

/** Less than this is not worth it, in mm. */
const WORTH = 3;
/** Points are rounded to KiCad's unit, in mm. */
const ROUNDED = 2e-6;

type Spec = Pick<RouteStepSpec, "geometry" | "taps" | "first">;

/** `board` has the ways, whose tracks and vias are `fresh`. Answers them in their order, some of them shorter. */
export function withoutLoops(
  board: BoardFile,
  fresh: ReadonlySet<string>,
  ways: readonly RoutedConnection[],
  spec: Spec,
): RoutedConnection[] {
  const byNet = groupBy(ways, ({ net }) => net);
  const standing = itemsByNet(board, new Set(byNet.keys()), fresh);
  const now = [...ways];
  for (const [i, way] of ways.entries()) {
    const own = standing.get(way.net) ?? [];
    // In a pour all is joined many times.
    if (!mayEndOnCopper(way, spec) || own.some(isPour)) continue;
    const others = now.filter((other, j) => j !== i && other.net === way.net);
    const items = [...own, ...others.flatMap((other) => itemsOf(other, spec))];
    now[i] = shortened(way, items, spec) ?? way;
  }
  return now;
}

function mayEndOnCopper(
  { net, from, to, length, connection, pair, coupled, apart, drop }: RoutedConnection,
  spec: Spec,
) {
  const { padsOnly, vias = 1 } = sizeOf(spec, net);
  const isAsked = [from, to].some((pad) => spec.taps?.has(pad) || spec.first?.includes(pad));
  const isPlain = connection?.b && !connection.wider && !connection.isThin && !connection.orDrop;
  return isPlain && length > WORTH && !drop && !pair && !coupled && !apart && !padsOnly && vias === 1 && !isAsked;
}

const itemsOf = (way: RoutedConnection, spec: Spec): NetItem[] =>
  copperOf(way, spec).flatMap(({ obstacle: { kind, shape }, layers }, i) =>
    kind === "hole"
      ? []
      : { kind: "shape", id: `${way.from} ${i}`, net: way.net, layers: new Set(layers), box: boxOfShape(shape), shape },
  );

interface Met {
  end: ConnectionEnd;
  island: NetItem[];
  leg: number;
  /** After which of its points. */
  after: number;
}

function shortened(way: RoutedConnection, items: readonly NetItem[], spec: Spec): RoutedConnection | null {
  const width = way.width ?? sizeOf(spec, way.net).width;
  const islands = islandsOf(items);
  const met = way.path.flatMap((leg, at) =>
    "via" in leg ? [] : metOn(leg, islands, width).map((m) => ({ ...m, leg: at })),
  );
  const first = met[0]?.island;
  const leaves = met.findLast(({ island }) => island === first);
  const comes = met.slice(met.indexOf(leaves!) + 1).find(({ island }) => island !== first);
  if (!leaves || !comes) return null;
  const path = between(way.path, leaves, comes);
  const length = path.reduce((sum, leg) => sum + ("via" in leg ? 0 : lineLength(leg.points)), 0);
  if (length > way.length - WORTH) return null;
  const vias = path.filter((leg) => "via" in leg).length;
  const made = { ...way, ...endsBetween(way, leaves, comes), path, length, vias };
  // What it joined on its way stays joined.
  const piecesWith = (one: RoutedConnection) => islandsOf([...items, ...itemsOf(one, spec)]).filter(hasPad).length;
  return piecesWith(made) === piecesWith(way) ? made : null;
}

/** Where a piece of a way lies on the middle of other copper that is as wide, in its order. */
function metOn({ layer, points }: LayerStep, islands: readonly NetItem[][], width: number): Omit<Met, "leg">[] {
  const all = islands.flatMap((island) =>
    island.flatMap((item) => {
      if (!item.layers.has(layer)) return [];
      if (item.kind === "pad" || item.kind === "via") return { island, item, line: [item.at] };
      return item.kind === "track" && item.width >= width - ROUNDED ? { island, item, line: item.points } : [];
    }),
  );
  return points.slice(1).flatMap((to, after) => {
    const from = points[after]!;
    const found = all.flatMap(({ island, item, line }) =>
      commonPoints([from, to], line).map((at) => ({ island, at, after, end: onCopper(item, at) })),
    );
    return found.sort((one, other) => distance(from, one.at) - distance(from, other.at));
  });
}

function commonPoints([a, b]: readonly [Point, Point], line: readonly Point[]): Point[] {
  const isOn = (point: Point, other: readonly Point[]) => distance(point, nearestOn(other, point)) <= ROUNDED;
  const ends = [...line.filter((point) => isOn(point, [a, b])), ...[a, b].filter((point) => isOn(point, line))];
  const crossings = line.slice(1).flatMap((d, i) => {
    const c = line[i]!;
    if (!segmentsCross(a, b, c, d)) return [];
    const [u, v] = [b, d].map((to, k) => [to[0] - [a, c][k]![0], to[1] - [a, c][k]![1]] as const) as [Point, Point];
    const t = ((c[0] - a[0]) * v[1] - (c[1] - a[1]) * v[0]) / (u[0] * v[1] - u[1] * v[0]);
    return [[a[0] + t * u[0], a[1] + t * u[1]] as Point];
  });
  return [...ends, ...crossings];
}

const tipsOf = (path: readonly RouteLeg[]): (Point | undefined)[] => {
  const legs = path.flatMap((leg) => ("via" in leg ? [] : leg));
  return [legs[0]?.points[0], legs.at(-1)?.points.at(-1)];
};

const isAt = ({ end }: Met, tip: Point | undefined): boolean => !!tip && distance(end.at, tip) <= ROUNDED;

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
    const whole = [...(isFirst ? [from.end.at] : []), ...points, ...(isLast ? [to.end.at] : [])];
    return { ...bare, points: whole, ...((left.from || left.to) && { necks: left }) };
  });
}
