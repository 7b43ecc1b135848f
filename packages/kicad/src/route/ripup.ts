// Which copper a removal takes away: all of some nets, what joins two pads, what serves a
// part, or what lies in an area.

import { type Box, boxCorners, centreOf, grow } from "@gavrovesk/protocol/box";
import { greatest, groupBy, sum, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point, samePoint } from "@gavrovesk/protocol/point";
import { type BoardFile, segmentDistance, shapeDistance } from "../board.js";
import { EditError } from "../errors.js";
import { boxOf, pointInPolygon } from "../geometry.js";
import { piecesBetween } from "../netpath.js";
import { boxHolds, SpatialIndex } from "../spatial.js";
import { zones } from "../zones.js";
import { looseCopper, servingOnly, withHanging } from "./cleanup.js";
import { type CopperItem, copperItems, toItem } from "./copper.js";
import { shapeGap } from "./distance.js";
import { copperGraph, endsOf, reach, TOUCH, touchesPad } from "./graph.js";
import { type BoardPad, padsOf } from "./pads.js";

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

/** The tracks and vias to remove, in file order. Null for the nets stands for every net there, or the part's own. */
export function ripUpSet(board: BoardFile, nets: readonly string[] | null, options: RipUpOptions = {}): CopperItem[] {
  const { between, near, at, box } = options;
  const items = copperItems(board).filter((item) => item.net !== null);
  if (at || box) {
    const wanted = nets && new Set(nets);
    return items.filter((item) => (!wanted || wanted.has(item.net!)) && touchesArea(item, options));
  }
  if (between) {
    const [a, b] = between.map((name) => {
      const { pads, ...reached } = reachedBy(board, (pad) => `${pad.ref}.${pad.number}` === name, nets);
      if (pads.length + reached.former.size === 0) throw new EditError(`rip_up: no pad ${name} on ${namesOf(nets)}.`);
      return reached;
    }) as [Reached, Reached];
    const isOn = ({ own, former }: Reached, uuid: string) => own.has(uuid) || former.has(uuid);
    const joining = items.filter(({ uuid }) => isOn(a, uuid) && isOn(b, uuid));
    // Where others branch off, these stay joined.
    const serving = servingOnly(board, joining, ({ pin }) => between.includes(pin));
    const own = unique(serving.map(({ net }) => net!)).flatMap((net) => {
      const [there, taken] = [joining, serving].map((items) => items.filter((item) => item.net === net));
      return withoutBranches(board, net, between, there!, taken!);
    });
    const served = servedBy(
      board,
      {
        own: new Set(own.map(({ uuid }) => uuid)),
        left: joining.filter((item) => a.left.includes(item) || b.left.includes(item)),
        former: new Set(joining.map(({ uuid }) => uuid)),
      },
      false,
    );
    return items.filter(({ uuid }) => served.has(uuid));
  }
  if (near === undefined) return items.filter(({ net }) => nets?.includes(net!));
  const { pads, served } = servedNear(board, nets, near);
  if (pads.length + served.size === 0) throw new EditError(`rip_up: ${near} has no pad on ${namesOf(nets)}.`);
  return copperItems(board).filter(({ uuid }) => served.has(uuid));
}

/** A part's pads on some nets, and the uuids of the tracks and vias that go with `near`. */
export function servedNear(board: BoardFile, nets: readonly string[] | null, near: string) {
  const { pads, ...reached } = reachedBy(board, ({ ref }) => ref === near, nets);
  const refs = new Set([near]);
  const stranded = strandedAt(board, refs).flatMap(({ uuid, net }) => (!nets || nets.includes(net!) ? uuid : []));
  return { pads, served: new Set([...servedBy(board, withoutShared(board, reached, refs), false), ...stranded]) };
}

/**
 * Of the copper that would go between two pads of a net, what parts them. Another pad that would lose its track, or be
 * left alone, stays joined to the one that it is nearer to.
 * @param joining all that joins the two on the net
 */
