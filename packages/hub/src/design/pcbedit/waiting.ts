// Where new footprints wait to be placed: in a row below the board, clear of it, of each other and of those that wait
// there already.

import { type BoardFile, type FootprintInfo, footprintInfo } from "@gavrovesk/kicad/board";
import { parseCst } from "@gavrovesk/kicad/cst";
import { boardOutline, boxOf, courtyards } from "@gavrovesk/kicad/geometry";
import { type Box, boxesMeet, grow } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";

/** In mm: from the board to the row and from part to part, for small parts; and the least room beside any. */
const BELOW = 10;
const APART = 6;
const GAP = 1;
const ROUNDED = 0.002;

/** Makes the function that gives the next place, for a library footprint's text. */
export function waitingRow(board: BoardFile, standing: readonly FootprintInfo[]): (libText: string) => Point {
  const { x1, y2 } = boardOutline(board).box ?? { x1: 0, y2: 0 };
  let taken: Box[] | undefined;
  let x = x1;
  return (libText) => {
    taken ??= standing.map((footprint) => roomOf(board, footprint));
    const own = roomOf(board, {
      ...footprintInfo(parseCst(libText), new Map(), (layer) => layer),
      at: [0, 0],
      angle: 0,
    });
    const y = rowBelow(y2, own);
    const placed = () => ({ x1: x + own.x1, y1: y + own.y1, x2: x + own.x2, y2: y + own.y2 });
    for (const box of taken.toSorted((a, b) => a.x1 - b.x1))
      if (boxesMeet(grow(placed(), GAP), box)) x = box.x2 + GAP - own.x1;
    taken.push(placed());
    const at: Point = [round3(x), round3(y)];
    x += APART;
    return at;
  };
}

/** Where the origins of the row's footprints are, below a board that ends at `y2`. `own` is a footprint's room from there. */
const rowBelow = (y2: number, own: Box): number => Math.max(y2 + BELOW, y2 + GAP - own.y1);

/** The rooms of the footprints that wait in the row of a board without an outline; with one, they are those below it. */
export function waitingRooms(board: BoardFile): Box[] {
  return board.footprints().flatMap((footprint) => {
    const [x, y] = footprint.at;
    if (x < 0 || y < BELOW || footprint.angle !== 0) return [];
    const room = roomOf(board, footprint);
    return Math.abs(y - rowBelow(0, { ...room, y1: room.y1 - y })) < ROUNDED ? room : [];
  });
}

/** The box of a footprint's courtyards and pads; not every footprint has a courtyard. */
function roomOf(board: BoardFile, footprint: FootprintInfo): Box {
  const pads = footprint.pads.map(({ box }) => box);
  const boxes = [...courtyards(board, [footprint]).map(({ box }) => box), ...pads];
  return boxOf([
    footprint.at,
    ...boxes.flatMap(({ x1, y1, x2, y2 }): Point[] => [
      [x1, y1],
      [x2, y2],
    ]),
  ]);
}
