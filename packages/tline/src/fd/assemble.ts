// Laplace's equation on a grid as a net of conductances (the finite-volume form), with the nodes whose potential is
// given. Node (i, j) is number j·nx + i, and a cell bears the number of its lower left node.

import type { GridLines } from "./grid.js";
import type { FdSection } from "./section.js";

/** A grid line this near to a conductor's surface, in mm, lies on it. */
const ON = 1e-9;

/** "even" and "odd" are the modes of a pair. */
export type FdMode = "single" | "even" | "odd";

/** From each node to its neighbour at the next larger x and y, in units of ε0; 0 where it has none. */
export interface Conductances {
  gx: Float64Array;
  gy: Float64Array;
}

export interface FdGrid extends GridLines {
  nx: number;
  ny: number;
  /** 1 where the potential is given. */
  fixed: Uint8Array;
  /** In volts. */
  phi: Float64Array;
  diel: Conductances;
}

export function assemble(section: FdSection, mode: FdMode, { xs, ys }: GridLines): FdGrid {
  const nx = xs.length;
  const ny = ys.length;
  const fixed = new Uint8Array(nx * ny).fill(1, 0, nx).fill(1, nx * (ny - 1));
  const phi = new Float64Array(nx * ny);
  // A free first column has no edge to its west, so no field crosses it: the magnetic wall of a symmetric mode.
  const electricWall = section.full || mode === "odd";
  for (let row = 0; row < nx * ny; row += nx) {
    fixed[row + nx - 1] = 1;
    if (electricWall) fixed[row] = 1;
  }
  const volts = { signal: 1, mirror: mode === "odd" ? -1 : 1, ground: 0 };
  for (const { box, role } of section.conductors) {
    const [i0, i1] = within(xs, box.x0, box.x1);
    const [j0, j1] = within(ys, box.y0, box.y1);
    for (let j = j0; j <= j1; j++) {
      fixed.fill(1, j * nx + i0, j * nx + i1 + 1);
      phi.fill(volts[role], j * nx + i0, j * nx + i1 + 1);
    }
  }
  return { xs, ys, nx, ny, fixed, phi, diel: conductances(xs, ys, permittivities(section, xs, ys)) };
}

/** `er` holds each cell's permittivity; null is air. Each cell gives half of its breadth to each of its four edges. */
export function conductances(xs: readonly number[], ys: readonly number[], er: Float64Array | null): Conductances {
  const nx = xs.length;
  const gx = new Float64Array(nx * ys.length);
  const gy = new Float64Array(nx * ys.length);
  for (let j = 0; j < ys.length - 1; j++) {
    const height = ys[j + 1]! - ys[j]!;
    for (let i = 0, k = j * nx; i < nx - 1; i++, k++) {
      const aspect = height / (xs[i + 1]! - xs[i]!);
      const half = (er ? er[k]! : 1) / 2;
      gx[k]! += half * aspect;
      gx[k + nx]! += half * aspect;
      gy[k]! += half / aspect;
      gy[k + 1]! += half / aspect;
    }
  }
  return { gx, gy };
}

/** The first and the last index of the lines from `lo` to `hi`. */
export function within(lines: readonly number[], lo: number, hi: number): [number, number] {
  return [lines.findIndex((at) => at >= lo - ON), lines.findLastIndex((at) => at <= hi + ON)];
}

/** Each cell takes the material at its centre. */
function permittivities({ slabs, mask }: FdSection, xs: readonly number[], ys: readonly number[]): Float64Array {
  const nx = xs.length;
  const er = new Float64Array(nx * ys.length);
  for (let j = 0; j < ys.length - 1; j++) {
    const y = (ys[j]! + ys[j + 1]!) / 2;
    const holds = ({ y0, y1 }: { y0: number; y1: number }) => y > y0 && y < y1;
    const slab = slabs.find(holds);
    er.fill(slab?.er ?? 1, j * nx, (j + 1) * nx);
    if (slab || !mask) continue;
    for (const { x0, x1 } of mask.boxes.filter(holds)) {
      for (let i = 0; i < nx - 1; i++) {
        const x = (xs[i]! + xs[i + 1]!) / 2;
        if (x > x0 && x < x1) er[j * nx + i] = mask.er;
      }
    }
  }
  return er;
}
