// Lines, rectangles, circles, arcs, polygons and curves: of the board, of a footprint, and of a custom pad.
import { arcOf, type Form, numberOf, part, pathOf, pointOf, wordOf } from "../forms.js";
import { bezier, circle, closed, type Path, placeAt, placedPath, rectangle, roundedRectangle } from "../geometry.js";
import { area, type Pen } from "../layer.js";
import { HATCHES, hatch, styledLine } from "../stroke.js";

interface Figure {
  path(form: Form): Path;
  ring?: true;
  curved?: true;
}

/** By what follows "gr_" or "fp_". */
export const FIGURES = new Map<string, Figure>([
  ["line", { path: (form) => [...pointOf(form, "start"), ...pointOf(form, "end")] }],
  ["rect", { path: rectangleOf, ring: true }],
  ["circle", { path: circleOf, ring: true, curved: true }],
  ["arc", { path: arcOf, curved: true }],
  ["poly", { path: pathOf, ring: true }],
  ["curve", { path: (form) => bezier(pathOf(form)), curved: true }],
]);

export function paintGraphic(pen: Pen, form: Form): void {
  const figure = FIGURES.get(form.name.slice(3));
  if (!figure) return;
  const path = figure.path(form);
  if (figure.ring) paintRing(pen, form, path, figure.curved);
  else paintStroke(pen, form, path, figure.curved);
}

function paintRing(pen: Pen, form: Form, path: Path, curved?: boolean): void {
  // Old files say nothing of a polygon's fill, nor of that of a shape without a line: both are filled.
  const fill = wordOf(form, "fill") || (form.name.endsWith("poly") || widthOf(form) === 0 ? "yes" : "no");
  const solid = fill === "yes" || fill === "solid";
  if (solid) area(pen, path);
  for (const slope of HATCHES.get(fill) ?? []) hatch(pen, path, slope, widthOf(form) * 14, widthOf(form));
  if (!solid || widthOf(form) > 0) paintStroke(pen, form, closed(path), curved);
}

/** A line as a form's `stroke` says. */
export function paintStroke(pen: Pen, form: Form, path: Path, curved?: boolean): void {
  styledLine(pen, path, widthOf(form), wordOf(part(form, "stroke"), "type"), curved);
}

const widthOf = (form: Form): number => Math.max(0, numberOf(part(form, "stroke") ?? form, "width"));

export function rectangleOf(form: Form): Path {
  const [[x1, y1], [x2, y2]] = [pointOf(form, "start"), pointOf(form, "end")];
  const radius = numberOf(form, "radius");
  if (radius <= 0) return rectangle(x1, y1, x2, y2);
  const outline = roundedRectangle(Math.abs(x2 - x1), Math.abs(y2 - y1), radius);
  return placedPath(placeAt((x1 + x2) / 2, (y1 + y2) / 2), outline);
}

function circleOf(form: Form): Path {
  const [[x, y], [ex, ey]] = [pointOf(form, "center"), pointOf(form, "end")];
  return circle(x, y, Math.hypot(ex - x, ey - y));
}
