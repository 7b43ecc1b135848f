// What is drawn on a sheet beside its parts: how to find it, to draw it and to take it away.

import type { Point } from "@gavrovesk/protocol/point";
import { atomsOf, type CstList, childrenOf } from "../cst.js";
import { TextEdit } from "../edit.js";
import { type KicadExpr, L, str, toForm } from "../format.js";
import { key, pointAt, pointOfKey, type SheetFile, type SheetPoint, wirePoints } from "../schematic.js";
import { insertTopLevel, LABELS, type LabelText, labelForm, wireForm } from "../sheetitems.js";
import { type Call, commit } from "./call.js";

export const DRAWN: readonly string[] = [...LABELS, "wire", "junction", "no_connect"];

export const isLabel = (item: CstList) => (LABELS as readonly string[]).includes(item.name);
export const textOfLabel = (label: CstList) => atomsOf(label)[0] ?? "";

/** A wire with exactly two points. */
export interface StraightWire {
  node: CstList;
  a: SheetPoint;
  b: SheetPoint;
}

/** The sheet's wires, as KiCad draws them. */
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

/** The wires that pass over a point without ending there. */
export function passingAt(sheet: SheetFile, point: SheetPoint): StraightWire[] {
  const there = key(point);
  return wiresOf(sheet).filter(({ a, b }) => key(a) !== there && key(b) !== there && onSegment(there, a, b));
}

/** What splits the wires that pass over a point there: KiCad joins what meets at the ends of wires. */
export function splitAt(sheet: SheetFile, at: SheetPoint): { gone: CstList[]; drawings: Drawing[] } {
  const passing = passingAt(sheet, at);
  const strokeOf = ({ node }: StraightWire) => childrenOf(node, "stroke").map((list) => toForm(sheet.text, list))[0];
  return {
    gone: passing.map(({ node }) => node),
    drawings: passing.flatMap((wire) => [wire.a, wire.b].map((end) => wireDrawing(end, at, strokeOf(wire)))),
  };
}

/** A new item, to be drawn with others in one step. */
export interface Drawing {
  /** A new one unless given. */
  uuid?: string;
  form: (uuid: string) => KicadExpr;
}

/** Draws on the call's own sheet unless another is given. */
export function draw(call: Call, drawings: readonly Drawing[], sheet = call.sheet): void {
  const edit = new TextEdit(sheet.text);
  const ready = drawings.map(({ form, uuid = call.uuid() }) => ({ form: form(uuid), uuid }));
  insertTopLevel(sheet, edit, ready);
  commit(call, edit, sheet.file);
}

export const wireDrawing = (a: SheetPoint, b: SheetPoint, stroke?: KicadExpr): Drawing => ({
  form: (uuid) => wireForm(a, b, uuid, stroke),
});
export const labelDrawing = (call: Call, label: LabelText, at: SheetPoint, angle: number): Drawing => ({
  form: (uuid) => labelForm(label, { at, angle, uuid, syntax: call.syntax }),
});

export const junctionDrawing = ({ x, y }: SheetPoint): Drawing => ({
  form: (uuid) => L("junction", L("at", x, y), L("diameter", 0), L("color", 0, 0, 0, 0), L("uuid", str(uuid))),
});

export const pointOf = ([x, y]: Readonly<Point>): SheetPoint => ({ x, y });

export function removeItems(call: Call, items: readonly CstList[]): void {
  const edit = new TextEdit(call.sheet.text);
  for (const item of items) edit.remove(item);
  commit(call, edit);
}
