// Paints a scene on a canvas, in the canvas's own pixels. It has to be quick without a GPU, so it leaves out what is
// outside the view or under a pixel, and strokes thin lines as hairlines, which cost a tenth of real strokes.

import { type Box, grow } from "@gavrovesk/protocol/box";
import { placedPath, within } from "./geometry.js";
import {
  AREA,
  COLOR,
  COPPER,
  DISC,
  END,
  FIRST,
  KIND,
  type Layer,
  LINE,
  NET,
  NEXT_RING,
  STRIDE,
  TEXT,
} from "./layer.js";
import { type Scene, shownCopper } from "./scene.js";
import { lettering, type Text } from "./text/layout.js";

/** What a picture shows. */
export interface View {
  /** The point in its middle, in mm. */
  x: number;
  y: number;
  /** Pixels a millimetre. */
  scale: number;
  width: number;
  height: number;
}

/** What the person has chosen to see. */
export interface Look {
  hidden: readonly string[];
  zones: boolean;
  /** The drawing sheet. */
  sheet: boolean;
  /** The copper layer that lies on the others. */
  top: string;
  /** The names of the nets that stand out. */
  nets: readonly string[];
}

export type Surface = Omit<OffscreenCanvasRenderingContext2D, "canvas">;

const ZONE_OPACITY = 0.6;
/** How much of the background is laid over the board while nets stand out. */
const VEIL = 0.62;

// In pixels.
const SMALLEST_SHAPE = 0.4;
const SMALLEST_TEXT = 0.5;
const SMALLEST_LABEL = 5;
/** Points nearer to each other than this are drawn as one. */
const FINEST = 0.4;
/** A thinner line is drawn this wide, so that it does not fade away. */
const THINNEST = 0.7;

export function paint(surface: Surface, scene: Scene, view: View, look: Look): void {
  const cover = (opacity: number) => {
    surface.globalAlpha = opacity;
    surface.fillStyle = scene.outline.background;
    surface.fillRect(0, 0, view.width, view.height);
  };
  const layers = (scene.raised.get(look.top) ?? scene.layers).filter(
    ({ follows, role }) =>
      !(follows && look.hidden.includes(follows)) &&
      (role !== "zones" || look.zones) &&
      (role !== "sheet" || look.sheet),
  );
  const brush = new Brush(surface, view, shownCopper(scene, look.hidden));
  cover(1);
  for (const layer of layers) brush.paint(layer);
  const nets = new Set(look.nets.map((name) => scene.nets.get(name) ?? 0).filter((net) => net > 0));
  if (nets.size === 0) return;
  cover(VEIL);
  for (const layer of layers) brush.paint(layer, nets);
}

/** The part of the board or sheet that a view shows. */
export function windowOf({ x, y, scale, width, height }: View): Box {
  const [dx, dy] = [width / 2 / scale, height / 2 / scale];
  return { x1: x - dx, y1: y - dy, x2: x + dx, y2: y + dy };
}

class Brush {
  private readonly window: Box;
  private readonly scale: number;
  /** The pixel at which the origin lies. */
  private readonly left: number;
  private readonly top: number;
  private lineWidth = 0;

  constructor(
    private readonly surface: Surface,
    private readonly view: View,
    private readonly copper: number,
  ) {
    this.window = grow(windowOf(view), 1 / view.scale);
    this.scale = view.scale;
    this.left = view.width / 2 - view.x * view.scale;
    this.top = view.height / 2 - view.y * view.scale;
  }

