/**
 * Where KiCad saves a board's top-level items, so that an added one stands where KiCad's next save would put it: by
 * category, and within it by a key that differs between KiCad 9 (mostly uuids) and KiCad 10 (geometry, for graphics).
 */

import { plainOrder } from "@gavrovesk/protocol/order";
import type { NmPoint } from "@gavrovesk/protocol/point";
import { type BoardFile, layerId } from "../board.js";
import { atomsOf, type CstList, child, firstOf, glance, readOnce } from "../cst.js";
import type { TextEdit } from "../edit.js";
import { EditError } from "../errors.js";
import { pointsOf } from "../footprint/items.js";
import { fchild, type KicadExpr, toForm } from "../format.js";
import { childLength, childText, pointOf } from "../formvalues.js";
import { numberOf } from "../util.js";

export type Category = "footprint" | "drawing" | "point" | "track" | "zone" | "group" | "generated";

/** The categories in the order of a saved board. */
export const SECTIONS: readonly Category[] = ["footprint", "drawing", "point", "track", "zone", "group", "generated"];

/** The geometry by which KiCad 10 orders graphic shapes, in whole nanometres. */
export interface ShapeRecord {
  shape: number;
  start: NmPoint;
  end: NmPoint;
  extra: number[];
  poly: NmPoint[];
  width: number;
}

export type ItemKey = readonly (number | string | ItemKey | ShapeRecord)[];

const DRAWING_TYPE = new Map([
  ["gr_line", 0],
  ["gr_rect", 0],
  ["gr_arc", 0],
  ["gr_circle", 0],
  ["gr_poly", 0],
  ["gr_curve", 0],
  ["gr_bbox", 0],
  ["image", 1],
  ["gr_text", 4],
  ["gr_text_box", 5],
  ["table", 6],
  ["barcode", 7],
  ["dimension", 8],
  ["target", 9],
]);

const SHAPE_RANK = new Map([
  ["gr_line", 0],
  ["gr_rect", 1],
  ["gr_arc", 2],
  ["gr_circle", 3],
  ["gr_poly", 4],
  ["gr_curve", 5],
]);

const TRACK_RANK = new Map([
  ["segment", 0],
  ["via", 1],
  ["arc", 2],
]);

export function categoryOf(name: string): Category | undefined {
  if (DRAWING_TYPE.has(name)) return "drawing";
  if (TRACK_RANK.has(name)) return "track";
  return (["footprint", "point", "zone", "group", "generated"] as const).find((category) => category === name);
}

/** Queues the insertion of a top-level item; `skip` is a list that the same edit moves away from its place. */
export function insertTop(
  edit: TextEdit,
  board: BoardFile,
  category: Category,
  key: ItemKey,
  form: KicadExpr,
  skip?: CstList,
): void {
  insertAll(edit, board, category, [{ key, form }], new Set(skip ? [skip] : []));
}

/** Beside which list of the board a new item is written. */
type Place = { before: CstList } | { after: CstList };

/**
 * Queues the insertion of many items of one category. The text is the one that inserting them one by one gives, with
 * the board read again after each, but the board is read only once. `skip` are lists that the same edit moves away.
 */