function withoutBranches(
  board: BoardFile,
  net: string,
  ends: readonly [string, string],
  joining: readonly CopperItem[],
  taken: readonly CopperItem[],
): CopperItem[] {
  const { nodes, adj } = copperGraph(board, new Set([net]));
  const pins = new Map(nodes.flatMap((node) => (node.kind === "pad" ? [[node.id, node.pin] as const] : [])));
  const may = new Set(taken.map(({ uuid }) => uuid));
  const between = new Set(joining.map(({ uuid }) => uuid));
  const loses = ([id, pin]: readonly [string, string]) => {
    if ([...adj.get(id)!].some((near) => may.has(near))) return true;
    const reached = new Set([id]);
    // A set that grows while it is walked gives what was added, too.
    for (const one of reached) for (const next of adj.get(one)!) if (!may.has(next)) reached.add(next);
    return [...reached].every((one) => (pins.get(one) ?? pin) === pin);
  };
  const beside = [...pins].filter(
    ([id, pin]) => !ends.includes(pin) && [...adj.get(id)!].some((near) => between.has(near)),
  );
  const others = unique(beside.filter(loses).map(([, pin]) => pin));
  const isOn = (end: string) => [...pins.values()].includes(end);
  if (others.length === 0 || !ends.every(isOn)) return [...taken];

  const wayOf = piecesBetween(board, net, joining);
  const branches = ends.map((end) => others.flatMap((other) => wayOf(end, other) ?? []));
  const kept = new Set(
    greatest(branches, (pieces) => -sum(pieces.map(({ length }) => length)))!.map(({ item }) => item),
  );
  const gone = new Set<CopperItem>();
  const wayLeft = () => {
    const left = joining.filter((item) => !gone.has(item));
    return piecesBetween(board, net, left)(...ends);
  };
  for (let way = wayLeft(); way; way = wayLeft()) {
    const parting = way.flatMap(({ item }) => (may.has(item.uuid) && !kept.has(item) ? item : []));
    // The two are joined over what others need.
    if (parting.length === 0) return [...taken];
    for (const item of parting) gone.add(item);
  }
  return withHanging(board, [...gone], false).filter(({ uuid }) => may.has(uuid));
}

/** Some tracks and vias, by their uuids, each with what leads on from it up to the nearest pads and branches. */
export function stretches(board: BoardFile, uuids: readonly string[]): CopperItem[] {
  const items = copperItems(board);
  const copper = groupBy(items, ({ net }) => net);
  const pads = groupBy(padsOf(board), ({ net }) => net);
  const areOn = (one: { layers: string[] }, other: { layers: string[] }) =>
    one.layers.some((layer) => other.layers.includes(layer));
  const others = (item: CopperItem) => copper.get(item.net)!.filter((other) => other !== item && areOn(other, item));
  const padsBelow = (item: CopperItem) => (pads.get(item.net) ?? []).filter((pad) => areOn(pad, item));
  /** Whether all that meets it does so at its ends, and no more than one item at each. */
  const isPlain = (item: CopperItem) => {
    const ends = endsOf(item);
    const meeting = [...others(item).flatMap(endsOf), ...padsBelow(item).map(({ at }) => at)];
    const met = meeting.filter((at) => toItem(at, item) <= TOUCH);
    return item.kind === "via" ? met.length <= 2 : met.every((at) => ends.some((end) => distance(end, at) <= TOUCH));
  };
  const gone = new Set(items.filter(({ uuid }) => uuids.includes(uuid)));
  // A set that grows while it is walked gives what was added, too.
  for (const item of gone) {
    const most = item.kind === "via" ? 2 : 1;
    for (const end of endsOf(item)) {
      const next = others(item).filter((other) => toItem(end, other) <= TOUCH);
      const isOnPad = padsBelow(item).some(({ shape }) => shapeDistance(shape, end) === 0);
      if (!isOnPad && next.length <= most) for (const other of next) if (isPlain(other)) gone.add(other);
    }
  }
  return items.filter((item) => gone.has(item));
}

/** Among so many pads nearest to it on each of its sides those are looked for between which an item goes. */
const NEAREST = 2;

/**
 * Two pads, as REF.PIN, between which a removal takes some track or via of a net, with the least that goes then. Null
 * where it joins no pads, or not alone.
 */
