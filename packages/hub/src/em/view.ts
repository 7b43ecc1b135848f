// A model as the 3D view draws it. Its copper may have far more points than a screen should get, so it is simplified.

import type { EmShape } from "@gavrovesk/kicad/em";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { signedArea, simplifyRing } from "@gavrovesk/kicad/polyclip";
import type { EmModelView } from "@gavrovesk/protocol/emmodel";
import type { RunnableModel } from "./job.js";

export type DrawnShape = Pick<EmShape, "layer" | "role" | "outer" | "holes">;

export const VIEW_VERTICES = 8000;
/** How far outlines may be off, in mm. Past the last, whole shapes are left out instead. */
const TOLERANCES = [0.01, 0.02, 0.04, 0.08, 0.16, 0.32];

export function modelView(model: RunnableModel, run: string | null): EmModelView {
  const copper = drawShapes(model.copper, VIEW_VERTICES);
  const isFeed = model.kind === "feed";
  return {
    kind: model.kind,
    run,
    subject: isFeed ? model.net : nameOf(model.antenna),
    origin: model.origin,
    footprint: model.footprint,
    layers: model.layers,
    plies: model.plies,
    floor: isFeed && model.floor ? { layer: model.floor.name, z: model.floor.z } : null,
    air: airOf(model),
    copper,
    vias: model.vias.map(({ at, radius, top, bottom, role }) => ({ at, radius, top, bottom, role })),
    ports: model.ports.map(({ pad, at, along, width, top, bottom }, i) => ({
      name: `P${i + 1}`,
      pad,
      at,
      along,
      width,
      top,
      bottom,
    })),
    drawn: { ...sizeOf(copper), of: sizeOf(model.copper) },
  };
}

/** The shapes with at most `budget` points in all, in their order. One is always kept, however large. */
export function drawShapes(shapes: readonly DrawnShape[], budget: number): DrawnShape[] {
  const at = (tolerance: number) => shapes.flatMap((shape) => simplified(shape, tolerance) ?? []);
  const fits = (drawn: readonly DrawnShape[]) => sizeOf(drawn).vertices <= budget;
  // The coarsest first: where even that is too much, as for a whole board, the others need not be tried.
  const coarsest = at(TOLERANCES.at(-1)!);
  if (!fits(coarsest)) return mostTelling(coarsest, budget);
  for (const tolerance of TOLERANCES.slice(0, -1)) {
    const drawn = at(tolerance);
    if (fits(drawn)) return drawn;
  }
  return coarsest;
}

/** The signal's copper before all other, then the largest. */
function mostTelling(drawn: readonly DrawnShape[], budget: number): DrawnShape[] {
  const ranked = drawn
    .map((shape) => ({ shape, isSignal: Number(shape.role === "signal"), area: Math.abs(signedArea(shape.outer)) }))
    .sort((a, b) => b.isSignal - a.isSignal || b.area - a.area);
  const kept = new Set<DrawnShape>();
  let vertices = 0;
  for (const { shape } of ranked) {
    if (kept.size > 0 && vertices + verticesOf(shape) > budget) continue;
    kept.add(shape);
    vertices += verticesOf(shape);
  }
  return drawn.filter((shape) => kept.has(shape));
}

export const verticesOf = ({ outer, holes }: DrawnShape): number =>
  holes.reduce((sum, hole) => sum + hole.length, outer.length);

export const nameOf = (antenna: { footprint: string } | { net: string }): string =>
  "footprint" in antenna ? antenna.footprint : antenna.net;

const sizeOf = (shapes: readonly DrawnShape[]) => ({
  shapes: shapes.length,
  vertices: shapes.reduce((sum, shape) => sum + verticesOf(shape), 0),
});

function simplified({ layer, role, outer, holes }: DrawnShape, tolerance: number): DrawnShape | null {
  const ring = simplifyRing(outer, tolerance);
  if (ring.length < 3) return null;
  const visible = holes
    .map((hole) => simplifyRing(hole, tolerance))
    .filter((hole) => hole.length >= 3 && Math.abs(signedArea(hole)) > 4 * tolerance ** 2);
  return { layer, role, outer: ring, holes: visible };
}

function airOf(model: RunnableModel): EmModelView["air"] {
  if (model.kind === "antenna") {
    const { clearance: _clearance, ...box } = model.box;
    return box;
  }
  const top = Math.max(0, ...model.plies.map((ply) => ply.top));
  const bottom = Math.min(0, ...model.plies.map((ply) => ply.bottom));
  return { ...boxOf(model.footprint), z1: bottom - model.air.below, z2: top + model.air.above };
}
