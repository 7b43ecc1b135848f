// Brings a block's new parts to the side of the board on which the pins are that they serve.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import type { FlipOp, PlaceNearOp } from "../../design/pcbops/types.js";
import type { PlacementFacts } from "../checks.js";
import { isCrystal } from "../classify/names.js";
import { isCoil, isLed, isRes } from "../roles/parts.js";
import { linesOf, partIs } from "../roles/topology.js";
import type { PinRef } from "../roles.js";
import { belongsOnBack, onBack } from "../slots.js";
import type { SpotOp } from "./trial.js";

export function pinsServed({ t, roles }: PlacementFacts, ref: string): PinRef[] {
  if (isCrystal(ref) || partIs(t, ref, isCoil))
    return linesOf(t, ref)
      .flatMap(t.on)
      .filter((pin) => isIc(pin.ref));
  return roles.flatMap((role) => (role.ref === ref ? (role.anchor ?? []) : []));
}

/** The supply pins that count on a capacitor. */
export const pinsSupplied = ({ decoupling }: PlacementFacts, cap: string): PinRef[] =>
  decoupling.flatMap(({ pin, caps }) => (caps.includes(cap) ? pin : []));

/**
 * The pins at which a part belongs wherever theirs stand: those of the chips that a capacitor supplies, that of the
 * transistor whose resistor it is.
 */
export function pinsHolding(facts: PlacementFacts, ref: string): PinRef[] {
  const served = partIs(facts.t, ref, isRes) ? pinsServed(facts, ref).filter((pin) => prefixOf(pin.ref) === "Q") : [];
  return [...pinsSupplied(facts, ref), ...served];
}

/** A lamp stays on the front, to be seen. */
export function sideOps(
  start: BoardFile,
  facts: PlacementFacts,
  waiting: ReadonlySet<string>,
  unfitted: readonly SpotOp[],
): { ops: FlipOp[]; board: BoardFile } {
  const { t } = facts;
  const served = [...waiting].flatMap((ref) => {
    const pins = partIs(t, ref, isLed) ? [] : [...pinsServed(facts, ref), ...pinsSupplied(facts, ref)];
    return pins.length > 0 ? { ref, anchors: pins.map((pin) => `${pin.ref}.${pin.pin}`) } : [];
  });
  const near = unfitted.filter((op): op is PlaceNearOp => op.op === "place_near");
  served.push(...near.map(({ ref, anchor }) => ({ ref, anchors: [anchor] })));

  const ops: FlipOp[] = [];
  let board = start;
  // Some serve others that come along.
  for (let before = -1; before < ops.length; ) {
    before = ops.length;
    for (const { ref, anchors } of served) {
      if (!anchors.every((anchor) => belongsOnBack(board, ref, anchor))) continue;
      board = onBack(board, ref);
      ops.push({ op: "flip", ref });
    }
  }
  return { ops, board };
}
