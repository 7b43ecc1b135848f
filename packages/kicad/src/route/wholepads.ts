// Pads as they are soldered. KiCad draws the large pad under some chips as a field of small ones with one number: each
// of them is narrow, and together they are one wide pad that takes vias.

import { areaOf, type Box, boxCorners, boxesMeet, centreOf, grow } from "@gavrovesk/protocol/box";
import { groupBy } from "@gavrovesk/protocol/lists";
import { type FootprintInfo, isCopper, onBoard, type PadInfo } from "../board.js";
import { boxOf } from "../geometry.js";
import { once } from "../util.js";

/** In mm. */
const TOUCH = 1e-3;

/** The pieces of a whole pad, and the box round them in the first pad's frame. */
interface Field {
  box: Box;
  pieces: PadInfo[];
}

/** The whole pad that each piece of one belongs to. A pad that is drawn in one piece is missing. */
const piecesOf = once((pads: readonly PadInfo[]): ReadonlyMap<PadInfo, PadInfo> => {
  const drawn = pads.filter(
    ({ number, type, shape }) => number !== "" && type === "smd" && /^(?:round)?rect$/.test(shape),
  );
  const alike = groupBy(drawn, ({ number, net = "", angle, layers }) =>
    JSON.stringify([number, net, ((angle % 180) + 180) % 180, layers.filter(isCopper)]),
  );
  const wholes = new Map<PadInfo, PadInfo>();
  for (const own of alike.values())
    for (const { box, pieces } of own.length > 1 ? fieldsOf(own) : []) {
      const first = pieces[0]!;
      const whole: PadInfo = {
        ...first,
        at: onBoard([0, 0], own[0]!.angle, centreOf(box)),
        size: [box.x2 - box.x1, box.y2 - box.y1],
        box: boxOf(pieces.flatMap((piece) => boxCorners(piece.box))),
      };
      if (pieces.length > 1) for (const piece of pieces) wholes.set(piece, whole);
    }
  return wholes;
});

/** Joins those that touch and make up a rectangle: no pad is wider than its copper, such as one with fingers. */
function fieldsOf(pads: readonly PadInfo[]): Field[] {
  // Some may be turned by 180° against the others.
  const { angle } = pads[0]!;
  const single = pads.map((pad): Field => {
    const [x, y] = onBoard([0, 0], -angle, pad.at);
    const [w, h] = pad.size;
    return { box: { x1: x - w / 2, y1: y - h / 2, x2: x + w / 2, y2: y + h / 2 }, pieces: [pad] };
  });
  // Column by column, so that each is whole before it meets the next.
  single.sort(({ box: a }, { box: b }) => (Math.abs(a.x1 - b.x1) > TOUCH ? a.x1 - b.x1 : a.y1 - b.y1));
  const fields: Field[] = [];
  for (let field of single) {
    for (;;) {
      const i = fields.findIndex(({ box }) => makesRectangle(box, field.box));
      if (i < 0) break;
      const [other] = fields.splice(i, 1) as [Field];
      field = {
        box: boxOf([...boxCorners(other.box), ...boxCorners(field.box)]),
        pieces: [...other.pieces, ...field.pieces],
      };
    }
    fields.push(field);
  }
  return fields;
}

function makesRectangle(a: Box, b: Box): boolean {
  const same = (one: number, other: number) => Math.abs(one - other) <= TOUCH;
  const isIn = (inner: Box, { x1, y1, x2, y2 }: Box) =>
    inner.x1 >= x1 - TOUCH && inner.y1 >= y1 - TOUCH && inner.x2 <= x2 + TOUCH && inner.y2 <= y2 + TOUCH;
  if (isIn(a, b) || isIn(b, a)) return true;
  const inLine = (same(a.x1, b.x1) && same(a.x2, b.x2)) || (same(a.y1, b.y1) && same(a.y2, b.y2));
  return inLine && boxesMeet(grow(a, TOUCH), b);
}

/** The whole pad that a pad is a piece of, mostly itself. */
export const wholePad = (pad: PadInfo, { pads }: Pick<FootprintInfo, "pads">): PadInfo =>
  piecesOf(pads).get(pad) ?? pad;

/** A footprint's pads, each whole. */
export const wholePads = (footprint: Pick<FootprintInfo, "pads">): PadInfo[] => [
  ...new Set(footprint.pads.map((pad) => wholePad(pad, footprint))),
];

/** That of a custom pad is its box's: its sizes are only those of its anchor. */
export const padArea = ({ shape, size: [w, h], box }: PadInfo): number => (shape === "custom" ? areaOf(box) : w * h);

const leastOf = once((pads: readonly PadInfo[]) => Math.min(...pads.map(padArea)));

/** Whether it is the large pad under a small chip, or a piece of it, among pins of a quarter of its size or less. */
export function isExposed(pad: PadInfo, footprint: Pick<FootprintInfo, "pads">): boolean {
  const { pads } = footprint;
  const whole = wholePad(pad, footprint);
  const area = padArea(whole);
  // That of most pads is told without looking at the others.
  if (area < 4 * leastOf(pads)) return false;
  const others = pads.filter((other) => wholePad(other, footprint) !== whole);
  const pins = others.filter((pin) => 4 * padArea(pin) <= area);
  return pins.length >= 4 && 2 * pins.length > others.length;
}
