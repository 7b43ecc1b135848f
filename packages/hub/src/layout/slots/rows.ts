// Lines parts up in rows and columns.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { naturalOrder } from "@gavrovesk/protocol/order";
import type { Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";

export interface Move {
  ref: string;
  by: Point;
}

const axisIndex = { x: 0, y: 1 } as const;

type Axis = keyof typeof axisIndex;

function named(board: BoardFile, refs: readonly string[]): FootprintInfo[] {
  const byRef = new Map(board.footprintsWith(refs).map((footprint) => [footprint.reference, footprint]));
  return refs.map((ref) => {
    const footprint = byRef.get(ref);
    if (!footprint) throw new Error(`No footprint ${ref} on the board.`);
    return footprint;
  });
}

function moveTo({ reference: ref, at }: FootprintInfo, axis: Axis, to: number): Move | [] {
  const by = round3(to - at[axisIndex[axis]]);
  if (by === 0) return [];
  return { ref, by: axis === "x" ? [by, 0] : [0, by] };
}

/** Gives parts one coordinate, the first part's unless one is given: along x they end in a column, along y in a row. */
export function alignMoves(board: BoardFile, refs: readonly string[], axis: Axis, to?: number): Move[] {
  const parts = named(board, refs);
  const target = to ?? parts[0]?.at[axisIndex[axis]] ?? 0;
  return parts.flatMap((part) => moveTo(part, axis, target));
}

/** Spaces parts evenly from the first one on: by a pitch, else up to where the last one is. */
export function distributeMoves(board: BoardFile, refs: readonly string[], axis: Axis, pitch?: number): Move[] {
  const place = ({ at }: FootprintInfo) => at[axisIndex[axis]];
  const parts = named(board, refs).sort((a, b) => place(a) - place(b) || naturalOrder(a.reference, b.reference));
  if (parts.length < 2) return [];
  const start = place(parts[0]!);
  const step = pitch ?? (place(parts[parts.length - 1]!) - start) / (parts.length - 1);
  return parts.flatMap((part, i) => moveTo(part, axis, start + i * step));
}
