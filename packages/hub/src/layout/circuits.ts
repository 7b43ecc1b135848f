// The circuits within one part that nothing joins: a relay's coil and its contacts, the two transistors of a pair. What
// comes in by a pin of one goes on by the same one's others.

import type { BoardFile, FootprintInfo, PadInfo } from "@gavrovesk/kicad/board";
import { once } from "@gavrovesk/kicad/util";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { unique } from "@gavrovesk/protocol/lists";
import { type BoardPad, nodeOf, padsByNet, pinOf } from "./checks/survey.js";
import { pinType } from "./classify/names.js";
import { COIL_PIN, isLed, isRelay, toldOf } from "./roles/parts.js";
import { isControl, isSameOfTwo } from "./roles/topology.js";

/** A part once for each of its circuits, with that one's pads alone; the part itself where nothing tells them apart. */
export const circuitsOf = (board: BoardFile, part: FootprintInfo): readonly FootprintInfo[] =>
  parted(board).get(part) ?? [part];

/** The one that a pad belongs to. */
export const circuitOf = (board: BoardFile, { part, number }: Pick<BoardPad, "part" | "number">): FootprintInfo =>
  circuitsOf(board, part).find(({ pads }) => pads.some((pad) => pad.number === number)) ?? part;

/** A part without those that a net doesn't lead to. */
export function circuitOn(board: BoardFile, part: FootprintInfo, net: string): FootprintInfo {
  const own = circuitsOf(board, part).filter(({ pads }) => pads.some((pad) => pad.net === net));
  return own.length === 1 ? own[0]! : { ...part, pads: own.flatMap(({ pads }) => pads) };
}

const parted = once((board: BoardFile): ReadonlyMap<FootprintInfo, readonly FootprintInfo[]> => {
  const found = board.footprints().flatMap((part) => {
    const own = isRelay(toldOf(part)) ? coilAndContacts(board, part) : transistorsIn(part);
    return own.length > 1 ? [[part, own.map((pads) => ({ ...part, pads }))] as const] : [];
  });
  return new Map(found);
});

function coilAndContacts(board: BoardFile, relay: FootprintInfo): PadInfo[][] {
  const numbered = relay.pads.filter(({ number }) => COIL_PIN.test(number));
  const coil = numbered.length > 0 ? numbered : drivenCoil(board, relay);
  return [coil, relay.pads.filter((pad) => !coil.includes(pad))].filter((pads) => pads.length > 0);
}

/**
 * The two pads of a relay between whose nets its driver lies, or the diode that takes the coil's current once that opens.
 * Where a contact is on the coil's supply as well, nobody knows which pad is which.
 */
function drivenCoil(board: BoardFile, { pads }: FootprintInfo): PadInfo[] {
  const nets = unique(pads.flatMap(({ net }) => net ?? []));
  const on = (net: string) => padsByNet(board).get(net) ?? [];
  const ends = nets.flatMap((driven) => {
    const across = on(driven).some(isDriving) ? on(driven).flatMap(({ part }) => (mayFreewheel(part) ? part : [])) : [];
    const supplies = nets.filter((net) => net !== driven && on(net).some(({ part }) => across.includes(part)));
    return supplies.length > 0 ? [driven, ...supplies] : [];
  });
  const coil = pads.filter(({ net }) => net !== undefined && ends.includes(net));
  return coil.length === 2 ? coil : [];
}

function isDriving(pad: BoardPad): boolean {
  const { reference: ref } = pad.part;
  if (isIc(ref)) return ["open_collector", "open_emitter"].includes(pinType(nodeOf(pad)));
  return prefixOf(ref) === "Q" && !isControl(pinOf(ref, pad));
}

/** A driver for several relays has the diodes inside. */
const mayFreewheel = (part: FootprintInfo): boolean =>
  isIc(part.reference) || (prefixOf(part.reference) === "D" && !isLed(toldOf(part)));

function transistorsIn({ reference: ref, pads }: FootprintInfo): PadInfo[][] {
  if (prefixOf(ref) !== "Q") return [pads];
  const circuits: PadInfo[][] = [];
  for (const pad of pads) {
    const own = circuits.filter((others) => others.some((other) => isSameOfTwo(pinOf(ref, pad), pinOf(ref, other))));
    for (const joined of own) circuits.splice(circuits.indexOf(joined), 1);
    circuits.push([...own.flat(), pad]);
  }
  return circuits;
}
