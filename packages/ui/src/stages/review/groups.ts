// Every known problem of a design, in groups by where it comes from. The rail counts them too, so this file is part
// of the first load and imports no view.

import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import {
  beyondListText,
  type CheckProblem,
  type CheckRun,
  type CheckRuns,
  type Design,
  type Finding,
  type FindingItem,
  findingPlace,
  isLive,
  type NetlistNet,
  netIn,
  partIn,
  undrawnText,
} from "@gavrovesk/protocol/kicad/reports";
import { sheetLabel } from "@gavrovesk/protocol/kicad/sheets";
import { PHASES, type PhaseId } from "@gavrovesk/protocol/layout";
import type { LayoutDecision } from "@gavrovesk/protocol/layout/document";
import { countedIn, isLineWaived, type OtherChecks, type RuleHit } from "@gavrovesk/protocol/layout/status";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { judgedPoints, ownPoint } from "@gavrovesk/protocol/sim/outcome";
import { allOf, capitalize, clipLine, firstFew, joined, plural } from "@gavrovesk/protocol/text";
import { THERMAL_LIMITS_TEXT } from "@gavrovesk/protocol/thermal";
import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import type { ImpedanceFinding } from "@gavrovesk/protocol/wire/impedance";
import type { JudgedAnalysis, SimRunSummary, UncheckedNeed } from "@gavrovesk/protocol/wire/sim";
import { type DesignIndex, lineName } from "../../lib/design-index.js";
import { type Checked, panelFindings } from "../../lib/fab/findings.js";
import { dateTimeText, linesOf } from "../../lib/text.js";
import type { ReviewTarget } from "./state.js";

export const CHECK_FAMILY_LABELS = {
  erc: "ERC",
  drc: "DRC",
  layout: "Layout rules",
  impedance: "Impedance",
  panel: "Panel",
  bom: "Bill of materials",
  sim: "Simulation",
} as const;

export interface CheckGroup {
  id: keyof typeof CHECK_FAMILY_LABELS;
  label: string;
  rows: readonly ReviewRow[];
  /** Of the rows that count. */
  errors: number;
  warnings: number;
  /** When it ran, where that is known. */
  ranAt: number | null;
  /** A word in place of the count, and its tooltip. */
  state: "Not run" | "Not measured" | "Failed" | "None" | "—" | null;
  reason?: string;
  /** What is to be known of what it found. */
  note?: string;
  loading: boolean;
}

export interface ReviewRow {
  severity: "error" | "warning" | "info";
  text: string;
  meta: string;
  title: string | null;
  /** Excluded in KiCad, or waived: it doesn't count. */
  excluded: boolean;
  /** Of an analysis that was made before the design changed. */
  stale?: boolean;
  /** The group that lists this too, and counts it. */
  countedIn?: string;
  open: ReviewTarget | null;
  /** Of a layout rule's hit; `id` is that of the waiver in force. */
  waive?: { rule: string; target: string; id: string | null };
}

// As much of each service's answer as is read here.

interface Problem {
  severity: string;
  text: string;
}

export interface LayoutHit extends Problem, Pick<RuleHit, "also" | "names" | "on" | "places" | "regions"> {
  rule: string;
  target: string;
  at?: Readonly<Point> | null;
  waived?: string | null;
}

type LayoutChecks = Partial<Record<PhaseId, { hits: readonly LayoutHit[] } | null>>;

export interface ImpedanceFindings {
  lines: readonly { line: { label: string; nets: readonly string[] }; z: unknown; status?: string }[];
  findings: readonly (Problem & Pick<ImpedanceFinding, "line" | "fault"> & Partial<Pick<ImpedanceFinding, "at">>)[];
}

type PanelProblems = Checked<
  Problem & Partial<Pick<FabFinding, "stage">> & { short?: string | null; rule?: string | null }
>;

interface PanelFindings extends PanelProblems {
  /** Null while no panel is in the project. */
  saved: object | null;
  /** The panel that is there, while other settings are set. */
  standing: PanelProblems | null;
}

export type WrongNumber = Problem & Pick<FabFinding, "short" | "refs">;

type PlanDecision = Pick<LayoutDecision, "id" | "reason"> & Partial<Pick<LayoutDecision, "rule" | "target" | "status">>;

