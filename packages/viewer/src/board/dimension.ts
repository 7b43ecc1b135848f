// Dimensions. The file has the measured points and the finished text; the lines and arrows follow from them.

import { grow } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import { type Form, numberOf, part, pathOf, wordAt, wordOf } from "../forms.js";
import { circle, closed, placeAt, placed, placedPath, rectangle, UNMOVED } from "../geometry.js";
import { line } from "../layer.js";
import { type Text, textBox } from "../text/layout.js";
import { penFor, type Site } from "./site.js";
import { boardText, paintText } from "./texts.js";

/**
 * The angle between an arrow's line and each of its two barbs.
 */
const ARROW_DEGREES = 27.5;

/**
 * What the painter of each kind works from. Several points given to one call of draw make one
 * connected line; separate calls leave a gap.
 */
interface Dimension {
  form: Form;
  style: Form | undefined;
  start: Point;
  end: Point;
  text: Text | undefined;
  draw(...points: Point[]): void;
}

const KINDS = new Map<string, (dimension: Dimension) => void>([
  ["aligned", aligned],
  ["orthogonal", orthogonal],
  ["leader", leader],
  ["radial", radial],
  ["center", center],
]);

export function paintDimension(footprintSite: Site, form: Form): void {
  // A footprint's dimension is written in the board's coordinates.
  const site = { ...footprintSite, at: UNMOVED };
  const pen = penFor(site, form);
  const [x1 = 0, y1 = 0, x2 = 0, y2] = pathOf(form);
  // With fewer than two measured points y2 is undefined, and neither lines nor text are painted.
  if (!pen || y2 === undefined) return;
  const [style, label] = [part(form, "style"), part(form, "gr_text")];
  if (label) paintText(site, label);
  const text = label && boardText(site, label, wordAt(label, 0));
  const draw = (...points: Point[]) => line(pen, points.flat(), numberOf(style, "thickness"));
  // The text is already painted by now, so a dimension of a type not in KINDS still shows its
  // text, without lines.
  KINDS.get(wordOf(form, "type"))?.({ form, style, start: [x1, y1], end: [x2, y2], text, draw });
}

/** The point so far from one point in the direction of another, turned about the first. */
function toward([x, y]: Point, to: Point, distance: number, degrees = 0): Point {
  // A positive turn goes from the x axis towards the y axis, and a negative distance leads away
  // from the target. If both points are the same, atan2 gives 0 and the direction is along x.
  const angle = Math.atan2(to[1] - y, to[0] - x) + (degrees * Math.PI) / 180;
  return [x + distance * Math.cos(angle), y + distance * Math.sin(angle)];
}

function aligned(dimension: Dimension): void {
  const { start, end } = dimension;
  const height = numberOf(dimension.form, "height");
  // The second turn has the opposite sign because it looks back from the end; both then fall on
  // the same side. With start 0,0, end 10,0 and height 5 the crossbar runs from 0,5 to 10,5.
  crossbar(dimension, toward(start, end, height, 90), toward(end, start, height, -90));
}

function orthogonal(dimension: Dimension): void {
  const { form, start, end } = dimension;
  const height = numberOf(form, "height");
  // The height counts from the start point alone, so the two extension lines differ in length when
  // the measured points are not level. Start 0,0, end 10,4, height -5 and orientation 0 give a
  // crossbar from 0,-5 to 10,-5.
  const [x, y] = [start[0] + height, start[1] + height];
  if (numberOf(form, "orientation") === 0) crossbar(dimension, [start[0], y], [end[0], y]);
  else crossbar(dimension, [x, start[1]], [x, end[1]]);
}

function crossbar(dimension: Dimension, from: Point, to: Point): void {
  const { style, start, end, draw } = dimension;
  const inward = wordOf(style, "arrow_direction") === "inward";
  for (const [measured, tip, other] of [
    [start, from, to],
    [end, to, from],
  ] as [Point, Point, Point][]) {
    // The extension line leaves a gap at the measured point and runs on past the crossbar. From
    // 0,0 to a tip at 0,5, with offset 0.5 and extension height 0.6, it goes from 0,0.5 to 0,5.6.
    draw(
      toward(measured, tip, numberOf(style, "extension_offset")),
      toward(tip, measured, -numberOf(style, "extension_height")),
    );
    // For inward arrows the tail lies outside the crossbar, two arrow lengths beyond the tip, and
    // is drawn as a line below. Otherwise it only gives the arrow its direction.
    const tail = toward(tip, other, (inward ? -2 : 2) * numberOf(style, "arrow_length"));
    arrow(dimension, tip, tail);
    if (inward) draw(tip, tail);
  }
  aroundText(dimension, from, to);
}

