// The copper of every net inside a rectangle of the board, as closed rings: clipped, thinned and told
// apart by what it was cut from.

import { type Box, boxesMeet } from "@gavrovesk/protocol/box";
import { distance, type Point, segmentsCross } from "@gavrovesk/protocol/point";
import { type BoardFile, type CopperShape, copperLayers, type FootprintInfo, onBoard, ptsOf } from "../board.js";
import { type CstList, child, firstOf, glance } from "../cst.js";
import { arcOf, itemLayer, xy } from "../geometry.js";
import {
  circleRing,
  clipPolygon,
  isConvex,
  type PolygonWithHoles,
  type Ring,
  ringBox,
  roundedRing,
  signedArea,
  simplifyRing,
  strokeRing,
  toSegment,
  unfracture,
} from "../polyclip.js";
import { arcPoints, type CopperItem } from "../route/copper.js";
import { padsOf } from "../route/pads.js";
import { fillHolds } from "../spatial.js";
import { numberOf } from "../util.js";
import type { ZoneInfo } from "../zones.js";
import type { EmRole, EmShape } from "./model.js";

/** What a piece of copper is, for telling its role. */
export interface CopperSource {
  kind: "track" | "arc" | "pad" | "drawing" | "zone";
  net: string | null;
  /** The footprint that has it. */
  ref: string | null;
  item: CopperItem | null;
}

export interface RegionOptions {
  region: Box;
  /** The part of the region to take, where that is not all of it. */
  within?(source: CopperSource): Box | Ring;
  /** The copper layers to take. */
  layers: ReadonlySet<string>;
  /** Every copper layer of the board, front to back. */
  all: readonly string[];
  /** How far thinned outlines may be off, in mm, everywhere or at a point. */
  tolerance: number | ((point: Point) => number);
  items: readonly CopperItem[];
  zones: readonly ZoneInfo[];
  role(source: CopperSource): EmRole;
  /** Gives a track's points anew; nothing leaves them. */
  track?(item: CopperItem): Point[] | undefined;
  skipPad?(ref: string, number: string, net: string | null): boolean;
  /** Leaves out a footprint's copper drawings. */
  skipFootprint?(ref: string): boolean;
}

/** A plated hole or a via. */
export interface Barrel {
  at: Point;
  radius: number;
  net: string | null;
  source: string;
  /** The copper layers that it joins. */
  span: readonly string[];
}

export interface RegionCopper {
  /** On the board. */
  shapes: EmShape[];
  /** How many points there were before clipping. */
  before: number;
  /** The plated holes of all pads, wherever they are. */
  holesAt: Barrel[];
  /** For each shape the track that it was cut from. */
  from: (CopperItem | null)[];
}

export function regionCopper(board: BoardFile, options: RegionOptions): RegionCopper {
  const { region, layers, all, tolerance } = options;
  const copper: RegionCopper = { shapes: [], before: 0, holesAt: [], from: [] };
  const inRegion = (ring: Ring) => boxesMeet(ringBox(ring), region);
  const thin = (clipped: Ring) => {
    const ring = fromOneCorner(clipped);
    const thinned = simplifyRing(ring, tolerance);
    return thinned.length <= SMALL_RING && crossesItself(thinned) ? ring : thinned;
  };

  const add = (polygon: PolygonWithHoles, layer: string, from: CopperSource, source: string) => {
    copper.before += pointCount(polygon);
    for (const part of clipPolygon(polygon, options.within?.(from) ?? region)) {
      const outer = thin(part.outer);
      if (outer.length < 3) continue;
      const holes = part.holes.map(thin).filter((hole) => hole.length >= 3);
      copper.shapes.push({ layer, net: from.net, role: options.role(from), source, outer, holes });
      copper.from.push(from.item);
    }
  };
  const addRings = (rings: readonly Ring[], layer: string, from: CopperSource, source: string) => {
    for (const ring of rings) if (inRegion(ring)) add({ outer: ring, holes: [] }, layer, from, source);
  };

  for (const item of options.items) {
    const layer = item.layers[0];
    if (item.kind === "via" || layer === undefined || !layers.has(layer)) continue;
    const kind = item.kind === "arc" ? "arc" : "track";
    const line = options.track?.(item) ?? arcPoints(item.points);
    addRings([strokeRing(line, item.width / 2, 8)], layer, { kind, net: item.net, ref: null, item }, kind);
  }

  const pads = padsOf(board);
  let next = 0;
  for (const footprint of board.footprints()) {
    const node = glance(footprint.node);
    const first = next;
    next += footprint.pads.length;
    const ref = footprint.reference;
    for (const { number, net, layers: on, shape, type, drill, at } of pads.slice(first, next)) {
      if (options.skipPad?.(ref, number, net)) continue;
      const name = `${ref}.${number}`;
      const source: CopperSource = { kind: "pad", net, ref, item: null };
      for (const layer of on) if (layers.has(layer)) addRings(padRings(shape), layer, source, name);
      if (type === "thru_hole" && drill > 0)
        copper.holesAt.push({ at, radius: drill / 2, net, source: name, span: all });
    }
    if (options.skipFootprint?.(ref)) continue;
    const place = (point: Point) => onBoard(footprint.at, footprint.angle, point);
    for (const { item, layer } of drawings(board, node, layers)) {
      const rings = drawingRings(item).map((ring) => ring.map(place));
      addRings(rings, layer, { kind: "drawing", net: null, ref, item: null }, `${ref} drawing`);
    }
  }
  for (const { item, layer } of drawings(board, board.root, layers))
    addRings(drawingRings(item), layer, { kind: "drawing", net: null, ref: null, item: null }, "drawing");

  for (const { fills, net, name, teardrop } of options.zones) {
    const source = teardrop ? "teardrop" : ["zone", name || net].filter(Boolean).join(" ");
    for (const [layer, polygons] of fills) {
      if (!layers.has(layer)) continue;
      for (const polygon of polygons)
        if (inRegion(polygon)) add(unfracture(polygon), layer, { kind: "zone", net, ref: null, item: null }, source);
    }
  }
  return copper;
}

