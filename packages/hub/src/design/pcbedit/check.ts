// Has KiCad judge a board edit on a scratch copy of the design: it fills the zones, reads the result back, and checks
// it. What breaks a promise refuses the edit; new faults refuse the person's edits and are told to agents. What KiCad
// can do side by side it does: on a large board each of its runs takes from half a minute to a minute.

import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { FORMATS } from "@gavrovesk/kicad/versions";
import { planeAreas } from "@gavrovesk/kicad/zones";
import type { Box } from "@gavrovesk/protocol/box";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import {
  type Finding,
  fullListsText,
  lookedAround,
  netWithoutPad,
  partIn,
  problemTexts,
} from "@gavrovesk/protocol/kicad/reports";
import { unique } from "@gavrovesk/protocol/lists";
import { firstFew, plural } from "@gavrovesk/protocol/text";
import { type CheckReport, drcProblems } from "../../kicad/checks.js";
import { majorOf } from "../../kicad/register.js";
import { maskOfFacts } from "../../layout/context.js";
import { boardMajor } from "../../layout/walk/project.js";
import { placesOf } from "../around/excerpt.js";
import { endBoard, withoutOldFills } from "../boardend.js";
import { boardCounts } from "../counts.js";
import { isKind } from "../pcbops.js";
import { fillerOf } from "../refill.js";
import { replaceFile } from "../sheets.js";
import { teardropsNote } from "../teardrops.js";
import type { PcbEditDone, PcbEditStep } from "../types.js";
import { baredLines } from "./bared.js";
import { type DrcDelta, didLine, factsLines } from "./facts.js";
import {
  compareFindings,
  freshFindings,
  listsFullOpens,
  newOpens,
  REFUSING,
  reliefHint,
  wholeOpens,
} from "./findings.js";
import type { EditJob, HubCalls } from "./job.js";
import { type Edited, partsOf, refuse, refuseFound, type Start } from "./operations.js";
import { lostPlanes, readBack, readZones } from "./readback.js";
import { routingFacts, type StepLine, stepsOnBoard } from "./steps.js";

/** A file to write. */
export interface TextWrite {
  path: string;
  text: string;
  /** The text's bytes, when they were needed before. */
  bytes?: Uint8Array;
  expect: string | null;
}

export interface Checking {
  job: EditJob;
  start: Start;
  edited: Edited;
  /** The board's text gets its fills here. */
  writes: TextWrite[];
  /** Gets what the checks tell. */
  step: PcbEditStep;
  hub: HubCalls;
  /** An empty folder. */
  scratch: string;
}

/** Starts what KiCad does beside everything else. */
type Begin = <T>(work: Promise<T>) => Promise<T>;

/** Refuses the edit, or answers what its agent is told. */
export async function checkWithKicad(edit: Checking): Promise<Pick<PcbEditDone, "did" | "facts">> {
  const running: Promise<unknown>[] = [];
  const begin: Begin = (work) => {
    work.catch(() => {});
    running.push(work);
    return work;
  };
  try {
    return await check(edit, begin);
  } finally {
    // they read the scratch folder, which is removed next
    await Promise.allSettled(running);
  }
}

async function check(edit: Checking, begin: Begin): Promise<Pick<PcbEditDone, "did" | "facts">> {
  const { job, edited, writes, step, hub, scratch } = edit;
  const { pcb } = job.design;
  const folder = join(scratch, "design", "after");
  const board = writes.find(({ path }) => path === pcb);
  // Other classes concern all of the board.
  const places = writes.length === 1 && board ? placesOf(edited.start!, edited.board!, job.largeFrom) : null;
  const major = places && boardMajor(edited.board!);
  const before = pcb === null ? null : begin(places ? foundBefore(edit, places) : findingsBefore(edit));
  await hub.copyDesign(folder, scratch);
  for (const { path, text } of writes) if (path !== pcb) await replaceFile(join(folder, path), text);
  if (board) await putBoard(edit, folder, board, places === null);

  const after = pcb === null ? null : begin(places ? hub.checkAround(folder, places, major!) : hub.check(folder));
  step.readback = (await readBack(job, edited, folder, hub)) || step.readback;
  // What the end needs of the boards is read while KiCad still checks.
  if (job.report && board) for (const each of [edited.start, edited.board]) if (each) planeAreas(each);
  const bared =
    job.report && board && edited.start && edited.board
      ? baredLines(edited.start, edited.board, job.layout, edited.nets, maskOfFacts(job))
      : [];
  const delta =
    before && after && judge(edit, await before, findings(await after, "the changed board"), places !== null);
  if (places) await hub.keepPart(folder, await after!);
  const routing = edited.wroteCopper && edited.board ? judgeRouting(edit, edited.board, delta) : [];
  const about = (what: StepLine["about"]) => routing.flatMap(({ about, text }) => (about === what ? text : []));
  if (!board || !edited.start || !edited.board) return {};
  moveSteps(edit, edited.board, delta?.after ?? null);
  // Of the class table's values each is told.
  if (!job.report || !delta || job.ops.every((op) => isKind(op, "project"))) return {};
  // The router has told already of those that it found no way for.
  const hint = job.ops.some((op) => "routed" in op) ? null : reliefHint(delta.fresh);
  const rules = [...bared, ...(hint === null ? [] : [hint]), ...about("rules")];
  const counts = step.counts ?? boardCounts(delta.before, delta.after);
  const facts = factsLines(delta, counts, edited.start, edited.board, rules, places !== null);
  // Steps that share a ground are many: what has changed would be lost among them.
  const outcomes = routing.filter(({ about, isOld }) => about === "outcome" && !isOld);
  const summary = [...edited.summary, ...outcomes.flatMap(({ text, done }) => (done ? [] : text))];
  const done = outcomes.flatMap(({ done }) => done ?? []);
  return { did: didLine(summary, { ...edited, done }), facts };
}

