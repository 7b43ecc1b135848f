// What range a plot's axis shows, and where a value lies on it.

export type Span = readonly [low: number, high: number];
export type ScaleKind = "lin" | "log";

export interface Axis {
  label: string;
  unit?: string | null | undefined;
  log?: boolean | undefined;
  /** Fixed, whatever the data. */
  domain?: Span | undefined;
  /** The domain must hold 0. */
  zero?: boolean | undefined;
}

export interface Scale {
  kind: ScaleKind;
  domain: Span;
  /** Pixels; a y axis runs from the bottom to the top. */
  range: Span;
  map(value: number): number;
  invert(pixel: number): number;
}

/** The least pixels round the plot area. `rightY2` stands in for `right` when there is a right-hand axis. */
export const PLOT_MARGIN = { left: 46, right: 12, rightY2: 46, top: 20, bottom: 30 } as const;

export function makeScale(kind: ScaleKind, domain: Span, range: Span): Scale {
  const along = kind === "log" ? Math.log10 : (value: number) => value;
  const back = kind === "log" ? (place: number) => 10 ** place : (place: number) => place;
  const start = along(domain[0]);
  const factor = (range[1] - range[0]) / (along(domain[1]) - start || 1);
  return {
    kind,
    domain,
    range,
    map: (value) => range[0] + (along(value) - start) * factor,
    invert: (pixel) => back(start + (pixel - range[0]) / factor),
  };
}

export function axisDomain(axis: Axis, values: Iterable<number>): Span {
  if (axis.domain) return axis.domain;
  const range = dataRange(values, axis.log);
  if (!range) return axis.log ? [1, 10] : [0, 1];
  return paddedDomain(range, axis.log ? "log" : "lin", { zero: axis.zero });
}

/** Of the finite values; null without any. */
export function dataRange(values: Iterable<number>, positiveOnly = false): Span | null {
  let low = Number.POSITIVE_INFINITY;
  let high = Number.NEGATIVE_INFINITY;
  for (const value of values) {
    if (!Number.isFinite(value) || (positiveOnly && value <= 0)) continue;
    if (value < low) low = value;
    if (value > high) high = value;
  }
  return low <= high ? [low, high] : null;
}

/** `pad` is a fraction of the range. Flat data gets room on both sides; a log axis gets no other padding. */
export function paddedDomain(
  range: Span,
  kind: ScaleKind,
  { zero = false, pad = 0.05 }: { zero?: boolean | undefined; pad?: number } = {},
): Span {
  if (kind === "log") return range[1] / range[0] < 1.0001 ? [range[0] / 2, range[1] * 2] : range;
  const [low, high] = zero ? [Math.min(range[0], 0), Math.max(range[1], 0)] : range;
  // A node at rest wanders in the last digits of the solver's arithmetic, which must not fill the plot as a signal.
  if (high === low || high - low < Math.abs(high) * 1e-9) {
    const room = low === 0 ? 1 : Math.abs(low) * 0.05;
    return [low - room, high + room];
  }
  const room = (high - low) * pad;
  return [zero && low === 0 ? 0 : low - room, zero && high === 0 ? 0 : high + room];
}
