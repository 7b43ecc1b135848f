// The charts of EM results: S-parameters over frequency, reflections on a Smith chart, and an antenna's pattern.

import {
  type PlotCurve,
  type PlotMarker,
  type PlotSpec,
  type PolarSpec,
  type SmithSpec,
  sharingX,
} from "@gavrovesk/protocol/plot";
import { formatSi } from "@gavrovesk/protocol/spice";
import type {
  AntennaPlots,
  AntennaResult,
  ComplexPair,
  FeedResult,
  FrequencySpan,
  MatchResult,
  MatchSolution,
  TuneResult,
} from "@gavrovesk/protocol/wire/em";
import { cutAngles, level } from "../em/numbers.js";

/**
 * A curve has no colour until plot gives it one by its place in the list, so the order in which
 * curves are added decides their colours.
 */
type Curve = Omit<PlotCurve, "color">;

export function feedPlot({ net, curve: fitted, points, coarse, bands }: FeedResult): PlotSpec {
  const { f, s11, s21, s22 } = fitted ?? points;
  const drawn = [curve("s11", "S11", f, s11), curve("s21", "S21", f, s21), dashed(curve("s22", "S22", f, s22))];
  // Without a fitted curve the lines only join what was solved.
  const curves = drawn.map((each) => ({ ...each, points: fitted === null }));
  // Added after the map above, which would otherwise take away its points where there is a fitted
  // curve.
  if (coarse) curves.push(dotted(curve("s11c", "S11, coarser mesh", coarse.f, coarse.s11)));
  return plot(`S-parameters of ${net}`, "S", curves, [...bands.map(shaded), levelAt(10), levelAt(15)]);
}

export function antennaPlot(result: AntennaResult): PlotSpec {
  const { antenna, coarse, band, resonance, matched } = result;
  const curves = s11Curves(result);
  if (coarse) curves.push(dotted(curve("s11c", "Coarser", coarse.f, coarse.s11)));
  const markers = bandMarkers(band);
  // The resonance is that of the antenna alone, so it is not marked when the matched curve leads,
  // nor when the result flags it as lying at an edge.
  if (!resonance.edge && !matched) markers.push({ kind: "x", at: resonance.f, label: null, axis: "left" });
  return plot(`S11 of ${antenna}`, "S11", curves, markers);
}

export function antennaPolar({ farfield, stack }: AntennaResult): PolarSpec | null {
  if (!farfield?.cuts.length) return null;
  // Gains that are not finite are dropped, as a single NaN would spoil the maximum. The floor
  // below rounds the highest gain up to a ten and goes 30 under it: 2.1 gives 10 and so −20, and
  // no gains at all give −30.
  const gains = farfield.cuts.flatMap(({ gain }) => gain).filter(Number.isFinite);
  const { gain, theta, phi } = farfield.peak;
  return {
    unit: "dBi",
    cuts: farfield.cuts.map(({ plane, axes, angle, gain }, color) => ({
      id: plane,
      label: `${plane} plane${axes ? ` · ${axes}` : ""}`,
      // The plot has 0° at its top and counts clockwise: so drawn, the board's plane lies as
      // beside it in the board's view.
      ...(axes === "XY"
        ? { toward: "0° top, 90° right of the board", angle: angle.map((each) => 90 - each) }
        : { toward: axes ? cutAngles(axes, stack) : "0° at the peak", angle }),
      color,
      gain,
    })),
    peak: { gain, theta, phi },
    floor: Math.ceil((gains.length > 0 ? Math.max(...gains) : 0) / 10) * 10 - 30,
  };
}

export const feedSmith = (result: FeedResult): SmithSpec => smith(result, null);

/**
 * Unlike a feed's chart, this one marks where the curve passes the two edges of the band.
 */
export const antennaSmith = (result: AntennaResult): SmithSpec => smith(result, result.band);

