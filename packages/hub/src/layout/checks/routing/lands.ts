// The pads and vias of a net. What happens on them is no fault of the net's tracks: a corner in a pad is covered by it,
// and the hole that a plane leaves round a via is there for the net itself.

import { type BoardFile, type CopperShape, shapeDistance } from "@gavrovesk/kicad/board";
import type { NetCopper } from "@gavrovesk/kicad/netpath";
import { boxOfShape, padsOf } from "@gavrovesk/kicad/route";
import { SpatialIndex } from "@gavrovesk/kicad/spatial";
import { once } from "@gavrovesk/kicad/util";
import type { Box } from "@gavrovesk/protocol/box";
import { groupBy } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { copperByNet } from "../survey.js";
import { planeGap } from "./planes.js";

export interface Lands {
  /** Whether a point on a layer lies on one of them, or within `margin` mm of it. */
  hold(point: Point, layer: string, margin?: number): boolean;
  /** Whether planes may be cut out at a point for one of them that is drilled. */
  cutOut(point: Point): boolean;
}

interface Land {
  shape: CopperShape;
  box: Box;
  layers: readonly string[];
  isDrilled: boolean;
}

/** A launch reaches so many times its pad's or via's size from the centre. */
const LAUNCH = 1.5;
/**
 * Beyond a pad that is much longer than broad it reaches only so far, in mm: an edge
 * connector's would take half a line.
 */
const PAST_LONG = 1.5;

const isByLand = (place: Point, land: Point, size: number): boolean => distance(place, land) < LAUNCH * size;

/** Whether a place on a line belongs to the launch at one of its pads or vias, whose impedance is not the line's. */
export const isLaunch = ({ pads, vias }: Pick<NetCopper, "pads" | "vias">, place: Point, layer: string): boolean =>
  pads.some(
    ({ at, size, shape, layers }) =>
      layers.includes(layer) &&
      // A drawn pad's size is only that of its anchor.
      (shapeDistance(shape, place) === 0 ||
        (isByLand(place, at, Math.max(...size)) &&
          shapeDistance(shape, place) < Math.max(PAST_LONG, Math.min(...size)))),
  ) || vias.some(({ points, width }) => isByLand(place, points[0]!, width));

/** Each net's pads with the shape of their copper. */
export const padCopper = once((board: BoardFile) => groupBy(padsOf(board), ({ net }) => net));

export function landsOf(board: BoardFile, ...nets: string[]): Lands {
  const all = nets.flatMap((net): Land[] => [
    ...(padCopper(board).get(net) ?? []).map((pad) => ({ ...pad, isDrilled: pad.hole !== null })),
    ...(copperByNet(board).get(net) ?? []).flatMap(({ kind, points, width, layers }) => {
      if (kind !== "via") return [];
      const shape = { parts: [{ pts: [points[0]!], radius: width / 2 }] };
      return { shape, box: boxOfShape(shape), layers, isDrilled: true };
    }),
  ]);
  // Ground has thousands of them.
  const lands = new SpatialIndex<Land>();
  for (const land of all) lands.add(land, land.box, land.layers);
  const gap = planeGap(board);
  return {
    hold: (point, layer, margin = 0) =>
      lands.near(point, margin, layer).some(({ shape }) => shapeDistance(shape, point) <= margin),
    cutOut: (point) =>
      lands.near(point, gap, null).some(({ isDrilled, shape }) => isDrilled && shapeDistance(shape, point) <= gap),
  };
}
