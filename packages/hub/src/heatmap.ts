// Draws a grid of numbers in the heat maps' colours, to lie over the board: a layer's
// temperatures, or a field's strength.

import { THERMAL_RAMP } from "@gavrovesk/protocol/thermal";
import { png } from "./png.js";

/** The values that get the coldest and the hottest colour. */
export interface MapRange {
  min: number;
  max: number;
}

/** The board shows through a little. */
const ALPHA = 225;
const LEAST_RANGE = 0.5;

/** The grid's first row is the picture's top. A cell that holds NaN stays transparent. */
export const mapPng = (t: ArrayLike<number>, nx: number, ny: number, range: MapRange): Buffer =>
  png(nx, ny, mapPixels(t, nx, ny, range));

export function mapPixels(t: ArrayLike<number>, nx: number, ny: number, { min, max }: MapRange): Uint8Array {
  const pixels = new Uint8Array(nx * ny * 4);
  for (let c = 0; c < nx * ny; c++) {
    if (Number.isNaN(t[c])) continue;
    const colour = rampAt(max > min ? (t[c]! - min) / (max - min) : 0.5);
    for (let i = 0; i < 3; i++) pixels[4 * c + i] = colour[i]!;
    pixels[4 * c + 3] = ALPHA;
  }
  return pixels;
}

/** From 0, cold, to 1, hot; what is no finite number is cold. */
export function rampAt(u: number): [red: number, green: number, blue: number] {
  const along = (Number.isFinite(u) ? Math.min(Math.max(u, 0), 1) : 0) * (THERMAL_RAMP.length - 1);
  const stop = Math.min(Math.floor(along), THERMAL_RAMP.length - 2);
  const a = THERMAL_RAMP[stop]!;
  const b = THERMAL_RAMP[stop + 1]!;
  const mixed = (i: 0 | 1 | 2) => Math.round(a[i] + (b[i] - a[i]) * (along - stop));
  return [mixed(0), mixed(1), mixed(2)];
}

/** One range for all layers, wide enough that an evenly warm board does not show every colour. */
export function sharedRange(layers: readonly { min: { t: number }; max: { t: number } }[]): MapRange {
  const min = Math.min(...layers.map((layer) => layer.min.t));
  const max = Math.max(...layers.map((layer) => layer.max.t));
  const middle = (min + max) / 2;
  return max - min < LEAST_RANGE ? { min: middle - LEAST_RANGE / 2, max: middle + LEAST_RANGE / 2 } : { min, max };
}
