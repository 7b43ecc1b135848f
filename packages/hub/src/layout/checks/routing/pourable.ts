// How near to a line ground would come if it were poured on its layer, which has none yet: other lines beside it leave
// a pour no room.

import { type BoardFile, shapeDistance } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { type Obstacle, obstacles } from "@gavrovesk/kicad/route";
import { isUnpoured } from "@gavrovesk/kicad/zones";
import { grow } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { greatest, groupBy, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import type { SectionReport } from "@gavrovesk/protocol/wire/impedance";
import { chords, normalOf } from "../../../impedance/samples.js";
import { samples } from "./nets.js";

/** In mm. KiCad pours nothing narrower, unless a zone asks for it. */
const NARROWEST = 0.25;
const ALONG = 0.5;
const STEP = 0.05;
const ROUNDING = 1e-4;

const COPPER: ReadonlySet<Obstacle["kind"]> = new Set(["pad", "track", "via", "drawing"]);

export interface PouredSides {
  /** The gaps along the section's normal and against it, as they are over the greatest length; infinite for none. */
  sides: [number, number];
  /** The other nets whose copper keeps the pour farther off there. */
  inTheWay: string[];
}

/** `clearance` is what the pour keeps from all other copper, and `reach` how far off ground still counts. */
export function pouredSides(
  board: BoardFile,
  { layer, from, to, turns = [], w }: SectionReport,
  nets: readonly string[],
  { clearance, reach }: { clearance: number; reach: number },
): PouredSides {
  const need = clearance + NARROWEST / 2 - ROUNDING;
  const nearest = ([x, y]: Point, [nx, ny]: Point) => {
    const met: string[] = [];
    for (let gap = clearance; gap <= reach; gap += STEP) {
      const off = w / 2 + gap + NARROWEST / 2;
      const at: Point = [x + nx * off, y + ny * off];
      const near = obstacles(board)
        .near(grow(boxOf([at]), need), layer)
        .filter(({ shape }) => shapeDistance(shape, at) < need);
      if (near.some(({ kind }) => kind === "edge")) break;
      const inTheWay = near.filter(({ kind, net }) => COPPER.has(kind) && !isGround(net ?? ""));
      if (inTheWay.length === 0 && !isUnpoured(board, layer, at)) return { gap, met };
      met.push(...inTheWay.flatMap(({ net }) => (net === null || nets.includes(net) ? [] : net)));
    }
    return { gap: Number.POSITIVE_INFINITY, met };
  };
  const places = chords([from, ...turns, to]).flatMap(([a, b]) => {
    const length = distance(a, b);
    if (length === 0) return [];
    const [nx, ny] = normalOf([a, b]);
    return samples({ a, b, length }, ALONG).map((at) => [nearest(at, [nx, ny]), nearest(at, [-nx, -ny])] as const);
  });
  const alike = groupBy(places, (sides) => sides.map(({ gap }) => gap.toFixed(1)).join());
  const most = greatest([...alike.values()], ({ length }) => length) ?? [];
  const [left, right] = most[0] ?? [];
  return {
    sides: [left?.gap ?? clearance, right?.gap ?? clearance],
    inTheWay: unique(most.flatMap((sides) => sides.flatMap(({ met }) => met))),
  };
}
