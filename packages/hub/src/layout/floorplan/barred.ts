// The lines of a radio's chip that its antenna's feed keeps from where they lead. The feed stays on its layer over
// unbroken ground, so they would have to go round the chip.

import type { Box } from "@gavrovesk/protocol/box";
import { boxOf, centreOf } from "@gavrovesk/protocol/box";
import { type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { FLANKS, insetsOf, nearestSide, OUTWARDS } from "./boxes.js";
import type { Feed } from "./sections.js";

/** A feed as it runs from its antenna to the middle of its chip, and the pins there whose lines lead to one section. */
export interface Fence {
  feed: readonly Point[];
  pins: readonly Point[];
}

/** What the way round a chip costs a line, in mm. */
const WAY_ROUND = 20;

/** Of the chip as it will stand in its region, in front of its antenna. */
export function fenceIn(region: Box, { at, lines }: Feed, refs: readonly string[]): Fence | [] {
  const own = lines?.pins.filter(({ to }) => to.some((ref) => refs.includes(ref))) ?? [];
  if (!lines || own.length === 0) return [];
  const antenna = boxOf([at]);
  const side = nearestSide(antenna, region);
  const out = OUTWARDS[side];
  const right = OUTWARDS[FLANKS[side][1]];
  const before = Math.max(0, -insetsOf(antenna, region)[side]);
  const stand = ([aside, behind]: Point): Point => [
    at[0] + aside * right[0] - (before + behind) * out[0],
    at[1] + aside * right[1] - (before + behind) * out[1],
  ];
  return { feed: [at, stand(lines.from), stand(lines.middle)], pins: own.map((pin) => stand(pin.at)) };
}

/** What it costs a section that lines to it have to go round the chip. */
export function wayRound(box: Box, { feed, pins }: Fence): number {
  const to = centreOf(box);
  const isBarred = (pin: Point) => feed.some((end, i) => i > 0 && segmentsCross(feed[i - 1]!, end, pin, to));
  return WAY_ROUND * pins.filter(isBarred).length;
}
