// What the air takes from a face depends on how warm it is, so the system is solved again and again, each time with the
// coefficients of the last temperatures, until they hold still. While they move, a loose solve is enough.

import type { ThermalStats } from "@gavrovesk/protocol/thermal";
import { fanAir, radiation, stillAir } from "./air.js";
import { type Boundary, FAN_SPEED, type ThermalInput } from "./input.js";
import type { ThermalModel } from "./model.js";
import { pcg } from "./pcg.js";
import { vector } from "./system.js";

export interface ThermalControl {
  /** Once before the model is built, then every 50 iterations; `iteration` counts within the pass `outer`. */
  onProgress?(progress: { stage: "model" | "solve"; outer: number; iteration: number; residual: number }): void;
  signal?: { aborted: boolean };
  /** A word of shared memory; anything but 0 stops the solve. */
  stop?: Int32Array;
}

export interface Settled extends Pick<ThermalStats, "iterations" | "outer" | "residual"> {
  theta: Float64Array;
  /** The heat that leaves through the faces, in W. */
  out: number;
  means: ThermalStats["h"];
}

/** The tolerance of a solve while the coefficients move. */
const LOOSE = 1e-4;
/** The share of the heat that a full solve may leave unaccounted for. */
const BALANCE = 1e-5;
/** Changes of the coefficients: below the first a solve is full, below the second the passes end. */
const NEAR = 0.01;
const SETTLED = 0.001;
/** Coefficients that still move by more in the last pass give no result. */
const UNSETTLED = 0.05;
/** What both faces together are guessed to give at first, in W/(m²·K). */
const FIRST_H = 20;

/** One face of the board in one pass. Coefficients are W/(m²·K). */
interface Face {
  /** The node of its first cell. */
  first: number;
  convection: number;
  meanRadiation: number;
  /** Both together, for each cell. */
  h: Float64Array;
}

export function settle(model: ThermalModel, input: ThermalInput, control: ThermalControl, tol: number): Settled {
  const { system, blocks, area } = model;
  const { boundary } = input;
  const { maxIterations = 2e4, maxOuter = 12, preconditioner = "two-level" } = input.solver ?? {};
  const isLinear = boundary.top !== undefined && boundary.bottom !== undefined && emissivityOf(boundary) <= 0;
  const facesAt = (rises: Float64Array): [Face, Face] => [
    faceOf(model, boundary, "top", rises),
    faceOf(model, boundary, "bottom", rises),
  ];

  const watts = model.sources.reduce((sum, { total }) => sum + total, 0);
  const guess = Math.min(Math.max(watts / (model.boardArea * FIRST_H), 0.5), 50);
  const theta = vector(system);
  let faces = facesAt(vector(system).fill(guess));
  let moved = Infinity;
  let iterations = 0;
  for (let outer = 1; ; outer++) {
    const isFull = isLinear || outer >= maxOuter || moved < NEAR;
    setDiagonal(model, faces);
    const solve = pcg(system, model.b, theta, {
      ...(isFull ? { tol, balance: BALANCE } : { tol: Math.max(tol, LOOSE) }),
      maxIterations,
      preconditioner,
      blocks,
      tick(iteration, residual) {
        control.onProgress?.({ stage: "solve", outer, iteration, residual });
        return control.signal?.aborted || (control.stop !== undefined && Atomics.load(control.stop, 0) !== 0);
      },
    });
    const { residual } = solve;
    iterations += solve.iterations;
    if (solve.stopped) throw new Error("Stopped");
    if (!solve.converged)
      throw new Error(
        `The solve did not converge in ${maxIterations} iterations (residual ${residual.toExponential(2)})`,
      );

    const [top, bottom] = faces;
    faces = facesAt(theta);
    moved = Math.max(change(top, faces[0]), change(bottom, faces[1]));
    const loss = ({ h, first }: Face) => h.reduce((sum, each, c) => sum + each * area * theta[first + c]!, 0);
    if (outer >= maxOuter && moved > UNSETTLED)
      throw new Error(`The temperatures did not settle in ${maxOuter} passes: check the parts’ watts.`);
    if (isLinear || outer >= maxOuter || (isFull && moved < SETTLED)) {
      const means = {
        top: top.convection,
        bottom: bottom.convection,
        radTop: top.meanRadiation,
        radBottom: bottom.meanRadiation,
      };
      return { theta, out: loss(top) + loss(bottom), means, iterations, outer, residual };
    }
    // Taken as they are, the rises of a very hot board swing ever wider from pass to pass, and may end near
    // the ambient. So they are scaled towards those that would give off the heat; what a face gives off grows
    // by at most their fourth power.
    const scale = watts > 0 ? (watts / (loss(faces[0]) + loss(faces[1]))) ** (1 / 4) : 1;
    faces = facesAt(theta.map((rise) => rise * scale));
  }
}

const emissivityOf = ({ emissivity = 0.9 }: Boundary) => emissivity;

/** Convection goes by the face's mean rise, radiation by each cell's own. */
function faceOf(model: ThermalModel, boundary: Boundary, side: "top" | "bottom", rises: Float64Array): Face {
  const { active, cells, system } = model;
  const { ambient, air, speed = FAN_SPEED } = boundary;
  const first = side === "top" ? system.nxy : system.n;
  const rise = active.reduce((sum, isOn, c) => sum + isOn * rises[first + c]!, 0) / cells;
  const convection =
    boundary[side] ??
    (air === "fan"
      ? fanAir(speed, ambient, rise, model.flowLength)
      : stillAir(side, rise, ambient, model.boardArea / model.boardPerimeter));
  const emissivity = emissivityOf(boundary);
  const h = new Float64Array(system.nxy);
  let radiated = 0;
  for (let c = 0; c < h.length; c++) {
    if (!active[c]) continue;
    const own = radiation(emissivity, ambient + rises[first + c]!, ambient);
    h[c] = convection + own;
    radiated += own;
  }
  return { first, convection, meanRadiation: radiated / cells, h };
}

/** The largest change of a cell's coefficient, relative to the new one. */
const change = (before: Face, after: Face) =>
  after.h.reduce((most, h, c) => Math.max(most, Math.abs(h - before.h[c]!) / Math.max(h, 1e-12)), 0);

function setDiagonal({ system: { diag, nxy, n }, diag0, area }: ThermalModel, faces: readonly Face[]): void {
  diag.set(diag0);
  for (const { first, h } of faces) for (let c = 0; c < nxy; c++) diag[first + c]! += h[c]! * area;
  for (let p = nxy; p < nxy + n; p++) if (!(diag[p]! > 0)) diag[p] = 1;
}
