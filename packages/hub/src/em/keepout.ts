// The rule area that keeps vias and poured copper away from an antenna. It ends at the feed pad on the side that the
// antenna is fed from, since the port and a shorting stub need the ground there.

import { type BoardFile, copperLayers } from "@gavrovesk/kicad/board";
import { type EmAntennaModel, emToBoard, findPad } from "@gavrovesk/kicad/em";
import { boxOf, ruleAreas } from "@gavrovesk/kicad/geometry";
import type { Box } from "@gavrovesk/protocol/box";
import type { Point } from "@gavrovesk/protocol/point";
import { rounded } from "@gavrovesk/protocol/rounding";
import type { AntennaRequest, AntennaResult, KeepoutProposal } from "@gavrovesk/protocol/wire/em";
import { nameOf } from "./view.js";

/** IPC-7351's courtyard excess, in mm. */
export const KEEPOUT_MARGIN = 0.25;
const SMALLEST = 0.1;

/** The 2.4 GHz ISM band, for an antenna of which nothing is known. */
const USUAL = { sweep: { start: 2.2e9, stop: 2.7e9 }, band: { start: 2.4e9, stop: 2.4835e9 } };

/** Null when no area is left beside the feed. */
export function antennaKeepout(board: BoardFile, model: EmAntennaModel): KeepoutProposal | null {
  const extent = boardExtent(model);
  const m = KEEPOUT_MARGIN;
  const grown = { x1: extent.x1 - m, y1: extent.y1 - m, x2: extent.x2 + m, y2: extent.y2 + m };
  const { x1, y1, x2, y2 } = endedAtFeed(grown, board, model);
  if (!(x2 - x1 > SMALLEST && y2 - y1 > SMALLEST)) return null;
  const corner = (x: number, y: number): Point => [rounded(x, 3), rounded(y, 3)];
  const outline = [corner(x1, y1), corner(x2, y1), corner(x2, y2), corner(x1, y2)];
  const name = keepoutName(nameOf(model.antenna));
  const layers = copperLayers(board.layers.copper);
  return {
    name,
    layers,
    margin: KEEPOUT_MARGIN,
    outline,
    exists: ruleAreas(board).some((area) => area.name === name),
    op: { op: "rule_area", name, layers, rules: { tracks: "allowed", pads: "allowed" }, points: outline },
  };
}

export function keepoutName(antenna: string): string {
  const safe = antenna.replace(/[^A-Za-z0-9_.+-]+/g, "_").replace(/^_+|_+$/g, "");
  return `KO_${safe.slice(0, 37) || "ANT"}`;
}

/** For an antenna without a setup: as it was analysed last. */
export function antennaAloneRequest(
  antenna: { footprint: string } | { net: string },
  last: AntennaResult | null,
): AntennaRequest {
  const { sweep, band } = last ?? USUAL;
  return { kind: "antenna", ...antenna, ...(last && { feed: last.feed }), sweep, band };
}

/** The box of the antenna's own copper, on the board. */
export function boardExtent(model: Pick<EmAntennaModel, "origin" | "extent">): Box {
  const { x1, y1, x2, y2 } = model.extent;
  return boxOf([emToBoard(model, [x1, y2]), emToBoard(model, [x2, y1])]);
}

/** The direction in which an arm grows, on the board, whose y runs the other way. */
export const armAlong = ({ along: [x, y] }: { along: Point }): Point => [rounded(x, 3), rounded(-y, 3)];

function endedAtFeed(box: Box, board: BoardFile, model: EmAntennaModel): Box {
  const pad = findPad(board, model.feed)?.pad;
  if (!pad) return box;
  const [port] = model.ports;
  const [ax, ay] = emToBoard(model, port.at);
  // Square to the port's edge, and from the box's centre towards the port
  let [nx, ny] = [port.along[1], port.along[0]];
  if ((ax - (box.x1 + box.x2) / 2) * nx + (ay - (box.y1 + box.y2) / 2) * ny < 0) [nx, ny] = [-nx, -ny];
  const turn = (pad.angle * Math.PI) / 180;
  const [cos, sin] = [Math.abs(Math.cos(turn)), Math.abs(Math.sin(turn))];
  const [[x, y], [w, h]] = [pad.at, pad.size];
  const [halfX, halfY] = [(cos * w + sin * h) / 2, (sin * w + cos * h) / 2];
  if (Math.abs(nx) >= Math.abs(ny))
    return nx > 0 ? { ...box, x2: Math.min(box.x2, x - halfX) } : { ...box, x1: Math.max(box.x1, x + halfX) };
  return ny > 0 ? { ...box, y2: Math.min(box.y2, y - halfY) } : { ...box, y1: Math.max(box.y1, y + halfY) };
}
