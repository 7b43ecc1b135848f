// Where a feed's ports stand: on the ground under their pads, joined to that beside them, or on that beside them alone.

import { distance, type Point } from "@gavrovesk/protocol/point";
import { round3 as r3 } from "@gavrovesk/protocol/rounding";
import { isAntennaPart } from "@gavrovesk/protocol/sim";
import { capitalize } from "@gavrovesk/protocol/text";
import type { BoardFile, CopperShape } from "../board.js";
import { pointInPolygon, ruleAreas } from "../geometry.js";
import type { NetPad, NetPiece } from "../netpath.js";
import { toSegment } from "../polyclip.js";
import type { CopperItem } from "../route/copper.js";
import { segmentShape, shapeGap } from "../route/distance.js";
import { copperOn } from "../route/pads.js";
import { isUnfilled, outlineHolds, type ZoneInfo } from "../zones.js";
import { type Axes, barrel, nearestFrom } from "./frame.js";
import { type EmBarrel, type EmLayer, EmModelError, type EmPort, fmt, r6 } from "./model.js";
import type { Barrel } from "./region.js";

/** What of a feed's model its ports must know. */
export interface PortSite {
  board: BoardFile;
  net: string;
  ohms: number;
  items: readonly CopperItem[];
  axes: Axes;
  /** All that are modelled, the floor among them. */
  layers: readonly EmLayer[];
  floor: EmLayer | null;
  trackLayers: readonly string[];
  /** Whether the line's current returns beside it. */
  isCoplanar: boolean;
  ground: readonly ZoneInfo[];
  /** Whether the ground zones are. */
  isFilled: boolean;
  isGround(net: string): boolean;
  isCovered(layer: string, point: Point): boolean;
  /** Whether a point is within the model's walls, so far from them. */
  isClear(point: Point, radius: number): boolean;
}

interface FeedEnd {
  pad: NetPad;
  /** The feed's tracks from there on. */
  away: readonly NetPiece[];
}

interface Placed {
  port: EmPort;
  joints: EmBarrel[];
  notes: string[];
}

/** The ports, what joins the ground beside them to that below, and what is to be said of them. */
export function feedPorts(site: PortSite, barrels: readonly EmBarrel[], [first, last]: readonly [FeedEnd, FeedEnd]) {
  const one = placed(site, barrels, first);
  const two = placed(site, [...barrels, ...one.joints], last);
  const ports: [EmPort, EmPort] = [one.port, two.port];
  const notes = [...one.notes, ...two.notes];
  const joined = [one, two].flatMap(({ port, joints }) => (joints.length > 0 ? [port.name] : []));
  if (joined.length > 0)
    notes.push(
      `The model joins the ground beside ${joined.join(" and ")} to the ground below: have vias there on the board`,
    );
  return { ports, joints: [...one.joints, ...two.joints], notes };
}

