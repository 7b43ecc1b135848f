// Where a converter's switched current comes back: between its own ground and that of the capacitors beside it.

import type { BoardFile, FootprintInfo, PadInfo } from "@gavrovesk/kicad/board";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { type Box, boxCorners, grow } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { greatest, groupBy, unique } from "@gavrovesk/protocol/lists";
import { distance } from "@gavrovesk/protocol/point";
import { padsByNet } from "./checks/survey.js";
import { CARRYING } from "./ipc.js";
import type { ClassRow } from "./model.js";
import { isCap, isCoil, toldOf } from "./roles/parts.js";

type KindOf = (net: string) => ClassRow["kind"] | null | undefined;

/** How far the two pads are apart at most, in mm. */
const APART = 6;

export interface HotReturn {
  chip: FootprintInfo;
  /** The chip's ground pad that is nearest to the capacitor's. */
  back: PadInfo;
  cap: string;
  ground: PadInfo;
  /** The supply that the capacitor smooths. */
  rail: string;
}

export function hotReturns(board: BoardFile, kindOf: KindOf): HotReturn[] {
  const all = board.footprints();
  const isSwitched = ({ net }: PadInfo) => net !== undefined && kindOf(net) === "switching";
  const chips = all.filter(({ reference, pads }) => isIc(reference) && pads.some(isSwitched));
  return chips.flatMap((chip) => {
    const grounds = chip.pads.filter(({ net }) => net !== undefined && isGround(net));
    const fed = new Set(chip.pads.flatMap(({ net }) => (net && CARRYING.includes(kindOf(net) ?? "signal") ? net : [])));
    if (grounds.length === 0) return [];
    return all.flatMap(({ reference: cap, side, pads }) => {
      const ground = pads.find(({ net }) => net !== undefined && isGround(net));
      const rail = pads.find(({ net }) => net !== undefined && fed.has(net))?.net;
      if (!ground || !rail || !/^C\d/.test(cap) || pads.length !== 2 || side !== chip.side) return [];
      const back = greatest(grounds, ({ at }) => -distance(at, ground.at))!;
      return distance(back.at, ground.at) <= APART ? { chip, back, cap, ground, rail } : [];
    });
  });
}

/** Of those from each supply of a chip the shortest: the switched current takes that. */
export const nearestReturns = (returns: readonly HotReturn[]): HotReturn[] =>
  [...groupBy(returns, ({ chip, rail }) => `${chip.reference} ${rail}`).values()].map(
    (own) => greatest(own, ({ back, ground }) => -distance(back.at, ground.at))!,
  );

/** Where a converter's current comes in or goes out, and the nearest capacitor's pad there. */
export interface SmoothedPad {
  side: FootprintInfo["side"];
  pad: PadInfo;
  cap: PadInfo;
}

/** At its coil for the supply on that side, at the chip itself for the other. */
export function smoothedPads(board: BoardFile, kindOf: KindOf): SmoothedPad[] {
  const kindAt = ({ net }: PadInfo) => (net === undefined ? "signal" : (kindOf(net) ?? "signal"));
  const isSupply = (pad: PadInfo) => kindAt(pad) !== "switching" && CARRYING.includes(kindAt(pad));
  const atCoils = board.footprints().flatMap((coil) => {
    const { side, pads } = coil;
    const pad = pads.find(isSupply);
    if (!pad || !pads.some((other) => kindAt(other) === "switching") || !isCoil(toldOf(coil))) return [];
    const caps = (padsByNet(board).get(pad.net!) ?? []).filter(({ part, at }) => {
      const isToGround = part.pads.some(({ net }) => net !== undefined && isGround(net));
      return isCap(toldOf(part)) && isToGround && part.side === side && distance(at, pad.at) <= APART;
    });
    const cap = greatest(caps, ({ at }) => -distance(at, pad.at));
    return cap ? { side, pad, cap } : [];
  });
  const atChips = nearestReturns(hotReturns(board, kindOf)).flatMap(({ chip: { side, pads }, cap: ref, rail }) => {
    if (atCoils.some(({ pad }) => pad.net === rail)) return [];
    const cap = board.footprint(ref)!.pads.find(({ net }) => net === rail)!;
    const fed = pads.filter(({ net }) => net === rail);
    return { side, pad: greatest(fed, ({ at }) => -distance(at, cap.at))!, cap };
  });
  return [...atCoils, ...atChips];
}

/** How far beside the loop its current still spreads in the plane below, in mm. */
const SPREAD = 2;

/**
 * Below what such a loop's current comes back: the capacitor, the pins that it serves, and the switch node with its
 * coil.
 */
export function loopBox(board: BoardFile, kindOf: KindOf, { chip, back, cap, ground, rail }: HotReturn): Box {
  const smoothed = board.footprint(cap)!.pads;
  const nearestTo = ({ at }: PadInfo, pads: readonly PadInfo[]) => greatest(pads, (pad) => -distance(pad.at, at))!;
  const fed = nearestTo(
    ground,
    chip.pads.filter(({ net }) => net === rail),
  );
  const node = nearestTo(
    fed,
    chip.pads.filter(({ net }) => net !== undefined && kindOf(net) === "switching"),
  );
  const joined = (padsByNet(board).get(node.net!) ?? []).filter(({ at }) => distance(at, node.at) <= APART);
  const coils = joined.flatMap(({ part }) => (isCoil(toldOf(part)) ? part.pads : []));
  const pads = [...smoothed, back, fed, ...joined, ...coils];
  return grow(boxOf(pads.flatMap((pad) => boxCorners(pad.box))), SPREAD);
}

/** A pad through which the switched current comes back, and the nets from which it does. */
export interface HotFoot {
  ref: string;
  pad: PadInfo;
  from: string[];
}

/** Those of the chips, of the capacitors beside them, and of the diodes at their switch nodes. */
export function hotFeet(board: BoardFile, kindOf: KindOf): HotFoot[] {
  const returns = nearestReturns(hotReturns(board, kindOf));
  const nodesOf = ({ pads }: FootprintInfo) =>
    unique(pads.flatMap(({ net }) => (net !== undefined && kindOf(net) === "switching" ? net : [])));
  const ends = returns.flatMap(({ chip, back, cap, ground, rail }) => {
    const from = [...nodesOf(chip), rail];
    return [
      { ref: chip.reference, pad: back, from },
      { ref: cap, pad: ground, from },
    ];
  });
  const diodes = board.footprints().flatMap((part) => {
    const pad = part.pads.find(({ net }) => net !== undefined && isGround(net));
    const from = nodesOf(part);
    return prefixOf(part.reference) === "D" && pad && from.length > 0 ? { ref: part.reference, pad, from } : [];
  });
  return [...groupBy([...ends, ...diodes], ({ pad }) => pad).values()].map((own) => {
    return { ...own[0]!, from: unique(own.flatMap(({ from }) => from)) };
  });
}
