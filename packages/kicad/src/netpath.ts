// Finds the main path of a net: the tracks, vias and pads that lead from one of its end pads to the other, and what
// branches off. Places on the copper are nodes of a graph; copper that touches without sharing a place is joined by
// links that are no tracks, so lengths are those of the tracks' centre lines, and a via adds none.

import { grow } from "@gavrovesk/protocol/box";
import { isClamp } from "@gavrovesk/protocol/kicad/clamps";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isConnectorRef, isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { greatest, groupBy, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, dot, lineLength, offset, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import {
  type BoardFile,
  type CopperPart,
  type CopperShape,
  type FootprintInfo,
  padShape,
  segmentDistance,
  shapeDistance,
} from "./board.js";
import { childrenOf, glance } from "./cst.js";
import { boxOf } from "./geometry.js";
import { arcPoints, type CopperItem, copperItems, type OpenEnd } from "./route/copper.js";
import { boxOfShape, nearestOn } from "./route/distance.js";
import { TOUCH } from "./route/graph.js";
import { acrossPad, copperOn } from "./route/pads.js";
import { SpatialIndex } from "./spatial.js";

/** A track, or the part of one between two branches. */
export interface NetPiece {
  item: CopperItem;
  layer: string;
  /** An arc is flattened. */
  pts: Point[];
  length: number;
  width: number;
}

export interface NetPad {
  /** "U4.15" */
  name: string;
  ref: string;
  number: string;
  at: Point;
  shape: CopperShape;
  /** The board's copper layers that it has, wildcards written out. */
  layers: string[];
  size: [width: number, height: number];
  /** How narrow its copper is: of a drawn pad the size is only that of its anchor. */
  across: number;
  angle: number;
  /** Whether its part is an IC where a line may end, or a connector or antenna, by its reference. */
  ic: boolean;
  connector: boolean;
  /** Whether its part leads from the net to ground alone, as a match's or a protecting one does. */
  shunt: boolean;
}

export interface NetCopper {
  pieces: NetPiece[];
  vias: CopperItem[];
  pads: NetPad[];
}

/** Copper off the main path. */
export interface NetStub {
  /** In mm, to 0.001. */
  length: number;
  /** The pads that it reaches. */
  to: string[];
}

export interface NetRoute extends NetCopper {
  net: string;
  /** From the first end to the second; empty when there is no path. */
  path: NetPiece[];
  ends: [NetPad, NetPad] | null;
  stubs: NetStub[];
}

export interface NetRouteOptions {
  /** The board's copper, when it has been read. */
  items?: readonly CopperItem[];
  /** The names of the pads at which the path begins and ends. Without them the farthest ones are taken. */
  ends?: readonly [string, string];
}

/** Lengths that differ by less are equal. */
const EQUAL = 1e-9;
/** Shorter stubs are nothing but a track's end inside other copper. */
const LEAST_STUB = 0.05;
/**
 * Over copper that overlaps, a way is so much longer than it is: where a wide track bends, the way is along the track.
 */
const OVERLAP = 2;
/** What an end pair gains in length when one is an IC's pad and the other a connector's, and with an IC alone. */
const IC_TO_CONNECTOR = 1_000_000;
const IC_TO_ANY = 100_000;
/** What it loses for each end at a part that only leads to ground: the line goes on past that. */
const TO_GROUND = 10_000;

export function netRoute(board: BoardFile, net: string, options: NetRouteOptions = {}): NetRoute {
  const copper = netCopper(board, options.items ?? copperItems(board), net);
  const route: NetRoute = { net, ...copper, path: [], ends: null, stubs: [] };
  const graph = graphOf(copper);
  const found = options.ends ? between(graph, copper.pads, options.ends) : farthest(graph, copper.pads);
  if (found === null) return route;
  const path = pathTo(found.search, graph.nodeOfPad(found.ends[1]));
  return { ...route, path, ends: found.ends, stubs: stubs(copper, new Set(path), found.ends) };
}

/** How long a signal's way is: along its tracks, and across a pad that it passes where one ends and the next begins. */
export function routeLength({ path, pads }: Pick<NetRoute, "path" | "pads">): number {
  const across = path.slice(1).map((next, i) => {
    const piece = path[i]!;
    const gaps = endsOf(piece).flatMap((a) => endsOf(next).map((b) => ({ a, b, gap: distance(a, b) })));
    const { a, b, gap } = greatest(gaps, (one) => -one.gap)!;
    const joins = (pad: NetPad) =>
      [piece, next].every(({ layer }) => pad.layers.includes(layer)) &&
      reachesPad({ piece, at: a }, pad) &&
      reachesPad({ piece: next, at: b }, pad);
    return gap > EQUAL && pads.some(joins) ? gap : 0;
  });
  return sum(path.map(({ length }) => length)) + sum(across);
}

/**
 * Tells how long the tracks of a net are from one of its pads to another, by their names; null where none lead there.
 */
export function trackWays(board: BoardFile, net: string, items = copperItems(board)) {
  const wayOf = piecesBetween(board, net, items);
  return (...ends: [from: string, to: string]): number | null => {
    const way = wayOf(...ends);
    return way && sum(way.map(({ length }) => length));
  };
}

/** Finds the tracks that lead from one pad of a net to another, by their names; null where none do. */
export function piecesBetween(board: BoardFile, net: string, items: readonly CopperItem[]) {
  const copper = netCopper(board, items, net);
  const graph = graphOf(copper);
  // Callers ask for the ways from one pad to many.
  const known = new Map<number, Search>();
  const searchOnce = (graph: Graph, from: number): Search => {
    const search = known.get(from) ?? searchFrom(graph, from);
    known.set(from, search);
    return search;
  };
  return (...ends: [from: string, to: string]): NetPiece[] | null => {
    const found = between(graph, copper.pads, ends, searchOnce);
    return found && pathTo(found.search, graph.nodeOfPad(found.ends[1]));
  };
}

/** The tracks that an open end hangs on: those that every way from it to a pad of the net takes. */
export function looseTracks(copper: NetCopper, { item, tip }: Pick<OpenEnd, "item" | "tip">): NetPiece[] {
  const graph = graphOf(copper);
  const search = searchFrom(graph, graph.place(item.layers[0]!, tip));
  const reached = copper.pads.map(graph.nodeOfPad).filter((pad) => search.distances[pad]! < Number.POSITIVE_INFINITY);
  const [way = [], ...others] = reached.map((pad) => pathTo(search, pad));
  return way.filter((piece) => others.every((other) => other.includes(piece)));
}

// The net's copper

export function netCopper(board: BoardFile, items: readonly CopperItem[], net: string): NetCopper {
  const own = items.filter((item) => item.net === net);
  const pieces = own
    .filter(({ kind }) => kind !== "via")
    .map((item): NetPiece => {
      const pts = arcPoints(item.points);
      return { item, layer: item.layers[0]!, pts, length: lineLength(pts), width: item.width };
    });
  const pads: NetPad[] = [];
  for (const footprint of board.footprintsWith([net])) {
    const ref = footprint.reference;
    const lists = childrenOf(glance(footprint.node), "pad");
    const { value, libId, properties } = footprint;
    const clamps = isClamp({ ref, names: `${libId} ${value}`, description: properties.get("Description") ?? "" });
    const kind = {
      ic: isIc(ref) && !clamps && !isPassed(footprint),
      connector: isConnectorRef(ref) || ["AE", "ANT"].includes(prefixOf(ref)),
    };
    const others = unique(footprint.pads.flatMap((pad) => (pad.net && pad.net !== net ? pad.net : [])));
    // An array clamps several lines.
    const shunt = !kind.ic && !kind.connector && (clamps || others.length === 1) && others.some(isGround);
    for (const [i, pad] of footprint.pads.entries()) {
      const layers = pad.net === net ? copperOn(board, pad.layers) : [];
      if (layers.length === 0) continue;
      const { number, at, size, angle } = pad;
      const shape = padShape(footprint, lists[i]!);
      pads.push({
        name: `${ref}.${number}`,
        ref,
        number,
        at,
        shape,
        layers,
        size,
        across: acrossPad(pad),
        angle,
        ...kind,
        shunt,
      });
    }
  }
  const vias = own.filter(({ kind }) => kind === "via");
  return { pieces: splitAtVias(splitAtPads(splitAtTees(splitAtCrossings(pieces)), pads), vias), vias, pads };
}

/**
 * A protecting array has two pads for each line, which goes on past it. One pad more has the
 * supply, or is not connected.
 */
function isPassed({ pads }: FootprintInfo): boolean {
  const lines = groupBy(pads, ({ net }) => net);
  const counts = [...lines].flatMap(([net, { length }]) => (net && !isGround(net) ? length : []));
  const pairs = counts.filter((count) => count === 2).length;
  return pairs > 1 && counts.length - pairs <= 1;
}

const endsOf = ({ pts }: NetPiece): [Point, Point] => [pts[0]!, pts[pts.length - 1]!];

interface PieceEnd {
  piece: NetPiece;
  /** The piece's place in the list. */
  index: number;
  at: Point;
}

function indexOfEnds(pieces: readonly NetPiece[]): SpatialIndex<PieceEnd> {
  const index = new SpatialIndex<PieceEnd>();
  for (const [i, piece] of pieces.entries())
    for (const at of endsOf(piece)) index.add({ piece, index: i, at }, boxOf([at]), [piece.layer]);
  return index;
}

const widestOf = (pieces: readonly NetPiece[]) => pieces.reduce((widest, { width }) => Math.max(widest, width), 0);

/** So near to each other, tracks touch with their round ends, which joins them in KiCad too. */
const touchAt = (a: NetPiece, b: NetPiece) => (a.width + b.width) / 2;

/** The pieces, with the straight ones cut where another one ends on them. */
export function splitAtTees(pieces: readonly NetPiece[]): NetPiece[] {
  const index = indexOfEnds(pieces);
  const widest = widestOf(pieces);
  return cutStraight(pieces, (piece, { a, b, length, along }) => {
    const reach = Math.max(piece.width / 2, TOUCH);
    // A short one still lies beside the track that it leaves.
    const leads = (other: NetPiece) => endsOf(other).some((end) => segmentDistance(end, a, b) > touchAt(piece, other));
    return (
      index
        .query(grow(boxOf([a, b]), reach + widest / 2), piece.layer)
        .filter(({ piece: other, at }) => {
          if (other === piece || distance(at, a) <= TOUCH || distance(at, b) <= TOUCH) return false;
          const apart = segmentDistance(at, a, b);
          return apart <= reach || (apart <= touchAt(piece, other) && leads(other));
        })
        .map(({ at }) => along(at))
        // what lies in its round ends meets the ends themselves
        .filter((along) => along > 0 && along < length)
    );
  });
}

/** The pieces, with the straight ones cut where they run across each other. */
function splitAtCrossings(pieces: readonly NetPiece[]): NetPiece[] {
  const index = new SpatialIndex<NetPiece>();
  for (const piece of pieces) if (piece.item.kind !== "arc") index.add(piece, boxOf(piece.pts), [piece.layer]);
  return cutStraight(pieces, (piece, { a, b, along }) =>
    index.query(boxOf([a, b]), piece.layer).flatMap((other) => {
      const [c, d] = endsOf(other);
      const isCrossed = other !== piece && segmentsCross(a, b, c, d);
      return isCrossed ? along(nearestOn([a, b], [[c, d]])!) : [];
    }),
  );
}

interface StraightLine {
  a: Point;
  b: Point;
  length: number;
  /** How far along it a point lies. */
  along: (at: Point) => number;
}

/** The pieces, with each straight one cut so far along it. */
const cutStraight = (
  pieces: readonly NetPiece[],
  cutsOn: (piece: NetPiece, line: StraightLine) => number[],
): NetPiece[] =>
  pieces.flatMap((piece) => {
    const [a, b] = endsOf(piece);
    const length = distance(a, b);
    if (piece.item.kind === "arc" || length === 0) return piece;
    const along = (at: Point) => dot(offset(a, at), offset(a, b)) / length;
    const cuts = cutsOn(piece, { a, b, length, along }).sort((one, other) => one - other);
    return cutAt(piece, cuts);
  });

/** A straight piece in parts, cut so far along it. */
function cutAt(piece: NetPiece, cuts: readonly number[]): NetPiece[] {
  if (cuts.length === 0) return [piece];
  const [a, b] = endsOf(piece);
  const length = distance(a, b);
  const places = cuts.map((along): Point => {
    const share = along / length;
    return [a[0] + share * (b[0] - a[0]), a[1] + share * (b[1] - a[1])];
  });
  const parts: NetPiece[] = [];
  let from = a;
  for (const at of [...places, b]) {
    const step = distance(from, at);
    if (step < 1e-6) continue;
    parts.push({ ...piece, pts: [from, at], length: step });
    from = at;
  }
  return parts;
}

/**
 * The pieces, with the straight ones cut in the middle of each pad that their copper crosses or grazes: a line ends
 * there, and not where its track does. One that crosses only a corner is cut at that corner.
 */
function splitAtPads(pieces: readonly NetPiece[], pads: readonly NetPad[]): NetPiece[] {
  const index = new SpatialIndex<NetPad>();
  for (const pad of pads) index.add(pad, boxOfShape(pad.shape), pad.layers);
  return cutStraight(pieces, (piece, { a, b, length, along }) => {
    const [ux, uy] = [(b[0] - a[0]) / length, (b[1] - a[1]) / length];
    const reach = piece.width / 2;
    return index.query(grow(boxOf([a, b]), reach), piece.layer).flatMap((pad) => {
      const crosses = (cut: number) =>
        cut > TOUCH && cut < length - TOUCH && shapeDistance(pad.shape, [a[0] + cut * ux, a[1] + cut * uy]) <= reach;
      const middle = along(pad.at);
      if (crosses(middle)) return middle;
      if ([a, b].some((end) => reachesPad({ piece, at: end }, pad))) return [];
      const corner = nearestOn([a, b], pad.shape.parts.flatMap(edgesOf));
      return corner && crosses(along(corner)) ? along(corner) : [];
    });
  });
}

const edgesOf = ({ pts }: CopperPart): [Point, Point][] => pts.map((point, i) => [point, pts[(i + 1) % pts.length]!]);

/** The pieces, with the straight ones cut beside each via that touches them between their ends. */
function splitAtVias(pieces: readonly NetPiece[], vias: readonly CopperItem[]): NetPiece[] {
  const index = new SpatialIndex<{ at: Point; r: number }>();
  for (const { points, width, layers } of vias) {
    const via = { at: points[0]!, r: width / 2 };
    index.add(via, grow(boxOf([via.at]), via.r), layers);
  }
  return cutStraight(pieces, (piece, { a, b, along }) =>
    index.query(grow(boxOf([a, b]), piece.width / 2), piece.layer).flatMap(({ at, r }) => {
      const reach = r + piece.width / 2;
      const isBetween = segmentDistance(at, a, b) <= reach && [a, b].every((end) => distance(end, at) > reach);
      return isBetween ? along(at) : [];
    }),
  );
}

const reachesPad = ({ piece, at }: Pick<PieceEnd, "piece" | "at">, { shape }: NetPad) =>
  shapeDistance(shape, at) <= piece.width / 2 + TOUCH;

/** Whether a piece leads from its end on a pad further into it. */
function goesOnIn({ piece, at }: PieceEnd, pad: NetPad): boolean {
  const [a, b] = endsOf(piece);
  const other = at === a ? b : a;
  return (
    distance(other, pad.at) < distance(at, pad.at) - EQUAL &&
    piece.pts.every((point) => reachesPad({ piece, at: point }, pad))
  );
}

// The graph

interface Link {
  to: number;
  length: number;
  piece?: NetPiece;
}

interface Graph {
  links: Link[][];
  place(layer: string, at: Point): number;
  nodeOfPad(pad: NetPad): number;
}

function graphOf({ pieces, vias, pads }: NetCopper): Graph {
  const nodes = new Map<string, number>();
  const links: Link[][] = [];
  const node = (name: string) => {
    let number = nodes.get(name);
    if (number === undefined) {
      number = links.push([]) - 1;
      nodes.set(name, number);
    }
    return number;
  };
  const place = (layer: string, [x, y]: Point) => node(`${layer} ${Math.round(x * 10_000)} ${Math.round(y * 10_000)}`);
  const nodeOfPad = ({ name }: NetPad) => node(`pad ${name}`);
  const join = (a: number, b: number, length = 0, piece?: NetPiece) => {
    links[a]!.push({ to: b, length, ...(piece && { piece }) });
    links[b]!.push({ to: a, length, ...(piece && { piece }) });
  };

  const ends = indexOfEnds(pieces);
  const widest = widestOf(pieces);
  const joinNear = (layer: string, a: Point, b: Point, reach: number) => {
    const gap = distance(a, b);
    if (gap > EQUAL && gap <= reach) join(place(layer, a), place(layer, b), OVERLAP * gap);
  };
  for (const piece of pieces) {
    const [a, b] = endsOf(piece);
    join(place(piece.layer, a), place(piece.layer, b), piece.length, piece);
  }
  for (const [i, piece] of pieces.entries()) {
    for (const end of endsOf(piece)) {
      for (const other of ends.near(end, widest, piece.layer))
        if (other.index > i) joinNear(piece.layer, end, other.at, touchAt(piece, other.piece));
    }
  }
  for (const { points, width, layers } of vias) {
    const at = points[0]!;
    for (const { piece, at: end } of ends.near(at, (width + widest) / 2 + TOUCH, null))
      if (layers.includes(piece.layer)) joinNear(piece.layer, end, at, (width + piece.width) / 2);
    for (const [i, layer] of layers.slice(1).entries()) join(place(layers[i]!, at), place(layer, at));
  }
  for (const pad of pads) {
    const box = grow(boxOfShape(pad.shape), widest / 2 + 2 * TOUCH);
    const reaching = ends
      .query(box, null)
      .filter((end) => pad.layers.includes(end.piece.layer) && reachesPad(end, pad));
    // As in KiCad, a track that goes on within the pad towards its centre is as long as it is drawn.
    const isLong = ({ layer, pts: [from, ...more] }: NetPiece) => place(layer, from!) !== place(layer, more.at(-1)!);
    const onward = reaching.filter((end) => isLong(end.piece) && goesOnIn(end, pad));
    const passed = new Set(onward.map(({ piece, at }) => place(piece.layer, at)));
    for (const { piece, at } of reaching) {
      const node = place(piece.layer, at);
      if (!passed.has(node)) join(node, nodeOfPad(pad));
    }
    for (const { points, width, layers } of vias) {
      const layer = layers.find((layer) => pad.layers.includes(layer));
      if (layer !== undefined && shapeDistance(pad.shape, points[0]!) <= width / 2 + TOUCH)
        join(place(layer, points[0]!), nodeOfPad(pad));
    }
  }
  for (const pad of pads) nodeOfPad(pad);
  return { links, place, nodeOfPad };
}

interface Search {
  distances: Float64Array;
  /** The link over which each node was reached, and from where. */
  reached: (undefined | { from: number; link: Link })[];
}

/** The shortest ways from a node to all others. Of equally near nodes the one reached first goes on first. */
function searchFrom({ links }: Graph, start: number): Search {
  const distances = new Float64Array(links.length).fill(Number.POSITIVE_INFINITY);
  const reached: Search["reached"] = new Array(links.length).fill(undefined);
  const order = new Int32Array(links.length);
  let count = 0;
  /** What is reached and not settled, the next one last. */
  const open: number[] = [];
  const slotOf = (node: number) => {
    let low = 0;
    let high = open.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      const other = open[middle]!;
      const isLater = distances[other]! - distances[node]! || order[other]! - order[node]!;
      if (isLater > 0) low = middle + 1;
      else high = middle;
    }
    return low;
  };

  distances[start] = 0;
  for (let at: number | undefined = start; at !== undefined; at = open.pop()) {
    for (const link of links[at]!) {
      const length = distances[at]! + link.length;
      const known = distances[link.to]!;
      if (!(length < known - EQUAL)) continue;
      if (known < Number.POSITIVE_INFINITY) open.splice(slotOf(link.to), 1);
      else order[link.to] = ++count;
      distances[link.to] = length;
      reached[link.to] = { from: at, link };
      open.splice(slotOf(link.to), 0, link.to);
    }
  }
  return { distances, reached };
}

