// Texts, text boxes and tables on a board.
import { children } from "@gavrovesk/protocol/kicad/sexpr";
import { type Form, flag, numberOf, part, pathOf, pointOf, wordAt, wordOf } from "../forms.js";
import { boxOf, closed, type Path, placedPath, rectangle, UNMOVED, within } from "../geometry.js";
import { area, colored, type Pen, write } from "../layer.js";
import { paintTable } from "../table.js";
import { lettering, type Text } from "../text/layout.js";
import { shownText } from "../text/markup.js";
import { boxedText, isHidden, readText } from "../text/read.js";
import { paintStroke } from "./graphics.js";
import { penFor, type Site } from "./site.js";
import { BACKGROUND } from "./stack.js";

/** A `gr_text`, or a footprint's `fp_text` or `property`, whose first word says what it is. */
export function paintText(site: Site, form: Form): void {
  const pen = isHidden(form) ? undefined : penFor(site, form);
  if (!pen) return;
  const text = boardText(site, form, wordAt(form, form.name === "gr_text" ? 0 : 1));
  if (text.text === "") return;
  // The first two items are skipped, since a text may itself read "unlocked".
  const unlocked = flag(form, "unlocked", 2) || flag(part(form, "at"), "unlocked");
  // Only a footprint's own texts are kept readable: a locked one at 180 degrees is drawn at 0.
  if (site.angle !== undefined && !unlocked && form.name !== "gr_text") text.angle = upright(text.angle);
  const knockout = flag(part(form, "layer"), "knockout");
  // The plate goes down first in the layer's colour and the letters follow in the background's, so
  // that they look cut out of it.
  if (knockout) paintPlate(pen, form, text);
  paintLetters(knockout ? colored(pen, BACKGROUND) : pen, form, text);
}

export function boardText(site: Site, form: Form, written: string): Text {
  const variables = (name: string) => (name === "LAYER" ? wordOf(form, "layer") : site.variables(name));
  return readText(form, shownText(written, variables));
}

/** The same line, read from the bottom or from the right. */
export function upright(degrees: number): number {
  // The second remainder brings negative angles into range: -90 becomes 90 and stays, 135 becomes
  // -45, 270 becomes 90. The result is above -90 and at most 90.
  const angle = ((degrees % 180) + 180) % 180;
  return angle > 90 ? angle - 180 : angle;
}

/** The outlines that KiCad keeps of a text in an outline font: rings with their holes, in the board's coordinates. */
function cachedOutlines(form: Form): Path[][] {
  const cache = part(form, "render_cache");
  // `pathOf` reads a form's one `pts`, so each of a polygon's several is handed over in a copy
  // that holds it alone.
  return (cache ? children(cache, "polygon") : []).map((polygon) =>
    children(polygon, "pts").map((pts) => pathOf({ ...polygon, items: [pts] })),
  );
}

function paintLetters(pen: Pen, form: Form, text: Text): void {
  const outlines = text.text === "" ? [] : cachedOutlines(form);
  // Strokes are only for a text without kept outlines. The outlines are on the board already, so
  // the pen's placement must not move them again.
  if (outlines.length === 0) write(pen, text);
  for (const [ring = [], ...holes] of outlines) area({ ...pen, at: UNMOVED }, ring, ...holes);
}

/** What a knocked-out text is cut from. */
function paintPlate(pen: Pen, form: Form, text: Text): void {
  const margin = Math.max(text.thickness / 2, text.height / 9);
  const cached = cachedOutlines(form).flat(2);
  const { at, strokes } = lettering(text);
  const [a, b, c, d] = at;
  const [, , , , x, y] = within(pen.at, at);
  // The box is measured along the text's own directions. Outlines are moved to the anchor and
  // turned back by the transposed matrix, which undoes a turn: at 90 degrees a point 2 mm above
  // the anchor lands at (2, 0). Strokes are centre lines, so half their thickness is added.
  const ink = cached.length
    ? boxOf(placedPath(within([a, c, b, d, 0, 0], [1, 0, 0, 1, -x, -y]), cached), margin)
    : boxOf(strokes.flat(), margin + text.thickness / 2);
  area({ ...pen, at: [a, b, c, d, x, y] }, rectangle(ink.x1, ink.y1, ink.x2, ink.y2));
}

export function paintTextBox(site: Site, form: Form): void {
  const pen = penFor(site, form);
  if (!pen) return;
  const knockout = flag(form, "knockout", 1);
  if (knockout) area(pen, cornersOf(form));
  paintBoxedText(site, knockout ? colored(pen, BACKGROUND) : pen, form);
  // A `border` entry decides; without one, a `stroke` entry is enough.
  if (part(form, "border") ? flag(form, "border") : part(form, "stroke"))
    paintStroke(pen, form, closed(cornersOf(form)));
}

export function paintBoardTable(site: Site, form: Form): void {
  const pen = penFor(site, form);
  if (!pen) return;
  const paintCell = (cell: Form) => {
    paintBoxedText(site, pen, cell);
    return cornersOf(cell);
  };
  paintTable(form, paintCell, (style, path) => paintStroke(pen, style, path));
}

/** A box that is not square to the axes is written as a polygon. */
function cornersOf(form: Form): Path {
  // Eight numbers are four corners; with fewer, `start` and `end` span the box.
  const polygon = pathOf(form);
  return polygon.length >= 8 ? polygon : rectangle(...pointOf(form, "start"), ...pointOf(form, "end"));
}

function paintBoxedText(site: Site, pen: Pen, form: Form): void {
  const text = { ...boardText(site, form, wordAt(form, 0)), angle: numberOf(form, "angle") + (site.angle ?? 0) };
  // The corners are placed on the board before the text is fitted to them, so the pen must not
  // place the letters a second time.
  paintLetters({ ...pen, at: UNMOVED }, form, boxedText(form, text, placedPath(pen.at, cornersOf(form))));
}
