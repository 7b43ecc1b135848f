// Reads from a board's copper what it joins: each net's islands, the links that are missing between them, and the track
// ends and vias that meet nothing. As in KiCad, copper of one net joins wherever it overlaps on a layer: a link that is
// missing here gets drawn by the router.

import { type Box, boxesMeet, centreOf, grow } from "@gavrovesk/protocol/box";
import { greatest, groupBy } from "@gavrovesk/protocol/lists";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { type BoardFile, type CopperShape, copperLayers, segmentDistance, shapeDistance } from "./board.js";
import { glance } from "./cst.js";
import { boxOf, polygonArea } from "./geometry.js";
import { arcPoints, copperItems } from "./route/copper.js";
import { disc, joinRadius, segmentSegment, segmentShape, shapeGap } from "./route/distance.js";
import { boardDrawings } from "./route/drawings.js";
import { endMet } from "./route/graph.js";
import { padsOf, ringlessOn } from "./route/pads.js";
import { EVERY_LAYER, fillHolds, SpatialIndex, someEdge } from "./spatial.js";
import { once } from "./util.js";
import { zones } from "./zones.js";

interface Item {
  /** "U3.14" for a pad, "segment12", "via13" or "shape2" by its place in the file, "zone:GND@F.Cu#0" for a fill. */
  id: string;
  net: string;
  /** The copper layers that it has. */
  layers: ReadonlySet<string>;
  box: Box;
}

/** All copper but fills. */
interface Solid extends Item {
  /** Of a track or a via on the board. */
  uuid?: string;
  shape: CopperShape;
  /** On these layers a pad or via has no ring unless a track or via reaches its hole. */
  ringless?: { layers: readonly string[]; hole: CopperShape };
}

export interface PadItem extends Solid {
  kind: "pad";
  at: Point;
  /** It is the large pad under a chip, or a piece of it. */
  exposed?: boolean;
}

export interface ViaItem extends Solid {
  kind: "via";
  at: Point;
  /** Half its diameter. */
  r: number;
}

export interface TrackItem extends Solid {
  kind: "track";
  /** An arc is flattened. */
  points: Point[];
  width: number;
}

/** One filled polygon of a zone. */
export interface FillItem extends Item {
  kind: "fill";
  poly: Point[];
  /** All that its zone fills on this layer. */
  zone: readonly Point[][];
  /** It widens a track's end, and is no pour. */
  teardrop: boolean;
}

/** A shape that is drawn with a net. */
export interface ShapeItem extends Solid {
  kind: "shape";
}

export type NetItem = PadItem | ViaItem | TrackItem | ShapeItem | FillItem;

/** Copper of a net that touches together. */
export interface Island {
  net: string;
  items: string[];
  pads: string[];
}

/** A link that a net lacks. */
export interface UnroutedLink {
  net: string;
  a: string;
  b: string;
  /** The centres of the two pads. */
  from: Point;
  to: Point;
  /** In mm, to 0.001. */
  length: number;
  /** The pads of the piece of copper that it would lead to the net's pours; absent where it joins none to these. */
  off?: string[];
}

/** A pour that reaches nothing of its net: `a` and `from` are the pad nearest to it. */
export interface FloatingPour extends UnroutedLink {
  layer: string;
  polygon: Point[];
}

/** A track end or a via that meets nothing else of its net. */
export interface DanglingEnd {
  net: string;
  item: string;
  at: Point;
}

export interface ConnectivityReport {
  islands: Map<string, Island[]>;
  unrouted: UnroutedLink[];
  /** From each piece of copper that reaches no pad to the nearest one: KiCad counts them as open, too. */
  stray: UnroutedLink[];
  /** KiCad counts none of them as open, but a plane that floats shields and carries nothing. */
  floating: FloatingPour[];
  dangling: DanglingEnd[];
}

/** Nets are listed by their names, in which digits count one by one. */
const netOrder = new Intl.Collator("en").compare;

