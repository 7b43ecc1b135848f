// Makes the order files of a board or its panel. All is made in a scratch folder from one copy of the board, and
// reaches the project in one write: a failure on the way leaves the earlier files as they were. The project's section
// is held for that copy and for that write, never while KiCad runs.

import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join, posix, relative, sep } from "node:path";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { buildErrorsRefusal, otherOrderRefusal } from "@gavrovesk/protocol/panel";
import type { FabFinding, OrderFilesRequest, OrderFilesResult, OrderTarget } from "@gavrovesk/protocol/wire/fab";
import { keptGap } from "../../design/edgekept.js";
import { trashOf } from "../../design/write/trash.js";
import { type FileWrite, writeFiles } from "../../design/write.js";
import { copyFile, hashFile, nullIfMissing, readFile, scratchRm, sha256 } from "../../files.js";
import { type Kicad, majorOf, ofMajor } from "../../kicad/register.js";
import { recheckPanel } from "../../panel/recheck.js";
import { NO_BOARD } from "../../panel/source.js";
import { named, tellHub } from "../../threads.js";
import { besideSchematic, bySchematic, type OrderedDesign } from "../gap.js";
import { givenNumbers } from "../numbers.js";
import { asInfo, countFindings, firstOf, veskFinding } from "../rules.js";
import { FAB_PATH, fabSettingsOf, readSettingsFile } from "../settings.js";
import { fabThread } from "../thread.js";
import {
  BROKEN_SETTINGS,
  editedPanel,
  editedPanelRefusal,
  editsLeftOut,
  editsReplaced,
  errorBeforeEdits,
  filledAnew,
  OLDER_PANEL,
  orderFindings,
  otherNumbers,
  otherPlots,
  panelOpen,
  readUnfilled,
  UNSAVED,
  withoutTeardrops,
} from "./findings.js";
import type { Actor, FabOutputsOptions } from "./host.js";
import type { OrderAsked, OrderReading, readFilled, readOrder, ToPlot, zipFiles } from "./jobs.js";
import { judgedNow } from "./panel.js";
import { checkFolder, designFolder, folderIn, orderFileNames, othersIn, savedBoard, savedPanel } from "./places.js";
import { type FilledBoard, plot } from "./plot.js";
import {
  chosenIn,
  elsewhereAfter,
  filesOf,
  keepWritten,
  readWritten,
  type WrittenOrder,
  withNote,
  writtenFiles,
} from "./written.js";

/**
 * Only types are imported from the jobs module here. The thread loads it by this URL, so reading,
 * zipping and judging the fills do not run on the hub's own event loop.
 */
const JOBS = new URL("./jobs.js", import.meta.url).href;

/** The board to plot. */
interface Source {
  file: string;
  buildId: string | null;
  /** Of the board that a panel was built from; null for the board itself, whose own is read with it. */
  sourceSha: string | null;
  /** Of the board as it is now, beside a saved panel. */
  boardSha?: string | null;
  /** The errors of a panel that somebody went on with since it was built and checked. */
  beforeEdits?: FabFinding[];
  /**
   * What choosing this source already showed, before anything is plotted. It comes first in the
   * answer.
   */
  findings: FabFinding[];
}

/** `path` is in the output folder. */
interface OrderFile {
  path: string;
  data: Uint8Array;
  hash: string;
}

/**
 * Picks what to plot, has `make` build every file in memory, then puts them into the cache for a
 * preview or into the project otherwise. All refusals about the source or the folder come before
 * `make`, so they cost no plotting. `bare` turns the findings of the order itself into mere infos.
 */
