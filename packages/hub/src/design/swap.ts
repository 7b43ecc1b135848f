// Replaces one part by another symbol, footprint or value and keeps every connection. On a scratch copy KiCad confirms
// that nothing is joined otherwise and that the board reads as changed, and its checks tell what the swap adds to them.
// Only then is anything written. A plan writes nothing, and says no more than how unless it is to be `judged`, too.
// All of a large board would take KiCad's DRC many minutes, so that sees an excerpt: what lies around the part.

import { stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { KicadSyntaxError } from "@gavrovesk/kicad/errors";
import { reachOf } from "@gavrovesk/kicad/excerpt";
import type { SwapPlan } from "@gavrovesk/kicad/swap";
import { type Box, boxOf, grow } from "@gavrovesk/protocol/box";
import type { BoardCheckCounts, SwapView } from "@gavrovesk/protocol/events";
import { AROUND, type CheckReport, lookedAround } from "@gavrovesk/protocol/kicad/reports";
import { footprintOnBoard, heldWhileSwapping, tellsKept } from "@gavrovesk/protocol/swap";
import { firstFew, messageOf } from "@gavrovesk/protocol/text";
import type { PartSwapRequest } from "@gavrovesk/protocol/wire/parts";
import { nullIfMissing, readFile } from "../files.js";
import { brokenOnBoard } from "../kicad/boardfacts.js";
import { isFilled, keepDrcReport, keepPart, noteFilled, runChecks } from "../kicad/checks.js";
import { rulesFile } from "../kicad/project.js";
import { isRenaming } from "../kicad/renamed.js";
import { inScratchFolder } from "../kicad/scratch.js";
import { findFootprint, whyNoFootprint } from "../library/tables.js";
import { askHub, named, offThread } from "../threads.js";
import type { cutBoard } from "./around/excerpt.js";
import { LARGE } from "./around/large.js";
import { checkExcerpt } from "./around.js";
import { withoutOldFills } from "./boardend.js";
import { boardCounts } from "./counts.js";
import { keptNetlist } from "./netlists.js";
import { fillZones } from "./refill.js";
import { refused } from "./refused.js";
import { pinNets } from "./schedit/changes.js";
import {
  closeFirst,
  copyFiles,
  type DesignCopy,
  designSheets,
  librariesOf,
  NO_SCHEMATIC,
  readLarge,
  replaceFile,
  sheetWrites,
  symbolOffers,
  tablesOf,
  writeChecked,
} from "./sheets.js";
import { newBoardFindings, newErcFindings } from "./swap/findings.js";
import type {
  BoardJob,
  BoardLook,
  JudgeJob,
  judgeSwap,
  lookAtBoard,
  PlanJob,
  planOnSheets,
  previewBoard,
  SwappedSheets,
} from "./swap/thread.js";
import { type Problems, padCheck, padNumbers, swapView } from "./swap/view.js";
import type { SwapInput, SwapResult } from "./types.js";

export { findFootprint } from "../library/tables.js";
export {
  type BoardChange,
  type BoardChangeInput,
  type BoardView,
  boardChange,
  boardView,
  netRenames,
} from "./swap/boardchange.js";
export { added, findingKey, newBoardFindings, newErcFindings } from "./swap/findings.js";
export { flagsOf, padCheck, padNumbers, swapView } from "./swap/view.js";

/**
 * Only types are imported from these two modules above, so nothing here loads their code. A
 * function in them is reached by the module's address and its name as a string, and `typeof` gives
 * the call its types.
 */
const THREAD = new URL("./swap/thread.js", import.meta.url).href;
const EXCERPT = new URL("./around/excerpt.js", import.meta.url).href;

/**
 * Works in two layers: this one makes the scratch copy and compares file stamps, `swap` does the
 * rest. Without `judged` a plan gets the full checks only if it is to be applied, and without
 * `copying` the copy is simply made at once.
 */
export async function swapPart(input: SwapInput): Promise<SwapResult> {
  const { root, design, kicad, apply, judged = apply, copying = (copy) => copy() } = input;
  const { pro, sch, pcb } = design;
  if (sch === null) return refused(NO_SCHEMATIC);
  return inScratchFolder(kicad, "gavrovesk-swap-", async (scratch) => {
    const folder = join(scratch, "before");
    const copied = await copying(async () => {
      const sheets = await designSheets(root, design, sch);
      if ("error" in sheets) return sheets;
      const files = [pro, rulesFile(pro), ...sheets, ...tablesOf(design)];
      if (pcb !== null) files.push(pcb);
      // A swap that isn't judged ends in `preview` and never reaches `runChecks`, so it is spared
      // the copying of whole footprint libraries.
      if (judged) files.push(...(await librariesOf(root, design, kicad)));
      // Before the copying: KiCad may save meanwhile.
      const stamps = await stampsOf(root, files);
      await copyFiles(root, folder, files);
      return { sheets, files, stamps };
    });
    // The callback hands a refusal back as a value, and its `error` key tells it from a finished
    // copy.
    if ("error" in copied) return copied;
    const { sheets, files, stamps } = copied;
    const result = await swap(input, scratch, { folder, design, sheets }, files);
    // An applied swap has its writes guarded by hashes instead, and a result without a view has no
    // list that could take the warning.
    if (apply || !result.swap) return result;
    const now = await stampsOf(root, files);
    // Both lists of stamps follow the order of `files`, so they are compared by position. A
    // missing file has an empty stamp, and one that appears or vanishes during the planning thus
    // counts as changed, too.
    const saved = files.filter((_, i) => now[i] !== stamps[i]);
    return saved.length > 0 ? { ...result, swap: withWarning(result.swap, savedMeanwhile(saved)) } : result;
  });
}

/** By which a file is known that nobody has saved since. */
const stampsOf = (root: string, files: readonly string[]): Promise<string[]> =>
  Promise.all(
    files.map(async (file) => {
      // A program that saves by writing a new file and renaming it over the old one changes the
      // inode, even where time and size stay the same.
      const found = await stat(join(root, file)).catch(nullIfMissing);
      return found ? `${found.ino} ${found.mtimeMs} ${found.size}` : "";
    }),
  );

const savedMeanwhile = (files: readonly string[]): string =>
  `${firstFew(files, 3, ", ")} changed while this was planned: the plan is of the files before. Plan it again if that concerns the part.`;

const withWarning = (swap: SwapView, warning: string): SwapView => ({ ...swap, warnings: [...swap.warnings, warning] });

const refuse = (error: string, swap: SwapView, failed?: readonly string[]): SwapResult => ({
  ...refused(error, failed),
  swap,
});

/** Refuses for a reason that the view tells among its errors. */
const refuseAs = (error: string, swap: SwapView): SwapResult =>
  refuse(error, { ...swap, errors: [...swap.errors, error] });

/**
 * Plans the swap and passes it through the gates that need no check by KiCad: errors of the plan,
 * fields that changed since the person looked, sheets that can't be edited, files that KiCad has
 * open. The cheap refusals come first; what gets through goes to `preview` or `carryOut`. Once
 * there is a view, each refusal carries it, so the person still sees what was planned.
 */
async function swap(
  input: SwapInput,
  scratch: string,
  copy: DesignCopy,
  files: readonly string[],
): Promise<SwapResult> {
  const { root, design, kicad, index, request, openInKicad, apply, judged = apply } = input;
  const { pro, pcb } = design;
  const folder = dirname(join(root, pro));
  const [before, offers] = await Promise.all([
    keptNetlist(kicad, copy, "vesk-check.net"),
    symbolOffers(request.symbol ? [request.symbol] : [], index, folder, kicad),
  ]);
  // The swapped sheets go to a folder of their own. The copy stays as it was, because the checks
  // from before the swap run on it, and `carryOutChecked` later lays both together.
  const job: PlanJob = {
    copy,
    request,
    offer: offers.get(request.symbol ?? "") ?? null,
    before,
    to: join(scratch, "swapped"),
  };
  const planned = await offThread(THREAD, named<typeof planOnSheets>("planOnSheets"), [job]);
  if ("refused" in planned)
    return { ...refused(planned.refused), ...(planned.unknownSymbol && { unknownSymbol: true }) };

  const { plan, board, swap: swapped } = planned;
  // An empty footprint field counts as none here and two lines on. With `R_0603` on the part and
  // no change planned, `id` is `R_0603`; a plan that empties the field makes `id` null, though
  // `from` is still `R_0603`.
  const from = planned.footprint || null;
  const changed = plan.fields.find(({ name }) => name === "Footprint");
  const id = (changed ? changed.to : from) || null;
  const text = id === null ? null : await findFootprint(id, folder, kicad);
  const lacking = id !== null && text === null ? await whyNoFootprint(id, folder, kicad) : "";
  // A symbol may name none while the board has one, which stays.
  const placed = id === null ? board?.places.find(({ ref }) => ref === plan.ref) : undefined;
  // With `placed`, both sides name the footprint on the board, so the view shows no change of
  // footprint where only the symbol's field is empty.
  const footprint = placed ? { from: placed.footprint, to: placed.footprint } : { from, to: id };
  const pads = id === null ? checkUnnamed(plan, placed) : checkPads(plan, id, text, lacking);
  const view = swapView(plan, footprint, pads);
  const held = [...plan.sheets, pcb].filter((file) => file !== null && openInKicad.includes(file)) as string[];
  // For a plan an open file is worth a warning only, as nothing is written. The same list refuses
  // an applied swap below, before any check is started.
  if (held.length > 0 && !apply) view.warnings = [...view.warnings, heldWhileSwapping(held)];
  if (view.errors.length > 0) return refuse(view.errors.join(" "), view);
  const since = changedSince(view, request.was);
  if (since.length > 0)
    return refuse(`${view.ref} has changed meanwhile: ${since.join(", ")}. Nothing was replaced.`, view);
  if ("refused" in swapped) return refuseAs(swapped.refused, view);

  // A request for a footprint outweighs one for a symbol; null is left for a request that names
  // neither, such as one for another value.
  const asked = request.footprint ? "footprint" : request.symbol ? "symbol" : null;
  const boardJob: BoardJob = { copy, plan, footprint: { id, text, lacking, asked }, before };
  if (apply && held.length > 0) return refuse(closeFirst(held), view);
  if (!judged) return preview(boardJob, view, board !== null);
  return carryOut(input, boardJob, { view, swapped, board, scratch, files });
}

/** The fields that have another value than the person saw, as they are now. */
const changedSince = ({ fields }: SwapView, was: PartSwapRequest["was"] = {}): string[] =>
  fields
    .filter(({ name, from }) => Object.hasOwn(was, name) && was[name] !== from)
    .map(({ name, from }) => `${name} is ${from ? `“${from}”` : "empty"}`);

/**
 * A footprint that isn't found leaves its pads unchecked and gives only a warning, whereas one
 * that is found and can't be parsed gives an error, which makes `swap` refuse. Other exceptions
 * are passed on, as they say nothing about the footprint.
 */
function checkPads(plan: SwapPlan, id: string, text: string | null, lacking: string): Problems {
  try {
    if (text === null) return { errors: [], warnings: [`Footprint ${id} ${lacking}; its pads are unchecked.`] };
    return padCheck(plan, id, padNumbers(text));
  } catch (error) {
    if (!(error instanceof KicadSyntaxError)) throw error;
    return { errors: [`${id} can't be read: ${error.message}.`], warnings: [] };
  }
}

/** Of a part whose symbol names no footprint. */
function checkUnnamed(plan: SwapPlan, placed: BoardLook["places"][number] | undefined): Problems {
  if (!placed) return { errors: [], warnings: ["The part has no footprint."] };
  const told = footprintOnBoard(plan.ref, placed.footprint);
  // A pin of its own symbol that has no pad there lacked it before.
  const { errors, warnings } =
    plan.from === plan.to ? { errors: [], warnings: [] } : padCheck(plan, placed.footprint, placed.pads);
  return { errors, warnings: [told, ...warnings] };
}

async function preview(job: BoardJob, view: SwapView, hasBoard: boolean): Promise<SwapResult> {
  if (!hasBoard) return planOf(view);
  const previewed = await offThread(THREAD, named<typeof previewBoard>("previewBoard"), [job]);
  if ("error" in previewed) return refuseAs(previewed.error, view);
  const { board, warnings } = previewed;
  return planOf({ ...view, board, warnings: [...view.warnings, ...warnings] });
}

const planOf = (swap: SwapView): SwapResult => ({
  ok: true,
  applied: false,
  swap,
  files: [],
  summary: [],
  changes: [],
});

/** A swap that is planned and whose sheets are done. */
interface Ready {
  view: SwapView;
  swapped: SwappedSheets;
  board: BoardLook | null;
  scratch: string;
  /** What the scratch copy holds. */
  files: readonly string[];
  /** The parts of a large board to which KiCad's DRC keeps; null for all of it. */
  around?: readonly Box[] | null;
}

/**
 * Each box starts as the bare point where the part sits and grows by the larger of two reaches,
 * the old footprint's and the new one's. With 3 for the old and 5 for the new it grows by 5 +
 * `AROUND`, so the same boxes serve the checks before and after the swap.
 */
const boxesAround = ({ places }: BoardLook, { footprint: { text } }: BoardJob): Box[] =>
  places.map(({ at, reach }) => grow(boxOf([at]), Math.max(reach, text === null ? 0 : reachOf(text)) + AROUND));

/** ERC on a whole design, and DRC on some parts of its board, which it does not compare with the schematic. */
async function checkAround(
  { design, kicad, kicadFor, configHome }: SwapInput,
  files: readonly string[],
  folder: string,
  major: number,
  boxes: readonly Box[],
): Promise<CheckReport> {
  const onBoard = async (): Promise<CheckReport> => {
    // ERC runs in `folder` at the same time, so the excerpt is made from a second copy beside it,
    // such as `before-near`. The sheets are left out, since this DRC doesn't compare the board
    // with them.
    const near = `${folder}-near`;
    await copyFiles(
      folder,
      near,
      files.filter((file) => !file.endsWith(".kicad_sch")),
    );
    return checkExcerpt(near, { design, kicad, pcbnew: await kicadFor(major), major, configHome, boxes });
  };
  const reports = await Promise.all([runChecks(folder, { ...design, pcb: null }, kicad), onBoard()]);
  return {
    findings: reports.flatMap(({ findings }) => findings),
    problems: reports.flatMap(({ problems }) => problems),
  };
}

/**
 * Settles which board the swap is judged on, starts the checks of the state before it, and sees to
 * it that no check outlives the scratch folder.
 */
async function carryOut(input: SwapInput, job: BoardJob, ready: Ready): Promise<SwapResult> {
  const { design, kicad } = input;
  const { copy, plan } = job;
  const { pcb } = design;
  let { board } = ready;
  // A board with unsaved changes in KiCad takes the place of the copied file. What was learned
  // from the saved one no longer holds, so the board is looked at again, and `hash` becomes the
  // value that the later write must expect.
  if (pcb !== null && board && board.places.length > 0 && input.board) {
    const open = await input.board.read();
    if (open.unsaved) {
      const file = join(copy.folder, pcb);
      await replaceFile(file, open.text);
      board = (await offThread(THREAD, named<typeof lookAtBoard>("lookAtBoard"), [file, plan.refs]))!;
      if (board.fault !== null) {
        const fault = `The copy of ${pcb} open in KiCad could not be read (${board.fault}), so the board cannot follow.`;
        return refuseAs(fault, ready.view);
      }
      board.hash = open.expect;
    }
  }

  const around = pcb !== null && board && board.size >= (input.largeFrom ?? LARGE) ? boxesAround(board, job) : null;
  // This cuts the copy itself, which is fine for a plan. An applied swap needs the whole board
  // there, because the file that is written in the end derives from this copy.
  if (around && !input.apply)
    await offThread(EXCERPT, named<typeof cutBoard>("cutBoard"), [join(copy.folder, pcb!), around]);

  // KiCad's checks take longest, so those before run beside everything that comes after.
  const checks: Promise<CheckReport>[] = [];
  const check = (folder: string) => {
    const run = around
      ? checkAround(input, ready.files, folder, board!.major, around)
      : runChecks(folder, design, kicad);
    // A check that fails becomes a report with a problem for both ERC and DRC, so these promises
    // don't reject. The wait in `finally` therefore can't replace the swap's own result or error
    // with that of a check.
    const report = run.catch(
      (error): CheckReport => ({
        findings: [],
        problems: (["erc", "drc"] as const).map((check) => ({ check, text: messageOf(error) })),
      }),
    );
    checks.push(report);
    return report;
  };
  try {
    // The `await` matters: without it `finally` would run at once and wait only for the checks
    // begun by then, not for those that `carryOutChecked` starts later.
    return await carryOutChecked(input, job, { ...ready, board, around }, check(copy.folder), check);
  } finally {
    // they read the scratch folder, which is removed next
    await Promise.all(checks);
  }
}

async function carryOutChecked(
  { root, design, kicad, kicadFor, configHome, heldNow, apply }: SwapInput,
  job: BoardJob,
  { view, swapped, board, scratch, files, around }: Ready,
  checksBefore: Promise<CheckReport>,
  check: (folder: string) => Promise<CheckReport>,
): Promise<SwapResult> {
  const { pcb } = design;
  const { refs } = job.plan;
  const folder = join(scratch, "after");
  const changed = swapped.sheets.map(({ path }) => path);
  await copyFiles(join(scratch, "swapped"), folder, changed);
  // All else comes from the copy rather than from the person's folder, and so includes a board
  // that was taken unsaved from KiCad.
  await copyFiles(
    job.copy.folder,
    folder,
    files.filter((file) => !changed.includes(file)),
  );
  const pcbnew = board ? await kicadFor(board.major) : null;
  const judging: JudgeJob = {
    ...job,
    after: await keptNetlist(kicad, { folder, design }, "vesk-check.net"),
    expect: swapped.expect,
    to: pcb !== null && board ? { folder, kicad, pcbnew, configHome, parity: true, isChecked: !around } : null,
  };
  const hub = {
    fillZones,
    keepReport: (copy: string, report: string) => keepDrcReport(copy, design, kicad, report),
    noteFilled: (copy: string) => noteFilled(copy, design, [kicad, pcbnew]),
    isFilled: () => isFilled(job.copy.folder, design, [kicad, pcbnew]),
  };
  const judged = await offThread(THREAD, named<typeof judgeSwap>("judgeSwap"), [judging, askHub(hub)]);
  if ("broken" in judged)
    return refuse(
      "The KiCad netlist of the result does not keep every connection. Nothing was written.",
      view,
      judged.broken,
    );

  const summary = [...swapped.summary];
  const writes = await sheetWrites(folder, swapped.sheets);
  const told = { ...view };
  // This stands before the second round of checks, so a board that can't follow doesn't start one.
  if (judged.board && "error" in judged.board) return refuse(judged.board.error, view);
  const checksAfter = check(folder);
  told.warnings = [...told.warnings, ...judged.warnings];
  const boardChanged = judged.board?.changed === true;
  if (judged.board) told.board = judged.board.view;
  if (judged.board && boardChanged) {
    const broken = await brokenOnBoard(kicad, folder, pcb!, judged.board.expect);
    if (broken.length > 0)
      return refuse(
        "The updated board as KiCad reads it does not match the change. Nothing was written.",
        told,
        broken,
      );
    // The board is written only if it changed, and against the hash of the text that the swap
    // began from: the saved file's, or the one that came with the open board.
    writes.push({ path: pcb!, data: await readFile(join(folder, pcb!)), expect: board!.hash });
    summary.push(...judged.board.summary);
  }

  let counts: BoardCheckCounts | undefined;
  const [{ findings: was, problems }, { findings: after, problems: more }] = await Promise.all([
    checksBefore,
    checksAfter,
  ]);
  const { filled: major = null } = judged.board ?? {};
  // Called only where `isCompared` holds, which rules out a null `major`. The inner `folder` is
  // the copy from before the swap and hides the outer one.
  const place = async () => {
    const { folder } = job.copy;
    const text = await readFile(join(folder, pcb!), "utf8");
    return { folder, text, pcb: pcb!, major: major!, kicad, pcbnew, configHome, parity: true };
  };
  // A check that fails finds nothing, and then all would be new.
  const again = async (folder: string) => {
    const report = await check(folder);
    return report.problems.length > 0 ? was : report.findings;
  };
  const failed = [...problems, ...more];
  // The filter keeps the order ERC, DRC, on which the sentence below relies. With DRC alone it
  // reads “KiCad’s DRC did not run”, “new DRC findings”; with both, “KiCad’s checks did not run”,
  // “new ERC and DRC findings”.
  const names = (["erc", "drc"] as const).filter((check) => failed.some((problem) => problem.check === check));
  const isCompared = major !== null && !around && !names.includes("drc");
  const before = isCompared ? await withoutOldFills(was, place, hub, again, after) : was;
  if (names.length > 0) {
    // A check that threw reports the same text for ERC and DRC; the set tells it once.
    const reasons = [...new Set(failed.map(({ text }) => text))].join(" ");
    const [what, which] = names.length === 1 ? [names[0]!.toUpperCase(), ""] : ["checks", "ERC and "];
    told.warnings = [
      ...told.warnings,
      `KiCad’s ${what} did not run (${reasons}), so new ${which}${names.at(-1)!.toUpperCase()} findings are not known.`,
    ];
  }
  // Handed on as a function, so the two netlists are read only if the comparison of ERC findings
  // asks for them.
  const netsOf = async () => {
    const [were, are] = await Promise.all([judging.before, judging.after].map(readLarge));
    return [pinNets(were!), pinNets(are!)] as const;
  };
  // After a failed check the field stays unset, which keeps “not known” apart from “nothing new”.
  if (!names.includes("erc")) told.erc = await newErcFindings(before, after, refs, netsOf);
  if (!names.includes("drc")) {
    // Counts from an excerpt would pass for those of the whole board, so a large board gets a
    // sentence about what was looked at instead.
    if (around) told.warnings = [...told.warnings, lookedAround(refs.join(", "))];
    else counts = boardCounts(before, after);
    if (told.board && judged.board && boardChanged) {
      const onlyFields = told.board.footprints.every(tellsKept) && told.board.padNets.length === 0;
      const { renamed, stale } = judged.board;
      // The new part may have given a net another name in the schematic alone.
      const found = after.filter((finding) => !isRenaming(finding, renamed));
      const drc = newBoardFindings(before, found, refs, stale, onlyFields);
      told.board = { ...told.board, drc };
    }
  }
  if (!apply) return planOf(told);
  if (around) await keepPart(folder, design, kicad, { findings: [], problems: [] }, lookedAround(refs.join(", ")));
  // Sheets and board go into one call, so a conflict in one of them holds back the others. KiCad
  // may have opened a file since the gate in `swap`, which is why `heldNow` is asked again here.
  const refusal = await writeChecked(root, writes, heldNow, "the check");
  if (refusal !== null) return refuse(refusal, told);
  return {
    ok: true,
    applied: true,
    swap: told,
    files: writes.map(({ path }) => path),
    summary,
    changes: judged.changes,
    ...(counts && { counts }),
  };
}
