// Where a board's own drawing leaves the solder mask open: for a contact with the case, a heat sink or more solder. The
// copper there is bare, and a track of another net beside it is soon bridged.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { obstacles, type Placed, shapeGap } from "@gavrovesk/kicad/route";
import { type Drawing, drawingsOn } from "@gavrovesk/kicad/route/drawings";
import { fillHolds } from "@gavrovesk/kicad/spatial";
import { pours } from "@gavrovesk/kicad/zones";
import { centreOf } from "@gavrovesk/protocol/box";
import { unique } from "@gavrovesk/protocol/lists";
import type { BoardSide } from "./model.js";

const SIDES = { front: ["F.Mask", "F.Cu"], back: ["B.Mask", "B.Cu"] } as const;

export const openingsOn = (board: BoardFile, side: BoardSide): Drawing[] =>
  drawingsOn(board, null, [SIDES[side][0]]).filter(
    ({ kind, shape }) => kind === "shape" && shape.parts.some(({ pts }) => pts.length > 2),
  );

/** What the router keeps off: openings in which copper lies bare, for all nets but those of that copper. */
export const bareFields = (board: BoardFile): Placed[] =>
  (["front", "back"] as const).flatMap((side) =>
    openingsOn(board, side).flatMap((opening): Placed[] => {
      const [mask, layer] = SIDES[side];
      const joins = bareNets(board, opening, layer);
      const [at] = opening.shape.parts[0]!.pts;
      const label = `opening in ${mask} over ${joins.join(", ")}`;
      const field = {
        kind: "keepout",
        net: null,
        label,
        at: at!,
        blocks: { tracks: true, vias: true },
        smd: null,
      } as const;
      return joins.length > 0
        ? [{ obstacle: { ...field, shape: opening.shape, box: opening.box, joins }, layers: [layer] }]
        : [];
    }),
  );

function bareNets(board: BoardFile, { shape, box }: Drawing, layer: string): string[] {
  const places = [centreOf(box), ...shape.parts.flatMap(({ pts }) => pts)];
  const poured = pours(board).filter(({ fills }) =>
    fills.get(layer)?.some((fill) => places.some((at) => fillHolds(fill, at))),
  );
  const items = obstacles(board)
    .near(box, layer)
    .filter((item) => item.kind !== "hole" && shapeGap(item.shape, shape) === 0);
  return unique([...poured, ...items].flatMap(({ net }) => net ?? []));
}