export async function writeOrderFiles(
  host: FabOutputsOptions,
  projectId: string,
  request: OrderFilesRequest,
  by: Actor,
  bare: boolean,
  tell: (stage: string) => void,
): Promise<OrderFilesResult> {
  const { target } = request;
  const { root, design } = await host.design(projectId);
  if (design.pcb === null) throw new Error(NO_BOARD);
  const fab = await host.panels.fab(projectId);
  const stored = await readSettingsFile(root, FAB_PATH);
  const { outputs } = fabSettingsOf(stored.json, fab);
  const source: Source =
    target === "panel"
      ? await panelToPlot(host, projectId, root, request.panel, by)
      : { file: join(root, design.pcb), buildId: null, sourceSha: null, findings: [] };
  // An agent under review writes into the hub's own cache instead of the project. The checks of
  // the folder and of other files in it are therefore skipped for it.
  const preview = by.kind === "agent" && by.review;
  const folder = preview
    ? join(host.dataDir, "cache", "fab", projectId, target)
    : folderIn(designFolder(design), request.folder ?? outputs.folder[target]);
  if (!preview) checkFolder(root, folder);
  const foreign = preview
    ? []
    : await othersIn(root, folder, source.file, await writtenFiles(host.dataDir, projectId, root));
  // The consent must name this very folder, with "." standing for the project root, and must come
  // from a person. An agent is refused whatever its request says in `replace`.
  if (foreign.length > 0 && !(by.kind === "person" && request.replace === (folder || "."))) {
    const names = foreign.map((path) => posix.relative(folder, path));
    throw new Error(otherOrderRefusal(folder || ".", firstOf(names, 3), by.kind === "person"));
  }

  // A list in the request takes the place of the one in the settings; the two are not merged.
  // Rotations differ: both sets are handed on, each with where it comes from.
  const leaveOff = tidyRefs(request.leaveOff ?? outputs.leaveOff);
  const corrections: OrderAsked["corrections"] = [
    { from: "asked", degrees: request.rotations ?? {} },
    { from: FAB_PATH, degrees: outputs.rotations },
  ];
  // KiCad exports it beside all that is made of the board.
  const netlist = design.sch === null ? null : host.netlist(root, design.sch).catch(() => null);
  // A panel repeats the board's parts, so refs and parts are taken from the board. Its parts are
  // passed on only while the board's hash is still the one that the panel was built from;
  // otherwise `parts` is null.
  const ofBoard = target === "panel" ? await host.panels.board(projectId) : null;
  const { order, files, plotted, ...made } = await make(host, projectId, source, tell, {
    fab,
    target,
    parts: ofBoard && ofBoard.src.sha === source.sourceSha ? ofBoard.parts : null,
    leaveOff,
    corrections,
    kicadData: await pluginFolders(host),
  });
  const { refs } = ofBoard ?? order;
  const findings = [
    ...source.findings,
    ...(stored.broken ? [BROKEN_SETTINGS] : []),
    ...made.findings,
    ...(bare ? order.findings.map(asInfo) : order.findings),
    ...orderFindings(order, fab, leaveOff, bare),
  ];
  // The netlist export was started before `make` and is waited for only here, so the two overlap.
  // If it failed or there is no schematic, the comparison runs with an empty part list and the
  // order still goes through.
  const ordered: OrderedDesign = {
    netlist: (await netlist) ?? { parts: [] },
    refs,
    placed: order.allParts,
    fab,
    bare,
    given: (holder) => givenNumbers(host.dataDir, projectId, holder),
  };
  const compared = await bySchematic(ordered);

  // The plots are listed as one entry with their summed size: two plots of 1000 and 500 bytes
  // become "gerber/" with 1500.
  const gerbers = { path: "gerber/", bytes: plotted.reduce((sum, { data }) => sum + data.length, 0) };
  const answer: OrderFilesResult = {
    folder: folder || ".",
    files: [...files.map(({ path, data }) => ({ path, bytes: data.length })), gerbers],
    bomLines: order.bom.lines,
    placements: order.cpl.rows,
    boards: order.boards,
    leftOff: order.leftOff,
    rotated: order.rotated,
    shifted: order.shifted,
    findings,
    preview,
    bare,
  };
  const all = [...files, ...plotted];
  // Keys are paths in the project: with folder "fab", the file "gerber/a.gbr" is kept as
  // "fab/gerber/a.gbr".
  const hashes = (written: readonly OrderFile[]) =>
    Object.fromEntries(written.map(({ path, hash }) => [posix.join(folder, path), hash]));
  if (preview) await intoCache(folder, all);
  else {
    const { dataDir } = host;
    // This target comes first and the other second, which the next line and `elsewhere` rely on.
    // Reading also settles the note of a write that was cut off, so it has to happen before
    // `withNote` puts a new note in its place.
    const written = await Promise.all([target, other(target)].map((one) => readWritten(dataDir, projectId, one, root)));
    const [last = {}, others = {}] = written.map(filesOf);
    const ours = hashes(all);
    // `files` has only the zip, the BOM and the placements, while `ours` also has the plots and
    // what earlier writes left. The board itself has no `sourceSha` in its source, so the hash
    // read with the order stands in for it. `answer` is shared and not copied: what is added to it
    // or to `findings` below is also in the record that is kept at the end.
    const made: WrittenOrder = {
      answer,
      compared,
      fab: fab.id,
      buildId: source.buildId,
      sourceSha: source.sourceSha ?? order.sha,
      plottedSha: order.sha,
      boughtSha: order.boughtSha,
      files: hashes(files),
      bare,
      boardSha: source.boardSha,
      chosen: chosenIn(outputs, refs),
      table: order.table,
      ours: { ...last, ...ours },
      elsewhere: elsewhereAfter(written[0]!, Object.keys(hashes(files))),
    };
    // If the callback throws, the note stays on disk, and the next `readWritten` compares the
    // project's files with it to find out what was really written.
    await withNote(dataDir, projectId, target, { order: made, files: ours }, async () => {
      const put = () => intoProject(root, folder, all, last, foreign);
      const { kept, edited, replaced, trash } = await host.exclusive(projectId, put, "the writing of the order files");
      if (edited.length > 0) findings.push(editsReplaced(edited, trash));
      if (replaced.length > 0) answer.replaced = { files: replaced, trash };
      // Looks again after the write, now counting this order's files as known, to report plots
      // that still lie beside the new ones.
      const strays = await othersIn(root, folder, source.file, { ...others, ...ours });
      if (strays.length > 0) findings.push(otherPlots(posix.join(folder, "gerber"), strays));
      // `kept` replaces `last` here, so that plots which were just removed are no longer recorded.
      // The new hashes are spread last and win for paths that are in both.
      keepWritten(dataDir, projectId, target, { ...made, ours: { ...kept, ...ours } });
    });
  }
  // Has to come after the write, which may still add findings. `compared` joins only the returned
  // answer and the counts, since the record keeps it in a field of its own.
  const told = [...besideSchematic(findings, ordered), ...compared];
  host.commit({
    type: "FabOutputsWritten",
    projectId,
    threadId: by.kind === "agent" ? by.threadId : null,
    target,
    folder: folder || ".",
    files: files.map(({ path }) => path),
    preview,
    buildId: source.buildId,
    ...countFindings(told),
  });
  return { ...answer, findings: told };
}