  /** @param nets only these nets' shapes, and brighter */
  paint(layer: Layer, nets?: Set<number>): void {
    const { surface, scale } = this;
    const { shapes, boxes, points, widths } = layer;
    const smallestText = layer.role === "labels" ? SMALLEST_LABEL : SMALLEST_TEXT;
    surface.globalAlpha = layer.role === "zones" ? ZONE_OPACITY : 1;
    let color = -1;
    for (const i of layer.inside(this.window)) {
      const shape = i * STRIDE;
      if (nets && !nets.has(shapes[shape + NET]!)) continue;
      if (shapes[shape + COPPER] !== 0 && (shapes[shape + COPPER]! & this.copper) === 0) continue;
      const x = boxes[i * 4]! * scale + this.left;
      const y = boxes[i * 4 + 1]! * scale + this.top;
      const width = (boxes[i * 4 + 2]! - boxes[i * 4]!) * scale;
      const height = (boxes[i * 4 + 3]! - boxes[i * 4 + 1]!) * scale;
      if (width < SMALLEST_SHAPE && height < SMALLEST_SHAPE) continue;
      if (shapes[shape + COLOR] !== color) {
        color = shapes[shape + COLOR]!;
        surface.fillStyle = surface.strokeStyle =
          nets && layer.follows ? brighter(layer.colors[color]!) : layer.colors[color]!;
      }
      const kind = shapes[shape + KIND];
      const first = shapes[shape + FIRST]!;
      if (kind === LINE) {
        this.trace(points, first, shapes[shape + END]!, widths[i]! * scale);
        this.stroke(widths[i]! * scale || 1);
      } else if (kind === AREA) {
        this.trace(points, first, shapes[shape + END]!, 0);
        surface.fill("evenodd");
      } else if (kind === DISC) {
        surface.beginPath();
        surface.arc(x + width / 2, y + width / 2, width / 2, 0, 2 * Math.PI);
        surface.fill();
      } else if (kind === TEXT) {
        if (layer.texts[first]!.height * scale >= smallestText) this.write(layer.texts[first]!);
      } else {
        const { decoded } = layer.pictures[first]!;
        if (decoded) surface.drawImage(decoded, x, y, width, height);
      }
    }
  }

  private stroke(width: number): void {
    const { surface } = this;
    if (width !== this.lineWidth) {
      surface.lineWidth = Math.max(THINNEST, width);
      surface.lineCap = surface.lineJoin = "round";
      this.lineWidth = width;
    }
    surface.stroke();
  }

  /**
   * Makes a shape's points the current path. A point is passed over when it lies beyond one edge of the view
   * together with its neighbours, or very near to both. Both ends of a long edge stay: the slits that lead
   * to a zone's holes would open.
   */
  private trace(points: Float32Array, first: number, end: number, lineWidth: number): void {
    const { surface, scale, left, top } = this;
    const margin = lineWidth + 2;
    const [right, bottom] = [this.view.width + margin, this.view.height + margin];
    const beyond = (x: number, y: number) =>
      (x < -margin ? 1 : x > right ? 2 : 0) | (y < -margin ? 4 : y > bottom ? 8 : 0);
    surface.beginPath();
    let lastX = 0;
    let lastY = 0;
    for (let i = first; i < end; i += 2) {
      if (points[i] === NEXT_RING) continue;
      const x = points[i]! * scale + left;
      const y = points[i + 1]! * scale + top;
      if (i === first || points[i - 2] === NEXT_RING) surface.moveTo(x, y);
      else {
        if (i + 2 < end && points[i + 2] !== NEXT_RING) {
          const nextX = points[i + 2]! * scale + left;
          const nextY = points[i + 3]! * scale + top;
          if (beyond(x, y) & beyond(lastX, lastY) & beyond(nextX, nextY)) continue;
          if (Math.abs(x - lastX) + Math.abs(y - lastY) + Math.abs(nextX - x) + Math.abs(nextY - y) < 3 * FINEST)
            continue;
        }
        surface.lineTo(x, y);
      }
      lastX = x;
      lastY = y;
    }
  }

  private write(text: Text): void {
    const { surface, scale } = this;
    const { at, strokes, foreign } = lettering(text);
    const toPixels = within([scale, 0, 0, scale, this.left, this.top], at);
    surface.beginPath();
    for (const stroke of strokes) {
      const path = placedPath(toPixels, stroke);
      surface.moveTo(path[0]!, path[1]!);
      for (let i = 2; i < path.length; i += 2) surface.lineTo(path[i]!, path[i + 1]!);
    }
    this.stroke(text.thickness * scale);
    for (const { text: letters, x, y, size, alignX } of foreign) {
      // Set at a fixed size and scaled, since browsers round and limit the sizes of fonts. KiCad's em is 1.4 sizes.
      surface.setTransform(...within(toPixels, [size / 30, 0, 0, size / 30, x, y]));
      const face = text.face ? `${JSON.stringify(text.face)}, ` : "";
      surface.font = `${text.italic ? "italic " : ""}${text.bold ? "bold " : ""}42px ${face}sans-serif`;
      surface.fillText(letters, -alignX * surface.measureText(letters).width, 0);
      surface.resetTransform();
    }
  }
}

/** A third of the way to white. */
function brighter(color: string): string {
  const rgb = [1, 3, 5].map((i) => Number.parseInt(color.slice(i, i + 2), 16));
  return `rgb(${rgb.map((value) => Math.round(value + (255 - value) / 3)).join(",")})`;
}
