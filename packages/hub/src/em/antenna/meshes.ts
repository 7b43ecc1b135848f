// The two meshes that an antenna is solved on.

import { rounded } from "@gavrovesk/protocol/rounding";
import { messageOf } from "@gavrovesk/protocol/text";
import { type CheckContext, jobNotes, keepTets, keptTets, maxTetsFor, told, withoutStop } from "../check.js";
import { type EmJobAnswer, failedAs, meshTooLarge, type RunnableAntenna } from "../job.js";
import { finer } from "../models.js";
import { GB } from "../numbers.js";
import { ANTENNA_GB, antennaGb, antennaSeconds, FINE_RATIO, measuredRate, solveAntenna } from "./solve.js";

export interface SolvedMeshes {
  coarse: EmJobAnswer;
  /** Null where it doesn't fit in memory. */
  fine: EmJobAnswer | null;
  notes: string[];
}

export async function solveMeshes(model: RunnableAntenna, context: CheckContext): Promise<SolvedMeshes> {
  const { track, env, runsDir, limitBytes } = context;
  const most = maxTetsFor(limitBytes, ANTENNA_GB);
  const keptCoarse = await keptTets(env, runsDir, model);
  // Making it again would take half a minute.
  if (keptCoarse > most) throw meshTooLarge({ tets: keptCoarse, limit: most, need: antennaGb(keptCoarse) * GB });
  const keptFine = keptCoarse && (await keptTets(env, runsDir, finer(model)));
  const fineTets = (tets: number) => keptFine || Math.round(tets * FINE_RATIO);
  const expect = (tets: number) =>
    track.expect([
      ["coarse", tets > 0 ? antennaSeconds(model, tets) : null],
      ["fine", tets === 0 ? null : fineTets(tets) > most ? 0 : antennaSeconds(model, fineTets(tets))],
    ]);
  expect(keptCoarse);

  context.onStage("Antenna, coarser mesh");
  track.part("coarse");
  track.step("mesh");
  const follow = track.events({ mesh: "mesh", solve: "solve", farfield: "farfield" }, expect);
  const coarse = await solveAntenna(model, context, told("Coarser mesh", context, follow)).catch(
    async (error: unknown) => {
      if (failedAs(error, "too-large")) await keepTets(env, runsDir, model, Number(error.detail.tets));
      throw error;
    },
  );
  const notes = jobNotes("Coarser mesh", coarse.notes);
  const gb = antennaGb(fineTets(coarse.result.mesh.tets));
  if (gb > limitBytes / GB) {
    notes.push(
      `No second mesh, so no convergence check: it would need about ${rounded(gb, 1)} GB, over the ${rounded(limitBytes / GB, 1)} GB that a solve may take`,
    );
    track.keep("refine", "Not enough memory");
    return { coarse, fine: null, notes };
  }

  context.onStage("Antenna, finer mesh");
  track.part("fine");
  track.step("refine");
  try {
    const onEvent = told("Finer mesh", context, track.events({ mesh: "refine" }));
    const fine = await solveAntenna(finer(model), context, onEvent, measuredRate(coarse));
    return { coarse, fine, notes: [...notes, ...jobNotes("Finer mesh", fine.notes)] };
  } catch (error) {
    if (failedAs(error, "cancelled", "timeout")) throw error;
    notes.push(`No second mesh, so no convergence check: ${withoutStop(messageOf(error))}`);
    return { coarse, fine: null, notes };
  }
}
