/**
 * Pads with a shape of their own on each side. Such a pad itself describes its front and its `padstack` the layers
 * below, so one that changes sides must exchange the two.
 */
import { layerId } from "../board.js";
import { fchild, fchildren, isFList, type KicadExpr, kw, L, str } from "../format.js";
import { atomText, childText } from "../formvalues.js";
import { setChild } from "./frame.js";

/** What a layer of a padstack says after its shape, in KiCad's order. The pad holds the offset inside its drill. */
const LAYER = [
  "size",
  "rect_delta",
  "offset",
  "roundrect_rratio",
  "chamfer_ratio",
  "chamfer",
  "options",
  "primitives",
  "thermal_bridge_angle",
  "thermal_gap",
  "thermal_bridge_width",
  "clearance",
  "zone_connect",
];

/** The pad's lists that KiCad writes before its net. */
export const BEFORE_NET: readonly string[] = [
  "at",
  "locked",
  "size",
  "rect_delta",
  "drill",
  "property",
  "layers",
  "remove_unused_layers",
  "keep_end_layers",
  "zone_layer_connections",
  "roundrect_rratio",
  "chamfer_ratio",
  "chamfer",
];

/** KiCad's order of the pad's own lists. */
const PAD = [
  ...BEFORE_NET,
  "die_length",
  "die_delay",
  "solder_mask_margin",
  "solder_paste_margin",
  "solder_paste_margin_ratio",
  "clearance",
  "zone_connect",
  "thermal_bridge_width",
  "thermal_bridge_angle",
  "thermal_gap",
  "options",
  "primitives",
  "teardrops",
  "tenting",
  "uuid",
  "padstack",
];

/** A pad turned over layer by layer, on a board with so many inner layers; its shapes are mirrored already. */
export function turnStack(pad: KicadExpr, inner: number): KicadExpr {
  const stack = fchild(pad, "padstack");
  const nameOf = (layer: KicadExpr) => atomText(layer.items[0]) ?? "";
  const back = stack && fchildren(stack, "layer").find((layer) => nameOf(layer) === "B.Cu");
  if (!back) return pad;

  const options = fchild(pad, "options");
  const drill = fchild(pad, "drill");
  const ofFront = (name: string): KicadExpr | undefined => {
    if (name === "offset") return drill && fchild(drill, name);
    // How zones see a custom shape is said of the whole pad.
    if (name === "options") return options && L(name, fchild(options, "anchor"));
    return fchild(pad, name) ?? (name === "zone_connect" ? L(name, kw("-1")) : undefined);
  };
  const layers = fchildren(stack, "layer").map((layer) => {
    if (layer === back) return L("layer", str("B.Cu"), L("shape", pad.items[2]), ...LAYER.map(ofFront));
    const number = Number(/^In(\d+)\.Cu$/.exec(nameOf(layer))?.[1] ?? 0);
    if (number === 0 || number > inner) return layer;
    return { ...layer, items: layer.items.with(0, str(`In${inner + 1 - number}.Cu`)) };
  });
  const depth = (layer: KicadExpr) => (nameOf(layer) === "B.Cu" ? Number.POSITIVE_INFINITY : layerId(nameOf(layer)));
  layers.sort((a, b) => depth(a) - depth(b));

  const turned: KicadExpr = {
    name: pad.name,
    items: pad.items.filter((item) => !isFList(item) || (item.name !== "drill" && !LAYER.includes(item.name))),
  };
  turned.items[2] = kw(childText(back, "shape") ?? "circle");
  const put = (list: KicadExpr) => setChild(turned, list, PAD.slice(PAD.indexOf(list.name) + 1));
  const hole = drill?.items.filter((item) => !isFList(item) || item.name !== "offset") ?? [];
  const newDrill = L("drill", ...hole, fchild(back, "offset"));
  if (newDrill.items.length > 0) put(newDrill);
  for (const name of LAYER) {
    const list = fchild(back, name);
    if (!list || name === "offset" || (name === "zone_connect" && childText(back, name) === "-1")) continue;
    const zones = options && fchild(options, "clearance");
    put(name === "options" ? L(name, zones ?? L("clearance", kw("outline")), fchild(list, "anchor")) : list);
  }
  put(L("padstack", ...stack.items.filter((item) => !isFList(item) || item.name !== "layer"), ...layers));
  return turned;
}