export function removalOf(board: BoardFile, { net, uuid }: Pick<CopperItem, "net" | "uuid">) {
  const { nodes, adj } = copperGraph(board, new Set([net!]));
  const pins = new Map(nodes.flatMap((node) => (node.kind === "pad" ? [[node.id, node.pin] as const] : [])));
  const seen = new Set([uuid]);
  const sides = [...adj.get(uuid)!].flatMap((next) => {
    if (seen.has(next)) return [];
    const side = new Set([next]);
    // A set that grows while it is walked gives what was added, too: the nearest comes first.
    for (const one of side) for (const near of adj.get(one)!) if (near !== uuid) side.add(near);
    for (const one of side) seen.add(one);
    const found = unique([...side].flatMap((id) => pins.get(id) ?? [])).slice(0, NEAREST);
    return found.length > 0 ? [found] : [];
  });
  if (sides.length !== 2) return null;
  const ways = sides[0]!.flatMap((from) =>
    sides[1]!.flatMap((to) => {
      const between: [string, string] = [from, to];
      // A part may have several pads of one number.
      return from === to ? [] : { between, copper: ripUpSet(board, [net!], { between }) };
    }),
  );
  const taking = ways.filter(({ copper }) => copper.some((item) => item.uuid === uuid));
  return greatest(taking, ({ copper }) => -copper.length) ?? null;
}

/** The same for some tracks and vias, each of them once; `left` are those that go between no two pads. */
export function removalsOf(board: BoardFile, items: readonly CopperItem[]) {
  const removals: NonNullable<ReturnType<typeof removalOf>>[] = [];
  const left: CopperItem[] = [];
  for (const item of items) {
    if (removals.some(({ copper }) => copper.some(({ uuid }) => uuid === item.uuid))) continue;
    const removal = removalOf(board, item);
    if (removal) removals.push(removal);
    else left.push(item);
  }
  return { removals, left };
}

/** The other pads, as REF.PIN, that the shortest way of tracks from one pad to another leads over. */
export function padsOnWay(board: BoardFile, [from, to]: readonly [string, string]): string[] {
  const nets = padsOf(board).flatMap(({ ref, number, net }) => (`${ref}.${number}` === from ? (net ?? []) : []));
  const { nodes, adj } = copperGraph(board, new Set(nets));
  const pins = new Map(nodes.flatMap((node) => (node.kind === "pad" ? [[node.id, node.pin] as const] : [])));
  const ways = new Map<string, string[]>([...pins].flatMap(([id, pin]) => (pin === from ? [[id, []]] : [])));
  // A map's iteration takes in what is added meanwhile, so this is the search's queue.
  for (const [id, way] of ways) {
    const pin = pins.get(id);
    if (pin === to) return way;
    const passed = pin === undefined || pin === from ? way : [...way, pin];
    for (const next of adj.get(id)!) if (!ways.has(next)) ways.set(next, passed);
  }
  return [];
}

/**
 * The items, in file order, with the last bits of their ways that lie whole on a pad, and lead on to its centre: these
 * touch the pad alone, and join nothing that it doesn't.
 */
function withTips(board: BoardFile, items: readonly CopperItem[]): CopperItem[] {
  const nets = new Set(items.map(({ net }) => net));
  const pads = padsOf(board).filter(({ net }) => nets.has(net));
  const ending = new Map<string, CopperItem[]>();
  for (const item of copperItems(board)) {
    if (item.kind === "via" || !nets.has(item.net)) continue;
    for (const end of endsOf(item)) ending.set(`${end}`, [...(ending.get(`${end}`) ?? []), item]);
  }
  const leadsIn = ({ net, layers, points }: CopperItem, from: Point) =>
    pads.some(
      ({ at, shape, ...pad }) =>
        pad.net === net &&
        layers.some((layer) => pad.layers.includes(layer)) &&
        points.every((point) => shapeDistance(shape, point) === 0 && distance(point, at) <= distance(from, at)),
    );
  const gone = new Set(items);
  // A set that grows while it is walked gives what was added, too.
  for (const last of gone)
    for (const end of endsOf(last))
      for (const next of ending.get(`${end}`) ?? []) {
        const isOn = next.net === last.net && next.layers.some((layer) => last.layers.includes(layer));
        if (isOn && !gone.has(next) && leadsIn(next, end)) gone.add(next);
      }
  return copperItems(board).filter((item) => gone.has(item));
}

const namesOf = (nets: readonly string[] | null) => nets?.join(", ") || "any net";

/**
 * The tracks and vias that go when some parts move, by their uuids. What joins other parts' pads stays,
 * also where it does so over the parts' own pads, unless `throughPads` is false, or is of another net and
 * has a corner or a via on these.
 */
export function copperServing(board: BoardFile, refs: ReadonlySet<string>, throughPads = true): ReadonlySet<string> {
  const reached = reachedBy(board, ({ ref }) => refs.has(ref), null);
  const served = servedBy(board, withoutShared(board, reached, refs, throughPads), true);
  return new Set([...served, ...strandedAt(board, refs).map(({ uuid }) => uuid)]);
}

