// The finest that a board asks of its maker, whose order form asks for it and may price by it.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { holes } from "@gavrovesk/kicad/geometry";
import { copperItems } from "@gavrovesk/kicad/route";
import { unique } from "@gavrovesk/protocol/lists";
import { round3 } from "@gavrovesk/protocol/rounding";
import { firstFew, joined } from "@gavrovesk/protocol/text";

/** Null where nothing is drawn yet. */
export function finestText(board: BoardFile): string | null {
  const items = copperItems(board);
  const least = (widths: readonly number[]) => widths.reduce((a, b) => Math.min(a, b), Number.POSITIVE_INFINITY);
  const tracks = items.flatMap(({ kind, width }) => (kind === "via" ? [] : width));
  if (tracks.length === 0) return null;
  const vias = items
    .filter(({ kind }) => kind === "via")
    .sort((a, b) => a.drill - b.drill || a.width - b.width)
    .map(({ width, drill }) => `${width}/${drill}`);
  const drills = holes(board.footprints()).map(({ drill }) => drill);
  return joined(
    [
      `track ${round3(least(tracks))} mm`,
      `vias ${firstFew(unique(vias), 4, ", ") || "none"}`,
      drills.length > 0 && `footprints' holes from ${round3(least(drills))} mm`,
    ],
    "; ",
  );
}
