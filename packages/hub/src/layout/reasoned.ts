// The parts that stand where somebody put them for a reason.

import type { PartPlace } from "@gavrovesk/protocol/events";
import { distance } from "@gavrovesk/protocol/point";
import { partsOf } from "./checks/survey.js";
import type { LayoutFacts } from "./context.js";

export interface PlacedPart {
  ref: string;
  at: PartPlace;
}

/** What KiCad's rounding may move a part by, in mm. */
const SAME = 0.001;

export function placedForReason({ board, reasoned = [] }: Pick<LayoutFacts, "board" | "reasoned">): string[] {
  return reasoned.flatMap(({ ref, at: [x, y, angle] }) => {
    const part = board && partsOf(board).get(ref);
    return part && distance(part.at, [x, y]) < SAME && (part.angle - angle) % 360 === 0 ? ref : [];
  });
}
