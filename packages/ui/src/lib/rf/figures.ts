// The texts and figure rows of EM results.

import type { ApplySource } from "@gavrovesk/protocol/events";
import { itemName } from "@gavrovesk/protocol/kicad/libid";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { rounded } from "@gavrovesk/protocol/rounding";
import { antennaStatus, BOARD_SPREAD, BOARD_SPREAD_WHY, type RfStatus } from "@gavrovesk/protocol/sim";
import { percent } from "@gavrovesk/protocol/text";
import {
  type AntennaResult,
  type Bandwidth,
  bestMatch,
  type EmStackUsed,
  type FeedResult,
  isFitted,
  type MatchNetwork,
  type MatchResult,
  type MatchSolution,
  type Resonance,
  type SlotSetting,
  type TuneResult,
} from "@gavrovesk/protocol/wire/em";
import type { Figure } from "../figure.js";
import { formatNumber, formatQuantity, inPrefix, MINUS, siExponent, siPrefix } from "../numbers.js";
import { dbiText } from "../plot/polar.js";
import { impedanceText } from "../plot/smith.js";

/**
 * Turns the results of antenna, feed, tuning and matching solves into short texts and label/value
 * rows. The row builders draw on shared helpers for resonance, bandwidth, S11 level and board
 * spread, so that one kind of quantity reads and warns alike in each of them. Functions keep no
 * state between calls: they read a result and return new data. A matching solution is named by its
 * index in `solutions`; `firstChoice`, `matchRows`, `matchSource` and `unnumberedText` all rely on
 * that one order, so a list sorted for display alone would make them disagree.
 */
export type VerdictTone = "ok" | "warn" | "error";

/**
 * The tones are one step sterner than the status names: a "note" shows as "warn" and a "warning"
 * as "error".
 */
export const VERDICT_TONES: Readonly<Record<RfStatus, VerdictTone>> = { ok: "ok", note: "warn", warning: "error" };

export const levelText = (db: number): string => formatQuantity(db, "dB", 3);

/**
 * The sign is written apart because `toFixed` would put a plain hyphen: -12.34 gives `MINUS` and
 * then "12.3 dB".
 */
export const dbText = (db: number): string => `${db < 0 ? MINUS : ""}${Math.abs(db).toFixed(1)} dB`;

/**
 * Rounding sees only the absolute value, so the sign is chosen from the number itself. Zero gets
 * none, and 0.5 gives "+0.5".
 */
const signed = (mm: number) => `${mm > 0 ? "+" : mm < 0 ? MINUS : ""}${rounded(Math.abs(mm), 2)}`;

export const signedMm = (mm: number): string => `${signed(mm)} mm`;

/** Both ends with one prefix. */
export function frequencyRange(start: number, stop: number): string {
  // The end with the larger absolute value picks the prefix for both, so 900 MHz to 1.1 GHz reads
  // "0.9–1.1 GHz".
  const exponent = siExponent(Math.max(Math.abs(start), Math.abs(stop)));
  return `${[start, stop].map((f) => formatNumber(inPrefix(f, exponent))).join("–")} ${siPrefix(exponent)}Hz`;
}

/**
 * Stays in MHz whatever the size, unlike `frequencyRange`.
 */
export const mhzRange = (start: number, stop: number): string =>
  `${rounded(start / 1e6, 1)}–${rounded(stop / 1e6, 1)} MHz`;

/**
 * With no second mesh there is nothing to judge, so the label has no tone at all instead of a good
 * or a bad one.
 */
export function convergenceLabel({ convergence }: AntennaResult): { text: string; tone?: VerdictTone } {
  if (!convergence) return { text: "One mesh" };
  return convergence.converged ? { text: "Converged", tone: "ok" } : { text: "Not converged", tone: "warn" };
}

// Feeds

