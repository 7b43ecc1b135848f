// Lays out what a supply passes on its way in, the fuse, what guards against a reversed one and what clamps it, and
// what switches a heavy load: one behind the other between the terminal and what it feeds. Placed one by one, the last
// would find no room but behind the first.

import type { FootprintInfo } from "@gavrovesk/kicad/board";
import { type Box, grow } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import type { Blocker } from "../slots.js";
import { laidOut, type Tie } from "./laying.js";
import type { Spot } from "./trial.js";

export interface Entry {
  /** Where the supply comes from, which stands, with what it takes up. */
  source: EntryPart;
  /** In the order in which the current passes. */
  parts: readonly EntryPart[];
  /** Where it goes on to. */
  fed: readonly Fed[];
  room: Box;
  /** What stands there. */
  blockers: readonly Blocker[];
  isGround(net: string): boolean;
}

export interface Fed {
  /** From which part, and on which of its nets. */
  ref: string;
  net: string;
  at: Point;
  /** Of all the current. */
  share: number;
}

interface EntryPart {
  part: FootprintInfo;
  box: Box;
}

/** What each part keeps free round it as far as there is room, in mm: the tracks between them are wide. */
const AIR = 0.4;
/** What a mm to what is fed counts, beside one between the parts. */
const ONWARDS = 0.3;

/** Strips along a room's sides: parts find places where they touch something. */
const wallsOf = ({ x1, y1, x2, y2 }: Box): Blocker[] =>
  [
    { x1: x1 - 1, y1, x2: x1, y2 },
    { x1: x2, y1, x2: x2 + 1, y2 },
    { x1, y1: y1 - 1, x2, y2: y1 },
    { x1, y1: y2, x2, y2: y2 + 1 },
  ].map((box) => ({ box, gap: 0 }));

/** The parts' places; none where they don't all fit in. */
export function entrySpots({ source, parts, fed, room, blockers, isGround }: Entry): Map<string, Spot> {
  const padsOn = ({ reference: ref, pads }: FootprintInfo, net: string) => ({
    ref,
    pads: pads.flatMap((pad) => (pad.net === net ? pad.number : [])),
  });
  const all = [source, ...parts].map(({ part }) => part);
  const ties = parts.flatMap(({ part }, i): Tie[] => {
    const before = all.slice(0, i + 1).toReversed();
    const lines = part.pads.flatMap(({ net }) => (net && !isGround(net) ? net : []));
    for (const other of before)
      for (const { net } of other.pads)
        if (net && lines.includes(net)) return [{ from: padsOn(part, net), to: [padsOn(other, net)], weight: 1, net }];
    return [];
  });
  // What is fed stands elsewhere; pads of the source's stand for it.
  const ends = fed.map(({ net, at }, i) => ({ ...source.part.pads[0]!, number: `fed ${i}`, net, at }));
  const start = { ...source.part, pads: [...source.part.pads, ...ends] };
  for (const [i, { ref, net, share }] of fed.entries()) {
    const from = padsOn(all.find(({ reference }) => reference === ref)!, net);
    ties.push({ from, to: [{ ref: start.reference, pads: [ends[i]!.number] }], weight: ONWARDS * share });
  }
  const first = { part: start, box: source.box, isNeeded: true };
  for (const air of [AIR, 0]) {
    const pieces = parts.map(({ part, box }) => ({ part, box: grow(box, air), isNeeded: true }));
    const within = grow(room, air);
    const site = { blockers: [...blockers, ...wallsOf(within)], room: within };
    const laid = laidOut([first, ...pieces], ties, site);
    if (laid) return new Map(parts.map(({ part: { reference: ref } }) => [ref, laid.parts.get(ref)!.spot]));
  }
  return new Map();
}
