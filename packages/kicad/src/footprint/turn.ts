/**
 * Turns, flips and moves a footprint that is on a board already, as KiCad does. Each item is taken back to the
 * library's frame through the old placement and placed again through the new one, so there is one way of placing only.
 */

import type { NmPoint } from "@gavrovesk/protocol/point";
import {
  angleText,
  type BoardLayers,
  DEFAULT_LAYERS,
  expandLayers,
  layerId,
  mmText,
  norm360,
  rotateIU,
  sideLayer,
} from "../board.js";
import { fchild, isFList, type KicadExpr, type KicadItem, kw, L, str } from "../format.js";
import {
  angleOf,
  childLength,
  childNumber,
  childText,
  mapItems,
  mapLists,
  mapPoints,
  pointForm,
  pointOf,
  textsOf,
  withFirst,
} from "../formvalues.js";
import { type FootprintPlacement, Frame, flipEffects, libTextAngle, unboard } from "./frame.js";
import {
  compareDrawn,
  distinctCorners,
  isBox,
  moveOutline,
  otherSide,
  type PlacedDrawing,
  placeDrawing,
  placeText,
  pointsOf,
} from "./items.js";
import { type PadNetSpec, placePad, unplacePad } from "./pads.js";
import {
  comparePads,
  comparePoints,
  compareZones,
  DRAWING_KINDS,
  footprintAt,
  type PlacedPad,
  type PlacedPoint,
  type PlacedZone,
  placedPad,
  placedPoint,
  placedZone,
} from "./place.js";

export interface TurnOptions {
  kicad: 9 | 10;
  layers?: BoardLayers;
  /** The turn is a flip alone: texts then keep their angle as KiCad's flip does. */
  flip?: boolean;
}

/** The placed footprint at another placement; `from` must be the one it has. */
export function turnFootprint(
  footprint: KicadExpr,
  from: FootprintPlacement,
  to: FootprintPlacement,
  options: TurnOptions,
): KicadExpr {
  const k10 = options.kicad === 10;
  const { copper } = options.layers ?? DEFAULT_LAYERS;
  // A turn on the back is that of a front footprint with the same numbers: nothing is mirrored on the way.
  const stays = from.side === to.side;
  const before: FootprintPlacement = stays ? { ...from, side: "front" } : from;
  const after: FootprintPlacement = stays ? { ...to, side: "front" } : to;
  const old = new Frame(before, k10, copper);
  const now = new Frame(after, k10, copper, before);
  // A footprint that changes sides is flipped in place first and then turned.
  const flat = stays ? old : new Frame({ ...after, angle: -before.angle }, k10, copper);
  const flipped = (placed: KicadExpr, was: KicadExpr) => (options.flip ? flippedText(placed, was) : placed);

  // Each of these kinds is written as one run, where its first member stood.
  const drawings: PlacedDrawing[] = [];
  const pads: PlacedPad[] = [];
  const zones: PlacedZone[] = [];
  const points: PlacedPoint[] = [];
  const items: (KicadItem | readonly { form: KicadExpr }[])[] = [];
  const gather = <T extends { form: KicadExpr }>(run: T[], member: T) => {
    if (run.length === 0) items.push(run);
    run.push(member);
  };

  for (const item of footprint.items) {
    if (!isFList(item)) {
      items.push(item);
      continue;
    }
    const uuid = childText(item, "uuid") ?? "";
    if (DRAWING_KINDS.has(item.name)) {
      const drawn = placeDrawing(reshaped(unplaceDrawing(item, old), flat, now), now, uuid);
      if (!drawn) continue;
      if (item.name === "fp_text") drawn.form = flipped(drawn.form, item);
      gather(drawings, drawn);
      continue;
    }
    switch (item.name) {
      case "pad":
        gather(pads, placedPad(placePad(unplacePad(item, old), now, uuid, netOf(item))));
        break;
      case "zone":
        gather(zones, placedZone(turnZone(item, old, now)));
        break;
      case "point":
        gather(points, placedPoint(turnPoint(item, old, now)));
        break;
      case "layer":
        items.push(L("layer", str(sideLayer(to.side))));
        break;
      case "at":
        items.push(footprintAt(now));
        break;
      case "property":
        items.push(fchild(item, "at") ? flipped(placeText(unplaceText(item, old), now, uuid), item) : item);
        break;
      default:
        items.push(item);
    }
  }
  drawings.sort(compareDrawn);
  pads.sort(comparePads);
  zones.sort(compareZones);
  points.sort(comparePoints);
  return {
    name: footprint.name,
    items: items.flatMap((item) => (isRun(item) ? item.map(({ form }) => form) : item)),
  };
}