function placed(site: PortSite, barrels: readonly EmBarrel[], { pad, away }: FeedEnd): Placed {
  const { layers, floor, trackLayers, ground, axes, isCovered } = site;
  const sheets = pad.layers.filter((name) => name !== floor?.name && layers.some((layer) => layer.name === name));
  const onPad = sheets.find((name) => trackLayers.includes(name)) ?? sheets[0];
  if (onPad === undefined) throw new EmModelError(`${pad.name} is on no modeled layer.`);
  const places = [...portPlaces(pad, onPad, away, ground)].map((place) => ({ ...place, along: ALONG }));
  // A port that is partly over an opening reads power that goes nowhere. At the pad's edge that is the last resort.
  for (const { edge, inward, layer, along } of [...places, { ...places[0]!, along: [0] }]) {
    const from = layers.findIndex(({ name }) => name === layer);
    const under = along.flatMap((part) => aroundEdge(edge, part));
    const below = floor ?? nearestFrom(layers, from).find(({ name }) => under.every((point) => isCovered(name, point)));
    if (below === undefined) continue;
    const isGround = (point: Point) =>
      site.isClear(point, 0) && isCovered(layer, point) && isCovered(below.name, point);
    const beside = groundBeside(edge, isGround);
    if (site.isCoplanar && beside.length < SIDES.length) {
      const fartherOut = places.filter((place) => place.inward <= inward);
      const strapped = strappedPort(site, barrels, pad, fartherOut, below.z);
      if (strapped) return strapped;
    }
    const heights = [layers[0]!.z, layers.at(-1)!.z] as const;
    const joints = portJoints(pad.name, beside, [layer, below.name], barrels, axes.point).flatMap(
      (joint) => barrel(joint, layers, heights, "ground", axes) ?? [],
    );
    const port = portAt(pad.name, edge, layers[from]!.z, below.z, site.ohms, axes);
    const wall = wallUnder(port, beside);
    const notes = inwardNote(pad, inward, "ground begins under it");
    return { port: { ...port, ...(wall && { wall }) }, joints, notes };
  }
  const strapped = strappedPort(site, barrels, pad, places);
  if (strapped) return strapped;
  const no = `No ground under ${pad.name} on any layer, where the feed's port goes`;
  if (site.isFilled && isOfAntenna(site.board, pad))
    throw new EmModelError(
      `${no}: ${pad.ref} is an antenna, and its maker's drawing says where it wants none. Leave that as it is; the impedance check judges the line that leads there.`,
      "unsolvable",
    );
  throw new EmModelError(`${no}: ${wayToGround(site, pad, onPad)}.`);
}

/**
 * On the ground beside the pad: where none lies under it, or only far below, and a coplanar
 * line's is not joined to that.
 */
function strappedPort(
  { layers, isCovered, isClear, axes, ohms }: PortSite,
  barrels: readonly EmBarrel[],
  pad: NetPad,
  places: readonly PortPlace[],
  below?: number,
): Placed | undefined {
  for (const { edge, inward, layer } of places) {
    const from = layers.findIndex(({ name }) => name === layer);
    const next = layers[from + 1] ?? layers[from - 1];
    const beside = groundBeside(edge, (point) => isClear(point, 0) && isCovered(layer, point));
    if (beside.length === 0 || next === undefined) continue;
    const top = layers[from]!.z;
    const { bottom, strap } = strapUnder(edge.width, top, next.z, beside);
    const standing = (bottom: number) => portAt(pad.name, edge, top, bottom, ohms, axes);
    const port = { ...standing(bottom), strap };
    if (below !== undefined && portWay(port).henries >= portWay(standing(below)).henries) continue;
    const [a, b] = [strap.from, strap.to].map((along) => axes.point(alongEdge(edge, along / edge.width)));
    const isHit = ({ at, radius, role }: EmBarrel) => role !== "ground" && toSegment(at, a!, b!) < radius + JOINT;
    if (barrels.some(isHit)) continue;
    const gap = Math.min(...beside.map(({ gap }) => gap));
    const notes = [
      `${pad.name}'s port stands on the ground beside it, ${fmt(gap)} mm away`,
      ...inwardNote(pad, inward, "there is ground beside it"),
    ];
    return { port, joints: [], notes };
  }
  return undefined;
}

const inwardNote = ({ name }: NetPad, inward: number, where: string): string[] =>
  inward > 0
    ? [
        `${name}'s port stands ${fmt(inward)} mm in from the pad's edge, where ${where}: the copper outside it is solved as a stub, not as part of the line`,
      ]
    : [];

const UNFILLED = "the ground zones there have no fill: fill all zones in KiCad (B) and save the board";

/**
 * What to do about a rule area that keeps zones away from below a port, which stands on `own`; null where none does.
 */
