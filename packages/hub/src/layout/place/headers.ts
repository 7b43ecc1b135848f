// How far the lines of a header run to its chip. One that stands on the far side from its pins
// has them led round the chip.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { type Box, boxCorners, grow } from "@gavrovesk/protocol/box";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { sum, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { padOn } from "../checks/survey.js";
import { partsOf } from "../checks.js";
import { cuts } from "../floorplan/boxes.js";
import { isConnector } from "../roles/parts.js";
import { isSupply, type NetTopology, netsOf, partIs } from "../roles/topology.js";

/** How far inside a chip's pins what a line goes round begins, in mm. */
const INSIDE = 1;

/** The signals of a connector that lead to a chip; none where it is one alone, which makes no header. */
export function headerLines(t: NetTopology, ref: string, chip: string): string[] {
  if (!partIs(t, ref, isConnector) || !isIc(chip)) return [];
  const isSignal = (net: string) => !t.isGround(net) && !isSupply(t, net);
  const own = netsOf(t, chip);
  const lines = unique(netsOf(t, ref)).filter((net) => isSignal(net) && own.includes(net));
  return lines.length > 1 ? lines : [];
}

/** How long those are together, round the chip, in mm. */
export function headerLength(t: NetTopology, board: BoardFile, ref: string, chip: string): number {
  const inside = grow(boxOf((partsOf(board).get(chip)?.pads ?? []).map(({ at }) => at)), -INSIDE);
  return sum(
    headerLines(t, ref, chip).map((net) => {
      const [a, b] = [ref, chip].map((part) => padOn(board, part, net)?.at);
      return a && b ? lengthRound(inside, a, b) : 0;
    }),
  );
}

/** The shortest way between two points outside a box; a box that is inside out is in nobody's way. */
function lengthRound(box: Box, a: Point, b: Point): number {
  const isFree = (from: Point, to: Point) => box.x1 >= box.x2 || box.y1 >= box.y2 || !cuts({ a: from, b: to }, box);
  if (isFree(a, b)) return distance(a, b);
  const corners = boxCorners(box);
  // Past two corners only along a side.
  const ways = corners.flatMap((first) =>
    corners.flatMap((last) =>
      isFree(a, first) && isFree(first, last) && isFree(last, b)
        ? distance(a, first) + distance(first, last) + distance(last, b)
        : [],
    ),
  );
  return Math.min(...ways);
}