const isRun = (item: KicadItem | readonly { form: KicadExpr }[]): item is readonly { form: KicadExpr }[] =>
  Array.isArray(item);

/** What a placed pad is connected to. */
function netOf(pad: KicadExpr): PadNetSpec | undefined {
  const net = textsOf(fchild(pad, "net"));
  const name = net.at(-1);
  if (!name) return undefined;
  const code = net.length > 1 ? Number(net[0]) : 0;
  return { net: { code, name }, pinfunction: childText(pad, "pinfunction"), pintype: childText(pad, "pintype") };
}

/** The footprint moved by an offset: only what it holds in board coordinates changes. */
export function moveFootprint(footprint: KicadExpr, [dx, dy]: NmPoint): KicadExpr {
  const move = ([x, y]: NmPoint): NmPoint => [x + dx, y + dy];
  const moveAt = (at: KicadExpr): KicadExpr => {
    const [x, y] = move(pointOf(at));
    return { ...at, items: [kw(mmText(x)), kw(mmText(y)), ...at.items.slice(2)] };
  };
  const moveAll = (form: KicadExpr): KicadExpr =>
    mapLists(form, (child) => (child.name === "pts" ? mapPoints(child, move) : moveAll(child)));
  return mapLists(footprint, (item) => {
    switch (item.name) {
      case "at":
        return moveAt(item);
      case "barcode":
        return mapLists(item, (child) => (child.name === "at" ? moveAt(child) : child));
      case "zone":
        return moveAll(item);
      case "point":
        return mapLists(item, (child) => (child.name === "at" ? pointForm("at", move(pointOf(child))) : child));
      case "dimension":
        return mapLists(item, (child) => {
          if (child.name === "pts") return mapPoints(child, move);
          if (child.name !== "gr_text") return child;
          return mapLists(child, (list) => (list.name === "at" ? moveAt(list) : list));
        });
      default:
        return item;
    }
  });
}

/** A placed field or text as it lies in the library's frame. */
export function unplaceText(text: KicadExpr, frame: Frame): KicadExpr {
  const layer = childText(text, "layer") ?? "F.SilkS";
  return mapLists(text, (child) => {
    switch (child.name) {
      case "at":
        return pointForm("at", frame.mirrored(pointOf(child)), libTextAngle(frame, angleOf(child)));
      case "layer":
        return withFirst(child, frame.layer(layer));
      case "effects":
        return flipEffects(child, layer, frame);
      default:
        return child;
    }
  });
}

/** A placed graphic as it lies in the library's frame. */
export function unplaceDrawing(item: KicadExpr, frame: Frame): KicadExpr {
  if (item.name === "fp_text") return unplaceText(item, frame);
  if (item.name === "dimension") return unplaceDimension(item, frame);
  if (item.name === "barcode") return unplaceBarcode(item, frame);
  const layer = childText(item, "layer") ?? "";
  const swap = item.name === "fp_arc" && frame.back;
  const turnedBox = frame.k10 && item.name === "fp_text_box";
  const angle = childNumber(item, "angle");
  return mapLists(item, (child) => {
    switch (child.name) {
      case "start":
      case "end": {
        const source = swap ? fchild(item, child.name === "start" ? "end" : "start") : child;
        return pointForm(child.name, frame.mirrored(pointOf(source)));
      }
      case "center":
      case "mid":
        return pointForm(child.name, frame.mirrored(pointOf(child)));
      case "pts":
        return mapPoints(child, (point) => frame.mirrored(point));
      case "angle":
        if (turnedBox) return [];
        return frame.back ? L("angle", kw(angleText(norm360(-angle)))) : child;
      case "layer":
      case "layers":
        return turnedBox
          ? [L("angle", kw(angleText(frame.back ? 180 - angle : angle))), otherSide(child, frame)]
          : otherSide(child, frame);
      case "effects":
        return flipEffects(child, layer, frame);
      default:
        return child;
    }
  });
}

function unplaceBarcode(barcode: KicadExpr, frame: Frame): KicadExpr {
  return mapLists(barcode, (child) => {
    if (child.name === "at")
      return pointForm("at", unboard(frame, pointOf(child)), angleOf(child) - (frame.back ? 180 : 0));
    return child.name === "layer" ? otherSide(child, frame) : child;
  });
}

