// What a feed's and an antenna's model share: the heights of the board's layers, the modelled part of the board, the
// way into model coordinates, and the barrels. Copper counts as sheets, so only dielectrics have a height.

import { type Box, boxCorners, grow } from "@gavrovesk/protocol/box";
import { distance, type Point } from "@gavrovesk/protocol/point";
import type { BoardFile } from "../board.js";
import { outlineRings } from "../outline.js";
import { clipRing, pointIn, type Ring, ringInside, signedArea } from "../polyclip.js";
import type { CopperItem } from "../route/copper.js";
import { type EmBarrel, type EmLayer, EmModelError, type EmPly, type EmRole, type EmShape, r6 } from "./model.js";
import type { Barrel } from "./region.js";

/** A ply of the board's stack. The copper plies have the board's layer names, in the board's order. */
export type StackPly =
  | { kind: "copper"; name: string; thickness: number }
  | { kind: "dielectric"; name: string; thickness: number; er: number; tand: number };

/** Heights this close are one. */
export const SAME_Z = 1e-9;

export interface Heights {
  /** The copper layers from the highest to the lowest, at unrounded heights. */
  layers: EmLayer[];
  /** The dielectrics from the highest to the lowest. */
  plies: EmPly[];
}

/** The heights of the stack, turned over when the back copper is to lie at 0. */
export function heightsOf(board: BoardFile, stack: readonly StackPly[], turnedOver: boolean): Heights {
  const count = stack.filter(({ kind }) => kind === "copper").length;
  if (count !== board.layers.copper) {
    const lack =
      count === 0 ? "no physical stackup" : `a stackup of ${count} copper layers for its ${board.layers.copper}`;
    throw new EmModelError(
      `The board has ${lack}, and the model needs the heights between its layers: set them in KiCad (Board Setup › ` +
        "Physical Stackup).",
      "no-stackup",
    );
  }
  const total = stack.reduce((sum, { kind, thickness }) => sum + (kind === "copper" ? 0 : thickness), 0);
  const z = (depth: number) => (turnedOver ? depth - total : -depth);
  const heights: Heights = { layers: [], plies: [] };
  let depth = 0;
  for (const ply of stack) {
    if (ply.kind === "copper") heights.layers.push({ name: ply.name, z: z(depth) });
    else {
      const { name, thickness, er, tand } = ply;
      const [from, to] = [z(depth), z(depth + thickness)];
      heights.plies.push({ name, top: Math.max(from, to), bottom: Math.min(from, to), er, tand });
      depth += thickness;
    }
  }
  if (turnedOver) {
    heights.layers.reverse();
    heights.plies.reverse();
  }
  return heights;
}

/** The other layers: first the ones below, then the ones above, each from the nearest on. */
export const nearestFrom = (layers: readonly EmLayer[], from: number): EmLayer[] => [
  ...layers.slice(from + 1),
  ...layers.slice(0, from).reverse(),
];

export const roundedPly = (ply: EmPly): EmPly => ({ ...ply, top: r6(ply.top), bottom: r6(ply.bottom) });
export const roundedLayer = ({ name, z }: EmLayer): EmLayer => ({ name, z: r6(z) });

/** Keeps the region's sides off the points of copper, which lie on whole nanometres. */
export const OFF_GRID = 37e-8;

export const regionRound = (box: Box, margin: number): Box => grow(box, margin + OFF_GRID);

/**
 * The part of the board inside a region that holds a point, or its first part; the region for a board without outline.
 * Cut-outs are not modelled: the board is all that lies within its largest outline.
 */
export function modelledBoard(
  board: BoardFile,
  region: Box | Ring,
  point: Point,
): { part: Ring | undefined; outline: Ring | null; hasCutOuts: boolean } {
  const rings = outlineRings(board) ?? [];
  const outline = rings.length > 0 ? largest(rings) : null;
  const parts = outline ? clipRing(outline, region) : [Array.isArray(region) ? region : boxCorners(region)];
  return { part: parts.find((part) => pointIn(point, part)) ?? parts[0], outline, hasCutOuts: rings.length > 1 };
}

export const largest = (rings: readonly Ring[]): Ring =>
  rings.reduce((most, ring) => (Math.abs(signedArea(ring)) > Math.abs(signedArea(most)) ? ring : most), []);

/**
 * The least length that is drawn, in mm: the mesher takes no edge under 0.1 µm. What is closer to a
 * side of the region is on it.
 */
const LEAST = 1e-3;
/** Loops of smaller areas are nothing but rounding, in mm². */
const NO_LOOP = 1e-10;

/** Turns board points into model points. */
export class Axes {
  readonly #centre: Point;
  /** The region's half width and half height. */
  readonly #half: Point;

