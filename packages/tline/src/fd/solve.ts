// The field solver: one mode's capacitance per length, with the section's dielectrics and with air in their place.
// Each grid starts from the solution on one half as fine, and the air solve from the dielectric one.

import { assemble, conductances, type FdGrid, type FdMode } from "./assemble.js";
import { GROWTH, gridOf } from "./grid.js";
import { energy, relax } from "./relax.js";
import type { FdSection } from "./section.js";

/** A grid of no more nodes, or of this growth, starts from nothing. */
const COARSEST = 3000;
const COARSEST_GROWTH = 1.5;

export interface SolveOptions {
  /** The relative residual at which to stop. */
  tol?: number;
  growth?: number;
  split?: number;
}

export interface Capacitance {
  /** Of one line, over ε0. */
  c: number;
  cAir: number;
  /** Of the finest grid. */
  nodes: number;
  iterations: number;
}

export function capacitance(section: FdSection, mode: FdMode, options: SolveOptions = {}): Capacitance {
  const { tol = 1e-5, growth = GROWTH, split = 1 } = options;
  const { grid, iterations } = solveLevel(section, mode, growth, 1, split, tol);
  const { xs, ys, nx, ny, fixed, phi, diel } = grid;
  const linesHeld = (mode === "single" ? 1 : 2) * (section.full ? 1 : 0.5);
  const c = energy(nx, ny, diel.gx, diel.gy, phi) / linesHeld;
  const air = conductances(xs, ys, null);
  const inAir = relax(nx, ny, air.gx, air.gy, fixed, phi, tol);
  const cAir = energy(nx, ny, air.gx, air.gy, phi) / linesHeld;
  return { c, cAir, nodes: nx * ny, iterations: iterations + inAir };
}

/** The dielectric solution on one grid, with the iterations of the coarser ones counted in. */
export function solveLevel(
  section: FdSection,
  mode: FdMode,
  growth: number,
  scale: number,
  split: number,
  tol: number,
): { grid: FdGrid; iterations: number } {
  const grid = assemble(section, mode, gridOf(section, growth, scale, split));
  const { nx, ny, diel, fixed, phi } = grid;
  let before = 0;
  if (nx * ny > COARSEST && growth < COARSEST_GROWTH) {
    const coarse =
      split > 1
        ? solveLevel(section, mode, growth, scale, 1, tol)
        : solveLevel(section, mode, 1 + 2 * (growth - 1), 2 * scale, 1, tol);
    interpolate(coarse.grid, grid);
    before = coarse.iterations;
  }
  return { grid, iterations: before + relax(nx, ny, diel.gx, diel.gy, fixed, phi, tol) };
}

/** Gives the fine grid's free nodes the coarse grid's potentials, bilinearly. */
export function interpolate(coarse: FdGrid, fine: FdGrid): void {
  const x = locate(coarse.xs, fine.xs);
  const y = locate(coarse.ys, fine.ys);
  const { phi, nx } = coarse;
  for (let j = 0, k = 0; j < fine.ny; j++) {
    for (let i = 0; i < fine.nx; i++, k++) {
      if (fine.fixed[k]) continue;
      const corner = y.cell[j]! * nx + x.cell[i]!;
      const lower = mix(phi[corner]!, phi[corner + 1]!, x.share[i]!);
      const upper = mix(phi[corner + nx]!, phi[corner + nx + 1]!, x.share[i]!);
      fine.phi[k] = mix(lower, upper, y.share[j]!);
    }
  }
}

const mix = (a: number, b: number, share: number) => a + (b - a) * share;

/** For each fine line, the coarse cell that holds it and how far along that cell it lies. */
function locate(coarse: readonly number[], fine: readonly number[]): { cell: Int32Array; share: Float64Array } {
  const cell = new Int32Array(fine.length);
  const share = new Float64Array(fine.length);
  for (let i = 0, c = 0; i < fine.length; i++) {
    while (c < coarse.length - 2 && fine[i]! > coarse[c + 1]!) c++;
    cell[i] = c;
    share[i] = Math.min(1, Math.max(0, (fine[i]! - coarse[c]!) / (coarse[c + 1]! - coarse[c]!)));
  }
  return { cell, share };
}
