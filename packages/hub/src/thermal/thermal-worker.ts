// What a thermal solve's thread does: reads the board, solves it, and adds each part's junction temperature.

import { BoardFile, onBoard } from "@gavrovesk/kicad/board";
import { fabAttributes } from "@gavrovesk/kicad/geometry";
import { boxCorners, grow } from "@gavrovesk/protocol/box";
import { distance, type Point } from "@gavrovesk/protocol/point";
import type { ThermalGrid } from "@gavrovesk/protocol/thermal";
import type { ThermalSensor } from "@gavrovesk/protocol/wire/thermal";
import { cellAt, gridOver } from "@gavrovesk/thermal/grid";
import { solveThermal, type ThermalSolve } from "@gavrovesk/thermal/solve";
import { handOver } from "../threads/crossing.js";
import { type HeatedPart, type ModelOptions, padsByNumber, partBox, thermalInput } from "./model.js";
import { sensorHeat } from "./sensors.js";
import { spokedLayers } from "./spokes.js";
import type { ThermalStack } from "./stack.js";
import { takenHash } from "./taken.js";

export interface ThermalJob extends ModelOptions {
  /** The file's bytes, since decoding a large board would hold up the hub. */
  board: { name: string; bytes: Uint8Array<ArrayBuffer> };
  stack: ThermalStack;
  parts: readonly HeatedPart[];
}

/** Temperatures are °C. */
export interface PartHeat {
  ref: string;
  /** What reached the board. */
  watts: number;
  layer: number;
  /** Where it is hottest. */
  at: Point;
  /** Under its pads. */
  mean: number;
  max: number;
  /** The board 1 mm outside it. */
  edge: number;
  tj: number | null;
  /** The layers on which thermal spokes join its exposed pad to a pour. */
  onSpokes: string[];
  isUnfitted: boolean;
}

export interface BoardSolve extends Pick<ThermalSolve, "grid" | "layers" | "max" | "stats" | "left"> {
  parts: PartHeat[];
  sensors: ThermalSensor[];
  taken: string;
}

/** Where JESD51-8 reads the board's temperature, in mm outside the part. */
const EDGE_RING = 1;
const EVERY_MS = 200;

/** `stop` is a word of shared memory. `onSolve` hears the iterations of all passes so far, and the pass. */
export function solveBoard(
  job: ThermalJob,
  stop: Int32Array,
  onModel: (grid: ThermalGrid, layers: number) => void,
  onSolve: (iterations: number, outer: number) => void,
): BoardSolve {
  const board = new BoardFile(job.board.name, new TextDecoder().decode(job.board.bytes));
  const input = thermalInput(board, job.stack, job.parts, job);
  onModel(gridOver(input.outline, input.layers.length, job.cell, job.maxUnknowns), input.layers.length);

  const passes = new Map<number, number>();
  let told = 0;
  const { grid, layers, max, sources, stats, left } = solveThermal(input, {
    stop,
    onProgress({ stage, outer, iteration }) {
      passes.set(outer, iteration);
      if (stage !== "solve" || Date.now() - told < EVERY_MS) return;
      told = Date.now();
      onSolve(
        [...passes.values()].reduce((sum, each) => sum + each),
        outer,
      );
    },
  });

  const parts = sources.map(({ id: ref, watts, layer, mean, max, hot }, i): PartHeat => {
    const footprint = board.footprint(ref)!;
    const ring = boxCorners(grow(partBox(board, footprint), EDGE_RING)).map((corner) =>
      onBoard(footprint.at, footprint.angle, corner),
    );
    const edge = ringMean(grid, layers[layer]!.t, ring) ?? mean;
    const { thetaJB } = job.parts[i]!;
    const { exposed } = padsByNumber(footprint, input.layers[layer]!.name);
    return {
      ref,
      watts,
      layer,
      at: hot ?? footprint.at,
      mean,
      max,
      edge,
      tj: thetaJB === undefined ? null : edge + watts * thetaJB,
      onSpokes: exposed ? spokedLayers(board, footprint, exposed.number) : [],
      isUnfitted: fabAttributes(footprint).dnp,
    };
  });
  const sensors = sensorHeat(board, grid, layers);
  const heated = parts.flatMap(({ ref, watts }) => (watts > 0 ? ref : []));
  const taken = takenHash(board, input, heated);
  const maps = layers.map(({ t }) => t.buffer);
  return handOver({ grid, layers, max, parts, sensors, stats, left, taken }, maps);
}

/** The mean of a map along a ring, where that is on the board; null when it nowhere is. */
function ringMean(grid: ThermalGrid, map: Float32Array, ring: readonly Point[]): number | null {
  let [sum, length] = [0, 0];
  for (const [i, b] of ring.entries()) {
    const a = ring.at(i - 1)!;
    const steps = Math.ceil((2 * distance(a, b)) / grid.cell);
    const step = distance(a, b) / steps;
    for (let k = 0.5; k < steps; k++) {
      const cell = cellAt(grid, [a[0] + ((b[0] - a[0]) * k) / steps, a[1] + ((b[1] - a[1]) * k) / steps]);
      if (cell === null || Number.isNaN(map[cell])) continue;
      sum += map[cell]! * step;
      length += step;
    }
  }
  return length > 0 ? sum / length : null;
}
