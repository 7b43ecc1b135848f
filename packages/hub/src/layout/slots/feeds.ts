// The lines that no other may cross: an antenna's feed stays on its layer, and so does the ground beneath it. What
// stands on its other side has its own lines led round the whole chip.

import type { FootprintInfo, PadInfo } from "@gavrovesk/kicad/board";
import { type Box, centreOf, grow } from "@gavrovesk/protocol/box";
import { groupBy } from "@gavrovesk/protocol/lists";
import { distance, offset, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { cuts, type Edge, OUTWARDS } from "../floorplan/boxes.js";
import { shortestTree } from "../tree.js";
import { type Parts, padBox, sideOfPad } from "./taken.js";

/** What the way round a feed and its chip costs, in mm. */
export const WAY_ROUND = 10;
/** From the middle of a feed to another's pad, in mm. */
const ROOM = 0.5;
/** Pins so near to a feed's, in mm, have room on one side only. */
const NEXT = 2;

interface Feeds {
  lines: readonly Edge[];
  pads: readonly Box[];
}

/**
 * What a part's own lines may not cross; null where there are no feeds on its side, and for a part that stands in them.
 */
export function feedsBeside(
  parts: Pick<Parts, "footprints">,
  part: FootprintInfo,
  feeds: readonly string[] = [],
  stands: (other: FootprintInfo) => boolean,
  side = part.side,
): Feeds | null {
  if (part.pads.some(isOn(feeds))) return null;
  return feedLines(parts, feeds, (other) => other !== part && other.side === side && stands(other));
}

const isOn =
  (feeds: readonly string[]) =>
  ({ net }: PadInfo) =>
    net !== undefined && feeds.includes(net);

/**
 * The straight lines of feeds between the parts that have their places, and through these. In a chip each begins at the
 * middle: a line from the next pin to a place beside the chip would have to cross it farther out.
 */
export function feedLines(
  { footprints }: Pick<Parts, "footprints">,
  feeds: readonly string[],
  stands: (other: FootprintInfo) => boolean,
): Feeds | null {
  if (feeds.length === 0) return null;
  const ends = footprints.flatMap((other) => {
    const pads = other.pads.filter(isOn(feeds));
    return pads.length > 0 && stands(other) ? { other, pads } : [];
  });
  const through = ends.flatMap(({ other, pads }) => {
    const middle = centreOf(padBox(other));
    return other.pads.length > 2 || pads.length > 1 ? pads.map(({ at }) => ({ a: at, b: middle })) : [];
  });
  const byNet = groupBy(
    ends.flatMap(({ pads }) => pads),
    ({ net }) => net,
  );
  const between = [...byNet.values()].flatMap((pads) =>
    shortestTree(pads.map(({ at }) => at)).map(([a, b]) => ({ a, b })),
  );
  const pads = ends.flatMap((end) => end.pads.map(({ box }) => box));
  return pads.length > 0 ? { lines: [...through, ...between], pads } : null;
}

/** A pad with its part. */
export interface End {
  part: FootprintInfo;
  pad: PadInfo;
}

/**
 * A radio's other lines, for a part that stands in one of them: none of these may cross. Each ends where its chip's side
 * would have it if it faced the other end.
 */
export function linesBeside(
  { footprints }: Pick<Parts, "footprints">,
  part: FootprintInfo,
  feeds: readonly string[] = [],
  stands: (other: FootprintInfo) => boolean,
): Edge[] {
  if (!part.pads.some(isOn(feeds))) return [];
  const others = footprints.filter((other) => other !== part && other.side === part.side && stands(other));
  const isOther = (pad: PadInfo) => isOn(feeds)(pad) && !part.pads.some(({ net }) => net === pad.net);
  const ends = others.flatMap((part) => part.pads.filter(isOther).map((pad): End => ({ part, pad })));
  return [...groupBy(ends, ({ pad }) => pad.net).values()].flatMap((on) =>
    on.slice(1).map((end, i) => ({ a: facing(on[i]!, end.pad.at), b: facing(end, on[i]!.pad.at) })),
  );
}

/**
 * Where a chip's pad would be if its side of the chip faced a point: lines that leave it side by side and turn keep
 * their order.
 */
export function facing({ part, pad }: End, [x, y]: Point): Point {
  if (part.pads.length <= 2) return pad.at;
  const out = OUTWARDS[sideOfPad(part, pad)];
  const [u, v] = offset(part.at, pad.at);
  const [depth, along] = [u * out[0] + v * out[1], v * out[0] - u * out[1]];
  const middle: Point = [part.at[0] + depth * out[0], part.at[1] + depth * out[1]];
  const way = distance(middle, [x, y]) || 1;
  const [dx, dy] = [(x - middle[0]) / way, (y - middle[1]) / way];
  return [middle[0] - along * dy, middle[1] + along * dx];
}

/** Whether a chip's pin is one of those next to a feed's. */
export function besideFeed({ pads }: FootprintInfo, pin: PadInfo, feeds: readonly string[] = []): boolean {
  const isFed = isOn(feeds);
  return !isFed(pin) && pads.some((pad) => isFed(pad) && distance(pad.at, pin.at) < NEXT);
}

/** How many of a part's lines cross a feed, and of its pads stand in one. */
export const acrossFeeds = (feeds: Feeds, lines: readonly Edge[], pads: readonly Box[]): number =>
  lines.filter(
    (line) =>
      feeds.lines.some(({ a, b }) => segmentsCross(a, b, line.a, line.b)) || feeds.pads.some((pad) => cuts(line, pad)),
  ).length + pads.filter((pad) => feeds.lines.some((feed) => cuts(feed, grow(pad, ROOM)))).length;
