// Where on its pad a track may end: in the middle, if it has its clearances there. They are also looked for beside what
// parts draw in copper onto their own pads, as printed antennas do. KiCad has that on no net, and takes a track that
// touches it for a short.

import { type Box, grow } from "@gavrovesk/protocol/box";
import { greatest, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { type BoardFile, shapeDistance } from "../board.js";
import { boxOfShape, shapeGap } from "../route/distance.js";
import { drawnOnto, drawnOntoPads, Obstacles, type Placed } from "../route/obstacles.js";
import { padsOf } from "../route/pads.js";
import { cellsIn, roundPoint } from "../route/points.js";
import { type Searched, Surroundings } from "../route/search.js";
import { ONTO } from "../route/tracks.js";
import type { ConnectionEnd } from "./types.js";

/** How closely a pad is looked over for a place to end on, in mm. */
const LOOK = 0.05;

/** An end on that part of its pad where a track has its clearances; null where it has them nowhere. */
export function clearEnd(
  end: ConnectionEnd,
  obstacles: Obstacles,
  track: Searched,
  layers: readonly string[],
): ConnectionEnd | null {
  const { at, shape, onto } = end;
  if (!shape || onto) return end;
  const before = Math.max(0, track.width / 2 - ONTO);
  const box = boxOfShape(shape);
  const around = layers
    .filter((layer) => end.layers.includes(layer))
    .map((layer) => new Surroundings(obstacles, track, grow(box, before), layer, LOOK));
  const isClear = (point: Point) => around.some((on) => on.isClear(point, point));
  if (around.length === 0 || isClear(at)) return end;
  const nearest = (within: Box, reach: number, isClear: (point: Point) => boolean) => {
    const places = cellsIn(within, at, LOOK).map(([i, j]) => roundPoint([at[0] + i * LOOK, at[1] + j * LOOK]));
    const clear = places.filter((point) => shapeDistance(shape, point) <= reach && isClear(point));
    return greatest(clear, (point) => -distance(point, at));
  };
  // What is drawn onto a small pad leaves a wide track no place on that: its round end reaches there.
  const isDrawnOn = ({ obstacles }: Surroundings) =>
    obstacles.some((obstacle) => obstacle.kind === "drawing" && shapeGap(obstacle.shape, shape) === 0);
  const isWide = (point: Point) => around.some((on) => on.isClear(point, point, []));
  const best =
    nearest(box, 0, isClear) ?? (around.some(isDrawnOn) ? nearest(grow(box, before), before, isWide) : undefined);
  return best ? { ...end, at: best, onto: "zone" } : null;
}

/** What parts draw onto their pads of some nets, where the tracks to all of these have a place to end beside it. */
export function drawnBesideEnds(
  board: BoardFile,
  nets: readonly string[],
  trackTo: (end: ConnectionEnd, net: string) => Searched,
  layers: readonly string[],
): Placed[] {
  const drawn = drawnOntoPads(board).filter(({ obstacle }) => obstacle.joins!.some((net) => nets.includes(net)));
  return unique(drawn.flatMap(({ obstacle }) => obstacle.ref ?? [])).flatMap((reference) => {
    const own = drawnOnto(board, reference).flatMap(({ obstacle: { joins, ...bare }, layers }) =>
      joins!.some((net) => nets.includes(net)) ? { obstacle: bare, layers } : [],
    );
    if (own.length === 0) return [];
    const around = new Obstacles();
    for (const { obstacle, layers } of own) around.add(obstacle, layers);
    const hasEnd = padsOf(board).every((pad) => {
      const { ref, number, net } = pad;
      if (ref !== reference || net === null || !nets.includes(net)) return true;
      const end = { name: `${ref}.${number}`, ...pad };
      return clearEnd(end, around, trackTo(end, net), layers) !== null;
    });
    return hasEnd ? own : [];
  });
}
