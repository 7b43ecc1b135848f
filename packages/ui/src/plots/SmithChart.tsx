// Reflections on an impedance Smith chart, with what they mean at the point under the pointer.

import type { SmithSpec } from "@gavrovesk/protocol/plot";
import type { Point } from "@gavrovesk/protocol/point";
import type { ComplexPair } from "@gavrovesk/protocol/wire/em";
import { useMemo, useState } from "react";
import { formatNumber, formatQuantity } from "../lib/numbers.js";
import { leastIndex, nearestIndex } from "../lib/plot/series.js";
import {
  gammaOfZ,
  impedanceAt,
  nearestPoint,
  reactanceArc,
  reactanceLabel,
  reactancePoint,
  resistanceCircle,
  returnLoss,
  SMITH_REACTANCES,
  SMITH_RESISTANCES,
  smithPath,
  vswr,
} from "../lib/plot/smith.js";
import { smithProps } from "../lib/plot/specs.js";
import { anchorAt, Disc, type SharedCursor, useDisc } from "./shared.js";

interface Trace {
  id: string;
  label: string;
  color: string;
  /**
   * Runs parallel to `re` and `im`. Without it a picked point reads without a frequency, and
   * `onCursor` gets null.
   */
  f?: readonly number[];
  re: readonly number[];
  im: readonly number[];
}

export interface SmithChartProps extends SharedCursor {
  title: string;
  traces: readonly Trace[];
  z0: number;
  markers: readonly { f: number; label: string }[];
  size: number;
}

/**
 * Taken from `sampleOf`, so a sample that exists has finite coordinates and knows its trace.
 */
type Sample = NonNullable<ReturnType<typeof sampleOf>>;

/**
 * How near the pointer must come to a point. It is divided by the rim before use, since distances
 * are measured in radii: with a rim of 120 pixels the reach is 0.2.
 */
const PICK_PIXELS = 24;
/**
 * Each reactance with both signs, for the inductive upper half and the capacitive lower half.
 */
const REACTANCES = SMITH_REACTANCES.flatMap((x) => [x, -x]);

/**
 * The props are kept while the spec is the same. New `traces` at each render would make the chart
 * build its paths again with every move of the pointer.
 */
export function SmithOf({ spec, ...rest }: { spec: SmithSpec; title: string; size: number } & SharedCursor) {
  return <SmithChart {...useMemo(() => smithProps(spec), [spec])} {...rest} />;
}

export function SmithChart({ title, traces, z0, markers, size, cursor, onCursor }: SmithChartProps) {
  const disc = useDisc(size);
  const { centre, rim } = disc;
  // From the plane of the reflection, where the rim has radius 1, to pixels. The imaginary part
  // goes up but SVG's y goes down, so it is subtracted: [0, 1] lands at the top of the rim.
  const place = ([a, b]: ComplexPair) => ({ x: centre + rim * a, y: centre - rim * b });
  const grid = useMemo(() => gridOf(centre, rim), [centre, rim]);
  // Points that `sampleOf` refuses are left out, so no NaN gets into a path. There is one path for
  // each trace, also for one without points, because the drawing finds them by the trace's index.
  const paths = useMemo(
    () =>
      traces.map((trace) =>
        smithPath(
          trace.re.flatMap((_, i) => sampleOf(trace, i) ?? []).map(({ gamma }) => gamma),
          centre,
          rim,
        ),
      ),
    [traces, centre, rim],
  );

  const [picked, setPicked] = useState<Sample | null>(null);
  // The pointer's y goes down, so it is negated to compare with the imaginary part. The parent
  // hears only the frequency, as that is what other charts can follow.
  const pick = (at: Point | null) => {
    const sample = at && sampleNear(traces, [at[0], -at[1]], PICK_PIXELS / rim);
    setPicked(sample);
    onCursor?.(sample?.f ?? null);
  };
  // The nearest sample of each trace, not an interpolated one; a trace that has none there is
  // skipped.
  const atFrequency = (f: number) => traces.flatMap((trace) => sampleOf(trace, nearestIndex(trace.f ?? [], f)) ?? []);
  // Without a shared cursor the point picked here counts, at most one. With one, `picked` is
  // ignored: null shows nothing, and a frequency shows a point on each trace that has one.
  const entries = cursor === undefined ? (picked ? [picked] : []) : cursor === null ? [] : atFrequency(cursor);
  const marks = stacked(
    markers.flatMap(({ f, label }) => atFrequency(f).map(({ trace, gamma }) => ({ ...place(gamma), label, trace }))),
  );
  // Only the first entry is read out, though every entry gets a dot. The trace is named only if
  // there are several.
  const readout = entries[0] ? readingOf(entries[0], z0, traces.length > 1) : `Z0 ${formatQuantity(z0, "Ω")}`;

  return (
    <Disc disc={disc} title={title} grid={grid} readout={readout} curves={traces} onPointer={pick}>
      {SMITH_RESISTANCES.map((r) => (
        <text key={r} {...place(gammaOfZ([r, 0]))} dx={2} dy={-3}>
          {r}
        </text>
      ))}
      {REACTANCES.map((x) => {
        // The label is pushed outwards from the centre by 9 pixels along the point's direction;
        // the 4 in `dy` brings the text's middle, rather than its baseline, to that height.
        const [a, b] = reactancePoint(x);
        return (
          <text key={`x${x}`} {...place([a, b])} dx={9 * a} dy={4 - 9 * b} textAnchor={anchorAt(a)}>
            {reactanceLabel(x)}
          </text>
        );
      })}
      {traces.map(({ id, color }, i) => (
        <path key={id} className="curve" d={paths[i]} style={{ color }} />
      ))}
      {marks.map(({ x, y, labelY, label, trace: { id, color } }) => (
        <g key={`${id} ${label}`} style={{ color }}>
          <circle cx={x} cy={y} r={3} />
          <text className="title" x={x + 5} y={labelY}>
            {label}
          </text>
        </g>
      ))}
      {entries.map(({ trace: { id, color }, gamma }) => (
        <circle key={id} cx={place(gamma).x} cy={place(gamma).y} r={4} style={{ color }} />
      ))}
    </Disc>
  );
}