/** What the copper of some nets joins, or of all nets. */
export function connectivity(board: BoardFile, nets?: Iterable<string>): ConnectivityReport {
  const report: ConnectivityReport = { islands: new Map(), unrouted: [], stray: [], floating: [], dangling: [] };
  const byNet = itemsByNet(board, nets && new Set(nets));
  for (const net of [...byNet.keys()].sort(netOrder)) {
    const { islands, dangling } = joined(byNet.get(net)!);
    report.islands.set(
      net,
      islands.map((items) => ({ net, items: items.map(({ id }) => id), pads: padsIn(items).map(({ id }) => id) })),
    );
    report.unrouted.push(...towardsPours(missingLinks(net, islands.map(padsIn)), islands));
    report.stray.push(...strayLinks(net, islands));
    report.floating.push(...floatingPours(net, islands));
    report.dangling.push(...dangling);
  }
  return report;
}

/** The copper of some nets in the groups that touch together. */
export const islandsByNet = (board: BoardFile, nets: Iterable<string>): Map<string, NetItem[][]> =>
  new Map([...itemsByNet(board, new Set(nets))].map(([net, items]) => [net, joined(items).islands]));

/** Some copper of one net in the groups that touch together, or that meet otherwise. */
export const islandsOf = (items: readonly NetItem[], meets?: typeof touch): NetItem[][] => joined(items, meets).islands;

/** Where tracks and vias of one net's copper lead nowhere. */
export const looseEnds = (items: readonly NetItem[]): DanglingEnd[] => joined(items).dangling;

/** At which of some places a new via through the board would join no copper of its net that reaches a pad. */
export function strandedVias(board: BoardFile, net: string, places: readonly Point[], size: number): Point[] {
  const layers = new Set(copperLayers(board.layers.copper));
  const vias = places.map((at) => newVia(net, at, size, layers));
  const islands = islandsOf([...(itemsByNet(board, new Set([net])).get(net) ?? []), ...vias]);
  const served = new Set(islands.flatMap((items) => (padsIn(items).length > 0 ? items : [])));
  return served.size === 0 ? [] : places.filter((_, i) => !served.has(vias[i]!));
}

/** Tells of places whether a new via there would touch copper that reaches a pad on one layer alone. */
export function viaMeets(board: BoardFile, pad: string, net: string, layer: string, size: number) {
  // On a large board it takes seconds to read the pours of all layers and to part the copper of a ground into islands.
  const there = itemsByNet(board, new Set([net]), undefined, layer).get(net) ?? [];
  const index = new SpatialIndex<NetItem>();
  for (const item of there) index.add(item, item.box, [EVERY_LAYER]);
  const reaching = new Set(there.filter(({ id }) => id === pad));
  // A set's iteration takes in what is added meanwhile.
  for (const item of reaching)
    for (const other of index.query(item.box, null))
      if (!reaching.has(other) && touch(item, other)) reaching.add(other);
  return (at: Point): boolean => {
    const via = newVia(net, at, size, new Set([layer]));
    return index.query(via.box, null).some((item) => reaching.has(item) && touch(item, via));
  };
}

/** Tells of places on which layers a new via there would touch copper of its net besides its pours. */
export function viaLayers(board: BoardFile, net: string, size: number): (at: Point) => string[] {
  const layers = new Set(copperLayers(board.layers.copper));
  const solid = (itemsByNet(board, new Set([net])).get(net) ?? []).filter(({ kind }) => kind !== "fill");
  return (at) => {
    const via = newVia(net, at, size, layers);
    return solid.flatMap((item) => (touch(item, via) ? [...item.layers] : []));
  };
}

function newVia(net: string, at: Point, size: number, layers: Set<string>): ViaItem {
  const r = size / 2;
  return { kind: "via", id: "", net, layers, box: boxOfPts([at], r), at, r, shape: disc(at, joinRadius(2 * r)) };
}

/**
 * The pours of some nets that float. On most boards none does, which takes far less to see than what the copper joins.
 */
export const floatingOn = (board: BoardFile, nets: Iterable<string>): FloatingPour[] =>
  [...itemsByNet(board, new Set(nets))].flatMap(([net, items]) => {
    const solid = items.filter(({ kind }) => kind !== "fill");
    const isReached = (fills: FillItem[]) => solid.some((item) => fills.some((fill) => touch(item, fill)));
    const zones = [...groupBy(items.filter(isPour), zoneOf).values()];
    return zones.every(isReached) ? [] : floatingPours(net, joined(items).islands);
  });