export function feedVerdict({ bands, status }: FeedResult): { text: string; tone: VerdictTone } | null {
  // A higher S11 is a poorer match, so of -12 and -8 dB the maximum, -8, is the worst. A band's
  // `built` value stands in for its `s11` where there is one. When no finite value is left,
  // `Math.max` of nothing is -Infinity, which the check below turns into null.
  const worst = Math.max(...bands.map(({ s11, built = s11 }) => built).filter(Number.isFinite));
  const how = bands.some(({ built }) => built !== undefined) ? " as built" : "";
  return Number.isFinite(worst) ? { text: `S11 ${levelText(worst)}${how}`, tone: VERDICT_TONES[status] } : null;
}

/**
 * Findings that belong to a single band are left out; only warnings about the feed as a whole
 * remain.
 */
export const feedWarnings = ({ findings }: FeedResult): string[] =>
  findings.filter(({ severity, band }) => severity === "warning" && !band).map(({ text }) => text);

/** One mesh alone doesn't tell how far its answer can be trusted; the notes say why there is no other. */
const oneMesh = ({ notes }: Pick<AntennaResult, "notes">): Figure => ({
  label: "Meshes",
  value: "One · Accuracy not checked",
  title: notes.filter((note) => /^No second mesh|finer mesh/i.test(note)).join("\n"),
});

export function meshFigures({ convergence, notes }: FeedResult): Figure[] {
  if (!convergence) return [oneMesh({ notes })];
  const { s11, s21 } = convergence;
  // Only the change in S11 decides the warning, and it must exceed 1 dB: exactly 1 does not warn.
  return [{ label: "Meshes", value: `ΔS11 ${s11} dB · ΔS21 ${s21} dB`, warn: s11 > 1 }];
}

// Antennas

/** By `level`, as the place writes dB. */
export function antennaLevel({ band, matched, uncounted }: AntennaResult, level: (db: number) => string): string {
  // A matched result outranks the bare one, so the level of the antenna alone is given only where
  // no matching parts were counted.
  if (matched) return `S11 ${level(matched.s11)} with ${matched.parts.join(", ")}, 50 Ω at ${unescapeNet(matched.at)}`;
  return `S11 ${level(band.s11)}${uncounted?.length ? ` alone, ${uncounted.join(", ")} not counted` : ""}`;
}

/** Where an antenna's match is judged, and whether anything on the board says that this is right. */
export const referenceFigure = (net: string, { why, assumed }: NonNullable<MatchNetwork["reference"]>): Figure => ({
  label: "50 Ω at",
  value: `${unescapeNet(net)}${assumed ? " · Assumed" : ""}`,
  title: `50 Ω ${why}`,
  warn: assumed,
});

const at = (f: number, value: string): string => `${value} · ${formatQuantity(f, "Hz")}`;

export function antennaFigures(result: AntennaResult): Figure[] {
  const { resonance, bandwidth, zin, farfield, convergence } = result;
  // The defaults only keep the next lines simple when `convergence` is missing: `apart` then goes
  // unused, because the "Meshes" row comes from `oneMesh`.
  const { shift = null, s11 = 0 } = convergence ?? {};
  // A best match is put through `resonanceFigure` as `reactive`, which gives it its own label and
  // no claim that the reactance is zero there. Without one the row is left out.
  const best = bestMatch(result);
  // A null shift means that there is no frequency difference to show, so the change in S11 is
  // shown in its place.
  const apart = shift === null ? `ΔS11 ${levelText(s11)}` : formatQuantity(shift, "Hz", 3);
  return [
    resonanceFigure(resonance),
    ...(best ? [resonanceFigure({ ...best, edge: false, reactive: true })] : []),
    bandwidthFigure(bandwidth),
    { label: "Zin", value: at(zin.f, impedanceText(zin)) },
    ...(farfield ? [{ label: "Peak gain", value: at(farfield.f, dbiText(farfield.peak.gain)) }] : []),
    ...(farfield?.efficiency
      ? [{ label: "Efficiency", value: at(farfield.f, percent(farfield.efficiency.radiation)) }]
      : []),
    convergence
      ? { label: "Meshes", value: `${convergenceLabel(result).text} · ${apart}`, warn: !convergence.converged }
      : oneMesh(result),
    ...spreadFigures(resonance),
  ];
}

