// The lines of a radio's chip that would have to go round it: that leave it on the far side, or that its antenna's feed
// keeps from where they lead, since that stays on its layer over unbroken ground.

import type { Box } from "@gavrovesk/protocol/box";
import { boxOf, centreOf } from "@gavrovesk/protocol/box";
import { sum } from "@gavrovesk/protocol/lists";
import { distance, dot, offset, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { FLANKS, insetsOf, nearestSide, OUTWARDS } from "./boxes.js";
import type { Feed } from "./sections.js";

/** A feed as it runs from its antenna to the middle of its chip, and the pins there whose lines lead to one section. */
export interface Fence {
  feed: readonly Point[];
  pins: readonly Point[];
}

/** What the way round a chip costs a line, in mm. */
const WAY_ROUND = 20;
/** The same where it only leaves the chip on the side away from the section, which it does from this cosine on. */
const ROUND = 6;
const AWAY = -0.7;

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
  const middle = feed.at(-1)!;
  const isBehind = (pin: Point) => {
    const [x, y] = offset(middle, pin);
    const out: Point = Math.abs(x) > Math.abs(y) ? [Math.sign(x), 0] : [0, Math.sign(y)];
    return dot(offset(pin, to), out) < AWAY * distance(pin, to);
  };
  return sum(pins.map((pin) => (isBarred(pin) ? WAY_ROUND : isBehind(pin) ? ROUND : 0)));
}
