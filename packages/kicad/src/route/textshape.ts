// The room that a text takes on the board. One in KiCad's stroke font stands as a box around each of its lines, hardly
// larger than the strokes of capitals; one in another font has its outlines in the file.

import { type Box, boxCorners } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import { type CopperShape, placeShape, ptsOf } from "../board.js";
import { atomsOf, type CstList, child, childrenOf, firstOf } from "../cst.js";
import { withFields } from "../fieldtexts.js";
import { xy } from "../geometry.js";
import { numberOf } from "../util.js";

/** How far the characters from " " to "~" advance, in 21sts of the text's width; as measured of KiCad 9.0.2. */
const ADVANCES = [
  16, 10, 16, 21, 20, 24, 26, 10, 14, 14, 16, 26, 10, 26, 10, 22, 20, 20, 20, 20, 20, 20, 20, 20, 20, 20, 10, 10, 26,
  26, 26, 18, 27, 18, 21, 21, 21, 19, 18, 21, 22, 10, 16, 21, 17, 24, 22, 22, 21, 22, 21, 20, 16, 22, 18, 24, 20, 18,
  20, 14, 14, 14, 12, 16, 8, 19, 19, 18, 19, 18, 12, 19, 19, 10, 10, 17, 11, 28, 19, 19, 19, 19, 13, 17, 12, 19, 16, 22,
  17, 16, 17, 14, 20, 14, 15,
];
/** Few other characters are wider. */
const OTHER_ADVANCE = 32;

/** In heights of the text: the first line as KiCad aligns it, and from one baseline to the next. */
const FIRST_LINE = 1.17;
const LINE_PITCH = 1.61;
/** Characters that stay between the baseline and the capitals' height, but for a Q's tail. */
const LEVEL = /^[A-Z0-9a-fhik-or-xz +=<>.:-]*$/;
/** How far some reach beyond those, in heights of the text; others than ASCII's may have accents. */
const TALL = /[#$()/[\\\]^`{|}]/;
const ABOVE = 3 / 21;
const DEEP = /[#()/[\\\]gjpqy{|}]/;
const BELOW = 9 / 21;
const TAILED = /[$,;@Q_]/;
const TAIL = 4 / 21;
const BEYOND = 0.5;
/** The rest are hardly lower than the baseline, and only a 4 is higher than capitals. */
const ROUND = 1 / 21;
/** A bar over some letters, as over RESET in "~{RESET}". */
const BARRED = /~\{([^{}]*)\}/g;
const BAR = 6 / 21;
/** What the advance of such a character has free on each side, in widths of the text. */
const BEARING = 2 / 21;
/** The first line lies a little higher than that, in mm. */
const SLACK = 0.02;
const SLANT = 1 / 8;

/** `place` carries a point of the holder onto the board; `fields` are those of a footprint that holds the text. */
export function textShape(
  item: CstList,
  place: (point: Point) => Point,
  fields?: ReadonlyMap<string, string>,
): CopperShape {
  const effects = child(item, "effects") ?? item;
  if ([item, effects].some((list) => firstOf(list, "hide") === "yes")) return { parts: [] };
  if (item.name.endsWith("_box")) return { parts: [{ pts: cornersOf(item).map(place), radius: 0 }] };
  const isKnockout = atomsOf(child(item, "layer")).includes("knockout");
  const outlines = childrenOf(child(item, "render_cache") ?? item, "polygon").map((glyph) =>
    ptsOf(child(glyph, "pts")),
  );
  const font = child(effects, "font") ?? effects;
  const [height, width] = xy(child(font, "size"));
  const pen = numberOf(firstOf(font, "thickness")) || width / (firstOf(font, "bold") === "yes" ? 5 : 8);
  // a knockout text is cut out of a plate of copper
  const radius = isKnockout ? pen + height * BEYOND : 0;
  if (outlines.length > 0) return { parts: outlines.map((pts) => ({ pts, radius })) };

  const justify = atomsOf(child(effects, "justify"));
  const share = (start: string, end: string) => (justify.includes(start) ? 0 : justify.includes(end) ? 1 : 0.5);
  // a line feed at the end starts no line
  const lines = shownText(item, fields).replace(/\n$/, "").split("\n");
  const top = -share("top", "bottom") * height * (FIRST_LINE + LINE_PITCH * (lines.length - 1));
  const aside =
    pen * Math.abs(1 - 2 * share("left", "right")) + (firstOf(font, "italic") === "yes" ? height * SLANT : 0);
  const parts = lines.flatMap((line, i) => {
    if (line.trim() === "") return [];
    const { x1, y1, x2, y2 } = inkOf(line, width, height, share("left", "right"));
    const baseline = top + height * (1 + LINE_PITCH * i);
    const box = { x1: x1 - aside, y1: baseline + y1, x2: x2 + aside, y2: baseline + y2 };
    const pts = boxCorners(box).map(([x, y]): Point => [justify.includes("mirror") ? -x : x, y]);
    return { pts, radius: radius + pen / 2 };
  });
  return placeShape({ parts }, place(xy(child(item, "at"))), drawnAngle(item));
}

/** Where the pen goes in a line that begins, stands centred or ends at the origin, whose baseline is there, too. */
function inkOf(text: string, width: number, height: number, before: number): Box {
  const line = text.replace(BARRED, "$1");
  const isBarred = text.includes("~{");
  const length =
    (width / 21) * [...line].reduce((sum, c) => sum + (ADVANCES[c.charCodeAt(0) - 32] ?? OTHER_ADVANCE), 0);
  const left = -before * length;
  const isOther = /[^ -~]/.test(line);
  const tall = TALL.test(line) ? ABOVE : line.includes("4") ? ROUND : 0;
  const above = isOther ? BEYOND : isBarred ? BAR : tall;
  const below = isOther ? BEYOND : DEEP.test(line) ? BELOW : TAILED.test(line) ? TAIL : ROUND;
  const aside = LEVEL.test(line) && !isBarred ? BEARING * width : 0;
  return { x1: left + aside, y1: -height * (1 + above) - SLACK, x2: left + length - aside, y2: height * below };
}

/** The strokes of a line that stands centred on the origin, as footprints have their references. */
export function centredLine(line: string, size: number, pen: number): Box {
  const { x1, y1, x2, y2 } = inkOf(line, size, size, 0.5);
  const baseline = size * (1 - FIRST_LINE / 2);
  return { x1: x1 - pen / 2, y1: baseline + y1 - pen / 2, x2: x2 + pen / 2, y2: baseline + y2 + pen / 2 };
}

function shownText(item: CstList, fields: ReadonlyMap<string, string> | undefined): string {
  const text = atomsOf(item)[item.name === "gr_text" ? 0 : 1] ?? "";
  return fields ? withFields(text, fields) : text;
}

/** KiCad turns a footprint's text so that it reads from below or from the right, unless it is "unlocked". */
export function drawnAngle(item: CstList): number {
  const at = atomsOf(child(item, "at"));
  const angle = ((numberOf(at[2]) % 360) + 360) % 360;
  const isFree = item.name === "gr_text" || at.includes("unlocked") || firstOf(item, "unlocked") === "yes";
  return !isFree && angle > 90 && angle <= 270 ? angle - 180 : angle;
}

function cornersOf(textBox: CstList): Point[] {
  const [[x1, y1], [x2, y2]] = [xy(child(textBox, "start")), xy(child(textBox, "end"))];
  return child(textBox, "pts") ? ptsOf(child(textBox, "pts")) : boxCorners({ x1, y1, x2, y2 });
}
