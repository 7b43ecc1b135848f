// A bench's run as a chart: one curve for each probe, or for a sweep a family of them.

import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { unique } from "@gavrovesk/protocol/lists";
import { type PlotAxis, type PlotCurve, type PlotSpec, sharingX } from "@gavrovesk/protocol/plot";
import type { AnalysisKind } from "@gavrovesk/protocol/sim/document";
import { joined } from "@gavrovesk/protocol/text";
import type { RunVectors } from "@gavrovesk/protocol/wire/sim";
import { offThread } from "../threads.js";
import { drawRun, type KeptRun, MANY_VALUES } from "./cache/read.js";
import { gains, phases } from "./traces.js";

/**
 * What a plot may hold in all, and one curve of it: a family of 40 shares the points that a single curve could have.
 */
const VALUES = { all: 100_000, curve: 2400 };

/** A kept run with its label: a sweep's point, "R7=10k". */
export interface LabelledRun {
  label: string | null;
  run: KeptRun;
}

/** A bench's kept runs as one chart; null when there is nothing to draw. */
export async function plotOf(
  analysis: AnalysisKind,
  runs: readonly LabelledRun[],
  title: string,
): Promise<PlotSpec | null> {
  const values = runs.reduce((sum, { run }) => sum + (run.index.x?.length ?? 0) * run.index.series.length, 0);
  if (values > MANY_VALUES) return offThread(import.meta.url, drawRuns, [analysis, runs, title]);
  return drawRuns(analysis, runs, title);
}

/** For a thread. */
export async function drawRuns(
  analysis: AnalysisKind,
  runs: readonly LabelledRun[],
  title: string,
): Promise<PlotSpec | null> {
  // An AC vector is drawn as a gain and a phase.
  const curves = runs.reduce((sum, { run }) => sum + run.index.series.length, 0) * (analysis === "ac" ? 2 : 1);
  const points = Math.min(VALUES.curve, Math.floor(VALUES.all / curves));
  const drawn: PlottedRun[] = [];
  for (const { label, run } of runs) drawn.push({ label, v: await drawRun(run, [], points) });
  return plotSpec(analysis, drawn, title);
}

interface PlottedRun {
  label: string | null;
  v: RunVectors;
}

function plotSpec(analysis: AnalysisKind, runs: readonly PlottedRun[], title: string): PlotSpec | null {
  const x = runs[0]?.v.x;
  const curves = curvesOf(runs);
  if (analysis === "op" || !x || x.values.length < 2 || curves.length === 0) return null;
  const { y, y2, drawn } = analysis === "ac" ? gainAndPhase(curves) : byUnit(curves, analysis === "noise");
  return {
    title,
    x: { label: xLabel(x.name), unit: x.unit, log: x.log },
    y,
    y2,
    ...sharingX(drawn),
    markers: [],
    decimated: runs.some(({ v }) => v.decimated),
  };
}

type Curve = PlotCurve & { imag: number[] | undefined };
type Drawn = Pick<PlotSpec, "y" | "y2"> & { drawn: PlotCurve[] };

/** Probe by probe, and within each run by run. */
function curvesOf(runs: readonly PlottedRun[]): Curve[] {
  const probes = unique(runs.flatMap(({ v }) => v.series.flatMap(({ name, again }) => (again ? [] : name))));
  return probes.flatMap((probe, color) =>
    runs.flatMap(({ label, v }, k): Curve[] => {
      const series = v.series.find(({ name }) => name === probe);
      if (!series) return [];
      const shade = runs.length > 1 ? k / (runs.length - 1) : 0;
      const look = { color, shade, axis: "left", dashed: false, points: false } as const;
      // Input and output noise are compared, so they share an axis.
      const unit = series.unit.replace(" (input)", "");
      const values = { unit, x: v.x.values, y: series.values, imag: series.imag };
      // Its flat 0 V would pass for a voltage.
      const name = joined([unescapeNet(probe), label, series.undriven && "(not driven)"], " ");
      return [{ id: `${probe}|${k}`, label: name, ...values, ...look }];
    }),
  );
}

const gainAndPhase = (curves: readonly Curve[]): Drawn => ({
  y: { label: "Gain", unit: "dB", log: false },
  y2: { label: "Phase", unit: "°", log: false },
  drawn: curves.flatMap(({ imag, id, label, y, ...curve }): PlotCurve[] => [
    { ...curve, id: `${id}|db`, label: `${label} dB`, unit: "dB", y: [...gains(y, imag)] },
    {
      ...curve,
      id: `${id}|ph`,
      label: `${label} phase`,
      unit: "°",
      y: [...phases(y, imag)],
      axis: "right",
      dashed: true,
    },
  ]),
});

/** The second unit gets the right axis; a third shares the left one. */
function byUnit(curves: readonly Curve[], log: boolean): Drawn {
  const [left, right] = new Set(curves.map(({ unit }) => unit));
  return {
    y: axisOf(left!, log),
    y2: right === undefined ? null : axisOf(right, log),
    drawn: curves.map(({ imag: _imag, ...curve }) => ({ ...curve, axis: curve.unit === right ? "right" : "left" })),
  };
}

function axisOf(unit: string, log: boolean): PlotAxis {
  if (unit.includes("/√Hz")) return { label: "Noise", unit, log };
  return { label: unit === "V" ? "Voltage" : unit === "A" ? "Current" : "Value", unit, log };
}

function xLabel(name: string): string {
  if (name.endsWith("-sweep")) return "Swept source";
  return name === "time" ? "Time" : name === "frequency" ? "Frequency" : name;
}