/** Each is null or left out where it is not known. */
export interface ReviewSources {
  checks: CheckRuns;
  /** KiCad checks only the files that it has. */
  design?: Pick<Design, "sch" | "pcb">;
  index?: DesignIndex | null;
  layout?: LayoutChecks | "loading" | null;
  /** The layout plan's, waivers among them. */
  decisions?: readonly PlanDecision[] | undefined;
  impedance?: ImpedanceFindings | "loading" | null;
  panel?: PanelFindings | null;
  /** The part numbers that are another value's, or missing. */
  wrongNumbers?: readonly WrongNumber[] | "loading" | null;
  /** The last run of each bench. */
  runs?: readonly SimRunSummary[];
  /** What all analyses came to; with it, runs of benches that are gone are left out. */
  analyses?: readonly JudgedAnalysis[] | null;
  unchecked?: readonly UncheckedNeed[] | null;
  /** How the last question for them stands. */
  judging?: { loading: boolean; error: string | null };
  /** The checks whose findings are an earlier state's, while they run on the design as it is. */
  rerunning?: readonly CheckGroup["id"][];
}

export function reviewGroups(sources: ReviewSources): CheckGroup[] {
  const { checks, design, index = null, layout, decisions = [], impedance, panel, wrongNumbers } = sources;
  const { rerunning = [] } = sources;
  const targets = [...hitsOf(layout), ...decisions].flatMap(({ target }) => target ?? []);
  const readable = pairsNamed(impedance, targets, index);
  const groups = [
    design?.sch === null ? checkGroup("erc", [], "—") : ercGroup(checks.erc, index),
    design?.pcb === null ? checkGroup("drc", [], "—") : kicadGroup("drc", checks.drc),
    layoutGroup(
      layout,
      design?.pcb === null,
      {
        drc: checks.drc?.problems.length === 0,
        impedance: impedance && impedance !== "loading" ? impedance.findings : [],
      },
      (hit) => leadOf(hit, index, design?.pcb ?? null),
      decisions,
      checks,
      readable,
    ),
    impedanceGroup(impedance, hitsOf(layout), readable, design?.pcb ? "Not measured" : "—"),
    panelGroup(panel),
    bomGroup(wrongNumbers),
    simGroup(sources),
  ];
  return groups.map((group) => (rerunning.includes(group.id) ? { ...group, loading: true } : group));
}

export function problemCounts(groups: readonly CheckGroup[]): { errors: number; warnings: number } {
  const sum = (of: "errors" | "warnings") => groups.reduce((total, group) => total + group[of], 0);
  return { errors: sum("errors"), warnings: sum("warnings") };
}

/** Whether what is counted of them, or all there is where nothing is, was partly found before the design changed. */
export function isOutdated(groups: readonly CheckGroup[]): boolean {
  const rows = groups.flatMap(({ rows }) => rows);
  const counted = (["error", "warning"] as const).map((severity) => rows.filter((row) => isCounted(row, severity)));
  return (counted.find(({ length }) => length > 0) ?? rows).some(({ stale }) => stale);
}

const isCounted = (row: ReviewRow, severity: ReviewRow["severity"]): boolean =>
  !row.excluded && !row.countedIn && row.severity === severity;

/** ERC or DRC has not run. It may find any number of problems, beside which the known ones would pass for all. */
export const isUnchecked = ({ id, state }: CheckGroup): boolean =>
  (id === "erc" || id === "drc") && state === "Not run";

/** The same, or it could not run. */
export const lacksRun = (group: CheckGroup): boolean =>
  isUnchecked(group) || ((group.id === "erc" || group.id === "drc") && group.state === "Failed");

/** Nothing was checked and nothing is known, but perhaps numbers that an order, of which nothing is chosen, would lack. */
export const isBlank = (groups: readonly CheckGroup[]): boolean =>
  groups.every(({ id, rows }) => rows.every(({ severity }) => id === "bom" && severity === "info"));

/** While the checks run: of ERC and DRC, the quicker one is there first. */
export const underWay = (group: CheckGroup): CheckGroup =>
  lacksRun(group) ? { ...group, state: null, loading: true } : group;

/** A row that stands for several findings has them as its `places`. */
export interface FoldedRow {
  row: ReviewRow;
  places: readonly ReviewRow[] | null;
}

