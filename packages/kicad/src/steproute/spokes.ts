// Gives a pad one more way into its pour. The spokes of its thermal relief end wherever a track passes close by, and
// KiCad takes a pad with too few of them for an error. A piece of track finds room beside them, or runs at 45°.

import type { Box } from "@gavrovesk/protocol/box";
import { greatest, groupBy } from "@gavrovesk/protocol/lists";
import { distance, lineLength, type Point } from "@gavrovesk/protocol/point";
import { round3 } from "@gavrovesk/protocol/rounding";
import { type BoardFile, type CopperShape, shapeDistance } from "../board.js";
import { child, firstOf } from "../cst.js";
import { copperItems, type OpenEnd, openEnds, toItem } from "../route/copper.js";
import { type ClearanceRules, keepsClear, Obstacles, obstacles } from "../route/obstacles.js";
import { type BoardPad, padsOf } from "../route/pads.js";
import { cellsIn, DIRS, knee, roundPoint } from "../route/points.js";
import { spiral, viaFits } from "../route/stitch.js";
import { boxHolds, fillHolds } from "../spatial.js";
import { numberOf } from "../util.js";
import { pours, poursOf, type ZoneInfo, zones } from "../zones.js";
import { add, over } from "./routes.js";
import { sizeOf } from "./search.js";
import type { NetSize, RoutedConnection, RouteStepSpec } from "./types.js";

/** A pad whose thermal relief has too few spokes on a layer. */
export interface StarvedPad {
  net: string;
  at: Point;
  layer: string;
}

/** How closely a pad and the way out of it are looked over, in mm. */
const LOOK = 0.05;
/** How many places across a pad a way is looked for from. */
const PLACES = 6;
/** How far from its pad the pour may begin, in mm. */
const REACH = 2;

/** The pieces of track that lead such pads into their pours, each clear of those before it. */
export function spokes(
  board: BoardFile,
  starved: readonly StarvedPad[],
  spec: Pick<RouteStepSpec, "geometry">,
  rules: ClearanceRules,
): RoutedConnection[] {
  if (starved.length === 0) return [];
  const around = new Obstacles(obstacles(board));
  // Of pads that lie on each other to make up one, KiCad tells one by one.
  const places = new Map(starved.map((pad) => [JSON.stringify(pad), pad]));
  return [...places.values()].flatMap(({ net, at, layer }) => {
    const isMeant = (pad: BoardPad) => pad.net === net && pad.layers.includes(layer) && distance(pad.at, at) < LOOK;
    const pads = padsOf(board).filter(isMeant);
    const pad = greatest(pads, ({ narrow }) => -narrow);
    const copper = { parts: pads.flatMap(({ shape }) => shape.parts) };
    if (!pad) return [];
    const usual = sizeOf(spec, net);
    // Between a chip's pins stands no track that is wider than they are.
    const size = { ...usual, width: Math.min(usual.width, pad.narrow) };
    const way = wayOut(board, around, { ...pad, copper }, layer, size.width, rules);
    const down = way ? undefined : wayDown(board, around, { ...pad, copper }, layer, size, rules);
    const points: Point[] | undefined = way ?? down;
    if (!points) return [];
    const width = size.width < usual.width && { width: size.width };
    const own = { net, path: [{ layer, points }], ...width, ...(down && { drop: down.at(-1)! }) };
    add(around, own, spec);
    const onto = way && ({ from: "zone", to: "zone" } as const);
    const length = round3(lineLength(points));
    return { ...own, from: `${pad.ref}.${pad.number}`, to: "", ...(onto && { onto }), length, vias: down ? 1 : 0 };
  });
}

/**
 * Such pieces of track on a board, of all nets but some: each leads from a pad into its pour,
 * and meets nothing else there.
 */
export function spokesOn(board: BoardFile, but: readonly string[]): OpenEnd[] {
  const poured = groupBy(
    pours(board).filter(({ net }) => !but.includes(net)),
    ({ net }) => net,
  );
  return [...poured].flatMap(([net, own]) => {
    const pads = padsOf(board).filter((pad) => pad.net === net);
    return openEnds(board, net).filter(
      ({ item: { layers }, tip, base }) =>
        own.some(({ fills }) => fills.get(layers[0]!)?.some((polygon) => fillHolds(polygon, tip))) &&
        pads.some((pad) => pad.layers.includes(layers[0]!) && shapeDistance(pad.shape, base) === 0),
    );
  });
}

/** Those of such pieces that stand in the way of some routes. */
export function spokesIn(
  routes: readonly RoutedConnection[],
  standing: readonly OpenEnd[],
  spec: Pick<RouteStepSpec, "geometry">,
  rules: ClearanceRules,
): OpenEnd[] {
  const around = over(new Obstacles(), routes, spec);
  return standing.filter(({ item: { net, layers, width }, base: from, tip: to }) => {
    const piece = { kind: "segment", net: net!, layer: layers[0]!, from, to, width } as const;
    return !keepsClear(around, [piece], rules);
  });
}

interface Way {
  ends: [from: Point, to: Point];
  cost: number;
}

