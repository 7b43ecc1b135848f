// The ways out that the pins of fine-pitch parts still need. A track of another net that runs past them would close them in.

import { type Box, boxCorners, grow } from "@gavrovesk/protocol/box";
import { groupBy } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { type BoardFile, shapeDistance } from "../board.js";
import { boxOf } from "../geometry.js";
import { copperItems } from "../route/copper.js";
import { type BoardPad, padsOf } from "../route/pads.js";
import type { FilledArea } from "./types.js";

/** Between pins nearer to each other than this no other way leads out, in mm. */
const FINE = 0.65;
const LEAST_PINS = 8;
/** How far out such a way is kept, in mm: there is room for a via then. */
const REACH = 1.5;
/** How many times its length a track of another net counts there: nothing gets out past it. */
export const COST = 8;
/** How far a pin may stand out of its row, in mm. */
const IN_ROW = 0.3;

/** Those of pins that have no track on them yet. */
export function escapes(board: BoardFile): FilledArea[] {
  const pads = padsOf(board);
  const fine = [...groupBy(pads, ({ ref }) => ref).values()].filter(isFine);
  if (fine.length === 0) return [];
  const ends = groupBy(copperItems(board), ({ net }) => net);
  const padsOn = groupBy(pads, ({ net }) => net);
  const isOpen = ({ net, shape }: BoardPad) =>
    padsOn.get(net)!.length > 1 &&
    !(ends.get(net) ?? []).some(({ points }) => points.some((point) => shapeDistance(shape, point) === 0));
  return fine.flatMap((pins) => {
    const rows = boxOf(pins.map(({ at }) => at));
    return pins.flatMap((pin) => {
      const { net } = pin;
      const way = net === null ? null : wayOut(pin, rows);
      if (!way || !isOpen(pin)) return [];
      const room = { net: net!, polygon: boxCorners(way), box: way, cost: COST, isWayOut: true };
      return pin.layers.map((layer) => ({ ...room, layer }));
    });
  });
}

const isFine = (pads: readonly BoardPad[]): boolean =>
  pads.length >= LEAST_PINS && pads.some(({ at }, i) => i > 0 && distance(at, pads[i - 1]!.at) < FINE);

/** The room in front of a pin, away from its part; null for one that stands in no outer row. */
function wayOut({ at: [x, y], box, narrow }: BoardPad, { x1, y1, x2, y2 }: Box): Box | null {
  const isAt = (place: number, row: number) => Math.abs(place - row) <= IN_ROW;
  const room = (from: Point, to: Point) => grow(boxOf([from, to]), narrow);
  if (isAt(x, x1)) return room([box.x1 - REACH, y], [box.x1, y]);
  if (isAt(x, x2)) return room([box.x2, y], [box.x2 + REACH, y]);
  if (isAt(y, y1)) return room([x, box.y1 - REACH], [x, box.y1]);
  return isAt(y, y2) ? room([x, box.y2], [x, box.y2 + REACH]) : null;
}
