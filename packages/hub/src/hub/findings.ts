// What is known to be wrong with a project's design: the errors that each check found in it as it is now, and what its
// analyses came to last. The order notes name them. No check is run for it.

import type { BriefQuestion } from "@gavrovesk/protocol/brief/document";
import {
  type CheckRun,
  type CheckRuns,
  type Design,
  type Finding,
  fullTypes,
  isLive,
  netWithoutPad,
  type PartErrors,
  partErrors,
  partIn,
} from "@gavrovesk/protocol/kicad/reports";
import { PHASES } from "@gavrovesk/protocol/layout";
import { countedIn, isLineWaived, type OtherChecks, type RuleHit } from "@gavrovesk/protocol/layout/status";
import { groupBy, sortedNames } from "@gavrovesk/protocol/lists";
import type { BoardImpedance, ControlledLine, ImpedanceFinding } from "@gavrovesk/protocol/wire/impedance";
import type { PlannedNetStatus } from "@gavrovesk/protocol/wire/library";
import type { JudgedAnalysis, UncheckedNeed, UnrunAnalysis } from "@gavrovesk/protocol/wire/sim";
import type { ChoiceFault } from "../brief/status.js";
import { planStatus, readPlan } from "../design/plan.js";
import { ifKnown } from "../docstore/service.js";
import type { Hub } from "../hub.js";
import { knownChecks } from "../kicad/checks.js";
import type { Kicad } from "../kicad/register.js";
import { isNetConflict, isRenaming, renamedNets } from "../kicad/renamed.js";
import { namedOhms } from "../layout/classify/rows.js";
import { SHELL_OF } from "../layout/undermodules.js";
import { within } from "../within.js";
import { oldFillErrors } from "./oldfills.js";

export type DesignCheck = "ERC" | "DRC" | "Layout rules" | "Impedance";

/** Null where it is not known of the design as it is now. */
export type ErrorCount = number | "running" | null;

export interface DesignFindings {
  /** A check that has nothing to check is left out. */
  errors: ReadonlyMap<DesignCheck, ErrorCount>;
  /**
   * A line of each of KiCad's classes that are named for an impedance, as "90Ohm-diff"; none where a plan has targets.
   * Null where the lines are not measured.
   */
  named: readonly ControlledLine[] | null;
  /** How many lines miss their impedance by more than its tolerance, though not by twice that, which is an error. */
  offTarget: number;
  /** The nets whose copper doesn't carry the recorded currents: a warning of the layout's. */
  overloaded: readonly string[];
  /** The nets whose tracks only solder mask keeps off a socket's metal shell. */
  shells: readonly { shell: string; nets: readonly string[] }[];
  /** How many connections the last DRC found to differ from the schematic's; KiCad only warns of them. */
  conflicts: number;
  /** Pins with a net that have no pad, since their parts' footprints lack it: no update of the board connects them. */
  noPads: { count: number; refs: readonly string[] };
  /** Where the design does not hold the parts chosen in the Brief, or these fall short of what it needs. */
  choices: readonly ChoiceFault[];
  /** Those of the Brief that nobody has answered. */
  questions: readonly Pick<BriefQuestion, "id" | "text">[];
  /** Of the DRC's errors the open connections. */
  open: number;
  /** Of the DRC's errors those that come with some parts. */
  ofParts: readonly PartErrors[];
  /** And those by old zone fills: order files are made with new ones. */
  oldFills: number;
  /** There may be more DRC errors than are counted, as KiCad's list of some type was full. */
  mayBeMore: boolean;
  analyses: readonly JudgedAnalysis[];
  /** Those that were set up and never ran. */
  unrun: readonly UnrunAnalysis[];
  unchecked: readonly UncheckedNeed[];
  /** The planned connections that the schematic has otherwise. */
  unmade: readonly PlannedNetStatus[];
  /** The setups that are being analyzed now. */
  running: ReadonlySet<string>;
  /** EMerge is installed, without which no RF check can run. */
  emerge: boolean;
}

const RULES_MS = 5000;