export function insertAll(
  edit: TextEdit,
  board: BoardFile,
  category: Category,
  items: readonly { key: ItemKey; form: KicadExpr }[],
  skip: ReadonlySet<CstList> = new Set(),
): void {
  if (items.length === 0) return;
  const lists = board.root.items.filter((item): item is CstList => item.kind === "list" && !skip.has(item));
  const codes = () => netCodes(board);

  // An item goes before the first peer that sorts after it, sorted file or not. `highest` is the highest key up to and
  // including a peer, so that this peer is found by halving.
  const peers: { highest: ItemKey; place?: Place; list?: CstList; form?: KicadExpr }[] = [];
  for (const list of lists) {
    if (categoryOf(list.name) !== category) continue;
    const key = keyOf(board, list, codes);
    const before = peers.at(-1)?.highest;
    peers.push({ highest: before && cmpKey(before, key) > 0 ? before : key, list });
  }
  for (const { key, form } of items) {
    let from = 0;
    for (let to = peers.length; from < to; ) {
      const middle = (from + to) >> 1;
      if (cmpKey(peers[middle]!.highest, key) > 0) to = middle;
      else from = middle + 1;
    }
    const next = peers[from];
    const last = peers.at(-1);
    let place: Place;
    if (next) place = next.place ?? { before: next.list! };
    else if (last) place = last.place ?? { after: last.list! };
    else place = firstPlace(board, lists, category);
    peers.splice(from, 0, { highest: key, place, form });
  }
  for (const { place, form } of peers) {
    if (!place) continue;
    if ("before" in place) edit.insertBefore(place.before, form!);
    else edit.insertAfter(place.after, form!);
  }
}

/** Where the first item of its category goes. */
function firstPlace(board: BoardFile, lists: readonly CstList[], category: Category): Place {
  const section = SECTIONS.indexOf(category);
  const sectionOf = (list: CstList) => SECTIONS.indexOf(categoryOf(list.name) as Category);
  const last = lists.findLast((list) => {
    const own = sectionOf(list);
    return own < 0 ? ["net", "setup", "layers", "property"].includes(list.name) : own < section;
  });
  if (last) return { after: last };
  const next = lists.find((list) => sectionOf(list) > section);
  if (next) return { before: next };
  const end = lists.at(-1);
  if (!end) throw new EditError(`${board.file} has no layer table.`);
  return { after: end };
}

export const footprintKey = (side: "front" | "back", uuid: string): ItemKey => [side === "back" ? 1 : 0, uuid];

export const trackKey = (code: number, layer: string, kind: "segment" | "via" | "arc", uuid: string): ItemKey => [
  code,
  layerId(layer),
  TRACK_RANK.get(kind)!,
  uuid,
];

export const zoneKey = (layers: readonly string[], uuid: string): ItemKey => [
  layers.map(layerId).sort((a, b) => a - b),
  uuid,
];

export function drawingKey(form: KicadExpr, syntax: 9 | 10): ItemKey {
  const type = DRAWING_TYPE.get(form.name) ?? 9;
  // A shape on copper that is also free of solder mask names both layers, the copper first.
  const layer = layerId(childText(form, "layer") ?? childText(form, "layers") ?? "");
  const uuid = childText(form, "uuid") ?? "";
  return syntax === 10 && type === 0 ? [type, layer, shapeRecord(form), uuid] : [type, layer, uuid];
}

function shapeRecord(form: KicadExpr): ShapeRecord {
  const point = (name: string) => pointOf(fchild(form, name));
  const stroke = fchild(form, "stroke");
  const record: ShapeRecord = {
    shape: SHAPE_RANK.get(form.name) ?? 0,
    start: point("start"),
    end: point("end"),
    extra: [],
    poly: [],
    width: childLength(stroke, "width"),
  };
  if (form.name === "gr_circle") record.start = point("center");
  else if (form.name === "gr_arc") record.extra = point("mid");
  else if (form.name === "gr_rect") record.extra = [childLength(form, "radius")];
  else if (form.name === "gr_poly") record.poly = pointsOf(fchild(form, "pts"));
  else if (form.name === "gr_curve") {
    const [start = [0, 0], second = [0, 0], third = [0, 0], end = [0, 0]] = pointsOf(fchild(form, "pts"));
    Object.assign(record, { start, end, extra: [...second, ...third] });
  }
  return record;
}

