// How much of the board's copper is drawn in detail round an antenna: as much as a solve has memory for.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { EmModelError } from "@gavrovesk/kicad/em";
import type { AntennaRequest } from "@gavrovesk/protocol/wire/em";
import { isTooLarge, maxTetsFor, tooLarge } from "../check.js";
import { emLimitBytes } from "../job.js";
import { type AntennaModel, antennaLabel, antennaModel } from "../models.js";
import { count } from "../numbers.js";
import { openAntenna } from "./open.js";
import { ANTENNA_GB, leastTets } from "./solve.js";

/** The margins, in mm, where the usual one is too much. A mesh hardly shrinks between them. */
const NARROWER = [2, 1];

/** A margin that somebody asked for stands. */
const detailsOf = <Request extends AntennaRequest>(request: Request): Request[] =>
  request.margin === undefined ? [request, ...NARROWER.map((margin) => ({ ...request, margin }))] : [request];

/** Draws less and less of the board in detail until the mesh fits in memory, and notes it. */
export async function withDetailThatFits<Request extends AntennaRequest, Result extends { notes: string[] }>(
  request: Request,
  solve: (request: Request) => Promise<Result>,
): Promise<Result> {
  const noted = async (each: Request) => {
    const result = await solve(each);
    if (each.margin !== request.margin) result.notes.push(detailNote(each.margin));
    return result;
  };
  const wider = detailsOf(request);
  const last = wider.pop()!;
  for (const each of wider) {
    try {
      return await noted(each);
    } catch (error) {
      if (!isTooLarge(error)) throw error;
    }
  }
  return noted(last).catch((error: unknown) => {
    throw withWayOut(error, request);
  });
}

/** Refuses before drawing and meshing, which takes many minutes. `arm` is by how much the open arm is longer, in mm. */
export function solvableAntenna(board: BoardFile, request: AntennaRequest, arm?: number): AntennaModel {
  const model = antennaModel(board, request, arm);
  const open = openAntenna(board, model);
  if (open) throw new EmModelError(`${open.text}.`, open.code);
  return ofSolvableSize(model, request);
}

function ofSolvableSize(model: AntennaModel, request: AntennaRequest): AntennaModel {
  const { shapes, vertices } = model.stats;
  const [least, most] = [leastTets(vertices), mostTets()];
  if (least <= most) return model;
  throw tooLarge(antennaLabel(request), `its ${count(shapes)} copper shapes`, { least, most });
}

/** As it will be solved, by its copper's corners. */
export function plannedAntenna(board: BoardFile, request: AntennaRequest): AntennaModel {
  const wider = detailsOf(request);
  const last = wider.pop()!;
  for (const each of wider) {
    const model = antennaModel(board, each);
    if (leastTets(model.stats.vertices) <= mostTets()) return model;
  }
  try {
    return ofSolvableSize(antennaModel(board, last), last);
  } catch (error) {
    throw withWayOut(error, request);
  }
}

/** For a result whose request had another margin than was asked for. */
export const detailNote = (margin: number | undefined): string =>
  `The board's copper is drawn in detail only ${margin} mm round the antenna: with more, the mesh did not fit in Vesk's memory limit for a solve`;

const mostTets = (): number => maxTetsFor(emLimitBytes(), ANTENNA_GB);

/** By what was asked for: the last try has a margin of its own. */
function withWayOut(error: unknown, { margin }: AntennaRequest): unknown {
  if (!isTooLarge(error)) return error;
  const wayOut =
    margin === undefined
      ? "Most of that is the antenna's own copper, so a smaller margin won't make it fit."
      : "Without a margin, as much of the board is drawn in detail as fits.";
  return new Error(`${error.message} ${wayOut}`);
}