/** What KiCad measured, at the end of a finding: "Clearance violation (clearance 0.2 mm; actual 0.1 mm)". */
const MEASURED = /; (actual [^;()]+)\)$/;

/**
 * Findings of KiCad's that read the same, but for what was measured, are one row: a real board has hundreds about one
 * library or one clearance. A layout rule's hits are waived one by one, and those of two benches are two matters.
 */
export function foldRows({ id, rows }: CheckGroup, shown: (row: ReviewRow) => boolean): FoldedRow[] {
  const passing = rows.filter(shown);
  if (id !== "erc" && id !== "drc") return passing.map((row) => ({ row, places: null }));
  const alike = new Map<string, ReviewRow[]>();
  for (const row of passing) {
    const key = `${row.severity} ${row.excluded} ${row.text.replace(MEASURED, ")")}`;
    if (!alike.get(key)?.push(row)) alike.set(key, [row]);
  }
  return [...alike.values()].map((places) => {
    const [row] = places as [ReviewRow];
    const text = readDifferently(places) ? row.text.replace(MEASURED, ")") : row.text;
    return { row: { ...row, text }, places: places.length > 1 ? places : null };
  });
}

const readDifferently = (places: readonly ReviewRow[]) => places.some(({ text }) => text !== places[0]!.text);

/**
 * What tells each of a row's places from the others: its parts, or where those are the same, all that KiCad names. So
 * it is, too, where a part's printed text is what is wrong, and not the part.
 */
export function placeTexts(places: readonly ReviewRow[]): string[] {
  const alike = groupBy(places, ({ meta }) => meta);
  const isTold = ({ meta, title }: ReviewRow) => alike.get(meta)!.length === 1 && !/ field of /.test(title ?? "");
  const differ = readDifferently(places);
  return places.map((place) => {
    const { meta, title, text } = place;
    const told = meta && isTold(place) ? meta : title?.replaceAll("\n", " · ") || meta || text;
    return joined([differ && MEASURED.exec(text)?.[1], told], " · ");
  });
}

interface OldRun {
  /** Of the check or the bench. */
  name: string;
  at: number;
  /** The KiCad that ran it, where another or none is in use now: then nobody knows whether the design has changed. */
  by?: string | undefined;
}

/** Why the results of some checks may hold no longer, each with its own time. */
export function outdatedText(ran: readonly OldRun[]): string {
  const told = [...groupBy(ran, ({ by }) => by)].map(([by, runs]) => {
    const times = [...groupBy(runs, ({ at }) => dateTimeText(at))].map(([time, own], i) => {
      const names = allOf(own.map(({ name }) => name));
      return `${names}${i === 0 ? " ran" : ""} at ${time}`;
    });
    return by === undefined
      ? `The design has changed since ${allOf(times)}.`
      : `${allOf(times)} with KiCad ${by}, which is not in use now.`;
  });
  return told.join(" ");
}

/** More benches than these go by their numbers alone. */
const MOST_NAMED = 3;

/**
 * The benches' last runs that were of another design. While some bench's still holds, each is told by its name: nobody
 * could tell otherwise which to run again.
 */
export function oldBenchRuns(analyses: readonly JudgedAnalysis[]): (OldRun & { benchId: string })[] {
  const benches = analyses.flatMap(({ kind, setupId, name, last: { at, changed } }) =>
    kind === "bench" && setupId !== null ? [{ benchId: setupId, name, at, changed }] : [],
  );
  const old = benches.filter(({ changed }) => changed && changed !== "bench");
  const [first] = old;
  if (first && old.length === benches.length) {
    const at = Math.max(...old.map(({ at }) => at));
    return [{ benchId: first.benchId, name: CHECK_FAMILY_LABELS.sim, at }];
  }
  return old.map(({ benchId, name, at }) => ({
    benchId,
    name: joined([benchId, old.length <= MOST_NAMED && name], " "),
    at,
  }));
}

/** A check that did not run, in a few words. */
export const checkFailText = ({ check, needs }: CheckProblem): string =>
  `${check.toUpperCase()} failed${needs ? ` · needs KiCad ${needs.replace(/\.0$/, "")}+` : ""}`;

