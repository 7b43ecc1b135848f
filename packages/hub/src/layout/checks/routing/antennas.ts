// The lines to antennas, and the room without ground that an antenna's footprint brings, or that is drawn round it on
// the board. Its maker leads the feed through there without a plane, so that no rule may ask for one.

import { type BoardFile, expandLayers, type FootprintInfo } from "@gavrovesk/kicad/board";
import { pointInPolygon, type RuleArea, ruleAreas } from "@gavrovesk/kicad/geometry";
import { once } from "@gavrovesk/kicad/util";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import type { Point } from "@gavrovesk/protocol/point";
import { isAntennaPart } from "@gavrovesk/protocol/sim";

export interface WayToAntenna {
  /** Those with two pads from the antenna to the first part with more, and those beside them. */
  parts: ReadonlySet<string>;
  /** Of the lines between them, the one to that part among them. */
  nets: ReadonlySet<string>;
}

export function wayTo(antenna: FootprintInfo, footprints: readonly FootprintInfo[]): WayToAntenna {
  const netsOf = ({ pads }: FootprintInfo) => pads.flatMap(({ net }) => (net && !isGround(net) ? net : []));
  const parts = new Set<string>();
  const nets = new Set(netsOf(antenna));
  // Nets that are met on the way are walked too.
  for (const net of nets) {
    const on = footprints.filter((part) => part !== antenna && netsOf(part).includes(net));
    const small = on.filter(({ pads }) => pads.length === 2);
    for (const part of small) {
      parts.add(part.reference);
      if (small.length === on.length) for (const next of netsOf(part)) nets.add(next);
    }
  }
  return { parts, nets };
}

const rooms = once((board: BoardFile) => {
  const footprints = board.footprints();
  return footprints.flatMap((part) => {
    const { reference: ref, value, libId: footprint } = part;
    if (!isAntennaPart({ ref, value, footprint })) return [];
    const isRound = ({ points }: RuleArea) => part.pads.some(({ at }) => pointInPolygon(at, points));
    const areas = ruleAreas(board, [part]).filter((area) => area.no.pour && (area.ref !== null || isRound(area)));
    if (areas.length === 0) return [];
    const { nets } = wayTo(part, footprints);
    return areas.map(({ layers, points }) => ({ ref, nets, layers: expandLayers(layers), points }));
  });
});

/** The antenna that some of the nets lead to, if its room keeps a layer's pours off a place; else undefined. */
export const antennaRoomAt = (
  board: BoardFile,
  layer: string,
  at: Point,
  nets: readonly string[],
): string | undefined =>
  rooms(board).find(
    (room) => room.layers.includes(layer) && nets.some((net) => room.nets.has(net)) && pointInPolygon(at, room.points),
  )?.ref;