/** The links that a net lacks between some of its islands; `apart` tells how far two places count as apart. */
export const linksBetween = (net: string, islands: readonly NetItem[][], apart?: Apart): UnroutedLink[] =>
  missingLinks(net, islands.map(padsIn), apart);

/** Of the fills among some copper, in mm². */
export const filledArea = (items: readonly NetItem[]): number =>
  items.reduce((sum, item) => sum + (item.kind === "fill" ? polygonArea(item.poly) : 0), 0);

/** A piece of a net's pours that fills less than this share of the largest one leads nowhere by itself. */
const SMALL = 0.01;

/** The pieces of a net's pours, but for the small ones that tracks have cut off. */
export function largePours(items: readonly NetItem[]): FillItem[] {
  const pours = items.filter(isPour);
  const least = SMALL * Math.max(...pours.map(({ poly }) => polygonArea(poly)));
  return pours.filter(({ poly }) => polygonArea(poly) >= least);
}

const padsIn = (items: readonly NetItem[]) => items.filter((item) => item.kind === "pad");

// Collecting

/**
 * The copper of every net, or of some: pads, then tracks and vias, then shapes, then the fills of zones. The tracks
 * and vias in `but` are left out, and what has no copper on the layer `asked` for.
 */
export function itemsByNet(
  board: BoardFile,
  only?: ReadonlySet<string>,
  but?: ReadonlySet<string>,
  asked?: string,
): Map<string, NetItem[]> {
  const isThere = (layers: readonly string[]) => asked === undefined || layers.includes(asked);
  const byNet = new Map<string, NetItem[]>();
  const add = (item: NetItem) => {
    const items = byNet.get(item.net);
    if (items) items.push(item);
    else byNet.set(item.net, [item]);
  };

  for (const [, pad] of netPads(board, only)) {
    const { ref, number, net, layers, at, shape, box, exposed, hole, ringless } = pad;
    if (layers.length === 0 || !isThere(layers)) continue;
    const own = { id: `${ref}.${number}`, net, layers: new Set(layers), box, at, shape };
    const item: PadItem = { kind: "pad", ...own, ...(exposed && { exposed }) };
    add(hole && ringless.length > 0 ? { ...item, ringless: { layers: ringless, hole } } : item);
  }
  for (const [i, { kind, net, uuid, node, points: given, width, drill, layers }] of netCopper(board, only)) {
    if (but?.has(uuid) || !isThere(layers)) continue;
    const points = arcPoints(given);
    const item = { id: `${kind}${i + 1}`, uuid, net, layers: new Set(layers), box: boxOfPts(points, width / 2) };
    const radius = joinRadius(width);
    if (kind === "via") {
      const at = points[0]!;
      const ringless = { layers: ringlessOn(glance(node), layers), hole: disc(at, drill / 2) };
      add({ ...item, kind: "via", at, r: width / 2, shape: disc(at, radius), ringless });
    } else {
      const parts = points.slice(1).map((to, k) => ({ pts: [points[k]!, to], radius }));
      add({ ...item, kind: "track", points, width, shape: { parts } });
    }
  }
  for (const [i, { net, layer, box, shape }] of netDrawings(board, only))
    if (isThere([layer])) add({ kind: "shape", id: `shape${i + 1}`, net, layers: new Set([layer]), box, shape });
  for (const [, zone] of netZones(board, only)) {
    const { net, teardrop } = zone;
    if (zone.keepout || !isThere(zone.layers)) continue;
    const name = `zone:${zone.name || zone.uuid.slice(0, 8)}`;
    for (const [layer, polygons] of zone.fills) {
      if (!isThere([layer])) continue;
      const layers = new Set([layer]);
      for (const [i, poly] of polygons.entries())
        add({
          kind: "fill",
          id: `${name}@${layer}#${i}`,
          net,
          layers,
          box: boxOf(poly),
          poly,
          zone: polygons,
          teardrop,
        });
    }
  }
  return byNet;
}

/**
 * Tells what a board has on some nets, or on all, each with its place in the file. It is sorted by nets once: whoever
 * asks for one net after the other would go through all of a large board each time.
 */