function checkGroup(id: CheckGroup["id"], rows: readonly ReviewRow[], state: CheckGroup["state"] = null): CheckGroup {
  const count = (severity: ReviewRow["severity"]) => rows.filter((row) => isCounted(row, severity)).length;
  const [errors, warnings] = [count("error"), count("warning")];
  return { id, label: CHECK_FAMILY_LABELS[id], rows, errors, warnings, ranAt: null, state, loading: false };
}

const isProblem = (severity: string): severity is "error" | "warning" => severity === "error" || severity === "warning";

/** A row for each error and warning. */
function problemRows<P extends Problem>(problems: readonly P[], rest: (problem: P) => Partial<ReviewRow>): ReviewRow[] {
  return problems.flatMap((problem) => {
    const { severity, text } = problem;
    if (!isProblem(severity)) return [];
    return [{ severity, text, meta: "", title: null, excluded: false, open: null, ...rest(problem) }];
  });
}

export const hitsOf = (checks: ReviewSources["layout"]) =>
  checks && checks !== "loading"
    ? PHASES.flatMap((phase) => (phase === "ready" ? [] : (checks[phase]?.hits ?? [])))
    : [];

type Readable = (text: string) => string;

/**
 * Checks name a pair "/usb/D+//usb/D-", where the slash between looks like a part of the names, or "/usb/D+ / /usb/D-":
 * it is called as everywhere else.
 */
function pairsNamed(
  impedance: ReviewSources["impedance"],
  targets: readonly string[],
  index: DesignIndex | null,
): Readable {
  const lines = impedance && impedance !== "loading" ? impedance.lines : [];
  const pairs = [...lines.map(({ line }) => line.nets), ...targets.map((target) => pairIn(target, index))];
  const names = new Map(
    pairs.flatMap((nets) => {
      const [name, own] = [lineName(nets, index), nets.map(unescapeNet)];
      return nets.length === 2 ? ["/", " / "].map((between) => [own.join(between), name] as const) : [];
    }),
  );
  return (text) => [...names].reduce((all, [own, name]) => all.replaceAll(own, () => name), unescapeNet(text));
}

/** The two nets that a target joins by a slash, which their own names may have, too; else none. */
function pairIn(target: string, index: DesignIndex | null): string[] {
  for (let at = target.indexOf("/", 1); at > 0; at = target.indexOf("/", at + 1)) {
    const nets = [target.slice(0, at), target.slice(at + 1)];
    if (nets.every((net) => index?.nets.has(net))) return nets;
  }
  return [];
}

function layoutGroup(
  checks: ReviewSources["layout"],
  lacksBoard: boolean,
  others: OtherChecks,
  leadOf: (hit: LayoutHit) => ReviewTarget | null,
  decisions: readonly PlanDecision[],
  runs: CheckRuns,
  readable: Readable,
): CheckGroup {
  if (checks === "loading") return { ...checkGroup("layout", []), loading: true };
  if (!checks) return checkGroup("layout", [], lacksBoard ? "—" : "Not run");
  const reasons = new Map(decisions.map(({ id, reason }) => [id, reason]));
  const rows = problemRows(hitsOf(checks), (hit) => {
    const { rule, target, text, waived = null } = hit;
    const counted = countedIn(hit, others);
    const reason = waived !== null && reasons.get(waived);
    // KiCad's findings are excluded in KiCad.
    const still = waived !== null && counted === "DRC" ? "still " : "";
    const meta = [`${rule} ${readable(target)}`, counted && `${still}counted in ${counted}`, reason && `“${reason}”`];
    return {
      text: readable(text),
      meta: joined(meta, " · "),
      title: reason ? `Waived: ${reason}` : null,
      excluded: waived !== null,
      ...(counted && { countedIn: counted }),
      open: leadOf(hit),
      waive: { rule, target, id: waived },
    };
  });
  const listed = new Set(rows.map(({ waive }) => waive?.id));
  const hits = hitsOf(checks);
  const unlisted = decisions.filter(({ id, status }) => status !== "superseded" && !listed.has(id));
  const told = unlisted.flatMap((decision) => {
    const now = hits.find(({ waived }) => waived === decision.id)?.text;
    const same = hits.filter(({ rule, target }) => rule === decision.rule && target === decision.target);
    const changed = same.find(({ waived }) => !waived);
    // Another waiver holds for it as it is now.
    if (now === undefined && same.length > 0 && !changed) return [];
    return waiverRow(decision, runs, readable, now ?? (changed && `Changed since it was waived: ${changed.text}`));
  });
  const group = checkGroup("layout", [...rows, ...told]);
  if (lacksBoard && group.rows.length === 0) return { ...group, state: "—" };
  // Most rules need what KiCad reads of the design, and say nothing without it.
  const isUnread = [runs.erc, runs.drc].some((run) => run !== null && run.problems.length > 0);
  if (rows.length > 0 || !isUnread) return group;
  return { ...group, state: "Not run", reason: "The rules need ERC and DRC" };
}

