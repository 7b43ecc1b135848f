// How much can flow through the weak places of a net's copper. Each lies between pieces of strong copper, and no more flows
// through it than the pads on either side of it take or give.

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
import { sum, unique } from "@gavrovesk/protocol/lists";
import { offset, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import type { Unaccounted } from "../../recorded.js";

/** A narrow track, or vias side by side. */
export interface WeakPlace {
  items: readonly (TrackItem | ViaItem)[];
  /** In A. Where a stronger way leads round a place, the current takes that. */
  capacity: number;
}

/** Copper between weak places. */
interface Piece {
  items: NetItem[];
  /** What its pads take or give at most, in A. */
  amps: number;
  places: Joint[];
}

interface Joint {
  place: WeakPlace;
  /** One of each part of the net that it joins to the others. */
  pieces: Piece[];
}

interface Flows {
  /** The most that flows through a pad. */
  limitOf: (pad: PadItem) => number;
  /** What the whole net carries. */
  all: number;
  /** What flows through some pads besides, nobody knows through which. */
  shared: readonly Unaccounted[];
}

/** All in A. */
export function flowsThrough(
  items: readonly NetItem[],
  places: readonly WeakPlace[],
  { limitOf, all, shared }: Flows,
): Map<WeakPlace, number> {
  const taken = (some: readonly NetItem[]) =>
    sum(some.map((item) => (item.kind === "pad" ? Math.min(limitOf(item), all) : 0)));
  const weak = new Set<NetItem>(places.flatMap((place) => place.items));
  const tracks = [...weak].filter((item) => item.kind === "track");
  const vias = [...weak].filter((item) => item.kind === "via");
  const between = [...tracks.flatMap(endsOf), ...midway(tracks, vias)];
  const pieces = islandsOf([...items.filter((item) => !weak.has(item)), ...between]).map(
    (own): Piece => ({ items: own, amps: taken(own), places: [] }),
  );
  const copper = new SpatialIndex<{ item: NetItem; piece: Piece }>();
  for (const piece of pieces) for (const item of piece.items) copper.add({ item, piece }, item.box, [EVERY_LAYER]);

  const flows = new Map(places.map((place) => [place, 0]));
  /** How many places lead on from each piece. */
  const met = new Map<Piece, number>();
  const partOf = new Map(pieces.map((piece) => [piece, new Set([piece])]));
  const joints = places.map((place) => {
    const near = place.items.flatMap((own) => copper.query(own.box, null).filter(({ item }) => touch(own, item)));
    const layers = new Set(near.flatMap(({ item }) => [...item.layers]));
    // Nothing leaves such a via on another layer yet.
    if (place.items[0]!.kind === "via" && layers.size < 2) flows.set(place, all);
    const touched = unique(near.map(({ piece }) => piece));
    if (touched.length > 1) for (const piece of touched) met.set(piece, (met.get(piece) ?? 0) + 1);
    return { place, pieces: touched };
  });
  for (const joint of joints.sort((a, b) => b.place.capacity - a.place.capacity)) {
    const parts = new Map(joint.pieces.toReversed().map((piece) => [partOf.get(piece)!, piece]));
    joint.pieces = [...parts.values()];
    if (parts.size < 2) continue;
    const [largest, ...others] = [...parts.keys()].sort((a, b) => b.size - a.size);
    for (const piece of others.flatMap((part) => [...part])) partOf.set(piece, largest!.add(piece));
    for (const piece of joint.pieces) piece.places.push(joint);
  }

  const pads = items.filter((item) => item.kind === "pad");
  for (const part of new Set(partOf.values())) {
    const reached = new Set([...part].flatMap((piece) => piece.items));
    // Where copper ends without a pad, it may go on to those that nothing joins yet.
    const beyond = pads.length < 2 ? all : taken(pads.filter((pad) => !reached.has(pad)));
    for (const piece of part)
      if ((met.get(piece) ?? 0) < 2 && !piece.items.some(({ kind }) => kind === "pad")) piece.amps = beyond;
    for (const [place, amps] of betweenPieces(part, shared)) flows.set(place, Math.min(all, amps));
  }
  return flows;
}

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

/** What flows through each place that joins some pieces: all but what the largest part takes that it parts from the others. */
function betweenPieces(part: ReadonlySet<Piece>, shared: readonly Unaccounted[]): Map<WeakPlace, number> {
  const [first] = part;
  const order = [{ piece: first!, from: null as Joint | null }];
  for (const { piece, from } of order)
    for (const joint of piece.places)
      if (joint !== from) for (const next of joint.pieces) if (next !== piece) order.push({ piece: next, from: joint });
  const total = addUp([...part].map((piece) => sideOf(piece, shared)));
  const behind = new Map<Joint, Side[]>();
  for (const { piece, from } of order.reverse()) {
    const onward = piece.places.flatMap((joint) => (joint === from ? [] : behind.get(joint)!));
    if (from) behind.set(from, [...(behind.get(from) ?? []), addUp([sideOf(piece, shared), ...onward])]);
  }
  const taken = ({ amps, pads }: Side) =>
    amps + sum(shared.map((share, i) => (pads[i]! >= share.pads.length ? share.amps : 0)));
  return new Map(
    [...behind].map(([{ place }, sides]) => {
      const others = addUp(sides);
      const rest = { amps: total.amps - others.amps, pads: total.pads.map((count, i) => count - others.pads[i]!) };
      const each = [rest, ...sides].map(taken);
      return [place, sum(each) - Math.max(...each)] as const;
    }),
  );
}

/** Some of a net's copper: what its pads take, and how many of each share's pads are among them. */
interface Side {
  amps: number;
  pads: number[];
}

const sideOf = ({ amps, items }: Piece, shared: readonly Unaccounted[]): Side => ({
  amps,
  pads: shared.map(({ pads }) => items.filter(({ kind, id }) => kind === "pad" && pads.includes(id)).length),
});

const addUp = (sides: readonly Side[]): Side => ({
  amps: sum(sides.map(({ amps }) => amps)),
  pads: (sides[0]?.pads ?? []).map((_, i) => sum(sides.map(({ pads }) => pads[i]!))),
});
