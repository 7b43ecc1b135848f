// The field solves of the layout rules. One takes about half a second of the calling thread, so none is made twice.

import type { ImpedanceInput, LineStructure, MaskCoat } from "@gavrovesk/protocol/impedance";
import type { CalcLayer } from "@gavrovesk/protocol/stackup";
import { calc } from "@gavrovesk/tline/calc";

export interface LineSection extends Pick<ImpedanceInput, "structure" | "layer" | "refs" | "w" | "s" | "g"> {
  stackup: { layers: readonly CalcLayer[] };
  /** Over an outer layer. */
  mask?: MaskCoat | undefined;
}

export type Solved = [section: string, ohms: number | null];

/** Each thread has its own: whoever starts a job that solves hands it these, and takes the job's back. */
export const SOLVED = new Map<string, number | null>();

/** A board with seven pairs beside ragged pours has 300. */
const KEPT = 1000;

/** In Ω, a pair's differential impedance; null for a section that the calculator refuses. */
export function solve(section: LineSection): number | null {
  const { structure, stackup, layer, w, s, g, refs, mask } = section;
  const key = JSON.stringify([structure, stackup.layers, layer, w, s, g, refs, mask]);
  if (!SOLVED.has(key)) takeSolved([[key, impedanceOf(section)]]);
  return SOLVED.get(key) ?? null;
}

/** Keeps solves, such as another thread's; the oldest ones give way. */
export function takeSolved(solved: Iterable<Solved>): void {
  for (const [key, ohms] of solved) {
    if (SOLVED.has(key)) continue;
    if (SOLVED.size > KEPT) SOLVED.delete(SOLVED.keys().next().value!);
    SOLVED.set(key, ohms);
  }
}

export function structureOf(line: { inner: boolean; coplanar: boolean; pair: boolean }): LineStructure {
  const single = line.inner ? "stripline" : line.coplanar ? "cpwg" : "microstrip";
  return line.pair ? `diff-${single}` : single;
}

function impedanceOf(section: LineSection): number | null {
  try {
    const { zdiff, z0 } = calc(section);
    return zdiff ?? z0;
  } catch {
    // dimensions that make no line, or a layer that the stackup lacks
    return null;
  }
}
