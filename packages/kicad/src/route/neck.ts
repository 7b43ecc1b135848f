// Necks. A track that is wider than its pad can't pass the pads beside it, so for a short way it may be as narrow as
// the pad: no longer than its neighbours ask for.

import { type Box, grow } from "@gavrovesk/protocol/box";
import { distance, lineLength, type NmPoint, type Point } from "@gavrovesk/protocol/point";
import { type CopperShape, shapeDistance } from "../board.js";
import { toPoint } from "../formvalues.js";
import { boxOfShape } from "./distance.js";
import type { BoardPad } from "./pads.js";
import { mmOf } from "./points.js";
import type { BuiltSegment, LayerStep } from "./tracks.js";

/** How far from its pad's copper a neck may reach, in mm. */
export const NECK = 1;
/** How long a track may be from a chip's pin to the capacitor beside it that is narrower than its net's, in mm. */
export const PIN_NECK = 3;
/** By how much necks grow, in mm: the last step may end beyond their room. */
export const NECK_STEP = 0.05;

export interface Neck {
  width: number;
  /** In mm, from the end of the track. */
  length: number;
}

/** Where a track is narrower: from its first point on, and up to its last. */
export interface Necks {
  from?: Neck;
  to?: Neck;
}

/** The room round a pad in which a track may be as narrow as this. */
export interface NeckRoom {
  shape: CopperShape;
  /** Holds the whole room. */
  box: Box;
  width: number;
}

interface End {
  shape?: CopperShape | undefined;
  /** The smaller size of its pad. */
  narrow?: number;
}

const SAME = 1e-6;

/**
 * Round those ends that are narrower than a track; `least` is the narrowest that a neck may be, undefined for no necks.
 */
export function neckRooms(ends: readonly (End | undefined)[], width: number, least: number | undefined): NeckRoom[] {
  if (least === undefined) return [];
  return ends.flatMap((end) => {
    const neck = Math.max(least, end?.narrow ?? width);
    return end?.shape && neck < width - SAME
      ? { shape: end.shape, box: grow(boxOfShape(end.shape), NECK), width: neck }
      : [];
  });
}

export const isInRoom = ({ shape }: Pick<NeckRoom, "shape">, point: Point, reach = NECK): boolean =>
  shapeDistance(shape, point) <= reach;

/** A neck is at least this share of its pad's width. */
const NECK_SHARE = 0.7;

/** Those for which a track may be so narrow. */
export const necksPads = <Pad extends Pick<BoardPad, "across">>(pads: readonly Pad[], width: number): Pad[] =>
  pads.filter(({ across }) => width >= NECK_SHARE * across);

/** Whether places on a line lie in one of its necks; `width` is the track's there, `line` that of the whole line. */
export const isInNeck = (
  places: readonly Point[],
  width: number,
  line: number,
  pads: readonly Pick<BoardPad, "shape" | "across">[],
): boolean =>
  width < line - SAME &&
  pads.some((pad) => pad.across < line - SAME && places.every((place) => isInRoom(pad, place, NECK + NECK_STEP)));

/** The straight pieces of a leg, its necks narrower than the rest. */
export function segmentsOf({ layer, points, necks }: LayerStep, width: number): BuiltSegment[] {
  const [head, rest] = cutLine(points, necks?.from?.length ?? 0);
  const [tail, middle] = cutLine(rest.toReversed(), necks?.to?.length ?? 0);
  const pieces = (line: readonly Point[], width: number) =>
    line.slice(1).map((to, i): BuiltSegment => ({ layer, from: line[i]!, to, width }));
  return [
    ...pieces(head, necks?.from?.width ?? width),
    ...pieces(middle.toReversed(), width),
    ...pieces(tail.toReversed(), necks?.to?.width ?? width),
  ];
}

/** The first so many mm of a line, and the rest of it. */
export function cutLine(line: readonly Point[], length: number): [head: Point[], rest: Point[]] {
  if (length <= 0) return [[], [...line]];
  let left = length;
  for (let i = 1; i < line.length; i++) {
    const [a, b] = [line[i - 1]!, line[i]!];
    const run = distance(a, b);
    if (left < run - SAME) {
      const at = along(toPoint(a), toPoint(b), left / run);
      return [
        [...line.slice(0, i), at],
        [at, ...line.slice(i)],
      ];
    }
    left -= run;
    if (left <= SAME) return [line.slice(0, i + 1), line.slice(i)];
  }
  return [[...line], []];
}

/** Places on a line, each so many mm after the one before. */
export const placesOn = (line: readonly Point[], apart: number): Point[] =>
  Array.from({ length: Math.ceil(lineLength(line) / apart) }, (_, i) => cutLine(line, i * apart)[1][0]!);

/** Both axes round alike, so that a diagonal stays one. */
const along = (a: NmPoint, b: NmPoint, share: number): Point => {
  const step = (from: number, to: number) => from + Math.sign(to - from) * Math.round(Math.abs(to - from) * share);
  return mmOf([step(a[0], b[0]), step(a[1], b[1])]);
};
