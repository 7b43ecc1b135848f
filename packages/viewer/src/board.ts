// A board's items, each handed to the painter of its kind.

import { addPoint, type Box, emptyBox } from "@gavrovesk/protocol/box";
import { propertyValue } from "@gavrovesk/protocol/kicad/compare";
import { children, isList, unread } from "@gavrovesk/protocol/kicad/sexpr";
import { paintTrack, paintVia, paintZone } from "./board/copper.js";
import { paintDimension } from "./board/dimension.js";
import { FIGURES, paintGraphic } from "./board/graphics.js";
import { type Margins, paintPad } from "./board/pad.js";
import { penFor, type Site } from "./board/site.js";
import { BACKGROUND, PAGE_EDGE, Stack } from "./board/stack.js";
import { paintBoardTable, paintText, paintTextBox } from "./board/texts.js";
import { type Form, idOf, numberAt, numberOf, part, positionOf, wordAt } from "./forms.js";
import { placeAt, UNMOVED, union } from "./geometry.js";
import { penOn } from "./layer.js";
import { ALONE, fileVariables, pageOf, paintDrawingSheet } from "./page.js";
import type { Scene } from "./scene.js";

type Painter = (site: Site, form: Form) => void;

const paintFigure: Painter = (site, form) => {
  const pen = penFor(site, form);
  if (pen) paintGraphic(pen, form);
};

const figures = (prefix: string) => [...FIGURES.keys()].map((name): [string, Painter] => [prefix + name, paintFigure]);

const OF_BOTH: [string, Painter][] = [
  ["zone", paintZone],
  ["dimension", paintDimension],
  ["table", paintBoardTable],
];

/**
 * Tracks and footprints have no entry here: boardScene paints them in passes of their own, and the
 * general loop passes over a name it does not find.
 */
const BOARD_PAINTERS = new Map<string, Painter>([
  ...OF_BOTH,
  ...figures("gr_"),
  ["gr_text", paintText],
  ["gr_text_box", paintTextBox],
  ["via", paintVia],
]);

/**
 * Pads and fp_ shapes are left out because paintFootprint paints them itself, inside the pass that
 * it measures.
 */
const FOOTPRINT_PAINTERS = new Map<string, Painter>([
  ...OF_BOTH,
  ["fp_text", paintText],
  ["property", paintText],
  ["fp_text_box", paintTextBox],
]);

/** @param root a board with numbered nets */
export function boardScene(root: Form, fileName: string): Scene {
  const stack = new Stack(root);
  const nets = new Map(children(root, "net").map((net) => [numberAt(net, 0), wordAt(net, 1)]));
  const variables = fileVariables(root, fileName, { ...ALONE, path: "" });
  // One site serves the whole board. Painting tracks fills trackEnds, which vias and pads read
  // later, and targets grows as items are painted.
  const site: Site = { stack, nets, variables, targets: [], trackEnds: new Map(), at: UNMOVED };
  const setup = part(root, "setup");
  const margins = { mask: numberOf(setup, "pad_to_mask_clearance"), paste: numberOf(setup, "pad_to_paste_clearance") };
  const items = root.items.filter(isList);

  // Tracks first: they decide on which layers a via or pad has its ring.
  for (const item of items) if (item.name === "segment" || item.name === "arc") paintTrack(site, unread(item));
  const dimensions: (Box | undefined)[] = [];
  for (const item of items) {
    const paint = () => BOARD_PAINTERS.get(item.name)?.(site, unread(item));
    // Dimensions are measured because they count towards the board's box below; texts, zones and
    // vias painted by this loop do not.
    if (item.name === "dimension") dimensions.push(boxPainted(stack, paint));
    else paint();
  }
  // Taken before the footprints are painted, so this is the outline from the board's own items.
  // Edge shapes inside a footprint come in through that footprint's box.
  const edge = stack.plies.get("Edge.Cuts")?.items.bounds();
  const footprints = children(root, "footprint").map((item) => paintFootprint(site, unread(item), margins));

  const page = pageOf(root);
  paintDrawingSheet(penOn(stack.sheet), page, variables, PAGE_EDGE);
  // Parts that nobody has placed yet wait beside the outline.
  const board = union([edge, ...footprints, ...dimensions]);
  // A box without width or height, such as that of a lone footprint with nothing to measure, is no
  // use as a board area and is given as undefined.
  const hasArea = board && board.x2 > board.x1 && board.y2 > board.y1;
  return {
    outline: { background: BACKGROUND, page, board: hasArea ? board : undefined, layers: stack.list },
    layers: stack.ordered(),
    raised: new Map(stack.copper.slice(1).map((name) => [name, stack.ordered(name)])),
    copper: stack.copper,
    nets: new Map([...nets].map(([number, name]) => [name, number])),
    targets: site.targets,
  };
}

/** Answers the box round its pads and shapes. */
function paintFootprint(board: Site, form: Form, usual: Margins): Box {
  const [x, y, angle] = positionOf(form);
  const site: Site = {
    ...board,
    at: placeAt(x, y, angle),
    angle,
    // The footprint's own fields come first, so that a text in it shows its own reference; a name
    // it lacks falls through to the board's variables.
    variables: (name) => fieldValue(form, name) ?? board.variables(name),
  };
  // A margin set on the footprint replaces the board's, and paintPad lets a margin on the pad
  // replace this one in turn.
  const margins = {
    mask: numberOf(form, "solder_mask_margin", usual.mask),
    paste: numberOf(form, "solder_paste_margin", usual.paste),
  };
  const items = form.items.filter(isList);
  // Stands in for the box when no pad or shape leaves anything on the measured layers, so that
  // such a footprint still gets a target, a single point at its position.
  const origin = emptyBox();
  addPoint(origin, x, y);
  const painted = boxPainted(board.stack, () => {
    for (const item of items) {
      if (item.name === "pad") paintPad(site, item, margins);
      else if (item.name.startsWith("fp_") && FIGURES.has(item.name.slice(3))) paintFigure(site, item);
    }
  });
  const box = painted ?? origin;
  // Painted after the measuring, so that long texts, zones and dimensions do not widen the
  // footprint's box.
  for (const item of items) FOOTPRINT_PAINTERS.get(item.name)?.(site, item);
  board.targets.push({ id: idOf(form), box });
  return box;
}

/** The box round what it puts on the board's layers. */
function boxPainted(stack: Stack, paint: () => void): Box | undefined {
  const layers = [stack.throughPads, stack.holes, ...Array.from(stack.plies.values(), ({ items }) => items)];
  // Layers are only added to while painting, so the counts from before mark where the new items
  // start. If a layer goes from 40 items to 43, its bounds are asked for from 40 on; a layer that
  // did not grow adds nothing to the union.
  const before = layers.map((layer) => layer.count);
  paint();
  return union(layers.map((layer, i) => (layer.count > before[i]! ? layer.bounds(before[i]!) : undefined)));
}

function fieldValue(footprint: Form, name: string): string | undefined {
  // The library's name is cut off up to the last colon: "Package:SOT-23" gives "SOT-23".
  if (name === "FOOTPRINT_NAME") return wordAt(footprint, 0).replace(/^.*:/, "");
  return propertyValue(footprint, name === "REFERENCE" ? "Reference" : name === "VALUE" ? "Value" : name);
}