/**
 * What led from others over some parts' pads, and leads nowhere once these have moved and some of it is cut, with what
 * is cut, by their uuids. `mayGo` tells which may.
 */
export function copperCutOff(
  board: BoardFile,
  refs: ReadonlySet<string>,
  cut: ReadonlySet<string>,
  mayGo: (item: CopperItem) => boolean,
): string[] {
  const nets = unique(copperItems(board).flatMap(({ uuid, net }) => (cut.has(uuid) ? (net ?? []) : [])));
  const { own } = reachedBy(board, ({ ref }) => refs.has(ref), nets);
  const items = copperItems(board).filter(({ uuid }) => own.has(uuid));
  const isOwn = ({ pin }: { pin: string }) => refs.has(pin.slice(0, pin.lastIndexOf(".")));
  return servingOnly(board, items, isOwn, true, cut, mayGo).map(({ uuid }) => uuid);
}

/**
 * The tracks and vias that lead nowhere since the pads of some parts lie elsewhere, as with another footprint: on their
 * way they cross such a pad of another net, or they end loose between a part's pads.
 */
function strandedAt(board: BoardFile, refs: ReadonlySet<string>): CopperItem[] {
  const pads = padsOf(board).filter(({ ref, type }) => refs.has(ref) && type !== "np_thru_hole");
  const seeds = [...groupBy(pads, ({ ref }) => ref).values()].flatMap((own) => strayCopper(board, own));
  if (seeds.length === 0) return [];
  const loose = looseCopper(board, unique(seeds.flatMap(({ net }) => net ?? [])), new Set());
  const gone = new Set(loose.filter(({ uuid }) => seeds.some((seed) => seed.uuid === uuid)));
  const joins = (a: CopperItem, b: CopperItem) =>
    a.net === b.net && endsOf(a).some((end) => endsOf(b).some((other) => samePoint(end, other)));
  // A set that grows while it is walked gives what was added, too.
  for (const item of gone) for (const next of loose) if (joins(item, next)) gone.add(next);
  return [...gone];
}

/**
 * What crosses one of a part's pads on another net, and tracks that end between them on no pad and no other copper of
 * their net. A large part has others between its pads, whose own tracks may not be done yet: the nearest pad tells.
 */
function strayCopper(board: BoardFile, pads: readonly BoardPad[]): CopperItem[] {
  const nets = new Set(pads.map(({ net }) => net));
  const { x1, y1, x2, y2 } = boxOf(pads.flatMap(({ box }) => boxCorners(box)));
  const there = copperItems(board).filter((item) => item.net !== null && touchesArea(item, { box: [x1, y1, x2, y2] }));
  const isNearest = ({ layers }: CopperItem, end: Point) => {
    const beside = padsOf(board).filter((pad) => layers.some((layer) => pad.layers.includes(layer)));
    return pads.includes(greatest(beside, ({ shape }) => -shapeDistance(shape, end))!);
  };
  const isLoose = (item: CopperItem, end: Point) =>
    item.kind !== "via" &&
    boxHolds({ x1, y1, x2, y2 }, end) &&
    !there.some(
      (other) => other !== item && other.net === item.net && endsOf(other).some((at) => samePoint(at, end)),
    ) &&
    !pads.some(({ shape }) => touchesPad(end, item.width, shape)) &&
    isNearest(item, end);
  const crosses = ({ net, layers, points, width }: CopperItem, pad: BoardPad) => {
    if (pad.net === net || !layers.some((layer) => pad.layers.includes(layer))) return false;
    const lines = points.length === 1 ? [points] : points.slice(1).map((end, i) => [points[i]!, end]);
    return shapeGap(pad.shape, { parts: lines.map((pts) => ({ pts, radius: width / 2 })) }) === 0;
  };
  return there.filter(
    (item) =>
      (nets.has(item.net) && endsOf(item).some((end) => isLoose(item, end))) || pads.some((pad) => crosses(item, pad)),
  );
}

/** What some pads reach without passing another. */
interface Reached {
  /** The copper of their own nets. */
  own: Set<string>;
  /** Copper with another net's name that ends on them: a pad that moves to another net leaves the old one's behind. */
  left: CopperItem[];
  /** That, and what it leads to. */
  former: Set<string>;
}

