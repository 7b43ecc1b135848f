/**
 * Places a footprint's pads as KiCad saves them: turned by the footprint's angle, mirrored in every detail on the back,
 * and with their net in the board's own syntax.
 */

import type { NmPoint } from "@gavrovesk/protocol/point";
import { expandLayers, norm360, padLayersText } from "../board.js";
import { fchild, isFList, type KicadExpr, type KicadItem, kw, L, str } from "../format.js";
import { angleOf, atomText, childNumber, childText, mapLists, pointForm, pointOf, textsOf } from "../formvalues.js";
import { arcCentre, arcMid, type Frame, setChild } from "./frame.js";
import { BEFORE_NET, turnStack } from "./padstack.js";

/** What a pad is connected to. */
export interface PadNetSpec {
  /** KiCad 10 boards use only the name. */
  net: { code: number; name: string };
  pinfunction?: string;
  pintype?: string;
}

const CHAMFERS = ["top_left", "top_right", "bottom_left", "bottom_right"];
const FLIP_CHAMFER = new Map([
  ["top_left", "bottom_left"],
  ["bottom_left", "top_left"],
  ["top_right", "bottom_right"],
  ["bottom_right", "top_right"],
]);

const SHAPES = ["circle", "rect", "oval", "trapezoid", "roundrect", "chamfered_rect", "custom"];

/** Where the pad's shape stands in KiCad's order; -1 for one it does not know. */
export function padShapeRank(pad: KicadExpr): number {
  const shape = atomText(pad.items[2]) ?? "";
  const chamfered = textsOf(fchild(pad, "chamfer")).length > 0 && childNumber(pad, "chamfer_ratio") > 0;
  return SHAPES.indexOf(shape === "roundrect" && chamfered ? "chamfered_rect" : shape);
}

export function placePadAt(pad: KicadExpr, frame: Frame): KicadExpr {
  const at = fchild(pad, "at");
  return padAt(frame.local(...pointOf(at)), frame.padAngle(angleOf(at)));
}

/** An angle of zero is not written. */
const padAt = (point: NmPoint, angle: number): KicadExpr => pointForm("at", point, angle === 0 ? undefined : angle);

export function placePad(pad: KicadExpr, frame: Frame, uuid: string, padNet?: PadNetSpec): KicadExpr {
  const placed = changeSide(pad, frame, placePadAt(pad, frame));
  const { items } = placed;
  const after = (names: readonly string[]) =>
    items.findLastIndex((item) => isFList(item) && names.includes(item.name)) + 1;
  if (childText(pad, "remove_unused_layers") === "yes" && !fchild(pad, "zone_layer_connections")) {
    const place = after(["keep_end_layers"]) || after(["remove_unused_layers"]);
    items.splice(place, 0, L("zone_layer_connections"));
  }
  if (padNet && atomText(pad.items[0]) !== "" && atomText(pad.items[1]) !== "np_thru_hole")
    items.splice(after(BEFORE_NET), 0, ...netForms(padNet, frame.k10));
  setChild(placed, L("uuid", str(uuid)), ["padstack"]);
  return placed;
}

/** The pad's net and what KiCad says of the pin that it stands for. */
export function netForms({ net, pinfunction, pintype }: PadNetSpec, k10: boolean): KicadExpr[] {
  const forms = [k10 ? L("net", str(net.name)) : L("net", kw(String(net.code)), str(net.name))];
  if (pinfunction) forms.push(L("pinfunction", str(pinfunction)));
  if (pintype) forms.push(L("pintype", str(pintype)));
  return forms;
}

/** The pad as it lies in the library's frame, without its net and uuid. */
export function unplacePad(pad: KicadExpr, frame: Frame): KicadExpr {
  const at = fchild(pad, "at");
  const own = frame.offBoard(angleOf(at));
  return changeSide(pad, frame, padAt(frame.mirrored(pointOf(at)), frame.back ? norm360(-own) : own));
}

/** The pad at its new place, without net and uuid; on the back, its layers and shape are turned over. */
function changeSide(pad: KicadExpr, frame: Frame, at: KicadExpr): KicadExpr {
  const mirror = (point: KicadExpr): KicadExpr => pointForm(point.name, frame.mirrored(pointOf(point)));
  const change = (child: KicadExpr): KicadItem | KicadItem[] => {
    switch (child.name) {
      case "at":
        return at;
      case "net":
      case "pinfunction":
      case "pintype":
      case "uuid":
        return [];
      case "layers": {
        // KiCad 10 has no pads on the two outer layers alone.
        const names = textsOf(child).map((name) => (frame.k10 && name === "F&B.Cu" ? "*.Cu" : name));
        const flipped = expandLayers(names).map((name) => frame.layer(name));
        return L("layers", ...padLayersText(new Set(flipped)).map(str));
      }
      case "rect_delta":
      case "offset":
        return frame.back ? mirror(child) : child;
      case "drill":
        return frame.back ? mapLists(child, (list) => (list.name === "offset" ? mirror(list) : list)) : child;
      case "chamfer": {
        const corners = new Set(textsOf(child).map((corner) => (frame.back ? FLIP_CHAMFER.get(corner) : corner)));
        return L("chamfer", ...CHAMFERS.filter((corner) => corners.has(corner)).map(kw));
      }
      case "primitives":
        return frame.back ? mapLists(child, (primitive) => flipPrimitive(mirrorPoints(primitive, mirror))) : child;
      case "tenting":
        return frame.back ? { ...child, items: child.items.map(otherFace).reverse() } : child;
      case "padstack":
        return mapLists(child, (layer) => mapLists(layer, change));
      default:
        return child;
    }
  };
  const changed = mapLists(pad, change);
  return frame.back ? turnStack(changed, frame.inner) : changed;
}

const FLIP_FACE = new Map([
  ["front", "back"],
  ["back", "front"],
]);

/** KiCad 9 tents the faces that it names, KiCad 10 says of each whether it does. */
function otherFace(face: KicadItem): KicadItem {
  if (isFList(face)) return { ...face, name: FLIP_FACE.get(face.name) ?? face.name };
  return kw(FLIP_FACE.get(face.atom) ?? face.atom);
}

const POINTS = new Set(["start", "end", "center", "mid", "xy"]);

function mirrorPoints(form: KicadExpr, mirror: (point: KicadExpr) => KicadExpr): KicadExpr {
  return mapLists(form, (child) => (POINTS.has(child.name) ? mirror(child) : mirrorPoints(child, mirror)));
}

/** A custom pad's primitive whose points are mirrored already: an arc then runs the other way. */
export function flipPrimitive(primitive: KicadExpr): KicadExpr {
  const [start, mid, end] = ["start", "mid", "end"].map((name) => fchild(primitive, name));
  if (primitive.name !== "gr_arc" || !start || !mid || !end) return primitive;
  const [from, to] = [pointOf(end), pointOf(start)];
  const middle = arcMid(from, to, arcCentre(from, pointOf(mid), to));
  return mapLists(primitive, (child) => {
    if (child === start) return pointForm("start", from);
    if (child === mid) return pointForm("mid", middle);
    return child === end ? pointForm("end", to) : child;
  });
}
