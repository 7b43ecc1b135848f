// What an agent reads of a feed check and of an antenna analysis: the verdict, the figures, and how far to trust them.

import { gapsOf, gapText } from "@gavrovesk/protocol/impedance";
import { groupBy } from "@gavrovesk/protocol/lists";
import { antennaStatus } from "@gavrovesk/protocol/sim";
import { percent } from "@gavrovesk/protocol/text";
import {
  type AntennaResult,
  bestMatch,
  type ComplexPair,
  type FarField,
  type FeedResult,
  type PatternCut,
} from "@gavrovesk/protocol/wire/em";
import { CONVERGED, zOf } from "../../em/antenna/read.js";
import { builtS11 } from "../../em/feed/built.js";
import { count, cutAngles, dB, level, mhz, rangeText, signed, spanText } from "../../em/numbers.js";
import { antennaOf } from "../../em/owners.js";
import { centreOf } from "../../em/requests.js";
import { table } from "../design.js";
import { boardText, bwText, copperText, findingLines, noteLines, parts, resonanceText, zText } from "./format.js";

/**
 * Writes a finished feed check or antenna analysis as text for an agent. describeFeed and
 * describeAntenna each hand parts a list that runs from a heading with the verdict, through tables
 * and the comparison of meshes, to the findings and closing lines; entries that don't apply are
 * false, null or empty. The figures come from the result, and the caller says whether it is stale.
 * A feed's verdict is looked up by the status in its result, while an antenna's status is worked
 * out here from its S11.
 */
const FEED_VERDICTS = {
  ok: "S11 at or under −15 dB in every band",
  note: "S11 between −15 and −10 dB in a band",
  warning: "S11 over −10 dB in a band",
};

/**
 * Each text breaks off before the band, because the heading puts the band's name right after it.
 */
const ANTENNA_VERDICTS = {
  ok: "S11 at or under −10 dB across",
  note: "S11 between −10 and −6 dB in",
  warning: "S11 over −6 dB in",
};

/**
 * Covers the cuts that lie along the board's axes; a cut whose axes are null gets its words in
 * planeName.
 */
const PLANE = {
  XY: "the board’s plane",
  XZ: "square to the board, along its x",
  YZ: "square to the board, along its y",
};

/**
 * The band table gives the worst values and the last table a few single frequencies, so a dip
 * between those samples shows only in the first.
 */
export function describeFeed(result: FeedResult, stale: boolean): string {
  const { net, ends, sweep, bands, convergence, sections } = result;
  const { f, s11, s21, s22 } = result.points;
  // These are places in f, not frequencies, so that the same index reads s11, s21 and s22. They
  // are not made unique: a sweep with very few points can repeat a row.
  const samples = [sweep.start, centreOf(sweep), sweep.stop].map((wanted) => nearest(f, wanted));
  return parts([
    `# ${net}: ${ends[0]} (port 1) to ${ends[1]} (port 2), ${spanText(sweep)}, ${result.ohms} Ω ports: ${FEED_VERDICTS[result.status]}`,
    stale && staleText(result, "check"),
    table(
      ["Band", "S11 worst", "S11 as built", "S22 worst", "S21 worst", "Mismatch loss"],
      bands.map((band) => [
        band.name,
        ...[band.s11, builtS11(band), band.s22, band.s21, band.mismatch].map((value) => dB(value)),
      ]),
    ),
    convergence
      ? `Meshes ${meshSizes(result)}: they differ by up to ${convergence.s11} dB in S11, ${convergence.s21} dB in S21, ${convergence.phase}° in S21’s phase.`
      : oneMesh(result),
    sections.length > 0 && sectionTable(sections),
    table(
      ["Frequency", "S11", "S21", "S22"],
      samples.map((i) => [mhz(f[i]!), ...[s11, s21, s22].map((values) => levelText(values[i]!))]),
    ),
    ...findingLines(result.findings, bands),
    ...closing(result, true),
  ]);
}

