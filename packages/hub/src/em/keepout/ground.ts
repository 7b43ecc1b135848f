// Where an antenna leaves the ground that its feed line runs over. The line needs that ground, the antenna none. All
// places here are on the board.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { canRadiate, coveredCells, type EmAntennaModel, emToBoard, findPad } from "@gavrovesk/kicad/em";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { ringBox } from "@gavrovesk/kicad/polyclip";
import { type Box, centreOf, emptyBox } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import type { Point } from "@gavrovesk/protocol/point";

export type Side = keyof Box;

export interface PastGround {
  /** The copper beyond the ground's edge, with what of it comes back over the ground. */
  antenna: Box;
  /** What runs over the ground between the antenna and its feed pad, or its connection with the ground. */
  line: Box;
  /** The antenna's side that the line comes from, and where the ground ends there. */
  side: Side;
  edge: number;
}

/** In mm. */
const CELL = 0.1;

/** Each way out of a cell, in columns and rows of the model, whose y runs up. */
const WAYS: readonly [out: Side, from: Side, columns: number, rows: number][] = [
  ["x1", "x2", -1, 0],
  ["x2", "x1", 1, 0],
  ["y1", "y2", 0, 1],
  ["y2", "y1", 0, -1],
];

/** Null where the antenna has no line over ground, or lies on the ground itself. */
export function pastGround(board: BoardFile, model: EmAntennaModel): PastGround | null {
  const { extent, copper, vias, layers, ports, origin, band } = model;
  const below = layers.find(({ z }) => z === ports[0].bottom)?.name;
  const own = copper.filter(({ role }) => role === "signal");
  const left = coveredCells(extent, CELL, own);
  const ground = coveredCells(
    extent,
    CELL,
    copper.filter(({ role, layer }) => role === "ground" && layer === below),
  );
  const cellBox = (i: number, j: number) => {
    const corner = (i: number, j: number) => emToBoard(model, [extent.x1 + i * CELL, extent.y1 + j * CELL]);
    return boxOf([corner(i, j), corner(i + 1, j + 1)]);
  };

  // From the feed pad, and from where the antenna is joined to the ground, over all copper that has ground under it
  const [x, y] = findPad(board, model.feed)!.pad.at;
  const joined = own.filter(({ net }) => net !== null && isGround(net)).map(({ outer }) => centreOf(ringBox(outer)));
  const barrels = vias.filter(({ role }) => role === "ground").map(({ at }) => at);
  const next = [[x - origin[0], origin[1] - y] as Point, ...joined, ...barrels].map(
    ([x, y]): Point => [Math.floor((x - extent.x1) / CELL), Math.floor((y - extent.y1) / CELL)],
  );
  const line = emptyBox();
  let exit: Pick<PastGround, "side" | "edge"> | null = null;
  for (let at = 0; at < next.length; at++) {
    const [i, j] = next[at]!;
    if (!left[i]?.[j] || !ground[i]![j]) continue;
    left[i]![j] = 0;
    const cell = cellBox(i, j);
    addBox(line, cell);
    for (const [out, from, columns, rows] of WAYS) {
      const [k, l] = [i + columns, j + rows];
      next.push([k, l]);
      if (left[k]?.[l] && !ground[k]![l]) exit ??= { side: from, edge: cell[out] };
    }
  }

  const antenna = emptyBox();
  for (const [i, column] of left.entries()) {
    const [first, last] = [column.indexOf(1), column.lastIndexOf(1)];
    if (first < 0) continue;
    addBox(antenna, cellBox(i, first));
    addBox(antenna, cellBox(i, last));
  }
  return exit && canRadiate(antenna, band) ? { antenna, line, ...exit } : null;
}

function addBox(into: Box, { x1, y1, x2, y2 }: Box): void {
  boxOf(
    [
      [x1, y1],
      [x2, y2],
    ],
    into,
  );
}