/** Of the parts' own nets only what serves these parts alone, and no rail on which others hang, too. */
function withoutShared(board: BoardFile, reached: Reached, refs: ReadonlySet<string>, throughPads = false): Reached {
  const items = copperItems(board).filter(({ uuid }) => reached.own.has(uuid));
  const own = servingOnly(board, items, ({ pin }) => refs.has(pin.slice(0, pin.lastIndexOf("."))), throughPads);
  return { ...reached, own: new Set(own.map(({ uuid }) => uuid)) };
}

/** Null stands for all nets. `pads` are those on the nets. */
function reachedBy(
  board: BoardFile,
  isMeant: (pad: BoardPad) => boolean,
  nets: readonly string[] | null,
): Reached & { pads: BoardPad[] } {
  const isOn = (net: string | null) => !nets || (net !== null && nets.includes(net));
  const all = padsOf(board).filter(isMeant);
  const pads = all.filter(({ net }) => isOn(net));
  const graph = copperGraph(board, new Set(pads.flatMap(({ net }) => net ?? [])));
  const pins = unique(pads.map(({ ref, number }) => `${ref}.${number}`));
  const left = leftOn(all, copperItems(board)).filter(({ net }) => isOn(net));
  const others = copperGraph(board, new Set(left.flatMap(({ net }) => net ?? [])));
  return {
    pads,
    own: new Set(pins.flatMap((pin) => [...reach(graph, pin)])),
    left,
    former: new Set(left.flatMap(({ uuid }) => [uuid, ...reach(others, uuid)])),
  };
}

/** Of what a former net has left goes what would lead nowhere else; `looseOnly` keeps all that joins other pads. */
function servedBy(board: BoardFile, { own, left, former }: Reached, looseOnly: boolean): Set<string> {
  const hanging = withHanging(board, left, looseOnly);
  const served = new Set([...own, ...hanging.flatMap(({ uuid }) => (former.has(uuid) ? uuid : []))]);
  const items = copperItems(board).filter(({ uuid }) => served.has(uuid));
  return new Set(withTips(board, items).map(({ uuid }) => uuid));
}

/** The tracks and vias that end on pads, but on none that has their net. */
function leftOn(pads: readonly BoardPad[], items: readonly CopperItem[]): CopperItem[] {
  const index = new SpatialIndex<BoardPad>();
  for (const pad of pads) if (pad.type !== "np_thru_hole") index.add(pad, pad.box, pad.layers);
  return items.filter((item) => {
    const { net, layers, width } = item;
    const met = endsOf(item).flatMap((end) =>
      layers.flatMap((layer) =>
        index.near(end, width / 2 + TOUCH, layer).filter(({ shape }) => touchesPad(end, width, shape)),
      ),
    );
    return met.length > 0 && met.every((pad) => net === null || pad.net !== net);
  });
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

/**
 * The ids of the teardrops that hang on items about to be removed. Only KiCad makes new ones. All those of a pad or via
 * touch each track's end there; one that another track runs through stays.
 */
export function teardropsOn(board: BoardFile, items: readonly CopperItem[]): string[] {
  const going = new Set(items.map(({ uuid }) => uuid));
  const nets = new Set(items.map(({ net }) => net));
  const staying = copperItems(board).filter(({ uuid, net }) => nets.has(net) && !going.has(uuid));
  return zones(board).flatMap(({ uuid, teardrop, net, layers, outline, node }) => {
    const polygon = teardrop && net !== null ? outline.find((points) => points.length >= 3) : undefined;
    if (!polygon) return [];
    const isOn = (item: CopperItem) => item.net === net && item.layers.some((layer) => layers.includes(layer));
    const touching = items.filter((item) => isOn(item) && liesIn(item, polygon));
    const isAnothers =
      touching.every((item) => item.kind !== "via" && !runsThrough(item, polygon)) &&
      staying.some((item) => isOn(item) && runsThrough(item, polygon));
    return touching.length > 0 && !isAnothers ? uuid || `@${node.start}` : [];
  });
}

function liesIn({ kind, points, width }: CopperItem, polygon: readonly Point[]): boolean {
  if (points.some((point) => pointInPolygon(point, [...polygon]))) return true;
  return kind === "via" && polygon.some((corner) => distance(corner, points[0]!) <= width / 2 + 0.01);
}

function runsThrough({ kind, points, width }: CopperItem, polygon: readonly Point[]): boolean {
  const middle = centreOf(boxOf(polygon));
  return kind !== "via" && points.slice(1).some((point, i) => segmentDistance(middle, points[i]!, point) <= width / 2);
}
