// Small surface-mount pads over the holes of vias, into which their solder runs. KiCad's DRC says nothing of them.

import { type BoardFile, expandLayers, padShape, shapeDistance } from "@gavrovesk/kicad/board";
import { childrenOf, glance } from "@gavrovesk/kicad/cst";
import { boxOf, viaAsks } from "@gavrovesk/kicad/geometry";
import { acrossPad, type CopperItem, copperItems, isExposed, wholePad } from "@gavrovesk/kicad/route";
import { SpatialIndex } from "@gavrovesk/kicad/spatial";
import { grow } from "@gavrovesk/protocol/box";
import { groupBy } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { rule } from "./rules.js";

export interface DrainedPad {
  ref: string;
  pad: string;
  /** The via's place. */
  at: Point;
}

/** The vias that are not ordered filled. */
export function openVias(board: BoardFile): CopperItem[] {
  const isFilled = viaAsks(board, "filling");
  return copperItems(board).filter(({ kind, node }) => kind === "via" && !isFilled(glance(node)));
}

/** The pads, but for large ones that vias lead the heat from; of some parts only, where they are named. */
export function drainedPads(board: BoardFile, vias = openVias(board), refs?: ReadonlySet<string>): DrainedPad[] {
  const least = rule("LW-611").params.pad;
  return [...groupBy(viasOnPads(board, vias, refs), (each) => each.via)].flatMap(([via, pads]) => {
    const isWide = ({ pad, part }: (typeof pads)[number]) =>
      acrossPad(wholePad(pad, part)) >= least || isExposed(pad, part);
    const isThermal = pads.some((each) => isWide(each) && (each.pad.net ?? null) === via.net);
    const small = pads.find((each) => each.pad.number !== "" && !isWide(each));
    if (isThermal || !small) return [];
    return { ref: small.part.reference, pad: small.pad.number, at: via.points[0]! };
  });
}

/** Each via with each surface-mount pad that its hole reaches: solder doesn't flow into a ring. */
function viasOnPads(board: BoardFile, vias: readonly CopperItem[], refs?: ReadonlySet<string>) {
  const index = new SpatialIndex<CopperItem>();
  for (const via of vias) index.add(via, grow(boxOf(via.points), via.width / 2), via.layers);
  return board.footprints().flatMap((part) => {
    if (refs && !refs.has(part.reference)) return [];
    let nodes: ReturnType<typeof childrenOf> | undefined;
    return part.pads.flatMap((pad, i) => {
      // Most pads have no via near, and their shapes are never read.
      const near = pad.type === "smd" ? index.query(pad.box, null) : [];
      if (near.length === 0) return [];
      nodes ??= childrenOf(glance(part.node), "pad");
      const shape = padShape(part, nodes[i]!);
      const layers = expandLayers(pad.layers);
      return near
        .filter((via) => via.layers.some((layer) => layers.includes(layer)))
        .filter((via) => shapeDistance(shape, via.points[0]!) < via.drill / 2 - 1e-6)
        .map((via) => ({ via, pad, part }));
    });
  });
}
