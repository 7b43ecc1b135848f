// Settles the references of the parts that a call has placed, as the last thing it does to the board: what lies in their way
// is only known once all parts stand. So they belong to the step, and to its Undo.

import { settleReferences } from "@gavrovesk/kicad/silkscreen";
import { plural } from "@gavrovesk/protocol/text";
import { firstOf } from "../../fab/rules.js";
import { isKind } from "../pcbops.js";
import { type Edited, partsOf } from "./operations.js";

const SHOWN = 8;

export function settlePlaced(edited: Edited): void {
  const { board, start, ops, parts, project } = edited;
  const placed = new Set([
    ...parts.flatMap(({ kind, ref }) => (kind === "footprint" ? ref : [])),
    // One that stands there already may have been placed when nobody looked after its reference.
    ...ops.flatMap((op) => (isKind(op, "part", "parts") ? partsOf(op) : [])),
  ]);
  if (!board || placed.size === 0) return;
  const settled = settleReferences(board, placed, project);
  edited.board = settled.board;
  const { moved, hidden } = settled;
  if (moved > 0 && board.text === start?.text) edited.summary.unshift(`${plural(moved, "reference")} moved clear`);
  if (hidden.length > 0)
    edited.warnings.push(`No room for ${plural(hidden.length, "reference")}, now hidden: ${firstOf(hidden, SHOWN)}.`);
}
