// Settles the references of the parts that a call has placed, as the last thing it does to the board: what lies in
// their way is only known once all parts stand. So they belong to the step, and to its Undo.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { hiddenReferences, settleReferences } from "@gavrovesk/kicad/silkscreen";
import { plural } from "@gavrovesk/protocol/text";
import { firstOf } from "../../fab/rules.js";
import { isKind } from "../pcbops/table.js";
import type { Edited } from "./operations.js";

const SHOWN = 8;

export function settlePlaced(edited: Edited): void {
  const { board, start, ops, parts, project } = edited;
  const placed = new Set([
    ...parts.flatMap(({ kind, ref }) => (kind === "footprint" ? ref : [])),
    // One that stands there already may have been placed when nobody looked after its reference.
    ...ops.flatMap((op) => (isKind(op, "part", "parts") ? ("refs" in op ? op.refs : op.ref) : [])),
  ]);
  if (!board || placed.size === 0) return;
  const settled = settleReferences(board, placed, project);
  edited.board = settled.board;
  const { moved, hidden, covered = [] } = settled;
  const told = movedNotes(board, moved, placed);
  if (told.clear > 0 && board.text === start?.text)
    edited.summary.unshift(`${plural(told.clear, "reference")} moved clear`);
  edited.summary.push(...told.notes);
  edited.warnings.push(...hiddenNotes(hidden));
  if (covered.length > 0)
    edited.warnings.push(
      `The placed parts cover references that have no room near: ${firstOf(covered, SHOWN)}. Place the parts elsewhere, or move these texts in KiCad.`,
    );
}

/** Tells of references that `board` had elsewhere, or hidden, but for those that only moved with their placed part. */
export function movedNotes(board: BoardFile, moved: readonly string[], placed: ReadonlySet<string>) {
  const unseen = new Set(moved.length > 0 ? hiddenReferences(board) : []);
  const [shown, clear] = [moved.filter((ref) => unseen.has(ref)), moved.filter((ref) => !unseen.has(ref))];
  const others = clear.filter((ref) => !placed.has(ref));
  const notes: string[] = [];
  if (others.length > 0) notes.push(`reference text moved clear of other parts: ${firstOf(others, SHOWN)}`);
  if (shown.length > 0) notes.push(`reference text shown again, as there is room now: ${firstOf(shown, SHOWN)}`);
  return { clear: clear.length, notes };
}

export const hiddenNotes = (refs: readonly string[]): string[] =>
  refs.length > 0 ? [`No room for ${plural(refs.length, "reference")}, hidden: ${firstOf(refs, SHOWN)}.`] : [];
