// The solver's grid lines: finest at the copper's edges, where the field is singular, and growing geometrically away
// from them, so that far boundaries cost few nodes. No cell crosses the surface of a material.

import type { FdSection, Refinement } from "./section.js";

/** Key lines closer than this, in mm, are one. */
const SAME = 1e-7;
/** Steps of the grading integral in one cell. */
const STEPS = 8;

/** The factor by which neighbouring cells grow. */
export const GROWTH = 1.1;

export interface GridLines {
  xs: number[];
  ys: number[];
}

/** `scale` multiplies the finest cells; `split` divides every cell, for checks of convergence. */
export function gridOf(section: FdSection, growth = GROWTH, scale = 1, split = 1): GridLines {
  const { X, Y, full, xKeys, yKeys, xRefine, yRefine } = section;
  const scaled = (points: Refinement[]) => points.map(({ at, size }) => ({ at, size: size * scale }));
  return {
    xs: grade(full ? -X : 0, X, xKeys, scaled(xRefine), growth, Infinity, split),
    ys: grade(0, Y, yKeys, scaled(yRefine), growth, Infinity, split),
  };
}

/** Ascending lines from `lo` to `hi` through every key, no cell wider than `max`. */
export function grade(
  lo: number,
  hi: number,
  keys: readonly number[],
  refine: readonly Refinement[],
  growth: number,
  max = Infinity,
  split = 1,
): number[] {
  const spacing = (x: number) =>
    refine.reduce((least, { at, size }) => Math.min(least, size + (growth - 1) * Math.abs(x - at)), max);
  const lines = [lo];
  for (const key of keyLines(lo, hi, keys).slice(1)) lines.push(...fill(lines.at(-1)!, key, spacing));
  return lines.flatMap((x, i) => {
    const next = lines[i + 1];
    return next === undefined ? [x] : Array.from({ length: split }, (_, part) => x + ((next - x) * part) / split);
  });
}

function keyLines(lo: number, hi: number, keys: readonly number[]): number[] {
  const lines = [lo];
  for (const key of keys.toSorted((a, b) => a - b)) {
    if (key - lines.at(-1)! > SAME && hi - key > SAME) lines.push(key);
  }
  return [...lines, hi];
}

/** The lines after a, up to b, at equal steps of ∫ dx / spacing(x): each cell about as wide as is wanted there. */
function fill(a: number, b: number, spacing: (x: number) => number): number[] {
  const xs = [a];
  const sums = [0];
  let total = 0;
  for (let x = a; x < b; ) {
    const next = Math.min(b, x + spacing(x) / STEPS);
    // A step below the precision of x would be taken for ever.
    if (!(next > x)) throw new Error("The line’s dimensions differ too much in size for the field solver.");
    total += (next - x) / spacing((x + next) / 2);
    xs.push(next);
    sums.push(total);
    x = next;
  }
  const cells = Math.max(1, Math.ceil(total - 1e-9));
  const lines: number[] = [];
  for (let cell = 1, i = 1; cell < cells; cell++) {
    const wanted = (total * cell) / cells;
    while (sums[i]! < wanted) i++;
    const share = (wanted - sums[i - 1]!) / (sums[i]! - sums[i - 1]!);
    lines.push(xs[i - 1]! + share * (xs[i]! - xs[i - 1]!));
  }
  return [...lines, b];
}
