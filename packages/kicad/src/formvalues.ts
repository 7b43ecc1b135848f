/**
 * Reading and changing the values inside forms (see format.ts): atoms without their quotes, lengths and points in whole
 * nanometres, forms with single children exchanged. Lengths in forms are millimetres; everything here is nanometres.
 */
import { atomValue } from "@gavrovesk/protocol/kicad/lists";
import type { NmPoint } from "@gavrovesk/protocol/point";
import { angleText, mmText, toIU } from "./board.js";
import { fchild, isFList, type KicadExpr, type KicadItem, kw, L, str } from "./format.js";

/** A point of the board, in millimetres, in whole nanometres. */
export const toPoint = ([x, y]: readonly [x: number, y: number]): NmPoint => [toIU(x), toIU(y)];

/** An atom's text without quotes and escapes; absent for a list or nothing. */
export function atomText(item: KicadItem | undefined): string | undefined {
  if (item === undefined || isFList(item)) return undefined;
  const { atom } = item;
  return atomValue(atom, 0, atom.length, atom.startsWith('"'));
}

/** The texts of a form's atoms, lists skipped; none for an absent form. */
export function textsOf(form: KicadExpr | undefined): string[] {
  const texts: string[] = [];
  for (const item of form?.items ?? []) {
    const text = atomText(item);
    if (text !== undefined) texts.push(text);
  }
  return texts;
}

/** The text of the first atom in a form's child list of that name. */
export function childText(form: KicadExpr | undefined, name: string): string | undefined {
  const child = form && fchild(form, name);
  return child && textsOf(child)[0];
}

/** The first atom of a form's child list as a number, degrees for instance. */
export function childNumber(form: KicadExpr | undefined, name: string): number {
  return Number(childText(form, name) ?? 0);
}

/** The first atom of a form's child list as a length. */
export function childLength(form: KicadExpr | undefined, name: string): number {
  return toIU(childText(form, name) ?? "0");
}

/** The point that a list such as (at x y) or (xy x y) holds. */
export function pointOf(form: KicadExpr | undefined): NmPoint {
  const [x = "0", y = "0"] = textsOf(form);
  return [toIU(x), toIU(y)];
}

/** The third number of an `at` list. */
export const angleOf = (at: KicadExpr | undefined): number => Number(textsOf(at)[2] ?? 0);

/** A list of a point, and of an angle when one is given. */
export function pointForm(name: string, [x, y]: NmPoint, angle?: number): KicadExpr {
  return L(name, kw(mmText(x)), kw(mmText(y)), angle !== undefined && kw(angleText(angle)));
}

/** The form with each item replaced by what `change` makes of it: another item, several, or none. */
export function mapItems(form: KicadExpr, change: (item: KicadItem) => KicadItem | KicadItem[]): KicadExpr {
  return { name: form.name, items: form.items.flatMap(change) };
}

/** The form with its lists changed; its atoms stay. */
export function mapLists(form: KicadExpr, change: (list: KicadExpr) => KicadItem | KicadItem[]): KicadExpr {
  return mapItems(form, (item) => (isFList(item) ? change(item) : item));
}

/** A `pts` list with its points moved, those of its arcs too. */
export function mapPoints(pts: KicadExpr, move: (point: NmPoint) => NmPoint): KicadExpr {
  const moved = (point: KicadExpr) => pointForm(point.name, move(pointOf(point)));
  return mapLists(pts, (entry) => (entry.name === "arc" ? mapLists(entry, moved) : moved(entry)));
}

/** A list with its first atom, a layer name for instance, replaced by a quoted text; the others stay. */
export function withFirst(form: KicadExpr, text: string): KicadExpr {
  const at = form.items.findIndex((item) => !isFList(item));
  return at < 0 ? { ...form, items: [str(text), ...form.items] } : { ...form, items: form.items.with(at, str(text)) };
}

/** The first difference between two sequences decides, over the shorter of the two. */
export function compareNumbers(a: readonly number[], b: readonly number[]): number {
  const shared = Math.min(a.length, b.length);
  for (let i = 0; i < shared; i++) if (a[i] !== b[i]) return a[i]! - b[i]!;
  return 0;
}
