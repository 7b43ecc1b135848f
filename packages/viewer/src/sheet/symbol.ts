// A placed symbol: its library symbol's drawings and pins, and its own fields. A library symbol has y upwards.

import { type Box, grow } from "@gavrovesk/protocol/box";
import {
  instanceAt,
  instancesOf,
  librarySymbol,
  placement,
  symbolBox,
  symbolUnit,
  unitDrawings,
} from "@gavrovesk/protocol/kicad/compare";
import { children } from "@gavrovesk/protocol/kicad/sexpr";
import { type Form, flag, idOf, numberOf, positionOf, wordAt, wordOf } from "../forms.js";
import { boxOf, type Path, type Place, placed, placedPath, within } from "../geometry.js";
import { isHidden } from "../text/read.js";
import { crossOut, paintFields } from "./labels.js";
import { paintPin } from "./pin.js";
import { paintShape, paintTextBox, SHAPES } from "./shapes.js";
import { COLORS, type Site, sheetText, textPen, writeTurned } from "./site.js";

export function paintSymbol(sheet: Site, form: Form): void {
  const library = librarySymbol(form, sheet.library);
  const fields = new Map(children(form, "property").map((field) => [wordAt(field, 0).toUpperCase(), wordAt(field, 1)]));
  const use = shownUse(form, sheet.uuidPath, fields.get("REFERENCE"));
  const unit = numberOf(use, "unit", symbolUnit(form));
  const reference = (wordOf(use, "reference") || (fields.get("REFERENCE") ?? "")) + unitLetter(library, unit);
  fields.set("REFERENCE", reference);
  const site: Site = {
    ...sheet,
    faded: flag(form, "dnp"),
    variables: (name) => fields.get(name.toUpperCase()) ?? sheet.variables(name),
  };

  const at = placeOf(form);
  const turn = within(at, [1, 0, 0, -1, 0, 0]);
  const style = numberOf(form, "convert", numberOf(form, "body_style", 1));
  const drawings = unitDrawings(library, unit, style).filter((item) => wordAt(item, 0) !== "private");
  for (const drawing of drawings) {
    if (SHAPES.has(drawing.name)) paintShape(site, drawing, COLORS.body, at);
    else if (drawing.name === "pin") paintPin(site, drawing, library, form, at);
    else if (drawing.name === "text_box") paintTextBox(site, drawing, COLORS.body, at);
    else if (drawing.name === "text" && !isHidden(drawing)) paintText(site, drawing, at, turn);
  }
  const color = (name: string) => (name === "Reference" || name === "Value" ? COLORS.name : COLORS.field);
  paintFields(site, form, color, turn, (name, value) => (name === "Reference" ? reference : value));

  const box = symbolBox(form, sheet.library);
  if (!box) return;
  if (site.faded) crossOut(site, crossedBox(drawings, at, grow(box, -0.5)));
  sheet.targets.push({ id: idOf(form), box });
}

/** The cross of a part that is not fitted reaches over its body, a good half of the way to its pins' ends. */
function crossedBox(drawings: Form[], at: Place, whole: Box): Path {
  const outlines = drawings.flatMap((drawing) => SHAPES.get(drawing.name)?.(drawing) ?? []);
  const { x1, y1, x2, y2 } = outlines.length > 0 ? boxOf(placedPath(at, outlines)) : whole;
  const [across, down] = [Math.max(x1 - whole.x1, whole.x2 - x2), Math.max(y1 - whole.y1, whole.y2 - y2)];
  const dx = Math.max(across * 0.6, down * 0.3);
  const dy = Math.max(down * 0.6, dx * 0.3);
  return [x1 - dx, y1 - dy, x2 + dx, y2 + dy];
}

function placeOf(symbol: Form): Place {
  const place = placement(symbol);
  const [[x, y], [ax, ay], [bx, by]] = [place(0, 0), place(1, 0), place(0, 1)];
  return [ax - x, ay - y, bx - x, by - y, x, y];
}

/** Of a sheet that is opened by itself, the use that the symbol's own reference belongs to. */
function shownUse(symbol: Form, uuidPath: string, reference: string | undefined): Form | undefined {
  const uses = instancesOf(symbol);
  return instanceAt(symbol, uuidPath) ?? uses.find((use) => wordOf(use, "reference") === reference) ?? uses[0];
}

/** "A", "B" … "AA" after the reference of a part that has several units. */
function unitLetter(library: Form, unit: number): string {
  const several = children(library, "symbol").some((part) => !/_[01]_\d+$/.test(wordAt(part, 0)));
  let letters = "";
  for (let rest = several ? unit : 0; rest >= 1; rest = Math.floor((rest - 1) / 26))
    letters = String.fromCharCode(65 + ((rest - 1) % 26)) + letters;
  return letters;
}

function paintText(site: Site, form: Form, at: Place, turn: Place): void {
  const text = sheetText(site, form, wordAt(form, 0));
  const [x, y] = placed(at, text.x, text.y);
  // Here alone the angle is in tenths of a degree.
  const angle = positionOf(form)[2] % 1800 === 0 ? 0 : 90;
  writeTurned(textPen(site, form, COLORS.body), { ...text, x, y, angle }, turn);
}
