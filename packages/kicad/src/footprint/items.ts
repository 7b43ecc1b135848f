/**
 * Places a footprint's fields, texts, graphics, dimensions and zones as KiCad saves them: a form in the library's frame
 * goes in, a new form at the footprint's place comes out. Pads are in pads.ts.
 */

import { plainOrder } from "@gavrovesk/protocol/order";
import { type NmPoint, samePoint } from "@gavrovesk/protocol/point";
import {
  angleText,
  type BoardLayers,
  expandLayers,
  kiRound,
  layerId,
  mmText,
  norm360,
  rotateIU,
  toIU,
} from "../board.js";
import { fchild, isFList, type KicadExpr, kw, L, str } from "../format.js";
import {
  angleOf,
  childLength,
  childNumber,
  childText,
  compareNumbers,
  mapItems,
  mapLists,
  mapPoints,
  pointForm,
  pointOf,
  textsOf,
  withFirst,
} from "../formvalues.js";
import { arcCentre, arcMid, type Frame, flipEffects, vectorAngle } from "./frame.js";

/** A placed graphic with what KiCad orders a footprint's graphics by. */
export interface PlacedDrawing {
  type: number;
  layer: number;
  shape: number;
  /** A shape's points as offsets from the anchor on the board; on KiCad 10 also a text's place and look. */
  keys: number[];
  width: number;
  /** A text's own text on KiCad 10. */
  text?: string;
  uuid: string;
  form: KicadExpr;
}

const TYPE_RANK: Record<string, number> = { image: 1, fp_text: 3, fp_text_box: 4, barcode: 5, dimension: 6 };
const SHAPES: Record<string, number> = { fp_line: 0, fp_rect: 1, fp_arc: 2, fp_circle: 3, fp_poly: 4, fp_curve: 5 };
const DIMENSION_RANK: Record<string, number> = { aligned: 0, leader: 1, center: 2, radial: 3, orthogonal: 4 };

const rankIn = (ranks: Record<string, number>, name: string): number => (Object.hasOwn(ranks, name) ? ranks[name]! : 0);

/** The order in which KiCad writes a footprint's graphics. */
export function compareDrawn(a: PlacedDrawing, b: PlacedDrawing): number {
  return (
    a.type - b.type ||
    a.layer - b.layer ||
    a.shape - b.shape ||
    compareNumbers(a.keys, b.keys) ||
    a.width - b.width ||
    plainOrder(a.text ?? "", b.text ?? "") ||
    plainOrder(a.uuid, b.uuid)
  );
}

/** Places a field or a free text. */
export function placeText(text: KicadExpr, frame: Frame, uuid: string): KicadExpr {
  const layer = frame.layer(childText(text, "layer") ?? "F.SilkS");
  const id = L("uuid", str(uuid));
  const hasUuid = fchild(text, "uuid") !== undefined;
  const placed = mapLists(text, (child) => {
    switch (child.name) {
      case "at":
        return pointForm("at", frame.local(...pointOf(child)), frame.textAngle(angleOf(child)));
      case "layer":
        return withFirst(child, layer);
      case "uuid":
        return id;
      case "effects": {
        const effects = flipEffects(child, layer, frame);
        return hasUuid ? effects : [id, effects];
      }
      default:
        return child;
    }
  });
  if (!hasUuid && !fchild(text, "effects")) placed.items.push(id);
  return placed;
}

