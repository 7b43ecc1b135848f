// Finds out whether what a step leaves open has ways on layers that the step was kept from, before an answer says so.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { isOver, type RouteStepSpec } from "@gavrovesk/kicad/steproute";
import { unique } from "@gavrovesk/protocol/lists";
import { firstFew } from "@gavrovesk/protocol/text";
import type { CopperSettings } from "../copper/types.js";
import { MOST_NAMED, stillOpen } from "./others.js";
import type { WholeStep } from "./whole.js";

export interface MoreLayers {
  layers: readonly string[];
  nets: readonly string[];
  /** What is open there, too; null where that is no less. */
  left: WholeStep["failed"] | null;
}

const SHOWN = 6;

/**
 * What is left on all those layers; undefined where the step had them, where somebody keeps one of the nets to fewer, or
 * without time.
 */
export async function onMoreLayers(
  { board, failed }: Pick<WholeStep, "board" | "failed">,
  { layers: had, until = Number.POSITIVE_INFINITY }: Pick<RouteStepSpec, "layers" | "until">,
  layers: readonly string[],
  { geometry }: Pick<CopperSettings, "geometry">,
  route: (board: BoardFile, nets: readonly string[], limit: Partial<RouteStepSpec>) => Promise<WholeStep>,
  signal: AbortSignal,
): Promise<MoreLayers | undefined> {
  const open = stillOpen({ failed });
  const nets = unique(open.map(({ net }) => net));
  const isBound = (net: string) => geometry(net).controlled || geometry(net).row?.layers;
  const isNone = nets.length === 0 || nets.length > MOST_NAMED || layers.every((layer) => had.includes(layer));
  if (isNone || nets.some(isBound) || isOver({ until })) return undefined;
  try {
    const made = await route(board, nets, { lostAt: open.length, until });
    if (isOver({ until })) return undefined;
    const left = stillOpen(made);
    return { layers, nets, left: made.isGivenUp || left.length >= open.length ? null : left };
  } catch (error) {
    // What was drawn stands without the advice.
    if (signal.aborted) throw error;
    console.error(`Looking for ways for ${nets.join(", ")} on ${layers.join(", ")} failed:`, error);
    return undefined;
  }
}

/** The call that draws them there; null where it would draw nothing. */
export function moreLayersNote(
  { layers, nets, left }: MoreLayers,
  { layers: had }: Pick<RouteStepSpec, "layers">,
  viaBudget: number | null,
): string | null {
  if (!left) return null;
  const names = left.map(({ net, from, to }) => `${net} ${from} → ${to}`);
  const but = names.length > 0 ? ` but ${firstFew(names, SHOWN, ", ")}` : "";
  const more = layers.filter((layer) => !had.includes(layer)).join(", ");
  const budget = viaBudget === null ? "" : `, viaBudget: ${viaBudget}`;
  return `Tried on ${had.join(", ")} alone. With ${more}, too, the router has found ways for all that is left${but}: route_step {nets: ${JSON.stringify(nets)}, layers: ${JSON.stringify(layers)}${budget}}.`;
}