function wayPastArea(board: BoardFile, at: Point, own: string): string | null {
  const isBelow = (layers: readonly string[]) => copperOn(board, layers).some((layer) => layer !== own);
  const area = ruleAreas(board).find(
    ({ no, points, layers }) => no.pour && isBelow(layers) && pointInPolygon(at, points),
  );
  if (!area) return null;
  const name = area.ref === null ? ["the rule area", area.name].filter(Boolean).join(" ") : `${area.ref}'s keepout`;
  return `${name} keeps ground away there: draw it anew so that it ends before the pad, and fill all zones`;
}

/** For a port that stands at a pad's edge on a layer. */
export function wayUnder(board: BoardFile, ground: readonly ZoneInfo[], layer: string, at: Point): string {
  const there = ground.filter((zone) => outlineHolds(zone, at));
  const isToFill = there.length > 0 && there.every(isUnfilled);
  const way = isToFill ? UNFILLED : "draw a filled ground zone under the pad, up to there";
  return capitalize(wayPastArea(board, at, layer) ?? way);
}

function isOfAntenna(board: BoardFile, { ref }: NetPad): boolean {
  const part = board.footprint(ref);
  return part !== undefined && isAntennaPart({ ref, footprint: part.libId });
}

function wayToGround({ board, net, items, ground, isFilled, isGround }: PortSite, pad: NetPad, layer: string): string {
  if (!isFilled) return UNFILLED;
  const past = wayPastArea(board, pad.at, layer);
  if (past !== null) return past;
  const place = pad.at.map(fmt).join(", ");
  const others = inTheWay(items, pad, (other) => other !== net && !isGround(other));
  if (others.length === 0 || !ground.some((zone) => outlineHolds(zone, pad.at)))
    return `draw a filled ground zone under the pad and the track that leaves it, at ${place}`;
  const keep = others.length > 1 ? "keep" : "keeps";
  return `${others.join(", ")} ${keep} the ground zone away there, at ${place}. Lead it past the pad, draw ground within ${BESIDE} mm beside the pad, or name another of the net's pads (ends)`;
}

/** An edge of a pad: its middle, its direction and its width. */
export interface PadEdge {
  at: Point;
  along: Point;
  width: number;
}

export function portAt(
  name: string,
  { at, along, width }: PadEdge,
  top: number,
  bottom: number,
  ohms: number,
  axes: Axes,
): EmPort {
  return {
    name,
    pad: name,
    at: axes.point(at),
    along: axes.direction(along),
    width: r6(width),
    top: r6(top),
    bottom: r6(bottom),
    ohms,
  };
}

type Standing = Pick<EmPort, "top" | "bottom" | "width" | "wall" | "strap">;

/** Down to what a port stands on. */
const heightOf = ({ top, bottom, wall, strap }: Standing): number =>
  Math.abs(top - (wall ?? strap ?? { top: bottom }).top);

/** The inductance of a flat wire, in H. */
const ofStrip = (long: number, wide: number): number =>
  Math.max(0, 0.2e-9 * long * (Math.log((2 * long) / wide) + 0.5));

/**
 * The inductance in H that an antenna's port adds before it. The real current comes along the board; the port's has to
 * rise from the ground, which mirrors it. On 1.4 mm of board a port 0.5 mm wide read an antenna of 13 − j10 Ω as
 * 13 + j5 Ω: so it was seen over 8 and over 15 mm of line, which were then taken off.
 */
export const antennaPort = (port: Standing): number => ofStrip(2 * heightOf(port), port.width) / 2;

/** In pF, for each mm of a port's height and of its width: what the open end of a pad has on FR-4. */
const END = { height: 0.03, width: 0.019 };

/**
 * A port's way to its ground in mm, and the inductance in H that this adds to the line. As far as the capacitance of
 * the pad's end balances it, the port is only a little more line. Without it lines of 50 Ω over 0.7 to 1.5 mm of board,
 * which were solved as −18 to −30 dB, read −27 to −38 dB.
 */