/** What is no resonance is not called one. */
const resonanceFigure = ({ f, s11, edge, reactive }: Resonance): Figure => ({
  label: reactive ? "Best match" : "Resonance",
  value: `${formatQuantity(f, "Hz")} · ${levelText(s11)}${edge ? " · Edge" : ""}`,
  ...(!reactive && !edge && { title: "Where the reactance passes zero" }),
  warn: edge,
});

const spreadFigures = ({ f, reactive, edge }: Pick<Resonance, "f" | "reactive" | "edge">): Figure[] => {
  // The spread is given around a true resonance only. A best match or a value at the sweep's edge
  // gets no row, so callers can spread the result without a check.
  if (reactive || edge) return [];
  // The spread is a share of the frequency, so its width in hertz grows with `f`.
  const value = `±${percent(BOARD_SPREAD)} · ±${formatQuantity(BOARD_SPREAD * f, "Hz", 2)}`;
  return [{ label: "Real board", value, title: BOARD_SPREAD_WHY }];
};

/**
 * An `open` band gets "≥" because its shown ends are only a lower bound for its width. A missing
 * band is a result too: it reads "None" and warns.
 */
const bandwidthFigure = (band: Bandwidth | null): Figure => ({
  label: "Bandwidth",
  value: band ? `${band.open ? "≥ " : ""}${frequencyRange(band.start, band.stop)}` : "None",
  warn: !band,
});

/** Toned as a verdict on the same S11 is. */
function levelFigure(label: string, s11: number): Figure {
  // The same shift as in `VERDICT_TONES`: "note" sets `warn`, "warning" sets `error`. A change to
  // one must be made to both.
  const status = antennaStatus(s11);
  return { label, value: levelText(s11), warn: status === "note", error: status === "warning" };
}

// Tuning

export function tuneText({ op, status }: TuneResult): string {
  // An edit outranks the status: where there is an `op`, its change in length is the text, and the
  // status words are for results without one.
  if (op) return signedMm(op.by);
  return status === "unchanged" ? "Met" : status === "unreachable" ? "Unreachable" : "Not met";
}

/** Why a tuned arm does not yet do what its figures say. */
export const tunedAlone = ({ uncounted, op }: TuneResult): string | null =>
  uncounted ? `Tuned without ${uncounted.join(", ")}${op ? ": match again afterwards" : ""}` : null;

/**
 * Both "proposed" and "unchanged" fall through to "ok".
 */
export const tuneTone = ({ status }: TuneResult): VerdictTone =>
  status === "unreachable" ? "error" : status === "not-met" ? "warn" : "ok";

export function tuneFigures({ proposal, status, reach }: TuneResult): Figure[] {
  const figures: Figure[] = [];
  // This block and the one for the reach are independent, so a proposal that misses its target
  // shows both its figures and the reach.
  if (proposal) {
    const { by, length, resonance: f, bandwidth, band, edges, shift } = proposal;
    // Gives the proposal the shape of a resonance, whose frequency is called `f`, so that the
    // shared helpers can take it. `edge: false` keeps the "Edge" mark and its warning off.
    const resonance = { ...proposal, f, edge: false };
    figures.push(
      { label: "Arm", value: `${signedMm(by)} · ${formatNumber(length, 3)} mm` },
      resonanceFigure(resonance),
      bandwidthFigure(bandwidth),
      levelFigure("Band", band.s11),
      { label: "Edges", value: `${formatNumber(edges.start, 3)} · ${levelText(edges.stop)}` },
    );
    if (shift !== null) figures.push({ label: "Meshes", value: formatQuantity(shift, "Hz", 3) });
    figures.push(...spreadFigures(resonance));
  }
  // The reach matters only where the target was missed, that is for "not-met" and "unreachable".
  if (status !== "proposed" && status !== "unchanged") {
    const ends = [reach.shortest.value, reach.longest.value];
    // An end counts as passed only if it was solved and still lies short of the target. The
    // longest arm is looked at first, so it wins if both qualify.
    const past = [reach.longest, reach.shortest].find(({ solved, beyond }) => solved && beyond);
    // The ends are put in order by value, since the shortest arm need not have the lower
    // frequency.
    const range = frequencyRange(Math.min(...ends), Math.max(...ends));
    figures.push({ label: "Reach", value: past ? `Beyond ${formatQuantity(past.value, "Hz")}` : range, warn: true });
  }
  return figures;
}

