// Where everything of an x-y plot lies, for its size and its zoom, and what it reads at the cursor.

import type { Point } from "@gavrovesk/protocol/point";
import { solvedQuantity } from "../numbers.js";
import { type Axis, axisDomain, makeScale, PLOT_MARGIN, type Scale, type Span } from "./axes.js";
import { decimate, drawable, nearestIndex, type Series, seriesValues, seriesXs, svgPath } from "./series.js";
import { axisTicks, type Tick } from "./ticks.js";

export interface Curve extends Series {
  dashed?: boolean;
  /** Each sample gets a dot. */
  points?: boolean;
}

export interface Axes {
  x: Axis;
  y: Axis;
  y2?: Axis | null | undefined;
}

const MOST_DOTS = 400;

export type PlotLayout = ReturnType<typeof plotLayout>;

export function plotLayout(visible: readonly Curve[], axes: Axes, zoom: Span | null, width: number, height: number) {
  const { top } = PLOT_MARGIN;
  const bottom = height - PLOT_MARGIN.bottom;
  const series = axes.y2 ? visible : visible.map((curve): Curve => ({ ...curve, axis: "left" }));

  const window = zoom ?? axisDomain({ ...axes.x, zero: false }, seriesXs(series));
  const vertical = (axis: Axis, side: "left" | "right") => {
    const domain = axisDomain(axis, seriesValues(series, side, window, { x: axes.x.log, y: axis.log }));
    return laidOut(axis, domain, [bottom, top], (bottom - top) / 42);
  };
  const y = vertical(axes.y, "left");
  const y2 = axes.y2 ? vertical(axes.y2, "right") : null;
  const left = Math.max(PLOT_MARGIN.left, labelRoom(y.ticks));
  const rightMargin = y2 ? Math.max(PLOT_MARGIN.rightY2, labelRoom(y2.ticks)) : PLOT_MARGIN.right;
  const right = Math.max(left + 1, width - rightMargin);
  const x = laidOut(axes.x, window, [left, right], (right - left) / 90);

  const curves = series.map((curve) => {
    const on = (curve.axis === "right" && y2) || y;
    const points = decimate(curve.x, curve.y, x.scale, on.scale);
    const dotted = curve.points && sampleCount(curve) <= MOST_DOTS;
    const dots = dotted ? points.filter((point) => point !== null) : [];
    return { ...curve, on, points, path: svgPath(points), dots };
  });
  return { box: { left, right, top, bottom }, x, y, y2, curves, drawn: drawnOrder(curves) };
}

/**
 * The lowest first: a switcher's current fills its whole height, and would cover the voltage beside it. `over` counts
 * the curves that one covers all along, as a resistor's current does its voltage on an axis of its own.
 */
function drawnOrder<Drawn extends { points: readonly (Point | null)[] }>(curves: readonly Drawn[]) {
  const rises = new Map(curves.map((curve) => [curve, risesOf(curve.points)]));
  const order = curves.toSorted((a, b) => rises.get(b)! - rises.get(a)!);
  return order.map((curve, i) => ({
    ...curve,
    over: order.slice(0, i).filter(({ points }) => isSameLine(points, curve.points)).length,
  }));
}

const isSameLine = (a: readonly (Point | null)[], b: readonly (Point | null)[]): boolean =>
  a.length === b.length &&
  a.every((point, i) => {
    const other = b[i]!;
    return point && other ? Math.hypot(point[0] - other[0], point[1] - other[1]) < 1 : point === other;
  });

/** How far a curve goes up and down in all, in pixels. */
function risesOf(points: readonly (Point | null)[]): number {
  let [sum, last] = [0, null as Point | null];
  for (const point of points) {
    if (point && last) sum += Math.abs(point[1] - last[1]);
    last = point;
  }
  return sum;
}

/**
 * In pixels. A ripple on a supply has labels such as "3.300015", which would read as other numbers if they were cut.
 */
const labelRoom = (ticks: readonly Tick[]) =>
  Math.ceil(7 + 6.5 * Math.max(0, ...ticks.map(({ label }) => label.length)));

function laidOut(axis: Axis, domain: Span, range: Span, ticks: number) {
  const scale = makeScale(axis.log ? "log" : "lin", domain, range);
  return { unit: axis.unit, scale, ...axisTicks(axis, domain, Math.max(2, Math.floor(ticks))) };
}

export const sampleCount = ({ x, y }: Series): number => Math.min(x.length, y.length);

/** The cursor snaps to the first curve's nearest sample; null when that lies outside the plot. */
export function readoutAt({ x, curves }: PlotLayout, cursor: number) {
  const xs = curves[0]?.x ?? [];
  const at = xs[nearestIndex(xs, cursor)];
  if (at === undefined || at < x.scale.domain[0] || at > x.scale.domain[1]) return null;
  const rows = curves.map(({ id, label, color, dashed, on, ...samples }) => {
    const index = nearestIndex(samples.x, at);
    const value = samples.y[index] ?? Number.NaN;
    const dot = fits(value, on.scale) ? { cx: x.scale.map(samples.x[index]!), cy: on.scale.map(value) } : null;
    return { id, label, color, dashed, dot, text: solvedQuantity(value, on.unit) };
  });
  return { pixel: x.scale.map(at), text: solvedQuantity(at, x.unit, 6), rows };
}

export const fits = (value: number, scale: Scale): boolean => drawable(value, scale.kind === "log");
