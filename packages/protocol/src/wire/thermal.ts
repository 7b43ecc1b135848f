// Thermal analysis. Temperatures are °C, positions board millimetres.

import type { Point } from "../point.js";
import type { BoardStackup } from "../stackup.js";
import type { ThermalGrid } from "../thermal.js";
import type { Empty } from "./empty.js";
import type { OfBoard } from "./runs.js";

/** A thermal case's latest solve. */
export interface ThermalResult extends OfBoard {
  /** Of the run; it names the heat maps. */
  id: string;
  caseId: string;
  caseRev: number;
  /** As `benchSha` of a bench's run. */
  caseSha?: string;
  /** A hash of what it took from the board. Older results lack it. */
  taken?: string;
  at: number;
  stack: BoardStackup;
  ambient: number;
  air: "still" | "fan";
  max: { t: number; x: number; y: number; layer: string };
  /** Top to bottom; `hot` is the layer's hottest cell. */
  layers: { name: string; min: number; max: number; hot: Point }[];
  parts: ThermalPart[];
  /** What tells a temperature on the board. Older results lack it. */
  sensors?: ThermalSensor[];
  /** `cells` are those on the board, in one layer; `balance` is the share of the heat that is unaccounted for. */
  stats: { ms: number; cells: number; unknowns: number; iterations: number; cell: number; balance: number };
  /** What the model leaves out. */
  left: string[];
  grid: ThermalGrid;
  /** What the colours of all its heat maps span. */
  range: { min: number; max: number };
  /** The bench that gave power, with its revision, and the schematic's hash and the model files at that time. */
  bench: string | null;
  benchRev: number | null;
  benchSha?: string | undefined;
  schematicSha: string | null;
  /** As in a bench's run. */
  reads?: string | undefined;
  models?: { files: string[]; sha: string } | undefined;
}

export interface ThermalPart {
  ref: string;
  watts: number;
  /** The board under its pads. */
  mean: number;
  max: number;
  /** The board 1 mm outside it. */
  edge: number;
  /** Its junction: `edge` plus its watts times `thetaJB`, which is in K/W. */
  tj: number | null;
  thetaJB: number | null;
  /** Who gave its watts. */
  from: "case" | "bench";
  layer: string;
  /** Where it is hottest. */
  at: Point;
  /** The layers on which thermal spokes join its exposed pad to a pour. Older results only say that they do. */
  onSpokes?: true | string[];
  /** The board is made without it. */
  isUnfitted?: boolean;
}

export interface ThermalSensor {
  ref: string;
  /** The board under its pads. */
  t: number;
  /** Whether it is there to measure the air. */
  ofAir: boolean;
}

/** `stale` says that the board, the case or its bench has changed since. */
export interface JudgedThermal {
  result: ThermalResult;
  stale: boolean;
}

export interface LatestThermal extends JudgedThermal {
  caseId: string;
  name: string;
}

export interface ThermalMethods {
  "thermal.run": { params: { projectId: string; caseId: string }; result: ThermalResult };
  "thermal.result": { params: { projectId: string; caseId: string }; result: JudgedThermal | null };
  "thermal.latest": { params: { projectId: string }; result: LatestThermal | null };
  "thermal.cancel": { params: { projectId: string }; result: Empty };
}
