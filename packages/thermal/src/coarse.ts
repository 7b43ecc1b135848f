// The solver's coarse level. A board conducts far better than the air cools it, so the error that a local
// preconditioner leaves is smooth and wide. Lumping blocks of cells gives a small banded system E =
// Wᵀ·A·W, which is solved exactly.

import type { ThermalSystem } from "./system.js";

export interface CoarseBlocks {
  /** A block's edge, in cells. */
  size: number;
  /** Coarse unknowns: one for each layer of each block that touches the board. */
  count: number;
  /** Each node's coarse unknown, or -1 off the board. */
  of: Int32Array;
}

export interface CoarseFactor {
  /** How far from the diagonal E has entries. */
  band: number;
  /** Adds W·E⁻¹·Wᵀ·r to z, and answers what that adds to r·z. */
  add(r: Float64Array, z: Float64Array): number;
}

/** About so many coarse unknowns. */
const BLOCKS = 2500;

/** `active` marks the `cells` that are on the board. Null for a grid too small for a coarse level. */
export function blocksOf(
  nx: number,
  ny: number,
  layers: number,
  active: Uint8Array,
  cells: number,
): CoarseBlocks | null {
  const size = Math.max(4, Math.round(Math.sqrt((cells * layers) / BLOCKS)));
  const [across, down] = [Math.ceil(nx / size), Math.ceil(ny / size)];
  if (across * down < 4) return null;
  // Counting along the shorter side first keeps the band narrow.
  const blockOf = (c: number) => {
    const [bx, by] = [Math.floor((c % nx) / size), Math.floor(c / nx / size)];
    return across <= down ? by * across + bx : bx * down + by;
  };
  const nxy = nx * ny;
  const used = new Uint8Array(across * down);
  for (let c = 0; c < nxy; c++) if (active[c]) used[blockOf(c)] = 1;
  let count = 0;
  const first = Int32Array.from(used, (isUsed) => (isUsed ? (count += layers) - layers : -1));
  const of = new Int32Array(nxy * (layers + 2)).fill(-1);
  for (let c = 0; c < nxy; c++)
    if (active[c]) for (let l = 0; l < layers; l++) of[nxy + l * nxy + c] = first[blockOf(c)]! + l;
  return { size, count, of };
}

export function factorCoarse(system: ThermalSystem, { count, of }: CoarseBlocks): CoarseFactor {
  const { nxy, n, diag } = system;
  let band = 0;
  eachCoupling(system, of, (a, b) => {
    band = Math.max(band, Math.abs(a - b));
  });
  // The lower band, row by row: the entry d places left of row i's diagonal is at i·width + d.
  const width = band + 1;
  const lower = new Float64Array(count * width);
  for (let p = nxy; p < nxy + n; p++) if (of[p]! >= 0) lower[of[p]! * width]! += diag[p]!;
  eachCoupling(system, of, (a, b, conductance) => {
    lower[Math.max(a, b) * width + Math.abs(a - b)]! -= a === b ? 2 * conductance : conductance;
  });
  cholesky(lower, count, band);

  const lumped = new Float64Array(count);
  const y = new Float64Array(count);
  return {
    band,
    add(r, z) {
      lumped.fill(0);
      for (let p = nxy; p < nxy + n; p++) if (of[p]! >= 0) lumped[of[p]!]! += r[p]!;
      y.set(lumped);
      substitute(lower, band, y);
      for (let p = nxy; p < nxy + n; p++) if (of[p]! >= 0) z[p]! += y[of[p]!]!;
      let dot = 0;
      for (let i = 0; i < count; i++) dot += lumped[i]! * y[i]!;
      return dot;
    },
  };
}

function eachCoupling(
  { nx, nxy, n, ax, ay, az }: ThermalSystem,
  of: Int32Array,
  visit: (a: number, b: number, conductance: number) => void,
): void {
  for (const [couplings, step] of [
    [ax, 1],
    [ay, nx],
    [az, nxy],
  ] as const) {
    for (let p = nxy; p < nxy + n; p++)
      if (couplings[p] !== 0 && of[p]! >= 0 && of[p + step]! >= 0) visit(of[p]!, of[p + step]!, couplings[p]!);
  }
}

/** Overwrites a lower band with its factor L. */
function cholesky(lower: Float64Array, count: number, band: number): void {
  const width = band + 1;
  for (let i = 0; i < count; i++) {
    const row = i * width;
    const top = Math.min(i, band);
    let pivot = lower[row]!;
    for (let d = top; d >= 1; d--) {
      const above = (i - d) * width;
      let entry = lower[row + d]!;
      for (let e = d + 1; e <= top; e++) entry -= lower[row + e]! * lower[above + e - d]!;
      entry /= lower[above]!;
      lower[row + d] = entry;
      pivot -= entry * entry;
    }
    lower[row] = Math.sqrt(Math.max(pivot, 1e-300));
  }
}

/** Overwrites y with (L·Lᵀ)⁻¹·y. */
function substitute(lower: Float64Array, band: number, y: Float64Array): void {
  const width = band + 1;
  for (let i = 0; i < y.length; i++) {
    let value = y[i]!;
    for (let d = Math.min(i, band); d >= 1; d--) value -= lower[i * width + d]! * y[i - d]!;
    y[i] = value / lower[i * width]!;
  }
  for (let i = y.length - 1; i >= 0; i--) {
    const value = (y[i]! /= lower[i * width]!);
    for (let d = Math.min(i, band); d >= 1; d--) y[i - d]! -= lower[i * width + d]! * value;
  }
}
