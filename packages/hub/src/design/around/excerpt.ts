// The excerpts of a large board that KiCad fills and checks in place of the whole. Works on texts, in a thread.

import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { changedBoxes, excerptOf } from "@gavrovesk/kicad/excerpt";
import { boardOutline } from "@gavrovesk/kicad/geometry";
import { areaOf, type Box, boxCorners, boxesMeet, boxOf, grow } from "@gavrovesk/protocol/box";
import { AROUND } from "@gavrovesk/protocol/kicad/reports";
import { sum } from "@gavrovesk/protocol/lists";
import { readFile } from "../../files.js";
import { type ChangedBoard, endBoard } from "../boardend.js";
import { replaceFile } from "../sheets.js";
import { LARGE } from "./large.js";

/** A change that reaches over more of its board than this is none of one place. */
const MOST = 1 / 4;

/**
 * What KiCad is to look at after a change of a large board. Null where that is all of it: the board is smaller, or the
 * change concerns much of it.
 */
export function placesOf(before: BoardFile, after: BoardFile, largeFrom = LARGE): Box[] | null {
  if (after.text.length < largeFrom) return null;
  const changed = changedBoxes(before, after);
  const outline = changed && boardOutline(after).box;
  if (!outline) return null;
  const boxes = joined(changed.map((box) => grow(box, AROUND)));
  return sum(boxes.map(areaOf)) <= MOST * areaOf(outline) ? boxes : null;
}

/** Each that meets another becomes one with it. */
function joined(boxes: readonly Box[]): Box[] {
  const apart: Box[] = [];
  for (let box of boxes) {
    for (let at = 0; (at = apart.findIndex((other) => boxesMeet(other, box))) >= 0; )
      box = boxOf([box, ...apart.splice(at, 1)].flatMap(boxCorners));
    apart.push(box);
  }
  return apart;
}

/** The same of a change between two texts of a board. */
export const placesBetween = (before: string, after: string, largeFrom?: number): Box[] | null =>
  placesOf(new BoardFile("before", before), new BoardFile("after", after), largeFrom);

export interface ExcerptJob extends Omit<ChangedBoard, "text" | "refill"> {
  boxes: readonly Box[];
}

/** Leaves of the board in a folder what lies in some boxes, with its zones filled. Answers why KiCad could not. */
export async function fillExcerpt({ boxes, ...end }: ExcerptJob, hub: Parameters<typeof endBoard>[1]) {
  const { fault } = await endBoard(
    { ...end, text: await excerptIn(join(end.folder, end.pcb), boxes), refill: true },
    hub,
  );
  return fault ?? null;
}

/** The same without fills. */
export async function cutBoard(file: string, boxes: readonly Box[]): Promise<void> {
  await replaceFile(file, await excerptIn(file, boxes));
}

const excerptIn = async (file: string, boxes: readonly Box[]): Promise<string> =>
  excerptOf(new BoardFile(file, await readFile(file, "utf8")), boxes);
