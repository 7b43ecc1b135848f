// A schematic sheet's items, each handed to the painter of its kind.
import { libSymbols } from "@gavrovesk/protocol/kicad/compare";
import { isList } from "@gavrovesk/protocol/kicad/sexpr";
import { colorOf, type Form, numberOf, part, pathOf, pointOf } from "./forms.js";
import { closed, distanceToPath, UNMOVED } from "./geometry.js";
import { paintImage } from "./image.js";
import { disc, Layer, line, penOn } from "./layer.js";
import { fileVariables, pageOf, paintDrawingSheet, type SheetPlace } from "./page.js";
import type { Scene } from "./scene.js";
import { paintDirective, paintGlobalLabel, paintHierarchicalLabel, paintLabel, paintSubsheet } from "./sheet/labels.js";
import { paintNote, paintShape, paintSheetTable, paintStroke, paintTextBox, SHAPES } from "./sheet/shapes.js";
import { COLORS, inkPen, type Site, USUAL_WIDTH } from "./sheet/site.js";
import { paintSymbol } from "./sheet/symbol.js";

type Painter = (site: Site, form: Form) => void;

/**
 * Looked up by an item's list name. The painters named here but written further down must stay
 * function declarations: those are hoisted, while a const would not yet be set when this map is
 * built.
 */
const PAINTERS = new Map<string, Painter>([
  ...[...SHAPES.keys()].map((name): [string, Painter] => [name, (site, form) => paintShape(site, form, COLORS.note)]),
  ["symbol", paintSymbol],
  ["sheet", paintSubsheet],
  ["wire", (site, form) => paintStroke(site, form, pathOf(form), COLORS.wire)],
  ["bus", (site, form) => paintStroke(site, form, pathOf(form), COLORS.bus, UNMOVED, 2 * USUAL_WIDTH)],
  ["bus_entry", paintBusEntry],
  ["junction", paintJunction],
  ["no_connect", paintNoConnect],
  ["label", paintLabel],
  ["global_label", paintGlobalLabel],
  ["hierarchical_label", paintHierarchicalLabel],
  ["netclass_flag", paintDirective],
  ["directive_label", paintDirective],
  ["rule_area", paintRuleArea],
  ["text", paintNote],
  ["text_box", (site, form) => paintTextBox(site, form)],
  ["table", paintSheetTable],
  ["image", (site, form) => paintImage(penOn(site.back), form)],
]);

/**
 * Paints each item into one of four layers shared through the site, then the frame into a fifth.
 * Painters also push what can be clicked to the site's targets, which the scene hands on.
 */
export function sheetScene(root: Form, fileName: string, place: SheetPlace): Scene {
  const layer = () => new Layer(COLORS.body);
  const [back, bodies, front, top] = [layer(), layer(), layer(), layer()];
  const items = root.items.filter(isList);
  const variables = fileVariables(root, fileName, place);
  // Gathered before anything is painted, since a junction may come before its bus in the file.
  const buses = items.filter((item) => item.name === "bus").map(pathOf);
  const { uuidPath } = place;
  const site: Site = { back, bodies, front, top, targets: [], variables, library: libSymbols(root), buses, uuidPath };
  // An item whose name has no painter is passed over.
  for (const item of items) PAINTERS.get(item.name)?.(site, item);

  const page = pageOf(root);
  // The role lets the viewer hide the frame. It follows no board layer, so the list of hidden
  // layers does not touch it.
  const frame = new Layer(COLORS.frame, undefined, "sheet");
  paintDrawingSheet(penOn(frame), page, variables, COLORS.pageEdge);
  // With nothing in raised, painting falls back to this order, lowest first: the frame covers the
  // back layer and lies under the bodies.
  return {
    outline: { background: COLORS.background, page, layers: [] },
    layers: [back, frame, bodies, front, top],
    raised: new Map(),
    copper: [],
    nets: new Map(),
    targets: site.targets,
  };
}

/**
 * The size is an offset from the anchor and may be negative: at 10, 20 with size 2, -2 it ends at
 * 12, 18.
 */
function paintBusEntry(site: Site, form: Form): void {
  const [[x, y], [dx, dy]] = [pointOf(form, "at"), pointOf(form, "size")];
  paintStroke(site, form, [x, y, x + dx, y + dy], COLORS.wire);
}

function paintJunction(site: Site, form: Form): void {
  const [x, y] = pointOf(form, "at");
  // The small tolerance allows for rounding in the distance.
  const onBus = site.buses.some((bus) => distanceToPath(bus, x, y) < 0.001);
  const pen = inkPen(site, colorOf(form) ?? (onBus ? COLORS.bus : COLORS.wire), UNMOVED, site.top);
  // A diameter of 0 counts as none given, and the radius is then three usual widths.
  disc(pen, x, y, (numberOf(form, "diameter") || 6 * USUAL_WIDTH) / 2);
}

function paintNoConnect(site: Site, form: Form): void {
  const [x, y] = pointOf(form, "at");
  const arm = 4 * USUAL_WIDTH;
  const pen = inkPen(site, COLORS.noConnect, UNMOVED, site.top);
  // The first pass draws the falling diagonal, the second the rising one.
  for (const side of [arm, -arm]) line(pen, [x - arm, y - side, x + arm, y + side], USUAL_WIDTH);
}

/**
 * The polyline itself is handed on as the form, so the stroke is read from it and not from the
 * area. Without one nothing is drawn.
 */
function paintRuleArea(site: Site, form: Form): void {
  const outline = part(form, "polyline");
  if (outline) paintStroke(site, outline, closed(pathOf(outline)), COLORS.ruleArea);
}
