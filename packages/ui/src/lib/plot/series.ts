// A plot's curves: their values, their paths and their colours.

import type { Point } from "@gavrovesk/protocol/point";
import { makeScale, type Scale, type Span } from "./axes.js";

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
 * The y values that one side's curves show in an x window: their samples in it, and where their lines cross its two
 * edges. Without those a window between two samples would show nothing. Lines are straight on the screen, so `log` must
 * say which axes are logarithmic.
 */
export function* seriesValues(
  series: readonly Series[],
  side: "left" | "right",
  window: Span,
  log: { x?: boolean | undefined; y?: boolean | undefined } = {},
): Generator<number> {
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

export const drawable = (value: number, logarithmic?: boolean): boolean =>
  Number.isFinite(value) && (!logarithmic || value > 0);

/**
 * A curve in pixels, with at most four points in a column of them, so that every peak and dip shows; null is a gap. All
 * that lies left of the plot counts as one column, and so does all that lies right of it.
 */
export function decimate(xs: ArrayLike<number>, ys: ArrayLike<number>, x: Scale, y: Scale): (Point | null)[] {
  const points: (Point | null)[] = [];
  let column: Point[] = [];
  let place = Number.NaN;
  const flush = () => {
    points.push(...(column.length > 4 ? extremesOf(column) : column));
    column = [];
  };
  for (let i = 0; i < Math.min(xs.length, ys.length); i++) {
    if (!drawable(xs[i]!, x.kind === "log") || !drawable(ys[i]!, y.kind === "log")) {
      flush();
      if (points.at(-1)) points.push(null);
      continue;
    }
    const point: Point = [x.map(xs[i]!), y.map(ys[i]!)];
    const own = Math.floor(Math.min(Math.max(point[0], x.range[0] - 1), x.range[1] + 1));
    if (own !== place) flush();
    place = own;
    column.push(point);
  }
  flush();
  return points;
}

function extremesOf(column: readonly Point[]): Point[] {
  const [first, last] = [column[0]!, column.at(-1)!];
  const top = column.reduce((best, point) => (point[1] < best[1] ? point : best));
  const bottom = column.reduce((best, point) => (point[1] > best[1] ? point : best));
  const between = top[0] <= bottom[0] ? [top, bottom] : [bottom, top];
  return [first, ...between.filter((point) => point !== first && point !== last), last];
}

/** −1 for an empty list. */
export const nearestIndex = (values: ArrayLike<number>, wanted: number): number =>
  leastIndex(values.length, (i) => Math.abs(values[i]! - wanted));

/** The first index below `count` with the least cost; −1 when none has a finite one. */
export function leastIndex(count: number, cost: (index: number) => number): number {
  let best = -1;
  let least = Number.POSITIVE_INFINITY;
  for (let i = 0; i < count; i++) {
    const own = cost(i);
    if (own < least) [best, least] = [i, own];
  }
  return best;
}

/** A polyline through points in pixels; null leaves a gap. */
export function svgPath(points: readonly (Readonly<Point> | null)[]): string {
  return points
    .map((point, i) => (point ? `${points[i - 1] ? "L" : "M"}${point[0].toFixed(1)} ${point[1].toFixed(1)}` : ""))
    .join("");
}
