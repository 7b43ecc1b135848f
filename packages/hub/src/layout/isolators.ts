// Parts across the barrier between two grounds that nothing joins, as a bus transceiver with a supply of its own. What
// they keep apart is only as far apart as the copper between their pads lets it be.

import type { BoardFile, FootprintInfo, PadInfo } from "@gavrovesk/kicad/board";
import { type Box, boxesMeet } from "@gavrovesk/protocol/box";
import { greatest, groupBy, unique } from "@gavrovesk/protocol/lists";
import { padsByNet, partsOf } from "./checks/survey.js";
import { isCap, isConnector, isRes, toldOf } from "./roles/parts.js";
import { groundSides } from "./roles/sides.js";
import { type NetTopology, netsOf, partIs, topology } from "./roles/topology.js";
import { boxTaken, padBox } from "./slots.js";

/** A strip across the board that nothing but its isolators stands in, with a ground on either side of it. */
export interface Barrier {
  axis: 0 | 1;
  from: number;
  to: number;
  /** By a ground of each, in the order along the axis. */
  sides: readonly string[];
}

/** The strip between a part's pads on one ground's side and those on the other's; null where they aren't apart. */
export function barrierAt({ pads, at }: FootprintInfo, sides: ReadonlyMap<string, string>): Barrier | null {
  const bySide = groupBy(
    pads.filter(({ net }) => sides.has(net ?? "")),
    ({ net }) => sides.get(net!)!,
  );
  if (bySide.size !== 2) return null;
  const boxes = [...bySide].map(([side, own]) => ({ side, box: padBox({ pads: own, at }) }));
  const strips = ([0, 1] as const).map((axis): Barrier => {
    const [first, second] = boxes.toSorted((a, b) => ends(a.box, axis)[0] - ends(b.box, axis)[0]);
    const [from, to] = [ends(first!.box, axis)[1], ends(second!.box, axis)[0]];
    return { axis, from, to, sides: [first!.side, second!.side] };
  });
  const widest = greatest(strips, ({ from, to }) => to - from)!;
  return widest.to > widest.from ? widest : null;
}

export const ends = ({ x1, y1, x2, y2 }: Box, axis: 0 | 1): [number, number] => (axis === 0 ? [x1, x2] : [y1, y2]);

/** A box with other ends along an axis. */
export const between = (box: Box, axis: 0 | 1, [low, high]: readonly [number, number]): Box =>
  axis === 0 ? { ...box, x1: low, x2: high } : { ...box, y1: low, y2: high };

/** The grounds' sides that a part has pins on. */
export const sidesOf = (t: NetTopology, ref: string, sides: ReadonlyMap<string, string>): string[] =>
  unique(netsOf(t, ref).flatMap((net) => sides.get(net) ?? []));

export const isAcross = (t: NetTopology, ref: string, sides: ReadonlyMap<string, string>): boolean =>
  !partIs(t, ref, isConnector) && sidesOf(t, ref, sides).length > 1;

/** Whether a part is across a barrier to keep it, not only to join its grounds for noise. */
export const isIsolator = (t: NetTopology, ref: string, sides: ReadonlyMap<string, string>): boolean =>
  isAcross(t, ref, sides) && !partIs(t, ref, isCap) && !partIs(t, ref, isRes);

interface IsolatorGap {
  ref: string;
  /** Those of the part's nets that have pads on both sides of it. */
  nets: string[];
  box: Box;
}

/**
 * The strips between isolators' two rows of pads, each as far as its part reaches; at least those that meet `there`.
 * Which parts are isolators takes a while to find out, so it isn't asked where none can be.
 */
export function isolatorGaps(board: BoardFile, grounds: ReadonlySet<string>, there?: Box): IsolatorGap[] {
  if (grounds.size < 2) return [];
  const isSmall = (part: FootprintInfo) => [isCap, isRes, isConnector].some((is) => is(toldOf(part)));
  const mayBe = (part: FootprintInfo) => boxesMeet(padBox(part), there!) && !isSmall(part);
  if (there && !board.footprints().some(mayBe)) return [];
  const nets = [...padsByNet(board)].map(([name, pads]) => {
    const nodes = pads.map(({ part, number: pin }) => ({ ref: part.reference, pin, fn: null, type: null }));
    return { name, netClass: null, nodes };
  });
  const parts = [...partsOf(board).values()].map((part) => ({ sheet: null, fields: {}, ...toldOf(part) }));
  const t = topology({ parts, nets }, grounds);
  const sides = groundSides(t);
  if (sides.size === 0) return [];
  return [...partsOf(board)].flatMap(([ref, part]) => {
    const barrier = isIsolator(t, ref, sides) ? barrierAt(part, sides) : null;
    if (!barrier) return [];
    const { axis, from, to } = barrier;
    const isBefore = (pad: PadInfo) => ends(pad.box, axis)[1] <= from;
    const isBehind = (pad: PadInfo) => ends(pad.box, axis)[0] >= to;
    // Around a chip with pads on all sides the grounds part in no one line.
    if (!part.pads.every((pad) => isBefore(pad) || isBehind(pad))) return [];
    const behind = part.pads.filter(isBehind).map(({ net }) => net);
    const nets = part.pads.flatMap((pad) => (pad.net && isBefore(pad) && behind.includes(pad.net) ? pad.net : []));
    return { ref, nets: unique(nets), box: between(boxTaken(board, part) ?? padBox(part), axis, [from, to]) };
  });
}
