// The board's heat balance as a symmetric linear system A·θ = b on a seven-point stencil: θ is each node's rise over
// the ambient in K, b the heat put into it in W.

/**
 * Cell c of layer l is node nxy + l·nxy + c. Every vector has a layer of zeros before the first node and after the
 * last, and a coupling that does not exist is 0, so a loop may read any node's six neighbours without a test.
 */
export interface ThermalSystem {
  nx: number;
  /** Cells in a layer. */
  nxy: number;
  /** Nodes in all layers. */
  n: number;
  diag: Float64Array;
  /** The conductance in W/K from node p to p + 1, to p + nx and to p + nxy; A holds their negatives. */
  ax: Float64Array;
  ay: Float64Array;
  az: Float64Array;
}

export const vector = ({ n, nxy }: Pick<ThermalSystem, "n" | "nxy">): Float64Array => new Float64Array(n + 2 * nxy);

/** Writes A·x into y, and answers x·y. */
export function multiply({ nx, nxy, n, diag, ax, ay, az }: ThermalSystem, x: Float64Array, y: Float64Array): number {
  let dot = 0;
  for (let p = nxy; p < nxy + n; p++) {
    const value =
      diag[p]! * x[p]! -
      ax[p]! * x[p + 1]! -
      ax[p - 1]! * x[p - 1]! -
      ay[p]! * x[p + nx]! -
      ay[p - nx]! * x[p - nx]! -
      az[p]! * x[p + nxy]! -
      az[p - nxy]! * x[p - nxy]!;
    y[p] = value;
    dot += value * x[p]!;
  }
  return dot;
}
