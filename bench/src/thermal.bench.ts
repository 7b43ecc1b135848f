// Thermal solves: a made-up board that fills the budget of unknowns, and demo boards from their bytes on.
import { readFileSync } from "node:fs";
import { solveInWorker } from "@gavrovesk/hub/thermal/run";
import { thermalStack } from "@gavrovesk/hub/thermal/stack";
import { BoardFile, copperLayers } from "@gavrovesk/kicad/board";
import { readStackup } from "@gavrovesk/kicad/stackup";
import { boxCorners } from "@gavrovesk/protocol/box";
import type { ThermalInput } from "@gavrovesk/thermal/input";
import { solveThermal } from "@gavrovesk/thermal/solve";
import { DEMOS, type Row } from "./bench.js";

const rect = (x1: number, y1: number, x2: number, y2: number) => [boxCorners({ x1, y1, x2, y2 })];
const outline = [rect(0, 0, 100, 80)];
/**
 * The last track runs from 78 to 78.4, still within the board's 80 mm.
 */
const tracks = Array.from({ length: 40 }, (_, i) => rect(5, 2 * i, 95, 2 * i + 0.4));
const pad = rect(28, 28, 32, 32);
/**
 * Two full planes lie between two layers of tracks. With four coppers of 0.035 and dielectrics of
 * 1.46 the board is 1.6 mm thick. The three vias lie within the pad, which spans 28 to 32, and
 * join all four layers.
 */
const full: ThermalInput = {
  outline,
  layers: [[pad, ...tracks], outline, outline, tracks].map((copper, l) => ({
    name: `L${l}`,
    thickness: 0.035,
    copper,
  })),
  dielectrics: [0.2, 1.06, 0.2].map((thickness) => ({ thickness })),
  vias: [29, 30, 31].map((x) => ({ at: [x, 30], drill: 0.3, from: 0, to: 3 })),
  sources: [{ id: "U1", watts: 2, layer: 0, pads: [{ shape: pad }] }],
  boundary: { ambient: 25 },
};

/** With fixed coefficients there is one pass only. */
const linear = { boundary: { ambient: 25, top: 10, bottom: 10, emissivity: 0 } };

/**
 * The timed solve keeps the full boundary. The other two replace it with `linear`, so their
 * iteration counts differ by the preconditioner alone. With 100 for MIC(0) the limit is 33 + 1, so
 * 33 passes and 34 does not.
 */
function made(): Row[] {
  const all = solveThermal(full).stats;
  const twoLevel = solveThermal({ ...full, ...linear }).stats.iterations;
  const mic = solveThermal({ ...full, ...linear, solver: { preconditioner: "mic" } }).stats.iterations;
  const on = `100 × 80 mm, ${all.unknowns} unknowns`;
  return [
    { what: "thermal solve, all passes", on, ours: all.ms, under: 10_000 },
    {
      what: `  one full solve, at most a third of MIC(0)'s ${mic}`,
      on,
      ours: twoLevel,
      unit: "iterations",
      under: Math.floor(mic / 3) + 1,
    },
  ];
}

/**
 * The board is parsed here just for its stack, before the clock starts. The worker gets the bytes,
 * so its own reading is in the time.
 */
async function demo(path: string, ref: string): Promise<Row> {
  const file = readFileSync(`${DEMOS}/${path}`);
  const board = new BoardFile(path, file.toString());
  const { stack } = thermalStack(readStackup(board), copperLayers(board.layers.copper));
  const start = performance.now();
  await solveInWorker({ board: { name: path, bytes: new Uint8Array(file) }, stack, parts: [{ ref, watts: 1 }] });
  return { what: "read and solve a board's temperatures", on: path, ours: performance.now() - start };
}

/**
 * One after another, so that no solve competes with the next.
 */
export const rows = async (): Promise<Row[]> => [
  ...made(),
  await demo("stickhub/StickHub.kicad_pcb", "U1"),
  await demo("vme-wren/vme-wren.kicad_pcb", "IC14"),
];