/** Only the solves on the coarser mesh are numbered. */
export function tuneSolves({ solves }: TuneResult) {
  // One exponent serves all rows, because the unit is given once for the whole table. The 1 keeps
  // `Math.max` from giving -Infinity when there are no solves.
  const exponent = siExponent(Math.max(1, ...solves.map(({ resonance }) => Math.abs(resonance))));
  // Counts up only for rows that are not "finer": a coarse, a finer and a coarse solve are named
  // "1", "Finer" and "2".
  let count = 0;
  return {
    unit: `${siPrefix(exponent)}Hz`,
    rows: solves.map(({ mesh, by, resonance, band, edge }) => ({
      name: mesh === "finer" ? "Finer" : `${++count}`,
      finer: mesh === "finer",
      by: signed(by),
      resonance: formatNumber(inPrefix(resonance, exponent)),
      band: formatNumber(band, 3),
      edge,
    })),
  };
}

// Matching

export const matchFigures = ({ zant, before, current, q, network, unsure }: MatchResult): Figure[] => [
  ...(network.reference ? [referenceFigure(network.sourceNet, network.reference)] : []),
  { label: "Zant", value: at(zant.f, impedanceText(zant)) },
  levelFigure("Alone", before.worst),
  ...(current ? [levelFigure("Fitted", current.worst)] : []),
  { label: "Q", value: `L ${q.inductor} · C ${q.capacitor}` },
  ...(unsure ? [{ label: "Real board", value: `±${percent(BOARD_SPREAD)} · Measure first`, title: unsure }] : []),
];

/** What is shown first: what the board holds, as after an Apply, or else the best. */
export const firstChoice = ({ solutions }: MatchResult): number | null =>
  solutions.length > 0 ? Math.max(0, solutions.findIndex(isFitted)) : null;

/** What an Apply costs the order: the parts that it gave another value, and no number. */
export function unnumberedText(match: MatchResult | undefined, { kind, choice = 0 }: ApplySource): string | undefined {
  // A source without a `choice` means the first solution. Any kind but "match", or an index past
  // the end, leaves `solution` undefined and the text with it.
  const solution = kind === "match" ? match?.solutions[choice] : undefined;
  const refs = solution?.settings.flatMap(({ ref, fit, part }) => {
    // A part counts as changed only if the solution has a `set_fields` edit aimed at its
    // reference.
    const isChanged = solution.ops.some(({ op, target }) => op === "set_fields" && target === ref);
    return fit === "element" && isChanged && !part?.mpn && !part?.number ? ref : [];
  });
  // Covers both no solution and a solution whose changed parts all have a number.
  if (!refs?.length) return undefined;
  return `${refs.join(", ")} ${refs.length > 1 ? "have" : "has"} no part number now`;
}

/** What must be replaced by hand before a solution can be applied; empty where nothing must. */
export const replaceText = ({ swaps = [] }: MatchSolution): string =>
  swaps.map(({ ref, symbol = "", value }) => `${ref} → ${itemName(symbol)} ${value}`).join(" · ");

