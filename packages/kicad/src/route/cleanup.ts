// What tidying a net's copper removes, merges and keeps. Two pieces are neighbours when their copper overlaps on a
// layer, so that nothing goes that KiCad counts as a connection; and what only a plane holds together stays.

import { grow } from "@gavrovesk/protocol/box";
import { greatest, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, offset, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { type BoardFile, type CopperShape, isLocked, segmentDistance, shapeDistance } from "../board.js";
import { glance } from "../cst.js";
import { toPoint } from "../formvalues.js";
import { fillHolds, someEdge } from "../spatial.js";
import { outlineHolds, zones } from "../zones.js";
import { type CopperItem, isAlone, toItem } from "./copper.js";
import { disc, footOn, joinRadius, shapeGap } from "./distance.js";
import { adjacency, type CopperNode, copperOf, endMet, nodesOf, type PadNode, TOUCH } from "./graph.js";
import { fmt, intersect, mmOf, octant, roundPoint } from "./points.js";

export interface CleanupPlan {
  /** In the order chosen. */
  remove: CopperItem[];
  /**
   * Segments with their new ends: stretched over a neighbour that goes, or shorter, where `loose` for an end that led
   * nowhere. One that is parted goes on by the points of `rest`, with a segment of its own to each.
   */
  extend: { item: CopperItem; start: Point; end: Point; over?: CopperItem; loose?: true; rest?: Point[] }[];
  /** Lines for the agent. */
  notes: string[];
}

const SHORT = 0.05;
/** A shorter way lies within the pads and tracks that it joins. */
const LEAST_WAY = 1;
const SAME = 1e-6;
const MEETS = 1e-9;

type Node = (PadNode | CopperNode) & { copper: CopperShape };
type Copper = CopperNode & { copper: CopperShape };

interface Net {
  board: BoardFile;
  nodes: Node[];
  byId: Map<string, Node>;
  adj: Map<string, Set<string>>;
  /** What somebody has locked in KiCad. It stays as it is. */
  locked: ReadonlySet<string>;
  plan: CleanupPlan;
}

/**
 * `open` are the uuids of what is meant to end in the open. Of two ways that join the same, one goes where `isSpare`
 * says so of all its tracks: a second way may be there for the current, or drawn on purpose.
 */
export function cleanupSet(
  board: BoardFile,
  nets: readonly string[],
  open: Pick<ReadonlySet<string>, "has"> = new Set(),
  isSpare: (item: CopperItem) => boolean = () => false,
): CleanupPlan {
  const net = readNets(board, nets);
  removeDoubleVias(net);
  removeCovered(net);
  removeDangling(net, open);
  if (removeSecondWays(net, (item) => !open.has(item.uuid) && isSpare(item))) removeDangling(net, open);
  const merged = cutBack(net, open);
  shortenOverlaid(net, merged, open);
  mergeCollinear(net, merged);
  removeShort(net, merged);
  return net.plan;
}

/**
 * What lies under wider tracks of its net, as where a narrow and a wide one were drawn out of one pad: it begins where
 * those end, or goes. `mayGo` tells which segments may.
 */
export function overlaidSet(
  board: BoardFile,
  nets: readonly string[],
  mayGo: (item: CopperItem) => boolean,
): CleanupPlan {
  const net = readNets(board, nets);
  const { plan } = net;
  // What is shorter now may lie under the next one as a whole.
  for (let before = -1; before !== plan.remove.length + plan.extend.length; ) {
    before = plan.remove.length + plan.extend.length;
    removeCovered(net, mayGo);
    shortenOverlaid(net, new Set(), new Set(), mayGo);
  }
  const last = new Map(plan.extend.map((each) => [each.item, each]));
  return { ...plan, extend: [...last.values()].filter(({ item }) => !plan.remove.includes(item)) };
}

/**
 * What of the nets' copper leads nowhere, or would without the rest of that. `open` is as for tidying. `mayGo` hears of
 * each track where it ends loose, and where it comes from: one that stays keeps all before it.
 */
export function looseCopper(
  board: BoardFile,
  nets: readonly string[],
  open: Pick<ReadonlySet<string>, "has">,
  mayGo: (track: CopperItem, tip: Point, base: Point) => boolean = () => true,
) {
  const net = readNets(board, nets);
  removeDangling(net, open, (node) => {
    if (node.item.kind === "via") return true;
    const [tip, base] = isLoose(net, node, 0) ? node.at : node.at.toReversed();
    return mayGo(node.item, tip!, base!);
  });
  return net.plan.remove;
}

/** What of the nets' tracks goes on past the last copper that leaves them: they end there. `mayGo` tells which may. */
export function overlongSet(
  board: BoardFile,
  nets: readonly string[],
  mayGo: (item: CopperItem) => boolean,
): CleanupPlan {
  const net = readNets(board, nets);
  cutBack(net, { has: (id) => !mayGo((net.byId.get(id) as Copper).item) });
  return net.plan;
}

/**
 * The segments to part where tracks join their middle that would count as loose there. `mayEnd` tells which tracks are
 * meant.
 */
export function partedSet(
  board: BoardFile,
  nets: readonly string[],
  mayEnd: (item: CopperItem) => boolean,
): CleanupPlan {
  const net = readNets(board, nets);
  const done = new Set<string>();
  for (const track of left(net).filter(({ item }) => item.kind !== "via" && mayEnd(item)))
    for (const end of [0, 1]) {
      const met = isLoose(net, track, end) ? metBetween(net, track, end) : undefined;
      if (met) part(net, met, done);
    }
  return net.plan;
}

/**
 * Copper that is to go, or with `looseOnly` what of it leads nowhere as it is, and the tracks and vias that would lead
 * nowhere without it.
 */
export function withHanging(board: BoardFile, items: readonly CopperItem[], looseOnly: boolean): CopperItem[] {
  const net = readNets(
    board,
    items.flatMap(({ net }) => net ?? []),
  );
  const isStaying = ({ uuid }: CopperItem) => {
    const node = net.byId.get(uuid);
    return looseOnly && node?.kind === "copper" && !leadsNowhere(net, node);
  };
  const gone = net.plan.remove;
  gone.push(...items.filter((item) => !isStaying(item)));
  for (const { uuid } of gone) net.byId.delete(uuid);
  // A list that grows while it is walked gives what was added, too.
  for (const { uuid } of gone)
    for (const id of net.adj.get(uuid) ?? []) {
      const node = net.byId.get(id);
      if (node?.kind !== "copper" || net.locked.has(id)) continue;
      if (neighbours(net, node).length === 0 || leadsNowhere(net, node)) remove(net, node);
    }
  return gone;
}

/**
 * Of the copper that some parts' pads reach, what serves these alone: the tracks that end on them, and all that would
 * then end where those were or reach no pad. The rest joins others; with `throughPads` also where these are only joined
 * at such a pad, as where a supply leads from one part to the next. What is `cut` joins nothing any more, and of what
 * ends there only that goes which `mayGo` lets.
 */
export function servingOnly(
  board: BoardFile,
  reached: readonly CopperItem[],
  isOwn: (pad: PadNode) => boolean,
  throughPads = false,
  cut: ReadonlySet<string> = new Set(),
  mayGo: (item: CopperItem) => boolean = () => true,
): CopperItem[] {
  const net = readNets(
    board,
    reached.flatMap(({ net }) => net ?? []),
  );
  const there = reached
    .flatMap(({ uuid }) => (net.byId.get(uuid) as Copper | undefined) ?? [])
    .filter((node) => cut.has(node.id) || (mayGo(node.item) && !isStitching(net, node)));
  const pads = net.nodes.filter((node) => node.kind === "pad");
  const own = pads.filter(isOwn);
  const gone: Node[] = there.filter(({ id }) => cut.has(id));
  for (const { id } of gone) net.byId.delete(id);
  gone.push(...own.filter((pad) => !throughPads || !joinsOthers(net, pad, own)));
  for (const { id } of gone) net.byId.delete(id);
  const places = new Map(there.map(({ id }, place) => [id, place]));
  let seen = 0;
  const takeHanging = () => {
    for (; seen < gone.length; seen++) {
      const last = gone[seen]!;
      const touching = [...net.adj.get(last.id)!].flatMap((id) => places.get(id) ?? []).sort((a, b) => a - b);
      for (const place of touching) {
        const node = there[place]!;
        if (!net.byId.has(node.id) || !hangsOn(net, node, last)) continue;
        remove(net, node);
        gone.push(node);
      }
    }
  };
  takeHanging();
  for (const node of there) {
    // All that is no longer in the net is gone.
    if (!net.byId.has(node.id) || [...net.adj.get(node.id)!].every((id) => net.byId.has(id))) continue;
    const loop = thinLoop(net, node);
    if (!loop.every((piece) => there.includes(piece))) continue;
    for (const piece of loop) remove(net, piece);
    gone.push(...loop);
    takeHanging();
  }

  const held = new Set<Node>(pads.filter(({ id }) => net.byId.has(id)));
  for (const node of held) for (const near of neighbours(net, node)) held.add(near);
  // Heat vias go with their pad also where tracks that join others end on it, and stay.
  const isInPadAlone = (node: Copper) =>
    isVia(node) && neighbours(net, node).every((near) => own.some(({ id }) => id === near.id));
  return there.flatMap((node) => (held.has(node) && !isInPadAlone(node) ? [] : node.item));
}

/** Whether other pads are joined at a pad alone. `own` are the pads that are going. */
function joinsOthers(net: Net, pad: Node, own: readonly Node[]): boolean {
  const ways = new Set(neighbours(net, pad));
  const seen = new Set<Node>(own);
  let joined = 0;
  for (const way of ways) {
    if (seen.has(way)) continue;
    const reached = new Set([way]);
    // Tracks that end on the pad meet there. A set that grows while it is walked gives what was added, too.
    for (const node of reached)
      for (const next of neighbours(net, node))
        if (!seen.has(next) && !(ways.has(node) && ways.has(next))) reached.add(next);
    for (const node of reached) seen.add(node);
    if ([...reached].some(({ kind }) => kind === "pad")) joined++;
  }
  return joined > 1;
}

/**
 * Whether copper leads nowhere now that some other is gone, or a track one of whose ends was a pad. A pour that a
 * track's end lies in is no reason for the track.
 */
function hangsOn(net: Net, node: Copper, gone: Node): boolean {
  if (node.item.kind === "via") return isIdle(net, node);
  const near = neighbours(net, node);
  const rounds = node.at.map((at) => disc(at, joinRadius(node.width)));
  // It lay under the track's middle.
  if (gone.kind === "pad" && !rounds.some((round) => overlap(round, gone.copper))) return leadsNowhere(net, node);
  return rounds.some((round, end) => {
    if (!overlap(round, gone.copper)) return false;
    const there = near.filter(({ copper }) => overlap(copper, round));
    // What the track itself only grazes may graze the rest, too.
    const grazed = () => new Set(near.filter((other) => !endsMeet(other, node)));
    const isLeft = () => !there.some((other) => meetsEnd(node, end, other)) && !fallApart(net, near, grazed());
    return gone.kind === "pad" || there.length === 0 || isLeft();
  });
}

/**
 * The tracks, from bend to bend, that lead from wider copper only back to it, as two vias' ways to a narrow pad do once
 * that is gone; none if a track is part of no such way.
 */
function thinLoop(net: Net, track: Copper): Copper[] {
  if (track.item.kind === "via") return [];
  const loop = new Set<Copper>([track]);
  // A set that grows while it is walked gives what was added, too.
  for (const piece of loop)
    for (const [end, at] of piece.at.entries()) {
      const round = disc(at, joinRadius(piece.width));
      const met = neighbours(net, piece).filter((near) => overlap(near.copper, round) && meetsEnd(piece, end, near));
      const [next] = met;
      if (met.length === 1 && isSegment(next!) && next.width <= track.width) loop.add(next);
    }
  const pieces = [...loop];
  const beside = new Set(pieces.flatMap((piece) => neighbours(net, piece)).filter((near) => !loop.has(near as Copper)));
  const isWider = ({ kind, width }: Node) => kind === "copper" && width > track.width;
  const wide = new Set([...beside].filter(isWider).slice(0, 1));
  const joined = new Set(wide);
  for (const one of wide)
    for (const near of neighbours(net, one)) {
      if (loop.has(near as Copper)) continue;
      joined.add(near);
      if (isWider(near)) wide.add(near);
    }
  return wide.size > 0 && [...beside].every((near) => joined.has(near)) ? pieces : [];
}

/**
 * Whether copper meets a track at one of its ends. What reaches both ends of a short one meets
 * that which it lies nearer to.
 */
function meetsEnd(track: Copper, end: number, other: Node): boolean {
  const [here, there] = [track.at[end]!, track.at[1 - end]!];
  if (!overlap(other.copper, disc(there, joinRadius(track.width)))) return true;
  const off = (at: Point) => (other.kind === "pad" ? distance(at, other.at[0]!) : toItem(at, other.item));
  const nearer = off(there) - off(here);
  return Math.abs(nearer) > SAME ? nearer > 0 : endMet(track.at, other.at) === end;
}

/**
 * Whether a via holds planes together that a pad only happens to lie on: no track leads to it, and no pad holds all of
 * its hole, as one does whose own it is.
 */
function isStitching(net: Net, node: Copper): boolean {
  const { item, layers } = node;
  const [at] = node.at;
  if (!at || !isVia(node)) return false;
  const hole = item.drill / 2;
  const rim: Point[] = [
    [hole, 0],
    [-hole, 0],
    [0, hole],
    [0, -hole],
  ];
  return (
    layers.filter((layer) => inZone(net.board, item.net, layer, at)).length > 1 &&
    neighbours(net, node).every((other) =>
      other.kind === "pad"
        ? rim.some(([x, y]) => shapeDistance(other.copper, [at[0] + x, at[1] + y]) > 0)
        : other.item.kind === "via" || other.at.every((end) => distance(end, at) > hole),
    )
  );
}

function readNets(board: BoardFile, nets: readonly string[]): Net {
  const nodes = nodesOf(board, new Set(nets)).map((node) => ({ ...node, copper: copperOf(node) }));
  return {
    board,
    nodes,
    byId: new Map(nodes.map((node) => [node.id, node])),
    adj: adjacency(nodes, (a, b) => overlap(a.copper, b.copper)),
    locked: new Set(
      nodes.flatMap((node) => (node.kind === "copper" && isLocked(glance(node.item.node)) ? node.id : [])),
    ),
    plan: { remove: [], extend: [], notes: [] },
  };
}

const overlap = (a: CopperShape, b: CopperShape) => shapeGap(a, b) <= MEETS;

/** The tracks and vias that are still there and may change. */
const left = ({ nodes, byId, locked }: Net): Copper[] =>
  nodes.filter((node): node is Copper => node.kind === "copper" && byId.has(node.id) && !locked.has(node.id));

const neighbours = ({ adj, byId }: Net, { id }: Node): Node[] =>
  [...adj.get(id)!].flatMap((near) => byId.get(near) ?? []);

function remove(net: Net, node: Copper): void {
  net.byId.delete(node.id);
  net.plan.remove.push(node.item);
}

const isVia = (node: Node): node is Copper => node.kind === "copper" && node.item.kind === "via";
const isSegment = (node: Node): node is Copper => node.kind === "copper" && node.item.kind === "segment";

// Vias whose holes overlap

function removeDoubleVias(net: Net): void {
  const earlier = new Set<Node>();
  for (const via of net.nodes.filter(isVia)) {
    for (const other of neighbours(net, via).filter(isVia)) {
      if (!earlier.has(other) || !net.byId.has(via.id) || !holesOverlap(via, other)) continue;
      if (!net.locked.has(via.id) && replaces(net, other, via)) remove(net, via);
      else if (!net.locked.has(other.id) && replaces(net, via, other)) remove(net, other);
    }
    earlier.add(via);
  }
}

const holesOverlap = (a: Copper, b: Copper) => distance(a.at[0]!, b.at[0]!) < (a.item.drill + b.item.drill) / 2;

/** Whether a via reaches every layer and every neighbour of another. Stacked vias don't replace each other. */
const replaces = (net: Net, via: Copper, other: Copper) =>
  other.layers.every((layer) => via.layers.includes(layer)) &&
  neighbours(net, other).every(({ id }) => id === via.id || net.adj.get(via.id)!.has(id));

// Tracks below others

/** A track that lies whole within a wider one of its net, or just on another, joins nothing that the other doesn't. */
function removeCovered(net: Net, mayGo: (item: CopperItem) => boolean = () => true): void {
  const covers = ({ at: [a, b], width }: Copper, thin: Copper) =>
    width > thin.width && thin.at.every((end) => segmentDistance(end, a!, b!) + thin.width / 2 <= width / 2 + SAME);
  const endsIn = (one: Copper, other: Copper) =>
    one.at.every((end) => other.at.some((own) => distance(own, end) <= SAME));
  const isTwin = (one: Copper, other: Copper) => one.width === other.width && endsIn(one, other) && endsIn(other, one);
  for (const track of left(net).filter((node) => isSegment(node) && mayGo(node.item))) {
    const beside = neighbours(net, track).filter((near) => isSegment(near) && near.layers[0] === track.layers[0]);
    if ((beside as Copper[]).some((other) => covers(other, track) || isTwin(other, track))) remove(net, track);
  }
}

// Copper that leads nowhere

function removeDangling(
  net: Net,
  open: Pick<ReadonlySet<string>, "has">,
  mayGo: (node: Copper) => boolean = () => true,
): void {
  // A removed item may leave its neighbour dangling.
  for (let before = -1; before !== net.plan.remove.length; ) {
    before = net.plan.remove.length;
    for (const node of left(net)) if (!open.has(node.id) && leadsNowhere(net, node) && mayGo(node)) remove(net, node);
  }
}

/** What a track meets at one end may reach the other, too, if it is short: then it is no stub, and yet useless. */
const leadsNowhere = (net: Net, node: Copper) =>
  isVia(node) ? isIdle(net, node) : isStub(net, node) || isWithinVia(net, node) || isUseless(net, node);

/** Whether a via joins no two layers and no plane. */
function isIdle(net: Net, via: Copper): boolean {
  const joined = new Set(
    neighbours(net, via).flatMap(({ layers }) => layers.filter((layer) => via.layers.includes(layer))),
  );
  return joined.size <= 1 && !viaInZone(net.board, via.item);
}

/** Whether a track has an end that meets nothing, and all that it touches lies at its other end. */
function isStub(net: Net, track: Copper): boolean {
  const near = neighbours(net, track);
  const ends = track.at.map((at) => ({ at, round: disc(at, joinRadius(track.width)) }));
  return ends.some(({ at, round }, i) => {
    const other = ends[1 - i]!.round;
    return (
      near.every(({ copper }) => !overlap(copper, round) && overlap(copper, other)) &&
      !endInZone(net.board, track.item, at)
    );
  });
}

/** Whether a track has both ends in a via, and meets nothing else: KiCad doesn't call it dangling, nor the via. */
function isWithinVia(net: Net, track: Copper): boolean {
  const [via, ...others] = neighbours(net, track);
  return !!via && isVia(via) && others.length === 0 && !track.at.some((at) => endInZone(net.board, track.item, at));
}

/** Whether a track has an end that leads nowhere, and joins nothing that would not meet without it. */
const isUseless = (net: Net, node: Copper) =>
  node.item.kind !== "via" && [0, 1].some((end) => isLoose(net, node, end)) && !isNeeded(net, node);

/** Whether KiCad calls one of a track's ends dangling. What leaves the track's middle does not hold that end. */
function isLoose(net: Net, track: Copper, end: number): boolean {
  const [here, other] = [end, 1 - end].map((i) => disc(track.at[i]!, joinRadius(track.width)));
  const holds = (near: Node) =>
    overlap(near.copper, here!) &&
    (near.kind === "pad" ||
      near.item.kind === "via" ||
      !overlap(near.copper, other!) ||
      endMet(track.at, near.at) === end);
  return !neighbours(net, track).some(holds) && !endInZone(net.board, track.item, track.at[end]!);
}

/** Opens rings at their longest way between two branches. Answers whether there were any. */
function removeSecondWays(net: Net, isSpare: (item: CopperItem) => boolean): boolean {
  const before = net.plan.remove.length;
  const seen = new Set<Node>();
  const ways = left(net).flatMap((track) => {
    if (!isSegment(track) || seen.has(track) || !isSpare(track.item)) return [];
    const pieces = wayOf(net, track, isSpare);
    for (const piece of pieces) seen.add(piece);
    return { pieces, length: sum(pieces.map(({ at: [a, b] }) => (b ? distance(a!, b) : 0))) };
  });
  const long = ways.filter(({ length }) => length >= LEAST_WAY).sort((a, b) => b.length - a.length);
  for (const { pieces } of long) if (isSecondWay(net, pieces)) for (const piece of pieces) remove(net, piece);
  return net.plan.remove.length > before;
}

/** The tracks and vias that a track leads on by, up to where others leave or a pad lies. */
function wayOf(net: Net, track: Copper, isSpare: (item: CopperItem) => boolean): Copper[] {
  const way = new Set<Copper>([track]);
  const onlyOne = (met: readonly Node[]) => {
    const [next] = met;
    if (met.length === 1 && next!.kind === "copper" && isSpare(next!.item)) return next as Copper;
    return null;
  };
  // A set that grows while it is walked gives what was added, too.
  for (const piece of way)
    for (const [end, at] of piece.at.entries()) {
      const near = neighbours(net, piece);
      const round = disc(at, joinRadius(piece.width));
      const next = isVia(piece)
        ? onlyOne(near.filter((other) => !way.has(other as Copper)))
        : onlyOne(near.filter((other) => overlap(other.copper, round) && meetsEnd(piece, end, other)));
      if (next && (!isVia(next) || neighbours(net, next).length === 2)) way.add(next);
    }
  return [...way];
}

/** Whether all that a way touches, on both its ends, holds together without it. */
function isSecondWay(net: Net, way: readonly Copper[]): boolean {
  const isOpen = (piece: Copper) => !isVia(piece) && [0, 1].some((end) => isLoose(net, piece, end));
  // Ways may share a piece that has gone with another.
  if (way.some((piece) => !net.byId.has(piece.id) || inPlane(net, piece) || isOpen(piece))) return false;
  return holdsWithout(net, way);
}

/** Whether all that some pieces touch holds together without them. */
function holdsWithout(net: Net, way: readonly Copper[]): boolean {
  const own = new Set<Node>(way);
  const touched = unique(way.flatMap((piece) => neighbours(net, piece).filter((near) => !own.has(near))));
  const joined = new Set(touched.slice(0, 1));
  for (const one of joined)
    for (const near of neighbours(net, one)) if (!own.has(near) && endsMeet(one, near)) joined.add(near);
  return touched.every((node) => joined.has(node));
}

/** Shortens the segments that go on past the last copper that leaves them, and answers their ids. */
function cutBack(net: Net, open: Pick<ReadonlySet<string>, "has">): Set<string> {
  const done = new Set<string>();
  const kept: [track: Copper, end: number][] = [];
  const tracks = new Set(left(net));
  for (const track of tracks) {
    // Of the shortest, which may have no length at all, `removeShort` tells.
    if (track.item.kind === "via" || open.has(track.id) || distance(track.at[0]!, track.at[1]!) < SHORT) continue;
    for (const end of [0, 1]) {
      if (!isLoose(net, track, end)) continue;
      const [tip, other] = [track.at[end]!, track.at[1 - end]!];
      const last = track.item.kind === "segment" ? lastJoint(net, track, end) : tip;
      if (distance(last, tip) < SHORT) kept.push([track, end]);
      else if (distance(last, other) >= SHORT) {
        track.at = end === 0 ? [last, other] : [other, last];
        track.copper = { parts: [{ pts: track.at, radius: joinRadius(track.width) }] };
        done.add(track.id);
      }
      // All that it touches is in one place: nothing would be left of it.
      else if (holdsWithout(net, [track])) {
        remove(net, track);
        // Those before it may end loose now. A set that grows while it is walked gives what was added, too.
        for (const near of neighbours(net, track)) {
          if (near.kind === "pad" || done.has(near.id) || kept.some(([each]) => each === near)) continue;
          tracks.delete(near);
          tracks.add(near);
        }
        break;
      } else kept.push([track, end]);
    }
    const [start, stop] = track.at;
    if (done.has(track.id) && net.byId.has(track.id))
      net.plan.extend.push({ item: track.item, start: start!, end: stop!, loose: true });
  }
  for (const [track, end] of kept) {
    if (!net.byId.has(track.id) || !isLoose(net, track, end)) continue;
    const met = metBetween(net, track, end);
    if (met && part(net, met, done)) continue;
    const why = met
      ? "joins the middle of a track that its other end touches, too; kept, though KiCad counts it as loose"
      : "leads nowhere; kept, as other copper meets the track near it";
    net.plan.notes.push(`the track end at ${fmt(track.at[end]!)} ${why}`);
  }
  return done;
}

/** The place nearest to one end of a segment at which other copper still needs it. */
function lastJoint(net: Net, { id, at, width }: Copper, end: number): Point {
  const [from, to] = [at[1 - end]!, at[end]!];
  const length = distance(from, to);
  const [ux, uy] = [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
  const alongTo = (at: Point) => Math.min(length, Math.max(0, (at[0] - from[0]) * ux + (at[1] - from[1]) * uy));
  const reach = neighbours(net, net.byId.get(id)!).flatMap((other) => {
    const crossings = crossingsOf(from, to, other);
    if (crossings.length > 0) return crossings.map(alongTo);
    const along = alongTo(greatest(other.at, (point) => -segmentDistance(point, from, to))!);
    const isMet = overlap(other.copper, disc([from[0] + along * ux, from[1] + along * uy], joinRadius(width)));
    return isMet ? along : length;
  });
  const along = Math.max(0, ...reach);
  return roundPoint([from[0] + along * ux, from[1] + along * uy]);
}

/** Where other tracks run across a segment. */
const crossingsOf = (from: Point, to: Point, other: Node): Point[] =>
  other.kind === "pad"
    ? []
    : other.copper.parts.flatMap(({ pts: [a, b] }) => {
        if (!a || !b || !segmentsCross(from, to, a, b)) return [];
        const at = intersect(toPoint(from), offset(from, to), toPoint(a), offset(a, b));
        return at ? [mmOf(at)] : [];
      });

/** Whether a zone of its net holds a via. At the edge of a fill it is enough that the via's ring reaches that. */
export const viaInZone = (board: BoardFile, { net, layers, points, width }: CopperItem): boolean =>
  layers.some((layer) => inZone(board, net, layer, points[0]!, width / 2));

/** Whether a zone of its net holds an end of a track. */
export const endInZone = (board: BoardFile, { net, layers }: CopperItem, end: Point): boolean =>
  inZone(board, net, layers[0]!, end);

/** A zone that KiCad has not filled on a layer holds what lies in its outline. */
function inZone(board: BoardFile, net: string | null, layer: string, point: Point, reach = 0): boolean {
  const [x, y] = point;
  const near = grow({ x1: x, y1: y, x2: x, y2: y }, reach);
  return zones(board).some((zone) => {
    if (zone.keepout || zone.teardrop || zone.net !== net || !zone.layers.includes(layer)) return false;
    const fills = zone.fills.get(layer);
    if (fills)
      return fills.some(
        (fill) =>
          fillHolds(fill, point) ||
          (reach > 0 && someEdge(fill, near, (a, b) => segmentDistance(point, a, b) <= reach)),
      );
    return outlineHolds(zone, point);
  });
}

// Tracks whose middle others join

interface Joint {
  on: Copper;
  at: Point;
}

/** The segment whose middle a track's loose end joins, and where: parted there, it meets that end for KiCad, too. */
function metBetween(net: Net, track: Copper, end: number): Joint | undefined {
  const tip = track.at[end]!;
  for (const on of neighbours(net, track)) {
    if (!isSegment(on)) continue;
    const at = roundPoint(footOn(tip, on.at[0]!, on.at[1]!));
    const isBetween = on.at.every((own) => distance(own, at) >= SHORT);
    if (isBetween && distance(at, tip) < SHORT && endMet(track.at, [on.at[0]!, at]) === end) return { on, at };
  }
  return undefined;
}

/**
 * Parts a segment, as KiCad's own editor does at each joint. A locked one stays, and one in a group, which its rest
 * would leave.
 */
function part({ board, locked, plan }: Net, { on: { id, item, at }, at: joint }: Joint, done: Set<string>): boolean {
  const [start, stop] = at;
  const parted = plan.extend.find((each) => each.item === item && each.rest);
  if (parted) {
    const points = [parted.end, ...parted.rest!, joint].sort((a, b) => distance(start!, a) - distance(start!, b));
    Object.assign(parted, { end: points[0], rest: points.slice(1) });
    return true;
  }
  if (done.has(id) || locked.has(id) || !isAlone(board, item)) return false;
  plan.extend.push({ item, start: start!, end: joint, rest: [stop!] });
  done.add(id);
  return true;
}

// Segments that go on straight

/**
 * Two tracks that leave one point in the same direction lie on each other, as when each was drawn out of one pad: the
 * longer one begins where the other ends, or goes where what is left of it leads nowhere. Adds the
 * ids of those that took part.
 */
function shortenOverlaid(
  net: Net,
  done: Set<string>,
  open: Pick<ReadonlySet<string>, "has">,
  mayGo: (item: CopperItem) => boolean = () => true,
): void {
  for (const long of left(net).filter((node) => isSegment(node) && mayGo(node.item))) {
    for (const short of neighbours(net, long).filter(isSegment)) {
      if (done.has(long.id) || done.has(short.id) || short.width < long.width || short.layers[0] !== long.layers[0])
        continue;
      const shared = long.at.findIndex((end) => short.at.some((other) => distance(end, other) <= SAME));
      if (shared < 0) continue;
      const [joint, farLong] = [long.at[shared]!, long.at[1 - shared]!];
      const farShort = short.at.find((end) => distance(end, joint) > SAME);
      const length = farShort ? distance(joint, farShort) : 0;
      if (!farShort || length < SHORT || length > distance(joint, farLong) - SAME) continue;
      const way = octant(toPoint(joint), toPoint(farLong));
      if (way === null || way !== octant(toPoint(joint), toPoint(farShort))) continue;
      const [start, end] = shared === 0 ? [farShort, farLong] : [farLong, farShort];
      long.at = [start, end];
      long.copper = { parts: [{ pts: [start, end], radius: joinRadius(long.width) }] };
      if (!open.has(long.id) && isUseless(net, long)) remove(net, long);
      else net.plan.extend.push({ item: long.item, start, end });
      done.add(long.id).add(short.id);
    }
  }
}

/** Merges pairs of collinear segments and adds the ids of those that took part. */
function mergeCollinear(net: Net, merged: Set<string>): void {
  for (const a of left(net).filter(isSegment)) {
    if (merged.has(a.id)) continue;
    for (const b of neighbours(net, a)) {
      if (
        !isSegment(b) ||
        net.locked.has(b.id) ||
        merged.has(b.id) ||
        b.width !== a.width ||
        b.layers[0] !== a.layers[0]
      )
        continue;
      const ends = straightOver(net, a, b);
      if (!ends) continue;
      merge(net, a, b, ends);
      merged.add(a.id).add(b.id);
      break;
    }
  }
}

/** The ends of the one segment that two make, if they run on straight and nothing else ends where they meet. */
function straightOver(net: Net, a: Copper, b: Copper): [start: Point, end: Point] | null {
  const meets = (end: Point) => b.at.findIndex((other) => distance(end, other) <= SAME);
  const shared = a.at.findIndex((end) => meets(end) >= 0);
  if (shared < 0) return null;
  const joint = a.at[shared]!;
  const [farA, farB] = [a.at[1 - shared]!, b.at[1 - meets(joint)]!];
  const into = octant(toPoint(farA), toPoint(joint));
  if (into === null || into !== octant(toPoint(joint), toPoint(farB))) return null;
  const others = [...neighbours(net, a), ...neighbours(net, b)].filter(({ id }) => id !== a.id && id !== b.id);
  const endsHere = ({ kind, at, width, copper }: Node) =>
    at.some((end) => distance(end, joint) <= Math.max(width, a.width) / 2 + TOUCH) ||
    (kind === "pad" && overlap(copper, disc(joint, joinRadius(a.width))));
  if (others.some(endsHere)) return null;
  return shared === 0 ? [farB, farA] : [farA, farB];
}

/** Stretches `a` over `b`, which goes; what touched `b` touches `a` from now on. */
function merge(net: Net, a: Copper, b: Copper, [start, end]: [Point, Point]): void {
  net.plan.extend.push({ item: a.item, start, end, over: b.item });
  remove(net, b);
  a.at = [start, end];
  a.copper = { parts: [{ pts: [start, end], radius: joinRadius(a.width) }] };
  for (const { id } of neighbours(net, b)) {
    if (id === a.id) continue;
    net.adj.get(a.id)!.add(id);
    net.adj.get(id)!.add(a.id);
  }
}

// Tiny segments

function removeShort(net: Net, merged: ReadonlySet<string>): void {
  const tiny = new Set<Node>(left(net).filter((node) => isSegment(node) && distance(node.at[0]!, node.at[1]!) < SHORT));
  for (const node of tiny) {
    // Several in a row draw a curve.
    if (merged.has(node.id) || neighbours(net, node).some((other) => tiny.has(other))) continue;
    if (!isNeeded(net, node as Copper)) {
      remove(net, node as Copper);
      continue;
    }
    const [start, end] = node.at as [Point, Point];
    const length = round3(distance(start, end));
    net.plan.notes.push(`a ${length} mm segment at ${fmt(start)} joins copper that meets nowhere else; kept`);
  }
}

/** Whether what a segment touches, a plane included, would fall apart without it. */
const isNeeded = (net: Net, segment: Copper): boolean =>
  fallApart(net, [...neighbours(net, segment), ...(inPlane(net, segment) ? (["plane"] as const) : [])]);

const endsMeet = (a: Node, b: Node): boolean => endsOn(a, b) || endsOn(b, a);

/** Whether some copper does not hold together by itself. For what is `grazed` it is enough to touch. */
function fallApart(net: Net, touched: readonly (Node | "plane")[], grazed: ReadonlySet<Node> = new Set()): boolean {
  const meet = (a: Node | "plane", b: Node | "plane"): boolean => {
    if (a === "plane") return b === "plane" || inPlane(net, b);
    if (b === "plane") return inPlane(net, a);
    return net.adj.get(a.id)!.has(b.id) && (grazed.has(a) || grazed.has(b) || endsMeet(a, b));
  };
  const joined = new Set(touched.slice(0, 1));
  // A set that grows while it is walked gives what was added, too.
  for (const one of joined) for (const other of touched) if (!joined.has(other) && meet(one, other)) joined.add(other);
  return joined.size < touched.length;
}

const inPlane = ({ board }: Net, { net, layers, at }: Node): boolean =>
  at.some((point) => layers.some((layer) => inZone(board, net, layer, point)));

/** Whether a piece ends on another: copper that only grazes the other would leave a neck where the segment was. */
function endsOn(piece: Node, other: Node): boolean {
  const isWide = other.kind === "pad" || isVia(other);
  const middle = other.copper.parts.map(({ pts, radius }) => ({ pts, radius: isWide ? radius : SHORT }));
  return piece.at.some((end) => shapeDistance({ parts: middle }, end) === 0);
}