/** What the plan's rules repeat of KiCad's checks, which count it whatever is waived here. */
const REPEATED: ReadonlyMap<string, { check: keyof CheckRuns; source: Finding["source"] }> = new Map([
  ["LW-001", { check: "erc", source: "erc" }],
  ["LW-003", { check: "drc", source: "parity" }],
]);

/**
 * A waiver whose finding is not listed: the first phase's never are, nor notes, nor one of several with the same cause.
 */
function waiverRow(
  { id, rule, target, reason }: PlanDecision,
  runs: CheckRuns,
  readable: Readable,
  note?: string,
): ReviewRow | [] {
  if (!rule || !target) return [];
  const repeated = REPEATED.get(rule);
  const [counted, run] = repeated ? [CHECK_FAMILY_LABELS[repeated.check], runs[repeated.check]] : [];
  const isGone = run?.problems.length === 0 && !run.findings.some(isOf(target, repeated!.source));
  const name = readable(target);
  const about = `${joined([counted, "finding"], " ")} about ${name}`;
  return {
    severity: "info",
    text: isGone ? `No ${about} any more` : note === undefined ? capitalize(about) : readable(note),
    meta: joined([`${rule} ${name}`, counted && !isGone && `still counted in ${counted}`, `“${reason}”`], " · "),
    title: `Waived: ${reason}`,
    excluded: true,
    open: null,
    waive: { rule, target, id },
  };
}

/**
 * Whether a finding may be the one that was waived: of a part ("U3"), of a pad ("U3.1"), or of
 * a cause, which can't be told.
 */
function isOf(target: string, source: Finding["source"]): (finding: Finding) => boolean {
  const part = /^([A-Za-z][\w-]*\d)(?:\.\w+)?$/.exec(target)?.[1];
  const isAbout = ({ items }: Finding) => !part || items.some((item) => partIn(item) === part);
  return (finding) => finding.source === source && isLive(finding) && isAbout(finding);
}

/** As many as a hit's text names. */
const MOST_ITEMS = 8;
/** Of those that share what is wrong, the board marks all but a flood. */
const MOST_MARKED = 100;

/**
 * What a layout rule's hit can show: the planned regions that it is about, its place, else the parts or the nets that
 * it names. A class stands for its nets.
 */
function leadOf(hit: LayoutHit, index: DesignIndex | null, board: string | null): ReviewTarget | null {
  const { target, on = target, names = [], at, places, regions } = hit;
  if (regions && board) {
    const refs = names.filter((name) => index?.parts.has(name)).slice(0, MOST_ITEMS);
    return { kind: "regions", file: board, regions, refs };
  }
  if (at && board) {
    const ref = on.replace(/\.\w+$/, "");
    const about = { ...(places && { places }), ...(index?.parts.has(ref) && { ref }) };
    return { kind: "locate", file: board, x: at[0], y: at[1], ...about };
  }
  if (on === "stackup" && board) return { kind: "stackup" };
  // A pair is named "/DP//DN" or "DP/DN", a chain "U1–U2", a pin "U2.10".
  const readings = [unique([...names, on]), on.split(/\/(?=\/)/), on.split(/[/–]/), [on.replace(/\.\w+$/, "")]];
  const known = (all: ReadonlyMap<string, unknown> | undefined) =>
    readings.map((names) => names.filter((name) => all?.has(name))).find((found) => found.length > 0) ?? [];
  const refs = known(index?.parts).slice(0, MOST_ITEMS);
  if (refs.length > 0) return { kind: "items", refs, nets: [] };
  const own = known(index?.nets);
  const isOfClass = ({ netClass }: NetlistNet) => netClass?.split(",")[0] === on;
  const nets = own.length > 0 ? own : [...(index?.nets.values() ?? [])].filter(isOfClass).map(({ name }) => name);
  return nets.length > 0 ? { kind: "items", refs, nets: nets.slice(0, MOST_ITEMS) } : null;
}

