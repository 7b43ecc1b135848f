// Vias to the plane where the current of a load or a converter comes back: by the pour beside the pad alone it would go
// through whatever necks the tracks of this step and of later ones leave there.

import type { BoardFile, FootprintInfo, PadInfo } from "@gavrovesk/kicad/board";
import { padArea } from "@gavrovesk/kicad/route";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { greatest, groupBy, unique } from "@gavrovesk/protocol/lists";
import type { CopperSettings } from "../design/copper/types.js";
import type { ViaOp } from "../design/pcbops/types.js";
import { copperWays } from "./checks/routing/ways.js";
import { padName } from "./checks/survey.js";
import { drawnFn } from "./classify/names.js";
import { hotFeet } from "./hotreturns.js";
import { CARRYING, COOL, classWidth } from "./ipc.js";
import { isOverPlane } from "./matchvias.js";
import { drivenReturns, padCurrents, padLimits, type Return, type RowOf, returnsTo, viasFor } from "./padvias.js";
import { isTvs, toldOf } from "./roles/parts.js";

/** How far from the pad's middle, by copper, a via may be that stands there already, in mm. */
const BESIDE = 2.5;

/** A pad from which vias lead on what comes to it from some nets. */
interface Foot {
  ref: string;
  pad: PadInfo;
  from: readonly string[];
  amps: number;
}

/**
 * Those that the parts still lack by which what a step's nets carry surely returns, or what comes back to a ground of
 * its own, and those that converters lack.
 */
export function returnVias(
  board: BoardFile,
  { geometry }: Pick<CopperSettings, "geometry">,
  nets: readonly string[],
  group: string,
): (ViaOp & { near: string })[] {
  const rowOf = (net: string) => geometry(net).row;
  const kindOf = (net: string) => geometry(net).kind;
  const isCarrying = nets.some(
    (net) => isGround(net) || rowOf(net)?.current || CARRYING.includes(kindOf(net) ?? "signal"),
  );
  const loops = (isCarrying ? hotFeet(board, kindOf) : []).map((foot) => {
    const most = (nets: readonly string[]) => Math.max(0, ...nets.map((net) => rowOf(net)?.current ?? 0));
    // All goes through the coil. Its supply may feed much else.
    return { ...foot, amps: most(foot.from.filter((net) => kindOf(net) === "switching")) || most(foot.from) };
  });
  const loads = isCarrying ? loadFeet(board, rowOf) : [];
  const feet = [...loads, ...clampFeet(board, rowOf), ...loops].filter(({ pad, from }) =>
    [pad.net!, ...from].some((net) => nets.includes(net)),
  );
  return [...groupBy(feet, ({ pad }) => pad.net!)].flatMap(([ground, own]) => {
    const waysFrom = copperWays(board, ground);
    const { via, width: usual } = geometry(ground);
    return own.flatMap(({ ref, pad, amps }) => {
      if (pad.type === "thru_hole" || !isOverPlane(board, pad)) return [];
      const count = Math.max(1, viasFor(amps, via.drill));
      const there = [...waysFrom(pad.at, BESIDE)].length;
      const width = classWidth(amps / count, COOL, usual);
      return Array.from({ length: Math.max(0, count - there) }, () => {
        return { op: "via" as const, net: ground, near: `${ref}.${pad.number}`, stub: true, width, group };
      });
    });
  });
}

function loadFeet(board: BoardFile, rowOf: RowOf): Foot[] {
  const currents = padCurrents(board, rowOf);
  const limitsOn = (net: string) => padLimits(board, net, rowOf, currents);
  return board.netNames().flatMap((ground) => {
    if (!isGround(ground)) return [];
    const driven = drivenReturns(board, ground, rowOf, currents).flatMap(({ ref, lines, pads }) => {
      const part = board.footprint(ref)!;
      return [...pads].flatMap(([pad, amps]) =>
        footOf(part, ground, lines, amps, ({ number }) => padName({ part, number }) === pad),
      );
    });
    const others = [...returnsTo(board, ground, rowOf, limitsOn), ...bridgesTo(board, ground, rowOf)].flatMap(
      ({ ref, from, amps }) => footOf(board.footprint(ref)!, ground, [from], amps),
    );
    return [...driven, ...others];
  });
}

/** A part's largest pad to a ground, or the one that is asked for; none where a leg in a hole reaches every plane. */
function footOf(
  part: FootprintInfo,
  ground: string,
  from: readonly string[],
  amps: number,
  isAsked: (pad: PadInfo) => boolean = () => true,
): Foot[] {
  const own = part.pads.filter(({ net }) => net === ground);
  const pad = greatest(own.filter(isAsked), padArea);
  return pad && !own.some(({ type }) => type === "thru_hole") ? [{ ref: part.reference, pad, from, amps }] : [];
}

/** A surge is short: whatever the supply carries, the vias of so many A do for what protects it. */
const SURGE = 1.5;

/** What protects supplies and lines leads surges to ground, by vias of its own. */
function clampFeet(board: BoardFile, rowOf: RowOf): Foot[] {
  return board.footprints().flatMap((part) => {
    if (!isTvs(toldOf(part))) return [];
    const nets = unique(part.pads.flatMap(({ net }) => net ?? []));
    const from = nets.filter((net) => !isGround(net));
    const amps = from.length === 1 ? Math.min(rowOf(from[0]!)?.current ?? 0, SURGE) : 0;
    return from.length === 0 ? [] : nets.filter(isGround).flatMap((ground) => footOf(part, ground, from, amps));
  });
}

/** All that a board takes by a rectifier's plus comes back to its minus. */
function bridgesTo(board: BoardFile, ground: string, rowOf: RowOf): Return[] {
  return board.footprints().flatMap(({ reference: ref, pads }) => {
    const netAt = (pole: string) =>
      pads.find(({ number: pin, pinfunction: fn = "" }) => drawnFn({ fn, pin }) === pole)?.net;
    const from = netAt("+");
    const amps = from !== undefined && netAt("-") === ground && prefixOf(ref) === "D" ? (rowOf(from)?.current ?? 0) : 0;
    return amps > 0 ? { ref, from: from!, amps } : [];
  });
}

export const returnNote = (vias: readonly { net: string; near: string }[]): string =>
  `Vias lead what flows through loads, clamps, rectifiers and converters back to ground: ${unique(vias.map(({ near, net }) => `${near} (${net})`)).join(", ")}.`;
