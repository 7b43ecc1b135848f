// A text's place and looks from its form, and texts in boxes.

import type { Box } from "@gavrovesk/protocol/box";
import { atoms } from "@gavrovesk/protocol/kicad/sexpr";
import { type Form, flag, numberAt, numberOf, part, positionOf, wordOf } from "../forms.js";
import { placeAt, placed } from "../geometry.js";
import { type Text, wrapped } from "./layout.js";

const USUAL_SIZE = 1.27;

/** @param usualThickness for a text that names none; an eighth of its size when absent */
export function readText(form: Form, text: string, usualThickness?: number): Text {
  const effects = part(form, "effects");
  const font = part(effects, "font");
  const size = part(font, "size");
  const [height, width] = [numberAt(size, 0, USUAL_SIZE), numberAt(size, 1, USUAL_SIZE)];
  const justify = atoms(part(effects, "justify"));
  const share = (first: string, last: string) => (justify.includes(first) ? 0 : justify.includes(last) ? 1 : 0.5);
  const thickness = numberOf(font, "thickness") || (flag(font, "bold") ? width / 5 : (usualThickness ?? width / 8));
  const [x, y, angle] = positionOf(form);
  return {
    text,
    x,
    y,
    angle,
    width,
    height,
    thickness: Math.min(thickness, Math.min(width, height) / 4),
    alignX: share("left", "right"),
    alignY: share("top", "bottom"),
    mirrored: justify.includes("mirror"),
    italic: flag(font, "italic"),
    bold: flag(font, "bold"),
    face: wordOf(font, "face").replace("KiCad Font", ""),
    lineSpacing: numberOf(font, "line_spacing", 1),
  };
}

/** KiCad has written `hide` in the text's form and in its effects. */
export const isHidden = (form: Form): boolean => flag(form, "hide", 2) || flag(part(form, "effects"), "hide");

/**
 * A text wrapped and aligned inside the margins of a text box or table cell.
 * @param corners the box's outline, in the frame in which the text's angle is `text.angle`
 */
export function boxedText(form: Form, text: Text, corners: number[]): Text {
  const back = placeAt(0, 0, -text.angle);
  const turned = [0, 2, 4, 6].map((i) => placed(back, corners[i]!, corners[i + 1]!));
  const [xs, ys] = [turned.map(([x]) => x), turned.map(([, y]) => y)];
  const margin = (i: number) => numberAt(part(form, "margins"), i, text.height * 0.75);
  const room: Box = {
    x1: Math.min(...xs) + margin(0),
    y1: Math.min(...ys) + margin(1),
    x2: Math.max(...xs) - margin(2),
    y2: Math.max(...ys) - margin(3),
  };
  const share = text.mirrored ? 1 - text.alignX : text.alignX;
  const [x, y] = placed(
    placeAt(0, 0, text.angle),
    room.x1 + share * (room.x2 - room.x1),
    room.y1 + text.alignY * (room.y2 - room.y1),
  );
  return { ...text, x, y, text: wrapped(text, room.x2 - room.x1) };
}
