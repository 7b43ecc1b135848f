// How the current of capacitors comes back to their chips, over all layers: tracks may leave a plane in one piece and
// still part it between the two, and the chip's own ground may have no way down to it.

import { type BoardFile, copperLayers } from "@gavrovesk/kicad/board";
import { filledArea, islandsByNet, islandsOf, itemsByNet, type NetItem } from "@gavrovesk/kicad/connectivity";
import { copperItems } from "@gavrovesk/kicad/route";
import { refOf } from "@gavrovesk/kicad/steproute";
import { once } from "@gavrovesk/kicad/util";
import { greatest } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import { isFarRound, mostRound } from "./checks/routing/farfed.js";
import { isPlane, type Plane, referencesOf } from "./checks/routing/planes.js";
import { isHole } from "./checks/routing/sheet.js";
import { copperWays, shortestWay } from "./checks/routing/ways.js";
import { type BoardPad, padName, padsByNet } from "./checks/survey.js";
import type { PlanePad } from "./planeways.js";
import { rule } from "./rules.js";

/** How many times as far as it should be a way by copper is looked for. */
export const LOOKED_FOR = 4;

export interface WayBack {
  /** The chip's ground pad that is nearest to the capacitor's. */
  back: BoardPad;
  /** How far these two are apart, in mm. */
  apart: number;
  /** By copper, in mm: infinite beyond `within`, and where no copper joins them. */
  way: number;
  within: number;
  /** Whether the chip's ground has a via beside it. */
  isLedDown: boolean;
}

/** From a capacitor's ground pad to its chip's ground; null where that has none near it. */
export function wayBack(board: BoardFile, { net, at }: PlanePad, chip: string): WayBack | null {
  const { max } = rule("LW-504").params;
  const reach = LOOKED_FOR * max;
  // An address pin and an amplifier's reference input are tied to ground, too, and carry no supply's current.
  const carries = ({ pintype }: { pintype?: string }) => !/^(?:input|output|bidirectional)/.test(pintype ?? "");
  const pads = (padsByNet(board).get(net) ?? []).filter((pad) => pad.part.reference === chip && carries(pad));
  const back = greatest(pads, (pad) => -distance(pad.at, at));
  const apart = back ? distance(back.at, at) : reach;
  if (!back || apart > reach / 2) return null;
  // Nothing longer is looked for than what is told.
  const within = Math.max(reach, Math.ceil(mostRound(apart)) + 1);
  const names = new Set(pads.map(padName));
  const ways = copperWays(board, net);
  const isLedDown = pads.some((pad) => shortestWay(ways, pad.at, max) <= max);
  const leadsOver = (plane: Plane) => [at, back.at].every((end) => plane.netAt(end) === net);
  const isWhole = isLedDown && wholePlanes(board).some(leadsOver);
  const isBack = ({ kind, id }: { kind: string; id: string }) => kind === "pad" && names.has(id);
  return { back, apart, way: isWhole ? apart : shortestWay(ways, at, within, isBack, true), within, isLedDown };
}

/**
 * Whether such a way goes far round, not counting the `down` mm from the capacitor to its via. An open connection is
 * KiCad's to tell.
 */
export const leadsFarRound = (
  board: BoardFile,
  { name, net }: PlanePad,
  { back, apart, way }: WayBack,
  down: number,
): boolean =>
  isFarRound(way - down, apart) &&
  (Number.isFinite(way) ||
    islandsByNet(board, [net])
      .get(net)!
      .some((items) => [name, padName(back)].every((pad) => items.some(({ id }) => id === pad))));

/**
 * Whether a chip's vias lead to a piece of ground that only tracks join to the most of it: mostly they are as thin as
 * the pin that they lead to.
 */
export function hangsOnTracks(board: BoardFile, net: string, chip: string): boolean {
  const items = itemsByNet(board, new Set([net])).get(net) ?? [];
  const pieces = islandsOf(items.filter(({ kind }) => kind !== "track"));
  const isOwn = ({ kind, id }: NetItem) => kind === "pad" && refOf(id) === chip;
  const own = pieces.filter((piece) => piece.some(isOwn) && piece.some(isHole));
  const most = Math.max(0, ...own.map(filledArea));
  return most > 0 && most < Math.max(...pieces.map(filledArea)) / 2;
}

/** The inner planes of ground in which no track runs: they lead everywhere, and no way has to be looked for. */
const wholePlanes = once((board: BoardFile): Plane[] => {
  const tracked = new Set(copperItems(board).flatMap(({ kind, layers }) => (kind === "via" ? [] : layers)));
  const planeOn = referencesOf(board);
  return copperLayers(board.layers.copper).flatMap((layer) =>
    isPlane(board, layer) && !tracked.has(layer) ? (planeOn(layer) ?? []) : [],
  );
});