function arrow({ style, draw }: Dimension, tip: Point, tail: Point): void {
  const length = numberOf(style, "arrow_length");
  draw(toward(tip, tail, length, ARROW_DEGREES), tip, toward(tip, tail, length, -ARROW_DEGREES));
}

function leader(dimension: Dimension): void {
  const { style, start, end, text, draw } = dimension;
  const tip = toward(start, end, numberOf(style, "extension_offset"));
  arrow(dimension, tip, end);
  aroundText(dimension, tip, end);
  if (!text) return;
  // Aimed at the text's position; aroundText stops the line where the room round the text begins.
  aroundText(dimension, end, [text.x, text.y]);
  const { x1, y1, x2, y2 } = grow(textBox(text), text.thickness * 2);
  // Indexed by text_frame: 0 is no frame, 1 a rectangle, 2 a circle, and a number past these falls
  // back to none. The shapes are in the text's own coordinates until placedPath turns and moves
  // them.
  const frames = [[], closed(rectangle(x1, y1, x2, y2)), circle((x1 + x2) / 2, (y1 + y2) / 2, (x2 - x1) / 2)];
  const frame = placedPath(placeAt(text.x, text.y, text.angle), frames[numberOf(style, "text_frame")] ?? []);
  draw(...frame.flatMap((x, i): Point[] => (i % 2 ? [] : [[x, frame[i + 1]!]])));
}

function radial(dimension: Dimension): void {
  const { form, style, start, end, text } = dimension;
  // Reuses the centre cross, with a made-up end one arrow length along x, so that its arms have
  // that length and lie along the axes.
  center({ ...dimension, end: [start[0] + numberOf(style, "arrow_length"), start[1]] });
  // The negative length carries the line on past the end point, away from the centre.
  const knee = toward(end, start, -numberOf(form, "leader_length"));
  arrow(dimension, end, knee);
  aroundText(dimension, end, knee);
  if (text) aroundText(dimension, knee, [text.x, text.y]);
}

function center({ start, end, draw }: Dimension): void {
  const arm = Math.hypot(end[0] - start[0], end[1] - start[1]);
  // Each line runs through the centre to both sides. For start 0,0 and end 3,4 the arm is 5 and
  // the first line goes from 3,4 to -3,-4.
  for (const degrees of [0, 90]) draw(toward(start, end, arm, degrees), toward(start, end, -arm, degrees));
}

/** A line without the stretch that runs through the text. */
function aroundText({ text, draw, form }: Dimension, from: Point, to: Point): void {
  // Without a text the two shares are equal, which draws the line whole.
  const [enter, leave] = text ? stretchInText(form, text, from, to) : [0, 0];
  const at = (share: number): Point => [from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share];
  if (enter < leave) {
    if (enter > 0) draw(from, at(enter));
    if (leave < 1) draw(at(leave), to);
  } else draw(from, to);
}

/** At which shares of its length a line enters and leaves the room round a text. */
function stretchInText(form: Form, text: Text, from: Point, to: Point): [enter: number, leave: number] {
  const box = textBox(text);
  const back = placeAt(0, 0, -text.angle);
  const own = ([x, y]: Point) => placed(back, x - text.x, y - text.y);
  const [a, b] = [own(from), own(to)];
  // A leader keeps clear of its text by two thicknesses. For the other kinds the box shrinks by
  // one, so a line that just grazes the text's edge is not broken.
  const above = wordOf(form, "type") === "leader" ? 2 * text.thickness : -text.thickness;
  const bounds = [
    [box.x1 - text.width / 2, box.x2 + text.width / 2],
    [box.y1 - above, box.y2 + above],
  ];
  let [enter, leave] = [0, 1];
  bounds.forEach((limits, axis) => {
    // On each axis, the shares at which the line crosses the two limits; the overlap of both axes
    // is the stretch inside. From -10 to 10 with limits -2 and 3 they are 0.4 and 0.65. A line
    // parallel to a limit divides by zero: the infinities leave the range open if it lies between
    // the limits and empty it if it lies outside.
    const shares = limits.map((limit) => (limit - a[axis]!) / (b[axis]! - a[axis]!));
    enter = Math.max(enter, Math.min(...shares));
    leave = Math.min(leave, Math.max(...shares));
  });
  return [enter, leave];
}