function impedanceGroup(
  report: ReviewSources["impedance"],
  hits: readonly LayoutHit[],
  readable: Readable,
  unknown: CheckGroup["state"],
): CheckGroup {
  if (report === "loading") return { ...checkGroup("impedance", []), loading: true };
  if (!report) return checkGroup("impedance", [], unknown);
  const { lines, findings } = report;
  const rest = (finding: (typeof findings)[number]): Pick<ReviewRow, "text" | "meta" | "open"> => {
    const net = lines.find(({ line }) => line.label === finding.line)?.line.nets[0];
    return {
      text: readable(finding.text),
      meta: readable(finding.line),
      open: net === undefined ? null : { kind: "impedance", net, ...(finding.at && { at: finding.at }) },
    };
  };
  const problems = problemRows(findings, (finding) => {
    const excluded = isLineWaived(finding, hits);
    const told = rest(finding);
    const meta = joined([told.meta, excluded && `waived in ${CHECK_FAMILY_LABELS.layout}`], " · ");
    return { ...told, meta, excluded };
  });
  // A line that could not be measured is no problem, nor may it pass for a good one.
  const unmeasured = findings
    .filter(({ fault }) => fault === "unmeasured")
    .map((finding): ReviewRow => {
      return { severity: "info", title: null, excluded: false, ...rest(finding) };
    });
  const isMeasured = problems.length > 0 || lines.some(({ z, status }) => z !== null || status === "ok");
  const state = lines.length === 0 ? "None" : isMeasured ? null : "Not measured";
  return checkGroup("impedance", [...problems, ...unmeasured], state);
}

function panelGroup(status: ReviewSources["panel"]): CheckGroup {
  // Settings alone make no panel: somebody may only be trying them.
  if (!status?.lastBuild && !status?.saved) return checkGroup("panel", [], "—");
  const known = status.buildCurrent ? status : (status.standing ?? status);
  const rows = problemRows(panelFindings(known), ({ text, short, rule, outdated }) => ({
    ...(short && { text: short, title: text }),
    meta: joined([rule, outdated && "out of date"], " · "),
    open: { kind: "panel" },
  }));
  return checkGroup("panel", rows);
}

function bomGroup(wrong: ReviewSources["wrongNumbers"]): CheckGroup {
  if (wrong === "loading") return { ...checkGroup("bom", []), loading: true };
  if (!wrong) return checkGroup("bom", [], "—");
  const rows = wrong.map(
    ({ severity, text, short, refs = [] }): ReviewRow => ({
      severity: isProblem(severity) ? severity : "info",
      text: short ?? text,
      meta: "",
      title: short ? text : null,
      excluded: false,
      open: refs.length > 0 ? { kind: "items", refs: refs.slice(0, MOST_MARKED), nets: [] } : null,
    }),
  );
  return checkGroup("bom", rows);
}

const ANALYSES = { bench: "Bench", feed: "RF check", antenna: "Antenna", thermal: "Thermal" } as const;

/** One that must be run again is no problem yet, and is not counted, but nor may it pass for a good one. */
function severityOf({ failed, last }: JudgedAnalysis): ReviewRow["severity"] | null {
  if (failed) return "error";
  return last.status === "warn" ? "warning" : last.status === "stale" ? "info" : null;
}

