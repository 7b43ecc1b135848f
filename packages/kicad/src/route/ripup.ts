// Which copper a removal takes away: all of some nets, what joins two pads, what serves a part, or what lies in an area.
// Copper belongs to the pads that it reaches without passing another pad.

import { type Box, grow } from "@gavrovesk/protocol/box";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { type BoardFile, type CopperShape, segmentDistance, shapeDistance } from "../board.js";
import { EditError } from "../errors.js";
import { boxOf, pointInPolygon } from "../geometry.js";
import { SpatialIndex } from "../spatial.js";
import { zones } from "../zones.js";
import { arcPoints, type CopperItem, copperItems, toItem } from "./copper.js";
import { boxOfShape } from "./distance.js";
import { padsOf } from "./pads.js";

export interface PadNode {
  kind: "pad";
  /** REF.PIN, and "#" with the pad's place in its footprint when that is taken. */
  id: string;
  net: string;
  /** REF.PIN. */
  pin: string;
  /** Its centre. */
  at: Point[];
  layers: string[];
  shape: CopperShape;
  width: 0;
}

export interface CopperNode {
  kind: "copper";
  /** The item's uuid. */
  id: string;
  net: string;
  item: CopperItem;
  /** A via's centre, or a track's two ends. */
  at: Point[];
  layers: string[];
  width: number;
}

/** The pads, tracks and vias of some nets, and which of them touch. */
export interface CopperGraph {
  nodes: (PadNode | CopperNode)[];
  /** By id, in the nodes' order. */
  adj: Map<string, Set<string>>;
}

/** At most one of these. */
export interface RipUpOptions {
  /** Two pads as REF.PIN. */
  between?: readonly [string, string];
  /** A footprint's reference. */
  near?: string;
  at?: Point;
  r?: number;
  box?: readonly [x1: number, y1: number, x2: number, y2: number];
}

const TOUCH = 0.001;

// The graph

/**
 * A track counts where it ends, not where it passes. Tracks that meet on a pad touch the pad, not each other: else every
 * walk would pass through it.
 */
export function copperGraph(board: BoardFile, nets: ReadonlySet<string>): CopperGraph {
  const nodes = nodesOf(board, nets);
  const pads = new SpatialIndex<PadNode>();
  for (const node of nodes) if (node.kind === "pad") pads.add(node, boxOfNode(node), node.layers);

  const touch = (a: PadNode | CopperNode, b: PadNode | CopperNode): boolean => {
    if (a.kind === "pad") return b.kind === "copper" && meetsPad(b, a);
    if (b.kind === "pad") return meetsPad(a, b);
    const shared = a.layers.filter((layer) => b.layers.includes(layer));
    const onPad = (point: Point) =>
      shared.some((layer) =>
        pads.some(point, layer, ({ net, shape }) => net === a.net && shapeDistance(shape, point) === 0),
      );
    return [...endsOn(a, b), ...endsOn(b, a)].some((point) => !onPad(point));
  };
  return { nodes, adj: adjacency(nodes, touch) };
}

export function nodesOf(board: BoardFile, nets: ReadonlySet<string>): (PadNode | CopperNode)[] {
  const taken = new Set<string>();
  const nodes: (PadNode | CopperNode)[] = [];
  for (const { ref, number, index, net, at, layers, shape } of padsOf(board)) {
    if (net === null || !nets.has(net)) continue;
    const pin = `${ref}.${number}`;
    const id = taken.has(pin) ? `${pin}#${index}` : pin;
    taken.add(id);
    nodes.push({ kind: "pad", id, net, pin, at: [at], layers, shape, width: 0 });
  }
  for (const item of copperItems(board)) {
    const { uuid: id, net, points, layers, width } = item;
    if (net === null || !nets.has(net)) continue;
    const at = item.kind === "via" ? points : [points[0]!, points[points.length - 1]!];
    nodes.push({ kind: "copper", id, net, item, at, layers, width });
  }
  return nodes;
}

/** Joins the nodes of one net that share a layer and touch. Pads never join each other. */
export function adjacency<T extends PadNode | CopperNode>(
  nodes: readonly T[],
  touch: (a: T, b: T) => boolean,
): Map<string, Set<string>> {
  const adj = new Map(nodes.map(({ id }) => [id, new Set<string>()]));
  const index = new SpatialIndex<number>();
  const boxes = nodes.map((node) => grow(boxOfNode(node), TOUCH));
  for (const [i, { layers }] of nodes.entries()) index.add(i, boxes[i]!, layers);
  for (const [i, a] of nodes.entries()) {
    const near = new Set(a.layers.flatMap((layer) => index.query(boxes[i]!, layer)));
    for (const j of [...near].sort((one, other) => one - other)) {
      const b = nodes[j]!;
      if (j <= i || b.net !== a.net || (a.kind === "pad" && b.kind === "pad") || !touch(a, b)) continue;
      adj.get(a.id)!.add(b.id);
      adj.get(b.id)!.add(a.id);
    }
  }
  return adj;
}

const boxOfNode = (node: PadNode | CopperNode): Box =>
  node.kind === "pad" ? boxOfShape(node.shape) : grow(boxOf(lineOf(node.item)), node.width / 2);

/** An item's centre line; an arc's is flattened. */
export const lineOf = ({ points }: CopperItem): Point[] => arcPoints(points);

const meetsPad = ({ at, width }: CopperNode, { shape }: PadNode) =>
  at.some((point) => shapeDistance(shape, point) <= width / 2 + TOUCH);