/** Places a graphic item; nothing when two corners are left of it, which KiCad does not save. */
export function placeDrawing(item: KicadExpr, frame: Frame, uuid: string): PlacedDrawing | undefined {
  const type = rankIn(TYPE_RANK, item.name);
  const layerName = frame.layer(childText(item, "layer") ?? childText(item, "layers") ?? "");
  const drawn = { type, layer: layerId(layerName), shape: 0, keys: [], width: 0, uuid };
  if (item.name === "fp_text") {
    const form = placeText(item, frame, uuid);
    return frame.k10
      ? { ...drawn, form, keys: textKeys(item, form, frame), text: textsOf(form)[1] }
      : { ...drawn, form };
  }
  if (item.name === "barcode") return { ...drawn, form: placeBarcode(item, frame, uuid) };
  if (item.name === "dimension") {
    const rank = rankIn(DIMENSION_RANK, childText(item, "type") ?? "") / 10;
    return { ...drawn, type: type + rank, form: placeDimension(item, frame, uuid) };
  }

  const arc = item.name === "fp_arc" ? placeArc(item, frame) : undefined;
  const corners = isBox(item) && fchild(item, "start") && !frame.cardinal ? boxCorners(item, frame) : undefined;
  const pts = item.name === "fp_poly" ? fchild(item, "pts") : undefined;
  // One arc makes an area of its own.
  const polygon = pts && !fchild(pts, "arc") ? pts.items : item.name === "fp_rect" ? corners : undefined;
  if (polygon && polygon.length < 3) return undefined;
  const name = corners && item.name === "fp_rect" ? "fp_poly" : item.name;
  const turnedBox = frame.k10 && item.name === "fp_text_box";
  const boxAngle = turnedBox ? frame.boxAngle(childNumber(item, "angle")) : 0;
  const id = L("uuid", str(uuid));
  const hasUuid = fchild(item, "uuid") !== undefined;

  const keys: number[] = arc ? arc.keys : [];
  const form = mapLists(item, (child) => {
    switch (child.name) {
      case "angle":
        if (turnedBox) return [];
        return frame.back ? L("angle", kw(angleText(norm360(-childNumber(item, "angle"))))) : child;
      case "start":
      case "end":
      case "center":
      case "mid": {
        if (arc && child.name !== "center") return pointForm(child.name, arc[child.name]);
        if (corners && child.name === "start") {
          keys.push(corners.length, ...corners.flatMap((corner) => frame.turned(...corner)));
          return L("pts", ...corners.map((corner) => pointForm("xy", frame.local(...corner))));
        }
        if (corners && child.name === "end") return [];
        const point = pointOf(child);
        keys.push(...frame.turned(...point));
        return pointForm(child.name, frame.local(...point));
      }
      case "pts": {
        const turned = pointsOf(child).map((point) => frame.turned(...point));
        if (item.name === "fp_poly") keys.push(turned.length, ...turned.flat());
        else if (turned.length === 4) keys.push(...[0, 3, 1, 2].flatMap((i) => turned[i]!));
        return mapPoints(child, (point) => frame.local(...point));
      }
      case "layer":
      case "layers":
        return [
          ...(boxAngle === 0 ? [] : [L("angle", kw(angleText(boxAngle)))]),
          otherSide(child, frame),
          ...(hasUuid ? [] : [id]),
        ];
      case "uuid":
        return id;
      case "effects":
        return flipEffects(child, layerName, frame);
      default:
        return child;
    }
  });
  // Images and text boxes have no order but by uuid.
  if (type !== 0) return { ...drawn, form: { name, items: form.items } };
  const stroke = fchild(item, "stroke");
  const width = childLength(stroke && fchild(stroke, "width") ? stroke : item, "width");
  return { ...drawn, shape: rankIn(SHAPES, name), keys, width, form: { name, items: form.items } };
}

/** A graphic's layer on the frame's side; a shape on copper that is also free of solder mask has two `layers`. */
export const otherSide = (list: KicadExpr, frame: Frame): KicadExpr =>
  list.name === "layers"
    ? L("layers", ...textsOf(list).map((name) => str(frame.layer(name))))
    : withFirst(list, frame.layer(textsOf(list)[0] ?? ""));

/**
 * What KiCad 10 (seen in 10.0.6) orders a footprint's texts by, before the text itself. KiCad 9 looks at uuids only.
 */
function textKeys(item: KicadExpr, placed: KicadExpr, frame: Frame): number[] {
  const effects = fchild(placed, "effects");
  const font = effects && fchild(effects, "font");
  const [height = "0", width = "0"] = textsOf(font && fchild(font, "size"));
  return [
    ...frame.turned(...pointOf(fchild(item, "at"))),
    norm360(angleOf(fchild(placed, "at"))),
    toIU(width),
    toIU(height),
    childLength(font, "thickness"),
    childText(font, "bold") === "yes" ? 1 : 0,
    childText(font, "italic") === "yes" ? 1 : 0,
    textsOf(effects && fchild(effects, "justify")).includes("mirror") ? 1 : 0,
    childNumber(font, "line_spacing"),
  ];
}

export const isBox = (item: KicadExpr): boolean => item.name === "fp_rect" || item.name === "fp_text_box";

/** The `xy` points of a `pts` list. */
export function pointsOf(pts: KicadExpr | undefined): NmPoint[] {
  return (pts?.items ?? []).filter((item) => isFList(item) && item.name === "xy").map((xy) => pointOf(xy as KicadExpr));
}

/**
 * The corners of a rectangle that is turned off the axes, in the library's frame. KiCad 10 begins with the least x and
 * y as the box lies on its side, KiCad 9 where the library does.
 */