export function portWay(port: Standing & Pick<EmPort, "ohms">) {
  const { bottom, width, ohms, strap } = port;
  const height = heightOf(port);
  const aside = strap ? [-strap.from, strap.to].map((end) => end - width / 2).filter((past) => past > 0) : [];
  const long = strap ? 2 * height + Math.min(...aside) : height;
  const narrow = strap ? Math.min(width, Math.abs(strap.top - bottom)) : width;
  const balanced = (END.height * height + END.width * width) * 1e-12 * ohms ** 2;
  return { long, henries: Math.max(0, ofStrip(long, narrow) - balanced) };
}

/** The nets whose tracks run under a pad, on other layers than its own. */
function inTheWay(items: readonly CopperItem[], pad: NetPad, counts: (net: string) => boolean): string[] {
  const nets = items.flatMap(({ kind, layers, net, points, width }) => {
    if (kind === "via" || net === null || pad.layers.includes(layers[0]!) || !counts(net)) return [];
    const line = { parts: [{ pts: points.length > 2 ? [points[0]!, points.at(-1)!] : points, radius: width / 2 }] };
    return shapeGap(pad.shape, line) < PORT_PAST ? [net] : [];
  });
  return [...new Set(nets)];
}

/** In mm: how far in from its pad's edge a port may stand, and how far past a pad that no ground is drawn round. */
const PORT_INWARD = 4;
const PORT_PAST = 0.7;
const PORT_STEP = 0.1;
/** Where the ground under a port is looked for, in shares of its width. */
const ALONG: readonly number[] = [-0.5, -0.25, 0, 0.25, 0.5];

/** The end of a piece that is farther from a point. */
const farEnd = (piece: NetPiece, point: Point): Point =>
  distance(piece.pts[0]!, point) > distance(piece.pts.at(-1)!, point) ? piece.pts[0]! : piece.pts.at(-1)!;

interface PortPlace {
  edge: PadEdge;
  /** How far in from the pad's outer edge. */
  inward: number;
  layer: string;
}

/**
 * Where a port can stand: at the pad's outer edge, or where no ground reaches that (at the board's edge, round a plated
 * hole), further in through the pad and its antipad. What is left outside stays as the short stub that it is: a longer
 * piece of track without ground would spoil the answer.
 */
function* portPlaces(
  pad: NetPad,
  onPad: string,
  away: readonly NetPiece[],
  ground: readonly ZoneInfo[],
): Generator<PortPlace> {
  const edge = farEdge(pad, farEnd(away[0]!, pad.at));
  const toCentre = distance(edge.at, pad.at);
  for (let inward = 0; inward < toCentre; inward = r6(inward + PORT_STEP))
    yield { edge: { ...edge, at: between(edge.at, pad.at, inward / toCentre) }, inward, layer: onPad };
  // The ground's curves are drawn as short lines, so it may begin a little later.
  const past = Math.max(PORT_PAST, antipad(pad, onPad, ground) + 3 * PORT_STEP);
  let walked = toCentre;
  for (const { pts, width, layer } of away) {
    if (layer !== away[0]!.layer) return;
    for (const [i, b] of pts.slice(1).entries()) {
      const a = pts[i]!;
      const length = distance(a, b);
      const [x, y] = unit(a, b);
      for (let d = PORT_STEP; d < length; d += PORT_STEP) {
        const at = between(a, b, d / length);
        if (walked + d > PORT_INWARD || segmentShape(at, at, pad.shape) > past) return;
        yield { edge: { at, along: [-y, x], width }, inward: r3(walked + d), layer };
      }
      walked += length;
    }
  }
}

/**
 * What the ground on other layers keeps from a plated hole's pad, as KiCad has filled it; 0 where none is drawn round
 * it. Under a pad without a hole it is ground that the feed lacks.
 */
