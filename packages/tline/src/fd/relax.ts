// Finds the free nodes' potentials by conjugate gradients. The preconditioner is a modified incomplete Cholesky
// factor: graded cells are up to a thousand times longer than wide, and scaling by the diagonal alone takes many times
// the iterations there. The first and last rows are always fixed, so every free node has four neighbours in the arrays.

/** How much of the fill that the factor drops goes to its diagonal. All of it would leave pivots near 0. */
const COMPENSATION = 0.99;

/** The equations of the free nodes. Every array is 0 at a fixed node. */
interface System {
  nx: number;
  /** The conductances between two free nodes. */
  east: Float64Array;
  north: Float64Array;
  /** The sum of a node's four conductances, and its inverse. */
  diagonal: Float64Array;
  weight: Float64Array;
  /** The inverses of the factor's pivots. */
  pivot: Float64Array;
}

/**
 * Updates `phi` until the residual, each node's weighed by its diagonal, is `tol` of what the fixed nodes drive.
 * Answers the iterations made.
 */
export function relax(
  nx: number,
  ny: number,
  gx: Float64Array,
  gy: Float64Array,
  fixed: Uint8Array,
  phi: Float64Array,
  tol: number,
): number {
  const n = nx * ny;
  const system = factorise(nx, gx, gy, fixed);
  const { diagonal, weight } = system;
  const r = new Float64Array(n);
  let residual = 0;
  let drive = 0;
  const given = phi.map((volts, k) => volts * fixed[k]!);
  const inflow = (v: Float64Array, k: number) =>
    gx[k - 1]! * v[k - 1]! + gx[k]! * v[k + 1]! + gy[k - nx]! * v[k - nx]! + gy[k]! * v[k + nx]!;
  for (let k = nx; k < n - nx; k++) {
    if (fixed[k]) continue;
    r[k] = inflow(phi, k) - diagonal[k]! * phi[k]!;
    residual += r[k]! ** 2 * weight[k]!;
    drive += inflow(given, k) ** 2 * weight[k]!;
  }

  const z = new Float64Array(n);
  const d = new Float64Array(n);
  const q = new Float64Array(n);
  let iterations = 0;
  for (let rz = Infinity; residual > drive * tol * tol && iterations < 20 * n; iterations++) {
    const next = precondition(system, r, z);
    turn(d, z, next / rz);
    rz = next;
    residual = step(system, rz / multiply(system, d, q), d, q, phi, r);
  }
  return iterations;
}

/** Σ conductance · (potential difference)² over all edges: at 1 V, the capacitance per length over ε0. */
export function energy(nx: number, ny: number, gx: Float64Array, gy: Float64Array, phi: Float64Array): number {
  let sum = 0;
  for (let k = 0; k < nx * ny - 1; k++) sum += gx[k]! * (phi[k + 1]! - phi[k]!) ** 2;
  for (let k = 0; k < nx * (ny - 1); k++) sum += gy[k]! * (phi[k + nx]! - phi[k]!) ** 2;
  return sum;
}

function factorise(nx: number, gx: Float64Array, gy: Float64Array, fixed: Uint8Array): System {
  const n = fixed.length;
  const zeros = () => new Float64Array(n);
  const [east, north, diagonal, weight, pivot] = [zeros(), zeros(), zeros(), zeros(), zeros()];
  for (let k = nx; k < n - nx; k++) {
    if (fixed[k]) continue;
    if (!fixed[k + 1]) east[k] = gx[k]!;
    if (!fixed[k + nx]) north[k] = gy[k]!;
    diagonal[k] = gx[k - 1]! + gx[k]! + gy[k - nx]! + gy[k]!;
    weight[k] = 1 / diagonal[k]!;
    const west = east[k - 1]! * (east[k - 1]! + COMPENSATION * north[k - 1]!) * pivot[k - 1]!;
    const south = north[k - nx]! * (north[k - nx]! + COMPENSATION * east[k - nx]!) * pivot[k - nx]!;
    pivot[k] = 1 / (diagonal[k]! - west - south);
  }
  return { nx, east, north, diagonal, weight, pivot };
}

/** Solves the factor for r into z, forwards and back; answers r·z. */
function precondition({ nx, east, north, pivot }: System, r: Float64Array, z: Float64Array): number {
  const end = r.length - nx;
  for (let k = nx, west = 0; k < end; k++) {
    z[k] = west = (r[k]! + north[k - nx]! * z[k - nx]!) * pivot[k]! + east[k - 1]! * pivot[k]! * west;
  }
  let rz = 0;
  for (let k = end - 1, last = 0; k >= nx; k--) {
    z[k] = last = z[k]! + north[k]! * z[k + nx]! * pivot[k]! + east[k]! * pivot[k]! * last;
    rz += r[k]! * last;
  }
  return rz;
}

/** The next search direction: d = z + β·d. */
function turn(d: Float64Array, z: Float64Array, beta: number): void {
  for (let k = 0; k < d.length; k++) d[k] = z[k]! + beta * d[k]!;
}

/** q = A·d; answers d·q. */
function multiply({ nx, east, north, diagonal }: System, d: Float64Array, q: Float64Array): number {
  let dq = 0;
  for (let k = nx; k < d.length - nx; k++) {
    const around =
      east[k - 1]! * d[k - 1]! + east[k]! * d[k + 1]! + north[k - nx]! * d[k - nx]! + north[k]! * d[k + nx]!;
    q[k] = diagonal[k]! * d[k]! - around;
    dq += d[k]! * q[k]!;
  }
  return dq;
}

/** Goes α along d; answers the new residual's weighed square. */
function step({ weight }: System, alpha: number, d: Float64Array, q: Float64Array, phi: Float64Array, r: Float64Array) {
  let residual = 0;
  for (let k = 0; k < d.length; k++) {
    phi[k]! += alpha * d[k]!;
    r[k]! -= alpha * q[k]!;
    residual += r[k]! * r[k]! * weight[k]!;
  }
  return residual;
}