export function describeAntenna(result: AntennaResult, how: { stale: boolean; details: boolean }): string {
  const { band, matched, uncounted, resonance, bandwidth, zin, farfield } = result;
  // Where this is empty, the column for the lowest S11 and the sentence about it both drop out.
  // Headings and cells test best and matched separately, so a change to one of these conditions
  // must be made in both rows or the columns shift.
  const best = bestMatch(result);
  const as = matched ? "with its match, " : uncounted?.length ? "alone, " : "";
  // With a match on the board, the verdict judges the matched S11, otherwise the antenna's own.
  // The ?? keeps a matched value of 0 dB, which || would skip.
  const verdict = ANTENNA_VERDICTS[antennaStatus(matched?.s11 ?? band.s11)];
  return parts([
    `# ${antennaOf(result)} (antenna, feed ${result.feed}), ${spanText(result.sweep)}, ${result.ohms} Ω port: ${as}${verdict} ${band.name}`,
    how.stale && staleText(result, "analysis"),
    result.omit && `As em_match solved it: fed at ${result.feed}, with ${result.omit.join(", ")} left out.`,
    table(
      [
        ...["Resonance", "S11 there", ...(best ? ["Lowest S11"] : [])],
        ...["−10 dB bandwidth", `Zin at ${mhz(zin.f)}`],
        ...(matched ? [`${band.name} worst S11, alone`, "With its match"] : [`${band.name} worst S11`]),
      ],
      [
        [
          resonanceText(resonance.f, resonance),
          dB(resonance.s11),
          ...(best ? [`${dB(best.s11)} at ${mhz(best.f)}`] : []),
          bwText(bandwidth, bandwidth?.open ? ", past the sweep" : ""),
          zText(zin),
          dB(band.s11),
          ...(matched ? [dB(matched.s11)] : []),
        ],
      ],
    ),
    best && "The resonance is where the reactance passes zero. The antenna matches 50 Ω best elsewhere.",
    antennaMeshes(result),
    !resonance.reactive && !resonance.edge && boardText(resonance.f),
    ...(farfield ? pattern(farfield, matched !== undefined) : []),
    ...(how.details ? details(result) : []),
    ...findingLines(result.findings, [band]),
    ...closing(result, how.details),
  ]);
}

/** What an older version kept is of no board. */
const staleText = ({ boardSha }: FeedResult | AntennaResult, what: string): string =>
  boardSha
    ? `The board has changed since this ${what}: run em_run again for the board as it is.`
    : `An older version of Vesk made this ${what}: run em_run again.`;

/** A long feed has dozens of sections, so those of one width share a row. */
function sectionTable(sections: FeedResult["sections"]): string {
  // Nulls vanish here because flatMap flattens the empty array, while a value of 0 stays. If
  // nothing is known, the cell is a dash.
  const range = (values: (number | null)[], text?: (value: number) => string) => {
    const known = values.flatMap((value) => value ?? []);
    return known.length > 0 ? rangeText(known, text) : "—";
  };
  const ohms = (values: (number | null)[]) => range(values, (z) => `${z.toFixed(1)} Ω`);
  // Sections share a row by structure and width, not by being neighbours. Lengths 0–2 and 3–5 of
  // one width with another width between them give "2 in 0–5" and a row "2–3", so the spans of
  // rows can overlap.
  const rows = [...groupBy(sections, ({ structure, w }) => `${structure} ${w}`).values()].map((alike) => {
    // Taking the first start and the last end gives the whole span only while the sections are
    // listed in order along the feed.
    const [{ from, w }, { to }] = [alike[0]!, alike.at(-1)!];
    return [
      alike.length > 1 ? `${alike.length} in ${from}–${to}` : `${from}–${to}`,
      `${w} / ${range(alike.flatMap(gapsOf), gapText)} mm`,
      ohms(alike.map(({ z2d }) => z2d)),
      ohms(alike.map(({ z2dModel }) => z2dModel)),
      ohms(alike.map(({ z3d }) => z3d)),
      `${range(alike.map(({ eeff2dModel }) => eeff2dModel))} / ${range(alike.map(({ eeff3d }) => eeff3d))}`,
    ];
  });
  // The 2D figure for εeff is that of the section as modeled; the one as built appears only in the
  // impedance column.
  return table(["Section (mm)", "W / G", "2D as built", "2D as modeled", "3D", "εeff 2D / 3D"], rows);
}

/**
 * Without a convergence record there was nothing to compare, and the text says so instead of
 * giving a judgement.
 */
function antennaMeshes(result: AntennaResult): string {
  if (!result.convergence) return oneMesh(result);
  const { shift, s11, converged, tolerance } = result.convergence;
  const judgement = converged ? "converged" : "not converged";
  // A null shift leaves out the whole clause on the resonance, with its tolerance; the S11
  // difference and the judgement are still given.
  const moves =
    shift === null ? "" : `the resonance moves ${mhz(shift)} between them (${CONVERGED * 100}% is ${mhz(tolerance)}), `;
  return `Meshes ${meshSizes(result)} (the second finer near the antenna): ${moves}S11 differs by up to ${s11} dB in the band: ${judgement}.`;
}

/** The far field is the antenna's own, whatever match the board has. */
function pattern({ f, peak, cuts, efficiency }: FarField, isMatched: boolean): string[] {
  const cutRow = (cut: PatternCut) => {
    const [most, least] = [Math.max(...cut.gain), Math.min(...cut.gain)];
    // The exact lookup works because both extremes are taken from this same array. If several
    // angles share the gain, the first one is named.
    const where = (gain: number) => angleText(cut, cut.angle[cut.gain.indexOf(gain)]!);
    return [
      planeName(cut),
      `${signed(most)} dBi at most, ${signed(least)} dBi at least`,
      `most at ${where(most)}, least at ${where(least)}`,
    ];
  };
  // The realized gain counts the mismatch, so for a matched antenna the words say that it is the
  // value without the match.
  const gains = `${signed(peak.gain)} dBi (realized ${signed(peak.realized)} dBi${isMatched ? " without its match" : ""}, directivity ${signed(peak.directivity)} dBi)`;
  return [
    table(
      [`Pattern at ${mhz(f)}`, "Gain", "Where"],
      [["Peak", gains, `θ ${peak.theta}°, φ ${peak.phi}°`], ...cuts.map(cutRow)],
    ),
    efficiency
      ? `Radiation efficiency ${percent(efficiency.radiation)}, total ${percent(efficiency.total)} with the mismatch${isMatched ? " that it has without its match" : ""} (dielectric loss only: copper is drawn lossless).`
      : "The model has no losses: no efficiency.",
  ];
}

