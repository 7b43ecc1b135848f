// The operations that draw. What they join is held to KiCad's netlist before anything is written.

import { EditError } from "../errors.js";
import { L, str } from "../format.js";
import { key, pieces } from "../schematic.js";
import { indexOf } from "../swap/sheetindex.js";
import { type Call, findPin, promiseOpen, spot } from "./call.js";
import { noteDrawn } from "./links.js";
import { netNamed } from "./names.js";
import { netText } from "./trace.js";
import type { JunctionOp, LabelOp, NoConnectOp, WireOp } from "./types.js";
import { draw, junctionDrawing, labelDrawing, pointOf, removeItems, splitAt, wireDrawing } from "./wiring.js";

export function wire(call: Call, op: WireOp): void {
  if (op.points.length < 2) throw new EditError("A wire needs at least two points.");
  const points = op.points.map(pointOf);
  noteDrawn(call, { kind: "wire", points });
  call.waiting.push(...pieces(points).map(([a, b]) => wireDrawing(a, b)));
  call.summary.push(`drew a wire through ${op.points.length} points`);
}

export function label(call: Call, op: LabelOp): void {
  const kind = op.kind === "global" ? "global_label" : "label";
  const isGlobal = op.kind === "global" || netNamed(call, netText(op.name)) !== undefined;
  const at = pointOf(op.at);
  noteDrawn(call, { kind: "label", points: [at], naming: { name: op.name, isGlobal } });
  call.waiting.push(labelDrawing(call, { kind, name: op.name }, at, op.rotation ?? 0));
  call.summary.push(`labeled ${op.name} at ${spot(op.at)}`);
}

export function junction(call: Call, op: JunctionOp): void {
  const at = pointOf(op.at);
  const { gone, drawings } = splitAt(call.sheet, at);
  const isThere = indexOf(call.sheet).junctionsAt.has(key(at));
  noteDrawn(call, { kind: "junction", points: [at] });
  removeItems(call, gone);
  draw(call, isThere ? drawings : [...drawings, junctionDrawing(at)]);
  call.summary.push(`junction at ${spot(op.at)}`);
}

export function noConnect(call: Call, op: NoConnectOp): void {
  const found = findPin(call, op.pin);
  const { pin, ref } = found;
  const form = (uuid: string) => L("no_connect", L("at", pin.at.x, pin.at.y), L("uuid", str(uuid)));
  const isMarked = indexOf(call.sheet).noConnectsAt.has(key(pin.at));
  if (!isMarked) draw(call, [{ form }]);
  promiseOpen(call, found);
  call.summary.push(`${isMarked ? "already marked" : "marked"} ${ref}.${pin.number} not connected`);
}
