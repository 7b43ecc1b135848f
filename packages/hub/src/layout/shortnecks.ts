// Tracks into pads that are narrower than their net's. What lies in a pad's copper is no narrower than that, and counts
// as no part of the neck; and a short one to wide copper, as from a half bridge's pin to the pour before it, stays cool
// by that.

import { type BoardFile, copperLayers, shapeDistance } from "@gavrovesk/kicad/board";
import { type BoardPad, DIRS, type PadRef, PIN_NECK } from "@gavrovesk/kicad/route";
import { fillHolds } from "@gavrovesk/kicad/spatial";
import { isUnfilled, outlineHolds, poursOf } from "@gavrovesk/kicad/zones";
import { sum } from "@gavrovesk/protocol/lists";
import { distance, lineLength, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { coolLength, thicknessOn } from "./checks/routing/sizes.js";
import { COOL, ipcWidth } from "./ipc.js";

export type NeckPad = Pick<BoardPad, "shape" | "narrow">;

/** How long a track is beyond those pads that it begins and ends in, in mm. */
export function lengthOffPads(points: readonly Point[], pads: readonly NeckPad[]): number {
  const within = [points, points.toReversed()].map((line) => {
    const own = pads.filter(holding(line[0]!));
    return lengthUntil(line, (at) => !own.some(holding(at)));
  });
  return Math.max(0, round3(lineLength(points) - sum(within)));
}

export const holding =
  (at: Point) =>
  ({ shape }: NeckPad) =>
    shapeDistance(shape, at) === 0;

/** How far along a line a test first holds, to less than 1 µm; all of it where it never does. */
function lengthUntil(line: readonly Point[], isOff: (at: Point) => boolean): number {
  const next = line.findIndex(isOff);
  if (next <= 0) return next < 0 ? lineLength(line) : 0;
  const [a, b] = [line[next - 1]!, line[next]!];
  let [on, off] = [0, 1];
  for (let i = 0; i < 20; i++) {
    const middle = (on + off) / 2;
    if (isOff([a[0] + (b[0] - a[0]) * middle, a[1] + (b[1] - a[1]) * middle])) off = middle;
    else on = middle;
  }
  return lineLength(line.slice(0, next)) + on * distance(a, b);
}

interface Neck {
  net: string;
  layer: string;
  points: readonly Point[];
  width: number;
}

/**
 * Whether a track that leads from one of some pads to a pour of its net, or to a wide pad, is so short that so many
 * amperes leave it cool.
 */
export function isCoolNeck(board: BoardFile, neck: Neck, pads: readonly NeckPad[], amps: number): boolean {
  const { net, layer, points, width } = neck;
  const thickness = thicknessOn({ board, layers: copperLayers(board.layers.copper) })(layer);
  // A part's pin may lead no heat away: then half a neck lies between it and the wide copper.
  const most = Math.min(PIN_NECK, coolLength(amps / width, thickness, COOL) / 2);
  if (lengthOffPads(points, pads) > most) return false;
  const isWide = wideCopper(board, net, layer, pads, amps);
  const ends = [points[0]!, points.at(-1)!];
  return ends.some(isWide) && ends.every((at) => pads.some(holding(at)) || isWide(at));
}

function wideCopper(board: BoardFile, net: string, layer: string, pads: readonly NeckPad[], amps: number) {
  const wide = pads.filter(({ narrow }) => narrow >= ipcWidth(amps, COOL));
  return (at: Point): boolean =>
    wide.some(holding(at)) ||
    poursOf(board, net).some((pour) =>
      isUnfilled(pour)
        ? pour.layers.includes(layer) && outlineHolds(pour, at)
        : (pour.fills.get(layer)?.some((fill) => fillHolds(fill, at)) ?? false),
    );
}

/** In mm: how closely wide copper is looked for, and how far a neck runs into it. */
const STEP = 0.05;
const INTO = 0.1;

/** The straight necks from a pad to the pours of its net round it that stay cool, whatever is in their way. */
export function necksToPours(board: BoardFile, net: string, pad: PadRef, amps: number): Neck[] {
  const { at, narrow: width, shape } = pad;
  return pad.layers.flatMap((layer) => {
    const isWide = wideCopper(board, net, layer, [], amps);
    return DIRS.flatMap(([dx, dy]): Neck | [] => {
      const along = (far: number): Point => [round3(at[0] + dx * far), round3(at[1] + dy * far)];
      for (let far = STEP; shapeDistance(shape, along(far)) <= PIN_NECK; far += STEP) {
        if (holding(along(far))(pad) || !isWide(along(far))) continue;
        const neck = { net, layer, points: [at, along(far + INTO)], width };
        return isCoolNeck(board, neck, [pad], amps) ? neck : [];
      }
      return [];
    });
  });
}