function onNets<T extends { net: string | null }>(read: (board: BoardFile) => readonly T[]) {
  type Netted = T & { net: string };
  const known = once((board: BoardFile) => {
    const netted = [...read(board).entries()].filter((entry): entry is [number, Netted] => entry[1].net !== null);
    return groupBy(netted, ([, { net }]) => net);
  });
  return (board: BoardFile, only?: ReadonlySet<string>): [place: number, item: Netted][] => {
    const byNet = known(board);
    return [...(only ?? byNet.keys())].flatMap((net) => byNet.get(net) ?? []).sort(([a], [b]) => a - b);
  };
}

const netPads = onNets(padsOf);
const netCopper = onNets(copperItems);
const netDrawings = onNets(boardDrawings);
const netZones = onNets(zones);

// Touching

/** Below this, in mm, a gap is an error of rounding. */
const NO_GAP = 1e-9;

/** Whether two items of one net overlap on a layer. */
export function touch(a: NetItem, b: NetItem): boolean {
  if (!meets(a.box, b.box) || !shared(a.layers, b.layers)) return false;
  if (a.kind === "fill") return b.kind === "fill" ? fillsMeet(a, b) : onFill(b, a);
  if (b.kind === "fill") return onFill(a, b);
  const tried: [CopperShape, CopperShape][] = [];
  for (const layer of a.layers) {
    if (!b.layers.has(layer)) continue;
    const [p, q] = [shapeOn(a, layer), shapeOn(b, layer)];
    if (tried.some((pair) => pair[0] === p && pair[1] === q)) continue;
    if (shapeGap(p, q) <= NO_GAP) return true;
    tried.push([p, q]);
  }
  return false;
}

const shapeOn = ({ shape, ringless }: Solid, layer: string) =>
  ringless?.layers.includes(layer) ? ringless.hole : shape;

/** A fill keeps away from a ring that KiCad has removed, so here the whole ring counts. */
function onFill({ shape, box }: Solid, { poly }: FillItem): boolean {
  return (
    shape.parts.some(({ pts: [first] }) => first && fillHolds(poly, first)) ||
    someEdge(poly, box, (a, b) => segmentShape(a, b, shape) <= NO_GAP)
  );
}

function fillsMeet(one: FillItem, other: FillItem): boolean {
  const [small, large] = one.poly.length <= other.poly.length ? [one, other] : [other, one];
  if (small.poly.length === 0) return false;
  if (fillHolds(large.poly, small.poly[0]!) || fillHolds(small.poly, large.poly[0]!)) return true;
  return someEdge(small.poly, large.box, (a, b) =>
    someEdge(large.poly, boxOfPts([a, b], NO_GAP), (c, d) => segmentSegment(a, b, c, d) <= NO_GAP),
  );
}

/** Whether a track's end meets another item, whatever the layers. In KiCad, too, it is not enough that edges touch. */
const endTouches = (end: Point, width: number, item: NetItem): boolean =>
  item.kind === "fill" ? fillHolds(item.poly, end) : shapeDistance(item.shape, end) <= joinRadius(width) + NO_GAP;

// Islands

/** A net's items in the groups that touch together, and its copper that meets nothing. */
function joined(items: readonly NetItem[], meets = touch): { islands: NetItem[][]; dangling: DanglingEnd[] } {
  const index = new SpatialIndex<number>();
  for (const [i, { box }] of items.entries()) index.add(i, box, [EVERY_LAYER]);

  const parent = Int32Array.from(items, (_, i) => i);
  const rootOf = (i: number): number => {
    let root = i;
    while (parent[root] !== root) root = parent[root]!;
    for (let at = i; at !== root; ) {
      const next = parent[at]!;
      parent[at] = root;
      at = next;
    }
    return root;
  };
  const touched = new Uint8Array(items.length);
  for (const [i, item] of items.entries()) {
    for (const j of index.query(item.box, null)) {
      // once joined, two items have nothing more to tell: neither of them can be a via that touches nothing
      if (j <= i || rootOf(i) === rootOf(j) || !meets(item, items[j]!)) continue;
      touched[i] = touched[j] = 1;
      parent[rootOf(j)] = rootOf(i);
    }
  }

  const isFree = (track: TrackItem, end: Point, place: number) =>
    !index.query(boxOfPts([end], track.width / 2), null).some((i) => {
      const other = items[i]!;
      if (other === track || !shared(track.layers, other.layers) || !endTouches(end, track.width, other)) return false;
      const isOnBoth = other.kind === "track" && endTouches(ends(track)[1 - place]!, track.width, other);
      return !isOnBoth || endMet(ends(track), ends(other)) === place;
    });
  const dangling = items.flatMap((item, i): DanglingEnd[] => {
    const { net, id } = item;
    if (item.kind === "via") return touched[i] ? [] : [{ net, item: id, at: item.at }];
    if (item.kind !== "track") return [];
    return ends(item)
      .filter((end, i) => isFree(item, end, i))
      .map((at) => ({ net, item: id, at }));
  });

  const islands = [...groupBy(items.keys(), rootOf).values()].map((group) => group.map((i) => items[i]!));
  return { islands: islands.sort((a, b) => naturalOrder(a[0]!.id, b[0]!.id)), dangling };
}

