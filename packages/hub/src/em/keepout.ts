// The rule area that keeps vias and poured copper away from an antenna. One drawn in copper has it as far as they
// detune it, out to the board's edge; how much one in a part's body needs free, only its maker says. On the side that
// the antenna is fed from it ends where the ground under the feed line does, or else at the feed pad: the port and a
// shorting stub need the ground there.

import { type BoardFile, copperLayers, expandLayers } from "@gavrovesk/kicad/board";
import { armNetAt, coveredCells, type EmAntennaModel, emToBoard, findPad } from "@gavrovesk/kicad/em";
import { boxOf, type RuleArea, ruleAreas } from "@gavrovesk/kicad/geometry";
import { type Box, boxCorners, boxesMeet, grow } from "@gavrovesk/protocol/box";
import { isGround } from "@gavrovesk/protocol/kicad/nets";
import { unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { rounded } from "@gavrovesk/protocol/rounding";
import type { AntennaRequest, AntennaResult, KeepoutProposal } from "@gavrovesk/protocol/wire/em";
import { DETUNES, drawnKeepout, ENOUGH, keepoutIn, printedKeepout, printedRoom } from "../layout/slots/printed.js";
import { type PastGround, pastGround } from "./keepout/ground.js";
import { nameOf } from "./view.js";

/** Round a part's pads, and an arm where that runs over the ground: IPC-7351's courtyard excess, in mm. */
const CLOSE = 0.25;
const SMALLEST = 0.1;
/** The ground that a feed line needs on both its sides, in heights over it. */
const LINE_REACH = 3;
/** In mm. A line crosses a slanting edge over its own width, which is no arm over the ground. */
const SLANT = 0.5;
/** How closely other areas are looked at, in mm. */
const CELL = 0.1;

/** The 2.4 GHz ISM band, for an antenna of which nothing is known. */
export const USUAL = { sweep: { start: 2.2e9, stop: 2.7e9 }, band: { start: 2.4e9, stop: 2.4835e9 } };

/** Null when no area is left beside the feed. */
export function antennaKeepout(board: BoardFile, model: EmAntennaModel): KeepoutProposal | null {
  const part = "footprint" in model.antenna ? board.footprint(model.antenna.footprint) : null;
  const printed = part && printedRoom(board, part);
  const { corners, margin } =
    printed?.fed.length === 1
      ? { corners: boxCorners(drawnKeepout(board, printed)), margin: DETUNES }
      : roundAntenna(board, model, DETUNES);
  const { x1, y1, x2, y2 } = boxOf(corners);
  if (!(x2 - x1 > SMALLEST && y2 - y1 > SMALLEST)) return null;
  const outline = corners.map(([x, y]): Point => [rounded(x, 3), rounded(y, 3)]);
  const name = keepoutName(nameOf(model.antenna));
  const layers = copperLayers(board.layers.copper);
  const areas = ruleAreas(board);
  const isNamed = areas.some((area) => area.name === name);
  const others = isNamed ? null : areasThatKeep(areas, roundAntenna(board, model, ENOUGH).corners, layers);
  return {
    name,
    layers,
    margin,
    outline,
    exists: isNamed || others !== null,
    ...(others && { others: unique(others.flatMap((area) => area.name || [])) }),
    op: { op: "rule_area", name, layers, rules: { tracks: "allowed", pads: "allowed" }, points: outline },
  };
}

/**
 * The one area, or else all that together keep vias and pours out of all of an outline; null where they leave some
 * open.
 */
function areasThatKeep(areas: readonly RuleArea[], outline: Point[], layers: readonly string[]): RuleArea[] | null {
  const box = boxOf(outline);
  const cellsOf = (rings: Point[][]) =>
    coveredCells(
      box,
      CELL,
      rings.map((outer) => ({ outer, holes: [] })),
    );
  const wanted = cellsOf([outline]);
  const isFilled = (some: readonly RuleArea[]) => {
    const cells = cellsOf(some.map(({ points }) => points));
    return wanted.every((column, i) => column.every((cell, j) => cell <= cells[i]![j]!));
  };
  const keepAll = (some: readonly RuleArea[]) =>
    layers.every((layer) => {
      const there = some.filter((area) => expandLayers(area.layers).includes(layer));
      return isFilled(there.filter(({ no }) => no.vias)) && isFilled(there.filter(({ no }) => no.pour));
    });
  const near = areas.filter((area) => boxesMeet(area.box, box));
  return [...near.map((area) => [area]), near].find(keepAll) ?? null;
}

export function keepoutName(antenna: string): string {
  const safe = antenna.replace(/[^A-Za-z0-9_.+-]+/g, "_").replace(/^_+|_+$/g, "");
  return `KO_${safe.slice(0, 37) || "ANT"}`;
}

/**
 * A part of the board as an antenna: its net in its place, where the part is only pads at the foot of an arm in tracks.
 */
export function antennaAt(board: BoardFile, ref: string): { footprint: string } | { net: string } {
  const net = board.footprint(ref) && armNetAt(board, ref, { ground: isGround, band: USUAL.sweep });
  return net ? { net } : { footprint: ref };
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

function roundAntenna(board: BoardFile, model: EmAntennaModel, reach: number): { corners: Point[]; margin: number } {
  const part = "footprint" in model.antenna ? board.footprint(model.antenna.footprint) : null;
  const printed = part && printedKeepout(board, part, reach);
  if (printed) return { corners: boxCorners(printed), margin: reach };
  const margin = part ? CLOSE : reach;
  const past = pastGround(board, model);
  if (past) return { corners: besideLine(board, past, model, margin), margin };
  const [free, least] = [margin, CLOSE].map((by) => endedAtFeed(grow(boardExtent(model), by), board, model));
  return { corners: boxCorners(keepoutIn(board, free!, least!)), margin };
}

/**
 * Up to the ground's edge; where an arm comes back over the ground, that is cleared too, but for the ground of the
 * line.
 */
function besideLine(
  board: BoardFile,
  { antenna, line, side, edge }: PastGround,
  { ports: [port] }: EmAntennaModel,
  margin: number,
): Point[] {
  const box = grow(antenna, CLOSE);
  const free = keepoutIn(board, { ...grow(antenna, margin), [side]: edge }, { ...box, [side]: edge });
  const isLast = side === "x2" || side === "y2";
  if ((antenna[side] - edge) * (isLast ? 1 : -1) < SLANT) return boxCorners(free);
  const kept = grow(line, LINE_REACH * Math.abs(port.top - port.bottom));
  const upright = side === "y1" || side === "y2";
  // Along the fed side, and away from it
  const [low, high] = upright ? [box.x1, box.x2] : [box.y1, box.y2];
  const [from, to] = upright ? [kept.x1, kept.x2] : [kept.y1, kept.y2];
  const [first, last] = upright ? [free.x1, free.x2] : [free.y1, free.y2];
  const far = free[({ x1: "x2", x2: "x1", y1: "y2", y2: "y1" } as const)[side]];
  const near = box[side];
  const corners: Point[] = [
    [first, far],
    [last, far],
    [last, edge],
  ];
  if (to < high) corners.push([high, edge], [high, near], [to, near], [to, edge]);
  if (from > low) corners.push([from, edge], [from, near], [low, near], [low, edge]);
  corners.push([first, edge]);
  return upright ? corners : corners.map(([along, away]): Point => [away, along]);
}

/** Its match keeps its ground, too, where that stands at the feed. */
function endedAtFeed(box: Box, board: BoardFile, model: EmAntennaModel): Box {
  const feed = findPad(board, model.feed)?.pad;
  if (!feed) return box;
  const [port] = model.ports;
  const [ax, ay] = emToBoard(model, port.at);
  // Square to the port's edge, and from the box's centre towards the port
  let [nx, ny] = [port.along[1], port.along[0]];
  if ((ax - (box.x1 + box.x2) / 2) * nx + (ay - (box.y1 + box.y2) / 2) * ny < 0) [nx, ny] = [-nx, -ny];
  const match = board
    .footprints()
    .filter(({ pads }) => "net" in model.antenna && pads.length === 2 && pads.some(({ net }) => net === feed.net));
  const near = match.flatMap(({ pads }) => pads).filter(({ at }) => distance(at, feed.at) < DETUNES);
  const taken = boxOf([feed, ...near].flatMap(({ box }) => boxCorners(box)));
  if (Math.abs(nx) >= Math.abs(ny))
    return nx > 0 ? { ...box, x2: Math.min(box.x2, taken.x1) } : { ...box, x1: Math.max(box.x1, taken.x2) };
  return ny > 0 ? { ...box, y2: Math.min(box.y2, taken.y1) } : { ...box, y1: Math.max(box.y1, taken.y2) };
}
