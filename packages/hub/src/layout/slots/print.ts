// What people have printed on the board, which a part covers only where there is no room beside it.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { boxOfShape } from "@gavrovesk/kicad/route";
import { drawingsOn } from "@gavrovesk/kicad/route/drawings";
import { once } from "@gavrovesk/kicad/util";
import { type Box, boxCorners, grow } from "@gavrovesk/protocol/box";
import { offset, type Point } from "@gavrovesk/protocol/point";
import { overlaps } from "../floorplan/boxes.js";
import type { BoardSide } from "../model.js";
import { boxTaken, extents, holds, movedBox, SLACK, turn, turnedBox } from "./taken.js";

/** The texts and logos that are printed on a side of the board. */
export const printOn = (board: BoardFile, side: BoardSide): readonly Box[] => prints(board)[side];

const prints = once((board: BoardFile): Record<BoardSide, Box[]> => {
  // KiCad's image converter makes a footprint of a logo.
  const logos = board.footprints().filter(({ pads }) => pads.length === 0);
  const onLayer = (layer: string) =>
    [null, ...logos]
      .flatMap((holder) => drawingsOn(board, holder, [layer]))
      .flatMap(({ kind, shape: { parts } }) =>
        parts.flatMap((part) => (kind === "text" || part.pts.length > 2 ? boxOfShape({ parts: [part] }) : [])),
      );
  return { front: onLayer("F.SilkS"), back: onLayer("B.SilkS") };
});

/** What a part has printed beyond its courtyard, as the mark of a first pin: others' lines may not cross that. */
export function marksBeyond(board: BoardFile, part: FootprintInfo): Box[] {
  const own = extents(board, [part]).filter(({ side }) => side === part.side);
  const isWithin = (mark: Box) => own.some(({ box }) => holds(grow(box, SLACK), mark));
  return drawingsOn(board, part, [part.side === "front" ? "F.SilkS" : "B.SilkS"]).flatMap(
    ({ kind, shape: { parts } }) =>
      kind === "text" ? [] : parts.map((each) => boxOfShape({ parts: [each] })).filter((mark) => !isWithin(mark)),
  );
}

/** All that a part takes up, where others at that gap have marks that reach as far out of their courtyards as its own. */
export function boxPrinted(board: BoardFile, part: FootprintInfo, gap: number): Box | null {
  const taken = boxTaken(board, part);
  const marks = taken ? marksBeyond(board, part) : [];
  if (!taken || marks.length === 0) return taken;
  const printed = grow(boxOf([taken, ...marks].flatMap(boxCorners)), -gap / 2);
  return boxOf([taken, printed].flatMap(boxCorners));
}

/** Tells whether a part, whose box is where it stands now, covers none of that at a place and a final angle. */
export function offPrint(board: BoardFile, part: FootprintInfo, box: Box): (at: Point, rotation: number) => boolean {
  const print = printOn(board, part.side);
  return (at, rotation) => {
    const own = movedBox(
      turnedBox(box, (point) => turn(offset(part.at, point), rotation - part.angle)),
      at,
    );
    return !print.some((each) => overlaps(own, each));
  };
}
