// Joins what is drawn on Edge.Cuts into closed rings. The drawings of a sound board need not meet exactly: KiCad closes
// small gaps, and boards rely on it.

import { boxCorners } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import { type BoardFile, type FootprintInfo, insidePolygon, type PadInfo, writtenLayers } from "./board.js";
import { type CstList, glance } from "./cst.js";
import { boardOutline, boxOf, type Chord, footprintChords, itemLayer, polygonArea, shapeChords } from "./geometry.js";
import type { Ring } from "./polyclip.js";

/** The widest gap in an outline that KiCad closes, in mm (9.0 and 10.0). */
const OUTLINE_GAP = 0.01;

/**
 * The board's outline and its cut-outs, to be filled by the even-odd rule; null when nothing is drawn on Edge.Cuts. An
 * outline that does not close stands as its box. Other open chains are strays and change nothing.
 */
export function outlineRings(board: BoardFile, footprints?: FootprintInfo[]): Ring[] | null {
  const { chords, box } = boardOutline(board, footprints);
  if (!box) return null;
  const { rings, open } = closedRings(joinLooseEnds(chords));
  if (rings.length === 0) return [boxCorners(box)];
  return isAroundAll(open, rings) ? [boxCorners(boxOf(pointsOf(open))), ...rings] : rings;
}

/** The loose ends of an outer edge that does not close; none where only strays are open, such as V-cuts. */
export function looseEnds(chords: readonly Chord[]): Point[] {
  const { rings, open } = closedRings(joinLooseEnds(chords));
  return isAroundAll(open, rings) ? openWays(open).flatMap((way) => [way[0]!, way.at(-1)!]) : [];
}

const pointsOf = (chords: readonly Chord[]) => chords.flatMap(({ a, b }) => [a, b]);

function isAroundAll(open: readonly Chord[], rings: readonly Ring[]): boolean {
  const around = boxOf(pointsOf(open));
  const within = ([x, y]: Point) => x > around.x1 && x < around.x2 && y > around.y1 && y < around.y2;
  return rings.every((ring) => ring.every(within));
}

const GRAPHIC = /^gr_(?:line|arc|circle|rect|poly|curve)$/;

/** What the board itself draws on Edge.Cuts. */
export const edgeDrawings = (board: BoardFile): CstList[] =>
  board.root.items.filter(
    (item): item is CstList =>
      item.kind === "list" && GRAPHIC.test(item.name) && board.layer(itemLayer(item)) === "Edge.Cuts",
  );

/** The slots and holes that the board itself draws inside its outline, each with its drawings. */
export function cutOuts(board: BoardFile): { ring: Ring; items: CstList[] }[] {
  const drawings = edgeDrawings(board).map((item) => ({ item, chords: shapeChords(glance(item)) }));
  const rings = outlineRings(board) ?? [];
  return rings
    .filter((ring) => rings.some((other) => other !== ring && isAround(other, ring)))
    .map((ring) => {
      const corners = new Set(ring.map(keyOf));
      const own = drawings.filter(({ chords }) => chords.some(({ a }) => corners.has(keyOf(a))));
      return { ring, items: own.map(({ item }) => item) };
    })
    .filter(({ items }) => items.length > 0);
}

/** Whether a ring lies wholly inside another. */
export const isAround = (outer: Ring, ring: Ring): boolean =>
  polygonArea(outer) > polygonArea(ring) && ring.every((at) => insidePolygon(at, outer));

/**
 * The footprint that draws the edge around the parts, as templates of modules do, and that edge. A footprint's cut-out
 * is none: it holds neither most of the footprint's own pads nor most of the board's.
 */
export function edgeFootprint(board: BoardFile): { ref: string; ring: Ring } | null {
  const edge = new Set(["Edge.Cuts"]);
  const padsOf = ({ pads }: FootprintInfo) => pads.filter(({ type }) => type !== "np_thru_hole");
  for (const footprint of board.footprintsWith(writtenLayers(board, edge))) {
    const { rings } = closedRings(joinLooseEnds(footprintChords(footprint, edge, (name) => board.layer(name))));
    const ring = rings.sort((a, b) => polygonArea(b) - polygonArea(a))[0];
    if (!ring) continue;
    const holdsMost = (pads: readonly PadInfo[]) =>
      2 * pads.filter(({ at }) => insidePolygon(at, ring)).length > pads.length;
    if (holdsMost(padsOf(footprint)) || holdsMost(board.footprints().flatMap(padsOf)))
      return { ref: footprint.reference || footprint.libId, ring };
  }
  return null;
}

