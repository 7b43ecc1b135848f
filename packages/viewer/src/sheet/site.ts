// What every painter of a sheet's items is given, and KiCad's default colours and widths.
import { colorOf, type Form, part } from "../forms.js";
import { boxOf, type Path, type Place, placed, UNMOVED } from "../geometry.js";
import { colored, type Layer, type Pen, penOn, write } from "../layer.js";
import type { Target } from "../scene.js";
import { type Text, textCorners } from "../text/layout.js";
import { shownText, type Variables } from "../text/markup.js";
import { readText } from "../text/read.js";

export const COLORS = {
  background: "#f5f4ef",
  pageEdge: "#b5b5b5",
  frame: "#840000",
  wire: "#009600",
  bus: "#000084",
  noConnect: "#000084",
  note: "#0000c2",
  body: "#840000",
  bodyFill: "#ffffc2",
  pinName: "#006464",
  pinNumber: "#a90000",
  name: "#006464",
  field: "#840084",
  label: "#0f0f0f",
  globalLabel: "#840000",
  sheetLabel: "#725600",
  directive: "#484848",
  ruleArea: "#ff0000",
  notFitted: "#dc090dd9",
};

/** The width of a line or a text's strokes where the file says 0. */
export const USUAL_WIDTH = 0.1524;

export interface Site {
  /** Pictures and the fills of drawings and sheets. */
  back: Layer;
  /** The fills of symbols' bodies. */
  bodies: Layer;
  front: Layer;
  /** What must not be covered: junctions and crosses. */
  top: Layer;
  targets: Target[];
  variables: Variables;
  /** The library symbols that the sheet carries. */
  library: Map<string, Form>;
  buses: Path[];
  /** Of the use that is drawn, as in `SheetPlace`. */
  uuidPath: string;
  /** Inside a symbol that is not fitted. */
  faded?: boolean;
}

export function inkPen(site: Site, color: string, at = UNMOVED, layer = site.front): Pen {
  return colored(penOn(layer, at), site.faded ? faded(color) : color);
}

/** Grey, and half-way to the paper's colour. */
function faded(color: string): string {
  const rgb = color.startsWith("#")
    ? [1, 3, 5].map((i) => Number.parseInt(color.slice(i, i + 2), 16))
    : color.slice("rgba(".length).split(",").slice(0, 3).map(Number);
  const grey = Math.round(((Math.max(...rgb) + Math.min(...rgb)) / 2 + 244) / 2);
  return `rgb(${grey},${grey},${grey})`;
}

export const textPen = (site: Site, form: Form, usual: string): Pen =>
  inkPen(site, colorOf(part(part(form, "effects"), "font")) ?? usual);

/** A sheet's texts are read from the bottom or from the right; which way they run is in their alignment. */
export function sheetText(site: Site, form: Form, written: string): Text {
  const text = readText(form, shownText(written, site.variables), USUAL_WIDTH);
  return { ...text, angle: Math.abs(text.angle % 180) === 90 ? 90 : 0 };
}

/**
 * A text that turns and mirrors with its symbol and still stays readable: KiCad moves its box, and centres it in that.
 * @param turn the symbol's turning and mirroring about the text's anchor
 */
export function writeTurned(pen: Pen, text: Text, [a, b, c, d]: Place): void {
  const { x1, y1, x2, y2 } = boxOf(textCorners({ ...text, x: 0, y: 0 }));
  const [x, y] = placed([a, b, c, d, text.x, text.y], (x1 + x2) / 2, (y1 + y2) / 2);
  const angle = Math.abs(b) > 0.5 ? 90 - text.angle : text.angle;
  write(pen, { ...text, x, y, angle, alignX: 0.5, alignY: 0.5 });
}
