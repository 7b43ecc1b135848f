// The ways by which pads drop to their planes. One that stands where another track has to pass can be led there
// elsewhere. Other copper in the way of a track is found here, too.

import { groupBy, sum } from "@gavrovesk/protocol/lists";
import { lineLength } from "@gavrovesk/protocol/point";
import type { BoardFile } from "../board.js";
import { type CopperItem, copperItems } from "../route/copper.js";
import { type ClearanceRules, keepsClear, type NewCopper, Obstacles } from "../route/obstacles.js";
import { type BoardPad, padsOf } from "../route/pads.js";
import { fmt } from "../route/points.js";
import { boxHolds } from "../spatial.js";
import { planes } from "./open.js";
import { type Copper, over } from "./routes.js";
import type { RoutedConnection, RouteStepSpec } from "./types.js";

/** A via with the track that leads to it. */
export type Drop = readonly CopperItem[];

/** The longest such way, in mm. */
const LONGEST = 3;

/** Those on a board, of all nets but some. Where a pad has several vias for its current, they stay. */
export function dropsOn(board: BoardFile, but: readonly string[]): Drop[] {
  const poured = planes(
    board,
    board.netNames().filter((net) => !but.includes(net)),
  );
  const items = copperItems(board).filter(({ net }) => net !== null && poured.has(net));
  return [...groupBy(items, ({ net }) => net!).values()].flatMap(joined).filter((way) => {
    const tracks = way.filter(({ kind }) => kind !== "via");
    const length = sum(tracks.map(({ points }) => lineLength(points)));
    return way.length === tracks.length + 1 && length > 0 && length <= LONGEST;
  });
}

/** The pads of its net that such a way leads from. */
export function padsAt(board: BoardFile, drop: Drop): BoardPad[] {
  const tips = drop.flatMap(({ kind, points }) => (kind === "via" ? [] : points));
  return padsOf(board).filter((pad) => pad.net === drop[0]!.net && tips.some((tip) => boxHolds(pad.box, tip)));
}

/** The items that meet at their ends. */
function joined(items: readonly CopperItem[]): CopperItem[][] {
  const endsOf = ({ points }: CopperItem) => [points[0]!, points.at(-1)!].map(fmt);
  const meeting = new Map<string, CopperItem[]>();
  for (const item of items) for (const end of endsOf(item)) meeting.set(end, [...(meeting.get(end) ?? []), item]);
  const left = new Set(items);
  return items.flatMap((first) => {
    if (!left.delete(first)) return [];
    const way = [first];
    for (const item of way)
      for (const next of endsOf(item).flatMap((end) => meeting.get(end)!)) if (left.delete(next)) way.push(next);
    return [way];
  });
}

/** Those that stand in the way of some routes. */
export function dropsIn(
  routes: readonly RoutedConnection[],
  drops: readonly Drop[],
  spec: Pick<RouteStepSpec, "geometry">,
  rules: ClearanceRules,
): Drop[] {
  const around = over(new Obstacles(), routes, spec);
  return drops.filter((drop) => !keepsClear(around, drop.map(asNew), rules));
}

/** The tracks and vias of other nets on a board that some ways run across, by their uuids. */
export function acrossOn(
  board: BoardFile,
  ways: readonly Copper[],
  spec: Pick<RouteStepSpec, "geometry">,
  rules: ClearanceRules,
): string[] {
  const around = over(new Obstacles(), ways, spec);
  const isMet = (item: CopperItem) => item.net !== null && !keepsClear(around, [asNew(item)], rules);
  return copperItems(board).flatMap((item) => (isMet(item) ? item.uuid : []));
}

function asNew({ kind, net, layers, points, width, drill }: CopperItem): NewCopper {
  const [from, to] = [points[0]!, points.at(-1)!];
  return kind === "via"
    ? { kind, net: net!, at: from, size: width, drill }
    : { kind: "segment", net: net!, layer: layers[0]!, from, to, width };
}
