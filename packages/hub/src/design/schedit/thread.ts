// The text work of a schematic edit, in threads: the operations on the sheet, and what KiCad's netlist of the result says
// of them. Texts pass between these calls and the hub in files of the scratch folder.

import { readFile } from "node:fs/promises";
import { EditError } from "@gavrovesk/kicad/errors";
import { type EditExpectation, editSheet, type PlacedPart, type SheetOp } from "@gavrovesk/kicad/ops";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { readHashed } from "../../files.js";
import {
  type ChangedSheet,
  type DesignCopy,
  type NetlistExport,
  putSheets,
  readNetlist,
  readSheets,
  replaceFile,
  type SymbolOffer,
  takeSymbol,
} from "../sheets.js";
import { checkExpectations, netChanges, pinNets } from "./changes.js";
import { followOn } from "./follow.js";

export interface SheetJob {
  copy: DesignCopy;
  sheet: string;
  ops: readonly SheetOp[];
  offers: ReadonlyMap<string, SymbolOffer>;
  before: NetlistExport;
}

export type EditedSheets =
  | { refused: string }
  | { broken: string[] }
  | { sheets: ChangedSheet[]; summary: string[]; placed: PlacedPart[]; expect: EditExpectation[] };

/**
 * Applies the operations, and puts the changed sheets into the scratch copy. When nothing is to be changed, all that the
 * operations promise must hold already.
 */
export async function applyOps({ copy, sheet, ops, offers, before }: SheetJob): Promise<EditedSheets> {
  const read = await readSheets(copy).catch((error: Error) => error);
  if (read instanceof Error) return { refused: read.message };
  const { project, hashes } = read;
  const netlist = await readNetlist(before);

  const library = new Map();
  const notes: string[] = [];
  for (const [id, offer] of offers) {
    const found = takeSymbol(id, offer, project);
    if (!found) continue;
    library.set(id, found.symbol);
    if (found.from !== undefined) notes.push(`Placed from the copy on ${found.from}; no installed library has ${id}.`);
  }
  try {
    const { files, summary, placed, expect } = editSheet(project, sheet, ops, { library, pinNets: pinNets(netlist) });
    const broken = files.size === 0 ? checkExpectations(expect, netlist) : [];
    if (broken.length > 0) return { broken };
    return { sheets: await putSheets(copy.folder, files, hashes), summary: [...summary, ...notes], placed, expect };
  } catch (error) {
    if (!(error instanceof EditError)) throw error;
    return { refused: error.message };
  }
}

export interface BoardJob {
  before: NetlistExport;
  after: NetlistExport;
  /** The board's name in the design, if it has one. */
  pcb: string | null;
  /** The file to read the board from, and the one to write its new text to. */
  from: string;
  to: string;
  /** The project file. */
  project: string;
}

/** As `Followed`, with the new text in a file; `hash` is that of the text that was read. */
export type FollowedBoard = { hash: string } & (
  | { unreadable: string }
  | { footprints: string[]; notes: string[]; edit: { summary: string[] } | { refused: string } | null }
);

export type Judged = { broken: string[] } | { changes: string[]; board: FollowedBoard | null };

/** Holds KiCad's netlist to the promises, and carries the change onto the board when there is one. */
export async function judge(expect: readonly EditExpectation[], job: BoardJob): Promise<Judged> {
  const [before, after] = [await readNetlist(job.before), await readNetlist(job.after)];
  const broken = checkExpectations(expect, after);
  if (broken.length > 0) return { broken };
  return { changes: netChanges(before, after), board: await follow(job, before, after) };
}

/** Carries the change onto another text of the board. */
export const followBoard = async (job: BoardJob): Promise<FollowedBoard | null> =>
  follow(job, await readNetlist(job.before), await readNetlist(job.after));

async function follow(job: BoardJob, before: Netlist, after: Netlist): Promise<FollowedBoard | null> {
  const found = job.pcb === null ? null : await readHashed(job.from).catch(() => null);
  if (!found) return null;
  const { hash, text } = found;
  const project = await readFile(job.project, "utf8").catch(() => undefined);
  const followed = followOn(job.pcb!, text, before, after, project);
  if ("unreadable" in followed) return { hash, ...followed };
  const { edit, ...rest } = followed;
  if (edit === null || "refused" in edit) return { hash, ...rest, edit };
  await replaceFile(job.to, edit.text);
  return { hash, ...rest, edit: { summary: edit.summary } };
}
