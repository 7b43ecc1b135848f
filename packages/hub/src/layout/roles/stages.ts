// The power stages of controllers, which have no switches of their own: the transistors beside them switch the current,
// so it is there that its loop runs.

import { prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { isCoil, isLed, isShunt, isTvs } from "./parts.js";
import { isControl, type NetPin, type NetTopology, partIs, pinsOfPart } from "./topology.js";

/** Two switches one above the other, with a converter's coil between them. */
export interface Stage {
  /** The controller's pin at the switch node. */
  controller: NetPin;
  /** The transistor from the supply or to a boosted output: its pins at that and at the node. */
  upper: Side;
  /** The transistor or the diode to ground. */
  lower: Side;
}

export interface Side {
  node: NetPin;
  rail: NetPin;
  /** Where its current comes from its capacitors or goes to them: behind the shunt, too, that measures it on the way. */
  fedBy: readonly NetPin[];
  shunt?: string;
}

/** The one that is switched at a converter's pin; null where it has its switches inside. */
export function stageAt(t: NetTopology, controller: NetPin): Stage | null {
  const { net } = controller;
  if (!t.on(net).some(({ ref }) => partIs(t, ref, isCoil))) return null;
  const sides = t.on(net).flatMap((node) => {
    const isTransistor = prefixOf(node.ref) === "Q" && !isControl(node);
    const isDiode = prefixOf(node.ref) === "D" && ![isTvs, isLed].some((is) => partIs(t, node.ref, is));
    const rail = pinsOfPart(t, node.ref).find((pin) => pin.net !== net && !isControl(pin));
    return rail && (isTransistor || isDiode) ? { node, rail, isTransistor, ...beyond(t, rail) } : [];
  });
  const isGrounded = ({ fedBy }: Side) => fedBy.some(({ net }) => t.isGround(net));
  const lower = sides.find(isGrounded);
  const upper = sides.find((side) => !isGrounded(side) && side.isTransistor);
  return lower && upper ? { controller, upper, lower } : null;
}

function beyond(t: NetTopology, rail: NetPin): Pick<Side, "fedBy" | "shunt"> {
  const isMeasuring = ({ ref }: NetPin) => ref !== rail.ref && partIs(t, ref, isShunt);
  const shunt = t.isGround(rail.net) ? undefined : t.on(rail.net).find(isMeasuring)?.ref;
  if (shunt === undefined) return { fedBy: [rail] };
  return { fedBy: [rail, ...pinsOfPart(t, shunt).filter(({ net }) => net !== rail.net)], shunt };
}
