// The branches of a heavy net that carry little of its current: how thin they may be, and what hangs on them.

import { sum } from "@gavrovesk/protocol/lists";
import { islandsOf, type NetItem } from "../connectivity.js";
import { isInNeck } from "../route/neck.js";
import { sizeOf } from "./search.js";
import type { RouteStepSpec } from "./types.js";

const SAME = 1e-6;

/** How wide a track between some sides of a net is at least, where less can flow there than the net carries. */
export function branchWidth(
  spec: RouteStepSpec,
  net: string,
  sides: readonly (readonly NetItem[])[],
): number | undefined {
  const { width, branches } = sizeOf(spec, net);
  if (!branches) return undefined;
  const most = sides.map((items) =>
    sum(items.map(({ kind, id }) => (kind === "pad" ? (branches.amps.get(id) ?? Number.POSITIVE_INFINITY) : 0))),
  );
  const own = branches.widths.find(({ amps }) => amps >= Math.min(...most) - 1e-9);
  return own && own.width < width ? own.width : undefined;
}

/** How wide what can flow between some sides wants a track: no wider than the net's. */
const widthBetween = (spec: RouteStepSpec, net: string, ...sides: NetItem[][]): number =>
  branchWidth(spec, net, sides) ?? sizeOf(spec, net).width;

/**
 * What of a net hangs on tracks that are thinner than its own, each with how wide these are: nothing that wants more is
 * to run on from there.
 */
export function onBranches(
  spec: RouteStepSpec,
  net: string,
  islands: readonly NetItem[][],
): ReadonlyMap<NetItem, number> {
  const { width, branches } = sizeOf(spec, net);
  if (!branches) return new Map();
  return new Map(
    islands.flatMap((items) => {
      const pads = items
        .filter((item) => item.kind === "pad")
        .map(({ shape, box }) => ({ shape, across: Math.min(box.x2 - box.x1, box.y2 - box.y1) }));
      const thin = items.filter(
        (item) => item.kind === "track" && item.width < width - SAME && !isInNeck(item.points, item.width, width, pads),
      );
      if (thin.length === 0) return [];
      const widest = Math.max(...thin.map((item) => (item.kind === "track" ? item.width : 0)));
      const parts = islandsOf(items.filter((item) => !thin.includes(item)));
      const hanging = parts.filter((part) => widthBetween(spec, net, part) <= widest + SAME);
      return [...thin, ...hanging.flat()].map((item) => [item, widest] as const);
    }),
  );
}

/** Whether a piece of a net wants more than the branch allows on which an item hangs. */
export const isTooMuch = (spec: RouteStepSpec, net: string, piece: NetItem[], branch: number): boolean =>
  widthBetween(spec, net, piece) > branch + SAME;
