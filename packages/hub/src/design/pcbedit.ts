// Carries out a `pcb_edit` call as one checked step: the operations run in memory, KiCad judges the result on a scratch
// copy, and only then are the files written, guarded by the hashes of what was read. The caller
// holds the project's section.

import { mkdir, readdir, stat, symlink } from "node:fs/promises";
import { dirname, join, relative, sep } from "node:path";
import { lookedAround } from "@gavrovesk/protocol/kicad/reports";
import { joined } from "@gavrovesk/protocol/text";
import type { Refused } from "@gavrovesk/protocol/wire/design";
import { exportFacts } from "../kicad/boardfacts.js";
import { isFilled, keepDrcReport, keepPart, noteFilled, runChecks } from "../kicad/checks.js";
import { boardClasses } from "../kicad/pcbnew.js";
import { rulesFile } from "../kicad/project.js";
import type { Kicad } from "../kicad/register.js";
import { SOLVED, takeSolved } from "../layout/solve.js";
import { readLibTables } from "../library/tables.js";
import { askHub, type Job, named, offThread, SpareThread } from "../threads.js";
import { checkAround } from "./around.js";
import type { EditJob, HubCalls } from "./pcbedit/job.js";
import type { DrawnStep } from "./pcbedit/routing.js";
import type { drawStep, editInThread } from "./pcbedit/thread.js";
import type { RouteStepOp } from "./pcbops.js";
import { fillZones } from "./refill.js";
import { refused } from "./refused.js";
import { copyFiles, designSheets } from "./sheets.js";
import type { PcbEditInput, PcbEditResult } from "./types.js";
import { ConflictError, UnwritableError, writeFiles } from "./write.js";

export { compareFindings, newFaults, REFUSING } from "./pcbedit/findings.js";
export { copperSettings } from "./pcbedit/settings.js";

export async function changeBoard(input: PcbEditInput): Promise<PcbEditResult> {
  const { root, heldNow } = input;
  const { result, writes, solved } = await inThread(named<typeof editInThread>("editInThread"), input, {
    ...plainOf(input),
    solved: [...SOLVED],
  });
  takeSolved(solved);
  if (writes.length === 0) return result;

  const kicads = writes.map(({ path }) => path).filter((path) => /\.kicad_(?:pcb|pro)$/.test(path));
  const held = (await heldNow?.(kicads)) ?? [];
  if (held.length > 0)
    return refused(
      `Not done: KiCad opened ${held.join(", ")} while this step ran. Nothing was written; repeat the call.`,
    );
  try {
    await writeFiles(root, writes);
    return result;
  } catch (error) {
    if (error instanceof UnwritableError) return refused(`${error.message}. Nothing was written.`);
    if (!(error instanceof ConflictError)) throw error;
    return refused(
      "Not done: the files changed while the step was checked. Nothing was written; read the board again and repeat the call.",
    );
  }
}

/** Has the router draw what a `route_step` stands for, on the board as the input's operations leave it in memory. */
export const drawRouteStep = (input: Omit<PcbEditInput, "apply">, call: RouteStepOp): Promise<DrawnStep | Refused> => {
  const dry = { ...input, apply: false };
  return inThread(named<typeof drawStep>("drawStep"), dry, { ...plainOf(dry), call });
};

/** What of an input can be handed to a thread. */
function plainOf({
  footprint: _footprint,
  heldNow: _heldNow,
  signal: _signal,
  tell: _tell,
  board,
  ...plain
}: PcbEditInput): EditJob {
  return { ...plain, open: board !== undefined };
}

const THREAD = new URL("./pcbedit/thread.js", import.meta.url).href;
const spare = new SpareThread(THREAD);

/** The job is told of a stop and ends of itself, since it has scratch folders to remove. */
function inThread<Given, Answer>(job: Job<[Given, HubCalls, AbortSignal], Answer>, input: PcbEditInput, given: Given) {
  const signal = input.signal ?? new AbortController().signal;
  return offThread(THREAD, job, [given, askHub(hubCalls(input)), signal], {
    silent: "The board edit ended without an answer",
    spare,
  });
}

function hubCalls(input: PcbEditInput): HubCalls {
  const { root, design, kicad, pcbnew, configHome, footprint, board, tell = () => {} } = input;
  const { pro, pcb, sch } = design;
  let made = "";
  const tellStep = (step: string) => tell(joined([made, step], ", "));
  return {
    footprint,
    async openBoard() {
      const open = await board?.read();
      return open?.unsaved ? open.text : null;
    },
    async copyDesign(folder, scratch) {
      const sheets = sch === null ? [] : await designSheets(root, design, sch).catch(() => [sch]);
      if ("error" in sheets) throw new Error(sheets.error);
      const files = [pro, rulesFile(pro), ...(pcb === null ? [] : [pcb]), ...sheets];
      await copyFiles(root, folder, files);
      await linkLibraries(root, dirname(join(root, pro)), kicad, folder, scratch);
    },
    check(folder) {
      tellStep("DRC");
      return runChecks(folder ?? root, design, kicad);
    },
    checkBoard(folder) {
      tellStep("DRC");
      return runChecks(folder, { ...design, sch: null }, kicad);
    },
    checkAround(folder, boxes, major) {
      tellStep("DRC");
      return checkAround(folder, { design, kicad, pcbnew, major, configHome, boxes });
    },
    keepPart: (folder, report) => keepPart(folder, design, kicad, report, lookedAround("what was changed")),
    keepReport: (folder, report) => keepDrcReport(folder, design, kicad, report),
    fillZones(job) {
      tellStep(job.report === undefined ? "refilling zones" : "refilling zones, DRC");
      return fillZones(job);
    },
    noteFilled: (folder) => noteFilled(folder, design, [kicad, pcbnew]),
    isFilled: () => isFilled(root, design, [kicad, pcbnew]),
    exportFacts: (folder) => exportFacts(kicad, join(folder, pcb!)),
    classes: (folder) => boardClasses(pcbnew, folder, pcb!, configHome),
    async tellMade(now) {
      made = now ?? made;
      if (now === null) tellStep("vias to planes");
      else if (made) tell(made);
    },
  };
}

const LIBRARY = /\.(?:kicad_sym|pretty)$|^(?:sym|fp)-lib-table$/;

/**
 * Links the libraries of the project's folder and of the design's own (`beside`), and those that its
 * tables name, to the same places from a copy of the project: KiCad compares footprints with them, and
 * would tell of each that is missing.
 */
async function linkLibraries(
  root: string,
  beside: string,
  kicad: Kicad,
  folder: string,
  scratch: string,
): Promise<void> {
  const paths = (await readLibTables(kicad, beside, false)).flatMap(({ path }) => path ?? []);
  for (const from of [root, beside])
    for (const name of await readdir(from).catch(() => [])) if (LIBRARY.test(name)) paths.push(join(from, name));
  for (const path of new Set(paths)) {
    const link = join(folder, relative(root, path));
    if (!link.startsWith(scratch + sep)) continue;
    await mkdir(dirname(link), { recursive: true });
    const isFolder = (await stat(path).catch(() => null))?.isDirectory();
    await symlink(path, link, isFolder ? "junction" : "file").catch(() => {});
  }
}