/** Where this machine's KiCads keep the person's plugins, by version. */
export const pluginFolders = async ({ kicads }: Pick<FabOutputsOptions, "kicads">): Promise<string[]> =>
  (await kicads.all()).map(({ data }) => dirname(data));

const ofOutputs = (finding: FabFinding): FabFinding => ({ ...finding, stage: "outputs" });

/** Trimmed, each once, in natural order. */
export const tidyRefs = (refs: readonly string[]): string[] =>
  [...new Set(refs.map((ref) => ref.trim()))].filter((ref) => ref !== "").sort(naturalOrder);

/** The stages of findings that come of the settings and the rules alone. */
const OF_PLAN: readonly FabFinding["stage"][] = ["settings", "plan"];

/**
 * Yields either the saved panel in the project or the last build, and throws when neither may be
 * ordered. `savedPanel` decides on the former; everything after that block is about the build.
 */
async function panelToPlot(
  host: FabOutputsOptions,
  projectId: string,
  root: string,
  asked: OrderFilesRequest["panel"],
  by: Actor,
): Promise<Source> {
  const { panels } = host;
  const status = await panels.status(projectId);
  // A fab makes what it gets, and whoever orders may not have seen the panel's own report.
  const errorsIn = (findings: readonly FabFinding[]) => findings.filter(({ severity }) => severity === "error");
  const saved = await savedPanel(root, status, asked);
  if (saved) {
    const { buildId, sourceSha, errors } = status.saved!;
    // The errors stored with the saved panel come first, then the findings of the build it came
    // from. If that build is no longer listed, there are none.
    const found = errors ?? (await panels.builds(projectId)).find(({ id }) => id === buildId)?.findings ?? [];
    const { facts } = await panels.board(projectId);
    const planned = judgedNow(status, facts, await panels.fab(projectId));
    // Findings of the stages "settings" and "plan" can change without a new build, so those judged
    // now replace the build's own. The build's findings of other stages stay. When nothing was
    // judged anew, the build's are used whole.
    const all = errorsIn(planned ? [...planned, ...found.filter(({ stage }) => !OF_PLAN.includes(stage))] : found);
    const open = await host.openInKicad(root, [savedBoard(status)!]).catch(() => []);
    const findings = [...(status.stale ? [OLDER_PANEL] : []), ...open.map(panelOpen)];
    const source = { ...saved, sourceSha, boardSha: status.boardSha };
    // Errors from before the edits may no longer hold, so they are not reported as they are.
    // `make` checks the edited panel again and rewords them by the result.
    if (status.edited) return { ...source, beforeEdits: all, findings };
    return { ...source, findings: [...findings, ...all.map(ofOutputs)] };
  }
  if (asked === "saved") throw new Error("No panel is saved in panel/.");
  const edited = status.edited ? savedBoard(status)! : null;
  // Without an explicit choice, ordering the build would silently drop the edits made to the saved
  // panel. When the build was asked for, a finding says instead that they are left out.
  if (edited && !asked) throw new Error(editedPanelRefusal(edited, by.kind === "person"));
  const build = status.lastBuild;
  // The build must have succeeded and still be current. A stale saved panel only changes which of
  // the two messages is given.
  if (!build?.ok || !status.buildCurrent) {
    if (!status.stale) throw new Error("No panel yet: build the panel first.");
    throw new Error("The saved panel is out of date with the board: rebuild it (and save it) first.");
  }
  const file = await panels.file(projectId, build.id, "pcb");
  if (file === null) throw new Error("The last panel build has no board file.");
  const errors = errorsIn(build.findings);
  const texts = errors.map(({ text }) => text);
  // As when it is saved, which the person may do all the same; then it is ordered as saved.
  const preview = by.kind === "agent" && by.review;
  if (texts.length > 0 && !preview) throw new Error(buildErrorsRefusal(texts, by.kind === "person"));
  const text = `From panel build ${build.id} (not saved into panel/).`;
  return {
    file,
    buildId: build.id,
    sourceSha: build.sourceSha,
    findings: [
      ...(edited ? [editsLeftOut(edited)] : []),
      veskFinding("F-outputs", "outputs", "info", text),
      ...errors.map(ofOutputs),
    ],
  };
}

