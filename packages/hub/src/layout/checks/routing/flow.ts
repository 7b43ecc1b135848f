// How much can flow through the weak places of a net's copper, and how much surely does. Each lies between pieces of
// strong copper: no more flows through it than the pads on either side of it take or give, and no less than those on
// one side give beyond what they may take themselves.

import {
  islandsOf,
  type NetItem,
  type PadItem,
  type TrackItem,
  touch,
  type ViaItem,
} from "@gavrovesk/kicad/connectivity";
import { toPoint } from "@gavrovesk/kicad/formvalues";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { disc } from "@gavrovesk/kicad/route/distance";
import { intersect, mmOf } from "@gavrovesk/kicad/route/points";
import { EVERY_LAYER, SpatialIndex } from "@gavrovesk/kicad/spatial";
import { grow } from "@gavrovesk/protocol/box";
import { greatest, sum, unique } from "@gavrovesk/protocol/lists";
import { offset, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import type { Unaccounted } from "../../recorded.js";
import { network, type Resistor } from "./resistors.js";

/** A narrow track, or vias side by side. */
export interface WeakPlace {
  items: readonly (TrackItem | ViaItem)[];
  /** In A. */
  capacity: number;
  /** Its cross-section over its length, in mm: by this the current divides between ways that lie beside one another. */
  conductance: number;
}

/** Copper between weak places. */
interface Piece {
  items: readonly NetItem[];
  /** What its pads take or give at most, in A. */
  amps: number;
  /** Its pads, or those to which copper that ends here may go on. */
  pads: readonly PadItem[];
  places: Joint[];
}

interface Joint {
  place: WeakPlace;
  touched: readonly Piece[];
  /** One of each part of the net that stronger places had not joined yet. */
  pieces: Piece[];
}

/** Where a net's current enters and leaves it, in A by REF.PIN. */
export interface Terminals {
  /** What flows at most through each pad: all of it through one that is left out. */
  limits: ReadonlyMap<string, number>;
  /** What flows through some pads besides, nobody knows through which. */
  shared: readonly Unaccounted[];
  /** The parts by one of which all comes in, with what each of their pads then gives; none where that isn't asked. */
  sources: readonly ReadonlyMap<string, number>[];
  /** Those of them by which it surely does at times. */
  certain: readonly ReadonlyMap<string, number>[];
  /** What some pads surely take. */
  draws: ReadonlyMap<string, number>;
}

/** What flows through a place, in A. */
export interface Through {
  /** At most. */
  most: number;
  /** Whatever the parts take of which nobody knows it. */
  sure: number;
  /** The same if all comes in by the first of the sources, by the second, and so on. */
  from?: readonly number[];
}

/** `all` is what the whole net carries. */
export function flowsThrough(
  items: readonly NetItem[],
  places: readonly WeakPlace[],
  terminals: Terminals,
  all: number,
): Map<WeakPlace, Through> {
  const { shared } = terminals;
  const taken = (some: readonly NetItem[]) => takenAt(padsIn(some), terminals, all);
  const weak = new Set<NetItem>(places.flatMap((place) => place.items));
  const tracks = [...weak].filter((item) => item.kind === "track");
  const vias = [...weak].filter((item) => item.kind === "via");
  const between = [...tracks.flatMap(endsOf), ...midway(tracks, vias)];
  const pieces = islandsOf([...items.filter((item) => !weak.has(item)), ...between]).map(
    (own): Piece => ({ items: own, amps: taken(own), pads: padsIn(own), places: [] }),
  );
  const copper = new SpatialIndex<{ item: NetItem; piece: Piece }>();
  for (const piece of pieces) for (const item of piece.items) copper.add({ item, piece }, item.box, [EVERY_LAYER]);

  const flows = new Map(places.map((place): [WeakPlace, Through] => [place, { most: 0, sure: 0 }]));
  /** How many places lead on from each piece. */
  const met = new Map<Piece, number>();
  const partOf = new Map(pieces.map((piece) => [piece, new Set([piece])]));
  const joints = places.map((place) => {
    const near = place.items.flatMap((own) => copper.query(own.box, null).filter(({ item }) => touch(own, item)));
    const layers = new Set(near.flatMap(({ item }) => [...item.layers]));
    const touched = unique(near.map(({ piece }) => piece));
    if (touched.length > 1) for (const piece of touched) met.set(piece, (met.get(piece) ?? 0) + 1);
    return { place, touched, pieces: touched, isOpen: place.items[0]!.kind === "via" && layers.size < 2 };
  });
  for (const joint of joints.sort((a, b) => b.place.capacity - a.place.capacity)) {
    const parts = new Map(joint.pieces.toReversed().map((piece) => [partOf.get(piece)!, piece]));
    joint.pieces = [...parts.values()];
    if (parts.size < 2) continue;
    const [largest, ...others] = [...parts.keys()].sort((a, b) => b.size - a.size);
    for (const piece of others.flatMap((part) => [...part])) partOf.set(piece, largest!.add(piece));
    for (const piece of joint.pieces) piece.places.push(joint);
  }

  const pads = padsIn(items);
  const parts = [...new Set(partOf.values())];
  const isJoined =
    pads.length > 1 && parts.some((part) => sum([...part].map((piece) => piece.pads.length)) === pads.length);
  // What nothing leaves on another layer yet may go on to the pads that nothing joins.
  if (!isJoined) for (const { place, isOpen } of joints) if (isOpen) flows.set(place, { most: all, sure: all });
  for (const part of parts) {
    const reached = new Set([...part].flatMap((piece) => piece.items));
    // Where copper ends without a pad, it may go on to those that nothing joins yet.
    const others = pads.filter((pad) => !reached.has(pad));
    const ends = [...part].filter((piece) => (met.get(piece) ?? 0) < 2 && piece.pads.length === 0);
    for (const end of ends) {
      end.amps = pads.length < 2 ? all : taken(others);
      if (ends.length === 1) end.pads = others;
    }
    for (const [place, through] of betweenPieces(part, terminals, all)) flows.set(place, through);
    const own = joints.filter(({ touched }) => touched.some((piece) => part.has(piece)));
    for (const [place, through] of divided(part, own, flows, shared)) flows.set(place, through);
  }
  return flows;
}

/**
 * What flows through the places that couldn't carry it alone, where other weak ways lead round them, and through those
 * ways. The copper between them counts as having no resistance.
 */
function divided(
  part: ReadonlySet<Piece>,
  joints: readonly Joint[],
  flows: ReadonlyMap<WeakPlace, Through>,
  shared: readonly Unaccounted[],
): Map<WeakPlace, Through> {
  const found = new Map<WeakPlace, Through>();
  const closing = joints.filter((joint) => joint.pieces.length < joint.touched.length);
  const full = joints.filter(({ place, pieces }) => pieces.length > 1 && flows.get(place)!.most > place.capacity);
  if (closing.length === 0 || full.length === 0) return found;
  const nodes = new Map<Piece | Joint, number>([...part, ...joints].map((each, i) => [each, i]));
  const halves = joints.flatMap((joint) =>
    joint.touched.map((piece): Resistor => {
      return { ends: [nodes.get(joint)!, nodes.get(piece)!], conductance: 2 * joint.place.conductance };
    }),
  );
  const voltsFor = network(nodes.size, halves);
  for (const joint of full) {
    const sides = joint.pieces.map((piece) => piecesBehind(piece, joint));
    const round = closing.filter(
      ({ touched }) => sides.filter((side) => touched.some((each) => side.has(each))).length > 1,
    );
    if (round.length === 0) continue;
    const { most, sure, from = [] } = flows.get(joint.place)!;
    const into = inflows(sides, most, shared);
    const volts = voltsFor([...nodes.keys()].map((each) => into.get(each) ?? 0));
    for (const each of [joint, ...round]) {
      const drops = each.touched.map((piece) => Math.abs(volts[nodes.get(piece)!]! - volts[nodes.get(each)!]!));
      // As much leaves it as comes in, each through half of its length.
      const through = sum(drops) * each.place.conductance;
      const before = each === joint ? undefined : found.get(each.place);
      found.set(each.place, {
        most: Math.max(through, before?.most ?? 0),
        sure: Math.max((through * sure) / most, before?.sure ?? 0),
        from: from.map((amps, i) => Math.max((through * amps) / most, before?.from?.[i] ?? 0)),
      });
    }
  }
  return found;
}

/** The pieces on one side of a place. */
function piecesBehind(first: Piece, place: Joint): Set<Piece> {
  const side = new Set([first]);
  for (const piece of side)
    for (const joint of piece.places) if (joint !== place) for (const next of joint.pieces) side.add(next);
  return side;
}

/**
 * What comes in at each piece, or else leaves there, below 0, where so much flows between the
 * largest side and the others.
 */
function inflows(
  sides: readonly ReadonlySet<Piece>[],
  amps: number,
  shared: readonly Unaccounted[],
): Map<Piece | Joint, number> {
  const taken = sides.map((side) => takenBy(side, shared));
  const largest = greatest(taken, totalOf)!;
  const others = sum(taken.map(totalOf)) - totalOf(largest);
  const shareOf = (side: typeof largest, own: number) => (side === largest ? -own / totalOf(largest) : own / others);
  return new Map(taken.flatMap((side) => [...side].map(([piece, own]) => [piece, amps * shareOf(side, own)] as const)));
}

/** What the pads of each piece on a side take, in A. */
function takenBy(side: ReadonlySet<Piece>, shared: readonly Unaccounted[]): Map<Piece, number> {
  const counts = new Map([...side].map((piece) => [piece, countsIn(piece, shared)]));
  const all = added([...counts.values()]);
  const whole = shared.map(({ pads, amps }, i) => (all[i]! >= pads.length ? amps / all[i]! : 0));
  return new Map(
    [...counts].map(([piece, own]) => [piece, piece.amps + sum(own.map((count, i) => count * whole[i]!))]),
  );
}

const totalOf = (taken: ReadonlyMap<Piece, number>): number => sum([...taken.values()]);

const endsOf = (track: TrackItem): NetItem[] =>
  [track.points[0]!, track.points.at(-1)!].map((at) => placeOn(track, at, track.shape.parts[0]!.radius));

const placeOn = (track: TrackItem, at: Point, radius: number): NetItem => ({
  ...track,
  points: [at, at],
  box: grow(boxOf([at]), radius),
  shape: disc(at, radius),
});

/** Where narrow tracks meet vias and each other between their ends, as well as there. */
function midway(tracks: readonly TrackItem[], vias: readonly ViaItem[]): NetItem[] {
  const before = new SpatialIndex<TrackItem | ViaItem>();
  for (const via of vias) before.add(via, via.box, via.layers);
  return tracks.flatMap((track) => {
    const [layer] = track.layers;
    const met = before.query(track.box, layer!).flatMap((other) => {
      if (other.kind === "via") return touch(track, other) ? placeOn(track, other.at, other.r) : [];
      return crossings(track.points, other.points).map((at) => placeOn(track, at, 0));
    });
    before.add(track, track.box, track.layers);
    return met;
  });
}

const crossings = (one: readonly Point[], other: readonly Point[]): Point[] =>
  one.slice(1).flatMap((b, i) =>
    other.slice(1).flatMap((d, j) => {
      const [a, c] = [one[i]!, other[j]!];
      if (!segmentsCross(a, b, c, d)) return [];
      const at = intersect(toPoint(a), offset(a, b), toPoint(c), offset(c, d));
      return at ? [mmOf(at)] : [];
    }),
  );

/**
 * What flows through each place that joins some pieces. At most, it is all but what the largest part takes that it parts
 * from the others.
 */
function betweenPieces(part: ReadonlySet<Piece>, terminals: Terminals, all: number): Map<WeakPlace, Through> {
  const [first] = part;
  const order = [{ piece: first!, from: null as Joint | null }];
  for (const { piece, from } of order)
    for (const joint of piece.places)
      if (joint !== from) for (const next of joint.pieces) if (next !== piece) order.push({ piece: next, from: joint });
  const own = new Map([...part].map((piece) => [piece, sideOf(piece, terminals, all)]));
  const total = addUp([...own.values()]);
  const behind = new Map<Joint, Side[]>();
  for (const { piece, from } of order.reverse()) {
    const onward = piece.places.flatMap((joint) => (joint === from ? [] : behind.get(joint)!));
    if (from) behind.set(from, [...(behind.get(from) ?? []), addUp([own.get(piece)!, ...onward])]);
  }
  return new Map(
    [...behind].map(([{ place }, sides]) => {
      const each = [without(total, addUp(sides)), ...sides];
      return [place, throughBetween(each, terminals, all)] as const;
    }),
  );
}

/** What flows between some pads of a net and its others. */
export function throughAround(pads: readonly PadItem[], others: readonly PadItem[], terminals: Terminals, all: number) {
  const sides = [pads, others].map((own) =>
    sideOf({ items: own, pads: own, amps: takenAt(own, terminals, all) }, terminals, all),
  );
  return throughBetween(sides, terminals, all);
}

export const padsIn = (items: readonly NetItem[]): PadItem[] => items.filter((item) => item.kind === "pad");

const takenAt = (pads: readonly PadItem[], { limits }: Terminals, all: number): number =>
  sum(pads.map(({ id }) => Math.min(limits.get(id) ?? all, all)));

/** What flows between the sides of a place. */
function throughBetween(sides: readonly Side[], { shared, sources, certain }: Terminals, all: number): Through {
  const taken = sides.map(
    ({ amps, pads }) => amps + sum(shared.map((share, i) => (pads[i]! >= share.pads.length ? share.amps : 0))),
  );
  const most = Math.min(all, sum(taken) - Math.max(...taken));
  const sure = sources.map((_, i) => Math.max(0, ...sides.flatMap(({ given, drawn }) => [given[i]!, drawn[i]!])));
  const known = sure.filter((_, i) => certain.includes(sources[i]!));
  return {
    most,
    sure: Math.min(most, Math.max(Math.min(...sure), ...known)),
    from: sure.map((amps) => Math.min(most, amps)),
  };
}

const countsIn = ({ items }: PadsOf, shared: readonly Unaccounted[]): number[] =>
  shared.map(({ pads }) => items.filter(({ kind, id }) => kind === "pad" && pads.includes(id)).length);

type PadsOf = Pick<Piece, "items" | "amps" | "pads">;

/** Some of a net's copper. */
interface Side {
  /** What its pads take or give at most, in A. */
  amps: number;
  /** How many of each share's pads are among them. */
  pads: number[];
  /** What they give at least beyond what they take, and take beyond what they give, by the source. */
  given: number[];
  drawn: number[];
}

function sideOf(piece: PadsOf, { limits, shared, sources, draws }: Terminals, all: number): Side {
  const balance = (source: ReadonlyMap<string, number>, taken: (pad: string) => number) =>
    sum(piece.pads.map(({ id }) => source.get(id) ?? -taken(id)));
  return {
    amps: piece.amps,
    pads: countsIn(piece, shared),
    given: sources.map((source) => balance(source, (pad) => Math.min(limits.get(pad) ?? all, all))),
    drawn: sources.map((source) => -balance(source, (pad) => draws.get(pad) ?? 0)),
  };
}

const addUp = (sides: readonly Side[]): Side => ({
  amps: sum(sides.map(({ amps }) => amps)),
  pads: added(sides.map(({ pads }) => pads)),
  given: added(sides.map(({ given }) => given)),
  drawn: added(sides.map(({ drawn }) => drawn)),
});

const without = (total: Side, some: Side): Side => {
  const less = (all: readonly number[], own: readonly number[]) => all.map((each, i) => each - (own[i] ?? 0));
  return {
    amps: total.amps - some.amps,
    pads: less(total.pads, some.pads),
    given: less(total.given, some.given),
    drawn: less(total.drawn, some.drawn),
  };
};

const added = (rows: readonly (readonly number[])[]): number[] =>
  (rows[0] ?? []).map((_, i) => sum(rows.map((row) => row[i]!)));