/** What Apply writes of a match; null when there is nothing that it can. */
export function matchSource({ antenna, solutions }: MatchResult, choice: number | null) {
  const chosen = choice === null ? undefined : solutions[choice];
  // A solution is offered only if it has edits and no `swaps`, for those need work by hand first.
  // `choice` can't be null here, because `chosen` would then be undefined.
  return chosen && chosen.ops.length > 0 && !chosen.swaps ? { id: antenna, choice: choice! } : null;
}

/**
 * Rows keep the order of `solutions`, so a row's index can serve as the choice.
 */
export const matchRows = ({ solutions, network }: MatchResult) =>
  solutions.map((solution) => {
    const { delivered, assured, worst, spread, bandwidth } = solution.after;
    // Turns decibels of power into a share: 0 dB is 1, -3 dB about 0.5 and -10 dB 0.1.
    const share = (db: number) => percent(10 ** (db / 10));
    return {
      form: `${isFitted(solution) ? "Fitted · " : ""}${solution.topology.split(":")[0]}`,
      power: delivered === undefined ? "" : rangeText(share, delivered, assured),
      db: rangeText(levelText, worst, spread),
      bw: bandwidth ? `${Math.round((bandwidth.stop - bandwidth.start) / 1e6)} MHz` : "—",
      values: solution.settings.map((setting) => valueText(setting, network)).join(" · "),
      parts: matchPartsText(solution),
    };
  });

/** A figure at the parts' own values, and what their tolerance may make of it. */
function rangeText(text: (db: number) => string, db: number, real = db): string {
  // The texts are compared and not the numbers, so two values that differ only below the shown
  // digits appear once. Without `real` the range is a single value.
  return text(real) === text(db) ? text(db) : `${text(db)} to ${text(real)}`;
}

/** A part that becomes one of another kind says so: "C17 1.5n" would be a capacitor's. */
function valueText({ ref, kind, text }: SlotSetting, { slots }: MatchNetwork): string {
  // The slot holds the kind of the part that is there, the setting the kind that the solution
  // wants.
  const isOther = slots.some((slot) => slot.ref === ref && slot.kind !== kind);
  return isOther ? `${ref} → ${kind} ${text}` : `${ref} ${text}`;
}

export const matchPartsText = ({ settings }: MatchSolution): string =>
  settings.map((setting) => `${setting.ref} ${partText(setting)}`).join(" · ");

function partText({ fit, part }: SlotSetting): string {
  // A slot without an element is either left open or bridged, and neither needs a part number.
  if (fit !== "element") return fit === "dnp" ? "not fitted" : "0 Ω";
  return part?.mpn ?? part?.number ?? "no part number";
}

// The model

/** From the top down. Heights are 0 at the top of the first ply, and negative below. */
export function stackBadges(
  { layers, plies, floor }: EmStackUsed,
  layerLabel: (layer: string) => string,
): { text: string; assumed?: boolean }[] {
  // Sorted into a copy, highest first, because the loop below takes layers off its front and must
  // not empty the caller's list.
  const waiting = layers.toSorted((a, b) => b.z - a.z);
  const badges: { text: string; assumed?: boolean }[] = [];
  let height = 0;
  for (const { thickness, er, tand, assumed } of plies) {
    // Puts out each layer that lies at or above the top of the coming ply. The 1e-6 absorbs the
    // rounding error that builds up in `height`. With plies of 0.2 and 1 mm and layers at 0, -0.2
    // and -1.2, the order is layer, ply, layer, ply, and the last layer is still waiting.
    while (waiting[0] && waiting[0].z >= height - 1e-6) badges.push({ text: layerLabel(waiting.shift()!.name) });
    badges.push({ text: `${thickness} mm εr ${er} tanδ ${tand}`, assumed });
    height -= thickness;
  }
  // Layers at or below the bottom of the last ply are still in `waiting`, since no further ply
  // lets them out; they must follow the plies, and the floor comes last.
  return [
    ...badges,
    ...waiting.map(({ name }) => ({ text: layerLabel(name) })),
    ...(floor ? [{ text: `${layerLabel(floor)} floor` }] : []),
  ];
}
