// Solves a section of a line. The calculator takes the same gap on both sides of a track or a pair; where they differ,
// each side is half of a line of its own, which comes within 2% of the whole cross-section.

import type { ImpedanceInput, ImpedanceResult } from "@gavrovesk/protocol/impedance";
import type { SectionReport } from "@gavrovesk/protocol/wire/impedance";

export type Solution = Pick<ImpedanceResult, "z0" | "zdiff" | "delay">;

type Line = Omit<ImpedanceInput, "stackup">;

/** Null for what can't be solved. */
export type Solve = (line: Line) => Promise<Solution | null>;

export type CrossSection = Pick<SectionReport, "structure" | "layer" | "refs" | "w" | "s" | "g" | "gMax">;

export async function solveSection(section: CrossSection, solve: Solve): Promise<Solution | null> {
  const [near, far] = linesOf(section);
  const solved = near ? await solve(near) : null;
  if (!solved || !far) return solved;
  const other = await solve(far);
  return other && halfOfEach(solved, other);
}

/** The same where each line's Ω are had at once. */
export function ohmsOfSection(section: CrossSection, ohmsOf: (line: Line) => number | null): number | null {
  const [near = null, far] = linesOf(section).map(ohmsOf);
  return near === null || far === undefined ? near : far && ohmsOfHalves(near, far);
}

/** What there is to solve of a section: itself, or a line for each of its two sides. */
function linesOf({ structure, layer, refs, w, s, g, gMax }: CrossSection): Line[] {
  if (structure === "none") return [];
  const common = { layer, refs, w, ...(s !== null && { s }) };
  if (g === null) return [{ structure, ...common }];
  const near = { structure, ...common, g };
  if (gMax === undefined) return [near];
  const bare = refs.length > 1 ? structure : s === null ? "microstrip" : "diff-microstrip";
  return [near, gMax === null ? { structure: bare, ...common } : { structure, ...common, g: gMax }];
}

function halfOfEach(a: Solution, b: Solution): Solution {
  const [one, other] = [a, b].map(({ z0, zdiff }) => (z0 ?? zdiff)!) as [number, number];
  const z = ohmsOfHalves(one, other);
  const delay = (z * (a.delay / one + b.delay / other)) / 2;
  return a.z0 === null ? { z0: null, zdiff: z, delay } : { z0: z, zdiff: null, delay };
}

/** Two halves side by side, each of a line of so many Ω. */
const ohmsOfHalves = (a: number, b: number): number => 2 / (1 / a + 1 / b);