// Missing links

/**
 * Two links whose lengths differ by less than this may change places, in mm: lengths are compared as they are rounded.
 */
const CLOSE = 0.002;

interface Reached {
  pads: readonly PadItem[];
  /** The least distance from one of its pads to one that is joined already. */
  gap: number;
}

export type Apart = (a: Point, b: Point) => number;

/** The links that would join all islands that have pads, each the shortest from the part joined so far. */
function missingLinks(net: string, islands: readonly (readonly PadItem[])[], apart: Apart = distance): UnroutedLink[] {
  const [first, ...rest] = islands.filter((pads) => pads.length > 0);
  if (first === undefined) return [];
  const links: UnroutedLink[] = [];
  const joined = [first];
  let open = rest.map((pads): Reached => ({ pads, gap: Number.POSITIVE_INFINITY }));
  while (open.length > 0) {
    const latest = joined[joined.length - 1]!;
    for (const island of open) island.gap = Math.min(island.gap, gapBetween(latest, island.pads, apart));
    const least = open.reduce((least, { gap }) => Math.min(least, gap), Number.POSITIVE_INFINITY);
    const near = open.filter(({ gap }) => gap <= least + CLOSE);
    let best: { a: PadItem; b: PadItem; gap: number; island: Reached } | undefined;
    for (const from of joined) {
      for (const island of near) {
        for (const a of from) {
          for (const b of island.pads) {
            const gap = apart(a.at, b.at);
            if (gap > least + CLOSE || (best && gap >= round3(best.gap) - 1e-9)) continue;
            best = { a, b, gap, island };
          }
        }
      }
    }
    // Only pads without a place, in a damaged file, have no distance.
    if (best === undefined) break;
    const { a, b, island } = best;
    links.push({ net, a: a.id, b: b.id, from: a.at, to: b.at, length: round3(distance(a.at, b.at)) });
    joined.push(island.pads);
    open = open.filter((other) => other !== island);
  }
  return links;
}

/**
 * Tells of each link of a net with pours which piece lies off them. The links make a tree, so each such piece has one
 * that leads from it towards a pour.
 */
function towardsPours(links: UnroutedLink[], islands: readonly NetItem[][]): UnroutedLink[] {
  const pieceAt = new Map(islands.flatMap((items) => padsIn(items).map(({ at }) => [at, items] as const)));
  const linksAt = new Map<NetItem[], { link: UnroutedLink; next: NetItem[] }[]>();
  for (const link of links) {
    const [one, other] = [pieceAt.get(link.from)!, pieceAt.get(link.to)!];
    linksAt.set(one, [...(linksAt.get(one) ?? []), { link, next: other }]);
    linksAt.set(other, [...(linksAt.get(other) ?? []), { link, next: one }]);
  }
  const reached = new Set(islands.filter((items) => items.some(isPour)));
  const off = new Map<UnroutedLink, string[]>();
  // A set's iteration takes in what is added meanwhile.
  for (const piece of reached)
    for (const { link, next } of linksAt.get(piece) ?? []) {
      if (reached.has(next)) continue;
      reached.add(next);
      off.set(
        link,
        padsIn(next).map(({ id }) => id),
      );
    }
  return links.map((link) => (off.has(link) ? { ...link, off: off.get(link)! } : link));
}