/** Where a pour's outline begins depends on copper far away, and which corners are kept on where it begins. */
function fromOneCorner(ring: Ring): Ring {
  let first = 0;
  for (const [i, [x, y]] of ring.entries()) {
    const [firstX, firstY] = ring[first]!;
    if (x < firstX || (x === firstX && y < firstY)) first = i;
  }
  return [...ring.slice(first), ...ring.slice(0, first)];
}

/** In corners: a narrow strip that a cut leaves of a track or a pad may cross itself once it is simplified. */
const SMALL_RING = 12;

function crossesItself(ring: Ring): boolean {
  const edges = ring.map((a, i) => [a, ring[(i + 1) % ring.length]!] as const);
  const apart = edges.length - 1;
  return edges.some(([a, b], i) => edges.some(([c, d], j) => j > i + 1 && j - i < apart && segmentsCross(a, b, c, d)));
}

export const pointCount = ({ outer, holes }: PolygonWithHoles): number =>
  holes.reduce((sum, hole) => sum + hole.length, outer.length);

/** Copper drawings, on a board and in a footprint. Curves are none. */
export const GRAPHIC = /^(?:gr|fp)_(?:line|arc|circle|rect|poly)$/;

/** What a board or a footprint draws on some copper layers. */
export function drawings(board: BoardFile, holder: CstList, layers: ReadonlySet<string>) {
  const found: { item: CstList; layer: string }[] = [];
  for (const item of holder.items) {
    if (item.kind !== "list" || !GRAPHIC.test(item.name)) continue;
    const read = glance(item);
    const layer = board.layer(itemLayer(read));
    if (layers.has(layer)) found.push({ item: read, layer });
  }
  return found;
}

/**
 * Copper of no pad and no track, on the board: a footprint's, such as a printed antenna's, or the
 * board's own. Rings may overlap.
 */
export function drawnCopper(board: BoardFile, footprint?: FootprintInfo): { ring: Ring; layer: string }[] {
  const place = (point: Point) => (footprint ? onBoard(footprint.at, footprint.angle, point) : point);
  const holder = footprint ? glance(footprint.node) : board.root;
  return drawings(board, holder, new Set(copperLayers(board.layers.copper))).flatMap(({ item, layer }) =>
    drawingRings(item).map((ring) => ({ ring: ring.map(place), layer })),
  );
}

// Rings

/** A pad's copper. Rings may overlap. */
export function padRings({ parts }: CopperShape): Ring[] {
  return parts.flatMap(({ pts, radius }): Ring[] => {
    if (pts.length === 1) return [circleRing(pts[0]!, radius, 24)];
    if (pts.length === 2) return [strokeRing(pts, radius, 8)];
    if (radius <= 0) return [pts];
    return isConvex(pts) ? [roundedRing(pts, radius, 4)] : [pts, ...strokes(pts, radius, true)];
  });
}

/** One ring for each straight piece of a line. */
const strokes = (points: Ring, radius: number, closed: boolean): Ring[] => {
  if (radius <= 0) return [];
  const pieces = points.slice(1).map((b, i): Ring => [points[i]!, b]);
  if (closed && points.length > 2) pieces.push([points[points.length - 1]!, points[0]!]);
  return pieces.map((piece) => strokeRing(piece, radius, 6));
};