/**
 * The chords, those that meet now ending on the very same point, and after them one more across each gap that KiCad
 * closes: from a loose end to the nearest other one.
 */
export function joinLooseEnds(chords: readonly Chord[]): Chord[] {
  const ends = meetings(chords);
  const loose = [...ends.values()]
    .flatMap(({ at, chords: [chord, second] }) => (second ? [] : { at, chord }))
    .sort((a, b) => a.at[0] - b.at[0]);
  const reach = OUTLINE_GAP + 1e-9;
  const gaps = [];
  for (const [i, from] of loose.entries()) {
    for (let j = i + 1; j < loose.length && loose[j]!.at[0] - from.at[0] <= reach; j++) {
      const to = loose[j]!;
      const width = Math.hypot(to.at[0] - from.at[0], to.at[1] - from.at[1]);
      if (width <= reach && from.chord !== to.chord) gaps.push({ from, to, width });
    }
  }
  const met = (point: Point) => ends.get(keyOf(point))?.at ?? point;
  const joined = chords.map(({ a, b, arc }) => ({ a: met(a), b: met(b), arc }));
  const taken = new Set<object>();
  for (const { from, to } of gaps.sort((a, b) => a.width - b.width)) {
    if (taken.has(from) || taken.has(to)) continue;
    taken.add(from).add(to);
    joined.push({ a: from.at, b: to.at, arc: false });
  }
  return joined;
}

/** Walks the chords into rings; `open` are those that belong to none. */
export function closedRings(chords: readonly Chord[]): { rings: Ring[]; open: Chord[] } {
  const ends = meetings(chords);
  const free = new Set([...ends.values()].flatMap((end) => end.chords));
  const freeAt = (point: Point) => ends.get(keyOf(point))!.chords.filter((chord) => free.has(chord));
  const across = ({ a, b }: Chord, from: Point) => (keyOf(a) === keyOf(from) ? b : a);
  const open: Chord[] = [];

  // Open chains go first, or a stray line that starts at a corner would lead the walk off the outline.
  for (let { at } of ends.values()) {
    for (let left = freeAt(at); left.length === 1; left = freeAt(at)) {
      free.delete(left[0]!);
      open.push(left[0]!);
      at = across(left[0]!, at);
    }
  }

  const rings: Ring[] = [];
  for (const first of chords) {
    if (!free.delete(first)) continue;
    const walked = [first];
    const ring = [first.a];
    const start = keyOf(first.a);
    let at = first.b;
    while (keyOf(at) !== start) {
      const [next] = freeAt(at);
      if (!next) break;
      free.delete(next);
      walked.push(next);
      ring.push(at);
      at = across(next, at);
    }
    if (keyOf(at) !== start) for (const chord of walked) open.push(chord);
    else if (ring.length >= 3) rings.push(ring);
  }
  return { rings, open };
}

/** The ways along chords that close no ring, as `closedRings` has them in order. */
export function openWays(open: readonly Chord[]): Point[][] {
  const ways: Point[][] = [];
  const isSame = (a: Point | undefined, b: Point) => a !== undefined && keyOf(a) === keyOf(b);
  for (const { a, b } of open) {
    const way = ways.at(-1);
    // which way round the first one goes, only the second tells
    if (way?.length === 2 && [a, b].some((at) => isSame(way[0], at))) way.reverse();
    if (isSame(way?.at(-1), a)) way!.push(b);
    else if (isSame(way?.at(-1), b)) way!.push(a);
    else ways.push([a, b]);
  }
  return ways;
}

/** Points are the same when they are equal to 0.0001 mm. */
const keyOf = ([x, y]: Point) => `${Math.round(x * 1e4)} ${Math.round(y * 1e4)}`;

/** The chords that end at each point. A chord of no length ends nowhere. */
function meetings(chords: readonly Chord[]): Map<string, { at: Point; chords: Chord[] }> {
  const ends = new Map<string, { at: Point; chords: Chord[] }>();
  for (const chord of chords) {
    if (keyOf(chord.a) === keyOf(chord.b)) continue;
    for (const at of [chord.a, chord.b]) {
      const end = ends.get(keyOf(at));
      if (end) end.chords.push(chord);
      else ends.set(keyOf(at), { at, chords: [chord] });
    }
  }
  return ends;
}
