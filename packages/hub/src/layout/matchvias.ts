// The vias beside the parts to ground of an RF line's match. Such a part works by its few picofarads or nanohenries,
// and the way to a far via adds as many again.

import type { BoardFile, PadInfo } from "@gavrovesk/kicad/board";
import { copperItems } from "@gavrovesk/kicad/route";
import { fillHolds } from "@gavrovesk/kicad/spatial";
import { poursOf } from "@gavrovesk/kicad/zones";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { distance } from "@gavrovesk/protocol/point";
import type { CopperSettings } from "../design/copper/types.js";
import type { ViaOp } from "../design/pcbops/types.js";
import { radioLines } from "./inlines.js";
import { isMatching } from "./roles/match.js";

/** How far from the pad's middle a via may be that stands there already, in mm. */
const BESIDE = 1.5;

/** Whether a plane of a pad's net lies below its middle, or another place, on a layer that the pad doesn't reach. */
export const isOverPlane = (
  board: BoardFile,
  { net = "", at, layers }: Pick<PadInfo, "net" | "at" | "layers">,
): boolean =>
  poursOf(board, net).some(({ fills }) =>
    [...fills].some(
      ([layer, polygons]) => !layers.includes(layer) && polygons.some((polygon) => fillHolds(polygon, at)),
    ),
  );

/** Those that the match of a step's lines still lacks. */
export function matchVias(
  board: BoardFile,
  { geometry }: Pick<CopperSettings, "geometry">,
  nets: readonly string[],
  group: string,
): (ViaOp & { near: string })[] {
  const radio = radioLines(board, geometry);
  const lines = nets.filter((net) => radio.has(net));
  if (lines.length === 0) return [];
  const vias = copperItems(board).filter(({ kind }) => kind === "via");
  return board.footprints().flatMap(({ reference: ref, value, libId: footprint, pads }) => {
    const foot = pads.find(({ net = "" }) => isGround(net));
    const isShunt = pads.length === 2 && pads.some(({ net = "" }) => lines.includes(net));
    if (!foot?.net || !isShunt || !isMatching({ ref, value, footprint })) return [];
    const { net, at, number } = foot;
    const hasVia = vias.some((via) => via.net === net && distance(via.points[0]!, at) <= BESIDE);
    return !hasVia && isOverPlane(board, foot) ? [{ op: "via", net, near: `${ref}.${number}`, stub: true, group }] : [];
  });
}

export const matchNote = (vias: readonly { net: string; near: string }[]): string =>
  `Vias lead the match’s parts to ground beside them: ${vias.map(({ near, net }) => `${near} (${net})`).join(", ")}.`;
