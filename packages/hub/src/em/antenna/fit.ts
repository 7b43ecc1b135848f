// How much of the board round an antenna its model takes in, so that the solve fits in memory and ends soon. Its ground is
// part of the antenna, so that is as much as can be. All that draws or solves an antenna takes its model from here.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { type EmAntennaModel, quarterWave } from "@gavrovesk/kicad/em";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { grow } from "@gavrovesk/protocol/box";
import type { AntennaRequest } from "@gavrovesk/protocol/wire/em";
import { maxTetsFor, tooLarge } from "../check.js";
import { emLimitBytes, failedAs } from "../job.js";
import { type AntennaModel, antennaLabel, antennaModel } from "../models.js";
import { count, mm } from "../numbers.js";
import { ANTENNA_GB } from "./solve.js";

export interface FittedAntenna {
  model: AntennaModel;
  /** How far from the antenna the board is modeled, in mm. */
  margin: number;
  /** Says when the board was cut without being asked to. */
  notes: string[];
}

/** A mesh's tetrahedra: so many, and so many for each corner of the copper. Real meshes had the least at least. */
const TETS = { least: { base: 5_000, corner: 12 }, usual: { base: 20_000, corner: 18 } };
/** Such a mesh and the finer one are solved in about four minutes on four cores. */
const SOON = 40_000;
/** In quarters of a wave, as the margins below: how much of the board a model takes in by itself. */
export const OWN_MARGIN = 2;
/** Where that is too much. With less than the last the board no longer stands for the whole. */
const SMALLER = [1.5, 1];

/** `arm` is by how much the antenna's open arm is longer than on the board, in mm. */
export function fittedAntenna(board: BoardFile, request: AntennaRequest, arm?: number): FittedAntenna {
  const model = antennaModel(board, request, arm);
  const quarter = quarterWave(request.sweep.start);
  const own = request.margin ?? OWN_MARGIN * quarter;
  const most = Math.min(mostTets(), SOON);
  const fits = (corners: number) => tetsOf(corners, "usual") <= most;
  if (request.margin !== undefined || fits(model.stats.vertices)) return { model, margin: own, notes: [] };
  const smaller = SMALLER.map((quarters) => quarters * quarter);
  const margin = smaller.find((each) => fits(cornersWithin(model, each))) ?? smaller.at(-1)!;
  const cut = antennaModel(board, { ...request, margin }, arm);
  const note = `The board is modeled up to ${mm(margin)} from the antenna: with more of it a solve takes over four minutes, or more memory than Vesk gives it. A larger margin has it all the same, up to ${mm(own)}`;
  // A small board may still be in it whole.
  return { model: cut, margin, notes: cut.stats.cutAt === undefined ? [] : [note] };
}

/** Refuses a model that can't be solved: drawing and meshing it takes many minutes. */
export function solvableAntenna(board: BoardFile, request: AntennaRequest, arm?: number): FittedAntenna {
  const fitted = fittedAntenna(board, request, arm);
  const { shapes, vertices } = fitted.model.stats;
  const [least, most] = [tetsOf(vertices, "least"), mostTets()];
  if (least <= most) return fitted;
  const wayOut = smallerMargin(fitted.model, fitted.margin, tetsOf(vertices, "usual"), most);
  throw tooLarge(antennaLabel(request), `its ${count(shapes)} copper shapes`, { least, most, wayOut });
}

/** Adds the way out to a solve's failure for the size of its mesh. */
export function withWayOut(error: unknown, { model, margin }: Pick<FittedAntenna, "model" | "margin">): unknown {
  if (!failedAs(error, "too-large")) return error;
  const { tets, limit } = error.detail;
  return new Error(`${error.message} ${smallerMargin(model, margin, Number(tets), Number(limit))}`);
}

const mostTets = (): number => maxTetsFor(emLimitBytes(), ANTENNA_GB);

const tetsOf = (corners: number, how: keyof typeof TETS): number => TETS[how].base + TETS[how].corner * corners;

function cornersWithin({ copper, extent }: EmAntennaModel, margin: number): number {
  const box = grow(extent, margin);
  const corners = copper.flatMap(({ outer, holes }) => [outer, ...holes].flat());
  return corners.filter((corner) => boxHolds(box, corner)).length;
}

/** The antenna's own mesh stays; what the board adds to it grows with the square of how far it reaches in the model. */
function smallerMargin(model: EmAntennaModel, margin: number, tets: number, most: number): string {
  const alone = (tets * tetsOf(cornersWithin(model, 0), "least")) / tetsOf(model.stats.vertices, "least");
  if (alone >= most) return "Most of that is the antenna's own copper, so a smaller margin won't make it fit.";
  const reach = Math.min(margin, boardReach(model));
  const fits = Math.max(1, Math.floor(0.9 * reach * Math.sqrt((most - alone) / (tets - alone))));
  return `A margin of ${fits} mm is likely to fit; the resonance then moves by some percent, since the ground that it cuts off is part of the antenna.`;
}

/** How far the model's board goes beyond the antenna. */
function boardReach({ footprint, extent }: EmAntennaModel): number {
  const board = boxOf(footprint);
  return Math.max(extent.x1 - board.x1, extent.y1 - board.y1, board.x2 - extent.x2, board.y2 - extent.y2);
}
