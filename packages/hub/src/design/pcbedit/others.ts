// Lets a step move other steps' tracks: where they leave one of its connections no way, they are taken off and drawn again
// together with it. That holds only if the step lacks less afterwards, and the other nets nothing.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { type CopperItem, copperItems } from "@gavrovesk/kicad/route";
import {
  type FailedConnection,
  isOver,
  planes,
  type RoutedConnection,
  type RouteStepSpec,
} from "@gavrovesk/kicad/steproute";
import type { ClassKind } from "@gavrovesk/protocol/layout";
import { groupBy, sum, unique } from "@gavrovesk/protocol/lists";
import { lineLength } from "@gavrovesk/protocol/point";
import type { LayoutRecord } from "../../layout/model.js";
import { isRouted } from "../copper/routed.js";
import type { CopperSettings } from "../copper/types.js";
import type { WholeStep } from "./whole.js";

/** Where these run is settled by more than what is in their way. */
const SETTLED: ReadonlySet<ClassKind | null> = new Set([
  ...(["diff", "rf", "ground", "switching", "high-current", "high-voltage"] as const),
]);
/** A step that has looked at so many states takes no second try: it would take minutes. */
const ENOUGH = 20_000_000;
/** The most nets that make room. */
const MOST = 12;
/** Widths this close are the same, in mm. */
const SAME = 1e-6;

export interface RoomTools {
  route(start: BoardFile, spec: RouteStepSpec): Promise<WholeStep>;
  /** The board without all tracks and vias of some nets, filled by KiCad. */
  without(nets: string[]): Promise<BoardFile>;
  geometryOf(nets: string[]): RouteStepSpec["geometry"];
}

/** The step as it is drawn best, and the nets that were drawn again with it. */
export async function routeWithRoom(
  board: BoardFile,
  spec: RouteStepSpec,
  settings: CopperSettings,
  layout: LayoutRecord,
  { route, without, geometryOf }: RoomTools,
  signal: AbortSignal,
): Promise<{ result: WholeStep; moved: string[] }> {
  const first = { result: await route(board, spec), moved: [] };
  const moved = makingRoom(board, first.result, spec, settings);
  if (moved.length === 0 || isOver(spec)) return first;
  const geometry = new Map([...spec.geometry, ...geometryOf(moved)]);
  const more = { ...spec, nets: [...spec.nets, ...moved], geometry, moved };
  try {
    const result = await route(await without(moved), more);
    return isBetter(board, first.result, result, moved, layout, settings) ? { result, moved } : first;
  } catch (error) {
    // What was drawn already stands, whatever ends the second try.
    if (signal.aborted) throw error;
    console.error(`Drawing ${moved.join(", ")} again to make room failed:`, error);
    return first;
  }
}

/** The nets that may make room for what a step could not draw: plain ones that only the router has drawn. */
function makingRoom(
  board: BoardFile,
  { failed, states }: Pick<WholeStep, "failed" | "states">,
  { nets }: RouteStepSpec,
  { geometry }: CopperSettings,
): string[] {
  const closing = unique(failed.flatMap(({ closedBy = [] }) => closedBy)).filter((net) => !nets.includes(net));
  if (closing.length === 0 || states > ENOUGH) return [];
  const byNet = groupBy(copperItems(board), ({ net }) => net);
  const poured = planes(board, closing);
  return closing
    .filter((net) => {
      const { controlled, kind, width } = geometry(net);
      const isAsNow = (item: CopperItem) => isRouted(item) && (item.kind === "via" || item.width <= width + SAME);
      return !controlled && !poured.has(net) && !SETTLED.has(kind) && (byNet.get(net) ?? []).every(isAsNow);
    })
    .slice(0, MOST);
}

/** How much longer a net may be that has made room. */
const LONGER = 1.5;
/** How many vias more a supply may have for each connection that it made room for. */
const MORE_VIAS = 2;

/** Whether a second try, for which some nets made room, is worth it. */
function isBetter(
  start: BoardFile,
  first: { failed: readonly FailedConnection[] },
  second: { failed: readonly FailedConnection[]; routed: readonly RoutedConnection[] },
  moved: readonly string[],
  { steps }: LayoutRecord,
  { geometry }: CopperSettings,
): boolean {
  if (second.failed.length >= first.failed.length || second.failed.some(({ net }) => moved.includes(net))) return false;
  return moved.every((net) => {
    const had = copperItems(start).filter((item) => item.net === net);
    const has = second.routed.filter((route) => route.net === net);
    const vias = had.filter(({ kind }) => kind === "via").length;
    const length = sum(had.map(({ points }) => lineLength(points)));
    const planned = steps.flatMap(({ nets, layers }) => (nets.includes(net) ? layers : []));
    const mayRunOn = (layer: string) =>
      planned.length === 0 || planned.includes(layer) || had.some(({ layers }) => layers.includes(layer));
    if (!has.every(({ path }) => path.every((leg) => "via" in leg || mayRunOn(leg.layer)))) return false;
    const more = geometry(net).kind === "power" ? MORE_VIAS * (first.failed.length - second.failed.length) : 0;
    return (
      sum(has.map((route) => route.vias)) <= vias + more && sum(has.map((route) => route.length)) <= LONGER * length
    );
  });
}
