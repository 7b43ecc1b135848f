// The pads, tracks and vias of some nets as a graph. Copper belongs to the pads that it reaches
// without passing another pad.

import { type Box, grow } from "@gavrovesk/protocol/box";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { type BoardFile, type CopperShape, shapeDistance } from "../board.js";
import { boxOf } from "../geometry.js";
import { SpatialIndex } from "../spatial.js";
import { arcPoints, type CopperItem, copperItems, toItem } from "./copper.js";
import { boxOfShape, disc, joinRadius, shapeGap } from "./distance.js";
import { padsOf } from "./pads.js";

export interface PadNode {
  kind: "pad";
  /** REF.PIN, and when that is taken "#" with the pad's place in its footprint, or the next free number. */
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

/** What lies closer than this, in mm, touches. */
export const TOUCH = 0.001;
/** Far below KiCad's unit, in mm. */
const SAME = 1e-9;

/**
 * Among tracks one counts where it ends, not where it passes; pads it also joins on its way, as in KiCad. Tracks that
 * meet on a pad touch the pad, not each other: else every walk would pass through it.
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
    let id = pin;
    for (let place = index; taken.has(id); place++) id = `${pin}#${place}`;
    taken.add(id);
    nodes.push({ kind: "pad", id, net, pin, at: [at], layers, shape, width: 0 });
  }
  for (const item of copperItems(board)) {
    const { uuid: id, net, layers, width } = item;
    if (net === null || !nets.has(net)) continue;
    nodes.push({ kind: "copper", id, net, item, at: endsOf(item), layers, width });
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

/** What of a node joins other copper. */
export function copperOf(node: PadNode | CopperNode): CopperShape {
  if (node.kind === "pad") return node.shape;
  const line = lineOf(node.item);
  const radius = joinRadius(node.width);
  if (line.length === 1) return disc(line[0]!, radius);
  return { parts: line.slice(1).map((b, i) => ({ pts: [line[i]!, b], radius })) };
}

/** An item's centre line; an arc's is flattened. */
export const lineOf = ({ points }: CopperItem): Point[] => arcPoints(points);

/** A via's centre, or a track's two ends. */
export const endsOf = ({ kind, points }: CopperItem): Point[] =>
  kind === "via" ? points : [points[0]!, points[points.length - 1]!];

/**
 * At which of its two ends a track is met by another that reaches both: KiCad (9.0 and 10.0) takes the one that is
 * nearer to an end of the other, so that of two short tracks on top of each other one dangles.
 */
export function endMet([first, last]: readonly Point[], other: readonly Point[]): 0 | 1 {
  const away = (end: Point) => Math.min(...other.map((at) => distance(at, end)));
  return away(first!) < away(last!) - SAME ? 0 : 1;
}

/** Whether the round end of copper of this width meets a pad's. */
export const touchesPad = (end: Point, width: number, pad: CopperShape): boolean =>
  shapeDistance(pad, end) <= width / 2 + TOUCH;

const meetsPad = (node: CopperNode, { shape }: PadNode) =>
  node.at.some((point) => touchesPad(point, node.width, shape)) || shapeGap(shape, copperOf(node)) === 0;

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
