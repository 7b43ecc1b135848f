// A plot's curves: their values, their paths and their colours.

import type { Point } from "@gavrovesk/protocol/point";
import { makeScale, type Span } from "./axes.js";

/** Of lists of different lengths, the shorter one counts. */
export interface Series {
  id: string;
  label: string;
  x: ArrayLike<number>;
  y: ArrayLike<number>;
  /** Left unless given. */
  axis?: "left" | "right" | undefined;
  color?: string | undefined;
}

export const SERIES_COLORS = [1, 2, 3, 4, 5, 6, 7].map((n) => `var(--series-${n})`) as readonly string[];

export const seriesColor = (n: number): string => SERIES_COLORS[n % SERIES_COLORS.length]!;

/** Shade i of n, from the colour itself to one that has faded more than halfway into the plot's surface. */
export function shadeColor(color: string, i: number, n: number): string {
  return n <= 1 ? color : `color-mix(in srgb, ${color} ${Math.round(100 - (55 * i) / (n - 1))}%, var(--surface))`;
}

export function* seriesXs(series: readonly Series[]): Generator<number> {
  for (const { x, y } of series) for (let i = 0; i < Math.min(x.length, y.length); i++) yield x[i]!;
}

/**
 * The y values that one side's curves show in an x window: their samples in it, and where their lines cross its two edges.
 * Without those a window between two samples would show nothing. Lines are straight on the screen, so `log` must say
 * which axes are logarithmic.
 */
export function* seriesValues(
  series: readonly Series[],
  side: "left" | "right",
  window: Span,
  log: { x?: boolean | undefined; y?: boolean | undefined } = {},
): Generator<number> {
  const drawable = (value: number, logarithmic?: boolean) => Number.isFinite(value) && (!logarithmic || value > 0);
  for (const { x, y, axis = "left" } of series) {
    if (axis !== side) continue;
    const drawn = (i: number) => drawable(x[i]!, log.x) && drawable(y[i]!, log.y);
    for (let i = 0; i < Math.min(x.length, y.length); i++) {
      const to = x[i]!;
      if (to >= window[0] && to <= window[1]) yield y[i]!;
      if (i === 0) continue;
      const from = x[i - 1]!;
      for (const edge of window) {
        const crosses = Math.min(from, to) < edge && edge < Math.max(from, to);
        if (!crosses || !drawn(i - 1) || !drawn(i)) continue;
        const part = makeScale(log.x ? "log" : "lin", [from, to], [0, 1]).map(edge);
        yield makeScale(log.y ? "log" : "lin", [y[i - 1]!, y[i]!], [0, 1]).invert(part);
      }
    }
  }
}

/** A polyline through points in pixels; null leaves a gap. */
export function svgPath(points: readonly (Readonly<Point> | null)[]): string {
  return points
    .map((point, i) => (point ? `${points[i - 1] ? "L" : "M"}${point[0].toFixed(1)} ${point[1].toFixed(1)}` : ""))
    .join("");
}