/** The shortest straight way from a pad into its pour, on which no copper joins them yet if there is such a one. */
function wayOut(
  board: BoardFile,
  around: Obstacles,
  { net, at, shape, box, copper }: BoardPad & { copper: CopperShape },
  layer: string,
  width: number,
  rules: ClearanceRules,
): [Point, Point] | undefined {
  const poured = zones(board).filter(({ keepout, teardrop, fills }) => !keepout && !teardrop && fills.has(layer));
  const [filling, others] = [true, false].map((isOwn) => poured.filter((zone) => (zone.net === net) === isOwn));
  const isIn = (zones: readonly ZoneInfo[], point: Point) =>
    zones.some(({ fills }) => fills.get(layer)!.some((polygon) => fillHolds(polygon, point)));
  const isFilled = (point: Point) => isIn(filling!, point);
  const tracks = copperItems(board).filter((item) => item.net === net && item.layers.includes(layer));
  // Where the pour joins the next pad or a via, that does as well: below a chip is its own pad, and its pins stand
  // close. KiCad counts no track that ends beside the fill.
  const beside = padsOf(board).filter(
    (pad) => pad.net === net && pad.layers.includes(layer) && distance(pad.at, at) >= LOOK,
  );
  const isOnPad = (point: Point) =>
    beside.some((pad) => boxHolds(pad.box, point) && shapeDistance(pad.shape, point) === 0) && isFilled(point);
  const vias = tracks.filter(({ kind }) => kind === "via");
  const isOnVia = (point: Point) => vias.some((via) => toItem(point, via) <= via.width / 2) && isFilled(point);
  const own = tracks.filter(({ points }) => points.some((point) => shapeDistance(copper, point) === 0));
  const isLinked = (isThere: (point: Point) => boolean) => own.some(({ points }) => points.some(isThere));
  const [hasPad, hasVia] = [isLinked(isOnPad), isLinked(isOnVia)];
  // KiCad counts only what ends in the fill. With a track to elsewhere the pad has its second way: that it is not told
  // as starved, a track may lie where copper joins them already.
  const hasUncounted = own.some(({ points }) => !points.some(isFilled));
  const isOnTrack = (point: Point) => tracks.some((item) => toItem(point, item) <= item.width / 2);
  const isJoined = (point: Point) =>
    isFilled(point) || tracks.some((item) => toItem(point, item) <= (item.width + width) / 2);
  const gap = Math.max(0, ...filling!.map(reliefOf));

  const ways = placesIn(shape, box, at).flatMap((from) =>
    DIRS.flatMap((direction): Way[] => {
      const unit = Math.hypot(...direction);
      const along = (mm: number) =>
        roundPoint([from[0] + (direction[0] * mm) / unit, from[1] + (direction[1] * mm) / unit]);
      let edge = 0;
      while (shapeDistance(copper, along(edge)) === 0) edge += LOOK;
      /** `again` is what it costs to lie where copper joins them already; null where it may not. */
      const wayTo = (isThere: (point: Point) => boolean, start: number, again: (to: Point) => number | null): Way[] => {
        let end = start;
        while (end < edge + REACH && !isThere(along(end))) end += LOOK;
        const to = along(end + width / 2);
        const middle = along((edge + end) / 2);
        const more = isJoined(middle) ? again(to) : 0;
        if (end >= edge + REACH || !isThere(to) || more === null || isIn(others!, middle)) return [];
        // What is there already was not enough.
        if (isOnTrack(middle) && isOnTrack(to)) return [];
        const piece = { kind: "segment", net: net!, layer, from, to, width } as const;
        if (!keepsClear(around, [piece], rules)) return [];
        // KiCad counts a track that begins well within the pad.
        return [{ ends: [from, to], cost: more + end - edge + distance(from, at) / 100 }];
      };
      // Nearer than the gap, the fill is one of its spokes.
      const isInPour = (point: Point) => isFilled(point) && shapeDistance(copper, point) >= gap;
      return [
        ...wayTo(isInPour, edge + gap, (to) => (hasUncounted && !isOnTrack(to) ? REACH : null)),
        ...(hasPad ? [] : wayTo(isOnPad, edge, () => 0)),
        // The track to its own via joins a pad to the plane whatever becomes of the fill.
        ...(hasVia ? [] : wayTo(isOnVia, edge, () => REACH)),
      ];
    }),
  );
  return greatest(ways, ({ cost }) => -cost)?.ends;
}

/**
 * Where no pour is in reach on the pad's own layer: the way to the nearest via into one on another. It leaves the pad
 * along one of its sides, as the next pin may stand close by, and bends beyond it.
 */
function wayDown(
  board: BoardFile,
  around: Obstacles,
  { net, at, copper }: BoardPad & { copper: CopperShape },
  layer: string,
  { width, via }: NetSize,
  rules: ClearanceRules,
): Point[] | undefined {
  const below = poursOf(board, net).flatMap(({ fills }) =>
    [...fills].flatMap(([other, polygons]) => (other === layer ? [] : polygons)),
  );
  if (below.length === 0) return undefined;
  const isClear = (points: readonly Point[]) => {
    const pieces = points.slice(1).map((to, i) => {
      return { kind: "segment", net: net!, layer, from: points[i]!, to, width } as const;
    });
    return keepsClear(around, pieces, rules);
  };
  for (const to of spiral(at, REACH + via.size, 2 * LOOK)) {
    const beyond = shapeDistance(copper, to);
    // KiCad counts a track, and none that ends within the pad.
    if (beyond < via.size / 2 || beyond > REACH || !below.some((polygon) => fillHolds(polygon, to))) continue;
    if (!viaFits(around, net!, to, via, rules)) continue;
    const bend = knee(at, to);
    const way = bend ? [at, bend, to] : [at, to];
    if (isClear(way)) return way;
  }
  return undefined;
}

/** How far a zone's fill keeps from the pads that it joins by spokes, in mm. */
const reliefOf = ({ node }: ZoneInfo): number => numberOf(firstOf(child(node, "fill") ?? node, "thermal_gap"));

/** The middle of a pad, and places all over it. */
function placesIn(shape: CopperShape, box: Box, at: Point): Point[] {
  const apart = Math.min(box.x2 - box.x1, box.y2 - box.y1) / PLACES;
  return cellsIn(box, at, apart)
    .map(([i, j]) => roundPoint([at[0] + i * apart, at[1] + j * apart]))
    .filter((point) => shapeDistance(shape, point) === 0);
}
