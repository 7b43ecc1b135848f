// Which copper a removal takes away: all of some nets, what joins two pads, what serves a part, or what lies in an area.

import { type Box, grow } from "@gavrovesk/protocol/box";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { type BoardFile, segmentDistance } from "../board.js";
import { EditError } from "../errors.js";
import { pointInPolygon } from "../geometry.js";
import { SpatialIndex } from "../spatial.js";
import { zones } from "../zones.js";
import { withHanging } from "./cleanup.js";
import { type CopperItem, copperItems } from "./copper.js";
import { copperGraph, endsOf, reach, TOUCH, touchesPad } from "./graph.js";
import { type BoardPad, padsOf } from "./pads.js";

/** At most one of these. */
export interface RipUpOptions {
  /** Two pads as REF.PIN. */
  between?: readonly [string, string];
  /** A footprint's reference. */
  near?: string;
  at?: Point;
  r?: number;
  box?: readonly [x1: number, y1: number, x2: number, y2: number];
}

/** The tracks and vias to remove, in file order. Null for the nets stands for every net there, or the part's own. */
export function ripUpSet(board: BoardFile, nets: readonly string[] | null, options: RipUpOptions = {}): CopperItem[] {
  const { between, near, at, box } = options;
  const items = copperItems(board).filter((item) => item.net !== null);
  if (at || box) {
    const wanted = nets && new Set(nets);
    return items.filter((item) => (!wanted || wanted.has(item.net!)) && touchesArea(item, options));
  }
  const chosen = new Set(nets ?? netsOf(board, near, between));
  const candidates = items.filter((item) => chosen.has(item.net!));
  const named = [...chosen].join(", ") || "any net";
  if (between) {
    const graph = copperGraph(board, chosen);
    const [a, b] = between.map((pad) => {
      if (!graph.nodes.some((node) => node.kind === "pad" && node.pin === pad))
        throw new EditError(`rip_up: no pad ${pad} on ${named}.`);
      return reach(graph, pad);
    });
    return candidates.filter(({ uuid }) => a!.has(uuid) && b!.has(uuid));
  }
  if (near === undefined) return candidates;
  const pads = padsOf(board).filter(({ ref, net }) => ref === near && (!nets || nets.includes(net ?? "")));
  const served = servedBy(board, new Set([near]), nets, false);
  if (pads.length === 0 && served.size === 0) throw new EditError(`rip_up: ${near} has no pad on ${named}.`);
  return copperItems(board).filter(({ uuid }) => served.has(uuid));
}

/**
 * The tracks and vias that go when some parts move, by their uuids. What joins pads of another net and only has a corner or
 * a via on the parts' pads stays.
 */
export const copperServing = (board: BoardFile, refs: ReadonlySet<string>): ReadonlySet<string> =>
  servedBy(board, refs, null, true);

/**
 * What some parts' pads reach, and what ends on them with another net's name: a pad that moves to another net leaves the old
 * one's tracks behind, which short the two. Of these `looseOnly` takes only what leads nowhere else. Null stands for all nets.
 */
function servedBy(board: BoardFile, refs: ReadonlySet<string>, nets: readonly string[] | null, looseOnly: boolean) {
  const pads = padsOf(board).filter(({ ref }) => refs.has(ref));
  const own = copperGraph(board, new Set(nets ?? pads.flatMap(({ net }) => net ?? [])));
  const starts = own.nodes.filter(
    (node) => node.kind === "pad" && refs.has(node.pin.slice(0, node.pin.lastIndexOf("."))),
  );
  const served = new Set(starts.flatMap(({ id }) => [...reach(own, id)]));

  const left = leftOn(pads, copperItems(board)).filter(({ net }) => !nets || (net !== null && nets.includes(net)));
  if (left.length === 0) return served;
  const former = copperGraph(board, new Set(left.flatMap(({ net }) => net ?? [])));
  const reached = new Set(left.flatMap(({ uuid }) => [uuid, ...reach(former, uuid)]));
  for (const { uuid } of withHanging(board, left, looseOnly)) if (reached.has(uuid)) served.add(uuid);
  return served;
}

/** The tracks and vias that end on pads, but on none that has their net. */
function leftOn(pads: readonly BoardPad[], items: readonly CopperItem[]): CopperItem[] {
  const index = new SpatialIndex<BoardPad>();
  for (const pad of pads) if (pad.type !== "np_thru_hole") index.add(pad, pad.box, pad.layers);
  return items.filter((item) => {
    const { net, layers, width } = item;
    const met = endsOf(item).flatMap((end) =>
      layers.flatMap((layer) =>
        index.near(end, width / 2 + TOUCH, layer).filter(({ shape }) => touchesPad(end, width, shape)),
      ),
    );
    return met.length > 0 && met.every((pad) => net === null || pad.net !== net);
  });
}

/** The nets of a part's pads, or of two pads. */
function netsOf(board: BoardFile, near: string | undefined, between: readonly string[] = []): string[] {
  const pads = padsOf(board).filter(({ ref, number }) => ref === near || between.includes(`${ref}.${number}`));
  return pads.flatMap(({ net }) => net ?? []);
}

/** Whether an item's copper reaches into a circle or a box. An arc counts as two straight pieces through its middle. */
export function touchesArea({ points, width }: CopperItem, { at, r = 0, box }: RipUpOptions): boolean {
  const half = width / 2;
  const pieces = points.length === 1 ? [[points[0]!, points[0]!]] : points.slice(1).map((b, i) => [points[i]!, b]);
  return pieces.some(([a, b]) => {
    if (at) return segmentDistance(at, a!, b!) <= r + half;
    if (!box) return false;
    const [x1, y1, x2, y2] = box;
    return crossesBox(a!, b!, grow({ x1, y1, x2, y2 }, half));
  });
}

/** Whether some length of a segment, or a point, lies in a box. */
function crossesBox(a: Point, b: Point, { x1, y1, x2, y2 }: Box): boolean {
  let [from, to] = [0, 1];
  for (const [start, end, low, high] of [
    [a[0], b[0], x1, x2],
    [a[1], b[1], y1, y2],
  ] as const) {
    const step = end - start;
    if (step === 0) {
      if (start < low || start > high) return false;
      continue;
    }
    const [in_, out] = step > 0 ? [low, high] : [high, low];
    from = Math.max(from, (in_ - start) / step);
    to = Math.min(to, (out - start) / step);
  }
  return from < to;
}

/** The ids of the teardrops that hang on items about to be removed. KiCad's board editor makes them anew. */
export function teardropsOn(board: BoardFile, items: readonly CopperItem[]): string[] {
  return zones(board).flatMap(({ uuid, teardrop, net, layers, outline, node }) => {
    const polygon = teardrop && net !== null ? outline.find((points) => points.length >= 3) : undefined;
    const hangs =
      polygon &&
      items.some(
        (item) => item.net === net && item.layers.some((layer) => layers.includes(layer)) && liesIn(item, polygon),
      );
    return hangs ? uuid || `@${node.start}` : [];
  });
}

function liesIn({ kind, points, width }: CopperItem, polygon: readonly Point[]): boolean {
  if (points.some((point) => pointInPolygon(point, [...polygon]))) return true;
  return kind === "via" && polygon.some((corner) => distance(corner, points[0]!) <= width / 2 + 0.01);
}
