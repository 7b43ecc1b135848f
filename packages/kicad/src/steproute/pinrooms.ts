// The room between chips' pins and the capacitors beside them that are still to be joined. Only a short track is of use
// there, and whoever runs between the two first leaves it a long way round: whichever step that is.

import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { greatest, groupBy } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import type { BoardFile } from "../board.js";
import { boxOf } from "../geometry.js";
import { strip } from "../route/areas.js";
import { segmentShape } from "../route/distance.js";
import { PIN_NECK } from "../route/neck.js";
import { type BoardPad, padsOf } from "../route/pads.js";
import { SpatialIndex } from "../spatial.js";
import { bareOn } from "./escapes.js";
import { isCapacitor } from "./pincap.js";
import type { FilledArea, RouteStepSpec } from "./types.js";

/** How much longer a track of another net counts that runs across one, in mm. */
const ACROSS = 24;
/** How far it reaches to both sides of the track, in widths of the pin. */
const BESIDE = 0.75;
/** The most that a track's length counts times there: a grid keeps bytes. */
const MOST = 200;

/** Those of nets that a step doesn't draw itself. */
export function pinRooms(board: BoardFile, { nets }: Pick<RouteStepSpec, "nets">): FilledArea[] {
  const isBare = bareOn(board);
  const isBarred = barredOn(board);
  const pads = padsOf(board).filter(({ net }) => net !== null && !isGround(net) && !nets.includes(net));
  return [...groupBy(pads, ({ net }) => net!)].flatMap(([net, own]) => {
    const capacitors = own.filter(({ ref }) => isCapacitor(ref));
    const pins = capacitors.length > 0 ? own.filter((pad) => isIc(pad.ref) && !pad.exposed && isBare(pad)) : [];
    return pins.flatMap((pin) => {
      const capacitor = nearestTo(pin, capacitors);
      if (!capacitor || isBarred(pin, capacitor)) return [];
      const reach = BESIDE * pin.narrow;
      const polygon = strip(pin.at, capacitor.at, reach);
      const cost = Math.min(MOST, 1 + ACROSS / (2 * reach));
      return pin.layers
        .filter((layer) => capacitor.layers.includes(layer))
        .map((layer) => ({ net, layer, polygon, box: boxOf(polygon), cost }));
    });
  });
}

/** Tells whether pads of other nets stand between two: no short track leads from one to the other. */
function barredOn(board: BoardFile): (from: BoardPad, to: BoardPad) => boolean {
  const all = new SpatialIndex<BoardPad>();
  for (const pad of padsOf(board)) all.add(pad, pad.box, pad.layers);
  return (from, to) =>
    from.layers.some((layer) =>
      all.someMeets(
        boxOf([from.at, to.at]),
        layer,
        ({ net, shape }) => net !== from.net && segmentShape(from.at, to.at, shape) === 0,
      ),
    );
}

/** The capacitor that a short track can join to a pin. */
function nearestTo(pin: BoardPad, capacitors: readonly BoardPad[]): BoardPad | undefined {
  const near = capacitors.filter(({ at }) => distance(at, pin.at) <= PIN_NECK);
  return greatest(near, ({ at }) => -distance(at, pin.at));
}
