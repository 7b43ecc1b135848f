// Edits one sheet of a design: the operations are applied to a scratch copy, KiCad's netlist of it must show everything
// that they promise, and the board follows what changed on placed parts. Only then is anything written.

import { writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { unique } from "@gavrovesk/protocol/lists";
import { readFile } from "../files.js";
import type { Kicad } from "../kicad/register.js";
import { inScratchFolder } from "../kicad/scratch.js";
import { scanSymbol } from "../library/scan.js";
import { designLibraries } from "../library/tables.js";
import { askHub, named, offThread, SpareThread } from "../threads.js";
import { addFiles } from "./further.js";
import { keptNetlist } from "./netlists.js";
import { refused } from "./refused.js";
import type { BoardJob, BoardPlaces, editAndJudge, FollowedBoard, followBoard, SheetJob } from "./schedit/thread.js";
import {
  closeFirst,
  copyFiles,
  type DesignCopy,
  designSheets,
  NO_SCHEMATIC,
  type SymbolOffer,
  sheetCalled,
  sheetWrites,
  symbolOffers,
  tablesOf,
  writeChecked,
} from "./sheets.js";
import type { SchEditInput, SchEditResult } from "./types.js";
import type { FileWrite } from "./write.js";

export { checkExpectations, connectionChanges, netChanges, partChanges, pinNets } from "./schedit/changes.js";
export { type BoardFollows, boardFollows } from "./schedit/follow.js";
export { netlistOf } from "./sheets.js";

const MISMATCH = "The KiCad netlist does not match the expected result. Nothing was written.";

const THREAD = new URL("./schedit/thread.js", import.meta.url).href;
const spare = new SpareThread(THREAD);

export async function editSchematic(input: SchEditInput): Promise<SchEditResult> {
  const { root, design, openInKicad } = input;
  const { sch } = design;
  if (sch === null) return refused(NO_SCHEMATIC);
  const sheets = await designSheets(root, design, sch);
  if ("error" in sheets) return sheets;
  const called = input.sheet ? await sheetCalled(root, design, sheets, input.sheet) : { file: sch, draws: [] };
  if (!called) return refused(`Sheet ${input.sheet} not found. Sheets: ${sheets.join(", ")}`);
  if (typeof called === "string") return refused(called);
  const { file: sheet, draws } = called;
  if (openInKicad.includes(sheet)) return refused(closeFirst([sheet]));
  spare.start();
  const copy = { design, sheets };
  const done = await inScratchFolder(input.kicad, "gavrovesk-edit-", (folder) =>
    edit(input, { ...copy, folder }, sheet),
  );
  if (done.ok && done.files.length > 0 && draws.length > 1)
    done.summary.unshift(`${sheet} draws ${draws.join(", ")}: what changed in one changed in all of them`);
  return done;
}

async function edit(input: SchEditInput, copy: DesignCopy, sheet: string): Promise<SchEditResult> {
  const { root, design, kicad, ops, taken = [] } = input;
  const { folder } = copy;
  await copyFiles(root, folder, [design.pro, ...copy.sheets, ...tablesOf(design)]);
  const placing = ops.flatMap((op) => (op.op === "place" ? op : []));
  const libraries = dirname(join(root, design.pro));
  const [before, offers] = await Promise.all([
    keptNetlist(kicad, copy, "vesk-before.net"),
    symbolOffers(
      placing.map(({ lib }) => lib),
      input.index,
      libraries,
      kicad,
    ),
  ]);
  const footprints = ops.flatMap((op) => {
    if (op.op === "place") return (op.footprint ?? ownFootprint(offers.get(op.lib))) || [];
    return op.op === "set_fields" ? op.fields.Footprint || [] : [];
  });
  const unfound = await unfoundFootprints(unique(footprints), libraries, kicad);
  const board: BoardPlaces = {
    pcb: design.pcb,
    from: join(root, design.pcb ?? ""),
    to: join(folder, "vesk-board.kicad_pcb"),
    project: join(folder, design.pro),
    unfound,
  };
  const job: SheetJob = { copy, sheet, ops, taken, offers, before, board, openInKicad: input.openInKicad };
  const hub = askHub({ exportNetlist: () => keptNetlist(kicad, copy, "vesk-check.net") });
  const edited = await offThread(THREAD, named<typeof editAndJudge>("editAndJudge"), [job, hub], { spare });
  if ("refused" in edited) return refused(edited.refused);
  if ("broken" in edited) return refused(MISMATCH, edited.broken);
  const { summary, placed, after, changes, pins } = edited;

  const writes = await sheetWrites(folder, edited.sheets);
  const refusal =
    (await addFiles(root, input.files ?? [], writes)) ??
    (await followed(input, { ...board, before, after }, edited.board, writes, summary));
  if (refusal !== null) return refused(refusal);
  if (writes.length === 0 && summary.length === 0) summary.push("nothing to change");

  const late = await writeChecked(root, writes, input.heldNow, "the edit check");
  if (late !== null) return refused(late);
  return { ok: true, files: writes.map(({ path }) => path), summary, placed, changes, pins };
}

/** The footprint that a symbol brings. */
function ownFootprint(offer: SymbolOffer | undefined): string | null | undefined {
  const symbol = offer?.library ?? offer?.used;
  return symbol && scanSymbol(symbol.text, ...(offer?.library?.ancestors ?? []))?.footprint;
}

async function unfoundFootprints(ids: readonly string[], folder: string, kicad: Kicad): Promise<string[]> {
  if (ids.length === 0) return [];
  const libraries = await designLibraries(folder, kicad, null);
  const texts = await Promise.all(ids.map((id) => libraries.footprint(id)));
  return ids.filter((_, i) => texts[i] === null);
}

/** Adds the write of the board that follows the edit, or answers the sentence that refuses the edit. */
async function followed(
  { openInKicad, board: editor }: SchEditInput,
  job: BoardJob,
  board: FollowedBoard | null,
  writes: FileWrite[],
  summary: string[],
): Promise<string | null> {
  const { pcb } = job;
  if (!board || pcb === null) return null;
  let expect = board.hash;
  if (editor && "edit" in board && board.edit) {
    const open = await editor.read();
    if (open.unsaved) {
      const from = `${job.to}.unsaved`;
      await writeFile(from, open.text);
      board = (await offThread(THREAD, named<typeof followBoard>("followBoard"), [{ ...job, from }], { spare }))!;
      expect = open.expect;
    }
  }
  if ("unreadable" in board) {
    summary.push(`board not updated: ${pcb} could not be read (${board.unreadable})`);
    return null;
  }
  const { footprints, notes, edit } = board;
  if (footprints.length > 0)
    return `Changing the footprint of ${footprints.join(", ")} here would leave the board behind. Use part_swap {ref, footprint, apply: true} so the board follows.`;
  summary.push(...notes);
  if (edit === null) return null;
  if (openInKicad.includes(pcb)) return closeFirst([pcb]);
  if ("refused" in edit) summary.push(`board not updated: ${edit.refused}`);
  else {
    writes.push({ path: pcb, data: await readFile(job.to), expect });
    summary.push(...edit.summary.map((line) => `board: ${line}`));
  }
  return null;
}