/** KiCad's findings, or a refusal when its checks did not run. */
function findings(report: CheckReport, where: string): Finding[] {
  const problems = drcProblems(report);
  if (problems.length > 0)
    refuse(`Not done: DRC did not run on ${where} (${problemTexts(problems)}). Nothing was written.`);
  return report.findings;
}

async function findingsBefore({ job, start, edited, hub, scratch }: Checking): Promise<readonly Finding[]> {
  const folder = join(scratch, "design", "before");
  const pcb = job.design.pcb!;
  if (start.fromEditor) {
    await hub.copyDesign(folder, scratch);
    await replaceFile(join(folder, pcb), start.board!.text);
    return findings(await hub.check(folder), "the copy of the board open in KiCad");
  }
  // Others may have saved since anybody looked, and their faults are none of this edit's. What
  // was checked is not run again.
  const found = findings(await hub.check(null), "the board as it is");
  if (!edited.needsFill || !start.board) return found;
  const { text } = start.board;
  const place = async () => {
    await hub.copyDesign(folder, scratch);
    return { ...fillingOf(job, edited), folder, text };
  };
  return withoutOldFills(found, place, hub, async () => findings(await hub.check(folder), "the board as it is"));
}

/** What KiCad finds around some places of the board before the edit. */
async function foundBefore(
  { job, start, hub, scratch }: Checking,
  places: readonly Box[],
): Promise<readonly Finding[]> {
  const folder = join(scratch, "design", "before");
  const pcb = job.design.pcb!;
  await hub.copyDesign(folder, scratch);
  await replaceFile(join(folder, pcb), start.board!.text);
  const major = boardMajor(new BoardFile(pcb, start.board!.text));
  return findings(await hub.checkAround(folder, places, major), "the board as it is");
}

// Zones

/** How KiCad fills the zones of a board that is edited. */
const fillingOf = ({ design, kicad, pcbnew, configHome }: EditJob, { board }: Edited) => ({
  kicad,
  pcbnew,
  configHome,
  pcb: design.pcb!,
  parity: design.sch !== null,
  major: boardMajor(board!),
});

/** Puts the board into the copy of the design, with its zones filled anew where the edit calls for it. */
async function putBoard(
  { job, edited, step, hub }: Checking,
  folder: string,
  write: TextWrite,
  isChecked: boolean,
): Promise<void> {
  const { layout, report = false } = job;
  const { path: pcb } = write;
  const redrawn = new Set(edited.copper.flatMap(({ nets }) => [...nets]));
  const filling = fillingOf(job, edited);
  const end = await endBoard(
    { ...filling, folder, text: write.text, refill: edited.needsFill, redrawn, isChecked },
    hub,
  );
  if (end.fault !== undefined)
    refuse(`Not done: KiCad could not refill the zones (${end.fault}). Nothing was written.`);
  write.text = end.text;
  write.bytes = end.bytes;
  if (end.zones !== undefined) edited.board = new BoardFile(pcb, end.text);
  if (end.teardrops) edited.summary.push(`KiCad made ${plural(end.teardrops, "new teardrop")}`);
  // What KiCad 10 makes of a board of an earlier format stays out, too.
  const makesNone = edited.board!.version < FORMATS.board[10];
  const lacking = makesNone && edited.start ? teardropsNote(edited.start, edited.board!) : null;
  if (lacking !== null) edited.warnings.push(lacking);
  if (end.zones === undefined) return;
  edited.checks.push(`Zones refilled by KiCad ${majorOf(fillerOf(filling))}: ${plural(end.zones, "zone")}.`);

  const ops = edited.ops.filter((op) => isKind(op, "zone"));
  if (ops.length === 0) return;
  if (readZones(edited, edited.board!, ops)) step.readback = true;
  const lost = report || !edited.start ? null : lostPlanes(layout, edited.start, edited.board!, ops);
  if (lost !== null) refuse(lost);
}

// Findings

const SHOWN = 8;

const sentence = ({ type, description, items }: Finding): string =>
  `${type}: ${description}${items.length > 0 ? ` (${items.map((item) => item.description).join(", ")})` : ""}`;

/**
 * Where board and schematic may still differ after a sync, which its notes tell of: it exchanges no
 * footprint, and adds none that is in no library. KiCad compares by reference, so that a part's new one may
 * bring such a difference to light.
 */
