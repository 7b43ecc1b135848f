// What the painters of items draw on, and what a picture is made from: a layer is a list of lines, areas, discs, texts
// and pictures in the file's coordinates. A board has half a million of them, so they lie in typed arrays.

import type { Box } from "@gavrovesk/protocol/box";
import { BoxTree } from "./boxtree.js";
import { boxOf, type Path, type Place, placed, UNMOVED } from "./geometry.js";
import { type Text, textCorners } from "./text/layout.js";

export const LINE = 0;
export const AREA = 1;
export const DISC = 2;
export const TEXT = 3;
export const PICTURE = 4;

/** The places of a shape's numbers in `Layer.shapes`. */
export const KIND = 0;
/** Where its points begin in `Layer.points`; of a text or picture, its number among the layer's. */
export const FIRST = 1;
export const END = 2;
export const NET = 3;
export const COPPER = 4;
export const COLOR = 5;
export const STRIDE = 6;

/** In an area's points, a point with this x parts two rings. */
export const NEXT_RING = Number.POSITIVE_INFINITY;

export interface Picture {
  /** A PNG or JPEG file. */
  bytes: Uint8Array<ArrayBuffer>;
  /** Set by whoever can decode it. */
  decoded?: CanvasImageSource;
}

/** Where and how the next shape is drawn. */
export interface Pen {
  layer: Layer;
  at: Place;
  /** The net's number; 0 for none. */
  net: number;
  /** One bit for each copper layer of which one must be shown for the shape to be; 0 when that does not matter. */
  copper: number;
  /** In place of the layer's own. */
  color: string | undefined;
}

export const penOn = (layer: Layer, at = UNMOVED, net = 0, copper = 0): Pen => ({
  layer,
  at,
  net,
  copper,
  color: undefined,
});

export const colored = (pen: Pen, color: string | undefined): Pen => (color ? { ...pen, color } : pen);

/** With round ends and corners. Width 0 is the thinnest line that the screen has. */
export function line(pen: Pen, path: Path, width: number): void {
  if (path.length >= 4) pen.layer.addPath(pen, LINE, path, width);
}

/** Filled by the even-odd rule, so that further rings are holes. */
export function area(pen: Pen, ring: Path, ...holes: Path[]): void {
  if (ring.length >= 6)
    pen.layer.addPath(
      pen,
      AREA,
      holes.reduce((all, hole) => all.concat(NEXT_RING, 0, hole), ring),
      0,
    );
}

export function disc(pen: Pen, x: number, y: number, radius: number): void {
  if (radius > 0) pen.layer.addPath(pen, DISC, [x, y], 2 * radius);
}

/** Only the text's anchor goes through the pen's placement: its angle is the one on the screen. */
export function write(pen: Pen, text: Text): void {
  if (text.text.trim() === "" || !(text.height > 0)) return;
  const [x, y] = placed(pen.at, text.x, text.y);
  const moved = { ...text, x, y };
  pen.layer.add(pen, TEXT, pen.layer.texts.push(moved) - 1, 0, 0, boxOf(textCorners(moved), text.height / 2));
}

export function picture(pen: Pen, bytes: Picture["bytes"], box: Box): void {
  pen.layer.add(pen, PICTURE, pen.layer.pictures.push({ bytes }) - 1, 0, 0, box);
}

export class Layer {
  count = 0;
  shapes = new Int32Array(STRIDE * 16);
  widths = new Float32Array(16);
  boxes = new Float32Array(4 * 16);
  points = new Float32Array(256);
  readonly texts: Text[] = [];
  readonly pictures: Picture[] = [];
  /** The layer's own colour first. */
  readonly colors: string[];
  private used = 0;
  private tree: BoxTree | undefined;

  /**
   * @param follows the board layer with which it is shown and hidden; none for what is always there
   * @param role what it holds, where that decides how it is shown; labels and guides are on no plot
   */
  constructor(
    color: string,
    readonly follows?: string,
    readonly role?: "zones" | "sheet" | "labels" | "guides",
  ) {
    this.colors = [color];
  }

  /** The numbers of the shapes that may show in a window, in the order in which they were drawn. */
  inside(window: Box): Uint32Array {
    this.tree ??= new BoxTree(this.boxes.subarray(0, this.count * 4));
    return this.tree.search(window);
  }

  /** The box round the shapes from one number on. */
  bounds(first = 0): Box {
    return boxOf(Array.from(this.boxes.subarray(first * 4, this.count * 4)));
  }

  addPath(pen: Pen, kind: number, path: Path, width: number): void {
    const first = this.used;
    this.used += path.length;
    const points = (this.points = roomy(this.points, this.used));
    const { at } = pen;
    let [x1, y1, x2, y2] = [Infinity, Infinity, -Infinity, -Infinity];
    for (let i = 0; i < path.length; i += 2) {
      if (path[i] === NEXT_RING) {
        points[first + i] = NEXT_RING;
        continue;
      }
      const x = (points[first + i] = at[0] * path[i]! + at[2] * path[i + 1]! + at[4]);
      const y = (points[first + i + 1] = at[1] * path[i]! + at[3] * path[i + 1]! + at[5]);
      if (x < x1) x1 = x;
      if (x > x2) x2 = x;
      if (y < y1) y1 = y;
      if (y > y2) y2 = y;
    }
    const half = width / 2;
    this.add(pen, kind, first, this.used, width, { x1: x1 - half, y1: y1 - half, x2: x2 + half, y2: y2 + half });
  }

  add(pen: Pen, kind: number, first: number, end: number, width: number, box: Box): void {
    // One box that is no number would spoil the boxes round it in the tree.
    if (!Number.isFinite(box.x1 + box.y1 + box.x2 + box.y2)) return;
    const i = this.count++;
    const shapes = (this.shapes = roomy(this.shapes, this.count * STRIDE));
    const boxes = (this.boxes = roomy(this.boxes, this.count * 4));
    this.widths = roomy(this.widths, this.count);
    this.widths[i] = width;
    shapes[i * STRIDE + KIND] = kind;
    shapes[i * STRIDE + FIRST] = first;
    shapes[i * STRIDE + END] = end;
    shapes[i * STRIDE + NET] = pen.net;
    shapes[i * STRIDE + COPPER] = pen.copper;
    shapes[i * STRIDE + COLOR] = pen.color ? this.colorNumber(pen.color) : 0;
    boxes[i * 4] = box.x1;
    boxes[i * 4 + 1] = box.y1;
    boxes[i * 4 + 2] = box.x2;
    boxes[i * 4 + 3] = box.y2;
  }

  private colorNumber(color: string): number {
    const known = this.colors.indexOf(color);
    return known < 0 ? this.colors.push(color) - 1 : known;
  }
}

function roomy<T extends Float32Array | Int32Array>(array: T, length: number): T {
  if (length <= array.length) return array;
  const larger = new (array.constructor as new (length: number) => T)(Math.max(length, array.length * 2));
  larger.set(array);
  return larger;
}