function pathTo({ reached }: Search, node: number): NetPiece[] {
  const path = new Set<NetPiece>();
  for (let step = reached[node]; step; step = reached[step.from]) if (step.link.piece) path.add(step.link.piece);
  return [...path].reverse();
}

// Choosing the ends

interface Found {
  ends: [NetPad, NetPad];
  /** From the first end. */
  search: Search;
}

function between(
  graph: Graph,
  pads: readonly NetPad[],
  names: readonly [string, string],
  search: typeof searchFrom = searchFrom,
): Found | null {
  const [first, second] = names.map((name) => pads.find((pad) => pad.name === name));
  if (!first || !second) return null;
  const [from, to] = [graph.nodeOfPad(first), graph.nodeOfPad(second)];
  if (graph.links[from]!.length === 0) return null;
  const found = search(graph, from);
  return found.distances[to]! < Number.POSITIVE_INFINITY ? { ends: [first, second], search: found } : null;
}

/**
 * The two pads of different parts that are farthest apart, if possible an IC's and a connector's, and none
 * past which the line goes on.
 */
function farthest(graph: Graph, pads: readonly NetPad[]): Found | null {
  const reached = pads.filter((pad) => graph.links[graph.nodeOfPad(pad)]!.length > 0);
  let best: (Found & { score: number }) | undefined;
  for (const a of reached) {
    const search = searchFrom(graph, graph.nodeOfPad(a));
    for (const b of reached) {
      const length = search.distances[graph.nodeOfPad(b)]!;
      if (b.ref === a.ref || length === Number.POSITIVE_INFINITY) continue;
      const score = length + preference(a, b);
      if (!best || score > best.score + EQUAL) best = { ends: [a, b], search, score };
    }
  }
  return best ?? null;
}

