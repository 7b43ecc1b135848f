// Refuses an antenna whose model can't be solved, and names the way out: how much of the board's copper round it is drawn
// in detail.

import type { BoardFile } from "@gavrovesk/kicad/board";
import { EM_DETAIL, type EmAntennaModel } from "@gavrovesk/kicad/em";
import { boxOf } from "@gavrovesk/kicad/geometry";
import { boxHolds } from "@gavrovesk/kicad/spatial";
import { grow } from "@gavrovesk/protocol/box";
import type { AntennaRequest } from "@gavrovesk/protocol/wire/em";
import { maxTetsFor, tooLarge } from "../check.js";
import { emLimitBytes, failedAs } from "../job.js";
import { type AntennaModel, antennaLabel, antennaModel } from "../models.js";
import { count } from "../numbers.js";
import { ANTENNA_GB, leastTets } from "./solve.js";

/** Refuses before drawing and meshing, which takes many minutes. `arm` is by how much the open arm is longer, in mm. */
export function solvableAntenna(board: BoardFile, request: AntennaRequest, arm?: number): AntennaModel {
  const model = antennaModel(board, request, arm);
  const { shapes, vertices } = model.stats;
  const [least, most] = [leastTets(vertices), mostTets()];
  if (least <= most) return model;
  const wayOut = smallerMargin(model, request, least, most);
  throw tooLarge(antennaLabel(request), `its ${count(shapes)} copper shapes`, { least, most, wayOut });
}

/** Adds the way out to a solve's failure for the size of its mesh. */
export function withWayOut(error: unknown, model: EmAntennaModel, request: AntennaRequest): unknown {
  if (!failedAs(error, "too-large")) return error;
  const { tets, limit } = error.detail;
  return new Error(`${error.message} ${smallerMargin(model, request, Number(tets), Number(limit))}`);
}

const mostTets = (): number => maxTetsFor(emLimitBytes(), ANTENNA_GB);

function cornersWithin({ copper, extent }: EmAntennaModel, margin: number): number {
  const box = grow(extent, margin);
  const corners = copper.flatMap(({ outer, holes }) => [outer, ...holes].flat());
  return corners.filter((corner) => boxHolds(box, corner)).length;
}

/** The antenna's own mesh stays; what the board adds to it grows with the square of how far it reaches in the model. */
function smallerMargin(
  model: EmAntennaModel,
  { margin = EM_DETAIL }: AntennaRequest,
  tets: number,
  most: number,
): string {
  const alone = (tets * leastTets(cornersWithin(model, 0))) / leastTets(model.stats.vertices);
  if (alone >= most) return "Most of that is the antenna's own copper, so a smaller margin won't make it fit.";
  const reach = Math.min(margin, boardReach(model));
  const fits = Math.max(1, Math.floor(0.9 * reach * Math.sqrt((most - alone) / (tets - alone))));
  return `A margin of ${fits} mm is likely to fit: beyond it the board counts as one plate of ground.`;
}

/** How far the model's board goes beyond the antenna. */
function boardReach({ footprint, extent }: EmAntennaModel): number {
  const board = boxOf(footprint);
  return Math.max(extent.x1 - board.x1, extent.y1 - board.y1, board.x2 - extent.x2, board.y2 - extent.y2);
}
