// Finds pins out of which no track leads past the parts beside them, before anything is drawn.

import { boxesMeet, grow } from "@gavrovesk/protocol/box";
import { groupBy, unique } from "@gavrovesk/protocol/lists";
import { type BoardFile, shapeDistance } from "../board.js";
import { boardOutline } from "../geometry.js";
import { type ClearanceRules, obstacles } from "../route/obstacles.js";
import { type BoardPad, padsOf } from "../route/pads.js";
import { dropsBy, escapesOf, LOOK, wayOf } from "./escapes.js";
import { connections, refOf } from "./open.js";
import type { RouteStepSpec } from "./types.js";

export interface WalledPin {
  /** As REF.PIN. */
  pin: string;
  net: string;
  /** The part without which it has a way. */
  by: string;
}

/** The pads of a part with fewer have ways out on several sides. */
const LEAST_PINS = 4;
/** How far beside a pin's straight way out a pad can bar it for a wide track, in mm. */
const BESIDE = 0.5;
/** How far off a part can wall a pin in, in mm. */
const NEAR = 3;

/** Those pins that some parts wall in; `specOf` tells how the tracks of some nets are drawn. */
export function walledPins(
  board: BoardFile,
  parts: readonly string[],
  specOf: (nets: string[]) => { spec: RouteStepSpec; rules: ClearanceRules },
): WalledPin[] {
  const outline = boardOutline(board).box;
  const placed = padsOf(board).filter(({ ref }) => parts.includes(ref));
  const waysOut = escapesOf(board, ({ length }) => length >= LEAST_PINS).filter(({ net, layer, box }) =>
    placed.some((pad) => pad.net !== net && pad.layers.includes(layer) && boxesMeet(pad.box, grow(box, BESIDE))),
  );
  if (!outline || waysOut.length === 0) return [];
  const { spec, rules } = specOf(unique(waysOut.map(({ net }) => net)));
  const pins = new Map(dropsBy(board, waysOut, spec, outline).map(({ net, a }) => [a.name, { net, at: a.at }]));
  // What a pour joins has none.
  const links = connections(board, spec, new Map()).flatMap((link) =>
    link.b ? [link, { ...link, a: link.b, b: link.a }] : [],
  );
  return [...groupBy(links, ({ a }) => a.name)].flatMap(([pin, own]): WalledPin[] => {
    const walled = pins.get(pin);
    if (!walled) return [];
    /** A search that has looked long enough has left the pin. */
    const isWalled = (gone?: string) => {
      const around = obstacles(board, gone === undefined ? undefined : new Set([gone]));
      return own.every((link) => {
        const found = wayOf(board, around, link, spec, rules, outline);
        return !found.ok && found.states < LOOK;
      });
    };
    if (!isWalled()) return [];
    const off = ({ shape }: BoardPad) => shapeDistance(shape, walled.at);
    const near = placed
      .filter((pad) => pad.ref !== refOf(pin) && off(pad) <= NEAR)
      .sort((one, other) => off(one) - off(other));
    const by = unique(near.map(({ ref }) => ref)).find((ref) => !isWalled(ref));
    return by === undefined ? [] : [{ pin, net: walled.net, by }];
  });
}
