// What the plan says of holes and of places that are to stay free, against the board: only that is made (LW-304).

import { type BoardFile, copperLayers, expandLayers } from "@gavrovesk/kicad/board";
import { boxOf, pointInPolygon, type RuleArea } from "@gavrovesk/kicad/geometry";
import { boxCorners, centreOf } from "@gavrovesk/protocol/box";
import { distance, type Point } from "@gavrovesk/protocol/point";
import type { MountHole } from "../edges.js";
import type { EdgeItem, LayoutRecord } from "../model.js";
import type { Verdicts } from "./verdicts.js";
import { figure } from "./words.js";

type Shape = NonNullable<EdgeItem["shape"]>;

/**
 * The two checks are independent, so one planned item can get a verdict for its screw size and
 * another for its free place. A planned hole that has no counterpart of the same ref on the board
 * is not told here.
 */
export function plannedRooms(
  out: Verdicts,
  board: BoardFile,
  { edges }: Pick<LayoutRecord, "edges">,
  areas: readonly RuleArea[],
  holes: readonly MountHole[],
): void {
  for (const { id, shape, hole } of edges) {
    const drilled = holes.find(({ ref }) => ref === id);
    // A drilled hole that fits no known screw has a null size and so differs from any planned one;
    // the message therefore gives its width.
    if (hole && drilled && drilled.size !== hole.size)
      out.hit(
        "LW-304",
        id,
        `${id} is planned for ${hole.size} screws, and its hole is ${figure(drilled.drill)} mm wide.`,
        {
          about: "screw",
          names: [hole.size],
          at: drilled.at,
        },
      );
    // The test for points has to come before isKept, which works out corners from them.
    if (!shape || shape.points.length === 0 || isKept(board, shape, areas)) continue;
    out.hit(
      "LW-304",
      id,
      `${id} is to stay free by the plan, and no rule area on the board keeps anything out of there.`,
      {
        about: "free",
        names: ["not on the board"],
        at: cornersOf(shape)[0]!,
        call: `pcb_edit keepout {id: "${id}", ${placeOf(shape)}${shape.layers.length > 0 ? `, layers: ${JSON.stringify(shape.layers)}` : ""}}`,
      },
    );
  }
}

/** A rectangle may be given by two corners, a circle by its middle and a point on it. */
function cornersOf({ kind, points }: Shape): Point[] {
  // A polygon of one or two points has no area of its own and is taken as the box round them.
  if (kind === "polygon" && points.length > 2) return points;
  const [a, b] = points as [Point, Point?];
  if (kind !== "circle" || !b) return boxCorners(boxOf(points));
  // The corners are those of the square inside the circle, so that they lie on it: with r 2 mm
  // round (10, 10) they are at 8.586 and 11.414 on each axis.
  const r = distance(a, b) * Math.SQRT1_2;
  return boxCorners({ x1: a[0] - r, y1: a[1] - r, x2: a[0] + r, y2: a[1] + r });
}

/** A shape's corners are looked for so far inside it, as a share of the way to its middle. */
const INSIDE = 0.05;

function isKept(board: BoardFile, shape: Shape, areas: readonly RuleArea[]): boolean {
  const all = copperLayers(board.layers.copper);
  const corners = cornersOf(shape);
  const middle = centreOf(boxOf(corners));
  // Moving inwards keeps an area drawn exactly like the shape from failing on its own boundary. A
  // 10 mm square from (0, 0) is tested at (0.25, 0.25) and its three counterparts.
  const spots = corners.map(([x, y]): Point => [x + INSIDE * (middle[0] - x), y + INSIDE * (middle[1] - y)]);
  // A shape without layers has to be kept on every copper layer. Different areas may cover
  // different corners, and only the corners are tested.
  return (shape.layers.length > 0 ? shape.layers : all).every((layer) => {
    const on = areas.filter(({ layers }) => expandLayers(layers).includes(layer));
    return spots.every((spot) => on.some(({ points }) => pointInPolygon(spot, points)));
  });
}

function placeOf(shape: Shape): string {
  const told = ([x, y]: Point) => `[${figure(x, 3)}, ${figure(y, 3)}]`;
  const [a, b] = shape.points as [Point, Point?];
  // The cases are split as in cornersOf, but a circle is given with its full radius, since this
  // text is for drawing it.
  if (shape.kind === "circle" && b) return `circle: {at: ${told(a)}, r: ${figure(distance(a, b), 3)}}`;
  if (shape.kind === "polygon" && shape.points.length > 2) return `polygon: [${shape.points.map(told).join(", ")}]`;
  const { x1, y1, x2, y2 } = boxOf(shape.points);
  return `rect: {at: ${told([x1, y1])}, size: ${told([x2 - x1, y2 - y1])}}`;
}
