// Charts as the hub describes them and the screens draw them.

export interface PlotSpec {
  title: string;
  x: PlotAxis;
  y: PlotAxis;
  /** The axis on the right. */
  y2: PlotAxis | null;
  /** The horizontal values. All curves of one run share a list. */
  xs: number[][];
  /** In the order in which they are drawn. */
  series: PlotSeries[];
  markers: PlotMarker[];
  /** Some series were thinned for drawing. */
  decimated: boolean;
}

export interface PlotAxis {
  label: string;
  unit: string;
  log: boolean;
}

export interface PlotSeries {
  id: string;
  label: string;
  unit: string;
  /** An index into the plot's `xs`. */
  x: number;
  y: number[];
  /** An index into the screen's colours. */
  color: number;
  /** Its place in a sweep's family, from 0 to 1. */
  shade: number;
  axis: "left" | "right";
  dashed: boolean;
  /** Each sample is marked with a dot. */
  points: boolean;
}

/** A curve on its own, with its horizontal values. */
export type PlotCurve = Omit<PlotSeries, "x"> & { x: number[] };

/** Curves with the same list of horizontal values get one between them. */
export function sharingX(curves: readonly PlotCurve[]): Pick<PlotSpec, "xs" | "series"> {
  const xs = [...new Set(curves.map(({ x }) => x))];
  return { xs, series: curves.map((curve) => ({ ...curve, x: xs.indexOf(curve.x) })) };
}

export type PlotMarker =
  | { kind: "band"; from: number; to: number; label: string | null }
  /** A level on a vertical axis, or a position on the horizontal one. */
  | { kind: "x" | "y"; at: number; label: string | null; axis: "left" | "right" };

/** Reflections against `z0` ohms, by frequency in Hz. */
export interface SmithSpec {
  z0: number;
  traces: { id: string; label: string; color: number; f: number[]; re: number[]; im: number[] }[];
  markers: { f: number; label: string }[];
}

/** Cuts through an antenna's pattern. Angles are degrees. */
export interface PolarSpec {
  unit: "dBi";
  /** `toward` says where on the board the angles point. */
  cuts: { id: string; label: string; toward?: string; color: number; angle: number[]; gain: number[] }[];
  peak: { gain: number; theta: number; phi: number };
  /** The gain at the centre; the rim is 30 dB above it. */
  floor: number;
}
