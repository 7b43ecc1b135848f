// What is said of a board's controlled lines as they are routed.

import type { Box } from "@gavrovesk/protocol/box";
import { gapsOf, gapText, isCoplanar, isPair, isStripline } from "@gavrovesk/protocol/impedance";
import { greatest, groupBy, sum } from "@gavrovesk/protocol/lists";
import { rounded } from "@gavrovesk/protocol/rounding";
import type { BoardStackup } from "@gavrovesk/protocol/stackup";
import { capitalize, joined, toleranceText } from "@gavrovesk/protocol/text";
import type {
  ControlledLine,
  ImpedanceFinding,
  ImpedanceReport,
  LineReport,
  SectionReport,
} from "@gavrovesk/protocol/wire/impedance";
import { distanceToPath } from "@gavrovesk/viewer/geometry";
import type { PickPoint } from "../../viewer/ViewerHost.js";
import { lineName, netShortName } from "../design-index.js";
import { type Figure, figuresOf } from "../figure.js";
import { unionBox } from "../marks.js";
import { BOARD_STACKUP_ID, type CalcForm, defaultTarget, ownMask, STRUCTURE_WORDS } from "./calculator.js";

export const lineForNet = (report: ImpedanceReport | null, net: string | null): LineReport | undefined =>
  report?.lines.find(({ line }) => net !== null && line.nets.includes(net));

export const targetLabel = ({ ohms, tolerance }: NonNullable<ControlledLine["target"]>): string =>
  `${ohms} Ω ${toleranceText(tolerance)}`;

export function zRangeText({ z, whole, status, gone }: Pick<LineReport, "z" | "whole" | "status" | "gone">): string {
  if (status === "unrouted") return gone ? `No net ${gone.map(netShortName).join(", ")}` : "Not routed";
  if (!z) return whole === null ? "—" : `≈ ${Math.round(whole)} Ω`;
  return z[1] - z[0] < 0.05 ? `${z[0].toFixed(1)} Ω` : `${z[0].toFixed(1)}–${z[1].toFixed(1)} Ω`;
}

export const lineBox = ({ sections }: LineReport): Box | undefined =>
  unionBox(sections.flatMap(({ from, to }) => [from, to]).map(([x, y]) => ({ x1: x, y1: y, x2: x, y2: y })));

/**
 * The longest measured one of the line's own kind. A line without any lies wholly by its pads: it has the longest of
 * its track, and else the longest that there is.
 */
export function mainSection({ line, sections }: LineReport): SectionReport | undefined {
  const shaped = sections.filter(({ structure }) => structure !== "none").sort((a, b) => b.length - a.length);
  const solved = shaped.filter(({ z }) => z !== null);
  return (
    solved.find(({ kind }) => kind === (line.pair ? "coupled" : "line")) ??
    solved.find(({ onPad }) => !onPad) ??
    solved[0] ??
    shaped[0]
  );
}

/** Where a person clicked a track. */
export interface TrackPlace extends PickPoint {
  /** Its uuid. */
  track?: string | undefined;
  layer: string;
}

/** The section that lies there: none on a branch. */
function sectionAt({ line, sections }: LineReport, { x, y, tol, layer }: TrackPlace): SectionReport | undefined {
  const off = ({ from, turns = [], to, w }: SectionReport) => distanceToPath([from, ...turns, to].flat(), x, y) - w / 2;
  const nearest = greatest(
    sections.filter((section) => section.layer === layer),
    (section) => -off(section),
  );
  // A pair's sections follow its first net.
  return nearest && (line.pair || off(nearest) <= tol + SECTION_GAP) ? nearest : undefined;
}

/** Sections end half a step short of each other, in mm. */
const SECTION_GAP = 0.25;

/** What the calculator has of a line: the section that was picked where that has a cross-section, else the main one. */
function calculated(report: LineReport, place: TrackPlace | null) {
  const picked = place && sectionAt(report, place);
  if (picked && picked.structure !== "none" && !picked.onPad) return { section: picked, isPicked: true, why: null };
  const lies = !picked ? "lies on a branch" : picked.onPad ? "lies on a pad" : "has no plane";
  return { section: mainSection(report), isPicked: false, why: place && `The picked place ${lies}.` };
}

/** 1 is the top. */
export function copperIndex(layer: string, copper: number): number | null {
  const inner = /^In(\d+)\.Cu$/.exec(layer);
  return inner ? Number(inner[1]) + 1 : layer === "F.Cu" ? 1 : layer === "B.Cu" ? copper : null;
}

