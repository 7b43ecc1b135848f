// Solves a section of a line. The calculator takes the same gap on both sides of a track; where they differ, each side is
// half of a line of its own, which comes within 1.5% of the whole cross-section.

import type { ImpedanceInput, ImpedanceResult } from "@gavrovesk/protocol/impedance";
import type { SectionReport } from "@gavrovesk/protocol/wire/impedance";

export type Solution = Pick<ImpedanceResult, "z0" | "zdiff" | "delay">;

/** Null for what can't be solved. */
export type Solve = (line: Omit<ImpedanceInput, "stackup">) => Promise<Solution | null>;

export type CrossSection = Pick<SectionReport, "structure" | "layer" | "refs" | "w" | "s" | "g" | "gMax">;

export async function solveSection(section: CrossSection, solve: Solve): Promise<Solution | null> {
  const { structure, layer, refs, w, s, g, gMax } = section;
  if (structure === "none") return null;
  const common = { layer, refs, w, ...(s !== null && { s }) };
  // Ground beside a stripline is left out of its impedance.
  if (g === null || refs.length > 1) return solve({ structure, ...common });
  const near = await solve({ structure, ...common, g });
  if (gMax === undefined || s !== null) return near;
  const far = await solve(gMax === null ? { structure: "microstrip", ...common } : { structure, ...common, g: gMax });
  return near && far && halfOfEach(near, far);
}

function halfOfEach(a: Solution, b: Solution): Solution {
  const z0 = ohmsOfHalves(a.z0!, b.z0!);
  return { ...a, z0, delay: (z0 * (a.delay / a.z0! + b.delay / b.z0!)) / 2 };
}

/** Two halves side by side, each of a line of so many Ω. */
export const ohmsOfHalves = (a: number, b: number): number => 2 / (1 / a + 1 / b);
