// Reads kicad-cli's GenCAD export of a board: where its parts sit, which net each pad is on, the outline's box and the
// copper of each net. GenCAD counts y upwards; everything here is in the board's millimetres, y downwards.

import type { Box } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";

export interface GencadPart {
  x: number;
  y: number;
  /** Degrees in (-180, 180]. */
  angle: number;
  side: "front" | "back";
  /** The library id, when it has one; KiCad numbers variants of one footprint, "R_0402_1". */
  footprint?: string;
  /** The earlier footprints of the same reference, such as mounting holes that are all called "REF**". */
  twins?: GencadPart[];
}

export interface BoardRoute {
  segments: { layer: string; a: Point; b: Point; width: number }[];
  vias: { at: Point; size: number; drill: number }[];
}

export interface Gencad {
  footprints: Map<string, GencadPart>;
  /** Net names by "REF.PAD". */
  padNets: Map<string, string>;
  /** All nets of the pads that share a name but not their net. */
  sharedPads: Map<string, string[]>;
  outline: Box | null;
  routes: Map<string, BoardRoute>;
}

/**
 * `copperLayers` is the number of the board's copper layers, on which KiCad's names for the inner ones depend; without
 * it they stay as GenCAD has them.
 */
export function parseGencad(text: string, copperLayers?: number): Gencad {
  const footprints = new Map<string, GencadPart>();
  const padNets = new Map<string, string>();
  const sharedPads = new Map<string, string[]>();
  const routes = new Map<string, BoardRoute>();
  const outline = { x1: Infinity, y1: Infinity, x2: -Infinity, y2: -Infinity };
  let scale = 25.4;
  let section = "";
  let part: GencadPart | undefined;
  let route: BoardRoute | undefined;
  let width = 0;
  let layer = "";
  let signal: string | undefined;

  const point = (x: string | number | undefined, y: string | number | undefined): Point => [
    Number(x) * scale,
    -Number(y) * scale || 0,
  ];
  const widen = ([x, y]: Point) => {
    outline.x1 = Math.min(outline.x1, x);
    outline.y1 = Math.min(outline.y1, y);
    outline.x2 = Math.max(outline.x2, x);
    outline.y2 = Math.max(outline.y2, y);
  };

  for (const line of text.split("\n")) {
    const words = tokens(line);
    const [word, first = "", second] = words;
    if (word === undefined) continue;
    if (word.startsWith("$")) {
      section = word.startsWith("$END") ? "" : word;
      part = undefined;
      signal = undefined;
      continue;
    }
    switch (section) {
      case "$HEADER":
        if (word === "UNITS") scale = first === "MM" ? 1 : first === "THOU" ? 0.0254 : 25.4;
        break;
      case "$BOARD":
        if (word === "LINE" && words.length > 4) {
          widen(point(first, second));
          widen(point(words[3], words[4]));
        } else if (word === "ARC" && words.length > 6)
          for (const p of arcPoints(words.slice(1).map(Number))) widen(point(...p));
        else if (word === "CIRCLE" && words.length > 3) {
          const [x, y, r] = words.slice(1).map(Number) as [number, number, number];
          widen(point(x - r, y - r));
          widen(point(x + r, y + r));
        }
        break;
      case "$COMPONENTS":
        if (word === "COMPONENT") {
          const earlier = footprints.get(first);
          part = { x: 0, y: 0, angle: 0, side: "front" };
          if (earlier) part.twins = [...(earlier.twins ?? []), earlier];
          footprints.set(first, part);
        } else if (!part) break;
        else if (word === "PLACE") [part.x, part.y] = point(first, second);
        else if (word === "LAYER") part.side = first === "BOTTOM" ? "back" : "front";
        else if (word === "ROTATION") part.angle = angle180(Number(first));
        else if (word === "SHAPE" && first !== "") part.footprint = first;
        break;
      case "$ROUTES":
        if (word === "ROUTE") {
          route = routes.get(first) ?? { segments: [], vias: [] };
          routes.set(first, route);
        } else if (word === "TRACK") width = Number(/\d+$/.exec(first)?.[0] ?? 0) / 1e6;
        else if (word === "LAYER") layer = gencadLayer(first, copperLayers);
        else if (word === "LINE")
          route?.segments.push({ layer, a: point(first, second), b: point(words[3], words[4]), width });
        else if (word === "VIA") {
          // KiCad adds the layers to the name: VIA600000.300000.1010101
          const [, size = 0, drill = 0] = /^VIA(\d+)\.(\d+)/.exec(first) ?? [];
          route?.vias.push({ at: point(second, words[3]), size: Number(size) / 1e6, drill: Number(drill) / 1e6 });
        }
        break;
      case "$SIGNALS":
        if (word === "SIGNAL") signal = first;
        else if (word === "NODE" && signal !== undefined) {
          const pad = `${first}.${second ?? ""}`;
          const earlier = padNets.get(pad);
          if (earlier !== undefined && earlier !== signal)
            sharedPads.set(pad, [...(sharedPads.get(pad) ?? [earlier]), signal]);
          padNets.set(pad, signal);
        }
        break;
    }
  }
  return { footprints, padNets, sharedPads, outline: outline.x1 === Infinity ? null : rounded(outline), routes };
}

/** The words of a line; a quoted one loses its quotes and its backslashes. */
function tokens(line: string): string[] {
  return (line.match(/"(?:[^"\\]|\\.)*"|[^\s"]\S*/g) ?? []).map((word) =>
    word.startsWith('"') ? word.slice(1, -1).replace(/\\(.)/g, "$1") : word,
  );
}

/**
 * KiCad's name of a layer. In n of a board with c copper layers is INNER followed by c - 2n - 3, which may be below
 * zero, up to n = 6, and LAYER followed by 2n + 2 from there on (KiCad 9 and 10).
 */
export function gencadLayer(name: string, copperLayers?: number): string {
  if (name === "TOP") return "F.Cu";
  if (name === "BOTTOM") return "B.Cu";
  const inner = /^INNER(-?\d+)$/.exec(name);
  if (inner && copperLayers !== undefined) return `In${(copperLayers - 3 - Number(inner[1])) / 2}.Cu`;
  const deep = /^LAYER(\d+)$/.exec(name);
  return deep ? `In${(Number(deep[1]) - 2) / 2}.Cu` : name;
}

/** An angle into (-180, 180]. */
export function angle180(degrees: number): number {
  const rest = degrees % 360;
  return (rest <= -180 ? rest + 360 : rest > 180 ? rest - 360 : rest) || 0;
}

/** The ends of an arc that runs counter-clockwise (y upwards) and its extreme points. */
function arcPoints([x1 = 0, y1 = 0, x2 = 0, y2 = 0, cx = 0, cy = 0]: number[]): Point[] {
  const points: Point[] = [
    [x1, y1],
    [x2, y2],
  ];
  const radius = Math.hypot(x1 - cx, y1 - cy);
  const start = Math.atan2(y1 - cy, x1 - cx);
  let end = Math.atan2(y2 - cy, x2 - cx);
  if (end <= start) end += 2 * Math.PI;
  for (let quarter = -4; quarter <= 8; quarter++) {
    const angle = (quarter * Math.PI) / 2;
    if (angle > start && angle < end) points.push([cx + radius * Math.cos(angle), cy + radius * Math.sin(angle)]);
  }
  return points;
}

const rounded = (box: Box): Box => {
  const round = (mm: number) => Math.round(mm * 1e6) / 1e6 || 0;
  return { x1: round(box.x1), y1: round(box.y1), x2: round(box.x2), y2: round(box.y2) };
};