/** A bench's run tells of each of its checks, the others of one result. */
function simGroup({ runs: all = [], analyses, unchecked, judging }: ReviewSources): CheckGroup {
  const benches =
    analyses && new Map(analyses.flatMap(({ kind, setupId, name }) => (kind === "bench" ? [[setupId, name]] : [])));
  const others = (analyses ?? []).flatMap((analysis): ReviewRow[] => {
    const { kind, setupId, name, last } = analysis;
    const severity = severityOf(analysis);
    if (!severity || (kind === "bench" && severity === "error")) return [];
    const alone: ReviewTarget = kind === "feed" ? { kind: "impedance", net: name } : { kind: "rf", antenna: name };
    const stale = last.status === "stale";
    return [
      {
        severity,
        text: joined([ANALYSES[kind], last.verdict], ": "),
        meta: joined([stale && "stale", joined([setupId, name], " ")], " · "),
        title:
          linesOf(...(last.outlived ?? []).map(({ text }) => text), kind === "thermal" && THERMAL_LIMITS_TEXT) || null,
        excluded: false,
        stale,
        open: setupId ? { kind: "bench", benchId: setupId } : alone,
      },
    ];
  });
  const outlivedOf = new Map((analyses ?? []).map(({ setupId, last }) => [setupId, last.outlived]));
  // The fold keeps the last run of a removed bench for ever. An old answer lacks also a bench that has run since.
  const { loading = false, error = null } = judging ?? {};
  const runs = benches && error === null ? all.filter(({ benchId }) => benches.has(benchId)) : all;
  const rows = runs.flatMap((run) => {
    const { benchId } = run;
    const own = ownPoint(run);
    const bench = `${benchId} ${benches?.get(benchId) ?? ""}`.trim();
    const failed = judgedPoints(run).flatMap(({ value, checks }) =>
      checks.flatMap(({ id, pass, text, requirement }) => {
        if (pass !== false) return [];
        const swept = value && !own && `with ${run.sweep!.target} ${value}`;
        return [{ severity: "error", text: `${joined([id, swept], " ")}: ${text}`, requirement, title: null }];
      }),
    );
    const { error } = own ?? run;
    const doubts = [...(run.doubts ?? []), ...(outlivedOf.get(benchId) ?? []).map(({ text }) => text)];
    // All are about one result, and lists of parts among them: the bench shows them.
    const many = doubts.length > 1 && `${ANALYSES.bench}: ${doubts.length} doubts about its result`;
    const warnings = [...(error ? [error] : []), ...(many ? [many] : doubts)].map((text) => {
      return { severity: "warning", text, requirement: undefined, title: text === many ? doubts.join("\n") : null };
    });
    const stale = analyses?.some(({ setupId, last }) => setupId === benchId && last.status === "stale") ?? false;
    return problemRows([...failed, ...warnings], ({ requirement, title }) => ({
      title,
      meta: joined([stale && "stale", bench, requirement], " · "),
      stale,
      open: { kind: "bench", benchId },
    }));
  });
  const told = new Set(rows.flatMap(({ open }) => (open?.kind === "bench" ? open.benchId : [])));
  const untold = others.filter(({ open }) => open?.kind !== "bench" || !told.has(open.benchId));
  const listed = [...rows, ...untold, ...uncheckedRow(unchecked ?? [])];
  const group = checkGroup("sim", listed, runs.length === 0 && !analyses?.length ? "Not run" : null);
  if (error !== null) return { ...group, state: "Failed", reason: error };
  return { ...group, loading: loading && (!analyses || runs.length < all.length) };
}

/** No problem, but whoever reads that all is well has to know what nobody looked at. */
function uncheckedRow(needs: readonly UncheckedNeed[]): ReviewRow[] {
  const [first] = needs;
  if (!first) return [];
  const ids = needs.map(({ id }) => id);
  return [
    {
      severity: "info",
      text: `${plural(needs.length, "need")} of the Brief without a check: compare the design yourself`,
      meta: firstFew(ids, MOST_ITEMS, ", "),
      title: needs.map(({ id, text }) => `${id} ${clipLine(text, 80)}`).join("\n"),
      excluded: false,
      open: { kind: "brief", id: first.id },
    },
  ];
}

// KiCad's own checks

/** The same run is grouped anew with each news of another source, and a large board has thousands of findings. */
const groupsMade = new WeakMap<readonly Finding[], CheckGroup>();

function kicadGroup(id: "erc" | "drc", run: CheckRun | null): CheckGroup {
  if (!run) return checkGroup(id, [], "Not run");
  const made = groupsMade.get(run.findings);
  if (made) return made;
  const rows = run.findings.flatMap((finding) => findingRow(finding) ?? []);
  const note = joined([run.oldFills !== undefined && oldFillsText(run.oldFills), beyondListText(run.findings)], " ");
  // A check that could not run has no findings either, and must not pass for a clean one.
  const group = {
    ...checkGroup(id, rows, run.problems.length > 0 ? "Failed" : null),
    ranAt: run.ranAt,
    ...(note && { note }),
  };
  groupsMade.set(run.findings, group);
  return group;
}