function boxCorners(box: KicadExpr, frame: Frame): NmPoint[] {
  let start = pointOf(fchild(box, "start"));
  let end = pointOf(fchild(box, "end"));
  if (frame.k10) {
    const [a, b] = [frame.mirrored(start), frame.mirrored(end)];
    start = frame.mirrored([Math.min(a[0], b[0]), Math.min(a[1], b[1])]);
    end = frame.mirrored([Math.max(a[0], b[0]), Math.max(a[1], b[1])]);
  }
  return distinctCorners([start, [end[0], start[1]], end, [start[0], end[1]]], frame.k10);
}

/** The corners without those equal to the one before; `closed`: nor a last one equal to the first. */
export function distinctCorners(all: NmPoint[], closed: boolean): NmPoint[] {
  const corners = all.filter((corner, i) => i === 0 || !samePoint(corner, all[i - 1]!));
  if (closed && corners.length > 1 && samePoint(corners[0]!, corners.at(-1)!)) corners.pop();
  return corners;
}

/** An arc's stored points, and its start, end and centre as offsets on the board. On the back it runs the other way. */
export function placeArc(arc: KicadExpr, frame: Frame): { start: NmPoint; mid: NmPoint; end: NmPoint; keys: number[] } {
  const [start, mid, end] = ["start", "mid", "end"].map((name) => pointOf(fchild(arc, name))) as [
    NmPoint,
    NmPoint,
    NmPoint,
  ];
  const centre = arcCentre(start, mid, end);
  if (!frame.back) {
    const keys = [start, end, centre].flatMap((point) => frame.turned(...point));
    return { start: frame.local(...start), mid: frame.local(...mid), end: frame.local(...end), keys };
  }
  const from = frame.turned(...end);
  const to = frame.turned(...start);
  const middle = frame.turned(...centre);
  return {
    start: frame.turnBack(from),
    mid: frame.turnBack(arcMid(from, to, middle)),
    end: frame.turnBack(to),
    keys: [...from, ...to, ...middle],
  };
}

/** Places one of KiCad 10's barcodes, which lie in board coordinates. Changing sides turns them by half a turn. */
function placeBarcode(barcode: KicadExpr, frame: Frame, uuid: string): KicadExpr {
  return mapLists(barcode, (child) => {
    if (child.name === "at") {
      const angle = norm360(angleOf(child) + frame.turnedBy + (frame.back ? 180 : 0));
      return pointForm("at", frame.board(...pointOf(child)), angle);
    }
    if (child.name === "layer") return otherSide(child, frame);
    return child.name === "uuid" ? L("uuid", str(uuid)) : child;
  });
}

/** Places a dimension, which KiCad stores in board coordinates with its text worked out anew. */
export function placeDimension(dimension: KicadExpr, frame: Frame, uuid: string): KicadExpr {
  const points = pointsOf(fchild(dimension, "pts")).map((point) => frame.board(...point));
  const orthogonal = childText(dimension, "type") === "orthogonal";
  let upright = orthogonal && childText(dimension, "orientation") === "1";
  let height = childLength(dimension, "height");
  if (frame.back && !upright) height = 0 - height;
  for (let quarters = orthogonal ? frame.quarters : 0; quarters > 0; quarters--) {
    if (upright) height = 0 - height;
    upright = !upright;
  }
  const style = fchild(dimension, "style") ?? dimension;
  const mode = childNumber(style, "text_position_mode");
  const aligned = childText(dimension, "type") === "aligned" && mode !== 2 && points.length === 2;
  const layer = frame.layer(childText(dimension, "layer") ?? "");

  return mapLists(dimension, (child) => {
    switch (child.name) {
      case "layer":
        return L("layer", str(layer));
      case "uuid":
        return L("uuid", str(uuid));
      case "pts":
        return mapPoints(child, (point) => frame.board(...point));
      case "height":
        return L("height", kw(mmText(height)));
      case "orientation":
        return orthogonal ? L("orientation", kw(upright ? "1" : "0")) : child;
      case "gr_text":
        return placeDimensionText(child);
      default:
        return child;
    }
  });

  function placeDimensionText(text: KicadExpr): KicadExpr {
    const at = fchild(text, "at");
    const own = frame.back ? -angleOf(at) : angleOf(at);
    let position = frame.board(...pointOf(at));
    let angle = frame.onBoard(own);
    if (aligned) {
      const effects = fchild(text, "effects");
      const font = effects && fchild(effects, "font");
      const size = font && fchild(font, "size") ? childLength(font, "size") : toIU(1);
      const offset = mode === 0 ? size + childLength(font, "thickness") : undefined;
      const placed = alignedText(points[0]!, points[1]!, height, offset);
      position = placed.at;
      if (childText(style, "keep_text_aligned") === "yes") angle = placed.angle;
    }
    const textLayer = frame.layer(childText(text, "layer") ?? "");
    return mapLists(text, (child) => {
      if (child.name === "at") return pointForm("at", position, angle);
      if (child.name === "uuid") return L("uuid", str(uuid));
      if (child.name === "layer") return withFirst(child, textLayer);
      return child.name === "effects" ? flipEffects(child, textLayer, frame) : child;
    });
  }
}