function antipad({ at, shape, layers }: NetPad, onPad: string, ground: readonly ZoneInfo[]): number {
  if (layers.length === 1) return 0;
  const around = ground.filter((zone) => outlineHolds(zone, at)).flatMap(({ fills }) => [...fills]);
  const gaps = around.flatMap(([layer, rings]) =>
    layer === onPad ? [] : rings.map((pts) => shapeGap(shape, { parts: [{ pts, radius: 0 }] })),
  );
  return gaps.length > 0 ? Math.min(...gaps) : 0;
}

/** In mm: the radius of what joins the grounds at a port, and how far from the port it is looked for. */
export const JOINT = 0.1;
const BESIDE = 1;
/** In mm: how far ground must reach to both sides of such a joint. */
const FIRM = 0.2;

interface GroundBeside {
  side: -1 | 1;
  /** Where it is joined to the ground below. */
  at: Point;
  gap: number;
}

/**
 * Where the ground beside a port is joined to the ground below it, as the connector or the IC there does. A coplanar
 * line's current returns beside it, and without that the port would add half a nanohenry.
 */
export function groundBeside(edge: PadEdge, isGround: (point: Point) => boolean): GroundBeside[] {
  const [x, y] = edge.along;
  return SIDES.flatMap((side) => {
    const gap = groundGap(edge, side, BESIDE, isGround);
    if (gap === null || !isGround(besideEdge(edge, side, gap + 2 * JOINT))) return [];
    const at = besideEdge(edge, side, gap + 1.5 * JOINT);
    // The mesh loses the tip of a zone between two pads, and the port would stand on nothing.
    const isFirm = SIDES.every((way) => isGround([at[0] - way * FIRM * y, at[1] + way * FIRM * x]));
    return isFirm ? [{ side, at, gap }] : [];
  });
}

/**
 * What joins the ground beside a port to that below it, where no other barrel is; `place` turns
 * points into those of the others.
 */
export const portJoints = (
  pad: string,
  beside: readonly GroundBeside[],
  span: readonly string[],
  others: readonly Pick<Barrel, "at" | "radius">[],
  place = (at: Point): Point => at,
): Barrel[] =>
  beside
    .filter(({ at }) => others.every((other) => distance(other.at, place(at)) >= other.radius + 2 * JOINT))
    .map(({ at }) => ({ at, radius: JOINT, net: null, source: `${pad} port`, span }));

/** How far under a coplanar line's pad its port's ground begins, in gaps to the ground beside. */
const WALL_DEPTH = 1.5;

/**
 * On a thick board a port that reached all the way down would take a coplanar line's current far from the ground that
 * it returns in, and read a line of 50 Ω as 46 to 49 Ω.
 */
export function wallUnder({ top, bottom, width }: EmPort, beside: readonly GroundBeside[]): EmPort["wall"] {
  if (beside.length < SIDES.length || !isFarBelow(top - bottom, beside)) return undefined;
  return {
    top: r6(top + Math.sign(bottom - top) * depthUnder(beside)),
    width: r6(width + 2 * (Math.max(...beside.map(({ gap }) => gap)) + 1.5 * JOINT)),
  };
}

const depthUnder = (beside: readonly GroundBeside[]): number => WALL_DEPTH * mean(beside.map(({ gap }) => gap));
const isFarBelow = (height: number, beside: readonly GroundBeside[]) => Math.abs(height) >= 1.5 * depthUnder(beside);

/** A strap of ground under a port, which rises to the ground beside it. It keeps clear of the next layer's copper. */
function strapUnder(width: number, top: number, next: number, beside: readonly GroundBeside[]) {
  const depth = Math.min(depthUnder(beside), Math.abs(next - top) / 2);
  const at = (depth: number) => r6(top + Math.sign(next - top) * depth);
  const [from, to] = SIDES.map((side) => {
    const ground = beside.find((each) => each.side === side);
    return r6(side * (width / 2 + (ground ? ground.gap + 2 * JOINT : 0)));
  }) as [number, number];
  return { bottom: at(1.5 * depth), strap: { top: at(depth), from, to } };
}

export const SIDES = [-1, 1] as const;