/** KiCad 9 needs its Python to fill the zones; a later one does without. */
const plotterFor = async (major: number, { kicads }: FabOutputsOptions): Promise<Kicad | null> =>
  (major < 10 ? await kicads.forBoard(major) : null) ?? ofMajor(await kicads.all(), major) ?? kicads.current();

/**
 * Copies the board, then lets reading and plotting overlap: `readOrder` calls `begin` as soon as
 * it knows what to plot. Later steps add to the findings of the plot. All results are held in
 * memory when it returns, since the scratch folder is gone by then.
 */
async function make(
  host: FabOutputsOptions,
  projectId: string,
  { file: source, beforeEdits }: Source,
  tell: (stage: string) => void,
  asked: OrderAsked,
) {
  const cache = join(host.dataDir, "cache");
  await mkdir(cache, { recursive: true });
  const scratch = await mkdtemp(join(cache, "fab-run-"));
  const stop = new AbortController();
  const underway: Promise<unknown>[] = [];
  /** What works in the scratch folder while others do, and may fail before it is waited for. */
  const goesOn = <T>(work: Promise<T>): Promise<T> => {
    // The list gets a version that cannot reject, so that an early failure is not an unhandled
    // rejection and the cleanup can wait for everything. The caller gets the original promise and
    // still sees the error.
    underway.push(work.catch(() => {}));
    return work;
  };
  try {
    const board = join(scratch, "board", basename(source));
    await mkdir(join(scratch, "board"));
    // The copy keeps the board's name, so the project and rules files can be found by swapping the
    // ending: "x.kicad_pcb" gives "x.kicad_pro" and "x.kicad_dru". Either may be missing. If KiCad
    // can't be asked about unsaved changes, the order goes on without that finding.
    const copy = async () => {
      await host.tellOrdered(projectId);
      const unsaved = await host.unsavedInKicad(projectId).catch(() => null);
      await copyFile(source, board);
      for (const kind of ["pro", "dru"]) {
        await copyFile(source.replace(/pcb$/, kind), board.replace(/pcb$/, kind)).catch(nullIfMissing);
      }
      return unsaved;
    };
    const unsaved = await host.exclusive(projectId, copy, "the reading of the board for its order files");
    const out = join(scratch, "gerber");
    const configHome = join(host.dataDir, "kicad-config");
    const gap = goesOn(keptGap(board));
    // Uses `reading`, which is declared further down. That works because this runs only once
    // plotting has begun, and the reading itself sets that off. It answers null when the order
    // doesn't need the filled zones judged, and then the filled board is never asked for.
    const readFills = async (filled: () => Promise<FilledBoard>) => {
      const { judgedFilled, panel } = await reading;
      if (!judgedFilled) return null;
      const { file, fault } = await filled();
      return { fault, ...(await fabThread.call(JOBS, named<typeof readFilled>("readFilled"), [file, panel])) };
    };
    const plotted = async ({ major, ...toPlot }: ToPlot) => {
      const kicad = await plotterFor(major, host);
      if (!kicad) throw new Error("No KiCad found: kicad-cli makes the Gerbers. Install KiCad 9 or later.");
      const job = { ...toPlot, kicad, fab: asked.fab, board, out, configHome, gap, signal: stop.signal, tell };
      return { kicad, ...(await plot(job, (filled) => goesOn(readFills(filled)))) };
    };
    // KiCad plots while all else is read of the board, which takes seconds on a large one.
    let plots: ReturnType<typeof plotted> | undefined;
    const begin = tellHub((toPlot: ToPlot) => {
      plots = goesOn(plotted(toPlot));
    });
    const reading: Promise<OrderReading> = fabThread.call(JOBS, named<typeof readOrder>("readOrder"), [
      board,
      asked,
      begin,
    ]);
    const order = await reading;
    // `plots` is set by `begin`, so `readOrder` must have called it before it finishes. Were the
    // reading to fail, the line above would already have thrown.
    const { kicad, names, findings, fills } = await plots!;
    if (majorOf(kicad) < 10 && order.withoutTeardrops.length > 0)
      findings.push(withoutTeardrops(order.withoutTeardrops, asked.target));
    // Only a panel that was edited after its build gets here. The findings go in this order: the
    // old errors, the note on the edits, then the errors of the new check.
    if (beforeEdits) {
      const { src, fitted } = await host.panels.board(projectId);
      tell("DRC of the panel");
      const { checked, errors } = await recheckPanel({
        panel: board,
        board: src.pcb,
        fitted,
        kicad,
        configHome,
        scratch,
      });
      const before = beforeEdits.map((error) => errorBeforeEdits(error, checked));
      findings.push(...[...before, editedPanel(checked), ...errors].map(ofOutputs));
      if (order.renumbered.length > 0) findings.push(otherNumbers(order.renumbered));
    }
    if (order.judgedFilled) tell("what the filled zones connect");
    const filled = await fills;
    if (filled) {
      if (filled.fault !== null) findings.push(readUnfilled(filled.fault));
      findings.push(...filledAnew(order.planes, filled.planes, await gap));
      // Replaces what was read from the board as saved with what the filled zones leave open,
      // before the caller judges the order.
      order.open = filled.open;
    }
    const [zip, bom, cpl] = orderFileNames(source);
    // Must be done before the files are read below, as the zip is itself one of them.
    await fabThread.call(JOBS, named<typeof zipFiles>("zipFiles"), [out, names, join(scratch, zip)]);
    // Hashed as it comes: all plots of a large board together would hold the event loop.
    const orderFile = (path: string, data: Uint8Array): OrderFile => ({ path, data, hash: sha256(data) });
    const read = async (path: string) => orderFile(path, await readFile(join(scratch, path)));
    return {
      order,
      findings: [...(unsaved ? [UNSAVED] : []), ...findings],
      files: [await read(zip), orderFile(bom, Buffer.from(order.bom.csv)), orderFile(cpl, Buffer.from(order.cpl.csv))],
      plotted: await Promise.all(names.map((name) => read(`gerber/${name}`))),
    };
  } finally {
    // The order matters: first tell the running work to stop, then wait until all of it has ended,
    // and only then delete the folder that it reads and writes.
    stop.abort();
    await Promise.all(underway);
    await rm(scratch, scratchRm());
  }
}

