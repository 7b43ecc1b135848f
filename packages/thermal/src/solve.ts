// A board's steady temperatures, from its geometry to a map of each copper layer. Temperatures are °C.

import type { Point } from "@gavrovesk/protocol/point";
import type { ThermalGrid, ThermalSpot, ThermalStats } from "@gavrovesk/protocol/thermal";
import { type Boundary, FAN_SPEED, type ThermalInput } from "./input.js";
import { buildModel, type ThermalModel } from "./model.js";
import { settle, type ThermalControl } from "./settle.js";

export interface LayerMap {
  name: string;
  /** Row by row from the grid's `y0`; NaN off the board. Each map has a buffer of its own, to be handed to a thread. */
  t: Float32Array<ArrayBuffer>;
  min: ThermalSpot;
  max: ThermalSpot;
}

export interface SolvedSource {
  id: string;
  /** What reached the board. */
  watts: number;
  layer: number;
  /** Weighted by where the watts went in. */
  mean: number;
  max: number;
  /** Where that is; null when nothing went in. */
  hot: Point | null;
}

export interface ThermalSolve {
  grid: ThermalGrid;
  layers: LayerMap[];
  min: ThermalSpot;
  max: ThermalSpot;
  sources: SolvedSource[];
  stats: ThermalStats;
  /** What the model leaves out. */
  left: string[];
}

const LEFT = [
  "Part bodies (heat enters at the pads)",
  "Solder mask and silkscreen",
  "Board edge cooling",
  "Enclosure (open air at ambient)",
  "Copper I²R heating",
  "Via fill (hollow barrels)",
  "Transients (steady state)",
];

/**
 * The sentence depends on the boundary, so it can't stand in LEFT. A fan without a speed gets
 * FAN_SPEED, and an `air` that is anything but "fan", undefined included, gets the sentence about
 * the position.
 */
const airLeft = ({ air, speed = FAN_SPEED }: Boundary): string =>
  air === "fan" ? `The fan’s own speed (${speed} m/s along the board)` : "The board’s position (it lies flat)";

/**
 * The solve works in rises over the ambient, which is added back only as the maps and the sources'
 * figures are made. An error thrown by `buildModel` or `settle` passes straight to the caller.
 */
export function solveThermal(input: ThermalInput, control: ThermalControl = {}): ThermalSolve {
  const started = Date.now();
  const { ambient } = input.boundary;
  control.onProgress?.({ stage: "model", outer: 0, iteration: 0, residual: 1 });
  const model = buildModel(input);
  const { theta, out, means, iterations, outer, residual } = settle(model, input, control, input.solver?.tol ?? 1e-6);
  const layers = input.layers.map(({ name }, layer) => ({ name, ...mapOf(model, theta, ambient, layer) }));
  // Adds up what reached the board, not the watts asked for, so that the balance compares it with
  // what left. It is 0 when no pad lies on the board, and the error below is then set to 0 instead
  // of 0/0.
  const heat = model.sources.reduce((sum, { total }) => sum + total, 0);
  return {
    grid: model.grid,
    layers,
    min: layers.map(({ min }) => min).reduce((coolest, spot) => (spot.t < coolest.t ? spot : coolest)),
    max: layers.map(({ max }) => max).reduce((hottest, spot) => (spot.t > hottest.t ? spot : hottest)),
    sources: model.sources.map(({ id, layer, nodes, watts, total }) => {
      // Starting at -1, where `theta` has no entry and counts as 0, lets a node win only with a
      // rise above 0. If none does, `max` falls back to the ambient and `hot` to null. The node
      // number modulo the cells in a layer is its cell.
      const hottest = nodes.reduce((most, p) => (theta[p]! > (theta[most] ?? 0) ? p : most), -1);
      return {
        id,
        watts: total,
        layer,
        mean: ambient + nodes.reduce((sum, p, i) => sum + (watts[i]! * theta[p]!) / total, 0),
        max: ambient + (theta[hottest] ?? 0),
        hot: hottest < 0 ? null : middleOf(model.grid, hottest % model.active.length),
      };
    }),
    stats: {
      cell: model.grid.cell,
      cells: model.cells,
      unknowns: model.cells * model.layers,
      iterations,
      outer,
      residual,
      ms: Date.now() - started,
      balance: { in: heat, out, error: heat === 0 ? 0 : Math.abs(heat - out) / heat },
      h: means,
    },
    left: [...LEFT, airLeft(input.boundary), ...(input.left ?? [])],
  };
}

/**
 * Cells run row by row: with x0 and y0 at 0, nx 10 and a cell of 1, cell 22 is column 2 of row 2
 * and its middle is (2.5, 2.5).
 */
const middleOf = ({ x0, y0, cell, nx }: ThermalGrid, c: number): Point => [
  x0 + ((c % nx) + 0.5) * cell,
  y0 + (Math.floor(c / nx) + 0.5) * cell,
];

function mapOf(
  { grid, active }: ThermalModel,
  theta: Float64Array,
  ambient: number,
  layer: number,
): Omit<LayerMap, "name"> {
  // Skips the layer of zeros before the first node as well as the layers above: with 100 cells in
  // a layer, layer 1 starts at node 200. It is a view on `theta`, not a copy.
  const rises = theta.subarray((layer + 1) * active.length);
  const t = new Float32Array(active.length).fill(Number.NaN);
  // Both searches start from the first cell on the board, since cell 0 may lie off it and would
  // then put a false spot in the result. Equal cells keep the earlier one.
  let coolest = active.indexOf(1);
  let hottest = coolest;
  for (let c = 0; c < active.length; c++) {
    if (!active[c]) continue;
    t[c] = ambient + rises[c]!;
    if (rises[c]! < rises[coolest]!) coolest = c;
    if (rises[c]! > rises[hottest]!) hottest = c;
  }
  const spot = (c: number) => {
    const [x, y] = middleOf(grid, c);
    return { t: ambient + rises[c]!, x, y, layer };
  };
  return { t, min: spot(coolest), max: spot(hottest) };
}