/** The key of an item that the board has; `codes` gives the net codes, which only tracks need. */
export function keyOf(board: BoardFile, own: CstList, codes: () => ReadonlyMap<string, number>): ItemKey {
  const category = categoryOf(own.name);
  const layer = (name: string) => board.layer(name);
  if (category === "track") {
    const track = trackOf(own);
    return trackKey(codeOf(board, track.net, codes), layer(track.layer), track.kind, track.uuid);
  }
  const item = glance(own);
  const uuid = firstOf(item, "uuid") ?? "";
  switch (category) {
    case "footprint":
      return footprintKey(layer(firstOf(item, "layer") ?? "F.Cu") === "B.Cu" ? "back" : "front", uuid);
    case "drawing":
      return drawingKey(toForm(board.text, item), board.syntax);
    case "zone":
      return zoneKey([...atomsOf(child(item, "layers")), ...atomsOf(child(item, "layer"))].map(layer), uuid);
    default:
      return [uuid];
  }
}

/**
 * What tells a track's place. A large board has a hundred thousand, which every operation that adds one goes through.
 */
const trackOf = readOnce((own) => {
  const item = glance(own);
  const kind = item.name as "segment" | "via" | "arc";
  return {
    kind,
    uuid: firstOf(item, "uuid") ?? "",
    layer: kind === "via" ? (firstOf(item, "layers") ?? "F.Cu") : (firstOf(item, "layer") ?? ""),
    net: firstOf(item, "net"),
  };
});

/** Negative when `a` is saved first. */
export function cmpKey(a: ItemKey, b: ItemKey): number {
  const shared = Math.min(a.length, b.length);
  for (let i = 0; i < shared; i++) {
    const order = compareComponents(a[i]!, b[i]!);
    if (order !== 0) return order;
  }
  return a.length - b.length;
}

type KeyComponent = ItemKey[number];

const isKey = (component: KeyComponent): component is ItemKey => Array.isArray(component);
const isShape = (component: KeyComponent): component is ShapeRecord =>
  typeof component === "object" && !isKey(component);

function compareComponents(a: KeyComponent, b: KeyComponent): number {
  if (typeof a === "number" && typeof b === "number") return a - b;
  if (typeof a === "string" && typeof b === "string") return plainOrder(a, b);
  if (isKey(a) && isKey(b)) return cmpKey(a, b);
  return isShape(a) && isShape(b) ? shapeCompare(a, b) : 0;
}

/** KiCad 10's order of graphic shapes; coordinates within 2 nm count as equal. */
export function shapeCompare(a: ShapeRecord, b: ShapeRecord): number {
  return (
    compareNear(a.start, b.start) ||
    compareNear(a.end, b.end) ||
    a.shape - b.shape ||
    compareNear(a.extra, b.extra) ||
    a.poly.length - b.poly.length ||
    compareNear(a.poly.flat(), b.poly.flat()) ||
    compareNear([a.width], [b.width])
  );
}

function compareNear(a: readonly number[], b: readonly number[]): number {
  const shared = Math.min(a.length, b.length);
  for (let i = 0; i < shared; i++) {
    const difference = a[i]! - b[i]!;
    if (Math.abs(difference) > 2) return difference;
  }
  return 0;
}

const codesOf = new WeakMap<BoardFile, ReadonlyMap<string, number>>();

/** Each net's code as KiCad holds it: KiCad 10 numbers the names from 1 as it meets them in the file. */
export function netCodes(board: BoardFile): ReadonlyMap<string, number> {
  let codes = codesOf.get(board);
  if (!codes) {
    codes =
      board.syntax === 9
        ? new Map(board.nets().map(({ name, code }) => [name, code]))
        : new Map(board.netNames().map((name, i) => [name, i + 1]));
    codesOf.set(board, codes);
  }
  return codes;
}

/** The net code of a track segment, arc or via. */
export const netCode = (board: BoardFile, item: CstList): number =>
  codeOf(board, firstOf(item, "net"), () => netCodes(board));

function codeOf(board: BoardFile, net: string | undefined, codes: () => ReadonlyMap<string, number>): number {
  if (board.syntax === 9) return numberOf(net);
  return net === undefined ? 0 : (codes().get(net) ?? 0);
}