/**
 * Removes what earlier writes plotted into this folder and this one did not, such as an inner layer that the board no
 * longer has, while it is still what they wrote: `ours` has their hashes. What they did not write goes into the trash
 * before it is replaced, as do all those `foreign`. Answers those of theirs that are left, those that somebody had
 * edited, those that they never wrote, and where the last two are now.
 */
async function intoProject(
  root: string,
  folder: string,
  files: readonly OrderFile[],
  ours: Record<string, string>,
  foreign: readonly string[],
): Promise<{ kept: Record<string, string>; edited: string[]; replaced: string[]; trash: string }> {
  const hashOf = (path: string) => hashFile(join(root, path)).catch(nullIfMissing);
  const writes: FileWrite[] = [];
  const edited: string[] = [];
  const replaced = new Set<string>();
  for (const { path: name, data, hash } of files) {
    const path = posix.join(folder, name);
    const found = await hashOf(path);
    // Three hashes decide. Say A is recorded and C is to be written: a file found as A or C is
    // simply overwritten, while one found as B is trashed first and counts as edited. With no
    // record for the path, B counts as replaced instead.
    if (found && found !== ours[path] && found !== hash) {
      writes.push({ path, data: null });
      if (ours[path]) edited.push(path);
      else replaced.add(path);
    }
    writes.push({ path, data });
  }
  const isWritten = (path: string) => writes.some((write) => write.path === path);
  for (const path of foreign.filter((path) => !isWritten(path))) {
    // `foreign` was listed before the plotting, so a file may have gone since.
    if ((await hashOf(path)) === null) continue;
    writes.push({ path, data: null });
    replaced.add(path);
  }
  const kept = { ...ours };
  for (const [path, hash] of Object.entries(ours)) {
    // Only files directly in this folder's "gerber" are cleared. What was recorded in other
    // folders stays in `kept` untouched.
    if (posix.dirname(path) !== posix.join(folder, "gerber") || isWritten(path)) continue;
    const found = await hashOf(path);
    // A plot with the recorded hash is removed and forgotten, and one that is already gone is just
    // forgotten. One with another hash was changed by somebody: it stays in the folder and in
    // `kept`.
    if (found === hash) writes.push({ path, data: null });
    if (found === hash || found === null) delete kept[path];
  }
  const { trash } = await writeFiles(root, writes);
  // When nothing had to be trashed, the usual place of the trash is named. Separators become
  // slashes, as in the other paths of the answer.
  const where = relative(root, trash ?? trashOf(root)).replaceAll(sep, "/");
  return { kept, edited, replaced: [...replaced].sort(naturalOrder), trash: where };
}

const other = (target: OrderTarget): OrderTarget => (target === "board" ? "panel" : "board");

async function intoCache(folder: string, files: readonly OrderFile[]): Promise<void> {
  // Emptied first, so that no plot of an earlier preview is left among the new ones.
  await rm(folder, scratchRm());
  await mkdir(join(folder, "gerber"), { recursive: true });
  for (const { path, data } of files) await writeFile(join(folder, path), data);
}