/** A smaller part of its zone's largest fill is a crumb, which KiCad removes once the others reach a pad. */
const CRUMB = 0.1;

/**
 * The pours that reach nothing, of zones that reach nothing on their layer: of any other zone KiCad leaves only
 * those that it is set to keep.
 */
export function floatingPours(net: string, islands: readonly NetItem[][]): FloatingPour[] {
  const lone = islands.filter((items): items is FillItem[] => items.every(isPour));
  const pads = lone.length > 0 ? islands.flatMap(padsIn) : [];
  if (pads.length === 0) return [];
  const reached = new Set(islands.flatMap((items) => (items.every(isPour) ? [] : items.filter(isPour).map(zoneOf))));
  const areaOf = ({ poly }: FillItem) => polygonArea(poly);
  const floating = lone.map((fills) => greatest(fills, areaOf)!).filter((fill) => !reached.has(zoneOf(fill)));
  return [...groupBy(floating, zoneOf).values()].flatMap((fills) => {
    const least = CRUMB * Math.max(...fills.map(areaOf));
    return fills.filter((fill) => areaOf(fill) >= least).map((fill) => pourLink(net, fill, pads));
  });
}

export const isPour = (item: NetItem): item is FillItem => item.kind === "fill" && !item.teardrop;
const zoneOf = ({ zone }: FillItem) => zone;

function pourLink(net: string, { id, layers, poly, box }: FillItem, pads: readonly PadItem[]): FloatingPour {
  const off = ({ at }: PadItem) => (fillHolds(poly, at) ? 0 : lineDist(at, [...poly, poly[0]!]));
  const near = greatest(pads, (pad) => -off(pad))!;
  const link = { net, a: near.id, b: id, from: near.at, to: centreOf(box), length: round3(off(near)) };
  return { ...link, layer: [...layers][0]!, polygon: poly };
}

export const hasPad = (items: readonly NetItem[]): boolean => items.some(({ kind }) => kind === "pad");

/** Whether an island reaches no pad. A lone fill is none: KiCad leaves those out that a zone is set to keep. */
export const isStray = (items: readonly NetItem[]): boolean =>
  !hasPad(items) && items.some(({ kind }) => kind !== "fill");

function strayLinks(net: string, islands: readonly NetItem[][]): UnroutedLink[] {
  const stray = islands.filter(isStray);
  const pads = stray.length > 0 ? islands.flatMap(padsIn) : [];
  return stray.flatMap((items) => {
    const links = items.flatMap((item) => {
      const from = item.kind === "track" ? item.points[0]! : centreOf(item.box);
      return pads.map(({ id, at }) => ({ net, a: item.id, b: id, from, to: at, length: round3(distance(from, at)) }));
    });
    return greatest(links, ({ length }) => -length) ?? [];
  });
}

function gapBetween(some: readonly PadItem[], others: readonly PadItem[], apart: Apart): number {
  let least = Number.POSITIVE_INFINITY;
  for (const { at: a } of some) for (const { at: b } of others) least = Math.min(least, apart(a, b));
  return least;
}

// Small geometry

/** The box of some points, moved out by a distance. */
export const boxOfPts = (points: readonly Point[], pad = 0): Box => grow(boxOf(points), pad);

/** Whether two boxes overlap or touch. */
export const meets = boxesMeet;

/** Whether two sets of layers have one in common. */
export function shared(a: ReadonlySet<string>, b: ReadonlySet<string>): boolean {
  for (const layer of a) if (b.has(layer)) return true;
  return false;
}

/** The distance from a point to a polyline. */
export function lineDist(point: Point, line: readonly Point[]): number {
  if (line.length === 1) return distance(point, line[0]!);
  let least = Number.POSITIVE_INFINITY;
  for (let i = 1; i < line.length; i++) least = Math.min(least, segmentDistance(point, line[i - 1]!, line[i]!));
  return least;
}

/** A track's first and last point. */
export const ends = ({ points }: Pick<TrackItem, "points">): [Point, Point] => [points[0]!, points[points.length - 1]!];
