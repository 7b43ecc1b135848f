// How each kind of mark is drawn. All sizes are CSS pixels.

import { type Box, boxOf } from "@gavrovesk/protocol/box";
import { clamp } from "@gavrovesk/protocol/order";
import type { Point } from "@gavrovesk/protocol/point";
import { arrowHead, type Mark, strokeHalo } from "../lib/marks.js";
import type { ImageCache } from "./ImageCache.js";

export interface Overlay {
  context: CanvasRenderingContext2D;
  width: number;
  height: number;
  images: ImageCache;
  toScreen(x: number, y: number): { x: number; y: number };
}

type MarkOf<Kind> = Extract<Mark, { kind: Kind }>;
type Rectangle = [x: number, y: number, width: number, height: number];

/** From this many marks on, of the boxes that cover nearly the same pixels only one is drawn. */
const CROWD = 500;
const CROWD_CELL = 24;
/** Tracks lie close to each other, and none may seem to be missing. */
const TRACK_CELL = 4;
/**
 * More cells than a screen has in a row: four numbers of them make one exact key, and text would take a frame too long.
 */
const CELLS = 8192;

interface Drawing extends Overlay {
  /** Where labels stand already. */
  labels: Rectangle[];
  /** In pixels, what all labels are about: none should cover the place of another. */
  spots: readonly Point[];
}

/** After how many marks the drawing can pause: about a millisecond's. */
const STEP = 500;

export function drawMarks(on: Overlay, marks: readonly Mark[], dim: boolean): void {
  const steps = markSteps(on, marks, dim);
  while (!steps.next().done);
}

/**
 * The same in small steps, for a page that has more to do. Nobody else may draw on the context meanwhile.
 * @param marks the lowest first; but of labels that would lie on each other the first keeps its place
 */
export function* markSteps(on: Overlay, marks: readonly Mark[], dim: boolean): Generator<void, void> {
  const { context, toScreen } = on;
  const spots = marks.flatMap((mark): Point[] => {
    if (mark.kind !== "label") return [];
    const { x, y } = toScreen(...mark.at);
    return [[x, y]];
  });
  const overlay: Drawing = { ...on, labels: [], spots };
  const shown = marks.length < CROWD ? marks : yield* thinned(overlay, marks);
  if (dim) {
    shade(context, overlay.width, overlay.height);
    for (const [i, mark] of shown.entries()) {
      if (i % STEP === 0) yield;
      if (mark.kind === "box") context.clearRect(...frameOf(overlay, mark.box));
    }
  }
  let style = "";
  for (const [i, mark] of shown.entries()) {
    if (i % STEP === 0) yield;
    const dashed = "dashed" in mark && mark.dashed;
    if ("color" in mark && style !== `${mark.color} ${dashed}`) {
      context.strokeStyle = context.fillStyle = mark.color;
      context.setLineDash(dashed ? [5, 3] : []);
      style = `${mark.color} ${dashed}`;
    }
    DRAW[mark.kind](overlay, mark as never);
  }
}

/** Darkens the whole view. */
export function shade(context: CanvasRenderingContext2D, width: number, height: number): void {
  context.fillStyle = "rgba(0, 0, 0, 0.38)";
  context.fillRect(0, 0, width, height);
}

/** A comparison may have tens of thousands of boxes and tracks, and a frame has no time for them all. */
function* thinned(overlay: Overlay, marks: readonly Mark[]): Generator<void, Mark[]> {
  const taken = new Map<string, Set<number>>();
  const isSeen = (mark: Mark): boolean => {
    const box = mark.kind === "box" && !mark.strong ? mark.box : mark.kind === "line" && boxOf(mark.points);
    if (!box) return true;
    const [x, y, width, height] = frameOf(overlay, box);
    if (x > overlay.width || y > overlay.height || x + width < 0 || y + height < 0) return false;
    const size = mark.kind === "line" ? TRACK_CELL : CROWD_CELL;
    // At such a zoom only few are in view.
    if (Math.max(width, height) > (size * CELLS) / 2) return true;
    const cell = (pixels: number) => Math.floor(pixels / size);
    const place = ((cell(x) * CELLS + cell(y)) * CELLS + cell(width)) * CELLS + cell(height);
    const look = `${mark.kind} ${"color" in mark && mark.color}`;
    if (!taken.has(look)) taken.set(look, new Set());
    const places = taken.get(look)!;
    if (places.has(place)) return false;
    places.add(place);
    return true;
  };
  const seen: Mark[] = [];
  for (const [i, mark] of marks.entries()) {
    if (i % STEP === 0) yield;
    if (isSeen(mark)) seen.push(mark);
  }
  return seen;
}

function rectangleOf({ toScreen }: Overlay, { x1, y1, x2, y2 }: Box): Rectangle {
  const a = toScreen(x1, y1);
  const b = toScreen(x2, y2);
  return [Math.min(a.x, b.x), Math.min(a.y, b.y), Math.abs(b.x - a.x), Math.abs(b.y - a.y)];
}

