// The board far from an antenna. Its ground is part of the antenna, so none of it may be cut off; but its gaps and
// layers there are not felt. The copper of all layers is drawn as one plate, which turns hundreds of shapes into a few.

import { type Box, boxesMeet, centreOf, grow } from "@gavrovesk/protocol/box";
import { groupBy } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { boxOf } from "../geometry.js";
import { ringBox, ringInside, signedArea, simplifyRing } from "../polyclip.js";
import { boxHolds } from "../spatial.js";
import type { EmShape } from "./model.js";
import { type Barrel, coveredCells, inShape, ringsRound } from "./region.js";

/** How exact the plate's outline is, in mm. */
const CELL = 0.5;
/** It closes gaps of up to twice so many cells. */
const CLOSED = 2;
/** How far it reaches into the detailed part, whose ground it joins, in mm. */
const OVERLAP = 1;
/** A narrower rest of the board beyond the detailed part is drawn in detail too, in mm. */
const REST = 4;
/** The vias that join it to the other layers where the detailed part ends, in mm. */
const SEAM = { pitch: 5, radius: 0.4 };
/** The narrowest strip of ground that is joined there for itself, in mm. */
const STRIP = 0.2;

export interface Plated {
  /** On one layer. */
  plates: EmShape[];
  /** The vias that join them to the ground of the other layers. */
  seam: Barrel[];
  /** What is drawn as it is. */
  detail: Box;
}

/** The copper of all layers outside a box. Plates and holes smaller than `least` are left out. */
export function plateBeyond(box: Box, shapes: readonly EmShape[], board: Box, layer: string, least: number): Plated {
  const detail = widened(box, board);
  const plates = platesOf(shapes, board, grow(detail, -OVERLAP), layer, least);
  // Nothing but crumbs may lie beyond.
  if (plates.length === 0) return { plates, seam: [], detail: grow(board, OVERLAP) };
  return { plates, seam: seamOf(plates, shapes, grow(detail, -OVERLAP / 2)), detail };
}

/** Over narrow rests of the board beyond it. */
function widened({ x1, y1, x2, y2 }: Box, board: Box): Box {
  const end = grow(board, OVERLAP);
  return {
    x1: x1 - board.x1 < REST ? end.x1 : x1,
    y1: y1 - board.y1 < REST ? end.y1 : y1,
    x2: board.x2 - x2 < REST ? end.x2 : x2,
    y2: board.y2 - y2 < REST ? end.y2 : y2,
  };
}

function platesOf(shapes: readonly EmShape[], board: Box, bare: Box, layer: string, least: number): EmShape[] {
  const box = grow(board, CELL * (CLOSED + 1));
  const place = ([i, j]: Point): Point => [box.x1 + i * CELL, box.y1 + j * CELL];
  const cells = withoutGaps(coveredCells(box, CELL, shapes)).map((column, i) =>
    column.map((cell, j) => (cell && !boxHolds(bare, place([i + 0.5, j + 0.5])) ? 1 : 0)),
  );
  const rings = ringsRound(cells)
    .map((ring) => simplifyRing(ring.map(place), 0.8 * CELL))
    .filter((ring) => {
      const { x1, y1, x2, y2 } = ringBox(ring);
      return Math.max(x2 - x1, y2 - y1) >= least;
    });
  const holes = rings.filter((ring) => signedArea(ring) < 0);
  return rings
    .filter((ring) => signedArea(ring) > 0)
    .map((outer) => {
      const own = holes.filter((hole) => ringInside(hole, outer));
      return { layer, net: null, role: "ground", source: "plate", outer, holes: own };
    });
}

/**
 * Along the line where the detailed part ends. Ground that hung loose there would resonate, so
 * each cut strip of it has one.
 */
function seamOf(plates: readonly EmShape[], shapes: readonly EmShape[], line: Box): Barrel[] {
  const ground = shapes.filter(({ role }) => role === "ground");
  const joint = (at: Point, radius: number): Barrel | [] => {
    const plate = plates.find((each) => inShape(at, each));
    if (!plate) return [];
    const span = new Set([plate, ...ground.filter((shape) => inShape(at, shape))].map(({ layer }) => layer));
    return { at, radius, net: null, source: "seam", span: [...span] };
  };
  const sides = sidesOf(line);
  const seam = sides.flatMap((side) => evenly(side, SEAM.pitch).flatMap((at) => joint(at, SEAM.radius)));
  for (const alike of groupBy(ground, ({ layer }) => layer).values()) {
    for (const strip of sides.flatMap((side) => stripsOn(side, alike))) {
      const [from, to] = strip;
      const isJoined = seam.some(({ at }) => distance(from, at) + distance(at, to) < distance(from, to) + 1e-6);
      if (!isJoined)
        seam.push(...[joint(centreOf(boxOf(strip)), Math.min(SEAM.radius, distance(from, to) / 3))].flat());
    }
  }
  return seam;
}

type Side = [from: Point, to: Point];

const sidesOf = ({ x1, y1, x2, y2 }: Box): Side[] => [
  [
    [x1, y1],
    [x2, y1],
  ],
  [
    [x1, y2],
    [x2, y2],
  ],
  [
    [x1, y1],
    [x1, y2],
  ],
  [
    [x2, y1],
    [x2, y2],
  ],
];

/** Points in the middle of equal parts of a side. */
function evenly([a, b]: Side, pitch: number): Point[] {
  const parts = Math.ceil(distance(a, b) / pitch);
  return Array.from({ length: parts }, (_, i) => {
    const share = (i + 0.5) / parts;
    return [a[0] + share * (b[0] - a[0]), a[1] + share * (b[1] - a[1])];
  });
}

/** Where a side crosses copper. */
function stripsOn(side: Side, shapes: readonly EmShape[]): Side[] {
  const met = shapes.filter(({ outer }) => boxesMeet(ringBox(outer), boxOf(side)));
  const strips: Side[] = [];
  let isOn = false;
  for (const at of evenly(side, STRIP / 2)) {
    const was = isOn;
    isOn = met.some((shape) => inShape(at, shape));
    if (isOn && was) strips.at(-1)![1] = at;
    else if (isOn) strips.push([at, at]);
  }
  return strips.filter(([from, to]) => distance(from, to) >= STRIP);
}

// Cells, in columns

/** First the copper grows over its gaps, then what is bare grows back as far. */
function withoutGaps(cells: Uint8Array[]): Uint8Array[] {
  let closed = cells;
  for (const value of [1, 0]) for (let i = 0; i < CLOSED; i++) closed = spread(closed, value);
  return closed;
}

/** Gives a value to all neighbours of the cells that have it. */
function spread(cells: readonly Uint8Array[], value: number): Uint8Array[] {
  const upright = cells.map((column) =>
    column.map((cell, j) => (column[j - 1] === value || column[j + 1] === value ? value : cell)),
  );
  return upright.map((column, i) =>
    column.map((cell, j) => (upright[i - 1]?.[j] === value || upright[i + 1]?.[j] === value ? value : cell)),
  );
}
