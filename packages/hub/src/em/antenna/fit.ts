// How much of the board round an antenna its model takes in, so that the solve fits in memory and ends soon. Its ground is
// part of the antenna, so that is as much as can be.

import { type EmAntennaModel, quarterWave } from "@gavrovesk/kicad/em";
import type { AntennaRequest } from "@gavrovesk/protocol/wire/em";
import { maxTetsFor } from "../check.js";
import { failedAs } from "../job.js";
import { antennaLabel } from "../models.js";
import { count, mm } from "../numbers.js";
import { ANTENNA_GB } from "./solve.js";

type Sized = Pick<EmAntennaModel, "stats">;

/** A mesh's tetrahedra: so many, and so many for each corner of the copper. Real meshes had the least at least. */
const TETS = { least: { base: 5_000, corner: 12 }, usual: { base: 20_000, corner: 18 } };
/** Both meshes of so many are solved in about four minutes on four cores. */
const SOON = 45_000;
/** In quarters of a wave, as the margins below: how much of the board a model takes in by itself. */
export const OWN_MARGIN = 2;
/** With less than the last the board no longer stands for the whole. */
const MARGINS = [OWN_MARGIN, 1.5, 1];

/**
 * The model of a request, cut smaller where it must be: `notes` then says so, and `request` has the margin. Drawing and
 * meshing a model that can't be solved takes many minutes.
 */
export async function withinMemory<Request extends AntennaRequest, Built extends { model: Sized }>(
  request: Request,
  limitBytes: number,
  build: (request: Request) => Promise<Built>,
): Promise<Built & { request: Request; notes: string[] }> {
  const most = maxTetsFor(limitBytes, ANTENNA_GB);
  const quarter = quarterWave(request.sweep.start);
  const margins = request.margin === undefined ? MARGINS.map((quarters) => quarters * quarter) : [request.margin];
  let [margin] = margins as [number];
  let built = { ...(await build(request)), request, notes: [] as string[] };
  for (const less of margins.slice(1)) {
    if (tetsOf(built.model, "usual") <= Math.min(most, SOON)) break;
    const cut = `The board is modeled up to ${mm(less)} from the antenna: with more of it a solve takes over four minutes, or more memory than Vesk gives it. A larger margin has it all the same, up to ${mm(margins[0]!)}`;
    margin = less;
    const sized = { ...request, margin };
    built = { ...(await build(sized)), request: sized, notes: [] };
    // A small board may still be in it whole.
    if (built.model.stats.cutAt !== undefined) built.notes.push(cut);
  }
  const least = tetsOf(built.model, "least");
  if (least <= most) return built;
  throw new Error(
    `The model of ${antennaLabel(request)} is too large to solve: its ${count(built.model.stats.shapes)} copper shapes would take over ${count(least)} tetrahedra, and ${count(most)} fit in Vesk's memory limit for a solve. ${smaller(margin, tetsOf(built.model, "usual"), most)}`,
  );
}

/** Adds the way out to a solve's failure for the size of its mesh. */
export function withWayOut(error: unknown, { margin, sweep }: AntennaRequest): unknown {
  if (!failedAs(error, "too-large")) return error;
  const { tets, limit } = error.detail;
  const from = margin ?? OWN_MARGIN * quarterWave(sweep.start);
  return new Error(`${error.message} ${smaller(from, Number(tets), Number(limit))}`);
}

const tetsOf = ({ stats }: Sized, how: keyof typeof TETS): number => TETS[how].base + TETS[how].corner * stats.vertices;

/** The board in the model, and with it the mesh, grows with the margin's square. */
function smaller(margin: number, tets: number, most: number): string {
  const fits = Math.max(1, Math.floor(0.9 * margin * Math.sqrt(most / tets)));
  return `A margin of ${fits} mm is likely to fit; the resonance then moves by some percent, since the ground that it cuts off is part of the antenna.`;
}
