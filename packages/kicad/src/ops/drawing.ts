// The operations that draw. What they join is held to KiCad's netlist before anything is written.

import { childrenOf } from "../cst.js";
import { EditError } from "../errors.js";
import { L, str, toForm } from "../format.js";
import { key, pieces, type SheetFile, type SheetPoint } from "../schematic.js";
import { isGlobalNet } from "../sheetitems.js";
import { indexOf } from "../swap/sheetindex.js";
import { type Call, findPin, promiseOpen, spot } from "./call.js";
import { isCrossed, labelsNamed, netAt, netText, noteDrawn } from "./trace.js";
import type { JunctionOp, LabelOp, NoConnectOp, WireOp } from "./types.js";
import {
  draw,
  junctionDrawing,
  labelDrawing,
  onSegment,
  pointOf,
  removeItems,
  type StraightWire,
  wireDrawing,
  wiresOf,
} from "./wiring.js";

export function wire(call: Call, op: WireOp): void {
  if (op.points.length < 2) throw new EditError("A wire needs at least two points.");
  const points = op.points.map(pointOf);
  // what else it touches on its way it joins by accident
  const isMeant = (at: SheetPoint, i: number) =>
    i === 0 || i === points.length - 1 || (onSegment(key(at), points[i - 1]!, points[i + 1]!) && isFree(call, at));
  noteDrawn(call, points.filter(isMeant));
  draw(
    call,
    pieces(points).map(([a, b]) => wireDrawing(a, b)),
  );
  call.drawn.push(...points);
  call.summary.push(`drew a wire through ${op.points.length} points`);
}

export function label(call: Call, op: LabelOp): void {
  const kind = op.kind === "global" ? "global_label" : "label";
  const twins = labelsNamed(call, netText(op.name)).map((twin) => twin.at);
  const isGlobal = op.kind === "global" || isGlobalNet(call.nets.before, netText(op.name));
  const at = pointOf(op.at);
  noteDrawn(call, [at, ...passingAt(call.sheet, at).map(({ a }) => a), ...twins], { name: op.name, isGlobal });
  draw(call, [labelDrawing(call, { kind, name: op.name }, pointOf(op.at), op.rotation ?? 0)]);
  call.drawn.push(pointOf(op.at));
  call.summary.push(`labeled ${op.name} at ${spot(op.at)}`);
}

/** KiCad joins what meets at the ends of wires, so those that pass under the junction are split there. */
export function junction(call: Call, op: JunctionOp): void {
  const [x, y] = op.at;
  const passing = passingAt(call.sheet, { x, y });
  const isThere = indexOf(call.sheet).junctionsAt.has(key({ x, y }));
  noteDrawn(call, [{ x, y }, ...passing.map(({ a }) => a)]);
  const strokes = passing.map(({ node }) => childrenOf(node, "stroke").map((list) => toForm(call.sheet.text, list))[0]);
  removeItems(
    call,
    passing.map(({ node }) => node),
  );
  const wires = passing.flatMap(({ a, b }, i) => [a, b].map((end) => wireDrawing(end, { x, y }, strokes[i])));
  draw(call, isThere ? wires : [...wires, junctionDrawing({ x, y })]);
  call.drawn.push({ x, y });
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

/** Whether a point is that of a pin without a net, which is there to be wired: a row of them is often wired in one go. */
function isFree(call: Call, at: SheetPoint): boolean {
  const there = call.sheet.connectionPoints().get(key(at)) ?? [];
  // the netlist knows nothing of a pin that the call brought or freed
  const isBare = there.length > 0 && there.every((what) => /^pin [^#]/.test(what)) && !isCrossed(call, at);
  return (
    !indexOf(call.sheet).noConnectsAt.has(key(at)) &&
    call.paths.every((path) => netAt(call, path, at)?.startsWith("unconnected-") ?? isBare)
  );
}

/** The wires that pass over a point without ending there. */
function passingAt(sheet: SheetFile, point: SheetPoint): StraightWire[] {
  const there = key(point);
  return wiresOf(sheet).filter(({ a, b }) => key(a) !== there && key(b) !== there && onSegment(there, a, b));
}
