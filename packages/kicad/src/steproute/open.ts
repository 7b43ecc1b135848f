// What a routing step still has to draw: its open connections, and those of them that run as a pair.
import { areaOf, type Box, boxCorners, boxesMeet, grow } from "@gavrovesk/protocol/box";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest, groupBy, sum } from "@gavrovesk/protocol/lists";
import { clamp, naturalOrder } from "@gavrovesk/protocol/order";
import { distance, lineLength, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { type BoardFile, shapeDistance } from "../board.js";
import {
  type Apart,
  type FillItem,
  filledArea,
  floatingPours,
  islandsByNet,
  isPour,
  linksBetween,
  type NetItem,
  type PadItem,
  type UnroutedLink,
} from "../connectivity.js";
import { boardOutline, boxOf, polygonArea } from "../geometry.js";
import { roundPoint } from "../route/points.js";
import { fillHolds, someEdge } from "../spatial.js";
import { planeAreas, pours } from "../zones.js";
import { branchWidth, isTooMuch, onBranches } from "./branches.js";
import { endsBeside, farFill, gapOf, nearestEnds, offPlane, padEnd, wayOut } from "./ends.js";
import { inLine } from "./inline.js";
import { directWays, isCapacitor } from "./pincap.js";
import { isForeign, ROUND, sizeOf } from "./search.js";
import { widthsBetween } from "./stood.js";
import { byCurrent, carrying, thinAmong } from "./thin.js";
import type {
  ConnectionEnd,
  Ends,
  FailedConnection,
  FilledArea,
  PairSize,
  Plane,
  RouteStepSpec,
  StepConnection,
} from "./types.js";

/** Each net's plane. */
export type Planes = ReadonlyMap<string, Plane>;

/** An open link of a coupled pair. */
export interface PairConnection extends Pick<PairSize, "width" | "gap" | "skew" | "mayPart"> {
  nets: [p: string, n: string];
  /** P's pad and N's, both on one part. */
  a: [string, string];
  b: [string, string];
  /** Of P's link, in mm. */
  length: number;
}

/** The reference in a pad's name. */
export const refOf = (pad: string): string => pad.slice(0, pad.lastIndexOf("."));

/** The planes of some nets. A net whose zones are not filled has none. */
export function planes(board: BoardFile, nets: readonly string[]): Planes {
  const found = new Map<string, Plane>();
  for (const zone of pours(board)) {
    if (!nets.includes(zone.net)) continue;
    const fills = [...zone.fills].flatMap(([layer, polygons]) => polygons.map((polygon) => ({ layer, polygon })));
    if (fills.length > 0) found.set(zone.net, [...(found.get(zone.net) ?? []), ...fills]);
  }
  return found;
}

/** A zone that fills less of the board than this is no plane: it carries a supply from part to part. */
const PLANE_SHARE = 0.25;
/** How many times its length a track of another net counts there. */
const IN_SUPPLY = 8;
/** The same in the areas of a net that such a track has cut apart. */
const IN_SPARED = 50;

/**
 * The filled areas that a track of another net would cut in two. The small pieces of a plane are none,
 * unless its net is to be spared.
 */
export function areasOn(board: BoardFile, outline: Box | null, spared: readonly string[] = []): FilledArea[] {
  const least = PLANE_SHARE * (outline ? areaOf(outline) : 0);
  // Once some nets are to be spared, the others' areas count more than that, too.
  const price = spared.length === 0 && { cost: IN_SUPPLY };
  return pours(board).flatMap(({ net, fills }) => {
    const isSpared = spared.includes(net);
    const priced = isSpared ? { cost: IN_SPARED, isClosed: true } : price;
    return [...fills].flatMap(([layer, polygons]) =>
      isSpared || polygons.reduce((sum, polygon) => sum + polygonArea(polygon), 0) < least
        ? polygons.map((polygon) => ({ net, layer, polygon, box: boxOf(polygon), ...priced }))
        : [],
    );
  });
}

/** Whether a net's zones fill most of every one of some layers, so that no way leads round them. */
export function coversAll(board: BoardFile, net: string, layers: readonly string[]): boolean {
  const { box } = boardOutline(board);
  const filled = planeAreas(board);
  return box !== null && layers.every((layer) => (filled.get(`${net} ${layer}`) ?? 0) >= areaOf(box) / 2);
}

/** Whether a step serves a pad. */
export const serves = ({ refs, cutOff }: RouteStepSpec, pad: string) =>
  cutOff ? cutOff.includes(pad) : refs.length === 0 || refs.includes(refOf(pad));
const takes = (spec: RouteStepSpec, { net, a, b }: UnroutedLink) =>
  spec.moved?.includes(net) || serves(spec, a) || serves(spec, b);

/** How far off the parts are that a net which makes room is led to in its turn, in mm. */
const BY_PIN = 3;

/**
 * The step's open connections, the shortest first; but long ways of nets that make room come
 * after what they make it for.
 */
export function connections(board: BoardFile, spec: RouteStepSpec, planes: Planes): StepConnection[] {
  const open = [...islandsByNet(board, spec.nets)].flatMap(([net, islands]) => {
    const plane = planes.get(net);
    if (plane && spec.ahead) return dropsAhead(board, spec, net, islands);
    if (plane) {
      const isThin = thinAmong(spec, net, islands.flat());
      const parts = islands.map((items) => (spec.cutOff ? [items] : byCurrent(spec, items, isThin)));
      const thinlyJoined = new Set(parts.flatMap(([, ...others]) => others));
      const open = toPlane(board, spec, { net, islands: parts.flat(), plane, thinlyJoined });
      return open.map((each) => {
        const piece = parts.flat().find((items) => items.some(({ kind, id }) => kind === "pad" && id === each.a.name));
        const thinner = piece && !each.width ? branchWidth(spec, net, [piece]) : undefined;
        return { ...asStood(spec, each), ...(thinner && { thinner }) };
      });
    }
    return links(board, spec, net, islands);
  });
  const wanted = spec.cutOff ? open.filter(({ b, orDrop }) => !b || orDrop) : open;
  const comesFirst = ({ a, b }: StepConnection) => Number(isFirst(spec, a.name, b?.name));
  const isHard = ({ net, a, b }: StepConnection) =>
    Number(spec.hard?.includes(linkName({ net, from: a.name, to: b?.name ?? "" })) ?? false);
  const waits = ({ net, length }: StepConnection) => Number(length > BY_PIN && !!spec.moved?.includes(net));
  return wanted.sort(
    (one, other) =>
      comesFirst(other) - comesFirst(one) ||
      isHard(other) - isHard(one) ||
      waits(one) - waits(other) ||
      one.length - other.length ||
      naturalOrder(one.net, other.net) ||
      naturalOrder(one.a.name, other.a.name) ||
      naturalOrder(one.b?.name ?? "", other.b?.name ?? ""),
  );
}

/** The same whichever end comes first, and of a drop whether it names its plane or not. */
export const linkName = ({ net, from, to }: Pick<FailedConnection, "net" | "from" | "to">): string =>
  [net, ...[from, to || `the ${net} plane`].sort()].join(" ");

/**
 * Counts a way across the return currents of other nets as much longer as the way round them is, as far as the router
 * goes round: no way goes round those that one of its ends lies in. A pair's links stay the shortest, by which both
 * its nets join the same parts.
 */
function roundReturns(spec: RouteStepSpec, net: string): Apart | undefined {
  const areas = (spec.returns ?? []).filter((area) => isForeign(area, net));
  if (areas.length === 0 || sizeOf(spec, net).padsOnly) return undefined;
  return (a, b) => {
    const way = boxOf([a, b]);
    const crossed = areas.filter(
      ({ box, polygon }) =>
        boxesMeet(box, way) &&
        someEdge(polygon, way, (c, d) => segmentsCross(a, b, c, d)) &&
        ![a, b].some((end) => fillHolds(polygon, end)),
    );
    const longest = Math.max(distance(a, b), ...crossed.map(({ box }) => lengthRound(box, a, b)));
    return Math.min(longest, distance(a, b) + ROUND);
  };
}

/**
 * How long the shortest way from one point to another is that leads round a box by its corners; infinite from within.
 */
function lengthRound(box: Box, a: Point, b: Point): number {
  const [topLeft, topRight, bottomRight, bottomLeft] = boxCorners(box) as [Point, Point, Point, Point];
  const isClear = (from: Point, to: Point) =>
    !segmentsCross(from, to, topLeft, bottomRight) && !segmentsCross(from, to, topRight, bottomLeft);
  const corners = boxCorners(grow(box, CLEAR));
  const ways = corners.flatMap((corner, i) => {
    const [next, last] = [corners[(i + 1) % 4]!, corners[(i + 3) % 4]!];
    return [[corner], [corner, next], [corner, last]].map((between) => [a, ...between, b]);
  });
  const clear = ways.filter((way) => way.slice(1).every((to, i) => isClear(way[i]!, to)));
  return Math.min(...clear.map(lineLength));
}

/** How far off an area a way round it runs, in mm. */
const CLEAR = 0.2;

/**
 * Joins a supply's pins to the capacitors beside them before all else: these are of no use by a way round through
 * others. What comes from other parts meets the capacitor first, unless it would go much farther for that.
 */
function toCapacitors(spec: RouteStepSpec, net: string, pieces: readonly NetItem[][], apart: Apart = distance): Apart {
  if (!sizeOf(spec, net).decoupled) return apart;
  const others = withoutTaps(spec, pieces);
  const served = others.flat().flatMap((pin) => {
    const capacitor = pin.kind === "pad" && capacitorBeside(others, [], pin);
    return capacitor ? { part: refOf(pin.id), at: pin.at, capacitor: capacitor.at } : [];
  });
  // A pin runs to the next one where that stands between it and their capacitor.
  const isBehind = ({ part, at, capacitor }: (typeof served)[number]) =>
    served.some((other) => {
      const isNext = other.part === part && other.capacitor === capacitor;
      return isNext && Math.max(distance(other.at, at), distance(other.at, capacitor)) < distance(at, capacitor);
    });
  const beside = new Map(served.flatMap((pin) => (isBehind(pin) ? [] : [[pin.at, pin.capacitor]])));
  const partOf = new Map(served.map(({ at, part }) => [at, part]));
  return (a, b) => {
    if (beside.get(a) === b || beside.get(b) === a) return 0;
    return apart(a, b) + (partOf.get(a) === partOf.get(b) ? 0 : PAST_CAPACITOR);
  };
}

/** How much farther off than it is a pin counts that has a capacitor, in mm. */
const PAST_CAPACITOR = 2;

const withoutTaps = ({ taps }: RouteStepSpec, pieces: readonly NetItem[][]): NetItem[][] =>
  taps ? pieces.map((items) => items.filter(({ id }) => !taps.has(id))) : [...pieces];

/**
 * Whether tracks of a net may begin on its copper beside its pads: an earlier one of the step's may move away, and the
 * nearest copper may be where no way was found.
 */
const staysPut = (spec: RouteStepSpec, net: string): boolean =>
  !spec.blocked?.has(net) && !spec.earlier?.routes.some((route) => route.net === net);

/** Whether they may end there, too: a line with an impedance would branch. */
const endsOnCopper = (spec: RouteStepSpec, net: string): boolean => !sizeOf(spec, net).padsOnly && staysPut(spec, net);

/** Whether a net runs beside another from pad to pad. */
export const isPaired = ({ pairs = [] }: RouteStepSpec, net: string): boolean =>
  pairs.some(({ nets }) => nets.includes(net));

/** The pieces of a net by the places of their pads. */
type PieceAt = ReadonlyMap<Point, NetItem[]>;

/** Counts two pads as near as the copper that they are joined to, so that a net goes on from what is drawn of it. */
function byCopper(spec: RouteStepSpec, net: string, pieceAt: PieceAt, apart: Apart): Apart {
  const pieces = new Set(pieceAt.values());
  if (!endsOnCopper(spec, net) || [...pieces].every((items) => items.every(({ kind }) => kind === "pad"))) return apart;
  const gapsFrom = new Map([...pieces].map((items) => [items, new Map<NetItem[], number>()]));
  return (a, b) => {
    const [one, other] = [pieceAt.get(a)!, pieceAt.get(b)!];
    const gaps = gapsFrom.get(one)!;
    const gap = gaps.get(other) ?? gapOf([one, other], sizeOf(spec, net).width);
    gaps.set(other, gap);
    return Math.min(gap, apart(a, b));
  };
}

/** How near to the ends of a blocked link another one's are blocked like them, in mm. */
const BLOCKED = 5;
/** How much longer a link may be that leads round it, in mm. */
const ELSEWHERE = 30;

/** Whether a link is one that found no way, or lies beside one. */
export const isBlocked = ({ blocked }: RouteStepSpec, net: string, a: Point, b: Point): boolean =>
  (blocked?.get(net) ?? []).some(([from, to]) =>
    [
      [a, b],
      [b, a],
    ].some(([one, other]) => distance(one!, from) <= BLOCKED && distance(other!, to) <= BLOCKED),
  );

const elsewhere = (spec: RouteStepSpec, net: string, apart: Apart = distance): Apart =>
  spec.blocked?.has(net) ? (a, b) => apart(a, b) + (isBlocked(spec, net, a, b) ? ELSEWHERE : 0) : apart;

/** So much farther off count pads that no current is to run on by, and the wrong ones for them to leave from, in mm. */
const LAST = 1000;

/** Leaves the taps of a net to the last, so that each hangs on those pads that carry its current. */
function tapsLast({ taps }: RouteStepSpec, pieces: readonly NetItem[][]): (apart: Apart) => Apart {
  const pads = pieces.flatMap((items) => items.filter((item) => item.kind === "pad"));
  if (!taps || !pads.some(({ id }) => taps.has(id))) return (apart) => apart;
  const names = new Map(pads.map(({ at, id }) => [at, id]));
  const isWrong = (from: readonly string[] = [], other: string) => from.length > 0 && !from.includes(other);
  return (apart) => (a, b) => {
    const [one, other] = [names.get(a)!, names.get(b)!];
    if (!taps.has(one) && !taps.has(other)) return apart(a, b);
    return apart(a, b) + (isWrong(taps.get(one), other) || isWrong(taps.get(other), one) ? 2 * LAST : LAST);
  };
}

/** Whether a way from one pad to another is asked for before all else. */
export const isFirst = ({ first = [] }: RouteStepSpec, one = "", other = "") =>
  one !== other && [one, other].every((name) => first.includes(name)) && [one, other].includes(first[0]!);

/** Links those pads before all others. */
function firstJoined(spec: RouteStepSpec, pieces: readonly NetItem[][], apart: Apart): Apart {
  const asked = pieces.flat().filter(({ kind, id }) => kind === "pad" && spec.first?.includes(id));
  const names = new Map(asked.flatMap((item) => (item.kind === "pad" ? [[item.at, item.id]] : [])));
  return names.size > 0 ? (a, b) => (isFirst(spec, names.get(a), names.get(b)) ? -1 : apart(a, b)) : apart;
}

/** Where a link that found no way begins and ends, if its net's pieces may be linked elsewhere. */
export const endsToAvoid = (spec: RouteStepSpec, { net, a, b }: StepConnection): Ends | undefined =>
  b && !b.onto && !sizeOf(spec, net).padsOnly ? [a.at, b.at] : undefined;

/** The connections between the pieces of a net, each where the two that it joins are nearest. */
function links(board: BoardFile, spec: RouteStepSpec, net: string, joined: readonly NetItem[][]): StepConnection[] {
  const isThin = thinAmong(spec, net, joined.flat());
  const islands = joined.flatMap((items) => byCurrent(spec, items, isThin));
  const pieceAt: PieceAt = new Map(
    islands.flatMap((items) => items.flatMap((item) => (item.kind === "pad" ? [[item.at, items]] : []))),
  );
  const sides = new Map(islands.flat().flatMap((item) => (item.kind === "pad" ? [[item.at, item.layers]] : [])));
  const endAt = (name: string, at: Point) => padEnd(board, name, at, sides.get(at));
  const joinedBy = ({ from, to }: UnroutedLink): Pieces => [pieceAt.get(from)!, pieceAt.get(to)!];
  const withTaps = tapsLast(spec, islands);
  const onBranch = onBranches(spec, net, islands);
  const inTurn = (apart: Apart) =>
    firstJoined(spec, islands, withTaps(branchesLast(spec, net, pieceAt, onBranch, apart)));
  const along = inLine(board, spec, net) ?? roundReturns(spec, net);
  const apart = inTurn(elsewhere(spec, net, toCapacitors(spec, net, islands, along)));
  // Whichever copper brings two pieces near, their nearest pads tell which parts the link serves.
  const missing = linksBetween(net, islands, inTurn(byCopper(spec, net, pieceAt, apart))).flatMap((link) =>
    linksBetween(net, joinedBy(link), apart),
  );
  const taken = missing.filter((link) => takes(spec, link));
  const joins = taken.map(joinedBy);
  const feeding = (items: NetItem[]) => carrying(spec, items, isThin);
  // Nobody draws a way out for what lies beside a pad.
  const farthest = greatest(taken, ({ length }) => length);
  return taken.map((link, i) => {
    const pads: [ConnectionEnd, ConnectionEnd] = [endAt(link.a, link.from), endAt(link.b, link.to)];
    const thin = thinTo(spec, link, joins, i);
    const usual = thin ?? sizeOf(spec, net).width;
    const isJoined = joined.some((items) => joins[i]!.every(([first]) => items.includes(first!)));
    const both = joins[i]!.map((piece) => [...sideOf(joins, i, piece)].flat());
    const thinner = thin === undefined ? branchWidth(spec, net, both) : undefined;
    const from = (piece: NetItem[]) => {
      const items = feeding(piece);
      const left = items.filter((item) => (onBranch.get(item) ?? usual) >= (thinner ?? usual));
      return left.length > 0 ? left : items;
    };
    const pieces = thin === undefined ? joins[i]!.map(from) : joins[i]!;
    const onPads = !endsOnCopper(spec, net) || isSensed(spec, link) || isFirst(spec, link.a, link.b);
    const vias = viasOver(spec, net, joins, i);
    const atWidth = (width: number | undefined) => {
      const own = {
        ...{ net, ...(width !== undefined && { width }), ...(isJoined && { isThin: true }) },
        ...(vias !== undefined && { vias }),
      };
      if (onPads) return { ...own, a: pads[0], b: pads[1], length: link.length };
      const [a, b] = nearestEnds(board, pads, pieces as Pieces, width ?? usual);
      return { ...own, a, b, length: round3(distance(a.at, b.at)) };
    };
    const nearest = atWidth(thin);
    const wider = widthsBetween(spec.stood?.get(net), link.a, link.b, usual).map(atWidth);
    // A single line with an impedance goes on there, too: a via from which nothing else leads is no branch.
    const isOut = (link === farthest || isSensed(spec, link)) && staysPut(spec, net) && !isPaired(spec, net);
    const meant = isOut ? fromWaysOut(spec, nearest, joins, i, from) : undefined;
    const direct = thin === undefined && wider.length === 0 ? directWays(spec, net, pads) : [];
    return {
      ...{ ...nearest, ...(meant && { meant }), ...(wider.length > 0 && { wider }), ...(thinner && { thinner }) },
      ...(direct.length > 0 && { direct }),
    };
  });
}

type Pieces = [NetItem[], NetItem[]];

/**
 * Whether a link leads to what measures a supply from where it is to do so: elsewhere on its copper, loads come
 * between.
 */
const isSensed = (spec: RouteStepSpec, { a, b }: Pick<UnroutedLink, "a" | "b">): boolean =>
  leavesFrom(spec, a, b) || leavesFrom(spec, b, a);

/** Whether a tap's line is to begin at a pad. */
export const leavesFrom = ({ taps }: RouteStepSpec, tap: string, pad: string): boolean =>
  taps?.get(tap)?.includes(pad) ?? false;

/** A connection of a net with a plane, also as wide as the tracks that stood there. */
function asStood(spec: RouteStepSpec, connection: StepConnection): StepConnection {
  const { net, a, b } = connection;
  const to = b && !b.onto ? b.name : "";
  const widths = widthsBetween(spec.stood?.get(net), a.name, to, sizeOf(spec, net).width);
  return widths.length > 0 ? { ...connection, wider: widths.map((width) => ({ ...connection, width })) } : connection;
}

/** The width of a link on one side of which all pads are taps for which a thin track will do. */
function thinTo(spec: RouteStepSpec, { a, b }: UnroutedLink, joins: readonly Pieces[], own: number) {
  const widths = [a, b].flatMap((pad, i) => {
    if (!spec.thin?.has(pad)) return [];
    const side = [...sideOf(joins, own, joins[own]![i]!)].flat().filter((item) => item.kind === "pad");
    return thinFrom(spec, side) ?? [];
  });
  return widths.length > 0 ? Math.min(...widths) : undefined;
}

/** Leaves it to the last to lead on from there what wants more. */
function branchesLast(
  spec: RouteStepSpec,
  net: string,
  pieceAt: PieceAt,
  onBranch: ReadonlyMap<NetItem, number>,
  apart: Apart,
): Apart {
  if (onBranch.size === 0) return apart;
  const branchAt = new Map([...onBranch].flatMap(([item, width]) => (item.kind === "pad" ? [[item.at, width]] : [])));
  const isWrong = (a: Point, b: Point) => {
    const branch = branchAt.get(a);
    return branch !== undefined && isTooMuch(spec, net, pieceAt.get(b)!, branch);
  };
  return (a, b) => apart(a, b) + (isWrong(a, b) || isWrong(b, a) ? LAST : 0);
}

/** How many vias what can flow over a link fills, where less flows to one side of it than its net carries. */
function viasOver(spec: RouteStepSpec, net: string, joins: readonly Pieces[], own: number): number | undefined {
  const all = sizeOf(spec, net).vias ?? 1;
  if (all === 1 || !spec.mostVias) return undefined;
  const sides = joins[own]!.map((piece) => {
    const pads = [...sideOf(joins, own, piece)].flat().filter((item) => item.kind === "pad");
    return sum(pads.map(({ id }) => spec.mostVias!.get(id) ?? all));
  });
  const most = Math.max(1, Math.ceil(Math.min(...sides) - 1e-9));
  return most < all ? most : undefined;
}

/** The pieces that hang on one of a link's two once the other links are drawn, itself among them. */
function sideOf(joins: readonly Pieces[], own: number, piece: NetItem[]): ReadonlySet<NetItem[]> {
  const side = new Set([piece]);
  const others = joins.filter((_, i) => i !== own);
  // Pieces that are met on the way are walked too.
  for (const met of side) for (const join of others) if (join.includes(met)) for (const each of join) side.add(each);
  return side;
}

/** How wide a track to some joined pads is where all of them are such taps. */
function thinFrom({ thin }: RouteStepSpec, pads: readonly PadItem[]): number | undefined {
  const widths = pads.flatMap(({ id }) => thin?.get(id) ?? []);
  return widths.length === pads.length ? Math.min(...widths) : undefined;
}

/** How much longer a connection may be for a via that somebody drew for it, in mm. */
const WORTH_MEANT = 5;

/**
 * One of a net's connections from such vias, on whichever pieces the others join to its own. What measures a supply may
 * begin at one that leads to nothing else, but ends on the very pad where it is to measure.
 */
function fromWaysOut(
  spec: RouteStepSpec,
  nearest: StepConnection & { b: ConnectionEnd },
  joins: readonly Pieces[],
  own: number,
  feeding: (piece: NetItem[]) => NetItem[],
): StepConnection | undefined {
  const { a, b, length } = nearest;
  const isMeasuring = isSensed(spec, { a: a.name, b: b.name });
  const isTap = (item: NetItem) => item.kind !== "pad" || !!spec.taps?.has(item.id);
  const outOf = (piece: NetItem[], to: Point) => {
    const side = isMeasuring ? [piece].filter((items) => items.every(isTap)) : [...sideOf(joins, own, piece)];
    const found = side.flatMap((each) => wayOut(isMeasuring ? each : feeding(each), to) ?? []);
    return greatest(found, ({ at }) => -distance(at, to));
  };
  const meant = {
    ...nearest,
    ...{ a: outOf(joins[own]![0], b.at) ?? a, b: outOf(joins[own]![1], a.at) ?? b },
    ...(isMeasuring && { isMeasuring }),
  };
  const long = round3(distance(meant.a.at, meant.b.at));
  const isDrawn = meant.a !== a || meant.b !== b;
  return isDrawn && long <= length + WORTH_MEANT ? { ...meant, length: long } : undefined;
}

interface PlaneNet {
  net: string;
  islands: NetItem[][];
  plane: Plane;
  /** Those of them that only thin tracks join to others. */
  thinlyJoined: ReadonlySet<NetItem[]>;
}

/** What joins a net to its plane, and the plane's own pieces to each other. */
function toPlane(
  board: BoardFile,
  spec: RouteStepSpec,
  { net, islands, plane, thinlyJoined }: PlaneNet,
): StepConnection[] {
  const open: StepConnection[] = [];
  const viasAt = (pads: readonly PadItem[]) => viasThrough(spec, pads);
  // Only a new area asks for all that its current needs: no more than flows through its pads, once it has some.
  const vias = (pads: readonly PadItem[]) => {
    const most = sum(pads.map(({ id }) => spec.mostVias?.get(id) ?? Number.POSITIVE_INFINITY));
    const all = spec.cutOff ? 1 : (sizeOf(spec, net).vias ?? 1);
    return pads.length > 0 ? Math.max(viasAt(pads), Math.min(all, Math.ceil(most - 1e-9))) : all;
  };
  // A via joins those pieces that lie over the largest one, tracks the others.
  const floating = floatingPours(net, islands);
  const floats = ({ fills }: Piece) => fills.some(({ poly }) => floating.some(({ polygon }) => polygon === poly));
  // What reaches nothing and does not float is a scrap, for which KiCad asks no link.
  const [main, ...smaller] = piecesOf(islands).filter((piece) => !piece.items.every(isPour) || floats(piece));
  const above = new Set<NetItem[]>();
  for (const piece of smaller) {
    if (floats(piece)) continue;
    const ways = [[piece, main!] as const, [main!, piece] as const];
    const [way] = ways.flatMap(([{ pads }, { fills }]) => {
      const pad = pads.find(({ id, at }) => serves(spec, id) && fills.some(({ poly }) => fillHolds(poly, at)));
      return pad ? { pad, fills } : [];
    });
    if (!way) continue;
    above.add(piece.items);
    const inwards = piece.pads
      .filter(({ id }) => serves(spec, id))
      .flatMap((pad) => toExposed(board, [main!.items], pad, vias(piece.pads)) ?? []);
    if (inwards.length > 0) {
      open.push(inwards[0]!);
      continue;
    }
    const plane = planeOf(way.fills);
    const beside = nearestBeside(main!.pads, piece.items, way.pad.at);
    open.push({
      net,
      a: padEnd(board, way.pad.id, way.pad.at, way.pad.layers),
      length: 0,
      plane,
      beside,
      vias: vias(piece.pads),
    });
  }
  const apart = islands.filter((items) => !above.has(items) && items.some(isPour));
  const asked = linksBetween(net, apart).filter((link) => takes(spec, link));
  const isAsked = ({ pads }: Piece) => pads.some(({ id }) => asked.some(({ a, b }) => id === a || id === b));
  const beside = piecesOf(apart).filter(({ pads }) => pads.length > 0);
  for (const [i, piece] of beside.entries()) {
    if (i === 0 || !isAsked(piece)) continue;
    const larger = planeOf(beside.slice(0, i).flatMap(({ fills }) => fills));
    const pad = greatest(piece.pads, ({ at }) => -offPlane(at, larger))!;
    // Smaller ones may be led to this one.
    const pads = beside.slice(i).flatMap((each) => each.pads);
    const way = toFill(board, spec, pad, larger, vias(pads));
    const led = beside.slice(0, i).flatMap(({ items }) => items);
    open.push(withNearer(way, nearerWay(board, spec, net, { led, own: piece.items, off: way.length })));
  }
  // A name does not tell a pad: a push button has two of each number.
  const capacitors = withoutTaps(spec, islands);
  const bare = islands.flatMap((items): Bare[] => {
    const pads = items.some(isPour) ? [] : items.filter((item) => item.kind === "pad");
    const [pad] = pads
      .filter(({ id }) => serves(spec, id))
      .sort(
        (one, other) =>
          (spec.padVias?.get(other.id) ?? 0) - (spec.padVias?.get(one.id) ?? 0) || naturalOrder(one.id, other.id),
      );
    if (!pad) return [];
    const capacitor = sizeOf(spec, net).decoupled && !spec.cutOff ? capacitorBeside(capacitors, items, pad) : undefined;
    // At its via or its area, a short track may be as wide as any.
    const width = offPlane(pad.at, plane) <= WORTH ? undefined : thinFrom(spec, pads);
    return [{ pad, pads, items, capacitor, width }];
  });
  // A capacitor that has its via already has none for a large current.
  const led = bare.filter(
    ({ pads, capacitor }) => capacitor && (viasAt(pads) === 1 || bare.some(({ items }) => items.includes(capacitor))),
  );
  const others = [...beside.flatMap(({ pads }) => pads), ...bare.flatMap(({ pad, width }) => (width ? [] : pad))];
  const padsHere = islands.flat().filter((item) => item.kind === "pad");
  /** Anywhere else in the area, what flows there between its joint and the shunt would count. */
  const toShunt = ({ pads }: Bare): StepConnection | undefined => {
    const measuring = pads.find(({ id }) => !spec.cutOff && spec.measuring?.has(id));
    const ends = measuring ? padsHere.filter(({ id }) => spec.taps?.get(measuring.id)?.includes(id)) : [];
    const shunt = greatest(ends, ({ at }) => -distance(at, measuring!.at));
    if (!measuring || !shunt || pads.includes(shunt)) return undefined;
    const [a, b] = [measuring, shunt].map(({ id, at, layers }) => padEnd(board, id, at, layers));
    const width = thinFrom(spec, pads);
    return { net, a: a!, b: b!, length: round3(distance(a!.at, b!.at)), ...(width !== undefined && { width }) };
  };
  const nearer = nearerWays(board, spec, { net, islands, plane }, bare);
  const poured = islands
    .filter((items) => items === main?.items || beside.some((piece) => piece.items === items))
    .flat();
  const leading = islands.filter((items) => items.some(isPour) || bare.some((one) => one.items === items));
  for (const one of bare) {
    const { pad, pads, items, width } = one;
    const a = padEnd(board, pad.id, pad.at, pad.layers);
    const inwards = toExposed(
      board,
      leading.filter((each) => each !== items),
      pad,
      viasAt(pads),
    );
    if (inwards) {
      open.push({ ...inwards, ...(thinlyJoined.has(items) && { isThin: true }) });
      continue;
    }
    const capacitor = led.includes(one) ? one.capacitor : undefined;
    const joining = led.filter((other) => items.includes(other.capacitor!)).flatMap((other) => other.pads);
    const vias = viasAt([...pads, ...joining]);
    const b = capacitor
      ? padEnd(board, capacitor.id, capacitor.at, capacitor.layers)
      : (farFill(net, pad.at, plane, spec.layers) ?? undefined);
    const length = b ? round3(distance(pad.at, b.at)) : 0;
    const near = nearestBeside(spec.cutOff ? (main?.pads ?? []) : others, items, pad.at);
    const landings = spec.cutOff ? [] : endsBeside(pad, poured, width ?? sizeOf(spec, net).width).slice(0, MOST_BESIDE);
    const { dropWidths } = sizeOf(spec, net);
    const wide = dropWidths && !b && vias > 1 && width === undefined && { dropWidths };
    const size = { vias, ...wide, ...(width !== undefined && !capacitor && { width }) };
    const kind = { ...(capacitor && { orDrop: true }), ...(thinlyJoined.has(items) && { isThin: true }) };
    const way = { net, a, ...(b && { b }), length, ...kind, beside: near, landings, ...size };
    open.push(withNearer(way, toShunt(one) ?? nearer.get(pad)));
  }
  // What drops to the largest piece joins it, too.
  const isJoined = above.size + bare.length > 0;
  for (const { a, from, layer, polygon } of spec.cutOff ? [] : floating) {
    if (!serves(spec, a) || (isJoined && main!.fills.some(({ poly }) => poly === polygon))) continue;
    open.push(toFill(board, spec, { net, id: a, at: from }, [{ layer, polygon }], vias([])));
  }
  return open;
}

/** How much nearer than its plane other copper has to be for a pad to go on from there, in mm. */
const WORTH = 1;

/**
 * The way of a piece to copper that leads to its plane, if that is nearer than what is `off` so far: an area that
 * carries a supply to a few parts may be far from the others, which its tracks pass.
 */
function nearerWay(
  board: BoardFile,
  spec: RouteStepSpec,
  net: string,
  { led, own, off }: { led: NetItem[]; own: NetItem[]; off: number },
): StepConnection | undefined {
  if (spec.cutOff || off <= WORTH) return undefined;
  const isThin = thinAmong(spec, net, [...led, ...own]);
  const pieces = [led, own].map((items) => carrying(spec, items, isThin));
  const [way] = links(board, { ...spec, refs: [] }, net, pieces);
  return way && way.length + WORTH < off ? way : undefined;
}

const withNearer = (way: StepConnection, nearer: StepConnection | undefined): StepConnection =>
  nearer ? { ...way, nearer: { ...nearer, ...(way.isThin && { isThin: true }) }, length: nearer.length } : way;

/** Joined pads without a way to their plane. */
interface Bare {
  /** The one from which it begins. */
  pad: PadItem;
  pads: PadItem[];
  items: NetItem[];
  /** The one to which an IC's pin runs. */
  capacitor: PadItem | undefined;
  /** Where a thin track will do. */
  width: number | undefined;
}

/** The pins that run to a capacitor hang on that, and no load hangs on a thin track. */
const turnOf = ({ capacitor, width }: Bare): number => (width !== undefined ? 2 : capacitor ? 1 : 0);

/** Such ways of the pads that lie off their plane. One of them may hang on another that comes before it. */
function nearerWays(
  board: BoardFile,
  spec: RouteStepSpec,
  { net, islands, plane }: Omit<PlaneNet, "thinlyJoined">,
  bare: readonly Bare[],
): ReadonlyMap<PadItem, StepConnection> {
  const isOver = ({ at }: PadItem) => plane.some(({ polygon }) => fillHolds(polygon, at));
  const beside = spec.cutOff ? [] : bare.filter(({ pad }) => !isOver(pad));
  const waiting = beside
    .map((one) => ({ pad: one.pad, own: one.items, turn: turnOf(one), off: offPlane(one.pad.at, plane) }))
    .filter(({ off }) => off > WORTH);
  const ways = new Map<PadItem, StepConnection>();
  if (waiting.length === 0) return ways;
  const isLed = (items: NetItem[]) => items.some(isPour) || bare.some((one) => one.items === items);
  let led = islands.filter((items) => isLed(items) && !waiting.some(({ own }) => own === items)).flat();
  const { width } = sizeOf(spec, net);
  const farOff = new Map(waiting.map((one) => [one, Math.min(one.off, gapOf([one.own, led], width))]));
  for (const one of waiting.sort((a, b) => a.turn - b.turn || farOff.get(a)! - farOff.get(b)!)) {
    const way = nearerWay(board, spec, net, { ...one, led });
    if (way) ways.set(one.pad, way);
    led = [...led, ...one.own];
  }
  return ways;
}

/**
 * What flows through some joined pads to their plane: all that one part takes, as it flows directly from part to part.
 */
export function throughPads(pads: readonly Pick<PadItem, "id">[], currents: ReadonlyMap<string, number>): number {
  const byPart = groupBy(pads, ({ id }) => refOf(id));
  const taken = [...byPart.values()].map((own) => sum(own.map(({ id }) => currents.get(id) ?? 0)));
  return Math.max(0, ...taken);
}

/** How many vias to their plane that takes. */
const viasThrough = ({ padVias }: RouteStepSpec, pads: readonly PadItem[]): number =>
  Math.max(1, Math.ceil(throughPads(pads, padVias ?? new Map()) - 1e-9));

/** Vias for pads that reach their plane by the fill round them, to the largest piece of it on other layers. */
function dropsAhead(board: BoardFile, spec: RouteStepSpec, net: string, islands: readonly NetItem[][]) {
  const planes = piecesOf(islands).map(({ fills }) => planeOf(fills));
  return islands.flat().flatMap((item): StepConnection[] => {
    if (item.kind !== "pad" || !serves(spec, item.id)) return [];
    const others = planes.map((plane) => plane.filter(({ layer }) => !item.layers.has(layer)));
    const plane = others.find(({ length }) => length > 0);
    const vias = viasThrough(spec, [item]);
    const inwards = toExposed(board, islands, item, vias);
    if (inwards) return [{ ...inwards, ...(plane && { plane }) }];
    return plane ? [{ net, a: padEnd(board, item.id, item.at, item.layers), length: 0, plane, vias }] : [];
  });
}

/** How far from a pin its chip's exposed pad may begin, in mm. */
const INWARDS = 1.2;
/** From so many times a pin's area on a pad of its chip is such a one. */
const EXPOSED = 4;
/** How far into it a track runs, in mm. */
const ONTO = 0.25;

/** Whether a pad of a pin's own chip is its exposed one, and near enough for a track to lead there below the chip. */
export const liesInwards = (pin: { box: Box }, { exposed, box }: { box: Box; exposed?: boolean }): boolean =>
  (exposed || areaOf(box) >= EXPOSED * areaOf(pin.box)) && boxesMeet(box, grow(pin.box, INWARDS));

/**
 * A pin's way to the exposed pad of its own chip, which vias join to the plane anyway: one outside takes the place of
 * the lines from the pins beside it.
 */
function toExposed(
  board: BoardFile,
  islands: readonly NetItem[][],
  pin: PadItem,
  vias: number,
): StepConnection | undefined {
  const part = refOf(pin.id);
  if (!isIc(part)) return undefined;
  const isExposed = (item: NetItem): item is PadItem =>
    item.kind === "pad" &&
    refOf(item.id) === part &&
    liesInwards(pin, item) &&
    [...pin.layers].some((layer) => item.layers.has(layer));
  // Of one that is drawn in pieces, the nearest.
  const exposed = greatest(islands.flat().filter(isExposed), ({ at }) => -distance(at, pin.at));
  if (!exposed) return undefined;
  const { id, shape, box, layers } = exposed;
  const { x1, y1, x2, y2 } = grow(box, -ONTO);
  const inner = roundPoint([clamp(pin.at[0], x1, x2), clamp(pin.at[1], y1, y2)]);
  // A turned pad does not fill its box.
  const at = shapeDistance(shape, inner) === 0 ? inner : exposed.at;
  const b: ConnectionEnd = { name: id, onto: "zone", at, shape, layers: [...layers] };
  const a = padEnd(board, pin.id, pin.at, pin.layers);
  return { net: pin.net, a, b, length: round3(distance(a.at, b.at)), orDrop: true, vias };
}

const planeOf = (fills: readonly FillItem[]): Plane =>
  fills.flatMap(({ layers, poly }) => [...layers].map((layer) => ({ layer, polygon: poly })));

/** Leads a pad to some fills of its net. */
function toFill(
  board: BoardFile,
  { layers }: RouteStepSpec,
  { net, id, at, layers: own }: Pick<PadItem, "net" | "id" | "at"> & Partial<Pick<PadItem, "layers">>,
  plane: Plane,
  vias: number,
): StepConnection {
  const b = farFill(net, at, plane, layers);
  return { net, a: padEnd(board, id, at, own), ...(b && { b }), length: round3(offPlane(at, plane)), plane, vias };
}

/** How far a pad may lie from one that leads it to the plane, as a supply pin's capacitor does, in mm. */
const BESIDE = 4;
/** How many such pads are tried. */
const MOST_BESIDE = 3;

const nearestBeside = (pads: readonly PadItem[], own: readonly NetItem[], from: Point) =>
  pads
    .filter((pad) => !own.includes(pad) && distance(pad.at, from) <= BESIDE)
    .sort((one, other) => distance(one.at, from) - distance(other.at, from))
    .slice(0, MOST_BESIDE)
    .map(({ id, at }) => ({ name: id, at }));

/** The capacitor nearest to an IC's pin, which is to be joined to it. */
function capacitorBeside(islands: readonly NetItem[][], own: readonly NetItem[], { id, at }: PadItem) {
  const isOne = (item: NetItem): item is PadItem => item.kind === "pad" && isCapacitor(item.id);
  if (!isIc(refOf(id)) || own.some(isOne)) return undefined;
  const near = islands.flatMap((items) => items.filter(isOne)).filter((pad) => distance(pad.at, at) <= BESIDE);
  return greatest(near, (pad) => -distance(pad.at, at));
}

interface Piece {
  items: NetItem[];
  fills: FillItem[];
  pads: PadItem[];
  area: number;
}

/** The pieces of a net's plane with the pads on them, the largest first. */
function piecesOf(islands: readonly NetItem[][]): Piece[] {
  return islands
    .map((items) => {
      const fills = items.filter(isPour);
      const pads = items.filter((item) => item.kind === "pad");
      return { items, fills, pads, area: filledArea(fills) };
    })
    .filter(({ fills }) => fills.length > 0)
    .sort((one, other) => other.area - one.area);
}

/** The links of the step's pairs whose two tracks join the same two parts, the shortest first. */
export function pairConnections(board: BoardFile, spec: RouteStepSpec, planes: Planes): PairConnection[] {
  const pairs = (spec.pairs ?? []).filter(({ nets }) =>
    nets.every((net) => spec.nets.includes(net) && !planes.has(net)),
  );
  if (pairs.length === 0) return [];
  const islands = islandsByNet(
    board,
    pairs.flatMap(({ nets }) => nets),
  );
  const unrouted = [...islands].flatMap(([net, own]) => linksBetween(net, own, inLine(board, spec, net)));
  const found: PairConnection[] = [];
  for (const { nets, ...size } of pairs) {
    // The doubled pads of one part, as a USB-C socket has them, are no pair's two ends.
    const [p, n] = nets.map((net) =>
      unrouted.filter((link) => link.net === net && takes(spec, link) && refOf(link.a) !== refOf(link.b)),
    );
    for (const { a, b, length } of p!) {
      const ends = (link: UnroutedLink) => (refOf(link.a) === refOf(a) ? [link.a, link.b] : [link.b, link.a]);
      const partner = n!.findIndex((link) => {
        const [first, last] = ends(link) as [string, string];
        return refOf(first) === refOf(a) && refOf(last) === refOf(b);
      });
      if (partner < 0) continue;
      const [first, last] = ends(n!.splice(partner, 1)[0]!) as [string, string];
      found.push({ nets: [...nets], a: [a, first], b: [b, last], ...size, length });
    }
  }
  return found.sort((one, other) => one.length - other.length || naturalOrder(one.a[0], other.a[0]));
}
