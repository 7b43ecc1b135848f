// What an electromagnetic check models, as its 3D view draws it. Lengths are mm; x and y lie in the board's plane, z is up.
import type { Point } from "./point.js";

export type CopperRole = "signal" | "ground" | "other";

export interface EmModelView {
  /** The outline of the modelled region. */
  footprint: Point[];
  plies: { name: string; top: number; bottom: number; er: number; tand: number }[];
  layers: { name: string; z: number }[];
  /** A reference plane under a feed. */
  floor: { layer: string; z: number } | null;
  copper: { layer: string; role: CopperRole; outer: Point[]; holes: Point[][] }[];
  vias: { at: Point; radius: number; top: number; bottom: number; role: CopperRole }[];
  ports: { name: string; at: Point; along: Point; width: number; top: number; bottom: number }[];
  air: { x1: number; y1: number; z1: number; x2: number; y2: number; z2: number };
}
