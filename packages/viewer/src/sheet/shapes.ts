// A sheet's and a symbol's drawings, and a sheet's notes: texts, text boxes and tables.
import { rectangleOf } from "../board/graphics.js";
import { arcOf, colorOf, type Form, numberOf, part, pathOf, pointOf, wordAt, wordOf } from "../forms.js";
import {
  bezier,
  circle,
  closed,
  type Path,
  type Place,
  placeAt,
  placed,
  placedPath,
  rectangle,
  UNMOVED,
} from "../geometry.js";
import { area, write } from "../layer.js";
import { HATCHES, hatch, styledLine } from "../stroke.js";
import { paintTable } from "../table.js";
import { boxedText, isHidden } from "../text/read.js";
import { COLORS, inkPen, type Site, sheetText, textPen, USUAL_WIDTH } from "./site.js";

/**
 * Each entry gives points in the form's own frame, before any placement. The symbol painter also
 * uses the keys to pick out the drawings for `paintShape`, and the paths to measure a body for its
 * cross.
 */
export const SHAPES = new Map<string, (form: Form) => Path>([
  ["polyline", pathOf],
  ["rectangle", (form) => closed(rectangleOf(form))],
  ["circle", (form) => circle(...pointOf(form, "center"), numberOf(form, "radius"))],
  ["arc", arcOf],
  ["bezier", (form) => bezier(pathOf(form))],
]);

/** @param at a symbol's placement; absent for the sheet's own drawings */
export function paintShape(site: Site, form: Form, color: string, at?: Place): void {
  const path = SHAPES.get(form.name)?.(form) ?? [];
  // The fill goes first, because an "outline" fill shares the front layer with the stroke and
  // would otherwise cover it.
  paintFill(site, form, path, color, at);
  paintStroke(site, form, path, color, at);
}

export function paintStroke(site: Site, form: Form, path: Path, color: string, at?: Place, usual = USUAL_WIDTH): void {
  const stroke = part(form, "stroke");
  // A width of 0 falls back to `usual`, while a negative one is truthy and so reaches the test
  // below.
  const width = numberOf(stroke, "width") || usual;
  // These paths are runs of short pieces. Were the pattern begun anew at each point, a piece
  // shorter than the first dash, 11 × 0.1524 ≈ 1.68 at the usual width, would come out solid.
  const curved = ["circle", "arc", "bezier"].includes(form.name);
  // A negative width stands for no line.
  if (width > 0) styledLine(inkPen(site, colorOf(stroke) ?? color, at), path, width, wordOf(stroke, "type"), curved);
}

function paintFill(site: Site, form: Form, path: Path, lineColor: string, at?: Place): void {
  const fill = part(form, "fill");
  const type = wordOf(fill, "type");
  const behind = at ? site.bodies : site.back;
  const own = colorOf(fill);
  if (type === "outline") area(inkPen(site, colorOf(part(form, "stroke")) ?? lineColor, at), path);
  else if (type === "background") area(inkPen(site, COLORS.bodyFill, at, behind), path);
  else if (type === "color") area(inkPen(site, own ?? lineColor, at, behind), path);
  // A "cross_hatch" runs this twice, with slopes 1 and -1; a type without hatching runs it not at
  // all.
  for (const slope of HATCHES.get(type) ?? [])
    hatch(inkPen(site, own ?? lineColor, at, behind), path, slope, USUAL_WIDTH * 14, USUAL_WIDTH / 2);
}

/**
 * The quarter millimetre comes off the sheet's y before the turn, but an outline font's share is
 * measured in the turned frame, so at 90 degrees it shifts the note sideways.
 */
export function paintNote(site: Site, form: Form): void {
  if (isHidden(form)) return;
  const text = sheetText(site, form, wordAt(form, 0));
  // KiCad lifts every note by a quarter of a millimetre, whichever way it runs, and one in an outline font further.
  const [x, y] = placed(placeAt(text.x, text.y - 0.25, text.angle), 0, text.face ? -0.25 * text.height : 0);
  write(textPen(site, form, COLORS.note), { ...text, x, y });
}

export function paintTextBox(site: Site, form: Form, color = COLORS.note, at?: Place): void {
  // The corners come back already placed, so `at` is not handed on; the stroke would be moved
  // twice.
  paintStroke(site, form, closed(paintCell(site, form, color, at)), color);
}

export function paintSheetTable(site: Site, form: Form): void {
  const paintLine = (style: Form, path: Path) => paintStroke(site, style, path, COLORS.note);
  paintTable(form, (cell) => paintCell(site, cell, COLORS.note), paintLine);
}

function paintCell(site: Site, form: Form, color: string, at = UNMOVED): Path {
  const [[x, y], [width, height]] = [pointOf(form, "at"), pointOf(form, "size")];
  const corners = placedPath(at, rectangle(x, y, x + width, y + height));
  paintFill(site, form, corners, color);
  const text = sheetText(site, form, wordAt(form, 0));
  // `at[1]` is non-zero when the symbol is turned by a quarter. `sheetText` yields only 0 or 90,
  // so this swaps the two.
  if (Math.abs(at[1]) > 0.5) text.angle = 90 - text.angle;
  write(textPen(site, form, color), boxedText(form, text, corners));
  return corners;
}