export async function designFindings(hub: Hub, projectId: string): Promise<DesignFindings> {
  const sim = await hub.sim();
  // Asked first: what ends meanwhile is among the analyses. A Tune or a Match judges nothing.
  const running = new Set(sim.running(projectId).flatMap(({ setupId, analysis }) => (analysis ? [] : setupId)));
  const known = await checksNow(hub, projectId);
  const [
    { errors, named, offTarget, overloaded, shells },
    { findings: drc, oldFills },
    choices,
    questions,
    analyses,
    unrun,
    unchecked,
    unmade,
    em,
  ] = await Promise.all([
    checkErrors(hub, projectId, known),
    lastDrc(hub, known),
    hub.brief().then((brief) => brief.choiceFaults(projectId)),
    hub.brief().then((brief) => brief.openQuestions(projectId)),
    sim.judged(projectId),
    sim.unrun(projectId),
    sim.unchecked(projectId),
    unmadeNets(hub, projectId),
    hub.em().then((em) => em.installStatus()),
  ]);
  const unlike = drc.filter((one) => isNetConflict(one) && one.severity === "warning" && isLive(one));
  const others = unlike.filter((one) => netWithoutPad(one) === undefined);
  const renamed = others.length > 0 ? await renamedOnBoard(hub, known) : new Map<string, string>();
  const conflicts = others.filter((one) => !isRenaming(one, renamed)).length;
  const unpadded = unlike.filter(netWithoutPad);
  const refs = sortedNames(unpadded.flatMap(({ items }) => items.flatMap((item) => partIn(item) ?? [])));
  const isOpen = (one: Finding) => one.source === "unconnected" && one.severity === "error" && isLive(one);
  const open = typeof errors.get("DRC") === "number" ? drc.filter(isOpen).length : 0;
  const ofParts = partErrors(drc);
  const mayBeMore = fullTypes(drc.filter(({ severity }) => severity === "error")).length > 0;
  const noPads = { count: unpadded.length, refs };
  const emerge = em.state === "ready";
  return {
    errors,
    named,
    offTarget,
    overloaded,
    shells,
    conflicts,
    noPads,
    choices,
    questions,
    open,
    ofParts,
    oldFills,
    mayBeMore,
    analyses,
    unrun,
    unchecked,
    unmade,
    running,
    emerge,
  };
}

async function renamedOnBoard(hub: Hub, { root, design, kicad }: ChecksNow): Promise<Map<string, string>> {
  const [board, netlist] = await Promise.all([
    hub.plots().info(kicad, root, design, "board"),
    ifKnown(() => hub.netlists().get(root, design.sch!)),
  ]);
  return renamedNets(board?.kind === "board" ? board.pads : [], netlist?.nets ?? []);
}

async function unmadeNets(hub: Hub, projectId: string): Promise<PlannedNetStatus[]> {
  const { root, design } = await hub.design(projectId);
  const plan = await readPlan(root);
  if (plan.nets.length === 0 || design.sch === null) return [];
  // One that KiCad can't read is told by its checks.
  const netlist = await ifKnown(() => hub.netlists().get(root, design.sch!));
  if (!netlist) return [];
  return planStatus(plan, netlist).nets.filter(
    ({ state, pins }) => pins.length > 0 && (state === "partial" || state === "todo"),
  );
}

/** Read once: a DRC may end at any moment, and what is told of its errors belongs to their count. */
async function checksNow(hub: Hub, projectId: string) {
  const [{ root, design }, kicad] = await Promise.all([hub.design(projectId), hub.kicad()]);
  return { root, design, kicad, runs: await runsKnown(root, design, kicad) };
}

type ChecksNow = Awaited<ReturnType<typeof checksNow>>;

async function lastDrc(
  hub: Hub,
  { root, design, runs: { drc } }: ChecksNow,
): Promise<{ findings: readonly Finding[]; oldFills: number }> {
  const findings = drc?.findings ?? [];
  return { findings, oldFills: (await oldFillErrors(hub, root, design, findings)).length };
}

async function checkErrors(
  hub: Hub,
  projectId: string,
  { root, design, kicad, runs }: ChecksNow,
): Promise<Pick<DesignFindings, "errors" | "named" | "offTarget" | "overloaded" | "shells">> {
  const errors = kicadErrors(design, runs);
  const none = { named: null, offTarget: 0, overloaded: [], shells: [] };
  if (design.pcb === null) return { errors, ...none };
  // Whoever asks for these has the KiCad of the board's version run both, unless they are known. One that fails has not
  // run.
  const own = await hub
    .walk()
    .kicadOf(projectId)
    .catch(() => null);
  const read = own === kicad ? errors : kicadErrors(design, await runsKnown(root, design, own));
  const isKnown = ![...read.values()].includes(null);
  if (!isKnown) {
    return { errors: errors.set("Layout rules", null).set("Impedance", null), ...none };
  }
  const measured = measuredLines(hub, projectId);
  const lines = measured.then(({ findings }) => findings);
  const hits = layoutHits(hub, projectId);
  const others = lines.catch(() => []).then((impedance) => ({ drc: errors.get("DRC") !== null, impedance }));
  // The layout's checks may take far longer.
  const faults = lines.then(async (found) =>
    impedanceFaults(found, found.some(isFault) ? await hits.catch(() => null) : null),
  );
  const asked = [layoutErrors(hits, others), faults.then(({ errors }) => errors)];
  const off = within(
    faults.then(
      ({ offTarget }) => offTarget,
      () => 0,
    ),
    RULES_MS,
  );
  const named = within(
    measured.then(namedLines, () => null),
    RULES_MS,
  );
  const weak = within(
    hits.then(
      (found) => ({ overloaded: overloadedNets(found ?? []), shells: netsUnderShells(found ?? []) }),
      () => null,
    ),
    RULES_MS,
  );
  const [layout, impedance] = await Promise.all(asked.map(soon));
  return {
    errors: errors.set("Layout rules", layout!).set("Impedance", impedance!),
    named: await named,
    offTarget: (await off) ?? 0,
    ...((await weak) ?? { overloaded: [], shells: [] }),
  };
}

