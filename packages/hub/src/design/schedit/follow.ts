// Carries what a schematic edit changed on placed parts, their values, fields and flags, onto the board. New and
// removed parts, and changed footprints, are not this edit's to carry: they are told.

import { BoardFile } from "@gavrovesk/kicad/board";
import { EditError } from "@gavrovesk/kicad/errors";
import { isUnconnected } from "@gavrovesk/kicad/ops/nets";
import { type BoardOp, editBoard } from "@gavrovesk/kicad/pcbsync";
import { isSourcingField } from "@gavrovesk/protocol/fabs";
import { itemName } from "@gavrovesk/protocol/kicad/libid";
import { unescapeNet } from "@gavrovesk/protocol/kicad/nets";
import { boardFields, type Netlist, type NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { unique } from "@gavrovesk/protocol/lists";
import { partFlags } from "@gavrovesk/protocol/partvalue";
import { firstOf } from "../../fab/rules.js";
import { keptOnBoard, reconnected } from "./changes.js";

export interface BoardFollows {
  ops: BoardOp[];
  /** The parts on the board whose footprint changed. */
  footprints: string[];
  notes: string[];
}

const IN_KICAD = "update the PCB from the schematic in KiCad";

export function boardFollows(
  before: Netlist,
  after: Netlist,
  board: BoardFile,
  unfound: readonly string[] = [],
): BoardFollows {
  const was = new Map(before.parts.map((part) => [part.ref, part]));
  const gone = new Set(was.keys());
  const placed = board.footprints();
  const onBoard = new Map(placed.map((each) => [each.reference, each]));
  const added: string[] = [];
  const ops: BoardOp[] = [];
  const footprints: string[] = [];
  const outdated: string[] = [];
  const notes: string[] = [];
  // As sync does, which copies a footprint from another part on the board where its library is gone.
  const names = new Set(placed.map(({ libId }) => itemName(libId)));
  const isLacking = ({ footprint }: NetlistPart) => unfound.includes(footprint) && !names.has(itemName(footprint));
  for (const part of after.parts) {
    const { ref } = part;
    gone.delete(ref);
    const old = was.get(ref);
    if (old?.footprint !== part.footprint && !onBoard.has(ref)) {
      if (part.footprint === "") notes.push(`${ref} can’t come to the board: it has no footprint`);
      else if (isLacking(part))
        notes.push(`${ref} can’t come to the board: its footprint ${part.footprint} is in no library Vesk can read`);
      else added.push(ref);
    }
    const own = onBoard.get(ref);
    if (!old || !own) continue;
    // The schematic may now name the one that the board has already.
    if (old.footprint !== part.footprint && own.libId !== part.footprint) footprints.push(ref);
    const fields = changedFields(old, part);
    if (fields.size > 0) ops.push({ op: "set_fields", ref, fields });
    if (fields.has("Value")) notes.push(...keptOnBoard(board, part, fields));
    // Its new number would seem to be for that.
    else if (own.value !== part.value && [...fields.keys()].some(isSourcingField))
      outdated.push(`${ref} (${own.value} → ${part.value})`);
    const [had, { dnp, excludeFromBom }] = [partFlags(old), partFlags(part)];
    const flags = {
      ...(had.dnp !== dnp && { dnp }),
      ...(had.excludeFromBom !== excludeFromBom && { excludeFromBom }),
    };
    if (Object.keys(flags).length > 0) ops.push({ op: "set_flags", ref, ...flags });
  }

  const tell = (refs: readonly string[], where: string, how: (them: string) => string) => {
    if (refs.length === 0) return;
    const [are, them] = refs.length === 1 ? ["is", "it"] : ["are", "them"];
    notes.push(`${refs.join(", ")} ${are} ${where}; ${how(them)}.`);
  };
  tell(added, "not on the board yet", (them) => `sync the board to bring ${them} there, or ${IN_KICAD}`);
  tell(outdated, "still of the old value on the board", () => `sync the board, or ${IN_KICAD}`);
  const moved = reconnected(before, after);
  const behind = placed.flatMap(({ reference, pads }) =>
    pads.flatMap(({ number, net = "" }) => {
      const pin = `${reference}.${number}`;
      const now = moved.get(pin);
      return now === undefined || unescapeNet(net) === now || (!net && isUnconnected(now)) ? [] : pin;
    }),
  );
  if (behind.length > 0)
    notes.push(`The board still has the old connections of ${firstOf(unique(behind), 8)}; sync it, or ${IN_KICAD}.`);
  const left = [...gone].filter((ref) => onBoard.has(ref));
  tell(
    left,
    "still on the board",
    (them) => `to remove ${them}, ${IN_KICAD} with “Delete footprints with no symbols” ticked`,
  );
  return { ops, footprints, notes };
}

/** KiCad keeps these fields on every footprint. */
const ALWAYS = new Set(["Datasheet", "Description"]);

function changedFields(old: NetlistPart, now: NetlistPart): Map<string, string | null> {
  const changed = new Map<string, string | null>();
  if (old.value !== now.value) changed.set("Value", now.value);
  const [was, is] = [boardFields(old), boardFields(now)];
  for (const name of new Set([...was.keys(), ...is.keys()]))
    if (was.get(name) !== is.get(name)) changed.set(name, is.get(name) ?? (ALWAYS.has(name) ? "" : null));
  return changed;
}

/** What following means for one text of the board. */
export type Followed =
  | { unreadable: string }
  | {
      footprints: string[];
      notes: string[];
      /** The new text with what was done, or the sentence why it can't be done; null when nothing is to be done. */
      edit: { text: string; summary: string[] } | { refused: string } | null;
    };

/** `file` is the board's name in the design, `project` the text of the project file. */
export function followOn(
  file: string,
  text: string,
  before: Netlist,
  after: Netlist,
  project: string | undefined,
  unfound: readonly string[],
): Followed {
  let board: BoardFile;
  try {
    board = new BoardFile(file, text);
  } catch (error) {
    return { unreadable: (error as Error).message };
  }
  const { ops, footprints, notes } = boardFollows(before, after, board, unfound);
  if (ops.length === 0) return { footprints, notes, edit: null };
  try {
    const { text: edited, summary } = editBoard(board, ops, project === undefined ? {} : { project });
    // KiCad's save may have taken an earlier change back in the sheet alone.
    return { footprints, notes, edit: edited === text ? null : { text: edited, summary } };
  } catch (error) {
    if (!(error instanceof EditError)) throw error;
    return { footprints, notes, edit: { refused: error.message } };
  }
}
