// What stands in the way of new copper on a board, and whether new copper keeps its distance from it. A
// track is measured against the pad or via around a hole, never against the hole; a via against the holes of
// every net, its own included.

import { type Box, boxesMeet, grow } from "@gavrovesk/protocol/box";
import { padLabel } from "@gavrovesk/protocol/kicad/pins";
import { greatest } from "@gavrovesk/protocol/lists";
import type { Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import {
  type BoardFile,
  type CopperShape,
  copperLayers,
  type FootprintInfo,
  insidePolygon,
  segmentDistance,
  shapeDistance,
} from "../board.js";
import { child, glance } from "../cst.js";
import { boardOutline, boxOf, ruleAreas } from "../geometry.js";
import { EVERY_LAYER, SpatialIndex } from "../spatial.js";
import { once } from "../util.js";
import { arcPoints, type CopperItem, copperItems } from "./copper.js";
import { boxOfShape, disc, nearestOn, segmentShape, shapeGap, stroke } from "./distance.js";
import { copperDrawings } from "./drawings.js";
import { copperOn, padsOf } from "./pads.js";
import { fmt } from "./points.js";

export interface Obstacle {
  kind: "pad" | "hole" | "via" | "track" | "drawing" | "keepout" | "edge";
  /** Null for keepouts, edges, unplated holes and copper without a net. */
  net: string | null;
  /** How messages name it. */
  label: string;
  /** The part whose pad, hole or drawing it is. */
  ref?: string;
  at: Point;
  shape: CopperShape;
  box: Box;
  blocks: { tracks: boolean; vias: boolean };
  /** The smaller size of a whole SMD pad or a card edge's contact; null for everything else. */
  smd: number | null;
  /** The large pad under a chip, which takes vias however small it is. */
  exposed?: boolean;
  /** What a pad asks for itself, where that is more than the nets do. */
  margin?: number;
  /** A hole without plating, which has rules of its own. */
  unplated?: "hole" | "slot";
  /** The nets of the pads that a footprint's drawing touches: it is their net tie, or their antenna. */
  joins?: readonly string[];
}

export interface Coupled {
  net: string;
  clearance: number;
}

/** The distances that copper keeps, in mm. */
export interface ClearanceRules {
  /** What copper of a net needs; null stands for copper without one. */
  clearance(net: string | null): number;
  /** The other net of a pair, and what the two keep from each other where that is less than both need. */
  coupled?(net: string): Coupled | undefined;
  /** From copper to the board's edge. */
  edge: number;
  /** Between the walls of two drilled holes; `HOLE_TO_HOLE` when absent. */
  holeToHole?: number;
  /** From copper to an unplated hole, where that is more than the net's clearance. */
  hole?: number;
}

export interface NewSegment {
  kind: "segment";
  net: string;
  layer: string;
  from: Point;
  to: Point;
  width: number;
}

export interface NewVia {
  kind: "via";
  net: string;
  at: Point;
  size: number;
  drill: number;
}

export type NewCopper = NewSegment | NewVia;

/** A place where new copper comes too close. */
export interface ClearanceHit {
  /** The new copper. */
  item: string;
  kind: Obstacle["kind"];
  obstacle: string;
  /** The obstacle's net. */
  net: string | null;
  /** Where the obstacle is the nearest to it. */
  at: Point;
  gap: number;
  need: number;
}

/** KiCad's default. */
export const HOLE_TO_HOLE = 0.25;
/** No via goes into an SMD pad narrower than this: the solder would run off through it. */
const SMD_VIA = 2;
/** Obstacles are looked for at least this far from new copper. */
export const LEAST_REACH = 1;
const TOLERANCE = 1e-6;

/** Obstacles by place and layer. Ones built over others hold those too, without copying them. */
export class Obstacles {
  readonly index = new SpatialIndex<Obstacle>();
  readonly #own: Obstacle[] = [];
  readonly #nets = new Set<string | null>();
  #margin = 0;
  readonly #largest = new WeakMap<ClearanceRules, { nets: number; clearance: number }>();

  constructor(private readonly under?: Obstacles) {}

  /** Every obstacle, in the order added. */
  get list(): readonly Obstacle[] {
    return this.under ? [...this.under.list, ...this.#own] : this.#own;
  }

  get count(): number {
    return this.#own.length + (this.under?.count ?? 0);
  }

  /** Adds an obstacle on its layers, or on "*" for every layer. */
  add(obstacle: Obstacle, layers: Iterable<string>): void {
    this.#own.push(obstacle);
    this.#nets.add(obstacle.net);
    this.#margin = Math.max(this.#margin, obstacle.margin ?? 0);
    this.index.add(obstacle, obstacle.box, layers);
  }

  /** The obstacles whose boxes meet a box on a layer, or on any layer for null, in the order added. */
  near(box: Box, layer: string | null): Obstacle[] {
    const own = this.index.query(box, layer);
    return this.under ? [...this.under.near(box, layer), ...own] : own;
  }

  /** Whether one that `near` would give passes the test. */
  some(box: Box, layer: string | null, test: (obstacle: Obstacle) => boolean): boolean {
    return this.index.someMeets(box, layer, test) || (this.under?.some(box, layer, test) ?? false);
  }

  /** The largest clearance that any of these obstacles asks for. */
  largestClearance(rules: ClearanceRules): number {
    let known = this.#largest.get(rules);
    if (known?.nets !== this.#nets.size) {
      const clearance = Math.max(0, ...[...this.#nets].map((net) => rules.clearance(net)));
      known = { nets: this.#nets.size, clearance };
      this.#largest.set(rules, known);
    }
    return Math.max(known.clearance, this.#margin, this.under?.largestClearance(rules) ?? 0);
  }
}

/** The largest distance that copper of a net may have to keep from one of the obstacles. */
export const largestNeed = (net: string, obstacles: Obstacles, rules: ClearanceRules): number =>
  Math.max(
    rules.edge,
    rules.hole ?? 0,
    rules.holeToHole ?? HOLE_TO_HOLE,
    rules.clearance(net),
    obstacles.largestClearance(rules),
  );

// Reading them

/** What stands on a board, read once for each. `skip` names tracks, vias and parts that are taken for gone. */
export function obstacles(board: BoardFile, skip?: ReadonlySet<string>): Obstacles {
  if (!skip?.size) return everyObstacle(board);
  const left = new Obstacles();
  for (const { obstacle, layers, item = obstacle.ref } of standing(board))
    if (item === undefined || !skip.has(item)) left.add(obstacle, layers);
  return left;
}

const everyObstacle = once((board: BoardFile) => {
  const all = new Obstacles();
  for (const { obstacle, layers } of standing(board)) all.add(obstacle, layers);
  return all;
});

/** What footprints draw or write in copper onto their own pads. */
export const drawnOntoPads = once((board: BoardFile): Placed[] =>
  standing(board).filter(({ obstacle: { joins = [] } }) => joins.length > 0),
);

/** What a part draws so on a layer. From the pads of a net tie KiCad lets tracks run onto its copper. */
export function drawnOnto(board: BoardFile, ref: string, layer?: string): Placed[] {
  const own = drawnOntoPads(board).filter(
    ({ obstacle, layers }) => obstacle.ref === ref && (layer === undefined || layers.includes(layer)),
  );
  const part = own.length > 0 ? board.footprint(ref) : undefined;
  return part && !child(glance(part.node), "net_tie_pad_groups") ? own : [];
}

/** What a part has in the way of copper. */
export const partObstacles = (board: BoardFile, ref: string): Placed[] =>
  standing(board).filter(({ obstacle }) => obstacle.ref === ref);

export interface Placed {
  obstacle: Obstacle;
  layers: readonly string[];
  /** The track or via that it belongs to. */
  item?: string;
}

const ALL = [EVERY_LAYER];
const BOTH = { tracks: true, vias: true };
const VIAS = { tracks: false, vias: true };

const standing = once((board: BoardFile): Placed[] => [
  ...padObstacles(board),
  ...copperItems(board).flatMap(itemObstacles),
  ...drawingObstacles(board),
  ...keepoutObstacles(board),
  ...edgeObstacles(board),
]);

/** The board's edge, cut-outs among it; of what footprints cut out, only that of the given ones. */
export const edgeObstacles = (board: BoardFile, footprints?: FootprintInfo[]): Placed[] =>
  boardOutline(board, footprints).chords.map(({ a, b }) => {
    const shape = stroke(a, b, 0);
    const obstacle = { net: null, label: "board edge", at: a, shape, box: boxOfShape(shape), blocks: BOTH, smd: null };
    return { obstacle: { kind: "edge" as const, ...obstacle }, layers: ALL };
  });

function padObstacles(board: BoardFile): Placed[] {
  const copper = copperLayers(board.layers.copper);
  const placed: Placed[] = [];
  for (const pad of padsOf(board)) {
    const { ref, number, type, net, at, shape, box, layers, narrow, exposed, hole: drilled, margin } = pad;
    const bore = type === "np_thru_hole" ? drilled?.parts[0] : undefined;
    const asks = { ref, ...(margin > 0 && { margin }), ...(exposed && { exposed }) };
    const unplated = bore && { unplated: bore.pts.length > 1 ? ("slot" as const) : ("hole" as const) };
    // Most unplated pads are no larger than their hole, and stand for it on their layers.
    const isBore = bore !== undefined && narrow <= 2 * bore.radius;
    if (layers.length > 0) {
      const smd = type === "smd" || type === "connect" ? Math.min(...pad.whole.size) : null;
      const own: Obstacle = { kind: "pad", net, label: padLabel(ref, number), at, shape, box, blocks: BOTH, smd };
      placed.push({ obstacle: { ...own, ...asks, ...(isBore && unplated) }, layers });
    }
    if (!drilled) continue;
    const through = hole(bore ? null : net, [ref, "hole", number].filter(Boolean).join(" "), at, drilled);
    placed.push({ ...through, obstacle: { ...through.obstacle, ref } });
    // Elsewhere nothing else keeps copper off an unplated hole.
    const bare = bore ? copper.filter((layer) => !(isBore && layers.includes(layer))) : [];
    if (bare.length > 0)
      placed.push({ obstacle: { ...through.obstacle, kind: "pad", blocks: BOTH, ...asks, ...unplated }, layers: bare });
  }
  return placed;
}

function drawingObstacles(board: BoardFile): Placed[] {
  return copperDrawings(board).map(({ ref, kind, net, layer, shape, box }) => {
    const at = shape.parts[0]!.pts[0]!;
    const touched = (ref === null ? [] : padsOf(board)).filter(
      (pad) =>
        pad.ref === ref && pad.layers.includes(layer) && boxesMeet(pad.box, box) && shapeGap(pad.shape, shape) === 0,
    );
    const label = `${ref === null ? "" : `${ref} `}copper ${kind} on ${layer} at ${fmt(at)}`;
    const joins = touched.flatMap((pad) => pad.net ?? []);
    return {
      obstacle: {
        ...{ kind: "drawing", net, label, at, shape, box, blocks: BOTH, smd: null, joins },
        ...(ref !== null && { ref }),
      },
      layers: [layer],
    };
  });
}

/** What a track or via on the board keeps others off. */
export function itemObstacles({ kind, uuid, net, layers, points, width, drill }: CopperItem): Placed[] {
  if (kind === "via") {
    const [at] = points as [Point];
    const placed = viaObstacles(net, at, width, drill, "via", layers);
    return placed.map((one) => ({ ...one, item: uuid }));
  }
  return trackObstacles(net, layers[0]!, arcPoints(points), width, "track").map((one) => ({ ...one, item: uuid }));
}

/** A via's copper on its layers and its hole through all; `name` begins the labels. */
export function viaObstacles(
  net: string | null,
  at: Point,
  size: number,
  drill: number,
  name: string,
  layers: readonly string[] = ALL,
  write = fmt,
): Placed[] {
  const shape = disc(at, size / 2);
  const label = `${name} at ${write(at)}`;
  const via: Obstacle = { kind: "via", net, label, at, shape, box: boxOfShape(shape), blocks: BOTH, smd: null };
  const copper = { obstacle: via, layers };
  return drill > 0 ? [copper, hole(net, `${name} hole at ${write(at)}`, at, disc(at, drill / 2))] : [copper];
}

/** The straight pieces of a track; `name` begins the labels. */
export function trackObstacles(
  net: string | null,
  layer: string,
  points: readonly Point[],
  width: number,
  name: string,
  write = fmt,
): Placed[] {
  return points.slice(1).map((b, i) => {
    const at = points[i]!;
    const shape = stroke(at, b, width);
    const label = `${name} on ${layer} at ${write(at)}`;
    const box = boxOfShape(shape);
    return { obstacle: { kind: "track", net, label, at, shape, box, blocks: BOTH, smd: null }, layers: [layer] };
  });
}

function hole(net: string | null, label: string, at: Point, shape: CopperShape): Placed {
  return {
    obstacle: { kind: "hole", net, label, at, shape, box: boxOfShape(shape), blocks: VIAS, smd: null },
    layers: ALL,
  };
}

function keepoutObstacles(board: BoardFile): Placed[] {
  return ruleAreas(board).flatMap(({ name, ref, layers, points, no }) => {
    if ((!no.tracks && !no.vias) || points.length < 3) return [];
    const obstacle: Obstacle = {
      kind: "keepout",
      net: null,
      label: `keepout ${name || "(unnamed)"}${ref === null ? "" : ` of ${ref}`}`,
      at: points[0]!,
      shape: { parts: [{ pts: points, radius: 0 }] },
      box: boxOf(points),
      blocks: { tracks: no.tracks, vias: no.vias },
      smd: null,
    };
    return { obstacle, layers: copperOn(board, layers) };
  });
}

// Checking new copper

/** Whether an obstacle is a net's own copper; its holes are not. */
export const ownCopper = (net: string, { kind, net: other, joins }: Obstacle): boolean =>
  (other === net && kind !== "hole") || joins?.includes(net) === true;

/** What the copper of two nets keeps from each other. */
export function clearanceBetween(net: string | null, other: string | null, rules: ClearanceRules): number {
  const pair = net === null ? undefined : rules.coupled?.(net);
  return pair && pair.net === other ? pair.clearance : Math.max(rules.clearance(net), rules.clearance(other));
}

/** The distance that copper of a net needs from an obstacle. */
export function needFrom(
  net: string | null,
  { kind, net: other, margin = 0, unplated }: Pick<Obstacle, "kind" | "net" | "margin" | "unplated">,
  rules: ClearanceRules,
): number {
  if (kind === "edge") return rules.edge;
  if (kind === "keepout") return 0;
  if (kind === "hole") return rules.holeToHole ?? HOLE_TO_HOLE;
  // KiCad takes the wall of an unplated slot for an edge of the board
  const bore = unplated ? Math.max(rules.hole ?? 0, unplated === "slot" ? rules.edge : 0) : 0;
  return Math.max(clearanceBetween(net, other, rules), margin, bore);
}

interface Breach {
  gap: number;
  need: number;
  /** Why a via can't lie in the pad in which it does; null otherwise. */
  inPad: string | null;
}

/** A via in its own net's plated pad joins nothing that the pad doesn't, and takes the ring from between two holes. */
const isRingOf = (net: string, { kind, net: other, smd, exposed, unplated }: Obstacle): boolean =>
  kind === "pad" && other === net && smd === null && !exposed && !unplated;

/** Whether it is an SMD pad whose solder would run into a via. */
export const takesNoVia = ({ smd, exposed }: Obstacle): boolean => smd !== null && smd < SMD_VIA && !exposed;

/** How a piece of new copper comes too close to an obstacle; null when it doesn't. */
export function breachOf(item: NewCopper, obstacle: Obstacle, rules: ClearanceRules): Breach | null {
  const { kind, shape, blocks } = obstacle;
  if (item.kind === "via" && kind === "pad") {
    const inPad = takesNoVia(obstacle)
      ? `an SMD pad narrower than ${SMD_VIA} mm: no via in it`
      : isRingOf(item.net, obstacle) && "it has a plated hole of its own: no via in it";
    if (inPad && shapeDistance(shape, item.at) < item.size / 2) return { gap: 0, need: 0, inPad };
  }
  if (ownCopper(item.net, obstacle)) return null;
  if (!(item.kind === "via" ? blocks.vias : blocks.tracks)) return null;
  const gap =
    item.kind === "segment"
      ? segmentShape(item.from, item.to, shape) - item.width / 2
      : shapeDistance(shape, item.at) - (kind === "hole" ? item.drill : item.size) / 2;
  const need = needFrom(item.net, obstacle, rules);
  return gap < need - TOLERANCE ? { gap: Math.max(0, round3(gap)), need, inPad: null } : null;
}

/** Whether a piece of new copper comes closer to a placed obstacle than the rules allow. */
export function isTooClose(item: NewCopper, { obstacle, layers }: Placed, rules: ClearanceRules): boolean {
  const [width, ends] = item.kind === "via" ? [item.size, [item.at]] : [item.width, [item.from, item.to]];
  const isOn = item.kind === "via" || layers.includes(item.layer) || layers.includes(EVERY_LAYER);
  const room = () => grow(boxOf(ends), width / 2 + Math.max(LEAST_REACH, needFrom(item.net, obstacle, rules)));
  return isOn && boxesMeet(obstacle.box, room()) && breachOf(item, obstacle, rules) !== null;
}

/** Every place where new copper comes closer to other copper, a hole, a keepout or the edge than the rules allow. */
export function clearanceHits(
  obstacles: Obstacles,
  items: readonly NewCopper[],
  rules: ClearanceRules,
): ClearanceHit[] {
  return items.flatMap((item, i) =>
    obstacles.near(...reachOf(item, obstacles, rules)).flatMap((obstacle): ClearanceHit[] => {
      const breach = breachOf(item, obstacle, rules);
      if (breach === null) return [];
      const { gap, need, inPad } = breach;
      const { kind, label, net } = obstacle;
      const named = inPad ? `${label} (${inPad})` : label;
      const at = placeAt(obstacle, item.kind === "via" ? [item.at] : [item.from, item.to]);
      return [{ item: labelOf(item, i + 1), kind, obstacle: named, net, at, gap, need }];
    }),
  );
}

/** Where an obstacle is the nearest to a line: a track, a keepout or the edge may begin far away. */
export function placeAt({ kind, at, shape }: Pick<Obstacle, "kind" | "at" | "shape">, line: readonly Point[]): Point {
  if (kind === "pad" || kind === "via" || kind === "hole") return at;
  const edges =
    line.length > 1 ? line.slice(1).map((end, i) => [line[i]!, end] as const) : [[line[0]!, line[0]!] as const];
  const inside = shape.parts.some(({ pts }) => pts.length > 2 && insidePolygon(line[0]!, pts));
  if (inside) return line[0]!;
  const gapTo = (point: Point) => Math.min(...edges.map(([a, b]) => segmentDistance(point, a, b)));
  const places = shape.parts.map(({ pts }) => nearestOn(pts.length > 2 ? [...pts, pts[0]!] : pts, edges) ?? at);
  return greatest(places, (place) => -gapTo(place)) ?? at;
}

/** An obstacle as it is told of with a place: that takes the place of the one in its own name. */
export const toldAt = (label: string, net: string | null, at: Point): string =>
  `${label.replace(/ at -?[\d.]+, -?[\d.]+$/, "")}${net === null ? "" : ` (${net})`} at ${fmt(at)}`;

/** Whether there are no such places: what searches ask of every spot that they try. */
export const keepsClear = (obstacles: Obstacles, items: readonly NewCopper[], rules: ClearanceRules): boolean =>
  !items.some((item) =>
    obstacles.some(...reachOf(item, obstacles, rules), (obstacle) => breachOf(item, obstacle, rules) !== null),
  );

/** The box and the layer on which the obstacles lie that a piece of new copper may be too close to. */
function reachOf(item: NewCopper, obstacles: Obstacles, rules: ClearanceRules): [Box, string | null] {
  const reach = Math.max(LEAST_REACH, largestNeed(item.net, obstacles, rules));
  return item.kind === "segment"
    ? [grow(boxOf([item.from, item.to]), item.width / 2 + reach), item.layer]
    : [grow(boxOf([item.at]), item.size / 2 + reach), null];
}

const labelOf = (item: NewCopper, n: number) =>
  item.kind === "segment"
    ? `segment ${n} (${item.net} on ${item.layer}, ${fmt(item.from)} → ${fmt(item.to)})`
    : `via ${item.net} at ${fmt(item.at)}`;
