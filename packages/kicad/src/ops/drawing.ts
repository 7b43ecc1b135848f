// The operations that draw. What they join is held to KiCad's netlist before anything is written.

import { childrenOf } from "../cst.js";
import { EditError } from "../errors.js";
import { L, str, toForm } from "../format.js";
import { key, pieces } from "../schematic.js";
import { isGlobalNet } from "../sheetitems.js";
import { indexOf } from "../swap/sheetindex.js";
import { type Call, findPin, promiseOpen, spot } from "./call.js";
import { noteDrawn } from "./links.js";
import { netText } from "./trace.js";
import type { JunctionOp, LabelOp, NoConnectOp, WireOp } from "./types.js";
import { draw, junctionDrawing, labelDrawing, passingAt, pointOf, removeItems, wireDrawing } from "./wiring.js";

export function wire(call: Call, op: WireOp): void {
  if (op.points.length < 2) throw new EditError("A wire needs at least two points.");
  const points = op.points.map(pointOf);
  noteDrawn(call, { kind: "wire", points });
  call.waiting.push(...pieces(points).map(([a, b]) => wireDrawing(a, b)));
  call.summary.push(`drew a wire through ${op.points.length} points`);
}

export function label(call: Call, op: LabelOp): void {
  const kind = op.kind === "global" ? "global_label" : "label";
  const isGlobal = op.kind === "global" || isGlobalNet(call.nets.before, netText(op.name));
  const at = pointOf(op.at);
  noteDrawn(call, { kind: "label", points: [at], naming: { name: op.name, isGlobal } });
  call.waiting.push(labelDrawing(call, { kind, name: op.name }, at, op.rotation ?? 0));
  call.summary.push(`labeled ${op.name} at ${spot(op.at)}`);
}

/** KiCad joins what meets at the ends of wires, so those that pass under the junction are split there. */
export function junction(call: Call, op: JunctionOp): void {
  const [x, y] = op.at;
  const passing = passingAt(call.sheet, { x, y });
  const isThere = indexOf(call.sheet).junctionsAt.has(key({ x, y }));
  noteDrawn(call, { kind: "junction", points: [{ x, y }] });
  const strokes = passing.map(({ node }) => childrenOf(node, "stroke").map((list) => toForm(call.sheet.text, list))[0]);
  removeItems(
    call,
    passing.map(({ node }) => node),
  );
  const wires = passing.flatMap(({ a, b }, i) => [a, b].map((end) => wireDrawing(end, { x, y }, strokes[i])));
  draw(call, isThere ? wires : [...wires, junctionDrawing({ x, y })]);
  call.summary.push(`junction at ${spot(op.at)}`);
}

export function noConnect(call: Call, op: NoConnectOp): void {
  const found = findPin(call, op.pin);
  const { pin, ref } = found;
  const form = (uuid: string) => L("no_connect", L("at", pin.at.x, pin.at.y), L("uuid", str(uuid)));
  const isMarked = indexOf(call.sheet).noConnectsAt.has(key(pin.at));
  if (!isMarked) draw(call, [{ kind: "no_connect", form }]);
  promiseOpen(call, found);
  call.summary.push(`${isMarked ? "already marked" : "marked"} ${ref}.${pin.number} not connected`);
}
