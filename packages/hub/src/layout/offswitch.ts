// What a converter measures its output by is to run away from switch nodes, whose edges it would take for the output's.

import { type BoardFile, copperLayers } from "@gavrovesk/kicad/board";
import type { QuietPads } from "@gavrovesk/kicad/steproute";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc } from "@gavrovesk/protocol/kicad/refs";
import { unique } from "@gavrovesk/protocol/lists";
import type { CopperSettings } from "../design/copper/types.js";
import { referenceLayers } from "./checks/routing/planes.js";
import { padName, padsByNet } from "./checks/survey.js";
import { CARRYING } from "./ipc.js";
import { rule } from "./rules.js";
import { isFeedback } from "./taps.js";

/** The pads of dividers at feedback pins, and the pins alone where they measure a supply; null for none. */
export function feedbackPads(board: BoardFile, { geometry }: Pick<CopperSettings, "geometry">): QuietPads | null {
  const from = board.netNames().filter((net) => geometry(net).kind === "switching");
  const padsOn = (net: string) => padsByNet(board).get(net) ?? [];
  const converters = new Set(from.flatMap(padsOn).flatMap(({ part }) => (isIc(part.reference) ? part : [])));
  const pins = [...converters].flatMap(({ reference, pads }) =>
    pads.flatMap((pad) => {
      const { net, number } = pad;
      return net && !isGround(net) && isFeedback(pad) ? { net, name: `${reference}.${number}` } : [];
    }),
  );
  if (pins.length === 0) return null;
  const isSupply = ({ net }: { net: string }) => CARRYING.includes(geometry(net).kind ?? "signal");
  const nets = unique(pins.flatMap((pin) => (isSupply(pin) ? [] : pin.net)));
  const ends = [...pins.flatMap((pin) => (isSupply(pin) ? pin.name : [])), ...nets.flatMap(padsOn).map(padName)];
  const layers = copperLayers(board.layers.copper);
  const heard = new Map(layers.map((layer) => [layer, [layer, ...referenceLayers(layers, layer)]]));
  return { ends, nets, from, keep: rule("LW-508").params.min, heard };
}
