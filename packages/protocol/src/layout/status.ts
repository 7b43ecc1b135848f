// What the hub works out at every read of the layout plan: the rules' findings, its own proposals, and what the board
// view draws over the board. None of it is stored.

import type { Advice } from "../advice.js";
import type { Box } from "../box.js";
import type { LayoutSummary, PhaseId, RoutingTier } from "../layout.js";
import type { Point } from "../point.js";
import type { ClassRow, RoutingStep } from "./document.js";

/** The overlays are absent when they could not be worked out. */
export interface LayoutStatus extends Partial<LayoutOverlays> {
  rev: number;
  board: string | null;
  /** The major version of the board's KiCad. */
  kicad: string | null;
  /** Whether the board's format can be written. */
  writable: boolean;
  /** A phase whose check failed is absent. */
  checks: Partial<Record<PhaseId, PhaseCheck>>;
  /** `unclassified`: the proposal's nets that are in no row of the plan. */
  proposal: { classes: ProposedClass[]; unclassified: string[] };
  /** By net; several are joined by commas. */
  kicadClasses: Record<string, string>;
  summary: LayoutSummary;
  warnings: { id: string; text: string }[];
  /** Absent without a design. */
  edges?: EdgePartBox[];
}

// Checks

export type RuleSeverity = "error" | "warning" | "info";

/** A region of the layout plan, as the board shows it. */
export interface RegionBox {
  name: string;
  box: Box;
}

/** One breach of a rule. */
export interface RuleHit extends Advice {
  rule: string;
  severity: RuleSeverity;
  /** What a waiver names: a part, a net, a class row, or a word such as "board". */
  target: string;
  /** The thing alone, where the target tells several findings on it apart. Waivers from before that name only this. */
  on?: string;
  /** What it stands for: the things that have the same cause, or which of several faults it is. */
  names?: string[];
  /** How far each of them is off its rule, where that can be said in a figure: more is worse. */
  off?: number[];
  at: Point | null;
  /** All the places that it is about, where they are several: a point, or the line of a track, each. */
  places?: Point[][];
  /** The planned regions that it is about. */
  regions?: RegionBox[];
  /** The waiver in force. */
  waived: string | null;
  /** Another check that looks for this too. */
  also?: "erc" | "drc" | "impedance";
}

/** What is known of the checks that find some of the same. */
export interface OtherChecks {
  /** DRC has run. */
  drc: boolean;
  /** What the impedance check found. */
  impedance: readonly { line: string; severity: string }[];
}

/** The check in which a hit's fault counts: here it is only listed. Null for one that nothing else counts. */
export function countedIn(
  { also, target, on = target, severity }: Pick<RuleHit, "also" | "target" | "on"> & { severity: string },
  { drc, impedance }: OtherChecks,
): "DRC" | "Impedance" | null {
  if (also === "drc") return drc ? "DRC" : null;
  const isThere = also === "impedance" && impedance.some((one) => one.line === on && isAsGrave(one, severity));
  return isThere ? "Impedance" : null;
}

/**
 * What the layout's checks tell, and let waive, apart from a line's other faults: planes that its pads' neighbours cut.
 */
const CUT_BY_PADS = "cut-by-pads";

export const isByPads = ({ fault }: { fault?: string | undefined }): boolean => fault === CUT_BY_PADS;

/**
 * Whether all that the layout's checks tell of a line's fault is waived: the same finding of the impedance check is,
 * too. What they only note of the line keeps nothing graver in force.
 */
export function isLineWaived(
  finding: { line: string; severity: string; fault?: string | undefined },
  hits: readonly (Pick<RuleHit, "also" | "target" | "on" | "names"> & { severity: string; waived?: string | null })[],
): boolean {
  const { line, severity } = finding;
  const isSame = ({ names = [] }: Pick<RuleHit, "names">) =>
    isByPads(finding) ? names.includes(CUT_BY_PADS) : names.length === 0 || names.some((name) => name !== CUT_BY_PADS);
  const own = hits.filter(
    (hit) =>
      hit.also === "impedance" &&
      (hit.target === line || hit.on === line) &&
      (severity === "info" || (hit.severity !== "info" && isSame(hit))),
  );
  return own.length > 0 && own.every(({ waived }) => typeof waived === "string");
}

const isAsGrave = (found: { severity: string }, severity: string) =>
  found.severity === severity || found.severity === "error";

export interface SkippedRule {
  rule: string;
  why: string;
  /** Whether it did find something, which another phase counts. */
  counted?: true;
  /** It did judge the rest of what it is about. */
  partly?: boolean;
}

export interface PhaseResult {
  hits: RuleHit[];
  /** The rules that could not look, or not at all that they are about; they never count as passed. */
  skipped: SkippedRule[];
  /** What the check read, in short lines. */
  facts: PhaseFact[];
}

export interface PhaseFact {
  label: string;
  value: string;
  /** The net or pair, "P/N", whose impedance this is. */
  line?: string;
}

export interface PhaseCheck extends PhaseResult {
  phase: PhaseId;
  /** When it ran. */
  at: number;
  kicad: string | null;
  boardSha: string | null;
  /** The ids of the phase's rules. */
  rules: string[];
  /** How many of them were neither hit nor skipped. */
  pass: number;
  /** How many hits are errors that nobody waived. */
  blocking: number;
}

// Proposals

export interface ProposedClass
  extends Pick<
    ClassRow,
    | "id"
    | "kind"
    | "kicad"
    | "nets"
    | "pairs"
    | "current"
    | "voltage"
    | "target"
    | "rate"
    | "width"
    | "clearance"
    | "via"
  > {
  /** Whether it is a ground apart from the main one. */
  isolated: boolean;
  confidence: "high" | "medium" | "low";
  evidence: string[];
}

export interface PlannedStep
  extends Pick<RoutingStep, "title" | "kind" | "nets" | "layers" | "viaBudget" | "refs" | "reason"> {
  tier: RoutingTier;
}

/** "excluded" is what looks like a connector but is only touched by a probe. */
export type EdgeKind = "excluded" | "mount" | "antenna" | "connector" | "switch" | "indicator";

/** A part that belongs at the board's edge, as it stands. */
export interface EdgePartBox {
  ref: string;
  kind: EdgeKind;
  edge: "top" | "bottom" | "left" | "right";
  /** How far inside that side; negative when it overhangs. */
  inset: number;
  box: [x1: number, y1: number, x2: number, y2: number];
}

// Overlays

export interface LayoutOverlays {
  /** The heaviest relationships between anchor parts. */
  relations: OverlayRelation[];
  power: { refs: string[]; points: Point[] } | null;
  roles: OverlayRole[];
  routing: RoutingOverlay;
}

export interface OverlayRelation {
  a: string;
  b: string;
  weight: number;
  from: Point;
  to: Point;
}

/** A passive, and the pin that it serves. */
export interface OverlayRole {
  ref: string;
  role: string;
  /** "U9.6" */
  pin: string;
  from: Point;
  to: Point;
  distance: number;
  limit: number | null;
  ok: boolean;
}

export interface RoutingOverlay {
  plan: PlannedStep[];
  /** By step, but for the deferred ones. */
  progress: Record<string, { id: string; unconnected: number; vias: number; overBudget: number }>;
  active: string | null;
  ratsnest: { step: string; net: string; from: Point; to: Point }[];
  overVias: { step: string; net: string; at: Point }[];
}