/** The ends of a track, or a via's centre, that lie on another item. */
const endsOn = ({ at, width }: CopperNode, other: CopperNode): Point[] =>
  at.filter((point) =>
    other.item.kind === "via"
      ? distance(point, other.at[0]!) <= other.width / 2 + TOUCH
      : toItem(point, other.item) <= Math.max(width, other.width) / 2 + TOUCH,
  );

/** The copper that a pad or an item, named by its pin or id, reaches without passing a pad. */
export function reach({ nodes, adj }: CopperGraph, name: string): Set<string> {
  const copper = new Set(nodes.filter(({ kind }) => kind === "copper").map(({ id }) => id));
  const starts = nodes.filter((node) => node.id === name || (node.kind === "pad" && node.pin === name));
  const reached = new Set<string>();
  const enter = (from: string) => {
    for (const id of adj.get(from)!) if (copper.has(id)) reached.add(id);
  };
  for (const { id } of starts) enter(id);
  // A set that grows while it is walked gives what was added, too.
  for (const id of reached) enter(id);
  return reached;
}

// Removals

/** The tracks and vias to remove, in file order. Null for the nets stands for every net there, or the part's own. */
export function ripUpSet(board: BoardFile, nets: readonly string[] | null, options: RipUpOptions = {}): CopperItem[] {
  const { between, near, at, box } = options;
  const items = copperItems(board).filter((item) => item.net !== null);
  if (at || box) {
    const wanted = nets && new Set(nets);
    return items.filter((item) => (!wanted || wanted.has(item.net!)) && touchesArea(item, options));
  }
  const chosen = new Set(nets ?? netsOf(board, near, between));
  const candidates = items.filter((item) => chosen.has(item.net!));
  const named = [...chosen].join(", ") || "any net";
  if (between) {
    const graph = copperGraph(board, chosen);
    const [a, b] = between.map((pad) => {
      if (!graph.nodes.some((node) => node.kind === "pad" && node.pin === pad))
        throw new EditError(`rip_up: no pad ${pad} on ${named}.`);
      return reach(graph, pad);
    });
    return candidates.filter(({ uuid }) => a!.has(uuid) && b!.has(uuid));
  }
  if (near === undefined) return candidates;
  const served = reachedFrom(copperGraph(board, chosen), new Set([near]));
  if (!served) throw new EditError(`rip_up: ${near} has no pad on ${named}.`);
  return candidates.filter(({ uuid }) => served.has(uuid));
}

/** The tracks and vias that serve some parts, by their uuids: they go when the parts move. */
export function copperServing(board: BoardFile, refs: ReadonlySet<string>): ReadonlySet<string> {
  const nets = padsOf(board).flatMap(({ ref, net }) => (refs.has(ref) && net !== null ? net : []));
  return reachedFrom(copperGraph(board, new Set(nets)), refs) ?? new Set();
}

/** The copper that some parts' pads reach; null where they have none in the graph. */
function reachedFrom(graph: CopperGraph, refs: ReadonlySet<string>): Set<string> | null {
  const own = graph.nodes.filter(
    (node) => node.kind === "pad" && refs.has(node.pin.slice(0, node.pin.lastIndexOf("."))),
  );
  return own.length > 0 ? new Set(own.flatMap(({ id }) => [...reach(graph, id)])) : null;
}

/** The nets of a part's pads, or of two pads. */
function netsOf(board: BoardFile, near: string | undefined, between: readonly string[] = []): string[] {
  const pads = padsOf(board).filter(({ ref, number }) => ref === near || between.includes(`${ref}.${number}`));
  return pads.flatMap(({ net }) => net ?? []);
}

/** Whether an item's copper reaches into a circle or a box. An arc counts as two straight pieces through its middle. */
export function touchesArea({ points, width }: CopperItem, { at, r = 0, box }: RipUpOptions): boolean {
  const half = width / 2;
  const pieces = points.length === 1 ? [[points[0]!, points[0]!]] : points.slice(1).map((b, i) => [points[i]!, b]);
  return pieces.some(([a, b]) => {
    if (at) return segmentDistance(at, a!, b!) <= r + half;
    if (!box) return false;
    const [x1, y1, x2, y2] = box;
    return crossesBox(a!, b!, grow({ x1, y1, x2, y2 }, half));
  });
}

/** Whether some length of a segment, or a point, lies in a box. */
function crossesBox(a: Point, b: Point, { x1, y1, x2, y2 }: Box): boolean {
  let [from, to] = [0, 1];
  for (const [start, end, low, high] of [
    [a[0], b[0], x1, x2],
    [a[1], b[1], y1, y2],
  ] as const) {
    const step = end - start;
    if (step === 0) {
      if (start < low || start > high) return false;
      continue;
    }
    const [in_, out] = step > 0 ? [low, high] : [high, low];
    from = Math.max(from, (in_ - start) / step);
    to = Math.min(to, (out - start) / step);
  }
  return from < to;
}

/** The ids of the teardrops that hang on items about to be removed. KiCad's board editor makes them anew. */
export function teardropsOn(board: BoardFile, items: readonly CopperItem[]): string[] {
  return zones(board).flatMap(({ uuid, teardrop, net, layers, outline, node }) => {
    const polygon = teardrop && net !== null ? outline.find((points) => points.length >= 3) : undefined;
    const hangs =
      polygon &&
      items.some(
        (item) => item.net === net && item.layers.some((layer) => layers.includes(layer)) && liesIn(item, polygon),
      );
    return hangs ? uuid || `@${node.start}` : [];
  });
}

function liesIn({ kind, points, width }: CopperItem, polygon: readonly Point[]): boolean {
  if (points.some((point) => pointInPolygon(point, [...polygon]))) return true;
  return kind === "via" && polygon.some((corner) => distance(corner, points[0]!) <= width / 2 + 0.01);
}
