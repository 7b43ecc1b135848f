// What an analysis draws over the board's view. Geometry is in board millimetres, y downwards.

import type { Box } from "./box.js";
import type { Point } from "./point.js";

export interface BoardOverlay {
  /** In the order in which they are drawn. */
  marks: OverlayMark[];
  /** What the view frames, if not the board. */
  focus?: Box;
  /** Why an RF setup can't be solved as it is; there are no marks then. */
  refused?: string;
  /** Of an EM model, in port order; `pad` is such as "U4.15". */
  ports?: { name: string; pad: string }[];
  /** Of a feed: every pad on its net. */
  pads?: string[];
}

/** The UI chooses the colours. */
export type OverlayTone = "accent" | "info" | "ok" | "warn" | "bad" | "muted";

export type OverlayMark =
  /** `fill` is the fill's opacity, from 0 to 1. */
  | { kind: "polygon"; points: Point[]; holes?: Point[][]; tone: OverlayTone; fill: number; dashed?: boolean }
  | { kind: "box"; box: Box; tone: OverlayTone; dashed?: boolean }
  | { kind: "line"; points: Point[]; tone: OverlayTone; width: number; dashed?: boolean }
  | { kind: "label"; at: Point; text: string; tone: OverlayTone }
  | { kind: "circle"; at: Point; r: number; tone: OverlayTone }
  /** `range` is what the picture's colours span. */
  | { kind: "image"; box: Box; url: string; range: { min: number; max: number; unit: string } };