/** A given band is shaded in place of the results' own. `stale` is of `result`, as a tuning beside it may be newer. */
export function antennaPlots(of: {
  antenna: string;
  result: AntennaResult | null;
  stale: boolean;
  tune: TuneResult | null;
  match: MatchResult | null;
  band?: FrequencySpan | null | undefined;
}): AntennaPlots {
  const { antenna, result, stale, tune, match } = of;
  // Without a result the chart can still hold the tuned curve alone.
  const solved = result ? s11Curves(result) : [];
  // Done before the tuned curve is added, so that its label stays as it is.
  const curves = stale ? solved.map((each) => ({ ...each, label: `${each.label} · stale` })) : solved;
  const tuned = tune?.proposal?.curve;
  if (tuned) curves.push(dashed(curve("tuned", "Tuned", tuned.f, tuned.s11)));
  // The setup's band goes first, then the analysed one, then the Tune's target if that is a band.
  // With none of them only the −10 dB line is left.
  const band = of.band ?? result?.band ?? (tune?.target.kind === "band" ? tune.target : null);
  return {
    s11: curves.length > 0 ? plot(`S11 of ${antenna}`, "S11", curves, bandMarkers(band)) : null,
    match: match?.solutions.map((solution) => beforeAndAfter(antenna, solution, of.band ?? match.band)) ?? [],
  };
}

function beforeAndAfter(name: string, { smith: { f, antenna, matched } }: MatchSolution, band: FrequencySpan) {
  // The colours 0 and 1 are the ones plot gives to the first and second curve, so each trace looks
  // the same in both charts as long as the order is kept.
  const traces = [
    { id: "antenna", label: "Antenna", color: 0, f, ...antenna },
    { id: "matched", label: "Matched", color: 1, f, ...matched },
  ];
  // Pairs the separate real and imaginary lists again, as curve takes pairs.
  const [before, after] = traces.map(({ id, label, re, im }) =>
    curve(
      id,
      label,
      f,
      re.map((part, i): ComplexPair => [part, im[i] ?? 0]),
    ),
  );
  return {
    smith: { z0: 50, traces, markers: edgeMarkers(band) },
    s11: plot(`S11 of ${name} before and after`, "S11", [dashed(before!), after!], bandMarkers(band)),
  };
}

/**
 * Draws the fitted curve if there is one, else the solved points, around the result's own
 * reference resistance.
 */
function smith({ ohms, curve, points }: FeedResult | AntennaResult, band: FrequencySpan | null): SmithSpec {
  const { f, s11 } = curve ?? points;
  const trace = { id: "s11", label: "S11", color: 0, f, re: s11.map(([re]) => re), im: s11.map(([, im]) => im) };
  return { z0: ohms, traces: [trace], markers: band ? edgeMarkers(band) : [] };
}

const edgeMarkers = ({ start, stop }: FrequencySpan) => [start, stop].map((f) => ({ f, label: formatSi(f, "Hz", 4) }));

const plot = (title: string, label: string, curves: Curve[], markers: PlotMarker[]): PlotSpec => ({
  title,
  x: { label: "Frequency", unit: "Hz", log: false },
  y: { label, unit: "dB", log: false },
  y2: null,
  ...sharingX(curves.map((each, color) => ({ ...each, color }))),
  markers,
  decimated: false,
});

/** The first is what the analysis is judged by. */
function s11Curves({ matched, uncounted, ...result }: AntennaResult): Curve[] {
  const { f, s11 } = result.curve ?? result.points;
  // The plain name would mislead where a network is involved, so the label changes if there is a
  // matched curve or if uncounted is not empty.
  const alone = curve("s11", matched || uncounted?.length ? "Antenna alone" : "S11", f, s11);
  if (!matched) return [alone];
  // The matched curve must stay first and solid; the antenna alone follows it dashed, for
  // comparison.
  return [curve("matched", `With ${matched.parts.join(", ")}`, matched.curve.f, matched.curve.s11), dashed(alone)];
}

/**
 * Turns complex values into decibels point by point, so x and values must run in step.
 */
const curve = (id: string, label: string, x: number[], values: ComplexPair[]): Curve => ({
  id,
  label,
  unit: "dB",
  x,
  y: values.map(level),
  axis: "left",
  dashed: false,
  points: false,
  shade: 0,
});

const dashed = (plain: Curve): Curve => ({ ...plain, dashed: true });
/**
 * Both helpers return a copy; this one differs from dashed by also showing the points.
 */
const dotted = (plain: Curve): Curve => ({ ...plain, dashed: true, points: true });

const shaded = ({ start, stop }: FrequencySpan): PlotMarker => ({ kind: "band", from: start, to: stop, label: null });
/**
 * Takes the distance below zero as a positive number: 10 draws a line at −10, labelled “−10 dB”.
 */
const levelAt = (below: number): PlotMarker => ({ kind: "y", at: -below, label: `−${below} dB`, axis: "left" });
const bandMarkers = (band: FrequencySpan | null): PlotMarker[] => [...(band ? [shaded(band)] : []), levelAt(10)];
