// Whether a pad's vias lead to its plane. Tracks on that layer may have cut off the piece on which they end: all is
// joined then, as KiCad finds, but by other vias, and what flows there goes a long way round.

import { type BoardFile, copperLayers, type PadInfo } from "@gavrovesk/kicad/board";
import { type FillItem, filledArea, itemsByNet, largePours, type NetItem, touch } from "@gavrovesk/kicad/connectivity";
import { once } from "@gavrovesk/kicad/util";
import { greatest } from "@gavrovesk/protocol/lists";
import { planesOf } from "./checks/routing/planes.js";
import { isHole } from "./checks/routing/sheet.js";
import { copperWays, shortestWay } from "./checks/routing/ways.js";

/** A pad as REF.PIN. */
export interface PlanePad extends Pick<PadInfo, "at"> {
  name: string;
  net: string;
}

/** Of each net that was asked for, its copper, and of its pours the large pieces. */
const known = once((_: BoardFile) => new Map<string, { items: readonly NetItem[]; large: FillItem[] }>());

function copperOf(board: BoardFile, net: string) {
  const items = known(board).get(net)?.items ?? itemsByNet(board, new Set([net])).get(net) ?? [];
  const copper = known(board).get(net) ?? { items, large: largePours(items) };
  known(board).set(net, copper);
  return copper;
}

/** Whether a pad needs no via to its plane: it lies in that, or in a pour of a net that has none on other layers. */
export function liesInPlane(board: BoardFile, { name, net }: PlanePad): boolean {
  const { items, large } = copperOf(board, net);
  const pad = items.find((item) => item.id === name);
  const plane = greatest(large, (fill) => filledArea([fill]));
  if (!pad || !plane) return false;
  const isElsewhere = large.some(({ layers }) => ![...layers].some((layer) => pad.layers.has(layer)));
  return touch(pad, plane) || (!isElsewhere && large.some((fill) => touch(pad, fill)));
}

/**
 * Tells the vias that lead from a pad's layer to the plane on others, and not to a small piece of it. Null for a pad
 * that lies in the plane itself, or whose net has none on other layers.
 */
function leadsToPlane(board: BoardFile, { name, net }: PlanePad): ((item: NetItem) => boolean) | null {
  const { items, large } = copperOf(board, net);
  const pad = items.find((item) => item.id === name);
  const plane = greatest(large, (fill) => filledArea([fill]));
  if (!pad || !plane || touch(pad, plane)) return null;
  const others = large.filter(({ layers }) => [...layers].every((layer) => !pad.layers.has(layer)));
  return others.length > 0 ? (item) => isHole(item) && others.some((fill) => touch(item, fill)) : null;
}

/**
 * Of a pad with vias no more than `beside` away by copper, how far the next one is that leads to the plane, if none of
 * those does: infinite beyond `within`. 0 for all other pads.
 */
export function wayToPlane(board: BoardFile, pad: PlanePad, beside: number, within = beside): number {
  const ways = copperWays(board, pad.net);
  if (shortestWay(ways, pad.at, within) > beside) return 0;
  const isToPlane = leadsToPlane(board, pad);
  const way = isToPlane ? shortestWay(ways, pad.at, within, isToPlane, true) : 0;
  return way > beside ? way : 0;
}

/** How far from its pad a via may stand, in mm. */
const BESIDE = 1.5;

/** Whether a via beside a pad would meet its net's pour on another layer: it may, while none is poured on any. */
export function mayMeetPour(board: BoardFile, { name, net, at }: PlanePad): boolean {
  const own = copperOf(board, net).items.find(({ id }) => id === name)?.layers;
  const planeOn = planesOf(board, (each) => each === net);
  const planes = copperLayers(board.layers.copper).flatMap((layer) => (own?.has(layer) ? [] : (planeOn(layer) ?? [])));
  return planes.length === 0 || planes.some((plane) => plane.holds(at) || plane.edgeFrom(at, BESIDE) <= BESIDE);
}

/** Whether a via no more than `beside` away from a pad by copper ends on a pour on another layer, however small. */
export function meetsPour(board: BoardFile, { name, net, at }: PlanePad, beside: number): boolean {
  const { items } = copperOf(board, net);
  const own = items.find(({ id }) => id === name)?.layers;
  const others = items.filter(({ kind, layers }) => kind === "fill" && ![...layers].some((layer) => own?.has(layer)));
  const isOnPour = (item: NetItem) => isHole(item) && others.some((fill) => touch(item, fill));
  return Number.isFinite(shortestWay(copperWays(board, net), at, beside, isOnPour));
}
