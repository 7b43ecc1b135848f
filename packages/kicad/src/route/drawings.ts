// Shapes and texts on copper layers, of the board and of its footprints. They are copper like any track: a shape may
// have a net, a text never has.

import type { Box } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import { type BoardFile, type CopperShape, copperLayers, type FootprintInfo, onBoard } from "../board.js";
import { type CstList, child, firstOf, glance } from "../cst.js";
import { GRAPHICS, itemLayer, shapeChords } from "../geometry.js";
import { numberOf, once } from "../util.js";
import { netOf } from "./copper.js";
import { boxOfShape } from "./distance.js";
import { textShape } from "./textshape.js";

export interface Drawing {
  /** Its list in the board's tree. */
  node: CstList;
  /** The footprint that holds it; null for the board's own. */
  ref: string | null;
  kind: "shape" | "text";
  net: string | null;
  layer: string;
  shape: CopperShape;
  box: Box;
}

const TEXTS = /^(?:(?:gr|fp)_text(?:_box)?|property)$/;

/** The board's own. Those of footprints are no part of a net for KiCad. */
export const boardDrawings: (board: BoardFile) => readonly Drawing[] = once((board) =>
  drawingsOn(board, null, copperLayers(board.layers.copper)),
);

/** The board's own first, then those of its footprints. */
export const copperDrawings = (board: BoardFile): Drawing[] => [
  ...boardDrawings(board),
  ...board.footprints().flatMap((footprint) => drawingsOn(board, footprint, copperLayers(board.layers.copper))),
];

/** What the board itself, or one of its footprints, draws and writes on some layers. */
export function drawingsOn(
  board: BoardFile,
  footprint: Pick<FootprintInfo, "node" | "at" | "angle" | "reference" | "properties"> | null,
  layers: readonly string[],
): Drawing[] {
  const place = (point: Point) => (footprint ? onBoard(footprint.at, footprint.angle, point) : point);
  return (footprint ? glance(footprint.node) : board.root).items.flatMap((node): Drawing[] => {
    if (node.kind !== "list" || !(GRAPHICS.test(node.name) || TEXTS.test(node.name))) return [];
    const item = glance(node);
    const layer = board.layer(itemLayer(item));
    if (!layers.includes(layer)) return [];
    const kind = GRAPHICS.test(item.name) ? "shape" : "text";
    const shape = kind === "shape" ? drawnShape(item, place) : textShape(item, place, footprint?.properties);
    if (shape.parts.length === 0) return [];
    const net = child(item, "net") ? netOf(board, item) : null;
    return [{ node, ref: footprint?.reference ?? null, kind, net, layer, shape, box: boxOfShape(shape) }];
  });
}

function drawnShape(item: CstList, place: (point: Point) => Point): CopperShape {
  const radius = numberOf(firstOf(child(item, "stroke") ?? item, "width")) / 2;
  const chords = shapeChords(item);
  const isClosed = /_(?:circle|rect|poly)$/.test(item.name);
  // a polygon of an old file has no fill list, and is filled
  const fill = firstOf(item, "fill") ?? (item.name.endsWith("_poly") ? "yes" : "no");
  if (isClosed && fill !== "no" && fill !== "none" && chords.length > 2)
    return { parts: [{ pts: chords.map(({ a }) => place(a)), radius }] };
  return { parts: chords.map(({ a, b }) => ({ pts: [place(a), place(b)], radius })) };
}
