// Labels of every kind, fields, and the boxes of sheets with their pins.
import { children } from "@gavrovesk/protocol/kicad/sexpr";
import { colorOf, type Form, flag, idOf, numberOf, part, pointOf, positionOf, wordAt, wordOf } from "../forms.js";
import { boxOf, circle, closed, type Path, type Place, placeAt, placed, rectangle, UNMOVED } from "../geometry.js";
import { area, disc, line, write } from "../layer.js";
import { type Text, textBox } from "../text/layout.js";
import { isHidden } from "../text/read.js";
import { paintStroke } from "./shapes.js";
import { COLORS, inkPen, type Site, sheetText, textPen, USUAL_WIDTH, writeTurned } from "./site.js";

/** The gap between a label and its wire or flag, in text sizes. */
const TEXT_OFFSET = 0.15;
/** The room round a global label's text, in text sizes. */
const BOX_MARGIN = 0.375;

/** The frame whose x runs from a label's anchor along its text. */
const frameOf = (text: Text): Place => placeAt(text.x, text.y, text.angle + (text.alignX === 1 ? 180 : 0));

/** The text so far along from its anchor, and so far above it as it is read. */
function shifted(text: Text, along: number, above: number): Text {
  const [x, y] = placed(placeAt(text.x, text.y, text.angle), text.alignX === 1 ? -along : along, -above);
  return { ...text, x, y };
}

function labelText(site: Site, form: Form, alignY: number): Text {
  const text = sheetText(site, form, wordAt(form, 0));
  return { ...text, alignX: text.alignX === 1 ? 1 : 0, alignY };
}

export function paintLabel(site: Site, form: Form): void {
  const text = labelText(site, form, 1);
  write(textPen(site, form, COLORS.label), shifted(text, 0, text.height * TEXT_OFFSET + text.thickness));
  paintFields(site, form, () => COLORS.field);
}

export function paintGlobalLabel(site: Site, form: Form): void {
  const text = labelText(site, form, 0.5);
  const shape = wordOf(form, "shape");
  const twoWay = shape === "bidirectional" || shape === "tri_state";
  const margin = text.height * BOX_MARGIN;
  const half = text.height / 2 + margin;
  const [near, far] = [twoWay || shape === "input" ? half : 0, twoWay || shape === "output" ? half : 0];
  const box = textBox(text);
  const [x, y] = [near + box.x2 - box.x1 + 2 * margin + text.thickness, half + text.thickness];
  const pen = textPen(site, form, COLORS.globalLabel);
  line({ ...pen, at: frameOf(text) }, closed([0, 0, near, -y, x, -y, x + far, 0, x, y, near, y]), text.thickness);
  write(pen, shifted(text, margin + (near ? text.height * 0.75 : 0), -text.height * 0.0715));
  paintFields(site, form, () => COLORS.globalLabel);
}

/** In half text sizes. */
const FLAGS = new Map<string, Path>([
  ["input", [0, 0, 1, -1, 2, -1, 2, 1, 1, 1]],
  ["output", [2, 0, 1, -1, 0, -1, 0, 1, 1, 1]],
  ["bidirectional", [0, 0, 1, -1, 2, 0, 1, 1]],
  ["tri_state", [0, 0, 1, -1, 2, 0, 1, 1]],
]);

export function paintHierarchicalLabel(site: Site, form: Form): void {
  paintFlagged(site, form, labelText(site, form, 0.5), wordOf(form, "shape"), COLORS.sheetLabel);
  paintFields(site, form, () => COLORS.field);
}

function paintFlagged(site: Site, form: Form, text: Text, shape: string, color: string): void {
  const outline = closed(FLAGS.get(shape) ?? rectangle(0, -1, 2, 1)).map((value) => (value * text.height) / 2);
  const pen = textPen(site, form, color);
  line({ ...pen, at: frameOf(text) }, outline, text.thickness);
  write(pen, shifted(text, text.width + text.height * TEXT_OFFSET, 0));
}

export function paintDirective(site: Site, form: Form): void {
  const pen = { ...textPen(site, form, COLORS.directive), at: placeAt(...positionOf(form)) };
  const [y, shape] = [-numberOf(form, "length", 2.54), wordOf(form, "shape")];
  const size = shape === "dot" ? 0.3556 : shape === "rectangle" ? 0.4064 : 0.508;
  line(pen, [0, 0, 0, y + size], USUAL_WIDTH);
  if (shape === "dot") disc(pen, 0, y, size);
  else if (shape === "diamond") line(pen, closed([0, y + size, -2 * size, y, 0, y - size, 2 * size, y]), USUAL_WIDTH);
  else if (shape === "rectangle") line(pen, closed(rectangle(-2 * size, y - size, 2 * size, y + size)), USUAL_WIDTH);
  else line(pen, circle(0, y, size), USUAL_WIDTH);
  paintFields(site, form, () => COLORS.directive);
}

/** @param shown what a field's value reads as, where that is not what the file has */
export function paintFields(
  site: Site,
  form: Form,
  color: (name: string) => string,
  turn = UNMOVED,
  shown: (name: string, value: string) => string = (_, value) => value,
): void {
  for (const field of children(form, "property")) {
    const first = wordAt(field, 0) === "private" && wordAt(field, 2) ? 1 : 0;
    const [name, value] = [wordAt(field, first), wordAt(field, first + 1)];
    // The pages on which a label is used too are in no single file.
    if (isHidden(field) || value === "~" || value.includes("{INTERSHEET_REFS}")) continue;
    const written = flag(field, "show_name", 2) ? `${name}: ${shown(name, value)}` : shown(name, value);
    writeTurned(textPen(site, field, color(name)), sheetText(site, field, written), turn);
  }
}

/** Seen from outside the sheet, an input's flag points the other way. */
const FROM_OUTSIDE = new Map([
  ["input", "output"],
  ["output", "input"],
]);

export function paintSubsheet(site: Site, form: Form): void {
  const [[x, y], [width, height]] = [pointOf(form, "at"), pointOf(form, "size")];
  const outline = rectangle(x, y, x + width, y + height);
  const fill = colorOf(part(form, "fill"));
  if (fill) area(inkPen(site, fill, UNMOVED, site.back), outline);
  paintStroke(site, form, closed(outline), COLORS.body);
  for (const pin of children(form, "pin")) {
    // The angle names the side: right, top, left, bottom. The text always runs inwards.
    const side = positionOf(pin)[2];
    const text = { ...labelText(site, pin, 0.5), alignX: side === 0 || side === 90 ? 1 : 0 };
    paintFlagged(site, pin, text, FROM_OUTSIDE.get(wordAt(pin, 1)) ?? wordAt(pin, 1), COLORS.name);
  }
  const isFile = (name: string) => /^Sheet ?file$/.test(name);
  const color = (name: string) =>
    isFile(name) ? COLORS.sheetLabel : /^Sheet ?name$/.test(name) ? COLORS.name : COLORS.field;
  paintFields(site, form, color, UNMOVED, (name, value) => (isFile(name) ? `File: ${value}` : value));
  if (flag(form, "dnp")) crossOut(site, outline);
  site.targets.push({ id: idOf(form), box: boxOf(outline) });
}

/** The cross over what is not fitted. */
export function crossOut(site: Site, path: Path): void {
  const { x1, y1, x2, y2 } = boxOf(path);
  const pen = inkPen({ ...site, faded: false }, COLORS.notFitted, UNMOVED, site.top);
  line(pen, [x1, y1, x2, y2], 3 * USUAL_WIDTH);
  line(pen, [x1, y2, x2, y1], 3 * USUAL_WIDTH);
}