function preference(a: NetPad, b: NetPad): number {
  if ((a.ic && b.connector) || (a.connector && b.ic)) return IC_TO_CONNECTOR;
  const past = [a, b].filter(({ shunt }) => shunt).length * TO_GROUND;
  return (a.ic || b.ic ? IC_TO_ANY : 0) - past;
}

// Stubs

/** What is off the path and not covered by its end pads or tracks, in groups that touch on one layer. */
function stubs({ pieces, pads }: NetCopper, path: ReadonlySet<NetPiece>, ends: readonly NetPad[]): NetStub[] {
  const isCovered = ({ pts, layer }: NetPiece) => {
    const lands = ends.filter(({ layers }) => layers.includes(layer));
    const tracks = [...path].filter((piece) => piece.layer === layer);
    return pts.every(
      (at) =>
        lands.some(({ shape }) => shapeDistance(shape, at) <= TOUCH) ||
        tracks.some(({ pts: line, width }) => shapeDistance({ parts: [{ pts: line, radius: width / 2 }] }, at) <= 0),
    );
  };
  let groups: NetPiece[][] = [];
  for (const piece of pieces) {
    if (path.has(piece) || isCovered(piece)) continue;
    const meets = (other: NetPiece) =>
      other.layer === piece.layer && endsOf(other).some((a) => endsOf(piece).some((b) => distance(a, b) < TOUCH));
    const met = groups.filter((group) => group.some(meets));
    groups = [...groups.filter((group) => !met.includes(group)), [...met.flat(), piece]];
  }
  return groups
    .map((group) => ({ length: round3(group.reduce((sum, { length }) => sum + length, 0)), group }))
    .filter(({ length }) => length >= LEAST_STUB)
    .map(({ length, group }) => {
      const reaches = (pad: NetPad) =>
        group.some(
          (piece) => pad.layers.includes(piece.layer) && endsOf(piece).some((at) => reachesPad({ piece, at }, pad)),
        );
      return { length, to: [...new Set(pads.filter(reaches).map(({ name }) => name))] };
    });
}
