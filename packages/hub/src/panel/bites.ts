// Mouse bites that are drilled into the boards' copper. KiCad's DRC tells of those only where the project's severities
// let it, so the panel's copper is measured too.

import { type BoardFile, shapeDistance } from "@gavrovesk/kicad/board";
import { lineDist } from "@gavrovesk/kicad/connectivity";
import { drawnCopper } from "@gavrovesk/kicad/em";
import { boxOf, holes, tracks } from "@gavrovesk/kicad/geometry";
import { padsOf } from "@gavrovesk/kicad/route";
import { EVERY_LAYER, SpatialIndex } from "@gavrovesk/kicad/spatial";
import { type Box, grow } from "@gavrovesk/protocol/box";
import { sortedNames } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import type { FabFinding } from "@gavrovesk/protocol/wire/fab";
import { fewOf, firstOf, veskFinding } from "../fab/rules.js";
import { isBite, isKikitFeature } from "./copies.js";
import { bittenIn, type DrcReport } from "./drc.js";
import { BITTEN } from "./tabs.js";

/** A hole that reaches less far into copper, in mm, only touches it. */
const TOUCH = 0.001;

/** `report` is KiCad's of the panel, where there is one. */
export function checkBites(panel: BoardFile, report: DrcReport | null): FabFinding[] {
  const what = sortedNames(new Set([...drilledCopper(panel), ...(report ? bittenIn(report) : [])]));
  if (what.length === 0) return [];
  const text = `Mouse bites are drilled into copper, or too near to it: ${firstOf(what, 8)}. Place the tabs elsewhere.`;
  return [veskFinding(BITTEN, "drc", "error", text, `Mouse bites in copper: ${fewOf(what)}`)];
}

/** The parts whose copper they hit, or that it is a track, a via or a drawing. */
function drilledCopper(panel: BoardFile): string[] {
  const found = holes(panel.footprints().filter(isBite));
  if (found.length === 0) return [];
  const bites = new SpatialIndex<(typeof found)[number]>();
  for (const bite of found) bites.add(bite, grow(boxOf([bite.at]), bite.drill / 2), [EVERY_LAYER]);
  const isDrilled = (copper: Box, offCopper: (at: Point) => number) =>
    bites.query(copper, null).some(({ at, drill }) => offCopper(at) < drill / 2 - TOUCH);
  const pads = padsOf(panel).filter(
    ({ ref, type, drill, narrow, layers, shape, box }) =>
      !isKikitFeature({ reference: ref }) &&
      layers.length > 0 &&
      // Nothing is left of a hole's copper that is no wider than the hole.
      !(type === "np_thru_hole" && narrow <= drill) &&
      isDrilled(box, (at) => shapeDistance(shape, at)),
  );
  const lines = tracks(panel).filter(({ points, width }) =>
    isDrilled(grow(boxOf(points), width / 2), (at) => lineDist(at, points) - width / 2),
  );
  const drawings = [undefined, ...panel.footprints()].flatMap((part) =>
    drawnCopper(panel, part).some(({ ring: pts }) =>
      isDrilled(boxOf(pts), (at) => shapeDistance({ parts: [{ pts, radius: 0 }] }, at)),
    )
      ? (part?.reference ?? "drawing")
      : [],
  );
  return [...drawings, ...pads.map(({ ref }) => ref), ...lines.map(({ kind }) => (kind === "via" ? "via" : "track"))];
}
