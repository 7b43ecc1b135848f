// How far the copper of some nets is from that of others, seen from above.

import { type BoardFile, type CopperShape, copperLayers } from "@gavrovesk/kicad/board";
import { chain, rectGap } from "@gavrovesk/kicad/geometry";
import { arcPoints, type BoardPad, boxOfShape, padsOfPin, shapeGap } from "@gavrovesk/kicad/route";
import { once } from "@gavrovesk/kicad/util";
import { poursOf } from "@gavrovesk/kicad/zones";
import { type Box, centreOf } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { distance, type Point } from "@gavrovesk/protocol/point";
import type { Pin, PinGap } from "../roles.js";
import { padCopper } from "./routing/lands.js";
import { planesOf } from "./routing/planes.js";
import { copperByNet } from "./survey.js";

/** In mm. */
const PIECE = 1;

/** A straight piece of track, a via, a pad or an area of a pour. */
export interface Piece extends CopperShape {
  /** The ends of a track's centre line; both are the middle of anything else. */
  a: Point;
  b: Point;
  box: Box;
  layers: readonly string[];
}

export const netCopper = (board: BoardFile, nets: readonly string[]): Piece[] =>
  nets.flatMap((net) => [...(padCopper(board).get(net) ?? []).map(padPiece), ...trackPieces(board, net)]);

/** The same with what is poured, as switch nodes often are. */
export const nodeCopper = (board: BoardFile, nets: readonly string[]): Piece[] => [
  ...netCopper(board, nets),
  ...nets.flatMap((net) =>
    poursOf(board, net).flatMap(({ fills }) =>
      [...fills].flatMap(([layer, polygons]) => polygons.map((polygon) => fillPiece(polygon, layer))),
    ),
  ),
];

function fillPiece(polygon: readonly Point[], layer: string): Piece {
  const shape: CopperShape = { parts: [{ pts: [...polygon], radius: 0 }] };
  const box = boxOfShape(shape);
  return { ...shape, a: centreOf(box), b: centreOf(box), box, layers: [layer] };
}

export const padPiece = ({ at, shape, box, layers }: BoardPad): Piece => ({ ...shape, a: at, b: at, box, layers });

const pinPieces = once((_: BoardFile) => new Map<string, readonly Piece[]>());

/** All pads of a pin: one with a tab has several. */
export function pinCopper(board: BoardFile, { ref, pin }: Pin): readonly Piece[] {
  const known = pinPieces(board);
  const name = `${ref}.${pin}`;
  const pieces = known.get(name) ?? padsOfPin(board, ref, pin).map(padPiece);
  known.set(name, pieces);
  return pieces;
}

/**
 * Measures as far as a track between two pins has to lead: by their middles, what stands right
 * at a large pad is far from it.
 */
export const pinGap =
  (board: BoardFile): PinGap =>
  (one, other) =>
    copperGap(pinCopper(board, one), pinCopper(board, other));

/** A piece with round ends. */
export function linePiece(a: Point, b: Point, radius: number, layers: readonly string[]): Piece {
  const shape: CopperShape = { parts: [{ pts: [a, b], radius }] };
  return { ...shape, a, b, box: boxOfShape(shape), layers };
}

/** Tracks and vias. */
export const trackPieces = (board: BoardFile, net: string): Piece[] =>
  (copperByNet(board).get(net) ?? []).flatMap(({ kind, points, width, layers }) => {
    const ends = kind === "via" ? [{ a: points[0]!, b: points[0]! }] : chain(arcPoints(points), false);
    return ends.map(({ a, b }) => linePiece(a, b, width / 2, layers));
  });

/** The same copper, its tracks cut so that each piece lies about one place. */
export function inPieces(piece: Piece): Piece[] {
  const { a, b, parts, layers } = piece;
  const count = Math.ceil(distance(a, b) / PIECE);
  if (count <= 1) return [piece];
  const at = (i: number): Point => [a[0] + ((b[0] - a[0]) * i) / count, a[1] + ((b[1] - a[1]) * i) / count];
  return Array.from({ length: count }, (_, i) => linePiece(at(i), at(i + 1), parts[0]!.radius, layers));
}

/**
 * From copper that disturbs to copper that must be quiet, which hears nothing through a ground plane. Answers `most`
 * for whatever is further away.
 */
export const openGap = (board: BoardFile, loud: readonly Piece[], quiet: readonly Piece[], most: number): number =>
  copperGap(loud, quiet.flatMap(inPieces), most, meeting(board));

/** Tells whether no ground lies between two pieces of copper, at the place of the second. */
const meeting = once((board: BoardFile) => {
  const copper = copperLayers(board.layers.copper);
  const grounds = planesOf(board, isGround);
  const reach = once(({ layers }: Piece) => {
    const places = layers.map((layer) => copper.indexOf(layer)).filter((i) => i >= 0);
    return { top: Math.min(...places), bottom: Math.max(...places) };
  });
  const shields = once(({ a, b }: Piece) => copper.filter((layer) => [a, b].every((at) => grounds(layer)?.holds(at))));
  return (p: Piece, q: Piece): boolean => {
    const [one, other] = [reach(p), reach(q)];
    const between = copper.slice(Math.min(one.bottom, other.bottom) + 1, Math.max(one.top, other.top));
    return !between.some((layer) => shields(q).includes(layer));
  };
});

/** In mm; 0 where they touch or cross, infinite when one has no copper. */
export function copperGap(
  one: readonly Piece[],
  other: readonly Piece[],
  most = Number.POSITIVE_INFINITY,
  counts: (p: Piece, q: Piece) => boolean = () => true,
): number {
  let least = most;
  for (const p of one)
    for (const q of other) if (rectGap(p.box, q.box) < least && counts(p, q)) least = Math.min(least, shapeGap(p, q));
  return least;
}
