// Finds exposed pads that thermal spokes join to their pours. Most of KiCad's footprints ask for a solid joint there;
// the others leave it to the zone, whose spokes are for pads that an iron must heat.

import { type BoardFile, expandLayers, type FootprintInfo, padShape } from "@gavrovesk/kicad/board";
import { atomsOf, child, childrenOf, firstOf, glance } from "@gavrovesk/kicad/cst";
import { unionArea } from "@gavrovesk/kicad/geometry";
import { boxOfShape, padArea, segmentShape } from "@gavrovesk/kicad/route";
import { fillHolds, someEdge } from "@gavrovesk/kicad/spatial";
import { type Pour, poursOf } from "@gavrovesk/kicad/zones";
import { areaOf, boxCorners } from "@gavrovesk/protocol/box";
import { unique } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";

/** How KiCad writes a pad's or footprint's own joint to zones; the zone decides where there is none. */
const THERMAL = "1";
const INHERITED = "-1";
/** Copper that reaches beyond the pad by less of its area, between other nets', has nowhere to lead heat to. */
const SCRAP = 0.25;

/**
 * The layers on which this is so of the exposed pad, which is the footprint's largest of this number: a lead may share
 * it. One with thermal vias has a pad on the other side of the board, too.
 */
export function spokedLayers(board: BoardFile, footprint: FootprintInfo, number: string): string[] {
  const node = glance(footprint.node);
  const lists = childrenOf(node, "pad");
  const areas = footprint.pads.map((pad) => (pad.number === number && pad.type === "smd" ? padArea(pad) : 0));
  const largest = Math.max(...areas);
  const layers = footprint.pads.flatMap((pad, i) => {
    // It may be drawn in pieces.
    if (areas[i]! === 0 || areas[i]! < largest / 2 || !pad.net) return [];
    const own = [lists[i]!, node].map((list) => firstOf(list, "zone_connect") ?? INHERITED);
    const joint = own.find((each) => each !== INHERITED);
    const shape = padShape(footprint, lists[i]!);
    const box = boxOfShape(shape);
    const isSpoked = (pour: Pour) => (joint === undefined ? hasSpokes(pour) : joint === THERMAL);
    const isSpoke = (polygon: Point[]) =>
      someEdge(polygon, box, (a, b) => segmentShape(a, b, shape) === 0) &&
      unionArea([polygon, boxCorners(box)]) - areaOf(box) > SCRAP * areaOf(box);
    const pours = poursOf(board, pad.net);
    // A spoke runs on into its pad, while a solid fill covers that, also where it lies over one with spokes.
    return expandLayers(pad.layers).filter((layer) => {
      const polygons = (those: readonly Pour[]) => those.flatMap(({ fills }) => fills.get(layer) ?? []);
      const isSolid = polygons(pours.filter((pour) => !isSpoked(pour))).some((each) => fillHolds(each, pad.at));
      return !isSolid && polygons(pours.filter(isSpoked)).some(isSpoke);
    });
  });
  return unique(layers);
}

const hasSpokes = ({ node }: Pour): boolean => atomsOf(child(glance(node), "connect_pads")).length === 0;
