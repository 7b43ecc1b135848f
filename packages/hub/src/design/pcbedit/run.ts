// One `pcb_edit` call from its operations to the files that are left to write. The operations run in memory; then KiCad
// fills the zones of a scratch copy, reads the result back and checks it, and what it finds decides whether anything is
// written. Runs in a thread of its own.

import { BoardFile } from "@gavrovesk/kicad/board";
import { movedPart } from "@gavrovesk/protocol/recorded";
import { plural } from "@gavrovesk/protocol/text";
import { majorOf } from "../../kicad/register.js";
import { inScratchFolder } from "../../kicad/scratch.js";
import { maskOfFacts } from "../../layout/context.js";
import { IMPEDANCE_JSON } from "../../layout/netclasses.js";
import { hotLoopNotes } from "../../layout/place/hotloop.js";
import { walledNotes } from "../../layout/place/walled.js";
import { boardMajor, formatOf } from "../../layout/walk/project.js";
import type { PcbOp } from "../pcbops/types.js";
import { stepOp } from "../pcbops.js";
import { fillerOf, hasFills, refill } from "../refill.js";
import type { PcbEditDone, PcbEditStep } from "../types.js";
import type { FileWrite } from "../write.js";
import { checkWithKicad, type TextWrite } from "./check.js";
import { didLine } from "./facts.js";
import { asTold, inFileNames } from "./filenames.js";
import type { EditJob, EditOutcome, HubCalls } from "./job.js";
import { arrangedIn, carryOut, type Edited, Refusal, readStart, refuse, type Start } from "./operations.js";
import { settlePlaced } from "./references.js";
import { copperSettings } from "./settings.js";
import { routingFacts } from "./steps.js";
import { lostWidthNotes } from "./widths.js";

export async function runEdit(asked: EditJob, hub: HubCalls, signal: AbortSignal): Promise<EditOutcome> {
  let job = asked;
  try {
    const start = await readStart(asked, hub);
    job = inFileNames(asked, start.read);
    const edited = await carryOut(job, start, hub, signal);
    if (!job.memory) settlePlaced(edited);
    const { result, writes } = await finish(job, start, edited, hub);
    return { result: asTold(result, job), writes };
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return { result: asTold(error.answer(), job), writes: [] };
  }
}

const FROM_EDITOR = "From the copy of the board open in KiCad: the board editor holds changes not yet saved.";

async function finish(job: EditJob, start: Start, edited: Edited, hub: HubCalls): Promise<EditOutcome> {
  const { warnings, ops } = edited;
  const summary = () => [...(start.fromEditor ? [FROM_EDITOR] : []), ...edited.summary, ...edited.checks];
  const writes = plannedWrites(job, start, edited);
  const step: PcbEditStep = {
    ops: job.ops.map((op) => toldOp(op, edited.board)),
    readback: false,
    drc: null,
  };
  const done = {
    ok: true,
    applied: false,
    files: writes.map(({ path }) => path),
    warnings,
    step,
    ops: [...clearing(edited), ...ops],
    ...(edited.board && measuredOn(job, edited, edited.board)),
  } as const;
  if (job.memory)
    return { result: { ...done, summary: summary(), ...(edited.board && { board: edited.board.text }) }, writes: [] };
  if (edited.start && edited.board && edited.vacated) {
    const settings = copperSettings(job.layout, edited.project, job.kicadClasses, edited.board);
    // The router tells itself what it drew narrower.
    const routed = edited.ops.flatMap((op) => (op.op === "track" && op.routed ? op.net : []));
    warnings.push(...lostWidthNotes(edited.start, edited.board, settings, new Set(routed)));
  }
  if (!job.apply) {
    if (edited.wroteCopper && edited.board) await tryRouting(job, edited, edited.board, step, hub);
    const dry = "Dry run (nothing written): read by Vesk, not by KiCad.";
    return { result: { ...done, summary: [dry, ...summary()] }, writes: [] };
  }
  if (writes.length === 0) {
    // What went and was drawn again just so must not read as done.
    const did = didLine(edited.summary, edited);
    const told = edited.touched
      ? [`What this call did cancels out, so that the board is as it was: ${did}`]
      : summary();
    return { result: { ...done, summary: told, applied: true }, writes: [] };
  }
  const told = await inScratchFolder(job.kicad, "gavrovesk-pcbedit-", (scratch) =>
    checkWithKicad({ job, start, edited, writes, step, hub, scratch }),
  );
  // New fills may be the same as the old ones.
  const isSame = ({ path, text }: TextWrite) =>
    path === job.design.pcb && !start.fromEditor && text === start.board?.text;
  const changed = writes.filter((write) => !isSame(write));
  const files = changed.map(({ path }) => path);
  return { result: { ...done, files, summary: summary(), ...told, applied: true }, writes: changed.map(asWrite) };
}