/**
 * Gives the longer part of an antenna's answer, used only when details are asked for: the cuts
 * angle by angle, S11 and Zin at chosen frequencies, nearby copper and a changed arm.
 */
function details({
  farfield,
  sweep,
  band,
  resonance,
  curve,
  points,
  ohms,
  keepout,
  arm,
  stack,
}: AntennaResult): string[] {
  const cutTable = (cut: PatternCut) => {
    // Keeps the places of the angles that are multiples of 30, so that gain can be read at the
    // same index. A cut in steps of 10° from 0 to 350 shrinks to 12 columns. Negative angles pass
    // too, as −0 equals 0.
    const shown = cut.angle.flatMap((angle, i) => (angle % 30 === 0 ? i : []));
    const gains = ["Gain (dBi)", ...shown.map((i) => signed(cut.gain[i]!))];
    return `${planeName(cut)}${cut.axes ? `, ${cutAngles(cut.axes, stack)}` : ""}:\n${table(["Angle", ...shown.map((i) => `${cut.angle[i]}°`)], [gains])}`;
  };
  // The curve is preferred where the result has one. Both arrays must come from the same source,
  // since one index reads them together.
  const { f, s11 } = curve ?? points;
  const wanted = [sweep.start, band.start, centreOf(band), band.stop, resonance.f, sweep.stop];
  // Wanted frequencies that fall on the same point are shown once. With points each 100 MHz from
  // 2000 to 3000, a band of 2400 to 2500 with its centre at 2450, and a resonance at 2430, the
  // places are 0, 4, 4, 5, 4 and 10, which leaves four rows. The comparator is needed because a
  // plain sort would put 10 before 4.
  const samples = [...new Set(wanted.map((each) => nearest(f, each)))].sort((a, b) => a - b);
  const others = keepout.map((other) => `${other.layer} ${copperText(other)}`);
  return [
    ...(farfield?.cuts ?? []).map(cutTable),
    table(
      ["Frequency", "S11", "Zin"],
      samples.map((i) => [mhz(f[i]!), levelText(s11[i]!), zText(zOf(s11[i]!, ohms))]),
    ),
    others.length > 0 ? `Other copper in the antenna’s extent: ${others.join(", ")}.` : "",
    arm
      ? `The open arm was changed in the model by ${arm.changed} mm (to ${arm.length} mm): the board is unchanged.`
      : "",
  ];
}

const planeName = ({ plane, axes }: PatternCut): string =>
  `${plane} plane (${axes ? `${axes}: ${PLANE[axes]}` : "at an angle to the board"})`;

/**
 * A cut off the board's axes has no φ or θ of its own to name, so its angles are told from the
 * peak.
 */
const angleText = ({ axes }: PatternCut, angle: number): string =>
  axes === null ? `${angle}° from the peak` : `${axes === "XY" ? "φ" : "θ"} ${angle}°`;

const levelText = (value: ComplexPair): string => dB(level(value), 2);

/** The place of the nearest frequency; of two as near, the lower. */
const nearest = (f: readonly number[], wanted: number): number =>
  f.reduce((best, each, i) => (Math.abs(each - wanted) < Math.abs(f[best]! - wanted) ? i : best), 0);

/**
 * The joining word suits the two meshes of a convergence check; a single mesh is worded by
 * oneMesh.
 */
const meshSizes = ({ meshes }: FeedResult | AntennaResult): string =>
  meshes.map(({ tets }) => `${count(tets)} tetrahedra`).join(" and ");

/**
 * Reads the last mesh, so the result must hold at least one.
 */
const oneMesh = ({ meshes }: FeedResult | AntennaResult): string =>
  `One mesh (${count(meshes.at(-1)!.tets)} tetrahedra): no convergence check.`;

/**
 * The feed check passes true for the file, the antenna analysis only when details are wanted.
 * Solver, time and memory are given in either case.
 */
const closing = (result: FeedResult | AntennaResult, withFile: boolean): string[] => [
  ...noteLines(result),
  withFile && result.touchstone ? `Touchstone: ${result.touchstone}` : "",
  `EMerge ${result.stats.emerge}, ${result.stats.seconds} s, ${result.stats.peakGb} GB at most.`,
];