/** The calculator's form for a line. */
export function lineSeed(
  report: LineReport,
  copper: number,
  place: TrackPlace | null = null,
): Partial<CalcForm> | null {
  const { section } = calculated(report, place);
  const layer = section && copperIndex(section.layer, copper);
  if (!section || !layer || section.structure === "none") return null;
  const { structure, w, s, g } = section;
  const { target } = report.line;
  const text = (mm: number) => `${rounded(mm, 4)}`;
  return {
    structure,
    template: BOARD_STACKUP_ID,
    layer,
    w: text(w),
    ...(s !== null && { s: text(s) }),
    ...(g !== null && { g: text(g) }),
    solve: "none",
    target: target && (target.mode === "diff") === isPair(structure) ? `${target.ohms}` : defaultTarget(structure),
  };
}

/**
 * Which of a line's sections the calculator has, where they differ, and why it gives another impedance than the board's
 * check: it takes the same gap on both sides, none beside an inner line, and the stackup's own solder mask.
 */
export function calcNote(
  report: LineReport,
  stackup: BoardStackup,
  layerLabel: (layer: string) => string,
  place: TrackPlace | null = null,
): string | null {
  const { section, isPicked, why } = calculated(report, place);
  if (!section) return null;
  const differs = ({ structure, layer, w }: SectionReport) =>
    structure !== "none" && (layer !== section.layer || w !== section.w);
  const names = lineName(report.line.nets);
  const which =
    (why || report.sections.some(differs)) &&
    `This is the ${isPicked ? "picked" : "longest even"} stretch of ${names}: ${rounded(section.length, 1)} mm on ${layerLabel(section.layer)}.`;
  return joined([why, which, whyOther(section, stackup)], " ") || null;
}

function whyOther({ structure, layer, g, gMax, z }: SectionReport, stackup: BoardStackup): string | null {
  if (structure === "none" || !z) return null;
  const other = gMax ? `${rounded(gMax, 4)} mm` : "no ground beside it";
  const isUneven = isCoplanar(structure) && gMax !== undefined;
  const isUnderOwn = !isStripline(structure) && ownMask(stackup, layer === "F.Cu" ? 1 : stackup.copper);
  const why = [
    isUneven && `G is the gap on the line’s nearer side. The other has ${other}`,
    isStripline(structure) && g !== null && `ground ${rounded(g, 4)} mm beside it counts on the board, and not here`,
    isUnderOwn && "the board is measured under the fab’s solder mask, not the stackup’s",
  ];
  const said = capitalize(joined(why, ", and "));
  return said ? `${said}, which makes the line ${z.toFixed(1)} Ω.` : null;
}

export function lineFigures(
  report: LineReport,
  { stackup, mask }: Pick<ImpedanceReport, "stackup" | "mask">,
  layerLabel: (layer: string) => string,
): Figure[] {
  const { line, length, coupled, uncoupled, skew, vias, layers, sections, launches, stubs } = report;
  const mm = (value: number, decimals = 2) => `${rounded(value, decimals)} mm`;
  const stubsOf = (net?: string) => sum(stubs.flatMap((stub) => (stub.net === net ? stub.length : [])));
  const [aside, beside] = [stubsOf(), stubsOf(line.pair?.[1])];
  const asides = line.pair
    ? [aside, beside].map((length, i) => length > 0 && `${mm(length)} on ${netShortName(line.pair![i]!)}`)
    : [aside > 0 && mm(aside)];
  const main = mainSection(report);
  const isCoated = main && main.z !== null && main.structure !== "none" && !isStripline(main.structure);
  const alike = sections.filter(
    ({ kind, structure, onPad, z }) =>
      kind === main?.kind && structure === main.structure && onPad === main.onPad && (z === null) === (main.z === null),
  );
  const range = (dimension: "w" | "s" | "g") => {
    const values = alike.flatMap((section) => (dimension === "g" ? gapsOf(section) : (section[dimension] ?? [])));
    const [least, greatest] = [Math.min(...values), Math.max(...values)].map((value) =>
      Number.isFinite(value) ? value.toFixed(2) : gapText(value),
    );
    return values.length > 0 && `${least === greatest ? least : `${least}–${greatest}`} mm`;
  };
  return figuresOf({
    Length: mm(length),
    // Of a pair's first net.
    Between: launches.map(({ pad }) => pad).join(" and "),
    Stubs: stubs.length > 0 && `${joined(asides, " · ")}, not in the length`,
    Coupled: line.pair && coupled !== null && mm(coupled) + (uncoupled ? ` · apart ${mm(uncoupled)}` : ""),
    Skew: line.pair && skew && mm(skew.mm, 3) + (skew.ps === null ? "" : ` · ${rounded(skew.ps, 1)} ps`),
    Vias: `${vias}${vias > 0 && stubs.length > 0 ? ", the stubs’ among them" : ""}`,
    Layers: layers.map(layerLabel).join(", ") || "—",
    Structure: main && (main.structure === "none" ? "No plane" : STRUCTURE_WORDS[main.structure].label),
    Width: range("w"),
    "Pair gap": range("s"),
    "GND gap": range("g"),
    Stackup: stackup === "none" ? "None" : "Board",
    // The fab's, whatever the board's stackup says: another fab gives another impedance.
    "Solder mask": isCoated && (mask ? `${mask}’s` : "Typical"),
  });
}

