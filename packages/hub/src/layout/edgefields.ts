// What the board's edge takes when it is milled. KiCad's DRC goes by the project's rule, which is 0.01 mm or none in
// many older projects, though no fab mills so exactly.

import { type BoardFile, copperLayers } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { type ClearanceRules, edgeObstacles, type Placed, padsOf } from "@gavrovesk/kicad/route";
import { boxesMeet, grow } from "@gavrovesk/protocol/box";
import { unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { fabs } from "../fab/registry.js";

/** The least that any fab keeps from copper to a milled edge, in mm. */
const LEAST = Math.min(...fabs().map(({ capabilities }) => capabilities.edge.routed));

/** The rules for a place that nobody named, which may be farther from the edge. */
export const offEdge = (rules: ClearanceRules): ClearanceRules =>
  rules.edge < LEAST ? { ...rules, edge: LEAST } : rules;

/** How long a piece of the edge is at most, beside which the nets of pads so near to it may lead, in mm. */
const PIECE = 1;

/** What the router keeps off where the project's rule from copper to the edge lets it come nearer than any fab mills. */
export function edgeFields(board: BoardFile, rule: number): Placed[] {
  if (rule >= LEAST) return [];
  const layers = copperLayers(board.layers.copper);
  const pads = padsOf(board).flatMap(({ net, box }) => (net === null ? [] : { net, near: grow(box, PIECE) }));
  return edgeObstacles(board).flatMap(({ obstacle }) => {
    const [a, b] = obstacle.shape.parts[0]!.pts as [Point, Point?];
    return pieces(a, b ?? a).map((pts): Placed => {
      const box = grow(boxOf(pts), LEAST);
      const joins = unique(pads.flatMap(({ net, near }) => (boxesMeet(near, box) ? net : [])));
      return {
        obstacle: { ...obstacle, kind: "keepout", shape: { parts: [{ pts, radius: LEAST }] }, box, joins },
        layers,
      };
    });
  });
}

function pieces(a: Point, b: Point): Point[][] {
  const count = Math.max(1, Math.ceil(distance(a, b) / PIECE));
  const at = (i: number): Point => [a[0] + ((b[0] - a[0]) * i) / count, a[1] + ((b[1] - a[1]) * i) / count];
  return Array.from({ length: count }, (_, i) => [at(i), at(i + 1)]);
}
