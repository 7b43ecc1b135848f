// The operations that draw and remove. What they promise is held to KiCad's netlist before anything is written.

import type { Point } from "@gavrovesk/protocol/point";
import { plural } from "@gavrovesk/protocol/text";
import { atomsOf, type CstList, child, childrenOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import { type KicadExpr, L, str, toForm } from "../format.js";
import {
  firstAtom,
  key,
  ownRefs,
  pointAt,
  pointOfKey,
  type SheetFile,
  type SheetPoint,
  wirePoints,
} from "../schematic.js";
import { insertTopLevel, type LabelKind, type LabelText, labelForm, wireForm } from "../sheetitems.js";
import {
  alsoOn,
  type Call,
  commit,
  findPin,
  lookUpSymbol,
  promise,
  promiseOpen,
  spot,
  unitsEverywhere,
} from "./call.js";
import type { DeleteOp, JunctionOp, LabelOp, NoConnectOp, WireOp } from "./types.js";

export const LABELS: readonly LabelKind[] = ["label", "global_label", "hierarchical_label"];
export const DRAWN: readonly string[] = [...LABELS, "wire", "junction", "no_connect"];

const isLabel = (item: CstList) => (LABELS as readonly string[]).includes(item.name);
export const textOfLabel = (label: CstList) => atomsOf(label)[0] ?? "";

/** What a label says, wherever it stands. */
export interface StraightWire {
  node: CstList;
  a: SheetPoint;
  b: SheetPoint;
}

/** The wires with exactly two points, which is how KiCad draws them. */
export function wiresOf(sheet: SheetFile): StraightWire[] {
  return childrenOf(sheet.root, "wire").flatMap((node) => {
    const [a, b, ...more] = wirePoints(node);
    return a && b && more.length === 0 ? [{ node, a, b }] : [];
  });
}

/** The labels, junctions and no-connect flags at a point, kind by kind. */
export function drawnAt(sheet: SheetFile, point: SheetPoint): CstList[] {
  const there = key(point);
  return [...LABELS, "junction", "no_connect"].flatMap((kind) =>
    childrenOf(sheet.root, kind).filter((item) => key(pointAt(item)) === there),
  );
}

/** Whether the point of a key lies on a wire piece, ends included; wider than the test for a stub's free end. */
export function onSegment(pointKey: string, a: SheetPoint, b: SheetPoint): boolean {
  const near = 0.001;
  const { x, y } = pointOfKey(pointKey);
  return (
    Math.abs((b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x)) < near &&
    x >= Math.min(a.x, b.x) - near &&
    x <= Math.max(a.x, b.x) + near &&
    y >= Math.min(a.y, b.y) - near &&
    y <= Math.max(a.y, b.y) + near
  );
}

function draw(call: Call, kind: string, form: (uuid: string) => KicadExpr): void {
  const uuid = call.uuid();
  const edit = new TextEdit(call.sheet.text);
  insertTopLevel(call.sheet, edit, form(uuid), kind, uuid);
  commit(call, edit);
}

export const drawWire = (call: Call, a: SheetPoint, b: SheetPoint, stroke?: KicadExpr) =>
  draw(call, "wire", (uuid) => wireForm(a, b, uuid, stroke));
export const drawLabel = (call: Call, label: LabelText, at: SheetPoint, angle: number) =>
  draw(call, label.kind, (uuid) => labelForm(label, { at, angle, uuid, syntax: call.syntax }));
const pointOf = ([x, y]: Readonly<Point>): SheetPoint => ({ x, y });

export function wire(call: Call, op: WireOp): void {
  if (op.points.length < 2) throw new EditError("A wire needs at least two points.");
  for (let i = 1; i < op.points.length; i++) drawWire(call, pointOf(op.points[i - 1]!), pointOf(op.points[i]!));
  call.summary.push(`drew a wire through ${op.points.length} points`);
}

export function label(call: Call, op: LabelOp): void {
  const kind = op.kind === "global" ? "global_label" : "label";
  drawLabel(call, { kind, name: op.name }, pointOf(op.at), op.rotation ?? 0);
  call.summary.push(`labeled ${op.name} at ${spot(op.at)}`);
}

/** KiCad joins what meets at the ends of wires, so those that pass under the junction are split there. */
export function junction(call: Call, op: JunctionOp): void {
  const [x, y] = op.at;
  const there = key({ x, y });
  const passing = wiresOf(call.sheet).filter(({ a, b }) => ![key(a), key(b)].includes(there) && onSegment(there, a, b));
  const strokes = passing.map(({ node }) => childrenOf(node, "stroke").map((list) => toForm(call.sheet.text, list))[0]);
  removeItems(
    call,
    passing.map(({ node }) => node),
  );
  for (const [i, { a, b }] of passing.entries()) for (const end of [a, b]) drawWire(call, end, { x, y }, strokes[i]);
  draw(call, "junction", (uuid) =>
    L("junction", L("at", x, y), L("diameter", 0), L("color", 0, 0, 0, 0), L("uuid", str(uuid))),
  );
  call.summary.push(`junction at ${spot(op.at)}`);
}

export function noConnect(call: Call, op: NoConnectOp): void {
  const found = findPin(call, op.pin);
  const { pin, ref } = found;
  draw(call, "no_connect", (uuid) => L("no_connect", L("at", pin.at.x, pin.at.y), L("uuid", str(uuid))));
  promiseOpen(call, found);
  call.summary.push(`marked ${ref}.${pin.number} not connected`);
}

export function remove(call: Call, op: DeleteOp): void {
  if (op.at) removeAt(call, op.at, op.only);
  else if (op.target) removeTarget(call, op.target);
  else throw new EditError("delete needs target or at.");
}

function removeAt(call: Call, at: Readonly<Point>, only: DeleteOp["only"]): void {
  const there = key(pointOf(at));
  const isMeant = (item: CstList) => !only || item.name === only || (only === "label" && isLabel(item));
  const [ending, passing] = [
    wiresOf(call.sheet).filter(({ a, b }) => key(a) === there || key(b) === there),
    wiresOf(call.sheet).filter(({ a, b }) => onSegment(there, a, b)),
  ].map((wires) => wires.map(({ node }) => node).filter(isMeant));
  const marked = [...drawnAt(call.sheet, pointOf(at)).filter(isMeant), ...ending!];
  const hits = marked.length > 0 ? marked : passing!;
  if (hits.length === 0) throw new EditError(`Nothing drawn at ${spot(at)} on ${call.sheet.file}.`);
  removeItems(call, hits);
  call.summary.push(`deleted ${plural(hits.length, "item")} at ${spot(at)}`);
}

export function removeItems(call: Call, items: readonly CstList[]): void {
  const edit = new TextEdit(call.sheet.text);
  for (const item of items) edit.remove(item);
  commit(call, edit);
}

function removeTarget(call: Call, target: string): void {
  const { sheet } = call;
  const sym = lookUpSymbol(call, target);
  if (sym) {
    removePart(call, target, sym);
    return;
  }
  // one `delete` for each unit of a part finds them all gone after the first
  if (call.deleted.has(call.handles.get(target) ?? target)) return;
  const drawn = DRAWN.flatMap((kind) => childrenOf(sheet.root, kind));
  const byUuid = drawn.find((item) => firstAtom(item, "uuid") === target);
  const named = drawn.filter((item) => isLabel(item) && textOfLabel(item) === target);
  if (!byUuid && named.length > 1) {
    const places = named.map((item) => `(${atomsOf(child(item, "at")).slice(0, 2).join(", ")})`).join(", ");
    throw new EditError(`${named.length} labels ${target} on ${sheet.file}, at ${places}. Give at.`);
  }
  const item = byUuid ?? named[0];
  if (!item) throw new EditError(`No part, label or drawn item ${target} on ${sheet.file}.`);
  removeItems(call, [item]);
  call.summary.push(`deleted ${target}`);
}

/** A reference names the whole part, a uuid or a handle one unit. With its last unit the part is promised gone. */
function removePart(call: Call, target: string, sym: CstList): void {
  const all = unitsEverywhere(call, sym);
  const isWhole = ownRefs(sym, call.paths).includes(target) || all.flatMap(({ symbols }) => symbols).length === 1;
  const units = isWhole ? all : [{ sheet: call.sheet, paths: call.paths, symbols: [sym] }];
  for (const { sheet, paths, symbols } of units) {
    const edit = new TextEdit(sheet.text);
    for (const unit of symbols) {
      for (const ref of ownRefs(unit, paths).map((own) => own || target)) {
        call.loose.add(ref);
        if (!isWhole) continue;
        call.deleted.add(ref);
        promise(call, unit, { kind: "no-part", ref });
      }
      call.deleted.add(firstAtom(unit, "uuid"));
      edit.remove(unit);
    }
    commit(call, edit, sheet.file);
  }
  call.summary.push(`deleted ${target}${alsoOn(call, units)}`);
}