/**
 * What was cleared, item by item: made again where a part stands elsewhere by now, its operations would no longer
 * find the tracks that it had.
 */
function clearing({ cleared }: Edited): PcbOp[] {
  // Items without a uuid are named by their offset in the text.
  const uuids = cleared.filter((uuid) => !uuid.startsWith("@"));
  return uuids.length > 0 ? [{ op: "remove_copper", uuids }] : [];
}

/** What a block's placement has come to, with the board for the layout rules to judge it. */
function measuredOn(job: EditJob, { project }: Edited, board: BoardFile): Pick<PcbEditDone, "measured" | "board"> {
  const arranged = arrangedIn(job);
  const measured = [
    ...(job.hotLoops ? hotLoopNotes(board, job.hotLoops) : []),
    ...(arranged.length > 0
      ? walledNotes(board, arranged, {
          layout: job.layout,
          settings: copperSettings(job.layout, project, job.kicadClasses, board),
        })
      : []),
  ];
  return { ...(measured.length > 0 && { measured }), ...(arranged.length > 0 && { board: board.text }) };
}

/** An operation as the step tells it, with the place that a part has then. */
function toldOp(op: PcbOp, board: BoardFile | null | undefined): PcbEditStep["ops"][number] {
  const told = stepOp(op);
  const ref = movedPart(told);
  const part = ref === undefined ? undefined : board?.footprint(ref);
  return part ? { ...told, at: [...part.at, part.angle] } : told;
}

/** A change that leaves a text as it was is none. */
function plannedWrites({ design }: EditJob, start: Start, edited: Edited): TextWrite[] {
  const { project, board, targets } = edited;
  const writes: TextWrite[] = [];
  if (project !== null && project !== start.project?.text)
    writes.push({ path: design.pro, text: project, expect: start.project?.hash ?? null });
  if (targets && targets.after !== targets.before?.text)
    writes.push({ path: IMPEDANCE_JSON, text: targets.after, expect: targets.before?.hash ?? null });
  // Of other classes KiCad may fill the zones otherwise.
  const isToFill = board && writes.length > 0 && edited.needsFill && hasFills(board.text);
  if (board && (board.text !== edited.start?.text || (isToFill && formatOf(boardMajor(board)).writable)))
    writes.push({ path: design.pcb!, text: board.text, expect: start.board!.hash });
  return writes;
}

const asWrite = ({ path, text, bytes, expect }: TextWrite): FileWrite => ({
  path,
  data: bytes ?? new TextEncoder().encode(text),
  expect,
});

/** What a dry run can tell of the routing steps, on the planes as KiCad would fill them. */
async function tryRouting(job: EditJob, edited: Edited, board: BoardFile, step: PcbEditStep, hub: HubCalls) {
  const { root, design, kicad, pcbnew, configHome, layout } = job;
  const { checks, warnings, nets } = edited;
  let checked = board;
  if (edited.vacated && hasFills(board.text)) {
    const major = boardMajor(board);
    const request = { root, pcb: design.pcb!, text: board.text, major, kicad, pcbnew, configHome };
    const filled = await refill(request, (each) => hub.fillZones(each));
    if ("error" in filled)
      warnings.push(
        `KiCad could not refill the zones for this dry run (${filled.error}); the plane checks read the fills from before the step.`,
      );
    else {
      checked = new BoardFile(board.file, filled.text);
      checks.push(
        `Zones refilled by KiCad ${majorOf(fillerOf(request))} for the checks: ${plural(filled.zones, "zone")}.`,
      );
    }
  }
  const routing = routingFacts(
    {
      ...{ layout, mask: maskOfFacts(job), start: null, board: checked, project: edited.project },
      ...{ before: null, after: null, written: edited },
    },
    nets,
  );
  if (routing.refuse !== null) refuse(routing.refuse);
  step.routing = routing.routing[0] ?? null;
  checks.push(...routing.lines.map(({ text }) => text));
}