const FAULT_LABELS: Record<NonNullable<ImpedanceFinding["fault"]>, string> = {
  "no-plane": "No reference plane",
  void: "Crosses a void",
  "cut-by-pads": "Plane cut near a pad or via",
  unsolved: "Not solved",
  "far-off": "Far off target",
  unmeasured: "Not measured",
};

export type IsWaived = (finding: ImpedanceFinding) => boolean;

/** A line whose faults are all waived is neither wrong nor without fault. */
export function openStatus({ status, line }: LineReport, findings: readonly ImpedanceFinding[], isWaived: IsWaived) {
  if (status !== "error" && status !== "warning") return status;
  const open = findings.filter((one) => one.line === line.label && !isWaived(one));
  return (["error", "warning"] as const).find((level) => open.some(({ severity }) => severity === level)) ?? "measured";
}

/**
 * The line's faults by their kind, the gravest first: errors and warnings where it has a target, and without a tone those
 * that are waived.
 */
export function lineFindingBadges(
  findings: readonly ImpedanceFinding[],
  line: ControlledLine,
  isWaived: IsWaived,
): { label: string; tone: "error" | "warn" | null; details: string[] }[] {
  const faults = findings.filter((one) => one.line === line.label && (one.severity === "error" || isFlaw(one)));
  const labelOf = (one: ImpedanceFinding) =>
    `${one.fault ? FAULT_LABELS[one.fault] : "Error"}${isWaived(one) ? " · waived" : ""}`;
  const badges = [...groupBy(faults, labelOf)].map(([label, own]) => ({
    label,
    tone: own.every(isWaived) ? null : own.every(isFlaw) ? ("warn" as const) : ("error" as const),
    details: own.map(({ text }) => findingText(text, line)),
  }));
  const tones = ["error", "warn", null];
  return badges.sort((a, b) => tones.indexOf(a.tone) - tones.indexOf(b.tone));
}

/** A warning of something else than the line's impedance. */
const isFlaw = ({ severity, fault }: ImpedanceFinding) => severity === "warning" && fault !== undefined;

const isOff = (one: ImpedanceFinding) => one.severity === "warning" && !isFlaw(one);

export const isOffTarget = (findings: readonly ImpedanceFinding[], { label }: ControlledLine): boolean =>
  findings.some((one) => one.line === label && isOff(one));

/** What a line's target comes to, in a word or a few. Null for a line without one, and for one that is not routed. */
export function verdictLabel(report: LineReport, findings: readonly ImpedanceFinding[], isWaived: IsWaived) {
  const { line, status } = report;
  if (!line.target || status === "unrouted") return null;
  const open = openStatus(report, findings, isWaived);
  // The figure beside it reads as a fault.
  if (open === "ok") return isFigureOff(report) ? "Reflects little" : "Passes";
  if (open === "measured") return status === "measured" ? "Not judged" : "Waived";
  const left = findings.filter((one) => !isWaived(one));
  return lineFindingBadges(left, line, isWaived)[0]?.label ?? offLabel(report);
}

/** Where the figure beside it is on target, what else of the line is not. */
export function offLabel(report: LineReport): string {
  const off = report.verdict?.off;
  return off && !isFigureOff(report) ? off : "Off target";
}

function isFigureOff({ line: { target }, z, whole }: LineReport): boolean {
  const shown = z ?? (whole === null ? [] : [whole]);
  return target !== null && shown.some((ohms) => Math.abs(ohms - target.ohms) > target.ohms * target.tolerance);
}

/** Why a line is off its target, passes though parts of it are off, or is not judged, where no badge says so. */
export function verdictText(
  { line, verdict }: LineReport,
  findings: readonly ImpedanceFinding[],
  isWaived: IsWaived,
): string | null {
  const own = findings.filter((one) => one.line === line.label);
  const told = own.find((one) => isOff(one) && !isWaived(one)) ?? own.find(({ fault }) => fault === "unmeasured");
  if (told) return findingText(told.text, line);
  return verdict?.why ? `${capitalize(verdict.why)}.` : null;
}

/** Names are replaced as plain texts: a net's may hold anything. */
export function findingText(text: string, { label, nets }: Pick<ControlledLine, "label" | "nets">): string {
  let said = text;
  if (text.startsWith(`${label}: `)) said = text.slice(label.length + 2);
  else if (text.startsWith(`${label} `)) said = `The line${text.slice(label.length)}`;
  for (const net of nets.toSorted((a, b) => b.length - a.length)) said = said.replaceAll(net, () => netShortName(net));
  return capitalize(said.replace(/\bat -?\d+(?:\.\d+)?, -?\d+(?:\.\d+)?/g, "$& mm"));
}