export const netsUnderShells = (hits: readonly RuleHit[]): DesignFindings["shells"] =>
  hits.flatMap(({ rule, target, names = [], waived }) =>
    rule === "LW-607" && target.startsWith(SHELL_OF) && waived === null ? { shell: target, nets: names } : [],
  );

/**
 * Rules that rest on practice only warn. Of what they say beside a net's tracks and vias, that of its pours is of the
 * current, too; the ways between its parts are no such matter.
 */
export const overloadedNets = (hits: readonly RuleHit[]): string[] =>
  sortedNames(
    new Set(
      hits.flatMap(({ rule, severity, target, on = target, waived }) => {
        const isOfCurrent = ["LW-601", "LW-608"].includes(rule) && (target === on || target === `${on} pour`);
        return isOfCurrent && severity !== "info" && waived === null ? on : [];
      }),
    ),
  );

/** A line's warning that names no fault is of its impedance; the board's own are of its stackup. */
const isFault = ({ severity, line, fault }: ImpedanceFinding) =>
  severity === "error" || (severity === "warning" && line !== "board" && fault === undefined);

/** What the layout's waivers leave in force: the errors, and how many lines without one miss their impedance. */
export function impedanceFaults(
  findings: readonly ImpedanceFinding[],
  hits: readonly RuleHit[] | null,
): { errors: number; offTarget: number } {
  const found = findings.filter((finding) => isFault(finding) && !isLineWaived(finding, hits ?? []));
  const errors = found.filter(({ severity }) => severity === "error");
  const wrong = new Set(errors.map(({ line }) => line));
  return { errors: errors.length, offTarget: new Set(found.map(({ line }) => line)).size - wrong.size };
}

/** One that fails counts as not known. */
async function soon(count: Promise<number | null>): Promise<ErrorCount> {
  const counted = count.catch(() => null).then((errors) => ({ errors }));
  const done = await within(counted, RULES_MS);
  return done ? done.errors : "running";
}

const runsKnown = async (root: string, design: Design, kicad: Kicad | null): Promise<CheckRuns> =>
  kicad ? knownChecks(root, design, kicad) : { erc: null, drc: null };

function kicadErrors(design: Design, { erc, drc }: CheckRuns) {
  const errors = new Map<DesignCheck, ErrorCount>();
  if (design.sch !== null) errors.set("ERC", errorsOf(erc));
  if (design.pcb !== null) errors.set("DRC", errorsOf(drc));
  return errors;
}

const errorsOf = (run: CheckRun | null): number | null =>
  !run || run.problems.length > 0
    ? null
    : run.findings.filter(({ severity, excluded }) => severity === "error" && !excluded).length;

const errorsIn = (findings: readonly { severity: string }[]) =>
  findings.filter(({ severity }) => severity === "error").length;

async function measuredLines(hub: Hub, projectId: string): Promise<BoardImpedance> {
  const { ALL_LINES, impedanceBoard } = await import("../impedance/answers.js");
  return impedanceBoard(hub, projectId, ALL_LINES);
}

function namedLines({ from, lines }: BoardImpedance): ControlledLine[] {
  if (from !== "proposal") return [];
  const named = lines.flatMap(({ line }) => (line.onlyReported || namedOhms(line.cls) === null ? [] : line));
  return [...groupBy(named, ({ cls }) => cls).values()].map(([first]) => first!);
}

/** Null when a phase's check failed. */
async function layoutHits(hub: Hub, projectId: string): Promise<RuleHit[] | null> {
  const { checks } = (await (await hub.layout()).read(projectId)).status;
  const phases = PHASES.flatMap((phase) => (phase === "ready" ? [] : [checks[phase]]));
  return phases.every((check) => check !== undefined) ? phases.flatMap((check) => check.hits) : null;
}

/** Without those that another check counts. */
async function layoutErrors(hits: Promise<RuleHit[] | null>, others: Promise<OtherChecks>): Promise<number | null> {
  const [found, known] = await Promise.all([hits, others]);
  return found && errorsIn(found.filter((hit) => hit.waived === null && !countedIn(hit, known)));
}