  constructor({ x1, y1, x2, y2 }: Box) {
    this.#centre = [(x1 + x2) / 2, (y1 + y2) / 2];
    this.#half = [r6((x2 - x1) / 2), r6((y2 - y1) / 2)];
  }

  get origin(): Point {
    return [r6(this.#centre[0]), r6(this.#centre[1])];
  }

  point = ([x, y]: Point): Point => [r6(x - this.#centre[0]), r6(this.#centre[1] - y)];

  direction = ([x, y]: Point): Point => [r6(x), r6(-y)];

  /** The largest loop of a ring. */
  ring = (ring: Ring): Ring => largest(this.#loops(ring));

  /** A shape, in several parts where it hung together by less than a nanometre. */
  shapes = ({ layer, net, role, source, outer, holes }: EmShape): EmShape[] => {
    const way = -Math.sign(signedArea(outer));
    const loops = this.#loops(outer);
    const parts = loops.filter((loop) => Math.sign(signedArea(loop)) === way);
    const inner = [...loops.filter((loop) => !parts.includes(loop)), ...holes.flatMap((hole) => this.#loops(hole))];
    return parts.map((part) => {
      const own = parts.length === 1 ? inner : inner.filter((hole) => ringInside(hole, part));
      return { layer, net, role, source, outer: part, holes: own };
    });
  };

  /**
   * A ring in model coordinates. Copper often has a corner right on a side of the region, where the clipped ring then
   * touches itself, which no mesher takes: such a ring is parted into loops that don't.
   */
  #loops(ring: Ring): Ring[] {
    const points = withoutSteps(
      ring.map((point) => this.point(point).map((v, axis) => this.#toSide(v, axis)) as Point),
    );
    const path: Ring = [];
    const places = new Map<string, number>();
    const loops: Ring[] = [];
    const close = (from: number) => {
      const loop = path.splice(from);
      for (const point of loop) places.delete(String(point));
      if (loop.length >= 3 && Math.abs(signedArea(loop)) > NO_LOOP) loops.push(loop);
    };
    for (const [i, a] of points.entries()) {
      for (const point of [a, ...this.#between(a, points[(i + 1) % points.length]!, points)]) {
        const place = places.get(String(point));
        if (place !== undefined) close(place);
        places.set(String(point), path.length);
        path.push(point);
      }
    }
    close(0);
    return loops;
  }

  #toSide(v: number, axis: number): number {
    const half = this.#half[axis]!;
    return Math.abs(Math.abs(v) - half) < LEAST ? Math.sign(v) * half : v;
  }

  /** The points that lie on an edge which runs along a side of the region. */
  #between(a: Point, b: Point, points: Ring): Ring {
    const axis = [0, 1].find((axis) => a[axis] === b[axis] && Math.abs(a[axis]!) === this.#half[axis]);
    if (axis === undefined) return [];
    const along = axis === 0 ? 1 : 0;
    const [from, to] = [a[along], b[along]];
    return points
      .filter((point) => point[axis] === a[axis] && (point[along] - from) * (point[along] - to) < 0)
      .sort((p, q) => Math.abs(p[along] - from) - Math.abs(q[along] - from));
  }
}

/** A ring without the points that lie closer than the least length to the one before them. */
function withoutSteps(ring: Ring): Ring {
  const kept: Ring = [];
  for (const point of ring) if (kept.length === 0 || distance(kept.at(-1)!, point) >= LEAST) kept.push(point);
  while (kept.length > 1 && distance(kept.at(-1)!, kept[0]!) < LEAST) kept.pop();
  return kept;
}

export const roundedBox = ({ x1, y1, x2, y2 }: Box): Box => ({ x1: r6(x1), y1: r6(y1), x2: r6(x2), y2: r6(y2) });

export const viaBarrels = (items: readonly CopperItem[]): Barrel[] =>
  items
    .filter(({ kind }) => kind === "via")
    .map(({ points, drill, net, layers }) => ({ at: points[0]!, radius: drill / 2, net, source: "via", span: layers }));

/** A barrel through the layers that it joins, within the model's height; null when it joins none of them to another. */
export function barrel(
  { at, radius, net, source, span }: Barrel,
  layers: readonly EmLayer[],
  [zTop, zBottom]: readonly [top: number, bottom: number],
  role: EmRole,
  axes: Axes,
): EmBarrel | null {
  const heights = layers.filter(({ name }) => span.includes(name)).map(({ z }) => z);
  const top = Math.min(Math.max(...heights), zTop);
  const bottom = Math.max(Math.min(...heights), zBottom);
  if (!(top - bottom > SAME_Z)) return null;
  return { at: axes.point(at), radius, top: r6(top), bottom: r6(bottom), net, role, source };
}
