// What an electromagnetic check models, as its 3D view draws it. Lengths are mm; x and y lie
// in the board's plane, z is up.
import type { Point } from "./point.js";

export type CopperRole = "signal" | "ground" | "other";

export interface EmModelView {
  kind: "feed" | "antenna";
  /** The id of the result that was solved with it. */
  run: string | null;
  /** A net or a footprint's reference. */
  subject: string;
  /** The board point at which the model's x and y are 0. */
  origin: Point;
  /** The outline of the modelled region. */
  footprint: Point[];
  plies: { name: string; top: number; bottom: number; er: number; tand: number }[];
  layers: { name: string; z: number }[];
  /** A reference plane under a feed. */
  floor: { layer: string; z: number } | null;
  copper: { layer: string; role: CopperRole; outer: Point[]; holes: Point[][] }[];
  vias: { at: Point; radius: number; top: number; bottom: number; role: CopperRole }[];
  ports: { name: string; pad: string; at: Point; along: Point; width: number; top: number; bottom: number }[];
  air: { x1: number; y1: number; z1: number; x2: number; y2: number; z2: number };
  /** How much of the model's copper is drawn. */
  drawn: { shapes: number; vertices: number; of: { shapes: number; vertices: number } };
}
