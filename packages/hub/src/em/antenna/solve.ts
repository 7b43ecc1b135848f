// One solve of an antenna, and what it takes in memory and time.

import { antennaPort } from "@gavrovesk/kicad/em";
import { rounded } from "@gavrovesk/protocol/rounding";
import { type CheckContext, type MemoryLine, neededGb, solveWithin } from "../check.js";
import type { EmEvent, EmJobAnswer, RunnableAntenna, SweepResult } from "../job.js";
import { GB, level } from "../numbers.js";
import { withoutPorts } from "../ports.js";
import { mismatchOf } from "../response.js";

/** A little over what solves of 16,000 to 55,000 tetrahedra took. */
export const ANTENNA_GB: MemoryLine = { base: 0.95, perKtet: 0.095 };
/** What real meshes had, for so many corners of the copper. */
export const leastTets = (corners: number): number => 5_000 + 12 * corners;
/** Until both are meshed, the finer mesh is taken to have so many times the coarser's tetrahedra. */
export const FINE_RATIO = 1.3;
const SECONDS = { perRun: 10, perFrequencyAndKtet: 0.35 };

export const antennaGb = (tets: number): number => neededGb(ANTENNA_GB, tets);

/**
 * How long the same meshes take once more. The solver may have compiled itself in the first solve, for minutes: a
 * coarse mesh alone takes no longer than the finer one.
 */
export const secondsAgain = (coarse: number, fine: number | null): number =>
  fine === null ? coarse : Math.min(coarse, fine) + fine;

/** The far field's frequency is solved besides the band's points. */
export const antennaSeconds = ({ band }: RunnableAntenna, tets: number): number =>
  SECONDS.perRun + ((band.points + 1) * SECONDS.perFrequencyAndKtet * tets) / 1000;

/**
 * The GB for each thousand tetrahedra that a solve really took, all included; never more than the general line gives.
 */
export function measuredRate({ peak, result: { mesh } }: EmJobAnswer): number | null {
  return peak > 0 && mesh.tets > 0 ? Math.min(peak / GB, antennaGb(mesh.tets)) / (mesh.tets / 1000) : null;
}

export async function solveAntenna(
  model: RunnableAntenna,
  context: CheckContext,
  onEvent: (event: EmEvent) => void,
  rate: number | null = null,
): Promise<EmJobAnswer> {
  const line = rate ? { base: 0, perKtet: rate } : ANTENNA_GB;
  const job = await solveWithin(model, context, line, onEvent, leastTets(model.stats.vertices));
  return { ...job, result: withoutPort(job.result, model) };
}

/** Also what of the far field hangs on the match. */
export function withoutPort(result: SweepResult, { ports }: Pick<RunnableAntenna, "ports">): SweepResult {
  const bare = withoutPorts(result, ports.map(antennaPort));
  const { farfield } = result;
  const s11 = farfield && bare.S[0]![0]![bare.freq.indexOf(farfield.f)];
  if (!s11) return bare;
  const { peak, efficiency } = farfield;
  const mismatch = mismatchOf(level(s11));
  return {
    ...bare,
    farfield: {
      ...farfield,
      peak: { ...peak, realized: rounded(peak.gain - mismatch, 2) },
      efficiency: efficiency && { ...efficiency, total: efficiency.radiation * 10 ** (-mismatch / 10) },
    },
  };
}
