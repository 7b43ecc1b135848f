// Gives a region of what the board has left beside it. On a full board all are searched for with the least room that
// their parts need, and some then lie beside an empty stretch.

import { areaOf, type Box } from "@gavrovesk/protocol/box";
import type { Floor } from "./arrange.js";
import { fits, overlaps, rectGap, SIDES, sizeOf } from "./boxes.js";

export interface Surroundings {
  /** What the region may not lie over. */
  obstacles: readonly Box[];
  /** The other regions, with what this one keeps from each where it can, in mm. */
  others: readonly { box: Box; apart: number }[];
}

/** By how much a side goes out at a time, in mm. */
const STEP = 0.5;
/** A region with a longer shape has room on only two sides of its parts, which more length doesn't change. */
const ASPECT = 1.5;

/** The box with its sides farther out, one after the other, until it has so many mm² or can't reach any farther. */
export function grown(start: Box, wanted: number, { obstacles, others }: Surroundings, { chords, edge }: Floor): Box {
  const mayBe = (now: Box, next: Box) =>
    fits(next, chords, edge) &&
    !obstacles.some((each) => overlaps(next, each) && !overlaps(now, each)) &&
    others.every(({ box, apart }) => rectGap(next, box) >= Math.min(apart, rectGap(now, box)));
  let box = start;
  for (let before: Box | undefined; before !== box && areaOf(box) < wanted; ) {
    before = box;
    const [width, height] = sizeOf(box);
    const sides = [
      ...(width < ASPECT * height ? (["left", "right"] as const) : []),
      ...(height < ASPECT * width ? (["top", "bottom"] as const) : []),
    ];
    for (const side of sides) {
      const key = SIDES[side];
      const next = { ...box, [key]: box[key] + (key === "x1" || key === "y1" ? -STEP : STEP) };
      if (areaOf(box) < wanted && mayBe(box, next)) box = next;
    }
  }
  return box;
}