/** Where an aligned dimension's text goes: on the middle of its crossbar, or `offset` away from it. */
export function alignedText(
  start: NmPoint,
  end: NmPoint,
  height: number,
  offset?: number,
): { at: NmPoint; angle: number } {
  const d: NmPoint = [end[0] - start[0], end[1] - start[1]];
  const crossbar = resize(height > 0 ? [-d[1], d[0]] : [d[1], -d[0]], Math.abs(height));
  const half: NmPoint = [kiRound(d[0] / 2), kiRound(d[1] / 2)];
  const at: NmPoint = [start[0] + crossbar[0] + half[0], start[1] + crossbar[1] + half[1]];
  if (offset !== undefined) {
    const up = half[0] === 0 ? half[1] <= 0 : half[0] > 0;
    const [x, y] = resize(rotateIU(half[0], half[1], up ? 90 : -90), offset);
    at[0] += x;
    at[1] += y;
  }
  const angle = norm360(360 - vectorAngle(half[0], half[1]));
  return { at, angle: angle > 90 && angle <= 270 ? angle - 180 : angle };
}

/** The vector scaled to a length, on whole nanometres. */
export function resize([x, y]: NmPoint, length: number): NmPoint {
  const old = Math.hypot(x, y);
  return old === 0 ? [0, 0] : [kiRound((x * length) / old), kiRound((y * length) / old)];
}

/** Places a footprint's zone, which KiCad stores in board coordinates and on those layers that the board has. */
export function placeZone(zone: KicadExpr, frame: Frame, uuid: string, board: BoardLayers): KicadExpr {
  const netName = childText(zone, "net_name") ?? "";
  return mapLists(zone, (child) => {
    switch (child.name) {
      case "filled_areas_thickness":
        return frame.k10 && textsOf(child)[0] === "no" ? [] : child;
      case "fill":
        return frame.k10 ? fill10(child) : child;
      case "net":
        if (!frame.k10) return child;
        return netName === "" ? [] : L("net", str(netName));
      case "net_name":
        return frame.k10 ? [] : child;
      case "layers":
      case "layer": {
        const flipped = expandLayers(textsOf(child)).map((name) => frame.layer(name));
        const kept = flipped.filter((name) => board.enabled.has(name)).sort((a, b) => layerId(a) - layerId(b));
        const names = kept.length > 0 ? kept : [flipped[0] ?? "F.Cu"];
        return [L(names.length > 1 ? "layers" : "layer", ...names.map(str)), L("uuid", str(uuid))];
      }
      case "uuid":
        return [];
      case "name":
        return (textsOf(child)[0] ?? "") === "" ? [] : child;
      case "polygon":
      case "filled_polygon":
        return moveOutline(
          child,
          (point) => frame.board(...point),
          (name) => frame.layer(name),
        );
      default:
        return child;
    }
  });
}

/** A zone's outline or fill with its points moved and its layer changed. */
export function moveOutline(
  outline: KicadExpr,
  move: (point: NmPoint) => NmPoint,
  layer: (name: string) => string,
): KicadExpr {
  return mapLists(outline, (child) => {
    if (child.name === "pts") return mapPoints(child, move);
    return child.name === "layer" ? withFirst(child, layer(textsOf(child)[0] ?? "")) : child;
  });
}

/** KiCad 10 always names how islands go, and their least area only where it counts. */
function fill10(fill: KicadExpr): KicadExpr {
  const mode = childText(fill, "island_removal_mode");
  const changed = mapItems(fill, (item) =>
    isFList(item) && item.name === "island_area_min" && mode !== "2" ? [] : item,
  );
  if (mode === undefined) changed.items.push(L("island_removal_mode", kw("0")));
  return changed;
}
