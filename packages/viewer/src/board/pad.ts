// A footprint's pad: its shape on each of its layers, its hole, its number and its net's name.
import { atoms, isList } from "@gavrovesk/protocol/kicad/sexpr";
import { type Form, numberOf, part, pointOf, positionOf, wordAt, wordOf } from "../forms.js";
import { type Place, placeAt, placed, roundedRectangle, within } from "../geometry.js";
import { area, colored, disc, line, type Pen, penOn } from "../layer.js";
import { shownText } from "../text/markup.js";
import { flashedLayers, netLabel, PLATING, shapesByLayer, writeLabel } from "./copper.js";
import { paintGraphic } from "./graphics.js";
import type { Site } from "./site.js";
import { upright } from "./texts.js";

const BARE_HOLE = "#1ac4d2";

/** By how much the openings in the solder mask and the paste are larger than a pad that says nothing itself. */
export interface Margins {
  /**
   * Added on each side: a margin of 0.1 makes a pad of 2 by 1 an opening of 2.2 by 1.2. A negative
   * margin shrinks it.
   */
  mask: number;
  paste: number;
}

export function paintPad(site: Site, form: Form, margins: Margins): void {
  const { stack } = site;
  const [x, y, angle] = positionOf(form);
  // The place is the footprint's, the angle is the board's.
  const centre = placed(site.at, x, y);
  // Placing the angle inside the footprint's place would turn the pad by the footprint's angle
  // twice.
  const at = placeAt(...centre, angle);
  const net = numberOf(form, "net");
  const layers = stack.named(atoms(part(form, "layers")));
  const copperLayers = layers.filter((name) => name.endsWith(".Cu"));
  const copper = stack.bits(copperLayers);
  const type = wordAt(form, 1);
  const [width, height] = pointOf(form, "size");
  // Words such as "oval" turn into NaN and are filtered out. One number means a round hole, and no
  // number leaves the width at 0, which means no hole.
  const [holeWidth = 0, holeHeight = holeWidth] = atoms(part(form, "drill")).map(Number).filter(Number.isFinite);
  const plated = type === "thru_hole";

  // An unplated hole whose pad is no larger than the hole has no copper to show, so its copper
  // shapes are skipped.
  const ringless = type === "np_thru_hole" && width <= holeWidth && height <= holeHeight;
  // Relies on the tracks being painted already: flashedLayers looks for track ends within this
  // reach of the pad's centre.
  const flashed = plated ? flashedLayers(site, form, copperLayers, centre, Math.max(width, height) / 2) : copper;
  for (const [shape, bits] of ringless ? [] : shapesByLayer(site, form, flashed)) {
    // A plated pad is drawn once per shape into the layer shared by through pads, with the bits of
    // its copper layers; another pad goes onto each ply that its bits name.
    if (plated) paintShape(penOn(stack.throughPads, at, net, bits), shape);
    else for (const ply of stack.plies.values()) if (ply.bit & bits) paintShape(penOn(ply.items, at, net), shape);
  }
  for (const name of layers.filter((name) => !name.endsWith(".Cu")))
    paintShape(penOn(stack.plies.get(name)!.items, at), form, copper ? marginOn(name, form, margins) : 0);

  if (holeWidth > 0 && type.endsWith("thru_hole")) {
    const all = stack.bits(stack.copper);
    // Spans the whole copper stack, whatever rings were left out, so the hole keeps a thin wall
    // everywhere: a 1 mm hole gets a disc of 1.04 mm under it.
    if (plated) oval(penOn(stack.throughPads, at, net, all), holeWidth + 2 * PLATING, holeHeight + 2 * PLATING);
    oval(colored(penOn(stack.holes, at, net, all), plated ? undefined : BARE_HOLE), holeWidth, holeHeight);
  }
  if (!copper || type === "np_thru_hole") return;
  // A pad that is not plated gets its label on the first of its copper layers. There is one, since
  // pads without copper have returned above.
  const labels = plated ? stack.throughLabels : stack.plies.get(copperLayers[0]!)!.labels;
  // The pen has no place of its own because namePad works out final positions on the board.
  namePad(penOn(labels, undefined, net, copper), form, netLabel(site, net), shapePlace(at, form));
}