export function unplaceDimension(
  dimension: KicadExpr,
  frame: Frame,
  layer = childText(dimension, "layer") ?? "",
): KicadExpr {
  const upright = childText(dimension, "type") === "orthogonal" && childText(dimension, "orientation") === "1";
  return mapLists(dimension, (child) => {
    switch (child.name) {
      case "layer":
        return L("layer", str(frame.layer(layer)));
      case "pts":
        return mapPoints(child, (point) => unboard(frame, point));
      case "height":
        return frame.back && !upright ? L("height", kw(mmText(0 - childLength(dimension, "height")))) : child;
      case "gr_text": {
        const textLayer = childText(child, "layer") ?? layer;
        return mapLists(child, (list) => {
          if (list.name === "at") {
            const own = frame.offBoard(angleOf(list));
            return pointForm("at", unboard(frame, pointOf(list)), frame.back ? -own : own);
          }
          if (list.name === "layer") return withFirst(list, frame.layer(textLayer));
          return list.name === "effects" ? flipEffects(list, textLayer, frame) : list;
        });
      }
      default:
        return child;
    }
  });
}

export function turnZone(zone: KicadExpr, old: Frame, now: Frame): KicadExpr {
  const layer = (name: string) => now.layer(old.layer(name));
  return mapLists(zone, (child) => {
    switch (child.name) {
      case "layers":
      case "layer": {
        const names = expandLayers(textsOf(child)).map(layer);
        names.sort((a, b) => layerId(a) - layerId(b));
        return L(names.length > 1 ? "layers" : child.name, ...names.map(str));
      }
      case "polygon":
      case "filled_polygon":
        return moveOutline(child, (point) => now.board(...unboard(old, point)), layer);
      default:
        return child;
    }
  });
}

function turnPoint(point: KicadExpr, old: Frame, now: Frame): KicadExpr {
  return mapLists(point, (child) => {
    if (child.name === "at") return pointForm("at", now.board(...unboard(old, pointOf(child))));
    return child.name === "layer" ? withFirst(child, now.layer(old.layer(textsOf(child)[0] ?? "F.Fab"))) : child;
  });
}

/** Rectangles that leave the axes and text boxes that come back to them change how they are held. */
function reshaped(item: KicadExpr, old: Frame, now: Frame): KicadExpr {
  if (now.cardinal) return boxAgain(item, now);
  return old.cardinal ? rectCorners(item, old) : item;
}

/** A box in the library's frame as its corners, in the order that they had on the board; KiCad 10 sorts them first. */
export function rectCorners(item: KicadExpr, old: Frame): KicadExpr {
  const [start, end] = [fchild(item, "start"), fchild(item, "end")];
  if (!isBox(item) || !start || !end) return item;
  let [[x1, y1], [x2, y2]] = [old.turned(...pointOf(start)), old.turned(...pointOf(end))];
  if (old.k10) [x1, y1, x2, y2] = [Math.min(x1, x2), Math.min(y1, y2), Math.max(x1, x2), Math.max(y1, y2)];
  const onBoard: NmPoint[] = [
    [x1, y1],
    [x2, y1],
    [x2, y2],
    [x1, y2],
  ];
  const corners = distinctCorners(
    onBoard.map((corner) => old.mirrored(old.turnBack(corner))),
    old.k10,
  );
  const form = mapItems(item, (child) => {
    if (child === start) return L("pts", ...corners.map((corner) => pointForm("xy", corner)));
    return child === end ? [] : child;
  });
  return { name: item.name === "fp_rect" ? "fp_poly" : item.name, items: form.items };
}

/** A text box of four corners as a box again, from the corner where its text begins to the opposite one. */
export function boxAgain(item: KicadExpr, now: Frame): KicadExpr {
  const pts = fchild(item, "pts");
  const points = pointsOf(pts);
  if (item.name !== "fp_text_box" || points.length !== 4) return item;
  const own = childNumber(item, "angle");
  const angle = now.back ? (now.k10 ? 180 : 0) - own : own;
  const reach = (point: NmPoint) => {
    const [x, y] = rotateIU(...now.mirrored(point), -angle);
    return x + y;
  };
  const [start, , , end] = points.toSorted((a, b) => reach(a) - reach(b)) as [NmPoint, NmPoint, NmPoint, NmPoint];
  return mapItems(item, (child) => (child === pts ? [pointForm("start", start), pointForm("end", end)] : child));
}

/** A text after a flip alone: KiCad turns its angle over without normalising it. */
export function flippedText(placed: KicadExpr, old: KicadExpr): KicadExpr {
  const angle = 180 - angleOf(fchild(old, "at"));
  return mapLists(placed, (child) => (child.name === "at" ? pointForm("at", pointOf(child), angle) : child));
}
