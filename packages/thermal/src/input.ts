// A board as the thermal model takes it: plain geometry in board millimetres, y downwards. Conductivities are W/(m·K).

import type { Point } from "@gavrovesk/protocol/point";
import type { Polygon } from "./grid.js";
import type { Preconditioner } from "./pcg.js";

export interface ThermalInput {
  outline: readonly Polygon[];
  /** The copper layers, top to bottom. */
  layers: readonly { name: string; thickness: number; copper: readonly Polygon[] }[];
  /**
   * One between each two layers; FR-4 unless `kz`, across the board, and `kxy`, along it, say otherwise. `er` and
   * `material` change no figure: a result tells them.
   */
  dielectrics: readonly { thickness: number; kz?: number; kxy?: number; er?: number; material?: string }[];
  vias: readonly Barrel[];
  sources: readonly HeatSource[];
  boundary: Boundary;
  /** A fixed cell size; else the finest that `maxUnknowns`, cells times layers, allows. */
  cell?: number | undefined;
  maxUnknowns?: number | undefined;
  kCopper?: number;
  solver?: { tol?: number; maxIterations?: number; preconditioner?: Preconditioner; maxOuter?: number };
  /** What else the model leaves out. */
  left?: readonly string[];
}

/** A plated hole between two layers, given by their indexes in either order. */
export interface Barrel {
  at: Point;
  drill: number;
  plating?: number;
  from: number;
  to: number;
}

export interface HeatSource {
  id: string;
  watts: number;
  layer: number;
  /** They share the watts by weight; one without weighs its area on the board, in cells. */
  pads: readonly { shape: Polygon; weight?: number }[];
}

export interface Boundary {
  /** °C. */
  ambient: number;
  air?: "still" | "fan";
  /** Of the fan's air along the board, in m/s; by default `FAN_SPEED`. */
  speed?: number;
  /** 0 turns radiation off. */
  emissivity?: number;
  /** Fixed coefficients of convection, in W/(m²·K). */
  top?: number;
  bottom?: number;
}

/** A via's wall, in mm. */
export const PLATING = 0.025;

/** Of a fan of which nobody says more, in m/s. */
export const FAN_SPEED = 1;