function frameOf(overlay: Overlay, box: Box): Rectangle {
  const [x, y, width, height] = rectangleOf(overlay, box);
  return [x - 3, y - 3, Math.max(6, width) + 6, Math.max(6, height) + 6];
}

function trace({ context, toScreen }: Overlay, points: readonly Readonly<Point>[]): Point[] {
  return points.map((point, i) => {
    const { x, y } = toScreen(...point);
    if (i === 0) context.moveTo(x, y);
    else context.lineTo(x, y);
    return [x, y];
  });
}

/** From one row of labels to the next. */
const ROW = 18;

const overlap = ([x, y, width, height]: Rectangle, [ox, oy, otherWidth, otherHeight]: Rectangle) =>
  x < ox + otherWidth && ox < x + width && y < oy + otherHeight && oy < y + height;

const holds = ([left, top, width, height]: Rectangle, [x, y]: Readonly<Point>) =>
  x > left && x < left + width && y > top && y < top + height;

/** The places that lie within the picture, or else the first, moved there. */
function withinView({ width, height }: Overlay, places: readonly Rectangle[]): readonly Rectangle[] {
  const inside = places.filter(([x, y, w, h]) => x >= 0 && y >= 0 && x + w <= width && y + h <= height);
  if (inside.length > 0) return inside;
  const [x, y, w, h] = places[0]!;
  return [[clamp(x, 0, Math.max(0, width - w)), clamp(y, 0, Math.max(0, height - h)), w, h]];
}

/** A dot at a label's own place, and a line from there to its plate: pushed aside, it would pass for a neighbour's. */
function lead(context: CanvasRenderingContext2D, from: { x: number; y: number }, plate: Rectangle): void {
  const [left, top, width, height] = plate;
  context.beginPath();
  context.moveTo(from.x, from.y);
  context.lineTo(clamp(from.x, left, left + width), clamp(from.y, top, top + height));
  strokeHalo(context, 3.5);
  context.lineWidth = 1;
  context.stroke();
  context.beginPath();
  context.arc(from.x, from.y, 2.5, 0, 2 * Math.PI);
  strokeHalo(context, 2);
  context.fill();
}

const DRAW: { [Kind in Mark["kind"]]: (overlay: Drawing, mark: MarkOf<Kind>) => void } = {
  image(overlay, { url, box }) {
    const picture = overlay.images.get(url);
    if (picture) overlay.context.drawImage(picture, ...rectangleOf(overlay, box));
  },

  polygon(overlay, { points, holes = [], fill = 0.12 }) {
    const { context } = overlay;
    if (points.length < 3) return;
    context.beginPath();
    for (const ring of [points, ...holes].filter((ring) => ring.length >= 3)) {
      trace(overlay, ring);
      context.closePath();
    }
    context.globalAlpha = fill;
    context.fill("evenodd");
    context.globalAlpha = 1;
    context.lineWidth = 1.5;
    context.stroke();
  },

  box(overlay, { box, strong, halo }) {
    const { context } = overlay;
    context.beginPath();
    context.rect(...frameOf(overlay, box));
    if (halo) strokeHalo(context, 5.5);
    context.lineWidth = strong ? 3 : 1.5;
    context.stroke();
  },

  line(overlay, { points, width = 1.5, dashed, arrow, bare }) {
    const { context } = overlay;
    if (points.length < 2) return;
    context.lineCap = "round";
    context.beginPath();
    const corners = trace(overlay, points);
    if (!bare) strokeHalo(context, width + 2.5);
    context.lineWidth = width;
    context.stroke();
    if (arrow && !dashed)
      for (let i = 1; i < corners.length; i++) arrowHead(context, corners[i - 1]!, corners[i]!, 4 + 2 * width);
  },

  circle({ context, toScreen }, { at, r }) {
    const { x, y } = toScreen(...at);
    context.beginPath();
    context.arc(x, y, Math.max(7, toScreen(at[0] + r, at[1]).x - x), 0, 2 * Math.PI);
    strokeHalo(context, 4.5);
    context.lineWidth = 2;
    context.stroke();
  },

  label(overlay, { at, text, color }) {
    const { context, toScreen, labels, spots } = overlay;
    const corner = toScreen(...at);
    context.font = "11px sans-serif";
    context.textBaseline = "top";
    const width = context.measureText(text).width + 8;
    const around = [0, -1, 1, -2, 2].flatMap((row) =>
      [corner.x + 2, corner.x - 2 - width].map((x): Rectangle => [x, corner.y + 2 + row * ROW, width, 16]),
    );
    const isSeen = holds([0, 0, overlay.width, overlay.height], [corner.x, corner.y]);
    const places = isSeen ? withinView(overlay, around) : around;
    const free = places.filter((one) => !labels.some((other) => overlap(one, other)));
    const place = free.find((one) => !spots.some((spot) => holds(one, spot))) ?? free[0] ?? places[0]!;
    labels.push(place);
    lead(context, corner, place);
    context.fillStyle = "rgba(0, 0, 0, 0.7)";
    context.fillRect(...place);
    context.fillStyle = color;
    context.fillText(text, place[0] + 4, place[1] + 2);
  },
};