/**
 * The last piece of the path is the horizontal diameter, where the reactance is zero.
 */
function gridOf(centre: number, rim: number) {
  const arcs = REACTANCES.map((x) => smithPath(reactanceArc(x), centre, rim));
  return (
    <>
      {SMITH_RESISTANCES.map(resistanceCircle).map((circle) => (
        <circle key={circle.radius} cx={centre + rim * circle.centre} cy={centre} r={rim * circle.radius} />
      ))}
      <path d={`${arcs.join("")}M${centre - rim} ${centre}h${2 * rim}`} />
    </>
  );
}

/** Null for one that is missing or no number. */
function sampleOf(trace: Trace, index: number) {
  // An index out of range, such as -1, reads undefined and so becomes NaN, which the test below
  // refuses. Callers can thus pass on a search's result unchecked.
  const gamma: ComplexPair = [trace.re[index] ?? Number.NaN, trace.im[index] ?? Number.NaN];
  return gamma.every(Number.isFinite) ? { trace, gamma, f: trace.f?.[index] } : null;
}

/**
 * Each trace offers its nearest point, those out of reach fall away, and the closest of the rest
 * wins. If none is left, the lookup gives undefined, which becomes null.
 */
function sampleNear(traces: readonly Trace[], at: ComplexPair, reach: number): Sample | null {
  const apart = ({ gamma }: Sample) => Math.hypot(gamma[0] - at[0], gamma[1] - at[1]);
  const near = traces
    .flatMap((trace) => sampleOf(trace, nearestPoint(trace.re, trace.im, at)) ?? [])
    .filter((sample) => apart(sample) < reach);
  return near[leastIndex(near.length, (i) => apart(near[i]!))] ?? null;
}

/** From the top down, each label gives way to those before it. */
function stacked<Dot extends { x: number; y: number }>(dots: readonly Dot[]) {
  const placed: (Dot & { labelY: number })[] = [];
  for (const dot of dots.toSorted((a, b) => a.y - b.y)) {
    // A label starts 5 pixels above its dot. With dots at y 50 and 53 and the same x, the first
    // label stands at 45; the second would be at 48, less than 12 away, and moves to 57. The dots
    // themselves stay.
    let labelY = dot.y - 5;
    for (const other of placed)
      if (Math.abs(other.x - dot.x) < 60 && Math.abs(other.labelY - labelY) < 12) labelY = other.labelY + 12;
    placed.push({ ...dot, labelY });
  }
  return placed;
}

/**
 * Parts that don't apply, a missing frequency or an unneeded name, are false and are filtered out
 * before joining, so no separator is left over.
 */
function readingOf({ trace, gamma, f }: Sample, z0: number, named: boolean): string {
  return [
    f !== undefined && formatQuantity(f, "Hz", 5),
    impedanceAt(gamma, z0),
    `RL ${formatQuantity(returnLoss(gamma), "dB", 3)}`,
    `VSWR ${formatNumber(vswr(gamma), 3)}`,
    named && trace.label,
  ]
    .filter(Boolean)
    .join(" · ");
}