function marginOn(layer: string, form: Form, margins: Margins): number {
  if (layer.endsWith(".Mask")) return numberOf(form, "solder_mask_margin", margins.mask);
  return layer.endsWith(".Paste") ? numberOf(form, "solder_paste_margin", margins.paste) : 0;
}

/** The hole lies at the pad's position; its "offset" moves the copper. */
const shapePlace = (at: Place, form: Form): Place =>
  within(at, placeAt(...pointOf(part(form, "drill") ?? form, "offset")));

/** @param form the pad, or one layer of its stack */
function paintShape(holePen: Pen, form: Form, margin = 0): void {
  const pen = { ...holePen, at: shapePlace(holePen.at, form) };
  const [width = 0, height = 0] = pointOf(form, "size").map((side) => side + 2 * margin);
  // A negative margin can use up the whole pad: 1 by 0.5 with -0.25 leaves no height, and nothing
  // is painted.
  if (width <= 0 || height <= 0) return;
  // A layer of a padstack names its shape in a "shape" entry; the pad itself has it as its third
  // word.
  let shape = wordOf(form, "shape") || wordAt(form, 2);
  if (shape === "custom") {
    for (const primitive of part(form, "primitives")?.items.filter(isList) ?? []) paintGraphic(pen, primitive);
    // The primitives are painted on top of an anchor, which the branches below paint like an
    // ordinary pad.
    shape = wordOf(part(form, "options"), "anchor") || "circle";
  }
  if (shape === "circle") disc(pen, 0, 0, width / 2);
  else if (shape === "oval") oval(pen, width, height);
  else if (shape === "trapezoid") {
    const [dx = 0, dy = 0] = pointOf(form, "rect_delta").map((delta) => delta / 2);
    const [w, h] = [width / 2, height / 2];
    // One pair of sides grows by what the other loses. Size 2 by 1 with a delta of 0.4, 0 gives a
    // left side of 1.4 and a right side of 0.6.
    area(pen, [-w - dy, h + dx, w + dy, h - dx, w - dy, -h + dx, -w + dy, -h - dx]);
  } else {
    // The margin is taken off again because the ratios refer to the pad's own size, then added to
    // the radius to keep an even distance round the corners. A pad of 2 by 1 with ratio 0.25 and
    // margin 0.1 gets a radius of 0.35.
    const side = Math.min(width, height) - 2 * margin;
    const radius = (shape === "roundrect" ? side * numberOf(form, "roundrect_rratio") : 0) + margin;
    const chamfer = side * numberOf(form, "chamfer_ratio");
    area(pen, roundedRectangle(width, height, radius, atoms(part(form, "chamfer")), chamfer));
  }
}

function oval(pen: Pen, width: number, height: number): void {
  const side = Math.min(width, height);
  const [dx, dy] = [(width - side) / 2, (height - side) / 2];
  // An oval is a thick line along its longer side: 3 by 1 is a line from -1,0 to 1,0 of width 1.
  // With equal sides that line would have no length, hence the disc.
  if (width === height) disc(pen, 0, 0, side / 2);
  else line(pen, [-dx, -dy, dx, dy], side);
}

/** Along the pad's longer side: the number, and below it the net. */
function namePad(pen: Pen, form: Form, net: string, at: Place): void {
  const [width, height] = pointOf(form, "size");
  const turn = positionOf(form)[2];
  // On a nearly square pad neither side is the longer one, so the text takes the turn's remainder
  // by 90: a pad turned by 90 is written at 0. A taller pad is written along its height.
  const angle = upright(Math.abs(width - height) < 0.05 * height ? turn % 90 : width > height ? turn : turn + 90);
  // The cap of 4 keeps the text on very large pads from growing with them.
  const [long, short] = [Math.max(width, height), Math.min(width, height, 4)];
  const frame = placeAt(at[4], at[5], angle);
  const number = shownText(wordAt(form, 0));
  // With a net the number moves up and gets smaller to make room. On a pad of 2 by 1 it is at most
  // 0.33 high, 0.19 above the middle, and the net at most 0.24 high, 0.22 below; without a net the
  // number is centred and up to 0.5 high.
  writeLabel(pen, number, placed(frame, 0, net ? -short * 0.19 : 0), angle, short * (net ? 0.33 : 0.5), long * 0.7);
  writeLabel(pen, net, placed(frame, 0, short * 0.22), angle, short * 0.24, long * 0.8);
}
