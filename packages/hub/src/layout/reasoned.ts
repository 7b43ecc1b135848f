// The parts that stand where somebody put them for a reason, and those that stand at the pin
// that somebody put them beside.

import type { BoardFile, FootprintInfo } from "@gavrovesk/kicad/board";
import type { PartPlace } from "@gavrovesk/protocol/events";
import { passiveOf } from "@gavrovesk/protocol/kicad/passives";
import { distance } from "@gavrovesk/protocol/point";
import { partsOf } from "./checks/survey.js";
import type { LayoutFacts } from "./context.js";
import type { LayoutRecord } from "./model.js";
import { placedApart } from "./roles/drawn.js";
import { type NetTopology, netsOf, type PinGap, type PinRef, pinRef } from "./roles/topology.js";
import { rule } from "./rules.js";

export interface PlacedPart {
  ref: string;
  at: PartPlace;
}

/** A part that was put beside a pin, as REF.PIN, and where it stood then; without a place within the same call. */
export interface PartAtPin {
  ref: string;
  pin: string;
  at: PartPlace | undefined;
}

/** What KiCad's rounding may move a part by, in mm. */
const SAME = 0.001;

export function placedForReason({ board, reasoned = [] }: Pick<LayoutFacts, "board" | "reasoned">): string[] {
  return reasoned.flatMap(({ ref, at }) => (standsThere(board, ref, at) ? ref : []));
}

/** In mm: an anchor is a place, not a measure. */
const ELSEWHERE = 1;

/** Whether a part stands at the place that the plan records for it. */
export const isAtAnchor = (
  part: Pick<FootprintInfo, "at" | "side">,
  { position, side }: LayoutRecord["anchors"][number],
): boolean => !!position && distance(part.at, position) <= ELSEWHERE && part.side === side;

/** The parts that stand where somebody wanted them, be it by a move's reason or by the plan's anchor. */
export const placedAsWanted = (
  facts: Pick<LayoutFacts, "board" | "reasoned">,
  { anchors }: Pick<LayoutRecord, "anchors">,
): Set<string> =>
  new Set([
    ...placedForReason(facts),
    ...anchors.flatMap((anchor) => {
      const part = facts.board && partsOf(facts.board).get(anchor.ref);
      return part && isAtAnchor(part, anchor) ? anchor.ref : [];
    }),
  ]);

/** The parts that placing their block anew leaves where they are, unless the call names them. */
export const leftUnlessNamed = (
  facts: Pick<LayoutFacts, "board" | "reasoned">,
  { edges }: Pick<LayoutRecord, "edges">,
): string[] => [...placedForReason(facts), ...edges.map(({ id }) => id)];

function standsThere(board: BoardFile | null, ref: string, [x, y, angle]: PartPlace): boolean {
  const part = board && partsOf(board).get(ref);
  return !!part && distance(part.at, [x, y]) < SAME && (part.angle - angle) % 360 === 0;
}

/**
 * The pins that somebody gave parts to, by these. A part keeps its pin when its block is placed anew, and loses it when
 * it is put elsewhere, or the step is undone.
 */
export function pinsGiven(
  { board, atPins = [] }: Pick<LayoutFacts, "board" | "atPins">,
  t: NetTopology,
  gap: PinGap,
): Map<string, PinRef> {
  const most = rule("LW-503").params.warn;
  return new Map(
    atPins.flatMap(({ ref, pin: name, at }) => {
      const [chip, number] = name.split(".");
      const pin = t.pinsOf.get(chip!)?.get(number!);
      // Beside another capacitor is only a place.
      const isServed = pin && passiveOf(t.parts.get(chip!)!) === null && !t.isGround(pin.net);
      if (!isServed || !netsOf(t, ref).includes(pin.net)) return [];
      const isThere = (at && standsThere(board, ref, at)) || placedApart(t, gap, pinRef(pin), ref) <= most;
      return isThere ? [[ref, pinRef(pin)] as const] : [];
    }),
  );
}