const LEFT_BY_SYNC: ReadonlySet<string> = new Set([
  "footprint_symbol_mismatch",
  "footprint_filters_mismatch",
  "missing_footprint",
]);

/** Refuses new faults, and tells of everything else that changed. */
function judge(
  { job, start, edited, step }: Checking,
  before: readonly Finding[],
  after: readonly Finding[],
  isPart: boolean,
): DrcDelta {
  const { report = false, ops } = job;
  const { checks, warnings } = edited;
  if (isPart) warnings.push(lookedAround("what was changed"));
  else step.counts = boardCounts(before, after);
  const syncs = ops.some(({ op }) => op === "sync");
  const compared = (found: readonly Finding[]) =>
    found.filter(({ source }) => source === "drc" || (syncs && source === "parity"));
  const [had, has] = [compared(before), compared(after)];
  const { fresh, maybe, full } = compareFindings(had, has, start.board?.text);

  // A symbol may have a pin more than its footprint has pads, as some of KiCad's own do.
  const isLeft = (one: Finding) => LEFT_BY_SYNC.has(one.type) || netWithoutPad(one) !== undefined;
  const faults = fresh.filter((one) => (one.source === "parity" ? !isLeft(one) : !report && REFUSING.has(one.type)));
  if (faults.length > 0)
    refuseFound({
      text: `DRC finds ${plural(faults.length, "new fault")} on the changed board`,
      found: faults.slice(0, SHOWN).map(sentence),
    });

  const working = workingNets(edited, job);
  const opened = syncs || report ? [] : newOpens(before, after, working);
  if (opened.length > 0)
    warnings.push(
      `This breaks connections on ${plural(new Set(opened.map(({ net }) => net)).size, "net")} the step did not name, often a track or hole cutting a plane:`,
      ...opened.slice(0, SHOWN).map(({ text }) => `- ${text}`),
    );

  const fixed = freshFindings(has, had).length;
  step.drc = { added: fresh.slice(0, 20).map(sentence), fixed };
  if (fresh.length > 0)
    checks.push(`DRC: ${plural(fresh.length, "new finding")}: ${firstFew(fresh.map(sentence), 4, "; ")}`);
  else checks.push(`DRC: no new findings${full.length > 0 ? " listed" : ""}${fixed > 0 ? `; ${fixed} fewer` : ""}.`);
  const opens = [before, after].some(listsFullOpens) ? ["unconnected_items"] : [];
  const doubts = doubtLines(unique([...full, ...opens]), maybe, ops);
  checks.push(...doubts);
  return { before, after, fresh, doubts, working };
}

/** What full lists leave open, and what they tell now of the parts that the edit named. */
function doubtLines(full: readonly string[], maybe: readonly Finding[], ops: EditJob["ops"]): string[] {
  if (full.length === 0) return [];
  const named = new Set<string | undefined>(ops.flatMap((op) => partsOf(op)));
  const own = maybe.filter(({ items }) => items.some((item) => named.has(partIn(item))));
  const told = own.slice(0, 3).map(sentence).join("; ");
  const more = own.length > 3 ? `; and ${own.length - 3} more` : "";
  return [fullListsText(full), ...(own.length > 0 ? [`Not listed before, so maybe new: ${told}${more}`] : [])];
}

/** The nets that the edit named, and those of the parts that it moved, by the names in KiCad's reports. */
function workingNets({ nets, start }: Edited, { ops, routed = [] }: EditJob): Set<string> {
  const named = new Set(ops.flatMap((op) => partsOf(op)));
  const working = new Set([...nets, ...routed]);
  for (const { reference, pads } of start?.footprintsWith(named) ?? [])
    if (named.has(reference)) for (const { net } of pads) if (net !== undefined) working.add(net);
  return new Set([...working].map(unescapeNet));
}

// The routing plan

/** Answers what there is to say of the steps that the edit touched. */
function judgeRouting({ job, edited, step }: Checking, board: BoardFile, delta: DrcDelta | null): StepLine[] {
  const {
    refuse: refusal,
    routing,
    lines,
  } = routingFacts(
    {
      layout: job.layout,
      mask: maskOfFacts(job),
      start: edited.start,
      board,
      project: edited.project,
      before: wholeOpens(delta?.before ?? null, edited.project),
      after: wholeOpens(delta?.after ?? null, edited.project),
      written: edited,
      drawn: new Set(job.ops.flatMap((op) => ("group" in op && op.group) || [])),
    },
    edited.nets,
  );
  if (refusal !== null && !job.report) refuse(refusal);
  const [most = null, ...also] = routing;
  step.routing = most;
  step.also = also;
  edited.checks.push(...lines.map(({ text }) => text));
  return lines;
}

function moveSteps({ job, edited, step }: Checking, board: BoardFile, after: readonly Finding[] | null): void {
  const told = new Set([step.routing ?? [], step.also ?? []].flat().map(({ id }) => id));
  const found = wholeOpens(after, edited.project);
  step.moves = stepsOnBoard(job.layout, board, found, maskOfFacts(job), edited.project).filter(
    ({ id }) => !told.has(id),
  );
}