/** A part that ERC leaves out must not pass for one without faults. */
function ercGroup(run: CheckRun | null, index: DesignIndex | null): CheckGroup {
  const group = kicadGroup("erc", run);
  const note = run && joined([undrawnText(index?.undrawn), group.note], " ");
  return note ? { ...group, note } : group;
}

const oldFillsText = (count: number): string =>
  `${plural(count, "DRC error is", "DRC errors are")} by zone fills that are out of date: fill all zones in KiCad (key B) and save the board. Order files are made with new fills in any case.`;

/**
 * What KiCad places at its start: "Track [GND] on F.Cu, length 9 mm", "Horizontal Wire, length 9 mm", "Arc on
 * Edge.Cuts".
 */
const LINES = [/^Track\b/, /^(?:Horizontal |Vertical )?(?:Wire|Bus)\b/, /^(?:Segment|Arc) on /];

function findingRow(finding: Finding): ReviewRow | null {
  const { severity, source, file, items } = finding;
  const excluded = finding.excluded || severity === "exclusion";
  if (!excluded && !isProblem(severity)) return null;
  const place = findingPlace(items);
  const [ref] = items.flatMap((item) => symbolPinIn(item)[0] ?? []);
  const isThere = ({ x, y }: FindingItem) => x === place?.x && y === place?.y;
  const lines = LINES.map((line) => items.filter(({ description }) => line.test(description)));
  const lineIds = lines.find((alike) => alike.some(isThere))?.flatMap(({ uuid }) => uuid ?? []);
  const places = source === "unconnected" && !lineIds && endsOf(finding);
  return {
    severity: isProblem(severity) ? severity : "info",
    text: finding.description,
    meta: source === "erc" ? ercMeta(finding) : drcMeta(finding),
    title: items.map((item) => item.description).join("\n") || null,
    excluded,
    open:
      betweenParts(finding) ??
      (file && place ? { kind: "locate", file, ...place, ref, lineIds, finding, ...(places && { places }) } : null),
  };
}

/** Both ends of a missing connection, which may lie far apart. A zone's place is only a corner of it. */
function endsOf({ items }: Finding): Point[][] {
  const ends = items.filter(({ description }) => !description.startsWith("Zone"));
  return ends.flatMap(({ x, y }) => (x === null || y === null ? [] : [[[x, y]]]));
}

/**
 * Several whole parts, as those whose courtyards overlap. KiCad places each by its anchor, which may lie far from what is
 * wrong.
 */
function betweenParts({ items }: Finding): ReviewTarget | null {
  const refs = unique(items.flatMap((item) => (item.description.startsWith("Footprint ") ? (partIn(item) ?? []) : [])));
  return refs.length > 1 && refs.length === items.length ? { kind: "items", refs, nets: [] } : null;
}

/** What tells like findings apart. */
function drcMeta(finding: Finding): string {
  const { source, items } = finding;
  const [net = ""] = source === "unconnected" ? items.flatMap((item) => netIn(item) ?? []) : [];
  return joined([source === "parity" && "Schematic parity", unescapeNet(net), partsOf(finding)], " · ");
}

const partsOf = ({ items }: Finding): string => unique(items.flatMap((item) => partIn(item) ?? [])).join(", ");

function ercMeta({ items, file }: Finding): string {
  const texts = new Set(items.slice(0, 2).map(ercItemText));
  texts.delete("");
  return [...texts].join(", ") || (file ? `Sheet ${sheetLabel(file)}` : "");
}

/** KiCad writes "Symbol U3 Pin 5 [VCC, Power input, Line]" and "Global Label 'D{slash}N'". */
function ercItemText(item: FindingItem): string {
  const [ref, pin] = symbolPinIn(item);
  if (ref) return pin ? `${ref} pin ${pin}` : ref;
  const description = item.description.trim();
  const [, kind, name = ""] = /^((?:\w+ )*(?:Label|Sheet Pin|Sheet)) '(.*)'/.exec(description) ?? [];
  if (kind) return `${kind} ${unescapeNet(name)}`;
  return description.split(",")[0]!.trim();
}

/** The part that an item of the ERC is about, and which of its pins, if any. */
const symbolPinIn = ({ description }: FindingItem): (string | undefined)[] =>
  /^\s*Symbol ([^\s,]+)(?:(?: \[[^\]]*\])? Pin ([^\s,]+))?/.exec(description)?.slice(1) ?? [];