/** How far beside an edge ground begins; null where none does within a distance. */
export function groundGap(
  edge: PadEdge,
  side: number,
  within: number,
  isGround: (point: Point) => boolean,
): number | null {
  for (let gap = PORT_STEP / 2; gap <= within; gap += PORT_STEP / 2)
    if (isGround(besideEdge(edge, side, gap))) return gap;
  return null;
}

const besideEdge = (edge: PadEdge, side: number, gap: number): Point =>
  alongEdge(edge, side * (0.5 + gap / edge.width));

export const between = (a: Point, b: Point, part: number): Point => [
  a[0] + (b[0] - a[0]) * part,
  a[1] + (b[1] - a[1]) * part,
];

const alongEdge = ({ at, along, width }: PadEdge, part: number): Point => [
  at[0] + along[0] * width * part,
  at[1] + along[1] * width * part,
];

/**
 * A point of an edge and those beside it: outlines are simplified, and a port at the ground's very
 * edge would stand on nothing.
 */
function aroundEdge(edge: PadEdge, part: number): Point[] {
  const [x, y] = alongEdge(edge, part);
  const [dx, dy] = edge.along;
  return [-PORT_STEP, 0, PORT_STEP].map((out) => [x - out * dy, y + out * dx]);
}

interface Shaped {
  shape: CopperShape;
}

/** The pad's edge whose middle is farthest from a point. */
export const farEdge = (pad: Shaped, from: Point): PadEdge => edgeOf(pad, from, ({ at }) => distance(at, from), 0);

/** The pad's edge that faces away from a point; a long pad's ends don't win for being farther away. */
export function outerEdge(pad: Shaped, from: Point): PadEdge {
  return edgeOf(
    pad,
    from,
    ({ normal }, centre) => {
      const away = unit(from, centre);
      return normal[0] * away[0] + normal[1] * away[1];
    },
    1e-9,
  );
}

/** A port as wide as a round pad's radius has its ends on the pad so far from its centre, in radii. */
const CHORD = 0.85;

type Score = (edge: PadEdge & { normal: Point }, centre: Point) => number;

/** The pad's edge with the highest score; a later one must beat it by a margin. */
function edgeOf({ shape: { parts } }: Shaped, from: Point, score: Score, margin: number): PadEdge {
  const { pts, radius } = parts.find(({ pts }) => pts.length >= 4) ?? parts[0]!;
  if (pts.length <= 2) {
    const [a, b = a] = pts as [Point, Point?];
    const centre = distance(a, from) > distance(b, from) ? a : b;
    const [x, y] = unit(from, centre);
    const out = CHORD * radius;
    return { at: [centre[0] + x * out, centre[1] + y * out], along: [-y, x], width: Math.max(radius, 0.1) };
  }
  const centre: Point = [mean(pts.map(([x]) => x)), mean(pts.map(([, y]) => y))];
  let best: { edge: PadEdge; score: number } | undefined;
  for (const [i, a] of pts.entries()) {
    const b = pts[(i + 1) % pts.length]!;
    const width = distance(a, b);
    if (width <= 1e-6) continue;
    const along = unit(a, b);
    const middle: Point = [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2];
    const outward = along[1] * (middle[0] - centre[0]) - along[0] * (middle[1] - centre[1]) < 0 ? -1 : 1;
    const normal: Point = [outward * along[1], -outward * along[0]];
    const at: Point = [middle[0] + normal[0] * radius, middle[1] + normal[1] * radius];
    const scored = score({ at, along, width, normal }, centre);
    if (!best || scored > best.score + margin) best = { edge: { at, along, width }, score: scored };
  }
  // Only a pad without size has no edge.
  return best?.edge ?? { at: centre, along: [1, 0], width: 0.1 };
}

const mean = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;

/** The direction from one point to another; nowhere when they are one. */
export function unit(from: Point, to: Point): Point {
  const length = distance(from, to) || 1;
  return [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
}
