// Vias to the plane where a load's current comes back: by the pour beside the pad alone it would go through whatever necks the
// tracks of this step and of later ones leave there.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { copperItems } from "@gavrovesk/kicad/route";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { greatest, unique } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import type { CopperSettings } from "../design/copper/types.js";
import type { ViaOp } from "../design/pcbops/types.js";
import { COOL, classWidth } from "./ipc.js";
import { isOverPlane } from "./matchvias.js";
import { padCurrents, padLimits, type Return, type RowOf, returnsTo, viasFor } from "./padvias.js";
import { isTvs } from "./roles/parts.js";

/** How far from the pad's middle a via may be that stands there already, in mm. */
const BESIDE = 2.5;

/** Those that the parts still lack by which what a step's nets carry surely returns, or what comes back to a ground of its own. */
export function returnVias(
  board: BoardFile,
  { geometry }: Pick<CopperSettings, "geometry">,
  nets: readonly string[],
  group: string,
): (ViaOp & { near: string })[] {
  const rowOf = (net: string) => geometry(net).row;
  if (!nets.some((net) => isGround(net) || rowOf(net)?.current)) return [];
  const currents = padCurrents(board, rowOf);
  const limitsOn = (net: string) => padLimits(board, net, rowOf, currents);
  const vias = copperItems(board).filter(({ kind }) => kind === "via");
  return board.netNames().flatMap((ground) => {
    if (!isGround(ground)) return [];
    const surges = clampsTo(board, ground, rowOf);
    return [...returnsTo(board, ground, rowOf, limitsOn), ...surges].flatMap(({ ref, from, amps }) => {
      const own = board.footprint(ref)!.pads.filter(({ net }) => net === ground);
      const pad = greatest(own, ({ size }) => size[0] * size[1]);
      // A leg in a hole reaches every plane.
      if (!(nets.includes(from) || nets.includes(ground)) || !pad || own.some(({ type }) => type === "thru_hole"))
        return [];
      const { at, number } = pad;
      if (!isOverPlane(board, pad)) return [];
      const there = vias.filter((via) => via.net === ground && distance(via.points[0]!, at) <= BESIDE).length;
      const { via, width: usual } = geometry(ground);
      const count = viasFor(amps, via.drill);
      const width = classWidth(amps / count, COOL, usual);
      return Array.from({ length: Math.max(0, count - there) }, () => {
        return { op: "via" as const, net: ground, near: `${ref}.${number}`, stub: true, width, group };
      });
    });
  });
}

/** A surge is short: whatever the supply carries, the vias of so many A do for what protects it. */
const SURGE = 1.5;

/** What protects a supply leads surges to ground, by vias of its own. */
function clampsTo(board: BoardFile, ground: string, rowOf: RowOf): Return[] {
  return board.footprints().flatMap(({ reference: ref, value, libId: footprint, pads }) => {
    const [from, ...more] = unique(pads.flatMap(({ net }) => (net === undefined || net === ground ? [] : net)));
    const amps = from !== undefined && more.length === 0 && !isGround(from) ? (rowOf(from)?.current ?? 0) : 0;
    return amps > 0 && isTvs({ ref, value, footprint }) ? { ref, from: from!, amps: Math.min(amps, SURGE) } : [];
  });
}

export const returnNote = (vias: readonly { net: string; near: string }[]): string =>
  `Vias lead what flows through loads and clamps back to ground: ${unique(vias.map(({ near, net }) => `${near} (${net})`)).join(", ")}.`;
