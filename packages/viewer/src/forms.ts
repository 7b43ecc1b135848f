// Reading the values that items of boards and sheets have in common. Whatever is absent or no number reads as a
// default.

import { arcEnds } from "@gavrovesk/protocol/kicad/arcs";
import { atoms, child, isList, plainPoints, type SexprList } from "@gavrovesk/protocol/kicad/sexpr";
import type { Point } from "@gavrovesk/protocol/point";
import { arcThrough, type Path } from "./geometry.js";

export type Form = SexprList;

/** A list's item as a number. */
export function numberAt(list: Form | undefined, index: number, fallback = 0): number {
  const item = list?.items[index];
  const value = typeof item === "string" ? Number(item) : Number.NaN;
  return Number.isFinite(value) ? value : fallback;
}

/** A list's item as a text. */
export function wordAt(list: Form | undefined, index: number): string {
  const item = list?.items[index];
  return typeof item === "string" ? item : "";
}

export const part = (form: Form | undefined, name: string): Form | undefined => form && child(form, name);

export const numberOf = (form: Form | undefined, name: string, fallback = 0): number =>
  numberAt(part(form, name), 0, fallback);

export const wordOf = (form: Form | undefined, name: string): string => wordAt(part(form, name), 0);

export function pointOf(form: Form | undefined, name: string): Point {
  const list = part(form, name);
  return [numberAt(list, 0), numberAt(list, 1)];
}

export function positionOf(form: Form): [x: number, y: number, degrees: number] {
  const at = child(form, "at");
  return [numberAt(at, 0), numberAt(at, 1), numberAt(at, 2)];
}

export const idOf = (form: Form): string => wordOf(form, "uuid") || wordOf(form, "tstamp");

/**
 * Whether a switch is on: KiCad 6 and 7 write a bare `hide` or `(hide)`, later ones `(hide yes)`.
 * @param skip how many items at the start are texts, which may read "hide" too
 */
export function flag(form: Form | undefined, name: string, skip = 0): boolean {
  const list = part(form, name);
  return list ? wordAt(list, 0) !== "no" : (form?.items.includes(name, skip) ?? false);
}

/** The points of a form's `pts`, with the arcs among them. */
export function pathOf(form: Form | undefined): Path {
  const pts = part(form, "pts");
  if (!pts) return [];
  return (
    plainPoints(pts) ??
    pts.items
      .filter(isList)
      .flatMap((item) => (item.name === "arc" ? arcOf(item) : [numberAt(item, 0), numberAt(item, 1)]))
  );
}

export function arcOf(form: Form): Path {
  const angle = part(form, "angle");
  return arcThrough(...arcEnds((name) => pointOf(form, name), angle && numberAt(angle, 0)));
}

/** A form's own colour for CSS; absent when it has none, which KiCad writes as a transparent one. */
export function colorOf(form: Form | undefined): string | undefined {
  const color = part(form, "color");
  return numberAt(color, 3) > 0 ? `rgba(${atoms(color).map(Number).join(",")})` : undefined;
}
