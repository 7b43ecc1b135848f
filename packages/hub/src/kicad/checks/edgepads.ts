// Which pads KiCad's DRC finds too near to the board's edge although they belong there. It runs in a
// thread, since it reads the board.

import { BoardFile } from "@gavrovesk/kicad/board";
import { unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { readFile } from "../../files.js";
import { padsOfEdge } from "../../layout/edges.js";

export interface PadNearEdge {
  ref: string;
  at: Readonly<Point>;
  /** That it lacks, in mm. */
  clearance: number;
}

export async function padsAtOwnEdge(file: string, pads: readonly PadNearEdge[]): Promise<boolean[]> {
  const board = new BoardFile(file, await readFile(file, "utf8"));
  const parts = new Map(unique(pads.map(({ ref }) => ref)).map((ref) => [ref, padsOfEdge(board, ref)]));
  return pads.map(({ ref, at, clearance }) => parts.get(ref)!(at, clearance));
}