/** A drawing's copper, in its own frame. Rings may overlap. */
export function drawingRings(item: CstList): Ring[] {
  const point = (name: string) => xy(child(item, name));
  const radius = numberOf(firstOf(child(item, "stroke") ?? item, "width") ?? firstOf(item, "width")) / 2;
  const fill = firstOf(item, "fill");
  const filled = fill !== undefined && fill !== "no" && fill !== "none";

  switch (GRAPHIC.test(item.name) ? item.name.slice(3) : "") {
    case "line":
      return strokes([point("start"), point("end")], radius, false);
    case "arc":
      return strokes(arcOf(item), radius, false);
    case "circle": {
      const centre = point("center");
      const r = distance(centre, point("end"));
      return filled ? [circleRing(centre, r + radius, 48)] : strokes(circleRing(centre, r, 48), radius, true);
    }
    case "rect": {
      const [[x1, y1], [x2, y2]] = [point("start"), point("end")];
      const corners: Ring = [
        [x1, y1],
        [x2, y1],
        [x2, y2],
        [x1, y2],
      ];
      return filled ? [roundedRing(corners, radius, 2)] : strokes(corners, radius, true);
    }
    case "poly": {
      const points = ptsOf(child(item, "pts"));
      return [...(filled ? [points] : []), ...strokes(points, radius, true)];
    }
    default:
      return [];
  }
}

// Measures

export const inShape = (point: Point, { outer, holes }: PolygonWithHoles): boolean =>
  fillHolds(outer, point) && !holes.some((hole) => fillHolds(hole, point));

/** The area of a shape without its holes, in mm². */
export const polyArea = ({ outer, holes }: PolygonWithHoles): number =>
  holes.reduce((area, hole) => area - Math.abs(signedArea(hole)), Math.abs(signedArea(outer)));

/** The distance from a point to a shape; 0 inside it. */
export const shapeGap = (point: Point, shape: PolygonWithHoles): number =>
  inShape(point, shape) ? 0 : Math.min(...[shape.outer, ...shape.holes].map((ring) => ringGap(point, ring)));

/** The distance from a point to a ring's nearest edge. */
export function ringGap(point: Point, ring: Ring): number {
  let least = Number.POSITIVE_INFINITY;
  let before = ring[ring.length - 1];
  for (const next of ring) {
    least = Math.min(least, toSegment(point, before!, next));
    before = next;
  }
  return least;
}

/** A grid over a box, by columns: 1 for each cell whose centre some shape covers. */
export function coveredCells({ x1, y1, x2, y2 }: Box, cell: number, shapes: readonly PolygonWithHoles[]): Uint8Array[] {
  const centres = (from: number, to: number) => Math.max(0, Math.ceil((to - from) / cell - 0.5));
  const rows = centres(y1, y2);
  const drawn = shapes.map(({ outer, holes }) => ({ rings: [outer, ...holes], box: ringBox(outer) }));
  return Array.from({ length: centres(x1, x2) }, (_, i) => {
    const x = x1 + (i + 0.5) * cell;
    const covered = new Uint8Array(rows);
    for (const { rings, box } of drawn) {
      if (x < box.x1 || x > box.x2) continue;
      // Between its first and second crossing the column is inside, and so on.
      const crossings = rings.flatMap((ring) => crossingsAt(x, ring)).sort((a, b) => a - b);
      for (let k = 0; k + 1 < crossings.length; k += 2)
        covered.fill(1, centres(y1, crossings[k]!), centres(y1, crossings[k + 1]!));
    }
    return covered;
  });
}

/** The outlines of the covered cells, given in columns, in cells; those round a hole have a negative area. */
export function ringsRound(cells: readonly Uint8Array[]): Ring[] {
  const ways = new Map<string, Point[]>();
  const isBare = (i: number, j: number) => !cells[i]?.[j];
  const go = (from: Point, to: Point) => {
    const others = ways.get(String(from));
    if (others) others.push(to);
    else ways.set(String(from), [to]);
  };
  for (const [i, column] of cells.entries()) {
    for (const [j, cell] of column.entries()) {
      if (!cell) continue;
      if (isBare(i, j - 1)) go([i, j], [i + 1, j]);
      if (isBare(i + 1, j)) go([i + 1, j], [i + 1, j + 1]);
      if (isBare(i, j + 1)) go([i + 1, j + 1], [i, j + 1]);
      if (isBare(i - 1, j)) go([i, j + 1], [i, j]);
    }
  }
  const rings: Ring[] = [];
  for (const starts of ways.values()) {
    while (starts.length > 0) {
      const ring: Ring = [];
      for (let at = starts.pop(); at; at = ways.get(String(at))!.pop()) ring.push(at);
      rings.push(ring);
    }
  }
  return rings;
}

/** Where a ring crosses a vertical line. */
function crossingsAt(x: number, ring: Ring): number[] {
  const found: number[] = [];
  let before = ring[ring.length - 1]!;
  for (const next of ring) {
    if (before[0] > x !== next[0] > x)
      found.push(before[1] + ((x - before[0]) * (next[1] - before[1])) / (next[0] - before[0]));
    before = next;
  }
  return found;
}
