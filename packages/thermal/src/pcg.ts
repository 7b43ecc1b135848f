// Solves the thermal system by preconditioned conjugate gradients. The residual's sum is the heat put in less the heat
// that leaves, so a solution is held to that balance as well as to the residual's norm.

import { type CoarseBlocks, type CoarseFactor, factorCoarse } from "./coarse.js";
import { multiply, type ThermalSystem, vector } from "./system.js";

/** "mic" is the modified incomplete Cholesky factor MIC(0); "two-level" adds the coarse correction to it. */
export type Preconditioner = "jacobi" | "mic" | "two-level";

export interface PcgOptions {
  /** The residual's norm over b's. */
  tol: number;
  /** The residual's sum over b's. */
  balance?: number | undefined;
  maxIterations: number;
  preconditioner: Preconditioner;
  blocks?: CoarseBlocks | null;
  /** Called every so many iterations; answers whether to stop. */
  tick?: (iteration: number, residual: number) => boolean;
  every?: number;
}

export interface PcgResult {
  iterations: number;
  /** Relative to b. */
  residual: number;
  converged: boolean;
  stopped: boolean;
}

/** Starts from x and leaves the solution in it. */
export function pcg(system: ThermalSystem, b: Float64Array, x: Float64Array, options: PcgOptions): PcgResult {
  const { tol, balance, maxIterations, preconditioner, blocks, tick, every = 50 } = options;
  const norm = Math.sqrt(b.reduce((sum, heat) => sum + heat * heat, 0));
  if (norm === 0) {
    x.fill(0);
    return { iterations: 0, residual: 0, converged: true, stopped: false };
  }
  const imbalance = balance === undefined ? Infinity : balance * Math.abs(b.reduce((sum, heat) => sum + heat, 0));
  const isJacobi = preconditioner === "jacobi";
  const pivots = isJacobi ? system.diag.map((entry) => 1 / entry) : factorMic(system);
  const coarse = preconditioner === "two-level" && blocks ? factorCoarse(system, blocks) : null;

  const [r, z, direction, q] = [b.slice(), vector(system), vector(system), vector(system)];
  // With no direction yet, a whole step only takes A·x off the residual.
  multiply(system, x, q);
  let left = step(system, 1, direction, q, x, r);
  let rho = Infinity;
  for (let iterations = 0; ; iterations++) {
    const residual = Math.sqrt(left.squares) / norm;
    const converged = residual <= tol && Math.abs(left.sum) <= imbalance;
    const stopped = !converged && iterations > 0 && iterations % every === 0 && (tick?.(iterations, residual) ?? false);
    if (converged || stopped || iterations >= maxIterations) return { iterations, residual, converged, stopped };
    const next = precondition(system, pivots, coarse, isJacobi, r, z);
    turn(system, next / rho, z, direction);
    rho = next;
    left = step(system, rho / multiply(system, direction, q), direction, q, x, r);
  }
}

/** Moves x along the direction, whose image under A is q, and sums the new residual. */
function step(
  { nxy, n }: ThermalSystem,
  alpha: number,
  direction: Float64Array,
  q: Float64Array,
  x: Float64Array,
  r: Float64Array,
) {
  let squares = 0;
  let sum = 0;
  for (let p = nxy; p < nxy + n; p++) {
    x[p]! += alpha * direction[p]!;
    const left = (r[p]! -= alpha * q[p]!);
    squares += left * left;
    sum += left;
  }
  return { squares, sum };
}

function turn({ nxy, n }: ThermalSystem, beta: number, z: Float64Array, direction: Float64Array): void {
  for (let p = nxy; p < nxy + n; p++) direction[p] = z[p]! + beta * direction[p]!;
}

/** Writes M⁻¹·r into z, and answers r·z. */
function precondition(
  system: ThermalSystem,
  pivots: Float64Array,
  coarse: CoarseFactor | null,
  isJacobi: boolean,
  r: Float64Array,
  z: Float64Array,
): number {
  if (!isJacobi) return applyMic(system, pivots, r, z) + (coarse?.add(r, z) ?? 0);
  let dot = 0;
  for (let p = system.nxy; p < system.nxy + system.n; p++) {
    z[p] = r[p]! * pivots[p]!;
    dot += r[p]! * z[p]!;
  }
  return dot;
}

/**
 * One over the square root of each node's pivot. `tau` of the fill that the factor drops goes onto the diagonal; a
 * pivot that falls below `sigma` of the diagonal is the diagonal.
 */
function factorMic(system: ThermalSystem, tau = 0.97, sigma = 0.25): Float64Array {
  const { nx, nxy, n, diag, ax, ay, az } = system;
  const pivots = vector(system);
  const loss = (q: number, along: Float64Array, one: Float64Array, other: Float64Array) =>
    along[q]! * pivots[q]! * pivots[q]! * (along[q]! + tau * (one[q]! + other[q]!));
  for (let p = nxy; p < nxy + n; p++) {
    const pivot = diag[p]! - loss(p - 1, ax, ay, az) - loss(p - nx, ay, ax, az) - loss(p - nxy, az, ax, ay);
    pivots[p] = 1 / Math.sqrt(pivot < sigma * diag[p]! ? diag[p]! : pivot);
  }
  return pivots;
}

/** In both sweeps the node just computed comes last in the sum, so that only one product waits for it. */
function applyMic(
  { nx, nxy, n, ax, ay, az }: ThermalSystem,
  pivots: Float64Array,
  r: Float64Array,
  z: Float64Array,
): number {
  let last = 0;
  for (let p = nxy; p < nxy + n; p++) {
    const known = r[p]! + ay[p - nx]! * pivots[p - nx]! * z[p - nx]! + az[p - nxy]! * pivots[p - nxy]! * z[p - nxy]!;
    last = (known + ax[p - 1]! * pivots[p - 1]! * last) * pivots[p]!;
    z[p] = last;
  }
  let dot = 0;
  last = 0;
  for (let p = nxy + n - 1; p >= nxy; p--) {
    const pivot = pivots[p]!;
    last = (z[p]! + pivot * (ay[p]! * z[p + nx]! + az[p]! * z[p + nxy]!) + pivot * ax[p]! * last) * pivot;
    z[p] = last;
    dot += r[p]! * last;
  }
  return dot;
}
