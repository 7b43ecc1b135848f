// Orders the operations of a call. A sheet is read anew after each step that draws, so few steps make a call fast.

import { refAndPin } from "@gavrovesk/protocol/kicad/pins";
import { lastPart } from "@gavrovesk/protocol/text";
import type { ConnectOp, SheetEditContext, SheetOp } from "./types.js";

/**
 * Where operations only place and connect, the parts are placed first, and the new ones go on each net together. A net
 * that other sheets may have by the same name is asked for as it was: how many pins ask for it at once matters there.
 */
export function inFewSteps(ops: readonly SheetOp[], { pinNets }: SheetEditContext): SheetOp[] {
  const handles = new Set(ops.map((op) => (op.op === "place" ? op.as : undefined)));
  const isNew = (pin: string) => handles.has(refAndPin(pin, (target) => handles.has(target))[0]);
  const namesakes = new Set([...(pinNets?.values() ?? [])].filter((net) => net.includes("/")).map(lastPart));
  const steps: SheetOp[] = [];
  let connects: ConnectOp[] = [];
  for (const op of ops) {
    if (op.op === "place") {
      // until here its handle may mean another part
      if (connects.some(({ pins }) => pins.some((pin) => pin.startsWith(`${op.as}.`))))
        steps.push(...connects.splice(0));
      steps.push(op);
    } else if (op.op === "connect") {
      const isTogether = !namesakes.has(lastPart(op.net)) && op.pins.every(isNew);
      const same = isTogether
        ? connects.findIndex((one) => one.net === op.net && one.global === op.global && one.pins.every(isNew))
        : -1;
      if (same < 0) connects.push(op);
      else connects[same] = { ...op, pins: [...connects[same]!.pins, ...op.pins] };
    } else {
      steps.push(...connects, op);
      connects = [];
    }
  }
  return [...steps, ...connects];
}
